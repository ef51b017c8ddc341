/** Puts a large project's file into a browser's storage for the bench, from within a page of the app. */
import { Descriptors } from '../../host/engine/files/descriptors';
import { Documents } from '../../host/engine/files/documents';
import { FileStore, placeOf } from '../../host/engine/files/file_store';
import { MemoryWriter } from '../../host/engine/files/memory';
import { Database } from '../../host/engine/live/database';
import { SoundStore } from '../../host/engine/sounds/sound_store';
import { withPickedSound } from '../../host/engine/store/parts';
import { tools } from '../../host/render/tools';
import { soundHash } from '../../host/sound/taken_sound';
import { largeProject } from './store';

const SOUNDS = 10;
const FRAMES = 2_500_000;

export async function placeLargeProject(name: string): Promise<void> {
  const store = largeProject();
  const sounds = new SoundStore(Promise.resolve(null));
  const [{ id: kit }] = store.project.kitIndex;
  for (let at = 0; at < SOUNDS; at++) {
    let state = at + 1;
    const noise = Int32Array.from({ length: FRAMES }, () => {
      state = Math.imul(state, 1664525) + 1013904223;
      return state;
    });
    const audio = new Blob([noise]);
    const shape = { rate: 44100, channels: 2, frames: FRAMES, format: 'int16' } as const;
    const hash = await soundHash(shape, audio, tools.digest);
    await sounds.keep({ ...shape, hash, at }, audio);
    const track = store.project.kits[kit].order[at];
    store.land((project) => withPickedSound(project, track, 1, { hash, name: `Sound ${at}.wav` }));
  }
  const out = new MemoryWriter();
  await new Documents(store, sounds).save({ kind: 'project' }, out);
  const database = await Database.open();
  if (!database) throw new Error('This browser keeps no files.');
  await new FileStore(database, new Descriptors()).write(placeOf('', name), out.bytes);
}
