/**
 * What an action's arguments must be. Nothing is coerced: a wrong value is refused here, before anything is sent. Ids
 * cross as their own text; what is no id text crosses as "?", which no id spells and the engine refuses.
 */
import type { KitId, PatternId, RowId, TrackId } from '../../vocabulary';
import { misuse, type Pack, shown } from './call';

export function numArg(action: string, name: string, v: unknown): number {
  if (typeof v === 'number' && Number.isFinite(v)) return v;
  throw misuse(action, `${name} ${shown(v)} is not a finite number`);
}

export function intArg(action: string, name: string, v: unknown): number {
  if (Number.isInteger(v)) return v as number;
  throw misuse(action, `${name} ${shown(v)} is not an integer`);
}

export function boolArg(action: string, name: string, v: unknown): boolean {
  if (typeof v === 'boolean') return v;
  throw misuse(action, `${name} ${shown(v)} is not a boolean`);
}

export function flagArg(action: string, name: string, v: unknown): 0 | 1 {
  return boolArg(action, name, v) ? 1 : 0;
}

/** A descriptor is the engine's from the call on. */
export function fdArg(action: string, v: unknown): number {
  if (Number.isInteger(v) && (v as number) >= 0) return v as number;
  throw misuse(action, `fd ${shown(v)} is no descriptor`);
}

/** A position in frames: a time multiplied by a rate falls between two. */
export function sampleArg(action: string, name: string, v: unknown): number {
  return Math.round(numArg(action, name, v)) + 0; // + 0: there is no frame -0
}

export function textArg(action: string, name: string, v: unknown): string {
  if (typeof v === 'string') return v;
  throw misuse(action, `${name} ${shown(v)} is not a string`);
}

const idArg = <Id>(id: unknown): Id => (typeof id === 'string' ? id : '?') as Id;
export const kitArg = idArg<KitId>;
export const padArg = idArg<TrackId>;
export const patternArg = (id: unknown): PatternId => idArg(id === '' ? null : id);
export const patternOrNoneArg = (id: unknown): PatternId | '' => idArg(id ?? '');
export const rowOrNoneArg = (id: unknown): RowId | '' => idArg(id ?? '');

/** One argument of a table's row: takes what callers give and answers what crosses. */
export type Arg<T, Sent> = (action: string, value: T) => Sent;

/** What callers give for a row of arguments; those at its end that may be left out are optional. */
type Given<Args extends readonly unknown[]> = Args extends readonly [...infer Head, Arg<infer Last, unknown>]
  ? undefined extends Last
    ? [...Given<Head>, Last?]
    : { -readonly [K in keyof Args]: Args[K] extends Arg<infer T, unknown> ? T : never }
  : [];
/** What crosses for them. */
type Sent<Args extends readonly unknown[]> = {
  -readonly [K in keyof Args]: Args[K] extends Arg<never, infer S> ? S : never;
};

/** Arguments that are checked and sent in their order. */
export function args<Args extends readonly Arg<never, unknown>[]>(...row: Args): Pack<Given<Args>, Sent<Args>> {
  return (action, ...given) => row.map((arg, i) => arg(action, given[i] as never)) as Sent<Args>;
}

const named =
  <T, S>(check: (action: string, name: string, v: T) => S) =>
  (name: string): Arg<T, S> =>
  (action, v) =>
    check(action, name, v);

export const num = named<number, number>(numArg);
export const int = named<number, number>(intArg);
export const bool = named<boolean, boolean>(boolArg);
export const flag = named<boolean, 0 | 1>(flagArg);
export const sample = named<number, number>(sampleArg);
export const text = named<string, string>(textArg);
export const fd: Arg<number, number> = fdArg;

export const kit: Arg<string, KitId> = (_, id) => kitArg(id);
export const pad: Arg<string, TrackId> = (_, id) => padArg(id);
export const pattern: Arg<string, PatternId> = (_, id) => patternArg(id);
export const patternOrNone: Arg<string | null | undefined, PatternId | ''> = (_, id) => patternOrNoneArg(id);
export const rowOrNone: Arg<string | null | undefined, RowId | ''> = (_, id) => rowOrNoneArg(id);

/** What the engine parses itself crosses as text, unchecked. */
export const asText: Arg<string, string> = (_, v) => String(v);
export const textOrEmpty: Arg<string | null | undefined, string> = (_, v) => String(v ?? '');

/** An argument that may be left out: absent or null sends `absent`, anything else must pass. */
export function optional<T, S, const None>(arg: Arg<T, S>, absent: None): Arg<T | null | undefined, S | None> {
  return (action, v) => (v === undefined || v === null ? absent : arg(action, v));
}

export const truth: Arg<unknown, boolean> = (_, v) => Boolean(v);
