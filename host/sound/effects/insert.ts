/** One of a kit's two insert slots: a compressor that another track may key, a multiband, a dynamic EQ or an effect. */
import { EFFECT_TYPE_IDS, GLOBAL_INSERT_TYPE_IDS as TYPES } from '../../../vocabulary/index';
import { dbToGain } from '../maths';
import { EFFECT } from '../slots';
import { Chorus, Flanger } from './chorus';
import { Compressor, reduction } from './compressor';
import { DynamicEq } from './dynamic_eq';
import type { Effect, Feed } from './effect';
import { FX, type KitFxKey, twinOf } from './kit_fx';
import { Multiband } from './multiband';
import { Phaser } from './phaser';
import { makeShaping } from './shaper';
import { EffectSlot } from './slot';

/** The kit's compressor. */
class KitCompressor extends Compressor {
  /**
   * Places in the flat array, in the order in which `read` unpacks them. For slot 1 `twinOf` turns
   * `compRatio` into `comp2Ratio`, for slot 0 the key stays as it is.
   */
  private readonly keys: readonly number[];

  constructor(rate: number, slot: number) {
    super(rate);
    this.keys = ['Threshold', 'Ratio', 'Knee', 'Attack', 'Release', 'Gain', 'Detect', 'AutoMakeup'].map(
      (name) => FX[twinOf(`comp${name}` as KitFxKey, slot)],
    );
  }

  read(fx: Float64Array): void {
    const [threshold, ratio, knee, attack, release, gain, detect, auto] = this.keys;
    // Half of what a full-scale tone would lose.
    const lifted = fx[auto] >= 0.5 ? dbToGain(0.5 * reduction(0, fx[threshold], fx[ratio], fx[knee])) : 1;
    // Gain and make-up are both linear factors, hence the product: a knob at 1.5 and a lift of 2
    // give 3. The order here is the one `set` takes its values in.
    const settings = [fx[threshold], fx[ratio], fx[knee], fx[attack], fx[release], fx[gain] * lifted];
    this.set(Float64Array.from(settings), 0);
    this.setDetection(fx[detect]);
  }
}

/** An insert's knobs as slots take them. */
const knobs = new Float64Array(8);

export class Insert {
  private readonly slot: EffectSlot;
  private readonly typeKey: number;
  private readonly keys: readonly number[];

  /** `place` is 0 or 1: the second slot reads keys of its own. */
  constructor(
    private readonly rate: number,
    private readonly place: number,
  ) {
    // The slot calls back into `make` when it wants an effect, so `rate` and `place` must be there
    // by then; as parameter properties they are.
    this.slot = new EffectSlot(rate, (type) => this.make(type), true);
    this.typeKey = FX[twinOf('insertType', place)];
    this.keys = ['Tone', 'Param1', 'Param2', 'Param3', 'Param4', 'Param5'].map(
      (name) => FX[twinOf(`insert${name}` as KitFxKey, place)],
    );
  }

  /**
   * Compressor, multiband and dynamic EQ get `place` because they read keys of their own slot. The
   * others need only the rate, their values come through `knobs`. Shapers are numbered by another
   * table, so each type is translated by name. An unlisted number gives no effect.
   */
  private make(type: number): Effect | null {
    const { rate, place } = this;
    switch (type) {
      case TYPES.compressor:
        return new KitCompressor(rate, place);
      case TYPES.multiband:
        return new Multiband(rate, place);
      case TYPES.dyneq:
        return new DynamicEq(rate, place);
      case TYPES.chorus:
        return new Chorus(rate);
      case TYPES.flanger:
        return new Flanger(rate);
      case TYPES.phaser:
        return new Phaser(rate);
      case TYPES.overdrive:
        return makeShaping(EFFECT_TYPE_IDS.overdrive, rate);
      case TYPES.distortion:
        return makeShaping(EFFECT_TYPE_IDS.distortion, rate);
      case TYPES.saturation:
        return makeShaping(EFFECT_TYPE_IDS.saturation, rate);
      case TYPES.bitcrusher:
        return makeShaping(EFFECT_TYPE_IDS.bitcrusher, rate);
      case TYPES.srreducer:
        return makeShaping(EFFECT_TYPE_IDS.srreducer, rate);
      case TYPES.transient:
        return makeShaping(EFFECT_TYPE_IDS.transient, rate);
      default:
        return null;
    }
  }

  set(fx: Float64Array): void {
    const { slot, keys } = this;
    const type = fx[this.typeKey];
    // Before `playing()`, so that the values below go to the effect that the new type leaves in
    // place.
    slot.setType(type);
    const effect = slot.playing();
    if (effect instanceof KitCompressor || effect instanceof Multiband || effect instanceof DynamicEq) {
      effect.read(fx);
    }
    const swinging = type === TYPES.chorus || type === TYPES.flanger || type === TYPES.phaser;
    // The kit has no key for the mix of an insert: the three swinging effects get half, the rest
    // run fully wet.
    knobs[EFFECT.Mix] = swinging ? 0.5 : 1;
    // Counts on Tone and Param1 to Param5 lying side by side in `EFFECT`. Both inserts share
    // `knobs`, so all that was written for the other is overwritten before the slot takes it.
    for (let n = 0; n < keys.length; n++) knobs[EFFECT.Tone + n] = fx[keys[n]];
    slot.set(knobs, 0);
  }

  /** Whether it is a compressor, which alone can be keyed. */
  compresses(): boolean {
    // Goes by the effect that plays, not by the type's number, so `KitChain` routes only after
    // `set`.
    return this.slot.playing() instanceof KitCompressor;
  }

  /** In place. Without a key a compressor hears what it presses. */
  render(left: Float32Array, right: Float32Array, key: Feed | null, from: number, to: number): void {
    // Handed over anew for each block, since both the effect and the key can change between
    // blocks.
    this.keyTo(key);
    this.slot.render(left, right, from, to);
  }

  private keyTo(key: Feed | null): void {
    const effect = this.slot.playing();
    if (effect instanceof KitCompressor) effect.key = key;
  }

  /** Frames in which neither it nor its key is fed. */
  skip(frames: number): void {
    // Lets go of the last block's key, which would otherwise stay with the compressor through the
    // silence.
    this.keyTo(null);
    this.slot.skip(frames);
  }

  clear(): void {
    this.slot.clear();
  }

  /**
   * `KitChain` rests only when both inserts say yes here, so one that is still busy keeps the
   * whole chain rendering.
   */
  isIdle(): boolean {
    return this.slot.isIdle();
  }
}
