/**
 * The comb: a line as long as one period of Freq that hears itself. Fed back as it is, every harmonic rings; turned over
 * on half the length, only the odd ones do, at the same pitch. With no feedback it is a bare delay.
 */
import { cosAt, exp, exp2At, log2At, sinAt } from '../maths';
import { atanAt, FAINT, type FilterUnit, KNOB, settled } from './filter';

const LENGTH = 0;
const HALF = 1;
const LOOP = 2;
const DAMP = 3;
const LEVEL = 4;
const COEFFICIENTS = 5;
const SIDE = 2;

const LONGEST_RING = 0.995;
/** What comes round is never louder than this: 12 dB above full scale. */
const CEILING = 4;
const DAMP_OPEN = 20000;
/** The most frames by which the line changes its length in one: a jump would tear at what rings in it. */
const SLIDE = 2;
/** Keeps an offset from piling up in the line. */
const OFFSET_FREQ = 2;
const LOG2_E = Math.LOG2E;
const scratch = new Float64Array(3);

export class Comb implements FilterUnit {
  private readonly now = new Float64Array(COEFFICIENTS);
  private readonly goal = new Float64Array(COEFFICIENTS);
  /** Where the stretch at hand ends. */
  private readonly next = new Float64Array(COEFFICIENTS);
  private readonly memory = new Float64Array(2 * SIDE);
  private readonly lineLeft: Float32Array;
  private readonly lineRight: Float32Array;
  private readonly mask: number;
  private readonly offsetShare: number;
  private readonly fadeStep: number;
  private readonly open: number;
  private at = 0;
  /** 0 reads the whole period, 1 the half one; between them while Feedback crosses 0. Then where that is going. */
  private readonly odd = new Float64Array(2);
  /** Of the stretch, and the frames since anything was. */
  private loudest = 0;
  private quiet = 0;
  private moving = false;
  private fresh = true;

  constructor(private readonly rate: number) {
    let size = 64;
    while (size < rate / 20 + 8) size *= 2;
    this.lineLeft = new Float32Array(size);
    this.lineRight = new Float32Array(size);
    this.mask = size - 1;
    this.offsetShare = 1 - exp((-2 * Math.PI * OFFSET_FREQ) / rate);
    this.fadeStep = 1 / (0.005 * rate);
    this.open = exp((-2 * Math.PI * DAMP_OPEN) / rate);
  }

  tune(_mode: number, knobs: Float64Array): void {
    const { goal, rate } = this;
    const freq = Math.min(0.45 * rate, knobs[KNOB.freq]);
    const fb = knobs[KNOB.fb];
    const share = Math.abs(fb);
    const w = (2 * Math.PI * freq) / rate;
    // However dark, the pitch itself still rings.
    const darkest = Math.min(DAMP_OPEN, Math.max(500, 3 * freq));
    scratch[0] = darkest / DAMP_OPEN;
    log2At(scratch, 0);
    scratch[0] *= knobs[KNOB.damp];
    exp2At(scratch, 0);
    scratch[0] *= (-2 * Math.PI * LOG2_E * DAMP_OPEN) / rate;
    exp2At(scratch, 0);
    const damp = Math.max(0, (scratch[0] - this.open) / (1 - this.open));
    scratch[1] = w;
    scratch[2] = w;
    sinAt(scratch, 1);
    cosAt(scratch, 2);
    scratch[1] = (damp * scratch[1]) / (1 - damp * scratch[2]);
    scratch[2] = OFFSET_FREQ / freq;
    atanAt(scratch, 1);
    atanAt(scratch, 2);
    const late = scratch[1] / w;
    const early = scratch[2] / w;
    const loop = LONGEST_RING * share * (2 - share);
    const period = rate / freq;
    goal[LENGTH] = Math.max(2, period - late + early);
    goal[HALF] = Math.max(2, period / 2 - late + early);
    goal[LOOP] = loop;
    goal[DAMP] = damp;
    // A comb that rings long would be far louder than a short one.
    goal[LEVEL] = Math.sqrt(Math.sqrt(1 - loop * loop));
    this.odd[1] = fb < 0 ? 1 : 0;
    if (this.fresh) {
      this.now.set(goal);
      this.odd[0] = this.odd[1];
      this.fresh = false;
    } else this.moving = true;
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (to <= from) return;
    const odd = this.odd[0];
    const { now, goal, next } = this;
    if (this.moving) {
      const most = SLIDE * (to - from);
      next.set(goal);
      next[LENGTH] = now[LENGTH] + Math.min(most, Math.max(-most, goal[LENGTH] - now[LENGTH]));
      next[HALF] = now[HALF] + Math.min(most, Math.max(-most, goal[HALF] - now[HALF]));
    }
    this.loudest = 0;
    this.renderSide(left, this.lineLeft, 0, from, to);
    if (right !== null) {
      this.odd[0] = odd;
      this.renderSide(right, this.lineRight, SIDE, from, to);
    }
    this.quiet = this.loudest > FAINT ? 0 : this.quiet + to - from;
    this.at = (this.at + to - from) & this.mask;
    if (this.moving) {
      now.set(next);
      this.moving = now[LENGTH] !== goal[LENGTH] || now[HALF] !== goal[HALF];
    }
  }

  private renderSide(io: Float32Array, line: Float32Array, m: number, from: number, to: number): void {
    const { now, next: goal, memory, mask, offsetShare, fadeStep } = this;
    const step = this.moving ? 1 / (to - from) : 0;
    let length = now[LENGTH];
    let half = now[HALF];
    let loop = now[LOOP];
    let damp = now[DAMP];
    let level = now[LEVEL];
    const lengthStep = (goal[LENGTH] - length) * step;
    const halfStep = (goal[HALF] - half) * step;
    const loopStep = (goal[LOOP] - loop) * step;
    const dampStep = (goal[DAMP] - damp) * step;
    const levelStep = (goal[LEVEL] - level) * step;
    const oddGoal = this.odd[1];
    let odd = this.odd[0];
    let at = this.at;
    let dark = memory[m];
    let offset = memory[m + 1];
    let { loudest } = this;
    for (let i = from; i < to; i++) {
      length += lengthStep;
      half += halfStep;
      loop += loopStep;
      damp += dampStep;
      level += levelStep;
      if (odd !== oddGoal) odd = odd < oddGoal ? Math.min(1, odd + fadeStep) : Math.max(0, odd - fadeStep);
      let heard = 0;
      for (let reader = odd < 1 ? 0 : 1; reader <= (odd > 0 ? 1 : 0); reader++) {
        const back = reader === 0 ? length : half;
        const whole = back | 0;
        const t = back - whole;
        const u = 1 - t;
        const k = at - whole;
        heard +=
          (reader === 0 ? 1 - odd : odd) *
          ((line[k & mask] * u + line[(k - 1) & mask] * t) * (1 + t) * (2 - t) * 0.5 -
            (line[(k + 1) & mask] * (2 - t) + line[(k - 2) & mask] * (1 + t)) * t * u * (1 / 6));
      }
      dark = heard + damp * (dark - heard);
      offset += offsetShare * (dark - offset);
      const back = (dark - offset) * loop * (1 - 2 * odd);
      const written = settled(io[i] + Math.min(CEILING, Math.max(-CEILING, back)));
      line[at] = written;
      at = (at + 1) & mask;
      loudest = Math.max(loudest, Math.abs(written));
      io[i] = dark * level;
    }
    memory[m] = settled(dark);
    memory[m + 1] = settled(offset);
    this.odd[0] = odd;
    this.loudest = loudest;
  }

  clear(): void {
    this.lineLeft.fill(0);
    this.lineRight.fill(0);
    this.memory.fill(0);
    this.quiet = this.mask;
    this.fresh = true;
    this.moving = false;
  }

  widen(): void {
    this.lineRight.set(this.lineLeft);
    this.memory.copyWithin(SIDE, 0, SIDE);
  }

  isIdle(): boolean {
    return this.quiet >= this.now[LENGTH];
  }
}
