/**
 * The formant filter speaks: three bands at the peaks of a sung vowel. Vowel moves through a e i o u, Shift makes the
 * head smaller or larger.
 */
import { FORMANT_SHIFT_REF_HZ } from '../../../vocabulary/index';
import { exp2At, log2 } from '../maths';
import { type FilterUnit, KNOB, STRETCH } from './filter';
import { aim, form, G, Q, SECTION, SectionChain, shapeSection } from './section';

/**
 * Also the width of a row in `VOWELS`: the same band of the next vowel lies this many places on.
 */
const BANDS = 3;
/** log2 of the bands' frequencies, vowel by vowel. */
const VOWELS = Float64Array.of(730, 1090, 2440, 530, 1840, 2480, 270, 2290, 3010, 570, 840, 2410, 300, 870, 2240).map(
  log2,
);
/** Neighbours have opposite signs: with the same one they would cancel each other in the valley between them. */
const LEVELS = [1, -0.7, 0.45];

/**
 * Shared by every `Formant`. `render` fills them before it reads them, so nothing is carried from
 * one call to the next; they hold `STRETCH` frames at most.
 */
const bandLeft = new Float32Array(STRETCH);
const bandRight = new Float32Array(STRETCH);
const sumLeft = new Float32Array(STRETCH);
const sumRight = new Float32Array(STRETCH);

/**
 * Three chains of one section each hear the same input side by side, and their outputs are summed.
 */
export class Formant implements FilterUnit {
  private readonly bands = [new SectionChain(1), new SectionChain(1), new SectionChain(1)];

  constructor(private readonly rate: number) {}

  tune(_mode: number, knobs: Float64Array): void {
    const place = Math.min(4, Math.max(0, 2 * (knobs[KNOB.fb] + 1)));
    // Stops at 3 so that the row after it exists: at the upper end `place` is 4 and `t` becomes 1.
    // With `fb` 0.25, `place` is 2.5, halfway from the third vowel to the fourth.
    const vowel = Math.min(3, Math.floor(place));
    const t = place - vowel;
    const sharp = Math.sqrt(knobs[KNOB.q]);
    const makeup = 2.5 * Math.sqrt(sharp);
    const shift = knobs[KNOB.freq] / FORMANT_SHIFT_REF_HZ;
    form[Q] = 8 * sharp;
    for (let n = 0; n < BANDS; n++) {
      const at = vowel * BANDS + n;
      const { goal } = this.bands[n];
      // Glides in octaves, not in Hz: halfway between 270 and 570 lies about 392, not 420.
      form[G] = VOWELS[at] + t * (VOWELS[at + BANDS] - VOWELS[at]);
      exp2At(form, G);
      form[G] *= shift;
      aim(this.rate);
      shapeSection(goal, 0, 0, 1, 0);
      // Sign, level and makeup go into the goal before `retuned` is called. With a Q knob of 4,
      // `makeup` is about 3.54 and the second band gets about -2.47.
      for (let k = 3; k < SECTION; k++) goal[k] *= LEVELS[n] * makeup;
      this.bands[n].retuned();
    }
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    const frames = to - from;
    for (let n = 0; n < BANDS; n++) {
      // Every band needs the untouched input, and a chain renders in place, so each gets its own
      // copy; `left` and `right` are overwritten only after the last band.
      for (let i = 0; i < frames; i++) bandLeft[i] = left[from + i];
      if (right !== null) for (let i = 0; i < frames; i++) bandRight[i] = right[from + i];
      this.bands[n].render(bandLeft, right === null ? null : bandRight, 0, frames);
      // The first band overwrites the sums, which saves clearing them.
      if (n === 0) {
        for (let i = 0; i < frames; i++) sumLeft[i] = bandLeft[i];
        if (right !== null) for (let i = 0; i < frames; i++) sumRight[i] = bandRight[i];
      } else {
        for (let i = 0; i < frames; i++) sumLeft[i] += bandLeft[i];
        if (right !== null) for (let i = 0; i < frames; i++) sumRight[i] += bandRight[i];
      }
    }
    for (let i = 0; i < frames; i++) left[from + i] = sumLeft[i];
    if (right !== null) for (let i = 0; i < frames; i++) right[from + i] = sumRight[i];
  }

  clear(): void {
    for (let n = 0; n < BANDS; n++) this.bands[n].clear();
  }

  widen(): void {
    for (let n = 0; n < BANDS; n++) this.bands[n].widen();
  }

  isIdle(): boolean {
    return this.bands[0].isIdle() && this.bands[1].isIdle() && this.bands[2].isIdle();
  }
}
