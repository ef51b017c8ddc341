/**
 * Adds up sounds that each keep below full scale by themselves, so that they do so together as well. One that sounds alone,
 * however loud it is meant to be, passes as it is.
 */
import { exp } from './maths';
import { BLOCK } from './voice/buffers';

/** Where they are held, and the time in which they are let go again. */
const CEILING = 0.97;
const LET_GO_SECONDS = 0.05;

export class Hold {
  private readonly left = new Float32Array(BLOCK);
  private readonly right = new Float32Array(BLOCK);
  /** The loudest of the sounds in each frame. */
  private readonly loudest = new Float64Array(BLOCK);
  /** What is left of the sum while it is held. */
  private held = 1;
  private readonly letGo: number;

  constructor(rate: number) {
    this.letGo = 1 - exp(-1 / (LET_GO_SECONDS * rate));
  }

  get open(): boolean {
    return this.held === 1;
  }

  begin(): void {
    this.left.fill(0);
    this.right.fill(0);
    this.loudest.fill(CEILING);
  }

  add(moreLeft: Float32Array, moreRight: Float32Array): void {
    const { left, right, loudest } = this;
    for (let n = 0; n < BLOCK; n++) {
      left[n] += moreLeft[n];
      right[n] += moreRight[n];
      loudest[n] = Math.max(loudest[n], Math.abs(moreLeft[n]), Math.abs(moreRight[n]));
    }
  }

  /** Hands the sum out, held or, for a render that wants it untouched, as it is. */
  end(outLeft: Float32Array, outRight: Float32Array, holds: boolean): void {
    const { left, right, loudest, letGo } = this;
    if (!holds) {
      outLeft.set(left);
      outRight.set(right);
      return;
    }
    let { held } = this;
    for (let n = 0; n < BLOCK; n++) {
      const loud = Math.max(Math.abs(left[n]), Math.abs(right[n]));
      held += letGo * (1 - held);
      if (held * loud > loudest[n]) held = loudest[n] / loud;
      outLeft[n] = left[n] * held;
      outRight[n] = right[n] * held;
    }
    this.held = held > 1 - 1e-5 ? 1 : held;
  }
}
