/**
 * The log behind the newest saves: one row for each change, written as it lands and without holding anything up. What
 * gathers while a write is under way goes with the next.
 */
import type { BranchRow } from '../store/branches';
import type { Database } from './database';

export class Log {
  /** Number of the newest row, written or on its way. */
  last = 0;
  private waiting: [number, BranchRow][] = [];
  private writing = false;

  constructor(private readonly database: Database) {}

  add(row: BranchRow): void {
    this.waiting.push([++this.last, row]);
    if (!this.writing) void this.write();
  }

  private async write(): Promise<void> {
    this.writing = true;
    // What the rest of this turn adds goes along.
    await null;
    while (this.waiting.length) {
      const rows = this.waiting;
      this.waiting = [];
      try {
        const step = ({ log }: { readonly log: IDBObjectStore }) => {
          for (const [number, row] of rows) log.put(row, number);
        };
        await this.database.write(['log'], step, 'relaxed');
      } catch (error) {
        // The next save holds what this log lacks, and tells the user when it fails too.
        console.warn('[live] a change was not logged', error);
      }
    }
    this.writing = false;
  }
}

/** Looking at another pattern or octave is no change that anybody would miss. */
export const isFollow = ({ moves }: BranchRow): boolean => moves.every(([path]) => path[0] === 'cursor');
