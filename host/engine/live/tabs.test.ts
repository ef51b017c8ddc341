/**
 * Several tabs with one project. The model opens, edits, leaves, wakes and closes them in any order, over the real live
 * file: what was last said to be kept is there, and what could not be is among the copies. TABS runs so many orders,
 * SEED begins with another.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakeBrowser, type Stored, Tab } from '../../../tests/fake_tabs';
import { UNSAVED } from '../../../vocabulary';
import { fileOrders, ownerLeft } from '../../page/file_line';
import { ProjectStore } from '../store/store';
import { LiveFile } from './live_file';

let browser: FakeBrowser;
beforeEach(() => vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** A project's notes are the words of its description: each edit adds one. */
const wordsOf = (text: string): string[] => text.split(' ').filter(Boolean);
const notesIn = (text: string): string[] => wordsOf(JSON.parse(text)?.description ?? '');

class OpenTab {
  readonly tab = new Tab();
  readonly store: ProjectStore;
  readonly live: LiveFile;
  /** As the last save that was said to be done held them. */
  kept: readonly string[] = [];
  /** Why the last save was not done. */
  unkept = '';
  news: string[] = [];
  /** What stood here each time that something else took its place. */
  readonly replaced: string[][] = [];
  /** What the user has thrown away for another project: where another tab has the file, only what that one lacks. */
  readonly thrown: string[] = [];
  found: { readonly source?: string; readonly recovered?: number } | null = null;
  private beginning = false;

  constructor() {
    const { page, engine } = this.tab;
    const { speakFor } = browser.in(page, fileOrders) as { speakFor: (name: number) => void };
    [this.store, this.live] = browser.in(engine, () => {
      const store = new ProjectStore();
      return [store, new LiveFile(store)];
    });
    this.live.owner.hasLeft = browser.in(page, ownerLeft);
    this.live.onOwner = (name) => browser.send(page, () => speakFor(name));
    this.live.onNews = ({ taken, copied, outdated }) =>
      this.news.push(outdated ? 'outdated' : copied ? 'copied' : taken ? 'taken' : 'ours');
    this.store.onChange(({ savedBefore, origin }) => {
      if (origin.kind !== 'load') return;
      const words = wordsOf(savedBefore.info?.description ?? '');
      if (!this.beginning) this.replaced.push(words);
      else this.thrown.push(...words.filter((word) => this.live.owns || !notesStored('saves', 'log').has(word)));
    });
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

  edit(note: string): void {
    this.ask(() => {
      if (!this.store.installed) return;
      const description = [...this.notes, note].join(' ');
      this.store.applyEdit(JSON.stringify({ op: 'setProjectDescription', description }));
    });
  }

  /** From its start this tab runs a newer version of the app, whose documents no other reads. */
  update(): this {
    const { store } = this;
    this.live.owner.version = 9999;
    const { saveProject, readDocument } = store;
    store.saveProject = () => saveProject.call(store).replace(/"version":\d+/, '"version":9999');
    store.readDocument = (text) => readDocument.call(store, text.replace('"version":9999', '"version":1'));
    return this;
  }

  /** Another project comes here, which a file of the user’s may hold. */
  begin(note: string, isFiled = false): void {
    this.ask(() => {
      this.beginning = this.store.installed;
      if (this.beginning) this.store.loadProject(JSON.stringify({ description: note }), !isFiled);
      this.beginning = false;
    });
  }

  look(octave: number): void {
    this.ask(() => this.store.applyEdit(JSON.stringify({ op: 'setOctave', octave })));
  }

  save(): void {
    this.ask(async () => {
      const { notes } = this;
      const answer = await this.live.save();
      if (answer.ok) this.kept = notes;
      this.unkept = answer.ok ? '' : answer.detail;
    });
  }

  /** Hidden first, as a page is; a tab that crashes is not even that. */
  async end(how: 'closed' | 'crashed' | 'asleep'): Promise<void> {
    if (how !== 'crashed') {
      browser.fire(this.tab, 'pagehide');
      this.ask(() => this.live.pageHidden());
    }
    await browser.pass(how === 'crashed' ? 0 : 20);
    browser.stop(this.tab, how === 'asleep' ? 'asleep' : 'gone');
  }

  wake(): void {
    this.tab.asleep = false;
    browser.fire(this.tab, 'pageshow');
    this.ask(() => this.live.pageShown());
  }
}

/** The notes of the model, wherever they stand in it. */
const notesAmong = (value: unknown): string[] => JSON.stringify(value ?? null).match(/\bn\d+\b/g) ?? [];
const notesStored = (...stores: string[]): Set<string> =>
  new Set(
    notesAmong(browser.records.filter(([store]) => stores.includes(store)).map((record) => browser.look(record))),
  );

const isSave = (value: unknown): boolean => typeof (value as { readonly text?: string }).text === 'string';

async function opened(): Promise<OpenTab> {
  const tab = new OpenTab();
  await browser.pass(3000);
  return tab;
}

async function edited(tab: OpenTab, note: string): Promise<void> {
  tab.edit(note);
  await browser.pass(100);
  tab.save();
  await browser.pass(500);
}

/** One keeps the project with this note, the other is opened beside it. */
async function twoTabs(note = 'a'): Promise<[OpenTab, OpenTab]> {
  browser = new FakeBrowser();
  const first = await opened();
  await edited(first, note);
  return [first, await opened()];
}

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

test('a copy that cannot be read any more is listed until it is discarded', async () => {
  const [first, second] = await twoTabs();
  await edited(second, 'stray');
  await second.end('closed');
  const isCopy = ([store]: Stored) => store === 'copies';
  browser.spoil(browser.records.filter(isCopy)[0], null);
  const seen: unknown[] = [];
  first.ask(async () => {
    const [{ kind, at }, ...more] = await first.live.copies.list();
    seen.push(kind, at, more.length, await first.live.discardCopies(), await first.live.copies.list());
  });
  await browser.pass(100);
  expect([seen, browser.records.filter(isCopy)]).toEqual([['unread', 0, 0, 1, []], []]);
});

test('a second tab that was told it keeps nothing never replaces what the first went on with', async () => {
  const [first, second] = await twoTabs();
  await edited(second, 'stray');
  expect(second.kept).toEqual([]);
  await edited(first, 'b');

  await first.end('closed');
  const again = await opened();
  expect(again.notes).toEqual(['a', 'b']);
  await edited(again, 'c');
  expect(again.kept).toEqual(['a', 'b', 'c']);
  expect(second.notes).toEqual(['a', 'b']);
  expect(second.news).toContain('copied');
  expect(await copies(again)).toEqual([['a', 'stray']]);
});

test.each(['outlives the other', 'is closed'])('a tab that %s has its copy, though all were discarded', async (end) => {
  const [first, second] = await twoTabs();
  await edited(second, 'stray');
  first.ask(() => first.live.copies.discard());
  await browser.pass(100);
  expect(await copies(first)).toEqual([]);
  await edited(first, 'b');
  await (end === 'is closed' ? second : first).end('closed');
  expect(await copies(await opened())).toEqual([['a', 'stray']]);
});

test.each(['is open', 'sleeps'])('what stands only in a tab that %s outlives a discard of all copies', async (how) => {
  const [first, second] = await twoTabs();
  await edited(second, 'stray');
  if (how === 'sleeps') await second.end('asleep');
  first.ask(() => first.live.discardCopies());
  await browser.pass(100);
  if (how === 'sleeps') second.wake();
  await browser.pass(100);
  await second.end('crashed');
  expect(await copies(first)).toEqual([['a', 'stray']]);
});

test('a copy that was not listed yet outlives a discard of all copies', async () => {
  const [first, second] = await twoTabs();
  expect(await copies(first)).toEqual([]);
  await edited(second, 'stray');
  await second.end('closed');
  const discard = () => first.ask(() => first.live.discardCopies());
  discard();
  await browser.pass(100);
  expect(await copies(first)).toEqual([['a', 'stray']]);
  discard();
  await browser.pass(100);
  expect(await copies(first)).toEqual([]);
});

test.each(['null', '{"description":"opened"}'])('%s in a second tab, as a file holds it, is no copy', async (text) => {
  const [first, second] = await twoTabs();
  const load = async () => {
    second.ask(() => second.store.loadProject(text));
    second.save();
    await browser.pass(500);
    first.ask(() => first.live.discardCopies());
    return copies(first);
  };
  expect(await load()).toEqual([]);
  await edited(second, 'stray');
  expect(await copies(first)).toEqual([[...notesIn(text), 'stray']]);
  expect(await load()).toEqual([]);
});

test.each(['New', 'Revert to this'])('what a tab has kept outlives %s in another as a copy', async (way) => {
  const [first, second] = await twoTabs('evening');
  second.ask(async () => {
    if (way === 'New') return void second.store.loadProject('null');
    await second.live.copies.keep({ text: '{"description":"old"}', at: 1 }, 'restless', 'old');
    await second.live.importCopy('old');
  });
  await browser.pass(3000);
  await first.end('closed');
  await browser.pass(1000);
  expect(second.news).toContain('copied');
  for (const note of ['x', 'y']) await edited(second, note);
  const begun = way === 'New' ? [] : ['old'];
  expect(second.kept).toEqual([...begun, 'x', 'y']);
  expect(await copies(second)).toContainEqual(['evening']);
});

test('a tab that outlives the other goes on from what that one left', async () => {
  const [first, second] = await twoTabs();
  await edited(first, 'b');
  await first.end('closed');
  await browser.pass(300);
  await edited(second, 'c');
  expect(second.kept).toEqual(['a', 'b', 'c']);
  expect(await copies(second)).toEqual([]);
});

test('a tab that goes on with what the other has written to a file asks about no changes, until there are some', async () => {
  const [first, second] = await twoTabs();
  first.ask(() => {
    first.store.mark.stage(first.store.settled);
    first.store.projectSaveCommitted();
  });
  first.save();
  await browser.pass(500);
  await first.end('closed');
  await browser.pass(1000);
  const unsaved = () => second.store.unsavedChanges();
  expect(unsaved()).toBe(false);
  await edited(second, 'b');
  expect(unsaved()).toBe(true);
});

test('changes of a second tab are kept after all where the first has not moved on', async () => {
  const [first, second] = await twoTabs();
  await edited(second, 'b');
  first.look(2);
  await first.end('closed');
  await browser.pass(1000);
  await second.end('crashed');
  const third = await opened();
  expect(third.notes).toEqual(['a', 'b']);
});

test.each([
  ['from a tab that lives', 0],
  ['after a crash', 1],
])('a start that gets the file %s tells of %i recovered changes', async (way, recovered) => {
  const [first, second] = await twoTabs();
  first.edit('b');
  await browser.pass(100);
  await first.end('crashed');
  await browser.pass(1000);
  if (way === 'after a crash') await second.end('crashed');
  const third = new OpenTab();
  third.live.cleanEnd = false;
  await browser.pass(3000);
  expect([third.notes, third.live.owns, third.found?.recovered]).toEqual([['a', 'b'], true, recovered]);
});

test('a page that sleeps loses the file to the next one, and goes on from its newest state', async () => {
  browser = new FakeBrowser();
  const first = await opened();
  await edited(first, 'a');
  await first.end('asleep');
  const second = await opened();
  await edited(second, 'b');
  expect(second.kept).toEqual(['a', 'b']);
  // Back, and this time it is the other that sleeps.
  await second.end('asleep');
  first.wake();
  await browser.pass(3000);
  await edited(first, 'c');
  expect(first.kept).toEqual(['a', 'b', 'c']);
});

test('a page that is shown again, and so begins anew, says nothing about a file that is another tab’s by now', () => {
  browser = new FakeBrowser();
  const [first, second] = [new Tab(), new Tab()].map((tab) => {
    const { speakFor } = browser.in(tab.page, fileOrders) as { speakFor: (name: number) => void };
    return { tab, own: () => browser.in(tab.page, () => speakFor(1)) };
  });
  first.own();
  browser.fire(first.tab, 'pagehide');
  expect(ownerLeft()).toBe(true);
  second.own();
  for (const event of ['pageshow', 'pagehide']) browser.fire(first.tab, event);
  expect(ownerLeft()).toBe(false);
});

test('what is done on a page is kept, however soon it is left for the next one', async () => {
  browser = new FakeBrowser();
  let shown = await opened();
  await edited(shown, 'a');
  for (const note of ['b', 'c', 'd']) {
    await shown.end('asleep');
    shown = new OpenTab();
    await browser.pass(400);
    shown.edit(note);
    await browser.pass(50);
  }
  await shown.end('asleep');
  expect((await opened()).notes).toEqual(['a', 'b', 'c', 'd']);
});

test('an owner that computes for seconds, or whose page does, keeps the file', async () => {
  browser = new FakeBrowser();
  const first = await opened();
  await edited(first, 'a');
  for (const thread of [first.tab.engine, first.tab.page]) {
    thread.busyUntil = browser.now + 20_000;
    const second = await opened();
    await edited(second, 'stray');
    expect(second.kept).toEqual([]);
    await browser.pass(20_000);
    await edited(first, 'b');
    expect(first.kept).toContain('b');
    await second.end('closed');
  }
});

test.each(['is there', 'sleeps'])(
  'a tab that %s while a newer app goes on with the project keeps its hands off',
  async (how) => {
    browser = new FakeBrowser();
    const before = await opened();
    await edited(before, 'a');
    const first = await opened();
    await before.end('closed');
    await browser.pass(1000);
    if (how === 'sleeps') await first.end('asleep');
    const newer = new OpenTab().update();
    await browser.pass(3000);
    await edited(newer, 'newer');
    expect(newer.kept).toEqual(['a', 'newer']);
    await newer.end('closed');
    if (how === 'sleeps') first.wake();
    await browser.pass(3000);
    expect(first.news.at(-1)).toBe('outdated');
    for (const note of ['b', 'c']) await edited(first, note);
    expect(first.kept).toEqual([]);

    const again = new OpenTab().update();
    await browser.pass(3000);
    await edited(again, 'on');
    expect(again.kept).toEqual(['a', 'newer', 'on']);
    expect(await copies(again)).toEqual([['a', 'b', 'c']]);
  },
);

test.each([
  ['the same app', UNSAVED.elsewhere],
  ['a newer one', UNSAVED.outdated],
])('beside a tab with %s a save says what will help', async (app, why) => {
  browser = new FakeBrowser();
  const old = await opened();
  await edited(old, 'a');
  await old.end('closed');
  const owner = new OpenTab();
  if (app === 'a newer one') owner.update();
  await browser.pass(3000);
  const second = await opened();
  await edited(owner, 'b');
  await edited(second, 'stray');
  expect([owner.kept, second.unkept]).toEqual([['a', 'b'], why]);
});

test.each([0, 4])('a project opened %i ms after the very first one has come is kept', async (ms) => {
  browser = new FakeBrowser();
  const first = new OpenTab();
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
  await second.end('closed');
  expect((await opened()).notes).toEqual(['a', 'b', 'c', 'd']);
});

test('a tab that could not take the file on a full disk goes on from its newest state once there is room', async () => {
  const [first, second] = await twoTabs();
  await edited(first, 'b');
  browser.refused = () => true;
  await first.end('crashed');
  await browser.pass(100_000);
  expect(second.notes).toEqual(['a']);
  browser.refused = () => false;
  await browser.pass(31_000);
  expect([second.notes, second.live.owns]).toEqual([['a', 'b'], true]);
});

test.each(['was there', 'starts'])('what a tab that %s does behind a gap in the log is logged', async (how) => {
  browser = new FakeBrowser();
  const first = await opened();
  await edited(first, 'a');
  for (const note of ['b', 'c']) {
    first.edit(note);
    await browser.pass(100);
  }
  const rows = browser.records.filter(([store, key]) => store === 'log' && key !== 0);
  browser.spoil(rows[rows.length - 2], null);
  browser.refused = isSave;
  if (how === 'starts') await first.end('crashed');
  const next = await opened();
  expect(next.notes).toEqual(['a']);
  if (how === 'was there') await first.end('crashed');
  await browser.pass(3000);
  next.edit('d');
  await browser.pass(100);
  await next.end('crashed');
  expect((await opened()).notes).toEqual(['a', 'd']);
});

test('a new project keeps its first change where its save was refused for the one before it', async () => {
  browser = new FakeBrowser();
  const tab = await opened();
  await edited(tab, 'n1');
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

test('a project that breaks its starts is put aside, the empty one in its place never', async () => {
  browser = new FakeBrowser();
  let tab = await opened();
  await edited(tab, 'a');
  for (let start = 0; start < 3; start++) {
    await tab.end('crashed');
    tab = new OpenTab();
    tab.live.brokenStarts = 2;
    await browser.pass(3000);
    expect([tab.notes, await copies(tab)]).toEqual([[], [['a']]]);
  }
});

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
  browser.onDelete = (store, value) => {
    if (store !== 'copies' || !open().some((one) => discarding.has(one))) return;
    const owner = open().find(({ live }) => live.owns);
    const there = notesAmong([browser.look(['saves', 'newest']), owner?.notes]);
    for (const note of notesAmong(value)) if (!there.includes(note)) discarded.add(note);
  };
  let notes = 0;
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
    const inTime = one.tab.engine.busyUntil <= browser.now;
    await one.end(how);
    if (inTime) for (const note of one.notes) left.add(note);
  };
  const moves: Readonly<Record<string, (one: OpenTab) => unknown>> = {
    edit: (one) => one.edit(`n${++notes}`),
    save: (one) => one.save(),
    look: (one) => one.look(Math.floor(random() * 8)),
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
        await one.live.discardCopies();
        discarding.delete(one);
      });
      return browser.pass(60);
    },
    reload: async (one) => {
      await leave(one, 'closed');
      await passing(random() * 1000);
      all.push(new OpenTab());
    },
  };
  const names = ['edit', 'edit', 'edit', 'edit', 'save', 'save', 'look', ...Object.keys(moves)];
  for (let step = 0; step < 24; step++) {
    const one = open().length ? among(open()) : null;
    if (!one || (open().length < 3 && random() < 0.1)) {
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
  const [last = new OpenTab(), ...others] = open();
  if (last.tab.asleep) last.wake();
  for (const other of others) await (other.tab.asleep ? other.end('crashed') : leave(other, 'closed'));
  await passing(12_000);
  last.edit('last');
  await passing(100);
  last.save();
  await passing(5000);
  const wrong = last.kept.includes('last') ? [] : ['the last tab keeps nothing'];
  await last.end('closed');
  const final = await opened();
  const aside = notesStored('copies');
  const held = new Set([...final.notes, ...aside, ...filed, ...discarded, ...all.flatMap(({ thrown }) => thrown)]);
  if (!final.notes.includes('last')) wrong.push('the last tab’s project is not there');
  // A copy will do only where another project was begun.
  const there = said.some((move) => move.startsWith('begin')) ? held : new Set(final.notes);
  for (const note of kept) if (!there.has(note)) wrong.push(`${note} was kept`);
  for (const note of [...left, ...all.flatMap(({ replaced }) => replaced.flat())]) {
    if (!held.has(note)) wrong.push(`${note} is nowhere`);
  }
  for (const record of browser.records.filter(([store]) => store === 'copies')) {
    const { text, kind } = browser.look(record) as { readonly text: string; readonly kind: string };
    const [first = '', ...more] = notesIn(text);
    if (kind === 'tab' && !more.length && (!first || filed.has(first)))
      wrong.push(`nobody needs the copy of "${first}"`);
  }
  return wrong.length ? [`order ${seed}: ${said.join(', ')}`, ...new Set(wrong)] : [];
}

test('whatever is done in whichever tab, what was said to be kept is there', async () => {
  const first = Number(process.env.SEED ?? 1);
  for (let seed = first; seed < first + Number(process.env.TABS ?? 150); seed++) expect(await played(seed)).toEqual([]);
});
