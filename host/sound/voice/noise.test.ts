/*
 * Renders noise from a fixed seed straight through the generator, without a voice around it, and
 * compares its power in one band across rates and densities.
 */
import { expect, test } from 'vitest';
import { spectrum } from '../fixture';
import { OSC } from '../slots';
import { NoiseState, renderNoise } from './noise';

/** Decibels between 1 and 8 kHz. */
function loudness(rate: number, tone: number, density: number): number {
  const state = new NoiseState(1);
  state.start(0, 12345);
  const values = new Float64Array(64);
  values[OSC.Tone] = tone;
  values[OSC.Density] = density;
  const sound = new Float32Array(8 * 16384);
  renderNoise(state, 0, sound, 0, sound.length, values, 0, rate);
  let power = 0;
  for (let from = 0; from < sound.length; from += 16384) {
    spectrum(sound, from).forEach((level, k) => {
      // The band is fixed in hertz, so its bins move with the rate: at 48000 they are 342 to 2730.
      const hertz = (k * rate) / 16384;
      if (hertz > 1000 && hertz < 8000) power += 10 ** (level / 10);
    });
  }
  return 10 * Math.log10(power);
}

test.each([
  [0, 1],
  [0, 0.97],
  [0, 0.7],
  [-0.6, 1],
  [1, 1],
])('noise with Tone %d and Density %d is as loud at any rate', (tone, density) => {
  const usual = loudness(48000, tone, density);
  for (const rate of [44100, 96000]) expect(Math.abs(loudness(rate, tone, density) - usual)).toBeLessThan(0.7);
});

test('thinned noise closes up into full noise without a jump', () => {
  const levels = [0.9, 0.95, 0.98, 0.999, 1].map((density) => loudness(48000, 0, density));
  // The slice shifts the index by one, so each level meets the one before it.
  const steps = levels.slice(1).map((level, n) => level - levels[n]);
  expect(Math.min(...steps)).toBeGreaterThan(-0.3);
  // This last step, from 0.999 to 1, crosses from the thinned branch of the generator to the full
  // one.
  expect(steps.at(-1)).toBeLessThan(0.5);
});
