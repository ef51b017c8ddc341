/** Projects kept aside, until the user brings one back or discards them all. */
import type { CopyKind } from '../../../vocabulary';
import { asPromise, type Database } from './database';

interface Copy {
  readonly name: string;
  readonly at: number;
  readonly text: string;
  /** One from before there were kinds has none. */
  readonly kind?: CopyKind;
  /** Goes only when the user discards it. */
  readonly kept: boolean;
}

/** So many copies of a project as it was before a recovery are enough. */
const RECOVERIES = 5;

export class Copies {
  constructor(private readonly database: Promise<Database | null>) {}

  async list(): Promise<{ name: string; at: number; bytes: number; kind: CopyKind }[]> {
    const all = (await (await this.database)?.readAll<Copy>('copies')) ?? [];
    return all
      .map(({ value: { name, at, text, kind = 'recovery' } }) => ({ name, at, bytes: new Blob([text]).size, kind }))
      .sort((one, other) => other.at - one.at);
  }

  async discard(): Promise<number> {
    const { length } = await this.list();
    await (await this.database)?.write(['copies'], ({ copies }) => copies.clear());
    return length;
  }

  async text(name: string): Promise<string | undefined> {
    return (await (await this.database)?.read<Copy>('copies', name))?.text;
  }

  async keep(text: string, at: number, kind: CopyKind): Promise<void> {
    const kept = kind !== 'recovery';
    const step = async ({ copies }: { readonly copies: IDBObjectStore }) => {
      const all = await asPromise<Copy[]>(copies.getAll());
      const old = all.filter((copy) => !copy.kept).sort((one, other) => other.at - one.at);
      if (!kept) for (const { name } of old.slice(RECOVERIES - 1)) copies.delete(name);
      const second = new Date(at).toISOString().slice(0, 19).replace('T', ' ');
      let name = second;
      const taken = (copy: Copy) => copy.name === name && (copy.at !== at || copy.kind !== kind);
      for (let again = 2; all.some(taken); again++) name = `${second} (${again})`;
      copies.put({ name, at, text, kind, kept } satisfies Copy, name);
    };
    await (await this.database)?.write(['copies'], step);
  }
}
