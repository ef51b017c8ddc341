// Panels are rebuilt from scratch whenever their data moves. Listeners registered here go with one `clean` of the panel.

import { keepFocus } from './focus';
import { getEls } from './html';

/** A press held this long, without travelling, is a long press. */
export const LONG_PRESS_MS = 400;
/** Two taps closer together than this are a double tap. */
export const DOUBLE_TAP_MS = 450;

/** The event that a listener of this name is handed. */
export type EventOf<N extends string> = N extends keyof HTMLElementEventMap ? HTMLElementEventMap[N] : Event;

type Registration = readonly [eventName: string, handler: EventListener];

function detach(el: EventTarget, registrations: readonly Registration[]): void {
  for (const [eventName, handler] of registrations) el.removeEventListener(eventName, handler);
}

export class EventManager {
  private readonly registered = new Map<EventTarget, Registration[]>();
  /** Elements with an open picker, and the listeners that a clean would have taken from them meanwhile. */
  private readonly held = new Map<EventTarget, Registration[]>();

  /** From now until `release`, a clean leaves this element's listeners alone, so that a late answer finds them. */
  hold(el: EventTarget): void {
    if (!this.held.has(el)) this.held.set(el, []);
  }

  release(el: EventTarget): void {
    const deferred = this.held.get(el);
    this.held.delete(el);
    if (deferred) detach(el, deferred);
  }

  /** `els`: one element, a list of them, or a selector read within `scope`. */
  on<N extends string>(
    els: string | EventTarget | ArrayLike<EventTarget>,
    eventName: N,
    handler: (event: EventOf<N>) => void,
    scope?: Document | Element,
  ): void {
    const listener = handler as EventListener;
    const found = typeof els === 'string' ? getEls(els, scope) : els instanceof EventTarget ? [els] : els;
    for (const el of Array.from<EventTarget>(found)) {
      el.addEventListener(eventName, listener);
      const list = this.registered.get(el);
      if (list) list.push([eventName, listener]);
      else this.registered.set(el, [[eventName, listener]]);
    }
  }

  /** Takes every listener registered on the element and below it. */
  clean(el: Element): void {
    keepFocus(el);
    this.cleanOne(el);
    for (const part of el.querySelectorAll('*')) this.cleanOne(part);
  }

  private cleanOne(el: Element): void {
    const list = this.registered.get(el);
    if (!list) return;
    const deferred = this.held.get(el);
    if (deferred) deferred.push(...list);
    else detach(el, list);
    this.registered.delete(el);
  }
}

/** The one registry of the page. */
export const eventManager = new EventManager();

/**
 * For what takes touches itself: every one, or those that are `mine`. The browser takes a swift drag for a scroll, even
 * where nothing may scroll, and the next tap for what stops it. It stays past a clean, for as long as the element does.
 */
export function claimTouches(el: Element, mine: (event: TouchEvent) => boolean = () => true): void {
  el.addEventListener('touchmove', (event) => {
    if (event.cancelable && mine(event as TouchEvent)) event.preventDefault();
  });
}
