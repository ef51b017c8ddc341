/** The plain filters: low-pass, high-pass, band-pass, notch and bell with 12 dB, low- and high-pass also with 24 dB. */
import { FILTER_TYPE_IDS } from '../../../vocabulary/index';
import { dbToGain } from '../maths';
import { type FilterUnit, KNOB } from './filter';
import { SECTION, SectionChain, shapeSection, warped } from './section';

/** Together these two make a 24 dB filter that is flat where a single one with the same Q is. */
const STEEP_FIRST = 0.54;
const STEEP_SECOND = 1.85;

/** A bell of `gain` dB at `freq`, its width the same for lift and cut. */
export function shapeBell(section: Float64Array, at: number, g: number, q: number, gain: number): void {
  const a = dbToGain(gain / 2);
  const damping = 1 / (q * a);
  shapeSection(section, at, g, damping, 1, damping * (a * a - 1), 0);
}

export class StateVariable implements FilterUnit {
  private readonly chain = new SectionChain(2);
  private sections = 1;

  constructor(private readonly rate: number) {}

  tune(mode: number, knobs: Float64Array): void {
    const { goal } = this.chain;
    const g = warped(knobs[KNOB.freq], this.rate);
    const q = knobs[KNOB.q];
    const damping = 1 / q;
    this.sections = 1;
    switch (mode) {
      case FILTER_TYPE_IDS.highpass:
        shapeSection(goal, 0, g, damping, 1, -damping, -1);
        break;
      case FILTER_TYPE_IDS.bandpass:
        shapeSection(goal, 0, g, damping, 0, damping, 0);
        break;
      case FILTER_TYPE_IDS.notch:
        shapeSection(goal, 0, g, damping, 1, -damping, 0);
        break;
      case FILTER_TYPE_IDS.peaking:
        shapeBell(goal, 0, g, q, knobs[KNOB.gain]);
        break;
      case FILTER_TYPE_IDS.lowpass24:
        this.sections = 2;
        shapeSection(goal, 0, g, 1 / STEEP_FIRST, 0, 0, 1);
        shapeSection(goal, SECTION, g, damping / STEEP_SECOND, 0, 0, 1);
        break;
      case FILTER_TYPE_IDS.highpass24:
        this.sections = 2;
        shapeSection(goal, 0, g, 1 / STEEP_FIRST, 1, -1 / STEEP_FIRST, -1);
        shapeSection(goal, SECTION, g, damping / STEEP_SECOND, 1, -damping / STEEP_SECOND, -1);
        break;
      default:
        shapeSection(goal, 0, g, damping, 0, 0, 1);
    }
    this.chain.retuned();
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    this.chain.render(left, right, from, to, this.sections);
  }

  clear(): void {
    this.chain.clear();
  }

  widen(): void {
    this.chain.widen();
  }

  isIdle(): boolean {
    return this.chain.isIdle();
  }
}
