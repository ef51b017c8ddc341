// Outside instruments are told what to play before it is due: a second transport runs ahead of the one that is heard, with
// their tracks only, and what it finds waits in the outbox. So no note begins late, however busy the page or early its track.

import { type KitId, PAD_MIDI_ABSENT, type TrackId } from '../../../vocabulary/index';
import type { MidiOut, Sink } from './notes';
import { type NoteOn, Outbox } from './outbox';
import { Scout } from './scout';
import { hearing } from './track';
import type { Transport, Turn } from './transport';

/** A message leaves so long before its time. */
const AHEAD_SECONDS = 0.1;
const BLOCK = 64;
/** Frames by which two moments may differ and still be the same one. */
const NEAR = 24;

export class Ahead {
  private readonly scout: Scout;
  private readonly outbox: Outbox;
  /** Frames by which the notes of each track come later. */
  private readonly trackDelays = new Map<TrackId, number>();
  /** The same of each note that has yet to end, by its handle: the track may have another delay by then. */
  private readonly noteDelays = new Map<number, number>();
  /** Muted tracks. The scout may be far ahead, so their notes are kept back only when they would leave. */
  private readonly muted = new Set<TrackId>();
  /**
   * Under keys an arpeggiator plays steps and keys together, and only the transport that is heard knows the keys. So that one
   * speaks for such a track itself, but for the notes that the scout has sent already, and up to where the scout takes over
   * again: both in quarter notes of the run.
   */
  private readonly scoutNotes = new Map<TrackId, readonly number[]>();
  private readonly scoutResumes = new Map<TrackId, number>();
  /** What is to go out by now, each on its frame. */
  leaving: MidiOut[] = [];
  private moves = -1;
  private lead = 0;
  /** The devices that follow the music are early or late by their own measure, which only the engine knows. */
  private early = 0;
  /** Instruments have been told of a start, and are owed its end. */
  private started = false;

  constructor(
    private readonly main: Transport,
    value: Sink['value'],
  ) {
    this.scout = new Scout(main.rate, value);
    this.outbox = new Outbox(
      AHEAD_SECONDS * main.rate,
      (event) => this.isHeard(event),
      (track) => main.hands.live.isPlayed(track, main.now),
    );
    this.scout.notes.leaves = (track, frame) => this.scoutSpeaks(track, frame);
    main.notes.leaves = (track, frame) => this.mainSpeaks(track, frame);
  }

  private scoutSpeaks(track: TrackId, frame: number): boolean {
    const { main, scout, scoutNotes } = this;
    if (main.sequencer.isKeyed(track)) return false;
    const lately = (scoutNotes.get(track) ?? []).filter((at) => at > main.course.travelled - 1);
    scoutNotes.set(track, [...lately, scout.travelledAt(frame)]);
    return true;
  }

  private mainSpeaks(track: TrackId, frame: number): boolean {
    const { main } = this;
    const keyed = main.sequencer.isKeyed(track);
    if (!main.playing || this.muted.has(track)) return keyed;
    const at = main.travelledAt(frame);
    if (!keyed && at >= (this.scoutResumes.get(track) ?? 0)) return false;
    return !this.scoutNotes.get(track)?.some((other) => Math.abs(other - at) * main.clock.framesPerBeat < NEAR);
  }

  /** Keys are heard on a muted track too. The scout, which knows of none, counts its handles down. */
  private isHeard({ handle, track }: NoteOn): boolean {
    return handle > 0 || !this.muted.has(track);
  }

  /** Where the notes of an early track are that are due at a frame; null for others, which are where the music is heard. */
  placeOf(track: TrackId, frame: number): Turn | null {
    const late = this.trackDelays.get(track) ?? 0;
    return late < 0 && this.main.playing ? this.scout.placeAt(frame - late) : null;
  }

  /** The next frames of the transport that is heard, and what instruments have to know of them and of those behind. */
  advance(frames: number): void {
    const { main, scout, outbox } = this;
    if (main.moves !== this.moves) this.follow();
    if (main.playing) this.runAhead();
    main.advance(frames);
    this.post(scout.outlet.midi);
    this.post(main.outlet.midi);
    outbox.empty(main.now, this.leaving);
  }

  private follow(): void {
    const { main, scout } = this;
    this.moves = main.moves;
    this.settle();
    this.outbox.hush(main.now, this.leaving);
    if (!main.playing || main.course.plays !== scout.course.plays) this.stop();
    if (main.playing) this.outbox.retime(main.now, scout.follow(main));
  }

  private runAhead(): void {
    const { main, scout } = this;
    for (const to = main.now + this.lead; scout.now < to; ) scout.advance(BLOCK);
    for (const { track } of scout.sequencer.lines) {
      if (main.sequencer.isKeyed(track.id)) this.scoutResumes.set(track.id, scout.course.travelled);
    }
  }

  private settle(): void {
    const { main, scout } = this;
    const { delay, clock, clockEarly } = main.midiOut;
    scout.pulsing = clock;
    this.early = (clockEarly * main.rate) / 1000;
    this.trackDelays.clear();
    this.muted.clear();
    let early = clockEarly;
    for (const { pads } of Object.values(main.project?.kits ?? {})) {
      const isHeard = hearing(Object.values(pads));
      for (const pad of Object.values(pads)) {
        if (pad.params.padType !== 'midi') continue;
        if (!isHeard(pad)) this.muted.add(pad.id);
        const ms = delay + (pad.midi ?? PAD_MIDI_ABSENT).delay;
        this.trackDelays.set(pad.id, (ms * main.rate) / 1000);
        early = Math.max(early, -ms);
      }
    }
    this.lead = (AHEAD_SECONDS + early / 1000) * main.rate;
  }

  /** Before an end that the music has come to by itself everything is to be heard, however late it comes. */
  private stop(): void {
    const { main, scout } = this;
    this.outbox.recall(main.now < scout.reached ? -1 : main.now);
    const [kit] = main.course.kits;
    // Instruments are ready for the next kit already, which will not come.
    if (this.started && !main.playing && scout.course.kits[0] !== kit) this.patch(kit, main.now);
    scout.now = main.now;
    scout.stop();
    this.scoutNotes.clear();
    this.scoutResumes.clear();
    if (this.started) this.outbox.put({ kind: 'stop', frame: main.now }, 0, this.early);
    this.started = false;
  }

  private post(events: MidiOut[]): void {
    for (const event of events) {
      if (event.kind === 'start') this.started = true;
      if ('track' in event) this.outbox.put(event, this.lateness(event));
      else if (event.kind === 'patch') this.patch(event.kit, event.frame);
      else this.outbox.put(event, 0, this.early);
    }
    events.length = 0;
  }

  /** The earliest track has its program before its first note. The programs of a kit before may still be on their way. */
  private patch(kit: KitId, frame: number): void {
    const { main } = this;
    main.patched = Math.max(frame, main.patched + main.rate / 1000);
    this.outbox.put({ kind: 'patch', frame: main.patched, kit }, 0, this.lead);
  }

  /** An end is as late as its beginning was, or it might come before. */
  private lateness(event: Extract<MidiOut, { readonly track: TrackId }>): number {
    const late = this.trackDelays.get(event.track) ?? 0;
    if (event.kind === 'noteOn') this.noteDelays.set(event.handle, late);
    if (event.kind !== 'noteOff') return late;
    const noteDelay = this.noteDelays.get(event.handle) ?? late;
    this.noteDelays.delete(event.handle);
    return noteDelay;
  }
}
