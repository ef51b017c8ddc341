/**
 * A region as it is played, with the seam where its loop comes round. The crossfade lies on both sides of the seam, as it
 * is drawn. Where the sound has no room for that, one side alone hides the seam, or the sound mirrored at its end: a loop
 * that reaches the end of a recording, as every loop does at first, must not click.
 */
import { OSC_LOOP_IDS, type Region, resolveRegion } from '../../../vocabulary/index';
import { SOUND_PAD, type Sound } from '../samples';

export interface PlayedRegion extends Region {
  /** Frames that are blended before the loop's end, and behind its start. */
  before: number;
  after: number;
  /** Whether the sound beyond the loop's end is the same backwards, for want of any other. */
  mirrored: boolean;
}

export function newRegion(): PlayedRegion {
  return { lo: 0, hi: 0, loop: 0, loopStart: 0, loopEnd: 0, fade: 0, before: 0, after: 0, mirrored: false };
}

/** A crossfade of fewer frames hides nothing. */
const LEAST = 32;
/** Loops shorter than this share of a second are heard as a pitch: a step in them is part of the wave. */
const PITCH = 20;

/** Whether the sound jumps from its last frame to its first by more than it moves anyway. */
function jumps({ left, right, frames }: Sound): boolean {
  for (const side of right === null ? [left[0]] : [left[0], right[0]]) {
    const end = SOUND_PAD + frames - 1;
    let moves = 0;
    for (let i = 1; i <= 8; i++) {
      moves = Math.max(moves, Math.abs(side[SOUND_PAD + i] - side[SOUND_PAD + i - 1]));
      moves = Math.max(moves, Math.abs(side[end - i + 1] - side[end - i]));
    }
    if (Math.abs(side[end] - side[SOUND_PAD]) > 2 * moves + 1e-4) return true;
  }
  return false;
}

/** Writes into `out`, so that a trigger allocates nothing. */
export function playRegion(
  out: PlayedRegion,
  sound: Sound,
  start: number,
  end: number,
  loop: number,
  loopStart: number,
  loopLength: number,
  fadeSeconds: number,
): void {
  const { frames, rate } = sound;
  resolveRegion(out, frames, rate, start, end, loop, loopStart, loopLength, fadeSeconds);
  out.before = out.fade;
  out.after = out.fade;
  out.mirrored = false;
  if (out.loop !== OSC_LOOP_IDS.loop) return;
  const length = out.loopEnd - out.loopStart;
  const wished = Math.min(fadeSeconds * rate, length / 2);
  if (!(out.fade < Math.min(wished, LEAST))) return;
  out.before = Math.min(wished, out.loopStart);
  out.after = Math.min(wished, frames - out.loopEnd);
  if (out.before >= out.after) out.after = 0;
  else out.before = 0;
  if (out.before + out.after >= Math.min(wished, LEAST)) return;
  out.before = 0;
  out.mirrored = length * PITCH > rate && jumps(sound);
  out.after = out.mirrored ? wished : 0;
}
