// One press, and what lies where it came down.

import type { standingOf } from './unmeant';

export interface Landing {
  /** Of the browser; a key has none. */
  readonly pointer: number | null;
  readonly kind: string;
  readonly at: number;
  readonly x: number;
  readonly y: number;
  /** Whether who heard of it has left the focus where it was. */
  readonly sparesFocus: () => boolean;
}

/** What is known of a finger from one press to the next. */
export interface Finger {
  presses: number;
  /** The last one. */
  tap: { readonly thing: () => string | Element | null; readonly at: number; readonly turn: number } | null;
}

export interface Press extends Landing {
  readonly finger: Finger;
  /** Its number among the presses of that finger. */
  readonly turn: number;
  /** What was hit. */
  readonly target: Element;
  /** The control that it belongs to, as it is drawn by now. */
  readonly control: () => Element | null;
  readonly stood: ReturnType<typeof standingOf>;
  /** Means nothing to what lies there now. */
  readonly idle: boolean;
  touch: number | null;
  /** Another finger was down too, or the browser aimed at something else, so that it makes no click. */
  shared: boolean;
  /** It did not travel, nor scroll. */
  still: boolean;
  /** A control takes the touch itself, and wants no click. */
  claimed: boolean;
  clicked: boolean;
  lifted: number | null;
  /** From its click on, or from when none can come any more. */
  over: boolean;
}

/** The second tap of a double one comes as near as this. */
const NEAR_PX = 24;

/** Pieces of a control and shapes of a drawing come and go while it stays what it is. */
export function controlAt(el: Element): Element {
  const whole = (el instanceof SVGElement && el.ownerSVGElement) || el;
  return whole.closest('button, a, label, select-button, [role=option]') ?? whole;
}

/** Whether an element is what lay under the press, or what that was redrawn as. */
const isSame = (el: Element, { target, control }: Press): boolean => el === target || control()?.contains(el) === true;

/** What lay under the press, if it still lies there. */
function stillUnder(press: Press): Element | null {
  const there = document.elementFromPoint(press.x, press.y);
  return there && isSame(there, press) ? there : null;
}

/** An element that came to where the press was meant for another one. */
export const misses = (press: Press, el: Element): boolean => !isSame(el, press) && !stillUnder(press);

export const isNear = (press: Press, x: number, y: number): boolean => Math.hypot(press.x - x, press.y - y) < NEAR_PX;
