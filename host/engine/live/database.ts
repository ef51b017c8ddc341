/**
 * The one database of this origin. Each step of the live file is one transaction, whole or not done.
 */

const STORES = [
  'saves',
  'log',
  'copies',
  'incidents',
  // The user's files: what a listing shows, and the bytes in chunks.
  'files',
  'chunks',
  // Sounds by their hash: what is known of each, and its audio.
  'sounds',
  'audio',
] as const;
export type StoreName = (typeof STORES)[number];
type Stores = { readonly [N in StoreName]: IDBObjectStore };

const NAME = 'pelmatra';
const VERSION = 2;
/** In ms. What has not answered by then will not, and the app starts without it. */
const PATIENCE = 5000;
/** In so many steps: a thread that slept meanwhile hears the answer before the last of them is over. */
const STEPS = 10;

async function patience(): Promise<null> {
  for (let step = 0; step < STEPS; step++) await new Promise((over) => setTimeout(over, PATIENCE / STEPS));
  return null;
}

/** Chromium counts what it allows, and tells of a disk that is full in other words, for Blobs in others again. */
export const isFull = (error: unknown): boolean =>
  error instanceof Error &&
  (error.name === 'QuotaExceededError' || /NO_SPACE|write blobs \(IOError/.test(error.message));

/** Whoever asks decides what a failure means, and not the transaction around it. */
export const asPromise = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((done, failed) => {
    request.onsuccess = () => done(request.result);
    request.onerror = (event) => {
      event.stopPropagation();
      failed(request.error);
    };
  });

/** A key and its value; null where the browser cannot read the value any more. */
export interface Item<T> {
  readonly key: IDBValidKey;
  readonly value: T | null;
}

/** Without a version it is taken as it is, also when a newer build has made more of it. */
function connected(version?: number): Promise<IDBDatabase> {
  const request = indexedDB.open(NAME, version);
  request.onupgradeneeded = () => {
    const { result } = request;
    for (const name of STORES) if (!result.objectStoreNames.contains(name)) result.createObjectStore(name);
  };
  return asPromise(request);
}

export class Database {
  private connection: Promise<IDBDatabase> | null = null;

  private constructor(open: IDBDatabase) {
    this.hold(open);
  }

  /** Null when the browser keeps nothing, or does not answer: then all runs in memory. */
  static open(): Promise<Database | null> {
    const opening = Database.tried().catch((error) => {
      console.warn('[storage]', error);
      return null;
    });
    return Promise.race([opening, patience()]);
  }

  /** One that opens may still refuse every transaction, or have a store held by a page that sleeps. */
  private static async tried(): Promise<Database> {
    const database = new Database(await connected(VERSION).catch(() => connected()));
    await Promise.all([database.keys('saves'), database.keys('log')]);
    return database;
  }

  read<T>(name: StoreName, key: IDBValidKey): Promise<T | undefined> {
    return this.look(name, (store) => asPromise(store.get(key)));
  }

  /** Null for what is there and cannot be read any more: after a power cut a file of the browser's may be damaged. */
  async readKept<T>(name: StoreName, key: IDBValidKey): Promise<T | null> {
    return (await this.read<T>(name, key).catch(() => null)) ?? null;
  }

  /** Keys and values in key order. One that cannot be read keeps back no other. */
  async readAll<T>(name: StoreName, range?: IDBKeyRange): Promise<Item<T>[]> {
    const both = (store: IDBObjectStore) =>
      Promise.all([asPromise(store.getAllKeys(range)), asPromise<(T | undefined)[]>(store.getAll(range))]);
    const read = await this.look(name, both).catch(() => null);
    if (read) return read[0].map((key, at) => ({ key, value: read[1][at] ?? null }));
    const items: Item<T>[] = [];
    for (const key of await this.keys(name, range)) items.push({ key, value: await this.readKept<T>(name, key) });
    return items;
  }

  /** Values alone, in the order of their keys. */
  values<T>(name: StoreName, range?: IDBKeyRange): Promise<T[]> {
    return this.look(name, (store) => asPromise(store.getAll(range)));
  }

  /** Keys alone, in their order. */
  keys(name: StoreName, range?: IDBKeyRange): Promise<IDBValidKey[]> {
    return this.look(name, (store) => asPromise(store.getAllKeys(range)));
  }

  private async look<T>(name: StoreName, ask: (store: IDBObjectStore) => Promise<T>): Promise<T> {
    const work = (await this.reach()).transaction(name);
    const answer = ask(work.objectStore(name));
    // Otherwise no tab could write here before this thread has had the time to hear the answer.
    work.commit();
    return answer;
  }

  /**
   * Runs `step` in one transaction over these stores. A step that reads first is asynchronous, and awaits nothing but
   * the stores; what it throws takes back the whole. What is written outlives the browser's end at once, and with
   * "strict" a power cut too; everything else waits meanwhile, on a busy disk for a second and more.
   */
  async write(
    names: readonly StoreName[],
    step: (stores: Stores) => unknown,
    durability: IDBTransactionDurability = 'strict',
  ): Promise<void> {
    const connection = await this.reach();
    return new Promise((done, failed) => {
      const work = connection.transaction(names, 'readwrite', { durability });
      const end = (how: 'commit' | 'abort') => {
        try {
          work[how]();
        } catch {
          // It has ended by itself.
        }
      };
      // Where the browser aborts it, each request only says that. The reason comes behind them.
      const fail = (error: unknown) => {
        if (!(error instanceof Error && error.name === 'AbortError')) failed(error);
      };
      const takeBack = (error: unknown) => {
        fail(error);
        end('abort');
      };
      work.oncomplete = () => done();
      // After `commit`, WebKit completes a transaction although one of its requests has failed.
      work.onerror = ({ target }) => fail((target as IDBRequest).error);
      work.onabort = () => failed(work.error ?? new Error('The storage refused.'));
      try {
        const reading = step(Object.fromEntries(names.map((name) => [name, work.objectStore(name)])) as Stores);
        if (reading instanceof Promise) reading.then(() => end('commit'), takeBack);
        else end('commit');
      } catch (error) {
        takeBack(error);
      }
    });
  }

  /** A newer build in another tab needs the database to itself for a moment, and a browser may close it of its own. */
  private hold(open: IDBDatabase): void {
    this.connection = Promise.resolve(open);
    const letGo = () => {
      open.close();
      this.connection = null;
    };
    open.onversionchange = letGo;
    open.onclose = letGo;
  }

  /** Whoever comes next after a close opens it again. */
  private async reach(): Promise<IDBDatabase> {
    if (!this.connection) this.hold(await connected());
    return this.connection as Promise<IDBDatabase>;
  }
}
