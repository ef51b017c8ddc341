/** Rolls that are heard at once, walked through, kept or called off, also when the answer is late or the page is hidden. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, openApp } from '../app';
import { touch } from '../touch';

/**
 * The callbacks given to page.evaluate run in the browser, where this global exists. In the test
 * process it is only a type, so it can't be used outside them.
 */
declare const app: PelmatraApp;

async function openDemo() {
  const opened = await openApp({ size: 'landscape' });
  await begun(opened.page);
  return { ...opened, fingers: await touch(opened.page) };
}

/** The dialog on the bass, whose steps and sound both roll. */
async function openRolls(page: Page, what: 'Steps' | 'Sound'): Promise<void> {
  // The callback runs in the page and can't see what, so it is handed over as an argument. The
  // void lets evaluate return without waiting for the dialog's promise; the wait for .rnd-rolls
  // tells when it is open.
  await page.evaluate((kind) => {
    const bass = app._trackIdAt(6)!;
    if (kind === 'Steps') void app._randomizeStepsDialog(app._viewPattern!, bass);
    else void app._randomizeSoundDialog(bass);
  }, what);
  await page.waitForSelector('.rnd-rolls');
}

/**
 * Steps and sound are turned into strings, so that two states compare by content. Note ids are
 * left out: the same notes under new ids count as unchanged. The refresh comes first, or the
 * reading could lag behind the last edit.
 */
const state = (page: Page) =>
  page.evaluate(async () => {
    await app._refreshed();
    const track = app._curSlot.tracks[6].pattern.steps;
    return {
      steps: JSON.stringify(track.map(({ notes }) => notes.map(({ id, ...note }) => note))),
      sound: JSON.stringify(app._snapPad(6)),
      undo: app._snap('history')?.undoDepth ?? 0,
    };
  });
const stands = (page: Page, text: string) =>
  page.waitForFunction((wanted) => document.querySelector('.rnd-status')?.textContent === wanted, text);
/** Buttons pressed within one turn: no answer comes in between. */
const pressAtOnce = (page: Page, ...labels: string[]) =>
  page.evaluate((wanted) => {
    // The buttons are collected before the first click and matched by their whole text. A label
    // without a button is passed over silently.
    const buttons = [...document.querySelectorAll<HTMLElement>('.rnd-box button')];
    for (const label of wanted) buttons.find(({ textContent }) => textContent === label)?.click();
  }, labels);
const setHidden = (page: Page, hidden: boolean) =>
  page.evaluate((is) => {
    // The property stays configurable because a test hides the page and then shows it again; a
    // second defineProperty would otherwise throw.
    Object.defineProperty(document, 'visibilityState', { configurable: true, get: () => (is ? 'hidden' : 'visible') });
    document.dispatchEvent(new Event('visibilitychange'));
  }, hidden);

test('steps are rolled, walked through and kept as one undo entry', async () => {
  const { page, errors, fingers } = await openDemo();
  await page.evaluate(() => app._selectPad(app._trackIdAt(6)!));
  const before = await state(page);
  await fingers.tap(page.locator('.sb-tab-more').first());
  await page.tap('.sel-dialog-opt:has-text("Randomize…")');
  await page.waitForSelector('.rnd-rolls');
  const rolled: string[] = [];
  for (const position of ['1 / 1', '2 / 2', '3 / 3']) {
    await page.tap('.rnd-roll');
    // The position is awaited before the steps are read, since the tap returns before the roll has
    // been answered.
    await stands(page, position);
    rolled.push((await state(page)).steps);
  }
  // The start and the three rolls must be four different patterns, or the walk below couldn't tell
  // which one it stands on.
  expect(new Set([before.steps, ...rolled]).size).toBe(4);
  // From 3 / 3, Back leads to rolled[1] and then rolled[0], and Forward to rolled[1] again. The
  // total stays at 3, so going back drops no later roll.
  for (const [label, position, roll] of [
    ['Back', '2 / 3', 1],
    ['Back', '1 / 3', 0],
    ['Forward', '2 / 3', 1],
  ] as const) {
    await page.tap(`.rnd-rolls button:has-text("${label}")`);
    await stands(page, position);
    expect((await state(page)).steps).toBe(rolled[roll]);
  }
  await page.tap('.knob-dialog-ok');
  await page.waitForSelector('.rnd-box', { state: 'detached' });
  // Keep takes the roll that is shown, 2 / 3, not the last one made. Three rolls and three moves
  // add a single undo entry.
  await expect.poll(() => state(page)).toMatchObject({ steps: rolled[1], undo: before.undo + 1 });
  await page.tap('#undo-btn');
  await expect.poll(() => state(page)).toMatchObject({ steps: before.steps, undo: before.undo });
  expect(errors).toEqual([]);
});

test('a roll that is under way is kept by Keep, and called off by Cancel', async () => {
  const { page, errors } = await openDemo();
  const before = await state(page);
  await openRolls(page, 'Sound');
  // Cancel follows two rolls that are both still unanswered, so their late answers must not bring
  // the sound back.
  await pressAtOnce(page, 'Roll', 'Roll', 'Cancel');
  await page.waitForFunction(() => !app._previewPad);
  // The comparison includes the undo depth, so a session called off may not leave an entry either.
  expect(await state(page)).toEqual(before);

  await openRolls(page, 'Sound');
  await pressAtOnce(page, 'Roll', 'Keep');
  // The undo depth is polled first, because Keep was pressed before the roll had its answer; only
  // then is the kept state read.
  await expect.poll(async () => (await state(page)).undo).toBe(before.undo + 1);
  const kept = await state(page);
  expect(kept.sound).not.toBe(before.sound);
  expect(kept.steps).toBe(before.steps);
  // What was rolled last is what the dialog opens with.
  await openRolls(page, 'Sound');
  expect(await page.evaluate(() => app.randomizeSoundMode)).toEqual({ mono: 'vary' });
  await page.keyboard.press('Escape');
  expect(errors).toEqual([]);
});

test('a hidden page ends the session, whenever its answer comes', async () => {
  const { page, errors } = await openDemo();
  const before = await state(page);
  await openRolls(page, 'Sound');
  for (const position of ['1 / 1', '2 / 2']) {
    await page.tap('.rnd-roll');
    await stands(page, position);
  }
  await setHidden(page, true);
  // Hiding puts back steps, sound and undo depth together, although two rolls had been heard.
  await expect.poll(() => state(page)).toEqual(before);
  await setHidden(page, false);
  // This is a click from script, which a disabled button ignores; page.tap would wait for the
  // button to become enabled.
  await pressAtOnce(page, 'Back');
  await stands(page, '');
  await page.tap('.rnd-roll');
  // Counting starts again at 1 / 1 instead of going on to 3 / 3, so the earlier rolls are gone.
  await stands(page, '1 / 1');

  // Hidden once the roll has been sent, and in the same turn, so before its answer.
  await page.evaluate(async () => {
    document.querySelector<HTMLElement>('.rnd-roll')?.click();
    // Each await lets waiting promise callbacks run, but no timer or other task. The click's own
    // chain can thus move on while the turn lasts.
    for (let promises = 0; promises < 50; promises++) await null;
    // The handler is called directly, as setHidden would need another evaluate and so a later
    // turn.
    app._onPageHidden();
  });
  await stands(page, '');
  expect(await page.locator('.rnd-rolls button:enabled').allTextContents()).toEqual(['Roll']);
  // Keep with no roll left just closes the dialog, and adds no undo entry.
  await page.tap('.knob-dialog-ok');
  await page.waitForSelector('.rnd-box', { state: 'detached' });
  expect(await state(page)).toEqual(before);
  expect(errors).toEqual([]);
});

test('a new sound that plays a wavetable brings one from the presets', async () => {
  const { page, errors } = await openDemo();
  const { files, table, listed } = await page.evaluate(async () => {
    const bass = app._trackIdAt(6)!;
    const { settings } = await app.engine.randomize({ op: 'defaults', kind: 'new', track: bass });
    const wanted = { ...settings, wavetables: 'presets' };
    const candidates = await app._randomizeTableFiles('presets');
    // The candidates are loaded once and handed to each attempt, so that only the seed differs
    // between them.
    const pick = (seed: number) => app._randomizeTable(bass, 'new', wanted, seed, async () => candidates);
    let found = null;
    // A seed may give no table, so up to 50 are tried and the first hit ends the search.
    for (let seed = 0; seed < 50 && !found; seed++) found = await pick(seed);
    // Refreshed before the list is read, so that a table added by the picking would show up in it.
    await app._refreshed();
    return { files: candidates.map(({ name }) => name), table: found, listed: app._snap('samples') };
  });
  expect(files.length).toBeGreaterThan(1);
  expect(files).toContain(table?.name);
  expect(table).toEqual({ hash: expect.any(String), frame: expect.toSatisfy((frame) => frame > 1), name: table?.name });
  // The roll that plays it lists it.
  expect(JSON.stringify(listed)).not.toContain(table?.hash);
  expect(errors).toEqual([]);
});

test('the ends of the range follow each other, and Mode leaves the sections as they are ticked', async () => {
  const { page, errors } = await openDemo();
  await openRolls(page, 'Steps');
  const pick = async (place: number, option: string) => {
    await page.locator('.rnd-rows select-button').nth(place).tap();
    await page.tap(`.sel-dialog-opt:text-is("${option}")`);
  };
  // Only the first two select buttons are read, the low and the high end.
  const ends = () =>
    page.$$eval('.rnd-rows select-button', ([low, high]) =>
      [low, high].map((end) => (end as HTMLElement & { readonly value: string }).value),
    );
  // A low end of 72 leaves both at 72; a high end of 48 then pulls the low one down from 72 to 48.
  // The low end never stands above the high one.
  await pick(0, 'C5 (72)');
  expect(await ends()).toEqual(['72', '72']);
  await pick(1, 'C3 (48)');
  expect(await ends()).toEqual(['48', '48']);
  await page.keyboard.press('Escape');

  await openRolls(page, 'Sound');
  // This unticks Filter before the mode changes. Afterwards it must be the only unticked section,
  // so the change neither ticks it again nor unticks another.
  await page.tap('.rnd-section:has-text("Filter")');
  await pick(0, 'New sound');
  expect(await page.isVisible('text=Character')).toBe(true);
  expect(await page.$$eval('.rnd-section input:not(:checked)', (boxes) => boxes.map(({ id }) => id))).toEqual([
    'rnd-sound-filter',
  ]);
  expect(errors).toEqual([]);
});

test('the grid beside the dialog shows what is rolled, and no roll leaves its pattern as the song goes on', async () => {
  const { page, errors } = await openApp({ size: 'phone' });
  await begun(page);
  const [first, second] = await page.evaluate(async () => {
    const bass = app._trackIdAt(6)!;
    const slot = app._viewPattern!;
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    await send({ op: 'addSongPattern', name: 'Other', cloneFrom: slot });
    // The list is taken before the refresh and compared with the one after it; the id found only
    // in the second is the new pattern.
    const { slots } = app._snapMeta();
    await app._refreshed();
    const next = app._snapMeta().slots.find(({ id }) => !slots.some((known) => known.id === id))!.id;
    // The first pattern is brought into view again before the dialog opens, since the dialog rolls
    // the pattern it is opened on.
    app._navigateToSlot(app._patternPos(slot));
    app._selectPad(bass);
    app._openSidebar();
    return [slot, next];
  });
  // Reads a pattern from the engine by its id, whether or not it is in view, unlike state, which
  // reads the current slot.
  const stored = (pattern: string) =>
    page.evaluate((slot) => new Promise<string | null>((done) => app.engine.snapshot(`steps:${slot}`, done)), pattern);
  const notes = () => page.locator('.seq-step.active[data-pad="6"]').allTextContents();
  const before = await notes();
  await openRolls(page, 'Steps');
  await page.tap('.rnd-roll');
  await stands(page, '1 / 1');
  await expect.poll(notes).not.toEqual(before);
  const covered = await page.evaluate(() => {
    const dialog = document.querySelector('.rnd-box')!.getBoundingClientRect();
    const cells = [...document.querySelectorAll('.seq-step[data-pad="6"]')].map((cell) => cell.getBoundingClientRect());
    // Counts the cells that reach below the dialog's top edge, above the screen or past its right
    // side, with one pixel of tolerance. Zero means that the whole row can be seen.
    return cells.filter(({ top, bottom, right }) => bottom > dialog.top || top < 0 || right > innerWidth + 1).length;
  });
  expect(covered).toBe(0);
  const [rolled, other] = [await stored(first), await stored(second)];
  await page.evaluate((next) => {
    app._play();
    app.engine.transportQueuePattern(next);
  }, second);
  // The second roll must come when the view has already moved on to the other pattern; before
  // that, the test would prove nothing.
  await page.waitForFunction((pattern) => app._viewPattern === pattern, second);
  await page.tap('.rnd-roll');
  await stands(page, '2 / 2');
  await page.tap('.knob-dialog-ok');
  await page.waitForSelector('.rnd-box', { state: 'detached' });
  // The second roll changed the first pattern, hence false, and left the one in view exactly as it
  // was.
  expect([(await stored(first)) === rolled, await stored(second)]).toEqual([false, other]);
  expect(errors).toEqual([]);
});
