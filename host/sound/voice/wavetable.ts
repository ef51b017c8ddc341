/**
 * Plays the single cycles of a table and everything between two of them. Each cycle lies in pitch copies of its own
 * length, read by a curve through four points.
 */
import { TAU } from '../maths';
import { cubic, type Wavetable } from '../samples';
import { otherWave, RUN, run } from './buffers';
import { BACK, bendCycle, bent, type CyclicState, keepTop, NOISE, noiseAt, PACE, TOP_SPEED, TURNING } from './cyclic';
import { TABLE, TOP } from './tables';

const HALF = TABLE / 2;

/**
 * Goes down the list to the first copy whose `partials` all stay within TOP at this speed. If even
 * the last has too many, it is taken all the same.
 */
function copyAt(table: Wavetable, speed: number): number {
  const fit = TOP / Math.max(speed, 1e-9);
  const { partials } = table;
  let copy = 0;
  while (copy < partials.length - 1 && partials[copy] > fit) copy++;
  return copy;
}

/** One cycle of a copy at a phase, in points of the plain waves' tables. */
function readCycle(data: Float32Array, start: number, scale: number, phase: number): number {
  // The phase has to be below TABLE: then `k` is at most points - 1, and the fourth point read is
  // the last of the points + 3 that a cycle takes up.
  const at = phase * scale;
  const k = at | 0;
  const p = start + k;
  return cubic(data[p], data[p + 1], data[p + 2], data[p + 3], at - k);
}

/** Reads the table at all phases, at the scan that `run` holds at `scan`. */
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
  // With 5 cycles a scan of 0.3 gives place 1.2: cycle 1, with a share of 0.2 for cycle 2. At scan
  // 1 the share is 0, and the return below keeps it from reading behind the last cycle.
  const place = Math.min(1, Math.max(0, run[scan])) * (table.cycles - 1);
  const cycle = Math.min(table.cycles - 1, Math.floor(place));
  const share = place - cycle;
  const one = cycle * (points + 3);
  for (let n = from; n < to; n++) out[n] = readCycle(data, one, scale, phases[n]);
  if (share === 0) return;
  const two = one + points + 3;
  for (let n = from; n < to; n++) out[n] += share * (readCycle(data, two, scale, phases[n]) - out[n]);
}

const phasesRead = new Float64Array(otherWave.length);

/**
 * Notes the phase of each frame first, since the table may be read twice at the same phases. `out`
 * must not be `otherWave`, which the second reading fills.
 */
export function renderWavetable(
  state: CyclicState,
  i: number,
  table: Wavetable,
  out: Float32Array,
  from: number,
  to: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
): void {
  if (Math.max(run[RUN.speed], run[RUN.speedTo]) > TOP) {
    out.fill(0, from, to);
    return;
  }
  bendCycle(from, to, moves, factors);
  keepTop(state, i, to - from);
  const turning = bent[TURNING];
  // What lies before `turning` is spread over the first half of the cycle, the rest over the
  // second. With `turning` at a quarter of TABLE the paces are 2 and 2/3, and the copy has to suit
  // the quicker one.
  const quickPace = HALF / turning;
  const calmPace = HALF / (TABLE - turning);
  const bends = turning < HALF;
  const copy = copyAt(table, bent[TOP_SPEED] * quickPace);
  const before = state.copies[i] < 0 ? copy : state.copies[i];
  state.copies[i] = copy;
  const slope = ((run[RUN.speedTo] - run[RUN.speed]) * TABLE) / (to - from);
  let phase = state.phases[i];
  let speed = run[RUN.speed] * TABLE;
  let last = state.last[i];
  let fedBack = state.fedBack[i];
  const back = bent[BACK];
  const pace = bent[PACE];
  const noise = bent[NOISE];
  const data = table.copies[copy];
  const points = table.points[copy];
  const scale = points / TABLE;
  const scan = Math.min(1, Math.max(0, run[RUN.scanTo]));
  // Feedback makes do with the nearest cycle: place 1.2 reads cycle 1 alone.
  const cycle = Math.floor(scan * (table.cycles - 1) + 0.5) * (points + 3);
  for (let n = from; n < to; n++) {
    let q = phase;
    if (moves !== null) q += (moves[n] * TABLE) / TAU;
    if (back !== 0) q += back * fedBack;
    q -= TABLE * Math.floor(q / TABLE);
    if (bends) q = q < turning ? q * quickPace : TABLE - (TABLE - q) * calmPace;
    // A phase just below 0 can be rounded to TABLE itself when it is wrapped, one point too far
    // for `readCycle`.
    phasesRead[n] = q >= TABLE ? 0 : q;
    if (back !== 0) {
      const value = readCycle(data, cycle, scale, phasesRead[n]);
      fedBack += pace * (0.5 * (value + last) + noise * noiseAt(q) - fedBack);
      last = value;
    }
    phase += factors === null ? speed : speed * factors[n];
    speed += slope;
    phase -= TABLE * Math.floor(phase / TABLE);
  }
  state.phases[i] = phase;
  state.last[i] = last;
  state.fedBack[i] = fedBack;

  renderScan(table, out, phasesRead, from, to, copy, RUN.scanTo);
  if (run[RUN.scan] === run[RUN.scanTo] && before === copy) return;
  renderScan(table, otherWave, phasesRead, from, to, before, RUN.scan);
  const share = 1 / (to - from);
  // Over 4 frames the old reading keeps 0.75, 0.5, 0.25 and 0, so the stretch ends on the new scan
  // and copy, where the next one begins.
  for (let n = from, old = 1; n < to; n++) {
    old -= share;
    out[n] += (otherWave[n] - out[n]) * old;
  }
}
