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
  recordNoteLength(pattern: PatternId, note: NoteId, length: number): number;
  recordLanePoints(
    pattern: PatternId,
    track: TrackId,
    target: string,
    change: (points: readonly CurvePoint[]) => readonly CurvePoint[],
    controller: 'begins' | 'goesOn' | null,
    gesture?: number,
    always?: boolean,
  ): number;
}

/** A stroke into a lane that held nothing: where it began, and its latest point. */
interface FirstStroke {
  readonly from: number;
  latest: RecordedPoint;
}

/** Remembers which stored note belongs to which key, until its length is known, and what strokes fill empty lanes. */
export class Takes {
  private readonly held = new Map<number, readonly [PatternId, NoteId]>();
  private readonly first = new Map<number, FirstStroke>();
  /** The first point of each stroke under way stands for it: their numbers begin anew with every audio thread. */
  private readonly begun = new Map<number, RecordedPoint>();
  /** Strokes that have a part in a lane's points. */
  private readonly laid = new WeakMap<readonly CurvePoint[], ReadonlySet<RecordedPoint>>();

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
      if (id) this.held.set(one.take, [pattern, id]);
      return id !== null;
    }
    if (one.kind === 'length') {
      const note = this.held.get(one.take);
      this.held.delete(one.take);
      return note !== undefined && store.recordNoteLength(...note, one.length) > 0;
    }
    if (one.kind === 'lift') {
      const rest = this.restOf(one.stroke);
      this.first.delete(one.stroke);
      const changed = rest !== null && this.layPoint(rest, store);
      this.begun.delete(one.stroke);
      return changed;
    }
    return this.layPoint(one, store);
  }

  private layPoint(one: RecordedPoint, store: TakeStore): boolean {
    const { stroke, since, held } = one;
    const begun = (since !== null && this.begun.get(stroke)) || one;
    this.begun.set(stroke, begun);
    let own: boolean | undefined;
    // Into the lane as it is now first, and then perhaps as it was in other states.
    return layInto(store, one, (old) => {
      // The sweep may have been taken back, or its lane deleted, while the hand was on the knob.
      const strokes = this.laid.get(old);
      const goesOn = old.some(({ t }) => t === since);
      if (held !== undefined && !(goesOn && strokes?.has(begun))) return old;
      const next = goesOn ? one : { ...one, since: null };
      own ??= this.isFirst(next, old);
      const points = layPoint(old, next, own);
      this.laid.set(points, new Set(strokes).add(begun));
      return points;
    });
  }

  /** Whether it belongs to the first sweep of a lane that held nothing, which has not come round to its beginning yet. */
  private isFirst(one: RecordedPoint, old: readonly CurvePoint[]): boolean {
    const { stroke, since, t, near } = one;
    const first = this.first.get(stroke);
    if (old.length === 0) this.first.set(stroke, { from: t, latest: one });
    else if (first && since !== null && !isRound(one) && !sweeps(since, t, first.from, near)) first.latest = one;
    else this.first.delete(stroke);
    return this.first.has(stroke);
  }

  /** The first sweep of a lane leaves its last value standing until the loop is back where it began. */
  private restOf(stroke: number): RecordedPoint | null {
    const first = this.first.get(stroke);
    if (!first) return null;
    const { from, latest } = first;
    const t = from - latest.near;
    const left = t - latest.t + (latest.t >= from ? 1 : 0);
    return t > 0 && left > latest.near ? { ...latest, t, since: latest.t, held: left, lifts: true } : null;
  }
}

function layInto(
  store: TakeStore,
  { pattern, track, target, controller, since, gesture, lifts }: RecordedPoint,
  change: (points: readonly CurvePoint[]) => readonly CurvePoint[],
): boolean {
  const stroke = !controller ? null : since === null ? 'begins' : 'goesOn';
  return store.recordLanePoints(pattern, track, target, change, stroke, gesture, lifts) > 0;
}

/** Whether the hand has held its value for a whole loop: nothing else is left of the lane. */
function isRound({ held = 0, near }: RecordedPoint): boolean {
  return held > 1 - 2 * near;
}

/** Whether a stroke has swept the place `at` on its way from `since` to `t`. The lane may have come round in between. */
function sweeps(since: number, t: number, at: number, near: number): boolean {
  return since <= t ? at > since && at <= t + near : at > since || at <= t + near;
}

/**
 * A stroke replaces what it has swept, from its first point to its latest; a point with the old value at either end keeps
 * the rest of the lane in shape, unless all that lies there is `own`. Under overdub the old points stay and the new ones
 * join them.
 */
export function layPoint(points: readonly CurvePoint[], recorded: RecordedPoint, own = false): readonly CurvePoint[] {
  const { t, v, since, near, overdub } = recorded;
  const point: CurvePoint = { t, v, b: 0 };
  if (overdub) return lanePointsAsStored([...points.filter((old) => Math.abs(old.t - t) >= near), point]);
  if (isRound(recorded)) return lanePointsAsStored([point]);

  const before = t - near;
  const after = t + near;
  const isSwept = (old: CurvePoint) => {
    if (since === null) return old.t >= before && old.t <= after;
    return sweeps(since, t, old.t, near) || (old.t === since && Math.abs(t - since) < near);
  };
  const laid = [...points.filter((old) => !isSwept(old)), point];
  const old = (at: number) => curveValueAt(points, at) ?? v;
  if (points.length > 0 && !own) {
    if (since === null && before > 0) laid.push({ t: before, v: old(before), b: 0 });
    if (after < LANE_T_MAX) laid.push({ t: after, v: old(after), b: 0 });
  }
  return lanePointsAsStored(laid);
}
