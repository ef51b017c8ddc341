// Another machine that leads: its tempo, its start and stop, and where it wants the music to go on.

import type { PatternId, Project } from '../../../vocabulary/index';
import { patternOf, rowStart } from './song';
import type { Transport } from './transport';

/** The most by which a tempo leaves the master's to find its beat. */
const PULL = 0.04;
/** The most of its beginning that a start makes up for at once, in seconds. */
const LATEST = 0.25;
/** So many sixteenths off, the clock has paused while the music went on: then the nearest one will do. */
const ASTRAY = 2;

export class Master {
  /** 0 while no clock is followed. */
  tempo = 0;
  /** Beats into the row or pattern from which a Continue goes on. */
  kept = 0;
  /** Beats into the row or pattern at which it has started the run; null when it has not. */
  begun: number | null = null;
  /** A song position that waits for the end of the pass. */
  located: { readonly beats: number; readonly into: number } | null = null;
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
    if (!transport.playing) transport.pointer = null;
    transport.play(song, 0, true, this.held(late));
  }

  continue(song: boolean, late = 0): void {
    this.transport.play(song, this.kept, true, this.held(late));
  }

  private held(late: number): number {
    return Math.min(LATEST * this.transport.rate, Math.max(0, late));
  }

  /** Keeps the place, for it to go on. */
  stop(): void {
    const { place, clock, now } = this.transport;
    if (!place) return;
    const kept = Math.max(0, place.played + clock.beatAt(now) - place.from);
    this.transport.stop();
    this.kept = kept;
  }

  /** In quarter notes from the top of the arrangement. A running transport goes there at the end of its pass. */
  position(beats: number): void {
    const { transport } = this;
    const { project, place } = transport;
    const rows = project?.song ?? [];
    let at = rows.length - 1;
    while (at > 0 && rowStart(project!, at).beats > beats) at--;
    const into = at < 0 ? beats : beats - rowStart(project!, at).beats;
    if (place) {
      this.located = { beats, into };
      if (place.row) transport.queued = rows[at]?.id ?? null;
    } else {
      transport.pointer = rows[at]?.id ?? null;
      this.kept = into;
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
   * On every sixteenth, `late` frames ago. What is heard shall be there then; 0 lets the clock go. `count`: sixteenths since
   * the master's start. After a break in the sound the nearest one may be another.
   */
  pulse(bpm: number, late: number, count?: number): void {
    const { transport, begun } = this;
    const { place, now, starting } = transport;
    let tempo = bpm;
    if (place && bpm > 0 && !starting) {
      const sixteenths = transport.travelledAt(now - late) * 4;
      const nearest = sixteenths - Math.round(sixteenths);
      const counted = begun === null || count === undefined ? nearest : sixteenths - begun * 4 - count;
      const ahead = Math.abs(counted) < ASTRAY ? counted : nearest;
      // Made up for within a beat, but never so fast that it is heard as a change of tempo.
      tempo *= 1 - Math.min(PULL, Math.max(-PULL, ahead / 4));
    }
    if (Math.abs(tempo - this.tempo) < 0.005) return;
    this.tempo = tempo;
    this.transport.retime();
  }
}
