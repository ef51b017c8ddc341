/** What the engine answers, and what it is asked with, where that is a record. */
import type { CopyKind } from './bridge';
import type { KitId, PatternId, TrackId } from './ids';

/** What `loadProject` answers, as JSON text. */
export interface ProjectLoad {
  readonly ok: boolean;
  /** What the document carried that this build cannot keep. */
  readonly dropped?: readonly string[];
  readonly error?: 'tooNew' | 'corrupt';
  /** The sentence to show. */
  readonly message?: string;
  readonly detail?: string;
}

export interface ContentPlace {
  readonly pattern: PatternId;
  readonly track: TrackId;
}

export interface Content {
  readonly steps: readonly ContentPlace[];
  readonly lanes: readonly ContentPlace[];
}

/** How many semitones the notes can move before one leaves the range. */
export interface TransposeRange {
  readonly down: number;
  readonly up: number;
}

export interface VoiceLevel {
  readonly ok: boolean;
  readonly rmsDb?: number;
  readonly peakDb?: number;
  /** The Level that puts the voice on the reference. */
  readonly suggestedGain?: number;
  readonly message?: string;
}

export interface SaveOutcome {
  readonly ok: boolean;
  /** Declined, and nothing is wrong with the save on disk. */
  readonly refused?: boolean;
  readonly detail?: string;
}

export interface LiveFile {
  readonly ok: boolean;
  readonly source?: 'current' | 'previous' | 'absent';
  /** Edits replayed past the last save. */
  readonly recovered?: number;
  readonly dropped?: readonly string[];
  /** "restless" was not opened yet: the starts before this one broke off with it. Asked for once more, it is. */
  readonly error?: 'tooNew' | 'corrupt' | 'restless';
  readonly message?: string;
  readonly detail?: string;
}

export interface RecoveryPin {
  readonly name: string;
  readonly at: number;
  readonly bytes: number;
  readonly kind: CopyKind;
}

export interface RestoreNotice {
  readonly restored: boolean;
  /** In seconds; null when the backup carries no time. */
  readonly madeAt: number | null;
}

export type FileKind = 'project' | 'kit' | 'pattern' | 'voice';

export interface LostSample {
  readonly hash: string;
  readonly name: string;
  readonly error: string;
  readonly message: string;
}

export interface SaveAnswer {
  readonly ok: boolean;
  readonly bytes?: number;
  readonly lost?: readonly LostSample[];
  readonly error?: 'nothing' | 'failed';
  readonly message?: string;
}

export interface ImportAnswer {
  readonly ok: boolean;
  /** The kit that a kit or pattern import bound. */
  readonly kitId?: KitId | null;
  /** What the file carried that this build cannot keep. */
  readonly dropped?: readonly string[];
  readonly lost?: readonly LostSample[];
  /** The pattern it was to land in went meanwhile: nothing is wrong with the file. */
  readonly gone?: true;
  /** A project kept back over unsaved changes, until `fileOpenHeld`. */
  readonly held?: true;
  readonly error?: string;
  readonly message?: string;
}

/** The caller's own mistake: an answer to nobody. */
export interface Misuse {
  readonly misuse: string;
}

export interface OpenAnswer extends ImportAnswer {
  readonly kind?: FileKind;
  readonly pattern?: PatternId;
  readonly track?: TrackId | null;
}

/** A held project was let go. */
export interface LetGo {
  readonly ok: true;
  readonly dropped: true;
}

export interface MidiDevice {
  /** Good for this run only. */
  readonly id: number;
  readonly name: string;
  /** The one identity that may be stored. */
  readonly stableId: string;
  readonly manufacturer?: string | null;
  readonly inputs: number;
  readonly outputs: number;
  /** Another program holds the port to send to. */
  readonly sendBlocked: boolean;
}

/** The rig's settings by name; a patch names those to change. */
export type MidiRig = Readonly<Record<string, unknown>>;

export interface BlePicture {
  readonly status: 'ready' | 'unsupported' | 'off' | 'permission' | 'blocked' | 'location';
  readonly auto: boolean;
  readonly scanning: boolean;
  readonly remembered: readonly { readonly name: string; readonly state: string }[];
  readonly nearby: readonly string[];
}

export interface RemoteTransportEvent {
  readonly play: boolean;
  /** The stop also sent the song pointer to the first row. */
  readonly top: boolean;
}

export interface DeviceChangeEvent {
  readonly type: 'added' | 'removed' | 'held' | 'reacquired' | 'restart';
  readonly deviceId: number;
  readonly name: string;
  /** 0 when the rate did not change. */
  readonly sampleRate: number;
}

export interface AudioOutput {
  readonly key: string;
  readonly id: number;
  readonly type: number | string;
  readonly name: string;
  readonly label?: string | null;
}

export interface AudioOutputs {
  readonly devices: readonly AudioOutput[];
  readonly selected: Partial<Omit<AudioOutput, 'id'>> & { readonly key: string; readonly connected: boolean };
  /** The stream is silent because the picked output is absent. */
  readonly held: boolean;
}

export interface SamplePick {
  readonly ok: boolean;
  /** The sound's name in the project and in an oscillator's parameter. */
  readonly hash?: string;
  readonly existed?: boolean;
  readonly added?: boolean;
  readonly meta?: unknown;
  /** With oscillator -1: the frame size that a wavetable's file states, and the file's name. */
  readonly frame?: number;
  readonly name?: string;
  /** The track went while the user chose. */
  readonly gone?: true;
  readonly error?: string;
  readonly message?: string;
}

export interface SampleStatus {
  readonly hash: string;
  readonly state: 'resident' | 'loading' | 'missing' | 'unused';
  readonly rate: number | null;
  readonly channels: number | null;
  readonly frames: number | null;
  readonly bytes: number | null;
  readonly tooLong?: boolean;
}

export interface SampleStoreStats {
  readonly ok: boolean;
  readonly count?: number;
  readonly bytes?: number;
  readonly error?: string;
  readonly message?: string;
}

/** Not `ready` while the sound is not in memory. */
export type SampleOnsets =
  | { readonly ready: false }
  | { readonly ready: true; readonly onsets: readonly (readonly [frame: number, strength: number])[] };

export interface SamplePreviewStart {
  readonly ok: boolean;
  readonly token?: number;
  /** A newer start or a Stop came first. */
  readonly superseded?: true;
  readonly error?: string;
  readonly message?: string;
}

export interface SamplePreviewState {
  readonly phase: 'idle' | 'loading' | 'playing';
  /** The start that it concerns, 0 when idle. */
  readonly token: number;
}

export interface VoicePreview {
  readonly ok: boolean;
  readonly dropped?: readonly string[];
  readonly lost?: readonly LostSample[];
  /** The provisional track, where one was made. */
  readonly pad?: TrackId;
  readonly error?: string;
  readonly message?: string;
}

export type RandomKind = 'steps' | 'vary' | 'new';

export type RandomSettings = Readonly<Record<string, unknown>>;

export type RandomRequest =
  | {
      readonly op: 'roll';
      readonly pattern?: string;
      readonly track: string;
      readonly kind: RandomKind;
      readonly settings: RandomSettings;
      readonly seed: number;
      readonly table?: { readonly hash: string; readonly frame: number; readonly name: string };
    }
  | { readonly op: 'step'; readonly delta: -1 | 1 }
  | { readonly op: 'defaults'; readonly kind: RandomKind; readonly track: string }
  | { readonly op: 'wantsTable'; readonly track: string; readonly settings: RandomSettings; readonly seed: number };

export interface RandomAnswer {
  readonly ok: boolean;
  /** The roll that sounds, of `count`. */
  readonly at?: number;
  readonly count?: number;
  readonly kind?: RandomKind;
  readonly settings?: RandomSettings;
  readonly machine?: string;
  readonly characters?: readonly unknown[];
  readonly wants?: boolean;
  readonly message?: string;
}

/** `message` is a sentence to show. */
export interface FileStoreFailure {
  readonly ok: false;
  readonly code: 'NO_ROOT' | 'NOT_FOUND' | 'CANCELLED' | 'IO';
  readonly message: string;
}
export type FileStoreAnswer<T = unknown> = ({ readonly ok: true } & Readonly<T>) | FileStoreFailure;

export interface StoreRoot {
  readonly uri: string;
  readonly label: string;
}

export interface StoreEntry {
  readonly name: string;
  readonly isDir: boolean;
  readonly size: number;
  /** In ms. */
  readonly modified: number;
}

/** A stored file that can be read by its descriptor. */
export interface OpenFile {
  readonly fd: number;
  readonly size: number;
}

/** A file that is being written. It ends in exactly one commit or discard of `staged`. */
export interface StagedFile {
  readonly fd: number;
  readonly staged: string;
}
