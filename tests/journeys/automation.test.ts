/** A musician draws curves over a pattern, records a knob into one, and gives a single step a sound of its own. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { ProjectStore } from '../../host/engine/store/store';
import { Player, RENDER_SEED } from '../../host/sound/player';
import { openGrid } from '../grid';
import { openSynth, steadiness } from '../synth';
import { middleOf } from '../touch';

/**
 * The global lives in the browser page, so it can be used only inside functions that page.evaluate
 * sends there. Such a function cannot see the variables of the test, and whatever it needs must be
 * passed as an argument.
 */
declare const app: PelmatraApp;

/**
 * Reads the first lane of the track at index 0 in the current pattern. A missing list and an empty
 * one both come back as null, which the wait after the lane is deleted relies on.
 */
const lane = (page: Page) => page.evaluate(() => app._lanesOf(app._curSlot, 0)?.[0] ?? null);
/**
 * The void drops whatever the refresh resolves to, so nothing has to be carried back from the
 * page.
 */
const settled = (page: Page) => page.evaluate(async () => void (await app._refreshed()));

// Both sizes go through the same edits, but only landscape needs a tap on the small preview before
// the editable curve is used. The sound is judged next to the data: steadiness must fall while the
// lane cuts the gain and rise once the points are gone.
test.each(['landscape', 'phone'] as const)('a lane is drawn while the music plays, %s', async (size) => {
  const { page, fingers, errors } = await openSynth(size);
  const tap = (selector: string) => fingers.tap(page.locator(selector).first());
  await page.evaluate(() => app._openSidebar());
  await tap('#play-btn');
  await tap('.sb-tab-btn:text-is("Track")');
  await tap('.auto-add-btn');
  await page.waitForSelector('.auto-lane');
  expect(await lane(page)).toMatchObject({ target: 'gain', stepCount: 16, lengthBeats: 4, points: [] });
  if (size === 'landscape') await tap('.auto-lane .env-curve-preview');

  // Full in the first half, silent in the second; the last point goes past its neighbour and over the edge.
  const curve = page.locator('.lane-curve');
  // Turns lane coordinates into screen pixels. The value grows upwards while y grows downwards, so
  // v = 1 is the top edge and v = 0.02 lies 98 percent of the way down. The box is measured on
  // each call because scrolling may have moved it.
  const at = async (t: number, v: number) => {
    const box = (await curve.locator('.auto-curve-bg').boundingBox())!;
    return [box.x + t * box.width, box.y + (1 - v) * box.height] as const;
  };
  // Without a target this is a tap, otherwise a drag in six moves. The scrolling must come before
  // the points are measured, and the wait at the end lets one edit arrive before the next press
  // builds on it.
  const draw = async (t: number, v: number, toT = t, toV = v) => {
    await curve.scrollIntoViewIfNeeded();
    await fingers.down(1, ...(await at(t, v)));
    if (toT !== t || toV !== v) await fingers.move(1, ...(await at(toT, toV)), 6);
    await fingers.up(1);
    await settled(page);
  };
  await middleOf(curve);
  await draw(0.02, 0.5);
  await draw(0.45, 0.5);
  await draw(0.57, 0.02);
  await draw(0.25, 0.02, 1.02, -0.05);
  const points = (await lane(page))!.points;
  // Times land on the nearest of 16 steps: 0.45 is 7.2 steps and becomes 7/16 = 0.4375, and 0.57
  // is 9.12 steps and becomes 9/16 = 0.5625. The drag to 1.02 stops at 0.999, just inside the
  // lane, and its value of -0.05 stops at 0.
  expect(points.map(({ t }) => t)).toEqual([0, 0.4375, 0.5625, 0.999]);
  expect(points.at(-1)!.v).toBe(0);
  await expect.poll(() => steadiness(page)).toBeLessThan(0.2);
  // The open curve follows the store too.
  await tap('#undo-btn');
  await expect.poll(() => curve.locator('.auto-curve-handle').count()).toBe(3);
  await tap('#redo-btn');
  await expect.poll(() => curve.locator('.auto-curve-handle').count()).toBe(4);

  // The slider stays under the finger while every sample of it is an edit.
  const slider = page.locator('.auto-lane .sb-range-wrap:has-text("Beats") input');
  // The handle stays tied to this one input element. A locator would look it up again and quietly
  // find a replacement, so only the handle can show that a redraw took the slider away during the
  // drag.
  const handle = await slider.elementHandle();
  await slider.evaluate((input) => input.scrollIntoView({ block: 'center' }));
  const box = (await slider.boundingBox())!;
  const y = box.y + box.height / 2;
  await fingers.down(1, box.x + box.width * 0.06, y);
  await fingers.move(1, box.x + box.width * 0.4, y, 10);
  // The finger is still down here, so the new length must have reached the store during the drag
  // and not on release.
  await expect.poll(async () => (await lane(page))!.lengthBeats).toBeGreaterThan(20);
  expect(await handle!.evaluate((input) => input.isConnected)).toBe(true);
  await fingers.up(1);
  // One undo must go from more than 20 beats straight back to 4, which holds only if all the
  // samples of the drag form a single undo step.
  await tap('#undo-btn');
  await expect.poll(async () => (await lane(page))!.lengthBeats).toBe(4);

  await tap('.auto-clear-btn');
  await expect.poll(async () => (await lane(page))!.points).toEqual([]);
  // A lane without points leaves the gain alone, so the level becomes even again although the lane
  // itself still exists.
  await expect.poll(() => steadiness(page)).toBeGreaterThan(0.4);
  await tap('.auto-lane .lfo-del-btn');
  await expect.poll(() => lane(page)).toBe(null);
  // Deleting the lane must also close the large editor that was open on it.
  expect(await page.locator('.lane-main-wrap').count()).toBe(0);
  expect(errors).toEqual([]);
});

test('a knob is recorded into its lane, and the lane plays it back', async () => {
  const { page, fingers, errors } = await openSynth('phone');
  const tap = (selector: string) => fingers.tap(page.locator(selector).first());
  await page.evaluate(() => app._openSidebar());
  await tap('#record-btn');
  await tap('#play-btn');
  // The knob is left alone until live recording is reported, because the movements below have to
  // end up as points.
  await expect.poll(() => page.evaluate(() => app._isLiveRecording())).toBe(true);
  const knob = page.locator('.knob-wrap:has(.knob-label:text-is("Level")) svg').first();
  const { x, y } = await middleOf(knob);
  await fingers.down(1, x, y);
  // Each offset counts from where the press began, not from the previous stop, so going from 260
  // to -200 is a sweep of 460 pixels. The pauses spread the sweeps over the running pattern.
  for (const dy of [260, -200, 260, -200]) {
    await fingers.move(1, x, y + dy, 6);
    await page.waitForTimeout(350);
  }
  await fingers.up(1);
  await tap('#record-btn');
  // Until the lane exists this is undefined, which fails the comparison and keeps the poll
  // waiting.
  await expect.poll(async () => (await lane(page))?.points.length).toBeGreaterThan(4);
  expect((await lane(page))!.target).toBe('gain');
  await page.waitForSelector('.knob-lane-locked:has(.knob-label:text-is("Level"))');
  await expect.poll(() => steadiness(page)).toBeLessThan(0.5);
  // Under a mouse it offers a drag only while there is something to record.
  const cursor = () => knob.evaluate((el) => getComputedStyle(el).cursor);
  expect(await cursor()).toBe('pointer');
  // Recording was switched off above, so the knob with a lane showed a plain pointer. Arming it
  // again must bring the drag cursor back.
  await tap('#record-btn');
  await expect.poll(cursor).toBe('ns-resize');
  expect(errors).toEqual([]);
});

test.each([
  ['a new project', () => app._newProject()],
  ['a pattern on a new kit', () => app._addPattern({ name: 'Empty', kit: 'new' })],
])('the voice graph closes over %s, which has no track to draw', async (_, begin) => {
  const { page, fingers, errors, late } = await openGrid('landscape', 16);
  await fingers.tap(page.locator('.seq-pad-btn[data-pad="0"]'));
  await fingers.tap(page.locator('#sidebar .sb-tab-btn:text-is("Synth")'));
  await fingers.tap(page.locator('#sidebar button:text-is("Graph")'));
  await page.waitForSelector('.graph-main-wrap .voice-graph-svg path');
  await late(150);
  // The table holds functions that name the page's global, so they are handed over to run there
  // and never called in the test itself.
  await page.evaluate(begin);
  await page.waitForSelector('.graph-main-wrap', { state: 'detached' });
  // Opening a dialog afterwards shows that the page still answers to taps once the graph has gone.
  await fingers.tap(page.locator('.seq-add-btn'));
  await page.waitForSelector('.knob-dialog-overlay');
  expect(errors).toEqual([]);
});

test('the voice graph follows the keys and the sound, and gives the grid back', async () => {
  const { page, fingers, errors } = await openSynth('landscape');
  const tap = (selector: string) => fingers.tap(page.locator(selector).first());
  const label = () => page.locator('.voice-graph-label').textContent();
  // The outline of the last slice serves as a fingerprint: any change in the drawn wave changes
  // this string.
  const picture = () => page.locator('.voice-graph-slice').last().getAttribute('d');
  await tap('.sb-btn:text-is("Graph")');
  await page.waitForSelector('.voice-graph-slice');
  expect(await page.locator('#steps-area').isVisible()).toBe(false);
  await expect.poll(label).toMatch(/^C4 {2}· {2}.+ m?s$/);

  const before = await picture();
  const keys = (await page.locator('.kb-row').boundingBox())!;
  await fingers.down(1, keys.x + keys.width * 0.6, keys.y + keys.height * 0.9);
  await fingers.up(1);
  await expect.poll(label).not.toMatch(/^C4/);
  await expect.poll(picture).not.toBe(before);
  // The new baseline is taken after the key has changed the picture, so that the next difference
  // can only be put down to the filter knob.
  const played = await picture();
  const cutoff = page.locator('.sb-subsection:has(> h5:has-text("Filter 1")) .knob-wrap:has-text("Freq") svg').first();
  await fingers.drag(cutoff, 0, 120);
  await expect.poll(picture).not.toBe(played);

  // A picture that lands under a pressed button leaves it its click.
  await page.locator('.voice-graph-mode:text-is("1")').hover();
  await page.mouse.down();
  // A click needs its press and release on the same element. If the repaint replaced the button,
  // no click would come and the oscillator view awaited below would not open.
  await page.evaluate(() => app._repaintVoiceGraph());
  await page.mouse.up();
  await page.waitForSelector('.voice-graph-osc');
  await tap('.main-area-close');
  await expect.poll(() => page.locator('#steps-area').isVisible()).toBe(true);
  expect(errors).toEqual([]);
});

/** The energy of each sixteenth of one bar, as the Play button would have it. */
function sixteenths(store: ProjectStore): number[] {
  const rate = 32000;
  // Every call starts a new player from the same seed, so two renders can be compared step by
  // step.
  const player = new Player(rate, RENDER_SEED, 0);
  player.stage(store.project, 1);
  player.command(1, ['transportPlay', 0, false]);
  return Array.from({ length: 16 }, () => {
    // 32000 / 8 is 4000 frames or 0.125 seconds, which is a sixteenth at 120 beats per minute.
    // Sixteen of them make a bar of two seconds, and at another tempo the slices would no longer
    // match the steps.
    const frames = rate / 8;
    const [left, right] = [new Float32Array(frames), new Float32Array(frames)];
    player.render(left, right, frames);
    // Only the left channel is summed, which is enough to compare two renders of the same project.
    return left.reduce((sum, sample) => sum + sample * sample, 0);
  });
}

test('one step has a sound and a modulator of its own, and is alone in it', async () => {
  const { page, fingers, errors } = await openSynth('phone');
  const tap = (selector: string) => fingers.tap(page.locator(selector).first());
  // Steps count from zero, so this is the ninth one, where the third beat begins.
  const step = 8;
  await page.evaluate((at) => {
    app._takeStep(app._trackIdAt(0)!, at);
    app._openSidebarPanel();
  }, step);
  await tap('.sb-voice-override h4');
  await page.waitForSelector('.sb-voice-override .sb-subsection');
  await tap('.sb-voice-override .mod-add-btn:text-is("Add LFO")');
  await tap('.sb-voice-override .mod-target-row select-button');
  await fingers.tap(page.locator('.sel-dialog-opt').getByText('All oscs level', { exact: true }));
  await page.waitForSelector('.sb-voice-override .lfo-controls:not(.hidden)');
  const depth = page.locator('.sb-voice-override .knob-wrap:has(.knob-label:text-is("Depth")) svg');
  await fingers.drag(depth.last(), 0, 300);
  const filter = page.locator('.sb-voice-override .sb-subsection:has(> h5:has-text("Filter 1"))');
  const cutoff = filter.locator('.knob-wrap:has(.knob-label:text-is("Freq"))');
  await fingers.drag(cutoff.locator('svg'), 0, 160);
  await expect.poll(() => cutoff.evaluate((knob) => knob.classList.contains('voice-overridden'))).toBe(true);
  await settled(page);

  // The project leaves the page as saved text and is rendered in the test, so the check also
  // covers that the step's own sound survives saving and loading.
  const text = await page.evaluate(() => new Promise<string | null>((done) => app.engine.saveProject(done)));
  const store = new ProjectStore();
  store.loadProject(text!);
  const own = sixteenths(store);
  const slot = store.project.patterns[0].id;
  const pad = store.project.kits[store.project.kitIndex[0].id].order[0];
  // The same store is edited to get the reference, so the render with the override has to be
  // finished before this line.
  store.applyEdit(JSON.stringify({ op: 'setStepOverrideEnabled', slot, pad, step, enabled: false }));
  const plain = sixteenths(store);
  // Keeps the steps whose energy differs by more than 30 percent: a ratio of 1.4 counts, one of
  // 0.9 does not. A step that is silent in both renders gives NaN, which compares as false and is
  // left out.
  const changed = own.flatMap((energy, at) => (Math.abs(energy / plain[at] - 1) > 0.3 ? at : []));
  expect(changed).toEqual([step]);
  expect(errors).toEqual([]);
});
