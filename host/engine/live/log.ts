/**
 * The log behind the newest saves: one row for each change, written as it lands and without holding anything up. What
 * gathers while a write is under way goes with the next.
 */
import type { BranchRow } from '../store/branches';
import type { Database } from './database';

export class Log {
  /** Number of the newest row, written or on its way. */
  last = 0;
  /** Rows since the newest save, and when the first of them came. */
  rows = 0;
  since = 0;
  private waiting: [number, BranchRow][] = [];
  private writing: Promise<void> | null = null;

  constructor(private readonly database: Database) {}

  add(row: BranchRow): void {
    if (!this.rows++) this.since = Date.now();
    this.waiting.push([++this.last, row]);
    this.writing ??= this.write();
  }

  /** Answers once every row so far has been written or refused. */
  async settled(): Promise<void> {
    await this.writing;
  }

  /** A save holds all rows so far. */
  saved(): void {
    this.rows = 0;
  }

  private async write(): Promise<void> {
    // What the rest of this turn adds goes along.
    await null;
    while (this.waiting.length) {
      const rows = this.waiting;
      this.waiting = [];
      try {
        await this.database.write(['log'], ({ log }) => {
          for (const [number, row] of rows) log.put(row, number);
        });
      } catch (error) {
        // The next save holds what this log lacks, and tells the user when it fails too.
        console.warn('[live] a change was not logged', error);
      }
    }
    this.writing = null;
  }
}

/** Looking at another pattern or octave is no change that anybody would miss. */
export const isFollow = ({ moves }: BranchRow): boolean => moves.every(([path]) => path[0] === 'cursor');
