/**
 * The all-pass: nothing is louder or softer, but what lies round Freq arrives later, more so with every stage. A new
 * stage comes in by sliding down to Freq from the top, so the sum stays all-pass while Disp is turned.
 */
import { exp2, log2 } from '../maths';
import { type FilterUnit, heldFreq, KNOB } from './filter';
import { SECTION, SectionChain, shapeSection, warped } from './section';

const STAGES = 12;

export class Allpass implements FilterUnit {
  private readonly chain = new SectionChain(STAGES);
  private count = 0;
  /** Where stages that do not sound yet wait. */
  private readonly top: number;

  constructor(private readonly rate: number) {
    this.top = warped(0.45 * rate, rate);
  }

  tune(_mode: number, knobs: Float64Array): void {
    const { goal } = this.chain;
    const stages = Math.min(STAGES, Math.max(1, knobs[KNOB.disp]));
    const whole = Math.floor(stages);
    const share = stages - whole;
    const count = share > 0 ? whole + 1 : whole;
    const freq = heldFreq(knobs[KNOB.freq], this.rate);
    const damping = 1 / knobs[KNOB.q];
    const g = warped(freq, this.rate);
    for (let n = 0; n < whole; n++) shapeSection(goal, n * SECTION, g, damping, 1, -2 * damping, 0);
    const top = 0.45 * this.rate;
    for (let n = whole; n < STAGES; n++) {
      const sliding = n === whole && share > 0;
      const at = sliding ? warped(freq * exp2((1 - share) * log2(top / freq)), this.rate) : this.top;
      shapeSection(goal, n * SECTION, at, damping, 1, -2 * damping, 0);
    }
    if (this.count > 0 && count > this.count) this.chain.join(this.count);
    this.count = count;
    this.chain.retuned();
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    this.chain.render(left, right, from, to, this.count);
  }

  clear(): void {
    this.chain.clear();
    this.count = 0;
  }

  widen(): void {
    this.chain.widen();
  }

  isIdle(): boolean {
    return this.chain.isIdle();
  }
}
