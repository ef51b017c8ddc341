// Lays what the recorder has placed into the document.

import {
  type CurvePoint,
  curveValueAt,
  LANE_T_MAX,
  lanePointsAsStored,
  type NoteId,
  type PatternId,
  type TrackId,
} from '../../../vocabulary/index';
import type { Recorded, RecordedPoint } from './recorder';

/** The store, as far as a take goes. What it answers is 0 or null when nothing was written. */
export interface TakeStore {
  recordNote(
    pattern: PatternId,
    track: TrackId,
    cell: number,
    played: {
      readonly noteNum: number;
      readonly velocity: number;
      readonly position: number;
      readonly length: number;
    },
  ): NoteId | null;
  recordNoteLength(pattern: PatternId, track: TrackId, note: NoteId, length: number): number;
  recordLanePoints(
    pattern: PatternId,
    track: TrackId,
    target: string,
    change: (points: readonly CurvePoint[]) => readonly CurvePoint[],
    ownEntry: boolean,
  ): number;
}

/** Remembers which stored note belongs to which key, until its length is known. */
export class Takes {
  private readonly held = new Map<number, readonly [PatternId, TrackId, NoteId]>();

  /** Whether the store has changed. */
  drain(recorded: readonly Recorded[], store: TakeStore): boolean {
    let changed = false;
    for (const one of recorded) if (this.lay(one, store)) changed = true;
    return changed;
  }

  private lay(one: Recorded, store: TakeStore): boolean {
    if (one.kind === 'note') {
      const { pattern, track, cell, note: noteNum, velocity, position } = one;
      const id = store.recordNote(pattern, track, cell, { noteNum, velocity, position, length: 1 });
      if (id) this.held.set(one.take, [pattern, track, id]);
      return id !== null;
    }
    if (one.kind === 'length') {
      const note = this.held.get(one.take);
      this.held.delete(one.take);
      return note !== undefined && store.recordNoteLength(...note, one.length) > 0;
    }
    const begins = one.controller && one.since === null;
    return store.recordLanePoints(one.pattern, one.track, one.target, (old) => layPoint(old, one), begins) > 0;
  }
}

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
