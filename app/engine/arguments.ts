/**
 * What an action's arguments must be. Nothing is coerced: a wrong value is refused here, before anything is sent. Ids
 * cross as their own text; what is no id text crosses as "?", which no id spells and the engine refuses.
 */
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

export const kitArg = (id: unknown): string => (typeof id === 'string' ? id : '?');
export const padArg = kitArg;
export const patternArg = (id: unknown): string => (typeof id === 'string' && id !== '' ? id : '?');
export const patternOrNoneArg = (id: unknown): string => kitArg(id ?? '');
export const rowOrNoneArg = patternOrNoneArg;

/** One argument of a table's row: takes what callers give and answers what crosses. */
export type Arg<T> = (action: string, value: T) => unknown;

/** What callers give for a row of arguments; those at its end that may be left out are optional. */
type Given<Args extends readonly unknown[]> = Args extends readonly [...infer Head, Arg<infer Last>]
  ? undefined extends Last
    ? [...Given<Head>, Last?]
    : { -readonly [K in keyof Args]: Args[K] extends Arg<infer T> ? T : never }
  : [];

/** Arguments that are checked and sent in their order. */
export function args<Args extends readonly Arg<never>[]>(...row: Args): Pack<Given<Args>> {
  return (action, ...given) => row.map((arg, i) => arg(action, given[i] as never));
}

type NamedCheck = (action: string, name: string, v: unknown) => unknown;
const named =
  <T>(check: NamedCheck) =>
  (name: string): Arg<T> =>
  (action, v) =>
    check(action, name, v);

export const num = named<number>(numArg);
export const int = named<number>(intArg);
export const bool = named<boolean>(boolArg);
export const flag = named<boolean>(flagArg);
export const sample = named<number>(sampleArg);
export const text = named<string>(textArg);
export const fd: Arg<number> = fdArg;

export const kit: Arg<string> = (_, id) => kitArg(id);
export const pad: Arg<string> = (_, id) => padArg(id);
export const pattern: Arg<string> = (_, id) => patternArg(id);
export const patternOrNone: Arg<string | null | undefined> = (_, id) => patternOrNoneArg(id);
export const rowOrNone: Arg<string | null | undefined> = (_, id) => rowOrNoneArg(id);

/** What the engine parses itself crosses as text, unchecked. */
export const asText: Arg<string> = (_, v) => String(v);
export const textOrEmpty: Arg<string | null | undefined> = (_, v) => String(v ?? '');

/** An argument that may be left out: absent or null sends `absent`, anything else must pass. */
export function optional<T>(arg: Arg<T>, absent: unknown): Arg<T | null | undefined> {
  return (action, v) => (v === undefined || v === null ? absent : arg(action, v));
}

export const truth: Arg<unknown> = (_, v) => Boolean(v);
