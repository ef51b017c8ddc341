import { expect, test } from 'vitest';
import { VOICES } from '../../../tools/presets/voices';
import { drumKey } from './drum_keys';

const keyOf = (name: string) => drumKey({ id: 'pad1', params: {}, name });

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

test('every packaged drum is known', () => {
  const drums = Object.values(VOICES).flatMap((voices) => voices.filter(({ machine }) => machine === 'drum'));
  expect(drums.length).toBeGreaterThan(20);
  expect(drums.filter(({ voice }) => keyOf(voice) === null)).toEqual([]);
});
