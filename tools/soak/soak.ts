// Fingers that play at random over the running demo. Each round ends with everything taken back, so that two rounds leave
// the page in one state and whatever has grown between them is a leak.

import { availableParallelism, loadavg } from 'node:os';
import type { Browser, Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { passQuickStart } from '../../tests/quick_start';
import { type Fingers, touch } from '../../tests/touch';
import { type Held, watch } from './watch';

declare const app: PelmatraApp;

const ROUND_MS = 20_000;
/** Caches fill and code compiles in the first rounds. */
const WARM_ROUNDS = 2;
/** What may come and go between two rounds. */
const PLAY: Held = { page: 4e6, engine: 4e6, audio: 4e6, nodes: 400, listeners: 100 };

type Random = () => number;

function randomFrom(seed: number): Random {
  let state = seed >>> 0 || 1;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    return (state >>> 0) / 2 ** 32;
  };
}

/** The middle of one of the visible elements of a kind, null when there is none. */
function spotOf(page: Page, selector: string, random: Random): Promise<{ x: number; y: number } | null> {
  return page.evaluate(
    ([selector, share]) => {
      const spots = [...document.querySelectorAll(selector)].flatMap((element) => {
        const { x, y, width, height } = element.getBoundingClientRect();
        const spot = { x: x + width / 2, y: y + height / 2 };
        const top = width && document.elementFromPoint(spot.x, spot.y);
        return top && (element.contains(top) || top.contains(element)) ? [spot] : [];
      });
      return spots[Math.floor(share * spots.length)] ?? null;
    },
    [selector, random()] as const,
  );
}

type Gesture = (fingers: Fingers, spot: { x: number; y: number }, random: Random, page: Page) => Promise<void>;

const tap: Gesture = async (fingers, { x, y }) => {
  await fingers.down(1, x, y);
  await fingers.up(1);
};
const drag =
  (dx: number, dy: number): Gesture =>
  async (fingers, { x, y }, random) => {
    await fingers.down(1, x, y);
    await fingers.move(1, x + dx * (2 * random() - 1), y + dy * (2 * random() - 1), 8);
    await fingers.up(1);
  };
const hold: Gesture = async (fingers, { x, y }, random, page) => {
  await fingers.down(1, x, y);
  await page.waitForTimeout(50 + 300 * random());
  await fingers.up(1);
};

/** What a finger does, and how often. */
const GESTURES: readonly (readonly [weight: number, selector: string, gesture: Gesture])[] = [
  [6, '.seq-step[data-track]', tap],
  [3, '.seq-step[data-track].active', drag(120, 0)],
  [4, '.kb-white, .kb-black', hold],
  [3, '.knob-canvas', drag(0, 80)],
  [2, '.seq-pad-btn', tap],
  [1, '.sb-tab-btn, .sb-ms-btn, .sb-hdr-toggle', tap],
  [1, '.oct-btn', tap],
];

async function gesture(page: Page, fingers: Fingers, random: Random): Promise<void> {
  const sum = GESTURES.reduce((total, [weight]) => total + weight, 0);
  let at = random() * sum;
  const [, selector, run] = GESTURES.find(([weight]) => (at -= weight) < 0) ?? GESTURES[0];
  const spot = await spotOf(page, selector, random);
  if (spot) await run(fingers, spot, random, page);
  await page.keyboard.press('Escape');
}

async function takeBack(page: Page): Promise<void> {
  await page.evaluate(async () => {
    for (let step = 0; step < 1000 && (app._snap('history')?.undoDepth ?? 0) > 0; step++) {
      app._undo();
      await app._refreshed();
    }
  });
}

/** The audio thread tells its gaps once a second. */
async function gapsSoFar(page: Page): Promise<number> {
  await page.waitForTimeout(1100);
  return page.evaluate(() => new Promise((done) => app.engine.getStats(({ xrunCount }) => done(xrunCount ?? 0))));
}

const isHeard = (page: Page): Promise<boolean> =>
  page.evaluate(async () => {
    for (let look = 0; look < 100; look++) {
      if ((await new Promise<number>((done) => app.engine.masterPeak(done))) > 0.001) return true;
      await new Promise((next) => setTimeout(next, 50));
    }
    return false;
  });

/** Answers what went wrong. */
export async function soak(browser: Browser, url: string, minutes: number, seed: number): Promise<string[]> {
  const context = await browser.newContext({ viewport: { width: 915, height: 412 }, hasTouch: true });
  const page = await context.newPage();
  const faults: string[] = [];
  page.on('pageerror', (error) => faults.push(error.stack ?? String(error)));
  page.on('console', (message) => {
    if (message.type() === 'error') faults.push(message.text());
  });
  await passQuickStart(page);
  await page.goto(url);
  await page.waitForSelector('.seq-step');
  const fingers = await touch(page);
  const look = await watch(page);
  const random = randomFrom(seed);
  await page.tap('#play-btn');

  const rounds: Held[] = [];
  let gaps = 0;
  let known = await gapsSoFar(page);
  const until = Date.now() + minutes * 60_000;
  console.log('round   gestures   page MB   engine MB   audio MB   nodes   listeners   gaps');
  while (Date.now() < until || rounds.length < WARM_ROUNDS + 2) {
    const end = Date.now() + ROUND_MS;
    let count = 0;
    for (; Date.now() < end; count++) await gesture(page, fingers, random);
    await takeBack(page);
    gaps += (await gapsSoFar(page)) - known;
    const held = await look();
    rounds.push(held);
    // To look stops every thread for a moment, the audio thread too.
    known = await gapsSoFar(page);
    const megabytes = (bytes: number) => (bytes / 1e6).toFixed(2).padStart(10);
    const { nodes, listeners } = held;
    console.log(
      `${String(rounds.length).padStart(5)}${String(count).padStart(11)}${megabytes(held.page)}` +
        `${megabytes(held.engine)}  ${megabytes(held.audio)}${String(nodes).padStart(8)}` +
        `${String(listeners).padStart(12)}${String(gaps).padStart(7)}`,
    );
  }
  if (!(await isHeard(page))) faults.push('The music has stopped.');
  faults.push(...grown(rounds.slice(WARM_ROUNDS)));
  const busy = loadavg()[0] > availableParallelism() / 2;
  if (gaps && busy) console.log(`${gaps} gaps in the sound say nothing: the machine has too much else to do.`);
  else if (gaps) faults.push(`The sound broke off ${gaps} times.`);
  await context.close();
  return faults;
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
