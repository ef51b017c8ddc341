// What Hold makes of a press and of a release. The engine decides the same by its own rules; the keys only show it.

/** A key's note and its track, as a finger meets them. */
export interface LatchState {
  /** Hold is on, and no step is selected: releases latch. */
  readonly latching: boolean;
  /** This very note rings by itself. */
  readonly ringing: boolean;
  /** A new press on the track ends what rang before. */
  readonly monophonic: boolean;
}

/** `unlatch`: the press ends the note, and holds nothing. `takeOver`: it sounds, and the others stop ringing. */
export function latchOnPress({ latching, ringing, monophonic }: LatchState): 'unlatch' | 'takeOver' | 'play' {
  if (!latching) return 'play';
  if (ringing) return 'unlatch';
  return monophonic ? 'takeOver' : 'play';
}

/** A finger that slides on leaves its note ringing, as a lift does, unless the next key ends it at once. */
export function latchOnRelease(
  { latching, ringing, monophonic }: LatchState,
  slide: boolean,
): 'unlatch' | 'latch' | 'release' {
  if (ringing) return 'unlatch';
  return latching && !(slide && monophonic) ? 'latch' : 'release';
}
