/**
 * What of the device preferences is stored, and what is taken back. The record has no version: each value passes its
 * own check or leaves its field as it was, so a stray or damaged one costs nobody the others.
 */
import { LFO_QUALITY_IDS, type MidiRig, PERF_MODE_IDS, SHARING_IDS } from '../../vocabulary';
import { SHORT_EDGE_MARGIN_MAX } from '../shell/app_shell';
import type { PreferenceFields } from '../shell/fields';
import { FILE_FOLDER_KINDS } from '../shell/file_kinds';

type Preferences = { -readonly [F in keyof PreferenceFields]: PreferenceFields[F] };
/** The value to take, or undefined when the stored one is none. */
type Check<T> = (stored: unknown) => T | undefined;

export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

const flag: Check<boolean> = (v) => (typeof v === 'boolean' ? v : undefined);
const text: Check<string> = (v) => (typeof v === 'string' ? v : undefined);
const record: Check<object> = (v) => (isRecord(v) ? v : undefined);
const oneOf =
  <T extends string>(...names: readonly T[]): Check<T> =>
  (v) =>
    names.find((name) => name === v);
/** A name of one of the engine's tables. */
const nameIn = <T extends string>(table: Readonly<Record<T, number>>) => oneOf(...(Object.keys(table) as T[]));
const between =
  (min: number, max: number): Check<number> =>
  (v) =>
    typeof v === 'number' && Number.isFinite(v) && v >= min && v <= max ? v : undefined;
const wholeBetween =
  (min: number, max: number): Check<number> =>
  (v) => {
    const number = between(min, max)(v);
    return number === undefined ? undefined : Math.trunc(number);
  };
/** A record of whatever was kept by name; entries that fail the check are left out. */
const each =
  <T>(check: Check<T>): Check<Readonly<Record<string, T>>> =>
  (v) => {
    if (!isRecord(v)) return undefined;
    const taken = Object.entries(v).map(([name, entry]) => [name, check(entry)] as const);
    return Object.fromEntries(taken.filter(([, entry]) => entry !== undefined)) as Record<string, T>;
  };

const level = between(0, 1);
const qualities: readonly number[] = Object.values(LFO_QUALITY_IDS);

const folder: Check<PreferenceFields['fileFolders'][string]> = (v) => {
  if (!isRecord(v) || typeof v.location !== 'string' || typeof v.folder !== 'string') return undefined;
  const place = { location: v.location, folder: v.folder };
  return typeof v.scroll === 'number' && v.scroll > 0 ? { ...place, scroll: v.scroll } : place;
};

const folders: Check<PreferenceFields['fileFolders']> = (v) => {
  const known = each(folder)(v);
  return known && Object.fromEntries(FILE_FOLDER_KINDS.flatMap((kind) => (known[kind] ? [[kind, known[kind]]] : [])));
};

const names: Check<readonly string[]> = (v) =>
  Array.isArray(v) ? [...new Set(v.filter((name) => typeof name === 'string' && name))] : undefined;

/** By field, in the order of the record. */
const CHECKS: { readonly [F in keyof Preferences]: Check<Preferences[F]> } = {
  audioPerfMode: nameIn(PERF_MODE_IDS),
  audioSharing: nameIn(SHARING_IDS),
  audioBufMult: wholeBetween(0, 64),
  audioSrHint: wholeBetween(0, Number.MAX_SAFE_INTEGER),
  audioDeviceKey: text,
  _midiCompByRoute: each(between(0, Number.MAX_VALUE)),
  lfoQuality: (v) => (typeof v === 'number' ? qualities.find((id) => id === Math.trunc(v)) : undefined),
  backgroundBehaviour: oneOf('off', 'keep'),
  keepDeviceAwake: flag,
  followPlaying: flag,
  silentStepEntry: flag,
  orientationMode: oneOf('landscape', 'portrait', 'auto'),
  shortEdgeMargin: wholeBetween(0, SHORT_EDGE_MARGIN_MAX),
  kbSize: oneOf('small', 'large'),
  kbHideOffScale: flag,
  kbFullWidth: flag,
  signKey: flag,
  hideQuickStart: flag,
  hideGestureHint: flag,
  _autoRecordMode: oneOf('replace', 'overdub'),
  recordQuantize: flag,
  recordPlayThrough: flag,
  kbHold: flag,
  kbAccent: flag,
  kbLowVelocity: level,
  kbAccentVelocity: level,
  recordMetronome: flag,
  recordLeadingClicks: flag,
  metronomeLevel: level,
  metronomeAccent: flag,
  fileFolders: folders,
  randomizeSteps: each(record),
  randomizeVary: each(record),
  randomizeNew: each(record),
  randomizeSoundMode: each(text),
  bleRemembered: names,
  bleAuto: flag,
  // The engine reads it leniently, so it may hold more than this version knows.
  midiRig: (v) => (isRecord(v) ? (v as unknown as MidiRig) : undefined),
};

const FIELDS = Object.keys(CHECKS) as (keyof Preferences)[];
/** The record names a value without the mark that its field may carry. */
const keyOf = (field: string): string => field.replace(/^_/, '');

export type PreferencesRecord = Readonly<Record<string, unknown>>;

export function preferencesRecord(fields: Partial<Preferences>): PreferencesRecord {
  return Object.fromEntries(FIELDS.map((field) => [keyOf(field), fields[field]]));
}

/** The fields whose stored value passed its check. */
export function takenPreferences(stored: unknown): Partial<Preferences> {
  if (!isRecord(stored)) return {};
  const taken = FIELDS.map((field) => {
    const key = keyOf(field);
    return [field, Object.hasOwn(stored, key) ? CHECKS[field](stored[key]) : undefined] as const;
  });
  return Object.fromEntries(taken.filter(([, value]) => value !== undefined));
}
