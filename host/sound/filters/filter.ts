/**
 * What every filter family is made of. A unit is told its knobs once per modulation step; over the frames it renders
 * next it glides from the old setting to the new one, so a dragged knob never steps. Which part of the signal the
 * filter's Mix lets through is the voice filter's affair.
 */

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

export interface FilterUnit {
  /** `mode` is the wire number of one of the family's modes. The first tuning after a `clear` holds at once. */
  tune(mode: number, knobs: Float64Array): void;
  /** At most `STRETCH` frames, in place. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void;
  clear(): void;
  /** The right side takes over what the left one remembers: a mono voice is becoming stereo. */
  widen(): void;
  /** Nothing worth hearing is left inside. */
  isIdle(): boolean;
}

/** What lies far below hearing becomes 0: a dying tail would otherwise end in numbers that are slow to compute. */
export function settled(x: number): number {
  return x + 1e-15 - 1e-15;
}

/** Below this a memory is silence. */
export const FAINT = 1e-5;

/** Frequencies stay clear of half the rate, where every coefficient blows up. */
export function heldFreq(freq: number, rate: number): number {
  const top = 0.45 * rate;
  return Math.min(top, Math.max(1, freq));
}

/** Arc tangent to 8 digits: what tunes a filter does not need more. */
export function atan(x: number): number {
  const a = x < 0 ? -x : x;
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
  return x < 0 ? -angle : angle;
}

/** Lets a sound in from `share` of its level on, all of it after `frames`. Answers the share reached. */
export function fadeIn(
  left: Float32Array,
  from: number,
  to: number,
  share: number,
  frames: number,
  right: Float32Array | null,
): number {
  const step = 1 / frames;
  let level = share;
  for (let i = from; i < to; i++) {
    level = Math.min(1, level + step);
    left[i] *= level;
    if (right !== null) right[i] *= level;
  }
  return level;
}
