// Fingers on the ribbon as the rest of the page meets them: scrolling beside them, and the ways they get lost.

import { installMixin, type PelmatraApp } from '../shell/app';
import { onceAtRest } from '../ui/unasked';
import { HeldScroll } from './held_scroll';

const GESTURE_NOTICE =
  'Several keys were released at once because Android handed that multi-finger touch to a system gesture — a palm ' +
  'swipe, a three-finger screenshot, or a "quick gesture" — before Pelmatra could see it. No app can override those. ' +
  'If it keeps interrupting your playing, turn the gesture off in your phone’s settings (look under Advanced features ' +
  '/ Motions and gestures, or under Accessibility). This notice is shown once.';

export class AppHeldTouch {
  _initHeldScroll(this: PelmatraApp): void {
    new HeldScroll(
      () => this._kbHeld.size > 0,
      (node) => this._scrollableAt(node),
    );
  }

  /** The innermost element around `node` that can scroll up or down. */
  _scrollableAt(node: Node | null): Element | null {
    for (let at = node; at && at !== document.body; at = at.parentNode) {
      if (!(at instanceof Element) || at.scrollHeight <= at.clientHeight) continue;
      if (/^(auto|scroll)$/.test(getComputedStyle(at).overflowY)) return at;
    }
    return null;
  }

  _syncKbHeldClass(this: PelmatraApp): void {
    document.body.classList.toggle('kb-note-held', this._kbHeld.size > 0);
  }

  /** An ordinary lost lift is one finger's. A cancel that takes more is a gesture of the system. */
  _reconcileHeldTouches(this: PelmatraApp, event: TouchEvent): void {
    const released = this._ribbon.reconcileTouches(event);
    if (event.type === 'touchcancel') this._noteStolenGesture(released);
  }

  /** Answers how many fingers it released. Latched notes ring on: no finger was on them. */
  _releaseHeldKeysOnInterrupt(this: PelmatraApp): number {
    const released = this._ribbon.releaseAll();
    this._noteStolenGesture(released);
    return released;
  }

  /** Explains it once and for all; a hidden page does when it is seen again. */
  _noteStolenGesture(this: PelmatraApp, count: number): void {
    if (count < 2 || this.hideGestureHint) return;
    this.hideGestureHint = true;
    this._savePrefs();
    this._pendingGestureHint = true;
    if (document.visibilityState === 'visible') onceAtRest(() => this._showGestureHint());
  }

  _showGestureHint(this: PelmatraApp): void {
    if (!this._pendingGestureHint) return;
    this._pendingGestureHint = false;
    this._openAlertDialog('Your phone took that gesture', GESTURE_NOTICE);
  }
}

installMixin(AppHeldTouch);
