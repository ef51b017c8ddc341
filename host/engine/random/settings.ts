/** What a roll is asked to do: where each machine starts, and how settings that a device has remembered are read. */
import type { PadType } from '../../../vocabulary';
import type { Raw } from '../store/reader';
import { ANY, CHARACTERS } from './characters';

const SECTIONS = ['oscillators', 'filter', 'envelopes', 'lfos', 'effects'] as const;
export type Section = (typeof SECTIONS)[number];
/** Which sections of a sound a roll touches. */
export type Sections = { readonly [S in Section]: boolean };

/**
 * Both notes lie within 0..127 and, once read, `low` is never above `high`. `maxLen` and
 * `maxNotes` are whole numbers with bounds of their own; the other numbers run from 0 to 1.
 */
export type StepSettings = {
  readonly low: number;
  readonly high: number;
  readonly density: number;
  readonly syncopation: number;
  readonly maxLen: number;
  readonly movement: number;
  readonly velocity: number;
  readonly velSpread: number;
  readonly fill: boolean;
  readonly chords: number;
  readonly maxNotes: number;
};
/**
 * `amount` runs from 0 to 1, and half of it is the furthest that a knob moves: at 0.3, up to 0.15
 * of its travel either way, and a quarter of that for the narrow ones.
 */
export type VarySettings = { readonly amount: number } & Sections;
export type NewSettings = { readonly character: string; readonly wavetables: string } & Sections;

export interface KindSettings {
  readonly steps: StepSettings;
  readonly vary: VarySettings;
  readonly new: NewSettings;
}
export type Kind = keyof KindSettings;

/**
 * Lists the keys of `KindSettings` by hand, so a kind added there is refused until it is named
 * here too.
 */
export const isKind = (kind: unknown): kind is Kind => kind === 'steps' || kind === 'vary' || kind === 'new';

const ALL: Sections = { oscillators: true, filter: true, envelopes: true, lfos: true, effects: true };

/** Lowest and highest note, and how many cells are filled. */
const PLAYED: { readonly [machine in PadType]: readonly [low: number, high: number, density: number] } = {
  drum: [60, 60, 0.35],
  mono: [36, 60, 0.5],
  poly: [48, 72, 0.3],
  midi: [48, 72, 0.4],
};

/** The machine's characters by name, "Any" last. */
export function characterNames(machine: PadType): string[] {
  // With no names for midi, its `character` can only be `ANY`.
  return machine === 'midi' ? [] : [...CHARACTERS[machine].map(({ name }) => name), ANY];
}

/**
 * Also the pattern for reading: `readSettings` takes its names, types and fallbacks from here, so
 * a setting without a default is dropped.
 */
export function defaultSettings(machine: PadType): KindSettings {
  const [low, high, density] = PLAYED[machine];
  return {
    steps: {
      low,
      high,
      density,
      syncopation: 0.3,
      maxLen: 2,
      movement: 0.3,
      velocity: 0.8,
      velSpread: 0.2,
      fill: false,
      chords: machine === 'poly' ? 0.5 : 0,
      maxNotes: 3,
    },
    vary: { amount: 0.3, ...ALL },
    new: { character: characterNames(machine)[0] ?? ANY, wavetables: 'none', ...ALL },
  };
}

/** Bounds other than 0..1. All of them are whole numbers. */
const WHOLE: { readonly [name: string]: readonly [min: number, max: number] } = {
  low: [0, 127],
  high: [0, 127],
  maxLen: [1, 16],
  maxNotes: [2, 4],
};
const WAVETABLES = ['none', 'presets', 'any'];

/**
 * A missing value is undefined, so its type differs from the default's and the default stands.
 */
function settled(machine: PadType, name: string, value: unknown, absent: unknown): unknown {
  if (typeof value !== typeof absent) return absent;
  if (name === 'character') return characterNames(machine).includes(value as string) ? value : absent;
  if (name === 'wavetables') return WAVETABLES.includes(value as string) ? value : absent;
  if (typeof value !== 'number') return value;
  // NaN counts as a number and would pass through the clamping below.
  if (!Number.isFinite(value)) return absent;
  const [min, max] = WHOLE[name] ?? [0, 1];
  // Rounds before clamping: a `maxLen` of 20.6 becomes 21, then 16, while a `density` of 1.4
  // becomes 1.
  return Math.min(max, Math.max(min, WHOLE[name] ? Math.round(value) : value));
}

/** Whatever a device has remembered becomes settings that can be rolled. */
export function readSettings<K extends Kind>(kind: K, machine: PadType, raw: Raw): KindSettings[K] {
  const absent = defaultSettings(machine)[kind];
  const read = Object.entries(absent).map(([name, value]) => [name, settled(machine, name, raw[name], value)]);
  const settings = Object.fromEntries(read);
  // Each bound was settled alone, so the two can still cross: a mono track with `low` 80 and no
  // `high` gets 80 and 60, turned here into 60 and 80.
  if (kind === 'steps' && settings.low > settings.high) {
    [settings.low, settings.high] = [settings.high, settings.low];
  }
  return settings;
}
