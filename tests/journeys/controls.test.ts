/** The controls that every screen is made of, under fingers that cancel, cross, and lose what they hold. */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type * as Ui from '../../app/ui';
// @ts-expect-error: what the commands begin with is plain JavaScript.
import { serve } from '../../tools/serve.mjs';
import { launch, SIZES } from '../app';
import { type Fingers, middleOf, touch } from '../touch';

/**
 * The library and the list of calls are globals of the specimen page, so they can be used only in
 * code that runs there.
 */
declare const ui: typeof Ui;
/** What the controls of a test called, in order. */
declare const calls: string[];

/**
 * One page serves all the tests of this file, which therefore depend on the fresh bench that is
 * laid out before each of them.
 */
let folder: string;
let served: { server: { close(): void }; url: string };
let page: Page;
let fingers: Fingers;

// Builds the specimen page and the app with the real configuration into a temporary folder, serves
// that folder and opens the specimen. The order is fixed, since each step needs what the one
// before it made.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'specimen-'));
  const root = join(import.meta.dirname, '../..');
  const input = [join(root, 'tools/specimen/index.html'), join(root, 'index.html')];
  await build({
    root,
    configFile: join(root, 'vite.config.mjs'),
    base: '/',
    logLevel: 'error',
    build: { outDir: folder, emptyOutDir: true, rollupOptions: { input } },
  });
  // Port 0 lets the system choose a free one, which is why the address is taken from the result.
  served = await serve(folder, 0);
  const context = await (await launch()).newContext({ viewport: SIZES.phone, hasTouch: true });
  page = await context.newPage();
  await page.goto(new URL('tools/specimen/index.html#play', served.url).href);
  await page.waitForSelector('body[data-ready]');
  fingers = await touch(page);
});
afterAll(async () => {
  // If the build failed, there is no server yet, and the folder still has to be removed.
  served?.server.close();
  await rm(folder, { recursive: true, force: true });
});

// Takes away the controls of the previous test and starts an empty list of calls. The hooks look
// the list up by its global name when they fire, so they write to the current one.
beforeEach(async () => {
  await page.evaluate(() => {
    document.getElementById('bench')?.remove();
    const style = 'position:fixed;inset:60px 0 0;z-index:60;background:#111';
    document.getElementById('app-frame')?.append(ui.createEl('div', { id: 'bench', style }));
    Object.assign(globalThis, { calls: [] });
  });
  // A press that follows at once would still be meant for the bench before.
  await page.waitForTimeout(350);
});

/**
 * Returns the calls and empties the list in one go, so each expectation covers only what happened
 * since the last reading.
 */
const heard = () => page.evaluate(() => calls.splice(0));

/** A knob from 0 to 1 at 0.5 that tells of every hook. */
const addKnob = () =>
  page.evaluate(() => {
    const tell = (name: string) => () => calls.push(name);
    const bench = document.getElementById('bench') as HTMLElement;
    // The start value has more digits than the display shows, so a value that was merely rounded
    // can be told from one left untouched. The callback reports a direction instead of a number,
    // which keeps the expectations free of exact amounts.
    new ui.Knob(bench, 'Level', 0, 1, 0.512345, (value) => calls.push(`= ${value > 0.512345 ? 'up' : 'down'}`), {
      onGrab: tell('grab'),
      onBeforeChange: tell('change'),
      onRelease: tell('release'),
    });
  });
const knob = () => page.locator('#bench .knob-canvas');

test('a knob brackets every press once, however it ends', async () => {
  await addKnob();
  // Moving up the screen raises the value, and each of the two moves reports once, between a
  // single change and a single release.
  await fingers.drag(knob(), 0, -40, 2);
  expect(await heard()).toEqual(['grab', 'change', '= up', '= up', 'release']);

  const { x, y } = (await knob().boundingBox()) ?? { x: 0, y: 0 };
  await fingers.down(1, x + 20, y + 20);
  await fingers.cancel();
  // The cancel reaches the page a little later, so the release is awaited before the list is read.
  // There is no change in it, because the finger never moved.
  await page.waitForFunction(() => calls.includes('release'));
  expect(await heard()).toEqual(['grab', 'release']);

  // A redraw takes the knob out from under the finger.
  await fingers.down(1, x + 20, y + 20);
  // The element disappears while it is held. The release still has to arrive, or whoever was told
  // of the grab would wait for its end forever.
  await page.evaluate(() => document.getElementById('bench')?.replaceChildren());
  await fingers.up(1);
  expect(await heard()).toEqual(['grab', 'release']);
  await addKnob();
  await fingers.drag(knob(), 0, 40, 1);
  expect(await heard()).toEqual(['grab', 'change', '= down', 'release']);
});

test('a knob turns by every pixel that a finger travels', async () => {
  // All the events are made inside the page within one call, so hardly any time passes between
  // them and speed cannot affect the result.
  const value = await page.evaluate(() => {
    const bench = document.getElementById('bench') as HTMLElement;
    const knob = new ui.Knob(bench, 'Level', 0, 1, 0, () => {});
    // In one turn, which tells no speed.
    const send = (type: string, clientY: number) => {
      const changedTouches = [new Touch({ identifier: 1, target: knob.svg, clientX: 100, clientY })];
      knob.svg.dispatchEvent(new TouchEvent(type, { changedTouches, bubbles: true, cancelable: true }));
    };
    send('touchstart', 300);
    // The hops are 1, 2, 7, 30 and 35 pixels, 75 in all, and are expected to turn the knob by half
    // its range. If the first pixel were swallowed, 74 would give about 0.493, which is already
    // too far from 0.5 for the check below.
    for (const y of [299, 297, 290, 260, 225]) send('touchmove', y);
    send('touchend', 225);
    return knob.value;
  });
  expect(value).toBeCloseTo(0.5);
});

test('a typed value is one edit, and an untouched one none', async () => {
  await addKnob();
  const field = page.locator('#knob-value-dialog input');
  await fingers.doubleTap(knob());
  expect(await field.inputValue()).toBe('0.51');
  // The two taps that open the dialog are presses on the knob too, and their calls are thrown away
  // here.
  await heard();
  await page.tap('.knob-dialog-ok');
  // The field shows 0.51 while the knob holds 0.512345. Had OK taken the text as a new value, the
  // callback would have reported down, because 0.51 is the smaller one.
  expect(await heard()).toEqual(['change', 'release']);

  await page.waitForTimeout(400);
  await fingers.doubleTap(knob());
  await heard();
  // 7 lies above the maximum of 1, so the knob goes up only as far as 1.00.
  await field.fill('7');
  await page.keyboard.press('Enter');
  expect(await heard()).toEqual(['change', '= up', 'release']);
  expect(await page.locator('#bench .knob-value').textContent()).toBe('1.00');
});

test.each([false, true])('a tap on a number has it typed over, a second finger at rest: %s', async (beside) => {
  await page.evaluate(() => {
    const field = ui.createNumberField('120', { min: 20, max: 999, step: 1 });
    document.getElementById('bench')?.append(field);
  });
  const field = page.locator('#bench input');
  // The resting finger comes down first, so that the tap on the field is the second touch on the
  // screen.
  if (beside) await fingers.down(2, 200, 700);
  await fingers.tap(field);
  await expect.poll(() => field.evaluate((el) => el === document.activeElement)).toBe(true);
  await page.keyboard.type('95');
  if (beside) await fingers.up(2);
  // The first tap must select the whole number, otherwise the typed digits would join the 120
  // instead of replacing it.
  expect(await field.inputValue()).toBe('95');
  await page.waitForTimeout(350);
  await fingers.tap(field);
  await page.keyboard.type('0');
  // A tap on a field that already has the focus only places the cursor, so the 0 is added to 95
  // and makes three characters, wherever it lands. Selecting everything again would leave just
  // one.
  expect(await field.inputValue()).toHaveLength(3);
});

test.each(['Value', 'Address', 'Range from', 'Range to'])("Enter in %s is the OK of a knob's dialog", async (name) => {
  await page.evaluate(() => {
    // A minimal stand for the controller settings: it hands out a fixed assignment and notes when
    // one is stored.
    const ccConfig = {
      getCtrl: () => ({ kind: 'cc', address: 7, bend: 'full', inMin: 0, inMax: 100, inCurve: 'lin' }) as const,
      setCtrl: () => calls.push('stored'),
      startLearn: () => false,
      cancelLearn: () => {},
    };
    ui.openValueDialog({ value: 0, min: 0, max: 9, set: () => {}, ccConfig });
  });
  await page.getByRole('textbox', { name, exact: true }).fill('5');
  await page.keyboard.press('Enter');
  // Enter must store the assignment exactly once from any of the four fields, also from the one
  // that holds the value.
  expect(await heard()).toEqual(['stored']);
});

test('another value dialog cancels the learn that the first one armed', async () => {
  await page.evaluate(() => {
    const record = { value: 0, min: 0, max: 1, set: () => {} };
    const ccConfig = {
      getCtrl: () => null,
      setCtrl: () => calls.push('stored'),
      // push returns the new length of the list, which is above 0, so this notes the call and
      // reports that learning has begun.
      startLearn: () => calls.push('armed') > 0,
      cancelLearn: () => calls.push('cancelled'),
      learnEnabled: true,
    };
    ui.openValueDialog({ ...record, ccConfig });
    // The first dialog covers the page, so the second one is kept as a global function that the
    // test can call without pressing anything.
    Object.assign(globalThis, { another: () => ui.openValueDialog(record) });
  });
  await page.tap('text=Learn');
  await page.evaluate('another()');
  expect(await heard()).toEqual(['armed', 'cancelled']);
  // The second dialog takes the place of the first instead of lying on top of it, so a single
  // Escape leaves none open.
  expect(await page.locator('.knob-dialog-overlay').count()).toBe(1);
  await page.keyboard.press('Escape');
  expect(await page.locator('.knob-dialog-overlay').count()).toBe(0);
});

test('a second finger presses buttons while the first holds, unless they are disabled', async () => {
  await addKnob();
  await page.evaluate(() => {
    for (const name of ['live', 'dead']) {
      const button = ui.textEl('button', 'sb-btn', name, document.getElementById('bench'));
      button.disabled = name === 'dead';
      button.addEventListener('click', () => calls.push(name));
      // A child inside the button listens as well, to show whether a tap on the contents of a
      // disabled button gets through.
      ui.textEl('b', '', '!', button).addEventListener('click', () => calls.push(`in ${name}`));
    }
  });
  // This finger rests on an empty part of the bench, which makes every tap after it a second
  // touch.
  await fingers.down(1, 200, 600);
  await fingers.tap(page.locator('#bench >> text=live'), 2);
  await fingers.tap(page.locator('#bench >> text=dead'), 2);
  await fingers.tap(page.locator('#bench button:disabled b'), 2);
  await fingers.tap(knob(), 2);
  await fingers.up(1);
  // Neither the disabled button nor its child is heard, and the knob still takes a press from the
  // second finger.
  expect(await heard()).toEqual(['live', 'grab', 'release']);
});

test.each([
  ['whose long press opened a dialog', 'pointerdown', () => fingers.longPress(page.locator('#bench'))],
  ['that taps twice on what opens a dialog', 'click', () => fingers.doubleTap(page.locator('body'))],
] as const)('the finger %s presses nothing in it', async (_, opener, play) => {
  // The opener's name is passed in, because the function runs in the page and cannot see the
  // table.
  await page.evaluate((name) => {
    const ask = async () => {
      const buttons = [{ label: 'Delete', class: 'under-finger', value: 'deleted' }];
      const answer = ui.openDialog({ buttons, cancel: 'cancelled' });
      // Stretched over the whole screen, the button is certain to lie under the finger that opened
      // the dialog.
      document.querySelector('.under-finger')?.setAttribute('style', 'position:fixed;inset:0');
      calls.push(await answer);
    };
    // For the long press the dialog opens only after the hold time, while the finger is still
    // down. For the double tap it opens on the first click, so the second tap falls onto the
    // button.
    const open = name === 'click' ? ask : () => setTimeout(ask, ui.LONG_PRESS_MS);
    document.getElementById('bench')?.addEventListener(name, open, { once: true });
  }, opener);
  await play();
  await page.waitForTimeout(300);
  // Nothing may be answered by the rest of the gesture, neither Delete nor a cancel. The fresh tap
  // that follows must work as usual.
  expect(await heard()).toEqual([]);
  await page.tap('.under-finger');
  expect(await heard()).toEqual(['deleted']);
});

test('a picker delivers to the handler of a control that was redrawn meanwhile', async () => {
  await page.evaluate(() => {
    const bench = document.getElementById('bench') as HTMLElement;
    const select = ui.createSelect(
      'sb-select',
      [
        [1, '<b>One</b>'],
        [2, 'Two'],
      ],
      1,
      bench,
    );
    ui.eventManager.on(select, 'change', () => calls.push(`picked ${select.value}`));
  });
  await page.tap('#bench select-button');
  await page.evaluate(() => {
    const bench = document.getElementById('bench') as HTMLElement;
    // The handlers are removed and the bench is emptied while the picker is open, just as a redraw
    // would do it. The choice must still reach the handler that was there when the picker opened.
    ui.eventManager.clean(bench);
    bench.replaceChildren();
  });
  // The tags appear as written, so labels are shown as text and not read as markup.
  expect(await page.locator('.sel-dialog-opt').allTextContents()).toEqual(['<b>One</b>', 'Two']);
  await page.tap('.sel-dialog-opt:not(.selected)');
  expect(await heard()).toEqual(['picked 2']);
});

test('where a select is narrow, what tells its choices apart is still read', async () => {
  // Lays out a select of the given width and returns only the words of its label that can be read
  // in full. It removes the select again, so one reading does not affect the next.
  const read = (label: string, width: number) =>
    page.evaluate(
      ([text, room]) => {
        const select = ui.createSelect('kp-sel', [['a', text]], 'a', document.getElementById('bench'));
        select.style.cssText = `flex: none; width: ${room}px`;
        const part = select.shadowRoot!.querySelector('.sel-btn-label')!;
        const { right, bottom } = part.getBoundingClientRect();
        const range = new Range();
        // Takes only the innermost spans, since an outer one would repeat the text of those inside
        // it.
        const shown = [...part.querySelectorAll('span:not(:has(span))')].map((word) => {
          range.selectNodeContents(word);
          const { right: end, y, height } = range.getBoundingClientRect();
          // A word counts as read when its middle lies above the lower edge of the label, its end
          // is within the right edge give or take a pixel, and it is not cut short itself.
          return y + height / 2 < bottom && end <= right + 1 && word.scrollWidth <= word.clientWidth
            ? word.textContent
            : '';
        });
        select.remove();
        return shown.join('');
      },
      [label, width] as const,
    );
  expect(await read('Pattern 1 (Kit 1)', 300)).toBe('Pattern 1 (Kit 1)');
  // With less room the kit is dropped first. When the name alone is too long, its common beginning
  // goes and the number stays, as in the 12 Copy below.
  expect(await read('Pattern 1 (Kit 1)', 110)).toBe('Pattern 1');
  expect(await read('Pattern 12 Copy (Kit 1)', 100)).toBe(' 12 Copy');
});

test('only the finger that took a curve point moves it', async () => {
  await page.evaluate(() => {
    const bench = document.getElementById('bench') as HTMLElement;
    bench.style.padding = '40px';
    const box = ui.createEl('div', { style: 'height:200px' }, bench);
    let points = [0, 0.5, 1].map((t) => ({ t, v: 0.5, b: 0 }));
    // The points are replaced before the redraw, because the editor fetches them through getPoints
    // while drawing.
    const set = (next: typeof points) => {
      points = next;
      editor.redraw();
      // Values from 0.45 to 0.55 count as unmoved, so tiny shifts are ignored and a point dragged
      // to 0.9 reads as up.
      calls.push(next.map(({ v }) => (v > 0.55 ? 'up' : v < 0.45 ? 'down' : '-')).join(' '));
    };
    const editor: Ui.CurveEditor = new ui.CurveEditor(box, {
      getPoints: () => points,
      doubleTapMs: ui.DOUBLE_TAP_MS,
      longPressMs: ui.LONG_PRESS_MS,
      onDraft: set,
      onCommit: set,
      onRelease: () => calls.push('release'),
    });
  });
  const box = await page.locator('#bench svg').boundingBox();
  if (!box) throw new Error('no curve');
  const at = (t: number, v: number) => [box.x + t * box.width, box.y + (1 - v) * box.height] as const;
  await fingers.down(1, ...at(0.5, 0.5));
  await fingers.down(2, ...at(0.25, 0.9));
  // The second finger sweeps from 0.9 to 0.1, far from any point. If it steered the held point,
  // the list would show a down.
  await fingers.move(2, ...at(0.25, 0.1));
  await fingers.up(2);
  expect(await heard()).toEqual([]);
  await fingers.move(1, ...at(0.5, 0.9));
  await fingers.up(1);
  expect(await heard()).toEqual(['- up -', 'release']);
});

test('a list is reordered by a long press on a grip, and scrolls at its edge', async () => {
  // Twenty rows are meant to overflow the 300 pixels, which the scrolling at the end of the test
  // needs.
  await page.evaluate(() => {
    const list = ui.createEl('div', { style: 'height:300px;overflow-y:auto' }, document.getElementById('bench'));
    for (let i = 0; i < 20; i++) {
      const row = ui.createEl('div', { class: 'manage-row' }, list);
      ui.textEl('span', 'manage-handle', '≡', row);
      ui.textEl('span', 'manage-label', String(i), row);
    }
    ui.attachListReorder(
      list,
      '.manage-row',
      (from, to) => calls.push(`${from} to ${to}`),
      (i) => calls.push(`tap ${i}`),
      '.manage-row',
    );
  });
  const grip = (i: number) => page.locator('#bench .manage-handle').nth(i);
  await fingers.tap(grip(1));
  await page.tap('#bench .manage-label >> nth=2');
  const row = (await page.locator('#bench .manage-row').first().boundingBox())?.height ?? 0;
  // The row starts at place 3 and moves up by 2.2 rows to about 0.8, so it settles at place 1.
  await fingers.longPress(grip(3), 0, -2.2 * row);
  expect(await heard()).toEqual(['tap 1', 'tap 2', '3 to 1']);
  // Held and let go is a change of mind, with a mouse too.
  await grip(3).click({ delay: 480 });
  // The press of 480 milliseconds is too long for a tap, and without any movement there is nothing
  // to reorder, so neither callback runs.
  expect(await heard()).toEqual([]);
  // Another finger that rests on a grip meanwhile takes nothing from the first.
  const [first, other] = await Promise.all([2, 1].map((i) => middleOf(grip(i))));
  await fingers.down(1, first.x, first.y);
  await page.waitForTimeout(480);
  await fingers.down(2, other.x, other.y);
  // The second finger is given time for a long press of its own, which must not take over the
  // drag. The first then moves row 2 by 1.2 rows, which ends at place 3.
  await page.waitForTimeout(480);
  await fingers.move(1, first.x, first.y + 1.2 * row, 4);
  await fingers.up(1);
  await fingers.up(2);
  expect(await heard()).toEqual(['2 to 3']);

  const { x, y } = (await grip(0).boundingBox()) ?? { x: 0, y: 0 };
  await fingers.down(1, x + 10, y + 10);
  await page.waitForTimeout(480);
  await fingers.move(1, x + 10, y + 298, 6);
  // The finger rests near the lower edge without moving, so the list has to keep scrolling by
  // itself.
  await page.waitForTimeout(500);
  await fingers.up(1);
  // The call reads like 0 to 12, and the number after the word is the place where the row was
  // dropped.
  const [moved] = await heard();
  expect(Number(moved.split(' to ')[1])).toBeGreaterThan(8);
});

/** A slider from 0 to 100 at 50 that tells of every hook. */
const addSlider = () =>
  page.evaluate(() => {
    const bench = document.getElementById('bench') as HTMLElement;
    // The large padding makes the bench scroll, without which an upward swipe over the slider
    // would have nothing to move.
    Object.assign(bench.style, { overflowY: 'auto', paddingBottom: '200vh' });
    new ui.RangeInput(bench, 'Swing', {
      min: 0,
      max: 100,
      value: 50,
      onBeforeChange: () => calls.push('change'),
      onChange: () => calls.push('value'),
      onRelease: () => calls.push('release'),
    });
  });

test('a finger that scrolls past a slider leaves its value alone, and a tap sets it', async () => {
  await addSlider();
  const slider = page.locator('#bench input');
  const box = await slider.boundingBox();
  if (!box) throw new Error('no slider');
  // At 80 percent of the width, a press wrongly taken as a setting would clearly move the value
  // away from 50.
  const [x, y] = [box.x + box.width * 0.8, box.y + box.height / 2];
  await fingers.down(1, x, y);
  await fingers.move(1, x, y - 60, 8);
  await fingers.up(1);
  await expect.poll(() => page.$eval('#bench', (bench) => bench.scrollTop)).toBeGreaterThan(0);
  expect([await heard(), await slider.inputValue()]).toEqual([[], '50']);

  // The position was measured before the bench scrolled, so it has to be scrolled back for the
  // same coordinates to hit the slider.
  await page.$eval('#bench', (bench) => bench.scrollTo(0, 0));
  await fingers.down(1, x, y);
  await fingers.up(1);
  await expect.poll(heard).toEqual(['change', 'value', 'release']);
  // The limit is 70 and not 80, because the thumb has a width and the value does not follow the
  // position exactly.
  expect(Number(await slider.inputValue())).toBeGreaterThan(70);
});

test('a slider brought back to where it began still ends its edit', async () => {
  await addSlider();
  const box = await page.locator('#bench input').boundingBox();
  if (!box) throw new Error('no slider');
  const y = box.y + box.height / 2;
  await page.mouse.move(box.x + box.width / 2, y);
  await page.mouse.down();
  // The value leaves 50 and comes back to it before the button is released. A range input fires no
  // change event of its own when it ends where it began, so the end of the edit cannot depend on
  // that event.
  await page.mouse.move(box.x + box.width * 0.7, y);
  await page.mouse.move(box.x + box.width / 2, y);
  await page.mouse.up();
  const told = await heard();
  // How often the value is reported along the way does not matter here, only that one change is
  // closed by one release.
  expect(told.filter((name) => name !== 'value')).toEqual(['change', 'release']);
  expect(await page.locator('#bench .sb-range-value').textContent()).toBe('50');
});

test('a key held on a slider is one edit', async () => {
  await addSlider();
  await page.locator('#bench input').focus();
  // Pressing a key again without letting go counts as auto-repeat, so these are four repeats of
  // one held key and a single release follows when it comes up.
  for (let time = 0; time < 4; time++) await page.keyboard.down('ArrowLeft');
  await page.keyboard.up('ArrowLeft');
  expect(await heard()).toEqual(['change', 'value', 'value', 'value', 'value', 'release']);
});
