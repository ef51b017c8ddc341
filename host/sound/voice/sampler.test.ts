/*
 * Plays a synthetic cosine as a track's sample and measures the rendered signal. One group of
 * cases checks pitch and stray partials across the keyboard; the other looks for steps where a
 * loop comes round or a sound is cut. Both build on the same parameters, which a case may
 * override.
 */
import { expect, test } from 'vitest';
import type { ParamMap } from '../../../vocabulary';
import { loudest, spectrum, steepest, Table } from '../fixture';
import { makeSound } from '../samples';

const SAMPLER: ParamMap = {
  padType: 'poly',
  osc1Type: 'pcm',
  osc1Sample: 'tone',
  osc1FixedPitch: false,
  osc1Gain: 1,
  gain: 1,
  voiceAttack: 0.01,
  voiceSustain: 1,
  filterType: 'disable',
};

/** A note on a track that plays a sampled sine of so many frames. */
function played(params: ParamMap, note: number, hz: number, frames: number, length: number): Float32Array {
  const table = new Table([{ params: { ...SAMPLER, ...params } }]);
  const sine = Float32Array.from({ length: frames }, (_, n) => 0.8 * Math.cos((2 * Math.PI * hz * n) / 44100));
  table.core.sounds.put('tone', makeSound([sine], 44100));
  table.core.resolveSounds();
  return table.note(1, 0, note).render(length);
}

/** From the first rising crossing of zero to the last. */
function pitchOf(signal: Float32Array): number {
  const crossings: number[] = [];
  for (let n = 1; n < signal.length; n++) {
    // A straight line places the crossing between frames: -0.1 at frame 9 and 0.3 at frame 10 give
    // 10 - 0.3 / 0.4 = 9.25.
    if (signal[n - 1] < 0 && signal[n] >= 0) crossings.push(n - signal[n] / (signal[n] - signal[n - 1]));
  }
  return ((crossings.length - 1) * 48000) / (crossings[crossings.length - 1] - crossings[0]);
}

test.each([36, 48, 55, 60, 66, 72, 84, 96])('a sampled sine at note %i keeps its pitch and stays alone', (note) => {
  // At note 96, eight times the speed, 40,000 frames read 294,000 source frames, so the sound does
  // not run out.
  const signal = played({}, note, 440, 400_000, 40_000);
  const cents = 1200 * Math.log2(pitchOf(signal.subarray(2000)) / (440 * 2 ** ((note - 60) / 12)));
  expect(Math.abs(cents)).toBeLessThan(1);
  const levels = spectrum(signal, 8000);
  const top = levels.indexOf(Math.max(...levels));
  const others = levels.filter((_, k) => k > 4 && Math.abs(k - top) > 6);
  expect(Math.max(...others) - levels[top]).toBeLessThan(-80);
});

test.each<[string, ParamMap]>([
  ['as it is at first', { osc1Loop: 'loop' }],
  ['over the whole sound', { osc1Loop: 'loop', osc1LoopStart: 0 }],
  ['inside the sound', { osc1Loop: 'loop', osc1LoopStart: 0.2, osc1LoopLen: 0.37 }],
  ['from the start', { osc1Loop: 'loop', osc1LoopStart: 0, osc1LoopLen: 0.41 }],
  ['backwards', { osc1Loop: 'loop', osc1Reverse: 1 }],
  ['backwards over the whole sound', { osc1Loop: 'loop', osc1LoopStart: 0, osc1Reverse: 1 }],
  ['back and forth', { osc1Loop: 'pingpong' }],
  ['back and forth over the whole sound', { osc1Loop: 'pingpong', osc1LoopStart: 0 }],
  ['once', {}],
  ['once, a part', { osc1Start: 0.1, osc1End: 0.63 }],
])('a loop %s has no step at its seam', (_, params) => {
  for (const note of [53, 60, 67]) {
    // 11,111 frames hold about 27.7 cycles, so the ends do not meet and an unblended loop would
    // jump.
    const signal = played(params, note, 110, 11_111, 48_000);
    const steady = (2 * Math.PI * 110 * 2 ** ((note - 60) / 12)) / 48_000;
    const level = loudest(signal, 1000, 4000);
    // A steady sine moves by at most 0.0144 of its level per frame at note 60, which allows 0.043;
    // at note 53 the floor of 1/25 decides.
    expect(steepest(signal, 1000) / level).toBeLessThan(Math.max(3 * steady, 1 / 25));
    // Played once, even note 53 would be over after some 18,100 frames.
    if (params.osc1Loop) expect(loudest(signal, 40_000)).toBeGreaterThan(level / 2);
  }
});
