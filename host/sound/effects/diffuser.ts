/** A row of all-passes that smears a click into a dense cloud without colouring it. */
import { held, settled } from './effect';

export class Diffuser {
  private readonly lines: Float32Array[] = [];
  private readonly masks: Int32Array;
  private readonly lengths: Int32Array;
  private at = 0;
  /** What each stage feeds back, now and at the end of the next stretch. */
  private gain = 0;
  goal = 0;

  constructor(private readonly longest: readonly number[]) {
    this.masks = new Int32Array(longest.length);
    this.lengths = new Int32Array(longest.length);
    for (let n = 0; n < longest.length; n++) {
      let size = 16;
      while (size < longest[n] + 2) size *= 2;
      this.lines.push(new Float32Array(size));
      this.masks[n] = size - 1;
    }
    this.scale(1);
  }

  /** Shortens every all-pass to this share of its longest length. */
  scale(share: number): void {
    for (let n = 0; n < this.lengths.length; n++) {
      this.lengths[n] = Math.max(1, Math.min(this.masks[n], Math.floor(this.longest[n] * share + 0.5)));
    }
  }

  /** In place. With a gain of 0 each stage is a bare delay. */
  render(io: Float64Array, frames: number): void {
    const { gain, goal } = this;
    const gainStep = (goal - gain) / frames;
    this.gain = goal;
    for (let n = 0; n < this.lines.length; n++) {
      const line = this.lines[n];
      const mask = this.masks[n];
      const length = this.lengths[n];
      let g = gain;
      let at = this.at;
      for (let i = 0; i < frames; i++) {
        g += gainStep;
        const late = line[(at - length) & mask];
        const fed = held(io[i] + g * late);
        line[at & mask] = settled(fed);
        io[i] = late - g * fed;
        at++;
      }
    }
    this.at = (this.at + frames) & 0xffffff;
  }

  /** The next stretch begins at its gain. */
  settle(): void {
    this.gain = this.goal;
  }

  clear(): void {
    for (let n = 0; n < this.lines.length; n++) this.lines[n].fill(0);
  }
}
