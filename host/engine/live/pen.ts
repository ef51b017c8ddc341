/**
 * Only who holds the pen writes the live file. It lies in the file itself, in each of its stores, and every write looks
 * for it: a tab that has slept while another took it over finds out with the first thing that it tries to write.
 */
import { asPromise, type Database } from './database';

/** The log's first row has the number 1. */
const PLACES = { saves: 'pen', log: 0 } as const;
type Place = keyof typeof PLACES;

export class Robbed extends Error {}

export class Pen {
  /** `mark`: when the project came to this tab. */
  constructor(
    private readonly database: Database,
    private readonly mark: number,
  ) {}

  /**
   * Whatever others write from now on is refused, and what they have written before is there to be read. False where the
   * project has come to another tab since.
   */
  async take(): Promise<boolean> {
    const { mark, database } = this;
    const held = Number(await database.readKept('saves', PLACES.saves));
    // One from tomorrow is from before the clock was set back.
    if (held > mark && held < Date.now() + 1) return false;
    const step = (stores: { readonly [P in Place]: IDBObjectStore }) => {
      for (const place of ['saves', 'log'] as const) stores[place].put(mark, PLACES[place]);
    };
    await database.write(['saves', 'log'], step, 'relaxed');
    return true;
  }

  write(place: Place, step: (store: IDBObjectStore) => unknown, durability: IDBTransactionDurability): Promise<void> {
    const looking = async (stores: { readonly [P in Place]: IDBObjectStore }) => {
      const store = stores[place];
      const held = await asPromise(store.get(PLACES[place])).catch(() => null);
      if (held !== this.mark) throw new Robbed('Another tab has taken the file.');
      await step(store);
    };
    return this.database.write([place], looking, durability);
  }
}
