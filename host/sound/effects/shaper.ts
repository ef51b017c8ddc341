/** The Shaper bends the sound inside every voice, so it takes only the effects that are light enough. */
import { EFFECT_TYPE_IDS } from '../../../vocabulary/index';
import { BitCrusher, RateReducer } from './crusher';
import { CURVE, Drive } from './drive';
import type { Effect } from './effect';
import { EffectSlot } from './slot';
import { Transient } from './transient';

/** The effects that voices, tracks and kits share; null for every other type. */
export function makeShaping(type: number, rate: number): Effect | null {
  switch (type) {
    case EFFECT_TYPE_IDS.overdrive:
      return new Drive(rate, CURVE.soft, 36);
    case EFFECT_TYPE_IDS.distortion:
      return new Drive(rate, CURVE.hard, 48);
    case EFFECT_TYPE_IDS.saturation:
      return new Drive(rate, CURVE.gentle, 24);
    case EFFECT_TYPE_IDS.bitcrusher:
      return new BitCrusher();
    case EFFECT_TYPE_IDS.srreducer:
      return new RateReducer(rate);
    case EFFECT_TYPE_IDS.transient:
      return new Transient(rate);
    default:
      return null;
  }
}

export class Shaper {
  private readonly slot: EffectSlot;
  private type: number = EFFECT_TYPE_IDS.none;
  private transient: Transient | null = null;

  constructor(rate: number) {
    this.slot = new EffectSlot(rate, (type) => this.make(type, rate), false);
  }

  private make(type: number, rate: number): Effect | null {
    const effect = makeShaping(type, rate);
    if (effect instanceof Transient) this.transient = effect;
    return effect;
  }

  /** Makes an effect ahead of time, so that nothing is allocated while sound runs. */
  prepare(type: number): void {
    this.slot.prepare(type);
  }

  /** A type that only a track can play is none here. */
  setType(type: number): void {
    this.type = type;
    this.slot.setType(type);
  }

  /** Once per modulation step: the knobs that lie among `values` from `at` on, by `EFFECT`. */
  set(values: Float64Array, at: number): void {
    if (this.type !== EFFECT_TYPE_IDS.none) this.slot.set(values, at);
  }

  /** In place. `right` is null for as long as the voice is mono. `level`: what the voice will leave of it. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number, level = 1): void {
    if (this.transient) this.transient.level = level;
    if (this.type !== EFFECT_TYPE_IDS.none || !this.slot.isIdle()) this.slot.render(left, right, from, to);
    else this.slot.pass();
  }

  /** Sound goes by with no effect in its way. */
  pass(): void {
    this.slot.pass();
  }

  clear(): void {
    this.slot.clear();
  }

  /** No effect of the Shaper outlasts its voice. */
  isIdle(): boolean {
    return this.type === EFFECT_TYPE_IDS.none && this.slot.isIdle();
  }
}
