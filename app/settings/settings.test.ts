/*
 * Checks the functions that turn engine readings and MIDI words into text, by calling them with
 * plain values and comparing whole results. No screen or engine is needed, as they take all they
 * use as arguments. The expected strings are exact, so a change of wording, rounding or
 * punctuation in those functions has to be made here too.
 */
import { describe, expect, test } from 'vitest';
import { midiInEventText } from './midi_event_text';
import { browserFacts, bufferChoices, bufferMultiples, latencyLine, underrunLine } from './stream_texts';

// The columns are burst, capacity and the expected multiples. In the fourth row 2400 / 96 = 25,
// which ends the list although it breaks the pattern before it. In the fifth 9600 / 48 = 200, but
// the list stops at 64. A capacity below one burst still leaves the choice of 1.
test.each([
  ['a short list is whole', 192, 1536, [1, 2, 3, 4, 5, 6, 7, 8]],
  ['a device that hides its capacity', 192, 0, [1, 2, 3, 4, 5, 6, 7, 8]],
  ['less than a burst', 192, 100, [1]],
  ['a long list ends with the largest', 96, 2400, [1, 2, 3, 4, 6, 8, 12, 16, 24, 25]],
  ['and nothing is above 64', 48, 9600, [1, 2, 3, 4, 6, 8, 12, 16, 24, 32, 48, 64]],
  ['before the first frame', 0, 0, [1, 2, 3, 4, 6, 8]],
])('buffer sizes: %s', (_, burst, capacity, multiples) => expect(bufferMultiples(burst, capacity)).toEqual(multiples));

// One burst lasts 96 / 48000 s = 2 ms, and 288 / 96 = 3 gives three sizes after the adaptive one.
// Without a frame the burst is unknown, so no time is shown although the rate is passed.
test('a buffer size says how long it is, once that is known', () => {
  const frame = { sampleRate: 48000, framesPerBurst: 96, bufferCapacity: 288 };
  expect(bufferChoices(frame, 0).map(([, text]) => text)).toEqual([
    'Adaptive (auto)',
    '1× burst (~2 ms) — lowest',
    '2× burst (~4 ms)',
    '3× burst (~6 ms)',
  ]);
  expect(bufferChoices(null, 48000).map(([, text]) => text)[2]).toBe('2× burst');
});

/**
 * A base for the cases below, which spread it and change single fields. Its buffer is 192 / 48000
 * s = 4 ms, while the 21 ms total comes from dacLeadMs.
 */
const frame = {
  sampleRate: 48000,
  framesPerBurst: 96,
  bufferSize: 192,
  dacLeadMs: 21,
  actualPerf: 1,
  actualSharing: 0,
  actualChannels: 2,
  xrunCount: 0,
  actualDeviceId: 3,
  streamRestartCount: 0,
};
// The second case has a performance value without a name, shown as "?". The third has a rate of 0,
// so no time can be worked out, and as a browser stream it leaves the performance mode out.
test.each([
  [
    frame,
    false,
    '48000 Hz, burst=96, buf=192 (4 ms, total ≈21 ms) — LowLatency/Shared/stereo, buffer underruns=0, device=3, ' +
      'stream rebuilds=0',
  ],
  [
    { ...frame, outputTailUnreported: 1, bgHeadroom: 1, actualChannels: 1, actualPerf: 9 },
    false,
    '48000 Hz, burst=96, buf=192 (4 ms, total ≈21 ms + the device’s own) (background headroom) — ?/Shared/mono, ' +
      'buffer underruns=0, device=3, stream rebuilds=0',
  ],
  [
    { ...frame, sampleRate: 0, dacLeadMs: 0, actualSharing: 1, actualChannels: 6 },
    true,
    '0 Hz, burst=96, buf=192 (? ms, total measuring…) — Exclusive/6ch, buffer underruns=0, device=3, stream rebuilds=0',
  ],
])('the stream in one line %#', (stats, onWeb, line) => expect(latencyLine(stats, onWeb)).toBe(line));

test('underruns, and what a browser provides', () => {
  expect(underrunLine({ count: 2, seconds: 10, perSec: 0.2 })).toBe(
    'Buffer underrun monitor: 2 in last 10s (0.20/s) — flat = clock drift, rising = scheduling',
  );
  expect(browserFacts(frame)).toEqual({ rate: '48000 Hz', sharing: 'Shared', queue: '192 frames (~4 ms)' });
  expect(browserFacts({})).toEqual({ rate: '…', sharing: 'Shared', queue: '…' });
});

// In 0xb10740 the status 0xb1 means a controller on channel 2, with data 7 and 64. The pitch bend
// has data 0 and 64, and 64 * 128 + 0 - 8192 = 0 is the centre. The device id 7 is passed each
// time but shows up in the text just where the name contains it.
describe('the last MIDI message', () => {
  test.each([
    [0x903c64, 1, 'Keys', 'ch 1 Note On 60 C4 vel 100 · Keys'],
    [0x903c00, 1, 'Keys', 'ch 1 Note On 60 C4 vel 0 (= Note Off) · Keys'],
    [0x8f3c00, 1, '', 'ch 16 Note Off 60 C4'],
    [0xb10740, 1, 'device 7', 'ch 2 CC 7 = 64 · device 7'],
    [0xe00040, 1, '', 'ch 1 Pitch bend 0'],
    [0xf80000, 1, '', '0xF8 0 0'],
    [0x903c64, 0, '', 'none yet'],
  ])('%i', (word, count, name, text) => expect(midiInEventText(word, 7, count, name)).toBe(text));
});
