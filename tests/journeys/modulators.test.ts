/** A musician makes a sound move: LFOs, envelopes, links between them, and an envelope drawn by hand. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { OpenOptions } from '../app';
import { drawn } from '../grid';
import { openSynth, steadiness } from '../synth';
import { middleOf } from '../touch';

declare const app: PelmatraApp;

async function openMods(size: OpenOptions['size']) {
  const opened = await openSynth(size);
  const { page, tap, pick } = opened;
  await page.evaluate(() => app._openSidebar());
  // Matches the name exactly, so that "LFO 1" would not also find an "LFO 10".
  const entry = (name: string) => `.lfo-entry:has(.mod-name:text-is("${name}"))`;
  const row = (name: string, label: string) =>
    `${entry(name)} .sb-select-wrap:has(label:text-is("${label}")) select-button`;
  // `name` is what the app will call the new modulator, so the caller must know how many there are
  // already. The controls are hidden until a target is chosen; waiting for them makes the next
  // pick or drag possible.
  const add = async (kind: 'Env' | 'LFO', name: string, target: string) => {
    await tap(`.mod-add-btn:text-is("Add ${kind}")`);
    await page.waitForSelector(entry(name));
    await pick(row(name, 'Target'), target);
    await page.waitForSelector(`${entry(name)} .lfo-controls:not(.hidden)`);
  };
  return { ...opened, entry, row, add };
}

/**
 * Envelopes come first and LFOs after them, whatever the order in which they were added.
 */
const targets = (page: Page) =>
  page.evaluate(() => [...app._padEnvs(0), ...app._padLfos(0)].map(({ target }) => target));

test('an LFO opens and shuts the filter, until it is undone', async () => {
  const { page, fingers, tap, pick, entry, row, add, errors } = await openMods('phone');
  await add('LFO', 'LFO 1', 'Filter 1 Freq');
  await pick(row('LFO 1', 'Wave'), 'Square');
  const depth = page.locator(`${entry('LFO 1')} .knob-wrap:has(.knob-label:text-is("Depth"))`);
  // Upwards is more; the drag ends at the full depth of 1.00, where a square wave makes the
  // greatest difference.
  await fingers.drag(depth.locator('svg'), 0, -140);
  await expect.poll(() => depth.locator('.knob-value').textContent()).toBe('1.00');
  await page.evaluate(() => app._closeSidebar());
  await tap('#play-btn');
  // The filter jumps between open and shut, so the sound is uneven. The limit here and the 0.4
  // further down leave a gap, so that no reading can pass for both.
  await expect.poll(() => steadiness(page)).toBeLessThan(0.2);

  // It was added, aimed, given a wave and a depth.
  for (let left = 4; left > 0; left--) {
    const depthNow = await page.evaluate(() => app._snap('history')!.undoDepth);
    await tap('#undo-btn');
    // Undo is answered later than the tap. Without waiting for the depth to fall, the next pass
    // could read the old one.
    await expect.poll(() => page.evaluate(() => app._snap('history')!.undoDepth)).toBe(depthNow - 1);
  }
  await expect.poll(() => targets(page)).toEqual([]);
  await expect.poll(() => steadiness(page)).toBeGreaterThan(0.4);
  expect(errors).toEqual([]);
});

test('an LFO that may no longer drive another is seen to be dead at once, and to live again', async () => {
  const { page, pick, tap, entry, row, add, errors } = await openMods('landscape');
  await add('LFO', 'LFO 1', 'Filter 1 Freq');
  await add('LFO', 'LFO 2', 'LFO 1 › Offset');
  await drawn(page);
  // Nobody draws the panel anew for it.
  await page.locator(entry('LFO 2')).evaluate((el) => el.setAttribute('data-same', ''));
  // A retriggered LFO may not drive one that runs freely. The link is dead until LFO 1 is
  // retriggered as well.
  await pick(row('LFO 2', 'Type'), 'Retrigger');
  await page.waitForSelector(`${entry('LFO 2')}.mod-orphaned[data-same]`);
  await pick(row('LFO 1', 'Type'), 'Retrigger');
  await page.waitForSelector(`${entry('LFO 2')}[data-same]:not(.mod-orphaned)`);
  await tap(row('LFO 2', 'Type'));
  await page.waitForSelector('.sel-dialog-opt');
  expect(errors).toEqual([]);
});

test('a modulator drives another, is left alone when that goes, and finds it again', async () => {
  const { page, fingers, tap, entry, row, add, errors } = await openMods('landscape');
  await add('Env', 'Envelope 1', 'Filter 1 Q');
  await add('LFO', 'LFO 1', 'Envelope 1 › Depth');
  await expect.poll(() => page.locator(`${entry('Envelope 1')} .mod-driven`).textContent()).toBe('LFO 1 → Depth');

  await tap(`${entry('Envelope 1')} .lfo-del-btn`);
  await page.waitForSelector(`${entry('LFO 1')}.mod-orphaned`);
  // The target is a custom element that keeps its text in a property, so it is read there and not
  // from the page's text.
  const aimed = () => page.locator(row('LFO 1', 'Target')).evaluate((select) => (select as { label?: string }).label);
  // The LFO keeps its aim though the envelope is gone, which is what lets Undo join the two again.
  // It is not deleted along with what it drove.
  expect(await aimed()).toBe('Envelope (removed) › Depth');
  expect(await page.locator('.lfo-entry').count()).toBe(1);

  await tap('#undo-btn');
  await page.waitForSelector(`${entry('LFO 1')}:not(.mod-orphaned)`);
  await expect.poll(aimed).toBe('Envelope 1 › Depth');

  // A copy of it cannot drive the same.
  await tap(`${entry('LFO 1')} .lfo-copy-btn`);
  await tap('.mod-paste-btn:text-is("Paste LFO")');
  const taken = page.locator('.sel-dialog-opt').getByText('Envelope 1 › Depth', { exact: true });
  expect(await taken.isDisabled()).toBe(true);
  await fingers.tap(page.locator('.sel-dialog-opt').getByText('Envelope 1 › Attack', { exact: true }));
  await page.waitForSelector(entry('LFO 2'));
  // The third part of a target names the knob of another modulator. The envelope aims at the
  // filter and has no such part, hence undefined; the LFOs follow as depth and attack.
  await expect
    .poll(() => targets(page).then((all) => all.map((key) => key.split(':')[2])))
    .toEqual([undefined, 'depth', 'attack']);

  // Led to the clock and away again, an LFO goes on at its pace: a quarter at 120 beats a minute.
  const sync = `${entry('LFO 1')} .lfo-check-wrap input`;
  // Found by its place, because its label changes between "Speed" and "Speed (Hz)".
  const speed = page.locator(`${entry('LFO 1')} .lfo-knobs .knob-wrap`).first();
  // Else the tabs may lie over it.
  await page.locator(sync).evaluate((check) => check.scrollIntoView({ block: 'center' }));
  // Label and value read as one text. At 120 beats a minute a quarter lasts half a second, so
  // leaving the clock must show 2.00 Hz and not a speed from before.
  for (const shown of ['Speed1/4', 'Speed (Hz)2.00']) {
    await tap(sync);
    await expect.poll(() => speed.textContent()).toBe(shown);
  }
  expect(errors).toEqual([]);
});

test('an envelope is drawn on the main area, and its small picture follows the finger', async () => {
  const { page, fingers, tap, pick, row, add, errors } = await openMods('landscape');
  await add('Env', 'Envelope 1', 'Filter 1 Freq');
  await pick(row('Envelope 1', 'Shape'), 'Custom (editable)');
  await tap('.env-curve-preview');
  const surface = page.locator('.env-main-wrap .env-curve-svg');
  await surface.waitFor();
  // The drawing takes the place of the steps, which come back when it is closed.
  expect(await page.locator('#steps-area').isVisible()).toBe(false);

  const points = () => page.evaluate(() => app._padEnvs(0)[0].points!.map(({ t, v }) => [t, v]));
  // The paths in page order: the small picture in the sidebar first, then the large one.
  const lines = () => page.locator('.auto-curve-line').evaluateAll((all) => all.map((line) => line.getAttribute('d')));
  const before = await points();
  const steps = await page.evaluate(() => app._snap('history')!.undoDepth);
  const end = await middleOf(surface.locator('.auto-curve-handle').last());
  await fingers.down(1, end.x, end.y);
  await fingers.move(1, end.x - 60, end.y - 80, 8);
  // Read while the finger is still down, so the small picture has to follow the movement itself
  // and not just the finished curve.
  const [small, large] = await lines();
  expect(small).toBe(large);
  await fingers.up(1);
  await expect.poll(async () => (await points()).at(-1)![1]).toBeGreaterThan(0.2);
  // Eight moves of the finger, but one entry in the history.
  await expect.poll(() => page.evaluate(() => app._snap('history')!.undoDepth)).toBe(steps + 1);

  await tap('#undo-btn');
  await expect.poll(points).toEqual(before);
  // Undo must reach the picture too: restored points under an old line would be wrong.
  await expect.poll(async () => (await lines())[1]).not.toBe(large);
  await tap('.env-main-wrap .main-area-close');
  await expect.poll(() => page.locator('#steps-area').isVisible()).toBe(true);
  expect(errors).toEqual([]);
});

test('upright, the last point of a curve says how long it takes, and all else keeps its moment', async () => {
  const { page, fingers, pick, row, add, errors } = await openMods('phone');
  await add('Env', 'Envelope 1', 'Filter 1 Freq');
  await pick(row('Envelope 1', 'Shape'), 'Custom (editable)');
  const handles = page.locator('.env-curve-svg .auto-curve-handle');
  await expect.poll(() => handles.count()).toBe(4);
  // Points and sustain start are stored as fractions of the whole time, so they are turned into
  // milliseconds to be compared. If one second becomes two, a point at 0.1 has to move to 0.05 to
  // stay at 100 ms.
  const moments = () =>
    page.evaluate(() => {
      const { points = [], timeSecs = 0, sustainStart = 0 } = app._padEnvs(0)[0];
      return [...points.map(({ t }) => t), sustainStart].map((t) => Math.round(t * timeSecs * 1000));
    });
  // The gap skips the old moment of the last point, the one that is about to change.
  const [start, attack, decay, , rest] = await moments();
  const steps = await page.evaluate(() => app._snap('history')!.undoDepth);

  await fingers.longPress(handles.last());
  await page.locator('input[aria-label="Pos"]').fill('2');
  await fingers.tap(page.locator('.knob-dialog-ok'));
  await expect.poll(moments).toEqual([start, attack, decay, 2000, rest]);
  const duration = page.locator('.knob-wrap:has(.knob-label:text-is("Duration")) .knob-value');
  await expect.poll(() => duration.textContent()).toBe('2.00');
  // Time, points and sustain start change together, and one Undo has to cover them all.
  await expect.poll(() => page.evaluate(() => app._snap('history')!.undoDepth)).toBe(steps + 1);
  expect(errors).toEqual([]);
});
