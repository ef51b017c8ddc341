// The numbers by which engine and page name sound parameters and choices wherever a value crosses the bridge live.
// They are a wire and storage format: a number is never changed, and one that fell free is never given out again.

/** Parameters of a track's voice. Numbers from 16384 up belong to the MIDI controllers (`CTRL_PARAM_BASES`). */
// biome-ignore format: one line a group, oscillators side by side
export const PARAM_IDS = {
  osc1Type: 1, osc2Type: 50, osc3Type: 70, osc4Type: 347,
  osc1Freq: 2, osc2Freq: 51, osc3Freq: 71, osc4Freq: 348,
  osc1Gain: 3, osc2Gain: 52, osc3Gain: 72, osc4Gain: 349,
  osc1FreqEnv: 8, osc2FreqEnv: 57, osc3FreqEnv: 77, osc4FreqEnv: 354,
  osc1FreqEnvDecay: 9, osc2FreqEnvDecay: 58, osc3FreqEnvDecay: 78, osc4FreqEnvDecay: 355,
  osc1FixedPitch: 10, osc2FixedPitch: 61, osc3FixedPitch: 81, osc4FixedPitch: 356,
  osc1Octave: 11, osc2Octave: 62, osc3Octave: 82, osc4Octave: 357,
  osc1Tune: 12, osc2Tune: 63, osc3Tune: 83, osc4Tune: 358,
  osc1Fine: 13, osc2Fine: 64, osc3Fine: 84, osc4Fine: 359,
  osc1FreqEnvCurve: 14, osc2FreqEnvCurve: 65, osc3FreqEnvCurve: 85, osc4FreqEnvCurve: 360,
  osc1FreqEnvSnap: 15, osc2FreqEnvSnap: 66, osc3FreqEnvSnap: 86, osc4FreqEnvSnap: 361,
  osc1FreqEnvVel: 16, osc2FreqEnvVel: 67, osc3FreqEnvVel: 87, osc4FreqEnvVel: 362,
  osc1PulseWidth: 28, osc2PulseWidth: 68, osc3PulseWidth: 102, osc4PulseWidth: 374,
  osc1Tone: 29, osc2Tone: 69, osc3Tone: 103, osc4Tone: 375,
  osc1Density: 308, osc2Density: 309, osc3Density: 310, osc4Density: 376,
  osc1Root: 320, osc2Root: 321, osc3Root: 322, osc4Root: 363,
  osc1Start: 323, osc2Start: 324, osc3Start: 325, osc4Start: 364,
  osc1End: 326, osc2End: 327, osc3End: 328, osc4End: 365,
  osc1Loop: 329, osc2Loop: 330, osc3Loop: 331, osc4Loop: 366,
  osc1LoopStart: 332, osc2LoopStart: 333, osc3LoopStart: 334, osc4LoopStart: 367,
  osc1LoopLen: 335, osc2LoopLen: 336, osc3LoopLen: 337, osc4LoopLen: 368,
  osc1LoopFade: 338, osc2LoopFade: 339, osc3LoopFade: 340, osc4LoopFade: 369,
  osc1Reverse: 341, osc2Reverse: 342, osc3Reverse: 343, osc4Reverse: 370,
  osc1Scan: 344, osc2Scan: 345, osc3Scan: 346, osc4Scan: 371,
  osc1Shape: 157, osc2Shape: 158, osc3Shape: 159, osc4Shape: 377,
  osc1Pd: 160, osc2Pd: 161, osc3Pd: 162, osc4Pd: 378,
  osc1Fold: 163, osc2Fold: 164, osc3Fold: 165, osc4Fold: 379,
  osc1Feedback: 192, osc2Feedback: 193, osc3Feedback: 194, osc4Feedback: 380,
  osc1Send: 285, osc2Send: 286, osc3Send: 287, osc4Send: 382,
  osc1FreqEnvEnable: 313, osc2FreqEnvEnable: 314, osc3FreqEnvEnable: 315, osc4FreqEnvEnable: 383,
  osc2Mod: 59, osc3Mod: 79, osc4Mod: 372,
  osc2ModDepth: 60, osc3ModDepth: 80, osc4ModDepth: 373,
  osc2SyncSweep: 109, osc3SyncSweep: 110, osc4SyncSweep: 381,

  voiceAttack: 4, voiceDecay: 5, voiceSustain: 6, voiceRelease: 7, voiceEnvMode: 39, voiceEnvCurve: 195,
  voiceHold: 198,

  clickLevel: 17, clickFreq: 18, clickDecay: 19, clickVar: 201, clickType: 316, clickTone: 317, clickSend: 291,
  clickEnable: 312, drive: 26,

  filterType: 20, filterFreq: 21, filterQ: 22, filterKeyTrack: 88, filterGain: 149, filterDrive: 151,
  filterComp: 153, filterDisp: 155, filterMix: 288, filterFb: 296, filterDamp: 298, filterFbHp: 318,
  filter2Type: 23, filter2Freq: 24, filter2Q: 25, filter2KeyTrack: 98, filter2Gain: 150, filter2Drive: 152,
  filter2Comp: 154, filter2Disp: 156, filter2Mix: 289, filter2Fb: 297, filter2Damp: 299, filter2FbHp: 319,

  gain: 30, pan: 31, voiceMode: 32, reverbSend: 34, delaySend: 35, voiceStealMode: 36, retriggerMode: 37,
  chokeGroup: 38, padType: 311,

  pitchMode: 290, pitchBendRange: 304, portamento: 100, portamentoTime: 101,

  unisonCount: 95, unisonDetune: 96, unisonSpread: 97, unisonBlend: 107, unisonCurve: 108,

  effectType: 40, effectMix: 41, effectParam1: 42, effectTone: 43, effectParam2: 44, effectParam3: 178,
  effectParam4: 179, effectParam5: 180, effect2Type: 45, effect2Mix: 46, effect2Param1: 47, effect2Tone: 48,
  effect2Param2: 49, effect2Param3: 181, effect2Param4: 182, effect2Param5: 183, effectSend: 307,
  effect2Sync: 292, effect2ReverbType: 306,

  padCompEnable: 184, padCompThreshold: 185, padCompRatio: 186, padCompAttack: 187, padCompRelease: 188,
  padCompKnee: 189, padCompMakeup: 190, padCompSidechain: 191,

  arpEnabled: 166, arpType: 167, arpRate: 168, arpGate: 169, arpOctave: 170, arpRatchet: 171, arpVelocity: 172,
  arpDecay: 173, arpRotation: 174, arpHold: 175, arpSync: 176, arpRateHz: 177, arpPulses: 293, arpLength: 294,
  arpShift: 295,
} as const;

/** Parameters of a kit's effects: a number space of its own, overlapping the voice's. */
// biome-ignore format: one line a group
export const GLOBAL_PARAM_IDS = {
  delayMix: 102, delayTime: 103, delayFeedback: 104, delayWidth: 105, delayType: 140, delayTone: 141,
  delayDrive: 142, delayWow: 143, delayTimeSync: 285, delayTimeSyncDiv: 286,

  reverbMix: 106, reverbPre: 107, reverbDecay: 108, reverbDiffusion: 109, reverbDamp: 144, reverbSize: 145,
  reverbMod: 146, reverbLowCut: 147, reverbWidth: 148, reverbType: 293,

  outputGain: 294,

  insertType: 110, insertParam1: 111, insertParam2: 112, insertTone: 113, insertParam3: 279, insertParam4: 280,
  insertParam5: 281, insert2Type: 200, insert2Param1: 201, insert2Param2: 202, insert2Tone: 203,
  insert2Param3: 282, insert2Param4: 283, insert2Param5: 284,

  compThreshold: 114, compKnee: 115, compRatio: 116, compAttack: 117, compRelease: 118, compGain: 129,
  compDetect: 133, compAutoMakeup: 134, compSidechainPad: 119, comp2Threshold: 204, comp2Knee: 205,
  comp2Ratio: 206, comp2Attack: 207, comp2Release: 208, comp2Gain: 209, comp2Detect: 210, comp2AutoMakeup: 211,
  comp2SidechainPad: 295,

  eq1Freq: 120, eq1Q: 121, eq1Gain: 122, eq2Freq: 123, eq2Q: 124, eq2Gain: 125, eq3Freq: 126, eq3Q: 127,
  eq3Gain: 128,

  limiterOn: 212, limiterInGain: 213, limiterCeiling: 214, limiterRelease: 215, limiterLookahead: 216,

  masterWidth: 217, bassMono: 218,

  dyneqAttack: 219, dyneqRelease: 220, dyneqB1Freq: 221, dyneqB1Q: 222, dyneqB1Thresh: 223, dyneqB1Range: 224,
  dyneqB1Mode: 225, dyneqB2Freq: 226, dyneqB2Q: 227, dyneqB2Thresh: 228, dyneqB2Range: 229, dyneqB2Mode: 230,
  dyneqB3Freq: 231, dyneqB3Q: 232, dyneqB3Thresh: 233, dyneqB3Range: 234, dyneqB3Mode: 235, dyneq2Attack: 236,
  dyneq2Release: 237, dyneq2B1Freq: 238, dyneq2B1Q: 239, dyneq2B1Thresh: 240, dyneq2B1Range: 241,
  dyneq2B1Mode: 242, dyneq2B2Freq: 243, dyneq2B2Q: 244, dyneq2B2Thresh: 245, dyneq2B2Range: 246,
  dyneq2B2Mode: 247, dyneq2B3Freq: 248, dyneq2B3Q: 249, dyneq2B3Thresh: 250, dyneq2B3Range: 251,
  dyneq2B3Mode: 252,

  mbXlo: 253, mbXhi: 254, mbAttack: 255, mbRelease: 256, mbB1Thresh: 257, mbB1Ratio: 258, mbB1Makeup: 259,
  mbB2Thresh: 260, mbB2Ratio: 261, mbB2Makeup: 262, mbB3Thresh: 263, mbB3Ratio: 264, mbB3Makeup: 265,
  mbB1Up: 287, mbB2Up: 288, mbB3Up: 289, mb2Xlo: 266, mb2Xhi: 267, mb2Attack: 268, mb2Release: 269,
  mb2B1Thresh: 270, mb2B1Ratio: 271, mb2B1Makeup: 272, mb2B2Thresh: 273, mb2B2Ratio: 274, mb2B2Makeup: 275,
  mb2B3Thresh: 276, mb2B3Ratio: 277, mb2B3Makeup: 278, mb2B1Up: 290, mb2B2Up: 291, mb2B3Up: 292,
} as const;

export type ParamName = keyof typeof PARAM_IDS;
export type KitFxParamName = keyof typeof GLOBAL_PARAM_IDS;

/** "sawtooth" is a second name of "saw". */
// biome-ignore format: a wire table reads best packed
export const OSC_TYPE_IDS = {
  sine: 0, square: 1, saw: 2, sawtooth: 2, triangle: 3, noise: 4, morph: 5, disabled: 6, pcm: 7, wavetable: 8,
} as const;
export const OSC_LOOP_IDS = { off: 0, loop: 1, pingpong: 2 } as const;
/** Each oscillator can act on the lower ones only; the order is that of `OSC_MODS`. */
export const OSC_MOD2_IDS = { none: 0, fm1: 1, ring1: 2, am1: 3, sync1: 4, pm1: 5, softsync1: 6 } as const;
// biome-ignore format: a wire table reads best packed
export const OSC_MOD3_IDS = {
  none: 0, fm1: 1, fm2: 2, ring1: 3, ring2: 4, am1: 5, am2: 6, sync1: 7, sync2: 8, pm1: 9, pm2: 10,
  softsync1: 11, softsync2: 12,
} as const;
// biome-ignore format: a wire table reads best packed
export const OSC_MOD4_IDS = {
  none: 0, fm1: 1, fm2: 2, fm3: 3, ring1: 4, ring2: 5, ring3: 6, am1: 7, am2: 8, am3: 9, sync1: 10, sync2: 11,
  sync3: 12, pm1: 13, pm2: 14, pm3: 15, softsync1: 16, softsync2: 17, softsync3: 18,
} as const;
/** Where an oscillator or the click enters the voice, in signal order. */
export const OSC_SEND_IDS = { filter1: 0, shaper: 1, filter2: 2, direct: 3 } as const;
export const CLICK_TYPE_IDS = { noise: 0, tick: 1, chirp: 2, metal: 3, flam: 4 } as const;
/** Where the Shaper's output goes. */
export const SHAPER_SEND_IDS = { filter2: 0, direct: 1 } as const;
export const VOICE_STEAL_IDS = { oldest: 0, newest: 1, quietest: 2 } as const;
export const ENV_MODE_IDS = { adsr: 0, ad: 1 } as const;
export const PITCH_MODE_IDS = { fixed: 0, note: 1, noteTranspose: 2 } as const;
export const PAD_TYPE_IDS = { drum: 0, mono: 1, poly: 2, midi: 3 } as const;
// biome-ignore format: a wire table reads best packed
export const FILTER_TYPE_IDS = {
  lowpass: 0, highpass: 1, bandpass: 2, notch: 3, allpass: 4, peaking: 5, disable: 6, ladderlp: 7, ladderhp: 8,
  ladderbp: 9, lowpass24: 10, highpass24: 11, comb: 12, formant: 13, modal: 14,
} as const;
// biome-ignore format: a wire table reads best packed
export const EFFECT_TYPE_IDS = {
  none: 0, distortion: 1, overdrive: 2, chorus: 3, flanger: 4, phaser: 5, bitcrusher: 6, srreducer: 7,
  saturation: 8, transient: 9, delay: 10, reverb: 11,
} as const;
/** One vocabulary for the kit's reverb and the track's. */
export const REVERB_TYPE_IDS = { room: 0, hall: 1, chamber: 2, plate: 3, spring: 4, gated: 5, reverse: 6 } as const;
/** "pass" is a second name of "none". */
// biome-ignore format: a wire table reads best packed
export const GLOBAL_INSERT_TYPE_IDS = {
  none: 0, pass: 0, compressor: 1, distortion: 2, overdrive: 3, chorus: 4, flanger: 5, phaser: 6, bitcrusher: 7,
  srreducer: 8, saturation: 9, transient: 10, dyneq: 11, multiband: 12,
} as const;
export const DELAY_TYPE_IDS = { cross: 0, pingPong: 1, slapBack: 2, filtered: 3, tape: 4 } as const;
/** A label's number is its place in `SYNC_DIVISIONS`. Never rely on the order of these keys: "1" to "16" come first. */
// biome-ignore format: a wire table reads best packed
export const MASTER_DELAY_DIV_IDS = {
  '1/128': 0, '1/64T': 1, '1/64': 2, '1/32T': 3, '1/64D': 4, '1/32': 5, '1/16T': 6, '1/32D': 7, '1/16': 8,
  '1/8T': 9, '1/16D': 10, '1/8': 11, '1/4T': 12, '1/8D': 13, '1/4': 14, '1/2T': 15, '1/4D': 16, '1/2': 17,
  '1T': 18, '1/2D': 19, '1': 20, '1D': 21, '2': 22, '3': 23, '4': 24, '6': 25, '8': 26, '12': 27, '16': 28,
} as const;
export const LFO_TYPE_IDS = { continuous: 0, retrigger: 1, 'single-shot': 2, 'half-shot': 3, hold: 4 } as const;
export const LFO_WAVE_IDS = { sine: 0, triangle: 1, square: 2, saw: 3, random: 4, drift: 5 } as const;
export const PERF_MODE_IDS = { none: 0, lowLatency: 1, powerSaving: 2 } as const;
export const SHARING_IDS = { shared: 0, exclusive: 1 } as const;

/** Which parameter takes which choices. A parameter that is not named here takes numbers and flags only. */
export const ENUM_PARAM_TABLES = {
  osc1Type: OSC_TYPE_IDS,
  osc2Type: OSC_TYPE_IDS,
  osc3Type: OSC_TYPE_IDS,
  osc4Type: OSC_TYPE_IDS,
  osc1Loop: OSC_LOOP_IDS,
  osc2Loop: OSC_LOOP_IDS,
  osc3Loop: OSC_LOOP_IDS,
  osc4Loop: OSC_LOOP_IDS,
  osc2Mod: OSC_MOD2_IDS,
  osc3Mod: OSC_MOD3_IDS,
  osc4Mod: OSC_MOD4_IDS,
  osc1Send: OSC_SEND_IDS,
  osc2Send: OSC_SEND_IDS,
  osc3Send: OSC_SEND_IDS,
  osc4Send: OSC_SEND_IDS,
  clickSend: OSC_SEND_IDS,
  clickType: CLICK_TYPE_IDS,
  effectSend: SHAPER_SEND_IDS,
  voiceStealMode: VOICE_STEAL_IDS,
  voiceEnvMode: ENV_MODE_IDS,
  pitchMode: PITCH_MODE_IDS,
  padType: PAD_TYPE_IDS,
  filterType: FILTER_TYPE_IDS,
  filter2Type: FILTER_TYPE_IDS,
  effectType: EFFECT_TYPE_IDS,
  effect2Type: EFFECT_TYPE_IDS,
  effect2ReverbType: REVERB_TYPE_IDS,
  reverbType: REVERB_TYPE_IDS,
  insertType: GLOBAL_INSERT_TYPE_IDS,
  insert2Type: GLOBAL_INSERT_TYPE_IDS,
  delayType: DELAY_TYPE_IDS,
  delayTimeSyncDiv: MASTER_DELAY_DIV_IDS,
} as const;

export type ChoiceParamName = keyof typeof ENUM_PARAM_TABLES;
/** The names a parameter may be set to: `ChoiceOf<'filterType'>`. */
export type ChoiceOf<P extends ChoiceParamName> = keyof (typeof ENUM_PARAM_TABLES)[P];
export type LfoType = keyof typeof LFO_TYPE_IDS;
export type LfoWave = keyof typeof LFO_WAVE_IDS;
export type PadType = ChoiceOf<'padType'>;

/** What a table holds under a name from outside; names every object inherits ("constructor") are in no table. */
export function ownValue<T extends object>(table: T, name: PropertyKey): T[keyof T] | undefined {
  return Object.hasOwn(table, name) ? table[name as keyof T] : undefined;
}

/** A number table read backwards. Where two names share a number, the first is the one to show. */
export function namesByNumber<N extends string>(table: Readonly<Record<N, number>>): ReadonlyMap<number, N> {
  const names = new Map<number, N>();
  for (const [name, id] of Object.entries(table) as [N, number][]) {
    if (!names.has(id)) names.set(id, name);
  }
  return names;
}
