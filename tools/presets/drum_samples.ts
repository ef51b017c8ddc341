/**
 * Drums as if recorded: packaged voices played together, in one room, by one pair of hands. Each is as loud as it goes and
 * ends where it has died away.
 */
import { SoundBank } from '../../host/sound/samples';
import { renderSolo, soloProgram } from '../../host/sound/solo';
import type { ParamMap } from '../../vocabulary';
import { soundStore } from '../demo/build';
import type { Preset } from './preset';
import { voiceCalled } from './voices';
import { WAV_RATE, wavFile } from './wav';

/**
 * The loudest sample of either side ends up at this share of full scale, which is about −0.9 dB.
 */
const PEAK = 0.9;
/** −60 dB: nobody misses what lies below. */
const FLOOR = 1e-3;
/**
 * Three seconds, counted in frames. It is both how long the note is held and how long may be
 * rendered, so a voice ends by its own decay and not by a release.
 */
const LONGEST = 3 * WAV_RATE;

/**
 * One stroke of one voice within a sample. What is left out is filled in where the hit is played
 * and mixed: no changed parameters, note 60, at the very start, at level 1.
 */
interface Hit {
  readonly voice: string;
  /**
   * Laid over the voice's own parameters, so only what differs needs to be given.
   */
  readonly params?: ParamMap;
  readonly note?: number;
  /** Seconds after the first, and how loud against it. */
  readonly at?: number;
  /**
   * Only the ratio between the hits of one sample can be heard, because the finished mix is scaled
   * to `PEAK`: on a lone hit a level changes nothing.
   */
  readonly level?: number;
}

/**
 * The type of `more` leaves out voice and params, so the last spread cannot replace the first two
 * arguments.
 */
const hit = (voice: string, params: ParamMap = {}, more: Omit<Hit, 'voice' | 'params'> = {}): Hit => {
  return { voice, params, ...more };
};

/** Small jingles that never fall together. */
const jingles = [0, 0.011, 0.019, 0.034, 0.052].map((at, n) =>
  hit(
    'Tin Tick',
    { osc1Freq: 4700 + 630 * n, osc2Freq: 6100 + 410 * n, voiceDecay: 0.11 },
    { at, level: 0.6 - 0.09 * n },
  ),
);
/** A stick along a row of notches, quicker towards the end. */
const notches = Array.from({ length: 11 }, (_, n) =>
  hit(
    'Hollow Wood',
    { voiceDecay: 0.035, clickLevel: 0.5, filterFreq: 3000 + 350 * n },
    { at: 0.026 * n ** 0.92, note: 78 + (n % 3), level: 0.5 + 0.05 * n },
  ),
);
/**
 * Three layers struck at once: the body, a skin an octave higher at half the level, and a short
 * brush at a quarter. `tom(55)` plays 55 and 67, while the brush stays at note 60 whatever the
 * drum.
 */
const tom = (note: number): Hit[] => [
  hit('Round Tom', { osc1FreqEnv: 60 }, { note }),
  hit('Deep Floor Skin', { osc1Gain: 0 }, { note: note + 12, level: 0.5 }),
  hit('Brushed Skin', { voiceAttack: 0.001, voiceDecay: 0.05 }, { level: 0.25 }),
];

/**
 * The key becomes the file's name, and the hits of its list are summed into that one file.
 * `presets.test.ts` counts these files, so an entry more or less has to be followed there.
 */
const SAMPLES: { readonly [name: string]: readonly Hit[] } = {
  'Clap Dry': [hit('Wide Clap', { effect2Type: 'none', voiceDecay: 0.13 })],
  'Clap Hall': [
    hit('Wide Clap', { effect2Mix: 0.5, effect2Param1: 0.7, effect2Param2: 0.52 }),
    hit('Wide Clap', { filterFreq: 1700, effect2Mix: 0.4, pan: 0.5 }, { at: 0.009, level: 0.6 }),
  ],
  'Conga Open': [hit('Finger Conga', { voiceDecay: 0.4, effect2Mix: 0.2 }, { note: 57 })],
  'Conga Slap': [
    hit('Finger Conga', { voiceDecay: 0.07, osc1FreqEnv: 260 }, { note: 62 }),
    hit('Wooden Rimshot', { osc1Freq: 620, voiceDecay: 0.03 }, { level: 0.5 }),
  ],
  'Cowbell Low': [hit('Copper Cowbell', { osc1Freq: 431, osc2Freq: 652, filterFreq: 1700, voiceDecay: 0.34 })],
  'Crash Long': [hit('Slow Crash', { voiceDecay: 2.6 }), hit('Wide Hat', { voiceDecay: 0.5 }, { level: 0.3 })],
  'Finger Snap': [
    hit('Wide Clap', { filterFreq: 2500, filterQ: 2.4, voiceHold: 0.001, voiceDecay: 0.06, effect2Mix: 0.35 }),
    hit('Hollow Wood', { voiceDecay: 0.03 }, { note: 88, level: 0.5 }),
  ],
  'Hat Closed': [hit('Thin Hat', { voiceDecay: 0.07 }), hit('Tin Tick', { voiceDecay: 0.03 }, { level: 0.25 })],
  'Hat Foot': [hit('Thin Hat', { filterFreq: 2600, filter2Freq: 5600, voiceAttack: 0.005, voiceDecay: 0.08 })],
  'Hat Open': [hit('Wide Hat', { voiceDecay: 0.7 }), hit('Tin Tick', {}, { level: 0.3 })],
  'Hat Trashy': [hit('Sizzling Half-Open', { effectType: 'srreducer', effectParam1: 0.22, voiceDecay: 0.3 })],
  'Kick Boom': [
    hit('Long Sub Kick', { voiceDecay: 1.5, effectParam1: 0.6 }, { note: 57 }),
    hit('Tight Club Kick', { voiceDecay: 0.05 }, { level: 0.35 }),
  ],
  'Kick Dusty': [
    hit('Dusty Box Kick', { effect2Param1: 0.36 }),
    hit('Brushed Skin', { filterFreq: 900, voiceAttack: 0.001, voiceDecay: 0.12 }, { level: 0.12 }),
  ],
  'Kick Felt': [hit('Low Lantern', { clickLevel: 0.15, osc1FreqEnv: 90, filterFreq: 500, voiceDecay: 0.24 })],
  'Kick Iron': [
    hit('Hammer Kick', { voiceDecay: 0.2, effectParam1: 0.6 }),
    hit('Copper Cowbell', { osc1Freq: 210, osc2Freq: 331, voiceDecay: 0.05 }, { level: 0.25 }),
  ],
  'Kick Punch': [hit('Tight Club Kick', { osc1Freq: 57 }), hit('Low Lantern', { osc1Freq: 57 }, { level: 0.8 })],
  'Ride Bell': [
    hit('Silver Triangle', { filterFreq: 690, filter2Freq: 900, voiceDecay: 1.8 }),
    hit('Slow Crash', { filterFreq: 5200, voiceDecay: 1.1, effect2Mix: 0.1 }, { level: 0.35 }),
  ],
  'Rim Wood': [
    hit('Wooden Rimshot', { voiceDecay: 0.05 }),
    hit('Hollow Wood', { voiceDecay: 0.06 }, { note: 83, level: 0.6 }),
  ],
  Scraper: notches,
  'Shaker Push': [
    hit('Rice Shaker', { voiceAttack: 0.045, voiceDecay: 0.05 }, { level: 0.5 }),
    hit('Rice Shaker', { voiceAttack: 0.01, filterFreq: 8200 }, { at: 0.085 }),
  ],
  'Snare Brush': [
    hit('Brushed Skin', { voiceAttack: 0.03, voiceDecay: 0.34 }),
    hit('Brushed Skin', {}, { at: 0.07, level: 0.5 }),
  ],
  'Snare Crack': [
    hit('Paper Snare', { filterFreq: 1000, osc2Freq: 226 }),
    hit('Wooden Rimshot', { osc1Freq: 510 }, { level: 0.55 }),
  ],
  'Snare Fat': [
    hit('Paper Snare', { osc2Freq: 152, osc2Gain: 0.6, filterFreq: 420, voiceDecay: 0.3 }),
    hit('Wide Clap', { voiceDecay: 0.16 }, { at: 0.004, level: 0.4 }),
  ],
  'Snare Room': [
    hit('Gated Hall Snare', { effect2ReverbType: 'room', effect2Mix: 0.34, effect2Param2: 0.42 }),
    hit('Paper Snare', {}, { level: 0.6 }),
  ],
  'Snare Tight': [hit('Paper Snare', { osc2Freq: 248, voiceHold: 0.008, voiceDecay: 0.09, effectParam1: 0.7 })],
  Tambourine: [hit('Rice Shaker', { voiceAttack: 0.002 }, { level: 0.6 }), ...jingles],
  'Tom High': tom(67),
  'Tom Low': tom(55),
  'Tom Mid': tom(61),
  'Wood Block': [hit('Hollow Wood', { osc1FreqEnv: 30, voiceDecay: 0.12 }, { note: 76 })],
};

/**
 * Renders one hit alone, at full velocity, and gives its two sides without level or start time,
 * which `recorded` applies. The voice gets a store and a track of its own, so changed parameters
 * do not reach other hits of the same voice.
 */
function played({ voice: name, params = {}, note = 60 }: Hit): readonly [left: Float32Array, right: Float32Array] {
  const voice = voiceCalled(name);
  // The hit's parameters are spread last and win over those of the voice. For 'Clap Dry',
  // `voiceDecay` becomes 0.13 and the rest of 'Wide Clap' stays, apart from its second effect.
  const { store, track } = soundStore({ ...voice, name, params: { ...voice.params, ...params } });
  const program = soloProgram(store.project, track, {});
  if (!program) throw new Error(`No track for ${name}`);
  const asked = { project: store.project, track, rate: WAV_RATE, note, velocity: 1, tempo: 120 };
  // The bank starts empty and nothing is offered to it here, unlike in `sheet.ts`, so these hits
  // have to come from voices that need no stored sound.
  const { left, right, frames } = renderSolo(program, { ...asked, sounds: new SoundBank() }, LONGEST, LONGEST, null);
  return [left.subarray(0, frames), right.subarray(0, frames)];
}

/**
 * Turns hits into the bytes of one WAV file: each is rendered alone, added to a common mix at its
 * start and level, and only then is the whole cut and scaled.
 */
function recorded(hits: readonly Hit[]): Uint8Array {
  const heard = hits.map(({ at = 0, level = 1, ...hit }) => {
    return { from: Math.round(at * WAV_RATE), level, sides: played(hit) };
  });
  // The hit that starts last need not be the one that ends last, so the mix is as long as the
  // furthest end, start included.
  const length = Math.max(...heard.map(({ from, sides }) => from + sides[0].length));
  const mix = [new Float32Array(length), new Float32Array(length)];
  let peak = 0;
  for (const { from, level, sides } of heard) {
    // Here `at` is the side, 0 for left and 1 for right, and no longer a time.
    sides.forEach((side, at) => {
      for (let n = 0; n < side.length; n++) mix[at][from + n] += level * side[n];
    });
  }
  // Measured after the sum and over both sides together: hits that pile up cannot pass full scale,
  // and the balance between left and right is kept.
  for (const side of mix) for (const x of side) peak = Math.max(peak, Math.abs(x));
  // The last frame on either side that is louder than a thousandth of the peak, plus one to make a
  // length of an index. In a silent mix both sides find −1, so the end is 0 and no sample is
  // divided by the peak of 0.
  const end = 1 + Math.max(...mix.map((side) => side.findLastIndex((x) => Math.abs(x) > FLOOR * peak)));
  // With a peak of 1.8, each sample is halved: 1.8 × 0.9 / 1.8 gives 0.9.
  const [left, right] = mix.map((side) => side.subarray(0, end).map((x) => (x * PEAK) / peak));
  // Where both sides hold exactly the same samples, one channel is written, which halves the sound
  // data. A single frame that differs keeps the file stereo.
  return wavFile(left.every((x, at) => x === right[at]) ? [left] : [left, right]);
}

export const drumSamples: readonly Preset[] = Object.entries(SAMPLES).map(([name, hits]) => ({
  name: `Samples/Drums/${name}.wav`,
  // Nothing is rendered on import: the work is done when `make` is called, and again at each
  // further call.
  make: () => recorded(hits),
}));
