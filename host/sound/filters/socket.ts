/**
 * Where a filter or an effect is plugged in. While sound runs it blends its unit with the dry sound, and fades from the old
 * one to the new one when another takes the place.
 */
import { blend, fadeIn, STRETCH, share, takeOver, type Unit } from './filter';

const FADE_SECONDS = 0.01;

/** Shared by all sockets: the dry sound while a unit works in place, and the old unit's share of a fade. */
const dryLeft = new Float32Array(STRETCH);
const dryRight = new Float32Array(STRETCH);
const oldLeft = new Float32Array(STRETCH);
const oldRight = new Float32Array(STRETCH);

export abstract class Socket<U extends Unit> {
  protected unit: U | null = null;
  protected fade = 0;
  protected goalMix = 1;
  /** Set until the first sound comes, which meets everything as it stands. */
  protected fresh = true;
  /** Whether the unit knows its knobs. */
  protected tuned = false;
  private mix = 1;
  private oldUnit: U | null = null;
  private oldKind = 0;
  private readonly fadeFrames: number;
  /** What a unit hears fades in when it joins a sound in full swing: a line or a ringing mode would answer the jump. */
  private entry = 1;
  /** Set while Mix rests at 0: what the unit remembers is out of date then. */
  private stale = false;
  private wide = false;
  /** Units at hand, by kind. The sounding ones are taken out. */
  private readonly shelf: (U | null)[] = [];

  /** `make` answers the unit of a kind, null where the sound passes as it is: so does `kind`, the first one. */
  constructor(
    rate: number,
    private kind: number,
    private readonly make: (kind: number) => U | null,
  ) {
    this.fadeFrames = Math.max(1, Math.floor(FADE_SECONDS * rate));
  }

  protected abstract tune(unit: U): void;
  /** Frames in which nothing is heard of the unit, because Mix is 0. */
  protected abstract miss(unit: U, frames: number): void;

  /** Makes a unit ahead of time, so that nothing is allocated while sound runs. Answers whether there was one to make. */
  protected stock(kind: number): boolean {
    if (kind === this.kind || this.shelf[kind]) return false;
    const made = this.make(kind);
    this.shelf[kind] = made;
    // Fresh memory takes long to write to for the first time only.
    made?.clear();
    return made !== null;
  }

  /** `atOnce` where nobody can hear the old one. */
  protected plug(kind: number, atOnce: boolean): void {
    if (this.fade > 0) this.endFade();
    if (atOnce) this.shelve(this.kind, this.unit);
    else {
      this.oldKind = this.kind;
      this.oldUnit = this.unit;
      this.fade = this.fadeFrames;
      this.entry = 0;
    }
    this.kind = kind;
    this.unit = this.shelf[kind] ?? this.make(kind);
    this.shelf[kind] = null;
    this.tuned = false;
    if (this.unit !== null) this.unit.clear();
  }

  private shelve(kind: number, unit: U | null): void {
    if (unit !== null) this.shelf[kind] = unit;
  }

  private endFade(): void {
    this.shelve(this.oldKind, this.oldUnit);
    this.oldUnit = null;
    this.fade = 0;
  }

  /** Sound goes by with no unit in its way: the next one has to fade in. */
  pass(): void {
    this.arrive();
    this.fresh = false;
  }

  protected arrive(): void {
    this.mix = this.goalMix;
  }

  /** Before sound comes in. */
  protected meet(right: Float32Array | null): void {
    if (!this.tuned && this.unit !== null) {
      this.tune(this.unit);
      this.tuned = true;
    }
    if (this.fresh) {
      this.pass();
      if (this.unit !== null) this.refresh(this.unit);
      this.wide = right !== null;
    } else if (right !== null && !this.wide) {
      this.wide = true;
      if (this.unit !== null) this.unit.widen();
      if (this.oldUnit !== null) this.oldUnit.widen();
    }
  }

  /** Forgets what the unit heard before Mix rested at 0. */
  private refresh(unit: U): void {
    if (!this.stale) return;
    unit.clear();
    this.tune(unit);
    this.stale = false;
  }

  /** At most a stretch. Both units run on the same input while one gives way to the other. */
  protected play(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (this.fade === 0) {
      this.renderMixed(this.unit, left, right, from, to);
      return;
    }
    const frames = to - from;
    const { mix } = this;
    for (let i = 0; i < frames; i++) oldLeft[i] = left[from + i];
    if (right !== null) for (let i = 0; i < frames; i++) oldRight[i] = right[from + i];
    this.renderMixed(this.oldUnit, oldLeft, right === null ? null : oldRight, 0, frames);
    this.mix = mix;
    this.renderMixed(this.unit, left, right, from, to);
    share[0] = 1 - this.fade / this.fadeFrames;
    share[1] = 1 / this.fadeFrames;
    takeOver(left, oldLeft, from, frames);
    if (right !== null) takeOver(right, oldRight, from, frames);
    this.fade = Math.max(0, this.fade - frames);
    if (this.fade === 0) this.endFade();
  }

  private renderMixed(unit: U | null, left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    const { mix, goalMix } = this;
    this.mix = goalMix;
    if (unit === null) return;
    const frames = to - from;
    if (mix === 0 && goalMix === 0) {
      this.stale = true;
      this.miss(unit, frames);
      return;
    }
    if (this.stale) {
      this.refresh(unit);
      this.entry = 0;
    }
    const whole = mix === 1 && goalMix === 1;
    if (!whole) {
      for (let i = 0; i < frames; i++) dryLeft[i] = left[from + i];
      if (right !== null) for (let i = 0; i < frames; i++) dryRight[i] = right[from + i];
    }
    if (this.entry < 1 && unit === this.unit) {
      share[0] = this.entry;
      share[1] = 1 / this.fadeFrames;
      fadeIn(left, right, from, to);
      this.entry = share[0];
    }
    unit.render(left, right, from, to);
    if (whole) return;
    share[0] = mix;
    share[1] = (goalMix - mix) / frames;
    blend(left, dryLeft, from, frames);
    if (right !== null) blend(right, dryRight, from, frames);
  }

  /** Nothing is heard yet: the next sound meets the unit as it is, and one plugged in until then at once. */
  settle(): void {
    if (this.fade > 0) this.endFade();
    this.entry = 1;
    this.fresh = true;
  }

  /** Forgets everything; the next sound starts on its own values. */
  clear(): void {
    this.settle();
    if (this.unit !== null) this.unit.clear();
    this.tuned = false;
    this.stale = false;
    this.wide = false;
  }
}
