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
  private mark = 0;

  constructor(private readonly database: Database) {}

  /** Whatever others write from now on is refused, and what they have written before is there to be read. */
  take(): Promise<void> {
    this.mark = Math.random();
    const step = (stores: { readonly [P in Place]: IDBObjectStore }) => {
      for (const place of ['saves', 'log'] as const) stores[place].put(this.mark, PLACES[place]);
    };
    return this.database.write(['saves', 'log'], step, 'relaxed');
  }

  write(place: Place, step: (store: IDBObjectStore) => unknown, durability: IDBTransactionDurability): Promise<void> {
    const { mark } = this;
    const looking = async (stores: { readonly [P in Place]: IDBObjectStore }) => {
      const store = stores[place];
      const held = await asPromise(store.get(PLACES[place])).catch(() => null);
      if (held !== mark) throw new Robbed('Another tab has taken the file.');
      await step(store);
    };
    return this.database.write([place], looking, durability);
  }
}
