// While one finger scrolls, Chromium tells of all others by touches alone. They get the pointers here that everybody
// listens for.

import { finderOf } from './redrawn';

/** No pointer of a browser has such a number. */
const FIRST = 1_000_000;

const TOLD_AS = { touchmove: 'pointermove', touchend: 'pointerup', touchcancel: 'pointercancel' } as const;

export const isLone = (pointer: number | null): boolean => pointer !== null && pointer >= FIRST;

/** Tells of a touch that has just landed, and of all that becomes of it. */
export function tellOf({ identifier, target, clientX, clientY }: Touch): void {
  const find = finderOf(target as Element);
  const tell = (type: string, x: number, y: number) => {
    const way = { bubbles: true, cancelable: true, composed: true, view: window };
    const who = { pointerId: FIRST + identifier, pointerType: 'touch', clientX: x, clientY: y };
    find()?.dispatchEvent(new PointerEvent(type, { ...way, ...who }));
  };
  const touching = new AbortController();
  for (const [heard, type] of Object.entries(TOLD_AS)) {
    const follow = (event: Event) => {
      const touch = [...(event as TouchEvent).changedTouches].find((other) => other.identifier === identifier);
      if (!touch) return;
      if (heard !== 'touchmove') touching.abort();
      tell(type, touch.clientX, touch.clientY);
    };
    // It reports to the element that it began on, also when that has left the page.
    target.addEventListener(heard, follow, { capture: true, passive: true, signal: touching.signal });
  }
  tell('pointerdown', clientX, clientY);
}
