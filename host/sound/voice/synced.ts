/**
 * The run of an oscillator that another one restarts. Its waves are drawn as what they are, lines that jump and bend, and
 * every corner is rounded off: so the cycle may be torn up anywhere, at any pitch.
 */
import { OSC_TYPE_IDS } from '../../../vocabulary/index';
import { pow, TAU } from '../maths';
import { otherWave, RUN, run } from './buffers';
import { CORNER, FINE, JUMP, KINK, LATE } from './corner';
import { BACK, bendCycle, bent, type CyclicState, PACE, TOP_SPEED, TURNING } from './cyclic';
import { copyAt, SAW as SAWS, SINE, TABLE } from './tables';

const sine = SINE[0];

/** Levels of what the wave is made of, and where in the cycle its sawtooths jump. */
const made = new Float64Array(6);
const SAW = 0;
const SAW_AT = 1;
const OTHER = 2;
const OTHER_AT = 3;
const TRIANGLE = 4;
const ROUND = 5;

/** Where the two halves of the played cycle meet, and how fast each runs through the wave. */
const halves = new Float64Array(3);
const MEET = 0;
const QUICK = 1;
const CALM = 2;

/** Corners of the played cycle: place, jump, and by how much its slope grows. */
const corners = new Float64Array(3 * 6);
let cornerCount = 0;

/** What `look` is asked, a place; and what it finds there: the wave's height, the slope of its lines and of its sine. */
const seen = new Float64Array(4);
const PLACE = 0;
const HEIGHT = 1;
const LINES = 2;
const CURVE = 3;

/** A way through the cycle: from where to where, how fast, and how many frames ago it ended. */
const way = new Float64Array(4);
const START = 0;
const END = 1;
const SPEED = 2;
const SINCE = 3;

/** A corner to be rounded: how many frames ago, its jump, and what its slope grows by in a frame. */
const sharp = new Float64Array(3);

/** Settles what the chosen wave is made of. */
function makeWave(type: number): void {
  const shape = run[RUN.shapeTo];
  made.fill(0);
  made[SAW_AT] = 0.5;
  if (type === OSC_TYPE_IDS.saw) made[SAW] = 1;
  else if (type === OSC_TYPE_IDS.triangle) made[TRIANGLE] = 1;
  else if (type === OSC_TYPE_IDS.square) {
    made[SAW] = 1;
    made[OTHER] = -1;
    made[OTHER_AT] = 0.5 - shape - Math.floor(0.5 - shape);
  } else if (type === OSC_TYPE_IDS.morph) {
    // From sine over triangle and square to saw.
    const triangle = Math.min(1, Math.max(0, shape));
    const square = Math.min(1, Math.max(0, shape - 1));
    made[ROUND] = 1 - triangle;
    made[TRIANGLE] = triangle - square;
    made[SAW] = square;
    made[OTHER] = Math.min(1, Math.max(0, shape - 2)) - square;
  } else made[ROUND] = 1;
}

/** Finds its corners, the cycle bent as `bendCycle` has left it. */
function bendWave(): void {
  halves[MEET] = bent[TURNING] / TABLE;
  halves[QUICK] = 0.5 / halves[MEET];
  halves[CALM] = 0.5 / (1 - halves[MEET]);
  const rise = 2 * (made[SAW] + made[OTHER]);
  const crest = 4 * made[TRIANGLE];
  const apart = halves[QUICK] - halves[CALM];
  cornerCount = 0;
  if (made[SAW] !== 0) addCorner(made[SAW_AT], -2 * made[SAW], 0);
  if (made[OTHER] !== 0) addCorner(made[OTHER_AT], -2 * made[OTHER], 0);
  if (made[TRIANGLE] !== 0) {
    addCorner(0.25, 0, -8 * made[TRIANGLE] * halves[QUICK]);
    addCorner(0.75, 0, 8 * made[TRIANGLE] * halves[CALM]);
  }
  if (apart === 0) return;
  addCorner(0, 0, apart * (rise + crest));
  addCorner(0.5, 0, apart * (crest - rise));
}

/** `place` is one of the wave itself, whose halves are played at different speeds. */
function addCorner(place: number, jump: number, growth: number): void {
  const at = 3 * cornerCount++;
  corners[at] = place < 0.5 ? place / halves[QUICK] : halves[MEET] + (place - 0.5) / halves[CALM];
  corners[at + 1] = jump;
  corners[at + 2] = growth;
}

function look(): void {
  const u = seen[PLACE] - Math.floor(seen[PLACE]);
  const quick = u < halves[MEET];
  const pace = quick ? halves[QUICK] : halves[CALM];
  const w = quick ? u * pace : 0.5 + (u - halves[MEET]) * pace;
  let height = 0;
  let lines = 0;
  let at = 0;
  if (made[SAW] !== 0) {
    height = made[SAW] * (2 * (w - made[SAW_AT]) + (u < corners[0] ? 1 : -1));
    lines = 2 * made[SAW];
    at = 3;
  }
  if (made[OTHER] !== 0) {
    height += made[OTHER] * (2 * (w - made[OTHER_AT]) + (u < corners[at] ? 1 : -1));
    lines += 2 * made[OTHER];
  }
  if (made[TRIANGLE] !== 0) {
    const falls = w >= 0.25 && w < 0.75;
    height += made[TRIANGLE] * (falls ? 2 - 4 * w : w < 0.5 ? 4 * w : 4 * w - 4);
    lines += made[TRIANGLE] * (falls ? -4 : 4);
  }
  seen[CURVE] = 0;
  if (made[ROUND] !== 0) {
    const p = w * TABLE;
    const k = p | 0;
    height += made[ROUND] * (sine[k] + (sine[k + 1] - sine[k]) * (p - k));
    seen[CURVE] = made[ROUND] * TAU * sine[(k + TABLE / 4) & (TABLE - 1)] * pace;
  }
  seen[HEIGHT] = height;
  seen[LINES] = lines * pace;
}

/** The height just looked up, with the jumps worn down as in that pitch copy: a sharp one would tear what feeds back. */
function worn(copy: Float32Array): number {
  const u = seen[PLACE] - Math.floor(seen[PLACE]);
  const w = u < halves[MEET] ? u * halves[QUICK] : 0.5 + (u - halves[MEET]) * halves[CALM];
  let value = seen[HEIGHT];
  for (let part = SAW; part <= OTHER; part += 2) {
    if (made[part] === 0) continue;
    const r = w - made[part + 1] - Math.floor(w - made[part + 1]);
    const p = (r < 0.5 ? r + 0.5 : r - 0.5) * TABLE;
    const k = p | 0;
    value += made[part] * (copy[k] + (copy[k + 1] - copy[k]) * (p - k) - (2 * r - 1));
  }
  return value;
}

/** Adds what lies at `way[at]` to the corner in `sharp`, or takes it away. */
function tear(at: number, sign: number): void {
  seen[PLACE] = way[at];
  look();
  const speed = sign * way[SPEED];
  // Lines are heard as late as their corners are round. A sine is heard at once, which its tear makes up for.
  sharp[1] += sign * seen[HEIGHT] + LATE * speed * seen[CURVE];
  sharp[2] += speed * (seen[LINES] + seen[CURVE]);
}

/** Adds to the frames that follow what the corner in `sharp` differs by from a round one. */
function round(tails: Float32Array, start: number, frame: number): void {
  const jump = sharp[1];
  const growth = sharp[2];
  const p = sharp[0] * FINE;
  let k = p | 0;
  const share = p - k;
  for (let n = 0; n < CORNER; n++, k += FINE) {
    const at = start + ((frame + n) & (CORNER - 1));
    tails[at] +=
      jump * (JUMP[k] + (JUMP[k + 1] - JUMP[k]) * share) + growth * (KINK[k] + (KINK[k + 1] - KINK[k]) * share);
  }
}

/** Rounds all corners that lie on the way. */
function walk(tails: Float32Array, start: number, frame: number): void {
  const from = way[START];
  const to = way[END];
  const speed = way[SPEED];
  const wholeFrom = Math.floor(from);
  const wholeTo = Math.floor(to);
  for (let k = 0; k < cornerCount; k++) {
    const place = corners[3 * k];
    const before = wholeFrom + (from - wholeFrom >= place ? 1 : 0);
    const after = wholeTo + (to - wholeTo >= place ? 1 : 0);
    if (before === after) continue;
    const at = Math.max(before, after) - 1 + place;
    sharp[0] = way[SINCE] + Math.min(1 - way[SINCE], Math.max(0, (to - at) / speed));
    // Passed backwards, a fall is a rise.
    sharp[1] = (after - before) * corners[3 * k + 1];
    sharp[2] = Math.abs(speed) * corners[3 * k + 2];
    round(tails, start, frame);
  }
}

/**
 * Lays the restarted run over `out` by the sync's depth. A `soft` restart waits for the second half of the cycle. All that
 * bends the free run bends this one too.
 */
export function renderSyncedWave(
  state: CyclicState,
  i: number,
  type: number,
  out: Float32Array,
  from: number,
  to: number,
  marks: Float32Array,
  soft: boolean,
  moves: Float32Array | null,
  factors: Float32Array | null,
): void {
  if (Math.max(run[RUN.speed], run[RUN.speedTo]) > 0.45) return;
  bendCycle(from, to, moves, factors);
  makeWave(type);
  bendWave();
  const { tails } = state;
  const start = i * CORNER;
  const back = bent[BACK] / TABLE;
  const pace = bent[PACE];
  const fed = SAWS[Math.max(0, copyAt(bent[TOP_SPEED]))];
  const slope = (run[RUN.speedTo] - run[RUN.speed]) / (to - from);
  let speed = run[RUN.speed];
  let phase = state.syncedPhases[i];
  let place = state.syncedPlaces[i];
  let last = state.syncedLast[i];
  let fedBack = state.syncedFedBack[i];
  for (let n = from; n < to; n++) {
    const move = back * fedBack + (moves === null ? 0 : moves[n] / TAU);
    const advance = factors === null ? speed : speed * factors[n];
    const since = marks[n];
    const pass = phase + move - place;
    way[SPEED] = pass;
    way[START] = place;
    way[SINCE] = 0;
    if (since >= 0 && (!soft || phase > 0.5)) {
      way[END] = place + (1 - since) * pass;
      way[SINCE] = since;
      walk(tails, start, n);
      phase = since * advance;
      way[START] = phase + move - since * pass;
      way[SINCE] = 0;
      sharp[0] = since;
      sharp[1] = 0;
      sharp[2] = 0;
      tear(END, -1);
      tear(START, 1);
      round(tails, start, n);
    }
    place = phase + move;
    way[END] = place;
    walk(tails, start, n);
    seen[PLACE] = place;
    look();
    const at = start + (n & (CORNER - 1));
    otherWave[n] = seen[HEIGHT] - LATE * pass * seen[LINES] + tails[at];
    const value = back === 0 ? 0 : worn(fed);
    tails[at] = 0;
    fedBack += pace * (0.5 * (value + last) - fedBack);
    last = value;
    phase += advance;
    speed += slope;
    const whole = Math.floor(phase);
    phase -= whole;
    place -= whole;
  }
  state.syncedPhases[i] = phase;
  state.syncedPlaces[i] = place;
  state.syncedLast[i] = last;
  state.syncedFedBack[i] = fedBack;
  // Noise has no cycle to restart: as Feedback turns the wave into it, the free run takes over.
  const left = 1 - pow(run[RUN.feedback], 5);
  let depth = run[RUN.depth] * left;
  const depthStep = (run[RUN.depthTo] * left - depth) / (to - from);
  for (let n = from; n < to; n++) {
    depth += depthStep;
    out[n] += (otherWave[n] - out[n]) * depth;
  }
}
