/** The multiband compressor: three bands, each pressed down from above and lifted from below, then put back together. */
import { aim, form, G, Q, SECTION, SectionChain, shapeSection } from '../filters/section';
import { Compressor } from './compressor';
import { type Effect, STRETCH } from './effect';
import { FX, type KitFxKey, twinOf } from './kit_fx';

const BANDS = [1, 2, 3];
const KNEE = 6;

/**
 * Shared by all instances: a render fills these before reading them and is done before another can
 * start. Stretches may not exceed STRETCH frames, since writes past the end are dropped and the
 * sum would read NaN.
 */
const lowLeft = new Float32Array(STRETCH);
const lowRight = new Float32Array(STRETCH);
const highLeft = new Float32Array(STRETCH);
const highRight = new Float32Array(STRETCH);

/**
 * Two equal sections in a row. With a Q of 0.7071 each halves the power at the crossover, so the
 * pair passes 0.5 there; the high pass does the same in phase, and the two add up to 1.
 */
function lowPass(chain: SectionChain): void {
  for (let n = 0; n < 2; n++) shapeSection(chain.goal, n * SECTION, 0, 0, 1);
  chain.retuned();
}
function highPass(chain: SectionChain): void {
  for (let n = 0; n < 2; n++) shapeSection(chain.goal, n * SECTION, 1, -1, -1);
  chain.retuned();
}

export class Multiband implements Effect {
  private readonly lows = new SectionChain(2);
  private readonly rest = new SectionChain(2);
  private readonly mids = new SectionChain(2);
  private readonly highs = new SectionChain(2);
  /** The lows are turned as the upper crossover turns the others, or the sum would have a hole. */
  private readonly align = new SectionChain(1);
  /**
   * `clear` and `skip` go through this list: a chain left out of it would keep its old sound.
   */
  private readonly chains = [this.lows, this.rest, this.mids, this.highs, this.align];
  private readonly compressors: readonly Compressor[];
  /**
   * Places in `fx`, looked up once. `read` takes them apart by position, so the order of names
   * here and there must agree.
   */
  private readonly keys: {
    readonly common: readonly number[];
    readonly bands: readonly (readonly number[])[];
  };

  constructor(
    private readonly rate: number,
    slot: number,
  ) {
    const at = (key: string) => FX[twinOf(key as KitFxKey, slot)];
    this.keys = {
      common: ['mbXlo', 'mbXhi', 'mbAttack', 'mbRelease'].map(at),
      bands: BANDS.map((n) => ['Thresh', 'Ratio', 'Up', 'Makeup'].map((name) => at(`mbB${n}${name}`))),
    };
    this.compressors = BANDS.map(() => new Compressor(rate));
  }

  read(fx: Float64Array): void {
    const [xlo, xhi, attack, release] = this.keys.common;
    const low = Math.max(20, fx[xlo]);
    // The crossovers can't meet or swap: with 500 and 300 asked for, the upper one lands at 600.
    const high = Math.max(low * 1.2, fx[xhi]);
    form[Q] = Math.SQRT1_2;
    // `form` is shared, and shaping uses what it was last aimed at. So `lows` and `rest` come
    // before the upper frequency is set, `mids`, `highs` and `align` after it.
    form[G] = low;
    aim(this.rate);
    lowPass(this.lows);
    highPass(this.rest);
    form[G] = high;
    aim(this.rate);
    lowPass(this.mids);
    highPass(this.highs);
    shapeSection(this.align.goal, 0, 1, -2, 0);
    this.align.retuned();
    for (let n = 0; n < BANDS.length; n++) {
      const [threshold, ratio, up, makeup] = this.keys.bands[n];
      const settings = [fx[threshold], fx[ratio], KNEE, fx[attack], fx[release], fx[makeup]];
      this.compressors[n].set(Float64Array.from(settings), 0);
      this.compressors[n].setDetection(0.5);
      this.compressors[n].setUpward(fx[up]);
    }
  }

  tune(): void {}

  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const frames = to - from;
    for (let i = 0; i < frames; i++) {
      lowLeft[i] = left[from + i];
      lowRight[i] = right[from + i];
    }
    this.lows.render(lowLeft, lowRight, 0, frames);
    this.align.render(lowLeft, lowRight, 0, frames);
    this.rest.render(left, right, from, to);
    // `rest` has taken the lows out of `left` and `right`. The copy must come before `mids`
    // overwrites them.
    for (let i = 0; i < frames; i++) {
      highLeft[i] = left[from + i];
      highRight[i] = right[from + i];
    }
    this.mids.render(left, right, from, to);
    this.highs.render(highLeft, highRight, 0, frames);
    this.compressors[0].render(lowLeft, lowRight, 0, frames);
    this.compressors[1].render(left, right, from, to);
    this.compressors[2].render(highLeft, highRight, 0, frames);
    // The middle band already lies in `left` and `right`, so only the outer two are added.
    for (let i = 0; i < frames; i++) {
      left[from + i] += lowLeft[i] + highLeft[i];
      right[from + i] += lowRight[i] + highRight[i];
    }
  }

  clear(): void {
    for (const chain of this.chains) chain.clear();
    for (const compressor of this.compressors) compressor.clear();
  }

  /**
   * Both sides are rendered every time, so neither has to catch up.
   */
  widen(): void {}

  reach(): number {
    return 0.1 * this.rate;
  }

  skip(frames: number): void {
    for (let n = 0; n < this.chains.length; n++) this.chains[n].rest();
    for (let n = 0; n < BANDS.length; n++) this.compressors[n].skip(frames);
  }
}
