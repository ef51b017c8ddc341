/** A drawn curve as lanes and envelopes follow it: its points as flat numbers, read without leaving garbage. */
import { bendSlope, type CurvePoint } from '../../../vocabulary/index';

/** Time and value of a point, the height of the way to the next one, and how much steeper that ends than it began. */
const ROW = 4;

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

  /** In place: a time becomes the value there, 0 on an empty curve. */
  readAt(io: Float64Array, at: number): void {
    const { rows, count } = this;
    const t = io[at];
    let low = 0;
    let high = count;
    while (low < high) {
      const middle = (low + high) >> 1;
      if (rows[ROW * middle] <= t) low = middle + 1;
      else high = middle;
    }
    if (low === 0 || low === count) {
      io[at] = count === 0 ? 0 : rows[low === 0 ? 1 : ROW * (count - 1) + 1];
      return;
    }
    const from = ROW * (low - 1);
    const u = (t - rows[from]) / (rows[from + ROW] - rows[from]);
    io[at] = rows[from + 1] + (rows[from + 2] * u) / (u + (1 - u) * rows[from + 3]);
  }
}
