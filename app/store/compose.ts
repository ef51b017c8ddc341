// The store's sparse records made dense, in the order the screen shows them.

import {
  type KitId,
  type Lane,
  type Note,
  type PatternHead,
  type PatternId,
  STEP_DEFAULTS,
  type Step,
  TRACK_ABSENT,
  type TrackTiming,
  type VoiceOverride,
} from '../../vocabulary';
import type { LanesView, ShownKit, StepsView, StoredTrack } from './views';

export interface DenseStep {
  readonly active: boolean;
  readonly notes: readonly Note[];
  readonly chance: number;
  readonly condition: string;
  readonly portamento: boolean;
  readonly legato: boolean;
  readonly span: number;
  readonly voiceOverride: VoiceOverride | null;
}

export interface SlotTrack extends TrackTiming {
  readonly pattern: { readonly steps: readonly DenseStep[] };
  readonly shade: string;
  readonly automation: readonly Lane[];
}

/** A pattern as drawing code reads it. Its place in the list is asked for when it is needed. */
export interface Slot {
  readonly id: PatternId | null;
  readonly name: string;
  readonly bpm: number;
  readonly kitId: KitId | null;
  readonly chainMode: 'repeat' | 'chain';
  readonly chainRepeat: number;
  readonly chainNext: PatternId | null;
  readonly patternBeats: number;
  readonly transpose: number;
  readonly scale: string;
  readonly root: number;
  /** One for each pad of the pattern's kit, in its order. */
  readonly tracks: readonly SlotTrack[];
  /** Drawn before the project has landed. */
  readonly pending: boolean;
}

/** Tracks of the grid that is drawn before anything is known. */
export const PAD_COUNT = 32;

/** Readers index any cell up to here without asking whether it exists. */
const CELLS_MIN = 128;

export function normStep(stored: Step | null | undefined): DenseStep {
  return {
    active: Boolean(stored?.active),
    notes: stored?.notes ?? [],
    chance: stored?.chance ?? STEP_DEFAULTS.chance,
    condition: stored?.condition ?? STEP_DEFAULTS.condition,
    portamento: Boolean(stored?.portamento),
    legato: Boolean(stored?.legato),
    span: stored?.span ?? STEP_DEFAULTS.span,
    voiceOverride: stored?.voiceOverride ?? null,
  };
}

/** All empty cells of a pattern are this one: most of a large grid is nothing. */
const EMPTY_STEP: DenseStep = Object.freeze({ ...normStep(null), notes: Object.freeze([]) });

function composeTrack(stored: StoredTrack | TrackTiming, lanes: readonly Lane[] | undefined, cells: number): SlotTrack {
  const sparse = 'pattern' in stored ? stored.pattern.steps : [];
  const steps = sparse.map((step) => (step ? normStep(step) : EMPTY_STEP));
  const needed = Math.max(CELLS_MIN, cells, stored.steps);
  while (steps.length < needed) steps.push(EMPTY_STEP);
  return {
    pattern: { steps },
    steps: stored.steps,
    beats: stored.beats,
    swing: stored.swing,
    shade: ('shade' in stored && stored.shade) || '',
    automation: lanes ?? [],
  };
}

export function composeSlot(
  head: PatternHead,
  kit: ShownKit | null,
  steps: StepsView | null,
  lanes: LanesView | null,
): Slot {
  const timing = steps?.tracks ?? head.tracks;
  const cells = Math.max(1, Math.round((head.patternBeats || 4) * 4));
  return {
    id: head.id ?? null,
    name: head.name ?? '',
    bpm: head.bpm,
    kitId: head.kitId,
    chainMode: head.chainMode,
    chainRepeat: head.chainRepeat,
    chainNext: head.chainNext ?? null,
    patternBeats: head.patternBeats,
    transpose: head.transpose ?? 0,
    scale: head.scale ?? 'chromatic',
    root: head.root ?? 0,
    tracks: (kit?.pads ?? []).map(({ id }) => composeTrack(timing?.[id] ?? TRACK_ABSENT, lanes?.[id], cells)),
    pending: false,
  };
}

/** What readers get before the project has landed, and past the end of the pattern list. */
export function pendingSlot(): Slot {
  return {
    id: null,
    name: '',
    bpm: 120,
    kitId: null,
    chainMode: 'repeat',
    chainRepeat: 1,
    chainNext: null,
    patternBeats: 4,
    transpose: 0,
    scale: 'chromatic',
    root: 0,
    tracks: Array.from({ length: PAD_COUNT }, () => composeTrack(TRACK_ABSENT, undefined, CELLS_MIN)),
    pending: true,
  };
}

/** What a pattern at place `i` of the list is called on screen; null stands for one without a name. */
export function patternLabel(pattern: { readonly name?: string } | null, i: number): string {
  return pattern?.name || `Pattern ${i + 1}`;
}

/** The pattern select's text for the pattern at place `i`. */
export function patternKitLabel(pattern: Pick<Slot, 'name' | 'kitId'>, i: number, kits: readonly ShownKit[]): string {
  const name = patternLabel(pattern, i);
  const kit = kits.find(({ id }) => id === pattern.kitId)?.name;
  return kit ? `${name} (${kit})` : name;
}
