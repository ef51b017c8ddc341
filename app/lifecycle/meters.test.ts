/*
 * Checks the pure functions that turn engine readings into meter values and notice texts. Plain
 * numbers go in and whole results are compared, so no engine, clock or page is needed.
 */
import { expect, test } from 'vitest';
import type { TrackId } from '../../vocabulary';
import { loadColor, memMeter, noteXruns, type XrunWindow, xrunSummary } from './meters';
import { dryStartDetail, dryStartsOf, lowMemoryDetail } from './notices';

test('the memory meter shows the share held, by what is left to the app', () => {
  const meter = (memTotalMb: number, memOursMb: number, memAvailMb: number) =>
    memMeter({ memTotalMb, memOursMb, memAvailMb });
  // 300 held and 1200 available make 1500 usable: 300/4000 is 7.5 %, 1500/4000 is 37.5 %, and the
  // colour follows 300/1500, which is 20 %.
  expect(meter(4000, 300, 1200)).toEqual({ ours: 7.5, usable: 37.5, color: loadColor(20), text: '300 MB' });
  // The unit changes at 1000 MB but the division is by 1024, hence 0.98 GB just past the change.
  expect([999, 1000, 2048].map((held) => meter(8000, held, 0)?.text)).toEqual(['999 MB', '0.98 GB', '2.00 GB']);
  expect(meter(0, 300, 0)).toBeNull();
  // The hue is 120 - 1.5 × load: 33 gives 70.5, 79 gives 1.5, and from 80 on it stays at 0.
  expect([0, 33, 79, 80, 500].map(loadColor).map((color) => color.split(',')[0])).toEqual([
    'hsl(120',
    'hsl(70.5',
    'hsl(1.5',
    'hsl(0',
    'hsl(0',
  ]);
});

test('underruns are counted over the last ten seconds, without a rate over next to nothing', () => {
  const summary = (...readings: XrunWindow) => {
    const kept: XrunWindow = [];
    for (const [at, xruns] of readings) noteXruns(kept, at, xruns, 10_000);
    return xrunSummary(kept);
  };
  expect(summary([0, 5], [400, 8])).toEqual({ seconds: 0.4, count: 3, perSec: 0 });
  expect(summary([0, 5], [2000, 8])).toEqual({ seconds: 2, count: 3, perSec: 1.5 });
  // The first reading is older than the span and is dropped; a single one left has nothing to be
  // compared with.
  expect(summary([0, 12], [20_000, 15])).toEqual({ seconds: 0, count: 0, perSec: 0 });
});

test('a dry effect and short memory are told in the facts of the engine', () => {
  const dry = (facts: object) => dryStartDetail(dryStartsOf({ insertDryStarts: 1, ...facts }));
  expect(dry({ lastDryPool: 2, lastDryType: 8, lastDryCap: 1, lastDryTrimmed: 1 })).toBe(
    'Latest: Post effect, Saturation; the track held 1 effect slot, all in use; low memory had reduced polyphony.',
  );
  // An index past the list of effects is shown as its number.
  expect(dry({ lastDryPool: 1, lastDryType: 99, lastDryCap: 0 })).toBe(
    'Latest: Shaper, type 99; the track had been given no effect slots.',
  );
  expect(dry({})).toBe('');
  const reduced = (count: number) =>
    lowMemoryDetail(
      Array.from({ length: count }, (_, i) => ({ pad: `pad${i + 1}` as TrackId, ceiling: 2, budget: 8 })),
      (track) => track,
    );
  // Up to three tracks are named, so four are only counted.
  expect([reduced(0), reduced(2), reduced(4)]).toEqual(['', 'pad1 2/8, pad2 2/8', 'reduced on 4 tracks']);
});
