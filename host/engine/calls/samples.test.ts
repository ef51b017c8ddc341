/*
 * Runs the sample actions end to end with the audio thread and the render worker replaced by plain
 * objects in the same thread. A picked file goes from a descriptor through the studio into the
 * sound store and the project; each store change then goes to the road and to the residency, and
 * what arrives is heard by rendering the player. Nothing sounds or is reported unless a test calls
 * `play`, so time passes only in the frames it asks for. Two tests use a `Studio` alone, to watch
 * how it reads long files.
 */
import { expect, test, vi } from 'vitest';
import { device } from '../../../tests/fixtures/device';
import { wavFile } from '../../../tools/presets/wav';
import type { PatternId, TrackId } from '../../../vocabulary';
import { tools } from '../../render/tools';
import { Player } from '../../sound/player';
import { Studio } from '../../sound/studio';
import { Road } from '../../sound/transport/road';
import { bytesReader, MemoryWriter } from '../files/memory';
import type { RenderLink } from '../render_link';
import { FilePreview } from '../sounds/file_preview';
import { Residency } from '../sounds/residency';
import { sampleActions } from './samples';
import { Sources } from './sources';

/** Half a second of a tone; as a wavetable its cycles are as long as it says. */
const tone = (cycle?: number, pitch = 0.05) =>
  Uint8Array.from(wavFile([Float32Array.from({ length: 22_050 }, (_, i) => 0.8 * Math.sin(i * pitch))], cycle));

/**
 * The starting 0 makes an empty or silent buffer answer 0.
 */
const loudest = (samples: Float32Array) => samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);

/** An engine with its audio thread and its render worker, each an object here. */
function bench() {
  const made = device();
  const { store, sounds, descriptors } = made;
  const studio = new Studio(async () => {}, tools);
  const broken = new Set<string>();
  const renders = {
    ask: async (name: string, ...args: unknown[]) => {
      // `delete` answers true only for a name that was in the set, and takes it out: a listed call
      // fails once and works the next time.
      if (broken.delete(name)) throw new Error('The render worker broke off.');
      return (studio as unknown as Record<string, (...args: unknown[]) => unknown>)[name](...args);
    },
    onStart: () => {},
    soundsKnown: async () => {},
  } as unknown as RenderLink;
  const road = new Road();
  const player = new Player(48000, 1, 2);
  // An order reaches the player within the call that sends it, so no test has to wait for a
  // message to arrive.
  road.open({ postMessage: (order) => player.take(order) });
  const residency = new Residency(sounds, renders, road);
  const moves: string[] = [];
  const preview = new FilePreview(renders, road, ({ phase, token }) => moves.push(`${phase} ${token}`));
  // Both followers hear of every change, undo included; that is how a sound leaves the player once
  // no oscillator plays it.
  store.onChange(({ after, gen }) => {
    road.stage(after, gen);
    residency.follow(after);
  });
  const actions = sampleActions({
    store,
    sounds,
    residency,
    renders,
    sources: new Sources(descriptors),
    preview,
    road,
  }) as unknown as Record<string, (...args: unknown[]) => Promise<string>>;
  const [{ id: slot, kitId }] = store.project.patterns;
  made.edit('addTrack', { kitId, name: 'Keys', kind: 'voice', voiceType: 'mono', defaultNote: 'c4' });
  // Takes the first track of the kit for the one just added, which holds only while no other
  // stands before it.
  const [track] = store.project.kits[kitId].order;
  // Oscillators are counted from 0 here and from 1 in parameter names, so the default 0 is the one
  // set through `osc1Type`.
  const pick = async (file: Uint8Array<ArrayBuffer>, osc = 0, pad: string = track) =>
    JSON.parse(await actions.importSample(descriptors.offerReader(bytesReader(file)), 'Tried.wav', pad, osc));
  const status = async () => JSON.parse(await actions.samplesStatus());
  /** What a render of the pattern gives. */
  const heard = async () => {
    // Sounds still on their way are waited for, else the render could miss them. At 48000 Hz the
    // 24,000 frames are half a second.
    await residency.settled();
    await studio.open(48000, store.project);
    studio.armPattern(slot as PatternId, null);
    return (await studio.render(24_000)).left;
  };
  /** Answers the loudest sample of the next frames. */
  const play = (frames: number) => {
    const sides = [new Float32Array(frames), new Float32Array(frames)];
    player.render(sides[0], sides[1], frames);
    // The player's report goes back to the road, which is how the end of a played file becomes
    // known.
    const report = player.report();
    if (report) road.hear(report);
    return loudest(sides[0]);
  };
  return {
    ...made,
    actions,
    broken,
    play,
    moves,
    residency,
    player,
    slot,
    kitId,
    track: track as TrackId,
    pick,
    status,
    heard,
  };
}

test('a picked sound is heard, on as many oscillators as like, until nobody plays it', async () => {
  const { store, edit, pick, status, player, residency, track } = bench();
  // The types are set before picking: the same file is then held as a whole sound for the first
  // oscillator and as a table of cycles for the second.
  edit('setKitParam', { pad: track, name: 'osc1Type', value: 'pcm' });
  edit('setKitParam', { pad: track, name: 'osc2Type', value: 'wavetable' });
  const picked = await pick(tone(256));
  expect(picked).toMatchObject({ ok: true, existed: false, added: true });
  const { hash } = picked;
  expect(await status()).toMatchObject([
    { hash, state: 'resident', rate: 44100, channels: 1, frames: 22050, tooLong: false },
  ]);
  expect(player.core.sounds.sound(hash)?.frames).toBe(22050);

  // Equal bytes give an equal hash, so the sound is neither stored nor listed a second time.
  expect(await pick(tone(256), 1)).toMatchObject({ ok: true, hash, existed: true, added: false });
  expect(store.project.samples).toHaveLength(1);
  // 22,050 frames hold 86 whole cycles of 256; the 34 frames left over make none.
  expect(player.core.sounds.table(hash, 256)?.cycles).toBe(86);

  // Takes back the second pick only: the table goes. The next undo takes back the first, and the
  // sound itself goes.
  store.undo();
  await residency.settled();
  expect(player.core.sounds.table(hash, 256)).toBeNull();
  store.undo();
  expect(player.core.sounds.sound(hash)).toBeNull();
  expect(await pick(tone(), 0, 'pad999')).toEqual({ ok: false, gone: true });
});

test('a sound is not picked for another tab’s project, which came while its file was read', async () => {
  const { store, pick } = bench();
  const picked = pick(tone());
  // The project put in is the same one, so its content cannot give it away; the mark taken when
  // the pick began is what no longer fits. The pick is left unawaited above so that this falls in
  // the midst of its reading.
  store.install(store, { kind: 'load' });
  expect(await picked).toEqual({ ok: false, gone: true });
  expect(store.project.samples).toEqual([]);
});

test('a sound that would not load has another go when it is picked again', async () => {
  const { broken, edit, pick, status, track } = bench();
  edit('setKitParam', { pad: track, name: 'osc1Type', value: 'pcm' });
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  // Reading and storing the file still work; only bringing the sound into memory fails, so the
  // pick succeeds and the state is `missing`.
  broken.add('buildSound');
  await pick(tone());
  expect(await status()).toMatchObject([{ state: 'missing' }]);
  // The sound is in the store already, so this pick writes nothing and only asks the residency to
  // try again.
  await pick(tone());
  expect(await status()).toMatchObject([{ state: 'resident' }]);
});

test('what is no sound changes nothing and says why', async () => {
  const { store, pick } = bench();
  const { project } = store;
  expect(await pick(new TextEncoder().encode('Not a sound at all'))).toMatchObject({
    ok: false,
    message: 'This is not a WAV or AIFF file.',
  });
  expect(store.project).toBe(project);
});

test('a sound for a roll is only kept, and told with its cycle', async () => {
  const { store, pick } = bench();
  // Oscillator -1 means no track, so the empty pad id is never looked at.
  expect(await pick(tone(512), -1, '')).toMatchObject({ ok: true, name: 'Tried.wav', frame: 512 });
  expect(store.project.samples).toEqual([]);
});

test('a project from a file sounds the same on an empty device', async () => {
  const one = bench();
  one.edit('setKitParam', { pad: one.track, name: 'osc1Type', value: 'pcm' });
  one.edit('createStep', { slot: one.slot, pad: one.track, step: 0, span: 4, velocity: 1 });
  await one.pick(tone());
  const here = await one.heard();
  // Two silent renders would also be equal, so this makes sure that there is something to compare.
  expect(loudest(here)).toBeGreaterThan(0.05);
  const file = new MemoryWriter();
  await one.documents.save({ kind: 'project' }, file);

  const other = bench();
  expect(await other.call('fileImport', 'project', '', other.open(file.bytes), '', false)).toMatchObject({ ok: true });
  expect(await other.heard()).toEqual(here);
});

test('a sound is drawn, cut and measured once it is in memory', async () => {
  const { actions, edit, pick, track } = bench();
  edit('setKitParam', { pad: track, name: 'osc1Type', value: 'pcm' });
  expect(await actions.samplePeaks(track, 0, 0, 22050, 10)).toBe('');
  expect(JSON.parse(await actions.sampleOnsets(track, 0))).toEqual({ ready: false });
  await pick(tone());
  const bytes = Buffer.from(await actions.samplePeaks(track, 0, 0, 22050, 10), 'base64');
  // The copy gives the bytes a buffer of their own; a Node `Buffer` may be a window into a larger
  // one, whose start is not that of the data.
  const frame = new Float32Array(new Uint8Array(bytes).buffer);
  // Two leading numbers and two for each of 10 columns make 22; the first repeats the number of
  // columns.
  expect([frame.length, frame[0]]).toEqual([22, 10]);
  expect(frame[1]).toBeCloseTo(0.8, 3);
  // The tone is sin(0.05 i), which crosses zero at π / 0.05 = 62.8, so 63 is the nearest frame
  // past it, well within 30 of 60.
  expect(await actions.sampleZeroCrossing(track, 0, 60, 30)).toBe(63);
  expect(JSON.parse(await actions.sampleOnsets(track, 0))).toEqual({ ready: true, onsets: [[0, 1]] });
  await expect(actions.samplePeaks(track, 0, 5, 5, 10)).rejects.toThrow();
  await expect(actions.samplePeaks(track, 4, 0, 5, 10)).rejects.toThrow();
});

test('a file is heard before it is picked, and whatever comes later takes its place', async () => {
  const { actions, descriptors, moves, play, store, track } = bench();
  const { project } = store;
  const start = async (file: Uint8Array<ArrayBuffer>, pad = '', osc = -1) =>
    JSON.parse(await actions.samplePreviewStart(descriptors.offerReader(bytesReader(file)), 'Tried.wav', pad, osc));

  const stopped = start(tone());
  actions.samplePreviewStop();
  expect(await stopped).toEqual({ ok: false, superseded: true });
  const first = start(tone());
  const second = start(tone());
  expect(await first).toEqual({ ok: false, superseded: true });
  // Every start uses up a token, even one that never sounds: 1 was stopped, 2 was overtaken, 3
  // plays.
  expect(await second).toEqual({ ok: true, token: 3 });
  expect(moves).toEqual(['loading 1', 'idle 0', 'loading 2', 'loading 3', 'playing 3']);
  expect(play(9600)).toBeCloseTo(0.8, 2);

  actions.samplePreviewStop();
  // The stop is given 200 frames to fade out before silence is expected.
  play(200);
  expect(play(200)).toBe(0);
  expect(await start(new Uint8Array(80))).toMatchObject({ ok: false, message: 'This is not a WAV or AIFF file.' });
  expect(await start(tone(256), track, 0)).toMatchObject({ ok: true });
  expect(play(9600)).toBeGreaterThan(0.5);
  expect(store.project).toBe(project);
  // Four seconds are far more than the half second of the file, so it ends by itself. Its token is
  // 5 because the unreadable file took 4.
  play(4 * 48_000);
  expect(moves.slice(-2)).toEqual(['playing 5', 'idle 0']);
});

test('a file that takes long to hear is let go at once when nobody waits for it', async () => {
  let rests = 0;
  const studio = new Studio(async () => {
    // The player's Stop arrives in the midst of the work.
    if (++rests === 3) studio.endHearing();
  }, tools);
  const long = Uint8Array.from(wavFile([new Float32Array(2 ** 20)], 256));
  await expect(studio.hearFile(new Blob([long]), 256)).rejects.toThrow();
  // No further rest was taken after the stop, so the work ended right there.
  expect(rests).toBe(3);
  expect(await studio.hearFile(new Blob([tone(256)]), 256)).toMatchObject({ table: { cycles: 86 } });
});

test('of a recording of hours only the beginning is loaded to be heard', async () => {
  const head = tone().slice(0, 44);
  // Byte 40 of the 44-byte header holds the length of the audio data, little-endian. It now claims
  // 2 ** 26 bytes, which the zeros below supply.
  new DataView(head.buffer).setUint32(40, 2 ** 26, true);
  const studio = new Studio(async () => {}, tools);
  const heard = await studio.hearFile(new Blob([head, new Uint8Array(2 ** 26)]), 0);
  expect(heard).toMatchObject({ sound: { frames: 2 ** 24 } });
});

test('a recording of silence is as whole as any other', async () => {
  const { pick, sounds } = bench();
  const { hash } = await pick(Uint8Array.from(wavFile([new Float32Array(22_050)])));
  expect(await sounds.whole(hash)).not.toBeNull();
});

test('the sample of an oscillator is heard alone as it is set, or from a place to its end', async () => {
  const { actions, edit, pick, play, track } = bench();
  expect(actions.sampleAuditionStart(track, 0)).toBe(0);
  // The gain of 0 shows that the audition ignores the oscillator's level: 0.8 is still heard
  // below.
  for (const [name, value] of Object.entries({ osc1Type: 'pcm', osc1Loop: 'loop', osc1Gain: 0 })) {
    edit('setKitParam', { pad: track, name, value });
  }
  await pick(tone());
  expect(actions.sampleAuditionStart(track, 0)).toBe(1);
  // Two seconds pass, four times the length of the sample, so only the loop can still be sounding.
  play(96_000);
  expect(play(9600)).toBeCloseTo(0.8, 2);
  actions.sampleAuditionStop();
  play(200);
  expect(play(200)).toBe(0);
  // From frame 11,025 a quarter second is left, 12,000 frames at 48000 Hz. The first 9600 are
  // loud, and after 4000 more it is over, although the loop is still set.
  expect(actions.sampleAuditionStartAt(track, 0, 11_025)).toBe(1);
  expect(play(9600)).toBeCloseTo(0.8, 2);
  play(4000);
  expect(play(200)).toBe(0);
});
