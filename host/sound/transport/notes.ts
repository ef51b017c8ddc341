// Notes that know when they end: those of steps, arpeggiators and audition phrases. From here they go to the sound core,
// or, on a MIDI track, onto the list of what leaves for devices.

import type { KitId, PadType, TrackId } from '../../../vocabulary/index';
import { type Attachment, EVENT, type EventQueue, NOTE_FLAG, type PatternLanes } from '../events';
import { edgeOf, frameOf } from './clock';

/** Whatever takes the events: the sound core, or nobody while there is no audio thread. */
export interface Sink {
  post(...event: Parameters<EventQueue['post']>): unknown;
  /**
   * A track's parameter as it will sound at a frame, no number for an unknown one: some only the sequencer plays. Further
   * ahead the music may be on a beat under other lanes.
   */
  value?(track: number, param: number, frame: number, lanes?: PatternLanes | null, beat?: number): number;
}

export const SILENCE: Sink = { post() {} };

/** What leaves for MIDI devices, each on its frame. The engine sends it; `beat` counts in the pattern that plays. */
export type MidiOut =
  | {
      readonly kind: 'noteOn';
      readonly frame: number;
      readonly beat: number;
      readonly track: TrackId;
      /** Names the note to its end. */
      readonly handle: number;
      readonly note: number;
      readonly velocity: number;
      readonly glide: boolean;
    }
  | {
      readonly kind: 'noteOff';
      readonly frame: number;
      readonly beat: number;
      readonly track: TrackId;
      readonly handle: number;
      readonly note: number;
    }
  /** Bank, program and knobs of the tracks of that kit are due. */
  | { readonly kind: 'patch'; readonly frame: number; readonly kit: KitId }
  /** A controller that lanes or modulators move, named by its number among the parameters, and its rest, if it has one. */
  | {
      readonly kind: 'control';
      readonly frame: number;
      readonly track: TrackId;
      readonly control: number;
      readonly value: number;
      readonly rest: number | null;
    }
  /** `clock` comes 24 times a quarter note. */
  | { readonly kind: 'start' | 'stop' | 'panic' | 'clock'; readonly frame: number };

/** How a note reaches its device: on its frame, at once because a hand plays it, or not from here. */
export type Leaving = 'inTime' | 'atOnce' | 'never';

/** The track as far as a note needs it. */
export interface NoteTrack {
  readonly id: TrackId;
  readonly number: number;
  readonly machine: PadType;
}

/**
 * The one way out for notes: to the sound core, and those of a MIDI track also to the list of its device. Such a track has no
 * voice there, but modulators that begin with its notes.
 */
export class Outlet {
  midi: MidiOut[] = [];
  /** What waits for no frame that has yet to be heard. */
  atOnce: MidiOut[] = [];
  /** Lists the notes of all tracks, as if each had a device. */
  all = false;
  /** Beat behind a frame, for what leaves as MIDI. */
  beatAt: (frame: number) => number = () => 0;
  /** A transport that runs ahead counts its handles down: both speak to the same instruments. */
  way: 1 | -1 = 1;
  private handles = 0;
  /** Notes that a device holds, and how they came there. */
  private readonly held = new Map<number, Leaving>();
  /** MIDI tracks with the notes open on them, and the frame of the last end. */
  readonly played = new Map<TrackId, { open: number; end: number }>();
  /** Frame of the last start on any of them. */
  lastStart = -1;

  constructor(readonly sink: Sink) {}

  newHandle(): number {
    this.handles += this.way;
    return this.handles;
  }

  /**
   * Starts a note; whoever holds its handle ends it. `from` names the note to glide from, -1 the nearest. One that never
   * leaves is only for the modulators: its device has it from elsewhere.
   */
  start(
    track: NoteTrack,
    frame: number,
    handle: number,
    pitch: number,
    velocity: number,
    flags: number,
    from: number,
    override: Attachment,
    leaving: Leaving = 'inTime',
  ): void {
    if (track.machine === 'midi') {
      this.count(track.id, frame, 1);
      this.lastStart = frame;
    }
    if (this.all || (track.machine === 'midi' && leaving !== 'never')) {
      this.held.set(handle, leaving);
      const glide = (flags & NOTE_FLAG.glide) !== 0;
      this.listOf(leaving).push({
        kind: 'noteOn',
        frame,
        beat: this.beatAt(frame),
        track: track.id,
        handle,
        note: pitch,
        velocity,
        glide,
      });
    }
    this.sink.post(frame, EVENT.noteOn, track.number, handle, pitch, velocity, flags, from, override);
  }

  end(track: NoteTrack, frame: number, handle: number, pitch: number): void {
    if (track.machine === 'midi') this.count(track.id, frame, -1);
    const leaving = this.held.get(handle);
    if (leaving) {
      this.held.delete(handle);
      const beat = this.beatAt(frame);
      this.listOf(leaving).push({ kind: 'noteOff', frame, beat, track: track.id, handle, note: pitch });
    }
    this.sink.post(frame, EVENT.noteOff, track.number, handle);
  }

  private listOf(leaving: Leaving): MidiOut[] {
    return leaving === 'atOnce' ? this.atOnce : this.midi;
  }

  private count(track: TrackId, frame: number, more: number): void {
    const played = this.played.get(track) ?? { open: 0, end: 0 };
    played.open = Math.max(0, played.open + more);
    played.end = Math.max(played.end, frame);
    this.played.set(track, played);
  }
}

/** Sounding notes at most, and starts of one block. More than any hand or ear asks for. */
const ROOM = 1024;
/**
 * Starts that each block adds to those still allowed. No music comes near it, but a document may hold thousands of cells in
 * a moment, and ask for more notes than any processor can begin.
 */
const MORE_STARTS = 16;

export class Notes {
  /** Whether the notes of a MIDI track go to its device from here. */
  leaves: (track: TrackId, frame: number) => boolean = () => true;
  private count = 0;
  private readonly tracks: NoteTrack[] = new Array(ROOM);
  private readonly pitches = new Int32Array(ROOM);
  private readonly handles = new Float64Array(ROOM);
  private readonly starts = new Float64Array(ROOM);
  private readonly ends = new Float64Array(ROOM);

  private startsLeft = ROOM;
  /** Places of the notes that start in this block. */
  private waiting = 0;
  private readonly waitingFrames = new Float64Array(ROOM);
  private readonly waitingTracks: NoteTrack[] = new Array(ROOM);
  private readonly waitingArgs = new Float64Array(ROOM * 4);
  private readonly waitingOverrides: Attachment[] = new Array(ROOM).fill(null);

  constructor(private readonly outlet: Outlet) {}

  /**
   * A note from one moment to another, both in frames. It starts behind all ends of its frame, so it waits for `flush`.
   * The same pitch ends first; `legato` carries on whatever the track still plays. Of notes that start together a mono
   * track takes the first.
   */
  play(
    track: NoteTrack,
    pitch: number,
    velocity: number,
    start: number,
    end: number,
    flags: number,
    override: Attachment,
  ): void {
    if (this.startsLeft === 0) return;
    const frame = frameOf(start);
    const legato = (flags & NOTE_FLAG.legato) !== 0;
    for (let i = this.count - 1; i >= 0; i--) {
      if (this.tracks[i].number !== track.number) continue;
      if (this.starts[i] === frame && (track.machine === 'mono' || this.pitches[i] === pitch)) {
        // It was cut just now, and goes on.
        if (this.ends[i] < frame + 2) this.ends[i] = Math.max(end, frame + 1);
        return;
      }
      const due = frameOf(this.ends[i]);
      // Lengths are added up on other roads than starts, so "exactly there" may be a frame off.
      if (legato && due >= frame - 1) {
        flags |= NOTE_FLAG.tied;
        this.endAt(i, frame);
      } else if (due <= frame) this.endAt(i, due);
      else if (this.pitches[i] === pitch) this.endAt(i, frame);
    }
    if (this.count === ROOM || this.waiting === ROOM) return;
    this.startsLeft--;
    const handle = this.outlet.newHandle();
    this.tracks[this.count] = track;
    this.pitches[this.count] = pitch;
    this.handles[this.count] = handle;
    this.starts[this.count] = frame;
    this.ends[this.count++] = Math.max(end, frame + 1);

    const args = this.waiting * 4;
    this.waitingFrames[this.waiting] = frame;
    this.waitingTracks[this.waiting] = track;
    this.waitingArgs[args] = handle;
    this.waitingArgs[args + 1] = pitch;
    this.waitingArgs[args + 2] = velocity;
    this.waitingArgs[args + 3] = flags;
    this.waitingOverrides[this.waiting++] = override;
  }

  /** Ends what is due before the frame `to`, then lets the starts of this block through. */
  flush(to: number): void {
    const edge = edgeOf(to);
    for (let i = this.count - 1; i >= 0; i--) {
      if (this.ends[i] < edge) this.endAt(i, frameOf(this.ends[i]));
    }
    for (let i = 0; i < this.waiting; i++) this.letThrough(i);
    this.waiting = 0;
    this.startsLeft = Math.min(ROOM, this.startsLeft + MORE_STARTS);
  }

  /** A start that waits, once. */
  private letThrough(i: number): void {
    const { waitingArgs: args, waitingOverrides: overrides } = this;
    const at = i * 4;
    const handle = args[at];
    if (handle === 0) return;
    const track = this.waitingTracks[i];
    const leaving = this.leaves(track.id, this.waitingFrames[i]) ? 'inTime' : 'never';
    args[at] = 0;
    this.outlet.start(
      track,
      this.waitingFrames[i],
      handle,
      args[at + 1],
      args[at + 2],
      args[at + 3],
      -1,
      overrides[i],
      leaving,
    );
    overrides[i] = null;
  }

  private endAt(i: number, frame: number): void {
    // An end before its beginning would be nobody's, and the note would never end.
    for (let n = 0; n < this.waiting; n++) if (this.waitingArgs[n * 4] === this.handles[i]) this.letThrough(n);
    this.outlet.end(this.tracks[i], Math.max(frame, this.starts[i] + 1), this.handles[i], this.pitches[i]);
    const last = --this.count;
    this.tracks[i] = this.tracks[last];
    this.pitches[i] = this.pitches[last];
    this.handles[i] = this.handles[last];
    this.starts[i] = this.starts[last];
    this.ends[i] = this.ends[last];
  }

  /** Releases a track's notes, or those of all tracks with 0, as far as they have begun before the frame `begun`. */
  release(track: number, frame: number, begun = Number.POSITIVE_INFINITY): void {
    for (let i = this.count - 1; i >= 0; i--) {
      if ((track === 0 || this.tracks[i].number === track) && this.starts[i] < begun) this.endAt(i, frame);
    }
  }

  /** What has begun from that frame on ends at once, unless it is asked for again. */
  cutSince(frame: number): void {
    for (let i = this.count - 1; i >= 0; i--) if (this.starts[i] >= frame - 1) this.ends[i] = this.starts[i] + 1;
  }

  /** Another tempo moves what lies behind the moment `now`. */
  retime(now: number, move: (frame: number) => number): void {
    for (let i = 0; i < this.count; i++) {
      if (this.starts[i] > now) this.starts[i] = frameOf(move(this.starts[i]));
      if (this.ends[i] > now) this.ends[i] = move(this.ends[i]);
    }
  }
}
