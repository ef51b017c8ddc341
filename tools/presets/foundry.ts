/**
 * A kit for the same patterns in another town: hard, driven and close, where the demo's own is warm and wide. It is cast
 * from the packaged voices, with what the mix and the patterns ask of each.
 */
import type { ParamMap } from '../../vocabulary';
import type { KitSheet, Sound } from '../demo/music';
import { inKey } from './voice';
import { voiceCalled } from './voices';

/**
 * Makes a kit's sound out of a packaged voice: all that the voice holds is kept, except that it
 * takes the kit's name for it and has its parameters merged. An effect or envelope that is not
 * mentioned here therefore follows the packaged voice when that is changed.
 */
function cast(name: string, voice: string, params: ParamMap): Sound {
  const found = voiceCalled(voice);
  // The order decides: `inKey` comes first and the kit's own values last, so the Kick has a gain
  // of 0.66 whatever its voice says. The spreads build new objects and leave the found voice as it
  // was for others who look it up.
  return { ...found, name, params: { ...inKey(found), ...params } };
}

/**
 * `kits.ts` builds a store from this sheet and names the file after it. `duckedBy` refers to
 * sounds by the names given in `cast`, not by those of the packaged voices: Bass and Pad give way
 * to 'Kick', which is the 'Hammer Kick'. Whoever renames a sound has to rename it there too.
 */
export const FOUNDRY: KitSheet = {
  name: 'Foundry Kit',
  sounds: [
    cast('Kick', 'Hammer Kick', { osc1Freq: 49, voiceDecay: 0.26, gain: 0.66 }),
    cast('Snare', 'Gated Hall Snare', { gain: 0.9 }),
    cast('Hat', 'Tin Tick', { pan: 0.3, gain: 0.27 }),
    cast('Open Hat', 'Sizzling Half-Open', { pan: -0.25, gain: 1 }),
    // The bell plays the tune that the patterns have for a wood.
    cast('Wood', 'Copper Cowbell', {
      pitchMode: 'noteTranspose',
      osc1FixedPitch: false,
      osc2FixedPitch: false,
      osc2Tune: 7,
      voiceDecay: 0.16,
      delaySend: 0.3,
      pan: -0.35,
      gain: 0.63,
    }),
    cast('Shaker', 'Rice Shaker', { effectType: 'srreducer', effectParam1: 0.2, pan: 0.5, gain: 0.36 }),
    cast('Bass', 'Rubber Squelch', {
      padCompEnable: 1,
      padCompThreshold: -23,
      padCompAttack: 0.002,
      padCompRelease: 0.09,
      gain: 0.6,
    }),
    cast('Lead', 'Torn Sync Lead', { voiceRelease: 0.3, delaySend: 0.25, reverbSend: 0.25, pan: 0.1, gain: 0.28 }),
    cast('Pad', 'Dark Undertow', {
      padCompEnable: 1,
      padCompThreshold: -25,
      padCompAttack: 0.003,
      padCompRelease: 0.14,
      gain: 0.18,
    }),
    cast('Keys', 'Funky Strut', {
      voiceDecay: 0.3,
      arpEnabled: 1,
      arpType: 2,
      arpRate: 12,
      arpOctave: 2,
      arpGate: 0.45,
      arpPulses: 5,
      arpLength: 8,
      delaySend: 0.22,
      reverbSend: 0.12,
      gain: 1.3,
    }),
  ],
  duckedBy: { Bass: 'Kick', Pad: 'Kick' },
  effects: {
    reverbType: 'plate',
    reverbPre: 0.008,
    reverbSize: 0.7,
    reverbDecay: 1.3,
    reverbDamp: 0.2,
    reverbLowCut: 320,

    delayType: 'tape',
    delayTimeSync: true,
    delayTimeSyncDiv: '1/8',
    delayFeedback: 0.48,
    delayTone: 0.4,
    delayDrive: 0.5,
    delayWow: 0.25,
    delayWidth: 0.8,

    insertType: 'overdrive',
    insertParam1: 0.14,
    insertParam5: 0,
    insertTone: 1,
    insert2Type: 'compressor',
    comp2Threshold: -16,
    comp2Knee: 8,
    comp2Ratio: 3,
    comp2Attack: 0.012,
    comp2Release: 0.1,
    comp2Gain: 1.2,

    eq1Freq: 60,
    eq1Q: 0.8,
    eq1Gain: 1.5,
    eq2Freq: 380,
    eq2Q: 0.8,
    eq2Gain: -2.5,
    eq3Freq: 7000,
    eq3Q: 0.5,
    eq3Gain: 1.5,

    masterWidth: 1.05,
    bassMono: 160,
    limiterOn: 1,
    limiterInGain: 1.35,
    limiterCeiling: -1,
    limiterRelease: 0.05,
    limiterLookahead: 0.002,
  },
};
