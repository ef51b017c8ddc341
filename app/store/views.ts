// The slices in which the engine hands out its store. Each travels with a generation of its own; records are sparse.

import type {
  Kit,
  KitId,
  Lane,
  ParamValue,
  PatternHead,
  PatternId,
  SongRow,
  SoundRef,
  StepList,
  TrackId,
  TrackTiming,
} from '../../vocabulary';

export interface MetaView {
  readonly version: number;
  readonly name: string;
  readonly description: string;
  readonly octave: number;
  readonly baseTuning: number;
  readonly timeSigNum?: number;
  readonly timeSigDen?: number;
  readonly stepsPerPage?: number;
  readonly currentSongPattern: PatternId | null;
  /** Every pattern in order, without its cells. */
  readonly slots: readonly PatternHead[];
}

export interface KitEntry {
  readonly id: KitId;
  readonly name: string;
}
/** A kit as readers meet it: without `pads` until its own view has landed. */
export type ShownKit = KitEntry & Partial<Kit>;

/** What a connected device is sent of the clock and the transport. */
export interface MidiSyncDevice {
  readonly stableId: string;
  readonly sendClock: boolean;
  readonly sendTransport: boolean;
  /** Negative is early. */
  readonly delayMs: number;
}

export interface MidiView {
  readonly midiInputId: string;
  readonly midiOutputId: string;
  readonly midiLatencyComp: number;
  readonly midiClockInId: string;
  readonly midiProgramChangeInId?: string;
  readonly midiCcTail?: number;
  readonly midiCcRate?: number;
  readonly midiReceiveClock: boolean;
  readonly midiReceiveStartStop: boolean;
  readonly ccTakeover: string;
  readonly midiInRoute: string;
  readonly midiSyncDevices?: readonly MidiSyncDevice[];
}

export interface HistoryView {
  readonly undoDepth: number;
  readonly redoDepth: number;
}

export interface MemoryView {
  readonly ceilingOn: boolean;
  readonly ceilings: readonly { readonly pad: TrackId; readonly ceiling: number; readonly budget: number }[];
}

export interface StoredTrack extends TrackTiming {
  readonly pattern: { readonly steps: StepList };
  /** The grid's beat shading, one character a cell. */
  readonly shade: string;
}

export interface StepsView {
  readonly patternBeats: number;
  readonly tracks: { readonly [track: TrackId]: StoredTrack };
}

export interface LanesView {
  readonly [track: TrackId]: readonly Lane[];
}

interface ProjectViews {
  readonly meta: MetaView;
  readonly samples: readonly SoundRef[];
  readonly kits: readonly KitEntry[];
  readonly song: readonly SongRow[];
  readonly midi: MidiView;
  readonly history: HistoryView;
  readonly memory: MemoryView;
}

export type ViewData<V extends string> = V extends keyof ProjectViews
  ? ProjectViews[V]
  : V extends `kits:${string}`
    ? Kit
    : V extends `steps:${string}`
      ? StepsView
      : V extends `automation:${string}`
        ? LanesView
        : unknown;

export type PatternViewKind = 'steps' | 'automation';
export type PatternViewName<K extends PatternViewKind = PatternViewKind> = K extends PatternViewKind
  ? `${K}:${PatternId}`
  : never;

/** What the screen needs from the first moment on. */
export const PROJECT_VIEWS = ['meta', 'samples', 'kits', 'song', 'midi', 'history', 'memory'] as const;

/** Sent again at every generation, since the store cannot tell whether they moved: no sign of a changed project. */
export const CHROME_VIEWS: ReadonlySet<string> = new Set(['history', 'memory']);

export function isKitView(view: string): boolean {
  return view === 'kits' || view.startsWith('kits:');
}

/** The pattern that a per-pattern view belongs to; null for every other view. */
export function patternOfView(view: string): string | null {
  return /^(?:steps|automation):(.+)$/.exec(view)?.[1] ?? null;
}

/** One view as the cache holds it. A landing replaces it whole. */
export interface Snapshot {
  readonly gen: number;
  readonly data: unknown;
}

/** The part of the engine that this folder speaks to. An engine may lack any of it. */
export interface StoreEngine {
  generation?(answer: (gen: number) => void): void;
  snapshot?(view: string, answer: (json: string | null) => void): void;
  changedViews?(since: number, views: string[], answer: (json: string | null) => void): void;
  applyEdit?(json: string, answer: (gen: number) => void): void;
  checkpoint?(): void;
  undo?(answer: (stepped: number) => void): void;
  redo?(answer: (stepped: number) => void): void;
  setStoreChangeListener?(changed: () => void): boolean;
  previewKitFxParam?(kitId: KitId, name: string, value: ParamValue): void;
  flushKitFxPreviews?(): void;
}
