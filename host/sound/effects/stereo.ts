/** How wide a kit stands, and from where down it is mono. */
import { aim, form, G, Q, SectionChain, shapeSection } from '../filters/section';
import { STRETCH } from './effect';

/**
 * Scratch for one render call, shared by all instances. A range longer than STRETCH would read
 * undefined past its end and write NaN into the sound.
 */
const sides = new Float32Array(STRETCH);

export class Stereo {
  private readonly lows = new SectionChain(1);
  private width = 1;
  private goal = 1;
  private bass = 0;

  constructor(private readonly rate: number) {}

  set(width: number, bassMono: number): void {
    this.goal = width;
    if (bassMono > 0) {
      // Cuts the lows from what the sides differ by.
      form[G] = bassMono;
      aim(this.rate);
      form[Q] = Math.SQRT1_2;
      shapeSection(this.lows.goal, 0, 1, -1, -1);
      this.lows.retuned();
    } else if (this.bass > 0) this.lows.clear();
    this.bass = bassMono;
  }

  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    // Exact comparison works because each render ends by copying the goal into the width.
    if (this.width === 1 && this.goal === 1 && this.bass === 0) return;
    const frames = to - from;
    const step = (this.goal - this.width) / frames;
    for (let i = 0; i < frames; i++) sides[i] = 0.5 * (left[from + i] - right[from + i]);
    if (this.bass > 0) this.lows.render(sides, null, 0, frames);
    let { width } = this;
    for (let i = 0; i < frames; i++) {
      width += step;
      const mid = 0.5 * (left[from + i] + right[from + i]);
      // With left 1 and right 0, mid and side are both 0.5: width 0 gives 0.5 and 0.5, width 2
      // gives 1.5 and -0.5.
      const side = width * sides[i];
      left[from + i] = mid + side;
      right[from + i] = mid - side;
    }
    this.width = this.goal;
  }

  /** Silence has gone by. */
  rest(): void {
    // Nothing was heard meanwhile, so the next render starts at the goal instead of gliding there.
    this.width = this.goal;
    this.lows.rest();
  }

  clear(): void {
    this.lows.clear();
  }
}
