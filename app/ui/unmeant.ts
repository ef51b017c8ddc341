// Presses that nobody means. One hand is heard at once, wherever it goes: a guard that drops what a player means is worse
// than the rare press that it prevents.

import { controlAt, isNear, type Landing, misses, type Press } from './press';

/** The second tap of a double one comes within this time. */
const ECHO_MS = 300;
/** A hand that goes on in one place is back there within this time, and within the shorter one about there. */
const SERIES_MS = 1000;
const LINE_MS = 350;
const LINE_PX = 60;
/** Nobody who draws sees sooner what has come there, and aims at it. */
const DRAWN_MS = 500;
const DRAWING = /^svg\.(auto-curve|sample-wave)-svg$/;

const scrolledBy = (el: Element | null): number => (el ? el.scrollTop + scrolledBy(el.parentElement) : 0);

/** What a control looks like, where it is, and how far the lists around it are scrolled. */
export function standingOf(control: Element) {
  const { left, top, right, bottom } = control.getBoundingClientRect();
  const look = `${control.localName}.${control.classList[0]}`;
  return { look, surface: control.closest('body > *'), left, top, right, bottom, scrolled: scrolledBy(control) };
}

const isPlayed = (el: Element | null): boolean => el !== null && el.closest('.kb-keys, .seq-steps') !== null;

/** The second tap of a double one, where it hits what the first has uncovered, or put in its place. */
function isEcho({ x, y, at }: Landing, target: Element, presses: readonly Press[]): boolean {
  // The other hand may play meanwhile.
  const first = presses.findLast((press) => !isPlayed(press.target));
  if (!first?.still || first.idle || !isNear(first, x, y) || !misses(first, target)) return false;
  const away = at - (first.lifted ?? at);
  const [before, now] = [first.stood, standingOf(controlAt(target))];
  // A folder's row leads to others that look the same.
  const isAlike = now.look === before.look && before.surface?.isConnected && !target.closest('[role=option]');
  // At the end of a list rows come down under a finger that goes on removing them. They are spared once.
  if (isAlike && now.scrolled < before.scrolled - 1 && !first.control()) return away < SERIES_MS;
  // The same button, whatever it says by now, or that of the next row, which has come up to the finger.
  const isMeant = isAlike && Math.hypot(now.left - before.left, now.top - before.top) < 2;
  return away < ECHO_MS && !isMeant;
}

/** One that plays keys stays on them. */
export const isOnKeys = (el: Element | null): boolean => el !== null && el.closest('.kb-keys') !== null;

/** A hand that plays looks at nothing that the other one opens over its keys. One that writes steps opens things itself. */
function playsOn({ kind, x, y, at }: Landing, target: Element, presses: readonly Press[]): boolean {
  const [last, before] = presses.filter((press) => isOnKeys(press.target) && at - press.at < SERIES_MS).reverse();
  const isCovered = () => !isOnKeys(target) && !isOnKeys(document.elementFromPoint(last.x, last.y));
  if (kind !== 'touch' || !before || !isCovered()) return false;
  // No hand that has been elsewhere is back so soon, or so exactly.
  const isBack = at - (last.lifted ?? at) < LINE_MS && Math.hypot(last.x - x, last.y - y) < LINE_PX;
  return isBack || isNear(last, x, y);
}

/** A curve or a wave goes with the music that moves on, and the hand draws on where it was. */
function drawsOn({ x, y, at }: Landing, presses: readonly Press[]): boolean {
  // Any other press may have closed it.
  const last = presses.findLast(({ idle, target }) => !idle && !target.closest('.kb-keys'));
  if (!last || !DRAWING.test(last.stood.look) || at - (last.lifted ?? at) > DRAWN_MS || last.control()) return false;
  const { left, top, right, bottom } = last.stood;
  return x > left && x < right && y > top && y < bottom;
}

/** `presses`: those before, the oldest first. */
export const isUnmeant = (landing: Landing, target: Element, presses: readonly Press[]): boolean =>
  isEcho(landing, target, presses) || playsOn(landing, target, presses) || drawsOn(landing, presses);
