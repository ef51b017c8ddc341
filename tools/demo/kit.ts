/** The demo's kit as a whole: its buses and master chain, and who makes room for whom. */
import type { KitSheet } from './music';
import { SOUNDS } from './sounds';

/**
 * In `duckedBy` the key gives way to the value: Bass and Pad both step back for Kick. They are
 * names of tracks, as in the patterns' parts, so a renamed track must be renamed here too. The
 * order of `SOUNDS` counts as well: the pictures of the quick start pick bass, lead and pad by
 * their places.
 */
export const KIT: KitSheet = {
  name: 'Lantern Kit',
  sounds: SOUNDS,
  duckedBy: { Bass: 'Kick', Pad: 'Kick' },
  effects: {
    reverbType: 'hall',
    reverbPre: 0.025,
    reverbSize: 1.1,
    reverbDecay: 2.4,
    reverbDiffusion: 0.8,
    reverbDamp: 0.35,
    reverbMod: 0.4,
    reverbLowCut: 260,
    reverbWidth: 1.1,

    delayType: 'pingPong',
    delayTimeSync: true,
    delayTimeSyncDiv: '1/8D',
    delayFeedback: 0.42,
    delayWidth: 1,

    insertType: 'compressor',
    compThreshold: -13,
    compKnee: 12,
    compRatio: 2,
    compAttack: 0.03,
    compRelease: 0.18,
    compDetect: 0.8,
    compAutoMakeup: 0,
    compGain: 1.24,
    insert2Type: 'saturation',
    insert2Param1: 0.15,
    insert2Tone: 1,

    eq1Freq: 48,
    eq1Q: 0.7,
    eq1Gain: -3,
    eq2Freq: 2200,
    eq2Q: 0.6,
    eq2Gain: 1.5,
    eq3Freq: 14500,
    eq3Q: 0.5,
    eq3Gain: 2.5,

    masterWidth: 1.25,
    bassMono: 140,
    limiterOn: 1,
    limiterInGain: 1,
    limiterCeiling: -1,
    limiterRelease: 0.08,
    limiterLookahead: 0.002,
  },
};
