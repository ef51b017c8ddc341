/** A musician edits a track's sound with a finger on the glass. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { openSynth } from '../synth';
import { middleOf } from '../touch';

declare const app: PelmatraApp;

/**
 * The title matches any part of the heading, which also holds the text of other elements in it.
 */
const section = (page: Page, title: string) =>
  page.locator('.sb-subsection', { has: page.locator('h5', { hasText: title }) });
/**
 * The label has to match exactly, so that "Q" finds no longer caption containing the letter, and
 * hidden knobs are left out.
 */
const knob = (page: Page, title: string, label: string) =>
  section(page, title).locator('.knob-wrap:visible', { has: page.locator(`.knob-label:text-is("${label}")`) });
/**
 * Reads what is there without waiting, so callers poll it or first wait for the redraw.
 */
const captions = (page: Page, title: string) => section(page, title).locator('.knob-label:visible').allTextContents();
const undoDepth = (page: Page) => page.evaluate(() => app._snap('history')?.undoDepth ?? 0);

test('a filter closes under the finger, in one step that undo takes back and points at', async () => {
  const { page, fingers, param, errors } = await openSynth();
  // The first reading is discarded and the second, 300 ms later, is the one returned, so each call
  // listens for at least that long.
  const loudest = () =>
    page.evaluate(async () => {
      const peak = () => new Promise<number>((done) => app.engine.masterPeak(done));
      await peak();
      await new Promise((next) => setTimeout(next, 300));
      return peak();
    });
  await page.tap('#play-btn');
  let open = 0;
  // The assignment inside the poll keeps the very peak that passed the threshold as the measure
  // for later. With a peak of 0.4, the closed filter must fall below 0.1 and the undo must bring
  // back more than 0.2.
  await expect.poll(async () => (open = await loudest())).toBeGreaterThan(0.05);
  const steps = await undoDepth(page);

  const cutoff = knob(page, 'Filter 1', 'Freq');
  const { x, y } = await middleOf(cutoff.locator('svg'));
  await fingers.down(1, x, y);
  await fingers.move(1, x, y + 260, 20);
  // The finger is still down.
  await expect.poll(loudest).toBeLessThan(open / 4);
  await fingers.up(1);
  await expect.poll(() => param('filterFreq')).toBeLessThan(100);
  // All the moves between down and up have to add up to a single step.
  await expect.poll(() => undoDepth(page)).toBe(steps + 1);

  await page.tap('#undo-btn');
  await page.waitForSelector('.knob-wrap.undo-flash');
  expect(await page.locator('.undo-flash .knob-label').textContent()).toBe('Freq');
  // The value from before the drag, read without polling: by the time the knob is marked, the
  // parameter must be back.
  expect(await param('filterFreq')).toBe(12000);
  await expect.poll(loudest).toBeGreaterThan(open / 2);
  expect(errors).toEqual([]);
});

test('another filter or effect shows its own knobs before the store has answered', async () => {
  const { page, errors } = await openSynth('laptop');
  // Choosing and reading happen in one synchronous call in the page. No answer from the store can
  // be handled in between, so the knobs returned are those drawn on the change event itself.
  const pick = (title: string, type: string) =>
    page.evaluate(
      ({ title, type }) => {
        // The heading's text goes on after the title, so only its beginning is compared.
        const heading = [...document.querySelectorAll('#sidebar h5')].find((h5) => h5.textContent?.startsWith(title))!;
        const select = heading.querySelector('select-button') as HTMLElement & { value: string };
        select.value = type;
        select.dispatchEvent(new Event('change', { bubbles: true }));
        const shown = [...heading.parentElement!.querySelectorAll('.knob-wrap')].filter((knob) =>
          knob.checkVisibility(),
        );
        // Label and value run together in the text, which is why "Mix" at 1.00 is expected as
        // "Mix1.00".
        return shown.map((knob) => knob.textContent);
      },
      { title, type },
    );
  const modal = [
    'Mix1.00',
    'Freq262',
    'Decay2.00 s',
    'Modes12.0',
    'Position0.30',
    'Material0.00',
    'Damp0.30',
    'Key0.00',
  ];
  expect(await pick('Filter 1', 'modal')).toEqual(modal);
  const chorus = ['Mix0.30', 'Delay0.35', 'Rate0.25', 'Depth0.30', 'Feedback0.10', 'Width0.60'];
  expect(await pick('Pad FX', 'chorus')).toEqual(chorus);
  expect(await pick('Filter 2', 'disable')).toEqual([]);
  // What the store then holds looks the same.
  await page.waitForTimeout(300);
  // Reads the same joined texts as pick does, so the same lists serve for both comparisons.
  const settled = (title: string) => section(page, title).locator('.knob-wrap:visible').allTextContents();
  expect([await settled('Filter 1'), await settled('Pad FX')]).toEqual([modal, chorus]);
  expect(errors).toEqual([]);
});

test('oscillator and machine bring their knobs, picked by finger', async () => {
  const { page, fingers, errors } = await openSynth('phone');
  await page.evaluate(() => document.body.classList.add('sidebar-open'));
  // The first tap opens the list of options and the second takes the one containing the given
  // text.
  const choose = async (control: string, choice: string) => {
    await fingers.tap(page.locator(control));
    await fingers.tap(page.locator('.sel-dialog-opt', { hasText: choice }));
  };
  const second = '.sb-subsection:has(h5:text("Oscillator 2")) h5 select-button';
  await choose(second, 'Noise');
  await expect.poll(() => captions(page, 'Oscillator 2')).toEqual(['Level', 'Tone', 'Density']);
  await choose(second, 'Disabled');
  await expect.poll(() => captions(page, 'Oscillator 2')).toEqual([]);

  // More than one visible control may carry this label; the first is taken.
  await choose('.sb-select-wrap:has(label:text-is("Type")) select-button:visible >> nth=0', 'Drum synth');
  // This heading shows that the drum synth's panel has been drawn, so the captions can be read
  // once without polling.
  await page.waitForSelector('h6:text("Transient")');
  expect((await captions(page, 'Output')).slice(0, 5)).toEqual(['Level', 'Pan', 'Reverb', 'Delay', 'Attack']);
  expect(errors).toEqual([]);
});

test('a lane owns its knob until it is removed, and one undo brings back both', async () => {
  const { page, fingers, param, errors } = await openSynth();
  const lane = () => page.evaluate(() => app._lanesOf(app._curSlot, 0)!.map(({ id }) => id));
  const locked = page.locator('.knob-lane-locked .knob-label');
  await page.evaluate(async () => {
    // Each point's value equals its time, giving the points (0, 0) and (0.5, 0.5).
    const points = [0, 0.5].map((t) => ({ t, v: t, b: 0 }));
    const added = { target: 'filterFreq', stepCount: 16, lengthBeats: 4, snapToSteps: false, points };
    app._emitSlotTrackEdit('addLane', app._viewPattern, app._selTrack, { lane: added });
    app._renderSidebarAfterEdit();
  });
  await expect.poll(() => locked.allTextContents()).toEqual(['Freq']);
  await fingers.drag(knob(page, 'Filter 1', 'Freq').locator('svg'), 0, 120);
  // A poll would pass at once on the old value. The fixed wait gives a wrongly accepted drag time
  // to reach the store before the check.
  await page.waitForTimeout(300);
  expect(await param('filterFreq')).toBe(12000);

  // The id is kept from before the removal, so the undo has to restore this same lane and not one
  // like it.
  const [id] = await lane();
  // The id is handed over as an argument because a function run in the page cannot see the test's
  // own variables.
  await page.evaluate((id) => {
    app._removeAutomationLane(app._selTrack!, id);
    app._scheduleSidebarRender();
  }, id);
  await expect.poll(() => locked.count()).toBe(0);
  // Undo is tapped only once the history holds a step.
  await page.waitForFunction(() => (app._snap('history')?.undoDepth ?? 0) > 0);
  await page.tap('#undo-btn');
  await expect.poll(lane).toEqual([id]);
  await expect.poll(() => locked.allTextContents()).toEqual(['Freq']);
  expect(errors).toEqual([]);
});

test('a value is typed', async () => {
  const { page, param } = await openSynth();
  await knob(page, 'Filter 1', 'Q').dblclick();
  const field = page.locator('.knob-dialog-val-stack input');
  await field.fill('7.5');
  await page.locator('.knob-dialog-btn', { hasText: 'OK' }).tap();
  // The knob shows the typed value with two decimals as soon as the dialog closes, while the store
  // may take a moment and is polled.
  expect(await knob(page, 'Filter 1', 'Q').locator('.knob-value').textContent()).toBe('7.50');
  await expect.poll(() => param('filterQ')).toBe(7.5);
});

test('a track is renamed, also when the next tap is on the grid', async () => {
  const { page } = await openSynth();
  await page.locator('.sb-tab-btn', { hasText: 'Track' }).tap();
  await page.locator('.sb-tab.active:has-text("Track")').waitFor();
  // The spaces around the name must be gone in the grid, where the text is compared exactly. No
  // key confirms the entry: the tap on the step that follows has to do it.
  await page.locator('#sb-title-input').fill(' Night bus ');
  await page.locator('.seq-step[data-step="4"]').tap();
  await expect.poll(() => page.locator('.seq-pad-btn').first().textContent()).toBe('Night bus');
  // The same tap must also do its own work and bring the Step tab forward, not just end the
  // typing.
  await page.locator('.sb-tab.active:has-text("Step")').waitFor();
});

test('a step gets another note, another pitch and a chance, a slide being one undo entry', async () => {
  const { page, fingers, errors } = await openSynth('laptop');
  const cell = page.locator('.seq-step[data-step="4"]').first();
  const notes = page.locator('.step-note-edit');
  await fingers.tap(cell);
  // Tapping the empty step gives it one note, and the add button makes it two.
  await expect.poll(() => notes.count()).toBe(1);
  await fingers.tap(page.locator('.note-add-btn'));
  await expect.poll(() => notes.count()).toBe(2);

  await fingers.tap(notes.first().locator('select-button.sb-note-sel'));
  await fingers.tap(page.locator('.sel-dialog-opt', { hasText: 'G5 (79)' }));
  await expect.poll(() => cell.textContent()).toContain('G5');

  // Read after the note edits, so that the slide alone accounts for the difference of one.
  const steps = await undoDepth(page);
  const chance = page.locator('.sb-range-wrap', { hasText: 'Chance %' }).first();
  // The slide passes through many values on its way left, yet may add just one entry to the
  // history.
  await fingers.drag(chance.locator('input'), -60, 0);
  const stored = () => page.evaluate(() => app._stepAt(app._stepTarget())!.chance);
  await expect.poll(stored).toBeLessThan(60);
  await expect.poll(() => undoDepth(page)).toBe(steps + 1);

  // The second note goes, leaving the one whose pitch was changed.
  await fingers.tap(notes.nth(1).locator('.step-note-del'));
  await expect.poll(() => notes.count()).toBe(1);
  expect(errors).toEqual([]);
});
