// Draws a breakpoint curve and edits it by touch or mouse. It keeps no points of its own: it asks its host at every
// redraw and gesture, and hands every change back. Only a drag has a draft, which goes at the release.

import { clampTo, pointsLaidOver } from '../../vocabulary';
import { openBendDialog, openPointDialog } from './curve_dialogs';
import {
  type BoxSize,
  bendHandles,
  type CurveNode,
  CurvePath,
  type CurveRules,
  fromX,
  fromY,
  holdPoints,
  MIN_GAP,
  nearestBend,
  nearestPoint,
  type PlainPoint,
  plainPoints,
  pxBetween,
  toX,
  toY,
  VIEW,
  type ViewPos,
  withBendThrough,
  withoutPoint,
  withPoint,
  withPointAt,
} from './curve_geometry';
import { claimTouches, eventManager } from './event_manager';
import { createEl, SVG_NS } from './html';
import { inNameOf } from './speaker';
import { deviceTurns } from './turns';

/** Lets a host's dialog change the points as they stand at its OK; false when they have moved since. */
export type ApplyToPoints = (mutate: (points: PlainPoint[]) => void) => boolean;

export interface CurveEditorOptions {
  /** The points as they stand now, in the order of `t`; null once they are gone, and the curve with them. */
  readonly getPoints: () => readonly CurveNode[] | null;
  /** A set without anchored ends and without gaps. */
  readonly free?: boolean;
  readonly tMax?: number;
  readonly snapT?: (t: number) => number;
  readonly bendMax?: number;
  readonly grid?: boolean;
  /** Shades what lies between the curve and this value. */
  readonly shadeTo?: () => number;
  readonly className?: string;
  /** Draws under the curve, into a layer that is empty. */
  readonly decorate?: (
    under: SVGGElement,
    points: readonly CurveNode[],
    toX: (t: number) => number,
    toY: (v: number) => number,
  ) => void;
  /** All that the layer shows, in words: while they stay the same it is not drawn again. */
  readonly decorKey?: () => string;
  readonly readOnly?: boolean;
  readonly doubleTapMs?: number;
  readonly longPressMs?: number;
  /** `over`: the points that these were made of. Others may change them before the host does. */
  readonly onDraft?: (points: PlainPoint[], over: readonly CurveNode[]) => void;
  readonly onRelease?: () => void;
  readonly onCommit?: (points: PlainPoint[], over: readonly CurveNode[]) => void;
  readonly onGestureStart?: () => void;
  readonly onBeforeEdit?: () => void;
  /** A gesture was refused because its points had moved under it. */
  readonly onRefused?: (op: CurveOp) => void;
  readonly editPoint?: (index: number, points: readonly CurveNode[], apply: ApplyToPoints) => void;
  readonly editBend?: (index: number, points: readonly CurveNode[], apply: ApplyToPoints) => void;
}

export type CurveOp = 'Delete point' | 'Straighten segment' | 'Drag point' | 'Curve point' | 'Segment bend';

type Handle = 'point' | 'bend';
/** Whether the points are still those a gesture began on; a refusal is reported under the name of the gesture. */
type StillHeld = (op: CurveOp, now: readonly CurveNode[] | null) => boolean;

/** A handle under a finger. */
interface Grab {
  readonly handle: Handle;
  readonly index: number;
  /** The finger that took the handle. No other moves it. */
  readonly pointer: number;
  readonly turns: number;
  readonly from: ViewPos;
  /** Measured once: every move writes to the page, and to measure after that costs a layout. */
  readonly box: DOMRect;
  readonly still: StillHeld;
  /** Past the slop. */
  dragging: boolean;
  moved: boolean;
}

/** The first of two taps, perhaps. */
interface Tap {
  readonly index: number;
  readonly at: number;
  readonly still: StillHeld;
  readonly place: ViewPos;
}

/** Shapes of one kind that stay from one redraw to the next: a drag moves one of hundreds. */
class Handles {
  private drawn: readonly number[] = [];
  private size = '';

  constructor(
    private readonly group: SVGGElement,
    private readonly shape: 'rect' | 'ellipse',
    private readonly className: string,
  ) {}

  /** `centres`: x and y of each, in turn. */
  draw(centres: readonly number[], halfX: number, halfY: number): void {
    const { group, drawn } = this;
    const size = `${halfX} ${halfY}`;
    const resized = size !== this.size;
    this.size = size;
    this.drawn = centres;
    while (2 * group.childElementCount > centres.length) group.lastElementChild?.remove();
    while (2 * group.childElementCount < centres.length) {
      createEl(this.shape, { class: this.className }, group, SVG_NS);
    }
    let at = 0;
    for (let handle = group.firstElementChild; handle; handle = handle.nextElementSibling, at += 2) {
      const x = centres[at];
      const y = centres[at + 1];
      if (!resized && x === drawn[at] && y === drawn[at + 1]) continue;
      const places =
        this.shape === 'rect'
          ? { x: x - halfX, y: y - halfY, width: 2 * halfX, height: 2 * halfY }
          : { cx: x, cy: y, rx: halfX, ry: halfY };
      for (const [name, value] of Object.entries(places)) handle.setAttribute(name, String(value));
    }
  }
}

export class CurveEditor {
  static readonly VIEW = VIEW;
  static readonly HIT_PX = 24;
  static readonly SLOP_PX = 8;
  static readonly HANDLE_PX = 11;
  static readonly MIN_GAP = MIN_GAP;
  /** Without a click listener of its own, a press near the drawing's edge would go to its neighbour. */
  static readonly KEEPS_EDGE_TOUCHES = (): void => {};
  static readonly holdPoints = holdPoints;
  static readonly openPointDialog = openPointDialog;
  static readonly openBendDialog = openBendDialog;

  readonly svg: SVGSVGElement;
  private readonly ground: SVGRectElement;
  private readonly under: SVGGElement;
  private readonly area: SVGPathElement | null = null;
  private readonly line: SVGPathElement;
  private readonly dots: Handles | null = null;
  private readonly bends: Handles | null = null;
  private readonly path: CurvePath;
  private decorated: string | null = null;
  /** Of the curve's own square, as it was last laid out: a redraw measures nothing. */
  private size: BoxSize = { width: 0, height: 0 };
  private draft: PlainPoint[] | null = null;
  private grab: Grab | null = null;
  private pointTap: Tap | null = null;
  private bendTap: Tap | null = null;
  private longPress: ReturnType<typeof setTimeout> | undefined;
  /** Half a handle in view units. These fit a box of 360 x 100 pixels until one is measured. */
  private halfX = 15;
  private halfY = 55;

  constructor(
    container: Element,
    private readonly opts: CurveEditorOptions,
  ) {
    const className = opts.className ? `auto-curve-svg ${opts.className}` : 'auto-curve-svg';
    this.svg = createEl(
      'svg',
      { class: className, preserveAspectRatio: 'none', viewBox: `0 0 ${VIEW} ${VIEW}` },
      container,
      SVG_NS,
    );
    this.path = new CurvePath(this._bendMax());
    // Presses are judged by nearness on the drawing itself, so nothing in it takes them.
    const inert = { 'pointer-events': 'none' };
    this.ground = createEl('rect', { class: 'auto-curve-bg', width: VIEW, height: VIEW, ...inert }, this.svg, SVG_NS);
    if (opts.grid !== false) this._drawGrid();
    this.under = createEl('g', inert, this.svg, SVG_NS);
    if (opts.shadeTo) this.area = createEl('path', { class: 'auto-curve-area', ...inert }, this.svg, SVG_NS);
    this.line = createEl('path', { class: 'auto-curve-line', fill: 'none', ...inert }, this.svg, SVG_NS);
    if (!opts.readOnly) {
      this.dots = new Handles(createEl('g', inert, this.svg, SVG_NS), 'rect', 'auto-curve-handle');
      this.bends = new Handles(createEl('g', inert, this.svg, SVG_NS), 'ellipse', 'auto-curve-bend');
      claimTouches(this.svg);
      eventManager.on(this.svg, 'pointerdown', (event) => inNameOf(this, () => this._press(event)));
      eventManager.on(this.svg, 'pointermove', (event) => inNameOf(this, () => this._move(event)));
      // The last that a finger has drawn may go only when it lifts.
      eventManager.on(this.svg, 'pointerup', (event) => inNameOf(this, () => this._release(event)));
      eventManager.on(this.svg, 'pointercancel', (event) => inNameOf(this, () => this._release(event)));
      eventManager.on(this.svg, 'click', CurveEditor.KEEPS_EDGE_TOUCHES);
      this.size = this._box();
      new ResizeObserver(([{ contentRect }]) => this._resized(contentRect)).observe(this.svg);
    }
    this.redraw();
  }

  redraw(): void {
    const points = this.draft ?? this.opts.getPoints();
    if (!points) {
      this._leave();
      return;
    }
    this._decorate(points);
    const path = this.path.write(points);
    this.line.setAttribute('d', path);
    this.area?.setAttribute('d', path && this._shade(path, points));
    if (!this.opts.readOnly) this._drawHandles(points);
  }

  /** Its place stays empty: no button may slide up to where a finger aims. */
  private _leave(): void {
    const box = this.svg.parentElement;
    if (box) box.style.height = `${box.offsetHeight}px`;
    this.svg.remove();
  }

  private _shade(path: string, points: readonly CurveNode[]): string {
    const rest = toY(this.opts.shadeTo?.() ?? 0);
    return `${path} L${toX(points[points.length - 1].t)},${rest} L${toX(points[0].t)},${rest}Z`;
  }

  private _resized(size: BoxSize): void {
    if (size.width === this.size.width && size.height === this.size.height) return;
    this.size = size;
    this.redraw();
  }

  private _drawHandles(points: readonly CurveNode[]): void {
    this._measureHandle(points.length);
    const { halfX, halfY, size } = this;
    const centres = (places: readonly (CurveNode | null)[]) =>
      places.flatMap((place) => (place ? [toX(place.t), toY(place.v)] : []));
    this.dots?.draw(centres(points), halfX, halfY);
    this.bends?.draw(centres(bendHandles(points, size, CurveEditor.HIT_PX)), halfX * 0.62, halfY * 0.62);
  }

  private _decorate(points: readonly CurveNode[]): void {
    const { decorate, decorKey } = this.opts;
    const key = decorKey?.() ?? null;
    if (!decorate || (key !== null && key === this.decorated)) return;
    this.decorated = key;
    this.under.replaceChildren();
    decorate(this.under, points, toX, toY);
  }

  private _drawGrid(): void {
    const group = createEl('g', { class: 'auto-curve-grid', 'pointer-events': 'none' }, this.svg, SVG_NS);
    const line = (major: boolean, attrs: Record<string, number>) =>
      createEl('line', { class: `auto-curve-grid-line${major ? ' major' : ''}`, ...attrs }, group, SVG_NS);
    for (const k of [1, 2, 3]) line(k === 2, { x1: 0, x2: VIEW, y1: (k * VIEW) / 4, y2: (k * VIEW) / 4 });
    for (let k = 0; k <= 8; k++) line(k % 4 === 0, { x1: (k * VIEW) / 8, x2: (k * VIEW) / 8, y1: 0, y2: VIEW });
  }

  /** The curve's own square. The drawing is larger where a page leaves a finger room around it. */
  private _box(): DOMRect {
    return this.grab?.box ?? this.ground.getBoundingClientRect();
  }

  /**
   * A handle that is square on the screen has other extents in the stretched view. Hundreds of them shrink to dots, or
   * they would hide the curve.
   */
  private _measureHandle(count: number): void {
    const { width, height } = this.size;
    this.svg.classList.toggle('auto-curve-crowded', width / count < CurveEditor.HANDLE_PX / 2);
    const half = clampTo(width / count, CurveEditor.HANDLE_PX / 4, CurveEditor.HANDLE_PX) / 2;
    if (width > 0) this.halfX = (half / width) * VIEW;
    if (height > 0) this.halfY = (half / height) * VIEW;
  }

  private _bendMax(): number {
    return this.opts.bendMax ?? 1;
  }

  private _rules(): CurveRules {
    return { free: this.opts.free === true, tMax: this.opts.tMax ?? 1 };
  }

  private _placeT(x: number): number {
    const { tMax } = this._rules();
    const t = Math.min(fromX(x), tMax);
    return this.opts.snapT ? Math.min(tMax, Math.max(0, this.opts.snapT(t))) : t;
  }

  private _evPos(event: PointerEvent): ViewPos {
    const box = this._box();
    return {
      x: ((event.clientX - box.left) / Math.max(box.width, 1)) * VIEW,
      y: ((event.clientY - box.top) / Math.max(box.height, 1)) * VIEW,
    };
  }

  private _hold(points: readonly CurveNode[]): StillHeld {
    const still = holdPoints(points);
    return (op, now) => {
      if (now && still(now)) return true;
      this.opts.onRefused?.(op);
      return false;
    };
  }

  private _commit(points: PlainPoint[], over: readonly CurveNode[]): void {
    this.opts.onBeforeEdit?.();
    this.opts.onCommit?.(points, over);
  }

  private _press(event: PointerEvent): void {
    event.preventDefault();
    if (this.grab && this.grab.pointer !== event.pointerId) return;
    clearTimeout(this.longPress);
    this.draft = null;
    const pos = this._evPos(event);
    const points = this.opts.getPoints();
    if (!points) return;
    const box = this._box();

    // Points come first, so that a bend handle near a corner never takes the corner's tap.
    const point = nearestPoint(points, pos, box, CurveEditor.HIT_PX);
    if (point >= 0) {
      if (this._isSecondTap(this.pointTap, point)) this._deleteTapped(points);
      else this._grabHandle('point', point, event, pos, points);
      return;
    }
    const bend = nearestBend(points, pos, box, CurveEditor.HIT_PX);
    if (bend >= 0) {
      if (this._isSecondTap(this.bendTap, bend)) this._straightenTapped(points);
      else this._grabHandle('bend', bend, event, pos, points);
      return;
    }
    // A second tap beside the dot still means the dot.
    const { pointTap } = this;
    if (pointTap && this._isRecent(pointTap) && pxBetween(pos, pointTap.place, box) < CurveEditor.HIT_PX * 1.8) {
      this._deleteTapped(points);
      return;
    }
    this.pointTap = null;
    this._addPoint(event, pos, points);
  }

  private _isRecent(tap: Tap): boolean {
    return performance.now() - tap.at < (this.opts.doubleTapMs ?? 0);
  }

  private _isSecondTap(tap: Tap | null, index: number): boolean {
    return tap?.index === index && this._isRecent(tap);
  }

  private _deleteTapped(points: readonly CurveNode[]): void {
    const tap = this.pointTap;
    this.pointTap = null;
    if (!tap?.still('Delete point', points)) return;
    const left = withoutPoint(points, tap.index, this._rules());
    if (left) this._commit(left, points);
  }

  private _straightenTapped(points: readonly CurveNode[]): void {
    const tap = this.bendTap;
    this.bendTap = null;
    if (!tap?.still('Straighten segment', points) || !points[tap.index].b) return;
    const next = plainPoints(points);
    next[tap.index].b = 0;
    this._commit(next, points);
  }

  private _addPoint(event: PointerEvent, pos: ViewPos, points: readonly CurveNode[]): void {
    const added = withPoint(points, this._placeT(pos.x), fromY(pos.y), this._rules());
    if (!added) return;
    this._commit(added.points, points);
    // The same press may carry the point on. Adding it has already made the undo step.
    this._take('point', added.index, event, pos, this._hold(this.opts.getPoints() ?? added.points));
  }

  private _grabHandle(
    handle: Handle,
    index: number,
    event: PointerEvent,
    pos: ViewPos,
    points: readonly CurveNode[],
  ): void {
    const still = this._hold(points);
    const tap = { index, at: performance.now(), still, place: { x: toX(points[index].t), y: toY(points[index].v) } };
    if (handle === 'point') this.pointTap = tap;
    else this.bendTap = tap;
    this._take(handle, index, event, pos, still);
    this.opts.onGestureStart?.();
    const { editPoint, editBend, longPressMs } = this.opts;
    if (handle === 'point' ? editPoint : editBend) {
      this.longPress = setTimeout(() => this._pressedLong(handle, index, still), longPressMs);
    }
  }

  private _take(handle: Handle, index: number, event: PointerEvent, from: ViewPos, still: StillHeld): void {
    const box = this._box();
    const held = { handle, index, pointer: event.pointerId, turns: deviceTurns() };
    this.grab = { ...held, from, box, still, dragging: false, moved: false };
    try {
      this.svg.setPointerCapture(event.pointerId);
    } catch {
      // Without a live pointer the drag goes on uncaptured.
    }
  }

  private _move(event: PointerEvent): void {
    const { grab, opts } = this;
    if (grab?.pointer !== event.pointerId || grab.turns !== deviceTurns()) return;
    const pos = this._evPos(event);
    if (!grab.dragging) {
      // A jittery tap, or the second touch of a double tap, never nudges a point.
      if (pxBetween(pos, grab.from, this._box()) < CurveEditor.SLOP_PX) return;
      clearTimeout(this.longPress);
      if (!grab.still('Drag point', opts.getPoints())) {
        this.grab = null;
        return;
      }
      grab.dragging = true;
    }
    const points = this.draft ?? opts.getPoints();
    if (!points) return;
    const value = fromY(pos.y);
    const next =
      grab.handle === 'bend'
        ? withBendThrough(points, grab.index, value, this._bendMax())
        : withPointAt(points, grab.index, this._placeT(pos.x), value, this._rules());
    if (!next) return;
    grab.moved = true;
    this.draft = next;
    opts.onDraft?.(next, points);
  }

  private _release(event: PointerEvent): void {
    const { grab } = this;
    if (grab?.pointer !== event.pointerId) return;
    clearTimeout(this.longPress);
    this.grab = null;
    if (grab.moved && grab.handle === 'point') this.pointTap = null;
    if (grab.moved && grab.handle === 'bend') this.bendTap = null;
    this.draft = null;
    this.opts.onRelease?.();
  }

  /** From here on the gesture belongs to the host's dialog. */
  private _pressedLong(handle: Handle, index: number, still: StillHeld): void {
    this.grab = null;
    this.pointTap = null;
    this.bendTap = null;
    const op = handle === 'bend' ? 'Segment bend' : 'Curve point';
    const held = this.opts.getPoints();
    if (!still(op, held) || !held) return;
    const last = handle === 'bend' ? index + 1 : index;
    if (!held[last] || !this.svg.isConnected) return;
    const apply: ApplyToPoints = (mutate) => {
      // Where nobody can read them any more, the host still knows where they are.
      const now = this.opts.getPoints() ?? held;
      const next = plainPoints(held);
      mutate(next);
      const laid = pointsLaidOver(next, plainPoints(held), plainPoints(now));
      if (laid) this._commit(laid, now);
      else this.opts.onRefused?.(op);
      return laid !== null;
    };
    if (handle === 'bend') this.opts.editBend?.(index, held, apply);
    else this.opts.editPoint?.(index, held, apply);
  }
}
