// Reorders a vertical list by its grips. A long press arms the drag, as until then a touch is the browser's to scroll
// with; a mouse may move at once. The rows move in the page while the finger does, and the caller hears where the row
// went.

import { eventManager, LONG_PRESS_MS } from './event_manager';
import { endTyping } from './focus';
import { LONG_PRESS_SLOP_PX } from './tables/view_constants';

const BAND_SHARE = 0.15;
const BAND_MIN_PX = 24;
const BAND_MAX_PX = 96;
const MAX_PX_PER_FRAME = 14;
const ARMED_BUZZ_MS = 20;
const MOUSE_SLOP_PX = 4;

/**
 * How far to scroll in this frame for a finger at `y` over a scroller from `top` to `bottom`: faster the deeper it is in
 * the band at an edge, and never so fast that the list cannot be aimed at.
 */
export function edgeScrollStep(y: number, top: number, bottom: number): number {
  const height = bottom - top;
  if (!(height > 0)) return 0;
  const band = Math.max(BAND_MIN_PX, Math.min(BAND_MAX_PX, BAND_SHARE * height));
  const reach = Math.min(band, height / 2);
  const depth = Math.max(0, top + reach - y) + Math.min(0, bottom - reach - y);
  if (depth === 0) return 0;
  const speed = Math.round(Math.min(1, Math.abs(depth) / reach) * MAX_PX_PER_FRAME);
  return -Math.sign(depth) * Math.max(1, speed);
}

/** The nearest element around `el`, itself included, that really scrolls vertically. */
export function scrollParentOf(el: Element): Element | null {
  for (let at: Element | null = el; at && at !== document.body; at = at.parentElement) {
    const scrolls = /auto|scroll|overlay/.test(getComputedStyle(at).overflowY);
    if (scrolls && at.scrollHeight > at.clientHeight + 1) return at;
  }
  return null;
}

export interface RowBox {
  readonly top: number;
  readonly bottom: number;
}

/** The row next to the dragged one whose middle a finger at `y` has passed; -1 for none. */
export function crossedRow(rows: readonly RowBox[], dragged: number, y: number): number {
  const middle = ({ top, bottom }: RowBox) => (top + bottom) / 2;
  if (dragged > 0 && y < middle(rows[dragged - 1])) return dragged - 1;
  if (dragged < rows.length - 1 && y > middle(rows[dragged + 1])) return dragged + 1;
  return -1;
}

/**
 * `onMove` hears a row's first and last place, `onTap` a tap on its grip. With `tapSelector` a tap anywhere inside a
 * match counts too, while only the grip drags.
 */
export function attachListReorder(
  container: HTMLElement,
  rowSelector: string,
  onMove: (from: number, to: number) => void,
  onTap?: (index: number) => void,
  tapSelector?: string,
): void {
  const rows = () => [...container.children].filter((child) => child.matches(rowSelector));
  const rowAround = (el: Element): HTMLElement | null => {
    const row = el.closest<HTMLElement>(rowSelector);
    return row?.parentElement === container ? row : null;
  };
  /** The gesture whose drag is armed. Two fingers may be on two grips, but only one at a time changes the order. */
  let armed: object | null = null;

  if (tapSelector && onTap) {
    // The click comes after the touch has ended: closing a dialog any earlier would let it land on what lies beneath.
    eventManager.on(container, 'click', (event) => {
      const target = event.target as Element;
      const row = rowAround(target);
      if (!row || target.closest('.manage-handle') || !target.closest(tapSelector)) return;
      const index = rows().indexOf(row);
      if (index >= 0) onTap(index);
    });
  }
  // Must be there before a touch begins: that is when the browser decides whether the touch may scroll.
  container.addEventListener(
    'touchmove',
    (event) => {
      if (armed && event.cancelable) event.preventDefault();
    },
    { passive: false },
  );
  eventManager.on(container, 'pointerdown', (event) => {
    const handle = (event.target as Element).closest('.manage-handle');
    const row = handle && container.contains(handle) ? rowAround(handle) : null;
    if (handle && row) follow(event, handle, row);
  });

  function follow(press: PointerEvent, handle: Element, row: HTMLElement): void {
    const gesture = {};
    let from = -1;
    let scroller: Element | null = null;
    let lastY = press.clientY;

    const isMine = (event: PointerEvent) => event.pointerId === press.pointerId;
    const byMouse = press.pointerType === 'mouse';
    const slop = byMouse ? MOUSE_SLOP_PX : LONG_PRESS_SLOP_PX;
    const travelled = (event: PointerEvent) =>
      Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) > slop;
    /** Layout is read afresh each time: the content moves under a finger that stands still. */
    const settle = (): boolean => {
      // A list that was closed under the finger has no places any more.
      if (!row.isConnected) return false;
      const all = rows();
      const at = all.indexOf(row);
      const near = all.slice(Math.max(0, at - 1), at + 2);
      const place = near.indexOf(row);
      const crossed = crossedRow(
        near.map((each) => each.getBoundingClientRect()),
        place,
        lastY,
      );
      // The neighbour moves, never the pressed row: taking that out of the page would end its touch.
      if (crossed < 0) return false;
      if (crossed < place) row.after(near[crossed]);
      else row.before(near[crossed]);
      return true;
    };
    const scrollOn = () => {
      if (!scroller) return;
      const { top, bottom } = scroller.getBoundingClientRect();
      const before = scroller.scrollTop;
      scroller.scrollTop += edgeScrollStep(lastY, top, bottom);
      if (scroller.scrollTop !== before) settle();
      requestAnimationFrame(scrollOn);
    };
    const arm = () => {
      clearTimeout(timer);
      if (armed || !row.isConnected) {
        done();
        return;
      }
      armed = gesture;
      from = rows().indexOf(row);
      row.classList.add('manage-row-dragging');
      navigator.vibrate?.(ARMED_BUZZ_MS);
      try {
        handle.setPointerCapture(press.pointerId);
      } catch {
        // The document's listeners follow the finger all the same.
      }
      scroller = scrollParentOf(container);
      if (scroller) requestAnimationFrame(scrollOn);
    };
    const timer = setTimeout(arm, LONG_PRESS_MS);
    row.classList.add('manage-row-held');

    /** Every gesture ends here; answers whether it had been armed. */
    const done = (): boolean => {
      clearTimeout(timer);
      const wasArmed = armed === gesture;
      if (wasArmed) armed = null;
      scroller = null;
      row.classList.remove('manage-row-held', 'manage-row-dragging');
      document.removeEventListener('pointermove', move);
      document.removeEventListener('pointerup', lift);
      document.removeEventListener('pointercancel', cancel);
      return wasArmed;
    };
    const commit = () => {
      const to = rows().indexOf(row);
      if (to >= 0 && to !== from) onMove(from, to);
    };
    const move = (event: PointerEvent) => {
      if (!isMine(event)) return;
      if (byMouse && armed !== gesture && travelled(event)) arm();
      if (armed === gesture) {
        lastY = event.clientY;
        settle();
      } else if (travelled(event)) {
        done();
      }
    };
    const lift = (event: PointerEvent) => {
      if (!isMine(event)) return;
      if (done()) {
        // A flick passes several rows in one step.
        lastY = event.clientY;
        while (settle());
        commit();
      } else if (row.isConnected && !travelled(event)) {
        // What the tap runs may close the list, and the browser's click would press what lies beneath.
        handle.addEventListener('touchend', (end) => end.preventDefault(), { once: true });
        onTap?.(rows().indexOf(row));
      }
      // Nor does the browser take the focus from a field that was typed in before.
      endTyping();
    };
    // The rows have moved in the page already, so a cancelled drag is kept. A cancelled wait was a scroll.
    const cancel = (event: PointerEvent) => {
      if (isMine(event) && done()) commit();
    };
    document.addEventListener('pointermove', move);
    document.addEventListener('pointerup', lift);
    document.addEventListener('pointercancel', cancel);
  }
}
