/**
 * One of a voice's two filters. It keeps the unit of the mode it plays, blends it with the dry signal, and fades from the
 * old unit to the new one when the mode changes under a sounding note.
 */
import { FILTER_TYPE_IDS } from '../../../vocabulary/index';
import { Allpass } from './allpass';
import { Comb } from './comb';
import { blend, type FilterUnit, fadeIn, KNOB, KNOB_COUNT, STRETCH, share, takeOver } from './filter';
import { Formant } from './formant';
import { Ladder } from './ladder';
import { Modal } from './modal';
import { StateVariable } from './state_variable';

const FADE_SECONDS = 0.01;

/** Shared by all voices: the input, while a unit works in place. */
const dryLeft = new Float32Array(STRETCH);
const dryRight = new Float32Array(STRETCH);
const oldLeft = new Float32Array(STRETCH);
const oldRight = new Float32Array(STRETCH);

/** One number for each kind of unit. */
const FAMILIES = 7;
const PLAIN = 0;
function familyOf(mode: number): number {
  switch (mode) {
    case FILTER_TYPE_IDS.allpass:
      return 1;
    case FILTER_TYPE_IDS.ladderlp:
    case FILTER_TYPE_IDS.ladderhp:
    case FILTER_TYPE_IDS.ladderbp:
      return 2;
    case FILTER_TYPE_IDS.comb:
      return 3;
    case FILTER_TYPE_IDS.formant:
      return 4;
    case FILTER_TYPE_IDS.modal:
      return 5;
    case FILTER_TYPE_IDS.disable:
      return 6;
    default:
      return PLAIN;
  }
}

function makeUnit(family: number, rate: number): FilterUnit | null {
  switch (family) {
    case 1:
      return new Allpass(rate);
    case 2:
      return new Ladder(rate);
    case 3:
      return new Comb(rate);
    case 4:
      return new Formant(rate);
    case 5:
      return new Modal(rate);
    case 6:
      return null;
    default:
      return new StateVariable(rate);
  }
}

export class VoiceFilter {
  private readonly knobs = new Float64Array(KNOB_COUNT);
  /** Units at hand, by family. The sounding ones are taken out. */
  private readonly shelf: (FilterUnit | null)[] = new Array(FAMILIES).fill(null);
  private readonly fadeFrames: number;
  private mode: number = FILTER_TYPE_IDS.disable;
  private unit: FilterUnit | null = null;
  private oldMode: number = FILTER_TYPE_IDS.disable;
  private oldUnit: FilterUnit | null = null;
  private fade = 0;
  /** What a unit hears fades in when it joins a sound in full swing: a line or a ringing mode would answer the jump. */
  private entry = 1;
  /** Set while Mix rests at 0: what the unit remembers is out of date then. */
  private stale = false;
  private mix = 1;
  private fresh = true;
  private tuned = false;
  private wide = false;

  constructor(private readonly rate: number) {
    this.fadeFrames = Math.max(1, Math.floor(FADE_SECONDS * rate));
    this.knobs[KNOB.freq] = 20000;
    this.knobs[KNOB.q] = 1;
    this.knobs[KNOB.disp] = 1;
    this.knobs[KNOB.mix] = 1;
  }

  /** Makes the unit of a mode ahead of time, so that nothing is allocated when a note starts on it. */
  prepare(mode: number): void {
    const family = familyOf(mode);
    if (this.shelf[family] !== null || (this.unit !== null && familyOf(this.mode) === family)) return;
    this.shelf[family] = makeUnit(family, this.rate);
  }

  setMode(mode: number): void {
    if (mode === this.mode) return;
    if (this.fade > 0) this.endFade();
    const family = familyOf(mode);
    if (this.fresh) this.shelve(this.mode, this.unit);
    else {
      this.oldMode = this.mode;
      this.oldUnit = this.unit;
      this.fade = this.fadeFrames;
      this.entry = 0;
    }
    this.mode = mode;
    this.unit = this.shelf[family] ?? makeUnit(family, this.rate);
    this.shelf[family] = null;
    this.tuned = false;
    if (this.unit !== null) this.unit.clear();
  }

  private shelve(mode: number, unit: FilterUnit | null): void {
    if (unit !== null) this.shelf[familyOf(mode)] = unit;
  }

  private endFade(): void {
    this.shelve(this.oldMode, this.oldUnit);
    this.oldUnit = null;
    this.fade = 0;
  }

  /**
   * Once per modulation step: the knobs that lie among `values` from `from` on, by `KNOB`. The frames rendered next glide
   * there.
   */
  set(values: Float64Array, from: number): void {
    const { knobs } = this;
    knobs[KNOB.mix] = values[from + KNOB.mix];
    let moved = !this.tuned;
    for (let n = KNOB.freq; n < KNOB_COUNT; n++) {
      const value = values[from + n];
      if (knobs[n] === value) continue;
      knobs[n] = value;
      moved = true;
    }
    if (!moved) return;
    this.tuned = true;
    if (this.unit !== null) this.unit.tune(this.mode, knobs);
  }

  /** Sound goes by with no unit in its way: the next one has to fade in. */
  pass(): void {
    this.mix = this.knobs[KNOB.mix];
    this.fresh = false;
  }

  /** In place. `right` is null for as long as the voice is mono. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (this.unit === null && this.fade === 0) {
      this.mix = this.knobs[KNOB.mix];
      this.fresh = false;
      return;
    }
    if (!this.tuned && this.unit !== null) {
      this.unit.tune(this.mode, this.knobs);
      this.tuned = true;
    }
    if (this.fresh) {
      this.mix = this.knobs[KNOB.mix];
      this.fresh = false;
      this.wide = right !== null;
    } else if (right !== null && !this.wide) {
      this.wide = true;
      if (this.unit !== null) this.unit.widen();
      if (this.oldUnit !== null) this.oldUnit.widen();
    }
    for (let at = from; at < to; at += STRETCH) {
      const end = Math.min(to, at + STRETCH);
      if (this.fade > 0) this.renderFading(left, right, at, end);
      else this.renderMixed(this.unit, left, right, at, end);
    }
  }

  private renderMixed(
    unit: FilterUnit | null,
    left: Float32Array,
    right: Float32Array | null,
    from: number,
    to: number,
  ): void {
    const goal = this.knobs[KNOB.mix];
    const { mix } = this;
    this.mix = goal;
    if (unit === null) return;
    if (mix === 0 && goal === 0) {
      this.stale = true;
      return;
    }
    if (this.stale) {
      unit.clear();
      unit.tune(this.mode, this.knobs);
      this.entry = 0;
      this.stale = false;
    }
    if (mix === 1 && goal === 1) {
      this.enter(unit, left, right, from, to);
      unit.render(left, right, from, to);
      return;
    }
    const frames = to - from;
    const step = (goal - mix) / frames;
    for (let i = 0; i < frames; i++) dryLeft[i] = left[from + i];
    if (right !== null) for (let i = 0; i < frames; i++) dryRight[i] = right[from + i];
    this.enter(unit, left, right, from, to);
    unit.render(left, right, from, to);
    share[0] = mix;
    share[1] = step;
    blend(left, dryLeft, from, frames);
    if (right !== null) blend(right, dryRight, from, frames);
  }

  private enter(unit: FilterUnit, left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (this.entry === 1 || unit !== this.unit) return;
    share[0] = this.entry;
    share[1] = 1 / this.fadeFrames;
    fadeIn(left, right, from, to);
    this.entry = share[0];
  }

  /** Both units run on the same input while one gives way to the other. */
  private renderFading(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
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

  /** Forgets the last note. The next one starts on its own values. */
  clear(): void {
    if (this.fade > 0) this.endFade();
    if (this.unit !== null) this.unit.clear();
    this.fresh = true;
    this.tuned = false;
    this.wide = false;
    this.stale = false;
    this.entry = 1;
  }

  isIdle(): boolean {
    return this.fade === 0 && (this.unit === null || this.unit.isIdle());
  }
}
