/**
 * The one database of this origin. Each step of the live file is one transaction, whole or not done; answers wait until
 * the bytes are durable.
 */

const STORES = ['saves', 'log', 'copies', 'incidents'] as const;
export type StoreName = (typeof STORES)[number];
type Stores = { readonly [N in StoreName]: IDBObjectStore };

const NAME = 'pelmatra';
const VERSION = 1;

const asPromise = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((done, failed) => {
    request.onsuccess = () => done(request.result);
    request.onerror = () => failed(request.error);
  });

export class Database {
  private constructor(private readonly open: IDBDatabase) {}

  /** Null when the browser keeps nothing: then all runs in memory. */
  static async open(): Promise<Database | null> {
    try {
      const request = indexedDB.open(NAME, VERSION);
      request.onupgradeneeded = () => {
        const { result } = request;
        for (const name of STORES) if (!result.objectStoreNames.contains(name)) result.createObjectStore(name);
      };
      return new Database(await asPromise(request));
    } catch {
      return null;
    }
  }

  async read<T>(name: StoreName, key: IDBValidKey): Promise<T | undefined> {
    return asPromise(this.open.transaction(name).objectStore(name).get(key));
  }

  /** Keys and values in key order. */
  async readAll<T>(name: StoreName): Promise<{ readonly key: IDBValidKey; readonly value: T }[]> {
    const store = this.open.transaction(name).objectStore(name);
    const [keys, values] = await Promise.all([asPromise(store.getAllKeys()), asPromise(store.getAll())]);
    return keys.map((key, at) => ({ key, value: values[at] }));
  }

  /** Runs `step` in one transaction over these stores and answers once it is durable. */
  write(names: readonly StoreName[], step: (stores: Stores) => void): Promise<void> {
    return new Promise((done, failed) => {
      const work = this.open.transaction(names, 'readwrite', { durability: 'strict' });
      work.oncomplete = () => done();
      work.onabort = () => failed(work.error ?? new Error('The storage refused.'));
      step(Object.fromEntries(names.map((name) => [name, work.objectStore(name)])) as Stores);
      work.commit();
    });
  }
}
