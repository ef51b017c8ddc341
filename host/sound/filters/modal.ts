/**
 * The modal filter: a struck bar, string or plate. Every mode is a vector that turns at its own speed and shrinks; what
 * comes in pushes it. A vector is held to full scale, so a held tone on its pitch sings instead of piling up.
 */
import { MODAL_MODES_PER_DISP } from '../../../vocabulary/index';
import { cos, exp, exp2, log2, sin } from '../maths';
import { FAINT, type FilterUnit, KNOB, KNOB_COUNT, STRETCH, settled } from './filter';

const MODES = 12 * MODAL_MODES_PER_DISP;
/** Turn (cosine and sine, both shortened by the decay), push, level. */
const TERMS = 4;
/**
 * The natural log of 1000: exp(-LN_60DB) is 0.001, a fall of 60 dB.
 */
const LN_60DB = 6.907755278982137;

/**
 * Shared by all instances and refilled within each renderSide call, so one call may cover at most
 * STRETCH frames.
 */
const sum = new Float64Array(STRETCH);

/**
 * How far each mode lies above the first in a harmonic row: modes 1, 2 and 4 give 0, 1 and 2
 * octaves.
 */
const octaves = Float64Array.from({ length: MODES }, (_, n) => log2(n + 1));

export class Modal implements FilterUnit {
  private readonly now = new Float64Array(MODES * TERMS);
  private readonly goal = new Float64Array(MODES * TERMS);
  /**
   * An x and y for each mode, the left side in the first half and the right side in the second.
   */
  private readonly memory = new Float64Array(4 * MODES);
  /** What the knobs but Freq make of each mode: its pitch against the lowest, its decay per frame, its level. */
  private readonly ratios = new Float64Array(MODES);
  private readonly shrinks = new Float64Array(MODES);
  private readonly levels = new Float64Array(MODES);
  /**
   * The knobs as last tuned; a table is worked out again only when a knob it depends on differs
   * from these.
   */
  private readonly shaped = new Float64Array(KNOB_COUNT);
  /**
   * Stays 0 until the first tune, which forces the ratios and decays to be worked out even where
   * the knobs equal the zeros in `shaped`.
   */
  private push = 0;
  private count = 0;
  private goalCount = 0;
  private moving = false;
  private fresh = true;

  constructor(private readonly rate: number) {}

  tune(_mode: number, knobs: Float64Array): void {
    const { goal, rate, shaped, ratios, shrinks, levels } = this;
    const freq = knobs[KNOB.freq];
    const modes = Math.min(MODES, Math.max(1, MODAL_MODES_PER_DISP * knobs[KNOB.disp]));
    const whole = Math.floor(modes);
    // A fraction counts as one more, quieter mode: 6.5 modes make 7, the last at half its share,
    // so Disp can glide without modes popping in.
    const count = whole < modes ? whole + 1 : whole;
    if (shaped[KNOB.fb] !== knobs[KNOB.fb] || this.push === 0) {
      // At 0 the modes are harmonics. At 1 the second lies 1.5 octaves up, a ratio of 2.83; at -1
      // half an octave, 1.41.
      const stretch = 1 + knobs[KNOB.fb] / 2;
      for (let n = 0; n < MODES; n++) ratios[n] = exp2(octaves[n] * stretch);
    }
    if (shaped[KNOB.q] !== knobs[KNOB.q] || shaped[KNOB.damp] !== knobs[KNOB.damp] || this.push === 0) {
      const decay = Math.max(0.01, knobs[KNOB.q]);
      const damp = 2 * knobs[KNOB.damp];
      // Q is the seconds a mode takes to fall by 60 dB. With Damp at 0.5 that time halves with
      // each octave above the first mode.
      for (let n = 0; n < MODES; n++) shrinks[n] = exp(-LN_60DB / (decay * exp2(-damp * octaves[n]) * rate));
      // Long decays gather more, so they are pushed less.
      this.push = (1900 / rate) * exp2(-0.35 * log2(decay));
    }
    if (shaped[KNOB.comp] !== knobs[KNOB.comp] || shaped[KNOB.disp] !== knobs[KNOB.disp]) {
      // At Comp 1 this is a quarter turn times two, so the sine is 0 for the second, fourth and
      // further even modes.
      const strike = Math.PI * (0.05 + 0.45 * knobs[KNOB.comp]);
      // Starting above zero keeps the division below finite, and holds the sum of the squared
      // levels under 0.25 however many modes sound.
      let energy = 0.25;
      for (let n = 0; n < MODES; n++) {
        const share = Math.min(1, Math.max(0, modes - n));
        levels[n] = share * Math.abs(sin((n + 1) * strike));
        energy += levels[n] * levels[n];
      }
      for (let n = 0; n < MODES; n++) levels[n] *= 0.5 / Math.sqrt(energy);
    }
    shaped.set(knobs);
    for (let n = 0; n < Math.max(count, this.count); n++) {
      const at = n * TERMS;
      const hz = freq * ratios[n];
      // Modes near half the sample rate get goals of 0 and so fade out: at 48000 the limit is
      // 21600 Hz.
      const sounds = n < count && hz <= 0.45 * rate;
      const w = (2 * Math.PI * hz) / rate;
      goal[at] = sounds ? shrinks[n] * cos(w) : 0;
      goal[at + 1] = sounds ? shrinks[n] * sin(w) : 0;
      goal[at + 2] = sounds ? this.push : 0;
      goal[at + 3] = sounds ? levels[n] : 0;
    }
    // Modes that are dropped fall silent over the next step.
    this.count = Math.max(count, this.count);
    this.goalCount = count;
    if (this.fresh) {
      this.now.set(goal);
      this.count = count;
      this.fresh = false;
    } else this.moving = true;
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    // An empty range must not end a glide that no frame has heard, nor divide by zero frames.
    if (to <= from) return;
    this.renderSide(left, 0, from, to);
    if (right !== null) this.renderSide(right, 2 * MODES, from, to);
    // Only after both sides: each glides from the same `now` in local copies, and setting it
    // exactly drops the rounding of the steps.
    if (this.moving) {
      this.now.set(this.goal);
      this.count = this.goalCount;
      this.moving = false;
    }
  }

  private renderSide(io: Float32Array, m: number, from: number, to: number): void {
    const { now, goal, memory, count } = this;
    const frames = to - from;
    const step = this.moving ? 1 / frames : 0;
    for (let i = 0; i < frames; i++) sum[i] = 0;
    for (let n = 0; n < count; n++) {
      const at = n * TERMS;
      let c = now[at];
      let s = now[at + 1];
      let push = now[at + 2];
      let level = now[at + 3];
      const cStep = (goal[at] - c) * step;
      const sStep = (goal[at + 1] - s) * step;
      const pushStep = (goal[at + 2] - push) * step;
      const levelStep = (goal[at + 3] - level) * step;
      let x = memory[m + 2 * n];
      let y = memory[m + 2 * n + 1];
      for (let i = 0; i < frames; i++) {
        c += cStep;
        s += sStep;
        push += pushStep;
        level += levelStep;
        // `y` still needs the old `x`, so the new one waits in `turned`. Input pushes `x` alone
        // and is heard once it has turned into `y`.
        const turned = c * x - s * y + push * io[from + i];
        y = s * x + c * y;
        x = turned;
        const size = x * x + y * y;
        if (size > 1) {
          // Shortens the vector to length 1 and keeps its angle: (3, 4) becomes (0.6, 0.8), so the
          // phase does not jump.
          const hold = 1 / Math.sqrt(size);
          x *= hold;
          y *= hold;
        }
        sum[i] += level * y;
      }
      memory[m + 2 * n] = settled(x);
      memory[m + 2 * n + 1] = settled(y);
    }
    // Written last, since every mode has to read the untouched input from `io`.
    for (let i = 0; i < frames; i++) io[from + i] = sum[i];
  }

  clear(): void {
    this.memory.fill(0);
    // Makes the next tune jump to its goal instead of gliding. The tables made from the knobs stay
    // valid.
    this.fresh = true;
    this.moving = false;
  }

  widen(): void {
    this.memory.copyWithin(2 * MODES, 0, 2 * MODES);
  }

  isIdle(): boolean {
    for (let i = 0; i < this.memory.length; i++) if (Math.abs(this.memory[i]) > FAINT) return false;
    return true;
  }
}
