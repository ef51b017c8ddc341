// Fingers that play and look around at random in the running demo. Each round ends with everything taken back, so that
// two rounds leave the page in one state and whatever has grown between them is a leak.

import { availableParallelism, loadavg } from 'node:os';
import type { Browser, Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { FILE_FOLDER_KINDS } from '../../app/shell/file_kinds';
import { passQuickStart } from '../../tests/quick_start';
import { type Hand, handOn, OVERLAYS, pickFrom, randomFrom } from './hand';
import { VISITS, type Visit } from './visits';
import { type Held, watch } from './watch';

declare const app: PelmatraApp;

const ROUND_MS = 20_000;
/** Caches fill and code compiles in the first rounds, one at each size. */
const WARM_ROUNDS = 3;
/** What may come and go between two rounds. */
const PLAY: Held = { page: 4e6, workers: 4e6, audio: 4e6, nodes: 400, listeners: 100 };
/** How long the last note may ring. */
const RING_MS = 20_000;
const SILENCE = 0.001;

/** Taken in turn. What has grown is looked at in the first. */
const SIZES = [
  { width: 915, height: 412 },
  { width: 412, height: 915 },
  { width: 1280, height: 800 },
] as const;

type Gesture = (hand: Hand, spot: { x: number; y: number }, page: Page) => Promise<void>;

const tap: Gesture = async ({ fingers }, { x, y }) => {
  await fingers.down(1, x, y);
  await fingers.up(1);
};
const drag =
  (dx: number, dy: number): Gesture =>
  async ({ fingers, random }, { x, y }) => {
    await fingers.down(1, x, y);
    await fingers.move(1, x + dx * (2 * random() - 1), y + dy * (2 * random() - 1), 8);
    await fingers.up(1);
  };
const hold: Gesture = async ({ fingers, random }, { x, y }, page) => {
  await fingers.down(1, x, y);
  await page.waitForTimeout(50 + 300 * random());
  await fingers.up(1);
};

/** What a finger does on the grid, and how often. */
const GESTURES: readonly (readonly [weight: number, selector: string, gesture: Gesture])[] = [
  [6, '.seq-step[data-track]', tap],
  [3, '.seq-step[data-track].active', drag(120, 0)],
  [1, '.seq-step[data-track]', hold],
  [4, '.kb-white, .kb-black', hold],
  [3, '.knob-canvas', drag(0, 80)],
  [3, '.auto-main-editor svg, .sample-edit-wave', drag(200, 80)],
  [2, '.seq-pad-btn', tap],
  [1, '.sb-tab-btn, .sb-ms-btn, .sb-hdr-toggle', tap],
  [1, '.oct-btn, #kb-hold-btn, #kb-accent-btn', tap],
  [2, '#undo-btn:enabled', tap],
  [1, '#redo-btn:enabled', tap],
];

async function gesture(page: Page, hand: Hand): Promise<void> {
  const [, selector, run] = pickFrom(GESTURES, hand.random);
  const spot = await hand.find(selector);
  if (!spot) return;
  hand.trail.push(selector);
  await run(hand, spot, page);
}

async function visit(page: Page, hand: Hand, { open, press = [], part = OVERLAYS, tries = 0, onlyLook }: Visit) {
  await page.evaluate(open, hand.random());
  for (const label of press) await hand.touch('body', label);
  for (let count = 0; count < tries; count++) {
    // Now and then at once, as quick fingers do.
    await page.waitForTimeout(480 * hand.random());
    const spot = await hand.touch(part);
    if (!spot || !onlyLook) continue;
    if (await overlays(page)) await page.keyboard.press('Escape');
    else await tap(hand, spot, page);
  }
}

const hasTrack = (page: Page): Promise<boolean> => page.evaluate(() => app._trackCount > 0);
const overlays = (page: Page): Promise<number> => page.locator(OVERLAYS).count();

/** Back to the grid, the way Back goes: whatever still lies there afterwards cannot be left. */
async function leave(page: Page): Promise<string | null> {
  for (let press = 0; press < 30; press++) {
    const up = await page.evaluate(() => {
      (document.activeElement as HTMLElement | null)?.blur();
      const overlay = [...document.querySelectorAll('.knob-dialog-overlay, .fb-overlay, .load-veil')].at(-1);
      return overlay ? overlay.textContent?.slice(0, 120) || 'a dialog' : app.activeView === 'sequencer' ? null : '';
    });
    if (up === null) return null;
    if (press === 29) return up;
    await page.keyboard.press('Escape');
    await page.waitForTimeout(press < 5 ? 50 : 400);
  }
  return null;
}

async function takeBack(page: Page): Promise<void> {
  await page.evaluate(async () => {
    for (let step = 0; step < 1000 && (app._snap('history')?.undoDepth ?? 0) > 0; step++) {
      app._undo();
      await app._refreshed();
    }
  });
}

/** Files are looked for where there are some. */
const SHELVES = Object.fromEntries(FILE_FOLDER_KINDS.map((kind) => [kind, { location: 'builtin', folder: '' }]));

/** The project as it was at first: Undo reaches only so far. */
const openAnew = (page: Page, project: string): Promise<void> =>
  page.evaluate(
    async ([text, shelves]) => {
      app.fileFolders = shelves;
      app._newProject();
      await app._refreshed();
      await app.engine.loadProject(text);
      await app._refreshed();
      app._renderWhole();
      app._closeSidebar();
    },
    [project, SHELVES] as const,
  );

const isBusy = () => loadavg()[0] > availableParallelism() / 2;

/** The audio thread tells its gaps once a second. */
async function gapsSoFar(page: Page): Promise<number> {
  await page.waitForTimeout(1100);
  return page.evaluate(() => new Promise((done) => app.engine.getStats(({ xrunCount }) => done(xrunCount ?? 0))));
}

/** Whether the sound gets louder, or with `loud` false stays softer, than silence within a time. */
const turns = (page: Page, loud: boolean, within: number): Promise<boolean> =>
  page.evaluate(
    async ([loud, within, silence]) => {
      const until = performance.now() + within;
      for (let quiet = 0; performance.now() < until; ) {
        const peak = await new Promise<number>((done) => app.engine.masterPeak(done));
        if (loud && peak > silence) return true;
        quiet = peak > silence ? 0 : quiet + 1;
        if (!loud && quiet > 10) return true;
        await new Promise((next) => setTimeout(next, 50));
      }
      return false;
    },
    [loud, within, SILENCE] as const,
  );

/** Answers what went wrong. */
export async function soak(browser: Browser, url: string, minutes: number, seed: number): Promise<string[]> {
  const context = await browser.newContext({ viewport: SIZES[0], hasTouch: true });
  const page = await context.newPage();
  const hand = await handOn(page, randomFrom(seed));
  const faults = new Set<string>();
  const fault = (text: string) => {
    if (faults.has(text)) return;
    faults.add(text);
    console.log(`! ${text}\n  after ${hand.trail.slice(-12).join(', ')}`);
  };
  page.on('pageerror', (error) => fault(error.stack ?? String(error)));
  page.on('console', (message) => {
    if (message.type() === 'error') fault(message.text());
  });
  await passQuickStart(page);
  await page.goto(url);
  await page.waitForSelector('.seq-step');
  const look = await watch(page);
  const project = await page.evaluate(async () => (await app.engine.saveProject()) ?? 'null');

  const home = async () => {
    const left = await leave(page);
    if (left !== null) fault(`This cannot be left: ${left}`);
  };

  // A screen is built when it is first looked at, and stays.
  for (const view of ['song', 'settings', 'help', 'sequencer'] as const) {
    await page.evaluate((view) => app._setActiveView(view), view);
  }
  await openAnew(page, project);

  const rounds: Held[] = [];
  let gaps = 0;
  let unheard = 0;
  const until = Date.now() + minutes * 60_000;
  console.log('round   actions   page MB   workers MB   audio MB   nodes   listeners   gaps');
  while (Date.now() < until || rounds.length < WARM_ROUNDS + 2) {
    await page.setViewportSize(SIZES[rounds.length % SIZES.length]);
    await page.tap('#play-btn');
    if (!(await turns(page, true, 5000))) fault('The music does not start.');
    // To look stops every thread for a moment, the audio thread too.
    const known = await gapsSoFar(page);
    const end = Date.now() + ROUND_MS;
    let count = 0;
    for (; Date.now() < end; count++) {
      // Most places are a track's, and the last one may have been deleted.
      if (hand.random() < 0.7 || !(await hasTrack(page))) await gesture(page, hand);
      else {
        const [, name, there] = pickFrom(VISITS, hand.random);
        hand.trail.push(`${name}:`);
        await visit(page, hand, there);
      }
      await home();
      // Now and then the open panel or editor goes too.
      if (hand.random() < 0.3) await page.keyboard.press('Escape');
    }
    // What was asked for last may still be on its way.
    await page.waitForTimeout(1000);
    await home();
    await takeBack(page);
    const found = (await gapsSoFar(page)) - known;
    if (isBusy()) unheard += found;
    else gaps += found;

    await page.tap('#stop-btn');
    if (!(await turns(page, false, RING_MS))) fault('A note goes on after Stop.');
    await openAnew(page, project);
    await page.setViewportSize(SIZES[0]);
    await page.waitForTimeout(300);
    const held = await look();
    rounds.push(held);
    const megabytes = (bytes: number, width: number) => (bytes / 1e6).toFixed(2).padStart(width);
    console.log(
      `${String(rounds.length).padStart(5)}${String(count).padStart(10)}${megabytes(held.page, 10)}` +
        `${megabytes(held.workers, 13)}${megabytes(held.audio, 11)}${String(held.nodes).padStart(8)}` +
        `${String(held.listeners).padStart(12)}${String(gaps).padStart(7)}`,
    );
  }
  for (const text of grown(rounds.slice(WARM_ROUNDS))) fault(text);
  if (unheard) console.log(`${unheard} more gaps in the sound say nothing: the machine had too much else to do.`);
  if (gaps) fault(`The sound broke off ${gaps} times.`);
  await context.close();
  return [...faults];
}

/** The calmest round of the second half against that of the first: one that ends in a busy moment tells nothing. */
function grown(rounds: readonly Held[]): string[] {
  const half = Math.ceil(rounds.length / 2);
  return (Object.keys(PLAY) as (keyof Held)[]).flatMap((what) => {
    const least = (some: readonly Held[]) => Math.min(...some.map((held) => held[what]));
    const before = least(rounds.slice(0, half));
    const after = least(rounds.slice(half));
    return after - before > PLAY[what] ? [`${what} grew from ${before} to ${after}.`] : [];
  });
}
