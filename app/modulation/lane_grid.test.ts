/*
 * Counts the lines and major lines laneGrid gives as beats and steps cross its limits.
 */
import { expect, test } from 'vitest';
import { laneGrid } from './lane_grid';

test.each([
  ['a bar of sixteenths: steps between beats', 4, 16, 4, 15, 3],
  ['too many steps: beats', 4, 65, 4, 3, 0],
  ['no steps: beats', 4, 1, 4, 3, 0],
  ['8 beats in 7/8: the seventh begins a bar', 8, 16, 3.5, 7, 1],
  ['96 beats: bars', 96, 16, 4, 23, 23],
  ['100 million beats: no more lines than a screen has room for', 1e8, 16, 4, 381, 381],
  ['a length between whole beats', 2.5, 1, 4, 2, 0],
])('%s', (_, beats, steps, bar, lines, major) => {
  const grid = laneGrid(beats, steps, bar);
  expect([grid.length, grid.filter((line) => line.major).length]).toEqual([lines, major]);
  expect(grid.every(({ t }) => t > 0 && t < 1)).toBe(true);
});
