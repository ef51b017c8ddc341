/** What is done to a finished wave: folding it back at full scale, and taking an offset away. */

import { TAU } from '../maths';
import { RUN, run } from './buffers';

/** Below hearing, but quick enough to settle within an attack. */
const OFFSET_HZ = 12;

/**
 * The wave folder: what rises past full scale comes back down, as often as it takes. In place. `memory` holds the driven
 * input of the frame before, at `i`; each output is the mean of the curve between two inputs, taken from the area under
 * it, which keeps the folds from ringing back as false tones.
 */
export function fold(out: Float32Array, from: number, to: number, memory: Float64Array, i: number): void {
  const slope = (7 * (run[RUN.foldTo] - run[RUN.fold])) / (to - from);
  let drive = 1 + 7 * run[RUN.fold];
  let offset = run[RUN.offset];
  const drift = (run[RUN.offsetTo] - offset) / (to - from);
  // While Fold stood at 0 nobody wrote the memory.
  let before = run[RUN.fold] === 0 ? out[from] : memory[i];
  let place = before - 4 * Math.floor((before + 1) * 0.25);
  let areaBefore = place <= 1 ? 0.5 * place * place : 2 * place - 0.5 * place * place - 1;
  for (let n = from; n < to; n++) {
    drive += slope;
    offset += drift;
    const x = out[n] * drive;
    place = x - 4 * Math.floor((x + 1) * 0.25);
    const area = place <= 1 ? 0.5 * place * place : 2 * place - 0.5 * place * place - 1;
    const step = x - before;
    if (step > 1e-5 || step < -1e-5) out[n] = (area - areaBefore) / step - offset;
    else out[n] = (place <= 1 ? place : 2 - place) - offset;
    before = x;
    areaBefore = area;
  }
  memory[i] = before;
}

/** What full scale makes of a value that stands still. */
function folded(x: number): number {
  const place = x - 4 * Math.floor((x + 1) * 0.25);
  return place <= 1 ? place : 2 - place;
}

/** What is left of the balance of a square that is folded. */
function leaning(width: number, amount: number): number {
  if (amount === 0) return 0;
  const drive = 1 + 7 * amount;
  return width * folded(drive * (2 - 2 * width)) + (1 - width) * folded(-2 * width * drive);
}

/**
 * A square stands on two heights, and where it is uneven it balances only as long as neither is folded. Tells `fold` what
 * offset to take away; `centre` is left with what softer edges or a bend change about it.
 */
export function balance(): void {
  run[RUN.offset] = leaning(run[RUN.shape], run[RUN.fold]);
  run[RUN.offsetTo] = leaning(run[RUN.shapeTo], run[RUN.foldTo]);
}

/**
 * A bent cycle no longer balances round 0: left in, the offset would thump at every attack and put a modulated pitch out
 * of tune. Once nothing bends it, what was taken away comes back as slowly: at once it would click under low notes.
 */
export function centre(
  out: Float32Array,
  from: number,
  to: number,
  memory: Float64Array,
  i: number,
  rate: number,
  bent = true,
): void {
  const pace = (TAU * OFFSET_HZ) / rate;
  const share = bent ? 1 : 0;
  let offset = memory[i];
  for (let n = from; n < to; n++) {
    offset += pace * (share * out[n] - offset);
    out[n] -= offset;
  }
  memory[i] = bent || Math.abs(offset) > 1e-5 ? offset : 0;
}

/** The wave is no longer centred: what was taken away comes back within the stretch, as it would click all at once. */
export function letGo(out: Float32Array, from: number, to: number, memory: Float64Array, i: number): void {
  const step = memory[i] / (to - from);
  let offset = memory[i];
  for (let n = from; n < to; n++) {
    offset -= step;
    out[n] -= offset;
  }
  memory[i] = 0;
}
