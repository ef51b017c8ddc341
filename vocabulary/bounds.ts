// Rails, counts and name lists of the engine that the page draws with; it keeps only the words it shows for them.

import type { ChoiceOf, KitFxParamName, ParamName } from './params';
import type { ModField } from './targets';

/** Tracks a kit may hold. Nothing is ever allocated up to this ceiling. */
export const MAX_PADS = 32767;
/** Concert pitch in Hz. */
export const BASE_TUNING = { min: 430, max: 450, default: 440 } as const;
/** The denominators are those that a standard MIDI file can hold. */
export const TIME_SIG = {
  numMin: 1,
  numMax: 32,
  denominators: [1, 2, 4, 8, 16],
  defaultNum: 4,
  defaultDen: 4,
} as const;
/** Quarter notes that a pattern, a track or a lane may last. */
export const BEATS = { min: 0.001, max: 1024 } as const;
export const STEPS_PER_PAGE = { min: 10, max: 16, default: 16 } as const;
export const ARP_BOUNDS = { typeCount: 6, octaveMax: 4, ratchetMax: 8, pulsesMax: 32, lengthMax: 32 } as const;
export const OSC_COUNT = 4;
export const OSC_FRAME_SIZES: readonly number[] = [256, 512, 1024, 2048, 4096];
/** The most audio a wavetable is built from, as 32-bit floats. */
export const SAMPLE_TABLE_MAX_BYTES = 4194304;
/** A lane loops at 1, so its last point lies just before. */
export const LANE_T_MAX = 0.999;
/** Largest bend of a curve segment, either way. */
export const MSEG_BEND_MAX = 0.96;
/** The Freq at which the formant filter plays its vowels unshifted. */
export const FORMANT_SHIFT_REF_HZ = 1000;
/** Modes that the modal filter rings per unit of its Disp. */
export const MODAL_MODES_PER_DISP = 2;

/** How finely modulation is computed. The engine reads any other number as the default. */
export const LFO_QUALITY_IDS = { performance: 0, standard: 1, high: 2, maximum: 3 } as const;
export const LFO_QUALITY_DEFAULT = 2;

/** A track without a name is called this and its place, counted from 1. */
export const UNNAMED_TRACK_PREFIX = 'Pad ';
/** Parameters whose value is a track's id, or "" for none. */
export const PAD_REF_PARAMS = [
  'padCompSidechain',
  'compSidechainPad',
  'comp2SidechainPad',
] as const satisfies readonly (ParamName | KitFxParamName)[];
export type PadRefParam = (typeof PAD_REF_PARAMS)[number];

/** Effects of a track's Pad FX slot, in wire order. */
export const PAD_EFFECT_TYPES = [
  'none',
  'distortion',
  'overdrive',
  'chorus',
  'flanger',
  'phaser',
  'bitcrusher',
  'srreducer',
  'saturation',
  'transient',
  'delay',
  'reverb',
] as const satisfies readonly ChoiceOf<'effect2Type'>[];
/** Effects of the Shaper: those that are light enough for every voice to have its own. In the order offered. */
export const INSERT_EFFECT_TYPES = [
  'none',
  'overdrive',
  'distortion',
  'saturation',
  'bitcrusher',
  'srreducer',
  'transient',
] as const satisfies readonly ChoiceOf<'effectType'>[];
export const OSC_TYPE_VALUES = [
  'sine',
  'square',
  'saw',
  'triangle',
  'noise',
  'morph',
  'disabled',
  'pcm',
  'wavetable',
] as const satisfies readonly ChoiceOf<'osc1Type'>[];
export const OSC_SEND_VALUES = ['filter1', 'shaper', 'filter2', 'direct'] as const;
export const OSC_LOOP_VALUES = ['off', 'loop', 'pingpong'] as const;
export const FILTER_TYPE_VALUES = [
  'lowpass',
  'highpass',
  'bandpass',
  'notch',
  'allpass',
  'peaking',
  'disable',
  'ladderlp',
  'ladderhp',
  'ladderbp',
  'lowpass24',
  'highpass24',
  'comb',
  'formant',
  'modal',
] as const satisfies readonly ChoiceOf<'filterType'>[];
/** Filters whose Freq is a pitch and may be fixed to a note. */
export const PITCHED_FILTER_TYPES: readonly ChoiceOf<'filterType'>[] = [
  'comb',
  'ladderlp',
  'ladderhp',
  'ladderbp',
  'modal',
];
export const REVERB_TYPE_VALUES = ['room', 'chamber', 'hall', 'plate', 'spring', 'gated', 'reverse'] as const;

/** Bit k of `mask` is set when the scale holds the tone k semitones above the root. "chromatic" locks nothing. */
export const SCALES = [
  { key: 'chromatic', mask: 0xfff },
  { key: 'major', mask: 0xab5 },
  { key: 'minor', mask: 0x5ad },
  { key: 'harmonicMinor', mask: 0x9ad },
  { key: 'melodicMinor', mask: 0xaad },
  { key: 'dorian', mask: 0x6ad },
  { key: 'phrygian', mask: 0x5ab },
  { key: 'lydian', mask: 0xad5 },
  { key: 'mixolydian', mask: 0x6b5 },
  { key: 'locrian', mask: 0x56b },
  { key: 'majorPentatonic', mask: 0x295 },
  { key: 'minorPentatonic', mask: 0x4a9 },
  { key: 'blues', mask: 0x4e9 },
  { key: 'hungarianMinor', mask: 0x9cd },
  { key: 'phrygianDominant', mask: 0x5b3 },
] as const;
export type ScaleKey = (typeof SCALES)[number]['key'];

/** The forms of a modulator in which a field has its knob. */
export type ModFieldMode =
  'any' | 'lfoAny' | 'lfoFree' | 'lfoSynced' | 'envAny' | 'envAdsr' | 'envMseg' | 'envMsegFree' | 'envMsegSynced';

export interface ModFieldRow {
  readonly name: ModField;
  readonly label: string;
  readonly on: ModFieldMode;
  /** Whether another modulator may drive it. */
  readonly modulatable: boolean;
  readonly min: number;
  readonly max: number;
  readonly log: boolean;
}

/** The fields of an LFO or envelope, in the order of `MOD_CC_FIELDS`. */
// biome-ignore format: a table
export const MOD_FIELDS: readonly ModFieldRow[] = [
  { name: 'speed', label: 'Speed', on: 'lfoFree', modulatable: true, min: 0.033333335, max: 20, log: true },
  { name: 'syncDiv', label: 'Speed (div)', on: 'lfoSynced', modulatable: true, min: 0, max: 32, log: false },
  { name: 'offset', label: 'Offset', on: 'lfoAny', modulatable: true, min: 0, max: 1, log: false },
  { name: 'depth', label: 'Depth', on: 'any', modulatable: true, min: -1, max: 1, log: false },
  { name: 'attack', label: 'Attack', on: 'envAdsr', modulatable: true, min: 0.001, max: 16, log: true },
  { name: 'decay', label: 'Decay', on: 'envAdsr', modulatable: true, min: 0.001, max: 16, log: true },
  { name: 'sustain', label: 'Sustain', on: 'envAdsr', modulatable: true, min: 0, max: 1, log: false },
  { name: 'release', label: 'Release', on: 'envAdsr', modulatable: true, min: 0.001, max: 16, log: true },
  { name: 'curve', label: 'Curve', on: 'envAdsr', modulatable: true, min: 0, max: 1, log: false },
  { name: 'velocity', label: 'Velocity', on: 'envAny', modulatable: false, min: 0, max: 1, log: false },
  { name: 'timeSecs', label: 'Duration', on: 'envMsegFree', modulatable: true, min: 0.002, max: 32, log: true },
  { name: 'timeSteps', label: 'Duration (steps)', on: 'envMsegSynced', modulatable: true, min: 0.25, max: 64, log: true },
  { name: 'sustainStart', label: 'S. Start', on: 'envMseg', modulatable: true, min: 0, max: 1, log: false },
  { name: 'sustainLength', label: 'S. Length', on: 'envMseg', modulatable: true, min: 0, max: 1, log: false },
];

/** All that an envelope may drive on another envelope. */
export const MOD_ENV_TO_ENV_FIELDS: readonly ModField[] = ['depth', 'sustain', 'curve'];

/** A target without a knob of its own on screen is in use whenever the parameter it maps to is. */
export const MOD_TARGET_ALIAS: Readonly<Partial<Record<ParamName, ParamName>>> = {
  osc1Freq: 'osc1FixedPitch',
  osc2Freq: 'osc2FixedPitch',
  osc3Freq: 'osc3FixedPitch',
  osc4Freq: 'osc4FixedPitch',
};

/** Under which key a controller mapping names a modulator's field. */
export function modCcKey(isEnv: boolean, id: number, field: string): string {
  return `${isEnv ? 'env' : 'lfo'}:${id}:${field}`;
}

// Stored mappings hold these keys: a changed grammar would orphan them all without a word.
const MOD_CC_KEYS = [
  [false, 1, 'depth', 'lfo:1:depth'],
  [true, 12, 'attack', 'env:12:attack'],
  [false, 37, 'speed', 'lfo:37:speed'],
] as const;
for (const [isEnv, id, field, expected] of MOD_CC_KEYS) {
  const made = modCcKey(isEnv, id, field);
  if (made !== expected) throw new Error(`modCcKey grammar drifted from the engine: ${made} != ${expected}`);
}
