// After a change of the store: one pull and one repaint a frame, and only of what the landed views feed. The sidebar is
// never repainted here, since a knob in it may be under a finger; handlers ask for it.

import { toEach } from '../engine/call';
import { installMixin, type PelmatraApp } from '../shell/app';
import { byId, light } from '../ui/html';
import { nextFrame } from './next_frame';
import { isKitView, type StoreEngine } from './views';

export class AppReconcile {
  /** Safe to repeat: the engine may not be up yet, and only its own word counts that the subscription took. */
  _registerStoreChangeListener(this: PelmatraApp): void {
    const engine: StoreEngine | null = this.engine;
    if (this._storeListenerRegistered || !engine?.setStoreChangeListener) return;
    this._storeListenerRegistered = engine.setStoreChangeListener(() => this._onStoreChanged()) === true;
  }

  _scheduleStoreViewRefresh(this: PelmatraApp): void {
    this._onStoreChanged();
  }

  _onStoreChanged(this: PelmatraApp): void {
    if (this._reconcilePending) return;
    this._reconcilePending = true;
    nextFrame(() => {
      this._reconcilePending = false;
      this._registerCurrentSlotViews();
      this._refreshFromStore(() => this._reconcile());
    });
  }

  _reconcile(this: PelmatraApp): void {
    this._drawLanded();
    const ready = this._reconcileOnce.filter(({ asked }) => asked < this._refreshLanded);
    this._reconcileOnce = this._reconcileOnce.filter((once) => !ready.includes(once));
    toEach(ready, ({ run }) => run());
  }

  /** Draws what has landed since the last time, whichever pull brought it. */
  _drawLanded(this: PelmatraApp): void {
    const landed = this._viewsSinceReconcile;
    if (landed.size === 0 && this._snapGen === this._lastReconciledGen) return;
    this._lastReconciledGen = this._snapGen;
    this._viewsSinceReconcile = new Set();
    // A generation that moved no view in hand does not say what changed.
    this._reconcileView(landed.size > 0 ? landed : null);
    // No playhead frame comes while stopped, yet an edit may move where the song is parked.
    if (!this.playing && (this.songPlayMode || this.activeView === 'song')) this._pullTransport();
  }

  /** Repaints what these views feed; all there is for null. */
  _reconcileView(this: PelmatraApp, landed: ReadonlySet<string> | null): void {
    const touched = (view: string | null) => landed === null || (view !== null && landed.has(view));
    const kits = landed === null || [...landed].some(isKitView);
    const heads = touched('meta') || kits;
    const frame = heads && (this._paintedGridMeta === null || this._paintedGridMeta !== this._gridMetaSig());
    const steps = touched(this._patternView('steps', this._viewPattern));
    const lanes = touched(this._patternView('automation', this._viewPattern));

    if (heads) this._refreshKitBar();
    const grid = byId('steps-area');
    if (grid && (frame || steps || lanes)) {
      // Lanes show in no cell: a curve on the move leaves the grid standing.
      const rowsOnly = !frame && !kits;
      if (!rowsOnly || !this._patchStepRows(grid)) this._renderStepsArea(grid);
    } else if (kits) this._refreshStepRowLabels();
    this._refreshPatternSelect();
    if (this.activeView === 'song') this._renderSongView();
    if (touched('samples')) this._refreshSamplesViews();
    else if (kits) this._samplesStatusAges();
    if (kits || touched('samples')) this._sampleEditSync();
    if (lanes) this._autoCurveRedraw();
    this._adsrShapesSync();
  }

  /** All that a kit feeds of the grid. Text is written only when it differs: each write costs a layout. */
  _refreshStepRowLabels(this: PelmatraApp): void {
    const grid = byId('steps-area');
    if (!grid) return;
    const { selectedPad, mutedPads, soloedPads } = this;
    for (const button of grid.querySelectorAll<HTMLElement>('.seq-pad-btn[data-pad]')) {
      const place = Number.parseInt(button.dataset.pad ?? '', 10);
      if (!(place >= 0)) continue;
      const label = this._trackLabel(place);
      if (button.textContent !== label) button.textContent = label;
      light(button, place === selectedPad, 'selected');
      button.classList.toggle('pad-muted', mutedPads.has(place));
      button.classList.toggle('pad-soloed', soloedPads.has(place));
    }
  }

  /**
   * Runs once, when all that was sent until now has been drawn. A pull already under way may have read the store before
   * that, and an older one may have brought everything, so that nothing is left to draw.
   */
  _afterStoreReconcile(this: PelmatraApp, run: () => void): void {
    this._reconcileOnce.push({ run, asked: this._refreshesBegun });
    this._onStoreChanged();
  }

  /** Whether the player has changed something that no reader of the store sees yet. */
  _isBehindEdits(this: PelmatraApp): boolean {
    return this._unshownEditAt >= this._refreshLanded;
  }

  /** Draws now, and again when the edit just sent has landed. */
  _renderAfterEdit(this: PelmatraApp, draw: () => void): void {
    this._refreshFromStore(() => draw());
    this._afterStoreReconcile(draw);
  }

  _renderSidebarAfterEdit(this: PelmatraApp): void {
    this._renderAfterEdit(() => this._scheduleSidebarRender());
  }

  /** The two sidebar views that name kits. */
  _reRenderAfterKitChange(this: PelmatraApp): void {
    if (this.sidebarMode === 'pad' || this.sidebarMode === 'pattern') this._scheduleSidebarRender();
  }
}

installMixin(AppReconcile);
