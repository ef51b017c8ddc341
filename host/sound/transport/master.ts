// Another machine that leads: its tempo, its start and stop, and where it wants the music to go on.

import type { PatternId, Project } from '../../../vocabulary/index';
import { patternOf, placeAt, rowStart } from './song';
import type { Transport } from './transport';

/** The share of a delay that is made up for within a sixteenth, and how slow the music gets at most where it is ahead. */
const PULL = 0.75;
const SLOWEST = 0.1;
/** The most of its beginning that a start makes up for at once, in seconds. */
const LATEST = 0.25;
/** More sixteenths off, the clock has paused while the music went on, or the other way round: then the nearest will do. */
const ASTRAY = 4;

const TOP = { row: 0, pattern: 0 };

export class Master {
  /** Beats into the row of a song, or into a pattern, from which a Continue goes on; below 0 it has yet to begin. */
  private kept = TOP;
  /** Sixteenths by which the run is ahead of the master's own count; null for one that it has not started nor met yet. */
  offset: number | null = null;
  /** Picked while the document's current pattern was `seen`: the view may not have followed yet. */
  private picked: { readonly pattern: PatternId; readonly seen: PatternId } | null = null;

  constructor(private readonly transport: Transport) {}

  /**
   * Frames since the one whose sound belongs to a pulse. What a browser says of its latency may be far off, so the frame that
   * was heard then counts, where it is known.
   */
  since(lateMs: number, heard?: number): number {
    const { now, origin, rate, recorder } = this.transport;
    const since = heard === undefined ? (lateMs * rate) / 1000 + recorder.outputLatency : now + origin - heard;
    return since + recorder.deviceLatency;
  }

  /** From the top, as the last Play was. The first pulse came `late` frames ago, and what follows it is on time. */
  start(song: boolean, late = 0): void {
    const { transport } = this;
    if (transport.playing) return;
    transport.pointer = null;
    transport.play(song, { into: 0, late: this.held(late) });
  }

  continue(song: boolean, late = 0): void {
    const { row, pattern } = this.kept;
    const hasRows = Boolean(this.transport.project?.song.length);
    this.transport.play(song, { into: song && hasRows ? row : pattern, late: this.held(late) });
  }

  /** Whoever has moved the music since is not taken back. */
  forget(): void {
    this.kept = TOP;
  }

  private held(late: number): number {
    return Math.min(LATEST * this.transport.rate, Math.max(0, late));
  }

  /**
   * Where the run is for the master, in quarter notes since its start: at its `next` pulse, counted in its sixteenths, or as
   * long as nobody counts there, at what was heard `late` frames ago.
   */
  private reached(late: number, next: number | null): number {
    const { transport, offset } = this;
    const { course, now } = transport;
    if (next !== null && offset !== null) return (next + offset) / 4;
    return course.starting ? course.travelled : transport.travelledAt(now - late);
  }

  /** Keeps the place, for it to go on. What has been played further ahead has yet to be heard. */
  stop(late = 0, next: number | null = null): void {
    const { place, course } = this.transport;
    if (!place) return;
    const { behind, located } = course;
    const reached = this.reached(late, next);
    this.transport.stop();
    this.kept = { row: reached - behind, pattern: reached - behind };
    // It has gone on from the place that it had named, and the music had yet to follow.
    if (located) this.position(located.beats + reached - located.at);
  }

  /**
   * In quarter notes from the top of the arrangement. A running transport waits for the end of its pass, and then joins the
   * master where that has come to by then.
   */
  position(beats: number, late = 0, next: number | null = null): void {
    const { transport } = this;
    const { project, course } = transport;
    if (!project) return;
    if (course.place) {
      course.located = { beats, at: this.reached(late, next) };
      course.queued = null;
    } else {
      const row = placeAt(project, beats);
      transport.pointer = project.song[row]?.id ?? null;
      this.kept = { row: beats - rowStart(project, row).beats, pattern: beats };
    }
    transport.moves++;
  }

  /** While nothing plays: a start may come before the view has followed. */
  pick(pattern: PatternId): void {
    const seen = this.transport.project?.cursor.currentSongPattern;
    this.picked = seen ? { pattern, seen } : null;
  }

  /** The pattern it has picked, until the view has moved since. */
  patternIn(project: Project) {
    return this.picked?.seen === project.cursor.currentSongPattern
      ? patternOf(project, this.picked.pattern)
      : undefined;
  }

  /**
   * The master was at that sixteenth `late` frames ago, and goes at that tempo; 0 lets its clock go. What is heard shall be
   * there too, within a beat.
   */
  pulse(bpm: number, late: number, sixteenth: number): void {
    const { transport } = this;
    const { now, course, clock } = transport;
    let tempo = bpm;
    if (course.place && bpm > 0 && !course.starting) {
      const offset = (transport.travelledAt(now) - late / clock.framesFor(bpm)) * 4 - sixteenth;
      if (this.offset === null || Math.abs(offset - this.offset) > ASTRAY) this.offset = Math.round(offset);
      tempo *= Math.max(SLOWEST, 1 - (offset - this.offset) * PULL);
    }
    if (Math.abs(tempo - course.tempo) < 0.005) return;
    course.tempo = tempo;
    transport.retime();
  }
}
