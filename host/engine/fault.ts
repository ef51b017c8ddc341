/**
 * A fault is a caller's or an engine's mistake: it goes to the error handler, and from there into the crash record.
 * What a user can run into is an answer, never a fault.
 */
import { isId, type KitId, type PatternId, type RowId, type TrackId } from '../../vocabulary';

export class Fault extends Error {}

interface IdTypes {
  kit: KitId;
  pad: TrackId;
  pat: PatternId;
  row: RowId;
}

/** An id as it crossed: a well-formed one may name a gone item, anything else was never an id. */
export function idOf<K extends keyof IdTypes>(kind: K, value: unknown): IdTypes[K] {
  if (!isId(kind, value)) throw new Fault(`"${String(value)}" is no ${kind} id`);
  return value as IdTypes[K];
}

/** The same where "" says none. */
export function idOrNone<K extends keyof IdTypes>(kind: K, value: unknown): IdTypes[K] | null {
  return value === '' ? null : idOf(kind, value);
}

export function numberOf(value: unknown, low = -Infinity, high = Infinity): number {
  if (typeof value !== 'number' || !(value >= low && value <= high))
    throw new Fault(`${String(value)} is out of place`);
  return value;
}

export function textOf(value: unknown): string {
  if (typeof value !== 'string') throw new Fault(`${typeof value} in place of a text`);
  return value;
}
