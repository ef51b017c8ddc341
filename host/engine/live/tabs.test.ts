/**
 * One project and several tabs, of which one has it. The model opens, edits, leaves, wakes and closes them in any order,
 * over the real live file: what was last said to be kept is there, and what could not be is among the copies. TABS runs so
 * many orders, SEED begins with another.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeBrowser, type Stored, Tab } from '../../../tests/fake_tabs';
import { BUSY_LOCK } from '../../../vocabulary';
import { ProjectStore } from '../store/store';
import { LiveFile } from './live_file';
import { LATEST, type Place } from './saves';

/**
 * Each test puts a new browser here before it opens a tab; nothing does so ahead of the tests. The
 * tab model and the helpers below read this variable when they run, so a tab that is made first
 * would find none, or the one of the test before.
 */
let browser: FakeBrowser;
beforeEach(() => vi.spyOn(console, 'warn').mockImplementation(() => {}));
// One test replaces `navigator` with an empty object. Left there, it would take the locks from the
// tests that follow.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** A project's notes are the words of its description: each edit adds one. */
const wordsOf = (text: string): string[] => text.split(' ').filter(Boolean);
/**
 * The text `null` parses to null and gives no notes, while `{"description":"a b"}` gives `a` and
 * `b`.
 */
const notesIn = (text: string): string[] => wordsOf(JSON.parse(text)?.description ?? '');

/**
 * One tab as a test sees it: a store and its live file on the engine of a fake tab. What is done
 * to them goes through `ask`, and what became of the notes is gathered in the fields, for the
 * checks to compare with what the browser stores.
 */
class OpenTab {
  readonly tab = new Tab();
  readonly store: ProjectStore;
  readonly live: LiveFile;
  /** As the last save that was said to be done held them. */
  kept: readonly string[] = [];
  /** What stood here when another tab took the project. Then the page ends its engine, and offers to begin anew. */
  lost: readonly string[] | null = null;
  /** What stood here each time that something else took its place. */
  readonly replaced: string[][] = [];
  /** What the user has thrown away for another project: where another tab has the file, only what that one lacks. */
  readonly thrown: string[] = [];
  /**
   * What the start answered. It stays null as long as the load has not come back, which is how a
   * test sees that a tab is still waiting or was turned away.
   */
  found: { readonly source?: string; readonly recovered?: number } | null = null;
  /**
   * True just while `begin` loads its project, so that the listener can tell what the user gave up
   * from what was replaced by something else.
   */
  private beginning = false;
  stop = () => {};

  constructor(seen?: Promise<void>) {
    const { page, engine } = this.tab;
    [this.store, this.live] = browser.in(engine, () => {
      const store = new ProjectStore();
      return [store, new LiveFile(store, seen)];
    });
    // The notes are taken down before the page is told to stop the tab. Once `lost` is set, `edit`
    // and `begin` do nothing more here, even if they were asked for earlier.
    this.live.onLost = () => {
      this.lost = this.store.installed ? this.notes : [];
      browser.send(page, () => browser.stop(this.tab, 'gone'));
    };
    this.store.onChange(({ savedBefore, origin }) => {
      if (origin.kind !== 'load') return;
      const words = wordsOf(savedBefore.info?.description ?? '');
      // An owner gives up all the words of its project. A tab that does not own the file gives up
      // just those that neither the saves nor the log hold: with `n1` in a save and `n2` nowhere,
      // `n2` alone counts as thrown.
      if (!this.beginning) this.replaced.push(words);
      else this.thrown.push(...words.filter((word) => this.live.owns || !notesStored('saves', 'log').has(word)));
    });
    // The load is asked for last, when both listeners are in place, so that they hear of what it
    // brings. An empty project is begun for the answer `absent` alone: after a refusal the store
    // stays without one.
    this.ask(async () => {
      this.found = (await this.live.load()) as OpenTab['found'];
      if (this.found?.source === 'absent') this.store.loadProject('null');
    });
  }

  ask(run: () => unknown): void {
    browser.send(this.tab.engine, run);
  }

  get notes(): string[] {
    return notesIn(this.store.saveProject());
  }

  /**
   * The state is looked at when the engine gets to it, not when the test calls. The note is joined
   * to what this tab holds by then: `a` and a new `b` become the description `a b`, even if
   * another tab has written something else meanwhile.
   */
  edit(note: string): void {
    this.ask(() => {
      if (!this.store.installed || this.lost) return;
      const description = [...this.notes, note].join(' ');
      this.store.applyEdit(JSON.stringify({ op: 'setProjectDescription', description }));
    });
  }

  /** Another project comes here, which a file of the user’s may hold. */
  begin(note: string, isFiled = false): void {
    this.ask(() => {
      // Without a project, or after its loss, nothing is thrown away and nothing is loaded. The
      // flag falls right after the load, so it tells something to a listener that is called within
      // it and to no later one.
      this.beginning = this.store.installed && !this.lost;
      if (this.beginning) this.store.loadProject(JSON.stringify({ description: note }), !isFiled);
      this.beginning = false;
    });
  }

  /**
   * An edit that leaves the notes alone. The test of a loaded project that gives way relies on
   * this not counting as more done with it.
   */
  look(octave: number): void {
    this.ask(() => this.store.applyEdit(JSON.stringify({ op: 'setOctave', octave })));
  }

  save(): void {
    this.ask(async () => {
      // Taken before the save is awaited: an edit that lands while it runs has not been promised.
      // A save that fails leaves `kept` as it was.
      const { notes } = this;
      if ((await this.live.save()).ok) this.kept = notes;
    });
  }

  /** Until it stops, or its page ends. */
  play(): void {
    const plays = new Promise<void>((stopped) => {
      this.stop = stopped;
    });
    // The lock is shared, so that several tabs may play at once, and is held until `stop` settles
    // the promise. `takeProject` looks for this very name and gives up if it is still held when
    // its patience ends.
    browser.in(this.tab.page, () =>
      navigator.locks?.request(BUSY_LOCK, { mode: 'shared' }, () => plays).catch(() => {}),
    );
  }

  /** Hidden first, as a page is; a tab that crashes is not even that. */
  async end(how: 'closed' | 'crashed' | 'asleep'): Promise<void> {
    if (how !== 'crashed') {
      browser.fire(this.tab, 'pagehide');
      this.ask(() => this.live.pageHidden());
    }
    // A page that is hidden has 20 ms to put down what it holds; a crash leaves it none. A
    // sleeping tab is stopped but not gone, so `wake` can bring it back.
    await browser.pass(how === 'crashed' ? 0 : 20);
    browser.stop(this.tab, how === 'asleep' ? 'asleep' : 'gone');
  }

  wake(): void {
    this.tab.asleep = false;
    browser.fire(this.tab, 'pageshow');
  }
}

/** The notes of the model, wherever they stand in it. */
const notesAmong = (value: unknown): string[] => JSON.stringify(value ?? null).match(/\bn\d+\b/g) ?? [];
/**
 * Finds just the notes that look like `n12`, as the random orders name them. Others, such as `a`
 * or `last`, do not match and are missing from the set.
 */
const notesStored = (...stores: string[]): Set<string> =>
  new Set(
    notesAmong(browser.records.filter(([store]) => stores.includes(store)).map((record) => browser.look(record))),
  );

/**
 * Told by the text alone. A copy has a text as well and passes too, so a test that refuses these
 * values does not single out the saves.
 */
const isSave = (value: unknown): boolean => typeof (value as { readonly text?: string }).text === 'string';

/**
 * The wait is longer than the 1000 ms for which a start bears with a busy tab, so by its end the
 * new tab has the project or has been turned away, unless its engine was held up.
 */
async function opened(): Promise<OpenTab> {
  const tab = new OpenTab();
  await browser.pass(3000);
  return tab;
}

/**
 * The edit has 100 ms to land before the save is asked for. A refused save does not fail here: the
 * caller has to look at `kept`.
 */
async function edited(tab: OpenTab, note: string): Promise<void> {
  tab.edit(note);
  await browser.pass(100);
  tab.save();
  await browser.pass(500);
}

/** One tab, which keeps the project with this note. */
async function oneTab(): Promise<OpenTab> {
  browser = new FakeBrowser();
  const tab = await opened();
  await edited(tab, 'a');
  return tab;
}

/**
 * The list is read on the tab's engine and is there once the time has passed. A copy that cannot
 * be read counts as one without notes. Listing has an effect of its own: a later discard takes
 * what was listed.
 */
async function copies(tab: OpenTab): Promise<string[][]> {
  let all: string[][] = [];
  tab.ask(async () => {
    const list = await tab.live.copies.list();
    all = (await Promise.all(list.map(({ name }) => tab.live.copies.read(name)))).map((copy) =>
      notesIn(copy?.text ?? 'null'),
    );
  });
  await browser.pass(100);
  return all;
}

const discard = async (tab: OpenTab): Promise<void> => {
  tab.ask(() => tab.live.copies.discard());
  await browser.pass(100);
};

test('a copy that cannot be read any more is listed until it is discarded', async () => {
  const tab = await oneTab();
  tab.ask(() => tab.live.copies.keep({ text: '{"description":"old"}', at: 1 }, 'tab'));
  await browser.pass(100);
  const isCopy = ([store]: Stored) => store === 'copies';
  browser.spoil(browser.records.filter(isCopy)[0], null);
  const seen: unknown[] = [];
  tab.ask(async () => seen.push(...(await tab.live.copies.list())));
  await browser.pass(100);
  // Nothing of the record can be read, so its time is given as 0 and not as the 1 with which it
  // was kept.
  expect(seen).toMatchObject([{ kind: 'unread', at: 0 }]);
  await discard(tab);
  expect(browser.records.filter(isCopy)).toEqual([]);
});

test('a copy that was not listed yet outlives a discard of all copies', async () => {
  const tab = await oneTab();
  expect(await copies(tab)).toEqual([]);
  tab.ask(() => tab.live.copies.keep({ text: '{"description":"old"}', at: 1 }, 'tab'));
  // The last list was empty, so this discard has nothing to take. The call to `copies` after it
  // lists the copy, and the second discard removes it.
  await discard(tab);
  expect(await copies(tab)).toEqual([['old']]);
  await discard(tab);
  expect(await copies(tab)).toEqual([]);
});

test('a tab that is opened behind another takes the project once it is looked at', async () => {
  const front = await oneTab();
  let look = () => {};
  const behind = new OpenTab(
    new Promise((seen) => {
      look = seen;
    }),
  );
  await browser.pass(3000);
  await edited(front, 'b');
  // For 3000 ms the tab behind neither loads nor disturbs the one in front, whose save still
  // succeeds.
  expect([front.lost, front.kept, behind.found]).toEqual([null, ['a', 'b'], null]);
  look();
  await browser.pass(3000);
  expect([front.lost, behind.notes]).toEqual([
    ['a', 'b'],
    ['a', 'b'],
  ]);
});

test.each(['with locks', 'without them'])('the tab that was opened last has the project, %s', async (way) => {
  const first = await oneTab();
  if (way === 'without them') vi.stubGlobal('navigator', {});
  // The first tab was opened while there were locks. Without them a second one has to be opened,
  // so that neither of the two that compete has any.
  const before = way === 'without them' ? await opened() : first;
  before.edit('b');
  await browser.pass(10);
  const second = await opened();
  await edited(second, 'c');
  expect(second.kept).toEqual(['a', 'b', 'c']);
  // Where nothing tells it, it finds out with the first thing that it tries to write.
  if (way === 'without them') before.edit('d');
  await browser.pass(100);
  expect([before.tab.gone, second.tab.gone]).toEqual([true, false]);
  // With locks the older tab hears of its loss at once and has nothing unwritten. Without them it
  // makes the edit `d` first, the pen refuses the write, and its whole state becomes a copy.
  expect(await copies(second)).toEqual(way === 'without them' ? [['a', 'b', 'd']] : []);
});

test('a tab that plays keeps the project until somebody asks for it, also through a page that is loaded anew', async () => {
  const first = await oneTab();
  first.play();
  const second = await opened();
  expect([first.tab.gone, second.tab.gone, second.found]).toEqual([false, true, null]);
  await edited(first, 'b');
  expect(first.kept).toEqual(['a', 'b']);
  const third = new OpenTab();
  // The third tab has waited about 500 of its 1000 ms when the playing one closes and its lock
  // falls. It looks again every 50 ms, so it gets the project in time.
  await browser.pass(500);
  await first.end('closed');
  await browser.pass(2000);
  expect([third.notes, third.live.owns]).toEqual([['a', 'b'], true]);
});

test.each([
  ['from a tab that lives', 0],
  ['after a crash', 1],
])('a start that gets the project %s tells of %i recovered changes', async (way, recovered) => {
  const first = await oneTab();
  first.edit('b');
  await browser.pass(100);
  if (way === 'after a crash') await first.end('crashed');
  const next = new OpenTab();
  // Set in both cases. The 0 therefore comes from the project having been handed over by a living
  // tab, and the 1 is the row of `b`, which no save held at the crash.
  next.live.cleanEnd = false;
  await browser.pass(3000);
  expect([next.notes, next.found?.recovered]).toEqual([['a', 'b'], recovered]);
});

test('a page that sleeps loses the project to the next one, and what it could not write down is a copy', async () => {
  const first = await oneTab();
  first.edit('stray');
  // After 3 ms the change is not written yet, and the tab is stopped without being hidden first,
  // so it gets no chance to put it down. The next tab cannot know of it.
  await browser.pass(3);
  browser.stop(first.tab, 'asleep');
  const second = await opened();
  await edited(second, 'b');
  first.wake();
  await browser.pass(3000);
  await edited(second, 'c');
  expect([first.tab.gone, second.kept]).toEqual([true, ['a', 'b', 'c']]);
  expect(await copies(second)).toEqual([['a', 'stray']]);
});

test('what is done on a page is kept, however soon it is left for the next one', async () => {
  browser = new FakeBrowser();
  let shown = await opened();
  await edited(shown, 'a');
  for (const note of ['b', 'c', 'd']) {
    await shown.end('asleep');
    shown = new OpenTab();
    // No save is asked for after `a`. The later notes have 50 ms and the hiding of the page to
    // reach the storage.
    await browser.pass(400);
    shown.edit(note);
    await browser.pass(50);
  }
  await shown.end('asleep');
  expect((await opened()).notes).toEqual(['a', 'b', 'c', 'd']);
});

test.each([0, 4])('a project opened %i ms after the very first one has come is kept', async (ms) => {
  browser = new FakeBrowser();
  const first = new OpenTab();
  // Goes on in steps of 1 ms, so that the second project arrives while the first writes of the
  // start may still be under way.
  while (!first.store.installed) await browser.pass(1);
  await browser.pass(ms);
  first.ask(() => first.store.loadProject('{"description":"opened"}'));
  first.save();
  await browser.pass(100);
  expect(first.kept).toEqual(['opened']);
  await first.end('crashed');
  expect((await opened()).notes).toEqual(['opened']);
});

test('a full disk keeps no project from opening', async () => {
  browser = new FakeBrowser();
  const first = await opened();
  await edited(first, 'a');
  await first.end('closed');
  browser.refused = () => true;
  const second = await opened();
  expect(second.notes).toEqual(['a']);
  await edited(second, 'b');
  expect(second.kept).toEqual([]);
  browser.refused = () => false;
  await edited(second, 'c');
  expect(second.kept).toEqual(['a', 'b', 'c']);
  browser.refused = () => true;
  await edited(second, 'd');
  browser.refused = () => false;
  // The save of `d` was refused, and the disk takes writes again just before the end. What the
  // page does while it is hidden has to bring `d` into the storage.
  await second.end('closed');
  expect((await opened()).notes).toEqual(['a', 'b', 'c', 'd']);
});

test('what is done behind a gap in the log is logged', async () => {
  const first = await oneTab();
  for (const note of ['b', 'c']) {
    first.edit(note);
    await browser.pass(100);
  }
  // Key 0 of the log holds the pen and is no row. The last row but one is that of `b`; the row of
  // `c` stays readable behind the gap but was made on `b`, so the next start stops at `a`. If `a`
  // is held up to row 5, `d` takes row 6, and a row 7 left from `c` would be replayed on top of
  // it.
  const rows = browser.records.filter(([store, key]) => store === 'log' && key !== 0);
  browser.spoil(rows[rows.length - 2], null);
  browser.refused = isSave;
  await first.end('crashed');
  const next = await opened();
  expect(next.notes).toEqual(['a']);
  next.edit('d');
  await browser.pass(100);
  await next.end('crashed');
  expect((await opened()).notes).toEqual(['a', 'd']);
});

test('a save hands its text over once', async () => {
  const tab = await oneTab();
  const texts: string[][] = [];
  // Used to listen and not to refuse: it answers false to every value. A text that was written to
  // both places of the saves would appear twice in the list.
  browser.refused = (value) => {
    if (isSave(value)) texts.push(notesIn((value as { readonly text: string }).text));
    return false;
  };
  for (const note of ['b', 'c']) {
    tab.edit(note);
    tab.ask(() => tab.live.save(true));
    await browser.pass(500);
  }
  expect(texts).toEqual([
    ['a', 'b'],
    ['a', 'b', 'c'],
  ]);
});

test('a new project keeps its first change where its save was refused for the one before it', async () => {
  browser = new FakeBrowser();
  const tab = await opened();
  await edited(tab, 'n1');
  // Refuses just the saves that still contain `n1`, so the project that follows can be saved. `n3`
  // is never saved on request and has to survive the crash.
  browser.refused = (value) => isSave(value) && notesAmong(value).includes('n1');
  tab.begin('n2');
  tab.save();
  await browser.pass(500);
  tab.edit('n3');
  await browser.pass(100);
  await tab.end('crashed');
  expect((await opened()).notes).toEqual(['n2', 'n3']);
});

test('a loaded project that no save can take gives way to the one before, until more is done with it', async () => {
  browser = new FakeBrowser();
  let tab = await opened();
  await edited(tab, 'a');
  browser.refused = isSave;
  // In the second round `b` has been withdrawn when `c` comes, and the log holds `a` as its kept
  // project again. `c` is added as a change from `a`, so taking it back leads to `a` and not to
  // `b`. In the third round an edit makes `c` stay.
  for (const [begun, more, found] of [
    [['b'], '', ['a']],
    [['b', 'c'], '', ['a']],
    [['b', 'c'], 'more', ['c', 'more']],
  ] as const) {
    for (const note of begun) {
      tab.begin(note);
      tab.save();
      await browser.pass(500);
      tab.look(2);
    }
    if (more) await edited(tab, more);
    expect(tab.kept).not.toContain(begun[0]);
    await tab.end('closed');
    tab = await opened();
    expect(tab.notes).toEqual(found);
  }
});

test('a project that two starts broke off with is asked about, and kept where another takes its place', async () => {
  const first = await oneTab();
  await first.end('crashed');
  const counts: number[] = [];
  const restless = () => {
    const tab = new OpenTab();
    tab.live.brokenStarts = 2;
    tab.live.onStarts = (broken) => counts.push(broken);
    return tab;
  };
  const asked = restless();
  await browser.pass(3000);
  expect([asked.found, asked.store.installed, counts]).toEqual([{ ok: false, error: 'restless' }, false, []]);
  asked.ask(() => asked.live.load());
  await browser.pass(1000);
  // The second call to `load` is the user's consent: the start goes ahead and is counted as the
  // third. Beginning another project instead sets the count to 0 and leaves the old one as a copy.
  expect([asked.notes, counts]).toEqual([['a'], [3]]);
  await asked.end('crashed');

  const other = restless();
  await browser.pass(3000);
  other.ask(() => other.store.loadProject('null'));
  await browser.pass(1000);
  expect([counts, await copies(other)]).toEqual([[3, 0], [['a']]]);
  await other.end('crashed');
  expect((await opened()).notes).toEqual([]);
});

/**
 * The same seed gives the same numbers, so a failed order can be played again. The result is at
 * least 0 and less than 1, so an index made from it stays within its list.
 */
function dice(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** What is wrong after one random order, with the way there. */
async function played(seed: number): Promise<string[]> {
  const random = dice(seed);
  // The browser draws from the same sequence as the moves. One draw more or less anywhere changes
  // all that follows for that seed.
  browser = new FakeBrowser(random);
  const all: OpenTab[] = [];
  const said: string[] = [];
  const kept = new Set<string>();
  /** What stood in tabs that were left with time to put it down: it is in the project, or in a copy. */
  const left = new Set<string>();
  const among = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)];
  const open = () => all.filter(({ tab }) => !tab.gone);
  /** What files of the user’s hold. */
  const filed = new Set<string>();
  /** What only copies held that were discarded. */
  const discarded = new Set<string>();
  const discarding = new Set<OpenTab>();
  // Copies may also be deleted without the user's asking, so a deletion counts only while a
  // discard is under way. A note that the newest save or the owner still holds is not excused: it
  // has to turn up at the end.
  browser.onDelete = (store, value) => {
    if (store !== 'copies' || !open().some((one) => discarding.has(one))) return;
    const owner = open().find(({ live }) => live.owns);
    const there = notesAmong([browser.look(['saves', browser.look(['saves', LATEST]) as Place]), owner?.notes]);
    for (const note of notesAmong(value)) if (!there.includes(note)) discarded.add(note);
  };
  let notes = 0;
  // Promises are gathered here, so time in a random order should pass through this function. After
  // 400 ms the notes of an owner whose engine has been free for over 300 ms count as kept; after
  // 50 ms only those of a finished save do.
  const passing = async (ms: number) => {
    await browser.pass(ms);
    for (const one of open()) {
      for (const note of one.kept) kept.add(note);
      const { asleep, engine } = one.tab;
      // What an owner has had for a while needs no save.
      if (ms >= 300 && !asleep && engine.busyUntil < browser.now - 300 && one.live.owns) {
        for (const note of one.notes) kept.add(note);
      }
    }
  };
  const leave = async (one: OpenTab, how: 'closed' | 'asleep') => {
    // Asked before the tab ends. A busy engine cannot answer the hiding of its page, so nothing is
    // demanded for it; what a robbed tab held is checked through `lost`.
    const inTime = one.tab.engine.busyUntil <= browser.now && !one.lost;
    await one.end(how);
    if (inTime) for (const note of one.notes) left.add(note);
  };
  const moves: Readonly<Record<string, (one: OpenTab) => unknown>> = {
    edit: (one) => one.edit(`n${++notes}`),
    save: (one) => one.save(),
    look: (one) => one.look(Math.floor(random() * 8)),
    play: (one) => (random() < 0.5 ? one.play() : one.stop()),
    busy: ({ tab }) => {
      tab.engine.busyUntil = browser.now + random() * 4000;
    },
    sleep: (one) => leave(one, 'asleep'),
    close: (one) => leave(one, 'closed'),
    crash: (one) => one.end('crashed'),
    begin: (one) => one.begin(`n${++notes}`),
    beginFiled: (one) => {
      filed.add(`n${++notes}`);
      one.begin(`n${notes}`, true);
    },
    discard: (one) => {
      one.ask(async () => {
        discarding.add(one);
        await one.live.copies.discard();
        discarding.delete(one);
      });
      return browser.pass(60);
    },
    reload: async (one) => {
      await leave(one, 'closed');
      await passing(50 + random() * 1000);
      all.push(new OpenTab());
    },
  };
  // The repeated names weigh the draw: of 19 entries `edit` has five, `save` three and `look` two,
  // and each other move has one.
  const names = ['edit', 'edit', 'edit', 'edit', 'save', 'save', 'look', ...Object.keys(moves)];
  for (let step = 0; step < 24; step++) {
    const one = open().length ? among(open()) : null;
    // A tab is opened when none is left, or one time in ten while fewer than three are open. A
    // reload closes one before it opens another, so there are at most three.
    if (!one || (open().length < 3 && random() < 0.1)) {
      // No two are opened in the same moment.
      await passing(50);
      all.push(new OpenTab());
      said.push(`open ${all.length}`);
    } else if (one.tab.asleep) {
      one.wake();
      said.push(`wake ${all.indexOf(one) + 1}`);
    } else {
      const name = among(names);
      said.push(`${name} ${all.indexOf(one) + 1}`);
      await moves[name](one);
    }
    await passing(among([0, 5, 50, 400, 3000]));
  }
  // One tab is left, with nobody awake beside it: it keeps what is done there.
  let [last = new OpenTab(), ...others] = open();
  if (last.tab.asleep) last.wake();
  // A sleeping tab cannot react to being closed, so it ends as if it had crashed, and nothing more
  // is asked of it. The 12 seconds that follow outlast the longest busy spell of 4.
  for (const other of others) await (other.tab.asleep ? other.end('crashed') : leave(other, 'closed'));
  await passing(12_000);
  // It offers to go on here.
  if (last.tab.gone) last = await opened();
  last.edit('last');
  await passing(100);
  last.save();
  await passing(5000);
  const wrong = last.kept.includes('last') ? [] : ['the last tab keeps nothing'];
  await last.end('closed');
  // A fresh start, which knows only what the storage holds.
  const final = await opened();
  const aside = notesStored('copies');
  const held = new Set([...final.notes, ...aside, ...filed, ...discarded, ...all.flatMap(({ thrown }) => thrown)]);
  if (!final.notes.includes('last')) wrong.push('the last tab’s project is not there');
  // A copy will do only where another project was begun.
  const there = said.some((move) => move.startsWith('begin')) ? held : new Set(final.notes);
  for (const note of kept) if (!there.has(note)) wrong.push(`${note} was kept`);
  for (const note of [...left, ...all.flatMap(({ replaced, lost }) => [...replaced.flat(), ...(lost ?? [])])]) {
    if (!held.has(note)) wrong.push(`${note} is nowhere`);
  }
  // A copy made for a lost tab has to be worth something. One without notes, or with a single note
  // that a file of the user's holds, is reported; with a second note it is needed.
  for (const record of browser.records.filter(([store]) => store === 'copies')) {
    const { text, kind } = browser.look(record) as { readonly text: string; readonly kind: string };
    const [first = '', ...more] = notesIn(text);
    if (kind === 'tab' && !more.length && (!first || filed.has(first)))
      wrong.push(`nobody needs the copy of "${first}"`);
  }
  return wrong.length ? [`order ${seed}: ${said.join(', ')}`, ...new Set(wrong)] : [];
}

test('whatever is done in whichever tab, what was said to be kept is there', async () => {
  // With SEED at 7 and TABS at 1 just order 7 is played; without them orders 1 to 150 are.
  const first = Number(process.env.SEED ?? 1);
  for (let seed = first; seed < first + Number(process.env.TABS ?? 150); seed++) expect(await played(seed)).toEqual([]);
});
