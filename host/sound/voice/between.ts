/**
 * What lies between the frames of a sound: a weighted sum of the eight around it. The weights are a sinc under a window,
 * prepared for so many places between two frames; in between they are taken in a straight line.
 */
import { sin, TAU } from '../maths';

export const TAPS = 8;
const PLACES = 256;
/** How steeply the window falls: more would dull the highs, less would let mirrored tones through. */
const FALL = 8.7;

/** The modified Bessel function that the window is made of. */
function bessel(x: number): number {
  let sum = 1;
  for (let k = 1, term = 1; k < 40; k++) {
    term *= (x / (2 * k)) * (x / (2 * k));
    sum += term;
  }
  return sum;
}

function weight(distance: number): number {
  const reach = TAPS / 2;
  if (Math.abs(distance) >= reach) return 0;
  const share = distance / reach;
  const window = bessel(FALL * Math.sqrt(1 - share * share)) / bessel(FALL);
  return distance === 0 ? 1 : (window * sin((TAU / 2) * distance)) / ((TAU / 2) * distance);
}

/** Eight weights for each place, and one place more. A frame itself is only itself. */
export const weights = new Float64Array((PLACES + 1) * TAPS);
for (let place = 0; place <= PLACES; place++) {
  const at = place * TAPS;
  let sum = 0;
  for (let k = 0; k < TAPS; k++) {
    const distance = k - (TAPS / 2 - 1) - place / PLACES;
    weights[at + k] = distance === Math.floor(distance) ? Number(distance === 0) : weight(distance);
    sum += weights[at + k];
  }
  for (let k = 0; k < TAPS; k++) weights[at + k] /= sum;
}

/** The value at a share `u` of the way from frame `k` to the next. */
export function between(frames: Float32Array, k: number, u: number): number {
  const place = u * PLACES;
  const first = place | 0;
  const share = place - first;
  const i = first * TAPS;
  let low = 0;
  let high = 0;
  for (let tap = 0; tap < TAPS; tap++) {
    const value = frames[k - 3 + tap];
    low += value * weights[i + tap];
    high += value * weights[i + TAPS + tap];
  }
  return low + share * (high - low);
}
