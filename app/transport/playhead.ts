// What a playhead frame says: which cell each track stands on, and how the run that Play began is coming along. Frames
// arrive with every frame of the screen, so their numbers become ids once and for all.

import {
  idFromWire,
  PLAYHEAD_TRAIL,
  type PlayheadTrail,
  playheadTrail,
  type TrackId,
  UNSETTLED,
} from '../../vocabulary';

export type PlayheadFrame = readonly number[] | null | undefined;

/** A number always names the same track, so nothing here ever goes out of date. */
const tracksByNumber = new Map<number, TrackId | null>();

export function wirePadId(n: number): TrackId | null {
  let track = tracksByNumber.get(n);
  if (track === undefined) {
    track = idFromWire('pad', n);
    tracksByNumber.set(n, track);
  }
  return track;
}

/** The transport as a frame tells it; null when there is no whole frame. */
export function trailOf(frame: PlayheadFrame): PlayheadTrail | null {
  return frame && frame.length >= PLAYHEAD_TRAIL ? playheadTrail(frame) : null;
}

/** The cell under a track's playhead, -1 for none. The pair at its own place is its own, except while an edit lands. */
export function cellUnder(frame: readonly number[], track: TrackId | null | undefined, place: number): number {
  if (!track) return -1;
  const pairs = Math.floor((frame.length - PLAYHEAD_TRAIL) / 2);
  if (place < pairs && wirePadId(frame[2 * place]) === track) return frame[2 * place + 1];
  for (let pair = 0; pair < pairs; pair++) if (wirePadId(frame[2 * pair]) === track) return frame[2 * pair + 1];
  return -1;
}

/** Whether two frames tell the same of the transport. Ids are texts, so fields compare as they are. */
export function moved(before: PlayheadTrail | null, after: PlayheadTrail, ...fields: (keyof PlayheadTrail)[]): boolean {
  return !before || fields.some((field) => before[field] !== after[field]);
}

/** How far the transport has come since the view believes that it plays. */
export interface Run {
  /** A frame has said that it plays. */
  readonly confirmed: boolean;
  /** Milliseconds; by then a frame must have said so. */
  readonly deadline: number | null;
}

/**
 * `mirror`: what the frame tells is true of this run. `ended`: the engine stopped by itself. `anew`: another machine has
 * stopped or started it, so this run has to be confirmed again. `wait`: the frame is from before Play was applied. `doubt`:
 * Play is long overdue, and may never have arrived.
 */
export function judgeFrame(playing: number, run: Run, now: number): 'mirror' | 'ended' | 'anew' | 'wait' | 'doubt' {
  if (playing === 1) return 'mirror';
  if (run.confirmed) return playing === UNSETTLED ? 'anew' : 'ended';
  return run.deadline !== null && now > run.deadline ? 'doubt' : 'wait';
}
