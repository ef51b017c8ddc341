// What a finger's gesture on the grid asks of the store. Steps are not previewed: what the gesture painted stands until
// the store's answer is drawn.

import type { PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { minResizeStart } from './cell_geometry';

export interface StepTarget {
  readonly pattern: PatternId | null;
  readonly track: TrackId;
  readonly step: number;
}

export class AppStepEdits {
  /** Selects a step ahead of the store's answer, and moves the marks to it. */
  _takeStep(this: PelmatraApp, track: TrackId, step: number): void {
    const { selectedPad, selectedStep } = this;
    // They belong to the track that is being left.
    if (track !== this._selTrack) this._releaseAllLatched();
    this._holdSelectedTrack(track);
    this.selectedStep = step;
    this.sidebarMode = 'step';
    this._paintPadButtonSelection();
    this._paintStepSelection(selectedPad, selectedStep);
  }

  _isSelectedStep(this: PelmatraApp, track: TrackId, step: number): boolean {
    return this._selTrack === track && this.selectedStep === step;
  }

  /**
   * The panel beside the grid, when it shows a step. A closed drawer is drawn when it opens, and costs no key its time: only
   * the grid tells what it will show.
   */
  _drawStepView(this: PelmatraApp): void {
    if (this.sidebarMode !== 'step') return;
    if (!this.portraitMode || this._drawerOpen()) this._scheduleSidebarRender();
    else this._syncSidebarTargetClass();
  }

  _emitCreateStep(this: PelmatraApp, track: TrackId, stepIdx: number, span: number): void {
    const fields = { step: stepIdx, span, velocity: this._noteVelocity() };
    this._emitSlotTrackEdit('createStep', this._viewPattern, track, fields, this._paintedEdit(track));
    // Only the store knows which note it put there.
    this._afterStoreReconcile(() => {
      const pad = this._viewedPos(track);
      const step = pad === null ? null : this._patOf(this._curSlot, pad)?.steps[stepIdx];
      if (!step) return;
      if (this.sidebarMode === 'step' && this._isSelectedStep(track, stepIdx)) {
        this._drawStepView();
        this._focusRibbonOctave(step);
      }
      this._refreshKeyboardSelection();
    });
  }

  /** Before the selection leaves a step without notes: takes it off the grid. True when that shows at once. */
  _deselectStepIfEmpty(this: PelmatraApp): boolean {
    const { selectedPad, selectedStep, _selTrack: track, _viewPattern: pattern } = this;
    if (selectedPad < 0 || selectedStep < 0 || !track || !pattern) return false;
    const step = this._patOf(this._curSlot, selectedPad)?.steps[selectedStep];
    if (!step) return false;
    // Keys and takes may be ahead of what is known here, so the store is always asked, and refuses where there is a note.
    const isEmpty = step.active && step.notes.length === 0;
    const cleared = [[this._trackStepPath(track, selectedStep), null]] as const;
    const preview = isEmpty ? this._editPreview(this._patternView('steps', pattern), cleared) : null;
    const fields = { slot: pattern, pad: track, step: selectedStep };
    // Where the gesture goes on to change something, this is the first of its changes, and one undo takes all back.
    if (this._pendingCheckpoint) this._emitEdit('clearStepIfEmpty', fields, preview);
    else this._emitAside('clearStepIfEmpty', fields, preview);
    return isEmpty;
  }

  /** Null `count` copies the whole entry. True when a copy was sent. */
  _copyStep(this: PelmatraApp, { pattern, track, step }: StepTarget, count: number | null = null): boolean {
    const pad = this._viewedPos(track);
    const beyond = pattern === this._viewPattern && pad !== null && step >= this._trackOf(pad).steps;
    if (step < 0 || beyond) return false;
    if (!this._emitSlotTrackEdit('copyStepRun', pattern, track, { start: step, count })) return false;
    this._clipboard.step = true;
    return true;
  }

  _pasteStep(this: PelmatraApp, { pattern, track, step }: StepTarget): void {
    if (step < 0 || !this._clipboard.step) return;
    this._emitSlotTrackEdit('pasteStepRun', pattern, track, { start: step });
    this._refreshFromStore();
    this._resetStepCache();
    if (this.sidebarMode === 'step') this._renderSidebarAfterEdit();
    this._scheduleStepsAreaRender();
    this._refreshKeyboardSelection();
  }

  /** Pastes at a cell and selects it, as creating there would. */
  _pasteStepAt(this: PelmatraApp, pattern: PatternId | null, track: TrackId, stepIdx: number): void {
    if (pattern !== this._viewPattern || this._viewedPos(track) === null) return;
    this._pushUndo();
    if (!this._isSelectedStep(track, stepIdx)) this._deselectStepIfEmpty();
    this._takeStep(track, stepIdx);
    this._pasteStep({ pattern, track, step: stepIdx });
    this._refreshPatternSelect();
  }

  _moveStep(this: PelmatraApp, track: TrackId, fromIdx: number, toIdx: number): void {
    const fields = { from: fromIdx, to: toIdx };
    this._emitSlotTrackEdit('moveStep', this._viewPattern, track, fields, this._paintedEdit(track));
  }

  _emitResizeStep(this: PelmatraApp, track: TrackId, stepIdx: number, to: number, span: number): void {
    const fields = { step: stepIdx, to, span };
    this._emitSlotTrackEdit('resizeStep', this._viewPattern, track, fields, this._paintedEdit(track));
  }

  /** The entry was dropped on another head. */
  _applyStepMove(this: PelmatraApp, track: TrackId, stepIdx: number, newHead: number): void {
    this._pushUndo();
    if (!this._isSelectedStep(track, stepIdx)) this._deselectStepIfEmpty();
    this._moveStep(track, stepIdx, newHead);
    if (this._viewedPos(track) === null) return;
    this._followDraggedHead(track, stepIdx, newHead);
    if (!this.portraitMode) this._openSidebar();
  }

  _applyStepResizeEnd(this: PelmatraApp, track: TrackId, stepIdx: number, newSpan: number): void {
    const pad = this._viewedPos(track);
    if (pad === null || newSpan === this._spanAt(pad, stepIdx)) return;
    this._pushUndo();
    this._emitResizeStep(track, stepIdx, stepIdx, newSpan);
    this._afterStoreReconcile(() => {
      if (this._isSelectedStep(track, stepIdx)) this._drawStepView();
    });
  }

  _applyStepResizeStart(this: PelmatraApp, track: TrackId, stepIdx: number, newStart: number): void {
    const pad = this._viewedPos(track);
    if (newStart === stepIdx || pad === null) return;
    // The last cell stays where it is.
    const span = this._spanAt(pad, stepIdx) + stepIdx - newStart;
    this._pushUndo();
    if (!this._isSelectedStep(track, stepIdx)) this._deselectStepIfEmpty();
    this._emitResizeStep(track, stepIdx, newStart, span);
    this._followDraggedHead(track, stepIdx, newStart);
  }

  _spanAt(this: PelmatraApp, pad: number, step: number): number {
    return this._patOf(this._curSlot, pad)?.steps[step]?.span || 1;
  }

  /** Selects the entry at its new head. Until the store's answer is drawn, the dragged cells stand for it there. */
  _followDraggedHead(this: PelmatraApp, track: TrackId, from: number, to: number): void {
    const drawn = this._stepElByPad[this._viewedPos(track) ?? -1];
    const cells = drawn?.get(from);
    if (drawn && cells) {
      drawn.delete(from);
      drawn.set(to, cells);
    }
    this._takeStep(track, to);
    this._afterStoreReconcile(() => {
      this._refreshPatternSelect();
      this._drawStepView();
      this._refreshKeyboardSelection();
    });
  }

  _minResizeStart(this: PelmatraApp, padIdx: number, stepIdx: number): number {
    const steps = this._patOf(this._curSlot, padIdx)?.steps;
    return steps ? minResizeStart(steps, stepIdx) : 0;
  }
}

installMixin(AppStepEdits);
