// What a finger on the grid comes to: taps here, drags in their own machines. One listener serves every cell.

import type { TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { eventManager, isDoubleTap } from '../ui';
import {
  type DragMode,
  movedHead,
  type PressMode,
  pressedStep,
  resizedSpan,
  resizedStart,
  stepDragMode,
  stepHoldMode,
} from './cell_geometry';
import { CreateDrag, type EdgePager, EntryDrag, edgePager } from './step_drags';
import { StepGesture } from './step_gesture';
import { StepPress } from './step_press';

export class AppGridGestures {
  _bindStepGrid(this: PelmatraApp, container: HTMLElement): void {
    eventManager.on(container, 'pointerdown', (event) => {
      // By the browser's own hit test: where entries overlap, the one on top.
      const cell = event.target instanceof Element && event.target.closest<HTMLElement>('.seq-step[data-track]');
      if (!cell) return;
      const { track, step } = cell.dataset;
      if (track && step && /^\d+$/.test(step)) this._onStepPointerDown(event, track as TrackId, Number(step));
    });
  }

  _stepGestureCtx(this: PelmatraApp, e: PointerEvent, track: TrackId, stepIdx: number): StepGesture {
    return new StepGesture(this, e, track, stepIdx);
  }

  _onStepPointerDown(this: PelmatraApp, e: PointerEvent, track: TrackId, ownerStep: number): void {
    const pad = this._viewedPos(track);
    const step = pad === null ? null : this._patOf(this._curSlot, pad)?.steps[ownerStep];
    if (!step) return;
    if (!step.active && step.notes.length === 0) {
      this._onStepCreateDrag(e, track, ownerStep);
      return;
    }
    const gesture = this._stepGestureCtx(e, track, ownerStep);
    const column = gesture.column(e);
    if (column === null || !gesture.cell()) return;
    const span = step.span || 1;
    const { page } = gesture;
    const headOnPage = ownerStep >= page.from && ownerStep < page.from + page.size;
    const pressed = pressedStep(column, ownerStep, span, page);
    // What has run round the track's end can be tapped and copied there, and dragged by its head.
    const drag = pressed === null ? null : this._stepDragMode(span, ownerStep, pressed, headOnPage);
    const hold = pressed === null ? null : this._stepHoldMode(span, drag, headOnPage);
    gesture.grabOffset = (pressed ?? ownerStep) - ownerStep;
    new StepPress(this, gesture, drag, hold);
  }

  _stepDragMode(span: number, ownerStep: number, hitStep: number, headOnThisPage: boolean): PressMode | null {
    return stepDragMode(span, ownerStep, hitStep, headOnThisPage);
  }

  _stepHoldMode(span: number, mode: PressMode | null, headOnThisPage: boolean): DragMode | null {
    return stepHoldMode(span, mode, headOnThisPage);
  }

  /** A press that left its entry as it was: a copy after a still long press, else a tap. */
  _onStepDragUnchanged(this: PelmatraApp, ctx: StepGesture, track: TrackId, stepIdx: number): void {
    if (!ctx.held || ctx.strayed) this._onStepClick(track, stepIdx, ctx);
    else if (this._copyStep({ pattern: this._viewPattern, track, step: stepIdx }))
      this._flashStepCopied(track, stepIdx);
  }

  /** The one sign that a copy leaves on the grid. */
  _flashStepCopied(this: PelmatraApp, track: TrackId, stepIdx: number): void {
    for (const cell of this._stepCells(this._viewedPos(track) ?? -1, stepIdx)) {
      cell.classList.add('seq-step-copied');
      cell.addEventListener('animationend', () => cell.classList.remove('seq-step-copied'), { once: true });
    }
  }

  _onStepClick(this: PelmatraApp, track: TrackId, stepIdx: number, tap?: StepGesture): void {
    const pad = this._viewedPos(track);
    if (pad === null) return;
    this._initAudio();
    const step = this._patOf(this._curSlot, pad)?.steps[stepIdx];
    if (!step) return;
    // An entry that was made a moment ago shows before the store tells of it.
    const drawn = this._stepCell(pad, stepIdx)?.classList.contains('active');
    const filled = drawn || step.active || step.notes.length > 0;
    if (isDoubleTap(tap, `step ${track} ${stepIdx}`) && filled) this._clearTappedStep(track, stepIdx);
    else this._selectTappedStep(track, stepIdx, filled ? null : step.span || 1);
  }

  _clearTappedStep(this: PelmatraApp, track: TrackId, step: number): void {
    this._checkpoint();
    this._emitSlotTrackEdit('clearStep', this._viewPattern, track, { step });
    if (this._isSelectedStep(track, step)) {
      this.selectedStep = -1;
      this.sidebarMode = 'pad';
    }
    this._refreshPatternSelect();
    if (this.sidebarMode === 'pad') this._scheduleSidebarRender();
  }

  /** `emptied`: the length of an entry to make, where the step lost its own since the press. */
  _selectTappedStep(this: PelmatraApp, track: TrackId, step: number, emptied: number | null): void {
    if (emptied !== null) this._checkpoint();
    const moves = !this._isSelectedStep(track, step);
    const retired = moves && this._deselectStepIfEmpty();
    this._takeStep(track, step);
    if (emptied !== null) this._emitCreateStep(track, step, emptied);
    if (retired || emptied !== null) this._scheduleStepsAreaRender();
    this._refreshPatternSelect();
    this._drawStepView();
    const now = this._patOf(this._curSlot, this.selectedPad)?.steps[step];
    if (moves && now) this._focusRibbonOctave(now);
    this._refreshKeyboardSelection();
    // Upright the drawer would cover the grid; its handle opens it there.
    if (!this.portraitMode && emptied === null) this._openSidebar();
  }

  _onStepCreateDrag(this: PelmatraApp, e: PointerEvent, track: TrackId, stepIdx: number): void {
    e.preventDefault();
    const gesture = this._stepGestureCtx(e, track, stepIdx);
    const cell = gesture.cell();
    if (cell) new CreateDrag(this, gesture, cell);
  }

  _applyStepCreate(this: PelmatraApp, track: TrackId, stepIdx: number, span: number): void {
    this._pushUndo();
    if (!this._isSelectedStep(track, stepIdx)) this._deselectStepIfEmpty();
    this._emitCreateStep(track, stepIdx, span);
    if (this._viewedPos(track) === null) return;
    this._takeStep(track, stepIdx);
    this._refreshPatternSelect();
  }

  /** The entry keeps its grabbed cell under the finger, and may run round the track's end. */
  _onStepMoveDown(this: PelmatraApp, ctx: StepGesture, track: TrackId, stepIdx: number): void {
    if (!ctx.cell()) return;
    const span = this._spanAt(ctx.pad ?? -1, stepIdx);
    const { size, length } = ctx.page;
    new EntryDrag(this, ctx, {
      own: stepIdx,
      aim: (column, page) => movedHead(column, ctx.grabOffset, page),
      extent: (head) => [head, head + span - 1],
      pages: [0, Math.floor((length - 1) / size)],
      lifted: true,
      drop: (head) => this._applyStepMove(track, stepIdx, head),
    });
  }

  _onStepResizeEndDown(this: PelmatraApp, ctx: StepGesture, track: TrackId, stepIdx: number): void {
    if (!ctx.cell()) return;
    const { size, length } = ctx.page;
    new EntryDrag(this, ctx, {
      own: this._spanAt(ctx.pad ?? -1, stepIdx),
      aim: (column, page) => resizedSpan(column, stepIdx, page),
      extent: (span) => [stepIdx, stepIdx + span - 1],
      pages: [Math.floor(stepIdx / size), Math.floor((length - 1) / size)],
      lifted: false,
      drop: (span) => this._applyStepResizeEnd(track, stepIdx, span),
    });
  }

  /** The entry's last cell stays, and its head in the track: one that runs round the end must not leave it. */
  _onStepResizeStartDown(this: PelmatraApp, ctx: StepGesture, track: TrackId, stepIdx: number): void {
    if (!ctx.cell() || ctx.pad === null) return;
    const { size, length } = ctx.page;
    const end = stepIdx + this._spanAt(ctx.pad, stepIdx) - 1;
    const min = this._minResizeStart(ctx.pad, stepIdx);
    new EntryDrag(this, ctx, {
      own: stepIdx,
      aim: (column, page) => resizedStart(column, end, min, page),
      extent: (head) => [head, end],
      pages: [Math.floor(min / size), Math.floor(Math.min(end, length - 1) / size)],
      lifted: false,
      drop: (head) => this._applyStepResizeStart(track, stepIdx, head),
    });
  }

  _stepDragEdgePager(
    this: PelmatraApp,
    ctx: StepGesture,
    track: TrackId,
    lo: number,
    hi: number,
    refresh: () => void,
  ): EdgePager {
    return edgePager(this, ctx, track, lo, hi, refresh);
  }
}

installMixin(AppGridGestures);
