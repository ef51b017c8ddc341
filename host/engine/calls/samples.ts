/** Sounds: from a file onto an oscillator, and all that the view asks about them. */
import type { Bytes, SoundTrouble } from '../../sound/sound_file';
import { type Actions, inJson } from '../door';
import { idOf, numberOf, textOf } from '../fault';
import { storageTrouble } from '../files/file_store';
import { blobOf } from '../files/memory';
import type { RenderLink } from '../render_link';
import { type SoundStore, soundBytes } from '../sounds/sound_store';
import { withPickedSound } from '../store/parts';
import type { ProjectStore } from '../store/store';
import type { Sources } from './sources';

const TROUBLES: { readonly [T in SoundTrouble]: string } = {
  foreign: 'This is not a WAV or AIFF file.',
  compressed: 'This kind of compressed audio cannot be read.',
  damaged: 'This sound file is damaged.',
  empty: 'This sound file holds no audio.',
  manySided: 'This sound file has more than two channels. Only mono and stereo can be played.',
};

const refused = (error: string, message: string) => ({ ok: false, error, message });

function fullOr(error: unknown): string {
  const full = error instanceof Error && error.name === 'QuotaExceededError';
  return full ? 'There is no room left to store this sound.' : storageTrouble(error);
}

export function sampleActions(
  store: ProjectStore,
  sounds: SoundStore,
  renders: Pick<RenderLink, 'ask'>,
  sources: Sources,
): Actions {
  const taken = async (file: Bytes) => {
    const sound = await renders.ask('takeSound', file);
    return typeof sound === 'string' ? refused(sound, TROUBLES[sound]) : { ok: true as const, sound };
  };

  return inJson({
    importSample: (fd: number, name: string, pad: string, osc: number) =>
      sources.read(fd, '', async (reader) => {
        textOf(name);
        numberOf(osc, -1, 3);
        const track = osc < 0 ? null : idOf('pad', pad);
        const file = await blobOf(reader).catch(() => null);
        const read = file ? await taken(file) : refused('damaged', TROUBLES.damaged);
        if (!('sound' in read)) return read;
        const { audio, cycle, ...shape } = read.sound;
        const { hash, rate, channels, frames } = shape;
        const existed = (await sounds.audio(hash))?.size === soundBytes(shape);
        try {
          if (!existed) await sounds.keep({ ...shape, at: Date.now() }, audio);
        } catch (error) {
          return refused('storage', fullOr(error));
        }
        const answer = { ok: true, hash, existed, meta: { rate, channels, frames, bytes: soundBytes(shape) } };
        if (!track) return { ...answer, added: false, name, ...(cycle ? { frame: cycle } : null) };
        const added = !store.project.samples.some((sound) => sound.hash === hash);
        const place = (osc + 1) as 1 | 2 | 3 | 4;
        const gen = store.land((project) => withPickedSound(project, track, place, { hash, name }, cycle ?? undefined));
        return gen ? { ...answer, added } : { ok: false, gone: true };
      }),

    sampleStoreStats: async () => {
      try {
        const entries = await sounds.entries();
        return { ok: true, count: entries.length, bytes: entries.reduce((sum, entry) => sum + soundBytes(entry), 0) };
      } catch (error) {
        return refused('storage', storageTrouble(error));
      }
    },
  });
}
