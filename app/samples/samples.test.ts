/*
 * Pins down the arithmetic behind the sample display with worked inputs: region and loop frames,
 * typed units, wording, marker picking and values, the wave's window and outline, and onsets.
 * Those helpers get a value reader or plain data and are judged by their results, with no page or
 * engine. The last test differs: on real timers it holds back the engine's answers for a drawn
 * wave and settles them out of order, to see what is asked and what is drawn.
 */
import { expect, test } from 'vitest';
import { turn } from '../../tests/scripted_bridge';
import { type MarkId, markUnder, sampleMarkValue } from './marks';
import { type PeaksAsker, samplePeaksAsker, type WaveQuestion } from './peaks_asker';
import { pcmLoopFadeFrames, pcmRegionFrames, sampleRegionControls, sampleSeconds } from './region';
import { oscFrameOf, oscFrameOptions, sampleCaption, sampleLength, tableTooLongText } from './sample_words';
import { sampleColumns, sampleOnsetNear, sampleOnsetTicks, sampleWavePath, sampleWindow } from './wave';

const DEFAULTS = { osc1Start: 0, osc1End: 1, osc1LoopStart: 0.5, osc1LoopLen: 1, osc1Loop: 'off', osc1LoopFade: 0.005 };
const shown =
  (own: Readonly<Record<string, unknown>> = {}) =>
  (key: string) =>
    ({ ...DEFAULTS, ...own })[key as keyof typeof DEFAULTS];

// Shares are clamped to 0 to 1, and what is not a number counts as 0. Crossed controls still play
// from the lower to the higher: 0.8 and 0.2 give 200 to 800, the loop starts half way at 500, and
// its full length reaches 800.
test.each([
  [{}, 0, 1000, 500, 1000],
  [{ osc1Start: 0.8, osc1End: 0.2 }, 200, 800, 500, 800],
  [{ osc1LoopStart: 1, osc1LoopLen: 0.3 }, 0, 1000, 1000, 1000],
  [{ osc1Start: -0.2, osc1End: 1.7, osc1LoopStart: 'x' }, 0, 1000, 0, 1000],
])('%o plays %d to %d and loops %d to %d', (own, lo, hi, ls, le) => {
  expect(pcmRegionFrames(shown(own), 'osc1', 1000)).toMatchObject({ lo, hi, ls, le });
});

test('a loop fades only where there is sound on both sides, and only where one plays', () => {
  // The loop covers frames 30 to 130: 100/970 of the 970 frames behind its start. A fade of one
  // second is asked for, but only 30 frames lie before the loop, so 30 is left.
  const val = shown({ osc1Loop: 'loop', osc1LoopStart: 0.03, osc1LoopLen: 100 / 970, osc1LoopFade: 1 });
  expect(pcmLoopFadeFrames(val, 'osc1', 1000, 48000)).toBeCloseTo(30);
  expect(pcmLoopFadeFrames(shown(), 'osc1', 1000, 48000)).toBe(0);
  expect(pcmLoopFadeFrames(shown({ osc1Loop: 'loop', osc1LoopLen: 0.001 }), 'osc1', 1000, 48000)).toBe(0);
});

test('a loop is typed as places of the region as it is when it is typed', () => {
  const own: Record<string, unknown> = {};
  const { start, loopStart, loopLen } = sampleRegionControls('osc1', 48000, 48000, (key) => shown(own)(key));
  expect(start.opts.format?.(0.25)).toBe('0.250 s');
  // Changed after the controls were made: the region is now 24000 to 48000, so half of it is frame
  // 36000, or 0.75 s, and 12000 frames are left for the loop's length.
  own.osc1Start = 0.5;
  const [seconds, frames] = loopStart.opts.units!;
  expect([seconds.fromKnob(0.5), frames.fromKnob(0.5), frames.toKnob(24000)]).toEqual([0.75, 36000, 0]);
  expect(loopLen.opts.units![1].fromKnob(1)).toBe(12000);
  own.osc1End = 0.5;
  expect([seconds.fromKnob(0.5), seconds.toKnob(3)]).toEqual([0, 0]);
  expect(sampleRegionControls('osc1', 0, 0, shown()).start.opts).toEqual({ decimals: 3 });
});

test('lengths, places and facts read as a musician says them', () => {
  // The format is picked before rounding, so 9.96 keeps its decimal as `10.0 s`; 59.6 is rounded
  // to 60 first and so turns into a minute.
  expect([0.42, 3.2, 9.96, 42, 59.6, 125].map(sampleLength)).toEqual([
    '0.42 s',
    '3.2 s',
    '10.0 s',
    '42 s',
    '1:00',
    '2:05',
  ]);
  expect([10, 9.9996, 100, -0.5].map(sampleSeconds)).toEqual(['10.00 s', '10.000 s', '100.0 s', '-0.500 s']);
  expect(sampleCaption({ rate: 22050, channels: 3, frames: 11025 })).toBe('0.50 s · 3 channels · 22.05 kHz');
  expect(sampleCaption({ rate: 0, channels: 1, frames: 9 })).toBe('');
  const text = tableTooLongText('Choir.wav', { rate: 44100, channels: 2, frames: 441000 * 2 });
  expect(text).toMatch(/^"Choir.wav" .* it is 20\.0 s long, and .* 11\.9 s at most\./);
});

test('a table shows the frame size that is read, among the usual ones', () => {
  expect(['2', 0.5, 300.6, undefined].map((osc1Frame) => oscFrameOf({ osc1Frame } as never, 'osc1'))).toEqual([
    2048, 2048, 301, 2048,
  ]);
  expect(oscFrameOptions(3000).map(([size]) => Number(size))).toEqual([256, 512, 1024, 2048, 3000, 4096]);
  expect(oscFrameOptions(2048)).toHaveLength(5);
});

/**
 * The order of the keys matters: it is that of `SAMPLE_MARKS`, and of markers equally near the
 * first one wins.
 */
const at = (start: number, loop: number, loopEnd: number, end: number) =>
  Object.entries({ loopEnd, loop, start, end }).map(([id, at]) => ({ id: id as MarkId, at }));

// The reach of 24 pixels excludes its edge: from the marker at 100, 77 is 23 away and takes it, 76
// is 24 away and does not.
test.each<[string, ReturnType<typeof at>, number, MarkId | null]>([
  ['just near enough', at(100, 300, 400, 500), 77, 'start'],
  ['too far', at(100, 300, 400, 500), 76, null],
  ['all on one pixel, from the left', at(100, 100, 100, 100), 95, 'start'],
  ['all on one pixel, from the right', at(100, 100, 100, 100), 105, 'end'],
  ['all on one pixel, from above', at(100, 100, 100, 100), 100, 'loopEnd'],
  ['the loop on the start, from above', at(100, 100, 300, 400), 100, 'loop'],
  ['the loop on the start, from its side', at(100, 100, 300, 400), 110, 'loop'],
])('a finger takes a marker: %s', (_name, marks, x, taken) => {
  expect(markUnder(marks, x)).toBe(taken);
});

test('a marker writes its own share, and nothing where there is no span', () => {
  const val = shown({ osc1Start: 0.2, osc1End: 0.6 });
  expect(sampleMarkValue('loop', 300, val, 'osc1', 1000)).toBeCloseTo(0.25);
  // The loop starts at 400, half way through 200 to 600, so 500 is half of the 200 frames up to
  // the region's end.
  expect(sampleMarkValue('loopEnd', 500, val, 'osc1', 1000)).toBeCloseTo(0.5);
  expect(sampleMarkValue('end', 1200, val, 'osc1', 1000)).toBe(1);
  expect(sampleMarkValue('loopEnd', 500, shown({ osc1LoopStart: 1 }), 'osc1', 1000)).toBeNull();
});

test('a window stays in the sound and wide enough to read', () => {
  // At least 32 frames are shown unless the sound is shorter, and a window past the end is moved
  // back with its width kept.
  expect(sampleWindow(-500, 10, 1000)).toEqual({ a: 0, b: 32 });
  expect(sampleWindow(990, 100, 1000)).toEqual({ a: 900, b: 1000 });
  expect(sampleWindow(5, 1, 20)).toEqual({ a: 0, b: 20 });
  expect([0, 5000, 99.5, Number.NaN].map(sampleColumns)).toEqual([16, 4096, 100, 16]);
});

test('the outline runs along the tops and back along the bottoms', () => {
  // Columns are pairs of lowest and highest: two of them over 4 frames have their middles at 1 and
  // 3. The peak reaches 0.45 from the middle line at 0.5, so 1 is drawn at 0.05 and -0.5 at 0.725.
  const answer = { key: '', sample: '', a: 10, b: 14, peak: 1, columns: [-1, 1, -0.5, 0] };
  expect(sampleWavePath(answer)).toBe('M1 0.05L3 0.5L3 0.725L1 0.95Z');
  expect(sampleWavePath({ ...answer, peak: 0.00005 })).toBe('M1 0.5L3 0.5L3 0.5L1 0.5Z');
  expect(sampleWavePath({ ...answer, columns: [] })).toBe('');
});

test('of onsets that crowd the strongest is drawn, and the nearest catches a marker', () => {
  const onsets = (...strengths: number[]) => strengths.map((strength, i) => ({ frame: 30 + 3 * i, strength }));
  expect(sampleOnsetTicks(onsets(0.4, 0.9), 0, 100, 100).map(({ frame }) => frame)).toEqual([33]);
  expect(sampleOnsetTicks(onsets(0.5, 0.5), 0, 100, 100).map(({ frame }) => frame)).toEqual([30]);
  const list = [10, 20].map((frame) => ({ frame, strength: 1 }));
  expect(sampleOnsetNear(list, 15, 5)?.frame).toBe(10);
  expect(sampleOnsetNear(list, 19, 20, true)?.frame).toBe(10);
  expect(sampleOnsetNear(list, 30, 5)).toBeNull();
});

test('a drawn wave asks once a frame for the newest, and no late answer covers a newer one', async () => {
  // Longer than the 16 ms that stand for a frame where there is no `requestAnimationFrame`.
  const frame = () => new Promise((resolve) => setTimeout(resolve, 25));
  const answers: ((found: { peak: number; columns: Float32Array } | null) => void)[] = [];
  const asked: number[] = [];
  const heard: string[] = [];
  const engine = {
    samplePeaks: (_track: string, _osc: number, a: number) => {
      asked.push(a);
      return new Promise<{ peak: number; columns: Float32Array } | null>((resolve) => answers.push(resolve));
    },
  };
  const asker: PeaksAsker = samplePeaksAsker(
    engine,
    { isConnected: true },
    () => heard.push(`drawn ${asker.last?.a}`),
    () => heard.push('unready'),
  );
  const from = (a: number) =>
    ({ track: 'pad1', osc: 0, hash: 'h', sample: 'h:0', a, b: 99, columns: 16 }) as WaveQuestion;
  const wave = { peak: 1, columns: new Float32Array(2) };

  for (const a of [1, 2, 2]) asker.want(from(a));
  await frame();
  asker.want(from(3));
  await frame();
  expect(asked).toEqual([2, 3]);
  // The newer question is answered first, so the answer for 2 comes late and is dropped.
  answers[1](wave);
  answers[0](wave);
  await turn();
  expect(heard).toEqual(['drawn 3']);
  asker.want(from(3));
  await frame();
  expect(asked).toHaveLength(2);
  asker.want(from(4));
  await frame();
  // No peaks: the old wave is cleared, so `unready` is told first and then a redraw with nothing
  // to draw.
  answers[2](null);
  await turn();
  expect(heard).toEqual(['drawn 3', 'unready', 'drawn undefined']);
});
