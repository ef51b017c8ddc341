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
  private readonly delays = new Map<TrackId, number>();
  /** What is to go out by now, each on its frame. */
  leaving: MidiOut[] = [];
  private moves = -1;
  private run = 0;
  private lead = 0;

  constructor(
    private readonly main: Transport,
    value: Sink['value'],
  ) {
    this.scout = new Scout(main.rate, { post() {}, value }, 0);
    this.scout.sequencer.outward = true;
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
      const goesOn = main.plays === this.run;
      if (scout.playing && !goesOn) this.stop();
      this.run = main.plays;
      if (main.playing) scout.follow(main, goesOn ? Math.max(scout.now, main.now) : main.now);
    }
    if (main.playing) for (const to = main.now + this.lead; scout.now < to; ) scout.advance(BLOCK);
    else if (scout.playing) this.stop();
    this.take();
  }

  private settle(): void {
    const { main, scout } = this;
    const { delay, clock, clockEarly } = main.midiOut;
    scout.pulsing = clock;
    this.delays.clear();
    let early = clock ? clockEarly : 0;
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

  private take(): void {
    const { scout, main, waiting, leaving } = this;
    const found = scout.outlet.midi;
    if (found.length > 0) {
      scout.outlet.midi = [];
      for (const event of found) {
        const late = 'track' in event ? (this.delays.get(event.track) ?? 0) : 0;
        waiting.push(late === 0 ? event : { ...event, frame: event.frame + late });
      }
    }
    if (waiting.length === 0) return;
    const due = main.now + AHEAD_SECONDS * main.rate;
    let kept = 0;
    for (const event of waiting) {
      // The clock's devices are early or late by their own measure, which only the engine knows.
      if (event.frame < due || event.kind === 'clock') leaving.push(event);
      else waiting[kept++] = event;
    }
    waiting.length = kept;
  }
}
