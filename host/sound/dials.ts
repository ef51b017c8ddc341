/**
 * Where a track's knobs stand from moment to moment, before any modulator: the stored value, a preview of one that is
 * being turned, or what a lane of the playing pattern asks for. Whatever changes gets there smoothly.
 */
import type { Lane } from '../../vocabulary/index';
import { Lanes } from './lanes';
import { exp2At, log2At } from './maths';
import type { Pulse } from './modulation/modulators';
import type { TrackProgram } from './program';
import { MOVES, SLOT_COUNT, SLOT_MOVES, SLOT_STRIP } from './slots';

const GLIDE_SECONDS = 0.01;
/** Edits trail the hand: one that lands so soon after a preview does not know the newest place of the knob yet. */
const HAND_SECONDS = 0.3;
const NO_LANES: readonly Lane[] = [];

/** Where a lane is and what it asks for there, or how far a value has come on its way. */
const found = new Float64Array(3);

export class Dials {
  /** By slot. Changes count up `version`. */
  values: Float64Array;
  version = 1;
  /** Where everything is going; a note that starts in the middle of a glide begins there. */
  goals: Float64Array;
  private readonly rate: number;
  private previews: Float64Array;
  private previewedAt: Float64Array;
  private touched: Uint8Array;
  /** Previews that an edit has not ended because the hand was still moving. */
  private readonly outrun: number[] = [];
  private now = 0;
  lanes: Lanes;
  /** Those of the pattern before or of the one to come: patterns take turns. */
  private others: Lanes;
  /** The frame at which a change of pattern is expected, -1 for none, and the lanes from there on. */
  private turnsAt = -1;
  private turnsTo: Lanes;
  private playing = false;
  /** Until this frame notes do not wait for what lanes ask for: the music has jumped, and nobody could see it coming. */
  private leapt = -1;
  /** Slots on their way, and the frames each has left. */
  private moving: Int32Array;
  movingCount = 0;
  private left: Float64Array;

  constructor(
    private program: TrackProgram,
    rate: number,
  ) {
    const count = program.values.length;
    this.rate = rate;
    this.values = program.values.slice();
    this.goals = program.values.slice();
    this.previews = new Float64Array(count).fill(Number.NaN);
    this.previewedAt = new Float64Array(count).fill(-1e9);
    this.touched = new Uint8Array(count);
    this.lanes = new Lanes(NO_LANES, program);
    this.others = this.lanes;
    this.turnsTo = this.lanes;
    this.moving = new Int32Array(count);
    this.left = new Float64Array(count);
  }

  /**
   * Takes an edited track over, one with as many slots. A preview ends when the stored value has caught up with it, or
   * has moved and the hand rests; `whole` ends them all.
   */
  adopt(program: TrackProgram, whole: boolean): void {
    const before = this.program;
    if (program === before && !whole) return;
    this.program = program;
    for (let slot = 0; slot < program.values.length; slot++) {
      if (whole || program.values[slot] === this.previews[slot]) this.previews[slot] = Number.NaN;
      else if (program.values[slot] !== before.values[slot] && !Number.isNaN(this.previews[slot]))
        this.outrun.push(slot);
      this.aim(slot, this.own(slot), 0);
    }
    this.setLanes(this.lanes.list);
  }

  private own(slot: number): number {
    const preview = this.previews[slot];
    return Number.isNaN(preview) ? this.program.values[slot] : preview;
  }

  /** `frames` 0 sets the value at once, -1 follows the pace of the hand. */
  preview(slot: number, value: number, frames: number, now: number): void {
    const gap = now - this.previewedAt[slot];
    this.previewedAt[slot] = now;
    this.previews[slot] = value;
    if (this.automated(slot)) return;
    const paced =
      gap > 0.2 * this.rate ? 0.02 * this.rate : Math.min(0.06 * this.rate, Math.max(0.005 * this.rate, gap));
    this.aim(slot, value, frames < 0 ? paced : Math.max(frames, 0.002 * this.rate));
  }

  touch(slot: number, on: boolean): void {
    this.touched[slot] = on ? 1 : 0;
    if (on) this.aim(slot, this.own(slot), 0);
    else if (this.automated(slot)) this.depart(slot, 0);
  }

  endTouches(): void {
    for (const slot of this.lanes.slots) if (this.touched[slot] === 1) this.touch(slot, false);
    this.touched.fill(0);
  }

  private lanesFor(list: readonly Lane[]): Lanes {
    const { lanes, others, program } = this;
    if (lanes.list === list && lanes.program === program) return lanes;
    if (others.list !== list || others.program !== program) this.others = new Lanes(list, program);
    return this.others;
  }

  setLanes(list: readonly Lane[]): void {
    const before = this.lanes;
    const lanes = this.lanesFor(list);
    this.lanes = lanes;
    if (lanes !== before) this.others = before;
    for (const slot of before.slots) if (!lanes.has(slot)) this.aim(slot, this.own(slot), 0);
    for (const slot of lanes.slots) if (this.automated(slot) && !lanes.shares(slot, before)) this.depart(slot, 0);
  }

  /** Another pattern begins in so many frames, on that beat: what its lanes ask for is to be there by then. */
  expect(list: readonly Lane[], beat: number, frames: number, pulse: Pulse): void {
    if (!this.playing) return;
    const { lanes } = this;
    const next = this.lanesFor(list);
    this.turnsTo = next;
    this.turnsAt = pulse.frame + frames;
    for (const slot of lanes.slots) {
      if (!next.has(slot) && this.touched[slot] === 0 && !isAtOnce(slot)) this.aim(slot, this.own(slot), frames);
    }
    for (const slot of next.slots) {
      if (this.touched[slot] === 1 || isAtOnce(slot)) continue;
      found[0] = beat;
      found[1] = GLIDE_SECONDS * this.rate * pulse.beatsPerFrame;
      next.readAt(found, 0, slot);
      this.aim(slot, found[0], frames);
    }
  }

  /** What a slot stands at where these lanes play, on that beat. */
  valueUnder(list: readonly Lane[], slot: number, beat: number): number {
    const lanes = this.lanesFor(list);
    if (!lanes.has(slot) || this.touched[slot] === 1) return this.own(slot);
    found[0] = beat;
    found[1] = 0;
    lanes.readAt(found, 0, slot);
    return found[0];
  }

  /** The music goes on from another place than the one it has reached at `frame`. */
  leap(frame: number): void {
    const foreseen = this.turnsAt === frame && this.lanes === this.turnsTo;
    this.callOff();
    if (foreseen) this.arrive();
    else {
      this.leapt = frame + GLIDE_SECONDS * this.rate;
      this.departLanes();
    }
  }

  /** What had set out for the lanes of a pattern that does not begin comes back. */
  private callOff(): void {
    if (this.turnsAt < 0) return;
    this.turnsAt = -1;
    for (const slot of this.turnsTo.slots) if (!this.lanes.has(slot)) this.aim(slot, this.own(slot), 0);
  }

  private departLanes(): void {
    for (const slot of this.lanes.slots) if (this.automated(slot)) this.depart(slot, 0);
  }

  private readonly isInHand = (slot: number) => this.now - this.previewedAt[slot] < HAND_SECONDS * this.rate;

  /** Whether a note that begins now may find something on its way that must be there already. */
  isLate({ frame, playing }: Pulse): boolean {
    return frame < this.leapt || playing !== this.playing;
  }

  arrive(): void {
    this.settle(this.isInHand);
  }

  /** Whether a lane plays this slot now. */
  automated(slot: number): boolean {
    return this.playing && this.lanes.has(slot) && this.touched[slot] === 0;
  }

  get restless(): boolean {
    return this.movingCount > 0 || (this.playing && this.lanes.slots.length > 0);
  }

  /** Whether the values of a kind (1 in `slots`) stay as they are until somebody turns a knob. */
  rest(slots: Uint8Array): boolean {
    const { moving, lanes, outrun } = this;
    if (outrun.length > 0) return false;
    for (let k = 0; k < this.movingCount; k++) if (slots[moving[k]] === 1) return false;
    if (this.playing) for (let k = 0; k < lanes.slots.length; k++) if (slots[lanes.slots[k]] === 1) return false;
    return true;
  }

  /** Whether straight lines can stand in for all that moves over the next frames. */
  isStraight(frames: number, pulse: Pulse): boolean {
    if (this.movingCount > 0) return false;
    if (!this.playing) return true;
    const { lanes } = this;
    for (let k = 0; k < lanes.slots.length; k++) {
      found[0] = pulse.beat;
      found[1] = GLIDE_SECONDS * this.rate * pulse.beatsPerFrame;
      found[2] = frames * pulse.beatsPerFrame;
      if (!lanes.isStraight(found, 0, lanes.slots[k])) return false;
    }
    return true;
  }

  private aim(slot: number, goal: number, frames: number): void {
    if (this.goals[slot] === goal) return;
    this.goals[slot] = goal;
    this.depart(slot, frames);
  }

  /** Sets out for a goal that has changed. */
  private depart(slot: number, frames: number): void {
    if (isAtOnce(slot)) {
      this.values[slot] = this.goals[slot];
      this.version++;
      return;
    }
    if (this.left[slot] === 0) this.moving[this.movingCount++] = slot;
    this.left[slot] = Math.max(1, frames > 0 ? frames : GLIDE_SECONDS * this.rate);
  }

  private endOutrun(): void {
    for (let k = this.outrun.length - 1; k >= 0; k--) {
      const slot = this.outrun[k];
      if (this.isInHand(slot)) continue;
      this.previews[slot] = Number.NaN;
      this.aim(slot, this.own(slot), 0);
      this.outrun.splice(k, 1);
    }
  }

  /** Goes on by so many frames. */
  run(frames: number, pulse: Pulse): void {
    this.now = pulse.frame;
    if (this.outrun.length > 0) this.endOutrun();
    if (pulse.playing !== this.playing) {
      this.playing = pulse.playing;
      this.callOff();
      if (pulse.playing) this.departLanes();
      else for (const slot of this.lanes.slots) this.aim(slot, this.own(slot), 0);
    }
    if (this.playing) this.runLanes(pulse);
    if (this.movingCount > 0) this.move(frames);
  }

  /**
   * A lane is read one glide ahead: its slot is the mean of what it asks for from now on. So a jump is over when the note
   * begins that stands on it, and a held tone hears no click.
   */
  private runLanes(pulse: Pulse): void {
    const { values, goals, lanes } = this;
    if (this.turnsAt >= 0 && pulse.frame > this.turnsAt) {
      // Somebody has thought better of it.
      this.callOff();
      this.departLanes();
    }
    for (let k = 0; k < lanes.slots.length; k++) {
      const slot = lanes.slots[k];
      if (this.touched[slot] === 1) continue;
      if (isAtOnce(slot)) {
        // The frame of a note may lie just before its moment.
        found[0] = pulse.beat + pulse.beatsPerFrame;
        found[1] = 0;
      } else if (this.turnsAt < 0) {
        found[0] = pulse.beat;
        found[1] = GLIDE_SECONDS * this.rate * pulse.beatsPerFrame;
      } else continue;
      lanes.readAt(found, 0, slot);
      if (goals[slot] === found[0]) continue;
      goals[slot] = found[0];
      if (this.left[slot] > 0) continue;
      values[slot] = found[0];
      this.version++;
    }
  }

  private move(frames: number): void {
    const { moving, left, values, goals } = this;
    let kept = 0;
    for (let k = 0; k < this.movingCount; k++) {
      const slot = moving[k];
      const goal = goals[slot];
      const value = values[slot];
      if (left[slot] <= frames || value === goal) {
        values[slot] = goal;
        left[slot] = 0;
        continue;
      }
      const share = frames / left[slot];
      // Nothing lies an even number of ratios away from 0.
      if (SLOT_MOVES[slot] === MOVES.ratio && value > 0 && goal > 0) {
        found[0] = goal / value;
        log2At(found, 0);
        found[0] *= share;
        exp2At(found, 0);
        values[slot] = value * found[0];
      } else values[slot] = value + (goal - value) * share;
      left[slot] -= frames;
      moving[kept++] = slot;
    }
    this.movingCount = kept;
    this.version++;
  }

  /** Nothing sounds: whatever only voices hear is where it is going. */
  settleVoices(): void {
    if (this.movingCount > 0) this.settle(isStrip);
  }

  /** Ends all ways but those that `waits` names. */
  private settle(waits: (slot: number) => boolean): void {
    const { moving, left, values, goals } = this;
    let kept = 0;
    for (let k = 0; k < this.movingCount; k++) {
      const slot = moving[k];
      if (waits(slot)) moving[kept++] = slot;
      else {
        values[slot] = goals[slot];
        left[slot] = 0;
      }
    }
    this.movingCount = kept;
    this.version++;
  }
}

const isAtOnce = (slot: number) => slot >= SLOT_COUNT || SLOT_MOVES[slot] === MOVES.atOnce;
const isStrip = (slot: number) => slot < SLOT_COUNT && SLOT_STRIP[slot] === 1;
