// What a field means that the project does not store, and what a new item starts with. Projects are kept sparse, so
// these tables are the one place such a value comes from: a literal in a reader would be a second, silent truth.

import type { ChoiceOf } from './params';
import type { ParamMap, ParamValue } from './records';

/** Every reader shares these tables, so a stray write must fail instead of changing what "absent" means. */
function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null) {
    for (const part of Object.values(value)) frozen(part);
    Object.freeze(value);
  }
  return value;
}

const prefixed = (prefix: string, row: ParamMap): Record<string, ParamValue> =>
  Object.fromEntries(Object.entries(row).map(([suffix, value]) => [prefix + suffix, value]));

/** What a track's missing MIDI block means. A new track stores a block of its own, with `noteChannel` 0. */
export const PAD_MIDI_ABSENT = frozen({
  bankLsb: -1,
  bankMsb: -1,
  channel: 1,
  delay: 0,
  echo: false,
  inputId: '',
  noteChannel: 1,
  noteEnd: 127,
  noteStart: 0,
  outputId: '',
  program: -1,
  record: false,
});

/** What a pattern's missing track means: sixteen empty cells over four beats. */
export const TRACK_ABSENT = frozen({
  automation: [] as never[],
  beats: 4,
  pattern: { steps: new Array<null>(16).fill(null) },
  steps: 16,
  swing: 0,
});

const OSCILLATOR: ParamMap = {
  Density: 1,
  End: 1,
  Feedback: 0,
  Fine: 0,
  FixedPitch: true,
  Fold: 0,
  FreqEnv: 0,
  FreqEnvCurve: 0,
  FreqEnvDecay: 0.1,
  FreqEnvEnable: 1,
  FreqEnvSnap: 0,
  FreqEnvVel: 0,
  Gain: 0.8,
  Loop: 'off',
  LoopFade: 0.005,
  LoopLen: 1,
  LoopStart: 0.5,
  Octave: 0,
  Pd: 0,
  PulseWidth: 0.5,
  Reverse: 0,
  Root: 60,
  Scan: 0,
  Send: 'filter1',
  Shape: 2,
  Start: 0,
  Tone: 0,
  Tune: 0,
  Type: 'disabled',
};

/** Oscillators 2 to 4 can also modulate a lower one. */
const MODULATING: ParamMap = { ...OSCILLATOR, Mod: 'none', ModDepth: 1, SyncSweep: 0 };

const FILTER: ParamMap = { Comp: 0, Damp: 0, Disp: 1, Drive: 0, Fb: 0.5, FbHp: 0, Gain: 0, KeyTrack: 0, Mix: 1, Q: 1 };

const EFFECT_SLOT: ParamMap = {
  Mix: 0.5,
  Param1: 0.5,
  Param2: 0.5,
  Param3: 0.5,
  Param4: 0.5,
  Param5: 0.5,
  Tone: 0.5,
  Type: 'none',
};

/**
 * What a track plays for a voice parameter it does not store. `byIndex` holds the factory drum sounds of the first ten
 * places of a kit, each only where it differs from `base`. `padParamValue` applies them in the right order.
 */
export const PAD_PARAM_DEFAULTS = frozen<{ readonly base: ParamMap; readonly byIndex: readonly ParamMap[] }>({
  base: {
    ...prefixed('osc1', { ...OSCILLATOR, Freq: 80, FreqEnv: 200, Type: 'sine' }),
    ...prefixed('osc2', { ...MODULATING, Freq: 200 }),
    ...prefixed('osc3', { ...MODULATING, Freq: 400 }),
    ...prefixed('osc4', { ...MODULATING, Freq: 800 }),
    ...prefixed('filter', { ...FILTER, Freq: 8000, Type: 'lowpass' }),
    ...prefixed('filter2', { ...FILTER, Freq: 20000, Type: 'disable' }),
    ...prefixed('effect', { ...EFFECT_SLOT, Send: 'filter2' }),
    ...prefixed('effect2', { ...EFFECT_SLOT, ReverbType: 'room', Sync: 0 }),
    arpDecay: 0,
    arpEnabled: 0,
    arpGate: 0.5,
    arpHold: 0,
    arpLength: 16,
    arpOctave: 1,
    arpPulses: 0,
    arpRatchet: 1,
    arpRate: 5,
    arpRateHz: 8,
    arpRotation: 0,
    arpShift: 0,
    arpSync: 1,
    arpType: 0,
    arpVelocity: 1,
    clickDecay: 0.005,
    clickEnable: 1,
    clickFreq: 4000,
    clickLevel: 0,
    clickSend: 'filter1',
    clickTone: 0.5,
    clickType: 'noise',
    clickVar: 0,
    voiceAttack: 0.001,
    voiceDecay: 0.3,
    voiceEnvCurve: 0,
    voiceEnvMode: 'adsr',
    voiceHold: 0,
    voiceRelease: 0.1,
    voiceStealMode: 'quietest',
    voiceSustain: 0,
    unisonBlend: 1,
    unisonCount: 1,
    unisonCurve: 0,
    unisonDetune: 0.15,
    unisonSpread: 0.6,
    padCompAttack: 0.01,
    padCompEnable: 0,
    padCompKnee: 6,
    padCompMakeup: 1,
    padCompRatio: 4,
    padCompRelease: 0.15,
    padCompSidechain: '',
    padCompThreshold: -18,
    chokeGroup: 0,
    delaySend: 0,
    drive: 0,
    gain: 0.8,
    padType: 'drum',
    pan: 0,
    pitchBendRange: 2,
    pitchMode: 'note',
    portamento: false,
    portamentoTime: 0.1,
    retriggerMode: false,
    reverbSend: 0,
  },
  byIndex: [
    { osc1Freq: 60, osc1FreqEnv: 300, osc1FreqEnvDecay: 0.08, osc1Gain: 0.9, voiceDecay: 0.5 },
    {
      filterFreq: 1000,
      filterType: 'highpass',
      osc1Freq: 200,
      osc1Gain: 0.6,
      osc1Type: 'noise',
      osc2Freq: 180,
      osc2Gain: 0.4,
      osc2Type: 'sine',
      voiceDecay: 0.2,
    },
    {
      filterFreq: 6000,
      filterType: 'highpass',
      osc1Freq: 800,
      osc1Gain: 0.5,
      osc1Type: 'noise',
      voiceDecay: 0.05,
    },
    {
      filterFreq: 5000,
      filterType: 'highpass',
      osc1Freq: 500,
      osc1Gain: 0.4,
      osc1Type: 'noise',
      voiceDecay: 0.4,
    },
    { osc1Freq: 120, osc1FreqEnv: 100 },
    {
      filterFreq: 2000,
      filterQ: 2,
      filterType: 'bandpass',
      osc1Freq: 1000,
      osc1Gain: 0.7,
      osc1Type: 'noise',
      voiceAttack: 0.005,
      voiceDecay: 0.15,
    },
    { osc1Freq: 400, osc1FreqEnvDecay: 0.02, osc1Gain: 0.6, osc1Type: 'triangle', voiceDecay: 0.1 },
    {
      filterFreq: 700,
      filterType: 'bandpass',
      osc1Freq: 562,
      osc1Gain: 0.5,
      osc1Type: 'square',
      osc2Freq: 845,
      osc2Gain: 0.3,
      osc2Type: 'square',
      voiceDecay: 0.4,
    },
    {
      filterFreq: 4500,
      filterQ: 0.5,
      filterType: 'highpass',
      osc1Freq: 1000,
      osc1Gain: 0.45,
      osc1Type: 'noise',
      osc2Gain: 0.2,
      osc2Type: 'noise',
      voiceDecay: 2.5,
    },
    {
      filterFreq: 900,
      filterQ: 1.2,
      osc1Freq: 65,
      osc1FreqEnv: 120,
      osc1FreqEnvDecay: 0.12,
      osc1Gain: 0.85,
      osc1Type: 'triangle',
      osc2Freq: 65,
      osc2Gain: 0.5,
      osc2Type: 'sine',
      voiceAttack: 0.005,
      voiceDecay: 0.55,
    },
  ],
});

/** What a step's missing field means; a cell with all of them at these values, no notes and no override is stored as null. */
export const STEP_DEFAULTS = frozen({
  active: false,
  chance: 100,
  condition: 'always',
  portamento: false,
  legato: false,
  span: 1,
});

const insert = (prefix: string, type: string): Record<string, ParamValue> =>
  prefixed(prefix, { Type: type, Param1: 0.5, Param2: 0.5, Param3: 0.5, Param4: 0.5, Param5: 0.5, Tone: 0.5 });

const dynamicEq = (prefix: string): Record<string, ParamValue> => ({
  ...prefixed(prefix, { Attack: 0.01, Release: 0.1 }),
  ...prefixed(`${prefix}B1`, { Freq: 120, Q: 1, Thresh: -24, Range: 0, Mode: 0 }),
  ...prefixed(`${prefix}B2`, { Freq: 1000, Q: 1, Thresh: -24, Range: 0, Mode: 0 }),
  ...prefixed(`${prefix}B3`, { Freq: 6000, Q: 1, Thresh: -24, Range: 0, Mode: 0 }),
});

const multiband = (prefix: string): Record<string, ParamValue> => ({
  ...prefixed(prefix, { Xlo: 200, Xhi: 2000, Attack: 0.01, Release: 0.15 }),
  ...prefixed(`${prefix}B1`, { Thresh: -24, Ratio: 1, Makeup: 1, Up: 1 }),
  ...prefixed(`${prefix}B2`, { Thresh: -24, Ratio: 1, Makeup: 1, Up: 1 }),
  ...prefixed(`${prefix}B3`, { Thresh: -24, Ratio: 1, Makeup: 1, Up: 1 }),
});

/** What a kit plays for an effect value it does not store, and what a kit without any effect map is given on loading. */
export const KIT_FX_LEGACY_DEFAULTS: ParamMap = frozen({
  outputGain: 1,
  masterGain: 1,
  delayMix: 0.2,
  delayTime: 0.3,
  delayFeedback: 0.3,
  delayWidth: 0.5,
  delayTimeSync: false,
  delayTimeSyncDiv: '1/4',
  delayType: 'cross',
  delayTone: 0.5,
  delayDrive: 0,
  delayWow: 0,
  reverbMix: 0.2,
  reverbPre: 0.02,
  reverbDecay: 2,
  reverbDiffusion: 0.7,
  reverbDamp: 0.2,
  reverbSize: 1,
  reverbMod: 0.5,
  reverbLowCut: 20,
  reverbWidth: 1,
  reverbType: 'hall',
  ...insert('insert', 'compressor'),
  compThreshold: -24,
  compKnee: 30,
  compRatio: 12,
  compAttack: 0.003,
  compRelease: 0.25,
  compGain: 1,
  compSidechainPad: '',
  compDetect: 0.6,
  compAutoMakeup: 0,
  ...insert('insert2', 'none'),
  comp2Threshold: -18,
  comp2Knee: 6,
  comp2Ratio: 3,
  comp2Attack: 0.02,
  comp2Release: 0.2,
  comp2Gain: 1,
  comp2SidechainPad: '',
  comp2Detect: 0.6,
  comp2AutoMakeup: 0,
  limiterOn: 0,
  limiterInGain: 1,
  limiterCeiling: -0.3,
  limiterRelease: 0.1,
  limiterLookahead: 0.002,
  masterWidth: 1,
  bassMono: 0,
  ...dynamicEq('dyneq'),
  ...dynamicEq('dyneq2'),
  ...multiband('mb'),
  ...multiband('mb2'),
  eq1Freq: 100,
  eq1Q: 1,
  eq1Gain: 0,
  eq2Freq: 1000,
  eq2Q: 1,
  eq2Gain: 0,
  eq3Freq: 8000,
  eq3Q: 1,
  eq3Gain: 0,
});

/** The frame size at which a wavetable is read when its oscillator stores none. */
export const OSC_FRAME_DEFAULT = 2048;

/** A new LFO, but for its id. */
export const LFO_DEF_DEFAULTS = frozen({
  target: '',
  syncToClock: false,
  speed: 1,
  syncDiv: '1/4',
  type: 'continuous',
  wave: 'sine',
  offset: 0,
  depth: 0.5,
});

/** A new envelope, but for its id. */
export const ENV_DEF_DEFAULTS = frozen({
  target: '',
  depth: 0.5,
  attack: 0.001,
  decay: 0.5,
  sustain: 0,
  release: 0.5,
  curve: 0,
  velocity: 0,
});

/**
 * What picking an effect type writes, and what it plays where nothing was stored, by the suffix of its slot's keys: exactly
 * the knobs the type has.
 */
export const FX_TYPE_DEFAULTS = frozen<Readonly<Record<string, Readonly<Record<string, number>>>>>({
  overdrive: { Mix: 1, Tone: 0.5, Param1: 0.3, Param2: 0.5, Param3: 0.5, Param4: 0.5, Param5: 0.5 },
  distortion: { Mix: 1, Tone: 0.5, Param1: 0.25, Param2: 0.5, Param3: 0.5, Param4: 0.5, Param5: 0.5 },
  delay: { Mix: 0.25, Tone: 0.6, Param1: 0, Param2: 0.35, Param3: 0.3, Param4: 0.5, Param5: 0 },
  reverb: { Mix: 0.25, Param1: 0.5, Param2: 0.4, Param3: 0.3, Param4: 0.7, Param5: 0 },
  chorus: { Mix: 0.3, Param1: 0.35, Param2: 0.25, Param3: 0.3, Param4: 0.1, Param5: 0.6 },
  flanger: { Mix: 0.35, Tone: 0.3, Param1: 0.15, Param2: 0.3, Param3: 0.3, Param4: 0.3, Param5: 0.5 },
  phaser: { Mix: 0.4, Tone: 0.5, Param1: 0.15, Param2: 0.25, Param3: 0.4, Param4: 0.5, Param5: 0.5 },
  saturation: { Mix: 1, Tone: 0.7, Param1: 0.25, Param2: 0.5, Param3: 0.5 },
  transient: { Mix: 1, Param1: 0.5, Param2: 0.5 },
  bitcrusher: { Mix: 1, Param1: 0.25 },
  srreducer: { Mix: 1, Param1: 0.1 },
} satisfies { readonly [Type in Exclude<ChoiceOf<'effectType'>, 'none'>]: object });

/** The knobs each effect type has, as suffixes of its slot's keys. */
export const FX_SLOT_USAGE: Readonly<Record<string, readonly string[]>> = frozen(
  Object.fromEntries(Object.entries(FX_TYPE_DEFAULTS).map(([type, row]) => [type, Object.keys(row)])),
);

/** Types that are one effect in different guises: changing between them keeps the knobs both have. */
export const FX_TYPE_FAMILY: Readonly<Record<string, string>> = frozen({ overdrive: 'drive', distortion: 'drive' });

/** Middle C at a concert pitch of 440 Hz, where the pitched filters start. */
const MIDDLE_C_HZ = 261.6255653005986;

/** What picking a filter mode writes, by the suffix of the filter's keys; null stands for the parameter's own minimum. */
export const FILTER_TYPE_DEFAULTS = frozen<Readonly<Record<string, Readonly<Record<string, number | null>>>>>({
  lowpass: { Mix: 1, Freq: 8000, Q: 1, KeyTrack: 0 },
  lowpass24: { Mix: 1, Freq: 8000, Q: 1, KeyTrack: 0 },
  highpass: { Mix: 1, Freq: null, Q: 1, KeyTrack: 0 },
  highpass24: { Mix: 1, Freq: null, Q: 1, KeyTrack: 0 },
  bandpass: { Mix: 1, Freq: 1000, Q: 0.5, KeyTrack: 0 },
  notch: { Mix: 1, Freq: 1000, Q: 4, KeyTrack: 0 },
  peaking: { Mix: 1, Freq: 1000, Q: 1, KeyTrack: 0, Gain: 6 },
  allpass: { Mix: 1, Freq: 1000, Q: 1, KeyTrack: 0, Disp: 1 },
  ladderlp: { Mix: 1, Freq: 8000, Q: 1, KeyTrack: 0, Drive: 0, Comp: 0, FbHp: 0 },
  ladderhp: { Mix: 1, Freq: null, Q: 1, KeyTrack: 0, Drive: 0, Comp: 0, FbHp: 0 },
  ladderbp: { Mix: 1, Freq: 1000, Q: 0.5, KeyTrack: 0, Drive: 0, Comp: 0, FbHp: 0 },
  comb: { Mix: 1, Freq: MIDDLE_C_HZ, KeyTrack: 0, Fb: 0.5, Damp: 0 },
  formant: { Mix: 1, Freq: 1000, Q: 1, KeyTrack: 0, Fb: 0 },
  modal: { Mix: 1, Freq: MIDDLE_C_HZ, Q: 2, KeyTrack: 0, Disp: 6, Comp: 0.3, Fb: 0, Damp: 0.3 },
});
