// Whether the view goes along when the transport moves on to another pattern.

import type { PatternId } from '../../vocabulary';

export interface Watching {
  /** The player's wish to see what plays. */
  readonly following: boolean;
  readonly playing: PatternId | null;
  readonly shown: PatternId | null;
  readonly queued: PatternId | null;
  /** An open voice browser keeps the view where it is. */
  readonly held: boolean;
}

/** The pattern to show, null to stay. */
export function patternToFollow({ following, playing, shown, queued, held }: Watching): PatternId | null {
  if (!following || held || playing === shown) return null;
  // The screen already shows what comes next: leaving it now would only mean to come back at the boundary.
  return queued !== null && queued !== playing ? null : playing;
}
