/**
 * The comb: a line as long as one period of Freq that hears itself. Fed back as it is, every harmonic rings; turned over
 * on half the length, only the odd ones do, at the same pitch. With no feedback it is a bare delay.
 */
import { cos, exp, exp2, log2, sin } from '../maths';
import { atan, FAINT, type FilterUnit, heldFreq, KNOB, settled } from './filter';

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
/** Keeps an offset from piling up in the line. */
const OFFSET_FREQ = 2;

export class Comb implements FilterUnit {
  private readonly now = new Float64Array(COEFFICIENTS);
  private readonly goal = new Float64Array(COEFFICIENTS);
  private readonly memory = new Float64Array(2 * SIDE);
  private readonly lineLeft: Float32Array;
  private readonly lineRight: Float32Array;
  private readonly mask: number;
  private readonly offsetShare: number;
  private readonly fadeStep: number;
  private at = 0;
  /** 0 reads the whole period, 1 the half one; between them while Feedback crosses 0. */
  private odd = 0;
  private oddGoal = 0;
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
  }

  tune(_mode: number, knobs: Float64Array): void {
    const { goal, rate } = this;
    const freq = heldFreq(knobs[KNOB.freq], rate);
    const fb = knobs[KNOB.fb];
    const share = Math.abs(fb);
    const w = (2 * Math.PI * freq) / rate;
    const open = exp((-2 * Math.PI * DAMP_OPEN) / rate);
    // However dark, the pitch itself still rings.
    const darkest = Math.min(DAMP_OPEN, Math.max(500, 3 * freq));
    const corner = DAMP_OPEN * exp2(knobs[KNOB.damp] * log2(darkest / DAMP_OPEN));
    const closed = exp((-2 * Math.PI * corner) / rate);
    const damp = Math.max(0, (closed - open) / (1 - open));
    const late = atan((damp * sin(w)) / (1 - damp * cos(w))) / w;
    const early = atan(OFFSET_FREQ / freq) / w;
    const loop = LONGEST_RING * share * (2 - share);
    const period = rate / freq;
    goal[LENGTH] = Math.max(2, period - late + early);
    goal[HALF] = Math.max(2, period / 2 - late + early);
    goal[LOOP] = loop;
    goal[DAMP] = damp;
    // A comb that rings long would be far louder than a short one.
    goal[LEVEL] = Math.sqrt(Math.sqrt(1 - loop * loop));
    this.oddGoal = fb < 0 ? 1 : 0;
    if (this.fresh) {
      this.now.set(goal);
      this.odd = this.oddGoal;
      this.fresh = false;
    } else this.moving = true;
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (to <= from) return;
    const { odd } = this;
    let loudest = this.renderSide(left, this.lineLeft, 0, from, to);
    if (right !== null) {
      this.odd = odd;
      loudest = Math.max(loudest, this.renderSide(right, this.lineRight, SIDE, from, to));
    }
    this.quiet = loudest > FAINT ? 0 : this.quiet + to - from;
    this.at = (this.at + to - from) & this.mask;
    if (this.moving) {
      this.now.set(this.goal);
      this.moving = false;
    }
  }

  private renderSide(io: Float32Array, line: Float32Array, m: number, from: number, to: number): number {
    const { now, goal, memory, mask, offsetShare, fadeStep, oddGoal } = this;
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
    let odd = this.odd;
    let at = this.at;
    let dark = memory[m];
    let offset = memory[m + 1];
    let loudest = 0;
    for (let i = from; i < to; i++) {
      length += lengthStep;
      half += halfStep;
      loop += loopStep;
      damp += dampStep;
      level += levelStep;
      if (odd !== oddGoal) odd = odd < oddGoal ? Math.min(1, odd + fadeStep) : Math.max(0, odd - fadeStep);
      let heard = 0;
      if (odd < 1) heard = (1 - odd) * readLine(line, mask, at, length);
      if (odd > 0) heard += odd * readLine(line, mask, at, half);
      dark = heard + damp * (dark - heard);
      offset += offsetShare * (dark - offset);
      let back = (dark - offset) * loop * (1 - 2 * odd);
      if (back > CEILING) back = CEILING;
      else if (back < -CEILING) back = -CEILING;
      const written = settled(io[i] + back);
      line[at] = written;
      at = (at + 1) & mask;
      const size = Math.abs(written);
      if (size > loudest) loudest = size;
      io[i] = dark * level;
    }
    memory[m] = settled(dark);
    memory[m + 1] = settled(offset);
    this.odd = odd;
    return loudest;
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

/** The line `back` frames ago, at least 2, between frames through the four nearest. Never louder than what lies there. */
export function readLine(line: Float32Array, mask: number, at: number, back: number): number {
  const whole = Math.floor(back);
  const t = back - whole;
  const i = at - whole;
  const newer = line[(i + 1) & mask];
  const a = line[i & mask];
  const b = line[(i - 1) & mask];
  const older = line[(i - 2) & mask];
  const u = 1 - t;
  const tu = t * u;
  return (
    a * u * (1 + t) * (2 - t) * 0.5 +
    b * t * (2 - t) * (1 + t) * 0.5 -
    (newer * (2 - t) + older * (1 + t)) * tu * (1 / 6)
  );
}
