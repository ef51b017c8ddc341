/** The dynamic equaliser: a band is cut or lifted only while it is loud. */
import { aim, form, G, Q, SectionChain, shapeSection } from '../filters/section';
import { Compressor } from './compressor';
import { type Effect, STRETCH } from './effect';
import { FX, type KitFxKey, twinOf } from './kit_fx';

/**
 * These numbers are spelled into the setting names, as in dyneqB2Freq, and their count sizes the
 * filters, compressors and ranges.
 */
const BANDS = [1, 2, 3];
const RATIO = 4;
const KNEE = 6;

/**
 * Shared by all instances and refilled for each band, so nothing may be kept here between bands. A
 * call to `render` must not span more than STRETCH frames.
 */
const bandLeft = new Float32Array(STRETCH);
const bandRight = new Float32Array(STRETCH);

export class DynamicEq implements Effect {
  private readonly filters = BANDS.map(() => new SectionChain(1));
  private readonly compressors: readonly Compressor[];
  private readonly times: readonly number[];
  private readonly keys: readonly (readonly number[])[];
  private readonly ranges = new Float64Array(BANDS.length);

  constructor(
    private readonly rate: number,
    slot: number,
  ) {
    const at = (key: string) => FX[twinOf(key as KitFxKey, slot)];
    this.times = ['dyneqAttack', 'dyneqRelease'].map(at);
    // The order of these names is the order in which `read` unpacks them; change both together.
    this.keys = BANDS.map((n) => ['Freq', 'Q', 'Thresh', 'Range', 'Mode'].map((name) => at(`dyneqB${n}${name}`)));
    this.compressors = BANDS.map(() => new Compressor(rate));
  }

  read(fx: Float64Array): void {
    const [attack, release] = this.times;
    for (let n = 0; n < BANDS.length; n++) {
      const [freq, q, threshold, range, mode] = this.keys[n];
      form[G] = fx[freq];
      aim(this.rate);
      form[Q] = Math.max(0.1, fx[q]);
      shapeSection(this.filters[n].goal, 0, 0, 1, 0);
      this.filters[n].retuned();
      // The values follow `COMP`, with a makeup of 1. At a threshold of -30 dB, a level of -18 dB
      // is 12 over and past the knee, so a ratio of 4 asks for 9 dB; a Range of 6 stops it at 6.
      this.compressors[n].set(Float64Array.of(fx[threshold], RATIO, KNEE, fx[attack], fx[release], 1), 0);
      this.compressors[n].setDetection(0.5);
      this.compressors[n].setRange(fx[range], fx[mode] >= 0.5);
      this.ranges[n] = fx[range];
    }
  }

  tune(): void {}

  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const frames = to - from;
    for (let n = 0; n < BANDS.length; n++) {
      // A band whose Range has gone lets go first, and begins anew when it has one again.
      if (this.ranges[n] === 0 && this.compressors[n].isOpen()) {
        // The gain is within 0.001 dB of none here, so dropping out makes no audible step.
        this.filters[n].rest();
        this.compressors[n].clear();
        continue;
      }
      // Bands run in series: each one filters what the bands before it have left.
      for (let i = 0; i < frames; i++) {
        bandLeft[i] = left[from + i];
        bandRight[i] = right[from + i];
      }
      // The band is taken out of the sound and put back at its new level.
      this.filters[n].render(bandLeft, bandRight, 0, frames);
      for (let i = 0; i < frames; i++) {
        // With the compressor at a gain of 1, adding the band back undoes this subtraction up to
        // rounding.
        left[from + i] -= bandLeft[i];
        right[from + i] -= bandRight[i];
      }
      this.compressors[n].render(bandLeft, bandRight, 0, frames);
      for (let i = 0; i < frames; i++) {
        left[from + i] += bandLeft[i];
        right[from + i] += bandRight[i];
      }
    }
  }

  clear(): void {
    for (const filter of this.filters) filter.clear();
    for (const compressor of this.compressors) compressor.clear();
  }

  widen(): void {}

  reach(): number {
    return 0.1 * this.rate;
  }

  skip(frames: number): void {
    for (let n = 0; n < BANDS.length; n++) {
      this.filters[n].rest();
      // The gain goes on releasing through the skipped frames instead of jumping to none.
      this.compressors[n].skip(frames);
    }
  }
}
