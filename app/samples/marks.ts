// The markers of a sample: each is one of its region's controls, and writes that control alone.

import { clampTo } from '../../vocabulary';
import { pcmRegionFrames, type RegionControls, type RegionFrames } from './region';
import type { ReadValue } from './sample_words';

export type MarkId = 'start' | 'end' | 'loop' | 'loopEnd';

interface MarkKind {
  readonly id: MarkId;
  readonly ctl: keyof RegionControls;
  readonly label: string;
  /** Only while the oscillator loops. */
  readonly loop: boolean;
}

/** In the order in which they are drawn. Of two as near to a finger the earlier one is taken. */
export const SAMPLE_MARKS: readonly MarkKind[] = [
  { id: 'loopEnd', ctl: 'loopLen', label: 'Loop end', loop: true },
  { id: 'loop', ctl: 'loopStart', label: 'Loop', loop: true },
  { id: 'start', ctl: 'start', label: 'Start', loop: false },
  { id: 'end', ctl: 'end', label: 'End', loop: false },
];

/** From left to right in a region with room. */
const SAMPLE_MARK_SIDES: readonly MarkId[] = ['start', 'loop', 'loopEnd', 'end'];

/** A press grabs a marker nearer than this. */
const SAMPLE_HIT_PX = 24;
/** Markers this close to the nearest one are drawn on one pixel. */
const SAMPLE_SAME_PX = 1;

export interface Mark extends MarkKind {
  readonly frame: number;
}

export interface SampleMarks {
  readonly r: RegionFrames;
  readonly looping: boolean;
  readonly pingpong: boolean;
  readonly marks: readonly Mark[];
}

export function sampleMarks(val: ReadValue, pfx: string, frames: number): SampleMarks {
  const r = pcmRegionFrames(val, pfx, frames);
  const mode = val(`${pfx}Loop`);
  const pingpong = mode === 'pingpong';
  const looping = pingpong || mode === 'loop';
  const places: Record<MarkId, number> = { start: r.start, end: r.end, loop: r.ls, loopEnd: r.le };
  const marks = SAMPLE_MARKS.filter(({ loop }) => looping || !loop).map((mark) => ({
    ...mark,
    frame: places[mark.id],
  }));
  return { r, looping, pingpong, marks };
}

/** What a marker put at a source frame writes to its control; null where there is no span to share. */
export function sampleMarkValue(id: MarkId, frame: number, val: ReadValue, pfx: string, frames: number): number | null {
  const { lo, hi, ls } = pcmRegionFrames(val, pfx, frames);
  const from = id === 'loop' ? lo : id === 'loopEnd' ? ls : 0;
  const to = id === 'loop' || id === 'loopEnd' ? hi : frames;
  return to > from ? clampTo((frame - from) / (to - from), 0, 1) : null;
}

/** The marker that a press at `x` takes, each standing at its `at`, in pixels. */
export function markUnder(marks: readonly { readonly id: MarkId; readonly at: number }[], x: number): MarkId | null {
  let best = SAMPLE_HIT_PX;
  let found: MarkId | null = null;
  for (const { id, at } of marks) {
    const away = Math.abs(x - at);
    if (away >= best - 1e-6) continue;
    best = away;
    found = id;
  }
  if (!found) return null;
  // Those drawn on one pixel are told apart by the side that the finger is on, so that each can be pulled away.
  const there = marks.filter(({ at }) => Math.abs(x - at) < best + SAMPLE_SAME_PX);
  const middle = there.reduce((sum, { at }) => sum + at, 0) / there.length;
  if (there.length < 2 || x === middle) return found;
  const inOrder = SAMPLE_MARK_SIDES.filter((side) => there.some(({ id }) => id === side));
  return inOrder.at(x < middle ? 0 : -1) ?? found;
}
