/**
 * What every effect is made of. Its knobs are positions 0..1, set once per modulation step; the frames rendered next glide
 * there. An effect gives its wet sound alone: the slot it sits in blends it with the dry one.
 */
import type { Unit } from '../filters/filter';
import { exp } from '../maths';

/** The longest stretch that is rendered in one go. */
export const STRETCH = 64;

/** Where an effect's knobs lie in the array it is tuned from: as they do among a voice's values. */
export const KNOB = { tone: 0, p1: 1, p2: 2, p3: 3, p4: 4, p5: 5 } as const;
export const KNOB_COUNT = 6;

export interface Effect extends Unit {
  /** The first tuning after a `clear` holds at once. */
  tune(knobs: Float64Array): void;
  /** Frames for which it may be silent and still have something to say. */
  reach(): number;
  /**
   * Frames of silence that nobody hears. It goes on as if it had heard them, so that the next sound finds it as one that
   * never rested: what swings swings on, what glides has arrived, what follows a level lets go.
   */
  skip(frames: number): void;
}

/** What flows into a kit's chain over one block; `fed` is false while it is all silence. */
export interface Feed {
  readonly left: Float32Array;
  readonly right: Float32Array;
  readonly fed: boolean;
  /** Set for what only keys a compressor and is not to be heard itself. */
  readonly unheard?: boolean;
}

/** Quieter than this is silence. */
export const SILENCE = 1e-5;
/** What comes round in a loop is never louder: 12 dB above full scale. */
export const LOOP_CEILING = 4;

/** What lies far below hearing becomes 0: a dying tail would otherwise end in numbers that are slow to compute. */
export function settled(x: number): number {
  return x + 1e-15 - 1e-15;
}

export function held(x: number): number {
  return Math.min(LOOP_CEILING, Math.max(-LOOP_CEILING, x));
}

export function isSounding(block: Float32Array, from: number, to: number): boolean {
  for (let i = from; i < to; i++) if (block[i] > SILENCE || block[i] < -SILENCE) return true;
  return false;
}

/** The share by which a one-pole low-pass at this frequency moves in a frame. */
export function onePole(freq: number, rate: number): number {
  return 1 - exp((-2 * Math.PI * Math.min(freq, 0.45 * rate)) / rate);
}
