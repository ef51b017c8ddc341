// The arithmetic of a drawn sound: the part of it that is shown, its outline and its onsets.

import { clampTo } from '../../vocabulary';
import type { Onset } from '../engine/actions/samples';

/** A stretch of a sound in source frames, fractions allowed. */
export interface Stretch {
  readonly a: number;
  readonly b: number;
}

/** One answer of the engine about the wave, and the question it answers. */
export interface WaveAnswer extends Stretch {
  readonly key: string;
  /** The sound, and the frame size it is read at. */
  readonly sample: string;
  /** The largest amplitude of the whole sound. */
  readonly peak: number;
  /** Per column its lowest, then its highest amplitude. */
  readonly columns: ArrayLike<number>;
}

export const SAMPLE_MIN_WINDOW = 32;
const SAMPLE_COLUMNS_MIN = 16;
const SAMPLE_COLUMNS_MAX = 4096;
const SAMPLE_TICK_MIN_PX = 4;
/** A quieter sound is a line. */
const SILENCE = 0.0001;

/** One a pixel, as far as the engine answers. */
export function sampleColumns(px: number): number {
  return clampTo(Math.round(px) || 0, SAMPLE_COLUMNS_MIN, SAMPLE_COLUMNS_MAX);
}

/** A window `w` frames wide from frame `a` on, kept inside the sound and wide enough to read. */
export function sampleWindow(a: number, w: number, frames: number): Stretch {
  const width = Math.min(frames, Math.max(SAMPLE_MIN_WINDOW, w));
  const start = Math.min(frames - width, Math.max(0, a));
  return { a: start, b: start + width };
}

/**
 * The closed outline: the tops from left to right, the bottoms back. It counts from the answer's own first frame, so that
 * a few frames deep inside a long sound keep their precision; whoever draws it puts it in its place.
 */
export function sampleWavePath({ a, b, peak, columns }: WaveAnswer): string {
  const count = columns.length >> 1;
  if (count === 0) return '';
  const width = (b - a) / count;
  const scale = peak >= SILENCE ? 0.45 / peak : 0;
  const point = (i: number, value: number) =>
    `${Math.round((i + 0.5) * width * 1e3) / 1e3} ${Math.round((0.5 - value * scale) * 1e5) / 1e5}`;
  const points = new Array<string>(2 * count);
  for (let i = 0; i < count; i++) {
    points[i] = point(i, columns[2 * i + 1]);
    points[2 * count - 1 - i] = point(i, columns[2 * i]);
  }
  return `M${points.join('L')}Z`;
}

/** The onset nearest to a frame within `reach`, or with `before` the nearest one that is not after it. */
export function sampleOnsetNear(list: readonly Onset[], frame: number, reach: number, before = false): Onset | null {
  let best: Onset | null = null;
  let least = reach;
  for (const onset of list) {
    const away = Math.abs(onset.frame - frame);
    if ((before && onset.frame > frame) || away > least || (best && away === least)) continue;
    best = onset;
    least = away;
  }
  return best;
}

export interface Tick {
  readonly frame: number;
  /** 0..1 across the window. */
  readonly x: number;
  readonly strength: number;
}

/** Of onsets too close to read apart, the strongest. */
export function sampleOnsetTicks(list: readonly Onset[], a: number, b: number, px: number): Tick[] {
  const ticks: Tick[] = [];
  if (!(b > a && px > 0)) return ticks;
  for (const { frame, strength } of list) {
    if (frame < a || frame > b) continue;
    const x = (frame - a) / (b - a);
    const last = ticks.at(-1);
    const crowded = last && (x - last.x) * px < SAMPLE_TICK_MIN_PX;
    if (crowded && strength <= last.strength) continue;
    if (crowded) ticks.pop();
    ticks.push({ frame, x, strength });
  }
  return ticks;
}
