/** How wide a kit stands, and from where down it is mono. */
import { SectionChain, shapeSection, warped } from '../filters/section';
import { STRETCH } from './effect';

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
      const damping = Math.SQRT2;
      shapeSection(this.lows.goal, 0, warped(Math.max(1, bassMono), this.rate), damping, 1, -damping, -1);
      this.lows.retuned();
    } else if (this.bass > 0) this.lows.clear();
    this.bass = bassMono;
  }

  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    if (this.width === 1 && this.goal === 1 && this.bass === 0) return;
    const frames = to - from;
    const step = (this.goal - this.width) / frames;
    for (let i = 0; i < frames; i++) sides[i] = 0.5 * (left[from + i] - right[from + i]);
    if (this.bass > 0) this.lows.render(sides, null, 0, frames);
    let { width } = this;
    for (let i = 0; i < frames; i++) {
      width += step;
      const mid = 0.5 * (left[from + i] + right[from + i]);
      const side = width * sides[i];
      left[from + i] = mid + side;
      right[from + i] = mid - side;
    }
    this.width = this.goal;
  }

  clear(): void {
    this.lows.clear();
  }
}
