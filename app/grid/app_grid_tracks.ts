// The selected track, and the track names at the head of the rows: a tap selects, a double tap mutes, a long press solos.

import type { TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { Timer } from '../store/fields';
import { eventManager, isDoubleTap, LONG_PRESS_MS, LONG_PRESS_SLOP_PX } from '../ui';

/** The one press on a track name that may still become a long one. */
export interface PadNameHold {
  readonly timer: Timer;
  /** Takes its listeners from the page. */
  readonly listening: AbortController;
}

export class AppGridTracks {
  /** The one writer of the selected track. Throws for a track that the viewed kit does not hold. */
  _holdSelectedTrack(this: PelmatraApp, track: TrackId | null): void {
    const before = this._selTrack;
    const pads = this._snapPads();
    this._selTrack = track;
    this._selTrackAt = track === null || pads.length === 0 ? -1 : this.resolveHeldId('pad', track, pads);
    if (track !== before) this._graphFollowTrack();
  }

  /** Selects a track as a whole, and so leaves any step of it. */
  _selectPad(this: PelmatraApp, track: TrackId): void {
    if (this._viewedPos(track) === null) return;
    this._initAudio();
    // They belong to the track that is being left.
    if (track !== this._selTrack) this._releaseAllLatched();
    const { selectedPad, selectedStep } = this;
    this._deselectStepIfEmpty();
    const lane = this._automationEditState;
    const closesEditor = lane !== null && lane.track !== track;
    if (closesEditor) this._automationEditState = null;
    this._holdSelectedTrack(track);
    this.selectedStep = -1;
    this.sidebarMode = 'pad';
    this._paintPadButtonSelection();
    this._paintStepSelection(selectedPad, selectedStep);
    if (closesEditor) this.render();
    else if (selectedStep >= 0) this._scheduleStepsAreaRender();
    this._scheduleSidebarRender();
    this._refreshKeyboardSelection();
    // Upright it would cover the grid; its handle opens it there.
    if (!this.portraitMode) this._openSidebar();
  }

  _bindPadNameGestures(this: PelmatraApp, el: HTMLElement, track: TrackId): void {
    eventManager.on(el, 'pointerdown', (event) => {
      this._padHoldFired = false;
      this._endPadNameHold();
      this._padNameHold = this._startPadNameHold(event, track);
    });
    eventManager.on(el, 'click', (tap) => this._onPadNameClick(track, tap));
  }

  /** Listens on the page: the button may be rebuilt under the finger, and would then never hear of its lift. */
  _startPadNameHold(this: PelmatraApp, press: PointerEvent, track: TrackId): PadNameHold {
    const listening = new AbortController();
    const endWhen = (name: 'pointermove' | 'pointerup' | 'pointercancel', over: (event: PointerEvent) => boolean) => {
      const listener = (event: PointerEvent) => {
        if (event.pointerId === press.pointerId && over(event)) this._endPadNameHold();
      };
      document.addEventListener(name, listener, { signal: listening.signal });
    };
    endWhen('pointermove', ({ clientX, clientY }) => {
      const travel = Math.max(Math.abs(clientX - press.clientX), Math.abs(clientY - press.clientY));
      return travel >= LONG_PRESS_SLOP_PX;
    });
    endWhen('pointerup', () => true);
    endWhen('pointercancel', () => true);
    const timer = setTimeout(() => {
      this._endPadNameHold();
      this._padHoldFired = true;
      this._togglePadFlag(track, 'soloed', 'togglePadSoloed');
    }, LONG_PRESS_MS);
    return { timer, listening };
  }

  _endPadNameHold(this: PelmatraApp): void {
    const hold = this._padNameHold;
    this._padNameHold = null;
    if (!hold) return;
    clearTimeout(hold.timer);
    hold.listening.abort();
  }

  /** Double taps are timed here: the first tap may rebuild the button, and the browser then sees two single ones. */
  _onPadNameClick(this: PelmatraApp, track: TrackId, tap?: MouseEvent): void {
    const byKey = tap?.detail === 0;
    if (this._padHoldFired && !byKey) {
      this._padHoldFired = false;
      return;
    }
    if (isDoubleTap(tap, `name ${track}`)) this._togglePadFlag(track, 'muted', 'togglePadMuted');
    else this._selectPad(track);
  }
}

installMixin(AppGridTracks);
