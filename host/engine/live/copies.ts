/** Projects kept aside, until the user brings one back or discards them all. */
import type { Database } from './database';

interface Copy {
  readonly name: string;
  readonly at: number;
  readonly text: string;
  /** It did not load, or was another tab's: goes only when the user discards it. */
  readonly kept: boolean;
}

/** So many copies of a project as it was before a recovery are enough. */
const RECOVERIES = 5;

export class Copies {
  constructor(private readonly database: Promise<Database | null>) {}

  async list(): Promise<{ name: string; at: number; bytes: number }[]> {
    const all = (await (await this.database)?.readAll<Copy>('copies')) ?? [];
    return all
      .map(({ value: { name, at, text } }) => ({ name, at, bytes: new Blob([text]).size }))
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

  async keep(text: string, { at, number }: { readonly at: number; readonly number: number }, kept: boolean) {
    const database = await this.database;
    if (!database) return;
    const name = `${new Date(at).toISOString().slice(0, 19).replace('T', ' ')} (${number})`;
    const old = (await database.readAll<Copy>('copies'))
      .filter(({ value }) => !value.kept)
      .sort((one, other) => other.value.at - one.value.at)
      .slice(RECOVERIES - 1);
    await database.write(['copies'], ({ copies }) => {
      if (!kept) for (const { key } of old) copies.delete(key);
      copies.put({ name, at, text, kept } satisfies Copy, name);
    });
  }
}
