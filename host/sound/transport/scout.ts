// Runs ahead of the transport that is heard, with the tracks of outside instruments only, and writes down what they will have
// to be told: notes, patches, start and stop, and the clock that they follow.

import { edgeOf, frameOf } from './clock';
import type { MidiOut } from './notes';
import { Transport } from './transport';

/** Clocks of a quarter note, as all instruments count them. */
const PULSES = 24;

export class Scout extends Transport {
  /** Whether any instrument follows the clock. */
  pulsing = false;

  /**
   * Takes the place that the other transport will have reached at the frame `to`, if nothing happens until then. What was
   * said for that time stands: only its ends, and what nobody could know before, are said anew.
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
    this.decks.kits = other.decks.kits;
    this.now = other.now;
    if (!this.place) return;

    const said = outlet.midi;
    outlet.midi = [];
    this.load(this.now);
    if (to > other.now) {
      const edge = edgeOf(to);
      if (clock.frameAt(this.place.from) < edge) this.starting = false;
      while (this.place && clock.frameAt(this.place.end) < edge) this.moveOn(clock.frameAt(this.place.end));
      const beat = clock.beatAt(edge);
      if (this.place && beat > span.from) {
        span.from = beat;
        span.leap = false;
      }
      this.now = to;
    }
    const ends = outlet.midi.filter(({ kind }) => kind === 'noteOff');
    outlet.midi = [...said, ...ends];
    const next = this.place?.pattern.kitId;
    if (played && next && next !== kit) this.depart({ kind: 'patch', frame: to, kit: next });
    if (played && !next) this.depart({ kind: 'stop', frame: to });
  }

  protected override depart(event: MidiOut): void {
    this.outlet.midi.push(event);
  }

  protected override playTo(beat: number): void {
    if (this.pulsing) this.pulses(beat);
    super.playTo(beat);
  }

  private pulses(beat: number): void {
    const { played, from } = this.place!;
    const past = played - from;
    let pulse = Math.ceil((this.span.from + past) * PULSES - 1e-6);
    for (; pulse < (beat + past) * PULSES - 1e-6; pulse++) {
      this.depart({ kind: 'clock', frame: frameOf(this.clock.frameAt(pulse / PULSES - past)) });
    }
  }
}
