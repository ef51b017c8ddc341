/** What is done to a finished wave: folding it back at full scale, and taking an offset away. */

/** The area under the folded curve from 0, by which the corners are smoothed. */
function area(x: number): number {
  const t = x - 4 * Math.floor((x + 1) * 0.25);
  return t <= 1 ? 0.5 * t * t : 2 * t - 0.5 * t * t - 1;
}

function reflected(x: number): number {
  const t = x - 4 * Math.floor((x + 1) * 0.25);
  return t <= 1 ? t : 2 - t;
}

/**
 * The wave folder: what rises past full scale comes back down, as often as it takes. In place, driven from `amountFrom` to `amountTo`. `memory` holds the driven input of the frame before, at `i`; each
 * output is the mean of the curve between two inputs, which keeps the folds from ringing back as false tones.
 */
export function fold(
  out: Float32Array,
  from: number,
  to: number,
  amountFrom: number,
  amountTo: number,
  memory: Float64Array,
  i: number,
): void {
  const slope = (7 * (amountTo - amountFrom)) / (to - from);
  let drive = 1 + 7 * amountFrom;
  let before = memory[i];
  let areaBefore = area(before);
  for (let n = from; n < to; n++) {
    drive += slope;
    const x = out[n] * drive;
    const areaNow = area(x);
    const step = x - before;
    out[n] = step > 1e-5 || step < -1e-5 ? (areaNow - areaBefore) / step : reflected(0.5 * (x + before));
    before = x;
    areaBefore = areaNow;
  }
  memory[i] = before;
}

/**
 * A bent cycle no longer balances round 0: left in, the offset would thump at every attack and put a modulated pitch out
 * of tune. `pace` is the share of it taken away in a frame.
 */
export function centre(
  out: Float32Array,
  from: number,
  to: number,
  memory: Float64Array,
  i: number,
  pace: number,
): void {
  let offset = memory[i];
  for (let n = from; n < to; n++) {
    offset += pace * (out[n] - offset);
    out[n] -= offset;
  }
  memory[i] = offset;
}
