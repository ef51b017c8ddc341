/**
 * The reverse reverb: what enters is heard through taps that grow louder until its own time comes, then ends. Endless, the
 * line hears itself and the swell comes round again.
 */
import { exp2, sinAt, TAU } from '../maths';
import { Diffuser } from './diffuser';
import { held, settled } from './effect';

const TAPS = 56;
/** How far below its end a swell begins, in octaves of gain. */
const RISE = 8;
const LONGEST = 4;
const FADE_SECONDS = 0.05;
const swing = new Float64Array(1);
/** Seconds of the all-passes that close the gaps between the taps; each side has its own. */
const BLURS = [
  [0.0171, 0.0277, 0.0413],
  [0.0183, 0.0263, 0.0431],
];

export class Swell {
  private readonly left: Float32Array;
  private readonly right: Float32Array;
  private readonly mask: number;
  /** Left and right taps in turn: their places as shares of the length, and their gains. */
  private readonly shares = new Float64Array(2 * TAPS);
  private readonly gains = new Float64Array(2 * TAPS);
  private readonly blurs: readonly Diffuser[];
  private length = 0;
  private oldLength = 0;
  private wanted = 0;
  private fade = 0;
  private at = 0;
  /** Since the core's first frame: they let the taps sway. */
  seconds = 0;
  private readonly fades = new Float64Array(2);
  private sway = 0;
  /** What each tap's gain has swayed to. */
  private readonly swayed = new Float64Array(2 * TAPS).fill(1);
  private back = 0;
  private backGoal = 0;
  private empty = true;

  constructor(private readonly rate: number) {
    let size = 256;
    while (size < (LONGEST + 0.1) * rate) size *= 2;
    this.left = new Float32Array(size);
    this.right = new Float32Array(size);
    this.mask = size - 1;
    this.blurs = BLURS.map((seconds) => new Diffuser(seconds.map((long) => long * rate)));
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

  /** A larger room smears more; `mod` lets the taps rise and fall against each other. */
  tune(seconds: number, endless: boolean, size: number, mod: number): void {
    for (const blur of this.blurs) blur.goal = 0.3 + 0.2 * size;
    this.sway = 0.8 * mod;
    this.wanted = Math.floor(Math.min(LONGEST, seconds) * this.rate);
    this.backGoal = endless ? 1 : 0;
    if (this.length === 0) this.length = this.oldLength = this.wanted;
  }

  /** In place, wet alone. */
  render(left: Float64Array, right: Float64Array, frames: number): void {
    const { blurs, fades } = this;
    this.empty = false;
    if (this.fade === 0 && this.length !== this.wanted) {
      this.oldLength = this.length;
      this.length = this.wanted;
      this.fade = 1;
    }
    blurs[0].render(left, frames);
    blurs[1].render(right, frames);
    this.enter(left, this.left, frames);
    this.enter(right, this.right, frames);
    this.back = this.backGoal;
    for (let i = 0; i < frames; i++) left[i] = right[i] = 0;
    const faded = Math.max(0, this.fade - frames / (FADE_SECONDS * this.rate));
    // The old taps go first: they sway from the same place.
    if (this.fade > 0) {
      fades[0] = this.fade;
      fades[1] = faded;
      this.taps(left, right, frames, this.oldLength, false);
    }
    fades[0] = 1 - this.fade;
    fades[1] = 1 - faded;
    this.taps(left, right, frames, this.length, true);
    this.fade = faded;
    this.at = (this.at + frames) & this.mask;
  }

  /** How loud they are stands in `fades`, for both ends of the stretch. */
  private taps(left: Float64Array, right: Float64Array, frames: number, length: number, last: boolean): void {
    const { mask, at, shares, gains, swayed, sway, fades } = this;
    const next = this.seconds + frames / this.rate;
    for (let n = 0; n < 2 * TAPS; n++) {
      const out = n % 2 === 0 ? left : right;
      const line = n % 2 === 0 ? this.left : this.right;
      const place = at - Math.floor(shares[n] * length);
      swing[0] = TAU * ((0.23 + 0.011 * n) * next + 0.37 * n);
      sinAt(swing, 0);
      const swaying = 1 + sway * swing[0];
      let gain = gains[n] * fades[0] * swayed[n];
      const step = (gains[n] * fades[1] * swaying - gain) / frames;
      if (last) swayed[n] = swaying;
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

  /** Nothing is left between its taps, and it is as long as it was turned to be: older sound is not to come back. */
  settle(): void {
    if (this.wanted > this.length && !this.empty) this.clear();
    this.length = this.oldLength = this.wanted;
    this.back = this.backGoal;
    this.fade = 0;
  }

  reach(): number {
    return Math.max(this.length, this.oldLength);
  }

  clear(): void {
    this.left.fill(0);
    this.right.fill(0);
    this.blurs[0].clear();
    this.blurs[1].clear();
    this.fade = 0;
    this.length = this.oldLength = this.wanted;
    this.empty = true;
  }
}
