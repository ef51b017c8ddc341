/**
 * The place an effect sits in: it blends wet and dry, fades from the old effect to the new one when the type changes, and
 * lets an effect rest that nobody has fed or heard for longer than it can remember.
 */
import { blend, fadeIn, share, takeOver } from '../filters/filter';
import { EFFECT } from '../slots';
import { type Effect, isSounding, KNOB_COUNT, STRETCH } from './effect';

const FADE_SECONDS = 0.01;
/** Longer than any effect remembers, in frames. */
const FOR_GOOD = 1e12;

/** Shared by all slots: the dry sound while an effect works in place, and the old effect's share of a fade. */
const dryLeft = new Float32Array(STRETCH);
const dryRight = new Float32Array(STRETCH);
const oldLeft = new Float32Array(STRETCH);
const oldRight = new Float32Array(STRETCH);

export class EffectSlot {
  readonly knobs = new Float64Array(KNOB_COUNT).fill(0.5);
  /** Effects at hand, by type. The sounding ones are taken out. */
  private readonly shelf: (Effect | null)[] = [];
  private readonly fadeFrames: number;
  private type = 0;
  private oldType = 0;
  private effect: Effect | null = null;
  private oldEffect: Effect | null = null;
  private fade = 0;
  private mix = 1;
  private goalMix = 1;
  /** What an effect hears fades in when it joins a sound in full swing: its own line would repeat the jump. */
  private entry = 1;
  private fresh = true;
  private tuned = false;
  private wide = false;
  /** Set while Mix rests at 0: what the effect remembers is out of date then. */
  private stale = false;
  /** Frames since anything went in or came out. */
  private quiet = 0;

  /** `make` answers the effect of a type, null for none. Where sound never rests, such as in a voice, nothing is watched. */
  constructor(
    rate: number,
    private readonly make: (type: number) => Effect | null,
    private readonly watched: boolean,
  ) {
    this.fadeFrames = Math.max(1, Math.floor(FADE_SECONDS * rate));
  }

  /** Makes an effect ahead of time, so that nothing is allocated while sound runs. Answers whether there was one to make. */
  prepare(type: number): boolean {
    if (type === this.type || this.shelf[type]) return false;
    const made = this.make(type);
    this.shelf[type] = made;
    // Fresh memory takes long to write to for the first time only.
    made?.clear();
    return made !== null;
  }

  playing(): Effect | null {
    return this.effect;
  }

  setType(type: number): void {
    if (type === this.type) return;
    if (this.fade > 0) this.endFade();
    // Without an effect the sound may be in full swing all the same.
    if (this.fresh || (this.effect !== null && this.isIdle())) {
      this.shelve(this.type, this.effect);
      this.quiet = FOR_GOOD;
    } else {
      this.quiet = 0;
      this.oldType = this.type;
      this.oldEffect = this.effect;
      this.fade = this.fadeFrames;
      this.entry = 0;
    }
    this.type = type;
    this.effect = this.shelf[type] ?? this.make(type);
    this.shelf[type] = null;
    this.tuned = false;
    if (this.effect !== null) this.effect.clear();
  }

  private shelve(type: number, effect: Effect | null): void {
    if (effect !== null) this.shelf[type] = effect;
  }

  private endFade(): void {
    this.shelve(this.oldType, this.oldEffect);
    this.oldEffect = null;
    this.fade = 0;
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
    if (this.effect !== null) this.effect.tune(knobs);
  }

  /** The effect depends on something beside its knobs, and that has changed. */
  retune(): void {
    this.tuned = false;
  }

  /** In place. `right` is null for as long as the sound is mono. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (this.fresh) {
      this.mix = this.goalMix;
      this.fresh = false;
      this.wide = right !== null;
    } else if (right !== null && !this.wide) {
      this.wide = true;
      if (this.effect !== null) this.effect.widen();
      if (this.oldEffect !== null) this.oldEffect.widen();
    }
    for (let at = from; at < to; at += STRETCH) this.renderStretch(left, right, at, Math.min(to, at + STRETCH));
  }

  private renderStretch(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    const { effect } = this;
    if (this.fade > 0) {
      this.renderFading(left, right, from, to);
      return;
    }
    if (effect === null) {
      this.mix = this.goalMix;
      return;
    }
    if (!this.watched) {
      this.quiet = 0;
      this.renderMixed(effect, left, right, from, to);
      return;
    }
    const fed = isSounding(left, from, to) || (right !== null && isSounding(right, from, to));
    if (!fed && this.isIdle()) {
      effect.skip(to - from);
      this.mix = this.goalMix;
      return;
    }
    this.renderMixed(effect, left, right, from, to);
    const heard = fed || isSounding(left, from, to) || (right !== null && isSounding(right, from, to));
    this.quiet = heard ? 0 : this.quiet + to - from;
  }

  private renderMixed(
    effect: Effect | null,
    left: Float32Array,
    right: Float32Array | null,
    from: number,
    to: number,
  ): void {
    const { mix, goalMix } = this;
    this.mix = goalMix;
    if (effect === null) return;
    if (mix === 0 && goalMix === 0) {
      this.stale = true;
      effect.skip(to - from);
      return;
    }
    if (this.stale) {
      effect.clear();
      effect.tune(this.knobs);
      this.entry = 0;
      this.stale = false;
    }
    if (mix === 1 && goalMix === 1) {
      this.enter(effect, left, right, from, to);
      effect.render(left, right, from, to);
      return;
    }
    const frames = to - from;
    const step = (goalMix - mix) / frames;
    for (let i = 0; i < frames; i++) dryLeft[i] = left[from + i];
    if (right !== null) for (let i = 0; i < frames; i++) dryRight[i] = right[from + i];
    this.enter(effect, left, right, from, to);
    effect.render(left, right, from, to);
    share[0] = mix;
    share[1] = step;
    blend(left, dryLeft, from, frames);
    if (right !== null) blend(right, dryRight, from, frames);
  }

  private enter(effect: Effect, left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (this.entry === 1 || effect !== this.effect) return;
    share[0] = this.entry;
    share[1] = 1 / this.fadeFrames;
    fadeIn(left, right, from, to);
    this.entry = share[0];
  }

  private renderFading(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    const frames = to - from;
    const { mix } = this;
    for (let i = 0; i < frames; i++) oldLeft[i] = left[from + i];
    if (right !== null) for (let i = 0; i < frames; i++) oldRight[i] = right[from + i];
    this.renderMixed(this.oldEffect, oldLeft, right === null ? null : oldRight, 0, frames);
    this.mix = mix;
    this.renderMixed(this.effect, left, right, from, to);
    share[0] = 1 - this.fade / this.fadeFrames;
    share[1] = 1 / this.fadeFrames;
    takeOver(left, oldLeft, from, frames);
    if (right !== null) takeOver(right, oldRight, from, frames);
    this.fade = Math.max(0, this.fade - frames);
    if (this.fade === 0) this.endFade();
  }

  /** Sound goes by with no effect in its way: the next one has to fade in. */
  pass(): void {
    this.mix = this.goalMix;
    this.fresh = false;
  }

  /** Time passes and nothing is fed or heard. */
  skip(frames: number): void {
    if (this.effect !== null) this.effect.skip(frames);
    this.mix = this.goalMix;
    this.quiet += frames;
  }

  /** Nothing is heard yet: the next sound meets the effect as it is, and one picked until then at once. */
  settle(): void {
    if (this.fade > 0) this.endFade();
    this.entry = 1;
    this.fresh = true;
  }

  /** Forgets everything; the next sound starts on its own values. */
  clear(): void {
    if (this.fade > 0) this.endFade();
    if (this.effect !== null) {
      this.effect.clear();
      this.effect.tune(this.knobs);
      this.quiet = FOR_GOOD;
    }
    this.entry = 1;
    this.fresh = true;
    this.stale = false;
    this.wide = false;
  }

  isIdle(): boolean {
    return this.fade === 0 && (this.effect === null || this.quiet > this.effect.reach());
  }
}
