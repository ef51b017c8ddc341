/**
 * Reads the fields of records from outside. What is missing takes its default, what is out of range is held to it, and
 * what is wrong goes to the judge: an edit is refused, a document is repaired and says so.
 */
import {
  type AtPattern,
  type AtTrack,
  type IdKind,
  type IdOf,
  isId,
  type PatternId,
  type TrackId,
} from '../../../vocabulary';
import { Fault } from '../fault';
import { refuse } from './tree';

export type Raw = { readonly [name: string]: unknown };

export function isRecord(value: unknown): value is Raw {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export interface Judge {
  /** Documents write an absent field as null now and then, and carry fields that nobody knows any more. */
  readonly lenient: boolean;
  /** `what` has a value it cannot have; `found` says it better where there is more to tell. */
  wrong(what: string, found?: string): void;
}

/** The judge of edits. */
export const strict: Judge = { lenient: false, wrong: refuse };

/** Halves go up. */
export function heldTo(value: number, min: number, max: number, whole = false): number {
  const held = Math.min(max, Math.max(min, whole ? Math.round(value) : value));
  return held === 0 ? 0 : held;
}

type NameOf<Fields> = keyof Fields & string;

/** `Fields` are the names it may read; the values are checked one by one, whatever the types say. */
export class Reader<Fields extends object = Raw> {
  constructor(
    protected readonly raw: Fields,
    readonly judge: Judge = strict,
  ) {}

  value(name: NameOf<Fields>): unknown {
    const value = Object.hasOwn(this.raw, name) ? this.raw[name] : undefined;
    return value === null && this.judge.lenient ? undefined : value;
  }

  has(name: NameOf<Fields>): boolean {
    return this.value(name) !== undefined;
  }

  /** A record sent whole may not bring fields that it does not have. */
  only(...names: string[]): this {
    if (!this.judge.lenient && Object.keys(this.raw).some((name) => !names.includes(name))) refuse();
    return this;
  }

  number(name: NameOf<Fields>, min: number, max: number, absent?: number): number {
    const value = this.value(name);
    if (typeof value === 'number' && Number.isFinite(value)) return heldTo(value, min, max);
    return this.settled(name, value, absent ?? min, absent === undefined);
  }

  /** The same for what must be above 0: in a document 0 says as little as a missing number. */
  positive(name: NameOf<Fields>, min: number, max: number, absent: number): number {
    const value = this.number(name, Number.NEGATIVE_INFINITY, max, absent);
    return this.judge.lenient && value <= 0 ? absent : heldTo(value, min, max);
  }

  whole(name: NameOf<Fields>, min: number, max: number, absent?: number): number {
    return heldTo(
      this.number(name, -Infinity, Infinity, absent ?? (this.judge.lenient ? min : undefined)),
      min,
      max,
      true,
    );
  }

  flag(name: NameOf<Fields>, absent?: boolean): boolean {
    const value = this.value(name);
    if (typeof value === 'boolean') return value;
    if (value === 0 || value === 1) return value === 1;
    return this.settled(name, value, absent ?? false, absent === undefined);
  }

  text(name: NameOf<Fields>, absent?: string): string {
    const value = this.value(name);
    if (typeof value === 'string') return value;
    return this.settled(name, value, absent ?? '', absent === undefined);
  }

  choice<T extends string>(name: NameOf<Fields>, choices: readonly T[], absent?: T): T {
    const value = this.value(name);
    const choice = choices.find((one) => one === value);
    return choice ?? this.settled(name, value, absent ?? choices[0], absent === undefined);
  }

  record(name: NameOf<Fields>): Raw {
    const value = this.value(name);
    return isRecord(value) ? value : this.settled(name, value, {}, true);
  }

  list(name: NameOf<Fields>): readonly unknown[] {
    const value = this.value(name);
    return Array.isArray(value) ? value : this.settled(name, value, [], true);
  }

  /** A missing field of a document has its default, of an edit only when it may be missing. */
  private settled<T>(name: string, value: unknown, absent: T, needed: boolean): T {
    if (value !== undefined || (needed && !this.judge.lenient)) this.judge.wrong(name);
    return absent;
  }
}

/** The fields of one edit. Ids of gone items are well formed; a text that is no id at all is the caller's fault. */
export class Edit<Fields extends object> extends Reader<Fields> {
  id<K extends IdKind>(kind: K, name: NameOf<Fields>): IdOf<K> {
    const value = this.value(name);
    if (isId(kind, value)) return value;
    if (typeof value === 'string') throw new Fault(`"${value}" is no ${kind} id`);
    return refuse();
  }

  idOrNull<K extends IdKind>(kind: K, name: NameOf<Fields>): IdOf<K> | null {
    return this.value(name) === null ? null : this.id(kind, name);
  }

  optionalId<K extends IdKind>(kind: K, name: NameOf<Fields>): IdOf<K> | null {
    return this.value(name) === undefined ? null : this.idOrNull(kind, name);
  }

  /** Its pattern and its track, for edits whose row names them: for another the compiler finds nothing here. */
  get slot(): Fields extends AtPattern ? PatternId : undefined {
    return this.id('pat', 'slot' as NameOf<Fields>) as Edit<Fields>['slot'];
  }

  get pad(): Fields extends AtTrack ? TrackId : undefined {
    return this.id('pad', 'pad' as NameOf<Fields>) as Edit<Fields>['pad'];
  }

  /** A cell's place in its track. */
  cell(name: NameOf<Fields>): number {
    const value = this.value(name);
    return Number.isInteger(value) && (value as number) >= 0 && (value as number) < 4096 ? (value as number) : refuse();
  }
}
