/**
 * The log behind the newest saves: one row for each change, written as it lands and without holding anything up. What
 * gathers while a write is under way goes with the next.
 */
import type { Project } from '../../../vocabulary';
import type { BranchRow } from '../store/branches';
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
  /** The project as the file holds it, as far as this tab knows, and the newest row that it needs. */
  kept: { readonly row: number; readonly project: Project | null } = { row: 0, project: null };
  /** The first row that could not be written: no later one counts until a save holds it. */
  private missing = Infinity;
  private waiting: Entry[] = [];
  private writing = false;

  constructor(
    private readonly pen: Pen,
    private readonly onRobbed: () => void,
  ) {}

  add(row: BranchRow, after: Project): void {
    this.waiting.push({ number: ++this.last, row, after });
    if (!this.writing) void this.write();
  }

  /** The file holds this, as a save or as it was read. */
  holds(row: number, project: Project): void {
    if (this.missing <= row) this.missing = Infinity;
    if (row >= this.kept.row) this.kept = { row, project };
  }

  /** What has not been written yet no longer fits the file. */
  forget(): void {
    this.waiting = [];
    this.missing = Infinity;
    this.last = 0;
    this.kept = { ...this.kept, row: 0 };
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
        if (newest.number < this.missing) this.holds(newest.number, newest.after);
      } catch (error) {
        if (error instanceof Robbed) {
          this.onRobbed();
          continue;
        }
        // The next save holds what this log lacks, and tells the user when it fails too.
        console.warn('[live] a change was not logged', error);
        this.missing = Math.min(this.missing, rows[0].number);
      }
    }
    this.writing = false;
  }
}

/** Looking at another pattern or octave is no change that anybody would miss. */
export const isFollow = ({ moves }: BranchRow): boolean => moves.every(([path]) => path[0] === 'cursor');
