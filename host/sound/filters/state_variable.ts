/** The plain filters: low-pass, high-pass, band-pass, notch and bell with 12 dB, low- and high-pass also with 24 dB. */
import { FILTER_TYPE_IDS } from '../../../vocabulary/index';
import { type FilterUnit, KNOB } from './filter';
import { aim, form, G, LIFT, Q, SECTION, SectionChain, shapeBell, shapeSection } from './section';

/** Together these two make a 24 dB filter that is flat where a single one with the same Q is. */
const STEEP_FIRST = 0.54;
/**
 * Multiplies the knob's Q. As 0.54 * 1.85 is about 1, the two Qs multiply to the knob's own, and
 * so does the gain at the corner.
 */
const STEEP_SECOND = 1.85;

export class StateVariable implements FilterUnit {
  private readonly chain = new SectionChain(2);
  private sections = 1;

  constructor(private readonly rate: number) {}

  tune(mode: number, knobs: Float64Array): void {
    const { goal } = this.chain;
    // `form` is shared by all filters and changed in place, so each tune fills it anew: `aim`
    // replaces the Hz by its tangent.
    form[G] = knobs[KNOB.freq];
    aim(this.rate);
    form[Q] = knobs[KNOB.q];
    this.sections = 1;
    switch (mode) {
      case FILTER_TYPE_IDS.highpass:
        // What is left of the input once band and low are taken away.
        shapeSection(goal, 0, 1, -1, -1);
        break;
      case FILTER_TYPE_IDS.bandpass:
        shapeSection(goal, 0, 0, 1, 0);
        break;
      case FILTER_TYPE_IDS.notch:
        shapeSection(goal, 0, 1, -1, 0);
        break;
      case FILTER_TYPE_IDS.peaking:
        // Written for each bell, because shapeBell overwrites the dB with a gain.
        form[LIFT] = knobs[KNOB.gain];
        shapeBell(goal, 0);
        break;
      case FILTER_TYPE_IDS.lowpass24:
        this.steep(0, 0, 1);
        break;
      case FILTER_TYPE_IDS.highpass24:
        this.steep(1, -1, -1);
        break;
      default:
        shapeSection(goal, 0, 0, 0, 1);
    }
    // Comes after the whole goal is written: a fresh chain copies it at once, any other glides
    // there in the next render.
    this.chain.retuned();
  }

  private steep(input: number, band: number, low: number): void {
    const { goal } = this.chain;
    this.sections = 2;
    // The second section is shaped first, while `form` still holds the knob's Q; the first then
    // gets its fixed one. The frequency serves both.
    form[Q] *= STEEP_SECOND;
    shapeSection(goal, SECTION, input, band, low);
    form[Q] = STEEP_FIRST;
    shapeSection(goal, 0, input, band, low);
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
