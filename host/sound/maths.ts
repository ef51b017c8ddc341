/**
 * The slow functions and the random numbers of the sound room. Browsers may differ in the last digit of `Math.sin` and
 * its kin, and a render must give the same samples everywhere: so everything here is built from additions,
 * multiplications and divisions alone.
 */
export const TAU = 2 * Math.PI;

const TWO_OVER_PI = 0.6366197723675814;
const HALF_PI_HIGH = 1.5707963267341256;
const HALF_PI_LOW = 6.077100506506192e-11;
const LN2 = Math.LN2;
const LOG2_E = Math.LOG2E;
const DB_TO_LOG2 = 0.16609640474436813;
const LOG2_TO_DB = 6.020599913279624;

/** 2^n for every whole n that a number can hold, from -1075 (0 by then) to 1024 (infinity). */
const LOWEST_POWER = -1075;
const powersOfTwo = new Float64Array(2100);
for (let n = 0, up = 1; n <= 1024; n++, up *= 2) powersOfTwo[n - LOWEST_POWER] = up;
for (let n = -1, down = 0.5; n >= LOWEST_POWER; n--, down *= 0.5) powersOfTwo[n - LOWEST_POWER] = down;

const asNumber = new Float64Array(1);
const asWords = new Int32Array(asNumber.buffer);
asNumber[0] = 1;
const HIGH = asWords[1] === 0 ? 0 : 1;

/**
 * A number that crosses a call may be boxed, and leaves garbage behind. What runs all the time therefore uses the forms
 * that end in `At`: they work in place on one number of an array.
 */
const cell = new Float64Array(2);

/** Sine and cosine on -pi/4..pi/4. */
function sineNearAt(io: Float64Array, at: number): void {
  const r = io[at];
  const s = r * r;
  io[at] =
    r +
    r *
      s *
      (-1 / 6 +
        s *
          (1 / 120 +
            s * (-1 / 5040 + s * (1 / 362880 + s * (-1 / 39916800 + s * (1 / 6227020800 - s / 1307674368000))))));
}

function cosineNearAt(io: Float64Array, at: number): void {
  const s = io[at] * io[at];
  io[at] =
    1 +
    s *
      (-1 / 2 +
        s * (1 / 24 + s * (-1 / 720 + s * (1 / 40320 + s * (-1 / 3628800 + s * (1 / 479001600 - s / 87178291200))))));
}

/** Leaves what lies beyond the last whole quarter of a turn, and answers how many of those there are. */
function quartersAt(io: Float64Array, at: number): number {
  const x = io[at];
  const n = Math.floor(x * TWO_OVER_PI + 0.5);
  io[at] = x - n * HALF_PI_HIGH - n * HALF_PI_LOW;
  return n - 4 * Math.floor(n * 0.25);
}

export function sinAt(io: Float64Array, at: number): void {
  const quarter = quartersAt(io, at);
  if (quarter === 0 || quarter === 2) sineNearAt(io, at);
  else cosineNearAt(io, at);
  if (quarter >= 2) io[at] = -io[at];
}

export function sin(x: number): number {
  cell[0] = x;
  sinAt(cell, 0);
  return cell[0];
}

export function cosAt(io: Float64Array, at: number): void {
  const quarter = quartersAt(io, at);
  if (quarter === 0 || quarter === 2) cosineNearAt(io, at);
  else sineNearAt(io, at);
  if (quarter === 1 || quarter === 2) io[at] = -io[at];
}

export function cos(x: number): number {
  cell[0] = x;
  cosAt(cell, 0);
  return cell[0];
}

export function tanAt(io: Float64Array, at: number): void {
  const quarter = quartersAt(io, at);
  cell[1] = io[at];
  sineNearAt(io, at);
  cosineNearAt(cell, 1);
  io[at] = quarter === 0 || quarter === 2 ? io[at] / cell[1] : -cell[1] / io[at];
}

export function tan(x: number): number {
  cell[0] = x;
  tanAt(cell, 0);
  return cell[0];
}

/** 2^x for x near 0: only to build the table below. */
function exp2Near(x: number): number {
  const r = x * Math.LN2;
  let sum = 1;
  for (let n = 24; n > 0; n--) sum = 1 + (r * sum) / n;
  return sum;
}

const PARTS = 1024;
const partPowers = Float64Array.from({ length: PARTS }, (_, k) => exp2Near(k / PARTS));
const PART_LN2 = Math.LN2 / PARTS;

export function exp2At(io: Float64Array, at: number): void {
  const held = Math.min(1024, Math.max(LOWEST_POWER, io[at]));
  // A whole number through and through: `Math.floor` would leave garbage behind.
  const n = ((held - LOWEST_POWER) | 0) + LOWEST_POWER;
  const parts = (held - n) * PARTS;
  const k = parts | 0;
  const r = (parts - k) * PART_LN2;
  io[at] = powersOfTwo[n - LOWEST_POWER] * partPowers[k] * (1 + r * (1 + r * (0.5 + r * (1 / 6))));
}

export function exp2(x: number): number {
  cell[0] = x;
  exp2At(cell, 0);
  return cell[0];
}

/** Minus infinity at 0, no number below. */
export function log2At(io: Float64Array, at: number): void {
  let x = io[at];
  if (!(x > 0) || x === Number.POSITIVE_INFINITY) {
    io[at] = x === 0 ? Number.NEGATIVE_INFINITY : x > 0 ? x : Number.NaN;
    return;
  }
  let exponent = 0;
  if (x < 1e-300) {
    x *= 18014398509481984;
    exponent = -54;
  }
  asNumber[0] = x;
  const high = asWords[HIGH];
  exponent += ((high >>> 20) & 0x7ff) - 1023;
  asWords[HIGH] = (high & 0xfffff) | 0x3ff00000;
  let m = asNumber[0];
  if (m > Math.SQRT2) {
    m *= 0.5;
    exponent++;
  }
  const s = (m - 1) / (m + 1);
  const q = s * s;
  const near =
    2 *
    s *
    (1 +
      q *
        (1 / 3 +
          q *
            (1 / 5 + q * (1 / 7 + q * (1 / 9 + q * (1 / 11 + q * (1 / 13 + q * (1 / 15 + q * (1 / 17 + q / 19)))))))));
  io[at] = exponent + near * LOG2_E;
}

export function log2(x: number): number {
  cell[0] = x;
  log2At(cell, 0);
  return cell[0];
}

export function exp(x: number): number {
  return exp2(x * LOG2_E);
}

export function ln(x: number): number {
  return log2(x) * LN2;
}

/** x to the power y, for x of at least 0. */
export function pow(x: number, y: number): number {
  if (y === 0) return 1;
  return exp2(y * log2(x));
}

export function dbToGainAt(io: Float64Array, at: number): void {
  io[at] *= DB_TO_LOG2;
  exp2At(io, at);
}

export function dbToGain(db: number): number {
  return exp2(db * DB_TO_LOG2);
}

export function gainToDbAt(io: Float64Array, at: number): void {
  log2At(io, at);
  io[at] *= LOG2_TO_DB;
}

export function gainToDb(gain: number): number {
  return log2(gain) * LOG2_TO_DB;
}

/** The way from 0 to 1 that sets out and arrives softly: what fades along it makes no tick. */
export function eased(x: number): number {
  return x * x * (3 - 2 * x);
}

function mix(h: number, word: number): number {
  let k = Math.imul(word, 0xcc9e2d51);
  k = (k << 15) | (k >>> 17);
  h ^= Math.imul(k, 0x1b873593);
  h = (h << 13) | (h >>> 19);
  return (Math.imul(h, 5) + 0xe6546b64) | 0;
}

/** One whole number of 32 bits out of four. */
export function hash32(a: number, b: number, c: number, d: number): number {
  let h = mix(mix(mix(mix(0x9747b28c, a | 0), b | 0), c | 0), d | 0);
  h ^= h >>> 16;
  h = Math.imul(h, 0x85ebca6b);
  h ^= h >>> 13;
  h = Math.imul(h, 0xc2b2ae35);
  return (h ^ (h >>> 16)) >>> 0;
}

/** A row of random numbers that depends on nothing but its seed. */
export class Random {
  private state: number;

  constructor(seed: number) {
    this.state = seed | 0;
  }

  reseed(seed: number): void {
    this.state = seed | 0;
  }

  /** 0 up to, but not including, 1. */
  next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let t = this.state;
    t = Math.imul(t ^ (t >>> 15), t | 1);
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61);
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296;
  }

  /** -1..1. */
  bipolar(): number {
    return this.next() * 2 - 1;
  }
}
