/**
 * The demo's two patterns, in G minor. The first holds a low G under moving chords, and the kick is tuned to it; the
 * second climbs away, C D E flat F, and falls back home. Most of the motion comes from tracks of different lengths and
 * from cells that only come now and then.
 */
import { hits, type Pattern } from './music';

const SWING = 0.16;

const home: Pattern = {
  name: 'Home',
  bpm: 110,
  patternBeats: 16,
  chainRepeat: 2,
  scale: 'minor',
  root: 7,
  parts: {
    Kick: {
      steps: 16,
      beats: 4,
      swing: SWING,
      cells: hits('x... ...7 ..9. .5..', {
        10: { override: { on: false, params: { osc1Freq: 73.4, voiceDecay: 0.7 } } },
        13: { condition: '4 of 4' },
      }),
    },
    Snare: {
      steps: 16,
      beats: 4,
      swing: SWING,
      cells: hits('.... 9..2 .... 9.4.', {
        7: { chance: 55 },
        12: { override: { on: false, params: { osc1Tone: -0.5, voiceDecay: 0.9, filterFreq: 300 } } },
        14: { condition: '8 of 8', retrigger: 3 },
      }),
    },
    Hat: {
      steps: 8,
      beats: 2,
      swing: SWING,
      cells: hits('..8. .37.', { 5: { override: { on: true, params: { voiceDecay: 0.03, filterFreq: 9000 } } } }),
    },
    'Open Hat': {
      steps: 16,
      beats: 4,
      swing: SWING,
      cells: hits('.... ...6 .... ....', { 7: { condition: '2 of 2' } }),
    },
    Wood: {
      steps: 12,
      beats: 3,
      swing: SWING,
      cells: hits('..6. .4.. ..5.', { 2: { notes: [67] }, 5: { notes: [74] }, 10: { notes: [70] } }),
    },
    Shaker: { steps: 2, beats: 0.5, swing: SWING, cells: hits('49') },
    // It answers the kick and leaves it the first beat.
    Bass: {
      steps: 8,
      beats: 8,
      cells: [
        { at: 0, notes: [31], velocity: 0.95, position: 0.5 },
        {
          at: 3,
          notes: [38],
          velocity: 0.75,
          length: 0.4,
          override: { on: true, params: { filterFreq: 900, filterQ: 2.5 } },
        },
        { at: 4, notes: [31], velocity: 0.95, position: 0.5 },
        { at: 6, notes: [41], velocity: 0.7, position: 0.75, length: 0.3 },
        { at: 7, notes: [34], velocity: 0.85, position: 0.25, length: 0.7 },
      ],
    },
    Lead: {
      steps: 8,
      beats: 16,
      cells: [
        { at: 1, notes: [74], velocity: 0.6, position: 0.5, length: 0.5 },
        { at: 2, notes: [79], velocity: 0.8, length: 0.7, legato: true },
        { at: 4, notes: [77], velocity: 0.7, position: 0.5, length: 0.5 },
        { at: 5, notes: [75], velocity: 0.6, length: 0.8, condition: '2 of 2' },
      ],
    },
    Pad: {
      steps: 4,
      beats: 16,
      cells: [
        { at: 0, notes: [58, 62, 69], velocity: 0.7 },
        { at: 1, notes: [58, 63, 67], velocity: 0.7 },
        { at: 2, notes: [60, 63, 70], velocity: 0.7 },
        { at: 3, notes: [60, 65, 69], velocity: 0.7 },
      ],
      lane: {
        target: 'filterFreq',
        lengthBeats: 32,
        stepCount: 32,
        points: [
          { t: 0, v: 0.54, b: 0.3 },
          { t: 0.75, v: 0.7, b: -0.2 },
          { t: 0.97, v: 0.56 },
        ],
      },
    },
    Keys: {
      steps: 16,
      beats: 4,
      swing: SWING,
      cells: [
        { at: 0, notes: [67, 72, 74], velocity: 0.7, length: 8 },
        { at: 8, notes: [77], velocity: 0.55, length: 4 },
        {
          at: 12,
          notes: [67],
          velocity: 0.6,
          length: 4,
          override: { on: false, params: { arpOctave: 3, arpRatchet: 2, arpPulses: 0, arpType: 0 } },
        },
      ],
    },
  },
};

const away: Pattern = {
  ...home,
  name: 'Away',
  parts: {
    Kick: {
      steps: 16,
      beats: 4,
      swing: SWING,
      cells: hits('x... 9... x... 9...', { 12: { condition: 'not 8 of 8' } }),
    },
    Snare: { steps: 16, beats: 4, swing: SWING, cells: hits('.... 9... .... 9...') },
    Hat: { steps: 4, beats: 1, swing: SWING, cells: hits('6..3') },
    'Open Hat': { steps: 4, beats: 1, swing: SWING, cells: hits('..6.') },
    Wood: {
      steps: 12,
      beats: 3,
      swing: SWING,
      cells: hits('..6. .4.. ..5.', {
        2: { notes: [67] },
        5: { notes: [74], override: { on: false, params: { osc1Type: 'square' } } },
        10: { notes: [70], condition: '2 of 3' },
      }),
    },
    Shaker: { steps: 2, beats: 0.5, swing: SWING, cells: hits('49') },
    Bass: {
      steps: 8,
      beats: 16,
      cells: [36, 36, 38, 38, 39, 39, 41, 41].map((note, at) => ({
        at,
        notes: [note],
        velocity: 0.72,
        ...(at % 2 ? { retrigger: 4 } : { retrigger: 2, position: 0.25 }),
      })),
    },
    Lead: {
      steps: 16,
      beats: 8,
      cells: [
        { at: 0, notes: [79], velocity: 0.7 },
        { at: 3, notes: [82], velocity: 0.7 },
        { at: 4, notes: [84], velocity: 0.8, legato: true },
        { at: 7, notes: [77], velocity: 0.6 },
        { at: 10, notes: [74], velocity: 0.7, condition: '2 of 2' },
      ],
    },
    Pad: {
      steps: 4,
      beats: 16,
      cells: [
        { at: 0, notes: [58, 62, 67], velocity: 0.7 },
        { at: 1, notes: [60, 65, 69], velocity: 0.7 },
        { at: 2, notes: [62, 67, 70], velocity: 0.7 },
        { at: 3, notes: [65, 69, 72], velocity: 0.7 },
      ],
      lane: {
        target: 'filterFreq',
        lengthBeats: 32,
        stepCount: 32,
        points: [
          { t: 0, v: 0.55 },
          { t: 0.12, v: 0.62 },
          { t: 0.25, v: 0.56 },
          { t: 0.4, v: 0.66 },
          { t: 0.5, v: 0.58 },
          { t: 0.7, v: 0.67 },
          { t: 0.9, v: 0.71 },
          { t: 0.98, v: 0.52 },
        ],
      },
    },
    Keys: {
      steps: 16,
      beats: 4,
      swing: SWING,
      cells: [
        { at: 0, notes: [72, 74, 79], velocity: 0.65, length: 8 },
        { at: 8, notes: [77], velocity: 0.55, length: 4 },
        { at: 12, notes: [74], velocity: 0.6, length: 4 },
      ],
    },
  },
};

export const PATTERNS = [home, away];
