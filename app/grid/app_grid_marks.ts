// What moves over the grid without rebuilding it: the playhead, the selection, and the outline of what the sidebar shows.
// The playhead's paint runs every frame, over every track.

import { installMixin, type PelmatraApp } from '../shell/app';
import { light } from '../ui';
import { EMPTY_CELLS, sameNodes } from './app_grid';

export class AppGridMarks {
  _updateStepHighlight(this: PelmatraApp): void {
    const dark = !this._viewShowsPlayhead();
    const known = this._trackCount;
    for (let pad = 0; pad < known; pad++) {
      const step = dark ? -1 : (this._padHighlightStep[pad] ?? -1);
      if (this._highlightStepPainted[pad] === step) continue;
      this._highlightStepPainted[pad] = step;
      const lit = this._lastHighlightedStepEls[pad] ?? EMPTY_CELLS;
      const next = step < 0 ? EMPTY_CELLS : this._cellsUnder(pad, step);
      // By identity: a cell from before a rebuild may stand for the same step.
      if (sameNodes(lit, next)) continue;
      for (const cell of lit) cell.classList.remove('playing');
      for (const cell of next) cell.classList.add('playing');
      this._lastHighlightedStepEls[pad] = next.length > 0 ? next : null;
    }
  }

  /** All of the entry that covers a step, or the empty cell there. */
  _cellsUnder(this: PelmatraApp, pad: number, step: number): readonly Element[] {
    const track = this._snapCurSlot.tracks[pad];
    if (!track) return EMPTY_CELLS;
    return this._stepCells(pad, this._spanOwner(track.pattern, step, track.steps) ?? step);
  }

  /** False while another pattern plays than the one on screen. */
  _viewShowsPlayhead(this: PelmatraApp): boolean {
    return !this.playing || !this._playingPattern || this._playingPattern === this._viewPattern;
  }

  _resetStepCache(this: PelmatraApp): void {
    this._lastHighlightedStepEls.fill(null);
  }

  /** Creates and removes no cell: the one under the finger is there for the second half of a double tap. */
  _paintStepSelection(this: PelmatraApp, prevPad: number, prevStep: number): void {
    if (!this._stepGridEl()) return;
    const { selectedPad, selectedStep } = this;
    const cells = (pad: number, step: number) => (pad >= 0 && step >= 0 ? this._stepCells(pad, step) : EMPTY_CELLS);
    for (const cell of cells(prevPad, prevStep)) cell.classList.remove('selected');
    for (const cell of cells(selectedPad, selectedStep)) cell.classList.add('selected');
  }

  _paintPadButtonSelection(this: PelmatraApp): void {
    const { selectedPad } = this;
    for (const button of document.querySelectorAll<HTMLElement>('.seq-pad-btn[data-pad]')) {
      light(button, Number(button.dataset.pad) === selectedPad, 'selected');
    }
  }

  /** Puts the outline on what the sidebar shows, and takes it from everything else. */
  _syncSidebarTargetClass(this: PelmatraApp): void {
    const targets = new Set(this._sidebarTargets());
    for (const marked of document.querySelectorAll('.sb-target')) {
      if (!targets.has(marked)) marked.classList.remove('sb-target');
    }
    for (const target of targets) target.classList.add('sb-target');
  }

  _sidebarTargets(this: PelmatraApp): Iterable<Element> {
    const { selectedPad, selectedStep } = this;
    switch (this.sidebarMode) {
      case 'project':
        return document.querySelectorAll('.kp-edit-proj');
      case 'pattern':
        return document.querySelectorAll('.kp-edit-pat');
      case 'pad':
        return document.querySelectorAll(`.seq-pad-btn[data-pad="${selectedPad}"]`);
      case 'step':
        return selectedPad >= 0 && selectedStep >= 0 ? this._stepCells(selectedPad, selectedStep) : EMPTY_CELLS;
      default:
        return EMPTY_CELLS;
    }
  }
}

installMixin(AppGridMarks);
