/**
 * Plays the single cycles of a table and everything between two of them. Each cycle lies in pitch copies of its own
 * length, read by a curve through four points.
 */
import { TAU } from '../maths';
import { cubic, type Wavetable } from '../samples';
import { otherWave } from './buffers';
import { type CyclicState, paceOfFeedback, reachOfFeedback } from './cyclic';
import { TABLE, TOP } from './tables';

function copyAt(table: Wavetable, speed: number): number {
  const fit = TOP / Math.max(speed, 1e-9);
  const { partials } = table;
  let copy = 0;
  while (copy < partials.length - 1 && partials[copy] > fit) copy++;
  return copy;
}

/** One cycle of a copy at a phase, in points of the plain waves' tables. */
function readCycle(data: Float32Array, start: number, scale: number, phase: number): number {
  const at = phase * scale;
  const k = at | 0;
  const p = start + k;
  return cubic(data[p], data[p + 1], data[p + 2], data[p + 3], at - k);
}

/** Renders from the phase on without keeping it, at one fixed scan. */
function renderScan(
  table: Wavetable,
  out: Float32Array,
  phases: Float64Array,
  from: number,
  to: number,
  copy: number,
  scan: number,
): void {
  const data = table.copies[copy];
  const points = table.points[copy];
  const scale = points / TABLE;
  const place = Math.min(1, Math.max(0, scan)) * (table.cycles - 1);
  const cycle = Math.min(table.cycles - 1, Math.floor(place));
  const share = place - cycle;
  const one = cycle * (points + 3);
  for (let n = from; n < to; n++) out[n] = readCycle(data, one, scale, phases[n]);
  if (share === 0) return;
  const two = one + points + 3;
  for (let n = from; n < to; n++) out[n] += share * (readCycle(data, two, scale, phases[n]) - out[n]);
}

const phasesRead = new Float64Array(otherWave.length);

export function renderWavetable(
  state: CyclicState,
  i: number,
  table: Wavetable,
  out: Float32Array,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
  scanFrom: number,
  scanTo: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
  feedback: number,
  bend: number,
): void {
  const top = Math.max(speedFrom, speedTo);
  if (top > TOP) {
    out.fill(0, from, to);
    return;
  }
  const middle = Math.max(0.5 - 0.48 * bend, Math.min(0.5, 4 * top));
  let most = 0.5 / middle;
  if (factors !== null) for (let n = from; n < to; n++) most = Math.max(most, Math.abs(factors[n]));
  const copy = copyAt(table, top * most * (1 + 2 * feedback));
  const before = state.copies[i] < 0 ? copy : state.copies[i];
  state.copies[i] = copy;
  const slope = ((speedTo - speedFrom) * TABLE) / (to - from);
  let phase = state.phases[i];
  let speed = speedFrom * TABLE;
  let last = state.last[i];
  let fedBack = state.fedBack[i];
  const back = (reachOfFeedback(feedback) * TABLE) / TAU;
  const pace = paceOfFeedback(feedback, top);
  const data = table.copies[copy];
  const points = table.points[copy];
  const cycle = Math.floor(Math.min(1, Math.max(0, scanTo)) * (table.cycles - 1) + 0.5) * (points + 3);
  for (let n = from; n < to; n++) {
    let q = phase;
    if (moves !== null) q += (moves[n] * TABLE) / TAU;
    if (back !== 0) q += back * fedBack;
    q -= TABLE * Math.floor(q / TABLE);
    if (bend > 0) {
      q = q < middle * TABLE ? (q * 0.5) / middle : TABLE - ((TABLE - q) * 0.5) / (1 - middle);
    }
    phasesRead[n] = q >= TABLE ? 0 : q;
    if (back !== 0) {
      const value = readCycle(data, cycle, points / TABLE, phasesRead[n]);
      fedBack += pace * (0.5 * (value + last) - fedBack);
      last = value;
    }
    phase += factors === null ? speed : speed * factors[n];
    speed += slope;
    phase -= TABLE * Math.floor(phase / TABLE);
  }
  state.phases[i] = phase;
  state.last[i] = last;
  state.fedBack[i] = fedBack;

  renderScan(table, out, phasesRead, from, to, copy, scanTo);
  if (scanFrom === scanTo && before === copy) return;
  renderScan(table, otherWave, phasesRead, from, to, before, scanFrom);
  const share = 1 / (to - from);
  for (let n = from, old = 1; n < to; n++) {
    old -= share;
    out[n] += (otherWave[n] - out[n]) * old;
  }
}
