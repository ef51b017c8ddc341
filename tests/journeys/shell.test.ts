/** The frame of the app: its screens, the menu, what Back and Escape take away, turning the device, the dialogs. */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { ViewName } from '../../app/shell/fields';
import { launch, openApp, SIZES } from '../app';

/**
 * Gives the callbacks that run in the page the type of its global app; they take other values only
 * as arguments.
 */
declare const app: PelmatraApp;
declare const pelmatraHost: { fire(event: 'back'): void };

const SCREENS = '#layout, #song-view, #midi-setup, #help-view';
/**
 * Answers the ids of all screens that can be seen, so comparing with a list of one also proves
 * that the others are hidden.
 */
const shownScreens = (page: Page) =>
  page.$$eval(SCREENS, (screens) => screens.filter((el) => el.checkVisibility()).map(({ id }) => id));
/**
 * In document order, so of two stacked dialogs the lower one comes first.
 */
const titles = (page: Page) => page.locator('.knob-dialog-title').allTextContents();
/** A phone's Back key; a browser has none. */
const back = (page: Page) => page.evaluate(() => pelmatraHost.fire('back'));

async function pick(page: Page, entry: string) {
  await page.tap('#app-menu-btn');
  await page.tap(`.app-menu-item:has-text("${entry}")`);
}

test('Back and Escape take away what lies on top, one thing a press', async () => {
  const { page, errors } = await openApp();
  // Kept for the end: Back and Escape must be dealt with inside the app, without moving the
  // browser to another address.
  const address = page.url();
  expect(await shownScreens(page)).toEqual(['layout']);

  await pick(page, 'Help');
  expect(await shownScreens(page)).toEqual(['help-view']);
  await pick(page, 'About');
  await page.tap('text=Terms of use');
  expect(await titles(page)).toEqual(['About', 'Terms of use']);
  await back(page);
  expect(await titles(page)).toEqual(['About']);
  await page.tap('text=Terms of use');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  expect(await titles(page)).toEqual([]);
  expect(await shownScreens(page)).toEqual(['help-view']);

  // Escape and Back must do the same. The first press closes the menu and leaves Help up, the
  // second leaves Help.
  for (const leave of [() => page.keyboard.press('Escape'), () => back(page)]) {
    await page.tap('#app-menu-btn');
    await leave();
    expect(await page.isVisible('#app-menu')).toBe(false);
    expect(await shownScreens(page)).toEqual(['help-view']);
    await leave();
    expect(await shownScreens(page)).toEqual(['layout']);
    // Puts Help up again, so that the second way of leaving starts from the same place as the
    // first.
    await pick(page, 'Help');
  }
  expect(page.url()).toBe(address);
  expect(errors).toEqual([]);
});

test('the tab key goes round in a dialog and never beneath it', async () => {
  const { page } = await openApp();
  await pick(page, 'About');
  // Goes forward and then backward, so that focus is tried against both ends of the dialog. Focus
  // on the body counts as a failure, since no dialog box encloses it.
  for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'Shift+Tab', 'Shift+Tab', 'Shift+Tab']) {
    await page.keyboard.press(key);
    expect(await page.evaluate(() => Boolean(document.activeElement?.closest('.knob-dialog-box')))).toBe(true);
  }
});

test('Back retraces the way through the screens, and a screen reached again is not left twice', async () => {
  const { page } = await openApp();
  // Opens the given screens in order, then goes back until the sequencer is reached and lists each
  // screen passed. Ending there gives the next walk a clean start.
  const walk = (...views: ViewName[]) =>
    page.evaluate((to) => {
      for (const view of to) app._setActiveView(view);
      const passed: string[] = [];
      while (app.activeView !== 'sequencer') {
        app._onBackPressed();
        passed.push(app.activeView);
      }
      return passed;
    }, views);
  expect(await walk('song', 'settings')).toEqual(['song', 'sequencer']);
  // Coming to song again drops the first visit and the settings after it, so one Back leads home.
  expect(await walk('song', 'settings', 'song')).toEqual(['sequencer']);
  expect(await walk('help', 'song', 'help')).toEqual(['sequencer']);
  // Opening help twice in a row adds one step and not two.
  expect(await walk('settings', 'help', 'help')).toEqual(['settings', 'sequencer']);
});

test('turning the device turns the layout and keeps the screen that was up', async () => {
  const { page, errors } = await openApp({ size: 'phone' });
  await pick(page, 'Help');
  for (const [size, upright] of [
    ['landscape', false],
    ['phone', true],
  ] as const) {
    // Puts an entry in by hand at each turn. The size of 0 below shows that turning the device
    // clears the remembered pages.
    await page.evaluate(() => app._trackPage.set('pat1:pad1', 2));
    await page.setViewportSize(SIZES[size]);
    await page.waitForFunction((on) => app.portraitMode === on, upright);
    expect(await page.evaluate(() => [document.body.classList.contains('portrait-mode'), app._trackPage.size])).toEqual(
      [upright, 0],
    );
    expect(await shownScreens(page)).toEqual(['help-view']);
  }
  expect(errors).toEqual([]);
});

test('a contrast theme of the system colours every surface but the grid, the keys and the knobs', async () => {
  const { page, errors } = await openApp({ size: 'landscape' });
  const look = () =>
    page.evaluate(() => {
      // Computed styles tell what is really painted, including colours that the browser forces on
      // the page.
      const of = (selector: string) => getComputedStyle(document.querySelector(selector)!);
      const theirs = ['#app-frame > nav', '#sidebar', '.pads-row', '.kp-project'];
      return {
        theirs: theirs.map((panel) => `${of(panel).color} on ${of(panel).backgroundColor}`),
        own: ['.seq-step.active', '.seq-pad-btn', '.kb-white'].map((part) => of(part).backgroundColor),
        turned: of('.knob-turned').stroke,
      };
    });
  // The voice tab is opened for the selected track so that a knob with a turned part is there to
  // be measured.
  await page.evaluate(() => {
    app._padSidebarTabByTrack.set(app._selTrack!, 'voice');
    app._scheduleSidebarRender();
  });
  // Only presence is asked for, since computed styles can be read from an element that does not
  // count as visible.
  await page.waitForSelector('.knob-turned', { state: 'attached' });
  // Taken before any system theme is on; the grid, the keys and the knobs must keep exactly these
  // colours.
  const { own, turned } = await look();
  for (const [colorScheme, pair] of [
    ['light', 'rgb(0, 0, 0) on rgb(255, 255, 255)'],
    ['dark', 'rgb(255, 255, 255) on rgb(0, 0, 0)'],
  ] as const) {
    await page.emulateMedia({ forcedColors: 'active', colorScheme });
    const themed = await look();
    // A set folds equal entries into one, so a single panel with other colours would add a second
    // member and fail the check.
    expect(new Set(themed.theirs)).toEqual(new Set([pair]));
    expect(themed).toMatchObject({ own, turned });
  }
  expect(errors).toEqual([]);
});

test('a number prompt answers a whole number within its bounds', async () => {
  const { page } = await openApp();
  // The promise of the dialog is parked on the global object, and the block returns nothing, so
  // the field can be filled while the question is open. The last evaluate returns that promise and
  // waits for its answer.
  const ask = async (typed: string, leave = 'Enter') => {
    await page.evaluate(() => {
      const question = { title: 'Shift', label: 'Steps', value: 3, min: -15, max: 15 };
      const answer = app._openNumberDialog(question);
      Object.assign(globalThis, { answer });
    });
    await page.fill('.cc-dialog-steps', typed);
    await page.press('.cc-dialog-steps', leave);
    return page.evaluate(() => (globalThis as unknown as { answer: Promise<number | null> }).answer);
  };
  // 40 and -40 are held at the bounds 15 and -15, and 2.7 loses its fraction. An empty field gives
  // the 3 it was opened with, and Escape gives null in spite of the 7 typed.
  expect([await ask('40'), await ask('-40'), await ask('2.7'), await ask(''), await ask('7', 'Escape')]).toEqual([
    15,
    -15,
    2,
    3,
    null,
  ]);
});

/** What stands out of the screen. */
const outside = (page: Page, selector: string) =>
  page.$$eval(selector, (els) => {
    const fits = ({ left, top, right, bottom }: DOMRect) =>
      left >= 0 && top >= 0 && right <= innerWidth && bottom <= innerHeight;
    // Hidden elements are passed over. The markup of the rest is returned, so a failed test shows
    // which element stands out.
    return els.filter((el) => el.checkVisibility() && !fits(el.getBoundingClientRect())).map((el) => el.outerHTML);
  });
/**
 * Shows every badge at once, the case in which the bar has the least room.
 */
const raiseBadges = (page: Page) =>
  page.$$eval('.nav-save-badge, .nav-warn-badge', (badges) => {
    for (const badge of badges) badge.classList.remove('hidden');
  });

test.each(['smallPhone', 'landscape'] as const)('letters that run wide leave no place (%s)', async (size) => {
  const context = await (await launch()).newContext({ viewport: SIZES[size], hasTouch: true });
  // Set before the app is opened, so its own fonts fail to load. The style added below then asks
  // for a wide font and forbids narrowing it.
  await context.route('**/*.woff2', (route) => route.abort());
  const { page } = await openApp({ context });
  await page.addStyleTag({ content: ':root { --font: "DejaVu Sans" } * { font-stretch: normal !important }' });
  await page.waitForSelector('.step-note');
  await raiseBadges(page);
  expect(await outside(page, '#app-frame > nav *')).toEqual([]);
  // A note's name is seen whole or not at all.
  const cut = await page.$$eval('.step-note', (notes) =>
    notes.filter((note) => {
      // A range measures the text itself, also where it runs on beyond an element that clips it.
      const text = document.createRange();
      text.selectNodeContents(note);
      const [name, box] = [text.getBoundingClientRect(), note.parentElement!.getBoundingClientRect()];
      const line = note.getBoundingClientRect();
      // A name whose middle lies below its line has wrapped out of sight, which is allowed. One
      // that is in sight must end within its parent's right edge; half a pixel is left for
      // rounding.
      return (name.top + name.bottom) / 2 < line.bottom && name.right > box.right + 0.5;
    }),
  );
  expect(cut).toEqual([]);
});

describe.each(Object.keys(SIZES) as (keyof typeof SIZES)[])('at the size of a %s', (size) => {
  test('the bar, the menu and the dialogs stay inside the screen, with every badge up', async () => {
    const { page } = await openApp({ size });
    await raiseBadges(page);
    expect(await outside(page, '#app-frame > nav *')).toEqual([]);
    // A hidden button has a width of 0 and would spoil the minimum, so only visible ones are
    // measured.
    const widths = await page.$$eval('#app-frame > nav button', (buttons) =>
      buttons.filter((button) => button.checkVisibility()).map((button) => button.getBoundingClientRect().width),
    );
    expect(Math.min(...widths)).toBeGreaterThanOrEqual(24);
    await page.tap('#app-menu-btn');
    expect(await outside(page, '#app-menu')).toEqual([]);
    await page.tap('.app-menu-item:has-text("About")');
    await page.tap('text=Terms of use');
    expect(await outside(page, '.knob-dialog-box')).toEqual([]);
    // Anything wider than the window would let the page scroll sideways, even if it is none of the
    // elements checked above.
    expect(await page.evaluate(() => document.documentElement.scrollWidth - innerWidth)).toBeLessThanOrEqual(0);
  });

  test('a track with a name of three words is read whole', async () => {
    const { page } = await openApp({ size });
    // The names go onto the first three buttons, so the test waits until the pad numbered 2 is
    // there.
    await page.waitForSelector('.seq-pad-btn[data-pad="2"]');
    const cut = await page.$$eval('.seq-pad-btn[data-pad]', (names) =>
      ['Dusty Box Kick', 'Hard Metal Bass', 'Gated Hall Snare'].filter((name, at) => {
        names[at].textContent = name;
        // Reading these sizes makes the browser lay out the new text at once, so no wait is
        // needed. Content larger than the button in either direction means that the name is cut.
        return names[at].scrollWidth > names[at].clientWidth || names[at].scrollHeight > names[at].clientHeight;
      }),
    );
    expect(cut).toEqual([]);
  });
});
