/*
 * Drives a PeakPoll with made-up frame times and keeps its answer callbacks, so that the test
 * decides when each question is answered.
 */
import { expect, test } from 'vitest';
import { PeakPoll } from './peak_poll';

test('one question at a time, and a lost one is let go after a second', () => {
  const poll = new PeakPoll();
  const open: ((peak: number) => void)[] = [];
  const heard: number[] = [];
  const frames = (from: number, count: number) => {
    for (let i = 0; i < count; i++) {
      poll.tick(
        from + i * 16,
        (answered) => open.push(answered),
        (peak) => heard.push(peak),
      );
    }
  };
  frames(0, 8);
  expect(open).toHaveLength(1);
  open[0](0.5);
  frames(200, 4);
  expect(open).toHaveLength(2);
  frames(300, 40);
  expect(open).toHaveLength(2);
  // The fourth of these frames comes at 1348 ms, 1100 after the second question went out at 248.
  frames(1300, 4);
  expect(open).toHaveLength(3);
  open[1](0.9); // too late
  open[2](0.1);
  expect(heard).toEqual([0.5, 0.1]);
});
