/**
 * What a voice costs beside others, in plain waves: a single one without copies weighs next to nothing, eight copies of four
 * oscillators that bend each other weigh hundreds.
 */
import { ACYCLIC_OSC_TYPES, FILTER_TYPE_IDS, OSC_TYPE_IDS } from '../../../vocabulary/index';
import { FILTER, OSC, OSC_STRIDE, SLOT } from '../slots';
import { OSCILLATORS } from './pitch';

/** Whatever the sound: envelope, Shaper, the way to the strip. */
const BODY = 4;
/** A cycle that is bent, or bends another one. */
const BENT = 8;
const waves = new Float64Array(16).fill(1);
for (const type of [...ACYCLIC_OSC_TYPES, 'wavetable'] as const) waves[OSC_TYPE_IDS[type]] = 5;
waves[OSC_TYPE_IDS.disabled] = 0;

const filters = new Float64Array(16).fill(1);
for (const type of ['ladderlp', 'ladderhp', 'ladderbp', 'comb', 'formant'] as const) filters[FILTER_TYPE_IDS[type]] = 5;
filters[FILTER_TYPE_IDS.disable] = 0;

function filterWeight(values: Float64Array, at: number): number {
  const type = values[at + FILTER.Type];
  const staged = type === FILTER_TYPE_IDS.modal || type === FILTER_TYPE_IDS.allpass;
  return staged ? 1.5 * values[at + FILTER.Disp] : filters[type];
}

export function weightOf(values: Float64Array, copies: number, modulators: number): number {
  let oscillators = 0;
  for (let k = 0; k < OSCILLATORS; k++) {
    const at = k * OSC_STRIDE;
    const type = values[at + OSC.Type];
    const bent = values[at + OSC.Feedback] > 0 || values[at + OSC.Pd] > 0 || values[at + OSC.Mod] > 0;
    oscillators += bent && type !== OSC_TYPE_IDS.disabled ? BENT : waves[type];
  }
  const sides = copies > 1 ? 2 : 1;
  const filtered = filterWeight(values, SLOT.filter) + filterWeight(values, SLOT.filter2);
  return BODY + copies * oscillators + sides * filtered + modulators;
}
