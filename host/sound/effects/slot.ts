/** The place an effect sits in. It lets an effect rest that nobody has fed or heard for longer than it can remember. */
import { Socket } from '../filters/socket';
import { EFFECT } from '../slots';
import { type Effect, isSounding, KNOB_COUNT, STRETCH } from './effect';

/** Longer than any effect remembers, in frames. */
const FOR_GOOD = 1e12;
const NONE = 0;

export class EffectSlot extends Socket<Effect> {
  private readonly knobs = new Float64Array(KNOB_COUNT).fill(0.5);
  private type = NONE;
  /** Frames since anything went in or came out. */
  private quiet = 0;

  /** `make` answers the effect of a type, null for none. Where sound never rests, such as in a voice, nothing is watched. */
  constructor(
    rate: number,
    make: (type: number) => Effect | null,
    private readonly watched: boolean,
  ) {
    super(rate, NONE, make);
  }

  protected tune(effect: Effect): void {
    effect.tune(this.knobs);
  }

  protected miss(effect: Effect, frames: number): void {
    effect.skip(frames);
  }

  /** Makes an effect ahead of time, so that nothing is allocated while sound runs. Answers whether there was one to make. */
  prepare(type: number): boolean {
    return this.stock(type);
  }

  playing(): Effect | null {
    return this.unit;
  }

  setType(type: number): void {
    if (type === this.type) return;
    this.type = type;
    // Without an effect the sound may be in full swing all the same.
    const atOnce = this.fresh || (this.unit !== null && this.isIdle());
    this.quiet = atOnce ? FOR_GOOD : 0;
    this.plug(type, atOnce);
  }

  /** Takes over the knobs that lie among `values` from `at` on, by `EFFECT`. */
  set(values: Float64Array, at: number): void {
    const { knobs } = this;
    this.goalMix = values[at + EFFECT.Mix];
    let moved = !this.tuned;
    for (let n = 0; n < KNOB_COUNT; n++) {
      const value = values[at + EFFECT.Tone + n];
      if (knobs[n] === value) continue;
      knobs[n] = value;
      moved = true;
    }
    if (!moved) return;
    this.tuned = true;
    if (this.unit !== null) this.unit.tune(knobs);
  }

  /** The effect depends on something beside its knobs, and that has changed. */
  retune(): void {
    this.tuned = false;
  }

  /** In place. `right` is null for as long as the sound is mono. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    this.meet(right);
    for (let at = from; at < to; at += STRETCH) this.renderStretch(left, right, at, Math.min(to, at + STRETCH));
  }

  private renderStretch(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (!this.watched || this.fade > 0 || this.unit === null) {
      this.quiet = 0;
      this.play(left, right, from, to);
      return;
    }
    const fed = isSounding(left, from, to) || (right !== null && isSounding(right, from, to));
    if (!fed && this.isIdle()) {
      this.skip(to - from);
      return;
    }
    this.play(left, right, from, to);
    const heard = fed || isSounding(left, from, to) || (right !== null && isSounding(right, from, to));
    this.quiet = heard ? 0 : this.quiet + to - from;
  }

  /** Time passes and nothing is fed or heard. */
  skip(frames: number): void {
    if (this.unit !== null) this.unit.skip(frames);
    this.arrive();
    this.quiet += frames;
  }

  override clear(): void {
    super.clear();
    this.quiet = FOR_GOOD;
  }

  isIdle(): boolean {
    return this.fade === 0 && (this.unit === null || this.quiet > this.unit.reach());
  }
}
