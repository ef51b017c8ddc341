/**
 * Every call of the engine: its name, the arguments as they cross, and the answer. The facade's actions and the engine's
 * tables are both held to these rows, which stand in the order of the engine's files (`calls`). The engine checks each
 * argument all the same: much of what the view hands on was stored or typed.
 */
import type {
  AudioOutputs,
  BlePicture,
  Content,
  DeviceChangeEvent,
  FileKind,
  FileStoreAnswer,
  ImportAnswer,
  LetGo,
  LiveFile,
  MidiDevice,
  MidiRig,
  Misuse,
  OpenAnswer,
  OpenFile,
  ProjectLoad,
  RandomAnswer,
  RecoveryPin,
  RemoteTransportEvent,
  RestoreNotice,
  SampleOnsets,
  SamplePick,
  SamplePreviewStart,
  SamplePreviewState,
  SampleStatus,
  SampleStoreStats,
  SaveAnswer,
  SaveOutcome,
  StagedFile,
  StoreEntry,
  StoreRoot,
  TransposeRange,
  VoiceLevel,
  VoicePreview,
} from './answers';
import type { Incident, OfflineStatus, Stem } from './bridge';
import type { KitId, PatternId, RowId, TrackId } from './ids';

/** A text that is the JSON of a `T`. */
export type Json<T> = string & { readonly json?: T };
/** Floats, as base64 text. */
type Floats = string;
/**
 * Some yes-or-no values cross as 0 or 1, others as a boolean: `setPersistPaused` takes 1 where
 * `persistSave` takes true. The compiler accepts neither for the other, so go by the row of the
 * call.
 */
type Switch = 0 | 1;
/** Where an id is of none. */
type None = '';
/** A source that is no stored file has -1 for its descriptor, and its bytes as base64 text. */
type Source = [fd: number, b64: string];

/** What the engine pushes to the listener of this name. */
export interface Events {
  /**
   * Each key here becomes a call too, since `Listening` is mapped over them: a new row adds a
   * method without arguments to `Calls`. The type is what an `event` brings, here the numbers
   * themselves, in the next row a text still to be parsed.
   */
  setStatsListener: readonly number[];
  setDeviceChangeListener: Json<DeviceChangeEvent[]>;
  setBleListener: unknown;
  /**
   * The event carries nothing but the fact that it came; the devices themselves are the answer of
   * `midiListDevices`.
   */
  setMidiDeviceListener: null;
  setMidiInputListener: unknown;
  setStoreChangeListener: number;
  setRemoteTransportListener: Json<RemoteTransportEvent>;
  setSamplePreviewListener: Json<SamplePreviewState>;
}
/** To listen is a call as well: its answers are the events. */
type Listening = { [Name in EventName]: () => void };

export interface Calls extends Listening {
  /**
   * Any string passes for a `Json`, because its `json` property is optional and exists for the
   * compiler alone. It keeps a text of one shape from being handed on as another, but does not
   * prove that the text parses.
   */
  loadProject(text: string, unsaved: boolean): Json<ProjectLoad>;
  applyEdit(edit: string): number;
  checkpoint(): void;
  undo(): number;
  redo(): number;
  generation(): number;
  snapshot(view: string): string;
  changedViews(since: string, views: string): string;
  saveProject(): string;
  /**
   * Arguments go by position, so an id that is not there is sent as "" and never left out.
   */
  content(pattern: PatternId | None, track: TrackId | None): Json<Content>;
  /**
   * The null is inside the JSON: the answer is then the four letters `null`, a text that counts as
   * true until it is parsed.
   */
  transposeRange(pattern: PatternId, track: TrackId): Json<TransposeRange | null>;
  unsavedChanges(): Json<{ readonly changed: boolean }>;

  persistSave(verify: boolean): Json<SaveOutcome>;
  persistVerify(): Json<LiveFile>;
  persistLoad(): Json<LiveFile>;
  setPersistPaused(paused: Switch): void;
  consumeSaveFailure(): string;
  projectSaveCommitted(): Json<{ readonly ok: boolean }>;
  recoveryPins(): readonly RecoveryPin[];
  recoveryDismiss(): number;
  recoveryPinImport(name: string): Json<ImportAnswer>;
  crashReportView(message: string, location: string, trace: string): void;
  /**
   * Unlike `transposeRange`, this answers "" when there is no incident. Test for that before
   * parsing, as `JSON.parse` throws on an empty text.
   */
  pendingIncident(): Json<Incident> | None;
  /**
   * `at` is the `at` of the `Incident`, which serves as its key.
   */
  incidentDismiss(at: number): boolean;

  transportPlay(atSample: number, song: boolean): void;
  transportStop(): void;
  transportStopToTop(): void;
  transportQueuePattern(pattern: PatternId | None, deck: number): void;
  transportSetSongPointer(row: RowId | None): void;
  transportLeaveSongMode(): void;
  transportPlayhead(): readonly number[];
  transportFence(): number;
  handoverToKit(kit: KitId): void;
  /**
   * Seven of the ten arguments are plain numbers, so the compiler does not notice when two of them
   * are swapped.
   */
  trigger(
    deck: number,
    track: TrackId,
    atSample: number,
    gateOffAt: number,
    velocity: number,
    noteNum: number,
    portamento: boolean,
    portaFromNote: number,
    pattern: PatternId | None,
    auditionStep: number,
  ): void;
  /**
   * The note stands fourth here but sixth in `trigger`, where the gate's end and the velocity come
   * before it.
   */
  noteOff(deck: number, track: TrackId, atSample: number, noteNum: number): void;
  allNotesOff(deck: number, releaseSamples: number): void;
  lfoTrigger(deck: number, track: TrackId): void;
  setKbHold(on: Switch): void;
  releaseKbLatched(): void;
  auditionVoice(track: TrackId, step: number): void;
  clearMasterFx(deck: number): void;
  setPadParamAt(deck: number, track: TrackId, param: number, value: number, atSample: number): void;
  /**
   * The types are those of `setPadParamAt`, yet the last number is a length in samples and not a
   * moment. A mix-up of the two compiles.
   */
  setPadParamRamp(deck: number, track: TrackId, param: number, value: number, rampSamples: number): void;
  setParamTouch(deck: number, track: TrackId, param: number, on: Switch): void;
  previewKitFxParam(kit: KitId, param: number, value: number): void;
  setUiSelection(
    track: TrackId | None,
    step: number,
    recording: boolean,
    playThrough: boolean,
    silentStepEntry: boolean,
  ): void;
  setRecordConfig(quantize: boolean, latencySamples: number, overdub: boolean): void;
  setMetronomeConfig(enabled: boolean, leading: boolean, level: number, accent: boolean): void;
  /**
   * Note before velocity, the reverse of `trigger`. Both are numbers, so arguments copied from
   * there would compile and be read the wrong way round.
   */
  recordNoteOn(track: TrackId, noteNum: number, velocity: number, lateMs: number): void;
  recordNoteOff(track: TrackId, noteNum: number): void;
  /**
   * `gesture` is the one argument in these rows that may be left out: `args` then has three
   * entries instead of four.
   */
  recordParamPoint(track: TrackId, param: number, value: number, gesture?: number): void;
  recordParamEnd(track: TrackId, param: number): void;
  recordEndAll(): void;
  drainRecordedEdits(): number;
  padPeak(track: TrackId): number;
  masterPeak(): number;
  /**
   * Takes a number of `LFO_QUALITY_IDS`. One outside them, such as 7, counts as
   * `LFO_QUALITY_DEFAULT`, which is 2, the same as `high`.
   */
  setLfoQuality(quality: number): void;

  midiListDevices(): Json<MidiDevice[]>;
  /**
   * A caller without a patch sends the text `null`, not the value; the answer is typed as a whole
   * rig either way.
   */
  midiRigPatch(patch: Json<MidiRig | null>): Json<MidiRig>;
  midiRetryOpen(): void;
  drainMidiUiEvents(): readonly number[];
  setNoteVelocity(velocity: number): void;
  armMidiLearn(track: TrackId | None, param: number, outRow: boolean, min: number, max: number): void;
  cancelMidiLearn(): void;
  setLearnListenAll(on: boolean): void;
  sendPadMidiCtrl(track: TrackId, kind: number, address: number, value: number): void;
  sendPadMidiPatch(track: TrackId | None): void;

  init(): number;
  configure(perfMode: number, sharing: number, bufMult: number, srHint: number): boolean;
  restart(): number;
  reopenStream(): number;
  shutdown(): void;
  getStats(): readonly number[];
  setStreamPaused(paused: Switch): void;
  requestStreamPause(): void;
  setAudioOutputKey(key: string): void;
  audioOutputs(): Json<AudioOutputs>;

  /**
   * `b64ToBytes` turns the answer into bytes in a buffer of their own, starting at offset 0, so a
   * float array can be laid over that buffer.
   */
  previewRender(sampleRate: number, track: TrackId, note: number, velocity: number): Floats;
  previewOscs(sampleRate: number, track: TrackId, note: number, velocity: number): Floats;
  measureVoiceLevel(track: TrackId): Json<VoiceLevel>;
  adsrShape(attack: number, decay: number, sustain: number, release: number, curve: number): Floats;

  importSample(fd: number, name: string, track: TrackId | None, osc: number): Json<SamplePick>;
  samplesStatus(): Json<SampleStatus[]>;
  sampleStoreStats(): Json<SampleStoreStats>;
  samplePeaks(track: TrackId, osc: number, from: number, to: number, columns: number): Floats;
  sampleZeroCrossing(track: TrackId, osc: number, frame: number, reach: number): number;
  sampleOnsets(track: TrackId, osc: number): Json<SampleOnsets>;
  /**
   * The answer is 0 or 1, so a comparison with `=== true` would fail even for 1.
   */
  sampleAuditionStart(track: TrackId, osc: number): Switch;
  sampleAuditionStartAt(track: TrackId, osc: number, frame: number): Switch;
  sampleAuditionStop(): void;
  samplePreviewStart(fd: number, name: string, track: TrackId | None, osc: number): Json<SamplePreviewStart>;
  samplePreviewStop(): void;
  samplePreviewState(): Json<SamplePreviewState>;

  fileSave(kind: FileKind, id: string, fd: number): Json<SaveAnswer>;
  fileExportSize(kind: FileKind, id: string): Json<SaveAnswer>;
  /**
   * The rest tuple is spread into single arguments, so five cross: kind, pattern, descriptor,
   * text, `withKit`. For content that is no stored file the third is -1 and the fourth holds the
   * bytes. `withKit` has to stay last, behind both parts of the source.
   */
  fileImport(
    kind: FileKind,
    pattern: PatternId | None,
    ...source: [...Source, withKit: boolean]
  ): Json<ImportAnswer | Misuse>;
  fileOpen(fd: number, name: string): Json<OpenAnswer>;
  fileOpenHeld(land: boolean): Json<OpenAnswer | LetGo>;

  offlineInit(sampleRate: number): void;
  offlineDestroy(): void;
  offlineLoadProjectFromStore(): void;
  offlineStartSong(): void;
  offlineStartPattern(pattern: PatternId, track: TrackId | None): void;
  /**
   * A `Stem` may lack its `pad` or its `lane`, but here both places must be filled: "" stands for
   * no track.
   */
  offlineStartSongStem(track: TrackId | None, lane: number): void;
  offlineSetMasterBypass(on: boolean): void;
  offlineSongLengthFrames(): number;
  offlineMeasureTailFrames(bodyFrames: number, maxTailFrames: number): number;
  offlineMeasureProgress(): number;
  offlineSetFadeOut(totalFrames: number, fadeFrames: number): void;
  /**
   * Success is 0, so a plain truth test reads these answers backwards: `ok` is falsy, while
   * `cancelled`, 3, is truthy. Compare with `OFFLINE_STATUS`.
   */
  offlineInitFd(fd: number, totalFrames: number, sampleRate: number, bitDepth: number): OfflineStatus;
  offlineRenderSpanToFd(frames: number): OfflineStatus;
  offlineRenderedFrames(): number;
  offlineClippedSamples(): number;
  offlineCancelRender(): void;
  offlineCloseFd(): OfflineStatus;
  exportMidiToFd(fd: number): OfflineStatus;
  stemPlan(grouping: number): Json<readonly Stem[]>;
  stemsRelease(): void;

  previewVoice(track: TrackId, ...source: Source): Json<VoicePreview>;
  previewVoiceIntoNewTrack(kit: KitId, name: string, ...source: Source): Json<VoicePreview>;
  /**
   * With the source spread out, five arguments cross: pattern, track, step, descriptor and text.
   */
  previewProgramIntoStep(pattern: PatternId, track: TrackId, step: number, ...source: Source): Json<VoicePreview>;
  endPreview(keep: boolean): void;
  randomize(request: string): Json<RandomAnswer>;

  /**
   * Typed `unknown`, so the caller has to narrow the answer before using it.
   */
  lastExitReason(): unknown;
  takeRestoreNotice(): Json<RestoreNotice>;
  deviceInfo(): object;
  buildReport(facts: string): string;
  shareReport(mode: string, text: string, includeProject: boolean): unknown;

  bleAvailable(): Switch;
  bleView(): Json<BlePicture>;
  bleSetPrefs(names: readonly string[], auto: boolean): void;
  bleDialog(open: boolean): void;
  bleAllow(): void;
  currentSample(): number;
  midiDrainEvents(): readonly number[];
}

/**
 * The calls of the file store. A file is named by its location, the folder in it and its own name. `Blob` is the
 * browser's: the vocabulary knows none.
 */
export interface FileCalls<Blob> {
  /**
   * These rows are not part of `Calls`, so their names are no `CallName`.
   */
  treePickRoot(): FileStoreAnswer<StoreRoot>;
  treeRoots(): FileStoreAnswer<{ readonly roots: readonly StoreRoot[] }>;
  treeRemoveRoot(root: string): FileStoreAnswer;
  treeList(root: string, folder: string): FileStoreAnswer<{ readonly entries: readonly StoreEntry[] }>;
  /**
   * Takes one path below the root, where the calls for a file take folder and name apart.
   */
  treeMkdir(root: string, path: string): FileStoreAnswer;
  /**
   * Base64 makes four characters of every three bytes, so 3 MB become 4 million characters.
   * `treeReadBlob` answers with a `Blob` and spares that growth.
   */
  treeReadBytes(root: string, folder: string, name: string): FileStoreAnswer<{ readonly b64: string }>;
  treeReadBlob(root: string, folder: string, name: string): FileStoreAnswer<{ readonly blob: Blob }>;
  treeCompare(one: Blob, other: Blob): FileStoreAnswer<{ readonly same: boolean }>;
  treeWriteBytes(root: string, folder: string, name: string, b64: string, mimeType: string): FileStoreAnswer;
  treeExists(root: string, folder: string, name: string): FileStoreAnswer<{ readonly exists: boolean }>;
  treeDelete(root: string, folder: string, name: string): FileStoreAnswer<{ readonly removed: boolean }>;
  /**
   * Begins a write in several steps. `treeFillFd`, `treeCommitFd` and `treeDiscardFd` each want
   * the same root, folder and name again, together with `staged`, so the caller has to keep all
   * four until the file is committed or discarded.
   */
  treeCreateFd(root: string, folder: string, name: string, mimeType: string): FileStoreAnswer<StagedFile>;
  treeFillFd(root: string, folder: string, name: string, staged: string, content: Blob): FileStoreAnswer;
  treeCommitFd(root: string, folder: string, name: string, staged: string): FileStoreAnswer;
  treeDiscardFd(
    root: string,
    folder: string,
    name: string,
    staged: string,
  ): FileStoreAnswer<{ readonly removed: boolean }>;
  treeOpenReadFd(root: string, folder: string, name: string): FileStoreAnswer<OpenFile>;
  presetOpenReadFd(path: string): FileStoreAnswer<OpenFile>;
  /**
   * Two different nulls: `file` is null when there is none, while a file that is there may have a
   * null `name` beside its descriptor. Test `file`, not the name.
   */
  consumePendingOpen(): FileStoreAnswer<{
    readonly file: { readonly name: string | null; readonly fd: number } | null;
  }>;
}

/**
 * Includes the listener names, which `Calls` inherits: `setStatsListener` is both a `CallName` and
 * an `EventName`, `undo` only the former.
 */
export type CallName = keyof Calls;
export type EventName = keyof Events;
