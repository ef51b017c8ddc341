// The curves of automation lanes and Custom envelopes: how the store keeps their points and what they play between
// them. The page normalises and draws with the same functions, so that an answer never differs from its preview.

import { LANE_T_MAX, MSEG_BEND_MAX } from './bounds';
import type { CurvePoint } from './records';

/** A point before it is stored: the bend may be missing or no number at all. */
export interface LoosePoint {
  readonly t: number;
  readonly v: number;
  readonly b?: unknown;
}

export function clampTo(x: number, lo: number, hi: number): number {
  return Math.min(hi, Math.max(lo, x));
}

export function bendAsStored(b: unknown): number {
  return typeof b === 'number' && Number.isFinite(b) ? clampTo(b, -MSEG_BEND_MAX, MSEG_BEND_MAX) : 0;
}

function pointsAsStored(points: readonly LoosePoint[], tMax: number): CurvePoint[] {
  return points
    .map(({ t, v, b }) => ({ t: clampTo(t, 0, tMax), v: clampTo(v, 0, 1), b: bendAsStored(b) }))
    .sort((one, other) => one.t - other.t);
}

export function lanePointsAsStored(points: readonly LoosePoint[]): CurvePoint[] {
  return pointsAsStored(points, LANE_T_MAX);
}

/** An envelope begins with its first point. */
export function envPointsAsStored(points: readonly LoosePoint[]): CurvePoint[] {
  const [first, ...rest] = pointsAsStored(points, 1);
  return first ? [{ ...first, t: 0 }, ...rest] : [];
}

const isSamePoint = (one: CurvePoint | undefined, other: CurvePoint | undefined): boolean =>
  one?.t === other?.t && one?.v === other?.v && one?.b === other?.b;

/**
 * What a hand has `made` of the points that it `found`, laid over those that `stand` by now: a take, an undo or the other
 * hand may have changed them since. Null when what the hand has changed is gone.
 */
export function pointsLaidOver(
  made: readonly CurvePoint[],
  found: readonly CurvePoint[],
  stand: readonly CurvePoint[],
): CurvePoint[] | null {
  const shorter = Math.min(made.length, found.length);
  let head = 0;
  while (head < shorter && isSamePoint(made[head], found[head])) head++;
  let tail = 0;
  while (tail < shorter - head && isSamePoint(made.at(-1 - tail), found.at(-1 - tail))) tail++;
  const left = [...stand];
  const at = head && left.findIndex((point) => isSamePoint(point, found[head - 1])) + 1;
  for (const gone of found.slice(head, found.length - tail)) {
    const place = left.findIndex((point) => isSamePoint(point, gone));
    if (place < 0) return null;
    left.splice(place, 1);
  }
  return left.toSpliced(at, 0, ...made.slice(head, made.length - tail));
}

/** The shape of a bent segment: 1 is straight, below 1 it moves early. Half-way it has covered (1 + bend) / 2. */
function bendRatio(bend: number, bendMax: number): number {
  const held = clampTo(bend, -bendMax, bendMax);
  return (1 - held) / (1 + held);
}

/** The share of its height that a segment has covered after the share `u` of its time. */
export function bendAt(u: number, bend: number, bendMax = MSEG_BEND_MAX): number {
  return bend ? u / (u + (1 - u) * bendRatio(bend, bendMax)) : u;
}

/** The slope of `bendAt` at `u`. */
export function bendSlope(u: number, bend: number, bendMax = MSEG_BEND_MAX): number {
  if (!bend) return 1;
  const ratio = bendRatio(bend, bendMax);
  return ratio / (u + (1 - u) * ratio) ** 2;
}

/** The share of the time at which a segment has covered the share `y` of its height. */
export function bendInverse(y: number, bend: number, bendMax = MSEG_BEND_MAX): number {
  if (!bend) return y;
  const ratio = bendRatio(bend, bendMax);
  return (y * ratio) / (1 - y + y * ratio);
}

/**
 * The curve's value at `t`: flat before the first point and after the last, and past a jump already on its far side.
 * Null without points. Runs while sound does, so it allocates nothing.
 */
export function curveValueAt(points: readonly CurvePoint[], t: number): number | null {
  if (points.length === 0) return null;
  let low = 0;
  let high = points.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (points[middle].t <= t) low = middle + 1;
    else high = middle;
  }
  if (low === 0) return points[0].v;
  const from = points[low - 1];
  if (low === points.length) return from.v;
  const to = points[low];
  return from.v + (to.v - from.v) * bendAt((t - from.t) / (to.t - from.t), from.b);
}
