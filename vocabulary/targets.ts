// What modulators and automation lanes can drive: every target with its range, its taper and who may reach it.
// The order of the rows is the order in which every list of targets shows them.

import type { ParamName } from './params';

/** Per-oscillator targets: "osc" + number + suffix, from `fromOsc` to the last oscillator. */
export const OSC_TARGET_FAMILIES = [
  { suffix: 'Gain', fromOsc: 1 },
  { suffix: 'Tone', fromOsc: 1 },
  { suffix: 'Density', fromOsc: 1 },
  { suffix: 'Octave', fromOsc: 1 },
  { suffix: 'Freq', fromOsc: 1 },
  { suffix: 'Tune', fromOsc: 1 },
  { suffix: 'Fine', fromOsc: 1 },
  { suffix: 'Start', fromOsc: 1 },
  { suffix: 'PulseWidth', fromOsc: 1 },
  { suffix: 'Shape', fromOsc: 1 },
  { suffix: 'Scan', fromOsc: 1 },
  { suffix: 'Fold', fromOsc: 1 },
  { suffix: 'Pd', fromOsc: 1 },
  { suffix: 'Feedback', fromOsc: 1 },
  { suffix: 'FreqEnv', fromOsc: 1 },
  { suffix: 'FreqEnvDecay', fromOsc: 1 },
  { suffix: 'FreqEnvCurve', fromOsc: 1 },
  { suffix: 'FreqEnvSnap', fromOsc: 1 },
  { suffix: 'FreqEnvVel', fromOsc: 1 },
  { suffix: 'ModDepth', fromOsc: 2 },
  { suffix: 'SyncSweep', fromOsc: 2 },
] as const;

type OscFamily = (typeof OSC_TARGET_FAMILIES)[number];
export type OscTargetSuffix = OscFamily['suffix'];

export type ModTargetFlag =
  /** Has a value per voice: a step's own modulator may drive it. */
  | 'perVoice'
  /** Belongs to the channel strip: has a value per voice only while a step's override runs its own strip. */
  | 'perVoiceChannel'
  | 'noDrum'
  | 'drumOnly'
  /** An LFO or a lane may drive it, an envelope never. */
  | 'noEnv'
  /** Only a step's override sets it; no modulator and no lane. */
  | 'lockOnly';

/** The range a modulator or lane sweeps. `log` and `sq` (square) are its taper, neither means linear. */
export type ModTarget = {
  readonly key: ParamName;
  readonly min: number;
  readonly max: number;
} & { readonly [F in 'log' | 'sq' | ModTargetFlag]?: true };

type Sweep = readonly [min: number, max: number, ...marks: ('log' | 'sq' | ModTargetFlag)[]];

function target(key: ParamName, [min, max, ...marks]: Sweep): ModTarget {
  return { key, min, max, ...Object.fromEntries(marks.map((mark) => [mark, true])) };
}

function targets<S extends string>(prefix: string, sweeps: Readonly<Record<S, Sweep>>): ModTarget[] {
  return Object.entries<Sweep>(sweeps).map(([suffix, sweep]) => target(`${prefix}${suffix}` as ParamName, sweep));
}

const OSC_SWEEPS: Readonly<Record<OscTargetSuffix, Sweep>> = {
  Gain: [0, 1, 'perVoice'],
  Tone: [-1, 1, 'perVoice'],
  Density: [0, 1, 'perVoice'],
  Octave: [-4, 4, 'lockOnly'],
  Freq: [20, 20000, 'log', 'perVoice'],
  Tune: [-12, 12, 'perVoice'],
  Fine: [-100, 100, 'perVoice'],
  Start: [0, 1, 'noEnv'],
  PulseWidth: [0.05, 0.95, 'perVoice'],
  Shape: [0, 3, 'perVoice'],
  Scan: [0, 1, 'perVoice'],
  Fold: [0, 1, 'perVoice'],
  Pd: [0, 1, 'perVoice'],
  Feedback: [0, 1, 'perVoice'],
  FreqEnv: [0.1, 2000, 'log', 'drumOnly', 'noEnv'],
  FreqEnvDecay: [0.001, 16, 'log', 'drumOnly', 'noEnv'],
  FreqEnvCurve: [0, 1, 'drumOnly', 'noEnv'],
  FreqEnvSnap: [0, 1, 'drumOnly', 'noEnv'],
  FreqEnvVel: [0, 1, 'drumOnly', 'noEnv'],
  ModDepth: [0, 4, 'perVoice'],
  SyncSweep: [0, 48, 'perVoice'],
};

function oscTargets(osc: number): ModTarget[] {
  return OSC_TARGET_FAMILIES.filter(({ fromOsc }) => osc >= fromOsc).map(({ suffix }) =>
    target(`osc${osc}${suffix}` as ParamName, OSC_SWEEPS[suffix]),
  );
}

const FILTER_SWEEPS = {
  Mix: [0, 1, 'perVoice'],
  Freq: [20, 20000, 'log', 'perVoice'],
  Q: [0.1, 30, 'log', 'perVoice'],
  Gain: [-24, 24, 'perVoice'],
  Disp: [1, 12, 'perVoice'],
  Drive: [0, 1, 'perVoice'],
  Comp: [0, 1, 'perVoice'],
  FbHp: [0, 1, 'perVoice'],
  Fb: [-1, 1, 'perVoice'],
  Damp: [0, 1, 'perVoice'],
  KeyTrack: [0, 1, 'noEnv'],
} as const;

const PAD_FX_SWEEP = [0, 1, 'perVoiceChannel'] as const;

export const MOD_TARGETS: readonly ModTarget[] = [
  ...targets('', {
    gain: [0, 4, 'sq', 'perVoiceChannel'],
    pan: [-1, 1, 'perVoiceChannel'],
    reverbSend: [0, 1, 'perVoiceChannel'],
    delaySend: [0, 1, 'perVoiceChannel'],
    portamentoTime: [0.001, 16, 'log', 'noDrum', 'noEnv'],
    voiceAttack: [0.001, 16, 'log', 'noEnv'],
    voiceHold: [0.001, 16, 'log', 'noEnv'],
    voiceDecay: [0.001, 16, 'log', 'noEnv'],
    voiceSustain: [0, 1, 'noEnv'],
    voiceRelease: [0.001, 16, 'log', 'noEnv'],
    voiceEnvCurve: [0, 1, 'noEnv'],
    clickLevel: [0, 4, 'sq', 'drumOnly', 'noEnv'],
    clickFreq: [100, 12000, 'log', 'drumOnly', 'noEnv'],
    clickDecay: [0.001, 0.05, 'log', 'drumOnly', 'noEnv'],
    clickTone: [0, 1, 'drumOnly', 'noEnv'],
    clickVar: [0, 1, 'drumOnly', 'noEnv'],
    drive: [0, 1, 'drumOnly', 'perVoice'],
    unisonDetune: [0, 1, 'noDrum', 'noEnv'],
    unisonSpread: [0, 1, 'noDrum', 'noEnv'],
    unisonBlend: [0, 1, 'noDrum', 'noEnv'],
    unisonCurve: [0, 1, 'noDrum', 'noEnv'],
  }),
  ...[1, 2, 3, 4].flatMap(oscTargets),
  ...targets('filter', FILTER_SWEEPS),
  ...targets('filter2', FILTER_SWEEPS),
  ...targets('effect', {
    Mix: [0, 1, 'perVoice'],
    Tone: [0, 1],
    Param1: [0, 1],
    Param2: [0, 1],
    Param3: [0, 1],
    Param4: [0, 1],
    Param5: [0, 1],
  }),
  ...targets('effect2', {
    Mix: PAD_FX_SWEEP,
    Tone: PAD_FX_SWEEP,
    Param1: PAD_FX_SWEEP,
    Param2: PAD_FX_SWEEP,
    Param3: PAD_FX_SWEEP,
    Param4: PAD_FX_SWEEP,
    Param5: PAD_FX_SWEEP,
  }),
  ...targets('padComp', {
    Threshold: [-60, 0, 'perVoiceChannel'],
    Ratio: [1, 20, 'perVoiceChannel'],
    Knee: [0, 40, 'perVoiceChannel'],
    Attack: [0.0001, 1, 'log', 'perVoiceChannel'],
    Release: [0.01, 2, 'log', 'perVoiceChannel'],
    Makeup: [0, 4, 'perVoiceChannel'],
  }),
  ...targets('arp', {
    Type: [0, 5],
    Rate: [0, 14],
    RateHz: [0.5, 30, 'log'],
    Octave: [1, 4],
    Ratchet: [1, 8],
    Gate: [0, 1],
    Velocity: [0, 1],
    Decay: [-1, 1],
    Rotation: [0, 1],
    Pulses: [0, 32],
    Length: [1, 32],
    Shift: [0, 1],
  }),
];

/** Targets that drive the same parameter of all oscillators at once. Each is listed directly behind `after`. */
export interface AggregateTarget {
  readonly key: AggregateTargetKey;
  readonly min: number;
  readonly max: number;
  readonly log?: true;
  readonly after: ParamName;
  readonly members: readonly ParamName[];
}
export type AggregateTargetKey = 'allOscFreq' | 'allOscTune' | 'allOscFine' | 'allOscLevel';

export const AGGREGATE_TARGETS: readonly AggregateTarget[] = [
  {
    key: 'allOscFreq',
    min: 20,
    max: 20000,
    log: true,
    after: 'portamentoTime',
    members: ['osc1Freq', 'osc2Freq', 'osc3Freq', 'osc4Freq'],
  },
  {
    key: 'allOscTune',
    min: -12,
    max: 12,
    after: 'portamentoTime',
    members: ['osc1Tune', 'osc2Tune', 'osc3Tune', 'osc4Tune'],
  },
  {
    key: 'allOscFine',
    min: -100,
    max: 100,
    after: 'portamentoTime',
    members: ['osc1Fine', 'osc2Fine', 'osc3Fine', 'osc4Fine'],
  },
  {
    key: 'allOscLevel',
    min: 0,
    max: 1,
    after: 'portamentoTime',
    members: ['osc1Gain', 'osc2Gain', 'osc3Gain', 'osc4Gain'],
  },
];

/** The fields of an LFO or envelope that a controller can be mapped to. A field's place is its number on the wire. */
export const MOD_CC_FIELDS = [
  'speed',
  'syncDiv',
  'offset',
  'depth',
  'attack',
  'decay',
  'sustain',
  'release',
  'curve',
  'velocity',
  'timeSecs',
  'timeSteps',
  'sustainStart',
  'sustainLength',
] as const;
export type ModField = (typeof MOD_CC_FIELDS)[number];
