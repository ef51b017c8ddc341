// The engine's load, memory and underruns as numbers that a meter shows.

import type { EngineStats } from '../engine/audio_native';

/** Green while there is plenty, red from four fifths on; the warning colours come in at about two thirds. */
export function loadColor(percent: number): string {
  const load = Math.min(Math.max(percent, 0), 100);
  return `hsl(${Math.max(0, 120 - 1.5 * load)}, 70%, 40%)`;
}

export interface MemoryMeter {
  /** Per cent of the whole memory that the app holds, and that it could hold. */
  readonly ours: number;
  readonly usable: number;
  readonly color: string;
  readonly text: string;
}

/** Null where the device does not tell its memory, as a browser. */
export function memMeter(frame: Partial<EngineStats> | null): MemoryMeter | null {
  const total = frame?.memTotalMb ?? 0;
  if (!(total > 0)) return null;
  const held = Math.min(Math.max(frame?.memOursMb ?? 0, 0), total);
  const usable = Math.min(held + Math.max(frame?.memAvailMb ?? 0, 0), total);
  return {
    ours: (held / total) * 100,
    usable: (usable / total) * 100,
    // By what is left to the app: the same amount is calm on a roomy device and a warning on a squeezed one.
    color: loadColor(usable > 0 ? (held / usable) * 100 : 100),
    text: held < 1000 ? `${Math.round(held)} MB` : `${(held / 1024).toFixed(2)} GB`,
  };
}

/** Moments in milliseconds, and how many underruns there had been by then; oldest first. */
export type XrunWindow = [at: number, xruns: number][];

/** The newest reading stays, however old it gets. */
export function noteXruns(readings: XrunWindow, at: number, xruns: number, spanMs: number): void {
  readings.push([at, xruns]);
  while (readings.length > 1 && at - readings[0][0] > spanMs) readings.shift();
}

/** Over less than this many seconds a rate would say nothing. */
const RATE_SPAN_S = 0.5;

export function xrunSummary(readings: XrunWindow): { seconds: number; count: number; perSec: number } {
  const oldest = readings[0];
  const newest = readings.at(-1);
  if (!oldest || !newest || readings.length < 2) return { seconds: 0, count: 0, perSec: 0 };
  const seconds = (newest[0] - oldest[0]) / 1000;
  const count = newest[1] - oldest[1];
  return { seconds, count, perSec: seconds > RATE_SPAN_S ? count / seconds : 0 };
}
