// The sequencer's frame: the rebuild of the main area, what stands around its grid, and the preferences that change the
// whole page.

import { eventManager } from '../ui/event_manager';
import { byId, createEl } from '../ui/html';
import { whenFree } from '../ui/pointers';
import { asView, installMixin, type PelmatraApp } from './app';

/** Pixels; the most that a user may add on each of the screen's two short edges. */
export const SHORT_EDGE_MARGIN_MAX = 50;

/**
 * Holds "0" where the user turned the upright tracker layout off. It stands apart from the preferences, so that writing
 * those never brings an old value back.
 */
const TRACKER_LAYOUT_KEY = 'pelmatra_dev_tracker_layout';

/** Steps of a page where the tracks run across an upright screen, whatever the project says. */
const UPRIGHT_ROW_PAGE = 8;

export class AppShell {
  /** Rebuilds the whole main area: the expensive way. Whatever can be narrower is. */
  render(this: PelmatraApp): void {
    const main = byId('main-area');
    if (!main) return;
    eventManager.clean(main);
    main.replaceChildren();

    this._syncMainAreaModes();

    const [pads, grid, keys] = ['pads', 'seq', 'kb'].map((row) => createEl('div', { class: `row ${row}-row` }, main));
    this._renderPads(pads);
    // Before the grid is scrolled back: how far it can be depends on the room that the keys leave.
    this._renderKeyboard(keys);
    this._renderSequencer(grid);
    this._renderCurrentSidebar();
  }

  /** Brings the bar over the grid up to date, and the names of the kits in the pattern panel. */
  _refreshKitBar(this: PelmatraApp): void {
    const bar = document.querySelector<HTMLElement>('.pads-row');
    if (bar) whenFree(bar, () => this._redrawPads(bar));
    const select = document.querySelector('.kit-pattern-sel');
    if (!select) return;
    const kits = this.kits;
    for (const option of select.querySelectorAll<HTMLOptionElement>('option')) {
      const kit = kits.find(({ id }) => id === option.value);
      if (kit) option.textContent = kit.name;
    }
  }

  /** Repaints what is muted and soloed on the track buttons that stand. */
  _refreshPadMuteClasses(this: PelmatraApp): void {
    const muted = this.mutedPads;
    const soloed = this.soloedPads;
    for (let pos = 0; pos < this._trackCount; pos++) {
      const button = document.querySelector(`.seq-pad-btn[data-pad="${pos}"]`);
      button?.classList.toggle('pad-muted', muted.has(pos));
      button?.classList.toggle('pad-soloed', soloed.has(pos));
    }
  }

  /** Asked for anew by every render. On is the default, also where storage cannot be read. */
  get _trackerLayoutFlag(): boolean {
    try {
      return localStorage.getItem(TRACKER_LAYOUT_KEY) !== '0';
    } catch {
      return true;
    }
  }

  /** Tracks side by side, steps running down. */
  get _trackerLayout(): boolean {
    const view = asView(this);
    return view.portraitMode && view._trackerLayoutFlag;
  }

  _setTrackerLayoutFlag(this: PelmatraApp, on: boolean): void {
    try {
      if (on) localStorage.removeItem(TRACKER_LAYOUT_KEY);
      else localStorage.setItem(TRACKER_LAYOUT_KEY, '0');
    } catch (error) {
      console.warn('[tracker] flag not written', error);
    }
    this._resetStepCache();
    this._scheduleStepsAreaRender();
  }

  /** Steps on one page of the grid. */
  get _pageSize(): number {
    const view = asView(this);
    return view.portraitMode && !view._trackerLayoutFlag ? UPRIGHT_ROW_PAGE : view.stepsPerPage;
  }

  /** Makes room in what is remembered by track position. Never shrinks it. */
  _ensurePadState(this: PelmatraApp, count: number = this._trackCount): void {
    const wanted = Math.max(0, Math.trunc(count) || 0);
    while (this._lastHighlightedStepEls.length < wanted) this._lastHighlightedStepEls.push(null);
    while (this._padHighlightStep.length < wanted) this._padHighlightStep.push(-1);
  }

  /** The only writer of the property, so it never holds what the preference could not. The styles pick the edges. */
  _applyShortEdgeMargin(this: PelmatraApp): void {
    const wished = Number.isFinite(this.shortEdgeMargin) ? Math.round(this.shortEdgeMargin) : 0;
    const margin = Math.min(Math.max(wished, 0), SHORT_EDGE_MARGIN_MAX);
    document.documentElement.style.setProperty('--short-edge-margin', `${margin}px`);
  }

  _applyKbFullWidth(this: PelmatraApp): void {
    document.body.classList.toggle('kb-full-width', this.kbFullWidth);
  }

  /** Every number dialog has its sign key; the styles show it, so that an open dialog follows. */
  _applySignKey(this: PelmatraApp): void {
    document.body.classList.toggle('sign-key', this.signKey);
  }

  /** Only a phone turns its screen for an app. The layout follows the screen, not this. */
  _applyOrientation(this: PelmatraApp): void {
    globalThis.ScreenOrientationPlugin?.set?.(this.orientationMode);
  }

  /**
   * Keeps the view on what an opening voice browser was opened over, until the release that this answers. Browsers may
   * overlap: the last one to close lets the view go.
   */
  _holdViewForBrowser(this: PelmatraApp): () => void {
    this._viewHolds += 1;
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      this._viewHolds -= 1;
      if (this._viewHolds === 0) this._catchUpHeldView();
    };
  }

  _viewHeld(this: PelmatraApp): boolean {
    return this._viewHolds > 0;
  }

  /**
   * While playing, the transport has the say; a pattern picked from outside meanwhile is let go. Where the transport has
   * not moved, the view stays where the player put it.
   */
  _catchUpHeldView(this: PelmatraApp): void {
    const { _heldPatternSelect: picked, _heldFollow: moved } = this;
    this._heldPatternSelect = null;
    this._heldFollow = false;
    if (this.playing && moved) this._meetPlayingPattern();
    if (!this.playing && picked) this._onRemotePatternSelect(picked, false);
  }
}

installMixin(AppShell);
