/*
 * Plays noise, tones and single clicks through VoiceFilter and checks the numbers that come out.
 * Knob settings are built from one table of resting values and ends, and `turn` lays them out as
 * the filter reads them. Filters are made anew for each case, given a mode and knobs, and then
 * rendered in place in short blocks, since a glide lasts one render. The checks cover bounded
 * output, decay in silence, pitch, smooth changes and an untouched signal at Mix 0.
 */
import { expect, test } from 'vitest';
import { FILTER_TYPE_IDS, FILTER_TYPE_VALUES } from '../../../vocabulary/index';
import { Random } from '../maths';
import { KNOB, KNOB_COUNT } from './filter';
import { VoiceFilter } from './voice_filter';

/**
 * Resting value, low end and high end of each knob, picked by index 0, 1 and 2.
 */
const KNOBS = {
  freq: [1000, 20, 20000],
  q: [1, 0.1, 30],
  gain: [0, -24, 24],
  drive: [0, 0, 1],
  comp: [0, 0, 1],
  fb: [0.5, -1, 1],
  damp: [0, 0, 1],
  disp: [1, 1, 12],
  fbHp: [0, 0, 1],
  mix: [1, 0, 1],
} as const;
type Knobs = Record<keyof typeof KNOBS, number>;
const names = Object.keys(KNOBS) as (keyof typeof KNOBS)[];
const resting = Object.fromEntries(names.map((name) => [name, KNOBS[name][0]])) as Knobs;
const ends = (n: number) => Object.fromEntries(names.map((name) => [name, KNOBS[name][n]])) as Knobs;
/**
 * Each knob alone at either end, then all together. Mix is put back to 1 for the low ends, as at 0
 * only the dry sound would be tested.
 */
const settings: Knobs[] = [
  ...names.flatMap((name) => [1, 2].map((n) => ({ ...resting, [name]: KNOBS[name][n] }))),
  { ...ends(1), mix: 1 },
  ends(2),
  { ...ends(2), freq: 20 },
];

function turn(filter: VoiceFilter, knobs: Knobs): void {
  const values = new Float64Array(KNOB_COUNT);
  for (const name of names) values[KNOB[name]] = knobs[name];
  filter.set(values, 0);
}

function loudest(block: Float32Array, from: number, to: number): number {
  let peak = 0;
  // A NaN or infinity counts as 1e9, so it breaks the bound instead of slipping through
  // comparisons that are false for NaN.
  for (let i = from; i < to; i++) peak = Math.max(peak, Number.isFinite(block[i]) ? Math.abs(block[i]) : 1e9);
  return peak;
}

test.each(FILTER_TYPE_VALUES)('%s stays in bounds and dies away with every knob at either end', (name) => {
  const mode = FILTER_TYPE_IDS[name];
  const ladder = name.startsWith('ladder');
  const faults: string[] = [];
  for (const rate of [8000, 44100, 192000]) {
    // A quarter of a second in whole blocks of 64: at 8000 that is 1984 frames, not 2000. It also
    // keeps `frames / 4` whole.
    const frames = Math.floor(rate / 4 / 64) * 64;
    for (const knobs of settings) {
      for (const source of ['noise', 'tone']) {
        const filter = new VoiceFilter(rate);
        filter.setMode(mode);
        turn(filter, knobs);
        const random = new Random(1);
        const w = (2 * Math.PI * Math.min(knobs.freq, 0.45 * rate)) / rate;
        // Sound fills the first half; the second stays silent and holds what rings on.
        const block = new Float32Array(2 * frames);
        for (let i = 0; i < frames; i++) block[i] = source === 'noise' ? 2 * random.bipolar() : 2 * Math.sin(w * i);
        for (let at = 0; at < block.length; at += 64) filter.render(block, null, at, at + 64);
        const heard = loudest(block, 0, block.length);
        // Full resonance and 24 dB of gain may be loud, but are bounded.
        if (!(heard < 200)) faults.push(`${rate} ${source} ${JSON.stringify(knobs)} reaches ${heard}`);
        const early = loudest(block, frames, frames + frames / 4);
        const late = loudest(block, 2 * frames - frames / 4, 2 * frames);
        // Compares the first and last quarter of the silence, with 1 percent and a little more to
        // spare. Ladder modes may keep singing as long as they stay below 4.
        if (late > early * 1.01 + 1e-4 && !(ladder && late < 4)) {
          faults.push(`${rate} ${source} ${JSON.stringify(knobs)} grows from ${early} to ${late}`);
        }
      }
    }
  }
  // Faults are gathered first, so one failing run lists every setting at fault.
  expect(faults).toEqual([]);
});

test('the pitched filters ring on Freq', () => {
  const rate = 48000;
  for (const [name, extra] of [
    ['ladderlp', { q: 30 }],
    ['ladderlp', { q: 30, fbHp: 1 }],
    ['comb', { fb: 0.95 }],
    ['comb', { fb: -0.95, damp: 0.4 }],
    ['modal', { q: 2, comp: 0 }],
  ] as const) {
    const filter = new VoiceFilter(rate);
    filter.setMode(FILTER_TYPE_IDS[name]);
    turn(filter, { ...resting, freq: 440, ...extra });
    const block = new Float32Array(rate);
    // A single click, so that what follows is the filter's own ringing.
    block[0] = 1;
    for (let at = 0; at < block.length; at += 64) filter.render(block, null, at, at + 64);
    // Strength of one frequency over the last half second. There 438, 440 and 442 Hz make 219, 220
    // and 221 whole turns, so a steady 440 adds nothing to its neighbours.
    const level = (hz: number) => {
      let re = 0;
      let im = 0;
      for (let i = rate / 2; i < rate; i++) {
        re += block[i] * Math.cos((2 * Math.PI * hz * i) / rate);
        im += block[i] * Math.sin((2 * Math.PI * hz * i) / rate);
      }
      return Math.hypot(re, im);
    };
    expect(level(440), name).toBeGreaterThan(1.1 * level(438));
    expect(level(440), name).toBeGreaterThan(1.1 * level(442));
  }
});

test('turning a knob or changing the mode under a note makes no step', () => {
  const rate = 48000;
  for (const name of FILTER_TYPE_VALUES) {
    const filter = new VoiceFilter(rate);
    const block = new Float32Array(rate / 2 - ((rate / 2) % 64));
    for (let i = 0; i < block.length; i++) block[i] = 0.5 * Math.sin((2 * Math.PI * 40 * i) / rate);
    filter.setMode(FILTER_TYPE_IDS[name]);
    for (let at = 0; at < block.length; at += 16) {
      // Swings between -1 and 1, which sweeps Freq from 750 to 3000 and Disp from 1 to 5.
      const turned = Math.sin(at / 3000);
      // Changes the mode 0.4 s in, on a block edge, while the tone sounds.
      if (at === 19200) filter.setMode(FILTER_TYPE_IDS.lowpass24);
      turn(filter, { ...resting, q: 0.7, freq: 1500 * 2 ** turned, fb: 0.3 * turned, disp: 3 + 2 * turned });
      filter.render(block, null, at, at + 16);
    }
    let step = 0;
    for (let i = 4800; i < block.length; i++) {
      // The bend between three frames: a straight slope gives 0 and the 40 Hz input about 0.00001,
      // so a jump stands out. The first 0.1 s is left out.
      step = Math.max(step, Math.abs(block[i] - 2 * block[i - 1] + block[i - 2]));
    }
    expect(step, name).toBeLessThan(0.004);
  }
});

test('a filter at Mix 0 sounds as if it were disabled', () => {
  const filter = new VoiceFilter(48000);
  filter.setMode(FILTER_TYPE_IDS.ladderlp);
  turn(filter, { ...resting, mix: 0 });
  const block = Float32Array.from({ length: 256 }, (_, i) => Math.sin(i));
  // Rendering works in place, so the input is kept for an exact comparison.
  const before = block.slice();
  filter.render(block, null, 0, 256);
  expect(block).toEqual(before);
});
