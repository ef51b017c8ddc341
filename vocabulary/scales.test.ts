/*
 * Runs snapToScale over a table of notes, roots and masks.
 */
import { expect, test } from 'vitest';
import { SCALE_MASKS, snapToScale } from './scales';

const { major, chromatic, majorPentatonic } = SCALE_MASKS;
// Note 0 on root 11 goes up to 1, since -1 is in the scale but not playable.
test.each([
  [61, 0, major, 60],
  [66, 0, major, 65],
  [0, 11, major, 1],
  [127, 1, major, 126],
  [59, 60, major, 59],
  [58, -3, majorPentatonic, 57],
  [61, 0, chromatic, 61],
  [61, 0, 0, 61],
  [130, 1, major, 130],
])('%i on root %i under %i plays %i', (note, root, mask, played) => {
  expect(snapToScale(note, root, mask)).toBe(played);
});
