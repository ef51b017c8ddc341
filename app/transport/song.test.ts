/*
 * Pins the texts the song view shows for a position and for a row's tracks, and the number or null
 * that a typed field yields.
 */
import { expect, test } from 'vitest';
import { formatSongPos } from './song_position';
import { songTracksLabel, typedNumber } from './song_table';

test.each([
  [120, 123_400, '120.00/02:03.4'],
  [0, 0, '0.00/00:00.0'],
  [7.25, 59_999, '7.25/00:59.9'],
  [9000, 6_000_000, '9000.00/100:00.0'],
  [1, -5, '1.00/00:00.0'],
])('%s beats after %s ms read %s', (beats, ms, text) => {
  // Tenths are cut, never rounded: 59,999 ms gives 59 seconds and floor(599.99) % 10 = 9.
  expect(formatSongPos(beats, ms)).toBe(text);
});

test('a row says in short which of its tracks play', () => {
  const labels = [
    [0, 0],
    [8, 0],
    [8, 3],
    [8, 8],
  ].map(([count, off]) => songTracksLabel({ count, off }));
  expect(labels).toEqual(['All on', 'All on', '5 of 8', 'All off']);
});

test('what is typed is a number of its column, or its blank', () => {
  // A whole column truncates, so 4.7 becomes 4.
  expect(['4', '4.7', '', 'x'].map((text) => typedNumber(text, { whole: true }))).toEqual([4, 4, null, null]);
  expect(['4.7', '-1', '', '1.000.5'].map((text) => typedNumber(text, {}))).toEqual([4.7, -1, null, null]);
});
