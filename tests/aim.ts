/** What a hand waits for before it presses: the thing itself, bare and at rest. */
import type { Locator } from 'playwright-core';

/** What is covered for longer stays so, and is pressed where it lies. */
const PATIENCE_MS = 3000;

/** Waits until a press on the element's middle would meet it, where it also was a frame ago. False when it was redrawn meanwhile. */
async function liesBare(el: Element, patience: number): Promise<boolean> {
  const lies = (): string => {
    const { x, y, width, height } = el.getBoundingClientRect();
    const hit = document.elementFromPoint(x + width / 2, y + height / 2);
    const isBare = hit && (el.contains(hit) || hit.contains(el));
    return isBare ? `${Math.round(x)} ${Math.round(y)}` : '';
  };
  const begun = performance.now();
  for (let place = '', now = lies(); !place || now !== place; now = lies()) {
    if (!el.isConnected || performance.now() - begun > patience) break;
    place = now;
    await new Promise(requestAnimationFrame);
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

/** Scrolls the element into view and looks at it, anew when the panel around it was redrawn in between. */
export async function aim(target: Locator, looks = 8): Promise<void> {
  try {
    await target.scrollIntoViewIfNeeded();
    if (await target.evaluate(liesBare, PATIENCE_MS)) return;
  } catch (fault) {
    if (looks <= 1 || !String(fault).includes('not attached')) {
      const why = await target.evaluate(hiding, null, { timeout: 1000 }).catch(() => 'the page does not answer');
      throw new Error(`${fault}\n${why}`);
    }
  }
  if (looks > 1) await aim(target, looks - 1);
}
