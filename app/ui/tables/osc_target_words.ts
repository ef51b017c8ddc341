// A word for each family of per-oscillator targets.

import { OSC_TARGET_FAMILIES, type OscTargetSuffix } from '../../../vocabulary';
import { checkWords } from './coverage';

/**
 * Keyed by the suffix that follows the oscillator's number in a target key: `osc1Gain` reads "Osc1
 * Level" through the `Gain` entry here. Changing a word changes only what is shown; the key has to
 * stay the engine's.
 */
export const OSC_TARGET_WORDS: Readonly<Record<OscTargetSuffix, string>> = {
  Gain: 'Level',
  Octave: 'Octave',
  Tune: 'Tune',
  Fine: 'Fine',
  Freq: 'Freq',
  FreqEnv: 'Freq Env',
  FreqEnvDecay: 'FEnv Dec',
  FreqEnvCurve: 'FEnv Curve',
  FreqEnvSnap: 'FEnv Snap',
  FreqEnvVel: 'FEnv Vel',
  PulseWidth: 'PWM',
  Tone: 'Tone',
  Density: 'Density',
  Start: 'Start',
  Shape: 'Shape',
  Scan: 'Scan',
  Fold: 'Fold',
  Pd: 'PD',
  Feedback: 'Feedback',
  ModDepth: 'ModDepth',
  SyncSweep: 'Sync Swp',
};
// Runs on import, so a family without a word, or a word without a family, throws before any view
// can use the table.
checkWords(
  "OSC_TARGET_LABELS is out of step with the engine's oscillator targets (OSC_TARGET_FAMILIES)",
  OSC_TARGET_WORDS,
  OSC_TARGET_FAMILIES.map(({ suffix }) => suffix),
  'No label for family: ',
  'Label for unknown family: ',
);
