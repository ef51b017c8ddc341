// The stretch of a sound that a Sample oscillator plays and the loop in it, in source frames, fractions and all: the
// same sum for what is heard and for what is drawn.
import { OSC_LOOP_IDS } from './params';

/** A shorter loop cannot cycle, and plays as off. */
const PCM_MIN_LOOP_FRAMES = 2;

export interface Region {
  lo: number;
  hi: number;
  loop: number;
  loopStart: number;
  loopEnd: number;
  fade: number;
}

function share(value: number): number {
  return Number.isFinite(value) ? value : 0;
}

/** Writes into `out`, so that a trigger allocates nothing. `fadeSeconds` is the crossfade over the loop's seam. */
export function resolveRegion(
  out: Region,
  frames: number,
  rate: number,
  start: number,
  end: number,
  loop: number,
  loopStart: number,
  loopLength: number,
  fadeSeconds: number,
): Region {
  const from = share(start) * frames;
  const to = share(end) * frames;
  out.lo = Math.min(from, to);
  out.hi = Math.max(from, to);
  out.loopStart = out.lo + share(loopStart) * (out.hi - out.lo);
  out.loopEnd = out.loopStart + share(loopLength) * (out.hi - out.loopStart);
  const length = out.loopEnd - out.loopStart;
  out.loop = length < PCM_MIN_LOOP_FRAMES ? OSC_LOOP_IDS.off : loop;
  out.fade = Math.max(0, Math.min(share(fadeSeconds) * rate, length / 2, out.loopStart, frames - out.loopEnd));
  return out;
}
