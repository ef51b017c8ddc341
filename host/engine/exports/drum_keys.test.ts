/*
 * Checks `drumKey` on names alone, then on names with a played note, then on the packaged drum
 * voices.
 */
import { expect, test } from 'vitest';
import { VOICES } from '../../../tools/presets/voices';
import { drumKey } from './drum_keys';

const keyOf = (name: string) => drumKey({ id: 'pad1', params: {}, name });

// The null row holds words with a drum's name inside, such as "tom" in "Phantom", which must not
// match.
test.each([
  [36, 'BD Kick_2 LowKick Bassdrum'],
  [38, 'SD Snare'],
  [39, 'Handclap'],
  [41, 'FloorTom LT'],
  [42, 'CH HH HiHat Hats'],
  [46, 'OH OpenHat'],
  [50, 'HighTom'],
  [51, 'RideCymbal'],
  [63, 'Conga HighConga'],
  [64, 'LowConga'],
  [70, 'Maracas'],
  [75, 'Clave'],
  [81, 'Triangle'],
  [null, 'Custom Phantom What Opening Chrome'],
])('the drum on key %s is called %s', (key, names) => {
  expect(names.split(' ').map((name) => [name, keyOf(name)])).toEqual(names.split(' ').map((name) => [name, key]));
});

test.each([
  ['Tom 1', 48, 48],
  ['Tom 2', 45, 45],
  ['Snare 2', 40, 40],
  ['Hat', 46, 46],
  ['Tom', 60, 47],
  ['Kick', 57, 36],
  ['Snare', 59, 38],
])('%s played in on %i is written on %i', (name, note, key) => {
  // Null means the note stays: "Tom 2" on 45 shares a group with 47 and is kept, while "Tom" on 60
  // moves to 47.
  expect(drumKey({ id: 'pad1', params: {}, name }, [note]) ?? note).toBe(key);
});

test('every packaged drum is known', () => {
  const drums = Object.values(VOICES).flatMap((voices) => voices.filter(({ machine }) => machine === 'drum'));
  // Without this, an empty list would pass the next check.
  expect(drums.length).toBeGreaterThan(20);
  expect(drums.filter(({ voice }) => keyOf(voice) === null)).toEqual([]);
});
