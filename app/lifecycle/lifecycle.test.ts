/*
 * Exercises how a view saves, loads, takes over projects from older installs, holds a screen lock
 * and records failures, with scripted answers in place of the engine. Before each test a bare view
 * gets a real NativeAudioEngine, whose calls end in a ScriptedBridge that answers by action name
 * and keeps what was sent. A test changes an answer or a stored text, calls the view's methods and
 * moves a faked clock. It then compares the sent actions, the storage, and the names and dialog
 * titles that the stubs noted. Timers fire only while a test waits, so where the waits stand is
 * part of what is checked.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ScriptedBridge } from '../../tests/scripted_bridge';
import type { TrackId } from '../../vocabulary';
import { audioEnginePlugin } from '../engine/audio_engine_plugin';
import { NativeAudioEngine } from '../engine/audio_native';
import { PelmatraApp } from '../shell/app';
import { viewFields } from '../shell/fields';
import { storeFields } from '../store/fields';
import { PELMATRA_DEFAULT_PROJECT } from './default_project.gen';
import './app_audio';
import './app_persistence';
import './app_reports';

let view: PelmatraApp;
let bridge: ScriptedBridge;
let storage: Map<string, string>;
/** What the neighbours were asked for, in order. */
let asked: string[];
let dialogs: string[];

/** The engine's answers, which a test may change while it runs. */
let answers: Record<string, unknown>;
const saved = { ok: true };
/**
 * `more` is spread last, so a test can override the defaults, which describe a file with nothing
 * recovered and nothing dropped.
 */
const file = (source: string, more = {}) => JSON.stringify({ ok: true, source, recovered: 0, dropped: [], ...more });

const actions = (...names: string[]) => bridge.sent.filter(([action]) => names.includes(action));
/**
 * The flag that follows the action's name: [false] stands for one save without verifying, [] for
 * no save at all.
 */
const saves = () => actions('persistSave').map(([, verify]) => verify);
/**
 * The async form lets promise callbacks run as well, so even wait(0) brings in an engine answer
 * that is already due.
 */
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  for (const level of ['error', 'warn', 'info'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  storage = new Map();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => storage.set(key, text),
    removeItem: (key: string) => storage.delete(key),
  });
  vi.stubGlobal('document', { getElementById: () => null });
  // Frames run on the faked setTimeout, so they too come only when a test waits.
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run, 16));

  answers = {
    persistSave: JSON.stringify(saved),
    persistVerify: file('current'),
    persistLoad: file('absent'),
    loadProject: JSON.stringify(saved),
    lastExitReason: null,
    pendingIncident: '',
  };
  bridge = new ScriptedBridge(answers);
  vi.stubGlobal('AudioEnginePlugin', audioEnginePlugin(bridge.exec));

  asked = [];
  dialogs = [];
  // The constructor is not run. State comes from the two field makers below, and methods are
  // reached through the prototype.
  view = Object.create(PelmatraApp.prototype);
  Object.assign(view, viewFields(), storeFields(), { engine: new NativeAudioEngine() });
  const neighbours: Record<string, unknown> = {
    _flushQueuedEdits: () => false,
    _openAlertDialog: (title: string) => dialogs.push(title),
    _refreshFromStore: (done?: () => void) => done?.(),
    _adoptSlotFromMeta: () => false,
    _scheduleStepsAreaRender: () => {},
    _trackIdAt: () => 'pad1',
    _selectPad: (track: string) => asked.push(`select ${track}`),
  };
  for (const name of `_scheduleStoreViewRefresh _applyShortEdgeMargin _applyKbFullWidth _applySignKey _syncKbHoldToEngine
    _syncNoteVelocityToEngine _registerStoreChangeListener _registerRemoteTransportListener _checkPendingOpen
    _askForPins _reportFellBackToPrev _reportRecovered _reportDroppedFields`.split(/\s+/)) {
    neighbours[name] = () => asked.push(name);
  }
  // As own properties these hide the prototype's methods for this one view and leave the class as
  // it is for the next test.
  for (const [name, value] of Object.entries(neighbours)) Object.defineProperty(view, name, { value, writable: true });
  Object.defineProperty(view, 'selectedPad', { value: -1 });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('changes that follow each other are saved once, after the last one, and never before the project is in', async () => {
  // Before _storeSeeded is set a request is dropped, not put off: it leaves no save, no
  // preferences and no pending mark behind.
  view._scheduleSave();
  await wait(500);
  expect([saves(), storage.size, view._pendingSave]).toEqual([[], 0, false]);

  view._storeSeeded = true;
  for (let i = 0; i < 10; i++) {
    view._scheduleSave();
    await wait(100);
  }
  // The first request is 1000 ms old by now, the last only 100 ms. A new request starts the wait
  // again, and the 400 ms below complete 500 ms after the last one.
  expect(saves()).toEqual([]);
  await wait(400);
  expect(saves()).toEqual([false]);
  expect(storage.has('pelmatra_prefs')).toBe(true);
});

test('a save that falls due during an audition is made when the audition ends', async () => {
  view._storeSeeded = true;
  view._scheduleSave();
  view._previewPad = 'pad3' as TrackId;
  view._scheduleSave();
  // Ten times the wait that is enough for an ordinary save, so one that was merely late would show
  // here.
  await wait(5000);
  expect(saves()).toEqual([]);
  view._cancelPreviewSession();
  await wait(500);
  expect(actions('endPreview', 'persistSave').map(([action]) => action)).toEqual(['endPreview', 'persistSave']);
});

test('an outage is announced once, is still owed when the page hides, and ends with a save that lands', async () => {
  view._storeSeeded = true;
  // The rejection is turned into a value at once, so a failing bridge can be compared like any
  // other outcome and leaves no unhandled promise.
  const save = async (answer: unknown) => {
    answers.persistSave = answer;
    const outcome = view._saveState().catch(() => 'rejected');
    await wait(0);
    return outcome;
  };
  const full = JSON.stringify({ ok: false, refused: false, detail: 'disk full' });
  const declined = JSON.stringify({ ok: false, refused: true, detail: 'no kits' });
  expect(await save(full)).toEqual({ ok: false, refused: false, detail: 'disk full' });
  await save(full);
  await save(declined);
  // Three failures, one dialog. The refusal that came last did not replace the reason of the
  // outage either.
  expect([view._saveError?.reason, dialogs.length]).toEqual(['disk full', 1]);

  answers.persistSave = JSON.stringify(saved);
  // Empties the record of the three failed attempts, so that the next comparison sees the flush
  // alone.
  bridge.take();
  view._flushSaveNow();
  await wait(0);
  expect([saves(), view._saveError]).toEqual([[true], null]);
  // With the save landed nothing is owed, so a second flush sends nothing and the list keeps its
  // single entry.
  view._flushSaveNow();
  expect(saves()).toEqual([true]);

  // The error was cleared in between, so this counts as a new outage and gets a second dialog,
  // although here the call itself fails instead of answering.
  expect(await save(new Error('bridge gone'))).toBe('rejected');
  expect([view._saveError !== null, dialogs.length]).toEqual([true, 2]);
});

test('the preferences are not written back over a factory reset or those of another tab, nor lost to a full storage', () => {
  for (const end of ['_factoryResetPending', '_passedOn'] as const) {
    view[end] = true;
    view._savePrefs();
    expect(storage.size).toBe(0);
    view[end] = false;
  }
  // Losing the preferences is borne in silence: it must neither throw nor be mistaken for a
  // project that could not be saved.
  vi.stubGlobal('localStorage', {
    setItem: () => {
      throw new Error('full');
    },
  });
  view._savePrefs();
  expect([view._saveError, dialogs]).toEqual([null, []]);
});

const project = JSON.stringify({ version: 3, kits: [{ id: 'kit1' }] });
/**
 * While the generated default is null this is the text "null", and that is what loadProject is
 * handed.
 */
const demo = JSON.stringify(PELMATRA_DEFAULT_PROJECT);

// In order: nothing stored; only the oldest key, whose text passes through pelmatra_state and ends
// as the backup; both keys, where the newer wins and the oldest is not touched; text cut short;
// and valid JSON that is an array, not an object. In the last two the default is loaded, and the
// unusable text stays because it is not what got loaded.
test.each([
  // Stored at the start, what the engine is handed, what is stored after it has the project.
  [{}, demo, {}],
  [{ morlandic_state: project }, project, { pelmatra_state_premigration: project }],
  [
    { pelmatra_state: project, morlandic_state: '{}' },
    project,
    { pelmatra_state_premigration: project, morlandic_state: '{}' },
  ],
  [{ pelmatra_state: '{"kits":' }, demo, { pelmatra_state: '{"kits":' }],
  [{ pelmatra_state: '[1]' }, demo, { pelmatra_state: '[1]' }],
])(
  'a project of an older install moves into the engine, and nothing else is given up: %j',
  async (stored, sent, left) => {
    for (const [key, text] of Object.entries(stored)) storage.set(key, text);
    view._loadState();
    view._seedStore();
    await wait(100);
    // No file of the user's holds it yet, so New has to ask.
    expect(actions('loadProject')).toEqual([['loadProject', sent, sent === project]]);
    expect(Object.fromEntries(storage)).toEqual(left);
  },
);

// Handing the project over is not enough to retire it. The save must succeed, and the check must
// name the current file: "previous" means that the engine would read an older one. In both cases
// no backup key appears, and the first track still opens.
test.each([
  ['persistSave', JSON.stringify({ ok: false, refused: false, detail: 'disk full' })],
  ['persistVerify', file('previous')],
])('an older project stays in storage when %s says that the file is not good', async (action, answer) => {
  answers[action] = answer;
  storage.set('pelmatra_state', project);
  view._loadState();
  view._seedStore();
  await wait(100);
  expect([...storage.keys()]).toEqual(['pelmatra_state']);
  expect(asked).toContain('select pad1');
});

test('the first track opens only when the project is in, and only once', async () => {
  answers.persistLoad = file('previous', { recovered: 3, dropped: ['a'] });
  view._loadState();
  view._bootSeedWhenReady(0);
  // The load has been asked for but its answer is not in yet, so opening a track here would show
  // one without its project.
  expect(asked).not.toContain('select pad1');
  await wait(0);
  expect(asked.filter((name) => /^_report|select/.test(name))).toEqual([
    '_reportFellBackToPrev',
    '_reportRecovered',
    '_reportDroppedFields',
    'select pad1',
  ]);
  view._seedStore();
  // A second longer than the poll lasts, so a poll that did not stop would push the count below
  // past 51.
  await wait(6000);
  expect(actions('persistLoad', 'loadProject')).toHaveLength(1);
  expect(asked.filter((name) => name === 'select pad1')).toHaveLength(1);
  // Neither subscription ever took: the poll tried for five seconds and stopped.
  expect(asked.filter((name) => name === '_registerStoreChangeListener')).toHaveLength(51);
});

// One answer is a refusal in words, the other a call that fails. Both differ from "absent", which
// is what lets an older project or the default be loaded: here a file exists, and a save would
// write over it.
test.each([
  JSON.stringify({ ok: false, error: 'tooNew', message: 'Newer.', detail: 'v40' }),
  new Error('storage gone'),
])('a file that the engine cannot read is reported, and nothing takes its place: %s', async (answer) => {
  answers.persistLoad = answer;
  storage.set('pelmatra_state', project);
  view._loadState();
  view._seedStore();
  await wait(100);
  expect(dialogs).toEqual(['Could not load the project']);
  expect(actions('loadProject', 'persistSave')).toEqual([]);
  expect(storage.get('pelmatra_state')).toBe(project);
});

test('two requests for the screen to stay on end with one lock', async () => {
  const locks: { release: ReturnType<typeof vi.fn>; addEventListener(): void }[] = [];
  const request = async () => {
    locks.push({ release: vi.fn(), addEventListener: () => {} });
    return locks.at(-1);
  };
  vi.stubGlobal('navigator', { wakeLock: { request } });
  // Both requests start before either is answered, so two locks are granted. The first is kept and
  // the second released at once; otherwise nothing would hold a reference to one of them, and the
  // screen would stay on.
  await Promise.all([view._requestWakeLock(), view._requestWakeLock()]);
  expect(locks.map(({ release }) => release.mock.calls.length)).toEqual([0, 1]);
  view._releaseWakeLock();
  expect([locks[0].release.mock.calls.length, view._wakeLock]).toEqual([1, null]);
});

test('only the first failure of a page is recorded, and by the newest view', () => {
  const listeners = new Map<string, (event: object) => void>();
  vi.stubGlobal('addEventListener', (name: string, listener: (event: object) => void) => listeners.set(name, listener));
  // The armed mark outlives a view. Were it already set, the listeners would not be added and the
  // map would stay empty.
  vi.stubGlobal('__pelmatraCrashArmed', undefined);
  vi.stubGlobal('__pelmatraCrashTarget', undefined);
  view._installErrorCapture();
  // Shares the engine through its prototype but gets an _errorCaptured of its own on installing,
  // which is why the two flags can differ at the end.
  const newer: PelmatraApp = Object.create(view);
  newer._installErrorCapture();
  listeners.get('unhandledrejection')?.({ reason: new Error('first') });
  listeners.get('error')?.({ error: new Error('second') });
  expect(actions('crashReportView').map(([, message]) => message)).toEqual(['first']);
  expect([view._errorCaptured, newer._errorCaptured]).toEqual([false, true]);
});
