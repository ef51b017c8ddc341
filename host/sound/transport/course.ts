// Where the music is, and what it remembers of the way there: one record, which whoever runs ahead of it takes over whole.

import type { KitId, PatternId, RowId } from '../../../vocabulary/index';
import { Clock } from './clock';
import type { Place } from './place';

/** A stretch of the pattern's time to play, in beats since it was entered. */
export interface Span {
  from: number;
  to: number;
  /** The place has jumped to `from`: notes that lie before their cell sound there. */
  leap: boolean;
  /** Where the pass ends. */
  end: number;
}

/** A note that was recorded: it was heard from the key, so its cell keeps quiet in that loop and knows in the next how long it is. */
export interface Heard {
  readonly track: number;
  readonly loop: number;
  readonly beats: number;
  readonly cell: number;
  readonly position: number;
  readonly note: number;
  /** When its key came up, endless while it is down, and how many cells it lasts. The document hears of it later. */
  until: number;
  lasts: number;
}

export class Course {
  readonly clock: Clock;
  /** What was played last: the next block goes on where it ends. */
  readonly span: Span = { from: 0, to: 0, leap: true, end: 0 };
  /** Null while nothing plays. */
  place: Place | null = null;
  /** Has a place, and has not reached its first beat. */
  starting = false;
  /** The pattern, or the row of a running song, that was asked for next. */
  cue: PatternId | null = null;
  queued: RowId | null = null;
  /** A master's song position that waits for the end of the pass: the place it has named, and where this run was then. */
  located: { readonly beats: number; readonly at: number } | null = null;
  /** The tempo of a clock that is followed, 0 for none. */
  tempo = 0;
  /** The kits that play or ring, the newest first. */
  kits: readonly KitId[] = [];

  /** Runs begun so far. */
  plays = 0;
  /** Quarter notes of this run in the patterns and rows that it has left. */
  behind = 0;
  /** What all draws of chance in this run begin with. */
  seed = 0;
  /** How often this pattern, or this row, has been entered in this run, and how often each one. */
  entered = 0;
  readonly entries = new Map<string, number>();
  /** Loops that each track has begun in patterns which were left. */
  readonly loops = new Map<string, number>();
  heard: readonly Heard[] = [];

  constructor(rate: number) {
    this.clock = new Clock(rate);
  }

  /** Quarter notes played since the start, whatever has led from one to the next. */
  get travelled(): number {
    return this.behind + (this.place ? this.place.played + this.span.from - this.place.from : 0);
  }

  /** What the playing row adds to the transpose of its pattern; 0 for any other pattern. */
  rowTranspose(pattern: PatternId): number {
    return this.place?.pattern.id === pattern ? this.place.transpose : 0;
  }

  /** Goes on where the other one stands. */
  take({ clock, span, place, entries, loops, ...rest }: Course): void {
    Object.assign(this, rest);
    Object.assign(this.span, span);
    this.clock.copy(clock);
    this.place = place?.copy() ?? null;
    refill(this.entries, entries);
    refill(this.loops, loops);
  }
}

function refill(map: Map<string, number>, from: ReadonlyMap<string, number>): void {
  map.clear();
  for (const [key, value] of from) map.set(key, value);
}
