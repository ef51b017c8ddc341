/** What a musician finds again: after a reload, a killed tab, a damaged or a newer file, and with two tabs open. */
import type { BrowserContext, Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { sumOf } from '../../host/engine/live/saves';
import { AIM_MS } from '../aim';
import { begun, launch, type OpenOptions, openApp } from '../app';

declare const app: PelmatraApp;
declare const newestEdit: () => number;
declare const found: { ok: boolean; source?: string; recovered?: number; error?: string }[];

interface Save {
  text: string;
  sum: number;
}
type Saves = Partial<Record<'newest' | 'previous', Save>>;

const newContext = async (): Promise<BrowserContext> =>
  (await launch()).newContext({ viewport: { width: 915, height: 412 }, hasTouch: true });

/** Listens on the engine's messages for what it found of the live file. */
function listen(): void {
  const heard: unknown[] = [];
  Object.assign(globalThis, { found: heard });
  globalThis.Worker = class extends Worker {
    constructor(...args: ConstructorParameters<typeof Worker>) {
      super(...args);
      this.addEventListener('message', ({ data }) => {
        for (const [, , value] of data.answers ?? []) {
          if (typeof value === 'string' && /"source":|"error":"(corrupt|tooNew)"/.test(value))
            heard.push(JSON.parse(value));
        }
      });
    }
  };
}

/** Opens the app and waits until the engine has said what it found. */
async function start(context: BrowserContext, options: OpenOptions = {}) {
  const opened = await openApp({ ...options, context, before: listen });
  await opened.page.waitForFunction(() => found.length > 0 && 'app' in globalThis && app.engine.ready);
  return { ...opened, found: await opened.page.evaluate(() => found[0]) };
}

const edit = (page: Page, fields: object): Promise<unknown> =>
  page.evaluate((text) => new Promise((done) => app.engine.applyEdit(text, done)), JSON.stringify(fields));
const rename = (page: Page, name: string) => edit(page, { op: 'setProjectName', name });
const save = (page: Page) => page.evaluate(() => app.engine.persistSave(true));
const copies = (page: Page) => page.evaluate(() => app.engine.recoveryPins());
/** Null while no project is installed. */
const nameNow = async (page: Page): Promise<string | null> =>
  JSON.parse((await page.evaluate(() => app.engine.saveProject())) ?? 'null')?.name ?? null;

/** Changes the stored saves while no app runs. */
async function tamper(context: BrowserContext, change: (saves: Saves) => Saves): Promise<void> {
  const page = await context.newPage();
  // A blank page has no storage.
  await page.goto(`${inject('origin')}/img/app.svg`);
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
            for (const key of ['newest', 'previous'] as const) {
              if (put?.[key]) store.put(put[key], key);
              const request = store.get(key);
              request.onsuccess = () => {
                read[key] = request.result;
              };
            }
            work.oncomplete = () => {
              database.close();
              done(read);
            };
          };
        }),
      saves,
    );
  await transact(change(await transact(null)));
  await page.close();
}

/** As a user leaves: the page sees it. */
async function leave(page: Page): Promise<void> {
  await page.goto('about:blank');
  await page.close();
}

async function crash(context: BrowserContext, page: Page): Promise<void> {
  const session = await context.newCDPSession(page);
  const crashed = page.waitForEvent('crash');
  session.send('Page.crash').catch(() => {});
  await crashed;
}

/** A project saved as "First", then as "Second", then left. */
async function twoSaves(context: BrowserContext): Promise<void> {
  const { page } = await start(context);
  for (const name of ['First', 'Second']) {
    await rename(page, name);
    await save(page);
  }
  await leave(page);
}

const damaged = (save: Save | undefined): Save | undefined => save && { ...save, text: save.text.slice(0, -40) };

test('an edit is there after a reload 300 ms later, without a word about it', async () => {
  const { page, errors } = await start(await newContext());
  await rename(page, 'Kept');
  await page.waitForTimeout(300);
  await page.reload();
  await page.waitForFunction(() => found.length > 0 && app.engine.ready);
  expect(await page.evaluate(() => found[0])).toMatchObject({ ok: true, source: 'current', recovered: 0 });
  expect(await nameNow(page)).toBe('Kept');
  // The keys have a track to play again.
  await page.waitForFunction(() => app.selectedPad === 0);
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
  await page.fill('.sb-textarea', 'Slower');
  await page.reload();
  await back();
  await page.click('.seq-pad-btn');
  // Nobody looks, types and has left in the same moment.
  await page.waitForTimeout(AIM_MS);
  await page.fill('#sb-title-input', 'Thud');
  await page.waitForTimeout(AIM_MS);
  await page.goto('about:blank');
  await page.goto(inject('origin'));
  await back();
  await edit(page, { op: 'insertSongEntry', before: null });
  await page.evaluate(() => app._setActiveView('song'));
  await page.fill('.song-input[data-field="repeats"]', '7');
  await page.reload();
  await back();
  const { description, kits, songArrangement } = JSON.parse(
    (await page.evaluate(() => app.engine.saveProject())) ?? '',
  );
  expect(description).toBe('Slower');
  expect(JSON.stringify(kits[0].pads[0])).toContain('"Thud"');
  expect(songArrangement[0].repeats).toBe(7);
  expect(errors).toEqual([]);
});

test('a tab killed in a burst of edits loses at most 300 ms, and the start says what came back', async () => {
  const context = await newContext();
  const { page } = await start(context);
  await save(page);
  await page.evaluate(() => {
    let newest = 0;
    setInterval(() => {
      newest = Date.now();
      app.engine.applyEdit(JSON.stringify({ op: 'setProjectName', name: String(newest) }));
    }, 5);
    Object.assign(globalThis, { newestEdit: () => newest });
  });
  // A hand that never rests keeps no save from landing.
  expect(await save(page)).toMatchObject({ ok: true });
  await page.waitForTimeout(1500);
  const newest = await page.evaluate(() => newestEdit());
  await crash(context, page);

  const again = await start(context);
  expect(Number(await nameNow(again.page))).toBeGreaterThan(newest - 300);
  expect(again.found).toMatchObject({ ok: true, source: 'current' });
  expect(again.found.recovered).toBeGreaterThan(0);
  expect(await copies(again.page)).toHaveLength(1);
});

test('a project that breaks two starts in a row is put aside, and can be had back', async () => {
  const context = await newContext();
  const { page } = await start(context);
  await rename(page, 'Heavy');
  await save(page);
  await rename(page, 'Too heavy');
  await page.waitForTimeout(300);
  await leave(page);
  for (let breaks = 0; breaks < 2; breaks++) await crash(context, (await start(context)).page);

  const again = await start(context);
  expect(again.found).toMatchObject({ ok: true, aside: true });
  await again.page.waitForSelector('.knob-dialog-title:has-text("Your project was put aside")');
  await again.page.click('.knob-dialog-ok');
  expect(await nameNow(again.page)).toBe('');
  // Beside it there may be one of what the second start has recovered.
  const [copy] = (await copies(again.page)).filter(({ kind }) => kind !== 'recovery');
  expect(copy).toMatchObject({ kind: 'restless' });
  await again.page.evaluate((pin) => app.engine.fileImport('project', '', { pin }, false), copy.name);
  expect(await nameNow(again.page)).toBe('Too heavy');
  await leave(again.page);
  // Left in good order, it has broken nothing.
  expect(await nameNow((await start(context)).page)).toBe('Too heavy');
});

test('behind a damaged save stand the one before it and the log', async () => {
  const context = await newContext();
  await twoSaves(context);
  await tamper(context, ({ newest }) => ({ newest: damaged(newest) }));
  const { page, found } = await start(context);
  expect(found).toMatchObject({ ok: true, source: 'previous' });
  expect(await nameNow(page)).toBe('Second');

  // And once more: the save that reads was not pushed out by the damaged one.
  await rename(page, 'Third');
  await save(page);
  await leave(page);
  await tamper(context, ({ newest }) => ({ newest: damaged(newest) }));
  const again = await start(context);
  expect(again.found).toMatchObject({ ok: true, source: 'previous' });
  expect(await nameNow(again.page)).toBe('Third');
});

test('a full disk is told once, and forgotten with the next save', async () => {
  const { page, context } = await start(await newContext());
  const session = await context.newCDPSession(page);
  const quota = (quotaSize?: number) =>
    session.send('Storage.overrideQuotaForOrigin', { origin: inject('origin'), quotaSize });
  const saved = async (name: string) => {
    await rename(page, name);
    return page.evaluate(() => app._saveState());
  };
  await quota(1);
  // For up to half a minute the browser goes by the room that it last knew of.
  let lost = 0;
  await expect.poll(() => saved(`Lost ${++lost}`), { timeout: 40_000 }).toMatchObject({ ok: false, refused: false });
  expect(await saved('Also lost')).toMatchObject({ ok: false, refused: false });
  await page.waitForSelector('#save-error-badge:not(.hidden)');
  expect(await page.locator('.knob-dialog-msg:has-text("The storage is full")').count()).toBe(1);
  await quota();
  expect(await page.evaluate(() => app._saveState())).toMatchObject({ ok: true });
  await page.waitForSelector('#save-error-badge', { state: 'hidden' });
});

test('what does not read is not written over: after a New its bytes are among the copies', async () => {
  const context = await newContext();
  await twoSaves(context);
  await tamper(context, ({ newest, previous }) => ({ newest: damaged(newest), previous: damaged(previous) }));
  const { page, found } = await start(context);
  expect(found).toMatchObject({ ok: false, error: 'corrupt' });
  expect(await save(page)).toMatchObject({ ok: false, refused: true });
  expect(await nameNow(page)).toBeNull();
  await page.evaluate(() => app.engine.loadProject('null'));
  await rename(page, 'Anew');
  expect(await save(page)).toMatchObject({ ok: true });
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
    return { newest: { ...newest!, text, sum: sumOf(text) } };
  });
  const { page, found } = await start(context);
  expect(found).toMatchObject({ ok: false, error: 'tooNew' });
  await page.evaluate(() => app.engine.loadProject('null'));
  expect(await save(page)).toMatchObject({ ok: true });
  expect(await copies(page)).toHaveLength(1);
});

test('a second tab opens the project, says that it keeps nothing, and writes nothing', async () => {
  const context = await newContext();
  const first = await start(context);
  await rename(first.page, 'Mine');
  await save(first.page);
  const second = await start(context);
  expect(second.found).toMatchObject({ ok: true, recovered: 0 });
  expect(await nameNow(second.page)).toBe('Mine');
  await rename(second.page, 'Theirs');
  expect(await save(second.page)).toEqual({
    ok: false,
    refused: false,
    detail: 'The project is open in another tab.',
  });
  await second.page.evaluate(() => app._scheduleSave());
  await second.page.waitForSelector('#save-error-badge:not(.hidden)');
  await second.page.waitForSelector('.knob-dialog-msg:has-text("open in another tab")');
  await leave(second.page);
  await first.page.reload();
  await first.page.waitForFunction(() => found.length > 0 && app.engine.ready);
  expect(await nameNow(first.page)).toBe('Mine');
});

test('whoever types is told only afterwards that nothing is kept', async () => {
  const context = await newContext();
  await start(context);
  const { page } = await start(context);
  await page.click('.kp-edit-proj');
  await page.fill('.sb-textarea', 'One.');
  await rename(page, 'Stray');
  await page.evaluate(() => app._scheduleSave());
  await page.waitForSelector('#save-error-badge:not(.hidden)');
  await page.keyboard.type(' Two.', { delay: 50 });
  expect(await page.inputValue('.sb-textarea')).toBe('One. Two.');
  await page.locator('.sb-textarea').blur();
  await page.waitForSelector('.knob-dialog-title:has-text("not being saved")');
});

test('the newest state wins over a tab that could not keep its changes, and those are a copy', async () => {
  const context = await newContext();
  const first = await start(context);
  await rename(first.page, 'Begun');
  await save(first.page);
  const second = await start(context);
  await rename(second.page, 'Stray');
  expect(await save(second.page)).toMatchObject({ ok: false });

  // Go on over there, as it says, and reload.
  await rename(first.page, 'Gone on');
  await first.page.reload();
  await first.page.waitForFunction(() => found.length > 0 && app.engine.ready);
  expect(await nameNow(first.page)).toBe('Gone on');
  await rename(first.page, 'Further');
  expect(await save(first.page)).toEqual({ ok: true });

  await second.page.waitForSelector('.knob-dialog-title:has-text("has changed in another tab")');
  await second.page.click('.knob-dialog-ok');
  expect(await nameNow(second.page)).toBe('Gone on');
  expect(await copies(second.page)).toMatchObject([{ kind: 'tab' }]);

  // What stays open goes on from what the other has left, and an answer about what stood there before counts no more.
  const asked = second.page.locator('.knob-dialog-title:text-is("Unsaved changes")');
  await second.page.evaluate(() => void app._confirmIfUnsaved(() => app._newProject()));
  await asked.waitFor();
  await leave(first.page);
  await expect.poll(() => nameNow(second.page)).toBe('Further');
  for (const answer of ['Discard', 'Cancel']) await second.page.click(`.knob-dialog-btn:text-is("${answer}")`);
  await asked.waitFor({ state: 'detached' });
  expect(await nameNow(second.page)).toBe('Further');
  await rename(second.page, 'To the end');
  expect(await save(second.page)).toEqual({ ok: true });
  await second.page.reload();
  await second.page.waitForFunction(() => found.length > 0 && app.engine.ready);
  expect(await nameNow(second.page)).toBe('To the end');
  expect([...first.errors, ...second.errors]).toEqual([]);
});

test('what is typed and turned while another tab’s project comes stays out of it', async () => {
  const context = await newContext();
  const first = await start(context);
  await rename(first.page, 'Begun');
  await save(first.page);
  const { page, errors } = await start(context);
  await page.click('.kp-edit-proj');
  await page.focus('.sb-textarea');
  await edit(first.page, { op: 'setProjectDescription', description: 'Written over there' });
  await rename(first.page, 'Gone on');
  // A page so busy that it hears late of everything.
  await page.evaluate(() => {
    const field = document.querySelector<HTMLTextAreaElement>('.sb-textarea')!;
    const hands = setInterval(() => {
      for (const end = performance.now() + 40; performance.now() < end; );
      field.value += 'x';
      field.dispatchEvent(new Event('input', { bubbles: true }));
      app.engine.applyEdit(JSON.stringify({ op: 'setProjectName', name: 'Late' }), () => {});
    });
    const follow = app._followLiveFile;
    app._followLiveFile = (news) => {
      clearInterval(hands);
      follow.call(app, news);
    };
  });
  await page.waitForTimeout(700);
  await leave(first.page);
  await page.waitForSelector('.knob-dialog-title:has-text("has changed in another tab")');
  expect(await page.evaluate(() => [app.projectName, app.projectDescription])).toEqual([
    'Gone on',
    'Written over there',
  ]);
  expect(await nameNow(page)).toBe('Gone on');
  expect(await page.inputValue('.sb-textarea')).toBe('Written over there');
  expect(errors).toEqual([]);
});
