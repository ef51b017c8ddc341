/** How a packaged voice is written down: as the demo's sounds are, with the wavetables that it plays. */
import { SoundStore } from '../../host/engine/sounds/sound_store';
import { withPickedSound } from '../../host/engine/store/parts';
import type { ProjectStore } from '../../host/engine/store/store';
import { tools } from '../../host/render/tools';
import { takenSound } from '../../host/sound/taken_sound';
import type { ParamMap, TrackId } from '../../vocabulary';
import { soundStore } from '../demo/build';
import type { Sound } from '../demo/music';
import { wavetableFile } from './wavetables';

export interface Voice extends Omit<Sound, 'name' | 'ccMap' | 'ccControl'> {
  /** The packaged wavetable that an oscillator reads. */
  readonly tables?: { readonly [oscillator in 1 | 2 | 3 | 4]?: string };
}

export interface VoiceStore {
  readonly store: ProjectStore;
  readonly track: TrackId;
  readonly sounds: SoundStore;
}

/** Pitched voices follow the key and the transposition of the pattern they play in. */
export const inKey = ({ machine, params }: Voice): ParamMap =>
  machine === 'drum' ? params : { pitchMode: 'noteTranspose', ...params };

/** A project that holds the voice alone. */
export async function voiceStore({ tables = {}, ...voice }: Voice): Promise<VoiceStore> {
  const { store, track } = soundStore({ ...voice, params: inKey(voice), name: voice.voice });
  const sounds = new SoundStore(Promise.resolve(null));
  for (const [oscillator, name] of Object.entries(tables)) {
    const sound = await takenSound(new Blob([Uint8Array.from(wavetableFile(name))]), tools);
    if (typeof sound === 'string') throw new Error(`The wavetable ${name} is ${sound}`);
    const { audio, cycle, hash, shape } = sound;
    await sounds.keep({ ...shape, hash, at: 0 }, audio);
    const place = Number(oscillator) as 1 | 2 | 3 | 4;
    store.land((project) => withPickedSound(project, track, place, { hash, name: `${name}.wav` }, cycle ?? undefined));
  }
  return { store, track, sounds };
}
