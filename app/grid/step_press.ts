// A finger on an entry, until it is known what it wants: a tap, a long press, or one of the drags.

import type { PelmatraApp } from '../shell/app';
import { LONG_PRESS_MS, LONG_PRESS_SLOP_PX } from '../ui';
import type { DragMode, PressMode } from './cell_geometry';
import type { StepGesture } from './step_gesture';

/** Share of a cell that the finger travels along the steps to drag. */
const DRAG_THRESHOLD = 0.4;

const DRAGS = {
  move: '_onStepMoveDown',
  resizeStart: '_onStepResizeStartDown',
  resizeEnd: '_onStepResizeEndDown',
} as const;

export class StepPress {
  /**
   * `resting`: it may still become a long press. `travelling`: no more. `marked`: a long press with nothing to drag, to be
   * copied at the release. `over`: settled, one way or another.
   */
  private state: 'resting' | 'travelling' | 'marked' | 'over' = 'resting';
  private readonly threshold: number;
  private readonly timer = setTimeout(() => this.longPress(), LONG_PRESS_MS);
  private readonly cells: readonly Element[];

  constructor(
    private readonly view: PelmatraApp,
    private readonly gesture: StepGesture,
    /** What travel along the steps starts, and what a long press does. */
    private readonly drag: PressMode | null,
    private readonly hold: DragMode | null,
  ) {
    const row = gesture.wrap()?.getBoundingClientRect();
    this.threshold = row ? (DRAG_THRESHOLD * view._gridAxis().size(row)) / view._pageSize : 0;
    this.cells = view._stepCells(gesture.pad ?? -1, gesture.step);
    for (const cell of this.cells) cell.classList.add('seq-step-pressed');
    gesture.on(
      (event) => this.move(event),
      () => this.lift(),
      () => this.leave(),
    );
  }

  private longPress(): void {
    if (this.state !== 'resting') return;
    if (!this.gesture.onItsGrid) this.leave();
    else if (this.hold) this.start(this.hold, null);
    else {
      this.state = 'marked';
      this.gesture.held = true;
    }
  }

  private move(event: PointerEvent): void {
    if (this.state === 'resting' && this.gesture.travelled(event, LONG_PRESS_SLOP_PX)) this.state = 'travelling';
    const along = this.view._gridAxis().pos(event) - this.gesture.startPos;
    if (!this.drag || Math.abs(along) < this.threshold) return;
    if (this.drag === 'edge') this.start(along < 0 ? 'resizeStart' : 'resizeEnd', event);
    else this.start(this.drag, event);
  }

  private start(mode: DragMode, event: PointerEvent | null): void {
    this.leave();
    this.gesture.startEvent = event;
    this.gesture.held = event === null;
    this.view[DRAGS[mode]](this.gesture, this.gesture.track, this.gesture.step);
  }

  private lift(): void {
    this.leave();
    this.view._onStepDragUnchanged(this.gesture, this.gesture.track, this.gesture.step);
  }

  /** Every way out. */
  private leave(): void {
    this.state = 'over';
    clearTimeout(this.timer);
    this.gesture.off();
    for (const cell of this.cells) cell.classList.remove('seq-step-pressed');
  }
}
