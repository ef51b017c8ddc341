/** The kit's three bells. A band that neither lifts nor cuts costs nothing. */
import { aim, form, G, LIFT, Q, SectionChain, shapeBell } from '../filters/section';
import { FX } from './kit_fx';

const BANDS = [
  [FX.eq1Freq, FX.eq1Q, FX.eq1Gain],
  [FX.eq2Freq, FX.eq2Q, FX.eq2Gain],
  [FX.eq3Freq, FX.eq3Q, FX.eq3Gain],
] as const;

export class Equaliser {
  private readonly bands = [new SectionChain(1), new SectionChain(1), new SectionChain(1)];
  private readonly sounding = new Uint8Array(BANDS.length);
  /** Nothing has passed yet: the first values hold at once. */
  private fresh = true;

  constructor(private readonly rate: number) {}

  set(fx: Float64Array): void {
    for (let n = 0; n < BANDS.length; n++) {
      const [freq, q, gain] = BANDS[n];
      const band = this.bands[n];
      if (fx[gain] === 0 && this.sounding[n] === 0) continue;
      form[G] = fx[freq];
      aim(this.rate);
      form[Q] = Math.max(0.1, fx[q]);
      if (this.sounding[n] === 0 && !this.fresh) {
        // Under a sound it comes in flat and goes on from there.
        form[LIFT] = 0;
        shapeBell(band.goal, 0);
        band.retuned();
      }
      form[LIFT] = fx[gain];
      shapeBell(band.goal, 0);
      band.retuned();
      // A band that has come back to 0 dB plays on for one block, to glide there.
      this.sounding[n] = fx[gain] === 0 ? 2 : 1;
    }
  }

  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.fresh = false;
    for (let n = 0; n < BANDS.length; n++) {
      if (this.sounding[n] === 0) continue;
      this.bands[n].render(left, right, from, to);
      this.drop(n);
    }
  }

  private drop(n: number): void {
    if (this.sounding[n] !== 2) return;
    this.sounding[n] = 0;
    this.bands[n].clear();
  }

  /** Silence has gone by. */
  rest(): void {
    this.fresh = false;
    for (let n = 0; n < BANDS.length; n++) {
      this.bands[n].rest();
      this.drop(n);
    }
  }

  clear(): void {
    this.fresh = true;
    for (const band of this.bands) band.clear();
  }
}
