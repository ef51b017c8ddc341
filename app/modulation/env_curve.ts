// The time of a drawn envelope. Its points are places on a canvas; from the first to the last of them they fill the
// envelope's duration, whatever their places are.

import { clampTo, type EnvDef } from '../../vocabulary';
import type { CurveNode, PlainPoint } from '../ui';
import { MSEG_STEPS_DEFAULT, MSEG_TIME_MIN } from '../ui/tables/view_constants';

type Timing = Pick<EnvDef, 'timeSync' | 'timeSecs' | 'timeSteps'>;
type Sustain = Pick<EnvDef, 'sustainMode' | 'sustainStart' | 'sustainLength'>;

const lastT = (points: readonly CurveNode[]) => points.at(-1)?.t ?? 0;

/** Seconds for the whole width of the canvas. */
export function timeScale(
  { timeSync, timeSecs, timeSteps }: Timing,
  points: readonly CurveNode[],
  step: number,
): number {
  const drawn = Math.max(lastT(points), 0.001);
  if (timeSync) return ((timeSteps ?? MSEG_STEPS_DEFAULT) * step) / drawn;
  return timeSecs === undefined ? 1 : Math.max(timeSecs, MSEG_TIME_MIN) / drawn;
}

/** Where a held note rests on the canvas: at one place, or between two. */
export function sustainPlaces(
  { sustainMode, sustainStart = 0.5, sustainLength = 0.5 }: Sustain,
  points: readonly CurveNode[],
): readonly number[] {
  if (!sustainMode) return [];
  const extent = lastT(points) || 1;
  const start = clampTo(sustainStart, 0, 1);
  if (sustainMode === 'single') return [start * extent];
  return [start * extent, (start + clampTo(sustainLength, 0, 1) * (1 - start)) * extent];
}

/**
 * The envelope lasts `ratio` times shorter, and everything but its end keeps its moment. Moves the points; answers the
 * sustain fields that move with them.
 */
export function keepMoments(
  points: PlainPoint[],
  { sustainStart, sustainLength }: Sustain,
  ratio: number,
): Partial<Record<'sustainStart' | 'sustainLength', number>> {
  for (const point of points.slice(1, -1)) point.t *= ratio;
  if (sustainStart === undefined) return {};
  const start = Math.min(1, sustainStart * ratio);
  if (sustainLength === undefined || start >= 1) return { sustainStart: start };
  const end = Math.min(1, (sustainStart + sustainLength * (1 - sustainStart)) * ratio);
  return { sustainStart: start, sustainLength: clampTo((end - start) / (1 - start), 0, 1) };
}
