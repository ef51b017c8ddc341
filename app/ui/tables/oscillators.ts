// What the oscillator section of a voice offers.

import {
  type ChoiceOf,
  OSC_LOOP_VALUES,
  OSC_MOD_KINDS,
  OSC_MODS,
  OSC_SEND_VALUES,
  OSC_TYPE_VALUES,
  type OscMod,
  type OscModKind,
  ownValue,
} from '../../../vocabulary';
import { checkCovers, engineVocabOptions } from './coverage';

/** "Disabled" leads: an oscillator past the first reads off, then on. */
const OSC_TYPE_LABELS = {
  disabled: 'Disabled',
  sine: 'Sine',
  triangle: 'Triangle',
  square: 'Square',
  saw: 'Saw',
  morph: 'Morph',
  noise: 'Noise',
  pcm: 'Sample',
  wavetable: 'Wavetable',
} as const satisfies Readonly<Record<(typeof OSC_TYPE_VALUES)[number], string>>;

/** Where a source enters the chain of Filter 1, Shaper, Filter 2 and amplifier. */
const OSC_SEND_LABELS = {
  filter1: 'Filter 1',
  shaper: 'Shaper',
  filter2: 'Filter 2',
  direct: 'Direct (skip both)',
} as const satisfies Readonly<Record<ChoiceOf<'osc1Send'>, string>>;

const OSC_LOOP_LABELS = { off: 'Off', loop: 'Loop', pingpong: 'Ping-pong' } as const;

function inOrderOf<V extends string>(labels: Readonly<Record<V, string>>, vocab: readonly V[], name: string) {
  return engineVocabOptions(Object.keys(labels) as V[], vocab, labels, name);
}

export const OSC_TYPE_OPTS = inOrderOf(OSC_TYPE_LABELS, OSC_TYPE_VALUES, 'OSC_TYPE_OPTS');
export const OSC_SEND_OPTS = inOrderOf(OSC_SEND_LABELS, OSC_SEND_VALUES, 'OSC_SEND_OPTS');
export const OSC_LOOP_OPTS = inOrderOf(OSC_LOOP_LABELS, OSC_LOOP_VALUES, 'OSC_LOOP_OPTS');

/** In the order in which an oscillator's Mod lists them. */
export const OSC_MOD_KIND_LABELS: Readonly<Record<OscModKind, string>> = {
  pm: 'PM',
  fm: 'FM',
  am: 'AM',
  softsync: 'Soft sync',
  sync: 'Hard sync',
  ring: 'Ring',
};
checkCovers(
  'OSC_MOD_KIND_LABELS does not cover the engine routing kinds (OSC_MOD_KINDS)',
  Object.keys(OSC_MOD_KIND_LABELS),
  Object.keys(OSC_MOD_KINDS),
);

/** What oscillator `n`'s Mod offers; null for the carrier, which modulates nothing. */
export function oscModOptions(n: number): (readonly [value: string, label: string])[] | null {
  const mods = ownValue(OSC_MODS, n);
  if (!mods) return null;
  const routings = Object.entries(OSC_MOD_KIND_LABELS).flatMap(([kind, word]) =>
    mods.filter((mod) => mod.kind === kind).map(({ name, to }) => [name, `${word} osc ${to}`] as const),
  );
  return [['none', 'None'], ...routings];
}

/** The routing a stored Mod value names, null where the engine plays none. */
export function oscModOf(n: number, value: unknown): OscMod | null {
  return ownValue(OSC_MODS, n)?.find(({ name }) => name === value) ?? null;
}
