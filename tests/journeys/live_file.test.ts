/** What a musician finds again: after a reload, a killed tab, a damaged or a newer file, and in another tab. */
import type { BrowserContext, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { sumOf } from '../../host/engine/live/saves';
import { begun, launch, type OpenOptions, openApp } from '../app';

declare const app: PelmatraApp;
/**
 * Put on the page by the test that kills a tab: the time of the last edit given to the engine.
 */
declare const newestEdit: () => number;
/**
 * Filled by listen, in the order in which the answers arrive. The first is what this load of the
 * page found at its start.
 */
declare const found: { ok: boolean; source?: string; recovered?: number; error?: string }[];

/**
 * The text is the project as JSON, and the sum is what sumOf makes of it. One that is changed
 * without the other no longer fits, which is how a test makes a damaged save.
 */
interface Save {
  text: string;
  sum: number;
}
/**
 * The names tell the age of a save and not the place where it lies, since the two places take
 * turns. Either may be missing.
 */
type Saves = Partial<Record<'newest' | 'previous', Save>>;

/**
 * A context has storage of its own. Pages of the same context share it, so a test that starts the
 * app again must keep to one context.
 */
const newContext = async (): Promise<BrowserContext> =>
  (await launch()).newContext({ viewport: { width: 915, height: 412 }, hasTouch: true });

/** Listens on the engine's messages for what it found of the live file. */
function listen(): void {
  // This function runs in the page before the app's scripts, so it can use nothing from the module
  // around it.
  const heard: unknown[] = [];
  Object.assign(globalThis, { found: heard });
  // Replaces the class before the app makes its worker. The subclass only adds a listener, so the
  // app still gets the messages as before.
  globalThis.Worker = class extends Worker {
    constructor(...args: ConstructorParameters<typeof Worker>) {
      super(...args);
      this.addEventListener('message', ({ data }) => {
        // Each answer is a list whose third item is the value. Messages without answers are passed
        // over.
        for (const [, , value] of data.answers ?? []) {
          // The string is tested before it is parsed. Only a start that names its source, or one
          // of the three errors, is kept, and other answers are left alone.
          if (typeof value === 'string' && /"source":|"error":"(corrupt|tooNew|restless)"/.test(value))
            heard.push(JSON.parse(value));
        }
      });
    }
  };
}

/** Opens the app and waits until the engine has said what it found. */
async function start(context: BrowserContext, options: OpenOptions = {}) {
  const opened = await openApp({ ...options, context, before: listen });
  // The name is looked up with "in" first, because reading a global that does not exist yet would
  // throw.
  await opened.page.waitForFunction(() => found.length > 0 && 'app' in globalThis && app.engine.ready);
  // The first answer is taken here, so it shows what the start found even if more arrive later.
  return { ...opened, found: await opened.page.evaluate(() => found[0]) };
}

/**
 * Resolves when the engine calls back, so an edit that was awaited has been taken in before the
 * next step.
 */
const edit = (page: Page, fields: object): Promise<unknown> =>
  page.evaluate((text) => new Promise((done) => app.engine.applyEdit(text, done)), JSON.stringify(fields));
const rename = (page: Page, name: string) => edit(page, { op: 'setProjectName', name });
/**
 * Answers whether the save went well and, if not, whether it was refused. Several tests rely on
 * that difference.
 */
const save = (page: Page) => page.evaluate(() => app.engine.persistSave(true));
const copies = (page: Page) => page.evaluate(() => app.engine.recoveryPins());
/** Null while no project is installed. */
const nameNow = async (page: Page): Promise<string | null> =>
  JSON.parse((await page.evaluate(() => app.engine.saveProject())) ?? 'null')?.name ?? null;

/** Changes the stored saves while no app runs. */
async function tamper(context: BrowserContext, change: (saves: Saves) => Saves): Promise<void> {
  // A page of the same context, so it reaches the same database as the app does.
  const page = await context.newPage();
  // A blank page has no storage.
  await page.goto(`${inject('origin')}/img/app.svg`);
  // Serves for both reading and writing. With null it only reads. With saves it puts them first,
  // and reads them back within the same transaction.
  const transact = (saves: Saves | null) =>
    page.evaluate(
      (put) =>
        new Promise<Saves>((done, failed) => {
          const opening = indexedDB.open('pelmatra');
          opening.onerror = () => failed(opening.error);
          opening.onsuccess = () => {
            const database = opening.result;
            const work = database.transaction('saves', 'readwrite');
            const store = work.objectStore('saves');
            const read: Saves = {};
            const latest = store.get('latest');
            latest.onsuccess = () => {
              const places = ['newest', 'previous'] as const;
              // The entry "latest" names the place of the newest save. If it says "previous", the
              // order is turned, and what is read as newest comes from the place called
              // "previous".
              const inOrder = latest.result === 'previous' ? places.toReversed() : places;
              places.forEach((which, n) => {
                // A save that the change leaves out, or gives as undefined, stays in the database
                // as it was.
                if (put?.[which]) store.put(put[which], inOrder[n]);
                const request = store.get(inOrder[n]);
                request.onsuccess = () => {
                  read[which] = request.result;
                };
              });
            };
            // Waits for the transaction and not just for the reads, so what was put is stored
            // before the app is started again.
            work.oncomplete = () => {
              database.close();
              done(read);
            };
          };
        }),
      saves,
    );
  // Reads, lets the caller change what was read, and writes the result.
  await transact(change(await transact(null)));
  await page.close();
}

/** As a user leaves: the page sees it. */
async function leave(page: Page): Promise<void> {
  await page.goto('about:blank');
  await page.close();
}

/**
 * The page dies at once and can save nothing on its way out, unlike with leave. The command may
 * fail along with the page, so its error is dropped and the event is awaited, which has to be
 * listened for beforehand.
 */
async function crash(context: BrowserContext, page: Page): Promise<void> {
  const session = await context.newCDPSession(page);
  const crashed = page.waitForEvent('crash');
  session.send('Page.crash').catch(() => {});
  await crashed;
}

/** A project saved as "First", then as "Second", then left. */
async function twoSaves(context: BrowserContext): Promise<void> {
  const { page } = await start(context);
  // Two saves fill both places, so a test can damage the newest and still have one behind it.
  for (const name of ['First', 'Second']) {
    await rename(page, name);
    await save(page);
  }
  await leave(page);
}

/**
 * Cuts off the end of the text and keeps the old sum. A save that is missing stays missing.
 */
const damaged = (save: Save | undefined): Save | undefined => save && { ...save, text: save.text.slice(0, -40) };

test('an edit is there after a reload 300 ms later, without a word about it', async () => {
  const { page, errors } = await start(await newContext());
  await rename(page, 'Kept');
  // No save is asked for. Within this time the edit must have been written by itself.
  await page.waitForTimeout(300);
  await page.reload();
  await page.waitForFunction(() => found.length > 0 && app.engine.ready);
  expect(await page.evaluate(() => found[0])).toMatchObject({ ok: true, source: 'current', recovered: 0 });
  expect(await nameNow(page)).toBe('Kept');
  // The keys have a track to play again.
  await page.waitForFunction(() => app.selectedPad === 0);
  // A plain reload is no accident, so nothing may be set aside as a copy.
  expect(await copies(page)).toEqual([]);
  expect(errors).toEqual([]);
});

test('what is typed when the page is left is there again', async () => {
  const { page, errors } = await start(await newContext());
  const back = async () => {
    await page.waitForFunction(() => found.length > 0 && app.engine.ready);
    await begun(page);
  };
  await page.click('.kp-edit-proj');
  // Each of the three fields is filled and then left without Enter or a click elsewhere. What was
  // typed has to be taken over by the leaving itself.
  await page.fill('.sb-textarea', 'Slower');
  await page.reload();
  await back();
  await page.click('.seq-pad-btn');
  await page.fill('#sb-title-input', 'Thud');
  // Goes away and comes back instead of reloading, which is another way to leave.
  await page.goto('about:blank');
  await page.goto(inject('origin'));
  await back();
  // The field for the repeats exists only once the song has an entry.
  await edit(page, { op: 'insertSongEntry', before: null });
  await page.evaluate(() => app._setActiveView('song'));
  await page.fill('.song-input[data-field="repeats"]', '7');
  await page.reload();
  await back();
  const { description, kits, songArrangement } = JSON.parse(
    (await page.evaluate(() => app.engine.saveProject())) ?? '',
  );
  expect(description).toBe('Slower');
  // Looks for the name anywhere in the pad, so the test does not depend on the field that holds
  // it.
  expect(JSON.stringify(kits[0].pads[0])).toContain('"Thud"');
  expect(songArrangement[0].repeats).toBe(7);
  expect(errors).toEqual([]);
});

test('a tab killed in a burst of edits loses at most 300 ms, and the start says what came back', async () => {
  const context = await newContext();
  const { page } = await start(context);
  // Puts a whole save beneath the burst. What comes after it can then be told apart as recovered.
  await save(page);
  await page.evaluate(() => {
    let newest = 0;
    setInterval(() => {
      // The name of the project is the time of its edit, so the project that is found later says
      // by itself how old it is.
      newest = Date.now();
      app.engine.applyEdit(JSON.stringify({ op: 'setProjectName', name: String(newest) }));
    }, 5);
    Object.assign(globalThis, { newestEdit: () => newest });
  });
  // A hand that never rests keeps no save from landing.
  expect(await save(page)).toMatchObject({ ok: true });
  await page.waitForTimeout(1500);
  // Read just before the crash. If this is 10000, a recovered name of 9750 passes and one of 9650
  // does not.
  const newest = await page.evaluate(() => newestEdit());
  await crash(context, page);

  const again = await start(context);
  expect(Number(await nameNow(again.page))).toBeGreaterThan(newest - 300);
  expect(again.found).toMatchObject({ ok: true, source: 'current' });
  // At least one edit came back from beyond the last save, and the start says so.
  expect(again.found.recovered).toBeGreaterThan(0);
  expect(await copies(again.page)).toHaveLength(1);
});

test('a project that breaks two starts in a row is asked about, and kept where another is begun', async () => {
  const context = await newContext();
  const { page } = await start(context);
  await rename(page, 'Heavy');
  await save(page);
  await rename(page, 'Too heavy');
  // The second name is not saved by hand. It gets only the time that an edit needs to be kept.
  await page.waitForTimeout(300);
  await leave(page);
  // Each start gets as far as an answer from the engine and is then killed, so to the next one it
  // looks as if the project had broken it.
  for (let breaks = 0; breaks < 2; breaks++) await crash(context, (await start(context)).page);

  const again = await start(context);
  await again.page.click('.knob-dialog-btn:text-is("Open it again")');
  await expect.poll(() => nameNow(again.page)).toBe('Too heavy');
  // Opening it again has not cleared the project of suspicion: after one more crash the next start
  // asks again.
  await crash(context, again.page);

  const other = await start(context);
  await other.page.click('.knob-dialog-btn:text-is("Begin another")');
  await begun(other.page);
  // The new project has an empty name. Null would mean that none is installed.
  expect(await nameNow(other.page)).toBe('');
  // Beside it there may be one of what the second start has recovered.
  const [copy] = (await copies(other.page)).filter(({ kind }) => kind !== 'recovery');
  expect(copy).toMatchObject({ kind: 'restless' });
  // The copy is brought back by its own name, through the same import that takes files.
  await other.page.evaluate((pin) => app.engine.fileImport('project', '', { pin }, false), copy.name);
  expect(await nameNow(other.page)).toBe('Too heavy');
  await leave(other.page);
  // Left in good order, it has broken nothing.
  expect(await nameNow((await start(context)).page)).toBe('Too heavy');
});

test('behind a damaged save stand the one before it and the log', async () => {
  const context = await newContext();
  await twoSaves(context);
  await tamper(context, ({ newest }) => ({ newest: damaged(newest) }));
  const { page, found } = await start(context);
  expect(found).toMatchObject({ ok: true, source: 'previous' });
  // The name that was set last is there, although the save that was newest does not read.
  expect(await nameNow(page)).toBe('Second');

  // And once more: the save that reads was not pushed out by the damaged one.
  await rename(page, 'Third');
  await save(page);
  await leave(page);
  // The newest save is damaged a second time. If the first damaged one had been moved to the place
  // behind it, neither would read now.
  await tamper(context, ({ newest }) => ({ newest: damaged(newest) }));
  const again = await start(context);
  expect(again.found).toMatchObject({ ok: true, source: 'previous' });
  expect(await nameNow(again.page)).toBe('Third');
});

test('a full disk is told once, and forgotten with the next save', async () => {
  const { page, context } = await start(await newContext());
  const session = await context.newCDPSession(page);
  // Without a size the limit is lifted again.
  const quota = (quotaSize?: number) =>
    session.send('Storage.overrideQuotaForOrigin', { origin: inject('origin'), quotaSize });
  // Renames first, so each attempt has something new to store.
  const saved = async (name: string) => {
    await rename(page, name);
    return page.evaluate(() => app._saveState());
  };
  await quota(1);
  // For up to half a minute the browser goes by the room that it last knew of.
  let lost = 0;
  // Each try uses another name, and the time allowed is longer than the half minute above. Not
  // refused means that the save was tried and failed, and not that the engine declined to write.
  await expect.poll(() => saved(`Lost ${++lost}`), { timeout: 40_000 }).toMatchObject({ ok: false, refused: false });
  expect(await saved('Also lost')).toMatchObject({ ok: false, refused: false });
  await page.waitForSelector('#save-error-badge:not(.hidden)');
  // At least two saves have failed by now, and there must still be just one message.
  expect(await page.locator('.knob-dialog-msg:has-text("The storage is full")').count()).toBe(1);
  await quota();
  // Nothing is renamed this time. What could not be stored before is stored now.
  expect(await page.evaluate(() => app._saveState())).toMatchObject({ ok: true });
  await page.waitForSelector('#save-error-badge', { state: 'hidden' });
});

test('what does not read is not written over: after a New its bytes are among the copies', async () => {
  const context = await newContext();
  await twoSaves(context);
  // With both damaged there is nothing left to fall back on, so the start has to fail.
  await tamper(context, ({ newest, previous }) => ({ newest: damaged(newest), previous: damaged(previous) }));
  const { page, found } = await start(context);
  expect(found).toMatchObject({ ok: false, error: 'corrupt' });
  // Refused, because a save now would write over bytes that might still be wanted.
  expect(await save(page)).toMatchObject({ ok: false, refused: true });
  expect(await nameNow(page)).toBeNull();
  await page.evaluate(() => app.engine.loadProject('null'));
  await rename(page, 'Anew');
  expect(await save(page)).toMatchObject({ ok: true });
  // One copy for each of the two saves that did not read.
  expect(await copies(page)).toHaveLength(2);
  await leave(page);
  const again = await start(context);
  expect(again.found).toMatchObject({ ok: true, source: 'current' });
  expect(await nameNow(again.page)).toBe('Anew');
});

test('a newer app’s save is refused, also beside an older one, and can be had back', async () => {
  const context = await newContext();
  await twoSaves(context);
  await tamper(context, ({ newest }) => {
    const text = newest!.text.replace(/"version":\d+/, '"version":9999');
    // The sum is made anew to fit the changed text. Otherwise the save would count as damaged, and
    // its version would never come into question.
    return { newest: { ...newest!, text, sum: sumOf(text) } };
  });
  const { page, found } = await start(context);
  // The older save beside it would read, but opening that one would silently take the musician
  // back.
  expect(found).toMatchObject({ ok: false, error: 'tooNew' });
  await page.evaluate(() => app.engine.loadProject('null'));
  expect(await save(page)).toMatchObject({ ok: true });
  expect(await copies(page)).toHaveLength(1);
});

/**
 * The button on the notice that a tab shows while another has the project. Its appearance tells
 * that the tab has given the project up or never got it.
 */
const elsewhere = (page: Page) => page.locator('.other-tab:has-text("Pelmatra is open in another tab") button');

test('the tab that was opened last has the project, and the other offers to go on', async () => {
  const context = await newContext();
  const first = await start(context);
  await rename(first.page, 'Mine');
  const second = await start(context);
  // The first tab was not asked to save. Its last name still arrives, and nothing had to be
  // recovered for it.
  expect([second.found, await nameNow(second.page)]).toMatchObject([{ ok: true, recovered: 0 }, 'Mine']);
  await elsewhere(first.page).waitFor();
  // Neither leads back into an app without an engine.
  for (const _ of [1, 2]) await first.page.keyboard.press('Escape');
  await rename(second.page, 'Theirs');
  await elsewhere(first.page).click();
  await elsewhere(second.page).waitFor();
  await first.page.waitForFunction(() => found.length > 0 && app.engine.ready);
  // The name given in the other tab came along when the project was taken back.
  expect(await nameNow(first.page)).toBe('Theirs');
  // Handing the project to and fro is no accident either, so no copies are made.
  expect(await copies(first.page)).toEqual([]);
  expect([...first.errors, ...second.errors]).toEqual([]);
});

test('a tab that the browser opens behind another waits until somebody looks at it', async () => {
  const context = await newContext();
  const { page, errors } = await start(context);
  await rename(page, 'In front');
  const behind = await context.newPage();
  // Set up by hand, because start waits for an answer from the engine and this tab must not get
  // one yet.
  await behind.addInitScript(listen);
  await behind.addInitScript(() =>
    Object.defineProperty(document, 'visibilityState', { value: 'hidden', configurable: true }),
  );
  await behind.goto(inject('origin'));
  // Long enough for the hidden tab to have taken the project if it were going to.
  await behind.waitForTimeout(1000);
  expect(await elsewhere(page).count()).toBe(0);
  await behind.evaluate(() => {
    // Can be defined again because the first definition was configurable. Changing the property
    // fires no event, so the event is sent by hand after it.
    Object.defineProperty(document, 'visibilityState', { value: 'visible' });
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await elsewhere(page).waitFor();
  await behind.waitForFunction(() => found.length > 0 && app.engine.ready);
  // The tab in front gave the project up in good order, with nothing to recover.
  expect(await behind.evaluate(() => found[0])).toMatchObject({ ok: true, recovered: 0 });
  expect(await nameNow(behind)).toBe('In front');
  expect(errors).toEqual([]);
});

test('a tab that plays keeps the project until somebody asks for it', async () => {
  const context = await newContext();
  const { page, errors } = await start(context);
  // A window beside it: a page that is hidden stops.
  await page.evaluate(() => {
    app.backgroundBehaviour = 'keep';
    app._play();
  });
  // Opened without start, which would wait for an engine that this tab has not been given.
  const second = await openApp({ context, before: listen });
  await elsewhere(second.page).waitFor();
  // The edit is made after the second tab has come. It can succeed only because the first still
  // has the engine.
  await rename(page, 'Played');
  await elsewhere(second.page).click();
  await elsewhere(page).waitFor();
  await second.page.waitForFunction(() => found.length > 0 && app.engine.ready);
  // The edit made while playing has gone over to the tab that asked.
  expect(await nameNow(second.page)).toBe('Played');
  expect([...errors, ...second.errors]).toEqual([]);
});
