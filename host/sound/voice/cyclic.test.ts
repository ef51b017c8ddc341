/*
 * Renders one held note per feedback setting, adds up the power spectra of four successive
 * stretches and splits the sum into partials and what lies between them. The test then bounds how
 * that split changes as feedback rises.
 */
import { expect, test } from 'vitest';
import { spectrum, Table } from '../fixture';

const RATE = 48000;
const SIZE = 16384;

/** In decibels: how loud the wave is, what of it lies between its partials, and the strongest line there above the rest. */
function heard(osc1Type: string, osc1Feedback: number, note: number): { level: number; noise: number; line: number } {
  const params = {
    padType: 'poly',
    osc1FixedPitch: false,
    voiceSustain: 1,
    filterType: 'disable',
    osc1Type,
    osc1Feedback,
  };
  const sound = new Table([{ params }], RATE).note(1, 0, note).render(4000 + 4 * SIZE);
  const parts = [0, 1, 2, 3].map((part) => spectrum(sound, 4000 + part * SIZE));
  const power = parts[0].map((_, k) => parts.reduce((sum, levels) => sum + 10 ** (levels[k] / 10), 0));
  const pitch = (440 * 2 ** ((note - 69) / 12) * SIZE) / RATE;
  // The pitch counts in spectrum bins: note 45 is 110 Hz, about 37.5 bins, so what lies within 6
  // bins of a multiple belongs to a partial.
  const between = power.filter((_, k) => k > pitch / 2 && Math.abs(k - Math.round(k / pitch) * pitch) > 6);
  const [all, rest] = [power, between].map((some) => some.reduce((sum, x) => sum + x, 0));
  // The slice is a copy, so sorting it for the middle value leaves the spectrum in order.
  const around = (at: number) =>
    between
      .slice(Math.max(0, at - 50))
      .subarray(0, 100)
      .sort()[50];
  // Bins below a thousandth of the total power are passed over, and the floor of 1 gives 0 dB when
  // none is left.
  const line = Math.max(1, ...between.map((x, at) => (x > all / 1000 ? x / around(at) : 0)));
  const [level, noise, above] = [all, rest / all, line].map((x) => 10 * Math.log10(x));
  return { level, noise, line: above };
}

test.each(['sine', 'saw', 'square'])('Feedback turns a %s into noise as it rises, never into a whistle', (wave) => {
  for (const note of [45, 81]) {
    const all = [0.5, 0.7, 0.9, 1].map((feedback) => heard(wave, feedback, note));
    const noises = all.map(({ noise }) => noise);
    expect(noises).toEqual([...noises].sort((one, other) => one - other));
    expect(noises[0]).toBeLessThan(-30);
    // Above -3 dB, more than half of the power lies between the partials.
    expect(noises[3]).toBeGreaterThan(-3);
    expect(Math.max(...all.map(({ line }) => line))).toBeLessThan(14);
    const levels = all.map(({ level }) => level);
    expect(Math.max(...levels) - Math.min(...levels)).toBeLessThan(3);
  }
});
