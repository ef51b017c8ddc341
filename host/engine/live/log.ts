/**
 * The log behind the newest saves: one row for each change, written as it lands and without holding anything up. What
 * gathers while a write is under way goes with the next.
 */
import type { Project } from '../../../vocabulary';
import { type BranchRow, changedBranches, isFollow } from '../store/branches';
import type { Counters } from '../store/ids';
import { type Pen, Robbed } from './pen';

interface Entry {
  readonly number: number;
  readonly row: BranchRow;
  /** The project with it. */
  readonly after: Project;
}

export class Log {
  /** Number of the newest row, written or on its way. */
  last = 0;
  /** The newest row that somebody would miss. */
  changed = 0;
  /** The project as the file holds it, as far as this tab knows, and the newest row that it needs. */
  kept: { readonly row: number; readonly project: Project | null } = { row: 0, project: null };
  /** The first row that could not be written: no later one counts until a save holds it. */
  private missing = Infinity;
  /** The newest row with which a whole project came in the place of `before`, until a save holds it. */
  private arrival: { readonly number: number; readonly before: Project } | null = null;
  /** Its row has been taken back. */
  private withdrawn = false;
  private waiting: Entry[] = [];
  private writing = false;
  private hearers: { readonly row: number; readonly done: () => void }[] = [];
  /** The newest row only says where the user is, and no save holds it yet: the next such row takes its place. */
  private follows = false;

  constructor(
    private readonly pen: Pen,
    private readonly onRobbed: () => void,
  ) {}

  /** No save holds the newest project that has come as a whole. */
  get isNew(): boolean {
    return this.arrival !== null;
  }

  /** `replaces`: a whole project has come in the place of another. */
  add(before: Project, after: Project, counters: Counters, replaces = false): void {
    const row = changedBranches(before, after, counters);
    const follows = isFollow(row);
    if (this.withdrawn) {
      // A place in this project means nothing to the one before.
      if (!follows) this.bringBack(after, counters, replaces);
      return;
    }
    if (!follows || !this.follows) this.last++;
    this.follows = follows;
    if (!follows) this.changed = this.last;
    if (replaces) this.arrival = { number: this.last, before };
    this.waiting.push({ number: this.last, row, after });
    if (!this.writing) void this.write();
  }

  /** No save could take the project that has come: the next start finds the one before, unless more is done with it. */
  async withdraw(): Promise<void> {
    await this.isWhole();
    if (!this.arrival || this.withdrawn) return;
    const { number, before } = this.arrival;
    if (this.changed > number || this.missing < number) return;
    this.withdrawn = true;
    this.missing = Infinity;
    this.arrival = { number: number - 1, before };
    this.kept = { row: number - 1, project: before };
    await this.cut();
  }

  /** Its row stands there again, for a change that was made in it or a save that tries again. */
  bringBack(project: Project, counters: Counters, replaces = true): void {
    if (!this.withdrawn || !this.kept.project) return;
    this.withdrawn = false;
    this.add(this.kept.project, project, counters, replaces);
  }

  /** What lies behind the rows that count is never replayed, and makes room for what comes now. */
  async cut(): Promise<void> {
    const { row } = this.kept;
    if (row >= this.last) return;
    this.last = row;
    this.changed = Math.min(this.changed, row);
    this.follows = false;
    await this.pen.write('log', (log) => log.delete(IDBKeyRange.lowerBound(row + 1)), 'relaxed');
  }

  /** A save begins: it holds the newest row, and what comes now stands behind it. */
  close(): number {
    this.follows = false;
    return this.last;
  }

  /** Answers once all that was added by now is written, or will not be: whether a start finds it. */
  async isWhole(): Promise<boolean> {
    const row = this.last;
    if (this.writing) await new Promise<void>((done) => this.hearers.push({ row, done }));
    return this.missing === Infinity && this.kept.project !== null;
  }

  /** The file holds this, as a save or as it was read. */
  holds(row: number, project: Project): void {
    if (this.missing <= row) this.missing = Infinity;
    if (this.arrival && this.arrival.number <= row) this.arrival = null;
    this.reaches(row, project);
  }

  private reaches(row: number, project: Project): void {
    if (row >= this.kept.row) this.kept = { row, project };
  }

  private async write(): Promise<void> {
    this.writing = true;
    // What the rest of this turn adds goes along.
    await null;
    while (this.waiting.length) {
      const rows = this.waiting;
      this.waiting = [];
      const newest = rows[rows.length - 1];
      try {
        const step = (log: IDBObjectStore) => {
          for (const { number, row } of rows) log.put(row, number);
        };
        await this.pen.write('log', step, 'relaxed');
        if (newest.number < this.missing) this.reaches(newest.number, newest.after);
      } catch (error) {
        // The next save holds what this log lacks, and tells the user when it fails too.
        console.warn('[live] a change was not logged', error);
        this.missing = Math.min(this.missing, rows[0].number);
        if (error instanceof Robbed) this.onRobbed();
      }
      this.answer(newest.number);
    }
    this.writing = false;
    this.answer(Infinity);
  }

  private answer(written: number): void {
    const { hearers } = this;
    this.hearers = hearers.filter(({ row }) => row > written);
    for (const { row, done } of hearers) if (row <= written) done();
  }
}
