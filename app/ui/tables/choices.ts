// Choices over what the engine defines: arpeggiator, voices, track settings, effects, audio. Values and bounds are the
// engine's, order and words the view's. An option is a value and its text.

import {
  ARP_BOUNDS,
  ARP_RATE_RATIOS,
  LFO_QUALITY_IDS,
  MAX_POLYPHONY,
  PERF_MODE_IDS,
  REVERB_TYPE_VALUES,
  SHARING_IDS,
  SYNC_DIVISIONS,
} from '../../../vocabulary';
import { checkCovers } from './coverage';

export type Option<V extends string | number = string> = readonly [value: V, label: string];

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i);

export const ARP_TYPE_VALUES = range(0, ARP_BOUNDS.typeCount - 1);
export const ARP_TYPE_LABELS = ['Up', 'Down', 'Up/Down', 'Down/Up', 'Random', 'As-played'] as const;
export const ARP_RATE_VALUES = range(0, ARP_RATE_RATIOS.length - 1);
/** Periods in steps, slowest first, so that turning up speeds up. */
// biome-ignore format: a scale of its own
export const ARP_RATE_LABELS = [
  '4', '3', '2', '3/2', '4/3', '1', '3/4', '2/3', '1/2', '1/3', '1/4', '1/6', '1/8', '1/12', '1/16',
] as const;
export const ARP_PULSES_VALUES = range(0, ARP_BOUNDS.pulsesMax);
export const ARP_PULSES_LABELS = ARP_PULSES_VALUES.map((count) => (count === 0 ? 'Off' : String(count)));
export const ARP_LENGTH_VALUES = range(1, ARP_BOUNDS.lengthMax);
export const ARP_RATCHET_VALUES = range(1, ARP_BOUNDS.ratchetMax);

/** The rate labels are read as numbers and must name the engine's own ratios. */
export function checkArpLabels(types: readonly string[], rates: readonly string[], ratios: readonly number[]): void {
  if (types.length !== ARP_BOUNDS.typeCount) {
    throw new Error(`ARP_TYPE_LABELS has ${types.length} entries, the engine has ${ARP_BOUNDS.typeCount}`);
  }
  if (rates.length !== ratios.length) {
    throw new Error(`ARP_RATE_LABELS has ${rates.length} entries, the engine has ${ratios.length}`);
  }
  rates.forEach((label, i) => {
    const [over, under = '1'] = label.split('/');
    const value = Number(over) / Number(under);
    if (Math.abs(value - ratios[i]) <= 0.000001) return;
    throw new Error(
      `arp rate label "${label}" (= ${value}) does not match the engine's ratio ${ratios[i]} at index ${i}`,
    );
  });
}
checkArpLabels(ARP_TYPE_LABELS, ARP_RATE_LABELS, ARP_RATE_RATIOS);

export const PERF_MODE_LABELS: Readonly<Record<keyof typeof PERF_MODE_IDS, string>> = {
  lowLatency: 'Low latency',
  none: 'None (default)',
  powerSaving: 'Power saving',
};
export const SHARING_LABELS: Readonly<Record<keyof typeof SHARING_IDS, string>> = {
  shared: 'Shared',
  exclusive: 'Exclusive (lowest latency, may fail)',
};
/** Best first. */
export const LFO_QUALITY_LABELS: Readonly<Record<keyof typeof LFO_QUALITY_IDS, string>> = {
  maximum: 'Maximum',
  high: 'High',
  standard: 'Standard',
  performance: 'Performance',
};
for (const [name, labels, ids] of [
  ['PERF_MODE_LABELS', PERF_MODE_LABELS, PERF_MODE_IDS],
  ['SHARING_LABELS', SHARING_LABELS, SHARING_IDS],
  ['LFO_QUALITY_LABELS', LFO_QUALITY_LABELS, LFO_QUALITY_IDS],
] as const) {
  checkCovers(`${name} does not cover the engine vocabulary`, Object.keys(labels), Object.keys(ids));
}

/** What a new step of a track is seeded with. */
export const DEFAULT_NOTE_OPTS: readonly Option[] = [
  ['c4', 'C4'],
  ['last', 'Last used'],
  ['none', 'None'],
];
export const PITCH_MODE_OPTS: readonly Option[] = [
  ['fixed', 'Fixed'],
  ['note', 'Follows note'],
  ['noteTranspose', 'Follows transpose and scale'],
];
/** Semitones. */
export const PITCH_BEND_RANGE_OPTS: readonly Option<number>[] = [0, 1, 2, 3, 5, 7, 12, 24].map((semitones) => [
  semitones,
  semitones === 0 ? 'Off' : `±${semitones}`,
]);

/** As a track's In channel: it takes no MIDI at all. */
export const MIDI_CHANNEL_NONE = 0;
export const MIDI_CHANNEL_OPTS: readonly Option<number>[] = [
  [MIDI_CHANNEL_NONE, 'None'],
  ...range(1, 16).map((channel) => [channel, `Ch ${channel}`] as const),
];

export const REVERB_TYPE_LABELS: readonly Option[] = REVERB_TYPE_VALUES.map((type) => [
  type,
  type[0].toUpperCase() + type.slice(1),
]);

/** The kit's delay holds at most this. */
const DELAY_MAX_BEATS = 64;
export const DELAY_SYNC_DIVISIONS: readonly string[] = SYNC_DIVISIONS.filter(
  ({ beats }) => beats <= DELAY_MAX_BEATS,
).map(({ label }) => label);
/** Slowest first. The label is what is stored, so the order is only for show. */
export const LFO_SYNC_DIVISIONS: readonly string[] = SYNC_DIVISIONS.map(({ label }) => label).reverse();

/** Small steps low down, doubling at the top. */
export const VOICE_COUNT_CHOICES = [1, 2, 3, 4, 6, 8, 12, 16, 24, 32, 48, 64] as const;

/** The Voices choices of a track, its own count among them even off the list: opening a form changes nothing. */
export function voiceCountOptions(current: unknown): Option[] {
  const held = Math.min(MAX_POLYPHONY, Math.max(1, Math.round(Number(current)) || 1));
  const counts = new Set([...VOICE_COUNT_CHOICES.filter((count) => count <= MAX_POLYPHONY), MAX_POLYPHONY, held]);
  return [...counts].sort((a, b) => a - b).map((count) => [String(count), String(count)]);
}
