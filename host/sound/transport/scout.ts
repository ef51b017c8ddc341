// Runs ahead of the transport that is heard, with the tracks of outside instruments only, and writes down what they will have
// to be told: notes, patches, start and stop, and the clock that they follow.

import { edgeOf, frameOf } from './clock';
import type { MidiOut, Sink } from './notes';
import { Transport } from './transport';

/** Clocks of a quarter note, as all instruments count them. */
const PULSES = 24;

export class Scout extends Transport {
  /** Whether any instrument follows the clock. */
  pulsing = false;
  /**
   * The next clock, counted from the start. Instruments only count: one too few or too many, and they are out of step for
   * good. So a change of tempo or place moves when it comes, and never which it is.
   */
  pulse = 0;

  constructor(rate: number, value: Sink['value']) {
    super(rate, { post() {}, value }, 0);
    this.sequencer.outward = true;
    this.outlet.way = -1;
  }

  /**
   * Takes the place that the other transport will have reached at the frame `to`, if nothing happens until then. What was
   * said for that time stands: only its ends, its clocks, and what nobody could know before, are said anew.
   */
  follow(other: Transport, to: number): void {
    const kit = this.place?.pattern.kitId;
    const played = this.place !== null;
    const { outlet, clock, span } = this;
    this.project = other.project;
    this.cue = other.cue;
    this.queued = other.queued;
    this.pointer = other.pointer;
    this.master.tempo = other.master.tempo;
    this.master.located = other.master.located;
    this.starting = other.starting;
    this.entries.clear();
    for (const [entry, count] of other.entries) this.entries.set(entry, count);
    this.sequencer.follow(other.sequencer);
    clock.copy(other.clock);
    this.place = other.place?.copy() ?? null;
    Object.assign(span, other.span);
    this.behind = other.behind;
    this.decks.kits = other.decks.kits;
    this.now = other.now;
    if (this.plays !== other.plays) this.pulse = Math.ceil(this.travelled * PULSES - 1e-6);
    this.plays = other.plays;
    if (!this.place) return;

    const said = outlet.midi;
    outlet.midi = [];
    this.load(this.now);
    if (to > other.now) {
      const edge = edgeOf(to);
      if (clock.frameAt(this.place.from) < edge) this.starting = false;
      while (this.place && clock.frameAt(this.place.end) < edge) {
        const { end } = this.place;
        this.pass(end);
        this.moveOn(clock.frameAt(end));
      }
      if (this.place) this.pass(clock.beatAt(edge));
      this.now = to;
    }
    const stand = outlet.midi.filter(({ kind }) => kind === 'noteOff' || kind === 'clock');
    outlet.midi = [...said, ...stand];
    const next = this.place?.pattern.kitId;
    if (played && next && next !== kit) this.depart({ kind: 'patch', frame: to, kit: next });
    if (played && !next) this.depart({ kind: 'stop', frame: to });
  }

  /** Up to the beat without a note: they have been told. */
  private pass(beat: number): void {
    if (beat <= this.span.from) return;
    this.pulses(beat);
    this.span.from = beat;
    this.span.leap = false;
  }

  protected override depart(event: MidiOut): void {
    this.outlet.midi.push(event);
  }

  protected override playTo(beat: number): void {
    if (beat > this.span.from) this.pulses(beat);
    super.playTo(beat);
  }

  private pulses(beat: number): void {
    const past = this.travelled - this.span.from;
    for (; this.pulse < (beat + past) * PULSES - 1e-6; this.pulse++) {
      const frame = frameOf(this.clock.frameAt(this.pulse / PULSES - past));
      if (this.pulsing) this.depart({ kind: 'clock', frame });
    }
  }
}
