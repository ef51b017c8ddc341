/*
 * Runs the app's save, export, load, New and quit flows against a scripted bridge, and checks
 * which calls reach it, in what order, and what the user is told. Before a test, a bare view is
 * made from the app's prototype, some of its methods are replaced by stubs, and both plugins get
 * one shared `exec`. A test then changes `answers` or `cancelAt`, runs a flow on `view`, and reads
 * `sent()`, `told` and `view.fileFolders`. Changes must be in place before the flow makes the call
 * they are meant for.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ScriptedBridge } from '../../tests/scripted_bridge';
import { audioEnginePlugin } from '../engine/audio_engine_plugin';
import { NativeAudioEngine } from '../engine/audio_native';
import { fileStorePlugin } from '../engine/file_store_plugin';
import type { Exec } from '../engine/platform';
import { PelmatraApp } from '../shell/app';
import { viewFields } from '../shell/fields';
import '../shell/app_dialogs';
import '../shell/app_shell';
import { FileBrowser } from './file_browser';
import type { Location } from './file_store';
import './app_export';
import './app_files';
import './app_open_with';
import './app_projects';
import './app_render';
import './app_voice_files';
import { underWay } from './under_way';

const RATE = 48000;
/**
 * 180 seconds at 48000 frames each are 8640000 frames. A tail answered with this length counts as
 * one that never falls silent.
 */
const LIMIT = 180 * RATE;
const FOLDER: Location = { id: 'music', uri: 'music', label: 'Music', kind: 'saf', readOnly: false };
/**
 * What the view remembers for a kind after a success: the `id` of FOLDER and the `sub` that the
 * stubbed save panel answers.
 */
const PLACE = { location: 'music', folder: 'Mine' };

let view: PelmatraApp;
let bridge: ScriptedBridge;
/** What the user is told, each title with its sentence. */
let told: string[];
/** The engine's and the store's answers by action. */
let answers: Record<string, unknown>;
/** The action on whose way the user taps Cancel. */
let cancelAt: string | null;

/** All that was asked for but the progress, in order. */
const sent = () => bridge.sent.map(([action]) => action).filter((action) => !/Progress|RenderedFrames/.test(action));

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run));
  const stored = { ok: true };
  answers = {
    treeCreateFd: { ok: true, fd: 4, staged: 'Song.tmp' },
    treeCommitFd: stored,
    treeDiscardFd: { ok: true, removed: true },
    fileExportSize: JSON.stringify({ ok: true, bytes: 9, lost: [] }),
    fileSave: JSON.stringify({ ok: true, bytes: 9, lost: [] }),
    projectSaveCommitted: JSON.stringify(stored),
    offlineSongLengthFrames: RATE,
    offlineMeasureTailFrames: 100,
    stemPlan: JSON.stringify([
      { pad: 'pad1', label: 'Kick' },
      { pad: 'pad2', label: 'Bass' },
    ]),
  };
  // For the calls that answer with a code, 0 means that it went well: where a test below sets
  // offlineRenderSpanToFd to 1, the flow reports "code 1".
  for (const action of `offlineInit offlineDestroy offlineLoadProjectFromStore offlineStartSong offlineStartSongStem
    offlineSetMasterBypass offlineSetFadeOut offlineCancelRender stemsRelease offlineInitFd offlineRenderSpanToFd
    offlineCloseFd offlineMeasureProgress offlineRenderedFrames offlineClippedSamples`.split(/\s+/)) {
    answers[action] = 0;
  }
  // Holds the same object that tests later change with Object.assign, so `answers` is altered in
  // place and not replaced.
  bridge = new ScriptedBridge(answers);
  cancelAt = null;
  // One object serves all progress displays of a test. A flow puts its own handler on
  // `cancelBtn.onclick`; until then a press does nothing.
  const progress = {
    overlay: { remove: () => {}, querySelectorAll: () => [] },
    msg: { textContent: '' },
    cancelBtn: { onclick: () => {}, disabled: false },
  };
  // The call goes to the bridge before Cancel is pressed, so the action named in `cancelAt` is
  // already in `sent()` when the cancelling begins.
  const exec: Exec = (success, error, service, action, args) => {
    bridge.exec(success, error, service, action, args);
    if (action === cancelAt) progress.cancelBtn.onclick();
  };
  // Engine and store share `exec`, which is what lets `sent()` show the calls of both in one
  // order.
  vi.stubGlobal('AudioEnginePlugin', audioEnginePlugin(exec));
  vi.stubGlobal('FileStorePlugin', fileStorePlugin(exec));

  told = [];
  // The constructor does not run, so the view has just the fields of viewFields() and what is set
  // here.
  view = Object.create(PelmatraApp.prototype);
  Object.assign(view, viewFields(), { engine: new NativeAudioEngine() });
  const neighbours: Record<string, unknown> = {
    projectName: 'Song',
    _savePrefs: () => {},
    _flushQueuedEdits: () => false,
    _reportLostSamples: () => {},
    _reportDroppedFields: () => {},
    _emitMissed: () => {},
    _underLoadVeil: (run: () => unknown) => run(),
    _showExportProgress: () => progress,
    // A call without a message is noted as "title: undefined", which the test of quitting relies
    // on.
    _openAlertDialog: (title: string, message: string) => told.push(`${title}: ${message}`),
  };
  // An own property hides what the prototype has under the name, even a getter, where plain
  // assignment would fail. `writable` lets a test assign another value later.
  for (const [name, value] of Object.entries(neighbours)) Object.defineProperty(view, name, { value, writable: true });
  const chosen = { name: 'Song', action: 'written', root: FOLDER, sub: 'Mine', scroll: 0 } as const;
  // No panel opens: each save or export gets this place at once, as if the user had chosen it.
  vi.spyOn(FileBrowser, 'openSave').mockResolvedValue(chosen);
});

// Fake timers are not undone here, so a test that turns them on also turns them off.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * The engine's file calls answer in JSON text, while the store answers with plain objects, as
 * `storeRefusal` is.
 */
const refusal = (error: string, message: string) => JSON.stringify({ ok: false, error, message });
const storeRefusal = { ok: false, code: 'IO', message: 'The card was removed.' };

// Each row gives the changed answers, the calls after fileExportSize, and what is said. A write
// that fails once the staged file exists ends in treeDiscardFd, but a refused commit is followed
// by no further call. The refusal "nothing" is told in the flow's own words, "failed" in the
// engine's.
test.each([
  [{}, 'treeCreateFd fileSave treeCommitFd projectSaveCommitted', []],
  [{ treeCreateFd: storeRefusal }, 'treeCreateFd', ['Save failed: The card was removed.']],
  [
    { fileSave: refusal('nothing', 'There is nothing left to save.') },
    'treeCreateFd fileSave treeDiscardFd',
    ['Save failed: The file could not be created.'],
  ],
  [
    { fileSave: refusal('failed', 'The storage is full.') },
    'treeCreateFd fileSave treeDiscardFd',
    ['Save failed: The storage is full.'],
  ],
  [{ treeCommitFd: storeRefusal }, 'treeCreateFd fileSave treeCommitFd', ['Save failed: The card was removed.']],
  [{ fileSave: new Error('bridge gone') }, 'treeCreateFd fileSave treeDiscardFd', ['a fault']],
])('a project is saved whole or not at all: %j', async (script, steps, said) => {
  Object.assign(answers, script);
  // A broken bridge makes the export reject instead of telling the user. The catch notes that as
  // "a fault" and leaves `saved` undefined, so it counts as not saved.
  const saved = await view._fsExport('project', 'Save Project', 'Song', null).catch(() => void told.push('a fault'));
  expect(sent()).toEqual(['fileExportSize', ...steps.split(' ')]);
  expect([told, Boolean(saved)]).toEqual([said, said.length === 0]);
  // The folder is remembered after a whole save alone; a failed one leaves `fileFolders` empty.
  expect(view.fileFolders).toEqual(saved ? { project: PLACE } : {});
});

/**
 * Used as `meanwhile`: the next time the engine is asked, it has no unsaved changes left.
 */
const isWritten = () => {
  answers.unsavedChanges = JSON.stringify({ changed: false });
};

// In the second row the changes are still there after the save, so the user is asked once more
// instead of losing them unasked.
test.each<[string, wish: 'save' | 'discard', meanwhile: () => void, questions: number]>([
  ['Save', 'save', isWritten, 1],
  ['Save, while one plays on,', 'save', () => {}, 2],
  ['Discard', 'discard', () => {}, 1],
])('%s before New lets go of nothing that nobody was asked about', async (_, first, meanwhile, questions) => {
  answers.unsavedChanges = JSON.stringify({ changed: true });
  const neighbours = { _saveState: async () => null, _snapMeta: () => ({ name: 'Song' }), _sendAllInHand: () => {} };
  for (const [name, value] of Object.entries(neighbours)) Object.defineProperty(view, name, { value });
  // The mock has already counted the call it is in, so the first call sees a length of 1 and gives
  // the row's wish. A second call answers "cancel".
  const asked = vi.fn(async () => {
    if (asked.mock.calls.length > 1) return 'cancel';
    meanwhile();
    return first;
  });
  Object.defineProperty(view, '_showUnsavedDialog', { value: asked });
  const begun = vi.fn();
  await view._confirmIfUnsaved(begun);
  // One question lets New begin: 2 - 1 = 1 call. Two questions end in "cancel": 2 - 2 = 0 calls.
  expect([asked.mock.calls.length, begun.mock.calls.length]).toEqual([questions, 2 - questions]);
});

test('New says that it waits for a file that is being written, and whoever plays on calls it off', async () => {
  vi.useFakeTimers();
  answers.unsavedChanges = JSON.stringify({ changed: false });
  Object.defineProperty(view, '_sendAllInHand', { value: () => {} });
  let callOff = () => {};
  // The dialog stays open until the test calls `callOff`, which answers with the dialog's own
  // `cancel` value.
  view._openDialog = ({ title, cancel }) => {
    told.push(String(title));
    return new Promise((answer) => {
      callOff = () => answer(cancel);
    });
  };
  let written = () => {};
  // Counts as a file being written until `written` is called, which keeps New waiting.
  void underWay(
    new Promise<void>((done) => {
      written = done;
    }),
  );
  const begun = vi.fn();
  const wish = view._confirmIfUnsaved(begun);
  // The async form also lets promises settle between timers, which the flow needs to get as far as
  // its dialog.
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  expect(told).toEqual(['Still saving']);
  callOff();
  await wish;
  // The write ends only after the wish was called off, so its end must not start New belatedly.
  // The second wish finds nothing under way and begins without a dialog.
  written();
  expect(begun).not.toHaveBeenCalled();
  await view._confirmIfUnsaved(begun);
  expect(begun).toHaveBeenCalledOnce();
});

// The voice goes onto pat1. With pat2 in view by then, the view has to meet the playing pattern
// once; with pat1 still in view, not at all.
test.each([
  ['has gone on under the menu', 'pat2', 1],
  ['plays on where it was', 'pat1', 0],
] as const)('a voice browser that closes gives the view back to music that %s', async (_, shown, follows) => {
  const _meetPlayingPattern = vi.fn();
  const neighbours = {
    _meetPlayingPattern,
    _showTrackIn: () => true,
    _viewedPos: () => 0,
    _padImportSession: () => {},
  };
  for (const [name, value] of Object.entries(neighbours)) Object.defineProperty(view, name, { value });
  Object.assign(view, { playing: true, _viewPattern: shown });
  await view._loadVoiceOnto('pat1', 'pad1');
  expect(_meetPlayingPattern).toHaveBeenCalledTimes(follows);
});

// A pattern that has gone is passed over in silence. The other two rows differ in title, and
// "unreadable" brings no message of its own.
test.each([
  [{ ok: false, gone: true }, []],
  [{ ok: false, error: 'corrupt', message: 'Damaged.' }, ['Could not open the file: Damaged.']],
  [{ ok: false, error: 'unreadable' }, ['Could not read that version: The data seems to be corrupt.']],
])('a load that did not land says why, unless its pattern has gone: %j', async (answer, said) => {
  answers.fileImport = JSON.stringify(answer);
  // The fallback sentence in the last row comes from this stub, so that row checks the title and
  // that no message was passed.
  view._alertFileError = async (title, out) => {
    told.push(`${title}: ${out?.message || 'The data seems to be corrupt.'}`);
  };
  expect(await view._importSource('kit', { fd: 3 }, 'pat1' as never)).toBeNull();
  expect(told).toEqual(said);
});

// `plays` is the answer to the dialog: true keeps the previous project, false starts anew. A save
// that went well asks nothing. A refused one is told in an alert and starts anew, though `plays`
// is true there.
test.each([
  [{ ok: true }, true, ['anew']],
  [{ ok: false, refused: false, detail: 'disk full' }, true, ['Could not keep the loaded project', 'stays']],
  [{ ok: false, refused: false, detail: 'disk full' }, false, ['Could not keep the loaded project', 'anew']],
  [
    { ok: false, refused: true, detail: 'no kits' },
    true,
    ['Could not keep the loaded project: It could not be saved (no kits), so the previous project stays.', 'anew'],
  ],
])('a loaded project is saved, or asked about, before the page starts anew: %j, %j', async (saved, plays, then) => {
  Object.assign(view, {
    _whyUnsaved: () => '',
    _setActiveView: () => {},
    _showReplacedProject: () => told.push('stays'),
  });
  // Notes the title alone, while the alert stub adds its message, so `told` shows which of the two
  // was opened.
  view._openDialog = async ({ title }) => {
    told.push(String(title));
    return plays as never;
  };
  view._saveState = async () => {
    told.push('saved');
    return saved as never;
  };
  view._reloadView = () => told.push('anew');
  await view._finishProjectImport();
  expect(told).toEqual(['saved', ...then]);
});

test('the app ends where the host can end it, and a tab that stays says so', () => {
  vi.useFakeTimers();
  const close = vi.fn();
  vi.stubGlobal('window', { close });
  view._quit();
  // The message is due 200 ms after closing was tried: at 199 nothing is told, and one more
  // millisecond brings it.
  vi.advanceTimersByTime(199);
  expect([close.mock.calls.length, told]).toEqual([1, []]);
  vi.advanceTimersByTime(1);
  expect(told).toEqual(['Please close this tab to quit: undefined']);

  const exitApp = vi.fn();
  // With a host that can end the app, exitApp is called and the count for `close` stays at 1 from
  // before.
  vi.stubGlobal('pelmatraHost', { exitApp });
  view._quit();
  expect([exitApp.mock.calls.length, close.mock.calls.length]).toEqual([1, 1]);
  vi.useRealTimers();
});

/**
 * The calls that make the engine ready to play the song offline. An export with a tail makes them
 * twice, once to measure and once to write, with offlineDestroy between.
 */
const ARM = 'offlineInit offlineLoadProjectFromStore offlineStartSong';
const MEASURE = `${ARM} offlineSongLengthFrames offlineMeasureTailFrames`;
const WRITE =
  'offlineSetFadeOut offlineInitFd offlineRenderSpanToFd offlineClippedSamples offlineCloseFd offlineDestroy';

// Rows without steps check only the ending. A cancel during measuring still arms the engine again
// and opens and closes the file, but skips offlineRenderSpanToFd. A cancel as late as
// offlineCloseFd still discards the file, and no cancel is told as a failure.
test.each([
  ['with its tail', {}, null, `${MEASURE} offlineDestroy ${ARM} ${WRITE} treeCommitFd`, []],
  ['of no length', { offlineSongLengthFrames: 0, offlineMeasureTailFrames: 0 }, null, null, ['Song is empty.']],
  ['that finds no room', { offlineRenderSpanToFd: 1 }, null, null, ['Render failed (code 1)']],
  ['whose end is not written', { offlineCloseFd: 1 }, null, null, ['Render failed (code 1)']],
  ['that cannot begin', { offlineInitFd: 2 }, null, null, ['FD init failed (code 2)']],
  [
    'cancelled while it is listened to',
    {},
    'offlineMeasureTailFrames',
    `${MEASURE} offlineCancelRender offlineDestroy ${ARM} offlineSetFadeOut offlineInitFd offlineClippedSamples offlineCloseFd offlineDestroy treeDiscardFd`,
    [],
  ],
  ['cancelled while it is written', { offlineRenderSpanToFd: 3 }, 'offlineRenderSpanToFd', null, []],
  ['cancelled after its last sample', {}, 'offlineCloseFd', null, []],
])('a song %s becomes a file or leaves none', async (_, script, cancel, steps, said) => {
  Object.assign(answers, script);
  cancelAt = cancel;
  await view._runOfflineExport({ sampleRate: RATE, bitDepth: '24' });
  if (steps) expect(sent()).toEqual(['treeCreateFd', ...steps.split(' ')]);
  const isWhole = sent().at(-1) === 'treeCommitFd';
  // The engine is let go before the file is committed or discarded, whatever the outcome.
  expect(sent().slice(-2)).toEqual(['offlineDestroy', isWhole ? 'treeCommitFd' : 'treeDiscardFd']);
  expect(told).toEqual(said.map((sentence) => `Song export failed: ${sentence}`));
  expect(view.fileFolders).toEqual(isWhole ? { export: PLACE } : {});
});

test.each([
  ['an export', () => view._runOfflineExport({ sampleRate: RATE, bitDepth: '24' })],
  ['stems', () => view._runStemsExport({ sampleRate: RATE, bitDepth: '24' })],
  ['a save', () => view._fsExport('kit', 'Save Kit', 'House', 'kit1')],
])('a file opened with the app, which may end the page, waits for %s under way', async (_, write) => {
  const files = globalThis.FileStorePlugin!;
  const create = files.treeCreateFd;
  let taken: Promise<void> | undefined;
  // The pending file is looked for just as the first file is created, in the midst of the write.
  // Stems create two files, and `??=` keeps the second from starting another look.
  files.treeCreateFd = (...place) => {
    taken ??= view._checkPendingOpen();
    return create(...place);
  };
  const count = (action: string) => sent().filter((one) => one === action).length;
  files.consumePendingOpen = async () => {
    // Files created less files committed: 0 for the stems means 2 - 2, so the look waited for the
    // whole run and not just for one file.
    told.push(`${count('treeCreateFd') - count('treeCommitFd')} files are not whole`);
    return { ok: true, file: null };
  };
  view._storeSeeded = true;
  await write();
  await taken;
  expect(told).toEqual(['0 files are not whole']);
});

// The user is told and the promise rejects as well, and the staged file is still discarded at the
// end.
test('an export that the engine fails is told, and a fault all the same', async () => {
  answers.offlineSongLengthFrames = new Error('No connection.');
  await expect(view._runOfflineExport({ sampleRate: RATE, bitDepth: '16' })).rejects.toThrow('No connection.');
  expect([told, sent().at(-1)]).toEqual([['Export failed: No connection.'], 'treeDiscardFd']);
});

// Without a tail there is nothing to measure, so the engine is armed once and
// offlineMeasureTailFrames is absent.
test('a loop is not listened to, and ends on its last beat', async () => {
  await view._runOfflineExport({ sampleRate: RATE, bitDepth: 'float', addTail: false, bypassMaster: true });
  expect(sent().slice(1)).toEqual(
    `${ARM} offlineSetMasterBypass offlineSongLengthFrames ${WRITE} treeCommitFd`.split(' '),
  );
  // 4 is the `fd` that treeCreateFd answered. Song length and sample rate are both 48000 here,
  // with no tail added, and "float" is passed as 32.
  expect(bridge.sent).toContainEqual(['offlineInitFd', 4, RATE, RATE, 32]);
});

test('stems that ring for ever are faded out and told once; one that finds no room ends the run', async () => {
  answers.offlineMeasureTailFrames = LIMIT;
  await view._runStemsExport({ sampleRate: RATE, bitDepth: '16' });
  expect(bridge.sent.filter(([action]) => action === 'treeCreateFd').map((args) => args.slice(1, 4))).toEqual([
    ['music', 'Mine/Song', 'Kick.wav'],
    ['music', 'Mine/Song', 'Bass.wav'],
  ]);
  // Song and tail make 48000 + 8640000 = 8688000 frames; the fade takes two seconds, 96000 frames.
  expect(bridge.sent).toContainEqual(['offlineSetFadeOut', RATE + LIMIT, 2 * RATE]);
  expect(told).toEqual([expect.stringMatching(/^Tails cut at 3 minutes: 2 of the stems never fell silent within 3 m/)]);
  expect([view.fileFolders, sent().at(-1)]).toEqual([{ export: PLACE }, 'stemsRelease']);

  // Empties the list of sent calls, so that the count below covers the second run alone.
  bridge.take();
  told.length = 0;
  answers.offlineRenderSpanToFd = 1;
  await view._runStemsExport({ sampleRate: RATE, bitDepth: '16' });
  expect(told).toEqual(['Stems export failed: Render failed (code 1)']);
  // The first stem fails, and no file is created for the second.
  expect(sent().filter((action) => action === 'treeCreateFd')).toHaveLength(1);
});

test('stems cancelled on the way keep those that are whole, and say how many before all else', async () => {
  answers.offlineMeasureTailFrames = LIMIT;
  const create = globalThis.FileStorePlugin!.treeCreateFd;
  globalThis.FileStorePlugin!.treeCreateFd = (...place) => {
    // Set when the second stem's file is created, so the cancel strikes its render and the first
    // stem is already whole.
    if (place[2] === 'Bass.wav') cancelAt = 'offlineRenderSpanToFd';
    return create(...place);
  };
  await view._runStemsExport({ sampleRate: RATE, bitDepth: '16' });
  // What is opened last lies on top.
  expect(told).toEqual([
    expect.stringMatching('^Tail cut at 3 minutes:'),
    'Stems export cancelled: 1 of 2 stems were written to “Song”. The one being rendered was removed.',
  ]);
  // One stem was kept, yet a cancelled run does not change the remembered folder.
  expect(view.fileFolders).toEqual({});
});
