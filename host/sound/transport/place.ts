// Where the music is: a pattern, perhaps on a row of the song, and the pass over it that runs now. Beats count from where all
// tracks of the pattern stood at their top.

import type { PatternHead, PatternId, RowId, SongRow } from '../../../vocabulary/index';
import { passBeats } from './song';

export class Place {
  /** Passes done since the pattern or row was entered. */
  passes: number;
  /** Beats at which this pass began and ends. */
  from: number;
  end: number;
  /** Beats of the song that lie before the row, or of all patterns played since Play. */
  before = 0;
  /** Beats played since the pattern or row was entered, up to this pass. */
  played = 0;
  /** Those of them that its passes do not count. */
  private uncounted = 0;
  /** The row's own length of a pass, as it was when the pass began; null for the pattern's. */
  private length: number | null;

  constructor(
    public pattern: PatternHead,
    /** Null in the pattern player. */
    public row: SongRow | null,
    /** Where the row last stood in the arrangement. */
    public rowPlace: number,
    /** What the row adds. It holds until the row ends. */
    public transpose: number,
    passes: number,
    /** The row lasts exactly what it says, whole sixteenths or not. */
    private readonly exact: boolean,
  ) {
    this.passes = passes;
    this.from = this.topAfter(passes);
    this.length = this.rowLength();
    this.end = this.from + this.passBeats;
  }

  copy(): Place {
    return Object.assign(Object.create(Place.prototype) as Place, this);
  }

  /** What has been entered. */
  get entry(): RowId | PatternId {
    return this.row?.id ?? this.pattern.id;
  }

  get bpm(): number {
    return this.row?.bpm ?? this.pattern.bpm;
  }

  private get passBeats(): number {
    return this.length ?? this.patternLength;
  }

  private rowLength(): number | null {
    const beats = this.row?.beats ?? null;
    return beats === null || this.exact ? beats : passBeats(beats);
  }

  private get patternLength(): number {
    return passBeats(this.pattern.patternBeats);
  }

  /** Where a pass begins, after so many lengths of the pattern. Every pass over a row begins at its offset, however long it is. */
  private topAfter(lengths: number): number {
    const length = this.patternLength;
    return ((this.row?.offset ?? 0) % length) + lengths * length;
  }

  /** Where the next pass over the same row or pattern begins. */
  get nextFrom(): number {
    const next = this.topAfter(Math.floor(this.from / this.patternLength + 1e-9) + 1);
    // Added up another way, the same place may be off by a rounding: no jump.
    return Math.abs(next - this.end) < 1e-9 ? this.end : next;
  }

  repeat(): void {
    const from = this.nextFrom;
    this.played += this.end - this.from;
    this.from = from;
    this.passes++;
    this.length = this.rowLength();
    this.end = from + this.passBeats;
  }

  /**
   * The pattern's length may be another one: the pass goes as far as it would, had it been so from the start. The music runs
   * on from where it is. A row's own length stays.
   */
  resize(reached: number): void {
    if (this.length !== null) return;
    const length = this.passBeats;
    const top = this.row ? this.from - this.played : 0;
    const from = top + Math.floor((reached - top) / length + 1e-9) * length;
    this.played += from - this.from;
    this.passes = Math.max(0, Math.round((this.played - this.uncounted) / length));
    this.from = from;
    this.end = from + length;
  }

  /** Drops all that the row has laid over the pattern. Its passes count from here. */
  leaveRow(reached: number): void {
    this.row = null;
    this.transpose = 0;
    this.length = null;
    this.resize(reached);
    this.passes = 0;
    this.uncounted = this.played;
  }
}
