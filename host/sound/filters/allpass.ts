/**
 * The all-pass: nothing is louder or softer, but what lies round Freq arrives later, more so with every stage. A new
 * stage comes in by sliding down to Freq from the top, so the sum stays all-pass while Disp is turned.
 */
import { exp2, log2 } from '../maths';
import { type FilterUnit, KNOB } from './filter';
import { aim, form, G, Q, SECTION, SectionChain, shapeSection } from './section';

const STAGES = 12;

export class Allpass implements FilterUnit {
  private readonly chain = new SectionChain(STAGES);
  private count = 0;

  constructor(private readonly rate: number) {}

  tune(_mode: number, knobs: Float64Array): void {
    const { goal } = this.chain;
    const stages = Math.min(STAGES, Math.max(1, knobs[KNOB.disp]));
    const whole = Math.floor(stages);
    const share = stages - whole;
    const count = share > 0 ? whole + 1 : whole;
    const top = 0.45 * this.rate;
    form[Q] = knobs[KNOB.q];
    form[G] = knobs[KNOB.freq];
    aim(this.rate);
    for (let n = 0; n < whole; n++) shapeSection(goal, n * SECTION, 1, -2, 0);
    for (let n = whole; n < STAGES; n++) {
      // Stages that do not sound yet wait at the top.
      const freq = Math.min(top, knobs[KNOB.freq]);
      form[G] = n === whole && share > 0 ? freq * exp2((1 - share) * log2(top / freq)) : top;
      aim(this.rate);
      shapeSection(goal, n * SECTION, 1, -2, 0);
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
