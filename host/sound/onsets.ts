/**
 * Where the hits of a recording start. A hit is a sudden rise of what moves quickly in it, heard in steps of 5 ms; its
 * place is the last crossing of zero before the rise, so that a cut there is silent.
 */
import { log2 } from './maths';
import type { Sound } from './samples';
import { monoOf } from './waveform';

export type Onset = readonly [frame: number, strength: number];

const STEP_SECONDS = 0.005;
/** In steps: how far a hit is the strongest rise, the time that is taken as its surroundings, and the least between two. */
const ALONE = 3;
const AROUND = 100;
const APART = 10;
/** A rise counts from 3 dB on, and from so many times the mean of its surroundings. */
const LEAST = 1;
const ABOVE = 1.5;
/** Energy below this share of the loudest step's is silence. */
const FLOOR = 1e-5;
/** How far before a hit its crossing of zero may lie, in seconds. */
const BEFORE = 0.03;

const STRETCH = 4096;

export function* listening(sound: Sound): Generator<void, readonly Onset[]> {
  const step = Math.max(1, Math.round(sound.rate * STEP_SECONDS));
  const steps = Math.ceil(sound.frames / step);
  const energy = new Float64Array(steps);
  let last = 0;
  for (let i = 0; i < steps; i++) {
    for (const value of monoOf(sound, i * step, (i + 1) * step)) {
      energy[i] += (value - last) * (value - last);
      last = value;
    }
    if (i % STRETCH === 0) yield;
  }
  const floor = FLOOR * energy.reduce((most, value) => Math.max(most, value), 0);
  if (floor === 0) return [];
  const level = energy.map((value) => log2(value + floor));
  const rise = level.map((value, i) => Math.max(0, value - (i > 0 ? level[i - 1] : log2(floor))));
  const found: { step: number; strength: number }[] = [];
  let sum = 0;
  for (let i = 0; i < Math.min(AROUND, steps); i++) sum += rise[i];
  for (let i = 0; i < steps; i++) {
    if (i + AROUND < steps) sum += rise[i + AROUND];
    if (i > AROUND) sum -= rise[i - AROUND - 1];
    if (rise[i] < LEAST || rise[i] < (ABOVE * sum) / (2 * AROUND + 1) || !leads(rise, i)) continue;
    const loudest = Math.max(...energy.subarray(i, i + 2 * ALONE));
    const hit = { step: i, strength: Math.sqrt(loudest) };
    const before = found[found.length - 1];
    if (!before || i - before.step >= APART) found.push(hit);
    else if (hit.strength > before.strength) found[found.length - 1] = hit;
  }
  const strongest = found.reduce((most, { strength }) => Math.max(most, strength), 0);
  const onsets: Onset[] = [];
  for (const { step: at, strength } of found) {
    const frame = startOf(sound, at, step);
    if (frame >= 0 && frame !== onsets[onsets.length - 1]?.[0]) onsets.push([frame, strength / strongest]);
  }
  return onsets;
}

function leads(rise: Float64Array, at: number): boolean {
  for (let i = Math.max(0, at - ALONE); i <= Math.min(rise.length - 1, at + ALONE); i++) {
    if (rise[i] > rise[at] || (rise[i] === rise[at] && i < at)) return false;
  }
  return true;
}

/** The last crossing before the sound starts to move as it does in the hit; the sound's own start is one too. */
function startOf(sound: Sound, at: number, step: number): number {
  const first = Math.max(0, (at - 1) * step);
  const around = monoOf(sound, first, (at + 2) * step);
  let most = 0;
  for (let i = 1; i < around.length; i++) most = Math.max(most, Math.abs(around[i] - around[i - 1]));
  let moved = first === 0 ? 0 : 1;
  while (moved < around.length - 1 && Math.abs(around[moved] - (around[moved - 1] ?? 0)) < most / 8) moved++;
  const until = first + moved;
  const from = Math.max(0, until - Math.floor(sound.rate * BEFORE));
  const before = monoOf(sound, from, until + 1);
  for (let i = before.length - 1; i >= 0; i--) {
    if (before[i] === 0) return from + i;
    if (i > 0 && before[i - 1] * before[i] < 0)
      return from + (Math.abs(before[i]) < Math.abs(before[i - 1]) ? i : i - 1);
  }
  return from === 0 ? 0 : -1;
}
