// What modulators and automation lanes can drive, in words, and the one ordered list that every target picker reads.

import {
  AGGREGATE_TARGETS,
  type AggregateTarget,
  type AggregateTargetKey,
  MOD_TARGETS,
  type ModTarget,
  OSC_COUNT,
  OSC_TARGET_FAMILIES,
  type OscTargetSuffix,
  ownValue,
  type ParamName,
} from '../../engine/tables.gen';
import { checkWords } from './coverage';
import { OSC_TARGET_WORDS } from './osc_target_words';

type Words = Readonly<Record<string, string>>;

/** "osc2FreqEnv" reads "Osc2 Freq Env". */
export const OSC_TARGET_LABELS: Words = Object.fromEntries(
  OSC_TARGET_FAMILIES.flatMap(({ suffix, fromOsc }) =>
    Array.from({ length: OSC_COUNT - fromOsc + 1 }, (_, i) => {
      const osc = fromOsc + i;
      return [`osc${osc}${suffix}`, `Osc${osc} ${OSC_TARGET_WORDS[suffix as OscTargetSuffix]}`];
    }),
  ),
);

/** The same words under several keys: each key and label begin with their prefix. */
function prefixed(key: string, label: string, words: Words): Words {
  return Object.fromEntries(Object.entries(words).map(([suffix, word]) => [key + suffix, label + word]));
}

const FILTER_WORDS = {
  Mix: 'Mix',
  Freq: 'Freq',
  Q: 'Q',
  KeyTrack: 'Key',
  Gain: 'Gain',
  Drive: 'Growl',
  Comp: 'Body',
  FbHp: 'Bite',
  Disp: 'Disp',
  Fb: 'Feedback',
  Damp: 'Damp',
};
const sameWords = (...words: string[]): Words => Object.fromEntries(words.map((word) => [word, word]));
const EFFECT_WORDS = sameWords('Mix', 'Param1', 'Param2', 'Tone', 'Param3', 'Param4', 'Param5');

export const MOD_TARGET_LABELS: Words = {
  gain: 'Level',
  pan: 'Pan',
  reverbSend: 'Reverb send',
  delaySend: 'Delay send',
  ...prefixed('voice', '', {
    Attack: 'Attack',
    Hold: 'Hold',
    Decay: 'Decay',
    Sustain: 'Sustain',
    Release: 'Release',
    EnvCurve: 'Env Curve',
  }),
  drive: 'Drive',
  ...prefixed('click', 'Click', { Level: '', Freq: ' Freq', Decay: ' Decay', Tone: ' Tone', Var: ' Var' }),
  portamentoTime: 'Porta time',
  ...prefixed('unison', 'Unison ', sameWords('Detune', 'Spread', 'Blend', 'Curve')),
  ...prefixed('filter', 'Filter 1 ', FILTER_WORDS),
  ...prefixed('filter2', 'Filter 2 ', FILTER_WORDS),
  // Where an effect type names its knobs, the target reads as the knob does.
  ...prefixed('effect', 'Shaper ', EFFECT_WORDS),
  ...prefixed('effect2', 'Pad FX ', EFFECT_WORDS),
  ...prefixed('padComp', 'SC ', sameWords('Threshold', 'Ratio', 'Attack', 'Release', 'Knee', 'Makeup')),
  // Synced and free rate are one control to the player, and only one of them is offered at a time.
  arpRateHz: 'Arp Rate',
  ...prefixed(
    'arp',
    'Arp ',
    sameWords(
      'Type',
      'Rate',
      'Gate',
      'Octave',
      'Ratchet',
      'Velocity',
      'Decay',
      'Rotation',
      'Pulses',
      'Length',
      'Shift',
    ),
  ),
  ...OSC_TARGET_LABELS,
};
checkWords(
  "MOD_TARGET_LABELS is out of step with the engine's targets (tables.gen, MOD_TARGETS)",
  MOD_TARGET_LABELS,
  MOD_TARGETS.map(({ key }) => key),
  'No label for: ',
  'Label for unknown target: ',
);

export const AGGREGATE_TARGET_LABELS: Readonly<Record<AggregateTargetKey, string>> = {
  allOscFreq: 'All oscs freq',
  allOscTune: 'All oscs tune',
  allOscFine: 'All oscs fine',
  allOscLevel: 'All oscs level',
};
for (const { key } of AGGREGATE_TARGETS) {
  if (!AGGREGATE_TARGET_LABELS[key]) throw new Error(`No label for aggregate target ${key} (AGGREGATE_TARGETS).`);
}

/** Filter modes that give a shared knob a meaning of their own, by the suffix of its key in either filter. */
export const FILTER_MODE_KNOB_NAMES: Readonly<Record<string, Words>> = {
  formant: { Freq: 'Shift', Q: 'Sharp', Fb: 'Vowel' },
  modal: { Q: 'Decay', Disp: 'Modes', Comp: 'Position', Fb: 'Material' },
};

/** One target of the list: a parameter with its range, taper and flags, or several driven at once. */
export type LabelledTarget = (ModTarget | AggregateTarget) & { readonly label: string };

/** Every aggregate follows the target it belongs behind. */
function withAggregates(): readonly LabelledTarget[] {
  const aggregates = AGGREGATE_TARGETS.map((row) => ({ ...row, label: AGGREGATE_TARGET_LABELS[row.key] }));
  return MOD_TARGETS.flatMap((row): LabelledTarget[] => [
    { ...row, label: MOD_TARGET_LABELS[row.key] },
    ...aggregates.filter(({ after }) => after === row.key),
  ]);
}

export const PAD_LFO_TARGETS = withAggregates();
export const PAD_LFO_TARGET_MAP: ReadonlyMap<string, LabelledTarget> = new Map(
  PAD_LFO_TARGETS.map((target) => [target.key, target]),
);
/** What a MIDI track offers beside its controllers: the arpeggiator plays its chords too. */
export const ARP_MOD_TARGETS: readonly LabelledTarget[] = PAD_LFO_TARGETS.filter(({ key }) => key.startsWith('arp'));

const minimums: Readonly<Record<string, number>> = Object.fromEntries(MOD_TARGETS.map(({ key, min }) => [key, min]));

/** Null for what is no single target of the engine. */
export function modTargetMin(key: string): number | null {
  return ownValue(minimums, key) ?? null;
}

/** The targets that a target stands for: the members of an aggregate, or itself. */
export function expandModTarget(target: string): readonly string[] {
  const members: readonly ParamName[] | undefined = AGGREGATE_TARGETS.find(({ key }) => key === target)?.members;
  return members ?? [target];
}
