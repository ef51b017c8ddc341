/*
 * Checks which keys `keyLayout` gives with and without a scale, when its signature changes, and
 * which octave `octaveFor` picks for a step's notes.
 */
import { expect, test } from 'vitest';
import { SCALE_MASKS } from '../../vocabulary';
import { type KeyScale, keyLayout } from './key_layout';
import { octaveFor } from './octave_follow';

const major = (root: number, hide = true): KeyScale => ({ root, mask: SCALE_MASKS.major, hide });

// A hidden scale starts its run at the root: for -3 under octave 4, whose C is 60, the remainder
// of -63 by 12 is brought up to 9, so the keys go from 9 to 21.
test.each([
  // octaves, scale, white keys, black keys, first, last
  [1, null, 8, 5, 0, 12],
  [2, null, 15, 10, 0, 24],
  [3, null, 22, 15, 0, 36],
  [2, major(2, false), 15, 10, 0, 24],
  [2, major(2), 15, 0, 2, 26],
  [1, major(-3), 8, 0, 9, 21],
])('%i octaves under %o', (octaves, scale, whites, blacks, first, last) => {
  const layout = keyLayout(octaves, 4, scale);
  const keys = layout.whites.map(({ semi }) => semi);
  expect([keys.length, layout.blacks.length, keys[0], keys.at(-1)]).toEqual([whites, blacks, first, last]);
});

test('a black key stands between its neighbours', () => {
  const { whites, blacks } = keyLayout(3, 4, null);
  // `gap` counts through all octaves: semitone 18 has gap 7 + 3 = 10, between the whites 17 and
  // 19.
  for (const { semi, gap } of blacks) expect([whites[gap].semi, whites[gap + 1].semi]).toEqual([semi - 1, semi + 1]);
});

test('an octave asks for other keys only where a scale decides them', () => {
  const sig = (octave: number, scale: KeyScale | null) => keyLayout(2, octave, scale).sig;
  expect(sig(5, null)).toBe(sig(4, null));
  expect(sig(5, major(2, false))).toBe(sig(4, null));
  expect(sig(5, major(2))).not.toBe(sig(4, major(2)));
});

// For 60 on two octaves, octave 4 has its middle at 72 and octave 3 at 60, so 3 wins. On one
// octave both middles are 6 away and the higher stays. 60 with 73 spans more than 12 and goes by
// the lowest note.
test.each([
  // octaves, notes of the step, first key, octave
  [2, [60, 64], 0, 3],
  [2, [60], 0, 3],
  [1, [60], 0, 4],
  [1, [60, 64, 67], 0, 4],
  [1, [60, 72], 0, 4],
  [1, [60, 73], 0, 4],
  [1, [67, 76], 0, 4],
  [2, [127], 0, 8],
  [1, [0], 0, 0],
  [1, [60], 9, 3],
])('a ribbon of %i octaves goes to the notes %j', (octaves, notes, first, octave) => {
  expect(octaveFor(notes, octaves, first)).toBe(octave);
});
