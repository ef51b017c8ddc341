/**
 * What every filter family is made of. A unit is told its knobs once per modulation step; over the frames it renders
 * next it glides from the old setting to the new one, so a dragged knob never steps. Which part of the signal the
 * filter's Mix lets through is the voice filter's affair.
 */

import { eased } from '../maths';
import { FILTER } from '../slots';

/** The longest stretch that is rendered in one go. */
export const STRETCH = 64;

/** Where a filter's knobs lie in the array that every unit is tuned from: as they do among a voice's values. */
export const KNOB = {
  mix: FILTER.Mix,
  freq: FILTER.Freq,
  q: FILTER.Q,
  gain: FILTER.Gain,
  disp: FILTER.Disp,
  drive: FILTER.Drive,
  comp: FILTER.Comp,
  fbHp: FILTER.FbHp,
  fb: FILTER.Fb,
  damp: FILTER.Damp,
} as const;
export const KNOB_COUNT = 12;

/** Filters and effects alike: what can be plugged into a socket. */
export interface Unit {
  /** At most `STRETCH` frames, in place. `right` is null for as long as the sound is mono. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void;
  clear(): void;
  /** The right side takes over what the left one remembers: a mono voice is becoming stereo. */
  widen(): void;
}

export interface FilterUnit extends Unit {
  /** `mode` is the wire number of one of the family's modes. The first tuning after a `clear` holds at once. */
  tune(mode: number, knobs: Float64Array): void;
  /** Nothing worth hearing is left inside. */
  isIdle(): boolean;
}

/** What lies far below hearing becomes 0: a dying tail would otherwise end in numbers that are slow to compute. */
export function settled(x: number): number {
  return x + 1e-15 - 1e-15;
}

/** Below this a memory is silence. */
export const FAINT = 1e-5;

/** Arc tangent to 8 digits, in place: what tunes a filter does not need more. */
export function atanAt(io: Float64Array, at: number): void {
  const x = io[at];
  const a = Math.abs(x);
  const flipped = a > 1;
  const t = flipped ? 1 / a : a;
  const s = t * t;
  const near =
    t *
    (1 +
      s *
        (-0.3333314528 +
          s *
            (0.1999355085 +
              s *
                (-0.1420889944 +
                  s *
                    (0.1065626393 +
                      s * (-0.07528964 + s * (0.0429096138 + s * (-0.0161657367 + s * 0.0028662257))))))));
  const angle = flipped ? Math.PI / 2 - near : near;
  io[at] = x < 0 ? -angle : angle;
}

/** A share of a sound, and by how much it grows in a frame: what `blend` and `fadeIn` start from. */
export const share = new Float64Array(2);

/** `io` becomes the share of itself and the rest of `other`, which lies at 0. The share stays at 1 once it is there. */
export function blend(io: Float32Array, other: Float32Array, from: number, frames: number): void {
  const step = share[1];
  let mix = share[0];
  for (let i = 0; i < frames; i++) {
    mix += step;
    if (mix > 1) mix = 1;
    const dry = other[i];
    io[from + i] = dry + mix * (io[from + i] - dry);
  }
}

/** The same for what takes the place of `other`: softly, since both sound in full. */
export function takeOver(io: Float32Array, other: Float32Array, from: number, frames: number): void {
  const step = share[1];
  let way = share[0];
  for (let i = 0; i < frames; i++) {
    way = Math.min(1, way + step);
    io[from + i] = other[i] + eased(way) * (io[from + i] - other[i]);
  }
}

/** Lets a sound in, and leaves in `share` how much of it has got through. */
export function fadeIn(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
  const step = share[1];
  let level = share[0];
  for (let i = from; i < to; i++) {
    level = Math.min(1, level + step);
    const heard = eased(level);
    left[i] *= heard;
    if (right !== null) right[i] *= heard;
  }
  share[0] = level;
}
