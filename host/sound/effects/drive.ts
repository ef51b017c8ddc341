/**
 * Overdrive, distortion and saturation: one road from the low cut to the tone, with three curves from gentle to hard. A
 * curve is not read at single frames but averaged over the way between them, which is what keeps the overtones it makes
 * from folding back as whistles. The mean of three frames is also deaf at a third of the rate, so what the curve leaves
 * straight gets the treble back that the averaging took.
 */
import { aim, form, G, LIFT, Q, SectionChain, shapeBell } from '../filters/section';
import { dbToGain, exp2, log2 } from '../maths';
import { type Effect, KNOB, onePole, settled } from './effect';

export const CURVE = { gentle: 0, soft: 1, hard: 2 } as const;

/** Frames closer together than this are taken at their middle: their mean would be a tiny number over a tiny one. */
const CLOSE = 1e-3;
/**
 * The three curves, each by the two areas under it: the second is u^3 / 6 and two higher powers up to where the curve has
 * reached 1, and from there that of a straight line.
 */
const END = 0;
const FIFTH = 1;
const SEVENTH = 2;
const STRAIGHT = 3;
const REST_OF_IT = 4;
const SHAPES: readonly Float64Array[] = [
  Float64Array.of(1.875, -0.0625 / 1.875 ** 3, 1 / 112 / 1.875 ** 5, 0.5859375, 0.25111607142857145),
  Float64Array.of(1.5, -1 / 135, 0, 0.5625, 0.225),
  Float64Array.of(1, 0, 0, 0.5, 1 / 6),
];

/** An input, and what `evaluate` finds there: the curve, the area under it and the area under that. */
const found = new Float64Array(4);
const INPUT = 0;
const BENT = 1;
const AREA = 2;
const VOLUME = 3;

function evaluate(shape: Float64Array): void {
  const u = found[INPUT];
  const size = Math.abs(u);
  const square = u * u;
  if (size < shape[END]) {
    const fifth = shape[FIFTH];
    const seventh = shape[SEVENTH] * square;
    found[BENT] = u * (1 + square * (20 * fifth + 42 * seventh));
    found[AREA] = square * (0.5 + square * (5 * fifth + 7 * seventh));
    found[VOLUME] = u * square * (1 / 6 + square * (fifth + seventh));
    return;
  }
  const way = u > 0 ? 1 : -1;
  found[BENT] = way;
  found[AREA] = size - shape[STRAIGHT];
  found[VOLUME] = way * (square / 2 - shape[STRAIGHT] * size + shape[REST_OF_IT]);
}

const CUT = 0;
const GAIN = 1;
const OFFSET = 2;
const REST = 3;
const OUT = 4;
const TONE = 5;
const AIR = 6;
const COEFFICIENTS = 7;
/** Low cut, tone, offset filter; then the curve's last two inputs, the volume at the last and the mean area between. */
const SIDE = 7;
const LAST = 3;

export class Drive implements Effect {
  private readonly now = new Float64Array(COEFFICIENTS);
  private readonly goal = new Float64Array(COEFFICIENTS);
  private readonly memory = new Float64Array(2 * SIDE);
  private readonly shape: Float64Array;
  private readonly voicing = new SectionChain(1);
  private readonly offsetShare: number;
  private voiced = false;
  private moving = false;
  private fresh = true;

  /** `strength` is the highest drive in dB. Only the harder two curves have voicing and low cut. */
  constructor(
    private readonly rate: number,
    private readonly curve: number,
    private readonly strength: number,
  ) {
    this.shape = SHAPES[curve];
    this.offsetShare = onePole(10, rate);
    this.clear();
  }

  tune(knobs: Float64Array): void {
    const { goal, rate, curve, shape } = this;
    const full = curve !== CURVE.gentle;
    const gain = dbToGain(this.strength * knobs[KNOB.p1]);
    const offset = (2 * knobs[KNOB.p2] - 1) * 0.5 * Math.sqrt(gain);
    const output = full ? knobs[KNOB.p4] : knobs[KNOB.p3];
    const cut = full ? 20 * exp2(knobs[KNOB.p5] * knobs[KNOB.p5] * log2(25)) : 10;
    // A wave of half scale comes out as loud as it went in; the squarer it is, the lower it has to peak.
    found[INPUT] = 0.5 * gain;
    evaluate(shape);
    const bent = found[BENT];
    const squeeze = (0.5 * gain) / bent;
    goal[CUT] = onePole(cut, rate);
    goal[GAIN] = gain;
    goal[OFFSET] = offset;
    found[INPUT] = offset;
    evaluate(shape);
    goal[REST] = found[BENT];
    goal[OUT] = (0.5 / bent) * exp2(-0.08 * log2(squeeze)) * dbToGain(24 * output - 12);
    goal[TONE] = onePole(1000 * exp2(4 * knobs[KNOB.tone]), rate);
    goal[AIR] = 1 / (3 * squeeze * squeeze);
    const voicing = full ? 18 * knobs[KNOB.p3] - 9 : 0;
    if (voicing !== 0 || this.voiced) {
      form[G] = 700;
      aim(rate);
      form[Q] = 0.7;
      form[LIFT] = voicing;
      shapeBell(this.voicing.goal, 0);
      this.voicing.retuned();
      this.voiced = true;
    }
    if (this.fresh) {
      this.now.set(goal);
      this.fresh = false;
    } else this.moving = true;
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (to <= from) return;
    this.enter(left, 0, from, to);
    if (right !== null) this.enter(right, SIDE, from, to);
    if (this.voiced) this.voicing.render(left, right, from, to);
    this.curveSide(left, 0, from, to);
    if (right !== null) this.curveSide(right, SIDE, from, to);
    if (this.moving) {
      this.now.set(this.goal);
      this.moving = false;
    }
  }

  private enter(io: Float32Array, m: number, from: number, to: number): void {
    const { now, goal, memory } = this;
    let cut = now[CUT];
    const cutStep = this.moving ? (goal[CUT] - cut) / (to - from) : 0;
    let lows = memory[m];
    for (let i = from; i < to; i++) {
      cut += cutStep;
      const x = io[i];
      lows += cut * (x - lows);
      io[i] = x - lows;
    }
    memory[m] = settled(lows);
  }

  private curveSide(io: Float32Array, m: number, from: number, to: number): void {
    const { now, goal, memory, shape, offsetShare } = this;
    const step = this.moving ? 1 / (to - from) : 0;
    let gain = now[GAIN];
    let offset = now[OFFSET];
    let rest = now[REST];
    let out = now[OUT];
    let tone = now[TONE];
    let air = now[AIR];
    const gainStep = (goal[GAIN] - gain) * step;
    const offsetStep = (goal[OFFSET] - offset) * step;
    const restStep = (goal[REST] - rest) * step;
    const outStep = (goal[OUT] - out) * step;
    const toneStep = (goal[TONE] - tone) * step;
    const airStep = (goal[AIR] - air) * step;
    let dark = memory[m + 1];
    let standing = memory[m + 2];
    let last = memory[m + LAST];
    let before = memory[m + LAST + 1];
    let lastVolume = memory[m + LAST + 2];
    let lastMean = memory[m + LAST + 3];
    if (Number.isNaN(last)) {
      last = before = offset;
      found[INPUT] = offset;
      evaluate(shape);
      lastVolume = found[VOLUME];
      lastMean = found[AREA];
    }
    const end = shape[END];
    const fifth = shape[FIFTH];
    const seventh = shape[SEVENTH];
    const straight = shape[STRAIGHT];
    const restOfIt = shape[REST_OF_IT];
    for (let i = from; i < to; i++) {
      gain += gainStep;
      offset += offsetStep;
      rest += restStep;
      out += outStep;
      tone += toneStep;
      air += airStep;
      const u = io[i] * gain + offset;
      const size = Math.abs(u);
      const square = u * u;
      let filled = 0;
      if (size < end) filled = u * square * (1 / 6 + square * (fifth + square * seventh));
      else {
        filled = square / 2 - straight * size + restOfIt;
        if (u < 0) filled = -filled;
      }
      const apart = u - last;
      let mean = 0;
      if (apart > CLOSE || apart < -CLOSE) mean = (filled - lastVolume) / apart;
      else {
        found[INPUT] = 0.5 * (u + last);
        evaluate(shape);
        mean = found[AREA];
      }
      const across = u - before;
      let y = 0;
      if (across > CLOSE || across < -CLOSE) y = (2 * (mean - lastMean)) / across;
      else {
        // The way turns back on itself: from here out to the last input and home again.
        const ends = 0.5 * (u + before);
        const out = ends - last;
        const far = out > CLOSE || out < -CLOSE;
        found[INPUT] = far ? ends : 0.5 * (ends + last);
        evaluate(shape);
        y = far ? (2 / out) * (found[AREA] + (lastVolume - found[VOLUME]) / out) : found[BENT];
      }
      const treble = air * (2 * last - u - before);
      before = last;
      last = u;
      lastVolume = filled;
      lastMean = mean;
      dark += tone * ((y + treble - rest) * out - dark);
      standing += offsetShare * (dark - standing);
      io[i] = dark - standing;
    }
    memory[m + 1] = settled(dark);
    memory[m + 2] = settled(standing);
    memory[m + LAST] = last;
    memory[m + LAST + 1] = before;
    memory[m + LAST + 2] = lastVolume;
    memory[m + LAST + 3] = lastMean;
  }

  clear(): void {
    this.empty();
    this.voicing.clear();
    this.voiced = false;
    this.fresh = true;
    this.moving = false;
  }

  private empty(): void {
    this.memory.fill(0);
    // The curve starts where silence lies on it, which only its tuning knows.
    this.memory[LAST] = this.memory[SIDE + LAST] = Number.NaN;
  }

  widen(): void {
    this.memory.copyWithin(SIDE, 0, SIDE);
    this.voicing.widen();
  }

  reach(): number {
    return 0.1 * this.rate;
  }

  skip(): void {
    this.empty();
    this.voicing.rest();
    this.now.set(this.goal);
    this.moving = false;
  }
}
