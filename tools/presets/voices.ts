/** Voices by what they are for: a folder each, with the demo's own among them. */
import type { ParamMap } from '../../vocabulary';
import { SOUNDS } from '../demo/sounds';
import { type Preset, savedFile } from './preset';
import { type Voice, voiceStore } from './voice';
import { basses } from './voices/basses';
import { choirs } from './voices/choirs';
import { hats } from './voices/hats';
import { keys } from './voices/keys';
import { kicks } from './voices/kicks';
import { leads } from './voices/leads';
import { mallets } from './voices/mallets';
import { pads } from './voices/pads';
import { percussion } from './voices/percussion';
import { plucks } from './voices/plucks';
import { snares } from './voices/snares';
import { textures } from './voices/textures';
import { toms } from './voices/toms';

/** A sound of the demo by itself: as loud as all others, and where it would stand alone. */
function alone(name: string, gain: number, params: ParamMap = {}): Voice {
  // Goes by the demo's `name`, whereas voiceCalled and the file names go by `voice`.
  const sound = SOUNDS.find((one) => one.name === name);
  if (!sound) throw new Error(`The demo has no ${name}`);
  // Later spreads win: the fixed gain, pan and compressor switch replace what the sound had, and
  // the caller's `params` replace even those. Keys thus comes out with arpEnabled 0 whatever the
  // demo sets. Both objects are copies, so the entry in SOUNDS stays as it was.
  return { ...sound, params: { ...sound.params, gain, pan: 0, padCompEnable: 0, ...params } };
}

/**
 * Filled while the module loads, so a demo sound that has been renamed throws on import and not
 * when a preset is made. The keys become folders in the paths of `voices`.
 */
export const VOICES: { readonly [folder: string]: readonly Voice[] } = {
  Basses: [alone('Bass', 0.35), ...basses],
  Choirs: choirs,
  Hats: [alone('Hat', 0.86), alone('Open Hat', 0.37), ...hats],
  Keys: [alone('Keys', 0.37, { arpEnabled: 0, voiceDecay: 1.2 }), ...keys],
  Kicks: [alone('Kick', 0.51), ...kicks],
  Leads: [alone('Lead', 0.28), ...leads],
  Mallets: mallets,
  Pads: [alone('Pad', 0.36, { effect2Mix: 0.22 }), ...pads],
  Percussion: [alone('Wood', 0.78, { voiceDecay: 0.22 }), alone('Shaker', 1.1), ...percussion],
  Plucks: plucks,
  Snares: [alone('Snare', 0.71), ...snares],
  Textures: textures,
  Toms: toms,
};

export function voiceCalled(name: string): Voice {
  // Folders are searched in the order of VOICES; if two voices share a name, the earlier one is
  // found.
  const found = Object.values(VOICES)
    .flat()
    .find(({ voice }) => voice === name);
  if (!found) throw new Error(`No voice is called ${name}`);
  return found;
}

export const voices: readonly Preset[] = Object.entries(VOICES).flatMap(([folder, list]) =>
  list.map((voice) => ({
    name: `Voices/${folder}/${voice.voice}.pelmatra-voice`,
    // Nothing is built until `make` is called. The wavetables were kept in this voice's own
    // `sounds`, so that same store has to go to savedFile together with the project.
    make: async () => {
      const { store, track, sounds } = await voiceStore(voice);
      return savedFile(store, { kind: 'voice', id: track }, sounds);
    },
  })),
);
