/**
 * The oscillators with a cycle: sine, triangle, saw, square and morph, read from the pitch copies of their tables. Each
 * is at most two reads, so one loop serves an undisturbed wave and another everything that bends its phase.
 */
import { OSC_TYPE_IDS } from '../../../vocabulary/index';
import { TAU } from '../maths';
import { otherWave } from './buffers';
import { copyAt, SAW, SINE, SQUARE, TABLE, TRIANGLE } from './tables';

const HALF = TABLE / 2;
const PER_RADIAN = TABLE / TAU;

/** Of every oscillator copy of a voice. */
export class CyclicState {
  /** In points of the table. */
  readonly phases: Float64Array;
  /** Phase of the run that another oscillator restarts, the frame it holds back, and its own feedback. */
  readonly syncedPhases: Float64Array;
  readonly heldBack: Float64Array;
  readonly syncedLast: Float64Array;
  readonly syncedFedBack: Float64Array;
  /** The last output, and what of it all feeds back. */
  readonly last: Float64Array;
  readonly fedBack: Float64Array;
  /** The pitch copy read last, -2 for none yet. */
  readonly copies: Int8Array;

  constructor(count: number) {
    this.phases = new Float64Array(count);
    this.syncedPhases = new Float64Array(count);
    this.heldBack = new Float64Array(count);
    this.syncedLast = new Float64Array(count);
    this.syncedFedBack = new Float64Array(count);
    this.last = new Float64Array(count);
    this.fedBack = new Float64Array(count);
    this.copies = new Int8Array(count);
  }

  /** `turn` is the place in the cycle, 0..1. */
  start(i: number, turn: number): void {
    this.phases[i] = turn * TABLE;
    this.syncedPhases[i] = turn * TABLE;
    this.heldBack[i] = 0;
    this.syncedLast[i] = 0;
    this.syncedFedBack[i] = 0;
    this.last[i] = 0;
    this.fedBack[i] = 0;
    this.copies[i] = -2;
  }
}

/** How the wave being rendered is made up; set by `chooseWave`. The second read lies `shift` points further on. */
let first: readonly Float32Array[] = SINE;
let second: readonly Float32Array[] = SINE;
let secondFrom = 0;
let secondTo = 0;
let shiftFrom = 0;
let shiftTo = 0;
/** What the second read adds, the first gives up. */
let blends = false;

/** `shape` is the pulse width of a square and the place between the waves of a morph, at both ends of the stretch. */
export function chooseWave(type: number, shapeFrom: number, shapeTo: number): void {
  secondFrom = 0;
  secondTo = 0;
  shiftFrom = 0;
  shiftTo = 0;
  blends = false;
  switch (type) {
    case OSC_TYPE_IDS.triangle:
      first = TRIANGLE;
      return;
    case OSC_TYPE_IDS.saw:
      first = SAW;
      return;
    case OSC_TYPE_IDS.square:
      if (shapeFrom === 0.5 && shapeTo === 0.5) {
        first = SQUARE;
        return;
      }
      first = SAW;
      second = SAW;
      secondFrom = -1;
      secondTo = -1;
      shiftFrom = shapeFrom * TABLE;
      shiftTo = shapeTo * TABLE;
      return;
    case OSC_TYPE_IDS.morph: {
      const part = shapeTo >= 2 ? 2 : shapeTo >= 1 ? 1 : 0;
      first = part === 0 ? SINE : part === 1 ? TRIANGLE : SQUARE;
      second = part === 0 ? TRIANGLE : part === 1 ? SQUARE : SAW;
      secondFrom = Math.min(1, Math.max(0, shapeFrom - part));
      secondTo = shapeTo - part;
      blends = true;
      return;
    }
    default:
      first = SINE;
  }
}

/** The level of a plain wave at both ends of the stretch. */
export const waveLevels = new Float64Array([1, 1]);

function single(
  out: Float32Array,
  from: number,
  to: number,
  table: Float32Array,
  start: number,
  startSpeed: number,
  slope: number,
): number {
  const rise = (waveLevels[1] - waveLevels[0]) / (to - from);
  let level = waveLevels[0];
  let phase = start;
  let speed = startSpeed;
  for (let i = from; i < to; i++) {
    level += rise;
    const k = phase | 0;
    const a = table[k];
    out[i] = level * (a + (table[k + 1] - a) * (phase - k));
    phase += speed;
    speed += slope;
    if (phase >= TABLE) phase -= TABLE;
  }
  return phase;
}

function double(
  out: Float32Array,
  from: number,
  to: number,
  copy: number,
  start: number,
  startSpeed: number,
  slope: number,
): number {
  const one = first[copy];
  const two = second[copy];
  const over = 1 / (to - from);
  const gainStep = (secondTo - secondFrom) * over;
  const shiftStep = (shiftTo - shiftFrom) * over;
  const gives = blends ? 1 : 0;
  let gain = secondFrom;
  let shift = shiftFrom;
  let phase = start;
  let speed = startSpeed;
  for (let i = from; i < to; i++) {
    gain += gainStep;
    shift += shiftStep;
    const k = phase | 0;
    const a = one[k];
    let q = phase + shift;
    if (q >= TABLE) q -= TABLE;
    const m = q | 0;
    const b = two[m];
    out[i] = (1 - gives * gain) * (a + (one[k + 1] - a) * (phase - k)) + gain * (b + (two[m + 1] - b) * (q - m));
    phase += speed;
    speed += slope;
    if (phase >= TABLE) phase -= TABLE;
  }
  return phase;
}

/** Whether the chosen wave is a single read, which takes its level from `waveLevels`. */
export function isSingle(): boolean {
  return secondFrom === 0 && secondTo === 0;
}

/** An undisturbed wave. Speeds are cycles per frame at both ends of the stretch. */
export function renderWave(
  state: CyclicState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
): void {
  const copy = copyAt(Math.max(speedFrom, speedTo));
  const before = state.copies[i];
  const speed = speedFrom * TABLE;
  const slope = ((speedTo - speedFrom) * TABLE) / (to - from);
  const start = state.phases[i];
  state.copies[i] = copy;
  if (copy < 0) {
    out.fill(0, from, to);
    return;
  }
  const simple = isSingle();
  state.phases[i] = simple
    ? single(out, from, to, first[copy], start, speed, slope)
    : double(out, from, to, copy, start, speed, slope);
  if (before === copy || before < 0 || (simple && first === SINE)) return;
  if (simple) single(otherWave, from, to, first[before], start, speed, slope);
  else double(otherWave, from, to, before, start, speed, slope);
  const share = 1 / (to - from);
  for (let k = from, old = 1; k < to; k++) {
    old -= share;
    out[k] += (otherWave[k] - out[k]) * old;
  }
}

/** How fast the phase runs at most while it is bent, as a multiple of its plain speed. */
function reach(from: number, to: number, moves: Float32Array | null, factors: Float32Array | null, speed: number) {
  let most = 1;
  if (factors !== null) for (let i = from; i < to; i++) most = Math.max(most, Math.abs(factors[i]));
  if (moves === null) return most;
  let steepest = 0;
  for (let i = from + 1; i < to; i++) steepest = Math.max(steepest, Math.abs(moves[i] - moves[i - 1]));
  return most + steepest / (TAU * Math.max(speed, 1e-6));
}

/**
 * Only the lower partials feed back, or the edge of a saw would tear its own cycle apart. Near the top of the knob all of
 * them do, and the wave breaks up into noise.
 */
function wildness(feedback: number): number {
  const quarter = feedback * feedback * feedback * feedback;
  return quarter * quarter * quarter;
}

/** In radians. */
export function reachOfFeedback(feedback: number): number {
  return 1.8 * feedback + 1.2 * wildness(feedback);
}

/** Share of an output that reaches the phase within a frame, for a wave of so many cycles a frame. */
export function paceOfFeedback(feedback: number, speed: number): number {
  const wild = wildness(feedback);
  return Math.min(0.5, 20 * speed) * (1 - wild) + wild;
}

/** Both reads at a place of the cycle. */
function valueAt(q: number, copy: number, gain: number, shift: number): number {
  const one = first[copy];
  const k = q | 0;
  const a = one[k];
  const value = a + (one[k + 1] - a) * (q - k);
  if (gain === 0) return value;
  const two = second[copy];
  let p = q + shift;
  if (p >= TABLE) p -= TABLE;
  const m = p | 0;
  const b = two[m];
  return (blends ? 1 - gain : 1) * value + gain * (b + (two[m + 1] - b) * (p - m));
}

/**
 * A wave whose phase others move (radians), whose speed they multiply, which feeds back on itself and whose cycle is
 * bent. The two halves of a bent cycle run at different speeds, so each reads its own pitch copy; they meet at 0.
 */
export function renderBentWave(
  state: CyclicState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
  feedback: number,
  bend: number,
): void {
  const top = Math.max(speedFrom, speedTo);
  const stretch = reach(from, to, moves, factors, top) * (1 + 2 * feedback);
  const middle = Math.max(0.5 - 0.48 * bend, Math.min(0.5, 4 * top));
  const quick = copyAt((top * stretch * 0.5) / middle);
  const calm = copyAt((top * stretch * 0.5) / (1 - middle));
  state.copies[i] = calm;
  // Sidebands may lie anywhere: where none fits, the bare sine stands in for the wave.
  const quickCopy = Math.max(quick, 0);
  const calmCopy = Math.max(calm, 0);
  if (top > 0.45) {
    out.fill(0, from, to);
    return;
  }
  const turning = middle * TABLE;
  const quickPace = 0.5 / middle;
  const calmPace = 0.5 / (1 - middle);
  const back = reachOfFeedback(feedback) * PER_RADIAN;
  const pace = paceOfFeedback(feedback, top);
  const over = 1 / (to - from);
  const slope = (speedTo - speedFrom) * TABLE * over;
  const gainStep = (secondTo - secondFrom) * over;
  const shiftStep = (shiftTo - shiftFrom) * over;
  let gain = secondFrom;
  let shift = shiftFrom;
  let phase = state.phases[i];
  let speed = speedFrom * TABLE;
  let last = state.last[i];
  let fedBack = state.fedBack[i];
  for (let n = from; n < to; n++) {
    gain += gainStep;
    shift += shiftStep;
    let q = phase + back * fedBack;
    if (moves !== null) q += moves[n] * PER_RADIAN;
    q -= TABLE * Math.floor(q / TABLE);
    const value =
      q < turning
        ? valueAt(q * quickPace, quickCopy, gain, shift)
        : valueAt(HALF + (q - turning) * calmPace, calmCopy, gain, shift);
    out[n] = value;
    fedBack += pace * (0.5 * (value + last) - fedBack);
    last = value;
    phase += factors === null ? speed : speed * factors[n];
    speed += slope;
    phase -= TABLE * Math.floor(phase / TABLE);
  }
  state.phases[i] = phase;
  state.last[i] = last;
  state.fedBack[i] = fedBack;
}

/** Marks where this oscillator's cycle begins, for one that it restarts. To be asked before it is rendered. */
export function markRestarts(
  state: CyclicState,
  i: number,
  marks: Float32Array,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
  factors: Float32Array | null,
): void {
  let phase = state.phases[i];
  let speed = speedFrom * TABLE;
  const slope = ((speedTo - speedFrom) * TABLE) / (to - from);
  for (let n = from; n < to; n++) {
    const pace = factors === null ? speed : speed * factors[n];
    marks[n] = pace > 0 && phase < pace ? phase / pace : -1;
    phase += pace;
    speed += slope;
    phase -= TABLE * Math.floor(phase / TABLE);
  }
}

/**
 * The run that restarts wherever it is told, laid over `out` by `depth`. The step at a restart is spread over the frame
 * before and the one behind, so this run comes one frame late. A `soft` restart waits for the second half of the cycle.
 */
export function renderSyncedWave(
  state: CyclicState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
  marks: Float32Array,
  soft: boolean,
  depth: number,
): void {
  const copy = copyAt(Math.max(speedFrom, speedTo));
  if (copy < 0) return;
  const gain = secondTo;
  const shift = shiftTo;
  const slope = ((speedTo - speedFrom) * TABLE) / (to - from);
  let phase = state.syncedPhases[i];
  let speed = speedFrom * TABLE;
  let held = state.heldBack[i];
  for (let n = from; n < to; n++) {
    let ahead = 0;
    let behind = 0;
    const since = marks[n];
    if (since >= 0 && (!soft || phase > HALF)) {
      let before = phase - since * speed;
      before -= TABLE * Math.floor(before / TABLE);
      const step = valueAt(0, copy, gain, shift) - valueAt(before, copy, gain, shift);
      ahead = 0.5 * step * since * since;
      behind = -0.5 * step * (1 - since) * (1 - since);
      phase = since * speed;
    }
    otherWave[n] = held + ahead;
    held = valueAt(phase, copy, gain, shift) + behind;
    phase += speed;
    speed += slope;
    if (phase >= TABLE) phase -= TABLE;
  }
  state.syncedPhases[i] = phase;
  state.heldBack[i] = held;
  layOver(out, from, to, depth);
}

function layOver(out: Float32Array, from: number, to: number, depth: number): void {
  if (depth >= 1) for (let n = from; n < to; n++) out[n] = otherWave[n];
  else for (let n = from; n < to; n++) out[n] += (otherWave[n] - out[n]) * depth;
}

/** The bent cycle being read, set by `renderSyncedBentWave`. */
let turning = HALF;
let quickCopy = 0;
let calmCopy = 0;

function bentValueAt(place: number, gain: number, shift: number): number {
  const q = place - TABLE * Math.floor(place / TABLE);
  return q < turning
    ? valueAt((q * HALF) / turning, quickCopy, gain, shift)
    : valueAt(HALF + ((q - turning) * HALF) / (TABLE - turning), calmCopy, gain, shift);
}

/** The same run where its phase is bent too, by all that bends the free one: the knobs keep their say at full depth. */
export function renderSyncedBentWave(
  state: CyclicState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  speedFrom: number,
  speedTo: number,
  marks: Float32Array,
  soft: boolean,
  depth: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
  feedback: number,
  bend: number,
): void {
  const top = Math.max(speedFrom, speedTo);
  if (top > 0.45) return;
  const stretch = reach(from, to, moves, factors, top) * (1 + 2 * feedback);
  const middle = Math.max(0.5 - 0.48 * bend, Math.min(0.5, 4 * top));
  turning = middle * TABLE;
  quickCopy = Math.max(copyAt((top * stretch * 0.5) / middle), 0);
  calmCopy = Math.max(copyAt((top * stretch * 0.5) / (1 - middle)), 0);
  const gain = secondTo;
  const shift = shiftTo;
  const back = reachOfFeedback(feedback) * PER_RADIAN;
  const pace = paceOfFeedback(feedback, top);
  const slope = ((speedTo - speedFrom) * TABLE) / (to - from);
  let phase = state.syncedPhases[i];
  let speed = speedFrom * TABLE;
  let held = state.heldBack[i];
  let last = state.syncedLast[i];
  let fedBack = state.syncedFedBack[i];
  for (let n = from; n < to; n++) {
    const move = back * fedBack + (moves === null ? 0 : moves[n] * PER_RADIAN);
    const advance = factors === null ? speed : speed * factors[n];
    let ahead = 0;
    let behind = 0;
    const since = marks[n];
    if (since >= 0 && (!soft || phase > HALF)) {
      const step = bentValueAt(move, gain, shift) - bentValueAt(phase - since * advance + move, gain, shift);
      ahead = 0.5 * step * since * since;
      behind = -0.5 * step * (1 - since) * (1 - since);
      phase = since * advance;
    }
    otherWave[n] = held + ahead;
    const value = bentValueAt(phase + move, gain, shift);
    held = value + behind;
    fedBack += pace * (0.5 * (value + last) - fedBack);
    last = value;
    phase += advance;
    speed += slope;
    phase -= TABLE * Math.floor(phase / TABLE);
  }
  state.syncedPhases[i] = phase;
  state.heldBack[i] = held;
  state.syncedLast[i] = last;
  state.syncedFedBack[i] = fedBack;
  layOver(out, from, to, depth);
}
