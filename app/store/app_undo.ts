// Undo and redo. The engine keeps the history; the view follows the step and points at the one thing that changed.

import { KIT_FX_LEGACY_DEFAULTS, type PatternId, padParamValue, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { bringIntoSight, byId, type ElementId } from '../ui/html';
import type { Knob } from '../ui/knob';
import { type Slice, sliceDiff, type UndoHit } from './undo_diff';
import type { StoreEngine } from './views';

/** How long the mark stands, and how long it waits for something to stand on. Longer than the animation. */
const FLASH_MS = 1200;

/** The mark of the newest step. It belongs to what changed, not to an element: a redraw may come at any time. */
export interface UndoFlash {
  readonly hit: UndoHit;
  /** Of the step, then of the first paint. */
  since: number;
  painted: boolean;
}

/** A redrawn element goes on where the one before was. */
function runFlashFrom(element: Element, elapsed: number): void {
  element.classList.add('undo-flash');
  for (const animation of element.getAnimations()) {
    if (animation instanceof CSSAnimation && animation.animationName === 'undo-flash') animation.currentTime = elapsed;
  }
}

function endFlashes(): void {
  for (const element of document.querySelectorAll('.undo-flash')) element.classList.remove('undo-flash');
}

export class AppUndo {
  _undo(this: PelmatraApp): void {
    this._stepHistory('undo');
  }

  _redo(this: PelmatraApp): void {
    this._stepHistory('redo');
  }

  _stepHistory(this: PelmatraApp, direction: 'undo' | 'redo'): void {
    const engine: StoreEngine | null = this.engine;
    if (!engine?.[direction]) return;
    // An edit still waiting would land on what the step put back, and cost the user the redo.
    this._sendAllInHand();
    const before = this._visibleSlice();
    engine[direction]((stepped) => {
      if (stepped > 0) this._afterStoreUndoRedo(before);
    });
  }

  _afterStoreUndoRedo(this: PelmatraApp, before: Slice): void {
    this._refreshFromStore(() => {
      const moved = this._adoptSlotFromMeta();
      if (!moved) {
        this._letGoOfLostStep();
        this._takeStepBack();
      }
      this._finishUndoRedo();
      // The adopted pattern's cells are still to be pulled, and the sidebar may show one of them.
      if (moved) this._afterStoreReconcile(() => this._renderCurrentSidebar());
      else this._reconcile();
      this._flashUndoTarget(before);
    });
  }

  /** Nobody chose a cell that has gone: the next key would write into it. One chosen since this pull began is still to come. */
  _letGoOfLostStep(this: PelmatraApp): void {
    const { selectedPad, selectedStep } = this;
    if (selectedStep < 0 || this._trackOf(selectedPad).pattern.steps[selectedStep]?.active) return;
    if (this._stepChosenAt >= this._refreshLanded) {
      this._afterStoreReconcile(() => this._letGoOfLostStep());
      return;
    }
    this._letGoOfStep();
    this._stepLost = { pattern: this._viewPattern, track: this._selTrack, step: selectedStep };
    this._paintStepSelection(selectedPad, selectedStep);
    this._refreshKeyboardSelection();
  }

  /** The cell is back, and nothing else was chosen meanwhile. */
  _takeStepBack(this: PelmatraApp): void {
    const { _stepLost: lost, sidebarMode } = this;
    if (!lost?.track || lost.pattern !== this._viewPattern || lost.track !== this._selTrack) return;
    if (!this._trackOf(this.selectedPad).pattern.steps[lost.step]?.active) return;
    this._takeStep(lost.track, lost.step);
    // A panel of something else stays.
    if (sidebarMode !== 'pad') this.sidebarMode = sidebarMode;
  }

  /** What the ordinary reconcile leaves alone. */
  _finishUndoRedo(this: PelmatraApp): void {
    this._refreshKeyboardSelection();
    const sidebar = byId('sidebar');
    const scrolled = sidebar?.scrollTop ?? 0;
    this._renderCurrentSidebar();
    if (this._envEditState) this._refreshEnvEditor();
    if (this._automationEditState) this._refreshAutomationEditor();
    if (this._sampleEditState) this._sampleEditSync();
    this._refreshTuningRow();
    if (sidebar && scrolled > 0) sidebar.scrollTop = scrolled;
    // A step is no edit, so nothing else saves it.
    this._scheduleSave();
  }

  _renderCurrentSidebar(this: PelmatraApp): void {
    const sidebar = byId('sidebar');
    if (sidebar) this._renderSidebar(sidebar);
  }

  _visibleSlice(this: PelmatraApp): Slice {
    const pads = this._snapPads();
    const place = this._viewedPos(this._selTrack);
    const kit = this._snapCurrentKit();
    const rows = this._curSlot.tracks.flatMap(({ pattern }, i): [TrackId, string][] =>
      pads[i]?.id ? [[pads[i].id, JSON.stringify(pattern.steps)]] : [],
    );
    return {
      pattern: this._viewPattern as PatternId | null,
      track: this._selTrack,
      params: place === null ? null : { ...pads[place].params },
      kitFx: kit?.fxParams && { kit: kit.id, params: kit.fxParams },
      steps: new Map(rows),
    };
  }

  _sliceDiff(before: Slice | null, after: Slice | null): UndoHit | null {
    return sliceDiff(before, after);
  }

  _undoFlashTarget(this: PelmatraApp, hit: UndoHit | null): Element | null {
    if (hit?.kind === 'step') {
      return document.querySelector(`.seq-step[data-track="${hit.track}"][data-step="${hit.step}"]`);
    }
    const knob = hit && this._undoneKnob(hit);
    return knob?.el.isConnected ? knob.el : null;
  }

  _undoneKnob(this: PelmatraApp, hit: UndoHit): Pick<Knob, 'el' | 'setValue'> | null | undefined {
    if (hit.kind === 'kitFx') return this._kitFxKnobByKey.get(hit.name);
    if (hit.kind !== 'param' || this._voiceKnobTrack !== this._selTrack) return null;
    return this._voiceKnobByParam?.get(hit.name);
  }

  _flashUndoTarget(this: PelmatraApp, before: Slice): void {
    const after = this._visibleSlice();
    const hit = this._sliceDiff(before, after);
    if (!hit) return;
    this._showUndoneValue(hit, after);
    endFlashes();
    this._undoFlash = { hit, since: performance.now(), painted: false };
    this._paintUndoFlash();
  }

  /** The panel waits to be redrawn while a finger is on a knob. The finger goes on from the value put back. */
  _showUndoneValue(this: PelmatraApp, hit: UndoHit, { params, kitFx }: Slice): void {
    if (hit.kind === 'step') return;
    const value =
      hit.kind === 'param'
        ? padParamValue(params, this.selectedPad, hit.name)
        : (kitFx?.params[hit.name] ?? KIT_FX_LEGACY_DEFAULTS[hit.name]);
    if (typeof value === 'number' || typeof value === 'string') this._undoneKnob(hit)?.setValue(value);
  }

  /** Every redraw of the grid and of the panel ends here. */
  _paintUndoFlash(this: PelmatraApp): void {
    const flash = this._undoFlash;
    if (!flash) return;
    const now = performance.now();
    const element = now - flash.since < FLASH_MS ? this._undoFlashTarget(flash.hit) : null;
    if (!element || element.classList.contains('undo-flash')) return;
    if (!flash.painted) {
      flash.painted = true;
      flash.since = now;
      bringIntoSight(element);
      setTimeout(() => {
        if (this._undoFlash !== flash) return;
        this._undoFlash = null;
        endFlashes();
      }, FLASH_MS);
    }
    runFlashFrom(element, now - flash.since);
  }

  /** By the engine's own depths: it trims its history without a word. */
  _updateUndoRedoButtons(this: PelmatraApp): void {
    const history = this._snap('history');
    const enable = (id: ElementId, depth = 0) => {
      const button = byId<HTMLButtonElement>(id);
      if (button) button.disabled = !(depth > 0);
    };
    enable('undo-btn', history?.undoDepth);
    enable('redo-btn', history?.redoDepth);
  }
}

installMixin(AppUndo);
