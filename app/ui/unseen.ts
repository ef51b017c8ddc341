// What has come onto the screen a moment ago takes no press: whoever presses there has aimed at what it covers, or at
// what stood in its place. Dialogs and notices are noticed by themselves, all else is told of by who shows it.

import { idsOf } from './redrawn';

/** Nobody aims at something new in less time. */
const UNSEEN_MS = 250;
/** A finger that goes on tapping in one place comes back within this time and distance, and looks at nothing new. */
const SERIES_MS = 700;
const SERIES_PX = 24;

interface Surface {
  /** When it was first painted. */
  readonly at: number;
  /** Parts of it that are what they were before. */
  readonly staying: string | null;
  /** Right of here, in the window, it was to be seen all the time. */
  readonly edge?: number;
}

interface Spot {
  readonly x: number;
  readonly y: number;
}

/** A list whose rows have moved. */
interface Shift {
  /** When it was first painted so. */
  at: number;
  /** Where they stood before, in the window. */
  readonly stood: readonly DOMRect[];
  /** Where a row has gone from under the finger and those above it have come down, and when it was last pressed there. */
  readonly sunk: Spot | null;
  pressedAt: number;
}

/** Parts around a list that stay where they are when it moves. */
const PINNED = '.sb-tabs, .sb-sticky-head, .pads-row, .kb-row';

/** The newest presses first: where each came down in the window, and on what. The other thumb plays on meanwhile. */
let presses: readonly (Spot & { readonly on: WeakRef<Node> })[] = [];
const REMEMBERED = 6;
const surfaces = new WeakMap<Element, Surface>();
/** Where each dialog lay when it was first painted, and the last one to go: the other thumb may have closed it. */
const boxes = new WeakMap<Node, DOMRect>();
let gone: { readonly box: DOMRect; readonly at: number } | null = null;
const shifts = new WeakMap<Element, Shift>();
/** Drawn in place of others, and not yet noticed. */
const redrawn = new WeakSet<Element>();

/** Tells that a surface appears now, or shows something else but for the parts that stay. */
export function appears(surface: Element | null, staying: string | null = null): void {
  if (!surface) return;
  surfaces.set(surface, { at: Number.POSITIVE_INFINITY, staying });
  whenPainted((at) => surfaces.set(surface, { at, staying }));
}

const whenPainted = (tell: (at: number) => void) =>
  requestAnimationFrame(() => setTimeout(() => tell(performance.now())));

/**
 * Scrolls to an element, through all scrollers that it lies in: their edges hide more than the window's. Whoever presses
 * where they had to move for that has aimed at what they have carried away.
 */
export function bringIntoSight(el: Element | null): void {
  if (!el) return;
  const before = el.getBoundingClientRect();
  el.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  // The grid may be drawn anew, and scrolled back, before the browser tells it.
  el.closest('#steps-area')?.dispatchEvent(new Event('scroll'));
  const { left, top } = el.getBoundingClientRect();
  // The grid itself may be drawn anew in a moment.
  if (Math.hypot(left - before.left, top - before.top) > 1) appears(el.closest('#main-area, #sidebar'), PINNED);
}

/**
 * Draws a list anew. Who presses where a row stood that has moved has aimed at that row. Where one has gone the next may
 * be pressed: a finger that stays on a list's ✕ removes row after row, unless the list has become too short for where it
 * stood. Buttons that add a row are rows, too, and go by their labels.
 */
export function redrawRows(list: Element, rows: string, draw: () => void): void {
  const places = () =>
    new Map(
      [...list.querySelectorAll(rows)].map((row) => [idsOf(row) || row.textContent, row.getBoundingClientRect()]),
    );
  const before = places();
  const { scrollTop } = list;
  // A menu may have lain over the list: what counts is what was pressed.
  const pressed = presses.find(({ on }) => list.contains(on.deref() ?? null));
  draw();
  const now = before.size > 0 ? places() : before;
  // A list that is scrolled to its end comes to stand a fraction of a pixel elsewhere.
  const hasMoved = (id: string, { top }: DOMRect) => Math.abs((now.get(id)?.top ?? top) - top) > 1;
  const stood = [...before].flatMap(([id, box]) => (hasMoved(id, box) ? box : []));
  if (stood.length === 0) return;
  const isUnder = ([id, { top, bottom }]: [string, DOMRect], { y }: Spot) => !now.has(id) && top <= y && y < bottom;
  const sinks = list.scrollTop < scrollTop - 1 && pressed && [...before].some((row) => isUnder(row, pressed));
  const shift: Shift = {
    at: Number.POSITIVE_INFINITY,
    stood,
    sunk: sinks ? pressed : null,
    pressedAt: performance.now(),
  };
  shifts.set(list, shift);
  whenPainted((at) => {
    shift.at = at;
  });
}

/** Tells that what was covered up to an edge is free again. It comes without a paint, for it was there all the time. */
export function uncovered(surface: Element, edge: number, at: number): void {
  surfaces.set(surface, { at, staying: null, edge });
}

/** Tells that a surface is drawn anew in place of one that the player has seen: it is no arrival. */
export function replaces(surface: Element | null, old: Element): void {
  const seen = surface && surfaces.get(old);
  if (!seen) return;
  surfaces.set(surface, seen);
  redrawn.add(surface);
}

/** Pressed without a look. */
const BY_HEART = '.kb-row, #play-btn, #record-btn, #stop-btn';

/** Whether a dialog lay there a moment ago. */
function wasCovered(target: Element, pressedAt: number, x: number, y: number): boolean {
  if (!gone || pressedAt - gone.at >= UNSEEN_MS || !target.closest('#app-frame') || target.closest(BY_HEART))
    return false;
  const { left, right, top, bottom } = gone.box;
  return left <= x && x < right && top <= y && y < bottom;
}

const isPart = (target: Element, parts: string | null) => parts !== null && target.closest(parts) !== null;

/** Whether nobody can have seen it when it was pressed, at this place in the window. */
export function isUnseen(target: Element, pressedAt: number, x = 0, y = 0): boolean {
  if (wasCovered(target, pressedAt, x, y)) return true;
  for (let el: Element | null = target; el; el = el.parentElement) {
    const shift = shifts.get(el);
    if (shift && !isPart(target, PINNED)) {
      const isIn = ({ top, bottom }: DOMRect) => top <= y && y < bottom;
      if (pressedAt - shift.at < UNSEEN_MS && shift.stood.some(isIn)) return true;
      const isNear = shift.sunk && Math.hypot(x - shift.sunk.x, y - shift.sunk.y) < SERIES_PX;
      if (isNear && pressedAt - shift.pressedAt < SERIES_MS) {
        shift.pressedAt = pressedAt;
        return true;
      }
    }
    const surface = surfaces.get(el);
    if (!surface || pressedAt - surface.at >= UNSEEN_MS || x > (surface.edge ?? Number.POSITIVE_INFINITY)) continue;
    if (!isPart(target, surface.staying)) return true;
  }
  return false;
}

if (globalThis.document) {
  const note = ({ clientX: x, clientY: y, target }: PointerEvent) => {
    if (target instanceof Node) presses = [{ x, y, on: new WeakRef(target) }, ...presses.slice(0, REMEMBERED - 1)];
  };
  document.addEventListener('pointerdown', note, true);
  new MutationObserver((changes) => {
    for (const node of changes.flatMap(({ removedNodes }) => [...removedNodes])) {
      const box = boxes.get(node);
      if (box) gone = { box, at: performance.now() };
    }
    for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (!(node instanceof Element)) continue;
      if (!redrawn.delete(node)) appears(node);
      whenPainted(() => node.firstElementChild && boxes.set(node, node.firstElementChild.getBoundingClientRect()));
    }
  }).observe(document.body, { childList: true });
}
