// The knobs of an effect slot. The engine owns which generic slots a type uses and where they start; here are their
// order and their words, and the checks that keep the two in step.

import { FX_SLOT_USAGE, FX_TYPE_DEFAULTS, FX_TYPE_FAMILY, ownValue, type PAD_EFFECT_TYPES } from '../../../vocabulary';

/** What each effect is called, in every list and notice. */
export const FX_TYPE_LABELS: Readonly<Record<(typeof PAD_EFFECT_TYPES)[number], string>> = {
  none: 'None',
  overdrive: 'Overdrive',
  distortion: 'Distortion',
  saturation: 'Saturation',
  bitcrusher: 'Bitcrusher',
  srreducer: 'SR reducer',
  reverb: 'Reverb',
  delay: 'Delay',
  transient: 'Transient',
  chorus: 'Chorus',
  phaser: 'Phaser',
  flanger: 'Flanger',
};

export type FxSlot = 'mix' | 'tone' | 'p1' | 'p2' | 'p3' | 'p4' | 'p5';

export interface FxKnob {
  readonly slot: FxSlot;
  readonly label: string;
  /** Positions of a stepped knob, and what each reads. */
  readonly values?: readonly number[];
  readonly labels?: readonly string[];
}

/** A slot's parameter key is "effect" or "effect2" and this suffix. */
export const FX_SLOT_SUFFIX = {
  mix: 'Mix',
  p1: 'Param1',
  p2: 'Param2',
  tone: 'Tone',
  p3: 'Param3',
  p4: 'Param4',
  p5: 'Param5',
} as const satisfies Readonly<Record<FxSlot, string>>;

/** Mix and Tone mean the same in every effect, so they lead. */
export const FX_SLOT_ORDER: readonly FxSlot[] = ['mix', 'tone', 'p1', 'p2', 'p3', 'p4', 'p5'];

/** One label for each slot after Mix, in that order; an empty one for a slot the type does not use. */
function knobs(...labels: string[]): readonly FxKnob[] {
  return FX_SLOT_ORDER.slice(1).flatMap((slot, i) => (labels[i] ? [{ slot, label: labels[i] }] : []));
}

/** Every type's knobs besides Mix. */
export const FX_KNOB_LAYOUT: Readonly<Record<string, readonly FxKnob[]>> = {
  overdrive: knobs('Tone', 'Drive', 'Bias', 'Voicing', 'Output', 'Low cut'),
  distortion: knobs('Tone', 'Drive', 'Bias', 'Voicing', 'Output', 'Low cut'),
  delay: knobs('Tone', 'Mode', 'Time', 'Feedback', 'Width', 'Age').map((knob) =>
    knob.slot === 'p1'
      ? { ...knob, values: [0, 0.25, 0.5, 0.75, 1], labels: ['Slap', 'Ping', 'Filt', 'Tape', 'Dbl'] }
      : knob,
  ),
  reverb: knobs('', 'Size', 'Decay', 'Damp', 'Width', 'Pre'),
  chorus: knobs('', 'Delay', 'Rate', 'Depth', 'Feedback', 'Width'),
  flanger: knobs('Damp', 'Rate', 'Feedback', 'Depth', 'Manual', 'Width'),
  phaser: knobs('Width', 'Rate', 'Feedback', 'Depth', 'Centre', 'Stages'),
  saturation: knobs('Tone', 'Drive', 'Bias', 'Output'),
  transient: knobs('', 'Attack', 'Sustain'),
  bitcrusher: knobs('', 'Crush'),
  srreducer: knobs('', 'Amount'),
};

type Layout = Readonly<Record<string, readonly FxKnob[]>>;
type Usage = Readonly<Record<string, readonly string[]>>;
type Defaults = Readonly<Record<string, Readonly<Record<string, number>>>>;

/** A mismatch would draw a knob the engine ignores, hide one it reads, or start one where nobody chose. */
export function checkFxLayout(layout: Layout, usage: Usage, defaults: Defaults): void {
  for (const type of new Set([...Object.keys(layout), ...Object.keys(usage)])) {
    const row = ownValue(layout, type);
    const used = ownValue(usage, type);
    if (!row || !used) throw new Error(`FX layout/usage disagree on type ${type}`);
    const drawn = new Set(['Mix', ...row.map(({ slot }) => FX_SLOT_SUFFIX[slot])]);
    if (drawn.size !== used.length || used.some((suffix) => !drawn.has(suffix))) {
      throw new Error(`FX layout/usage disagree for ${type}: [${[...drawn].join(',')}] vs [${used.join(',')}]`);
    }
    const starts = ownValue(defaults, type);
    if (!starts) throw new Error(`no FX_TYPE_DEFAULTS row for ${type}`);
    for (const suffix of used) {
      if (typeof ownValue(starts, suffix) !== 'number') {
        throw new Error(`FX_TYPE_DEFAULTS ${type} has no default for ${suffix}`);
      }
    }
  }
}

/** Types of one family share knobs when one takes the other's place, so a family has at least two. */
export function checkFxFamilies(families: Readonly<Record<string, string>>, defaults: Defaults): void {
  const members = new Map<string, string[]>();
  for (const [type, family] of Object.entries(families)) {
    if (!Object.hasOwn(defaults, type)) throw new Error(`FX_TYPE_FAMILY names unknown type ${type}`);
    members.set(family, [...(members.get(family) ?? []), type]);
  }
  for (const [family, types] of members) {
    if (types.length < 2) throw new Error(`FX family ${family} has one member: ${types[0]}`);
  }
}

checkFxLayout(FX_KNOB_LAYOUT, FX_SLOT_USAGE, FX_TYPE_DEFAULTS);
checkFxFamilies(FX_TYPE_FAMILY, FX_TYPE_DEFAULTS);
