// What a pattern pick asks of the transport. Of its queue the view knows only what the last playhead frame said.

import type { PatternId } from '../../vocabulary';

export interface Cueing {
  readonly playing: boolean;
  /** A song runs: its rows decide what comes next. */
  readonly song: boolean;
  readonly playingPattern: PatternId | null;
  readonly queued: PatternId | null;
  readonly shown: PatternId | null;
}

export function canPlayNext(pattern: PatternId | null, { playing, song, playingPattern, queued }: Cueing): boolean {
  return playing && !song && pattern !== playingPattern && pattern !== queued;
}

/** What the button beside the Pattern select offers; null when there is nothing to offer. */
export function cueButtonMode(state: Cueing): 'play' | 'cancel' | null {
  if (!state.playing || state.song) return null;
  if (canPlayNext(state.shown, state)) return 'play';
  return state.queued === null ? null : 'cancel';
}

/** The pattern to cue, null to drop the cue, undefined to leave the transport alone. */
export function cueOfPick(picked: PatternId, state: Cueing): PatternId | null | undefined {
  const drop = state.queued === null ? undefined : null;
  if (picked === state.shown) return canPlayNext(picked, state) ? picked : drop;
  if (!state.playing || state.song) return undefined;
  return picked === state.playingPattern ? drop : picked;
}
