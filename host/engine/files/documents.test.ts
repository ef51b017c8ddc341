/*
 * Writes projects, kits, patterns and voices to bytes in memory and opens them on simulated
 * devices, then looks at the answer, the store and the stored sounds. Most files are made on a
 * filled device and read on another, so that what arrives there must have come through the bytes.
 * A change puts a new project object into the store, which is why toBe on the project is enough to
 * show that nothing was touched. Some tests start a call and change the store before they await
 * it; there the order of the lines is what is tested.
 */
import { describe, expect, it } from 'vitest';
import { device, filled } from '../../../tests/fixtures/device';
import { FILE_SCHEMA_VERSION } from '../../../vocabulary';
import { writeDocument } from './container';
import { MemoryWriter } from './memory';

const KINDS = ['project', 'kit', 'pattern', 'voice'];

describe('a file', () => {
  it.each(KINDS)('of a %s is as long as it was said to be, and brings its sound to another device', async (kind) => {
    const { documents, targets, file, hash, audio } = await filled();
    const bytes = await file(kind);
    // The size is asked for before anything is opened, and must agree to the byte with what the
    // writer then puts out, sounds and block heads included.
    expect(await documents.size(targets[kind])).toMatchObject({ ok: true, bytes: bytes.length });
    const { call, open, sounds } = device();
    expect(await call('fileOpen', open(bytes), `Folder/My ${kind}.v2.pelmatra-${kind}`)).toMatchObject({
      ok: true,
      kind,
      dropped: [],
      lost: [],
    });
    const stored = await sounds.audio(hash);
    expect(stored && new Uint8Array(await stored.arrayBuffer())).toEqual(audio);
  });

  // The whole sound is 1000 frames of 2 channels at 2 bytes, 4000 bytes in all. The first case
  // leaves 90 of them, which its length gives away; the second has the full length, so only its
  // content can tell that it is spoilt.
  it.each<[string, (audio: Uint8Array<ArrayBuffer>) => Uint8Array<ArrayBuffer>]>([
    ['a part', (audio) => audio.slice(0, 90)],
    ['nothing but zeros, as a power cut leaves them,', (audio) => audio.map(() => 0)],
  ])('mends a sound of which the device has only %s', async (_what, left) => {
    const { file, hash, audio } = await filled();
    const { call, open, sounds } = device();
    const shape = { rate: 44100, channels: 2, frames: 1000, format: 'int16' } as const;
    // The entry stands under the right hash with the right shape, so a mere look whether the hash
    // is known would take the sound as present and leave the spoilt bytes in place.
    await sounds.keep({ ...shape, hash, at: 1 }, new Blob([left(audio)]));
    expect(await call('fileOpen', open(await file('voice')), 'Kick')).toMatchObject({ ok: true, lost: [] });
    const mended = await sounds.audio(hash);
    expect(mended && new Uint8Array(await mended.arrayBuffer())).toEqual(audio);
  });

  // The other device has an unsaved change, so the opened project is held back until
  // fileOpenHeld(true) lets it in. Until then the generation in the meta snapshot must stay as it
  // was. Once let in, the project counts as saved, and a second fileOpenHeld finds nothing,
  // because a held file is given out only once.
  it('of a project gives back the same document, whatever it is called, and no question about changes', async () => {
    const { store, file } = await filled();
    const other = device();
    other.edit('setProjectName', { name: 'Changed' });
    const bytes = await file('project');
    const { gen } = JSON.parse(other.store.snapshot('meta'));
    const opened = await other.call('fileOpen', other.open(bytes), 'Morning.pelmatra-project');
    expect(opened).toEqual({ ok: true, kind: 'project', held: true });
    expect(JSON.parse(other.store.snapshot('meta')).gen).toBe(gen);
    expect(await other.call('fileOpenHeld', true)).toMatchObject({ ok: true, kind: 'project', kitId: null });
    expect(other.store.saveProject()).toBe(store.saveProject());
    expect(other.store.unsavedChanges()).toBe(false);
    expect(await other.call('fileOpenHeld', true)).toMatchObject({ ok: false, error: 'nothing' });
  });

  it.each([
    ['kit', 'Env'],
    ['voice', 'Env'],
    ['pattern', 'StepMod'],
  ])(
    'of a %s leaves a modulator that was aimed at a removed one without an aim, whatever is added later',
    async (kind, mod) => {
      // Two modulators are added and the first, number 1, is removed again while the LFO still
      // aims at env:1:depth. For a pattern all of this lies on a step's own voice, for a kit or a
      // voice on the track.
      const here = await filled();
      const { slot, kick } = here;
      const onStep = mod === 'StepMod';
      const owner = { pad: kick, ...(onStep && { slot, step: 0 }) };
      const def = { target: 'osc1Octave', ...(onStep && { kind: 'env' }) };
      const lfo = { target: 'env:1:depth', type: 'retrigger', ...(onStep && { kind: 'lfo' }) };
      here.edit('createStep', { slot, pad: kick, step: 0, span: 1, velocity: 1 });
      here.edit(`add${mod}`, { ...owner, def });
      here.edit(`add${mod}`, { ...owner, def: { ...def, target: 'osc1Fine' } });
      here.edit(onStep ? 'addStepMod' : 'addLfo', { ...owner, def: lfo });
      here.edit(`remove${mod}`, { ...owner, mod: ['env', 1] });

      const there = device();
      const { pattern } = await there.call('fileOpen', there.open(await here.file(kind)), 'Elsewhere');
      const { kitId } = there.store.project.patterns.find(({ id }) => id === pattern)!;
      const [pad] = there.store.project.kits[kitId].order;
      const place = { pad, ...(onStep && { slot: pattern, step: 0 }) };
      there.edit(`add${mod}`, { ...place, def: { ...def, target: 'osc1Octave' } });
      // A third device loads the saved project before the last two modulators are added, so
      // whatever keeps old numbers from being given out again has to survive both the file and a
      // save.
      const { store, edit } = device();
      store.loadProject(there.store.saveProject());
      for (const target of ['osc2Octave', 'osc3Octave']) edit(`add${mod}`, { ...place, def: { ...def, target } });
      const own = store.project.cells[pattern as 'pat1'][pad]?.[0]?.voiceOverride?.voice;
      const { envs = [], lfos = [] } = (onStep ? own : store.project.kits[kitId].pads[pad]) ?? {};
      const numbers = envs.map(({ id }) => id);
      // One modulator is left from the first device, one is added on the second and two on the
      // third: four, and a number given twice would make the set smaller. The LFO keeps an aim of
      // the same form, but its number must belong to none of them; if numbering began again at 1,
      // a new envelope would suddenly be modulated.
      expect([new Set(numbers).size, lfos.length]).toEqual([4, 1]);
      expect(lfos[0].target).toMatch(/^env:\d+:depth$/);
      expect(numbers).not.toContain(Number(lfos[0].target.split(':')[1]));
    },
  );

  // The calls are started without await, so that the change falls between the beginning of the
  // read and its end. A project that comes too late is held instead of installed, while a kit or a
  // voice is turned away, as the place it was meant for went with the old project.
  it('replaces nothing that came while it was read, and lands in no other project than it was meant for', async () => {
    const { file, call, open, store, edit, slot, kick } = await filled();
    const [project, kit, voice] = [await file('project'), await file('kit'), await file('voice')];
    const load = () => call('fileImport', 'project', '', open(project), '', false);
    /** As another tab's project does. */
    const arrive = () => store.install(store, { kind: 'load' }, null);
    expect(await load()).toMatchObject({ ok: true, kitId: null });
    for (const change of [() => edit('setProjectName', { name: 'Changed' }), arrive]) {
      // The change must come before the await: a load that begins after it may replace the
      // project, as the last line of the loop shows.
      const loaded = load();
      change();
      expect(await loaded).toEqual({ ok: true, kind: 'project', held: true });
      // The held project is dropped here, so that the next round starts with none waiting.
      expect(await call('fileOpenHeld', false)).toEqual({ ok: true, dropped: true });
      // What was there before may go.
      expect(await load()).toMatchObject({ ok: true, kitId: null });
    }
    const late = [call('fileImport', 'kit', slot, open(kit), '', false), call('previewVoice', kick, open(voice), '')];
    arrive();
    // Taken after the other project has arrived and before the late calls are awaited, so that
    // toBe proves that neither of them wrote into it.
    const there = store.project;
    expect(await Promise.all(late)).toMatchObject([
      { ok: false, gone: true },
      { ok: false, error: 'gone' },
    ]);
    expect(store.project).toBe(there);
  });

  // The writing itself succeeds in both cases, since it is about the project that was there when
  // it began. The commit that follows must answer false, or the project that has come since would
  // pass for the saved one.
  it.each(['while it is written', 'before it has its name'])(
    'leaves alone a project that has come %s',
    async (when) => {
      const { store, call, descriptors } = await filled();
      const saved = call('fileSave', 'project', '', descriptors.offerWriter(new MemoryWriter()));
      if (when === 'before it has its name') await saved;
      store.loadProject('null');
      expect(await saved).toMatchObject({ ok: true });
      expect(store.projectSaveCommitted()).toBe(false);
      expect([store.project.info.name, store.unsavedChanges()]).toEqual(['', false]);
    },
  );

  // Without its kit the pattern goes into the slot and leaves the slot's own kit empty; with it,
  // the slot is pointed at the kit that was brought along. Importing the same kit again answers
  // with the id of the one that is there already.
  it('lands in a pattern with its kit or without, as one entry each', async () => {
    const { file } = await filled();
    const [kit, pattern] = [await file('kit'), await file('pattern')];
    const { store, call, open } = device();
    const [{ id: slot, kitId }] = store.project.patterns;
    expect(await call('fileImport', 'pattern', slot, open(pattern), '', false)).toMatchObject({
      ok: true,
      kitId: null,
    });
    expect(store.project.kits[kitId].order).toHaveLength(0);
    const brought = await call('fileImport', 'pattern', slot, open(pattern), '', true);
    expect(store.project.patterns[0]).toMatchObject({ name: 'Intro', kitId: brought.kitId });
    expect(Object.keys(store.project.cells[slot])).toHaveLength(1);
    // The same kit once more is no second kit.
    expect(await call('fileImport', 'kit', slot, open(kit), '', false)).toMatchObject({ kitId: brought.kitId });
    // Three undos have to be enough for three imports; one that took several entries could leave
    // the second kit in the index.
    for (let entries = 0; entries < 3; entries++) store.undo();
    expect(store.project.kitIndex).toHaveLength(1);
    // A well-formed id such as pat99 may name something that is gone, which is an ordinary answer.
    // A question mark is no id at all, and a pattern's id is none for a track, so those two are
    // misuse, the line that idOf draws.
    expect(await call('fileImport', 'kit', 'pat99', open(kit), '', false)).toEqual({ ok: false, gone: true });
    for (const [kind, id] of [
      ['kit', '?'],
      ['voice', slot],
    ]) {
      expect(await call('fileImport', kind, id, open(kit), '', false)).toEqual({ misuse: expect.any(String) });
    }
  });

  it('that cannot be written says why, and names sounds that stay behind', async () => {
    const { call, descriptors, sounds, hash, kick, kitId } = await filled();
    const full = new MemoryWriter();
    // The browser's share, and the whole disk.
    for (const [name, words] of [
      ['QuotaExceededError', 'x'],
      ['UnknownError', 'IO error: /000003.log: FILE_ERROR_NO_SPACE (8)'],
    ]) {
      // The second error tells only in its message that the disk is full, its name says nothing of
      // it; both must end in the same sentence. A new token is offered in each round, because
      // taking one removes it.
      full.write = async () => Promise.reject(Object.assign(new Error(words), { name }));
      expect(await call('fileSave', 'kit', kitId, descriptors.offerWriter(full))).toEqual({
        ok: false,
        error: 'failed',
        message: 'The file could not be written: the storage is full.',
      });
    }
    expect(await call('fileExportSize', 'voice', 'pad99')).toMatchObject({ ok: false, error: 'nothing' });
    // A kind that does not exist is a mistake of the caller, so the call rejects, whereas the
    // track that is gone above gets an answer.
    await expect(call('fileSave', 'song', '', descriptors.offerWriter(full))).rejects.toThrow('no kind of file');
    // A sound without its audio does not stop the export: the answer stays ok and names the sound
    // under lost.
    await sounds.remove([hash]);
    const lost = [{ hash, name: 'Clap <b>👏</b>.wav', error: 'missing', message: 'Its audio is not on this device.' }];
    expect(await call('fileExportSize', 'voice', kick)).toMatchObject({ ok: true, lost });
  });
});

describe('a file that is not what it should be', () => {
  const put = (at: number, value: number) => (bytes: Uint8Array) => bytes.with(at, value);
  // The offsets follow the layout in the container. Bytes 0 to 3 are the magic and the letter of
  // the kind, 4 and 5 the version with its low byte first. The document's block head begins at 6,
  // with its length in 10 to 13, and the text at 18. So 0xff at 13 claims over four thousand
  // million bytes, beyond DOCUMENT_MAX, and is refused unread. Cutting at 400 leaves 382 bytes of
  // text, fewer than promised, and a changed byte at 400 no longer fits the check sum.
  it.each<[string, (bytes: Uint8Array) => Uint8Array, string, string]>([
    ['empty', (bytes) => bytes.slice(0, 0), 'corrupt', 'This file is empty.'],
    ['of another program', put(0, 0x52), 'corrupt', 'This is not a Pelmatra file.'],
    ['of another kind', put(3, 0x4a), 'corrupt', 'This file holds a project, not a kit.'],
    ['newer', put(4, FILE_SCHEMA_VERSION + 1), 'tooNew', 'This file was made by a newer version of the app.'],
    ['cut in its document', (bytes) => bytes.slice(0, 400), 'corrupt', 'This file is damaged and cannot be opened.'],
    ['flipped in its document', put(400, 0), 'corrupt', 'This file is damaged and cannot be opened.'],
    ['full of promises', put(13, 0xff), 'corrupt', 'This file is damaged and cannot be opened.'],
  ])('%s: one sentence, and nothing has changed', async (_what, spoilt, error, message) => {
    const bytes = await (await filled()).file('kit');
    const { store, sounds, call, open } = device();
    const { project, generation } = store;
    const answer = await call(
      'fileImport',
      'kit',
      project.patterns[0].id,
      open(Uint8Array.from(spoilt(bytes))),
      '',
      false,
    );
    expect(answer).toEqual({ ok: false, error, message: expect.stringContaining(message) });
    expect([store.project, store.generation]).toEqual([project, generation]);
    // Most of these files still carry an intact sound; it must not be stored when the document is
    // refused.
    expect(await sounds.entries()).toEqual([]);
  });

  // writeDocument gives these texts a proper header and check sum, so only a look at the content
  // can refuse them. The store itself makes an empty project of null, which in a file would
  // silently replace the user's work.
  it.each(['{}', 'null', '{"kits":[],"name":"Lost"}'])('with %s for a document is no empty project', async (text) => {
    const out = new MemoryWriter();
    await writeDocument(out, 'project', text);
    const { store, call, open } = device();
    const { project } = store;
    expect(await call('fileImport', 'project', '', open(out.bytes), '', false)).toMatchObject({
      ok: false,
      message: 'This file is damaged and cannot be opened.',
    });
    expect(store.project).toBe(project);
  });

  const many = (count: number, one: object = {}) => Array.from({ length: count }, () => one);
  /** A kit whose tracks play one recording, each as cycles of another length. */
  const tables = (count: number, shortest: number) => {
    const pads = Array.from({ length: count }, (_, at) => ({
      params: { osc1Type: 'wavetable', osc1Sample: 'tone', osc1Frame: shortest + at },
    }));
    return { kits: [{ pads }], samples: [{ hash: 'tone' }] };
  };
  // The limits are on what a document grows into, not on its length. 2500 tracks by 2500 patterns
  // make 6,250,000 places and are refused, while 100 by 1000 make 100,000 and open. The wavetables
  // differ in cycle length, 1025 to 1280 in the refused case and 2048 to 2175 in the one that
  // opens, so no two tracks ask for the same one. The last two rows keep the limits from being
  // drawn too tight.
  it.each<[string, object, boolean]>([
    [
      'a kit and patterns whose product fills all memory',
      { kits: [{ pads: many(2500) }], songPatterns: many(2500) },
      false,
    ],
    ['more patterns than a list can show', { kits: [{ pads: many(1) }], songPatterns: many(300_000) }, false],
    ['more tracks than a grid can show', { kits: [{ pads: many(32_767) }] }, false],
    ['gigabytes of wavetables', tables(256, 1025), false],
    ['a hundred tracks in a thousand patterns', { kits: [{ pads: many(100) }], songPatterns: many(1000) }, true],
    ['two long wavetables for each of sixty-four tracks', tables(128, 2048), true],
  ])('is refused before it harms, and only then: %s', async (_what, document, opens) => {
    const out = new MemoryWriter();
    await writeDocument(out, 'project', JSON.stringify(document));
    const { store, sounds, call, open } = device();
    const shape = { rate: 48000, channels: 1, frames: 2 ** 20, format: 'int16' } as const;
    // The file holds a document and no sound, so the recording has to be on the device already: 2
    // ** 20 frames of one channel at 2 bytes, which makes 2 ** 21.
    await sounds.keep({ ...shape, hash: 'tone', at: 1 }, new Blob([new Uint8Array(2 ** 21).fill(1)]));
    const { project } = store;
    const answer = await call('fileImport', 'project', '', open(out.bytes), '', false);
    const refused = { ok: false, message: 'This file asks for more than the app can carry.' };
    expect(answer).toMatchObject(opens ? { ok: true, lost: [] } : refused);
    expect(store.project === project).toBe(!opens);
  });

  it('is not written in the first place', async () => {
    const { store, sounds, documents } = device();
    const shape = { rate: 48000, channels: 1, frames: 2 ** 20, format: 'int16' } as const;
    await sounds.keep({ ...shape, hash: 'tone', at: 1 }, new Blob([new Uint8Array(2 ** 21).fill(1)]));
    // loadProject takes the very document that is refused when it comes from a file. Saving must
    // therefore refuse it too, or the user would be left with a file that cannot be opened again.
    store.loadProject(JSON.stringify(tables(256, 1025)));
    const out = new MemoryWriter();
    expect(await documents.save({ kind: 'project' }, out)).toMatchObject({
      ok: false,
      message: 'The file could not be written: its wavetables are more than the app can carry.',
    });
    // The refusal has to come before the first write, not halfway through the file.
    expect(out.bytes.length).toBe(0);
  });

  it('in its audio alone: the rest is there, the sound is named, and no other takes its hash', async () => {
    const bytes = await (await filled()).file('voice');
    const { sounds, call, open } = device();
    // The ninth byte from the end lies in the audio, behind the line that describes the sound. So
    // the name can still be read, while the changed byte breaks the check sum and the cut file is
    // shorter than its block promises.
    const spoilt = bytes.with(bytes.length - 9, 1);
    for (const file of [spoilt, bytes.slice(0, -9)]) {
      const answer = await call('fileOpen', open(Uint8Array.from(file)), 'Kick');
      expect(answer).toMatchObject({ ok: true, lost: [{ name: 'Clap <b>👏</b>.wav', error: expect.any(String) }] });
    }
    // Spoilt audio kept under this hash would later be taken for the real sound.
    expect(await sounds.entries()).toEqual([]);
  });
});

describe('a voice from a file', () => {
  it('sounds on the track until it is put back, or stays as one entry', async () => {
    const { store, file, call, actions, open, keys, kick } = await filled();
    const voice = await file('voice');
    const before = store.project;
    expect(await call('previewVoice', keys, open(voice), '')).toEqual({ ok: true, dropped: [], lost: [] });
    // A function, because each change brings a new project object; pads taken once would go on
    // showing the old state.
    const pads = () => store.project.kits[store.project.kitIndex[0].id].pads;
    expect(pads()[keys]).toMatchObject({ name: 'Keys', params: { gain: 0.3, padCompSidechain: '' } });
    // While the preview sounds, project shows the new voice and settled still the state before it.
    expect(store.settled).toBe(before);
    // 90 bytes end inside the document, so this pick fails, and the voice picked before it goes on
    // sounding.
    expect(await call('previewVoice', keys, open(voice.slice(0, 90)), '')).toMatchObject({ ok: false });
    expect(pads()[keys].params.gain).toBe(0.3);
    await actions.endPreview(false);
    expect(store.project).toBe(before);
    await call('previewVoice', keys, open(voice), '');
    // Keeping the preview makes one entry of it, so a single undo leads back to the very object
    // from before.
    await actions.endPreview(true);
    store.undo();
    expect(store.project).toBe(before);
    expect(await call('previewVoice', 'pad99', open(voice), '')).toMatchObject({
      ok: false,
      message: expect.any(String),
    });
    expect(pads()[kick]).toBeDefined();
  });

  it('makes a track that the next pick replaces', async () => {
    const { store, file, call, actions, open, kitId } = await filled();
    const voice = await file('voice');
    const picked = await call('previewVoiceIntoNewTrack', kitId, 'One', open(voice), '');
    const again = await call('previewVoiceIntoNewTrack', kitId, 'Two', open(voice), '');
    expect(again.pad).not.toBe(picked.pad);
    const { order, pads } = store.project.kits[kitId];
    // The kit had two tracks. The second pick takes the place of the first one's track, under a
    // new id, so there are three and not four; ending the preview without keeping it leaves two.
    expect(order).toHaveLength(3);
    expect(pads[again.pad as 'pad1']).toMatchObject({
      name: 'Two',
      voiceName: 'Two',
      params: { gain: 0.3, defaultNote: 'c4' },
    });
    await actions.endPreview(false);
    expect(store.project.kits[kitId].order).toHaveLength(2);
  });

  it('becomes a step’s own sound, with a channel of its own only where there was none', async () => {
    const { store, file, call, actions, open, slot, keys } = await filled();
    const voice = await file('voice');
    // Reads the store anew at each call, for the same reason as pads above, and gives undefined
    // for a step that has no sound of its own.
    const override = (step: number) => store.project.cells[slot][keys][step]?.voiceOverride;
    expect(await call('previewProgramIntoStep', slot, keys, 1, open(voice), '')).toMatchObject({ ok: true });
    expect(override(1)).toMatchObject({ enabled: true, channelLevel: true, voice: { params: { gain: 0.3 } } });
    await actions.endPreview(false);
    // Step 1 had no sound of its own, so putting it back must remove the override altogether and
    // not merely switch it off.
    expect(override(1)).toBeUndefined();
    await call('previewProgramIntoStep', slot, keys, 3, open(voice), '');
    expect(override(3)).toMatchObject({ enabled: true, voice: { params: { gain: 0.3 } } });
    // On step 3 the property has to be absent; a channelLevel of false would fail here as well.
    expect(override(3)).not.toHaveProperty('channelLevel');
    expect(await call('previewProgramIntoStep', slot, keys, 99, open(voice), '')).toMatchObject({ ok: false });
  });
});
