/**
 * What a hand does before it presses: it looks until the thing lies bare, and takes the time to aim. So does every `tap`
 * and `click` of the journeys, by finger and by mouse, and every Enter, which reads first what it answers. Who means a
 * quick hand says so: `down`, `up`, `doubleTap`, `tapAt`.
 */
import type { Keyboard, Locator, Page } from 'playwright-core';

/** The page knows that nobody answers in less time what has just come onto the screen. */
export const AIM_MS = 320;
/** What is covered for longer stays so, and is pressed where it lies. */
const PATIENCE_MS = 3000;

/** Waits until a press on the element's middle would have met it for `AIM_MS`. False when it was redrawn meanwhile. */
async function aimedAt(el: Element, [aim, patience]: readonly [number, number]): Promise<boolean> {
  const lies = (): string => {
    const { x, y, width, height } = el.getBoundingClientRect();
    const hit = document.elementFromPoint(x + width / 2, y + height / 2);
    const isBare = hit && (el.contains(hit) || hit.contains(el));
    return isBare ? `${Math.round(x)} ${Math.round(y)}` : '';
  };
  const begun = performance.now();
  let since = begun;
  let place = lies();
  while (el.isConnected && performance.now() - begun < patience && (!place || performance.now() - since < aim)) {
    await new Promise((next) => setTimeout(next, 20));
    const now = lies();
    if (now !== place) since = performance.now();
    place = now;
  }
  return el.isConnected;
}

/** What hides an element, for a report: the outermost that nobody sees, and what the page as a whole is. */
function hiding(el: Element): string {
  const unseen: Element[] = [];
  for (let part: Element | null = el; part; part = part.parentElement) {
    const { width, height } = part.getBoundingClientRect();
    if (width * height === 0 || getComputedStyle(part).visibility === 'hidden') unseen.push(part);
  }
  const outermost = unseen.at(-1)?.cloneNode() as Element | undefined;
  return `${innerWidth}×${innerHeight}, ${document.body.className}, hidden: ${outermost?.outerHTML ?? 'nothing'}`;
}

/** Scrolls the element into view and aims at it, anew when the panel around it was redrawn in between. */
export async function aim(target: Locator, looks = 8): Promise<void> {
  try {
    await target.scrollIntoViewIfNeeded();
    if (await target.evaluate(aimedAt, [AIM_MS, PATIENCE_MS] as const)) return;
  } catch (fault) {
    if (looks <= 1 || !String(fault).includes('not attached')) {
      const why = await target.evaluate(hiding, null, { timeout: 1000 }).catch(() => 'the page does not answer');
      throw new Error(`${fault}\n${why}`);
    }
  }
  if (looks > 1) await aim(target, looks - 1);
}

const WAYS = ['tap', 'click', 'dblclick', 'check', 'uncheck'] as const;

/** Makes the browser's driver press as a hand does, on every page from here on. */
export function pressAsAHand(page: Page): void {
  const locators = Object.getPrototypeOf(page.locator('body'));
  if (Object.hasOwn(locators, 'aims')) return;
  locators.aims = true;
  for (const way of WAYS) {
    const press: (...options: unknown[]) => Promise<void> = locators[way];
    locators[way] = async function (this: Locator, ...options: unknown[]) {
      await aim(this);
      await press.apply(this, options);
    };
  }
  const keyboards = Object.getPrototypeOf(page.keyboard);
  const pressKey: (key: string, options?: object) => Promise<void> = keyboards.press;
  keyboards.press = async function (this: Keyboard, key: string, options?: object) {
    if (key === 'Enter') await new Promise((read) => setTimeout(read, AIM_MS));
    await pressKey.call(this, key, options);
  };
  const pages = Object.getPrototypeOf(page);
  for (const way of WAYS) {
    pages[way] = function (this: Page, selector: string, options?: object) {
      return this.locator(selector).first()[way](options);
    };
  }
}
