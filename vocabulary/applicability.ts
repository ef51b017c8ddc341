// Which voice parameters a sound uses, given its machine and the rest of its settings. Controls are drawn, modulation
// targets offered and modulators staged by this one table.

import { FX_SLOT_USAGE } from './defaults';
import { ACYCLIC_OSC_TYPES, OSC_MOD_KINDS, OSC_MODS } from './oscillators';
import type { PadType } from './params';
import type { ParamMap, ParamValue } from './records';
import { type EffectSlot, type FilterSlot, padParamValue } from './values';

/** 1 always holds. `t` and `f` read a value as a flag, `ge5` and `lt5` as a switch that flips at 0.5. */
export type Condition =
  | 1
  | readonly ['all', ...Condition[]]
  | readonly ['any', ...Condition[]]
  | readonly ['eq' | 'ne', key: string, value: string]
  | readonly ['in' | 'ni', key: string, values: readonly string[]]
  | readonly ['t' | 'f' | 'ge5' | 'lt5', key: string]
  | readonly ['gt', key: string, above: number];

/** The key `k` is in use on the machines `m` when `w` holds. Several rules of one key are alternatives. */
export interface ApplicabilityRule {
  readonly k: string;
  readonly m: readonly PadType[];
  readonly w: Condition;
}

/**
 * A midi track gets only the rules written for EVERY: `pitchMode` and the arpeggiator's.
 */
const EVERY: readonly PadType[] = ['drum', 'mono', 'poly', 'midi'];
const SOUNDING: readonly PadType[] = ['drum', 'mono', 'poly'];
const DRUM: readonly PadType[] = ['drum'];
const MONO: readonly PadType[] = ['mono'];
const POLY: readonly PadType[] = ['poly'];
const MELODIC: readonly PadType[] = ['mono', 'poly'];

/** The same rule for each of the keys, written as one text. */
function use(m: readonly PadType[], keys: string, w: Condition = 1): ApplicabilityRule[] {
  // Keys must be parted by exactly one space, since a second one would make a rule for an empty
  // key.
  return keys.split(' ').map((k) => ({ k, m, w }));
}

/**
 * Parts that always hold are dropped. `all(1, x)` is just `x`, two real parts become an `all`, and
 * nothing left gives 1.
 */
const all = (...parts: Condition[]): Condition => {
  const conditions = parts.filter((part) => part !== 1);
  return conditions.length > 1 ? ['all', ...conditions] : (conditions[0] ?? 1);
};

/**
 * `portamentoTime` stands once for mono and once for poly because their companions differ. The
 * unison thresholds are exclusive: two voices bring detune and spread, three add blend, five add
 * curve.
 */
const voiceHead = [
  ...use(EVERY, 'pitchMode'),
  ...use(SOUNDING, 'pitchBendRange', ['ne', 'pitchMode', 'fixed']),
  ...use(SOUNDING, 'gain pan reverbSend delaySend'),
  ...use(DRUM, 'retriggerMode chokeGroup clickEnable'),
  ...use(DRUM, 'clickLevel clickFreq clickDecay clickVar clickSend clickType clickTone drive', ['ge5', 'clickEnable']),
  ...use(MONO, 'portamentoTime legato'),
  ...use(POLY, 'portamentoTime portamento voiceStealMode voiceMode'),
  ...use(MELODIC, 'unisonCount'),
  ...use(MELODIC, 'unisonDetune unisonSpread', ['gt', 'unisonCount', 1]),
  ...use(MELODIC, 'unisonBlend', ['gt', 'unisonCount', 2]),
  ...use(MELODIC, 'unisonCurve', ['gt', 'unisonCount', 4]),
];

/**
 * Builds full keys from suffixes: for oscillator 2, `Gain` becomes `osc2Gain`, in use while
 * `osc2Type` is not `disabled`.
 */
function oscillator(n: 1 | 2 | 3 | 4): ApplicabilityRule[] {
  const key = (suffix: string) => `osc${n}${suffix}`;
  const type = key('Type');
  // Oscillator 1 is drawn like any other while it is disabled.
  const gate: Condition = n === 1 ? 1 : ['ne', type, 'disabled'];
  // Puts the gate before every condition. The type itself goes through plain `use` instead, so
  // that a disabled oscillator can still be given another type.
  const suffixes = (m: readonly PadType[], names: string, ...when: Condition[]) =>
    use(m, names.split(' ').map(key).join(' '), all(gate, ...when));

  const tonal: Condition = ['ne', type, 'noise'];
  const noise: Condition = ['eq', type, 'noise'];
  const sample: Condition = ['eq', type, 'pcm'];
  // One inequality for each acyclic type; spread into `all`, they hold only when the type is none
  // of them.
  const cyclic = ACYCLIC_OSC_TYPES.map((name): Condition => ['ne', type, name]);
  const followsNote: Condition[] = [
    ['ne', 'pitchMode', 'fixed'],
    ['f', key('FixedPitch')],
  ];

  // Octave, Tune and Fine have two alternative rules. Tonal types need a pitch that follows the
  // note, while a sample keeps them at fixed pitch too and loses only its Root.
  const rules = [
    ...use(SOUNDING, type),
    ...suffixes(SOUNDING, 'Gain'),
    ...suffixes(SOUNDING, 'FixedPitch', tonal, ['ne', 'pitchMode', 'fixed']),
    ...suffixes(SOUNDING, 'Send'),
    ...suffixes(SOUNDING, 'Tone Density', noise),
    ...suffixes(SOUNDING, 'Octave Tune Fine', tonal, ...followsNote),
    ...suffixes(SOUNDING, 'Octave Tune Fine', sample),
    ...suffixes(SOUNDING, 'Freq', ...cyclic, ['any', ['eq', 'pitchMode', 'fixed'], ['t', key('FixedPitch')]]),
    ...suffixes(SOUNDING, 'PulseWidth', ['eq', type, 'square']),
    ...suffixes(SOUNDING, 'Shape', ['eq', type, 'morph']),
    ...suffixes(SOUNDING, 'Scan', ['eq', type, 'wavetable']),
    ...suffixes(SOUNDING, 'Pd', ...cyclic),
    ...suffixes(SOUNDING, 'Fold Feedback', tonal),
    ...suffixes(SOUNDING, 'Root', sample, ...followsNote),
    ...suffixes(SOUNDING, 'Start End Loop Reverse', sample),
    ...suffixes(SOUNDING, 'LoopStart LoopLen LoopFade', sample, ['ne', key('Loop'), 'off']),
    ...suffixes(DRUM, 'FreqEnvEnable', tonal),
    ...suffixes(DRUM, 'FreqEnv FreqEnvDecay FreqEnvCurve FreqEnvSnap FreqEnvVel', tonal, ['ge5', key('FreqEnvEnable')]),
  ];
  // Oscillator 1 has no modulation rules; leaving here also narrows `n` to the 2, 3 or 4 that
  // index `OSC_MODS` below.
  if (n === 1) return rules;

  const mod = key('Mod');
  const mods = OSC_MODS[n].map(({ name }) => name);
  const syncs = OSC_MODS[n].filter(({ kind }) => OSC_MOD_KINDS[kind].sync).map(({ name }) => name);
  // Depth needs a modulation that this oscillator offers, and an acyclic type cannot use the sync
  // kinds. Noise on oscillator 3 thus has a depth with `fm2` but none with `sync2`, while a saw
  // with `softsync1` has both depth and sweep.
  return [
    ...rules,
    ...suffixes(SOUNDING, 'Mod'),
    ...suffixes(SOUNDING, 'ModDepth', ['in', mod, mods], ['any', all(...cyclic), ['ni', mod, syncs]]),
    ...suffixes(SOUNDING, 'SyncSweep', ...cyclic, ['in', mod, syncs]),
  ];
}

/**
 * The off value of a filter is `disable`, where an oscillator's is `disabled`. The type key has no
 * condition, so a filter that is off can be switched on.
 */
function filter(slot: FilterSlot): ApplicabilityRule[] {
  const type = `${slot}Type`;
  const suffix = (name: string, when: Condition = 1) => use(SOUNDING, slot + name, all(['ne', type, 'disable'], when));
  const ladders = ['ladderlp', 'ladderhp', 'ladderbp'];
  return [
    ...use(SOUNDING, type),
    ...suffix('Mix'),
    ...suffix('Freq'),
    ...suffix('KeyTrack'),
    ...suffix('Q', ['ne', type, 'comb']),
    ...suffix('Gain', ['eq', type, 'peaking']),
    ...suffix('Disp', ['in', type, ['allpass', 'modal']]),
    ...suffix('Fb', ['in', type, ['comb', 'formant', 'modal']]),
    ...suffix('Damp', ['in', type, ['comb', 'modal']]),
    ...suffix('Drive', ['in', type, ladders]),
    ...suffix('FbHp', ['in', type, ladders]),
    ...suffix('Comp', ['in', type, [...ladders, 'modal']]),
  ];
}

/**
 * Hold and the pair of sustain and release exclude each other: mode `ad` has the first, any other
 * mode the second.
 */
const voiceEnvelope = [
  ...use(SOUNDING, 'voiceEnvMode voiceAttack voiceDecay voiceEnvCurve'),
  ...use(SOUNDING, 'voiceHold', ['eq', 'voiceEnvMode', 'ad']),
  ...use(SOUNDING, 'voiceSustain voiceRelease', ['ne', 'voiceEnvMode', 'ad']),
];

/**
 * Makes one rule for each pair of effect type and suffix. A knob that several types share gets
 * several rules for one key, and any of them is enough.
 */
function effectKnobs(slot: EffectSlot): ApplicabilityRule[] {
  return Object.entries(FX_SLOT_USAGE).flatMap(([type, suffixes]) =>
    suffixes.flatMap((suffix) => use(SOUNDING, slot + suffix, ['eq', `${slot}Type`, type])),
  );
}

/**
 * The switch stands outside its own condition; otherwise a compressor that is off could not be
 * turned on.
 */
const compressor = [
  ...use(SOUNDING, 'padCompEnable'),
  ...use(
    SOUNDING,
    'padCompSidechain padCompThreshold padCompRatio padCompKnee padCompAttack padCompRelease padCompMakeup',
    ['ge5', 'padCompEnable'],
  ),
];

/**
 * `arpEnabled` is read as a flag, so 0.3 is on, while `arpSync` flips at 0.5 and picks one of the
 * two rates: steps of the clock from 0.5 up, Hz below.
 */
const arpeggiator = [
  ...use(EVERY, 'arpEnabled'),
  ...use(
    EVERY,
    'arpHold arpSync arpType arpOctave arpRatchet arpGate arpVelocity arpDecay arpRotation arpPulses arpLength arpShift',
    ['t', 'arpEnabled'],
  ),
  ...use(EVERY, 'arpRate', all(['t', 'arpEnabled'], ['ge5', 'arpSync'])),
  ...use(EVERY, 'arpRateHz', all(['t', 'arpEnabled'], ['lt5', 'arpSync'])),
];

/**
 * Order does not change which keys are in use, only the order in which they enter the result.
 */
export const APPLICABILITY_RULES: readonly ApplicabilityRule[] = [
  ...voiceHead,
  ...oscillator(1),
  ...oscillator(2),
  ...oscillator(3),
  ...oscillator(4),
  ...filter('filter'),
  ...filter('filter2'),
  ...voiceEnvelope,
  ...use(SOUNDING, 'effectSend effectType'),
  ...effectKnobs('effect'),
  ...use(SOUNDING, 'effect2Type'),
  ...effectKnobs('effect2'),
  ...use(SOUNDING, 'effect2ReverbType', ['eq', 'effect2Type', 'reverb']),
  ...compressor,
  ...arpeggiator,
];

/** An absent value counts as no number, so it is neither on nor off. */
export function _applCondHolds(val: (key: string) => ParamValue | null | undefined, w: Condition): boolean {
  if (w === 1) return true;
  // The operator is cut off and the rest are conditions in their own right, nested to any depth.
  // The cast is needed because `slice` loses the tuple's shape.
  if (w[0] === 'all') return w.slice(1).every((part) => _applCondHolds(val, part as Condition));
  if (w[0] === 'any') return w.slice(1).some((part) => _applCondHolds(val, part as Condition));
  // From here on `w[1]` is a key, which is why the two composite forms must be dealt with first.
  const value = val(w[1]);
  switch (w[0]) {
    case 'eq':
      return value === w[2];
    case 'ne':
      // An absent value differs from every name, so `ne` and `ni` hold for it.
      return value !== w[2];
    case 'in':
      return w[2].some((name) => name === value);
    case 'ni':
      return !w[2].some((name) => name === value);
    case 't':
      return Boolean(value);
    case 'f':
      return !value;
    case 'ge5':
      // Undefined, or text such as `free`, becomes NaN, and every comparison with NaN is false.
      // That is why `lt5` is not simply the opposite of `ge5`.
      return Number(value) >= 0.5;
    case 'lt5':
      return Number(value) < 0.5;
    case 'gt':
      return Number(value) > w[2];
    default:
      // Types rule this out, so it is met only by a condition that was cast; throwing keeps a
      // misspelt operator from passing as false.
      throw new Error(`unknown applicability op ${(w as readonly unknown[])[0]}`);
  }
}

/** The parameters in use for the configuration `cfg` on the track at place `idx` of its kit. */
export function activeParamsFor(cfg: ParamMap | null | undefined, idx: number): Set<string> {
  // Refuses fractions, NaN and infinities alike, before any value is looked up by place.
  if (!Number.isInteger(idx)) throw new Error('activeParamsFor: no pad position');
  const val = (key: string) => padParamValue(cfg, idx, key);
  // An empty or absent machine counts as a drum. A machine that no rule names ends with an empty
  // set.
  const machine = val('padType') || 'drum';
  const active = new Set<string>();
  for (const { k, m, w } of APPLICABILITY_RULES) {
    // Rules of one key are alternatives, so the first that holds settles it and later ones are
    // skipped. A rule that fails never takes a key out again.
    if (active.has(k) || !m.some((name) => name === machine)) continue;
    if (_applCondHolds(val, w)) active.add(k);
  }
  return active;
}
