// Notes under fingers, and those that a latch keeps. They stand apart from what the sequencer plays: letting a key go never
// ends a step's note.

import type { KitId, Pad, PatternId, Project, TrackId, VoiceOverride } from '../../../vocabulary/index';
import { NOTE_FLAG } from '../events';
import type { Arpeggiator } from './arpeggiator';
import type { Outlet } from './notes';
import { type Lens, stepPlay, type TrackPlay } from './track';

/** The core's block. */
const SHORTEST = 64;
/** A press may wake the audio, and its end then arrives before the first sound: it is still heard as a tap, in frames. */
const TAP = 4800;
const HIGHEST = 127;
/** For so many frames behind a press the next one is expected. */
const LATELY = 480_000;

export interface Press {
  readonly pad: Pad;
  readonly kit: KitId;
  /** As played, and as its lift will name it; what sounds may be another note. The last keys lie above all notes. */
  readonly note: number;
  readonly velocity: number;
  /** Frame of its end, -1 for as long as it is held. */
  readonly until: number;
  readonly glide: boolean;
  /** The note to glide from, -1 for the nearest. */
  readonly from: number;
  readonly override: VoiceOverride | null;
  readonly lens: Lens;
  /** The pattern that it is played for; null for the one that plays, or is on screen while none does. */
  readonly pattern: PatternId | null;
  /** Begun on the viewed kit while the transport played another one: what ends the transport's notes leaves it alone. */
  readonly aside: boolean;
  /** Its device has played it already: the key is the device's own. */
  readonly known?: boolean;
}

interface LiveNote {
  readonly track: TrackPlay;
  readonly kit: KitId;
  readonly played: number;
  readonly pitch: number;
  readonly handle: number;
  readonly start: number;
  readonly arp: Arpeggiator | null;
  readonly aside: boolean;
  latched: boolean;
}

export class LiveNotes {
  /** The ribbon's latch mode: a key let go rings on. */
  latching = false;
  private notes: LiveNote[] = [];
  /** The frame of the last press on each track. */
  private readonly pressed = new Map<TrackId, number>();

  constructor(
    private readonly outlet: Outlet,
    private readonly arpFor: (pad: Pad) => Arpeggiator,
    /** A note has ended that was held or latched: its recorded length is known. */
    private readonly onEnd: (track: TrackId, played: number) => void,
  ) {}

  press(press: Press, frame: number): void {
    const track = stepPlay(press.pad, press.override);
    this.pressed.set(track.id, frame);
    const settings = track.arp;
    let flags = press.glide || press.from >= 0 ? NOTE_FLAG.glide : 0;
    if (track.machine === 'mono' && !settings.enabled) {
      // One voice: the latched note gives way, and a legato track carries it over.
      if (this.endWhere(frame, (note) => note.latched && note.track.id === track.id)) flags |= NOTE_FLAG.tied;
    }
    const key = Math.min(HIGHEST, press.note);
    const pitch = press.lens[key];
    const handle = this.outlet.newHandle();
    const arp = settings.enabled ? this.arpFor(press.pad) : null;
    const until = press.until < 0 ? Number.POSITIVE_INFINITY : Math.max(press.until, frame + SHORTEST);
    if (arp) arp.add(press.pad, press.override, handle, key, press.velocity, press.pattern, frame, until);
    else
      this.outlet.start(
        track,
        frame,
        handle,
        pitch,
        press.velocity,
        flags,
        press.from,
        press.override,
        press.known ? 'never' : 'atOnce',
      );
    if (press.until >= 0) {
      if (!arp) this.outlet.end(track, until, handle, pitch);
      return;
    }
    const { kit, note: played, aside } = press;
    this.notes.push({ track, kit, played, pitch, handle, start: frame, arp, aside, latched: false });
  }

  /** A finger has left the note. Once more on a latched one ends it, whatever the mode. */
  lift(track: TrackId, played: number, frame: number): void {
    const mine = (note: LiveNote) => note.track.id === track && note.played === played;
    const latched = this.notes.some((note) => mine(note) && note.latched);
    if (!this.latching || latched) this.endWhere(frame, mine);
    else for (const note of this.notes) if (mine(note)) note.latched = true;
  }

  /** A key of another instrument has been let go. The latch is the ribbon's: nobody could end such a note there. */
  liftOutside(track: TrackId, played: number, frame: number): void {
    this.endWhere(frame, (note) => note.track.id === track && note.played === played && !note.latched);
  }

  isLatched(track: TrackId, played: number): boolean {
    return this.notes.some((note) => note.latched && note.track.id === track && note.played === played);
  }

  releaseLatched(frame: number): void {
    this.endWhere(frame, (note) => note.latched);
  }

  releaseAll(frame: number): void {
    this.endWhere(frame, () => true);
  }

  /** Those on the given kits; notes that were begun aside only when asked for. */
  releaseKits(kits: ReadonlySet<KitId>, aside: boolean, frame: number): void {
    this.endWhere(frame, (note) => (aside || !note.aside) && kits.has(note.kit));
  }

  /** Whether a hand has played on that track lately, and may at any moment. */
  isPlayed(track: TrackId, now: number): boolean {
    return now - (this.pressed.get(track) ?? Number.NEGATIVE_INFINITY) < LATELY;
  }

  holds(kit: KitId): boolean {
    return this.notes.some((note) => note.kit === kit);
  }

  /** Ends the notes of tracks that the project no longer has. */
  staged(project: Project, frame: number): void {
    this.endWhere(frame, ({ kit, track }) => !project.kits[kit]?.pads[track.id]);
  }

  private endWhere(frame: number, ends: (note: LiveNote) => boolean): boolean {
    const ending = this.notes.filter(ends);
    if (ending.length === 0) return false;
    this.notes = this.notes.filter((note) => !ending.includes(note));
    for (const { track, arp, handle, start, pitch, played } of ending) {
      const end = frame > start ? Math.max(frame, start + SHORTEST) : start + TAP;
      if (arp) arp.release(handle, end);
      else this.outlet.end(track, end, handle, pitch);
      this.onEnd(track.id, played);
    }
    return true;
  }
}
