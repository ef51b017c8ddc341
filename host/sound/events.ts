/**
 * What the sound core is told while it plays. Every event is a frame, a kind and a few plain numbers, waiting in a queue
 * that was made beforehand; it acts on exactly that frame. Whoever posts has decided when and which note: chance,
 * transpose, arpeggiator and mutes are over by then.
 *
 * A track and a kit are named by the number in their id (`idToWire`). What names a gone one does nothing.
 */
import type { Lane, TrackId, VoiceOverride } from '../../vocabulary/index';

export const EVENT = {
  /**
   * track, handle, note (-1 = 60), velocity 0..1, `NOTE_FLAG`s, note to glide from (-1 = the nearest).
   * The attachment is the step's override, when it has one.
   */
  noteOn: 1,
  /** track, handle. Several notes may share a handle; all of them end. */
  noteOff: 2,
  /** kit (0 = every kit), fade in frames (0 = each voice's own release). */
  releaseAll: 3,
  /** track: its voices end in 5 ms, its held notes are forgotten, its tails ring on. */
  cutTrack: 4,
  /** Every voice and every tail of every kit ends in 5 ms. */
  panic: 5,
  /** kit (0 = every kit): drops what its reverb and delay still hold. */
  cutTails: 6,
  /** track, parameter id, value, ramp in frames (0 = at once, -1 = the core sizes the ramp). Choices by wire number. */
  param: 7,
  /** track, parameter id, 1 or 0: while 1 the lane on that parameter is silent. */
  touch: 8,
  /** Ends every touch; at a Play and at a Stop. */
  untouch: 9,
  /** kit, kit effect parameter id, value. */
  kitFx: 10,
  /** track: restarts its note-triggered LFOs. */
  lfoRestart: 11,
  /** track, bend -1..1. */
  bend: 12,
  /**
   * kit, beats since the pattern was entered, tempo, 1 while the transport plays this kit and 0 when it does not, 1 when
   * the music has jumped there, beats of the whole music before those of the pattern.
   * Post it when a pattern is entered, at every boundary, tempo change and Stop; in between the core counts on by
   * itself. The attachment is the playing pattern's branch of lanes (`project.lanes[pattern]`).
   */
  position: 13,
  /** seed: every random source starts again from it. At each Play. */
  seed: 14,
  /** kit, frames, beat: the kit goes on from that beat in so many frames, under the lanes that are attached. */
  turn: 15,
} as const;
export type EventKind = (typeof EVENT)[keyof typeof EVENT];

export const NOTE_FLAG = {
  /** Glides into the note: the step's `portamento` or the trigger's. */
  glide: 1,
  /** A mono note that carries the sounding one on, without a new attack. */
  legato: 2,
  /** The tone that was sounding ends with this note's start: its note-off lies on the same frame. */
  tied: 4,
} as const;

export type PatternLanes = { readonly [track: TrackId]: readonly Lane[] };
export type Attachment = VoiceOverride | PatternLanes | null;

/** Numbers an event carries behind its kind. */
export const EVENT_ARGS = 6;

/**
 * Events in the order in which they act: by frame, and on one frame as they were posted. Made once, never grown while
 * sound runs: what finds no room is dropped, and 4096 events wait at most.
 */
export class EventQueue {
  readonly kinds: Int32Array;
  readonly frames: Float64Array;
  readonly args: Float64Array;
  readonly attachments: Attachment[];
  /** Place of the next event in order; `size` entries follow it in `order`. */
  private readonly order: Int32Array;
  private readonly free: Int32Array;
  private freeCount: number;
  private head = 0;
  size = 0;

  constructor(readonly capacity = 4096) {
    this.kinds = new Int32Array(capacity);
    this.frames = new Float64Array(capacity);
    this.args = new Float64Array(capacity * EVENT_ARGS);
    this.attachments = new Array<Attachment>(capacity).fill(null);
    this.order = new Int32Array(capacity);
    this.free = new Int32Array(capacity);
    for (let i = 0; i < capacity; i++) this.free[i] = capacity - 1 - i;
    this.freeCount = capacity;
  }

  post(
    frame: number,
    kind: EventKind,
    a = 0,
    b = 0,
    c = 0,
    d = 0,
    e = 0,
    f = 0,
    attachment: Attachment = null,
  ): boolean {
    if (this.freeCount === 0) return false;
    const slot = this.free[--this.freeCount];
    this.frames[slot] = frame;
    this.kinds[slot] = kind;
    const at = slot * EVENT_ARGS;
    this.args[at] = a;
    this.args[at + 1] = b;
    this.args[at + 2] = c;
    this.args[at + 3] = d;
    this.args[at + 4] = e;
    this.args[at + 5] = f;
    this.attachments[slot] = attachment;
    // Events come nearly in order, so the place is found from the end.
    const { capacity, order, frames } = this;
    let place = this.size++;
    while (place > 0) {
      const before = order[(this.head + place - 1) % capacity];
      if (frames[before] <= frame) break;
      order[(this.head + place) % capacity] = before;
      place--;
    }
    order[(this.head + place) % capacity] = slot;
    return true;
  }

  /** Frame of the next event; infinity when none waits. */
  nextFrame(): number {
    return this.size === 0 ? Number.POSITIVE_INFINITY : this.frames[this.order[this.head]];
  }

  /** Takes the next event out and answers its slot, which stays readable until the next `post`. */
  take(): number {
    const slot = this.order[this.head];
    this.head = (this.head + 1) % this.capacity;
    this.size--;
    this.free[this.freeCount++] = slot;
    return slot;
  }

  clear(): void {
    while (this.size > 0) this.attachments[this.take()] = null;
  }

  /** Looks at all that wait, in order, and lets go of those that do not stay. */
  sift(stays: (slot: number) => boolean): void {
    const { capacity, order, head, size } = this;
    let kept = 0;
    for (let place = 0; place < size; place++) {
      const slot = order[(head + place) % capacity];
      if (stays(slot)) order[(head + kept++) % capacity] = slot;
      else {
        this.attachments[slot] = null;
        this.free[this.freeCount++] = slot;
      }
    }
    this.size = kept;
  }
}
