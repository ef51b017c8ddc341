/**
 * What a new sound is made of. A character has groups of sketches; one of each group is laid over the others, and every
 * span in it is drawn on its knob's own taper. So each roll is a sound that somebody could have made, and rarely one that
 * was heard before.
 */
import type { PadType, ParamValue } from '../../../vocabulary';

/** A value, a span, or several things to choose from. */
export type Draw = ParamValue | readonly [low: number, high: number] | { readonly of: readonly Draw[] };
/**
 * The names are open strings because helpers build them from an oscillator's number, such as
 * `osc2Gain`. So the compiler doesn't catch a misspelled knob, and of two sketches spread into one
 * object the later wins wherever they share a name.
 */
export type Sketch = { readonly [name: string]: Draw };

/**
 * The three parts lie in one layer so that what is chosen together stays together: an amplitude
 * envelope can bring the filter envelope that suits it, which two separate groups could not
 * promise.
 */
export interface Layer {
  readonly params?: Sketch;
  /**
   * Unlike `params`, where a knob is found by its name, each sketch here is a whole envelope that
   * names its own `target`. The same holds for `lfos`.
   */
  readonly envs?: readonly Sketch[];
  readonly lfos?: readonly Sketch[];
}

/**
 * The groups multiply. `kick` has 4, 3, 2, 2 and 3 layers in its groups, so 4 × 3 × 2 × 2 × 3 =
 * 144 combinations before a single span is drawn.
 */
export interface Character {
  readonly name: string;
  /** How loud it stands in a mix at full Level, weighed as people hear it, in decibels. */
  readonly loudness: number;
  /** How often a wavetable suits it, where the player wants some. */
  readonly tables: number;
  /**
   * The outer list holds what a sound needs side by side, the inner one the alternatives for it.
   * Any layer may meet any layer of the other groups, so groups should set different knobs, and an
   * inner list needs at least one entry, if only `plain`.
   */
  readonly groups: readonly (readonly Layer[])[];
}

/**
 * Needed because a bare pair of numbers already means a span: `[0, 1]` may give 0.37, `of(0, 1)`
 * gives 0 or 1. Choices may be spans themselves, as in `of([4, 14], [-14, -4])`, which leaves out
 * everything between -4 and 4.
 */
const of = (...choices: Draw[]): Draw => ({ of: choices });
/**
 * Lets a group add nothing, as one choice among others. The same object stands in many groups, so
 * it must never be written to.
 */
const plain: Layer = {};

/** A drum's oscillator with its fall in pitch. */
const fall = (osc: number, type: Draw, freq: Draw, env: Draw, decay: Draw, more: Sketch = {}): Sketch => ({
  [`osc${osc}Type`]: type,
  [`osc${osc}Freq`]: freq,
  [`osc${osc}FreqEnvEnable`]: 1,
  [`osc${osc}FreqEnv`]: env,
  [`osc${osc}FreqEnvDecay`]: decay,
  ...more,
});
/**
 * The counterpart of `fall`: it turns the pitch envelope off explicitly and always asks for a
 * gain. A gain of 0 is meant for an oscillator that also gets a `Mod` setting and has no level of
 * its own.
 */
const steady = (osc: number, type: Draw, freq: Draw, gain: Draw): Sketch => ({
  [`osc${osc}Type`]: type,
  [`osc${osc}Freq`]: freq,
  [`osc${osc}FreqEnvEnable`]: 0,
  [`osc${osc}Gain`]: gain,
});
/**
 * A drum's envelope takes no sustain or release, so hold and decay alone set its length. Longer
 * hits pass a narrower curve: `kick` pairs decays of 0.35 to 0.8 with `[0, 0.2]` in place of the
 * default `[0, 0.4]`.
 */
const hit = (hold: Draw, decay: Draw, curve: Draw = [0, 0.4]): Layer => ({
  params: { voiceEnvMode: 'ad', voiceAttack: 0.001, voiceHold: hold, voiceDecay: decay, voiceEnvCurve: curve },
});
/**
 * `more` is spread last, so it can add knobs that only some filter types need, such as
 * `filterGain` for `peaking`, and would also win over the three named ones. To pass it, the
 * resonance has to be given too.
 */
const filter = (type: Draw, freq: Draw, q: Draw = [0.6, 1.2], more: Sketch = {}): Layer => ({
  params: { filterType: type, filterFreq: freq, filterQ: q, ...more },
});
/**
 * The effect layers from here to `swirl` are alternatives in the last group of each character, so
 * a sound gets at most one of them. Several write the same `effect2` knobs and would overwrite
 * each other if they stood in different groups.
 */
const warm: Layer = {
  params: { effect2Type: 'saturation', effect2Param1: [0.15, 0.5], effect2Tone: [0.55, 0.9] },
};
/**
 * Uses the first effect's knobs, without the 2 in their names, where `warm` uses the second's.
 */
const driven: Layer = {
  params: { effectType: of('overdrive', 'saturation'), effectParam1: [0.1, 0.4], effectTone: [0.4, 0.8] },
};
const crushed: Layer = {
  params: { effectType: of('bitcrusher', 'srreducer'), effectParam1: [0.15, 0.45], effectMix: [0.4, 1] },
};
/**
 * What a numbered parameter means depends on `effect2Type`, so the spans here can't be carried
 * over to `echo` or `wide`, although the names are the same.
 */
const room: Layer = {
  params: {
    effect2Type: 'reverb',
    effect2ReverbType: of('room', 'plate', 'chamber'),
    effect2Mix: [0.08, 0.25],
    effect2Param1: [0.2, 0.5],
    effect2Param2: [0.15, 0.35],
  },
};
/**
 * With sync on, the first two parameters are picked from short lists instead of spans, so that no
 * value between the steps can come up.
 */
const echo: Layer = {
  params: {
    effect2Type: 'delay',
    effect2Sync: 1,
    effect2Param1: of(0, 0.25, 0.5, 0.75),
    effect2Param2: of(0.25, 0.3333, 0.5),
    effect2Param3: [0.15, 0.45],
    effect2Mix: [0.1, 0.28],
  },
};
/**
 * The first and fourth parameters are left out on purpose of this layer's scope: it says nothing
 * about them, and whatever value they have otherwise stays.
 */
const wide: Layer = {
  params: {
    effect2Type: 'chorus',
    effect2Mix: [0.2, 0.45],
    effect2Param2: [0.1, 0.35],
    effect2Param3: [0.2, 0.45],
    effect2Param5: [0.5, 1],
  },
};
const swirl: Layer = {
  params: { effect2Type: 'phaser', effect2Mix: [0.2, 0.45], effect2Param1: [0.05, 0.25], effect2Param3: [0.3, 0.6] },
};

/**
 * Level and frequency differ from drum to drum, the rest is shared. `flam` is not among the types:
 * `snare` and the clap in `percussion` write it out themselves, with decays that reach 0.02 and
 * 0.025 where this one ends at 0.012.
 */
const click = (level: Draw, freq: Draw): Layer => ({
  params: {
    clickType: of('noise', 'tick', 'chirp'),
    clickLevel: level,
    clickFreq: freq,
    clickDecay: [0.003, 0.012],
    clickTone: [0.2, 0.6],
  },
});

/**
 * Each layer of the first group gives oscillator 1 a falling pitch, so there is a body whichever
 * is chosen. The fourth adds a second, shorter fall on oscillator 2 at a low gain.
 */
const kick: Character = {
  name: 'Kick',
  loudness: -8,
  tables: 0.15,
  groups: [
    [
      { params: fall(1, 'sine', [43, 60], [120, 420], [0.03, 0.12], { osc1FreqEnvSnap: [0, 0.6] }) },
      { params: fall(1, 'triangle', [44, 60], [160, 480], [0.02, 0.08], { osc1Fold: [0, 0.12] }) },
      { params: fall(1, 'sine', [46, 64], [90, 260], [0.05, 0.16], { osc1Pd: [0.05, 0.35] }) },
      {
        params: {
          ...fall(1, 'sine', [42, 55], [140, 380], [0.04, 0.1]),
          ...fall(2, of('noise', 'triangle'), [90, 160], [100, 300], [0.01, 0.04], { osc2Gain: [0.05, 0.25] }),
        },
      },
    ],
    [click([0.2, 1.1], [1500, 6000]), click([0.05, 0.4], [3000, 9000]), plain],
    [hit([0.005, 0.04], [0.18, 0.4]), hit([0.02, 0.08], [0.35, 0.8], [0, 0.2])],
    [filter('lowpass', [2500, 14000]), filter('lowpass24', [900, 4000])],
    [plain, warm, driven],
  ],
};

/**
 * The first group writes only to oscillator 1, the second only to 2 and 3, so any noise goes with
 * any body. A body on oscillator 1 would collide with the noise.
 */
const snare: Character = {
  name: 'Snare',
  loudness: -11,
  tables: 0.1,
  groups: [
    [
      { params: { osc1Type: 'noise', osc1Tone: [-0.3, 0.3], osc1Gain: [0.6, 0.9] } },
      { params: { osc1Type: 'noise', osc1Tone: [0, 0.5], osc1Density: [0.75, 1], osc1Gain: [0.6, 0.9] } },
    ],
    [
      { params: fall(2, of('triangle', 'sine'), [160, 240], [60, 220], [0.015, 0.05], { osc2Gain: [0.15, 0.4] }) },
      {
        params: {
          ...fall(2, 'sine', [150, 210], [80, 200], [0.02, 0.05], { osc2Gain: [0.15, 0.35] }),
          ...fall(3, 'sine', [260, 380], [40, 120], [0.01, 0.03], { osc3Gain: [0.1, 0.25] }),
        },
      },
    ],
    [
      click([0.05, 0.5], [1500, 5000]),
      { params: { clickType: 'flam', clickLevel: [0.1, 0.5], clickFreq: [1500, 4000], clickDecay: [0.008, 0.02] } },
      plain,
    ],
    [hit([0.004, 0.03], [0.12, 0.3]), hit([0.01, 0.03], [0.25, 0.5], [0, 0.15])],
    [filter('highpass', [120, 500]), filter('peaking', [180, 2600], [0.7, 2], { filterGain: [3, 8] })],
    [plain, warm, driven, room, crushed],
  ],
};

/**
 * Two of the three envelopes are the same short one, which favours closed hats over long ones if
 * the layers are drawn evenly. The two filters leave a band open in every roll: the highpass goes
 * up to 8500 at most, the lowpass down to 10500 at least.
 */
const hat: Character = {
  name: 'Hat',
  loudness: -18,
  tables: 0.1,
  groups: [
    [
      { params: { osc1Type: 'noise', osc1Tone: [0, 0.5], osc1Gain: [0.5, 0.8] } },
      {
        params: {
          osc1Type: 'noise',
          osc1Gain: [0.3, 0.5],
          ...steady(2, 'square', [4200, 6400], [0.2, 0.4]),
          ...steady(3, 'square', [2600, 3900], 0),
          osc3Mod: 'ring2',
        },
      },
      {
        params: {
          ...steady(1, 'square', [3800, 5600], [0.3, 0.5]),
          ...steady(2, 'square', [5700, 8200], [0.2, 0.4]),
          osc2Mod: 'fm1',
          osc2ModDepth: [1.2, 2.6],
        },
      },
    ],
    [hit([0.001, 0.008], [0.03, 0.1]), hit([0.001, 0.008], [0.03, 0.1]), hit([0.01, 0.03], [0.18, 0.45])],
    [filter(of('highpass', 'highpass24'), [5000, 8500], [0.6, 1.1])],
    [{ params: { filter2Type: 'lowpass', filter2Freq: [10500, 15000], filter2Q: 0.6 } }],
    [plain, plain, room],
  ],
};

/**
 * Envelope and filter are groups of one, so every tom has them and varies only within their spans.
 * In the second body the oscillators' spans overlap from 130 to 190, so the second can also land
 * below the first.
 */
const tom: Character = {
  name: 'Tom',
  loudness: -10,
  tables: 0.15,
  groups: [
    [
      { params: fall(1, of('sine', 'triangle'), [75, 210], [40, 160], [0.05, 0.2], { osc1FreqEnvSnap: [0, 0.4] }) },
      {
        params: {
          ...fall(1, 'sine', [80, 190], [50, 140], [0.05, 0.18]),
          ...fall(2, 'sine', [130, 300], [30, 90], [0.03, 0.1], { osc2Gain: [0.1, 0.35] }),
        },
      },
    ],
    [click([0.1, 0.7], [1200, 5000]), plain],
    [hit([0.005, 0.03], [0.2, 0.6])],
    [filter('lowpass', [1500, 9000])],
    [plain, warm, room, driven],
  ],
};

/**
 * Here each layer of the first group is a whole instrument with its own filter, hold and decay; in
 * groups of their own these would mix, say a shaker's filter with a bell's decay. The second group
 * adds the envelope mode and curve that all of them share, so a new instrument must bring the rest
 * itself.
 */
const percussion: Character = {
  name: 'Percussion',
  loudness: -15,
  tables: 0.25,
  groups: [
    [
      // Wood
      {
        params: {
          ...fall(1, 'triangle', [380, 1300], [40, 200], [0.005, 0.02]),
          ...steady(2, 'sine', [900, 2400], [0.1, 0.3]),
          filterType: 'lowpass',
          filterFreq: [2500, 8000],
          voiceHold: 0.002,
          voiceDecay: [0.05, 0.16],
        },
      },
      // Bell
      {
        params: {
          ...steady(1, 'sine', [420, 1100], [0.5, 0.8]),
          ...steady(2, 'sine', [900, 2600], 0),
          osc2Mod: 'fm1',
          osc2ModDepth: [0.4, 1.6],
          filterType: 'lowpass',
          filterFreq: [3000, 9000],
          voiceHold: 0.002,
          voiceDecay: [0.2, 0.7],
        },
      },
      // Shaker
      {
        params: {
          osc1Type: 'noise',
          osc1Tone: [0, 0.4],
          filterType: 'bandpass',
          filterFreq: [3500, 8000],
          filterQ: [0.6, 1.6],
          voiceAttack: [0.006, 0.025],
          voiceHold: 0.002,
          voiceDecay: [0.04, 0.12],
        },
      },
      // Clap
      {
        params: {
          osc1Type: 'noise',
          clickType: 'flam',
          clickLevel: [0.8, 1.8],
          clickFreq: [900, 2000],
          clickDecay: [0.01, 0.025],
          clickTone: [0.4, 0.9],
          filterType: 'bandpass',
          filterFreq: [900, 2200],
          filterQ: [0.6, 1.6],
          voiceHold: 0.004,
          voiceDecay: [0.1, 0.25],
        },
      },
      // Skin
      {
        params: {
          ...fall(1, 'sine', [220, 520], [60, 260], [0.01, 0.04], { osc1Pd: [0, 0.3] }),
          osc2Type: 'noise',
          osc2Gain: [0.03, 0.12],
          filterType: 'lowpass',
          filterFreq: [2000, 7000],
          voiceHold: 0.004,
          voiceDecay: [0.09, 0.28],
        },
      },
      // Ringing metal
      {
        params: {
          osc1Type: 'noise',
          filterType: 'modal',
          filterFreq: [300, 1400],
          filterQ: [0.15, 0.7],
          filterDisp: [2, 6],
          filterFb: [-0.3, 0.6],
          filterDamp: [0.2, 0.6],
          voiceHold: 0.002,
          voiceDecay: [0.15, 0.5],
        },
      },
    ],
    [{ params: { voiceEnvMode: 'ad', voiceEnvCurve: [0, 0.3] } }],
    [plain, plain, room, warm, crushed, echo],
  ],
};

/**
 * Sets no frequency, unlike `fall` and `steady`: the characters below shift their oscillators by
 * octave, tune and fine instead. `beside` goes through it for oscillator 2, so a sketch should not
 * use both for that one.
 */
const key = (osc: number, type: Draw, gain: Draw, more: Sketch = {}): Sketch => ({
  [`osc${osc}Type`]: type,
  [`osc${osc}Gain`]: gain,
  ...more,
});
/** A second oscillator beside the first, a little off. */
const beside = (type: Draw, gain: Draw, octave: Draw = 0): Sketch =>
  key(2, type, gain, { osc2Fine: of([4, 14], [-14, -4]), osc2Octave: octave });
/**
 * The counterpart of `hit` for played notes. It returns only `params`, so `{ ...amp(…), envs: […]
 * }` adds a filter envelope without losing anything. A sustain of 0, as in `pluck`, lets a note
 * die away while it is still held.
 */
const amp = (attack: Draw, decay: Draw, sustain: Draw, release: Draw): Layer => ({
  params: {
    voiceEnvMode: 'adsr',
    voiceAttack: attack,
    voiceDecay: decay,
    voiceSustain: sustain,
    voiceRelease: release,
  },
});
/** A filter that opens with each note. */
const opening = (depth: Draw, decay: Draw, sustain: Draw = [0, 0.3], attack: Draw = [0.001, 0.006]): Sketch => ({
  target: 'filterFreq',
  depth,
  attack,
  decay,
  sustain,
  release: [0.08, 0.4],
  velocity: [0.2, 0.7],
});
/**
 * The target is the fine tuning of all oscillators together, so their distance from each other is
 * kept while the pitch moves.
 */
const vibrato: Layer = {
  lfos: [{ target: 'allOscFine', wave: 'sine', type: 'retrigger', speed: [0.16, 0.22], depth: [0.02, 0.06] }],
};
/**
 * Moves the same target as `opening`, so both can act on one filter. Its depth therefore matters
 * together with the envelope's: in `lead` up to 0.12 here beside up to 0.2 there.
 */
const sweep: Layer = {
  lfos: [{ target: 'filterFreq', wave: of('sine', 'triangle'), speed: [1.5, 9], depth: [0.04, 0.12] }],
};
/**
 * Follows the clock, so it draws a division from a list where the other LFOs draw a `speed`.
 */
const pulse: Layer = {
  lfos: [
    {
      target: 'filterFreq',
      wave: of('triangle', 'saw', 'square'),
      syncToClock: true,
      syncDiv: of('1/8', '1/4', '1/8D', '1/2'),
      depth: [0.06, 0.16],
    },
  ],
};

/**
 * From here on the groups are oscillators, filter, envelopes, LFO and effect, in that order. In
 * the fourth oscillator layer the second sine has gain 0 and serves `pm1` only; its `osc2ModDepth`
 * shapes the tone.
 */
const bass: Character = {
  name: 'Bass',
  loudness: -8,
  tables: 0.5,
  groups: [
    [
      { params: { ...key(1, 'saw', [0.7, 0.9]), ...key(2, 'sine', [0.2, 0.5], { osc2Send: 'direct' }) } },
      { params: { ...key(1, 'square', [0.6, 0.8], { osc1PulseWidth: [0.2, 0.5] }), ...beside('saw', [0.2, 0.5]) } },
      { params: { ...key(1, 'triangle', [0.8, 0.9], { osc1Fold: [0.05, 0.35] }), ...beside('square', [0.1, 0.3], 1) } },
      {
        params: {
          ...key(1, 'sine', [0.8, 0.9]),
          ...key(2, 'sine', 0, { osc2Octave: of(0, 1), osc2Mod: 'pm1', osc2ModDepth: [0.4, 1.8] }),
        },
      },
      { params: key(1, 'morph', [0.7, 0.9], { osc1Shape: [1.2, 3], osc1Pd: [0, 0.4] }) },
    ],
    [
      { ...filter('ladderlp', [220, 900], [0.7, 2.4], { filterComp: [0.4, 0.8], filterKeyTrack: [0.2, 0.6] }) },
      { ...filter('lowpass24', [250, 1200], [0.6, 1.8], { filterKeyTrack: [0.2, 0.6] }) },
      { ...filter('lowpass', [400, 2400], [0.6, 1.6], { filterKeyTrack: [0.2, 0.5] }) },
    ],
    [
      { ...amp([0.001, 0.004], [0.2, 0.5], [0.4, 0.8], [0.05, 0.14]), envs: [opening([0.1, 0.32], [0.1, 0.35])] },
      { ...amp([0.001, 0.004], [0.25, 0.6], 0.15, [0.05, 0.12]), envs: [opening([0.15, 0.35], [0.06, 0.2])] },
      { ...amp([0.002, 0.008], [0.3, 0.8], [0.7, 0.95], [0.06, 0.16]), envs: [opening([0.04, 0.16], [0.2, 0.6])] },
    ],
    [plain, plain, pulse],
    [plain, warm, driven, crushed],
  ],
};

/**
 * The slower attack comes with the shallower filter envelope, which is why both stand in one
 * layer. `vibrato` is listed twice to give it more weight in an even draw.
 */
const lead: Character = {
  name: 'Lead',
  loudness: -9,
  tables: 0.6,
  groups: [
    [
      { params: { ...key(1, 'saw', [0.6, 0.8]), ...beside('saw', [0.5, 0.8]) } },
      {
        params: {
          ...key(1, 'square', [0.6, 0.8], { osc1PulseWidth: [0.2, 0.5] }),
          ...beside('square', [0.3, 0.6], -1),
        },
      },
      { params: { ...key(1, 'saw', [0.6, 0.8]), unisonCount: of(3, 4, 5), unisonDetune: [0.06, 0.22] } },
      {
        params: {
          ...key(1, 'saw', [0.6, 0.8], { osc1Octave: of(0, 1) }),
          ...key(2, 'sine', [0.1, 0.3], { osc2Mod: 'sync1', osc2SyncSweep: 0, osc2ModDepth: 1 }),
        },
      },
      {
        params: {
          ...key(1, 'sine', [0.7, 0.9]),
          ...key(2, 'sine', 0, { osc2Octave: of(0, 1), osc2Mod: 'pm1', osc2ModDepth: [0.6, 2] }),
        },
      },
      { params: key(1, 'triangle', [0.7, 0.9], { osc1Fold: [0.2, 0.6] }) },
    ],
    [
      { ...filter('lowpass', [1400, 6000], [0.6, 2], { filterKeyTrack: [0.3, 0.7] }) },
      { ...filter('ladderlp', [900, 4000], [0.7, 2.4], { filterComp: [0.2, 0.6], filterKeyTrack: [0.3, 0.7] }) },
      { ...filter('lowpass24', [1200, 5000], [0.6, 1.4], { filterKeyTrack: [0.3, 0.7] }) },
    ],
    [
      { ...amp([0.002, 0.02], [0.3, 0.8], [0.6, 0.9], [0.1, 0.3]), envs: [opening([0.05, 0.2], [0.2, 0.7])] },
      { ...amp([0.02, 0.07], [0.3, 0.8], [0.7, 0.95], [0.15, 0.4]), envs: [opening([0.04, 0.15], [0.3, 0.9])] },
    ],
    [vibrato, vibrato, sweep, plain],
    [plain, echo, wide, driven, room],
  ],
};

/**
 * The zeros and 0.001 passed to `opening` replace its default sustain and attack, so the filter
 * closes fully along with the note. The group with only `plain` means no pluck has an LFO. Both
 * `mono` and `poly` offer this same object, so a change reaches both.
 */
const pluck: Character = {
  name: 'Pluck',
  loudness: -11,
  tables: 0.6,
  groups: [
    [
      { params: { ...key(1, 'saw', [0.6, 0.8]), ...beside('square', [0.3, 0.6]) } },
      { params: { ...key(1, 'triangle', [0.7, 0.9], { osc1Fold: [0, 0.3] }), ...beside('sine', [0.2, 0.4], 1) } },
      {
        params: {
          ...key(1, 'sine', [0.7, 0.9]),
          ...key(2, 'sine', 0, { osc2Octave: of(1, 2), osc2Mod: 'pm1', osc2ModDepth: [0.4, 1.4] }),
        },
      },
      { params: key(1, 'square', [0.6, 0.8], { osc1PulseWidth: [0.12, 0.4] }) },
    ],
    [
      { ...filter('lowpass24', [350, 1600], [0.6, 1.8], { filterKeyTrack: [0.4, 0.8] }) },
      { ...filter('ladderlp', [350, 1500], [0.7, 2.4], { filterComp: [0.3, 0.7], filterKeyTrack: [0.4, 0.8] }) },
      { ...filter('lowpass', [500, 2500], [0.6, 1.6], { filterKeyTrack: [0.4, 0.8] }) },
    ],
    [
      { ...amp(0.001, [0.25, 0.7], 0, [0.12, 0.4]), envs: [opening([0.15, 0.4], [0.06, 0.25], 0, 0.001)] },
      { ...amp(0.001, [0.5, 1.4], 0, [0.3, 0.9]), envs: [opening([0.12, 0.32], [0.15, 0.5], 0, 0.001)] },
    ],
    [plain],
    [plain, echo, room, wide, warm],
  ],
};

/**
 * The second oscillator layer stacks three sines without `beside`, so none is set off in fine
 * tuning; the third is tuned by 0 or 7, nothing between.
 */
const keys: Character = {
  name: 'Keys',
  loudness: -11,
  tables: 0.5,
  groups: [
    [
      {
        params: {
          ...key(1, 'sine', [0.7, 0.9]),
          ...key(2, 'sine', 0, { osc2Octave: of(0, 1, 2), osc2Mod: 'pm1', osc2ModDepth: [0.3, 1.3] }),
        },
      },
      {
        params: {
          ...key(1, 'sine', [0.6, 0.8]),
          ...key(2, 'sine', [0.2, 0.5], { osc2Octave: 1 }),
          ...key(3, 'sine', [0.1, 0.35], { osc3Octave: of(1, 2), osc3Tune: of(0, 7) }),
        },
      },
      { params: { ...key(1, 'triangle', [0.7, 0.9]), ...beside('square', [0.1, 0.3]) } },
      { params: { ...key(1, 'square', [0.5, 0.7], { osc1PulseWidth: [0.15, 0.45] }), ...beside('saw', [0.2, 0.4]) } },
    ],
    [
      { ...filter('lowpass', [900, 5000], [0.5, 1.1], { filterKeyTrack: [0.3, 0.7] }) },
      { ...filter('lowpass24', [1200, 6000], [0.5, 1], { filterKeyTrack: [0.3, 0.7] }) },
    ],
    [
      { ...amp([0.001, 0.004], [0.6, 1.8], [0.1, 0.35], [0.15, 0.5]), envs: [opening([0.05, 0.22], [0.2, 0.8])] },
      { ...amp([0.002, 0.01], [0.4, 1], [0.5, 0.8], [0.1, 0.3]), envs: [opening([0.03, 0.12], [0.2, 0.6])] },
    ],
    [
      plain,
      plain,
      { lfos: [{ target: 'pan', wave: 'sine', speed: [0.2, 0.5], depth: [0.1, 0.3] }] },
      { lfos: [{ target: 'allOscLevel', wave: 'sine', speed: [0.16, 0.35], depth: [0.06, 0.16] }] },
    ],
    [plain, wide, room, swirl, warm],
  ],
};

/**
 * The second envelope layer has no filter envelope, and the LFO group has no `plain`, so even then
 * something moves in each pad. The faint noise sits on oscillator 3 because `beside` already takes
 * 2.
 */
const pad: Character = {
  name: 'Pad',
  loudness: -14,
  tables: 0.7,
  groups: [
    [
      { params: { ...key(1, 'saw', [0.5, 0.7]), ...beside('saw', [0.5, 0.7]) } },
      { params: { ...key(1, 'saw', [0.5, 0.7]), unisonCount: of(3, 4, 5), unisonDetune: [0.08, 0.28] } },
      {
        params: {
          ...key(1, 'square', [0.5, 0.7], { osc1PulseWidth: [0.25, 0.5] }),
          ...beside('triangle', [0.4, 0.7], of(0, 1)),
        },
      },
      {
        params: {
          ...key(1, 'triangle', [0.6, 0.8], { osc1Fold: [0, 0.25] }),
          ...beside('saw', [0.2, 0.4]),
          osc3Type: 'noise',
          osc3Gain: [0.01, 0.05],
        },
      },
      { params: { ...key(1, 'morph', [0.5, 0.7], { osc1Shape: [0.6, 2.6] }), ...beside('morph', [0.5, 0.7]) } },
    ],
    [
      { ...filter('lowpass', [500, 2600], [0.5, 1.2], { filterKeyTrack: [0.2, 0.6] }) },
      { ...filter('lowpass24', [600, 3000], [0.5, 1.1], { filterKeyTrack: [0.2, 0.6] }) },
      { ...filter('ladderlp', [600, 2800], [0.6, 1.6], { filterComp: [0.4, 0.8], filterKeyTrack: [0.2, 0.6] }) },
    ],
    [
      {
        ...amp([0.08, 0.35], [0.8, 2], [0.7, 0.95], [0.6, 2]),
        envs: [opening([0.05, 0.18], [0.8, 2.5], [0.3, 0.7], [0.15, 0.8])],
      },
      { ...amp([0.15, 0.5], [0.8, 2], [0.8, 1], [0.8, 2.5]) },
    ],
    [sweep, sweep, pulse, vibrato],
    [wide, wide, swirl, room, plain],
  ],
};

/** In the order in which they are offered; a machine's first is what it starts with. "Any" is one of the others. */
export const CHARACTERS: { readonly [machine in Exclude<PadType, 'midi'>]: readonly Character[] } = {
  drum: [kick, snare, hat, tom, percussion],
  mono: [bass, lead, pluck],
  poly: [keys, pad, pluck],
};
/**
 * No entry of `CHARACTERS` bears this name, so a lookup by it finds nothing: one of the machine's
 * characters has to be picked first. A new character must not be called this.
 */
export const ANY = 'Any';
