/*
 * Checks the paths and labels of the voice graph against small hand-made pictures. The class names
 * show which marks are there and in which order they are painted, and the exact paths show the
 * scaling.
 */
import { expect, test } from 'vitest';
import type { OscPictures, VoicePicture } from '../engine/audio_engine_plugin';
import { oscLabel, oscMarks, spanText, spectrumMarks, tableLabel, tableMarks, waveMarks } from './voice_pictures';

const classes = (marks: readonly { class: string }[]) =>
  marks.map((mark) => mark.class.replace('voice-graph-', '')).join(' ');

// 96048 frames are 2.001 s, and two decimals drop the rest. Below one second the text turns to
// milliseconds.
test.each([
  [96000, '2 s'],
  [72000, '1.5 s'],
  [96048, '2 s'],
  [12000, '250 ms'],
])('%i frames last %s', (frames, text) => expect(spanText(frames, 48000)).toBe(text));

test('a silent wave is its middle line, a loud one reaches the edges', () => {
  // Columns are pairs of lowest and highest value. Scaled by the peak, 0.25 lies at 0.25 from the
  // top and 0.5 at 0.
  const wave = { columns: Float32Array.of(-0.5, 0.25, -0.25, 0.5), peak: 0.5, windowFrames: 100, gateFrames: 25 };
  const marks = waveMarks(wave);
  expect(classes(marks)).toBe('mid gate wave');
  expect(marks[1].d).toBe('M0.25000,0V1');
  expect(marks[2].d).toBe('M0.00000,0.25000L1.00000,0.00000L1.00000,0.75000L0.00000,1.00000Z');
  // The peak must exceed 1e-4, so this one counts as silent. A gate at the very end of the window
  // gets no line.
  expect(classes(waveMarks({ ...wave, peak: 0.0001, gateFrames: 100 }))).toBe('mid');
});

test('the start of a note stands in front, bright, and one bin is no spectrum', () => {
  const picture = { slices: 3, bins: 2, spectrum: new Float32Array(6) } as VoicePicture;
  const marks = spectrumMarks(picture);
  // Slices are painted from the back. The middle one has nearness 0.5, which gives 0.32 + 0.68 ×
  // 0.5^1.8 = 0.515.
  expect(marks.map((mark) => mark['stroke-opacity'])).toEqual(['0.320', '0.515', '1.000']);
  expect(marks[2].d).toBe('M0.00000,0.94000L0.70000,0.94000');
  expect(spectrumMarks({ ...picture, bins: 1 })).toEqual([]);
});

test('only a shape that moves has a band, and a silent oscillator has no picture', () => {
  const frame = {
    ...{ slices: 2, points: 2, cycles: 2, sr: 48000, peaks: [1], freqs: [440], sliceFrames: [960] },
    sliceNorms: Float32Array.of(1, 0.5),
    data: Float32Array.of(0, 1, 0, 0.5),
  } as unknown as OscPictures;
  // The second window is half as loud, but divided by its own norm it has the same shape. With
  // 0.25 it reaches only half the height, and the gap makes a band.
  expect(classes(oscMarks(frame, 0))).toBe('mid osc');
  expect(classes(oscMarks({ ...frame, data: Float32Array.of(0, 1, 0, 0.25) }, 0))).toBe('mid band osc');
  expect(oscMarks({ ...frame, peaks: [0] }, 0)).toEqual([]);
  expect(oscLabel('A4', frame, 0)).toBe('A4  ·  440.0 Hz  ·  2 cycles  ·  20 ms');
});

test('a wavetable is a slab of its cycles, and the note stands in it where Scan held it', () => {
  const frame = {
    ...{ slices: 1, points: 2, cycles: 2, sr: 48000, peaks: [1], freqs: [1000], sliceFrames: [96] },
    ...{ sliceNorms: Float32Array.of(1), data: Float32Array.of(0, 1) },
  } as unknown as OscPictures;
  const data = Float32Array.of(0, 1, 0, -1);
  const table = { lines: 2, points: 2, cycles: 9, scan: 0.5, scanLo: 0.25, scanHi: 0.75, liveScale: 0.5, data };
  // 1 + 0.5 × (9 − 1) = 5.
  expect(tableLabel('A4', frame, 0, table)).toBe('A4  ·  1.00 kHz  ·  cycle 5 of 9');
  const marks = tableMarks(frame, 0, table);
  expect(classes(marks)).toBe('scan frame frame osc');
  expect(marks[0].d).toBe('M0.05500,0.73000L0.83500,0.73000L0.94500,0.43000L0.16500,0.43000Z');
  // The back line comes first, at x 0.22 and y 0.28. Two repeats of two points make four steps,
  // and a fifth point closes the last cycle.
  expect(marks[1].d).toBe('M0.22000,0.28000L0.41500,0.36000L0.61000,0.28000L0.80500,0.36000L1.00000,0.28000');
  // Scan 0.5 puts the base at 0.58; the height 0.08 × 0.5 lifts the end to 0.54.
  expect(marks[3].d).toBe('M0.11000,0.58000L0.89000,0.54000');
  expect(classes(tableMarks({ ...frame, peaks: [0] }, 0, { ...table, scanHi: 0.25 }))).toBe('frame frame');
});
