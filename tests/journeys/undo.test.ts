/** What an undo puts back is seen at once, wherever it lies, and goes back no further than the last gesture. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { chance } from '../fixtures/random_edits';
import { drawn, openGrid, tapAt } from '../grid';
import { middleOf } from '../touch';

declare const app: PelmatraApp;

/** Whether an element lies wholly within the scroller around it. */
const inSight = (page: Page, element: string, scroller: string) =>
  page.$eval(
    element,
    (el, around) => {
      const box = el.getBoundingClientRect();
      const edge = el.closest(around)!.getBoundingClientRect();
      // Only the top and bottom edges are compared, so a cell out of sight sideways still passes.
      // One pixel of slack absorbs fractional layout: in a scroller from 100 to 400, a box
      // starting at 99.4 passes and one starting at 98 does not.
      return box.top >= edge.top - 1 && box.bottom <= edge.bottom + 1;
    },
    scroller,
  );

test('the cell of an undone step is marked through every redraw, and brought into sight', async () => {
  const { page, fingers, tap } = await openGrid('landscape', 16);
  await page.evaluate(async () => {
    // The added tracks give the grid a row 9 far enough down to be scrolled out of sight. Each
    // edit waits for its callback before the next is sent.
    for (let track = 0; track < 8; track++) {
      const edit = { op: 'addTrack', kitId: app._curKitId(), name: `More ${track}`, voiceType: 'poly', kind: 'voice' };
      await new Promise((done) => app.engine.applyEdit(JSON.stringify({ ...edit, defaultNote: 'c4' }), done));
    }
  });
  await drawn(page);
  const scrollTo = (top: number) => page.$eval('#steps-area', (grid, to) => void grid.scrollTo(0, to), top);
  // The browser clamps 9999 to the largest offset there is, so this reaches the bottom whatever
  // the grid's height.
  await scrollTo(9999);
  await tap(5, 9);
  await drawn(page);
  // Without the way back to the top the cell would already be in sight, and the check after the
  // undo would prove nothing.
  await scrollTo(0);
  await drawn(page);

  await fingers.tap(page.locator('#undo-btn'));
  // The tap had switched the step on, so :not(.active) asks for the undone state as well as the
  // mark.
  const flashed = '.seq-step.undo-flash:not(.active)[data-pad="9"][data-step="5"]';
  await page.waitForSelector(flashed);
  expect(await inSight(page, flashed, '#steps-area')).toBe(true);
  // The redraw and the count share one synchronous call, so no timer can clear the mark between
  // them. The count of 1 shows that the mark survives the redraw and sits on a single cell.
  const marked = await page.evaluate((cell) => {
    app._renderStepsArea(document.getElementById('steps-area')!);
    return document.querySelectorAll(cell).length;
  }, flashed);
  expect(marked).toBe(1);
  await expect.poll(() => page.locator('.undo-flash').count()).toBe(0);
});

test('an undo during a drag takes back what was done, and the rest of the drag is a change of its own', async () => {
  const { page, fingers } = await openGrid('laptop', 16);
  await page.evaluate(() => app._selectPad(app._trackIdAt(0)!));
  await page.tap('.sb-tab-btn:text-is("Synth")');
  await drawn(page);
  const knob = page.locator('.knob-wrap:has(> .knob-label:text-is("Level"))').first();
  const shown = () => knob.locator('.knob-value').textContent();
  // Two decimals make the stored number comparable with the knob's text. A missing gain becomes
  // "NaN" and fails the comparison instead of passing for a zero.
  const stored = () =>
    page.evaluate(async () => {
      await app._refreshed();
      return Number(app._padParams(0).gain ?? Number.NaN).toFixed(2);
    });
  const depth = () => page.evaluate(() => app._snap('history')!.undoDepth);
  const first = await shown();
  const before = await depth();

  const { x, y } = await middleOf(knob.locator('svg'));
  await fingers.down(1, x, y);
  await fingers.move(1, x, y + 30, 6);
  // The pause gives the first part of the drag time to become a step, so that the undo has
  // something to take back.
  await page.waitForTimeout(300);
  // Finger 1 stays on the knob while another finger taps Undo.
  await fingers.tap(page.locator('#undo-btn'), 2);
  await expect.poll(shown).toBe(first);
  await fingers.move(1, x, y + 50, 6);
  const second = await shown();
  expect(second).not.toBe(first);
  await fingers.up(1);
  await drawn(page);
  // Starting from a depth of 3, the first part of the drag makes 4, the undo 3 and the rest of the
  // drag 4 again. The last undo below must then end at 3 with the first value, both on the knob
  // and in the store.
  expect([await depth(), await shown()]).toEqual([before + 1, second]);
  await fingers.tap(page.locator('#undo-btn'));
  await expect.poll(shown).toBe(first);
  expect([await depth(), await stored()]).toEqual([before, first]);
});

test('an undo or redo that takes the last track away leaves a panel that works', async () => {
  const { page, fingers } = await openGrid('landscape', 16);
  await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    for (const { id } of app._snapPads()) await send({ op: 'removeTrack', pad: id });
    // The checkpoint parts the removals from the addition, so one undo takes away just the new
    // track and leaves none.
    app.engine.checkpoint();
    const track = { op: 'addTrack', kitId: app._curKitId(), name: 'Only', voiceType: 'poly', kind: 'voice' };
    await send({ ...track, defaultNote: 'c4' });
  });
  await drawn(page);
  await fingers.tap(page.locator('.seq-pad-btn[data-pad="0"]'));
  await drawn(page);
  expect(await page.locator('#sidebar .sb-tab-btn').allTextContents()).toEqual(['Track', 'Synth']);
  await fingers.tap(page.locator('#undo-btn'));
  await expect.poll(() => page.locator('#sidebar .sb-tab-btn').allTextContents()).toContain('Pattern');
  // The list of texts includes hidden tabs too, so being visible needs a check of its own.
  expect(await page.locator('#sidebar .sb-tab-btn').first().isVisible()).toBe(true);
});

test('an undo back into another pattern shows at once what automation owns there, however late the engine is', async () => {
  const { page, fingers, late } = await openGrid('laptop', 16);
  const [first, second] = await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    const [pattern, track] = [app._viewPattern, app._trackIdAt(0)!];
    const point = { t: 0, v: 0.5, b: 0 };
    // The lane targets gain, which is what locks the Level knob in this pattern alone.
    const lane = { target: 'gain', stepCount: 16, lengthBeats: 4, snapToSteps: true, points: [point] };
    await send({ op: 'addLane', slot: pattern, pad: track, lane });
    await send({ op: 'addSongPattern', name: 'Other' });
    // The list of slots has to be refreshed before its last entry can be read as the pattern just
    // added.
    await app._refreshed();
    const other = app._snapMeta().slots.at(-1)!.id;
    app._navigateToSlot(app._patternPos(pattern));
    // The tab is remembered before the track is selected, so the panel opens where the Level knob
    // is.
    app._padSidebarTabByTrack.set(track, 'voice');
    app._selectPad(track);
    return [pattern, other];
  });
  const locked = page.locator('.knob-lane-locked:has(.knob-label:text-is("Level"))');
  for (const lag of [20, 250]) {
    // The preparation runs without delay; only the undo meets the slow engine.
    await late(0);
    await page.evaluate(
      async ([from, to]) => {
        const track = app._trackIdAt(0)!;
        app._navigateToSlot(app._patternPos(from));
        app._pushUndo();
        // The clock makes the name differ in both passes, so the rename is a real change each
        // time. It is made in the first pattern and the view then moves on, which forces the undo
        // to travel back.
        app._emitTrackEdit('setKitPadName', track, { name: `Take ${performance.now()}` });
        app._navigateToSlot(app._patternPos(to));
        app._selectPad(track);
        await app._refreshed();
      },
      [first, second] as const,
    );
    await drawn(page);
    // Level must be free here, or the count of 1 after the undo could be left over from before.
    expect(await locked.count()).toBe(0);
    await late(lag);
    await fingers.tap(page.locator('#undo-btn'));
    await expect.poll(() => page.evaluate(() => app._viewPattern)).toBe(first);
    await expect.poll(() => locked.count(), { message: `${lag} ms late` }).toBe(1);
  }
});

test('after whatever fingers did, Undo and Redo pass the same documents, and every step changes one', async () => {
  const { page, fingers, errors, tap, drag, late } = await openGrid('laptop', 16, [0, 1], [8, 2]);
  await page.evaluate(async () => {
    const add = { op: 'addSongPattern', name: '', cloneFrom: app._viewPattern };
    await new Promise((done) => app.engine.applyEdit(JSON.stringify(add), done));
    app._selectPad(app._trackIdAt(0)!);
  });
  const random = chance(5);
  // Both ends can come up: whole(0, 15) gives 0 for a random 0.05 and 15 for 0.99.
  const whole = (low: number, high: number) => low + Math.floor(random() * (high - low + 1));
  const one = <T>(list: readonly T[]) => list[whole(0, list.length - 1)];
  const undoable = () => page.evaluate(() => app._snap('history')!);
  /** The project as it is saved. Looking at another pattern is no step. */
  const saved = async () => {
    const text = (await page.evaluate(() => app.engine.saveProject())) ?? '';
    // The id of the pattern in view changes without a step, so leaving it in would make equal
    // documents look different. The comma beside it stays behind, which does no harm as these
    // texts are only compared with each other.
    return text.replace(/"currentSongPattern":"\w+"/, '');
  };
  /** Where a control is at this moment: it may be drawn anew in the next. */
  const find = (selector: string, at = 0) =>
    page.evaluate(
      ([found, place]) => {
        const controls = [...document.querySelectorAll(found)].filter((control) => control.checkVisibility());
        // The place wraps around what is visible: with 8 knobs, place 11 takes index 3. With none,
        // the remainder is NaN, the control undefined, and the caller gets no place.
        const control = controls[place % controls.length];
        control?.scrollIntoView({ block: 'nearest' });
        // Measured after the scrolling, since that may have moved the control.
        const box = control?.getBoundingClientRect();
        return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
      },
      [selector, at] as const,
    );
  // A missing control, such as a disabled Undo, makes the act do nothing instead of waiting for
  // it.
  const press = async (button: string, at = 0) => {
    const place = await find(button, at);
    if (place) await tapAt(fingers, place);
  };
  const answer = async () => {
    const ok = page.locator('.knob-dialog-ok');
    if (await ok.isVisible()) await fingers.tap(ok);
  };
  // Returns the document before the first press and after each one, so a depth of 3 gives 4 texts.
  // Waiting for the depth to fall by one keeps a late answer from being saved as the wrong step.
  const ride = async (button: string, depth: 'undoDepth' | 'redoDepth') => {
    const passed = [await saved()];
    for (let left = (await undoable())[depth]; left > 0; left--) {
      await press(button);
      await expect.poll(async () => (await undoable())[depth]).toBe(left - 1);
      passed.push(await saved());
    }
    return passed;
  };
  const turn = async () => {
    const knob = await find('#sidebar .knob-wrap:not(.knob-lane-locked) svg', whole(0, 11));
    if (!knob) return;
    const { x, y } = knob;
    await fingers.down(1, x, y);
    await fingers.move(1, x, y + one([-3, 3, 20, -30]), 4);
    // About three turns in ten come back to where they began; the comparison of neighbours at the
    // end of a round fails if that leaves a step that changes nothing.
    if (random() < 0.3) await fingers.move(1, x, y, 4);
    await fingers.up(1);
  };
  // Turn is listed twice and so comes up in two of eight draws. The entries are functions so that
  // their random arguments are drawn anew for each act.
  const acts = [
    () => tap(whole(0, 15), whole(0, 1)),
    () => drag(whole(0, 15), whole(0, 15), whole(0, 1)),
    turn,
    turn,
    () => press(`.seq-pad-btn[data-pad="${whole(0, 1)}"]`),
    async () => {
      await press('.kp-pat-sel');
      await fingers.tap(page.locator('.manage-row').nth(whole(0, 1)));
    },
    () => press(one(['.oct-btn', '.sb-tab-btn']), whole(0, 1)),
    () => press(one(['#undo-btn:enabled', '#redo-btn:enabled'])),
  ];
  for (let round = 0; round < 4; round++) {
    await late(one([0, 60, 200]));
    for (let act = 0; act < 10; act++) {
      // Two short turns of one knob are a double tap.
      await answer();
      await one(acts)();
    }
    await answer();
    await late(0);
    // Longer than the largest delay of 200, so answers still under way arrive before the history
    // is walked.
    await page.waitForTimeout(250);
    await drawn(page);
    // Going to the newest state first lets the walk down cover the whole history, including what
    // the acts had undone.
    await ride('#redo-btn', 'redoDepth');
    const down = await ride('#undo-btn', 'undoDepth');
    // For states A, B, C the walk down gives C, B, A and the walk up A, B, C; reversed, the two
    // line up index by index.
    const up = (await ride('#redo-btn', 'redoDepth')).reverse();
    expect(down.findIndex((text, i) => text !== up[i])).toBe(-1);
    // The last text is compared with undefined and never matches. On a failure the index tells
    // which step changed nothing.
    expect(down.findIndex((text, i) => text === down[i + 1])).toBe(-1);
  }
  // The last ride ended at the newest state, so this depth counts all steps, and the acts must
  // have made more than a handful.
  expect((await undoable()).undoDepth).toBeGreaterThan(5);
  expect(errors).toEqual([]);
});

test('knobs that are only touched, and a look at another pattern, leave the redo where it is', async () => {
  const { page, fingers, errors, tap, entries } = await openGrid('laptop', 16);
  await page.evaluate(async () => {
    const add = { op: 'addSongPattern', name: 'Other', cloneFrom: app._viewPattern };
    await new Promise((done) => app.engine.applyEdit(JSON.stringify(add), done));
    await app._refreshed();
    app._navigateToSlot(app._patternPos(app._viewPattern));
    app._padSidebarTabByTrack.set(app._trackIdAt(0)!, 'voice');
    app._selectPad(app._trackIdAt(0)!);
  });
  await drawn(page);
  await tap(3);
  await expect.poll(() => entries()).toEqual([[3, 1]]);
  // From here until the redo nothing may count as an edit, or the step waiting to be redone would
  // be lost.
  await fingers.tap(page.locator('#undo-btn'));
  await expect.poll(() => entries()).toEqual([]);

  await fingers.tap(page.locator('.seq-pad-btn[data-pad="0"]'));
  const knob = (label: string) => page.locator(`#sidebar .knob-wrap:has(.knob-label:text-is("${label}")) svg`).first();
  // The dialog is confirmed with its value untouched, which must not make a step.
  await fingers.doubleTap(knob('Level'));
  await fingers.tap(page.locator('.knob-dialog-ok'));
  // Not far enough for the next of its steps.
  await fingers.drag(knob('Oct'), 0, -4);
  await fingers.tap(page.locator('.kp-pat-sel'));
  await fingers.tap(page.locator('.manage-row:has-text("Other")'));
  await drawn(page);
  // A redo that had been dropped would leave the button disabled, and this tap would find nothing
  // to press.
  await fingers.tap(page.locator('#redo-btn:enabled'));
  await expect.poll(() => entries()).toEqual([[3, 1]]);
  expect(errors).toEqual([]);
});
