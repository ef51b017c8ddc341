/** A drawn curve as lanes and envelopes follow it: its points as flat numbers, read without leaving garbage. */
import { bendSlope, type CurvePoint } from '../../../vocabulary/index';

/** Time and value of a point, the height of the way to the next one, and how much steeper that ends than it began. */
const ROW = 4;

/** What differs by less than this nobody hears. */
const CLOSE = 2e-4;
/**
 * Whether a straight line can stand in for what moves so far in a stretch and so much further, or less far, in the next;
 * both as `SLOT_REACH` counts. Where octaves count, even an even pace bends.
 */
export function isClose(change: number, turn: number): boolean {
  return change * change + Math.abs(turn) < CLOSE;
}

export class Curve {
  readonly count: number;
  private readonly rows: Float64Array;

  constructor(points: readonly CurvePoint[]) {
    this.count = points.length;
    this.rows = new Float64Array(ROW * points.length);
    points.forEach(({ t, v, b }, n) => {
      const next = points[n + 1];
      this.rows.set([t, v, next ? next.v - v : 0, bendSlope(1, b)], ROW * n);
    });
  }

  /** Time of the last point. */
  get length(): number {
    return this.count === 0 ? 0 : this.rows[ROW * (this.count - 1)];
  }

  /** How many points lie at the time in `io` or before it. */
  private passed(io: Float64Array, at: number): number {
    const { rows, count } = this;
    const t = io[at];
    let low = 0;
    let high = count;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (rows[ROW * middle] <= t) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** Whether a point lies between two times, which stand in `io`. */
  turns(io: Float64Array, at: number): boolean {
    return this.passed(io, at) !== this.passed(io, at + 1);
  }

  /** Whether `isClose` finds a straight line from one time to the next; both lie in `io`, then how far the whole height reaches. */
  isStraight(io: Float64Array, at: number): boolean {
    const { rows, count } = this;
    const low = this.passed(io, at);
    if (low !== this.passed(io, at + 1)) return false;
    if (low === 0 || low === count) return true;
    const from = ROW * (low - 1);
    const height = rows[from + 2] * io[at + 2];
    const steeper = rows[from + 3];
    const length = rows[from + ROW] - rows[from];
    const share = (io[at + 1] - io[at]) / length;
    const u = (io[at] - rows[from]) / length;
    // A bent line turns most at the end of the stretch at which it is steepest.
    const pace = u + (1 - u) * steeper;
    const sharpest = Math.min(pace, pace + share * (1 - steeper));
    const rise = (height * share * steeper) / (sharpest * sharpest);
    return isClose(rise, (2 * rise * share * (1 - steeper)) / sharpest);
  }

  /** In place: a time becomes the value there, 0 on an empty curve. */
  readAt(io: Float64Array, at: number): void {
    const { rows, count } = this;
    const t = io[at];
    const low = this.passed(io, at);
    if (low === 0 || low === count) {
      io[at] = count === 0 ? 0 : rows[low === 0 ? 1 : ROW * (count - 1) + 1];
      return;
    }
    const from = ROW * (low - 1);
    const u = (t - rows[from]) / (rows[from + ROW] - rows[from]);
    io[at] = rows[from + 1] + (rows[from + 2] * u) / (u + (1 - u) * rows[from + 3]);
  }

  /** In place: a time becomes the mean from there on over the length behind it in `io`. The curve goes round. */
  meanAt(io: Float64Array, at: number): void {
    const { rows, count } = this;
    const whole = Math.min(1, io[at + 1]);
    let low = this.passed(io, at);
    let t = io[at];
    let left = whole;
    let sum = 0;
    while (left > 0) {
      const length = Math.min(left, (low === count ? 1 : rows[ROW * low]) - t);
      if (low === 0 || low === count) sum += length * rows[low === 0 ? 1 : ROW * (count - 1) + 1];
      else if (length > 0) {
        const from = ROW * (low - 1);
        const share = 1 / (rows[from + ROW] - rows[from]);
        const r = rows[from + 3];
        const first = (t - rows[from]) * share;
        const last = first + length * share;
        const middle = (first + last) / 2;
        // Three places of the bend tell its mean closely enough, and that of a straight line exactly.
        const covered =
          first / (first + (1 - first) * r) +
          (4 * middle) / (middle + (1 - middle) * r) +
          last / (last + (1 - last) * r);
        sum += length * (rows[from + 1] + (rows[from + 2] * covered) / 6);
      }
      left -= length;
      t = low === count ? 0 : t + length;
      low = low === count ? 0 : low + 1;
    }
    io[at] = sum / whole;
  }
}
