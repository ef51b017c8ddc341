// Outside instruments are told what to play before it is due: a second transport runs ahead of the one that is heard, with
// their tracks only, and what it finds waits here for its time. So neither a busy page nor an early track comes late.

import { PAD_MIDI_ABSENT, type TrackId } from '../../../vocabulary/index';
import type { MidiOut, Sink } from './notes';
import { Scout } from './scout';
import type { Transport } from './transport';

/** A message leaves so long before its time. */
const AHEAD_SECONDS = 0.1;
const BLOCK = 64;

export class Ahead {
  private readonly scout: Scout;
  private waiting: MidiOut[] = [];
  /** Frames by which the notes of each track come later, and by which those came that have no end yet. */
  private readonly delays = new Map<TrackId, number>();
  private readonly begun = new Map<number, number>();
  /** What is to go out by now, each on its frame. */
  leaving: MidiOut[] = [];
  private moves = -1;
  private lead = 0;
  /** The devices that follow the music are early or late by their own measure, which only the engine knows. */
  private early = 0;

  constructor(
    private readonly main: Transport,
    value: Sink['value'],
  ) {
    this.scout = new Scout(main.rate, value);
    // Under keys an arpeggiator plays steps and keys together, and only the one that is heard knows the keys.
    const keyed = (track: TrackId) => main.hands.live.arpeggiates(track);
    this.scout.notes.leaves = (track) => !keyed(track);
    main.notes.leaves = keyed;
  }

  /** Before each block of the transport that is heard. */
  advance(): void {
    const { main, scout } = this;
    if (main.moves !== this.moves) {
      this.moves = main.moves;
      this.settle();
      const goesOn = main.plays === scout.plays;
      if (scout.playing && !goesOn) this.stop();
      if (main.playing) {
        this.recallClocks();
        scout.follow(main, goesOn ? Math.max(scout.now, main.now) : main.now);
      }
    }
    if (main.playing) for (const to = main.now + this.lead; scout.now < to; ) scout.advance(BLOCK);
    else if (scout.playing) this.stop();
    this.take();
  }

  private settle(): void {
    const { main, scout } = this;
    const { delay, clock, clockEarly } = main.midiOut;
    scout.pulsing = clock;
    this.early = (clockEarly * main.rate) / 1000;
    this.delays.clear();
    let early = clockEarly;
    for (const { pads } of Object.values(main.project?.kits ?? {})) {
      for (const pad of Object.values(pads)) {
        if (pad.params.padType !== 'midi') continue;
        const ms = delay + (pad.midi ?? PAD_MIDI_ABSENT).delay;
        this.delays.set(pad.id, (ms * main.rate) / 1000);
        early = Math.max(early, -ms);
      }
    }
    this.lead = (AHEAD_SECONDS + early / 1000) * main.rate;
  }

  /** What has not left yet never will, but for the ends of what has. */
  private stop(): void {
    const { main, scout } = this;
    this.waiting = this.waiting.filter(({ kind }) => kind === 'noteOff');
    scout.now = main.now;
    scout.stop();
  }

  /** The tempo may be another one: clocks that have not left are counted anew. */
  private recallClocks(): void {
    const { length } = this.waiting;
    this.waiting = this.waiting.filter(({ kind }) => kind !== 'clock');
    this.scout.pulse -= length - this.waiting.length;
  }

  /** An end is as late as its beginning was, or it might come before. */
  private lateness(event: MidiOut): number {
    if (!('track' in event)) return 0;
    const late = this.delays.get(event.track) ?? 0;
    if (event.kind === 'noteOn') this.begun.set(event.handle, late);
    if (event.kind !== 'noteOff') return late;
    const begun = this.begun.get(event.handle) ?? late;
    this.begun.delete(event.handle);
    return begun;
  }

  private take(): void {
    const { scout, main, waiting, leaving } = this;
    const found = scout.outlet.midi;
    if (found.length > 0) {
      scout.outlet.midi = [];
      for (const event of found) {
        const late = this.lateness(event);
        waiting.push(late === 0 ? event : { ...event, frame: event.frame + late });
      }
    }
    if (waiting.length === 0) return;
    const due = main.now + AHEAD_SECONDS * main.rate;
    let kept = 0;
    for (const event of waiting) {
      const follows = event.kind === 'clock' || event.kind === 'start' || event.kind === 'stop';
      // The earliest track has its program before its first note.
      const early = event.kind === 'patch' ? this.lead : follows ? this.early : 0;
      if (event.frame < due + early) leaving.push(event);
      else waiting[kept++] = event;
    }
    waiting.length = kept;
  }
}
