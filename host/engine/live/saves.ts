/**
 * What lies in the storage of the live project: the newest save, the one before it, and the log behind them. Any one of
 * these records may be unreadable, as a power cut leaves it: that one is lost, and nothing else with it.
 */
import type { BranchRow } from '../store/branches';
import type { Database, Item } from './database';

export interface Save {
  readonly text: string;
  /** Whether this is what the user's last named file holds. */
  readonly marked: boolean;
  /** The newest row of the log that it holds. */
  readonly row: number;
  readonly number: number;
  readonly at: number;
  readonly sum: number;
}

export interface Stored {
  readonly place: Place;
  readonly source: 'current' | 'previous';
  readonly save: Save;
  /** What was changed after that save, up to the first row that is missing or cannot be read. */
  readonly rows: readonly BranchRow[];
}

/** A save takes the place of the older one, so that its text is handed over once. With the log behind it either will do. */
export type Place = 'newest' | 'previous';
/** Beside them stands which is the newer one; where nothing does, it is the first. */
export const LATEST = 'latest';
export const otherPlace = (place: Place): Place => (place === 'newest' ? 'previous' : 'newest');

/** In the place of a save that the browser itself cannot read any more: it is lost, and not absent. */
const LOST: Save = { text: '', marked: false, row: 0, number: 0, at: 0, sum: -1 };

export function sumOf(text: string): number {
  let sum = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193);
  return sum >>> 0;
}

/** Whether the text is the one that was saved. */
export const isWhole = ({ text, sum }: Save): boolean => typeof text === 'string' && sumOf(text) === sum;

/** Those behind a missing row were made on it. */
function rowsBehind({ row }: Save, logged: readonly Item<BranchRow>[]): BranchRow[] {
  const rows: BranchRow[] = [];
  for (const { key, value } of logged) if (value && key === row + rows.length + 1) rows.push(value);
  return rows;
}

/** The saves, each read when it is asked for, and the number of the newest row of the log. */
export async function storedIn(
  database: Database,
): Promise<{ readonly saves: AsyncIterable<Stored>; readonly last: number }> {
  const logged = await database.readAll<BranchRow>('log', IDBKeyRange.lowerBound(1));
  const there = await database.keys('saves');
  async function* saves(): AsyncGenerator<Stored> {
    const latest: Place = (await database.readKept('saves', LATEST)) === 'previous' ? 'previous' : 'newest';
    for (const place of [latest, otherPlace(latest)]) {
      if (!there.includes(place)) continue;
      const source = place === latest ? 'current' : 'previous';
      const save = (await database.readKept<Save>('saves', place)) ?? LOST;
      yield { place, source, save, rows: rowsBehind(save, logged) };
    }
  }
  return { saves: saves(), last: Number(logged.at(-1)?.key ?? 0) };
}
