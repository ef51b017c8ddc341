/**
 * The oscillators with a cycle: sine, triangle, saw, square and morph, read from the pitch copies of their tables. Each
 * is at most two reads, so one loop serves an undisturbed wave and another everything that bends its phase.
 */
import { OSC_TYPE_IDS } from '../../../vocabulary/index';
import { pow, TAU } from '../maths';
import { otherWave, RUN, run } from './buffers';
import { CORNER } from './corner';
import { copyAt, SAW, SINE, SQUARE, TABLE, TRIANGLE } from './tables';

const HALF = TABLE / 2;
const PER_RADIAN = TABLE / TAU;

/** Of every oscillator copy of a voice. */
export class CyclicState {
  /** In points of the table. */
  readonly phases: Float64Array;
  /**
   * Of the run that another oscillator restarts, in cycles: its phase, where all that moves it has put the last frame, its
   * own feedback, and what is still to come of the corners it has rounded.
   */
  readonly syncedPhases: Float64Array;
  readonly syncedPlaces: Float64Array;
  readonly syncedLast: Float64Array;
  readonly syncedFedBack: Float64Array;
  readonly tails: Float32Array;
  /** The last output, and what of it all feeds back. */
  readonly last: Float64Array;
  readonly fedBack: Float64Array;
  /** The pitch copy read last, -2 for none yet. */
  readonly copies: Int8Array;
  /** Where the phase is bent: the copy of the quicker half, and the highest speeds in this and in the last `WATCH`. */
  readonly quickCopies: Int8Array;
  readonly tops: Float64Array;
  readonly formerTops: Float64Array;
  readonly watched: Float64Array;

  constructor(count: number) {
    this.phases = new Float64Array(count);
    this.syncedPhases = new Float64Array(count);
    this.syncedPlaces = new Float64Array(count);
    this.tails = new Float32Array(count * CORNER);
    this.syncedLast = new Float64Array(count);
    this.syncedFedBack = new Float64Array(count);
    this.last = new Float64Array(count);
    this.fedBack = new Float64Array(count);
    this.copies = new Int8Array(count);
    this.quickCopies = new Int8Array(count);
    this.tops = new Float64Array(count);
    this.formerTops = new Float64Array(count);
    this.watched = new Float64Array(count);
  }

  /** `turn` is the place in the cycle, 0..1. */
  start(i: number, turn: number): void {
    this.phases[i] = turn * TABLE;
    this.syncedPhases[i] = turn;
    this.syncedPlaces[i] = turn;
    this.tails.fill(0, i * CORNER, (i + 1) * CORNER);
    this.syncedLast[i] = 0;
    this.syncedFedBack[i] = 0;
    this.last[i] = 0;
    this.fedBack[i] = 0;
    this.copies[i] = -2;
    this.tops[i] = 0;
    this.formerTops[i] = 0;
    this.watched[i] = 0;
  }

  /** Lets `to` go on from where `i` stands. */
  copy(i: number, to: number): void {
    this.phases[to] = this.phases[i];
    this.syncedPhases[to] = this.syncedPhases[i];
    this.syncedPlaces[to] = this.syncedPlaces[i];
    this.tails.copyWithin(to * CORNER, i * CORNER, (i + 1) * CORNER);
    this.syncedLast[to] = this.syncedLast[i];
    this.syncedFedBack[to] = this.syncedFedBack[i];
    this.last[to] = this.last[i];
    this.fedBack[to] = this.fedBack[i];
    this.copies[to] = this.copies[i];
    this.quickCopies[to] = this.quickCopies[i];
    this.tops[to] = this.tops[i];
    this.formerTops[to] = this.formerTops[i];
    this.watched[to] = this.watched[i];
  }
}

/** The tables of the wave being rendered, set by `chooseWave`. */
let first: readonly Float32Array[] = SINE;
let second: readonly Float32Array[] = SINE;
/** What the second read adds, the first gives up. */
let blends = false;
/** Gain of the second read and the points by which it lies further on, at both ends of the stretch. */
const reads = new Float64Array(4);
const GAIN = 0;
const GAIN_TO = 1;
const SHIFT = 2;
const SHIFT_TO = 3;

export function chooseWave(type: number): void {
  reads[GAIN] = 0;
  reads[GAIN_TO] = 0;
  blends = false;
  switch (type) {
    case OSC_TYPE_IDS.triangle:
      first = TRIANGLE;
      return;
    case OSC_TYPE_IDS.saw:
      first = SAW;
      return;
    case OSC_TYPE_IDS.square:
      if (run[RUN.shape] === 0.5 && run[RUN.shapeTo] === 0.5) {
        first = SQUARE;
        return;
      }
      first = SAW;
      second = SAW;
      reads[GAIN] = -1;
      reads[GAIN_TO] = -1;
      reads[SHIFT] = run[RUN.shape] * TABLE;
      reads[SHIFT_TO] = run[RUN.shapeTo] * TABLE;
      return;
    case OSC_TYPE_IDS.morph: {
      const shape = run[RUN.shapeTo];
      const part = shape >= 2 ? 2 : shape >= 1 ? 1 : 0;
      first = part === 0 ? SINE : part === 1 ? TRIANGLE : SQUARE;
      second = part === 0 ? TRIANGLE : part === 1 ? SQUARE : SAW;
      reads[GAIN] = Math.min(1, Math.max(0, run[RUN.shape] - part));
      reads[GAIN_TO] = shape - part;
      reads[SHIFT] = 0;
      reads[SHIFT_TO] = 0;
      blends = true;
      return;
    }
    default:
      first = SINE;
  }
}

/** Whether the chosen wave is a single read, which alone takes its level from `run`. */
function isSingle(): boolean {
  return reads[GAIN] === 0 && reads[GAIN_TO] === 0;
}

/** The tables of a chosen wave that is a single read, null for any other. */
export function singleWave(): readonly Float32Array[] | null {
  return isSingle() ? first : null;
}

/** Reads from `phases[i]` on, and leaves there where it has got to when `keeps`. */
function single(
  out: Float32Array,
  from: number,
  to: number,
  table: Float32Array,
  phases: Float64Array,
  i: number,
  keeps: boolean,
): void {
  const over = 1 / (to - from);
  const rise = (run[RUN.levelTo] - run[RUN.level]) * over;
  const slope = (run[RUN.speedTo] - run[RUN.speed]) * TABLE * over;
  let level = run[RUN.level];
  let phase = phases[i];
  let speed = run[RUN.speed] * TABLE;
  for (let n = from; n < to; n++) {
    level += rise;
    const k = phase | 0;
    const a = table[k];
    out[n] = level * (a + (table[k + 1] - a) * (phase - k));
    phase += speed;
    speed += slope;
    if (phase >= TABLE) phase -= TABLE;
  }
  if (keeps) phases[i] = phase;
}

function double(
  out: Float32Array,
  from: number,
  to: number,
  copy: number,
  phases: Float64Array,
  i: number,
  keeps: boolean,
): void {
  const one = first[copy];
  const two = second[copy];
  const over = 1 / (to - from);
  const gainStep = (reads[GAIN_TO] - reads[GAIN]) * over;
  const shiftStep = (reads[SHIFT_TO] - reads[SHIFT]) * over;
  const slope = (run[RUN.speedTo] - run[RUN.speed]) * TABLE * over;
  const gives = blends ? 1 : 0;
  let gain = reads[GAIN];
  let shift = reads[SHIFT];
  let phase = phases[i];
  let speed = run[RUN.speed] * TABLE;
  for (let n = from; n < to; n++) {
    gain += gainStep;
    shift += shiftStep;
    const k = phase | 0;
    const a = one[k];
    let q = phase + shift;
    if (q >= TABLE) q -= TABLE;
    const m = q | 0;
    const b = two[m];
    out[n] = (1 - gives * gain) * (a + (one[k + 1] - a) * (phase - k)) + gain * (b + (two[m + 1] - b) * (q - m));
    phase += speed;
    speed += slope;
    if (phase >= TABLE) phase -= TABLE;
  }
  if (keeps) phases[i] = phase;
}

/** An undisturbed wave. */
export function renderWave(state: CyclicState, i: number, out: Float32Array, from: number, to: number): void {
  const { copies, phases } = state;
  const copy = copyAt(Math.max(run[RUN.speed], run[RUN.speedTo]));
  const before = copies[i];
  copies[i] = copy;
  if (copy < 0) {
    out.fill(0, from, to);
    return;
  }
  const simple = isSingle();
  const fades = before !== copy && before >= 0 && !(simple && first === SINE);
  if (fades) {
    if (simple) single(otherWave, from, to, first[before], phases, i, false);
    else double(otherWave, from, to, before, phases, i, false);
  }
  if (simple) single(out, from, to, first[copy], phases, i, true);
  else double(out, from, to, copy, phases, i, true);
  if (fades) fadeOver(out, from, to);
}

/** What the pitch copies before this one play, in `otherWave`, gives way to what they play now. */
function fadeOver(out: Float32Array, from: number, to: number): void {
  const share = 1 / (to - from);
  for (let n = from, old = 1; n < to; n++) {
    old -= share;
    out[n] += (otherWave[n] - out[n]) * old;
  }
}

/**
 * Adds an undisturbed single wave to both sides, each at its level: the same as rendering it and letting it in after that,
 * but in one go, because stacked copies are mostly such waves. Answers false, and does nothing, where its pitch copy
 * changes.
 */
export function addWave(
  state: CyclicState,
  i: number,
  tables: readonly Float32Array[],
  left: Float32Array,
  right: Float32Array,
  from: number,
  to: number,
): boolean {
  const { copies, phases } = state;
  const copy = copyAt(Math.max(run[RUN.speed], run[RUN.speedTo]));
  if (copy !== copies[i] || copy < 0) return false;
  const table = tables[copy];
  const over = 1 / (to - from);
  const slope = (run[RUN.speedTo] - run[RUN.speed]) * TABLE * over;
  let level = run[RUN.level];
  let levelRight = run[RUN.right];
  const step = (run[RUN.levelTo] - level) * over;
  const stepRight = (run[RUN.rightTo] - levelRight) * over;
  let phase = phases[i];
  let speed = run[RUN.speed] * TABLE;
  for (let n = from; n < to; n++) {
    level += step;
    levelRight += stepRight;
    const k = phase | 0;
    const a = table[k];
    const value = a + (table[k + 1] - a) * (phase - k);
    left[n] += level * value;
    right[n] += levelRight * value;
    phase += speed;
    speed += slope;
    if (phase >= TABLE) phase -= TABLE;
  }
  phases[i] = phase;
  return true;
}

/**
 * How the cycle being rendered is bent, set by `bendCycle`. Its two halves run at different speeds, so each reads its own
 * pitch copy; they meet at 0.
 */
export const bent = new Float64Array(5);
/** Where the first half ends, in points. */
export const TURNING = 0;
/** How far the last outputs move the phase, in points, and the share of an output that gets there within a frame. */
export const BACK = 1;
export const PACE = 2;
/** The highest speed of the phase, in cycles per frame. */
export const TOP_SPEED = 3;
/** How much noise feeds back beside the last outputs. */
export const NOISE = 4;

/** Noise, -0.5..0.5: the last digits of the place that has just been read. Once some of it feeds back, no two are alike. */
export function noiseAt(place: number): number {
  const digits = place * 65521.7;
  return digits - Math.floor(digits) - 0.5;
}

/** Works out `bent` from Pd, Feedback and all that moves the phase (in radians) or its speed. */
export function bendCycle(from: number, to: number, moves: Float32Array | null, factors: Float32Array | null): void {
  const top = Math.max(run[RUN.speed], run[RUN.speedTo], 1e-6);
  const feedback = run[RUN.feedback];
  let most = 1;
  if (factors !== null) for (let n = from; n < to; n++) most = Math.max(most, Math.abs(factors[n]));
  if (moves !== null) {
    let steepest = 0;
    for (let n = from + 1; n < to; n++) steepest = Math.max(steepest, Math.abs(moves[n] - moves[n - 1]));
    most += steepest / (TAU * top);
  }
  bent[TURNING] = TABLE * Math.max(0.5 - 0.48 * run[RUN.bend], Math.min(0.5, 4 * top));
  bent[BACK] = PER_RADIAN * 1.8 * feedback;
  // Only the lower partials feed back, and of an edge not even all: the loop would swing at a quarter of the rate.
  bent[PACE] = Math.min(0.5, 20 * top);
  bent[TOP_SPEED] = top * most * (1 + 6 * feedback);
  // It grows until the phase may be anywhere, at any pitch alike.
  bent[NOISE] = 5 * pow(feedback, 10) * Math.sqrt(2 / bent[PACE] - 1);
}

/** Frames over which the highest speed counts: a period of the slowest oscillator that bends another. */
const WATCH = 2400;

/**
 * Lets `bent` stand for the top speed of a while, not of this stretch alone: what moves the phase is quick and slow within
 * each of its own cycles, and pitch copies that followed it there would fizz.
 */
export function keepTop(state: CyclicState, i: number, frames: number): void {
  const { tops, formerTops, watched } = state;
  watched[i] += frames;
  if (watched[i] > WATCH) {
    watched[i] = 0;
    formerTops[i] = tops[i];
    tops[i] = 0;
  }
  tops[i] = Math.max(tops[i], bent[TOP_SPEED]);
  bent[TOP_SPEED] = Math.max(tops[i], formerTops[i]);
}

/** A wave whose phase others move, whose speed they multiply, which feeds back on itself and whose cycle is bent. */
export function renderBentWave(
  state: CyclicState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
): void {
  if (Math.max(run[RUN.speed], run[RUN.speedTo]) > 0.45) {
    out.fill(0, from, to);
    return;
  }
  const { copies, quickCopies } = state;
  bendCycle(from, to, moves, factors);
  keepTop(state, i, to - from);
  // Sidebands may lie anywhere: where none fits, the bare sine stands in for the wave.
  const turning = bent[TURNING];
  const quick = Math.max(copyAt((bent[TOP_SPEED] * HALF) / turning), 0);
  const calm = Math.max(copyAt((bent[TOP_SPEED] * HALF) / (TABLE - turning)), 0);
  const simple = isSingle();
  const fades = copies[i] >= 0 && (copies[i] !== calm || quickCopies[i] !== quick) && !(simple && first === SINE);
  if (fades) readBent(state, i, otherWave, from, to, moves, factors, quickCopies[i], copies[i], false);
  if (simple && turning === HALF && bent[BACK] === 0 && moves !== null && factors === null) {
    readMoved(state, i, out, from, to, moves, first[calm]);
  } else readBent(state, i, out, from, to, moves, factors, quick, calm, true);
  copies[i] = calm;
  quickCopies[i] = quick;
  if (fades) fadeOver(out, from, to);
}

/** The same for the most usual case: a single wave whose phase another moves, and nothing else. */
function readMoved(
  state: CyclicState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  moves: Float32Array,
  table: Float32Array,
): void {
  const slope = ((run[RUN.speedTo] - run[RUN.speed]) * TABLE) / (to - from);
  let phase = state.phases[i];
  let speed = run[RUN.speed] * TABLE;
  for (let n = from; n < to; n++) {
    const q = phase + moves[n] * PER_RADIAN;
    const whole = Math.floor(q);
    const k = whole & (TABLE - 1);
    const a = table[k];
    out[n] = a + (table[k + 1] - a) * (q - whole);
    phase += speed;
    speed += slope;
    if (phase >= TABLE) phase -= TABLE;
  }
  state.phases[i] = phase;
  state.last[i] = out[to - 1];
  state.fedBack[i] = out[to - 1];
}

/** Reads the bent cycle from the copies of its quicker and its calmer half, and stays where it has got to when it `keeps`. */
function readBent(
  state: CyclicState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  moves: Float32Array | null,
  factors: Float32Array | null,
  quickCopy: number,
  calmCopy: number,
  keeps: boolean,
): void {
  const quickOne = first[quickCopy];
  const calmOne = first[calmCopy];
  const quickTwo = second[quickCopy];
  const calmTwo = second[calmCopy];
  const turning = bent[TURNING];
  const quickPace = HALF / turning;
  const calmPace = HALF / (TABLE - turning);
  const back = bent[BACK];
  const pace = bent[PACE];
  const noise = bent[NOISE];
  const gives = blends ? 1 : 0;
  const over = 1 / (to - from);
  const slope = (run[RUN.speedTo] - run[RUN.speed]) * TABLE * over;
  const gainStep = (reads[GAIN_TO] - reads[GAIN]) * over;
  const shiftStep = (reads[SHIFT_TO] - reads[SHIFT]) * over;
  let gain = reads[GAIN];
  let shift = reads[SHIFT];
  let phase = state.phases[i];
  let speed = run[RUN.speed] * TABLE;
  let last = state.last[i];
  let fedBack = state.fedBack[i];
  for (let n = from; n < to; n++) {
    gain += gainStep;
    shift += shiftStep;
    let q = phase + back * fedBack;
    if (moves !== null) q += moves[n] * PER_RADIAN;
    q -= TABLE * Math.floor(q / TABLE);
    const quick = q < turning;
    q = quick ? q * quickPace : HALF + (q - turning) * calmPace;
    const one = quick ? quickOne : calmOne;
    const k = q | 0;
    const a = one[k];
    let value = a + (one[k + 1] - a) * (q - k);
    if (gain !== 0) {
      const two = quick ? quickTwo : calmTwo;
      q += shift;
      if (q >= TABLE) q -= TABLE;
      const m = q | 0;
      const b = two[m];
      value = (1 - gives * gain) * value + gain * (b + (two[m + 1] - b) * (q - m));
    }
    out[n] = value;
    fedBack += pace * (0.5 * (value + last) + noise * noiseAt(q) - fedBack);
    last = value;
    phase += factors === null ? speed : speed * factors[n];
    speed += slope;
    phase -= TABLE * Math.floor(phase / TABLE);
  }
  if (!keeps) return;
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
  factors: Float32Array | null,
): void {
  let phase = state.phases[i];
  let speed = run[RUN.speed] * TABLE;
  const slope = ((run[RUN.speedTo] - run[RUN.speed]) * TABLE) / (to - from);
  for (let n = from; n < to; n++) {
    const pace = factors === null ? speed : speed * factors[n];
    marks[n] = pace > 0 && phase < pace ? phase / pace : -1;
    phase += pace;
    speed += slope;
    phase -= TABLE * Math.floor(phase / TABLE);
  }
}
