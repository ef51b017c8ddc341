/**
 * The way of a track that ducks the others: it keys an insert's compressor and goes around it, so its own sound is not
 * pressed by its own beat. It passes copies of the stages before that insert and joins the rest behind it.
 */
import { type Feed, STRETCH } from './effect';
import { Equaliser } from './equaliser';
import { Insert } from './insert';

export class Detour {
  readonly left = new Float32Array(STRETCH);
  readonly right = new Float32Array(STRETCH);
  /** Which of the two inserts it goes around. */
  aroundOne = false;
  aroundTwo = false;
  private readonly eq: Equaliser;
  private readonly insert: Insert;

  constructor(rate: number) {
    this.eq = new Equaliser(rate);
    this.insert = new Insert(rate, 0);
  }

  set(fx: Float64Array): void {
    this.eq.set(fx);
    this.insert.set(fx);
  }

  /** `key` drives a compressor in the first insert, null where none is keyed. */
  render(track: Feed, key: Feed | null, frames: number): void {
    const { left, right } = this;
    for (let i = 0; i < frames; i++) {
      left[i] = track.left[i];
      right[i] = track.right[i];
    }
    this.eq.render(left, right, 0, frames);
    if (this.aroundOne) this.insert.skip(frames);
    else this.insert.render(left, right, key, 0, frames);
  }

  /** Nobody takes this way: its copies swing on beside their originals. */
  skip(frames: number): void {
    this.eq.rest();
    this.insert.skip(frames);
  }

  clear(): void {
    this.eq.clear();
    this.insert.clear();
  }
}
