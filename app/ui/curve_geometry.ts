// Breakpoint curves on the unit square: how they are drawn, where their handles lie, and what a gesture does to their
// points. Value 0 is at the bottom. Nothing here changes the points it is given.

import { bendAt, bendInverse, bendSlope, clampTo } from '../../vocabulary';

/** A point as hosts hand it in: `b`, the bend of the segment that leaves it, may be missing. */
export interface CurveNode {
  readonly t: number;
  readonly v: number;
  readonly b?: number;
}

/** A point of the widget's own, free to be changed. */
export interface PlainPoint {
  t: number;
  v: number;
  b: number;
}

/** Side of the square view box. */
export const VIEW = 1000;
/** Least gap in `t` that gestures keep between the neighbours of an anchored set. */
export const MIN_GAP = 0.004;
const BEND_STEPS = 12;
/** Differences below this are none. */
const FLAT = 1e-6;

export const toX = (t: number) => t * VIEW;
export const toY = (v: number) => (1 - v) * VIEW;
export const fromX = (x: number) => clampTo(x / VIEW, 0, 1);
export const fromY = (y: number) => clampTo(1 - y / VIEW, 0, 1);

export interface ViewPos {
  readonly x: number;
  readonly y: number;
}
export interface BoxSize {
  readonly width: number;
  readonly height: number;
}

/**
 * The view is stretched to its box, so distances are measured on the screen: in view units, handles on a short, wide
 * box could hardly be hit.
 */
export function pxBetween(a: ViewPos, b: ViewPos, box: BoxSize): number {
  const dx = ((a.x - b.x) / VIEW) * Math.max(box.width, 1);
  const dy = ((a.y - b.y) / VIEW) * Math.max(box.height, 1);
  return Math.hypot(dx, dy);
}

export function plainPoints(points: readonly CurveNode[]): PlainPoint[] {
  return points.map(({ t, v, b }) => ({ t, v, b: b ?? 0 }));
}

/** A step, or a segment of one height, looks the same under every bend. */
export function isBendable(from: CurveNode, to: CurveNode): boolean {
  return Math.abs(to.v - from.v) > FLAT && Math.abs(to.t - from.t) > FLAT;
}

/** Half-way in time, where a segment's bend is grabbed. */
export function middleOf(from: CurveNode, to: CurveNode): CurveNode {
  return { t: (from.t + to.t) / 2, v: from.v + ((to.v - from.v) * (1 + (from.b ?? 0))) / 2 };
}

/** The nearest place closer than `limit` screen pixels, the first of equals; -1 for none. */
function nearest(places: readonly (CurveNode | null)[], pos: ViewPos, box: BoxSize, limit: number): number {
  let found = -1;
  let closest = limit;
  places.forEach((place, i) => {
    const distance = place ? pxBetween(pos, { x: toX(place.t), y: toY(place.v) }, box) : limit;
    if (distance >= closest) return;
    found = i;
    closest = distance;
  });
  return found;
}

export function nearestPoint(points: readonly CurveNode[], pos: ViewPos, box: BoxSize, limit: number): number {
  return nearest(points, pos, box, limit);
}

/** Each segment's handle, in the middle of its curve; none where a press means the point beside it. */
export function bendHandles(points: readonly CurveNode[], box: BoxSize, reach: number): (CurveNode | null)[] {
  const place = ({ t, v }: CurveNode) => ({ x: toX(t), y: toY(v) });
  return points.slice(1).map((to, i) => {
    const middle = middleOf(points[i], to);
    const isFree = [points[i], to].every((end) => pxBetween(place(middle), place(end), box) >= reach);
    return isFree && isBendable(points[i], to) ? middle : null;
  });
}

export function nearestBend(points: readonly CurveNode[], pos: ViewPos, box: BoxSize, limit: number): number {
  return nearest(bendHandles(points, box, limit), pos, box, limit);
}

/** Finer than any screen, and the path of a curve with hundreds of points is a third as long. */
const short = (place: number): number => Math.round(place * 100) / 100;
const at = (t: number, v: number) => `${short(toX(t))},${short(toY(v))}`;

const isSame = (one: PlainPoint | undefined, other: PlainPoint | undefined): boolean =>
  one === other || (one?.t === other?.t && one?.v === other?.v && one?.b === other?.b);

/**
 * A curve as the commands of a vector path. A drag moves one of hundreds of points, and numbers take long to write: only
 * what has moved since the last time is written anew.
 */
export class CurvePath {
  private points: readonly PlainPoint[] = [];
  private pieces: readonly string[] = [];

  constructor(private readonly bendMax: number) {}

  write(curve: readonly CurveNode[]): string {
    const points = plainPoints(curve);
    const known = this.points;
    this.pieces = points.map((to, i) => {
      const from = points[i - 1];
      const stays = i < known.length && isSame(to, known[i]) && isSame(from, known[i - 1]);
      return stays ? this.pieces[i] : this.piece(from, to);
    });
    this.points = points;
    return this.pieces.join(' ');
  }

  private piece(from: PlainPoint | undefined, to: PlainPoint): string {
    if (!from) return `M${at(to.t, to.v)}`;
    return from.b && isBendable(from, to) ? bentPieces(from, to, this.bendMax) : `L${at(to.t, to.v)}`;
  }
}

/**
 * Where a bent segment is cut: even steps in time and in value, since a deep bend does nearly all of its rising within
 * one step of time.
 */
function joinsOf(bend: number, bendMax: number): number[] {
  const candidates: number[] = [];
  for (let k = 1; k < BEND_STEPS; k++) {
    candidates.push(k / BEND_STEPS, bendInverse(k / BEND_STEPS, bend, bendMax));
  }
  const joins: number[] = [];
  for (const u of candidates.sort((a, b) => a - b)) {
    if (u > (joins.at(-1) ?? 0) + FLAT && u < 1 - FLAT) joins.push(u);
  }
  return [...joins, 1];
}

/** Each piece takes the position and the slope of the curve that is played, at both of its ends. */
function bentPieces(from: PlainPoint, to: PlainPoint, bendMax: number): string {
  const bend = from.b;
  const dt = to.t - from.t;
  const dv = to.v - from.v;
  const pointAt = (u: number) => (u === 1 ? to : { t: from.t + u * dt, v: from.v + dv * bendAt(u, bend, bendMax) });
  let u0 = 0;
  const pieces = joinsOf(bend, bendMax).map((u1) => {
    const third = (u1 - u0) / 3;
    const start = pointAt(u0);
    const end = pointAt(u1);
    const leave = at(start.t + third * dt, start.v + third * dv * bendSlope(u0, bend, bendMax));
    const arrive = at(end.t - third * dt, end.v - third * dv * bendSlope(u1, bend, bendMax));
    u0 = u1;
    return `C${leave} ${arrive} ${at(end.t, end.v)}`;
  });
  return pieces.join(' ');
}

/**
 * Remembers the points by value. Points carry no ids, so a gesture that keeps a point's place across a turn must know
 * whether the list has moved meanwhile; a refresh rebuilds the list without changing it.
 */
export function holdPoints(points: readonly CurveNode[]): (now: readonly CurveNode[]) => boolean {
  const held = plainPoints(points);
  return (now) =>
    now.length === held.length &&
    held.every(({ t, v, b }, i) => now[i].t === t && now[i].v === v && (now[i].b ?? 0) === b);
}

/** What a set allows: an anchored one begins at 0, keeps its ends and a gap between neighbours; a free one allows all. */
export interface CurveRules {
  readonly free: boolean;
  readonly tMax: number;
}

/** The points with one more, and its place; null where an anchored set has no room. */
export function withPoint(
  points: readonly CurveNode[],
  t: number,
  v: number,
  { free, tMax }: CurveRules,
): { points: PlainPoint[]; index: number } | null {
  const after = points.findIndex((point) => point.t > t);
  let index = after < 0 ? points.length : after;
  let placed = t;
  if (!free) {
    index = Math.max(1, index);
    const lowest = points[index - 1].t + MIN_GAP;
    const highest = index < points.length ? points[index].t - MIN_GAP : tMax;
    if (lowest > highest) return null;
    placed = clampTo(t, lowest, highest);
  }
  const next = plainPoints(points);
  next.splice(index, 0, { t: placed, v, b: 0 });
  return { points: next, index };
}

/** The points without one; null where an anchored set keeps it. */
export function withoutPoint(points: readonly CurveNode[], index: number, { free }: CurveRules): PlainPoint[] | null {
  const isEnd = index === 0 || index === points.length - 1;
  if (!points[index] || (!free && isEnd)) return null;
  return plainPoints(points).filter((_, i) => i !== index);
}

/** The points with one under the finger. A free point may pass its neighbours and keeps its place in the list. */
export function withPointAt(
  points: readonly CurveNode[],
  index: number,
  t: number,
  v: number,
  { free, tMax }: CurveRules,
): PlainPoint[] | null {
  const next = plainPoints(points);
  const point = next[index];
  if (!point) return null;
  point.v = v;
  if (free) {
    point.t = t;
  } else if (index > 0) {
    const lowest = next[index - 1].t + MIN_GAP;
    const highest = index < next.length - 1 ? next[index + 1].t - MIN_GAP : tMax;
    point.t = clampTo(t, lowest, Math.max(highest, lowest));
  }
  return next;
}

/** The points with a segment bent so that its middle passes through the value `v`. */
export function withBendThrough(
  points: readonly CurveNode[],
  index: number,
  v: number,
  bendMax: number,
): PlainPoint[] | null {
  const next = plainPoints(points);
  const from = next[index];
  const to = next[index + 1];
  if (!from || !to) return null;
  from.b = clampTo((2 * (v - from.v)) / (to.v - from.v) - 1, -bendMax, bendMax);
  return next;
}
