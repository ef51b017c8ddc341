/** Voices by what they are for: a folder each. They are written down as the demo's sounds are. */
import { soundStore } from '../demo/build';
import type { Sound } from '../demo/music';
import { SOUNDS } from '../demo/sounds';
import { type Preset, savedFile } from './preset';

const demo = (...names: string[]): Sound[] => SOUNDS.filter(({ name }) => names.includes(name));

const FOLDERS: { readonly [folder: string]: readonly Sound[] } = {
  Bass: demo('Bass'),
  Hats: demo('Hat', 'Open Hat'),
  Keys: demo('Keys'),
  Kicks: demo('Kick'),
  Leads: demo('Lead'),
  Pads: demo('Pad'),
  Percussion: demo('Wood', 'Shaker'),
  Snares: demo('Snare'),
};

export const voices: readonly Preset[] = Object.entries(FOLDERS).flatMap(([folder, sounds]) =>
  sounds.map((sound) => ({
    name: `Voices/${folder}/${sound.voice}.pelmatra-voice`,
    make: () => {
      const { store, track } = soundStore(sound);
      return savedFile(store, { kind: 'voice', id: track });
    },
  })),
);
