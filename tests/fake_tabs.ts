/**
 * A browser with several tabs of one origin, without the browser: its locks, broadcast lines, database, timers and clock.
 * A tab has two threads, page and engine. What runs between two awaits is one task; a thread that sleeps, or is busy,
 * gets its tasks later.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { vi } from 'vitest';

/**
 * `due` is the earliest moment in ms of the browser's own clock, and `turn` grows with every task
 * made, so that two tasks due at the same moment run in the order in which they were added.
 */
interface Task {
  readonly thread: Thread;
  due: number;
  readonly turn: number;
  readonly run: () => void;
}

export class Thread {
  /** Until then it computes and takes no task. */
  busyUntil = 0;
  /** When the latest task that came from outside arrives: they keep their order. */
  lastArrival = 0;
  readonly listeners: [event: string, heard: () => void][] = [];
  constructor(readonly tab: Tab) {}
}

/**
 * Both threads share the fate of the tab. Asleep, its tasks stay queued and run after it wakes;
 * gone, they are dropped and later ones are not taken.
 */
export class Tab {
  asleep = false;
  gone = false;
  readonly engine = new Thread(this);
  readonly page = new Thread(this);
}

/** One for all browsers: each costs every promise a little. */
const running = new AsyncLocalStorage<Thread>();
const START = Date.UTC(2030, 0, 1);
const realSetImmediate = setImmediate;
/**
 * By the time Node calls back from setImmediate, the promise reactions that were ready, and those
 * they set off, have run.
 */
const microtasks = () => new Promise<void>((done) => realSetImmediate(done));

/**
 * Replaces the globals that the code under test uses and runs its tasks one at a time. Code that
 * touches these globals has to be started through `in`, since timers, locks, listeners, lines and
 * transactions belong to the thread that asked for them. Time stands still except inside `pass`.
 */
export class FakeBrowser {
  now = 0;
  /** Values that the database does not take; what was written with them is completed all the same, as WebKit does it. */
  refused: (value: unknown) => boolean = () => false;
  /** Hears of a record that is about to be deleted. */
  onDelete: (store: string, value: unknown) => void = () => {};
  private turn = 0;
  private tasks: Task[] = [];
  private readonly database = new Storage(this);
  private readonly locks = new Locks(this);
  private readonly lines = new Set<Line>();

  constructor(readonly random: () => number = () => 0.5) {
    const browser = this;
    const timers = new Map<number, Task>();
    let lastTimer = 0;
    // Ids are counted across all threads. The task takes its id out of the map before it runs, and
    // runs only if the id was still there. A negative delay counts as 0.
    vi.stubGlobal('setTimeout', (run: (...given: unknown[]) => void, delay = 0, ...given: unknown[]) => {
      const id = ++lastTimer;
      const task = this.add(this.thread, this.now + Math.max(delay, 0), () => timers.delete(id) && run(...given));
      timers.set(id, task);
      return id;
    });
    // The task has to leave the queue as well as the map, or `pass` would still stop the clock at
    // its moment. An id that has fired or was not given out changes nothing.
    vi.stubGlobal('clearTimeout', (id: number) => {
      const task = timers.get(id);
      timers.delete(id);
      if (task) this.tasks = this.tasks.filter((one) => one !== task);
    });
    vi.spyOn(Date, 'now').mockImplementation(() => START + this.now);
    vi.stubGlobal('navigator', { locks: this.locks });
    vi.stubGlobal('indexedDB', { open: () => this.database.open() });
    vi.stubGlobal('IDBKeyRange', Range);
    vi.stubGlobal('addEventListener', (event: string, heard: () => void) => this.thread.listeners.push([event, heard]));
    // One map for all tabs of this browser, so what one tab stores the others read at once.
    const stored = new Map<string, string>();
    vi.stubGlobal('localStorage', {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, text: string) => stored.set(key, text),
      removeItem: (key: string) => stored.delete(key),
    });
    vi.stubGlobal(
      'BroadcastChannel',
      class extends Line {
        constructor(name: string) {
          super(name, browser, browser.thread, browser.lines);
        }
      },
    );
  }

  /**
   * The async context follows a thread through its awaits, so code that goes on after a promise
   * still finds the thread it began in. Called outside `in` or a task, this throws instead of
   * charging the work to some other thread.
   */
  get thread(): Thread {
    const thread = running.getStore();
    if (!thread) throw new Error('nobody runs');
    return thread;
  }

  /** Runs something in a thread, as its own script would. */
  in<T>(thread: Thread, run: () => T): T {
    return running.run(thread, run);
  }

  /**
   * The listeners are called at once and not queued, so neither sleep nor `busyUntil` holds them
   * back. Only what the page thread has registered is called.
   */
  fire({ page }: Tab, event: string): void {
    for (const [name, heard] of page.listeners) if (name === event) this.in(page, heard);
  }

  private add(thread: Thread, due: number, run: () => void): Task {
    const task = { thread, due, turn: ++this.turn, run };
    // The task is returned even when the tab is gone, so that setTimeout has something to keep
    // under its id; it is in no queue and will not run.
    if (!thread.tab.gone) this.tasks.push(task);
    return task;
  }

  /** Something arrives from outside the thread, a moment later. */
  send(thread: Thread, run: () => void): void {
    // Each arrival takes 0 to 4 ms but does not overtake the one before. At 10 ms a random 0.5
    // gives 12; a second one with random 0 would give 10 and is raised to 12, where `turn` keeps
    // the order.
    thread.lastArrival = Math.max(thread.lastArrival, this.now + this.random() * 4);
    this.add(thread, thread.lastArrival, run);
  }

  /** Lets so many ms go by. */
  async pass(ms: number): Promise<void> {
    const end = this.now + ms;
    // What the caller started just before may still have promises or transactions to carry on, and
    // these can add tasks that belong in the first choice.
    await this.settle();
    for (;;) {
      let next: Task | undefined;
      let at = Infinity;
      for (const task of this.tasks) {
        const { thread } = task;
        if (thread.tab.asleep) continue;
        // A busy thread delays its task without changing `due`: one due at 5 in a thread busy
        // until 20 counts as 20, and another thread's task at 12 goes first.
        const due = Math.max(task.due, thread.busyUntil);
        if (due < at || (due === at && next && task.turn < next.turn)) {
          next = task;
          at = due;
        }
      }
      if (!next || at > end) break;
      const { thread, run } = next;
      this.tasks = this.tasks.filter((task) => task !== next);
      // A tab that wakes can have tasks that were due long ago. They run now, and the clock does
      // not go back for them.
      this.now = Math.max(this.now, at);
      this.in(thread, run);
      await this.settle();
    }
    this.now = end;
  }

  private async settle(): Promise<void> {
    // Promises go first, so that a transaction gets the requests that follow from an answer before
    // `advance` decides whether it is finished. The loop ends when no transaction has moved.
    do await microtasks();
    while (this.database.advance());
  }

  /** All that is stored now. */
  get records(): Stored[] {
    return this.database.records;
  }

  look([store, key]: Stored): unknown {
    return this.database.tables.get(store)?.get(key);
  }

  /** What a power cut leaves of a record: null, or what does not read at all. */
  spoil([store, key]: Stored, value: unknown): void {
    this.database.tables.get(store)?.set(key, value);
  }

  /** As when the user clears what a page has stored, while it is open. */
  forget(...stores: string[]): void {
    // The tables stay and only their records go, so a page that has the database open can go on
    // using its stores.
    for (const store of stores) this.database.tables.get(store)?.clear();
  }

  /** The tab ends at once, or is put to sleep: what it was about to write is taken back. */
  stop(tab: Tab, how: 'gone' | 'asleep'): void {
    // The mark comes first: freeing locks and ending transactions below sends further tasks, and
    // `add` must already refuse those for a tab that is gone. A sleeping tab keeps its locks and
    // its queued tasks.
    tab[how] = true;
    if (how === 'gone') {
      this.tasks = this.tasks.filter(({ thread }) => thread.tab !== tab);
      this.locks.forget(tab);
    }
    this.database.takeBack(tab);
  }
}

// Lines

class Line {
  onmessage: ((event: { readonly data: unknown }) => void) | null = null;

  constructor(
    private readonly name: string,
    private readonly browser: FakeBrowser,
    private readonly thread: Thread,
    private readonly all: Set<Line>,
  ) {
    all.add(this);
  }

  /**
   * Every other open line of the same name hears it, including one in the other thread of the same
   * tab. `onmessage` is looked up on arrival, so a handler set in the meantime is the one called.
   */
  postMessage(data: unknown): void {
    for (const line of this.all) {
      const { tab } = line.thread;
      // What is said while a page sleeps never reaches it.
      if (line === this || line.name !== this.name || tab.asleep || tab.gone) continue;
      this.browser.send(line.thread, () => line.onmessage?.({ data }));
    }
  }

  close(): void {
    this.all.delete(this);
  }
}

// Locks

interface Wish {
  readonly thread: Thread;
  readonly name: string;
  readonly shared: boolean;
  readonly granted: () => unknown;
  readonly done: (value: unknown) => void;
  readonly failed: (error: Error) => void;
}

/**
 * Two wishes of one name get along only if both are shared; different names do not touch each
 * other.
 */
const excludes = (one: Wish, other: Wish) => one.name === other.name && !(one.shared && other.shared);

class Locks {
  private held: Wish[] = [];
  private waiting: Wish[] = [];

  constructor(private readonly browser: FakeBrowser) {}

  request(name: string, ...given: unknown[]): Promise<unknown> {
    // The options may be left out, so the callback is found as the last argument, and a first
    // argument counts as options only if something follows it.
    const granted = given.at(-1) as Wish['granted'];
    const { steal, mode, signal } = (given.length > 1 ? given[0] : {}) as LockOptions;
    return new Promise((done, failed) => {
      const wish: Wish = { thread: this.browser.thread, name, shared: mode === 'shared', granted, done, failed };
      const refuse = ({ thread, failed: refused }: Wish) =>
        this.browser.send(thread, () => refused(Object.assign(new Error('Stolen.'), { name: 'AbortError' })));
      // The thief goes to the front of the queue with every conflicting holder removed, so `next`
      // grants it straight away. The robbed callback is not interrupted; its thread learns of the
      // theft through the rejected promise a moment later.
      if (steal) {
        for (const robbed of this.held) if (excludes(wish, robbed)) refuse(robbed);
        this.held = this.held.filter((robbed) => !excludes(wish, robbed));
        this.waiting.unshift(wish);
      } else this.waiting.push(wish);
      signal?.addEventListener('abort', () => {
        // Once granted, a wish is no longer waiting and the signal has no effect on it.
        if (!this.waiting.includes(wish)) return;
        refuse(wish);
        this.drop((one) => one === wish);
      });
      this.next();
    });
  }

  async query(): Promise<LockManagerSnapshot> {
    return { held: this.held.map(({ name }) => ({ name })) };
  }

  forget(tab: Tab): void {
    this.drop(({ thread }) => thread.tab === tab);
  }

  private drop(isMeant: (wish: Wish) => boolean): void {
    this.held = this.held.filter((wish) => !isMeant(wish));
    this.waiting = this.waiting.filter((wish) => !isMeant(wish));
    this.next();
  }

  private next(): void {
    // A wish has to get along with the holders and with everyone who waits before it. With a
    // shared lock held, an exclusive wish waits, and a later shared one waits behind that instead
    // of slipping past. Wishes granted in this round are in `ahead` too.
    const ahead = [...this.held];
    for (const wish of this.waiting) {
      if (!ahead.some((earlier) => excludes(earlier, wish))) this.grant(wish);
      ahead.push(wish);
    }
  }

  private grant(wish: Wish): void {
    this.waiting = this.waiting.filter((one) => one !== wish);
    // It counts as held from here, though the callback runs in a later task; otherwise a request
    // made in between could be granted the same lock.
    this.held.push(wish);
    this.browser.send(wish.thread, async () => {
      const value = await wish.granted();
      this.drop((one) => one === wish);
      wish.done(value);
    });
  }
}

// The database

type Key = number | string;
/**
 * Numbers come before strings, as in IndexedDB, and within one type the usual comparison holds.
 */
const before = (one: Key, other: Key) => (typeof one === typeof other ? one < other : typeof one === 'number');
const order = (one: Key, other: Key) => (before(one, other) ? -1 : before(other, one) ? 1 : 0);

class Range {
  constructor(
    private readonly from: Key,
    private readonly to: Key | null,
  ) {}
  static bound = (from: Key, to: Key) => {
    if (before(to, from)) throw new Error('DataError');
    return new Range(from, to);
  };
  /**
   * Minus infinity comes before every other key, and null as the upper end means no limit. Both
   * ends belong to the range.
   */
  static upperBound = (to: Key) => new Range(-Infinity, to);
  static lowerBound = (from: Key) => new Range(from, null);
  holds(key: Key): boolean {
    return !before(key, this.from) && (this.to === null || !before(this.to, key));
  }
}

type Table = Map<Key, unknown>;
export type Stored = readonly [store: string, key: Key];

/** In the place of a value that a browser cannot read any more. */
export const BROKEN = Symbol('broken');

function legible(value: unknown): unknown {
  if (value === BROKEN) throw Object.assign(new Error('Failed to read.'), { name: 'UnknownError' });
  return value;
}

interface Request {
  onsuccess: (() => void) | null;
  onerror: ((event: { stopPropagation(): void }) => void) | null;
  result: unknown;
  error: Error | null;
}

class Storage {
  readonly tables = new Map<string, Table>();
  private works: Work[] = [];

  constructor(readonly browser: FakeBrowser) {}

  open() {
    const { thread } = this.browser;
    const request = {
      onupgradeneeded: null as (() => void) | null,
      onsuccess: null as (() => void) | null,
      result: {},
    };
    request.result = {
      objectStoreNames: { contains: (name: string) => this.tables.has(name) },
      // This puts an empty table in place of whatever had the name. As `onupgradeneeded` is called
      // at every open here, the caller has to ask `contains` first or lose its records.
      createObjectStore: (name: string) => this.tables.set(name, new Map()),
      transaction: (names: string | string[], mode = 'readonly') => {
        const work = new Work(this.browser, [names].flat(), mode === 'readwrite', this.tables);
        this.works.push(work);
        return work;
      },
      close: () => {},
    };
    // Sent as a later task, so the caller has time to set its handlers on the returned request.
    this.browser.send(thread, () => {
      request.onupgradeneeded?.();
      request.onsuccess?.();
    });
    return request;
  }

  get records(): Stored[] {
    return [...this.tables].flatMap(([store, table]) => [...table.keys()].map((key): Stored => [store, key]));
  }

  /** Carries on with what can go on; answers whether anything has. */
  advance(): boolean {
    let moved = false;
    const ahead: Work[] = [];
    for (const work of this.works) {
      // A transaction waits for every earlier unfinished one that it conflicts with, including
      // those that are waiting themselves. The call stands before `|| moved` so that it is made
      // even when something has moved already.
      if (!ahead.some((earlier) => earlier.excludes(work))) moved = work.advance() || moved;
      if (!work.ended) ahead.push(work);
    }
    this.works = ahead;
    return moved;
  }

  /** What only reads, or has been handed over whole, is finished without its tab. */
  takeBack(tab: Tab): void {
    for (const work of this.works) if (work.thread.tab === tab) work.leave();
    this.advance();
  }
}

/**
 * Requests are collected in `asked`, carried out by `advance` and answered by tasks in the thread.
 * The transaction completes once nothing is asked and every answer has been heard, because a
 * handler may ask for more; after `commit` it does not wait for the answers.
 */
class Work {
  oncomplete: (() => void) | null = null;
  onabort: (() => void) | null = null;
  onerror: ((event: { readonly target: Request }) => void) | null = null;
  error: Error | null = null;
  ended = false;
  committed = false;
  readonly thread: Thread;
  private readonly asked: (() => void)[] = [];
  private unheard = 0;
  private readonly undo: (() => void)[] = [];

  constructor(
    private readonly browser: FakeBrowser,
    private readonly names: readonly string[],
    private readonly writes: boolean,
    private readonly tables: ReadonlyMap<string, Table>,
  ) {
    this.thread = browser.thread;
  }

  excludes(later: Work): boolean {
    return (this.writes || later.writes) && this.names.some((name) => later.names.includes(name));
  }

  objectStore(name: string) {
    const table = this.tables.get(name) as Table;
    const keys = (range?: Range) => [...table.keys()].filter((key) => !range || range.holds(key)).sort(order);
    const set = (key: Key, value: unknown) => {
      // Remembers how to restore this one change: the old value, or no record where there was
      // none. `old` is read only when the step is undone. A value of undefined stands for
      // deletion.
      const was = table.has(key) ? () => table.set(key, old) : () => table.delete(key);
      const old = table.get(key);
      this.undo.push(was);
      if (value === undefined) table.delete(key);
      else table.set(key, value);
    };
    return {
      get: (key: Key) => this.ask(() => legible(table.get(key))),
      getAll: (range?: Range) => this.ask(() => keys(range).map((key) => legible(table.get(key)))),
      getAllKeys: (range?: Range) => this.ask(() => keys(range)),
      put: (value: unknown, key: Key) =>
        this.ask(() => {
          if (this.browser.refused(value)) throw Object.assign(new Error('Refused.'), { name: 'DataError' });
          set(key, value);
        }),
      delete: (what: Key | Range) =>
        this.ask(() => {
          for (const key of what instanceof Range ? keys(what) : [what]) {
            this.browser.onDelete(name, table.get(key));
            set(key, undefined);
          }
        }),
    };
  }

  private ask(run: () => unknown): Request {
    if (this.ended) throw new Error('TransactionInactiveError');
    const request: Request = { onsuccess: null, onerror: null, result: undefined, error: null };
    this.asked.push(() => {
      try {
        request.result = run();
      } catch (error) {
        request.error = error as Error;
      }
      this.unheard++;
      this.browser.send(this.thread, () => {
        this.unheard--;
        // After an abort the remaining answers are dropped, but a committed transaction may have
        // ended before its answers arrive, and these are still heard.
        if (this.ended && !this.committed) return;
        if (!request.error) return request.onsuccess?.();
        let heard = false;
        const stopPropagation = () => {
          heard = true;
        };
        request.onerror?.({ stopPropagation });
        // A failure goes to the request first and then to the transaction, unless the request's
        // handler stops it. Only an unreadable value ends the transaction; after a refused one the
        // other writes go through. The check of `ended` is needed because a handler may have
        // aborted already, and a second abort throws.
        if (!heard) this.onerror?.({ target: request });
        if (request.error.name === 'UnknownError' && !this.ended) this.abort();
      });
    });
    return request;
  }

  commit(): void {
    this.committed = true;
  }

  leave(): void {
    if (!this.writes) this.committed = true;
    else if (!this.committed) this.abort();
  }

  advance(): boolean {
    if (this.ended) return false;
    const asked = this.asked.splice(0);
    for (const run of asked) run();
    if (asked.length) return true;
    if (this.unheard && !this.committed) return false;
    this.ended = true;
    this.browser.send(this.thread, () => this.oncomplete?.());
    return true;
  }

  abort(): void {
    if (this.ended) throw new Error('InvalidStateError');
    this.ended = true;
    // Backwards, because a key may have changed more than once: after 1, 2, 3 the steps restore 2
    // and then 1. In the order of writing it would end at 2.
    for (const back of this.undo.reverse()) back();
    this.error = Object.assign(new Error('The transaction was aborted.'), { name: 'AbortError' });
    this.browser.send(this.thread, () => this.onabort?.());
  }
}
