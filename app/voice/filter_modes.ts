// The modes of a filter: their order and words, and what each makes of the knobs they share.

import {
  type ChoiceOf,
  FILTER_TYPE_VALUES,
  FORMANT_SHIFT_REF_HZ,
  MODAL_MODES_PER_DISP,
  ownValue,
  PITCHED_FILTER_TYPES,
} from '../../vocabulary';
import { engineVocabOptions, FILTER_MODE_KNOB_NAMES, midiNoteName, type Option } from '../ui';
import type { ValueUnit } from '../ui/value_dialog';

/** By what they let through, then those that do something else. Disabled leads. */
const FILTER_TYPE_LABELS: Readonly<Record<ChoiceOf<'filterType'>, string>> = {
  disable: 'Disabled',
  lowpass: 'Low-pass 12dB',
  lowpass24: 'Low-pass 24dB',
  ladderlp: 'Low-pass Ladder',
  highpass: 'High-pass 12dB',
  highpass24: 'High-pass 24dB',
  ladderhp: 'High-pass Ladder',
  bandpass: 'Band-pass',
  ladderbp: 'Band-pass Ladder',
  notch: 'Notch',
  comb: 'Comb',
  modal: 'Modal',
  formant: 'Formant',
  peaking: 'Peaking',
  allpass: 'All-pass',
};

export function filterTypes(): readonly Option[] {
  return engineVocabOptions(Object.keys(FILTER_TYPE_LABELS), FILTER_TYPE_VALUES, FILTER_TYPE_LABELS, 'FILTER_TYPES');
}

/** Whether the mode's Freq is a pitch, which may be fixed to a note. */
export function filterIsPitched(mode: string): boolean {
  return PITCHED_FILTER_TYPES.some((type) => type === mode);
}

/** Every knob of a filter by the suffix of its key, with its own caption, range and face. */
export const FILTER_KNOBS = {
  Mix: { label: 'Mix', min: 0, max: 1 },
  Freq: { label: 'Freq', min: 20, max: 20000, log: true, decimals: 0 },
  Q: { label: 'Q', min: 0.1, max: 30, log: true },
  Gain: { label: 'Gain', min: -24, max: 24, decimals: 1 },
  Disp: { label: 'Disp', min: 1, max: 12, decimals: 1 },
  Drive: { label: 'Growl', min: 0, max: 1 },
  Comp: { label: 'Body', min: 0, max: 1 },
  FbHp: { label: 'Bite', min: 0, max: 1 },
  Fb: { label: 'Feedback', min: -1, max: 1 },
  Damp: { label: 'Damp', min: 0, max: 1 },
  KeyTrack: { label: 'Key', min: 0, max: 1 },
} as const;
export type FilterKnob = keyof typeof FILTER_KNOBS;

/** What a knob is called under a mode: as in the lists of modulation targets. */
export function modeKnobName(mode: string, knob: FilterKnob): string {
  return ownValue(FILTER_MODE_KNOB_NAMES, mode)?.[knob] ?? FILTER_KNOBS[knob].label;
}

interface KnobFace {
  readonly format: (value: number) => string;
  readonly units?: readonly ValueUnit[];
}

/** Where a mode reads a knob in its own terms. What is stored stays the same number. */
const FILTER_MODE_FACES: Readonly<Record<string, Partial<Record<FilterKnob, KnobFace>>>> = {
  formant: { Freq: { format: (hz) => `${(hz / FORMANT_SHIFT_REF_HZ).toFixed(2)}×` } },
  modal: {
    Q: { format: (seconds) => `${seconds.toFixed(seconds < 10 ? 2 : 1)} s` },
    Disp: {
      format: (disp) => (disp * MODAL_MODES_PER_DISP).toFixed(1),
      units: [
        {
          label: 'modes',
          decimals: 1,
          toKnob: (modes) => modes / MODAL_MODES_PER_DISP,
          fromKnob: (disp) => disp * MODAL_MODES_PER_DISP,
        },
      ],
    },
  },
};

export function modeFace(mode: string, knob: FilterKnob): KnobFace | undefined {
  return ownValue(FILTER_MODE_FACES, mode)?.[knob];
}

export interface NoteGrid {
  readonly noteFreqs: readonly number[];
  readonly noteLabels: readonly string[];
}

/** Every note of a tuning that a filter's Freq can reach. */
export function noteGrid(a4: number): NoteGrid {
  const { min, max } = FILTER_KNOBS.Freq;
  const noteOf = (hz: number) => 69 + 12 * Math.log2(hz / a4);
  const first = Math.ceil(noteOf(min));
  const notes = Array.from({ length: Math.floor(noteOf(max)) - first + 1 }, (_, i) => first + i);
  return { noteFreqs: notes.map((note) => a4 * 2 ** ((note - 69) / 12)), noteLabels: notes.map(midiNoteName) };
}
