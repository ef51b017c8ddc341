/** Drums played once by the app's own voices, as loud as they go and cut where they have died away. */
import { SoundBank } from '../../host/sound/samples';
import { renderSolo, soloProgram } from '../../host/sound/solo';
import { soundStore } from '../demo/build';
import type { Sound } from '../demo/music';
import { SOUNDS } from '../demo/sounds';
import type { Preset } from './preset';
import { WAV_RATE, wavFile } from './wav';

const PEAK = 0.9;
/** −80 dB: nobody misses what lies below. */
const FLOOR = 1e-4;
const LONGEST = 3 * WAV_RATE;

function played(sound: Sound): Uint8Array {
  const { store, track } = soundStore(sound);
  const program = soloProgram(store.project, track, {});
  if (!program) throw new Error(`No track for ${sound.name}`);
  const note = { project: store.project, track, rate: WAV_RATE, note: 60, velocity: 1, tempo: 120 };
  const { left, right, frames } = renderSolo(program, { ...note, sounds: new SoundBank() }, LONGEST, LONGEST, null);
  const sides = [left.subarray(0, frames), right.subarray(0, frames)];
  const peak = sides.reduce((most, side) => side.reduce((high, x) => Math.max(high, Math.abs(x)), most), 0);
  const end = 1 + Math.max(...sides.map((side) => side.findLastIndex((x) => Math.abs(x) > FLOOR * peak)));
  const isMono = left.every((x, at) => x === right[at]);
  return wavFile((isMono ? [left] : sides).map((side) => side.subarray(0, end).map((x) => (x * PEAK) / peak)));
}

export const drumSamples: readonly Preset[] = SOUNDS.filter(({ name }) => name === 'Kick').map((sound) => ({
  name: `Samples/Drums/${sound.voice}.wav`,
  make: () => played(sound),
}));
