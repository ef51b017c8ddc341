/**
 * Reads the fields of records from outside. What is missing takes its default, what is out of range is held to it, and
 * what is wrong goes to the judge: an edit is refused, a document is repaired and says so.
 */
import { type IdKind, type IdOf, isId } from '../../../vocabulary';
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

export class Reader {
  constructor(
    protected readonly raw: Raw,
    readonly judge: Judge = strict,
  ) {}

  value(name: string): unknown {
    const value = Object.hasOwn(this.raw, name) ? this.raw[name] : undefined;
    return value === null && this.judge.lenient ? undefined : value;
  }

  has(name: string): boolean {
    return this.value(name) !== undefined;
  }

  /** A record sent whole may not bring fields that it does not have. */
  only(...names: string[]): this {
    if (!this.judge.lenient && Object.keys(this.raw).some((name) => !names.includes(name))) refuse();
    return this;
  }

  number(name: string, min: number, max: number, absent?: number): number {
    const value = this.value(name);
    if (typeof value === 'number' && Number.isFinite(value)) return heldTo(value, min, max);
    return this.settled(name, value, absent ?? min, absent === undefined);
  }

  whole(name: string, min: number, max: number, absent?: number): number {
    return heldTo(
      this.number(name, -Infinity, Infinity, absent ?? (this.judge.lenient ? min : undefined)),
      min,
      max,
      true,
    );
  }

  flag(name: string, absent?: boolean): boolean {
    const value = this.value(name);
    if (typeof value === 'boolean') return value;
    if (value === 0 || value === 1) return value === 1;
    return this.settled(name, value, absent ?? false, absent === undefined);
  }

  text(name: string, absent?: string): string {
    const value = this.value(name);
    if (typeof value === 'string') return value;
    return this.settled(name, value, absent ?? '', absent === undefined);
  }

  choice<T extends string>(name: string, choices: readonly T[], absent?: T): T {
    const value = this.value(name);
    const choice = choices.find((one) => one === value);
    return choice ?? this.settled(name, value, absent ?? choices[0], absent === undefined);
  }

  record(name: string): Raw {
    const value = this.value(name);
    return isRecord(value) ? value : this.settled(name, value, {}, true);
  }

  list(name: string): readonly unknown[] {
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
export class Edit extends Reader {
  id<K extends IdKind>(kind: K, name: string): IdOf<K> {
    const value = this.value(name);
    if (isId(kind, value)) return value;
    if (typeof value === 'string') throw new Fault(`"${value}" is no ${kind} id`);
    return refuse();
  }

  idOrNull<K extends IdKind>(kind: K, name: string): IdOf<K> | null {
    return this.value(name) === null ? null : this.id(kind, name);
  }

  optionalId<K extends IdKind>(kind: K, name: string): IdOf<K> | null {
    return this.value(name) === undefined ? null : this.idOrNull(kind, name);
  }

  get slot(): IdOf<'pat'> {
    return this.id('pat', 'slot');
  }

  get pad(): IdOf<'pad'> {
    return this.id('pad', 'pad');
  }

  /** A cell's place in its track. */
  cell(name = 'step'): number {
    const value = this.value(name);
    return Number.isInteger(value) && (value as number) >= 0 && (value as number) < 4096 ? (value as number) : refuse();
  }
}
