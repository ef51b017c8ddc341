/**
 * The reverse reverb: what enters is heard through taps that grow louder until its own time comes, then ends. Endless, the
 * line hears itself and the swell comes round again.
 */
import { exp2 } from '../maths';
import { held, settled } from './effect';

const TAPS = 40;
/** How far below its end a swell begins, in octaves of gain. */
const RISE = 8;
const LONGEST = 4;
const FADE_SECONDS = 0.05;

export class Swell {
  private readonly left: Float32Array;
  private readonly right: Float32Array;
  private readonly mask: number;
  /** Left and right taps in turn: their places as shares of the length, and their gains. */
  private readonly shares = new Float64Array(2 * TAPS);
  private readonly gains = new Float64Array(2 * TAPS);
  private length = 0;
  private oldLength = 0;
  private wanted = 0;
  private fade = 0;
  private at = 0;
  private back = 0;
  private backGoal = 0;

  constructor(private readonly rate: number) {
    let size = 256;
    while (size < (LONGEST + 0.1) * rate) size *= 2;
    this.left = new Float32Array(size);
    this.right = new Float32Array(size);
    this.mask = size - 1;
    let energy = 0;
    for (let n = 0; n < 2 * TAPS; n++) {
      // Uneven places, another row for each side: even ones would flutter.
      const golden = (n * 0.6180339887498949) % 1;
      const place = (Math.floor(n / 2) + 0.15 + 0.7 * golden) / TAPS;
      const gain = exp2(RISE * (place - 1));
      this.shares[n] = place;
      this.gains[n] = n % 4 < 2 ? gain : -gain;
      energy += gain * gain;
    }
    const even = 1 / Math.sqrt(energy / 2);
    for (let n = 0; n < 2 * TAPS; n++) this.gains[n] *= even;
  }

  tune(seconds: number, endless: boolean): void {
    this.wanted = Math.floor(Math.min(LONGEST, seconds) * this.rate);
    this.backGoal = endless ? 1 : 0;
    if (this.length === 0) this.length = this.oldLength = this.wanted;
  }

  /** In place, wet alone. */
  render(left: Float64Array, right: Float64Array, frames: number): void {
    if (this.fade === 0 && this.length !== this.wanted) {
      this.oldLength = this.length;
      this.length = this.wanted;
      this.fade = 1;
    }
    this.enter(left, this.left, frames);
    this.enter(right, this.right, frames);
    this.back = this.backGoal;
    for (let i = 0; i < frames; i++) left[i] = right[i] = 0;
    const faded = Math.max(0, this.fade - frames / (FADE_SECONDS * this.rate));
    this.taps(left, right, frames, this.length, 1 - this.fade, 1 - faded);
    if (this.fade > 0) this.taps(left, right, frames, this.oldLength, this.fade, faded);
    this.fade = faded;
    this.at = (this.at + frames) & this.mask;
  }

  private taps(
    left: Float64Array,
    right: Float64Array,
    frames: number,
    length: number,
    level: number,
    goal: number,
  ): void {
    const { mask, at, shares, gains } = this;
    for (let n = 0; n < 2 * TAPS; n++) {
      const out = n % 2 === 0 ? left : right;
      const line = n % 2 === 0 ? this.left : this.right;
      const place = at - Math.floor(shares[n] * length);
      const step = (gains[n] * (goal - level)) / frames;
      let gain = gains[n] * level;
      for (let i = 0; i < frames; i++) {
        gain += step;
        out[i] += gain * line[(place + i) & mask];
      }
    }
  }

  private enter(io: Float64Array, line: Float32Array, frames: number): void {
    const { at, mask, length } = this;
    const step = (this.backGoal - this.back) / frames;
    let { back } = this;
    for (let i = 0; i < frames; i++) {
      back += step;
      const round = back > 0 ? back * line[(at + i - length) & mask] : 0;
      line[(at + i) & mask] = settled(held(io[i] + round));
    }
  }

  reach(): number {
    return Math.max(this.length, this.oldLength);
  }

  clear(): void {
    this.left.fill(0);
    this.right.fill(0);
    this.fade = 0;
    this.length = this.oldLength = this.wanted;
  }
}
