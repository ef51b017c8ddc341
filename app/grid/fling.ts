// How content that a finger has thrown goes on, in screen pixels and milliseconds. Speeds are those of the scroll offset:
// positive while the content moves up.

/** The launch speed is that of the last moment: a finger that crawled and then flicked means the flick. */
const FLING_SAMPLE_MS = 90;
/** A finger that rested longer before it lifted has stopped the content itself. */
const FLING_STALE_MS = 120;
const FLING_MIN_V = 0.01;
const FLING_TAU_MS = 325;

export interface DragSample {
  readonly t: number;
  readonly y: number;
}

/** Adds a sample and forgets what no launch will ask for. */
export function noteDrag(samples: DragSample[], sample: DragSample): void {
  samples.push(sample);
  while (samples.length > 2 && sample.t - samples[1].t > FLING_SAMPLE_MS) samples.shift();
}

/** 0 for content that stays where the finger left it. */
export function launchSpeed(samples: readonly DragSample[], liftedAt: number): number {
  const last = samples.at(-1);
  const first = last && samples.find(({ t }) => last.t - t <= FLING_SAMPLE_MS);
  if (!last || !first || last.t <= first.t || liftedAt - last.t > FLING_STALE_MS) return 0;
  return stillMoving((first.y - last.y) / (last.t - first.t));
}

/** By the time that passed, not by frames: a fling goes as far on a phone that drops them. */
export function slowedBy(speed: number, elapsedMs: number): number {
  return stillMoving(speed * Math.exp(-elapsedMs / FLING_TAU_MS));
}

function stillMoving(speed: number): number {
  return Math.abs(speed) < FLING_MIN_V ? 0 : speed;
}
