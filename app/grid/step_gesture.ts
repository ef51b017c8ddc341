// One finger on the step grid, from its press to its last event. It knows its entry by track and step alone: rows and
// the whole grid may be rebuilt under it, so every use finds the cells anew.

import type { PatternId, TrackId } from '../../vocabulary';
import type { PelmatraApp } from '../shell/app';
import type { Page } from './cell_geometry';

export type PointerHandler = (event: PointerEvent) => void;

export class StepGesture {
  /** Outlives every rebuild of what it holds, and goes with the main area. */
  readonly grid: HTMLElement;
  /** The one that the finger landed on, and how the device was held. */
  readonly pattern: PatternId | null;
  private readonly upright: boolean;
  /** Whether the finger has an entry of the store under it. */
  private readonly filled: boolean;
  readonly pointerId: number;
  readonly startX: number;
  readonly startY: number;
  /** The press along the steps. */
  readonly startPos: number;
  /** The move that made the press a drag; null when a long press did. */
  startEvent: PointerEvent | null = null;
  /** Cells between the entry's head and the pressed one. */
  grabOffset = 0;
  /** A long press armed the gesture. */
  held = false;
  /** The entry left its place or length at some move, even if it came back. */
  strayed = false;
  /** Held past the row's edge, the drag has turned the page and so rebuilt the row. */
  flipped = false;
  /** A picture of the entry, for pages that draw no cell of it. */
  stamp: Element | null = null;

  private listening: AbortController | null = null;
  private readonly touching = new AbortController();

  constructor(
    private readonly view: PelmatraApp,
    event: PointerEvent,
    readonly track: TrackId,
    readonly step: number,
  ) {
    this.grid = view._stepGridEl()!;
    this.pattern = view._viewPattern;
    this.upright = view.portraitMode;
    this.filled = this.isFilled();
    this.pointerId = event.pointerId;
    this.startX = event.clientX;
    this.startY = event.clientY;
    this.startPos = view._gridAxis().pos(event);
    if (event.pointerType === 'touch') this.claimTouch(event.target as Element);
  }

  /**
   * The browser takes a swift drag for a scroll, even where it may not scroll, and the next tap for what stops it. Only
   * moves across the steps are left to it. The touch reports to the cell it began on, also when that is redrawn.
   */
  private claimTouch(cell: Element): void {
    const { signal } = this.touching;
    const claim = (event: TouchEvent) => {
      const touch = event.targetTouches[0];
      const along = Math.abs(this.view._gridAxis().pos(touch) - this.startPos);
      const travel = Math.abs(touch.clientX - this.startX) + Math.abs(touch.clientY - this.startY);
      if (event.cancelable && (!this.view._trackerLayout || 2 * along >= travel)) event.preventDefault();
    };
    cell.addEventListener('touchmove', claim as EventListener, { passive: false, signal });
    for (const end of ['touchend', 'touchcancel']) cell.addEventListener(end, () => this.touching.abort(), { signal });
  }

  private isFilled(): boolean {
    const pad = this.pad;
    const step = pad === null ? null : this.view._patOf(this.view._curSlot, pad)?.steps[this.step];
    return Boolean(step && (step.active || step.notes.length > 0));
  }

  /**
   * False once the grid has gone, was turned, or shows another pattern: a chain may play on while the finger rests. Nor may
   * the other thumb have taken back the very entry.
   */
  get onItsGrid(): boolean {
    const { view } = this;
    const there = this.grid.isConnected && view._viewPattern === this.pattern && view.portraitMode === this.upright;
    return there && (!this.filled || this.isFilled());
  }

  /** The track's place in the viewed kit now; null when it is gone. */
  get pad(): number | null {
    return this.view._viewedPos(this.track);
  }

  /** The part of the track that its row shows now. */
  get page(): Page {
    const size = this.view._pageSize;
    const pad = this.pad;
    return {
      from: this.view._pageOf(this.view._viewPattern, this.track) * size,
      size,
      length: pad === null ? 0 : this.view._trackOf(pad).steps,
    };
  }

  cell(): HTMLElement | null {
    const pad = this.pad;
    return pad === null ? null : (this.view._stepCell(pad, this.step) as HTMLElement | null);
  }

  wrap(): HTMLElement | null {
    const pad = this.pad;
    return pad === null ? null : this.view._stepRowWrap(pad);
  }

  /** The column under the finger, from 0; it may lie outside the row. Null without a row. */
  column(event: PointerEvent): number | null {
    const box = this.wrap()?.getBoundingClientRect();
    if (!box) return null;
    const axis = this.view._gridAxis();
    return Math.floor((axis.pos(event) - axis.near(box)) / (axis.size(box) / this.view._pageSize));
  }

  /** Paints the entry's cell, or a stamped one where the page has none. */
  paint(draw: (cell: HTMLElement) => void): void {
    const pad = this.pad;
    if (pad === null) return;
    const cell = this.cell() ?? (this.stamp && this.view._stampStepCell(pad, this.step, this.stamp));
    if (cell) draw(cell as HTMLElement);
  }

  /** Far enough from the press for a long press to be off. */
  travelled(event: PointerEvent, slop: number): boolean {
    return Math.abs(event.clientX - this.startX) >= slop || Math.abs(event.clientY - this.startY) >= slop;
  }

  /** Not through the registry: a rebuild of the grid must not end a gesture on its way. */
  on(move: PointerHandler, up: PointerHandler, cancel: PointerHandler): void {
    this.off();
    const { grid, pointerId } = this;
    const { signal } = (this.listening = new AbortController());
    const handlers = { pointermove: move, pointerup: up, pointercancel: cancel } as const;
    for (const [name, handle] of Object.entries(handlers)) {
      // Every finger on the grid is heard here.
      const own = (event: PointerEvent) => {
        if (event.pointerId === pointerId) (this.onItsGrid ? handle : cancel)(event);
      };
      grid.addEventListener(name as keyof typeof handlers, own, { signal });
    }
    try {
      grid.setPointerCapture(pointerId);
    } catch {
      // The finger has lifted in this very turn; its event is on the way.
    }
  }

  off(): void {
    this.listening?.abort();
    this.listening = null;
    if (this.grid.hasPointerCapture(this.pointerId)) this.grid.releasePointerCapture(this.pointerId);
  }
}
