/** Presses as fast as hands are, on controls that are redrawn in between: each of them counts. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { atOnce, drawn, openGrid, tapAt } from '../grid';
import { middleOf } from '../touch';

declare const app: PelmatraApp;
/** Notes that the keys have begun. */
declare let notes: number;

type Grid = Awaited<ReturnType<typeof openGrid>>;
type Place = Awaited<ReturnType<typeof middleOf>>;

/**
 * One kind of fast pressing. The places are worked out before the first press, and the number is
 * read before and after, so it must rise by as many as there are places.
 */
interface Honest {
  /** Where the presses go, in their order. */
  readonly places: (grid: Grid) => Promise<readonly Place[]>;
  /** A number that each press moves on by one. */
  readonly made: (page: Page) => Promise<number>;
}

/**
 * Shorter than a redraw may take, so a press can fall on a control that is just being replaced.
 */
const GAP_MS = 60;

const on =
  (selector: string, times: number) =>
  async ({ page }: Grid) => {
    // Measured once and used for all presses, as a hand would: it does not look again for a
    // control that was redrawn.
    const place = await middleOf(page.locator(selector).first());
    return Array.from({ length: times }, () => place);
  };
const onKeys =
  (...keys: number[]) =>
  ({ page }: Grid) =>
    Promise.all(keys.map((key) => middleOf(page.locator('.kb-white').nth(key))));
const played = (page: Page) => page.evaluate(() => notes);

/**
 * The cases run one after another in the same app, in this order. They can, because each is judged
 * by the difference it makes and not by a total.
 */
const HONEST: Readonly<Record<string, Honest>> = {
  'a drummer on one key': { places: onKeys(3, 3, 3, 3, 3, 3), made: played },
  'a drummer on two neighbouring keys': { places: onKeys(3, 4, 3, 4, 3, 4), made: played },
  'steps written along a row': {
    // Eight different cells, so that no press falls on an entry that an earlier one has made.
    places: ({ at }) => Promise.all([3, 4, 5, 6, 7, 8, 9, 10].map((column) => at(column))),
    made: (page) => page.evaluate(() => app._curSlot.tracks[0].pattern.steps.filter(({ active }) => active).length),
  },
  'the next page, and the next': {
    places: on('[aria-label="Next page"]', 3),
    made: (page) => page.evaluate(() => app._pageOf(app._viewPattern, app._trackIdAt(0))),
  },
  'an octave, and another': { places: on('.oct-btn >> nth=1', 2), made: (page) => page.evaluate(() => app.octave) },
};

test.each([
  ['smallPhone', 'finger'],
  ['laptop', 'mouse'],
] as const)('on a %s, by %s, also when the engine is late', async (size, by) => {
  const grid = await openGrid(size, 64);
  const { page, fingers } = grid;
  // Puts a counter before the app's own note start and then calls it as usual. It has to be a
  // plain function, since an arrow function would lose the app as its `this`.
  await page.evaluate(() => {
    const begin = app._kbNoteOn;
    Object.assign(globalThis, { notes: 0 });
    app._selectPad(app._trackIdAt(0)!);
    app._kbNoteOn = function (...note) {
      notes++;
      begin.apply(this, note);
    };
  });
  // Comes after the setup, so that the lateness falls on the presses and not on the selecting of
  // the track.
  await grid.late(300);
  const counted: Record<string, number> = {};
  const wanted: Record<string, number> = {};
  for (const [name, { places, made }] of Object.entries(HONEST)) {
    const presses = await places(grid);
    const before = await made(page);
    const sent: Promise<void>[] = [];
    for (const place of presses) {
      // Not awaited here: waiting for a press to finish would stretch the gap and let the app
      // catch up. The promises are gathered and awaited together after the last press, so a failed
      // one still fails the test.
      sent.push(by === 'mouse' ? page.mouse.click(place.x, place.y) : tapAt(fingers, place));
      await page.waitForTimeout(GAP_MS);
    }
    await Promise.all(sent);
    wanted[name] = presses.length;
    // The number may follow from an answer of the engine, so it is read once the grid is drawn.
    await drawn(page);
    counted[name] = (await made(page)) - before;
  }
  // Compared as a whole, so that a failure names the cases that lost or doubled a press.
  expect(counted).toEqual(wanted);
});

/**
 * For each control, what its double tap brings about: track 1 is muted, the entry is gone, the
 * dialog for a knob's value is open.
 */
const TWICE: Readonly<Record<string, (page: Page) => Promise<boolean>>> = {
  '.seq-pad-btn[data-pad="1"]': (page) => page.evaluate(() => app.mutedPads.has(1)),
  '.seq-step.active': async (page) => (await page.locator('.seq-step.active').count()) === 0,
  '#sidebar .knob-canvas >> nth=1': (page) => page.locator('#knob-value-dialog').isVisible(),
};

test.each(Object.entries(TWICE))('two taps on %s are a double one while the other thumb plays', async (what, done) => {
  const { page, fingers } = await openGrid('landscape', 16, [3, 1]);
  await page.evaluate(() => app._selectPad(app._trackIdAt(0)!));
  // So near to the names and cells that one finger could do it all.
  const key = await middleOf(page.locator('.kb-white').first());
  // Both places are taken before the first tap, as the taps themselves may redraw or move things.
  const thing = await middleOf(page.locator(what));
  await atOnce(page);
  // The two taps on the key come close together, and one more falls between the two on the
  // control. Neither may be counted towards the control's double tap.
  for (const place of [key, key, thing, key]) await tapAt(fingers, place);
  // Whatever the first tap shows is drawn anew by now.
  await page.evaluate(() => app._renderCurrentSidebar());
  // One tap on the control must not be enough, even with the key's taps around it.
  expect(await done(page)).toBe(false);
  // The second tap may meet an element that was drawn after the first, and still has to complete
  // the pair.
  await tapAt(fingers, thing);
  await expect.poll(() => done(page)).toBe(true);
});
