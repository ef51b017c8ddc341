/*
 * Drives a real `FileStore` with both of its sources scripted: granted folders answer through the
 * file-store plugin over a `ScriptedBridge`, packaged presets through a replaced `fetch`. `open`
 * installs both as globals and hands back the store with the records of what was asked, so a test
 * can check the answer and what was sent for it. The globals are taken away after each test, and
 * the dialogs are mocked throughout.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ScriptedBridge } from '../../tests/scripted_bridge';
import type { StoreEntry } from '../../vocabulary';
import { fileStorePlugin } from '../engine/file_store_plugin';
import * as dialogs from './browser_dialogs';
import { FileBrowser } from './file_browser';
import { BUILTIN_ROOT, FileStore, type Location } from './file_store';

vi.mock('./browser_dialogs');

/**
 * Equals what the store makes of the scripted root, so the picker test can compare a new grant
 * with it.
 */
const FOLDER: Location = { id: 'music', uri: 'music', label: 'Music', kind: 'saf', readOnly: false };
const bytes = new Uint8Array([1, 2, 3]);

/** A store over a scripted service, with the packaged files named. */
function open(script: Readonly<Record<string, unknown>> = {}, packaged: Readonly<Record<string, number>> = {}) {
  const bridge = new ScriptedBridge({ treeRoots: { ok: true, roots: [{ uri: 'music', label: 'Music' }] }, ...script });
  vi.stubGlobal('FileStorePlugin', fileStorePlugin(bridge.exec));
  const fetched = vi.fn(async (path: string) => {
    const manifest = Object.entries(packaged).map(([name, size]) => ({ name, size }));
    // A 404 says that a preset is missing; a rejected fetch or another error status would mean out
    // of reach instead.
    return path === 'presets/manifest.json' ? Response.json(manifest) : new Response(null, { status: 404 });
  });
  vi.stubGlobal('fetch', fetched);
  return { store: new FileStore(), bridge, fetched };
}
afterEach(() => vi.unstubAllGlobals());

const entry = (name: string, isDir = false): StoreEntry => ({ name, isDir, size: 0, modified: 0 });
const taken = {
  treeExists: { ok: true, exists: true },
  treeReadBytes: { ok: true, b64: 'AQID' },
  treeList: { ok: true, entries: [entry('Kick.wav'), entry('Kick (2).wav', true)] },
  treeWriteBytes: { ok: true },
};

// `Kick (2).wav` is a folder here, but folders take names too, so keeping both ends at `Kick
// (3).wav`. Two bytes differ from the stored content in length, which is enough to make the store
// ask.
test.each([
  ['the same bytes', bytes, 'cancel', { action: 'identical', name: 'Kick.wav' }, undefined],
  ['a replacement', new Uint8Array(2), 'replace', { action: 'replaced', name: 'Kick.wav' }, 'Kick.wav'],
  ['a second file', new Uint8Array(2), 'keepboth', { action: 'written', name: 'Kick (3).wav' }, 'Kick (3).wav'],
  ['nothing', new Uint8Array(2), 'cancel', { action: 'cancel' }, undefined],
] as const)('a save onto a taken name writes %s', async (_, content, wish, outcome, written) => {
  const { store, bridge } = open(taken);
  const asked = vi.fn(async () => wish);
  expect(await store.saveResolved(FOLDER, '', 'Kick.wav', content, asked, 'audio/wav')).toEqual({
    ok: true,
    ...outcome,
  });
  expect(asked).toHaveBeenCalledTimes(content === bytes ? 0 : 1);
  // After the action come the root's uri, the subfolder and the name, hence index 3; with no write
  // sent it is undefined.
  expect(bridge.sent.find(([action]) => action === 'treeWriteBytes')?.[3]).toBe(written);
});

test('a failure on the way to a save is the answer, and nothing is written', async () => {
  const full = { ok: false, code: 'IO', message: 'The card was removed.' };
  // The folder is listed only once the wish is `keepboth`, to find a free number, so this fails
  // after the question and before the write.
  const { store, bridge } = open({ ...taken, treeList: full });
  expect(await store.saveResolved(FOLDER, '', 'Kick.wav', new Uint8Array(1), async () => 'keepboth', '')).toEqual(full);
  expect(bridge.sent.map(([action]) => action)).not.toContain('treeWriteBytes');
});

test.each([
  ['no connection', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['a busy server', async () => new Response(null, { status: 503 })],
])('packaged files that cannot be fetched are out of reach, until they can: %s', async (_, answer) => {
  const { store, fetched } = open({}, { 'Voices/Lead.v': 5 });
  fetched.mockImplementation(answer);
  const outOfReach = { ok: false, code: 'IO', message: expect.stringContaining('Check the connection') };
  expect(await store.list(BUILTIN_ROOT, '')).toEqual(outOfReach);
  expect(await store.openRead(BUILTIN_ROOT, 'Voices', 'Lead.v')).toEqual(outOfReach);
  // A manifest that could not be fetched is not kept, so `exists` fetches again and finds the
  // file.
  fetched.mockResolvedValue(Response.json([{ name: 'Lead.v', size: 5 }]));
  expect(await store.exists(BUILTIN_ROOT, '', 'Lead.v')).toEqual({ ok: true, exists: true });
});

test('the packaged files read as folders, are fetched once, and take no write', async () => {
  const packaged = { 'Voices/Bass/Sub.v': 9, 'Voices/Lead.v': 5, 'Kits/House.k': 7 };
  const { store, fetched } = open({}, packaged);
  expect(await store.list(BUILTIN_ROOT, 'Voices')).toEqual({
    ok: true,
    entries: [entry('Bass', true), { ...entry('Lead.v'), size: 5 }],
  });
  expect(await store.list(BUILTIN_ROOT, 'Patterns')).toEqual({ ok: true, entries: [] });
  // Both listings are cut from one manifest, even that of a folder the package lacks, which is
  // empty and no failure.
  expect(fetched).toHaveBeenCalledTimes(1);
  expect(await store.exists(BUILTIN_ROOT, 'Voices', 'Bass')).toEqual({ ok: true, exists: false });
  expect(await store.openRead(BUILTIN_ROOT, 'Voices', 'No & such.v')).toMatchObject({ code: 'NOT_FOUND' });
  expect(fetched.mock.lastCall?.[0]).toBe('presets/Voices/No%20%26%20such.v');
  expect(await store.createFd(BUILTIN_ROOT, '', 'a', '')).toMatchObject({ code: 'READ_ONLY' });
});

test('a browser opens where its kind was last used, as far as that place still serves', async () => {
  const packaged = { 'Voices/Bass/Sub.v': 9 };
  const { store } = open({ treeList: { ok: true, entries: [entry('Deep', true)] } }, packaged);
  const roots = await store.listRoots();
  const place = async (location: string, folder: string, writable = false) => {
    const found = await FileBrowser._openingPlace(store, roots, { location, folder, scroll: 40 }, writable, 'Voices');
    return found && [found.root.id, found.path, found.scroll];
  };
  // The scroll of 40 survives only where the remembered folder itself opens. Preset folders
  // outside `Voices` or gone from the package fall back to `Voices`, while a writable browser and
  // an unknown location go to the top of the granted folder.
  expect(await place('builtin', 'Voices/Bass')).toEqual(['builtin', 'Voices/Bass', 40]);
  expect(await place('builtin', 'Kits/Bass')).toEqual(['builtin', 'Voices', 0]);
  expect(await place('builtin', 'Voices/Gone')).toEqual(['builtin', 'Voices', 0]);
  expect(await place('builtin', 'Voices/Bass', true)).toEqual(['music', '', 0]);
  expect(await place('music', 'Deep')).toEqual(['music', 'Deep', 40]);
  expect(await place('forgotten', 'Deep')).toEqual(['music', '', 0]);
});

test.each([
  [true, { ok: true, uri: 'music', label: 'Music' }, FOLDER, []],
  [true, { ok: false, code: 'CANCELLED', message: 'Left.' }, null, []],
  [true, { ok: false, code: 'IO', message: 'No card.' }, null, [{ title: 'Could not add location', msg: 'No card.' }]],
  [false, { ok: true, uri: 'music', label: 'Music' }, null, []],
])('two quick taps open one folder picker: willing %s, it answers %j', async (willing, picked, location, said) => {
  const { store, bridge } = open({ treePickRoot: picked });
  vi.mocked(dialogs.confirmGrant).mockResolvedValue(willing);
  // The mocked dialogs outlive a test, so calls from the row before would be counted here.
  vi.mocked(dialogs.alert).mockClear();
  expect(await Promise.all([store.addRoot(), store.addRoot()])).toEqual([location, location]);
  // A refusal in the app's own dialog ends the matter before the system's picker, so nothing is
  // sent.
  expect(bridge.sent).toHaveLength(willing ? 1 : 0);
  expect(vi.mocked(dialogs.alert).mock.calls.flat()).toEqual(said);
});
