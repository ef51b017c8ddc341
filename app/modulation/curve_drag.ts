// The points of a curve under a finger: every sample shows at once, and the store is sent what the finger rests on.

import type { PelmatraApp } from '../shell/app';
import type { Timer } from '../store/fields';
import type { Ticket } from '../store/overlay';
import { inNameOf, type PlainPoint, speaker } from '../ui';

/** Milliseconds that a dragged point must rest before its curve goes out. */
const DRAG_PAUSE_MS = 150;

export class CurveDrag {
  private points: PlainPoint[] | null = null;
  private preview: Ticket | null = null;
  private timer: Timer | null = null;
  private by: object | null = null;

  constructor(
    private readonly view: PelmatraApp,
    private readonly lay: (points: PlainPoint[]) => Ticket | null,
    private readonly send: (points: PlainPoint[], preview: Ticket | null) => void,
  ) {}

  show(points: PlainPoint[]): void {
    this.points = points;
    this.by = speaker();
    // The new sample shows already, so the old curve never comes back in between.
    this.view._overlayDrop(this.preview, false);
    this.preview = this.lay(points);
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = setTimeout(this.flush, DRAG_PAUSE_MS);
    this.view._queuedDrafts.add(this.flush);
  }

  /** Whether there was something to send; so with every flush. */
  readonly flush = (): boolean => {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
    this.view._queuedDrafts.delete(this.flush);
    const { points, preview } = this;
    if (!points) return false;
    this.points = null;
    this.preview = null;
    inNameOf(this.by, () => this.send(points, preview));
    return true;
  };
}
