/**
 * One device over weeks: any one record of its storage may turn unreadable at any moment. What comes back is the newest
 * state that can still be read, or a word about it; never the demo, never an empty project, and no sound is gone that
 * anything can still bring back. WEEKS runs so many, SEED begins with another.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BROKEN, FakeBrowser, type Stored, Tab } from '../../../tests/fake_tabs';
import { deskOf } from '../../../tests/fixtures/device';
import { chance } from '../../../tests/fixtures/random_edits';
import { FileStore } from '../files/file_store';
import { MemoryWriter } from '../files/memory';
import { Residency } from '../sounds/residency';
import { SoundStore } from '../sounds/sound_store';
import { withPickedSound } from '../store/parts';
import { ProjectStore } from '../store/store';
import { tidy } from './housekeeping';
import { LiveFile } from './live_file';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const DAY = 24 * 3600_000;

interface Answer {
  readonly ok: boolean;
  readonly source?: 'current' | 'previous' | 'absent';
}

/** From a start to the end of the page. */
class Sitting {
  readonly tab = new Tab();
  readonly store = new ProjectStore();
  readonly live: LiveFile;
  readonly sounds: SoundStore;
  readonly desk: ReturnType<typeof deskOf>;
  /**
   * Null until the load has answered. A restart looks at it 3000 ms after the start, and one that
   * is still null counts there as not ok.
   */
  answer: Answer | null = null;

  constructor(readonly browser: FakeBrowser) {
    const { store } = this;
    // Both are built inside the tab's engine, and the sounds take the database that the live file
    // opens, so the two share one.
    [this.live, this.sounds] = browser.in(this.tab.engine, () => {
      const live = new LiveFile(store);
      return [live, new SoundStore(live.opened)];
    });
    const renders = { ask: async () => ({}), onStart() {}, soundsKnown: async () => {} };
    const residency = new Residency(this.sounds, renders as never, { setSound() {} } as never);
    this.desk = deskOf(store, this.sounds);
    // Subscribed before the load is sent off below, so that a change which the load makes is
    // followed too.
    store.onChange(({ after }) => residency.follow(after));
    this.live.cleanEnd = false;
    this.do(async () => {
      this.answer = (await this.live.load()) as Answer;
      // The first start of a week finds empty storage and needs some project to work on. In a
      // later start the same answer is a failure, which restart reports.
      if (this.answer.source === 'absent') store.loadProject('null');
    });
  }

  /**
   * Hands the work to the tab's engine and gives back nothing to wait for: its effects come while
   * the caller lets time pass in the browser.
   */
  do(run: () => unknown): void {
    this.browser.send(this.tab.engine, run);
  }

  tidy(): void {
    this.do(async () => {
      const database = await this.live.opened;
      if (database) await tidy(database, new FileStore(database, this.desk.descriptors), this.sounds);
    });
  }
}

/**
 * The store's name is left out of it, so a record with key 0 counts in whichever store it lies.
 * Spoil passes these records over, and the pen move breaks one of them.
 */
const isPen = ([, key]: Stored) => key === 'pen' || key === 0;

/**
 * Null and a record without a string for its text both give an empty string, which the callers
 * take as nothing to garble and nothing to look for among the copies.
 */
function textIn(value: unknown): string {
  const text = (value as { readonly text?: unknown } | null | undefined)?.text;
  return typeof text === 'string' ? text : '';
}

/** The number that the newest edit has left in the project. */
const stampOf = (text: string): number => Number(JSON.parse(text)?.description ?? Number.NaN);

/** What is wrong after some weeks by chance, with the way there. */
async function lived(seed: number): Promise<string[]> {
  // The browser and the moves draw from this one sequence. A draw that is added or left out shifts
  // what comes after it, and an old seed then tells another story.
  const random = chance(seed);
  const browser = new FakeBrowser(random);
  // With four items a draw of 0.6 gives floor(2.4), the item at 2. An empty list gives undefined,
  // so a list that may be empty has to be checked first.
  const among = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)];
  const said: string[] = [];
  const wrong = new Set<string>();
  const spoilt: { readonly record: Stored; readonly value: unknown }[] = [];
  // Damage counts while the record still holds the very value that was put there. Once the engine
  // has written over it, the comparison fails and the record is taken as readable again.
  const unread = (...stores: string[]) =>
    spoilt.filter(({ record, value }) => stores.includes(record[0]) && browser.look(record) === value);
  // Hashes that may be gone without being a mistake: their record or audio was spoilt, or a file
  // was opened that reported them lost.
  const lostSounds = new Set<unknown>();
  // Written files live outside the browser's storage, so they outlast restarts and may be opened
  // many edits later.
  const files: Uint8Array<ArrayBuffer>[] = [];
  let sitting = new Sitting(browser);
  /** The newest edit that stands, the newest of this project that a save was said to hold, and how many there have been. */
  let newest = 0;
  let saved = 0;
  let edits = 0;

  /** Now and then the next thing comes while this is still being written down. */
  const act = async (run: () => unknown, ms = among([0, 1, 3, 60])) => {
    // The work itself is not awaited, just the given time, so with 0 or 1 ms the next move can
    // overtake it.
    sitting.do(run);
    await browser.pass(ms);
  };
  const stamp = () => {
    // The number goes on rising through restarts and new projects, so of two states the higher
    // number is the later edit.
    newest = ++edits;
    sitting.desk.edit('setProjectDescription', { description: String(newest) });
  };
  const tracks = () => Object.values(sitting.store.project.kits)[0].order;

  /** Mostly one at a time; now and then a power cut takes both saves. */
  const spoil = () => {
    // Damage to a save or the log has to be gone before any more is done, or restart could not
    // hold the engine to what one unreadable record allows.
    if (unread('saves', 'log').length) return;
    const store = among(['saves', 'saves', 'log', 'copies', 'sounds', 'audio']);
    const records = browser.records.filter((record) => record[0] === store && !isPen(record));
    const both = store === 'saves' && random() < 0.2;
    for (const record of both ? records : records.length ? [among(records)] : []) {
      const text = textIn(browser.look(record));
      // Cutting nine characters off the end leaves a record of the right shape whose text is
      // incomplete. Records without a text can just become null or broken.
      const garbled = text ? [{ ...(browser.look(record) as object), text: text.slice(0, -9) }] : [];
      const value = among([null, BROKEN, ...garbled]);
      browser.spoil(record, value);
      spoilt.push({ record, value });
      if (record[0] === 'sounds' || record[0] === 'audio') lostSounds.add(record[1]);
      said.push(`(${record.join(' ')} is ${value === BROKEN ? 'broken' : value ? 'garbled' : 'null'})`);
    }
  };

  const save = (verify: boolean) =>
    act(async () => {
      // Taken before the wait, since another edit may come while the save is under way, and that
      // one is not promised by its answer.
      const at = newest;
      const { ok } = await sitting.live.save(verify);
      if (!ok) wrong.add('a save failed');
      else if (verify) saved = at;
    }, 300);

  const moves: Readonly<Record<string, () => unknown>> = {
    edit: () => act(stamp),
    // Changes the project without a new number, so a restart does not notice if this edit is lost.
    look: () => act(() => sitting.desk.edit('setOctave', { octave: Math.floor(random() * 8) })),
    save: () => save(false),
    verify: () => save(true),
    spoil,
    // Whoever cannot read its pen takes it up again, also where everything has gone with it.
    pen: async () => {
      if (unread('saves', 'log').length) return;
      // Either one pen record breaks, or saves and log vanish altogether. The two rounds of edit
      // and verified save below then have to put a state back that a restart can find.
      if (random() < 0.5) browser.spoil(among(browser.records.filter(isPen)), BROKEN);
      else browser.forget('saves', 'log');
      for (const ms of [1000, 100]) {
        await act(stamp, ms);
        await save(true);
      }
    },
    hear: () =>
      act(async () => {
        const { desk, sounds, store } = sitting;
        // The edit count in hex serves as the hash: 26 becomes 1a behind 62 zeros, and the report
        // of a lost sound turns it back into 26.
        const hash = edits.toString(16).padStart(64, '0');
        // Four frames of one int16 channel take 4 * 2 = 8 bytes.
        const audio = new Blob([new Uint8Array(8)]);
        await sounds.keep({ hash, rate: 44100, channels: 1, frames: 4, format: 'int16', at: Date.now() }, audio);
        const { kitId } = store.project.patterns[0];
        desk.edit('addTrack', { kitId, name: hash, kind: 'voice', voiceType: 'poly', defaultNote: 'c4' });
        const track = store.project.kits[kitId].order.at(-1) ?? 'pad0';
        desk.edit('setKitParam', { pad: track, name: 'osc1Type', value: 'pcm' });
        store.land((project) => withPickedSound(project, track, 1, { hash, name: 'Hit' }));
        stamp();
      }),
    copy: () => act(() => sitting.desk.edit('copyTrack', { slot: slot(), pad: among(tracks()) })),
    paste: () =>
      act(() => {
        sitting.desk.edit('pasteTrackNew', { slot: slot() });
        stamp();
      }),
    undo: async () => {
      if (!tracks().length) return;
      sitting.store.checkpoint();
      await act(() => sitting.desk.edit('removeTrack', { pad: among(tracks()) }));
      await act(() => sitting.store.undo(), among([0, 40_000]));
      await act(stamp);
    },
    // What stood there before is in no save then.
    new: async () => {
      newest = ++edits;
      saved = 0;
      await act(() => sitting.store.loadProject(JSON.stringify({ description: String(newest) })));
      await save(true);
      await act(stamp);
      await save(true);
    },
    write: () =>
      act(async () => {
        const out = new MemoryWriter();
        await sitting.desk.documents.save({ kind: 'project' }, out);
        files.push(out.bytes);
      }),
    open: async () => {
      const { desk } = sitting;
      if (!files.length) return;
      // Its audio has no true hash here: what has been freed since does not come back with the file.
      const landed = ({ lost = [] }: { lost?: { hash: string }[] }) => {
        for (const { hash } of lost) lostSounds.add(hash);
      };
      await act(async () => landed(await desk.call('fileOpen', desk.open(among(files)), '')));
      await browser.pass(among([0, 40_000]));
      await act(async () => landed(await desk.call('fileOpenHeld', true)));
      await act(stamp);
      // No verified save holds the opened project yet. At 0 the comparison with what was found
      // cannot fail until a verified save sets it again.
      saved = 0;
    },
    tidy: () => act(() => sitting.tidy(), 500),
    rest: () => browser.pass(among([50, 400, 40_000])),
    days: () => browser.pass(2 * DAY),
    restart,
  };
  const slot = () => sitting.store.project.patterns[0].id;

  async function restart(): Promise<void> {
    await browser.pass(60);
    // In four of ten cases the page goes without having been told that it is hidden.
    if (random() < 0.6) {
      sitting.live.pageHidden();
      await browser.pass(20);
    }
    browser.stop(sitting.tab, 'gone');
    if (random() < 0.5) await browser.pass(2 * DAY);
    // Counted before the new start, which may write over the damaged records and so hide what it
    // had to cope with.
    const damage = [unread('saves'), unread('log')];
    sitting = new Sitting(browser);
    await browser.pass(3000);
    const { answer, store } = sitting;
    const found = stampOf(store.saveProject());
    said.push(`start: ${answer?.ok} ${answer?.source} ${found} of ${newest}, saved ${saved}`);
    if (answer?.source === 'absent') return void wrong.add('the demo stands in place of the project');
    if (answer?.ok && Number.isNaN(found)) wrong.add('an empty project stands in place of the project');
    // If 11 comes back where 12 was newest, the answer must be 'previous'. Even then the check
    // below objects if no log row was unreadable.
    if (found !== newest && answer?.ok && answer.source !== 'previous') wrong.add('an older state, and no word');
    const [saves, rows] = damage.map(({ length }) => length);
    // Two spoilt saves make 2 and excuse the engine from these promises. One bad log row may cost
    // the newest edits, but not what a verified save held.
    if (saves + rows < 2) {
      if (!answer?.ok) wrong.add('one record locks the project out');
      if (!rows && found !== newest) wrong.add('the newest state could have been read');
      if (found < saved) wrong.add('what a save holds is gone');
    }
    // What came back is the measure from here on, or each later restart would report the same loss
    // again.
    newest = found;
    saved = Math.min(saved, found);
    if (answer?.ok) return;
    // Read before the new project is saved over them. Any text that was still there must
    // afterwards stand in one of the copies.
    const texts = unread('saves').map(({ value }) => textIn(value));
    await moves.new();
    const copies = browser.records.flatMap((record) => (record[0] === 'copies' ? textIn(browser.look(record)) : []));
    if (texts.some((text) => text && !copies.includes(text))) wrong.add('a save was written over unkept');
  }

  while (!sitting.store.installed) await browser.pass(1);
  // Named again to come up more often: of 26 entries, edit, copy and tidy have three each, hear,
  // paste and spoil two.
  const names = [...Object.keys(moves), 'hear', 'copy', 'copy', 'paste', 'tidy', 'tidy', 'edit', 'edit', 'spoil'];
  for (let step = 0; step < 40 && !wrong.size; step++) {
    const name = among(names);
    said.push(name);
    await moves[name]();
    const there = new Set(browser.records.flatMap(([store, key]) => (store === 'audio' ? [key] : [])));
    for (const { hash } of sitting.store.project.samples) {
      // Checked after each step, so the report ends with the move that lost the sound.
      if (!there.has(hash) && !lostSounds.has(hash)) wrong.add(`a sound is gone: ${Number.parseInt(hash, 16)}`);
    }
  }
  return wrong.size ? [`weeks ${seed}: ${said.join(', ')}`, ...wrong] : [];
}

test('whatever one record turns unreadable, the newest state that reads comes back, or a word about it', async () => {
  const first = Number(process.env.SEED ?? 1);
  // By default seeds 1 to 150 run in turn up to the first that fails. SEED=57 with WEEKS=1 plays
  // week 57 alone.
  for (let seed = first; seed < first + Number(process.env.WEEKS ?? 150); seed++) expect(await lived(seed)).toEqual([]);
});
