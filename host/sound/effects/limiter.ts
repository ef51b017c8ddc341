/**
 * The limiter at the end of a kit. It hears a peak a little before it sounds, and has the gain down by then along a
 * straight slope, so nothing passes the ceiling and nothing snaps. Without it a soft clip bends the tops.
 */
import { dbToGain, exp } from '../maths';
import { STRETCH } from './effect';

const LONGEST = 0.005;
/** Gains are added up as whole numbers of this fineness: a running sum of fractions would drift. */
const FINE = 1073741824;

export class Limiter {
  private readonly left: Float32Array;
  private readonly right: Float32Array;
  private readonly gains: Float64Array;
  /** The gains that could still be the lowest of the window, and where they stand. */
  private readonly lowest: Float64Array;
  private readonly places: Float64Array;
  private readonly mask: number;
  private first = 0;
  private last = 0;
  private at = 0;
  private reached = 1;
  private sum = 0;
  private lookahead = 0;
  private oldLookahead = 0;
  private fade = 0;
  private inGain = 1;
  private goalGain = 1;
  private ceiling = 1;
  private release = 1;

  constructor(private readonly rate: number) {
    let size = 16;
    while (size < LONGEST * rate + STRETCH + 2) size *= 2;
    this.left = new Float32Array(size);
    this.right = new Float32Array(size);
    this.gains = new Float64Array(size);
    this.lowest = new Float64Array(size);
    this.places = new Float64Array(size);
    this.mask = size - 1;
    this.clear();
  }

  set(inGain: number, ceilingDb: number, release: number, lookahead: number): void {
    this.goalGain = inGain;
    this.ceiling = dbToGain(Math.min(0, ceilingDb));
    this.release = 1 - exp(-1 / (release * this.rate));
    const frames = Math.floor(Math.min(LONGEST, lookahead) * this.rate + 0.5);
    if (frames === this.lookahead || this.fade > 0) return;
    this.oldLookahead = this.lookahead;
    this.lookahead = frames;
    this.fade = 1;
    this.sum = 0;
    for (let n = 1; n <= frames + 1; n++) this.sum += this.gains[(this.at - n) & this.mask];
  }

  /** Frames by which it delays what passes. */
  latency(): number {
    return this.lookahead;
  }

  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const { gains, lowest, places, mask, lookahead, oldLookahead, ceiling, release } = this;
    const lineLeft = this.left;
    const lineRight = this.right;
    const gainStep = (this.goalGain - this.inGain) / (to - from);
    const fadeStep = 1 / (0.005 * this.rate);
    const even = 1 / ((lookahead + 1) * FINE);
    let { at, first, last, reached, sum, inGain, fade } = this;
    for (let i = from; i < to; i++) {
      inGain += gainStep;
      const l = left[i] * inGain;
      const r = right[i] * inGain;
      const place = at & mask;
      lineLeft[place] = l;
      lineRight[place] = r;
      const peak = Math.max(Math.abs(l), Math.abs(r));
      const needed = peak > ceiling ? ceiling / peak : 1;
      // The lowest gain that any frame between here and the one that sounds now needs.
      while (last > first && lowest[(last - 1) & mask] >= needed) last--;
      lowest[last & mask] = needed;
      places[last & mask] = at;
      last++;
      while (places[first & mask] < at - lookahead) first++;
      const low = lowest[first & mask];
      reached = low < reached ? low : reached + release * (low - reached);
      const whole = Math.floor(reached * FINE);
      sum += whole - gains[(at - lookahead - 1) & mask];
      gains[place] = whole;
      const gain = sum * even;
      const sounding = (at - lookahead) & mask;
      let outLeft = lineLeft[sounding];
      let outRight = lineRight[sounding];
      if (fade > 0) {
        const old = (at - oldLookahead) & mask;
        outLeft += fade * (lineLeft[old] - outLeft);
        outRight += fade * (lineRight[old] - outRight);
        fade = Math.max(0, fade - fadeStep);
      }
      left[i] = Math.min(ceiling, Math.max(-ceiling, outLeft * gain));
      right[i] = Math.min(ceiling, Math.max(-ceiling, outRight * gain));
      at++;
    }
    this.at = at;
    this.first = first;
    this.last = last;
    this.reached = reached;
    this.sum = sum;
    this.inGain = this.goalGain;
    this.fade = fade;
  }

  /** Whether silence would leave it as it is. */
  isReleased(): boolean {
    return this.reached > 1 - 1e-6 && this.fade === 0 && this.inGain === this.goalGain;
  }

  clear(): void {
    this.left.fill(0);
    this.right.fill(0);
    this.gains.fill(FINE);
    this.sum = (this.lookahead + 1) * FINE;
    this.at = this.mask + 1;
    this.first = this.last = 0;
    this.reached = 1;
    this.fade = 0;
    this.inGain = this.goalGain;
  }
}

/** Leaves alone what stays below 0.9 and bends the rest towards full scale. */
export function softClip(io: Float32Array, from: number, to: number): void {
  for (let i = from; i < to; i++) {
    const x = io[i];
    const size = Math.abs(x);
    if (size <= 0.9) continue;
    const over = (size - 0.9) * 10;
    const bent = 0.9 + (0.1 * over) / Math.sqrt(1 + over * over);
    io[i] = x < 0 ? -bent : bent;
  }
}
