// Words for the scales a pattern can be locked to.

import { SCALES, type ScaleKey } from '../../../vocabulary';
import { PAD_PARAM_DEFAULTS } from '../../engine/model_defaults.gen';

// Without the defaults every control would draw nothing over a sounding engine.
if (!PAD_PARAM_DEFAULTS?.base || !Array.isArray(PAD_PARAM_DEFAULTS.byIndex)) {
  throw new Error('PAD_PARAM_DEFAULTS missing from model_defaults.gen');
}

/**
 * Label order is free, because the check below compares keys only.
 */
export const SCALE_LABELS: Readonly<Record<ScaleKey, string>> = {
  chromatic: 'Chromatic (no lock)',
  major: 'Major',
  minor: 'Natural minor',
  harmonicMinor: 'Harmonic minor',
  melodicMinor: 'Melodic minor',
  dorian: 'Dorian',
  phrygian: 'Phrygian',
  lydian: 'Lydian',
  mixolydian: 'Mixolydian',
  locrian: 'Locrian',
  majorPentatonic: 'Major pentatonic',
  minorPentatonic: 'Minor pentatonic',
  blues: 'Blues',
  hungarianMinor: 'Hungarian minor',
  phrygianDominant: 'Phrygian dominant',
};

/**
 * Widened to plain strings so that `includes` accepts whatever key the label table holds.
 */
const scaleKeys: readonly string[] = SCALES.map(({ key }) => key);
/**
 * Tests the text itself, so an empty label counts as missing too.
 */
const unlabelled = SCALES.filter(({ key }) => !SCALE_LABELS[key]).map(({ key }) => key);
const unknown = Object.keys(SCALE_LABELS).filter((key) => !scaleKeys.includes(key));
// Both directions are gathered before throwing, so one message names every gap. An array inside a
// template string joins with commas, so two missing scales read as `[dorian,blues]`.
if (unlabelled.length > 0 || unknown.length > 0) {
  throw new Error(`SCALE_LABELS drifted from the engine: missing [${unlabelled}], unknown [${unknown}]`);
}
