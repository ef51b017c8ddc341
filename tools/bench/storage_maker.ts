/** Puts large files into a browser's storage for the bench, from within a page of the app. */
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

/** A file under this name where the user's own lie. */
async function place(name: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
  // Failing here keeps the bench from going on to open a file that was never stored.
  const database = await Database.open();
  if (!database) throw new Error('This browser keeps no files.');
  await new FileStore(database, new Descriptors()).write(placeOf('', name), bytes);
}

/** Ten minutes of beats in stereo as a WAV file of 16 bits. */
export async function placeRecording(name: string): Promise<void> {
  // Two channels of two bytes make 4 bytes a frame: 4 × 44100 × 600 = 105,840,000 bytes. The
  // header takes 44 more.
  const length = 4 * 44100 * 600;
  const file = new Uint8Array(44 + length);
  // The dashes hold the place of the size, which is written over them at byte 4 below.
  file.set(new TextEncoder().encode('RIFF----WAVEfmt '));
  file.set(new TextEncoder().encode('data'), 36);
  const head = new DataView(file.buffer);
  head.setUint32(4, 36 + length, true);
  // Each number after the first that looks odd in hex packs two 16-bit fields, low half first:
  // 0x20001 is PCM (1) with 2 channels, 0x100004 is 4 bytes a frame with 16 bits a sample.
  const format = [16, 0x20001, 44100, 4 * 44100, 0x100004];
  for (const [at, value] of format.entries()) head.setUint32(16 + 4 * at, value, true);
  head.setUint32(40, length, true);
  const samples = new Int16Array(file.buffer, 44);
  // `i` counts left and right samples in turn, so each beat fades over 22050 frames, half a
  // second. The peak of 20000 stays within 16 bits.
  for (let i = 0; i < samples.length; i++) samples[i] = 20000 * Math.sin(i * 0.03) * (1 - (i % 44100) / 44100);
  await place(name, file);
}

const SOUNDS = 10;
/**
 * Each frame takes 4 bytes, so one sound is 10 MB and the ten together are 100 MB.
 */
const FRAMES = 2_500_000;

export async function placeLargeProject(name: string): Promise<void> {
  const store = largeProject();
  const sounds = new SoundStore(Promise.resolve(null));
  const [{ id: kit }] = store.project.kitIndex;
  for (let at = 0; at < SOUNDS; at++) {
    // A seed of its own gives each sound different noise, and so a different hash. The seeds are
    // fixed, so every run makes the same sounds.
    let state = at + 1;
    const noise = Int32Array.from({ length: FRAMES }, () => {
      // The sum may leave the 32-bit range. `Math.imul` wraps it in the next round, and the
      // Int32Array wraps what it stores. One 32-bit number fills a stereo frame of two 16-bit
      // samples.
      state = Math.imul(state, 1664525) + 1013904223;
      return state;
    });
    const audio = new Blob([noise]);
    const shape = { rate: 44100, channels: 2, frames: FRAMES, format: 'int16' } as const;
    const hash = await soundHash(shape, audio, tools.digest);
    await sounds.keep({ ...shape, hash, at }, audio);
    // Needs at least as many tracks in the first kit as there are sounds. The large project adds
    // 64 to each kit.
    const track = store.project.kits[kit].order[at];
    store.land((project) => withPickedSound(project, track, 1, { hash, name: `Sound ${at}.wav` }));
  }
  const out = new MemoryWriter();
  await new Documents(store, sounds).save({ kind: 'project' }, out);
  await place(name, out.bytes);
}
