/** What teaches the app: the quick start, offered once, and the manual. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openApp } from '../app';
import { touch } from '../touch';

const shownPage = (page: Page) => page.getAttribute('.quick-start-dot.active', 'aria-label');
/**
 * A count answers at once, also with 0, and does not wait for the dialog. Before a 0 means
 * anything, the start must have settled.
 */
const isOffered = (page: Page) => page.locator('.quick-start-dialog').count();
/** Long enough for a start to have offered what it has to offer. */
const settled = async (page: Page) => {
  // Cells in the grid show that the app is up. The pause after them gives a late dialog the time
  // to appear and be counted.
  await page.waitForSelector('.seq-step');
  await page.waitForTimeout(500);
};

test('the quick start comes with the first start, turns by swipes and dots, and leads to the manual', async () => {
  const { page, errors } = await openApp({ quickStart: true });
  // Kept to show that neither the dialog nor the manual leaves a trace in the address.
  const address = page.url();
  await page.waitForSelector('.quick-start-dialog');
  expect(await page.locator('.quick-start-dot').count()).toBe(6);
  expect(await shownPage(page)).toBe('Page 1');

  const fingers = await touch(page);
  await fingers.drag(page.locator('.quick-start-pane'), -60, 0, 2);
  await expect.poll(() => shownPage(page)).toBe('Page 2');
  /** The page that each travel leads to, all in one go. */
  const travels = [
    ['touch', 39, 0],
    ['touch', -100, 60],
    ['mouse', -100, 0],
    ['touch', -40, 20],
    ['touch', 200, 0],
    ['pen', 60, 0],
    ['touch', 60, 0],
  ] as const;
  // Starting on page 2: 39 is too short, 60 down on 100 across is too slanted, and a mouse does
  // not swipe. 40 with a slant of 20 turns to page 3, 200 goes back by one page and no more, a pen
  // works like a finger, and before page 1 there is nothing.
  const pages = await page.evaluate(
    (all) =>
      all.map(([pointerType, dx, dy]) => {
        // Looked up anew for each travel, so that the events reach the pane that is in the
        // document even if a turn has replaced it.
        const pane = document.querySelector('.quick-start-pane')!;
        const at = { pointerType, pointerId: 7 };
        // Down and up come without moves between them, so the distance from one to the other has
        // to decide. The dot is read straight afterwards, which means that the turn must be done
        // when the event returns.
        pane.dispatchEvent(new PointerEvent('pointerdown', { ...at, clientX: 200, clientY: 200 }));
        pane.dispatchEvent(new PointerEvent('pointerup', { ...at, clientX: 200 + dx, clientY: 200 + dy }));
        return [...document.querySelectorAll('.quick-start-dot')].findIndex((dot) => dot.matches('.active')) + 1;
      }),
    travels,
  );
  expect(pages).toEqual([2, 2, 2, 3, 2, 1, 1]);
  await page.tap('.quick-start-dot:last-child');
  await expect.poll(() => shownPage(page)).toBe('Page 6');
  // Waits until a single page is left, so that the link tapped next cannot be found in another.
  await expect.poll(() => page.locator('.quick-start').count()).toBe(1);

  await page.tap('.quick-start a');
  await page.waitForSelector('#help-view:not(.hidden)');
  expect(await isOffered(page)).toBe(0);
  // Escape closes the manual and brings back the app's own layout, not the dialog that led there.
  await page.keyboard.press('Escape');
  expect(await page.isVisible('#layout')).toBe(true);
  expect(page.url()).toBe(address);
  expect(errors).toEqual([]);
});

test('the quick start is offered once a start, until it is told not to come', async () => {
  const { page, context } = await openApp({ quickStart: true });
  await page.waitForSelector('.quick-start-dialog');
  // A reload stays in the same tab and counts as the same start.
  await page.reload();
  await settled(page);
  expect(await isOffered(page)).toBe(0);

  // A new tab is a new start.
  await page.close();
  // Sharing the context shares what the browser has stored, while the tab is new. Ticking the box
  // also proves that the dialog came, since the check waits for it.
  const second = (await openApp({ quickStart: true, context })).page;
  await second.check('#qs-hide-chk');
  await second.keyboard.press('Escape');
  await second.close();
  // The same new start as before, but now with the tick remembered from the second tab.
  const third = (await openApp({ quickStart: true, context })).page;
  await settled(third);
  expect(await isOffered(third)).toBe(0);
});

test('the manual opens at its chapters, with its contents always in reach', async () => {
  const { page } = await openApp();
  const address = page.url();
  await page.tap('#app-menu-btn');
  await page.tap('.app-menu-item:has-text("Help")');
  const top = (selector: string) => page.locator(selector).evaluate((el) => el.getBoundingClientRect().top);
  // The lower edge of the header. A heading that is scrolled to must come to rest beneath it, at
  // most 60 away, and not behind it.
  const below = await page.locator('.help-header').evaluate((el) => el.getBoundingClientRect().bottom);
  // The order matters: the chapter is visited first, so that the contents button has a way to
  // scroll back.
  for (const [tapped, heading] of [
    ['.help-index a:text-is("LFOs")', '#help-lfos'],
    ['.help-contents-btn', '#help-contents'],
  ]) {
    await page.tap(tapped);
    expect(await top(heading)).toBeGreaterThanOrEqual(below);
    expect(await top(heading)).toBeLessThan(below + 60);
  }
  expect(page.url()).toBe(address);
  // Anything above 0 would let the manual be pushed sideways.
  const wide = await page.$eval('#help-view', (view) => view.scrollWidth - view.clientWidth);
  expect(wide).toBe(0);

  // Opened from the manual, the quick start lies over it, and closing it has to lead back there
  // and not to the grid.
  await page.tap('.help-quick-btn');
  await page.tap('.quick-start-foot button');
  await page.waitForSelector('.quick-start-dialog', { state: 'detached' });
  expect(await page.isVisible('#help-view')).toBe(true);
});
