/** What leaves the app as a file and comes back from one: projects, kits, patterns and voices. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, type OpenOptions, openApp } from '../app';
import { type Fingers, middleOf, touch } from '../touch';

/**
 * Both names are globals of the page, not of the test process. Code that uses them has to run
 * inside page.evaluate or page.waitForFunction, and values from a test reach it only as an
 * argument.
 */
declare const app: PelmatraApp;
declare const pelmatraHost: { fire(event: 'back' | 'resume'): void };

/**
 * Waits until the app has begun before fingers are attached, and hands them on with what openApp
 * returned, so a test can pick page, context, errors and fingers from one object.
 */
async function start(options: OpenOptions = {}) {
  const opened = await openApp(options);
  await begun(opened.page);
  return { ...opened, fingers: await touch(opened.page) };
}

/**
 * The fields travel as JSON text, and the promise settles when the engine calls done, so an
 * awaited edit has been answered. It goes to the engine directly, past the app's own edit path.
 */
const edit = (page: Page, fields: object) =>
  page.evaluate((text) => new Promise((done) => app.engine.applyEdit(text, done)), JSON.stringify(fields));
const rename = (page: Page, name: string) => edit(page, { op: 'setProjectName', name });
/**
 * The project comes as text and is parsed on the test's side. Without a project the result is
 * null, on which nameNow would throw.
 */
const documentNow = async (page: Page) => JSON.parse((await page.evaluate(() => app.engine.saveProject())) ?? 'null');
const nameNow = async (page: Page): Promise<string> => (await documentNow(page)).name;

/** Marks the page, so that a reload can be told. */
const mark = (page: Page) => page.evaluate(() => Object.assign(globalThis, { marked: true }));
/**
 * A reload brings a fresh global object without the mark. The mark therefore has to be set before
 * the step that reloads; without it this would pass at once on the old page.
 */
const reloaded = async (page: Page) => {
  await page.waitForFunction(() => !('marked' in globalThis));
  await begun(page);
};

async function menu(page: Page, entry: 'New' | 'Load' | 'Save') {
  await page.tap('#app-menu-btn');
  await page.tap(`.app-menu-item:has-text("${entry}")`);
}

/**
 * Ends in a child combinator, so a selector must follow. A browser that is still closing is left
 * out, which keeps its rows from being taken for those of the next one.
 */
const OPEN = '.fb-overlay:not(.fb-closing) >';
/**
 * The text is matched as a part of the row, so "Song" also fits "Song (2)". Where two files share
 * a beginning, ask for the longer name.
 */
const row = (page: Page, name: string) => page.locator(`${OPEN} .fb-panel .fb-row`, { hasText: name });
/**
 * Reads the list as it stands, without waiting. Where the list may still be changing, poll it.
 */
const rows = (page: Page) => page.locator(`${OPEN} .fb-panel .fb-name`).allTextContents();
/** Of the dialog on top. */
const press = (page: Page, label: string) => page.locator(`button.knob-dialog-btn:text-is("${label}")`).last().tap();
/**
 * Counts a browser that is still closing as open, unlike OPEN. It returns at once when there is
 * neither browser nor veil, so it says nothing about one that has yet to appear.
 */
const closed = (page: Page) => page.waitForSelector('.fb-overlay, .load-veil', { state: 'detached' });

/** Types a name into the open save browser. */
async function saveAs(page: Page, name: string) {
  // Filling replaces the whole field, the offered ending included. The tests give bare names, and
  // the ending is put back on saving: "Travels" later downloads as "Travels.pelmatra-project".
  await page.fill('.fb-name-field', name);
  await press(page, 'Save');
}

/**
 * Does not wait for the browser to close, because a question or a refusal may come first, and the
 * caller has to answer it.
 */
async function load(page: Page, fingers: Fingers, name: string) {
  await fingers.tap(row(page, name));
  await press(page, 'Load');
}

test('a project is saved, met again, kept twice and replaced', async () => {
  const { page, errors } = await start();
  // Saves once more under the taken name. The wait for the title matters: the browser has a Cancel
  // of its own, and pressing too early would hit that one instead of the question's.
  const meet = async (answer: 'Cancel' | 'Keep both' | 'Replace') => {
    await menu(page, 'Save');
    await saveAs(page, 'Song');
    await page.waitForSelector('.knob-dialog-title:text-is(\'"Song" already exists\')');
    await press(page, answer);
  };
  // The dot, the slash and the accented letter each turn into one underscore in the offered name,
  // while the blanks between them stay.
  await rename(page, 'My Song 1.2 / é');
  // The rename went straight to the engine, so the app is refreshed before the browser offers a
  // name.
  await page.evaluate(() => app._refreshed());
  await menu(page, 'Save');
  expect(await page.inputValue('.fb-name-field')).toBe('My Song 1_2 _ _.pelmatra-project');
  await page.waitForSelector('.fb-notes:has-text("Size: ")');
  // A typed name is treated differently from an offered one: the outer blanks and the slash are
  // dropped, not replaced, which leaves "Song", the name that meet then runs into.
  await saveAs(page, ' So/ng ');
  await closed(page);
  // The file is written once the browser has closed.
  await expect.poll(() => page.evaluate(() => app.engine.unsavedChanges())).toBe(false);

  // The order of the answers makes the list below telling: Keep both adds "Song (2)", Replace adds
  // no third file, and Cancel leaves the browser open to be looked at.
  await meet('Keep both');
  await closed(page);
  await meet('Replace');
  await closed(page);
  await meet('Cancel');
  // A single tap on a file takes its name.
  await row(page, 'Song (2)').tap();
  expect(await page.inputValue('.fb-name-field')).toBe('Song (2).pelmatra-project');
  expect(await rows(page)).toEqual(['Song (2)', 'Song']);
  await press(page, 'Cancel');
  await closed(page);

  // The file that one goes on with is there, and its name is still offered in plain signs.
  await rename(page, 'Song (2)');
  await page.evaluate(() => app._refreshed());
  await menu(page, 'Save');
  // Typed keys go to whatever has the focus, so the field must have it first. The typing then
  // replaces the name but not the ending, which shows that just the part before the ending was
  // selected.
  await page.waitForSelector('.fb-name-field:focus');
  expect(await page.inputValue('.fb-name-field')).toBe('Song _2_.pelmatra-project');
  await page.keyboard.type('Song 2');
  expect(await page.inputValue('.fb-name-field')).toBe('Song 2.pelmatra-project');
  expect(errors).toEqual([]);
});

test('whoever has saved nothing yet is led to what comes with the app', async () => {
  const { page, fingers } = await start();
  // Stems leave a folder behind.
  await menu(page, 'Save');
  await press(page, '+ Folder');
  await page.fill('.knob-dialog-box input', 'Stems');
  await press(page, 'Create');
  // Creating a folder also enters it, which the current crumb shows. Cancel then leaves the folder
  // in place without a file in it.
  await page.waitForSelector('.fb-crumb[aria-current]:text-is("Stems")');
  await press(page, 'Cancel');
  await closed(page);

  await menu(page, 'Load');
  await row(page, 'Stems').waitFor();
  // The folder alone does not count as something saved: the way to the supplied projects is still
  // offered, and it goes once it has been taken.
  await fingers.tap(page.locator('.fb-way'));
  await row(page, 'Slow Lanterns').waitFor();
  expect(await page.locator('.fb-way').count()).toBe(0);
  // The button that had the keys is gone, and they go on in the list.
  await page.keyboard.press('ArrowDown');
  await page.waitForSelector('.fb-cursor');
});

test('a double tap loads, from the folder that was made for it, and a deleted file is gone', async () => {
  const { page, fingers, errors } = await start();
  const where = page.locator(`${OPEN} .fb-panel :is(.fb-where, .fb-crumbs)`);
  // With void, evaluate does not wait for what the import returns. The browser it opens is worked
  // by the lines that follow, so waiting here for its end would block the test.
  const browse = () => page.evaluate(() => void app._padImport(app._trackIdAt(1)!));
  const voice = () => page.evaluate(() => app._homePad(app._trackIdAt(1))?.voiceName);
  await page.evaluate(() => void app._padExport(app._trackIdAt(0)!));
  // The second folder is made inside the first, because each turn waits until the new folder is
  // the current one. The voice thus lands in Mine/Deep.
  for (const name of ['Mine', 'Deep']) {
    await press(page, '+ Folder');
    await page.fill('.knob-dialog-box input', name);
    await press(page, 'Create');
    await page.waitForSelector(`.fb-crumb[aria-current]:text-is("${name}")`);
  }
  await saveAs(page, 'Tapped');
  // The engine writes on behind the closed browser.
  await expect.poll(() => page.evaluate(() => app.fileFolders.voice?.folder)).toBe('Mine/Deep');
  await closed(page);

  await browse();
  // The place is written twice, once as one line with spaced slashes and once as crumbs. Both must
  // name the folder the voice was saved in, though the import was opened from another track.
  await expect.poll(() => where.allTextContents()).toEqual(['This browser / Mine / Deep', 'This browser/Mine/Deep']);
  // Without waiting for the page in between: two taps stay two quick ones, however slow the machine.
  const { x, y } = await middleOf(row(page, 'Tapped'));
  // flatMap issues down, up, down, up in that order without awaiting any of them. The position is
  // measured beforehand so that nothing comes between the two taps.
  await Promise.all([1, 2].flatMap(() => [fingers.down(1, x, y), fingers.up(1)]));
  await closed(page);
  await expect.poll(voice).toBe('Tapped');

  await browse();
  await fingers.tap(row(page, 'Tapped'));
  await fingers.tap(page.locator('.fb-del'));
  await press(page, 'Delete');
  await page.waitForSelector('.fb-line');
  await page.waitForSelector('.fb-list:focus');
  // Deep has lost its one file, so there is nothing to load and the button must be off. The focus
  // has moved to the list.
  expect(await page.locator('.fb-foot .knob-dialog-ok').isDisabled()).toBe(true);
  await fingers.tap(page.locator('.fb-crumb:text-is("Mine")'));
  await expect.poll(() => rows(page)).toEqual(['Deep']);
  expect(errors).toEqual([]);
});

test('what would throw work away asks first, unless there is nothing to lose', async () => {
  const { page, fingers } = await start();
  const asked = page.locator('.knob-dialog-title:text-is("Unsaved changes")');
  const tracks = () => page.evaluate(() => app._trackCount);
  // The rename is the unsaved work that the questions below are about.
  await rename(page, 'Mine');

  await menu(page, 'New');
  await press(page, 'Cancel');
  await menu(page, 'New');
  // Back must not be fired before the question is up, or it would find nothing to dismiss. The
  // next New then shows that Back has closed the question without starting a new project.
  await asked.waitFor();
  await page.evaluate(() => pelmatraHost.fire('back'));
  await menu(page, 'New');
  await press(page, 'Save');
  // The question has gone, and the browser's own button stands in its place.
  await page.waitForSelector('.fb-name-field');
  await press(page, 'Cancel');
  await closed(page);
  // Three ways out have been tried: Cancel, Back, and Save followed by Cancel in the browser. None
  // may lose the project or leave a question standing.
  expect([await nameNow(page), await asked.count()]).toEqual(['Mine', 0]);

  await menu(page, 'New');
  await press(page, 'Save');
  await page.waitForSelector('.fb-name-field');
  await saveAs(page, 'Mine');
  // Once the file is saved, the New that was asked for goes on by itself. The empty project has no
  // tracks and nothing to undo.
  await expect.poll(tracks).toBe(0);
  expect(await page.locator('#undo-btn').isDisabled()).toBe(true);

  // Nothing has changed since, and an undone change is none.
  await page.evaluate(() => {
    app._pushUndo();
    app._emitEdit('setProjectName', { name: 'Slip' });
    app._undo();
  });
  await menu(page, 'Load');
  await page.waitForSelector('.fb-list');
  expect(await asked.count()).toBe(0);
  // What changes while one looks for the file counts as well.
  await rename(page, 'Lost');
  // Opening the browser asked nothing, since there was nothing to lose then. The rename made
  // meanwhile is noticed only when Load is pressed. Cancel here closes the browser along with the
  // question.
  await load(page, fingers, 'Mine');
  await asked.waitFor();
  await press(page, 'Cancel');
  await closed(page);
  expect(await nameNow(page)).toBe('Lost');
  await menu(page, 'New');
  await press(page, 'Discard');
  await expect.poll(() => nameNow(page)).not.toBe('Lost');
});

test('a project travels: downloaded, every trace of it deleted, uploaded, loaded, it is the same', async () => {
  const { page, context } = await start({ size: 'laptop' });
  await rename(page, 'Travels');
  await menu(page, 'Save');
  await saveAs(page, 'Travels');
  await closed(page);
  // Taken after saving, so it is the state the file holds and the one the loaded project is
  // compared with.
  const before = await documentNow(page);
  await menu(page, 'Load');
  // The wait for the download has to start before the tap, or a quick download would be missed. No
  // row is tapped first, yet it is the project just saved that comes down.
  const [download] = await Promise.all([page.waitForEvent('download'), page.tap('.fb-get')]);
  expect(download.suggestedFilename()).toBe('Travels.pelmatra-project');
  // Waits until the download has finished. The file lies outside the page's storage, so it
  // outlives the clearing below.
  const file = await download.path();

  const session = await context.newCDPSession(page);
  // The app's page is left before its storage is cleared, so that it is not running while its data
  // goes.
  await page.goto('about:blank');
  // The download has a blob: address. Cutting those five characters leaves the address inside it,
  // from which the origin to be cleared is read.
  await session.send('Storage.clearDataForOrigin', {
    origin: new URL(download.url().slice(5)).origin,
    storageTypes: 'all',
  });
  await page.goBack();
  await begun(page);
  // Proves that the clearing worked. Without this, a project restored from storage could pass for
  // the uploaded one.
  expect(await nameNow(page)).not.toBe('Travels');

  await page.evaluate(() => app._newProject());
  await menu(page, 'Load');
  // The file goes up as "Back", so its row cannot be mistaken for a remnant of "Travels".
  await page.setInputFiles('input[type=file]', {
    name: 'Back.pelmatra-project',
    mimeType: '',
    buffer: await readWhole(file),
  });
  await row(page, 'Back').waitFor();
  // Marked before Enter, which starts the load and with it the reload. One ArrowDown is enough to
  // reach the file.
  await mark(page);
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await reloaded(page);
  // Ids are never used twice, whatever a file brings.
  expect({ ...(await documentNow(page)), nextIds: null }).toEqual({ ...before, nextIds: null });
  expect(await page.evaluate(() => app.engine.unsavedChanges())).toBe(false);
});

/**
 * Declared below the test that uses it, which works because the test's callback runs after the
 * whole module has been evaluated.
 */
const readWhole = async (path: string) => (await import('node:fs/promises')).readFile(path);

test('a file that is none is refused in one sentence, and nothing has changed', async () => {
  const { page, fingers } = await start();
  const before = await documentNow(page);
  // Tag signs, a right-to-left letter and 180 more characters, ending in a blank. The list must
  // show all of it as plain text, so the last line compares it exactly.
  const name = `<b>ש<b> ${'long '.repeat(36)}`;
  await page.evaluate(() => void app._fileImport());
  await page.setInputFiles('input[type=file]', {
    name: `${name}.pelmatra-project`,
    mimeType: '',
    buffer: Buffer.from('no'),
  });
  await load(page, fingers, 'long long');
  await page.waitForSelector('.knob-dialog-title:text-is("Could not open the file")');
  expect(await documentNow(page)).toEqual(before);
  // A refused file leaves no folder remembered, although it was picked in the browser.
  expect(await page.evaluate(() => app.fileFolders)).toEqual({});
  await press(page, 'OK');
  // The refusal does not remove the file: opened again, the browser lists it first.
  await page.evaluate(() => void app._fileImport());
  await expect.poll(async () => (await rows(page))[0]).toBe(name);
});

test('while a file loads, no key and no Back reaches the app', async () => {
  const { page } = await start();
  const veil = page.locator('.load-veil');
  // The menu is opened so that Escape would have something to close if it came through the veil.
  await page.tap('#app-menu-btn');
  await page.evaluate(() => {
    // The work under the veil is a promise whose resolver is kept as the global land, so the test
    // decides when the loading ends. void lets evaluate return while it is still pending.
    void app._underLoadVeil(() => new Promise<void>((land) => Object.assign(globalThis, { land })));
  });
  expect(await veil.count()).toBe(1);
  for (const key of ['Escape', 'Space']) await page.keyboard.press(key);
  await page.evaluate(() => pelmatraHost.fire('back'));
  await veil.locator(':text-is("Loading…")').waitFor();
  // Space has not started the playing, and neither Escape nor Back has lifted the veil.
  expect([await veil.count(), await page.evaluate(() => app.playing)]).toEqual([1, false]);
  await page.evaluate(() => (globalThis as unknown as { land: () => void }).land());
  await closed(page);
  // The menu has outlasted the keys sent under the veil. The same Escape closes it now, so the
  // keys work again.
  expect(await page.locator('#app-menu').isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  expect(await page.locator('#app-menu').isVisible()).toBe(false);
});

test('a pattern comes with its kit or plays on the one that is there', async () => {
  const { page, fingers, errors } = await start();
  const kits = () => page.evaluate(() => app.kits.map(({ name }) => name));
  const shown = () => page.evaluate(() => [app._curSlot.name, app._currentKit()?.name]);
  await page.evaluate(() => void app._patternExport(app._viewPattern));
  await saveAs(page, 'Groove');
  await closed(page);
  await page.evaluate(() => app._newProject());
  await expect.poll(() => page.evaluate(() => app._trackCount)).toBe(0);
  // The name of the new project's one kit, against which the answers below are measured.
  const own = (await shown())[1];

  // Brings the saved pattern in and answers the question about its kit. press waits for the
  // button, so a missing question fails here.
  const bring = async (answer: string) => {
    await page.evaluate(() => void app._patternImport(app._viewPattern));
    await load(page, fingers, 'Groove');
    await press(page, answer);
    await closed(page);
  };
  await bring('Cancel');
  expect(await kits()).toEqual([own]);
  await bring('Current kit');
  expect(await kits()).toEqual([own]);
  // Which is the answer of Enter.
  await page.evaluate(() => void app._patternImport(app._viewPattern));
  await load(page, fingers, 'Groove');
  await page.waitForSelector('.knob-dialog-ok:text-is("With its kit")');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => app._trackCount > 1);
  expect(await kits()).toHaveLength(2);
  await page.waitForSelector('.seq-step.active, .seq-step.filled, .seq-step');
  // A single undo takes the kit that came with the pattern away again.
  await page.evaluate(() => app._undo());
  await expect.poll(kits).toEqual([own]);
  expect(errors).toEqual([]);
});

/** Two voices in files, named after their tracks, and the pattern running. */
async function openVoices() {
  const opened = await start({ size: 'landscape' });
  const { page } = opened;
  const tracks = await page.evaluate(() => [app._trackIdAt(0)!, app._trackIdAt(1)!, app._trackIdAt(2)!] as const);
  // Track 0 gets no file. It is the one voices are later tried on, so its sound has to differ from
  // the two saved ones for the tests to tell them apart.
  for (const [name, track] of [
    ['First', tracks[1]],
    ['Second', tracks[2]],
  ] as const) {
    await page.evaluate((id) => void app._padExport(id), track);
    await saveAs(page, name);
    await closed(page);
  }
  // Refreshes the app from the store before reading, as a voice being tried may not have reached
  // it yet. The settings come back as text, so two sounds can be compared with toBe.
  const sound = (at: number) =>
    page.evaluate(
      (id) =>
        new Promise<string>((done) => {
          app._refreshFromStore(() => done(JSON.stringify(app._homePad(id)?.params)));
        }),
      tracks[at],
    );
  const browse = () => page.evaluate((id) => void app._padImport(id), tracks[0]);
  await page.tap('#play-btn');
  return { ...opened, sound, browse, tracks };
}

test('voices are heard while one browses, and only Load keeps one', async () => {
  const { page, fingers, sound, browse, tracks, errors } = await openVoices();
  const [own, first, second] = [await sound(0), await sound(1), await sound(2)];
  const undoable = () => page.evaluate(() => app._snap('history')?.undoDepth);
  const before = await undoable();
  // Saving has named the voice after its file.
  expect(await page.evaluate((id) => app._homePad(id)?.voiceName, tracks[1])).toBe('First');

  await browse();
  await fingers.tap(row(page, 'First'));
  // One tap is enough to hear the voice on the track, before Load is pressed.
  await expect.poll(() => sound(0)).toBe(first);
  // The taps follow one another without waiting for the sound. Whatever order the files are read
  // in, the last one tapped must win.
  for (const name of ['Second', 'First', 'Second']) await fingers.tap(row(page, name));
  await expect.poll(() => sound(0)).toBe(second);
  await fingers.tap(page.locator('.fb-preview'));
  await press(page, 'Cancel');
  await closed(page);
  // Cancel brings the track's own sound back and leaves no step in the undo history.
  expect([await sound(0), await undoable()]).toEqual([own, before]);

  await browse();
  await load(page, fingers, 'First');
  await closed(page);
  await expect.poll(() => page.evaluate((id) => app._homePad(id)?.voiceName, tracks[0])).toBe('First');
  // Trying and keeping together make exactly one undo step, so the undo below goes straight back
  // to the sound from before the browsing.
  expect([await sound(0), await undoable()]).toEqual([first, before! + 1]);
  await page.evaluate(() => app._undo());
  await expect.poll(() => sound(0)).toBe(own);
  expect(await page.evaluate((id) => app._homePad(id)?.voiceName, tracks[0])).not.toBe('First');
  expect(errors).toEqual([]);
});

test('a voice is tried on a single step, and a file that is none never counts as loaded', async () => {
  const { page, fingers, sound, tracks, errors } = await openVoices();
  const own = await sound(0);
  const step = () => page.evaluate((id) => app._stepAt({ pattern: app._viewPattern, track: id, step: 0 }), tracks[0]);
  // The number of settings in the step's own voice, or 0 where the step has none.
  const program = async () => Object.keys((await step())?.voiceOverride?.voice.params ?? {}).length;
  const folder = () => page.evaluate(() => JSON.stringify(app.fileFolders));
  await page.evaluate(async (id) => {
    const files = globalThis.FileStorePlugin!;
    // Nine zero bytes under the ending of a voice: the browser lists the file, but it cannot be
    // read as one.
    const bad = await files.treeWriteBytes('browser', '', 'Bad.pelmatra-voice', new Uint8Array(9), '');
    if (!bad.ok) throw new Error(bad.message);
    app._takeStep(id, 0);
    app._drawStepView();
  }, tracks[0]);
  const power = page.locator('.sb-voice-override .sb-hdr-led');
  // A click toggles, so it is made only when the override is off; otherwise it would switch it
  // off.
  if (!(await power.isChecked())) await power.click();
  const before = [await program(), await folder()];
  const browse = () => page.locator('.sb-voice-override button:has-text("Load")').click();

  await browse();
  await fingers.tap(row(page, 'First'));
  await expect.poll(program).toBeGreaterThan(10);
  await fingers.tap(row(page, 'Bad'));
  await page.locator('.knob-dialog-title:text-is("Could not load the program")').waitFor();
  await page.locator('.knob-dialog-btn:text-is("OK")').last().click();
  await press(page, 'Load');
  await closed(page);
  // Load was pressed with the unreadable file picked. The step is back where it was, without the
  // settings of First that were tried before, and no folder is remembered.
  expect([await program(), await folder()]).toEqual(before);

  await browse();
  await load(page, fingers, 'Second');
  await closed(page);
  await expect.poll(program).toBeGreaterThan(10);
  // Keeping a voice on the step has left the track's own sound as it was.
  expect(await sound(0)).toBe(own);
  expect(errors).toEqual([]);
});

test('a page that is left lets go of a voice that is tried out, and whoever comes back can keep it', async () => {
  const { page, fingers, sound, browse, tracks } = await openVoices();
  const [own, first] = [await sound(0), await sound(1)];
  // The page is never really hidden: the property is overridden and the event sent by hand. It has
  // to be configurable, or the second turn could not define it again.
  const turn = (state: 'hidden' | 'visible') =>
    page.evaluate((value) => {
      Object.defineProperty(document, 'visibilityState', { value, configurable: true });
      document.dispatchEvent(new Event('visibilitychange'));
    }, state);
  await browse();
  await fingers.tap(row(page, 'First'));
  await expect.poll(() => sound(0)).toBe(first);
  await turn('hidden');
  await expect.poll(() => sound(0)).toBe(own);
  await turn('visible');
  // The row is not tapped again. The pick has outlasted the absence, and Load keeps that voice.
  await press(page, 'Load');
  await closed(page);
  await expect.poll(() => page.evaluate((id) => app._homePad(id)?.voiceName, tracks[0])).toBe('First');
  expect(await sound(0)).toBe(first);

  const kit = await page.evaluate(() => app._currentKit()!.id);
  const count = () => page.evaluate(() => app._trackCount);
  const before = await count();
  // The same for a track that is only being tried out: after hiding and coming back, Load must add
  // one track, not none and not two.
  await page.evaluate((id) => void app._addTrackFromVoice(id), kit);
  await fingers.tap(row(page, 'Second'));
  for (const state of ['hidden', 'visible'] as const) await turn(state);
  await press(page, 'Load');
  await closed(page);
  await expect.poll(count).toBe(before + 1);
});

test('the ending alone is no name for a file', async () => {
  const { page, errors } = await start();
  await menu(page, 'Save');
  // What comes under the name moves the button.
  await page.waitForSelector('.fb-notes:has-text("Size: ")');
  await saveAs(page, '.pelmatra-project');
  // The name is refused without a dialog: the browser stays open and the focus returns to the
  // field. The list at the end shows that no nameless file was written.
  await expect.poll(() => page.evaluate(() => document.activeElement?.className)).toContain('fb-name-field');
  await saveAs(page, 'Named');
  await closed(page);
  await menu(page, 'Load');
  await expect.poll(() => rows(page)).toEqual(['Named']);
  expect(errors).toEqual([]);
});

test('a file opened with the app waits for the answer about unsaved work', async () => {
  const { page } = await start();
  // Plays the part of the system handing over files. They are opened first and queued, then
  // consumePendingOpen gives out one per call and null when none is left. The resume event makes
  // the app ask for them.
  const openWith = (...names: string[]) =>
    page.evaluate(async (together) => {
      const files = globalThis.FileStorePlugin!;
      const pending: { name: string; fd: number }[] = [];
      for (const name of together) {
        const opened = await files.treeOpenReadFd('browser', '', name);
        if (!opened.ok) throw new Error(opened.message);
        pending.push({ name, fd: opened.fd });
      }
      files.consumePendingOpen = async () => ({ ok: true, file: pending.shift() ?? null });
      pelmatraHost.fire('resume');
    }, names);
  await rename(page, 'Stored');
  await menu(page, 'Save');
  await saveAs(page, 'Stored');
  await closed(page);
  await page.evaluate(() => void app._kitExport(app._currentKit()!));
  await saveAs(page, 'House');
  await closed(page);

  // What is still being typed is this project's, and unsaved.
  await page.click('.kp-edit-proj');
  await page.click('.sb-textarea');
  await page.keyboard.type('Mine');
  // The text field has not been left, so the typed word counts as unsaved only if the app takes it
  // in before deciding whether to ask. After Cancel it must still be in the description.
  await openWith('Stored.pelmatra-project');
  await press(page, 'Cancel');
  await closed(page);
  await expect.poll(() => page.evaluate(() => app.projectDescription)).toMatch(/Mine$/);

  // A kit replaces nothing, so no question comes: it lands in a further slot named after its file,
  // which becomes the current one.
  const patterns = await page.evaluate(() => app._snapMeta().slots.length);
  await openWith('House.pelmatra-kit');
  await page.waitForFunction((count) => app._snapMeta().slots.length > count, patterns);
  await expect.poll(() => page.evaluate(() => app._curSlot.name)).toBe('House');

  await rename(page, 'Edited');
  await openWith('Stored.pelmatra-project');
  await press(page, 'Cancel');
  await closed(page);
  expect(await nameNow(page)).toBe('Edited');
  // The project reloads the page, and the replaced consumePendingOpen goes with the old one. The
  // kit can only land in the loaded project if it is carried across.
  await openWith('Stored.pelmatra-project', 'House.pelmatra-kit');
  await mark(page);
  await press(page, 'Discard');
  await reloaded(page);
  expect(await nameNow(page)).toBe('Stored');
  // What came along has landed in it.
  await expect.poll(() => page.evaluate(() => app._curSlot.name)).toBe('House');
});
