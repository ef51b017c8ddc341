/** One of a voice's two filters, whichever mode it plays. */
import { FILTER_TYPE_IDS } from '../../../vocabulary/index';
import { Allpass } from './allpass';
import { Comb } from './comb';
import { type FilterUnit, KNOB, KNOB_COUNT, STRETCH } from './filter';
import { Formant } from './formant';
import { Ladder } from './ladder';
import { Modal } from './modal';
import { Socket } from './socket';
import { StateVariable } from './state_variable';

/** One number for each kind of unit. */
const PLAIN = 0;
const NONE = 6;
function familyOf(mode: number): number {
  switch (mode) {
    case FILTER_TYPE_IDS.allpass:
      return 1;
    case FILTER_TYPE_IDS.ladderlp:
    case FILTER_TYPE_IDS.ladderhp:
    case FILTER_TYPE_IDS.ladderbp:
      return 2;
    case FILTER_TYPE_IDS.comb:
      return 3;
    case FILTER_TYPE_IDS.formant:
      return 4;
    case FILTER_TYPE_IDS.modal:
      return 5;
    case FILTER_TYPE_IDS.disable:
      return NONE;
    default:
      return PLAIN;
  }
}

function makeUnit(family: number, rate: number): FilterUnit | null {
  switch (family) {
    case 1:
      return new Allpass(rate);
    case 2:
      return new Ladder(rate);
    case 3:
      return new Comb(rate);
    case 4:
      return new Formant(rate);
    case 5:
      return new Modal(rate);
    case NONE:
      return null;
    default:
      return new StateVariable(rate);
  }
}

export class VoiceFilter extends Socket<FilterUnit> {
  private readonly knobs = new Float64Array(KNOB_COUNT);
  private mode: number = FILTER_TYPE_IDS.disable;

  constructor(rate: number) {
    super(rate, NONE, (family) => makeUnit(family, rate));
    this.knobs[KNOB.freq] = 20000;
    this.knobs[KNOB.q] = 1;
    this.knobs[KNOB.disp] = 1;
  }

  protected tune(unit: FilterUnit): void {
    unit.tune(this.mode, this.knobs);
  }

  protected miss(): void {}

  /** Makes the unit of a mode ahead of time, so that nothing is allocated when a note starts on it. */
  prepare(mode: number): void {
    this.stock(familyOf(mode));
  }

  setMode(mode: number): void {
    if (mode === this.mode) return;
    this.mode = mode;
    this.plug(familyOf(mode), this.fresh);
  }

  /**
   * Once per modulation step: the knobs that lie among `values` from `from` on, by `KNOB`. The frames rendered next glide
   * there.
   */
  set(values: Float64Array, from: number): void {
    const { knobs } = this;
    this.goalMix = values[from + KNOB.mix];
    let moved = !this.tuned;
    for (let n = KNOB.freq; n < KNOB_COUNT; n++) {
      const value = values[from + n];
      if (knobs[n] === value) continue;
      knobs[n] = value;
      moved = true;
    }
    if (!moved) return;
    this.tuned = true;
    if (this.unit !== null) this.unit.tune(this.mode, knobs);
  }

  /** In place. `right` is null for as long as the voice is mono. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (this.unit === null && this.fade === 0) {
      this.pass();
      return;
    }
    this.meet(right);
    for (let at = from; at < to; at += STRETCH) this.play(left, right, at, Math.min(to, at + STRETCH));
  }

  isIdle(): boolean {
    return this.fade === 0 && (this.unit === null || this.unit.isIdle());
  }
}
