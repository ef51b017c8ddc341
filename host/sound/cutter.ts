/** Sound is made in whole blocks, however a caller cuts its calls: what nobody has asked for yet waits here. */
import { BLOCK } from './voice/buffers';

export class Cutter {
  /** The last block made. */
  readonly left = new Float32Array(BLOCK);
  readonly right = new Float32Array(BLOCK);
  /** Frames of it that are still to be handed out. */
  spare = 0;

  constructor(private readonly makeBlock: () => void) {}

  render(left: Float32Array, right: Float32Array, frames: number): void {
    for (let at = 0; at < frames; ) {
      const start = this.reach();
      const count = Math.min(this.spare, frames - at);
      for (let n = 0; n < count; n++) {
        left[at + n] = this.left[start + n];
        right[at + n] = this.right[start + n];
      }
      at += count;
      this.spare -= count;
    }
  }

  /** Lets frames go by unheard. */
  skip(frames: number): void {
    for (let left = frames; left > 0; ) {
      this.reach();
      const count = Math.min(this.spare, left);
      this.spare -= count;
      left -= count;
    }
  }

  /** Answers where the next frame lies, in a new block when the last one is used up. */
  private reach(): number {
    if (this.spare === 0) {
      this.makeBlock();
      this.spare = BLOCK;
    }
    return BLOCK - this.spare;
  }
}
