// The drags of the grid: a new entry drawn from an empty cell, and an entry moved or pulled by one of its ends. Each
// paints one cell from its own state alone, so a rebuild between two moves costs it nothing.

import type { TrackId } from '../../vocabulary';
import type { PelmatraApp } from '../shell/app';
import type { Timer } from '../store/fields';
import { LONG_PRESS_MS, LONG_PRESS_SLOP_PX } from '../ui';
import { createdSpan, type Page, placeOnPage, STEP_DRAG_Z } from './cell_geometry';
import type { StepGesture } from './step_gesture';

/** Held past its row's edge, a drag turns a page this often, in milliseconds. */
export const STEP_DRAG_PAGE_MS = 500;

export interface EdgePager {
  /** Tells where the finger is. */
  track(event: PointerEvent): void;
  stop(): void;
}

/** Turns the track's page while the finger is held past the row's edge, within `lo` and `hi`. */
export function edgePager(
  view: PelmatraApp,
  gesture: StepGesture,
  track: TrackId,
  lo: number,
  hi: number,
  refresh: () => void,
): EdgePager {
  let side = 0;
  let timer: Timer | undefined;
  const stop = () => clearInterval(timer);
  const flip = () => {
    const pattern = view._viewPattern;
    const next = view._pageOf(pattern, track) + side;
    const pad = gesture.pad;
    if (next < lo || next > hi || pad === null || !gesture.onItsGrid) {
      stop();
      return;
    }
    gesture.stamp ??= (gesture.cell()?.cloneNode(true) as Element | undefined) ?? null;
    view._setPageOf(pattern, track, next);
    gesture.flipped = true;
    view._rebuildStepRow(pad);
    refresh();
  };
  return {
    track(event) {
      const column = gesture.column(event);
      if (column === null) return;
      const now = column < 0 ? -1 : column >= view._pageSize ? 1 : 0;
      if (now === side) return;
      stop();
      side = now;
      if (side !== 0) timer = setInterval(flip, STEP_DRAG_PAGE_MS);
    },
    stop,
  };
}

/** Writes a cell's place as the renderer does. */
function place(view: PelmatraApp, cell: HTMLElement, { column, span }: { column: number; span: number }): void {
  cell.style.gridColumn = `${column} / ${column + span}`;
  if (view._trackerLayout) cell.style.setProperty('--span', String(span));
}

/** What sets one drag of an entry apart from the others. A target is a head, or a span. */
export interface DragPlan {
  /** The target that changes nothing. */
  readonly own: number;
  readonly aim: (column: number, page: Page) => number;
  /** The first and the last step that the entry would cover. */
  readonly extent: (target: number) => readonly [start: number, end: number];
  /** The first and the last page it may be taken to. */
  readonly pages: readonly [lo: number, hi: number];
  readonly lifted: boolean;
  readonly drop: (target: number) => void;
}

export class EntryDrag {
  private state: 'following' | 'over' = 'following';
  private target: number;
  private last: PointerEvent | null = null;
  private readonly drawn: HTMLElement | null;
  private readonly style: string;
  private readonly pager: EdgePager;

  constructor(
    private readonly view: PelmatraApp,
    private readonly gesture: StepGesture,
    private readonly plan: DragPlan,
  ) {
    this.target = plan.own;
    this.drawn = gesture.cell();
    this.style = this.drawn?.style.cssText ?? '';
    this.pager = view._stepDragEdgePager(gesture, gesture.track, ...plan.pages, () => this.follow());
    gesture.on(
      (event) => this.move(event),
      () => this.lift(),
      () => this.cancel(),
    );
    this.paint();
    if (gesture.startEvent) this.move(gesture.startEvent);
  }

  private move(event: PointerEvent): void {
    event.preventDefault();
    this.last = event;
    this.pager.track(event);
    this.follow();
  }

  /** Aims from where the finger was last seen: it may rest while the page turns. */
  private follow(): void {
    const column = this.last && this.gesture.column(this.last);
    if (this.state === 'over' || column === null) return;
    this.target = this.plan.aim(column, this.gesture.page);
    if (this.target !== this.plan.own) this.gesture.strayed = true;
    this.paint();
  }

  private paint(): void {
    const [start, end] = this.plan.extent(this.target);
    const at = placeOnPage(start, end, this.gesture.page);
    this.gesture.paint((cell) => {
      place(this.view, cell, at);
      cell.style.zIndex = STEP_DRAG_Z;
      cell.classList.add('seq-step-lifted');
      if (this.plan.lifted) cell.style.opacity = '0.7';
    });
  }

  private lift(): void {
    this.leave();
    if (this.target !== this.plan.own) {
      this.plan.drop(this.target);
      return;
    }
    this.putBack();
    this.view._onStepDragUnchanged(this.gesture, this.gesture.track, this.gesture.step);
  }

  private cancel(): void {
    this.leave();
    this.putBack();
  }

  /** Every way out. */
  private leave(): void {
    this.state = 'over';
    this.gesture.off();
    this.pager.stop();
  }

  /** No answer of the store will come to do it. */
  private putBack(): void {
    const cell = this.gesture.cell();
    const pad = this.gesture.pad;
    if (!this.gesture.flipped && cell && cell === this.drawn) {
      cell.style.cssText = this.style;
      cell.classList.remove('seq-step-lifted');
    } else if (pad !== null) this.view._rebuildStepRow(pad);
  }
}

/** A press on an empty cell: it lights at once, widens under the finger, and becomes an entry at the release. */
export class CreateDrag {
  /** Lit already: the cell was tapped a moment ago, and the store has yet to tell of its entry. */
  private readonly made: boolean;
  /** `pasting`: a long press would lay the copied run down here. */
  private state: 'pasting' | 'drawing' | 'over';
  private span = 1;
  private readonly timer: Timer | undefined;
  private readonly style: string;

  constructor(
    private readonly view: PelmatraApp,
    private readonly gesture: StepGesture,
    private readonly cell: HTMLElement,
  ) {
    this.style = cell.style.cssText;
    this.made = cell.classList.contains('active');
    cell.classList.add('active');
    cell.style.zIndex = STEP_DRAG_Z;
    this.state = view._clipboard.step && !this.made ? 'pasting' : 'drawing';
    if (this.state === 'pasting') this.timer = setTimeout(() => this.paste(), LONG_PRESS_MS);
    gesture.on(
      (event) => this.move(event),
      () => this.lift(),
      () => this.cancel(),
    );
  }

  private paste(): void {
    this.cancel();
    this.view._pasteStepAt(this.gesture.pattern, this.gesture.track, this.gesture.step);
  }

  private move(event: PointerEvent): void {
    if (this.state === 'pasting' && this.gesture.travelled(event, LONG_PRESS_SLOP_PX)) {
      clearTimeout(this.timer);
      this.state = 'drawing';
    }
    const { pad, step, page } = this.gesture;
    const steps = pad === null ? null : this.view._patOf(this.view._curSlot, pad)?.steps;
    const column = this.gesture.column(event);
    if (!steps || column === null) return;
    const span = createdSpan(steps, step, column, page) ?? this.span;
    if (span === this.span) return;
    this.span = span;
    this.gesture.paint((cell) => place(this.view, cell, placeOnPage(step, step + span - 1, page)));
  }

  private lift(): void {
    this.leave();
    const { track, step } = this.gesture;
    if (!this.made) this.view._applyStepCreate(track, step, this.span);
    else if (this.span > 1) this.view._applyStepResizeEnd(track, step, this.span);
    else this.view._onStepClick(track, step, this.gesture);
  }

  private cancel(): void {
    this.leave();
    // After a rebuild the new cell is drawn right already.
    if (this.gesture.cell() !== this.cell) return;
    this.cell.classList.toggle('active', this.made);
    this.cell.style.cssText = this.style;
  }

  /** Every way out. */
  private leave(): void {
    this.state = 'over';
    clearTimeout(this.timer);
    this.gesture.off();
  }
}
