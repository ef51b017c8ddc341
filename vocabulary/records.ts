/**
 * The project's records as they are stored, sent in views and read by the audio thread. All of them are immutable:
 * a change is another object. A field marked optional is left out at its default and never written as null.
 */
import type { CtrlId, KitId, LaneId, NoteId, PatternId, RowId, TrackId } from './ids';

/** A stored parameter value: numbers, choices by name, switches. Numbers may come as digits in a text. */
export type ParamValue = number | string | boolean;
export type ParamMap = { readonly [name: string]: ParamValue };

export type ModKind = 'env' | 'lfo';
/** A modulator as edits and orders name it. */
export type ModRef = readonly [kind: ModKind, id: number];

/** A breakpoint: place and value in 0..1 and the bend of the segment that leaves it. */
export interface CurvePoint {
  readonly t: number;
  readonly v: number;
  readonly b: number;
}

export interface LfoDef {
  readonly id: number;
  readonly target: string;
  readonly syncToClock: boolean;
  readonly speed: number;
  readonly syncDiv: string;
  readonly type: string;
  readonly wave: string;
  readonly offset: number;
  readonly depth: number;
}

export interface EnvDef {
  readonly id: number;
  readonly target: string;
  readonly depth: number;
  readonly attack: number;
  readonly decay: number;
  readonly sustain: number;
  readonly release: number;
  readonly curve: number;
  readonly velocity: number;
  readonly retrigger?: boolean;
  /** Two or more make the envelope a drawn one. */
  readonly points?: readonly CurvePoint[];
  readonly sustainMode?: string;
  readonly sustainStart?: number;
  readonly sustainLength?: number;
  readonly timeSecs?: number;
  readonly timeSteps?: number;
  readonly timeSync?: boolean;
}

export interface PadMidi {
  readonly outputId: string;
  readonly inputId: string;
  readonly channel: number;
  readonly delay: number;
  readonly echo: boolean;
  readonly bankMsb: number;
  readonly bankLsb: number;
  readonly program: number;
  readonly noteChannel: number;
  readonly noteStart: number;
  readonly noteEnd: number;
  readonly record: boolean;
}

export interface CcControl {
  readonly id: CtrlId;
  readonly ccNum: number;
  readonly value: number;
  readonly name?: string;
  readonly kind?: string;
  readonly inputCc?: number;
  readonly inputKind?: string;
  readonly min?: number;
  readonly max?: number;
  readonly curve?: string;
}

export interface CcMapEntry {
  readonly cc: number;
  readonly min: number;
  readonly max: number;
  readonly kind?: string;
  readonly bend?: number;
  readonly inMin?: number;
  readonly inMax?: number;
  readonly inCurve?: string;
}
export type CcMap = { readonly [key: string]: CcMapEntry };

/** A track's sound and settings: one pad of a kit. */
export interface Pad {
  readonly id: TrackId;
  readonly params: ParamMap;
  readonly name?: string;
  readonly voiceName?: string;
  readonly midi?: PadMidi;
  readonly ccMap?: CcMap;
  readonly ccControls?: readonly CcControl[];
  readonly envs?: readonly EnvDef[];
  readonly lfos?: readonly LfoDef[];
  readonly modOrder?: readonly ModRef[];
  readonly nextModId?: number;
}

/** A kit as documents and the `kits:` views carry it, pads in track order. */
export interface Kit {
  readonly id: KitId;
  readonly name: string;
  readonly pads: readonly Pad[];
  readonly fxParams: ParamMap;
  readonly inChannel?: number;
  readonly inDeviceId?: string;
  readonly ccMap?: CcMap;
}

export interface Note {
  readonly id: NoteId;
  readonly velocity: number;
  /** In cells from the entry's head, down to -0.25. */
  readonly position: number;
  /** In cells. */
  readonly length: number;
  readonly noteNum: number;
  readonly retrigger?: number;
  readonly chance?: number;
  readonly condition?: string;
}

/** A step's own sound, laid over the track's while `enabled`. */
export interface VoiceOverride {
  readonly enabled: boolean;
  readonly channelLevel?: boolean;
  readonly voice: {
    readonly params: ParamMap;
    readonly envs?: readonly EnvDef[];
    readonly lfos?: readonly LfoDef[];
    readonly modOrder?: readonly ModRef[];
  };
  readonly suppressEnvTargets?: readonly string[];
  readonly suppressLfoTargets?: readonly string[];
}

export interface Step {
  readonly active: boolean;
  readonly notes: readonly Note[];
  readonly chance?: number;
  readonly condition?: string;
  readonly span?: number;
  readonly voiceOverride?: VoiceOverride;
  readonly portamento?: boolean;
  readonly legato?: boolean;
}
export type StepList = readonly (Step | null)[];

/** Lane points hold places on the target's taper, not values. */
export interface Lane {
  readonly id: LaneId;
  readonly target: string;
  readonly stepCount: number;
  readonly lengthBeats: number;
  readonly snapToSteps: boolean;
  readonly points: readonly CurvePoint[];
}

/** A track's cells in one pattern: how many, over how many quarter notes, how swung. */
export interface TrackTiming {
  readonly steps: number;
  readonly beats: number;
  readonly swing: number;
}

/** Everything of a pattern but its cells and lanes. `tracks` follows the kit's track order. */
export interface PatternHead {
  readonly id: PatternId;
  readonly tracks: { readonly [track: TrackId]: TrackTiming };
  readonly patternBeats: number;
  readonly bpm: number;
  readonly kitId: KitId;
  readonly chainMode: 'repeat' | 'chain';
  readonly chainRepeat: number;
  readonly chainNext: PatternId | null;
  readonly name: string;
  readonly transpose: number;
  readonly scale: string;
  readonly root: number;
}

export interface SongRow {
  readonly id: RowId;
  readonly pattern: PatternId;
  readonly repeats: number;
  readonly beats: number | null;
  readonly offset?: number;
  readonly bpm: number | null;
  readonly transpose?: number;
  readonly disabled?: readonly TrackId[];
}

export interface SoundRef {
  readonly hash: string;
  readonly name: string;
}

/** A kit inside the tree: its pads by id, so that one track's edit shares all others. */
export interface KitBranch {
  readonly order: readonly TrackId[];
  readonly pads: { readonly [track: TrackId]: Pad };
  readonly fxParams: ParamMap;
  readonly inChannel: number;
  readonly inDeviceId: string;
  readonly ccMap: CcMap;
}

/**
 * The whole project, cut into the branches that the views show: a view has moved exactly when its branch is another
 * object. Engine, audio thread and offline renders all read this one shape.
 */
export interface Project {
  readonly cursor: { readonly currentSongPattern: PatternId; readonly octave: number };
  readonly info: {
    readonly name: string;
    readonly description: string;
    readonly baseTuning: number;
    readonly timeSigNum: number;
    readonly timeSigDen: number;
    readonly stepsPerPage: number;
  };
  readonly patterns: readonly PatternHead[];
  readonly cells: { readonly [pattern: PatternId]: { readonly [track: TrackId]: StepList } };
  readonly lanes: { readonly [pattern: PatternId]: { readonly [track: TrackId]: readonly Lane[] } };
  readonly kitIndex: readonly { readonly id: KitId; readonly name: string }[];
  readonly kits: { readonly [kit: KitId]: KitBranch };
  readonly song: readonly SongRow[];
  readonly samples: readonly SoundRef[];
  readonly perTrackMidi: { readonly in: boolean; readonly out: boolean };
}
