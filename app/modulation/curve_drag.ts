// The points of a curve under a finger: every sample shows at once, and the store is sent what the finger rests on, laid
// over what a take or the other hand has made of the curve meanwhile.

import type { CurvePoint } from '../../vocabulary';
import type { PelmatraApp } from '../shell/app';
import type { Timer } from '../store/fields';
import type { Ticket } from '../store/overlay';
import { type CurveNode, inNameOf, speaker } from '../ui';

/** Milliseconds that a dragged point must rest before its curve goes out. */
const DRAG_PAUSE_MS = 150;

export class CurveDrag {
  private points: CurvePoint[] | null = null;
  /** What the store holds, as far as this finger knows. */
  private over: readonly CurvePoint[] | null = null;
  private preview: Ticket | null = null;
  private timer: Timer | null = null;
  private by: object | null = null;

  constructor(
    private readonly view: PelmatraApp,
    private readonly asStored: (points: readonly CurveNode[]) => CurvePoint[],
    private readonly lay: (points: CurvePoint[]) => Ticket | null,
    private readonly send: (points: CurvePoint[], preview: Ticket | null, over: readonly CurvePoint[]) => void,
  ) {}

  /** `over`: what the points were made of. */
  show(made: readonly CurveNode[], over: readonly CurveNode[]): void {
    const points = this.asStored(made);
    this.points = points;
    this.over ??= this.asStored(over);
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
    const { points, preview, over } = this;
    if (!points || !over) return false;
    this.points = null;
    this.preview = null;
    this.over = points;
    inNameOf(this.by, () => this.send(points, preview, over));
    return true;
  };

  /** The finger has gone. */
  end(): void {
    this.flush();
    this.over = null;
  }
}
