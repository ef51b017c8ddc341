/**
 * The demo's two patterns, in G minor. The first holds a low G under moving chords, and the kick is tuned to it. The second
 * is what the first has been waiting for: the drums are gone, a filter opens over eight bars while the bass climbs away, C D
 * E flat F; half-way the drums fall back in, and the last bars run home. Keys break up whatever chord is due.
 */
import { hits, type Pattern } from './music';

const SWING = 0.12;
/** For what only comes the second time that a part of sixteen beats goes round. */
const SECOND_TIME = { condition: '2 of 2' };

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
      cells: hits('x... ...7 ..9. ....', {
        10: { override: { on: false, params: { osc1Freq: 73.4, voiceDecay: 0.7 } } },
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
    Hat: { steps: 8, beats: 2, swing: SWING, cells: hits('..8. .37.') },
    'Open Hat': { steps: 16, beats: 4, swing: SWING, cells: hits('.... .... .... ..7.') },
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
        { at: 2, notes: [79], velocity: 0.8, length: 1.4, legato: true },
        { at: 4, notes: [77], velocity: 0.7, position: 0.5, length: 0.5 },
        { at: 5, notes: [75], velocity: 0.6, length: 1.1 },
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
      steps: 4,
      beats: 16,
      cells: [
        { at: 0, notes: [67, 70, 74], velocity: 0.65 },
        { at: 1, notes: [67, 70, 75], velocity: 0.6 },
        { at: 2, notes: [67, 72, 75], velocity: 0.65 },
        {
          at: 3,
          notes: [77],
          velocity: 0.5,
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
    // A kick on each beat, a snare on every other, an open hat between: eight beats to a cell.
    Kick: {
      steps: 2,
      beats: 16,
      cells: hits('xx', { 0: { retrigger: 8, ...SECOND_TIME }, 1: { retrigger: 8, ...SECOND_TIME } }),
    },
    Snare: {
      steps: 2,
      beats: 16,
      cells: hits('xx', {
        0: { position: 0.125, retrigger: 4, ...SECOND_TIME },
        1: { position: 0.125, retrigger: 4, ...SECOND_TIME },
      }),
    },
    Hat: { steps: 4, beats: 1, swing: SWING, cells: hits('3142') },
    'Open Hat': {
      steps: 2,
      beats: 16,
      cells: hits('99', {
        0: { position: 0.0625, retrigger: 8, ...SECOND_TIME },
        1: { position: 0.0625, retrigger: 8, ...SECOND_TIME },
      }),
    },
    Wood: {
      steps: 12,
      beats: 3,
      swing: SWING,
      cells: hits('..6. .4.. ..5.', {
        2: { notes: [67] },
        5: { notes: [74], override: { on: false, params: { osc1Type: 'square' } } },
        10: { notes: [70] },
      }),
    },
    Shaker: { steps: 2, beats: 0.5, swing: SWING, cells: hits('49') },
    Bass: {
      steps: 8,
      beats: 16,
      cells: [36, 36, 38, 38, 39, 39, 41, 41].map((note, at) => ({
        at,
        notes: [note],
        velocity: [0.3, 0.3, 0.35, 0.35, 0.4, 0.4, 0.45, 0.45][at],
        retrigger: 4,
      })),
    },
    Lead: {
      steps: 8,
      beats: 16,
      cells: [
        { at: 0, notes: [79], velocity: 0.25, length: 1.3 },
        { at: 2, notes: [81], velocity: 0.3, position: 0.5, length: 0.5 },
        { at: 3, notes: [84], velocity: 0.42, length: 1.2, legato: true },
        { at: 5, notes: [82], velocity: 0.38, position: 0.5, length: 0.5 },
        { at: 6, notes: [81], velocity: 0.4 },
      ],
    },
    Pad: {
      steps: 4,
      beats: 16,
      cells: [
        { at: 0, notes: [67], velocity: 0.6, length: 2 },
        { at: 2, notes: [72], velocity: 0.7, length: 2 },
      ],
      lane: {
        target: 'filterFreq',
        lengthBeats: 32,
        stepCount: 32,
        points: [
          { t: 0, v: 0.44 },
          { t: 0.12, v: 0.5 },
          { t: 0.25, v: 0.56 },
          { t: 0.4, v: 0.66 },
          { t: 0.5, v: 0.8 },
          { t: 0.7, v: 0.78 },
          { t: 0.9, v: 0.86 },
          { t: 0.98, v: 0.56 },
        ],
      },
    },
    Keys: {
      steps: 4,
      beats: 16,
      cells: [
        { at: 0, notes: [67, 70, 74], velocity: 0.3 },
        { at: 1, notes: [69, 72, 77], velocity: 0.38 },
        { at: 2, notes: [70, 74, 79], velocity: 0.42 },
        { at: 3, notes: [77], velocity: 0.4, override: { on: true, params: { arpRate: 14 } } },
      ],
    },
  },
};

export const PATTERNS = [home, away];
