/*
 * Feeds `FrameClock` pairs of stream seconds and milliseconds, and checks the time it then gives
 * for a second.
 */
import { expect, test } from 'vitest';
import { hash32 } from '../sound/maths';
import { FrameClock } from './frame_clock';

/** Readings that are off by up to 4 ms, of a sound card that runs a little slow, for ten minutes. */
test('what is timed by a browser that stutters comes evenly', () => {
  const clock = new FrameClock();
  const drift = 1.00005;
  const off: number[] = [];
  for (let n = 0; n < 600 * 60; n++) {
    const seconds = n / 60;
    clock.read(seconds, 5000 + seconds * 1000 * drift + (hash32(n, 0, 0, 0) / 4294967296) * 8);
    // The first ten seconds are left out, while the clock settles.
    if (n > 600) off.push(clock.at(seconds) - seconds * 1000 * drift);
  }
  expect(Math.max(...off) - Math.min(...off)).toBeLessThan(1);
  const steps = off.slice(1).map((value, n) => Math.abs(value - off[n]));
  expect(Math.max(...steps)).toBeLessThan(0.05);
});

test('a stream that slept is found again, and one reading far off is none', () => {
  const clock = new FrameClock();
  for (let n = 0; n < 100; n++) clock.read(n / 10, 1000 + n * 100);
  // The readings so far put second 10 at 11,000, so this one is 3000 ms off and must not move the
  // answer.
  clock.read(10, 14_000);
  expect(clock.at(11)).toBeCloseTo(12_000, 6);
  // With these, three readings in a row lie on 4000 + 1000 per second, which makes 15,000 at
  // second 11.
  for (const seconds of [10.1, 10.2]) clock.read(seconds, 4000 + seconds * 1000);
  expect(clock.at(11)).toBeCloseTo(15_000, 6);
});
