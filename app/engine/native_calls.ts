/**
 * The engine's actions as the view's engine object offers them unchanged. The facade may not be there yet, or may lack
 * an action, so each has a neutral answer here that lets its caller carry on.
 */
import type { AudioEnginePlugin } from './audio_engine_plugin';

/** Looked up at every call: the host places the facade only around its ready event. */
export function plugin(): Partial<AudioEnginePlugin> {
  return globalThis.AudioEnginePlugin ?? {};
}

type Operation = (...given: never[]) => unknown;

const nothing: Operation = () => {};
/** Calls the callback, the one function among the arguments, at once. */
const tells =
  (value: unknown): Operation =>
  (...given: unknown[]) => {
    const callback = given.find((arg) => typeof arg === 'function');
    if (callback) callback(value);
  };
const answers =
  (value?: unknown): Operation =>
  async () =>
    value;
/** Callers come here only where there is an engine, so its absence is a fault. */
export const fails = async (): Promise<never> => {
  throw new Error('no native bridge');
};

const WITHOUT_ENGINE = {
  requestStreamPause: nothing,
  setLfoQuality: nothing,
  audioOutputs: nothing,
  setAudioOutputKey: nothing,

  recordNoteOff: nothing,
  drainRecordedEdits: tells(0),
  setNoteVelocity: nothing,
  releaseKbLatched: nothing,

  midiListDevices: nothing,
  midiRigPatch: nothing,
  midiRetryOpen: nothing,
  midiDrainEvents: nothing,
  setMidiDeviceListener: nothing,
  sendPadMidiCtrl: nothing,
  sendPadMidiPatch: nothing,
  cancelMidiLearn: nothing,
  drainMidiUiEvents: nothing,
  bleAvailable: tells(false),
  bleSetPrefs: nothing,
  bleDialog: nothing,
  bleAllow: nothing,
  bleView: nothing,
  setBleListener: nothing,

  applyEdit: tells(0),
  checkpoint: nothing,
  undo: tells(0),
  redo: tells(0),
  generation: tells(0),
  snapshot: tells(null),
  changedViews: tells(null),
  content: answers({ steps: [], lanes: [] }),
  transposeRange: answers(null),
  measureVoiceLevel: fails,

  unsavedChanges: answers(true), // the safe answer: the user is asked
  consumeSaveFailure: answers(''),
  projectSaveCommitted: fails,
  lastExitReason: answers(null),
  pendingIncident: answers(null),
  incidentDismiss: answers(false),
  deviceInfo: answers({}),
  buildReport: answers(''),
  shareReport: answers(false),
  recoveryPins: answers([]),
  recoveryDismiss: answers(0),

  fileSave: fails,
  fileExportSize: fails,
  fileImport: fails,
  fileOpen: fails,
  fileOpenHeld: fails,

  importSample: fails,
  samplesStatus: answers([]),
  samplePeaks: answers(null),
  sampleZeroCrossing: answers(null),
  sampleOnsets: answers(null),
  sampleAuditionStart: answers(false),
  sampleAuditionStartAt: answers(false),
  sampleAuditionStop: nothing,
  samplePreviewStart: fails,
  samplePreviewStop: nothing,

  previewVoice: fails,
  previewVoiceIntoNewTrack: fails,
  previewProgramIntoStep: fails,
  auditionVoice: nothing,
  endPreview: answers(),
  randomize: answers({ ok: false, message: 'no engine' }),
  adsrShape: answers(null),

  transportStop: nothing,
  transportStopToTop: nothing,
  transportSetSongPointer: nothing,
  transportLeaveSongMode: nothing,
  transportPlayhead: tells(null),
  padPeak: tells(0),
  masterPeak: tells(0),
  handoverToKit: nothing,
} satisfies Partial<Record<keyof AudioEnginePlugin, Operation>>;

type NativeCalls = Pick<AudioEnginePlugin, keyof typeof WITHOUT_ENGINE>;

/** A class with the methods of the table above. */
export const NativeCalls = class {} as new () => NativeCalls;

for (const [name, absent] of Object.entries(WITHOUT_ENGINE)) {
  const call = (...given: never[]) => {
    const action = plugin()[name as keyof NativeCalls] as Operation | undefined;
    return (action ?? absent)(...given);
  };
  Object.defineProperty(NativeCalls.prototype, name, { value: call, configurable: true, writable: true });
}
