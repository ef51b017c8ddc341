/** Projects kept aside, until the user brings one back or discards them all. */
import type { CopyKind } from '../../../vocabulary';
import type { BranchRow } from '../store/branches';
import { asPromise, type Database, type Item } from './database';

/** A project as it was saved, with what was changed after that. */
export interface KeptProject {
  readonly text: string;
  readonly at: number;
  readonly rows?: readonly BranchRow[];
}

interface Copy extends KeptProject {
  readonly name: string;
  /** One from before there were kinds has none. */
  readonly kind?: CopyKind;
  /** Goes only when the user discards it. */
  readonly kept: boolean;
}

/** So many copies of a project as it was before a recovery are enough. */
const RECOVERIES = 5;

export class Copies {
  /** The names that were last listed, with the time of each, which one that cannot be read does not tell. */
  private listed: ReadonlyMap<IDBValidKey, number | undefined> | null = null;

  constructor(private readonly database: Promise<Database | null>) {}

  /** One that cannot be read is among them, with no time: it is there until it is discarded. */
  async list(): Promise<{ name: string; at: number; bytes: number; kind: CopyKind }[]> {
    const items = await this.items();
    this.listed = new Map(items.map(({ key, value }) => [key, value?.at]));
    return items
      .map(({ key, value }) => {
        const { at, text, kind = 'recovery' } = value ?? { at: 0, text: '', kind: 'unread' };
        return { name: String(key), at, bytes: new Blob([text]).size, kind };
      })
      .sort((one, other) => other.at - one.at);
  }

  /** Those that were listed: what another tab has kept since then was not meant. */
  async discard(): Promise<number> {
    if (!this.listed) await this.list();
    const meant = (await this.items()).filter(({ key, value }) => {
      return this.listed?.has(key) && (!value || value.at === this.listed.get(key));
    });
    await (await this.database)?.write(['copies'], ({ copies }) => {
      for (const { key } of meant) copies.delete(key);
    });
    return meant.length;
  }

  async read(name: string): Promise<KeptProject | null> {
    return (await (await this.database)?.readKept<Copy>('copies', name)) ?? null;
  }

  /** The same project is kept once; one with a name of its own takes the place of what had that name. */
  async keep({ text, at, rows }: KeptProject, kind: CopyKind, name = `${kind} ${at}`): Promise<void> {
    const kept = kind !== 'recovery';
    const others = kept ? [] : readable(await this.items()).filter((copy) => !copy.kept && copy.name !== name);
    const old = others.sort((one, other) => other.at - one.at).slice(RECOVERIES - 1);
    await (await this.database)?.write(['copies'], async ({ copies }) => {
      const copy: Copy = { name, at, text, kind, kept, ...(rows?.length ? { rows } : null) };
      await asPromise(copies.put(copy, name));
      // Only behind that: a browser may take these out although the new one was refused.
      for (const one of old) copies.delete(one.name);
    });
  }

  private async items(): Promise<Item<Copy>[]> {
    return (await (await this.database)?.readAll<Copy>('copies')) ?? [];
  }
}

const readable = (items: readonly Item<Copy>[]): Copy[] => items.flatMap(({ value }) => value ?? []);
