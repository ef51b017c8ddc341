/** Listens to a sound that was rolled before anybody else does: how loud it is, and whether it can be borne. */
import type { Pad, Project } from '../../../vocabulary';
import { LOUDNESS_RATE, weighed } from '../../sound/loudness';
import { gainToDb } from '../../sound/maths';
import { trackProgram } from '../../sound/program';
import { SoundBank } from '../../sound/samples';
import { renderSolo, type SoloSound } from '../../sound/solo';
import { played } from '../store/voice_params';

/** Seconds that are listened to after the sound has risen; the key is held for as long. */
const LISTENED = 0.3;
const MOST = 0.8;
/** The loudest stretch of this many frames is what a sound is as loud as. */
const STRETCH = LOUDNESS_RATE / 10;
const FLOOR_DB = -90;

export interface Heard {
  /** Of the loudest stretch, weighed as people hear it. */
  readonly loudness: number;
  readonly peakDb: number;
}

/** One note of the pad alone, held for `gate` frames. Samples are not at hand here: a plain wave stands in for each. */
export function soundOf(pad: Pad, info: Project['info'], note: number, gate: number, most: number): SoloSound {
  const standIns = [1, 2, 3, 4]
    .filter((osc) => ['pcm', 'wavetable'].includes(String(pad.params[`osc${osc}Type`])))
    .map((osc) => [`osc${osc}Type`, 'saw']);
  const program = trackProgram({ ...pad, params: { ...pad.params, ...Object.fromEntries(standIns) } }, -1);
  const asked = {
    project: { info, samples: [] } as unknown as Project,
    track: pad.id,
    rate: LOUDNESS_RATE,
    note,
    velocity: 0.8,
    tempo: 120,
    sounds: new SoundBank(),
  };
  return renderSolo(program, asked, gate, most, null);
}

/** At the track's Level. */
export function hear(pad: Pad, info: Project['info'], note: number): Heard {
  const frames = Math.floor(Math.min(MOST, LISTENED + Number(played(pad.params, 'voiceAttack'))) * LOUDNESS_RATE);
  const { left, right } = soundOf(pad, info, note, frames, frames);
  const sides = [weighed(left), weighed(right)];
  let power = 0;
  let loudest = 0;
  let peak = 0;
  for (let n = 0; n < frames; n++) {
    for (const side of sides) power += side[n] * side[n] - (n >= STRETCH ? side[n - STRETCH] * side[n - STRETCH] : 0);
    loudest = Math.max(loudest, power);
    peak = Math.max(peak, Math.abs(left[n]), Math.abs(right[n]));
  }
  return {
    loudness: Math.max(FLOOR_DB, gainToDb(Math.sqrt(loudest / STRETCH))),
    peakDb: Math.max(FLOOR_DB, gainToDb(peak)),
  };
}
