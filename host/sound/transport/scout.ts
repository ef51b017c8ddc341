// Runs ahead of the transport that is heard, with the tracks of outside instruments only, and writes down what they will have
// to be told: notes, patches, start and stop, and the clock that they follow.

import type { PatternId, RowId } from '../../../vocabulary/index';
import { frameOf } from './clock';
import type { MidiOut, Sink } from './notes';
import { Path } from './path';
import type { Line } from './sequencer';
import { Transport, type Turn } from './transport';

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
  private path = new Path();
  /** Where each stretch of the path is in the patterns. */
  private turns: Turn[] = [];
  /** The tracks that were heard when it last went on from there. */
  private heardLines: readonly Line[] = [];
  /** While it comes by what it has sent already. */
  private skipping = false;

  constructor(rate: number, value: Sink['value']) {
    super(rate, { post() {}, value }, 0);
    this.sequencer.outward = true;
    this.outlet.way = -1;
  }

  /** The moment up to which it has told everything. */
  get reached(): number {
    return this.clock.frameAt(this.course.span.from);
  }

  /**
   * Goes on as the other transport does now, from where its own instruments have come: what they were told stands, but for
   * its ends. Answers where what lies behind the other's frame belongs from now on.
   */
  follow(other: Transport): (frame: number) => number {
    const { course, outlet, path } = this;
    const { travelled: sentUpTo } = course;
    const sentEntry = course.place?.entry;
    const [kit] = course.kits;
    const goesOn = !course.starting && course.plays === other.course.plays;
    this.project = other.project;
    course.take(other.course);
    this.now = other.now;
    this.path = new Path();
    this.turns = [];
    this.mark(this.reached);
    if (!goesOn) this.pulse = Math.ceil(course.travelled * PULSES - 1e-6);

    const said = outlet.midi;
    outlet.midi = [];
    const { lines } = this.sequencer;
    this.skipping = goesOn;
    this.load(this.now);
    if (goesOn) this.hushHere();
    this.heardLines = this.sequencer.lines;
    if (goesOn) this.skipTo(sentUpTo, sentEntry);
    this.skipping = false;
    if (goesOn) this.hush(lines, this.now);
    outlet.midi = [...said, ...outlet.midi.filter(({ kind }) => kind === 'noteOff')];
    if (!goesOn) return (frame) => frame;
    const move = (frame: number) => Math.max(other.now, this.path.frameAt(path.beatAt(frame)));
    this.sequencer.retime(other.now, move);
    this.now = Math.max(other.now, Math.ceil(this.path.frameAt(course.travelled)));
    // At a lower tempo that may be far ahead: arpeggios on a beat of their own do not wait until the music is there.
    this.sequencer.play({ ...course.span, to: course.span.from, leap: false });
    this.notes.flush(this.now);
    const [next] = course.kits;
    if (next !== kit) this.depart({ kind: 'patch', frame: this.now, kit: next });
    return move;
  }

  /** A track that falls silent where the music is may play on where this one has come: it keeps what it has begun there. */
  private hushHere(): void {
    for (const { track, audible } of this.sequencer.lines) {
      const before = this.heardLines.find((other) => other.track.id === track.id);
      if (!audible && before?.audible) this.sequencer.silence(track.number, this.now, this.now);
    }
  }

  /**
   * Up to so many quarter notes of the run, without a note: what sounds there has been sent. But where another pattern or row
   * begins than the one that was sent, as when it is asked for in the last moment, it is played from its top.
   */
  private skipTo(travelled: number, sentEntry: RowId | PatternId | undefined): void {
    const { course, clock } = this;
    const { span } = course;
    let beats = travelled - course.travelled;
    course.starting = false;
    while (this.place && beats >= this.place.end - span.from) {
      const { end } = this.place;
      beats -= end - span.from;
      span.from = end;
      this.moveOn(clock.frameAt(end));
      if (!this.place || this.place.entry === sentEntry || beats >= this.place.end - span.from) continue;
      this.notes.cutSince(frameOf(clock.frameAt(span.from)));
      this.sequencer.clearArps(false);
      return;
    }
    if (!this.place || beats <= 0) return;
    span.from += beats;
    span.leap = false;
  }

  protected override moveOn(moment: number): void {
    super.moveOn(moment);
    this.mark(moment);
  }

  private mark(moment: number): void {
    const { course, clock, place } = this;
    this.path.turn(moment, course.travelled, clock.framesPerBeat);
    if (place) this.turns.push({ frame: moment, beat: course.span.from, pattern: place.pattern.id });
  }

  /** Where the music will be at a frame, as far as it has come; null before its first beat. */
  placeAt(frame: number): Turn | null {
    // Behind the end a lane would begin anew.
    const at = Math.min(frame, this.reached - 2);
    const turn = this.turns.findLast((one) => one.frame <= at);
    return turn ? { ...turn, beat: turn.beat + this.path.beatAt(at) - this.path.beatAt(turn.frame) } : null;
  }

  /** What sounds belongs to the place that it had reached, whatever tracks play on the way there. */
  protected override hush(before: readonly Line[], frame: number): void {
    if (!this.skipping) super.hush(before, frame);
  }

  /** What it plays has been moved already when it comes by such a place again. */
  protected override stretch(moment: number, bpm: number): void {
    if (!this.skipping) super.stretch(moment, bpm);
  }

  /** An end that it has come to may be called off. */
  protected override depart(event: MidiOut): void {
    if (event.kind !== 'stop') this.outlet.midi.push(event);
  }

  protected override playTo(beat: number): void {
    if (beat > this.course.span.from) this.pulses(beat);
    super.playTo(beat);
  }

  private pulses(beat: number): void {
    const past = this.course.travelled - this.course.span.from;
    for (; this.pulse < (beat + past) * PULSES - 1e-6; this.pulse++) {
      const frame = frameOf(this.clock.frameAt(this.pulse / PULSES - past));
      if (this.pulsing) this.depart({ kind: 'clock', frame });
    }
  }
}
