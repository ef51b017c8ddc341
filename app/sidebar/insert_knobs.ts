// The two inserts of a kit's master chain: their types, and the knobs of each. Keys are the first slot's; the second has
// a twin of every one.

import type { ChoiceOf, KitFxParamName } from '../../vocabulary';
import { FX_TYPE_LABELS } from '../ui';
import { fxKnob, type KitFxKnob, type KnobRow } from './kit_fx_knobs';

/**
 * 'pass' is a value of the parameter that the picker does not offer. `LABELS` is a full record
 * over this type, so a type added to the vocabulary does not compile until it has a label.
 */
export type InsertType = Exclude<ChoiceOf<'insertType'>, 'pass'>;

/** In the order offered. */
const LABELS: Readonly<Record<InsertType, string>> = {
  none: FX_TYPE_LABELS.none,
  compressor: 'Compressor',
  multiband: 'Multiband',
  dyneq: 'Dynamic EQ',
  overdrive: FX_TYPE_LABELS.overdrive,
  distortion: FX_TYPE_LABELS.distortion,
  saturation: FX_TYPE_LABELS.saturation,
  bitcrusher: FX_TYPE_LABELS.bitcrusher,
  srreducer: FX_TYPE_LABELS.srreducer,
  transient: FX_TYPE_LABELS.transient,
  chorus: FX_TYPE_LABELS.chorus,
  phaser: FX_TYPE_LABELS.phaser,
  flanger: FX_TYPE_LABELS.flanger,
};
/**
 * Pairs of type and label, the shape that `_sbSelect` takes. `Object.entries` keeps string keys in
 * the order they are written above.
 */
export const INSERT_TYPES = Object.entries(LABELS);

/** The key that does in `slot` what `key` does in the first. */
export function insertKey(slot: 1 | 2, key: KitFxParamName): KitFxParamName {
  // With one capture group, '$12' means group 1 followed by the digit 2: 'compRatio' becomes
  // 'comp2Ratio', and 'dyneqB1Freq' becomes 'dyneq2B1Freq'. A key with none of the four prefixes
  // comes back as it is. The cast leaves it to the test to show that the result is a declared key.
  return slot === 1 ? key : (key.replace(/^(insert|comp|dyneq|mb)/, '$12') as KitFxParamName);
}

const LOG = { log: true } as const;
const FREQ = { log: true, decimals: 0 } as const;
const TENTHS = { decimals: 1 } as const;

/**
 * Knobs only: `drawInsertSlot` puts the auto makeup box above these rows and the choice of a
 * ducking track below them.
 */
export const COMPRESSOR_ROWS: readonly KnobRow[] = [
  [
    fxKnob('Threshold', 'compThreshold', -60, 0, TENTHS),
    fxKnob('Ratio', 'compRatio', 1, 20, TENTHS),
    fxKnob('Knee', 'compKnee', 0, 40, TENTHS),
    fxKnob('Attack', 'compAttack', 0.0001, 1, LOG),
    fxKnob('Release', 'compRelease', 0.01, 2, LOG),
  ],
  [fxKnob('Detect', 'compDetect', 0, 1), fxKnob('Gain', 'compGain', 0, 4)],
];

export interface Band {
  readonly name: string;
  readonly row: KnobRow;
}

/**
 * Counts from 1 because the number goes into the parameter names: 'Mid' is made with 2, which
 * gives `dyneqB2Freq` and `mbB2Thresh`.
 */
const bands = <B>(make: (name: string, n: 1 | 2 | 3) => B): B[] =>
  ['Low', 'Mid', 'High'].map((name, i) => make(name, (i + 1) as 1 | 2 | 3));

export const DYNAMIC_EQ_SHARED: KnobRow = [
  fxKnob('Attack', 'dyneqAttack', 0.0005, 0.2, LOG),
  fxKnob('Release', 'dyneqRelease', 0.01, 1, LOG),
];
/**
 * `mode` stands apart from the row because it is drawn as a picker, not a knob. Its `as const`
 * keeps the literal type that `insertKey` asks for.
 */
export const DYNAMIC_EQ_BANDS = bands((name, n) => ({
  name,
  mode: `dyneqB${n}Mode` as const,
  row: [
    fxKnob(`${name} Freq`, `dyneqB${n}Freq`, 20, 20000, FREQ),
    fxKnob('Q', `dyneqB${n}Q`, 0.1, 10, LOG),
    fxKnob('Thresh', `dyneqB${n}Thresh`, -60, 0, TENTHS),
    fxKnob('Range', `dyneqB${n}Range`, 0, 18, TENTHS),
  ],
}));

/**
 * The first row is common to the bands; `bands` then adds a row for each.
 */
const MULTIBAND_ROWS: readonly KnobRow[] = [
  [
    fxKnob('Xlo', 'mbXlo', 40, 1000, FREQ),
    fxKnob('Xhi', 'mbXhi', 500, 18000, FREQ),
    fxKnob('Attack', 'mbAttack', 0.0005, 0.2, LOG),
    fxKnob('Release', 'mbRelease', 0.01, 1, LOG),
  ],
  ...bands((name, n) => [
    fxKnob(`${name} Thr`, `mbB${n}Thresh`, -60, 0, TENTHS),
    fxKnob('Ratio', `mbB${n}Ratio`, 1, 20, TENTHS),
    fxKnob('Up', `mbB${n}Up`, 1, 20, TENTHS),
    fxKnob('Makeup', `mbB${n}Makeup`, 0, 4),
  ]),
];

/** The generic keys mean something else in every type that uses them. */
const share = (label: string, key: 1 | 2 | 3 | 4 | 5 | 'Tone'): KitFxKnob =>
  fxKnob(label, key === 'Tone' ? 'insertTone' : `insertParam${key}`, 0, 1);

/**
 * The order shown is not the order of the keys: Tone comes second, while Bias is `insertParam2`.
 * Nor does a number keep its meaning between types: `insertParam3` is Voicing here, Output for
 * saturation and Depth for chorus.
 */
const DRIVE = [
  share('Drive', 1),
  share('Tone', 'Tone'),
  share('Bias', 2),
  share('Voicing', 3),
  share('Output', 4),
  share('Low cut', 5),
];

/** The types that are knobs alone. */
export const INSERT_ROWS: Readonly<Partial<Record<InsertType, readonly KnobRow[]>>> = {
  multiband: MULTIBAND_ROWS,
  overdrive: [DRIVE],
  distortion: [DRIVE],
  saturation: [[share('Drive', 1), share('Bias', 2), share('Output', 3), share('Tone', 'Tone')]],
  chorus: [[share('Delay', 1), share('Rate', 2), share('Depth', 3), share('Feedback', 4), share('Width', 5)]],
  flanger: [
    [
      share('Rate', 1),
      share('Feedback', 2),
      share('Depth', 3),
      share('Manual', 4),
      share('Width', 5),
      share('Damp', 'Tone'),
    ],
  ],
  phaser: [
    [
      share('Rate', 1),
      share('Feedback', 2),
      share('Depth', 3),
      share('Centre', 4),
      share('Stages', 5),
      share('Width', 'Tone'),
    ],
  ],
  transient: [[share('Attack', 1), share('Sustain', 2)]],
  bitcrusher: [[share('Crush', 1)]],
  srreducer: [[share('Amount', 1)]],
};
