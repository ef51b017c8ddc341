// The knobs of a kit's buses and master chain: what each edits, how far it turns and what it reads.

import { type KitFxParamName, REVERB_DECAY_ENDLESS } from '../../vocabulary';
import type { KnobOptions } from '../ui';

/**
 * A description only: no value is read and nothing is drawn until `KitFxPanel.mkFXKnob` takes it.
 */
export interface KitFxKnob {
  readonly label: string;
  readonly key: KitFxParamName;
  readonly min: number;
  readonly max: number;
  readonly options?: KnobOptions;
}

/**
 * The knobs that stand side by side, from left to right.
 */
export type KnobRow = readonly KitFxKnob[];

const LOG = { log: true } as const;
const FREQ = { log: true, decimals: 0 } as const;

/**
 * `options` stays undefined when left out, and `KitFxPanel.addKnob` then puts an empty object in
 * its place.
 */
export function fxKnob(label: string, key: KitFxParamName, min: number, max: number, options?: KnobOptions): KitFxKnob {
  return { label, key, min, max, options };
}

/** "∞" from `top` on. */
const endlessFrom = (top: number) => (value: number) => (value >= top ? '∞' : value.toFixed(2));

export const OUTPUT_KNOB = fxKnob('Output', 'outputGain', 0, 1.5);

/**
 * A logarithmic scale cannot start at 0. The ranges marked `log` in these tables start above it,
 * while Pre, which starts at 0, takes an exponential curve. Decay reads "∞" only at its upper end,
 * since its maximum and the limit given to `endlessFrom` are the same constant.
 */
export const REVERB_ROWS: readonly KnobRow[] = [
  [
    fxKnob('Pre', 'reverbPre', 0, 0.2, { curve: 'exp' }),
    fxKnob('Size', 'reverbSize', 0.25, 2),
    fxKnob('Decay', 'reverbDecay', 0.1, REVERB_DECAY_ENDLESS, {
      log: true,
      format: endlessFrom(REVERB_DECAY_ENDLESS),
    }),
    fxKnob('Diffus', 'reverbDiffusion', 0, 1),
  ],
  [
    fxKnob('Damp', 'reverbDamp', 0, 1),
    fxKnob('Mod', 'reverbMod', 0, 1),
    fxKnob('LowCut', 'reverbLowCut', 20, 1000, LOG),
    fxKnob('Width', 'reverbWidth', 0, 2),
  ],
];

/**
 * The first of each pair is the value that is stored, and `delayRows` compares against it: a value
 * renamed here must be renamed there too.
 */
export const DELAY_TYPES = [
  ['cross', 'Cross-feedback'],
  ['pingPong', 'Ping-pong'],
  ['slapBack', 'Slap-back'],
  ['filtered', 'Filtered'],
  ['tape', 'Tape'],
] as const;

/**
 * Kept out of `delayRows` because a delay that is synced to the clock shows a knob of divisions in
 * its place.
 */
export const DELAY_TIME = fxKnob('Time', 'delayTime', 0.01, 2, LOG);
/**
 * 0.5 reads "0.50" and 1 reads "∞". Just below the top, 0.999 is rounded to "1.00".
 */
const FEEDBACK = fxKnob('Feedback', 'delayFeedback', 0, 1, { format: endlessFrom(1) });
const DELAY_WIDTH = fxKnob('Width', 'delayWidth', 0, 1);
const TONE = fxKnob('Tone', 'delayTone', 0, 1);

/** The knobs of a type of delay: what stands beside Time, and the row below. */
export function delayRows(type: unknown): { readonly besideTime: KnobRow; readonly below: KnobRow } {
  // Slap-back alone goes without Feedback. Any type not named in this function, an undefined one
  // included, gets Feedback and Width and an empty row below.
  const besideTime = type === 'slapBack' ? [DELAY_WIDTH] : [FEEDBACK, DELAY_WIDTH];
  if (type === 'filtered') return { besideTime, below: [TONE] };
  if (type !== 'tape') return { besideTime, below: [] };
  return { besideTime, below: [TONE, fxKnob('Drive', 'delayDrive', 0, 1), fxKnob('Wow', 'delayWow', 0, 1)] };
}

export const EQ_ROWS: readonly KnobRow[] = (['Low', 'Mid', 'High'] as const).map((band, i) => {
  // The index from 0 becomes the number from 1 in the parameter names, so 'Low' edits `eq1Freq`,
  // `eq1Q` and `eq1Gain`. The cast keeps the literal type that `fxKnob` needs for its key.
  const slot = `eq${(i + 1) as 1 | 2 | 3}` as const;
  return [
    fxKnob(`${band} Freq`, `${slot}Freq`, 20, 20000, FREQ),
    fxKnob(`${band} Q`, `${slot}Q`, 0.1, 10, LOG),
    fxKnob(`${band} Level`, `${slot}Gain`, -12, 12, { decimals: 1 }),
  ];
});

export const STEREO_ROW: KnobRow = [
  fxKnob('Width', 'masterWidth', 0, 2),
  fxKnob('Bass mono', 'bassMono', 0, 400, { decimals: 0 }),
];

/**
 * Lookahead ends at 0.005, so it needs three decimals: with two, hardly any of its positions could
 * be told apart.
 */
export const LIMITER_ROW: KnobRow = [
  fxKnob('Gain', 'limiterInGain', 1, 4),
  fxKnob('Ceiling', 'limiterCeiling', -2, 0),
  fxKnob('Release', 'limiterRelease', 0.001, 0.5, LOG),
  // A soft hyphen: beside "Release" there is no room for the whole word on a small screen.
  fxKnob('Look\u00adahead', 'limiterLookahead', 0, 0.005, { decimals: 3 }),
];
