// Lays a recorded point into a lane.

import { type CurvePoint, curveValueAt, LANE_T_MAX, lanePointsAsStored } from '../../../vocabulary/index';
import type { RecordedPoint } from './recorder';

/**
 * A stroke replaces what it has swept, from its first point to its latest; a point with the old value at either end keeps
 * the rest of the lane in shape. Under overdub the old points stay and the new ones join them.
 */
export function layPoint(points: readonly CurvePoint[], recorded: RecordedPoint): readonly CurvePoint[] {
  const { t, v, since, near, overdub } = recorded;
  const point: CurvePoint = { t, v, b: 0 };
  if (overdub) return lanePointsAsStored([...points.filter((old) => Math.abs(old.t - t) >= near), point]);

  const before = t - near;
  const after = t + near;
  const isSwept = (old: CurvePoint) => {
    if (since === null) return old.t >= before && old.t <= after;
    // The lane may have come round since the point before.
    const passed = since <= t ? old.t > since && old.t <= after : old.t > since || old.t <= after;
    return passed || (old.t === since && Math.abs(t - since) < near);
  };
  const laid = [...points.filter((old) => !isSwept(old)), point];
  const old = (at: number) => curveValueAt(points, at) ?? v;
  if (points.length > 0) {
    if (since === null && before > 0) laid.push({ t: before, v: old(before), b: 0 });
    if (after < LANE_T_MAX) laid.push({ t: after, v: old(after), b: 0 });
  }
  return lanePointsAsStored(laid);
}
