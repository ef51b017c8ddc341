/** Several fingers on one page, over the browser's devtools protocol: playwright's own touchscreen can only tap. */
import type { Locator, Page } from 'playwright-core';
import { aim } from './aim';

export interface Fingers {
  /** Finger `id` lands; others may be down already. */
  down(id: number, x: number, y: number): Promise<void>;
  /** Slides to a point, in as many events as `steps`. */
  move(id: number, x: number, y: number, steps?: number): Promise<void>;
  up(id: number): Promise<void>;
  /** The system takes every finger away, without a lift. */
  cancel(): Promise<void>;
  tap(target: Locator, id?: number): Promise<void>;
  doubleTap(target: Locator, id?: number): Promise<void>;
  /** Holds still long enough for a long press; with `dx`, `dy` it then drags before it lifts. */
  longPress(target: Locator, dx?: number, dy?: number): Promise<void>;
  drag(target: Locator, dx: number, dy: number, steps?: number): Promise<void>;
}

const LONG_ENOUGH_MS = 480;
/** So soon and so near behind the tap before, a tap is the second one of a double tap. */
const DOUBLE = { ms: 320, px: 30 };

/** The middle of an element, once a hand has aimed at it. */
export async function middleOf(target: Locator): Promise<{ x: number; y: number }> {
  await aim(target);
  const box = await target.boundingBox();
  if (!box) throw new Error(`nothing on screen for ${target}`);
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

/** The page needs a context with `hasTouch`. */
export async function touch(page: Page): Promise<Fingers> {
  const session = await page.context().newCDPSession(page);
  const fingers = new Map<number, { id: number; x: number; y: number }>();
  /** Starts and moves name every finger on the screen, an end only the one that lifts. */
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd' | 'touchCancel', points = [...fingers.values()]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: points });

  const down: Fingers['down'] = async (id, x, y) => {
    fingers.set(id, { id, x, y });
    await send('touchStart');
  };
  const move: Fingers['move'] = async (id, x, y, steps = 1) => {
    const from = fingers.get(id);
    if (!from) throw new Error(`finger ${id} is not down`);
    for (let step = 1; step <= steps; step++) {
      const share = step / steps;
      fingers.set(id, { id, x: from.x + (x - from.x) * share, y: from.y + (y - from.y) * share });
      await send('touchMove');
    }
  };
  const up: Fingers['up'] = async (id) => {
    const finger = fingers.get(id);
    if (!finger) throw new Error(`finger ${id} is not down`);
    fingers.delete(id);
    await send('touchEnd', [finger]);
  };
  let last = { x: 0, y: 0, at: 0 };
  const tap: Fingers['tap'] = async (target, id = 1) => {
    const { x, y } = await middleOf(target);
    const since = performance.now() - last.at;
    if (Math.hypot(x - last.x, y - last.y) < DOUBLE.px) await page.waitForTimeout(Math.max(0, DOUBLE.ms - since));
    await down(id, x, y);
    await up(id);
    last = { x, y, at: performance.now() };
  };
  const dragFrom = async (x: number, y: number, dx: number, dy: number, steps: number) => {
    await move(1, x + dx, y + dy, steps);
    await up(1);
  };
  return {
    down,
    move,
    up,
    tap,
    async cancel() {
      fingers.clear();
      await send('touchCancel');
    },
    async doubleTap(target, id = 1) {
      const { x, y } = await middleOf(target);
      for (let count = 0; count < 2; count++) {
        await down(id, x, y);
        await up(id);
      }
    },
    async longPress(target, dx = 0, dy = 0) {
      const { x, y } = await middleOf(target);
      await down(1, x, y);
      await page.waitForTimeout(LONG_ENOUGH_MS);
      await dragFrom(x, y, dx, dy, dx || dy ? 12 : 0);
    },
    async drag(target, dx, dy, steps = 12) {
      const { x, y } = await middleOf(target);
      await down(1, x, y);
      await dragFrom(x, y, dx, dy, steps);
    },
  };
}
