/*
 * Makes the packaged presets once and holds them to what the app needs: their number and size, and
 * that its own readers take them back whole. Documents and sounds are told apart by their
 * extension, and each of the two reading tests passes over what the other takes. The last test
 * builds voices afresh and measures them without the packaged files.
 */
import { beforeAll, expect, test } from 'vitest';
import { Documents } from '../../host/engine/files/documents';
import { bytesReader } from '../../host/engine/files/memory';
import { SoundStore } from '../../host/engine/sounds/sound_store';
import { ProjectStore } from '../../host/engine/store/store';
import { tools } from '../../host/render/tools';
import { takenSound } from '../../host/sound/taken_sound';
import { makePresets } from './index';
import { pressesApart } from './sheet';
import { voiceStore } from './voice';
import { VOICES } from './voices';

let presets: Awaited<ReturnType<typeof makePresets>>;
// Rendering and saving everything takes its time, so this step may last a minute.
beforeAll(async () => {
  presets = await makePresets();
}, 60_000);

const within = (folder: string) => presets.filter(({ name }) => name.startsWith(`${folder}/`));

test('95 files come with the app, each under a name of its own, in less than 8 MB', () => {
  const folders = ['Projects', 'Kits', 'Voices', 'Samples/Drums', 'Wavetables'];
  // These add up to the 95 of the title. A name used twice would leave fewer than 95 in the set
  // below.
  expect(folders.map((folder) => within(folder).length)).toEqual([1, 2, 57, 30, 5]);
  // The second part of the path is the voice's group, as in `Voices/<group>/<name>`.
  expect(new Set(within('Voices').map(({ name }) => name.split('/')[1])).size).toBe(13);
  expect(new Set(presets.map(({ name }) => name)).size).toBe(95);
  expect(presets.reduce((sum, { bytes }) => sum + bytes.length, 0)).toBeLessThan(8e6);
});

test('every packaged document opens whole, with the sounds that it plays', async () => {
  for (const { name, bytes } of presets) {
    if (name.endsWith('.wav')) continue;
    // Each file meets an empty store, so a sound that it lacks cannot be supplied by a file read
    // before it.
    const documents = new Documents(new ProjectStore(), new SoundStore(Promise.resolve(null)));
    const file = await documents.read(bytesReader(Uint8Array.from(bytes)));
    const kind = name.split('.pelmatra-')[1];
    // The name stands on both sides so that a failure tells which file it was.
    expect([name, file]).toMatchObject([name, { ok: true, kind, lost: [], document: { dropped: [] } }]);
  }
});

test('every packaged sound is read, and a wavetable says how long its cycle is', async () => {
  for (const { name, bytes } of presets) {
    if (!name.endsWith('.wav')) continue;
    // A drum has to report no cycle at all: null is compared too.
    const cycle = name.startsWith('Wavetables/') ? 2048 : null;
    expect([name, await takenSound(new Blob([Uint8Array.from(bytes)]), tools)]).toMatchObject([name, { cycle }]);
  }
});

test('equal presses of what is struck or plucked are about equally loud', async () => {
  const uneven: [name: string, decibels: number][] = [];
  for (const voice of [...VOICES.Percussion, ...VOICES.Plucks]) {
    const apart = await pressesApart(voice, await voiceStore(voice));
    // Three decibels are about 1.4 times the amplitude. Offenders are gathered, so one run names
    // them all.
    if (apart > 3) uneven.push([voice.voice, apart]);
  }
  expect(uneven).toEqual([]);
});
