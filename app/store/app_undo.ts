// Undo and redo. The engine keeps the history; the view follows the step and points at the one thing that changed.

import type { PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { nextFrame } from './next_frame';
import { type Slice, sliceDiff, type UndoHit } from './undo_diff';
import type { StoreEngine } from './views';

/** Sidebar and grid redraw in frames of their own, in no fixed order. */
const FLASH_ATTEMPTS = 6;
/** Longer than the animation, for a page that runs none. */
const FLASH_MS = 1200;

function outsideWindow(element: Element): boolean {
  const box = element.getBoundingClientRect();
  return box.bottom <= 0 || box.right <= 0 || box.top >= window.innerHeight || box.left >= window.innerWidth;
}

function flash(element: Element): void {
  if (outsideWindow(element)) element.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  element.classList.add('undo-flash');
  const end = () => {
    clearTimeout(timer);
    element.removeEventListener('animationend', end);
    element.classList.remove('undo-flash');
  };
  const timer = setTimeout(end, FLASH_MS);
  element.addEventListener('animationend', end);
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
    this._flushQueuedEdits();
    const before = this._visibleSlice();
    engine[direction]((stepped) => {
      if (stepped > 0) this._afterStoreUndoRedo(before);
    });
  }

  _afterStoreUndoRedo(this: PelmatraApp, before: Slice): void {
    this._refreshFromStore(() => {
      // The adopted pattern's cells are still to be pulled, and the sidebar may show one of them.
      if (this._adoptSlotFromMeta()) this._afterStoreReconcile(() => this._renderCurrentSidebar());
      this._revalidateHeldIds();
      this._finishUndoRedo();
      this._flashUndoTarget(before);
    });
  }

  /** What the ordinary reconcile leaves alone. */
  _finishUndoRedo(this: PelmatraApp): void {
    this._refreshKeyboardSelection();
    const sidebar = document.getElementById('sidebar');
    const scrolled = sidebar?.scrollTop ?? 0;
    this._renderCurrentSidebar();
    if (this._envEditState) this._refreshEnvEditor();
    if (this._sampleEditState) this._sampleEditSync();
    if (sidebar && scrolled > 0) sidebar.scrollTop = scrolled;
    // A step is no edit, so nothing else saves it.
    this._scheduleSave();
  }

  _renderCurrentSidebar(this: PelmatraApp): void {
    const sidebar = document.getElementById('sidebar');
    if (this.sidebarMode === 'pad' && this.selectedPad >= 0) this._scheduleSidebarRender();
    if (!sidebar) return;
    if (this.sidebarMode === 'step' && this.selectedPad >= 0 && this.selectedStep >= 0)
      this._renderSidebarStep(sidebar);
    if (this.sidebarMode === 'pattern') this._renderSidebarPattern(sidebar);
    if (this.sidebarMode === 'project') this._renderSidebarProject(sidebar);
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
    if (hit?.kind === 'param') {
      const knob = this._voiceKnobTrack === this._selTrack ? this._voiceKnobByParam?.get(hit.name) : null;
      return knob?.el.isConnected ? knob.el : null;
    }
    if (hit?.kind === 'kitFx') {
      const knob = this._kitFxKnobByKey.get(hit.name);
      return knob?.el.isConnected ? knob.el : null;
    }
    return hit && document.querySelector(`.seq-step[data-track="${hit.track}"][data-step="${hit.step}"]`);
  }

  /** Two frames from now: one for the render that the step asked for, one for its layout. */
  _flashUndoTarget(this: PelmatraApp, before: Slice): void {
    const hit = sliceDiff(before, this._visibleSlice());
    if (!hit) return;
    const attempt = (left: number) => {
      const element = this._undoFlashTarget(hit);
      if (element) flash(element);
      else if (left > 1) nextFrame(() => attempt(left - 1));
    };
    nextFrame(() => nextFrame(() => attempt(FLASH_ATTEMPTS)));
  }

  /** By the engine's own depths: it trims its history without a word. */
  _updateUndoRedoButtons(this: PelmatraApp): void {
    const history = this._snap('history');
    const enable = (id: string, depth = 0) => {
      const button = document.getElementById(id) as HTMLButtonElement | null;
      if (button) button.disabled = !(depth > 0);
    };
    enable('undo-btn', history?.undoDepth);
    enable('redo-btn', history?.redoDepth);
  }
}

installMixin(AppUndo);
