// The fields that the view object starts with, by concern. Here alone are their starting values, those of the device
// preferences included. A concern refines the types of its own fields here.

import {
  type AudioOutputs,
  type Incident,
  type KitId,
  type LaneId,
  LFO_QUALITY_DEFAULT,
  MAX_PADS,
  type MidiDevice,
  type MidiRig,
  type ModKind,
  type ParamMap,
  type PatternId,
  type PlayheadTrail,
  type RecoveryPin,
  type SamplePreviewState,
  type SampleStatus,
  type TrackId,
} from '../../vocabulary';
import type { OscPictures, VoicePicture } from '../engine/audio_engine_plugin';
import type { NativeAudioEngine } from '../engine/audio_native';
import type { Exported } from '../files/app_files';
import { FileStore } from '../files/file_store';
import type { PadNameHold } from '../grid/app_grid_tracks';
import type { XrunWindow } from '../lifecycle/meters';
import type { DryStarts } from '../lifecycle/notices';
import type { CopiedMod } from '../modulation/app_mod_targets';
import type { GraphView } from '../modulation/app_voice_graph';
import type { SampleEditState, SnapMode } from '../samples/app_sample_editor';
import type { MarkDrag } from '../samples/app_sample_marks';
import type { WaveAnswer } from '../samples/wave';
import { type DenseStep, PAD_COUNT } from '../store/compose';
import type { Timer } from '../store/fields';
import type { Learned } from '../ui/ctrl_row';
import type { CurveNode } from '../ui/curve_geometry';
import type { Knob } from '../ui/knob';
import { PeakPoll } from '../ui/peak_poll';
import type { RangeInput } from '../ui/range_input';
import { DEFAULT_NOTE, DEFAULT_VELOCITY } from '../ui/tables/view_constants';
import type { VuState } from '../ui/tables/vu';

/** A mounted drawing, and how it is painted again. */
export interface Redraw {
  readonly svg: SVGSVGElement;
  readonly redraw: () => void;
}

export type ViewName = 'sequencer' | 'song' | 'settings' | 'help';
export type OrientationMode = 'landscape' | 'portrait' | 'auto';
export type SidebarMode = 'pattern' | 'pad' | 'step' | 'project';

/** Must name the mode the platform starts the app in. */
export const DEFAULT_ORIENTATION: OrientationMode = 'auto';

/** What this device remembers, whichever project is loaded. */
export class PreferenceFields {
  audioPerfMode: 'none' | 'lowLatency' | 'powerSaving' = 'lowLatency';
  audioSharing: 'shared' | 'exclusive' = 'shared';
  /** In bursts of the device; 0 adapts. */
  audioBufMult = 0;
  /** Hz; 0 leaves it to the device. */
  audioSrHint = 0;
  /** The output the user picked, by an identity that survives reconnecting; empty for the system's default. */
  audioDeviceKey = '';
  /** Milliseconds of MIDI latency compensation last used on each output route. */
  _midiCompByRoute: Readonly<Record<string, number>> = {};
  lfoQuality: number = LFO_QUALITY_DEFAULT;
  backgroundBehaviour: 'off' | 'keep' = 'off';
  keepDeviceAwake = true;
  followPlaying = true;
  silentStepEntry = false;
  orientationMode = DEFAULT_ORIENTATION;
  /** Pixels, beside what the system insets by itself. */
  shortEdgeMargin = 0;
  kbSize: 'small' | 'large' = 'small';
  kbHideOffScale = false;
  kbFullWidth = true;
  signKey = false;
  hideQuickStart = false;
  hideGestureHint = false;
  _autoRecordMode: 'replace' | 'overdub' = 'replace';
  recordQuantize = false;
  recordPlayThrough = true;
  kbHold = false;
  kbAccent = true;
  kbLowVelocity = 0.4;
  kbAccentVelocity = DEFAULT_VELOCITY;
  recordMetronome = false;
  recordLeadingClicks = false;
  metronomeLevel = 0.5;
  metronomeAccent = true;
  fileFolders: Readonly<Record<string, { location: string; folder: string; scroll?: number }>> = {};
  /** Randomize remembers what was last rolled, by machine type. */
  randomizeSteps: Record<string, object> = {};
  randomizeVary: Record<string, object> = {};
  randomizeNew: Record<string, object> = {};
  randomizeSoundMode: Record<string, string> = {};
  bleRemembered: readonly string[] = [];
  bleAuto = true;
  midiRig: MidiRig | null = null;
}

class SampleFields {
  /** What the engine last said about the project's sounds; no view of the store carries it. */
  readonly _samplesStatus = {
    rows: null as readonly SampleStatus[] | null,
    /** A track was edited since: its oscillators may read their sounds as something else. */
    stale: false,
    /** How many questions were sent: only the newest is listened to. */
    asked: 0,
    pending: false,
    retry: null as Timer | null,
  };
  samplePreview: SamplePreviewState | null = null;
  _samplePreviewWatchers = new Set<(state: SamplePreviewState | null) => void>();
  _samplePreviewAsked = 0;
  /** Keeps the starts and their file hand-overs in order. */
  _samplePreviewOpens: Promise<unknown> = Promise.resolve();
  /** By track id, a colon and the oscillator's number. */
  _samplePreviewAnswers = new Map<string, WaveAnswer | null>();
}

/** Rows of the Settings screen that follow what happens elsewhere. */
class SettingsFields {
  _extClockRow: HTMLElement | null = null;
  _tuningRow: RangeInput | null = null;
  /** As the engine last named them. */
  _recoveryPins: readonly RecoveryPin[] = [];
  _bleAvailable = false;
  /** Of the open Bluetooth dialog. */
  _bleBody: HTMLElement | null = null;
}

class HealthFields {
  /** The crash of an earlier run that nobody has reported or dismissed yet. */
  _pendingIncident: Incident | null = null;
  _errorCaptured = false;
  /** The open problem report, until it has closed. */
  _reportDialog: Promise<void> | null = null;
  _xrunWindow: XrunWindow = [];
  _dryStats: DryStarts | null = null;
  _dryDismissedTotal = 0;
  _dryWarnedTotal = 0;
  _masterVuActive = false;
  readonly _masterVuPoll = new PeakPoll();
  readonly _masterVuState: VuState = { hold: 0 };
  /** The newest answer, until it has been painted. */
  _masterVuPeak = 0;
  /** What the Settings screen listens to while it is up. */
  _audioStatsSub: Parameters<NativeAudioEngine['removeStatsListener']>[0] | null = null;
  _audioRestartSub: Parameters<NativeAudioEngine['removeDeviceChangeListener']>[0] | null = null;
  _audioStatsTimer: Timer | null = null;
  _audioOutputs: AudioOutputs | null = null;
  _deviceChangeWired = false;
  _platformAsked = false;
  _wakeLock: WakeLockSentinel | null = null;
  /** "web" in a browser, "" on a phone, null until the engine said which. */
  _platform: string | null = null;
}

class TransportFields {
  /** The playhead's step, -1 when stopped. */
  currentStep = -1;
  playing = false;
  _patternRepeatCount = 0;
  _enginePlayheadActive = false;
  _enginePlayheadPending = false;
  _enginePlayheadPendingAt = 0;
  _enginePlayheadGen = 0;
  /** Numbers the polling loops: only the newest goes on. */
  _enginePlayheadRun = 0;
  _enginePlayVerifying = false;
  _engineSawPlaying = false;
  _enginePlayDeadline: number | null = null;
  _chainRepeatCount = 0;
  /** Where a MIDI master sent the song while it played, until the next cycle begins. */
  _pendingLocateBeats: number | null = null;
  /** The transport as the last adopted frame showed it. */
  _transport: PlayheadTrail | null = null;
  _transportPull = 0;
  _extBeatTimer: Timer | null = null;
  _extClock: { bpm: number; locked: boolean } | null = null;
  recording = false;
  _recDrainPending = false;
  songPlayMode = false;
  _songEntryRepeat = 0;
  _playingPattern: PatternId | null = null;
  _remoteTransportRegistered = false;
  /** What the song position readout last showed; null while it is hidden. */
  _songPosStep: number | null = null;
  _songPosTenth: number | null = null;
  _songPlaying = false;
  /** What the bar over the grid was drawn from. */
  _padsDrawn = '';
  /** What the song view was drawn from last; null when it must be drawn again whatever it shows. */
  _songDrawn: string | null = null;
}

class GridFields {
  readonly MAX_PADS = MAX_PADS;
  /** The starting capacity of the caches kept by track position, which grow on demand. */
  readonly PAD_COUNT = PAD_COUNT;
  /** By track position: the cells the playhead lit last, and the step it stands on. */
  _lastHighlightedStepEls: (readonly Element[] | null)[] = Array(PAD_COUNT).fill(null);
  _padHighlightStep: number[] = Array(PAD_COUNT).fill(-1);
  _highlightStepPainted: (number | null)[] = [];
  /** By track position: the cells drawn for each entry, by its first step. */
  _stepElByPad: (Map<number, Element[]> | null)[] = [];
  _seqScrollTop = 0;
  _seqScrollLeft = 0;
  _padHoldFired = false;
  _padNameHold: PadNameHold | null = null;
  _stepsAreaRenderPending = false;
  /** Notes that Hold keeps sounding. No finger is on them, so they are not held keys. */
  _kbLatched = new Map<number, { track: TrackId }>();
  /** What the engine was last told; null before the first time, so that even a default is sent once. */
  _lastKbHoldPushed: boolean | null = null;
  _lastNoteVelocityPushed: number | null = null;
  /** Where the ribbon goes, until the store has moved. */
  _octaveUnderWay: { readonly octave: number } | null = null;
  /** The notice about lost fingers waits for somebody to see the page. */
  _pendingGestureHint = false;
}

class SidebarFields {
  sidebarMode: SidebarMode = 'pattern';
  /** One-shot: the first project to land opens its first track. */
  _bootSidebarPending = true;
  _patternSidebarTab: 'pattern' | 'kit' = 'pattern';
  _sidebarRenderPending = false;
  _padSidebarTabByTrack = new Map<TrackId, 'track' | 'voice'>();
  _sidebarScrollKey: string | null = null;
  _sidebarContextKey: string | null = null;
  _sidebarSavedScroll = 0;
  /** Sends the name in the title field, for the form that drew the field last. */
  _titleApply?: (name: string) => void;
  /** The kit effect knobs that the pattern view drew last, by parameter. A late redraw may have taken one off screen. */
  _kitFxKnobByKey: ReadonlyMap<string, Pick<Knob, 'el' | 'svg' | 'setValue'>> = new Map();
}

/** The level meter above a track's voice form. */
class TrackMeterFields {
  _vuLoopActive = false;
  readonly _vuPoll = new PeakPoll();
  /** The newest answer, until it has been painted. */
  _vuPeak = 0;
  _vuState: VuState = { hold: 0 };
  /** Whose level that is. */
  _vuPad: TrackId | null = null;
}

/** The editors that may take the main area, one at a time, and what they keep drawn. */
export class EditorFields {
  _automationEditState: { pattern: PatternId; track: TrackId; laneId: LaneId } | null = null;
  _automationEditContextKey: string | null = null;
  _autoCurveRedraws: Redraw[] = [];
  _envEditState: { track: TrackId; envId: number } | null = null;
  _envEditContextKey: string | null = null;
  _envCurveRedraws: Redraw[] = [];
  _adsrShapes: { readonly svg: SVGSVGElement; readonly want: () => void }[] = [];
  _adsrShapeMemo = new Map<string, readonly CurveNode[]>();
  _sampleEditState: SampleEditState | null = null;
  _sampleEditContextKey: string | null = null;
  _sampleEditRedraws: Redraw[] = [];
  _sampleEditDrag: MarkDrag | null = null;
  /** Where a dragged marker lands: under the finger, on the nearest zero crossing, or on the nearest onset. */
  _sampleEditSnap: SnapMode = 'zero';
  /** The pointer that holds Play. */
  _sampleAuditionHeld: number | null = null;
  _sampleAuditionSent = false;
  _graphOpen = false;
  _graphNote = DEFAULT_NOTE;
  _graphMode: GraphView = 'spectrum';
  _graphOscData: OscPictures | null = null;
  _graphData: VoicePicture | null = null;
  _graphGen = 0;
  _graphTimer: Timer | null = null;
  _graphFlight: { gen: number; note: number; stale: boolean } | null = null;
  _autoRecordRedrawTimer: Timer | null = null;
  _laneDragLastEmit = 0;
  _liveKnobDragging = false;
}

class MidiFields {
  _midiAvailable = true;
  _midiDevices: readonly MidiDevice[] = [];
  _midiNameCache = new Map<string, string>();
  /** Without a track the learn is for a kit effect. */
  _midiLearnPending: { track: TrackId | null; onResult: Learned } | null = null;
  _learnListenAll = false;
  _midiThruHintShown = false;
  _midiInitRetryArmed = false;
  _midiUiLoopActive = false;
  _midiUiDrainPending = false;
  _lastUiSelKey: string | null = null;
  _lastUiRecordKey: string | null = null;
  _midiRigJson: string | null = null;
  _midiRigLive = false;
}

/** Controller moves and knob drags on their way to the store, and the knobs that are on the screen. */
class ControllerFields {
  _pendingCcKnob: Map<TrackId, Map<string, { kind: string; address: number; value: number }>> | null = null;
  _ccKnobFlushTimer: Timer | null = null;
  _pendingParamReflect: Map<string, { pad: TrackId; name: string; value: number }> | null = null;
  _paramReflectTimer: Timer | null = null;
  _pendingKitFxReflect: Map<string, { kitId: KitId; name: string; value: number }> | null = null;
  _kitFxReflectTimer: Timer | null = null;
  _ccKnobPaintPending = false;
  _pendingCcCtrlSend: Map<string, { pad: TrackId; kind: string; address: number; value: number }> | null = null;
  _ccCtrlSendScheduled = false;
  _midiCCUndoTimer: Timer | null = null;
  _voiceKnobByParam: Map<string, Knob> | null = null;
  _voiceKnobTrack: TrackId | null = null;
  _ccKnobByAddr: Map<string, Knob> | null = null;
  _modKnobByKey: Map<string, Knob> | null = null;
  _overrideCtrlByKey: Map<string, Knob | Element> | null = null;
  _stepOnlyKnown: { readonly step: DenseStep; readonly own: ParamMap; readonly keys: ReadonlySet<string> } | null =
    null;
}

class SaveFields {
  _saveTimer: Timer | null = null;
  _saveIdleId: number | null = null;
  _pendingSave = false;
  /** The last save that did not reach storage; null while saving is healthy. */
  _saveError: { reason: string; at: number } | null = null;
  _saveErrorAlerted = false;
  /** The project on its way into a file. */
  _projectExport: Promise<Exported | null> | null = null;
  /** Ends with the last file that the app was opened with. */
  _pendingOpens: Promise<void> = Promise.resolve();
  /** From a wish that would throw the project away until it is clear whether it may. */
  _unsavedInQuestion = false;
  _factoryResetPending = false;
  /** Another tab has the project, and the settings with it. */
  _passedOn = false;
  /** The project as the last visit left it, or the packaged one: what the store is seeded with. */
  _loadedProject: Readonly<Record<string, unknown>> | null = null;
  _storeSeeded = false;
  /** The engine could not read its own project at the start, and holds none until New or Load. */
  _projectRefused = false;
}

class ClipboardFields {
  /** The track that an open load into a new track made: it sounds, but is not part of the document yet. */
  _provisionalPad: TrackId | null = null;
  _previewPadVal: TrackId | null = null;
  _stepClipboard = false;
  /** What was last copied, by kind. The copies themselves are the store's. */
  _clipboard: Record<'pad' | 'track' | 'step', unknown> & {
    pattern: { readonly kind: 'full' | 'steps' } | null;
    mod: CopiedMod<ModKind> | null;
    lane: CopiedMod<'lane'> | null;
  } = {
    pad: null,
    track: null,
    step: null,
    pattern: null,
    mod: null,
    lane: null,
  };
}

/** Which screen is up, what lies under it, and what holds it still. */
class ViewFields {
  activeView: ViewName = 'sequencer';
  /** The views under the one that is up, oldest first: where Back leads. */
  _viewTrail: ViewName[] = [];
  /** How many open voice browsers hold the view still. */
  _viewHolds = 0;
  /** The pattern that a Program Change asked for meanwhile. */
  _heldPatternSelect: PatternId | null = null;
  /** Whether the transport has moved on meanwhile. */
  _heldFollow = false;
  /** Whether the layout is the upright one. Follows the screen, not the preference. */
  portraitMode = false;
  readonly _fileStore = new FileStore();
}

/** Every field but the store bridge's, freshly made. */
export function viewFields() {
  return {
    ...new PreferenceFields(),
    ...new SampleFields(),
    ...new SettingsFields(),
    ...new HealthFields(),
    ...new TransportFields(),
    ...new GridFields(),
    ...new SidebarFields(),
    ...new TrackMeterFields(),
    ...new EditorFields(),
    ...new MidiFields(),
    ...new ControllerFields(),
    ...new SaveFields(),
    ...new ClipboardFields(),
    ...new ViewFields(),
  };
}
