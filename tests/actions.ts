/**
 * Every action of the engine with valid arguments and the shape of what its operation answers, and the way to call one
 * in an open page. Ids name items that need not exist: a gone item is answered too.
 */
import type { Page } from 'playwright-core';
import type { CallName } from '../vocabulary';

/**
 * A yes or no over one answer. The helpers below build larger checks out of smaller ones, and a
 * failed check does not tell which part of the answer was at fault.
 */
type Shape = (answer: unknown) => boolean;

/**
 * A whole number of type number: 3 passes, while 2.5, NaN and '3' do not.
 */
const int: Shape = Number.isInteger;
/**
 * Looser than `int`: NaN and the infinities are of type number too and pass.
 */
const num: Shape = (v) => typeof v === 'number';
const bool: Shape = (v) => typeof v === 'boolean';
const text: Shape = (v) => typeof v === 'string';
/**
 * Also fits a field that is absent, since `record` reads a missing field as undefined.
 */
const nothing: Shape = (v) => v === null || v === undefined;
const array: Shape = Array.isArray;
/**
 * A plain array of numbers does not fit; the answer has to arrive as a typed array.
 */
const floats: Shape = (v) => v instanceof Float32Array;
/**
 * Compares without conversion, so `is(0, 1)` turns down true, and `is(true)` turns down 1.
 */
const is =
  (...values: unknown[]): Shape =>
  (v) =>
    values.includes(v);
/**
 * Tries the shapes in order and stops at the first that fits. With no shapes at all nothing fits.
 */
const either =
  (...shapes: Shape[]): Shape =>
  (v) =>
    shapes.some((shape) => shape(v));
/**
 * An empty array fits whatever `of` asks for, so a case that needs a minimum length has to test it
 * separately, as `transportPlayhead` does.
 */
const list =
  (of: Shape): Shape =>
  (v) =>
    Array.isArray(v) && v.every(of);
/**
 * Fields that are not named here are ignored, so an answer may carry more than the case lists. A
 * missing field reaches its shape as undefined and fails unless that shape admits it. `record({})`
 * therefore asks only for something that is an object and not null, and an array passes as well.
 */
const record =
  (fields: Readonly<Record<string, Shape>>): Shape =>
  (v) =>
    typeof v === 'object' &&
    v !== null &&
    Object.entries(fields).every(([name, shape]) => shape((v as Record<string, unknown>)[name]));
/** A record that comes as JSON text: the operation hands the text on. */
const inJson =
  (shape: Shape): Shape =>
  (v) =>
    typeof v === 'string' && shape(JSON.parse(v));
/** Done, with these fields, or refused with a sentence or a reason. */
const done = (fields: Readonly<Record<string, Shape>> = {}): Shape =>
  either(
    record({ ok: is(true), ...fields }),
    record({ ok: is(false), message: text }),
    record({ ok: is(false), gone: is(true) }),
  );

/** Stand for descriptors, opened for the one call. */
const READ = 'descriptor to read';
/**
 * Recognised by its text in `withDescriptors`, so it must differ from `READ` and from every
 * argument that is meant literally.
 */
const WRITE = 'descriptor to write';

/**
 * One way to call an action. `callAction` uses `args`, `mode` and `by` and hands back the raw
 * answer; applying `fits` to it is left to the caller.
 */
export interface ActionCase {
  /**
   * Without the callback or listener, which `callAction` adds inside the page. The values travel
   * there as data, so a function cannot stand among them.
   */
  readonly args: readonly unknown[];
  /** How the answer comes; `listen` waits for no event. */
  readonly mode: 'fire' | 'callback' | 'promise' | 'listen';
  /**
   * For `fire` this is tested against whatever the call itself returns, hence `nothing` in those
   * cases.
   */
  readonly fits: Shape;
  /** The operation that sends the action, where it has another name. */
  readonly by?: string;
}

/**
 * In `callAction` this takes the same path as `promise`: the return value is the answer, and if it
 * is a promise, it is waited for.
 */
const fire = (...args: unknown[]): ActionCase => ({ args, mode: 'fire', fits: nothing });
/**
 * The shape comes first because the arguments are a rest parameter, here and in `answers`.
 */
const hears = (fits: Shape, ...args: unknown[]): ActionCase => ({ args, mode: 'callback', fits });
const answers = (fits: Shape, ...args: unknown[]): ActionCase => ({ args, mode: 'promise', fits });
/**
 * One shared value instead of a function, as a listener case has no arguments to vary.
 */
const listens: ActionCase = { args: [], mode: 'listen', fits: nothing };

const peaks = either(nothing, record({ peak: num, columns: floats }));
/**
 * Through `done` three answers fit: `{ ok: true, dropped: [], lost: [] }`, a refusal with a
 * `message`, and a refusal with `gone: true`. A bare `{ ok: false }` does not.
 */
const imported = done({ dropped: array, lost: array });
const liveFile = done({ source: is('current', 'previous', 'absent') });
const saved = done({ bytes: int, lost: array });
const status = is(0, 1, 2, 3);
/**
 * The nothing is inside the JSON: the text 'null' fits, a null that is not text does not.
 */
const view = inJson(either(nothing, record({ gen: int })));

/**
 * Keyed by `CallName`, so the type check fails when an action has no case here or a case has no
 * action. Keys keep the order in which they are written: whoever walks them meets `offlineInit`
 * before the other offline calls and `offlineDestroy` after them.
 */
export const ACTIONS: Readonly<Record<CallName, ActionCase>> = {
  configure: hears(is(true), { perfMode: 'lowLatency', sharing: 'shared', bufMult: 0, srHint: 0 }),
  init: hears(is(true)),
  shutdown: fire(),
  restart: hears(int),
  reopenStream: hears(int),
  getStats: hears(record({ bufferSize: int, lastDryPad: nothing, lastDryTrimmed: int })),
  setStatsListener: listens,
  setDeviceChangeListener: listens,
  setStreamPaused: fire(false),
  setPersistPaused: fire(false),
  requestStreamPause: fire(),
  setAudioOutputKey: fire(''),
  audioOutputs: hears(record({ devices: array, selected: record({ key: text, connected: bool }), held: bool })),
  currentSample: hears(int),
  setLfoQuality: fire(2),

  trigger: fire(-1, 'pad1', 0, -1, 0.8, 60, false, -1, null, -1),
  noteOff: fire(-1, 'pad1', 0, 60),
  allNotesOff: fire(0),
  clearMasterFx: fire(0),
  lfoTrigger: fire(-2, 'pad1'),
  setKbHold: fire(false),
  releaseKbLatched: fire(),
  setNoteVelocity: fire(0.8),
  setPadParamAt: fire(-2, 'pad1', 'osc1Octave', 1, 0),
  setPadParamRamp: fire(-2, 'pad1', 'filterFreq', 800, -1),
  setParamTouch: fire(-2, 'pad1', 'filterFreq', false),
  previewKitFxParam: fire('kit1', 'delayType', 'pingPong'),
  recordNoteOn: fire('pad1', 60, 1, 0),
  recordNoteOff: fire('pad1', 60),
  setRecordConfig: fire(true, 0, false),
  setMetronomeConfig: fire(false, false, 0.5, true),
  recordParamPoint: fire('pad1', 21, 800),
  recordParamEnd: fire('pad1', 21),
  recordEndAll: fire(),
  drainRecordedEdits: hears(is(0, 1)),

  midiListDevices: hears(list(record({ id: int, name: text, stableId: text }))),
  midiRigPatch: hears(record({}), null),
  midiRetryOpen: fire(),
  setUiSelection: fire('', -1, false, false, false),
  armMidiLearn: fire('', 102, false, 0, 1),
  cancelMidiLearn: fire(),
  setLearnListenAll: fire(false),
  drainMidiUiEvents: hears(list(num)),
  midiDrainEvents: hears(list(num)),
  sendPadMidiCtrl: fire('pad1', 0, 7, 100),
  sendPadMidiPatch: fire(''),
  bleAvailable: hears(is(false)),
  bleSetPrefs: fire([], false),
  bleDialog: fire(false),
  bleAllow: fire(),
  bleView: hears(record({ status: text, auto: bool, scanning: bool, remembered: array, nearby: array })),
  setBleListener: listens,
  setMidiDeviceListener: listens,
  setMidiInputListener: listens,
  setStoreChangeListener: listens,
  setRemoteTransportListener: listens,

  loadProject: hears(inJson(record({ ok: is(true) })), 'null', false),
  checkpoint: fire(),
  applyEdit: hears(int, JSON.stringify({ op: 'setOctave', octave: 4 })),
  undo: hears(is(0, 1)),
  redo: hears(is(0, 1)),
  generation: hears(int),
  snapshot: hears(view, 'meta'),
  changedViews: hears(inJson(record({ gen: int, views: record({}) })), -1, ['meta', 'kits']),
  saveProject: hears(inJson(either(nothing, record({})))),
  content: answers(record({ steps: array, lanes: array }), {}),
  transposeRange: answers(either(nothing, record({ down: int, up: int })), 'pat1', 'pad1'),
  measureVoiceLevel: answers(done({ rmsDb: num, peakDb: num, suggestedGain: num }), 'pad1'),

  persistSave: answers(either(record({ ok: is(true) }), record({ ok: is(false), refused: bool })), true),
  persistVerify: answers(liveFile),
  persistLoad: answers(liveFile),
  unsavedChanges: answers(bool),
  consumeSaveFailure: answers(text),
  projectSaveCommitted: answers(record({ ok: bool })),
  lastExitReason: answers(nothing),
  crashReportView: fire('Tried out', 'actions.ts:1:1', ''),
  pendingIncident: answers(either(nothing, record({ at: int, message: text }))),
  incidentDismiss: answers(is(true), 1),
  deviceInfo: answers(record({ platform: is('web') })),
  buildReport: answers(text, {}),
  shareReport: answers(either(bool, nothing), 'share', 'A report', false),
  recoveryPins: answers(list(record({ name: text, at: int, bytes: int, kind: text }))),
  recoveryDismiss: answers(int),
  takeRestoreNotice: answers(record({ restored: is(false), madeAt: nothing })),

  fileSave: answers(saved, 'project', '', WRITE),
  fileExportSize: answers(saved, 'project', ''),
  fileImport: answers(imported, 'project', null, { fd: READ }, false),
  recoveryPinImport: { ...answers(imported, 'project', null, { pin: 'gone' }, false), by: 'fileImport' },
  fileOpen: answers(imported, READ, 'opened.pelmatra-project'),
  fileOpenHeld: answers(done(), false),

  previewVoice: answers(imported, 'pad1', { fd: READ }),
  previewVoiceIntoNewTrack: answers(imported, 'kit1', 'Tried', { fd: READ }),
  previewProgramIntoStep: answers(imported, 'pat1', 'pad1', 0, { fd: READ }),
  auditionVoice: fire('pad1'),
  randomize: answers(done({ settings: record({}) }), { op: 'defaults', kind: 'vary', track: 'pad1' }),
  endPreview: answers(nothing, false),

  transportPlay: fire(0, false),
  transportQueuePattern: fire('pat1'),
  transportSetSongPointer: fire(null),
  transportLeaveSongMode: fire(),
  transportPlayhead: hears((v) => list(int)(v) && (v as number[]).length >= 13),
  transportFence: hears(int),
  handoverToKit: fire('kit1'),
  padPeak: hears(num, 'pad1'),
  masterPeak: hears(num),
  transportStop: fire(),
  transportStopToTop: fire(),

  offlineInit: answers(nothing, 48000),
  offlineLoadProjectFromStore: answers(nothing),
  offlineStartSong: answers(nothing),
  offlineStartPattern: answers(nothing, 'pat1'),
  offlineSetMasterBypass: answers(nothing, false),
  offlineSongLengthFrames: answers(int),
  offlineMeasureTailFrames: answers(int, 0, 4800),
  offlineMeasureProgress: answers(int),
  offlineSetFadeOut: answers(nothing, 4800, 0),
  offlineInitFd: answers(status, WRITE, 4800, 48000, 16),
  offlineRenderSpanToFd: answers(status, 4800),
  offlineRenderedFrames: answers(int),
  offlineClippedSamples: answers(int),
  offlineCloseFd: answers(status),
  exportMidiToFd: answers(status, WRITE),
  stemPlan: answers(list(record({ label: text })), 0),
  offlineStartSongStem: answers(nothing, 'pad1'),
  stemsRelease: answers(nothing),
  offlineCancelRender: answers(nothing),
  offlineDestroy: answers(nothing),

  importSample: answers(done({ hash: text }), READ, 'tried.wav', '', -1),
  samplesStatus: answers(list(record({ hash: text, state: text }))),
  sampleStoreStats: answers(done({ count: int, bytes: int })),
  samplePeaks: answers(peaks, 'pad1', 0, 0, 1000, 64),
  sampleZeroCrossing: answers(either(nothing, int), 'pad1', 0, 100, 50),
  sampleOnsets: answers(either(nothing, list(record({ frame: int, strength: num }))), 'pad1', 0),
  sampleAuditionStart: answers(bool, 'pad1', 0),
  sampleAuditionStartAt: answers(bool, 'pad1', 0, 100),
  sampleAuditionStop: fire(),
  samplePreviewStart: answers(
    either(done({ token: int }), record({ ok: is(false), superseded: is(true) })),
    READ,
    'tried.wav',
  ),
  samplePreviewStop: fire(),
  samplePreviewState: answers(record({ phase: is('idle', 'loading', 'playing'), token: int })),
  setSamplePreviewListener: listens,

  previewRender: answers(record({ peak: num, slices: int, bins: int, columns: floats }), 48000, 'pad1', 60, 1),
  previewOscs: answers(record({ slices: int, points: int, waves: array, data: floats }), 48000, 'pad1', 60, 1),
  adsrShape: answers(floats, 0.01, 0.2, 0.5, 0.3, 0),
};

/** The arguments with real descriptors in their places. */
export async function withDescriptors(
  args: readonly unknown[],
  open: (write: boolean) => number | Promise<number>,
): Promise<unknown[]> {
  // Looks at the argument itself and at an `fd` directly inside it, no deeper.
  const settle = async (arg: unknown): Promise<unknown> => {
    if (arg === READ || arg === WRITE) return open(arg === WRITE);
    // The cast only satisfies the compiler. Null needs the `?.`; on a number or a string `fd` is
    // simply undefined, and the argument goes through as it is.
    const source = arg as { fd?: unknown } | null;
    // Builds a new object, so the shared table keeps its placeholder for the next call. `{ pin:
    // 'gone' }` has no `fd` and is passed on untouched.
    return source?.fd === READ ? { fd: await open(false) } : arg;
  };
  // Keeps the order of the arguments, whichever descriptor opens first.
  return Promise.all(args.map(settle));
}

/** A descriptor of the page's file store; where files are not built yet, a number in its place. */
function openDescriptor(page: Page, write: boolean): Promise<number> {
  // The function runs in the page and sees no variables from here, so `write` has to be handed
  // over as an argument.
  return page.evaluate(async (write) => {
    const files = globalThis.FileStorePlugin;
    const roots = await files?.treeRoots();
    // No store, a refused listing and an empty list of roots all end in the same number.
    if (!files || !roots?.ok || !roots.roots.length) return 1;
    const { uri } = roots.roots[0];
    // Reading needs a file that exists, so it is written just before it is opened. Its three bytes
    // are no real recording or project; `done` admits the refusal that may follow.
    if (!write) await files.treeWriteBytes(uri, '', 'tried', new Uint8Array([1, 2, 3]), 'text/plain');
    const opened = write
      ? await files.treeCreateFd(uri, '', 'written', 'text/plain')
      : await files.treeOpenReadFd(uri, '', 'tried');
    return opened.ok ? opened.fd : 1;
  }, write);
}

/** Calls the action through the facade of an open page. Rejects when it fails or stays unanswered for `patience` ms. */
export async function callAction(page: Page, action: CallName, patience = 10_000): Promise<unknown> {
  // `recoveryPinImport` has a case of its own but is called as `fileImport`.
  const { args, mode, by } = ACTIONS[action];
  // Happens before the timer below starts, so opening files does not use up `patience`.
  const given = await withDescriptors(args, (write) => openDescriptor(page, write));
  // `evaluate` takes a single argument, hence one object for everything the page needs.
  return page.evaluate(
    ({ name, given, mode, patience }) =>
      new Promise((resolve, reject) => {
        const engine = globalThis.AudioEnginePlugin as unknown as Record<string, (...args: unknown[]) => unknown>;
        // Set before the call, so that it also covers a callback that never comes. It is not
        // cleared: once the promise is settled, a late reject has no effect.
        setTimeout(() => reject(new Error(`${name}: no answer`)), patience);
        // `resolve` goes in as the last argument, so the first value the engine calls back with is
        // the answer, and the return value is dropped. `padPeak` thus becomes
        // `engine.padPeak('pad1', resolve)`. If the call throws at once, the promise rejects with
        // that error.
        if (mode === 'callback') engine[name](...given, resolve);
        else if (mode === 'listen') resolve(engine[name](() => {}));
        else resolve(engine[name](...given));
      }),
    { name: by ?? action, given, mode, patience },
  );
}
