/*
 * Pins what the helpers for file names, sizes and dates answer, by calling them directly with
 * literal input. The tests share nothing, so each stands alone, and many rows are inputs where a
 * simpler rule would give another answer.
 */
import { expect, test } from 'vitest';
import type { StoreEntry } from '../../vocabulary';
import { fmtDate, fmtMeta, fmtSize } from './file_facts';
import { cleanName, displayName, extOf, freeName, parseName, safeFileName, sortEntries } from './file_names';

// Numbering starts at 2 whatever number the name carries: `Kick (5)` is cut to `Kick`, and `Kick
// (2)` is free. The number goes before the first dot, so a name that starts with one has an empty
// base. Taken names are compared with their case.
test.each([
  ['Kick.pelmatra-voice', ['Kick.pelmatra-voice'], 'Kick (2).pelmatra-voice'],
  ['Kick.pelmatra-voice', ['Kick.pelmatra-voice', 'Kick (2).pelmatra-voice'], 'Kick (3).pelmatra-voice'],
  ['Kick (5).pelmatra-voice', ['Kick (5).pelmatra-voice'], 'Kick (2).pelmatra-voice'],
  ['My.Song.pelmatra-project', ['My.Song.pelmatra-project'], 'My (2).Song.pelmatra-project'],
  ['.hidden', ['.hidden'], ' (2).hidden'],
  ['Free', ['free'], 'Free'],
])('keeping %s beside %j makes %s', (name, taken, free) => expect(freeName(taken, name)).toBe(free));

test('a number in parentheses at the end of the stem is no part of the name', () => {
  expect(parseName('Kick(3).wav')).toEqual({ base: 'Kick', suffix: 3, ext: '.wav' });
  expect(parseName('Take (x)')).toEqual({ base: 'Take (x)', suffix: null, ext: '' });
});

test('folders come first, numbers count, and names that read alike keep one order', () => {
  const names = ['Kit 10', 'kit 2', 'Zeta/', 'Kit 2', 'Alpha', 'é', 'e'];
  const entries = names.map((name): StoreEntry => {
    return { name: name.replace('/', ''), isDir: name.endsWith('/'), size: 0, modified: 0 };
  });
  // The collator calls `Kit 2` and `kit 2` equal, as it does `e` and `é`; code units then decide,
  // where `K` comes before `k`.
  expect(sortEntries(entries).map(({ name }) => name)).toEqual(['Zeta', 'Alpha', 'e', 'é', 'Kit 2', 'kit 2', 'Kit 10']);
});

test.each([
  ['Kick.WAV', '.wav', 'Kick'],
  ['808.kit sounds.wav', '.wav', '808.kit sounds'],
  ['.wav', '.wav', '.wav'],
  ['a.b.c', ['.x', '.y'], 'a'],
  ['a.b.c', '', 'a'],
])('%s is shown among %j as %s', (name, ext, shown) => expect(displayName(name, ext)).toBe(shown));

test('the first extension that matches wins, and an empty one matches nothing', () => {
  expect(extOf('Pad.TAR.gz', ['', '.gz', '.tar.gz'])).toBe('.gz');
  expect(extOf('Pad', '')).toBeNull();
});

test.each([
  [' / ', ''],
  ['..', ''],
  ['./', ''],
  ['a/b\\c', 'abc'],
  ['  Bass / Lead ', 'Bass  Lead'],
])('%j typed as a name is %j', (typed, name) => expect(cleanName(typed)).toBe(name));

test('what the app names itself suits every storage', () => {
  // The emoji is two UTF-16 units and the pattern has no `u` flag, so it becomes two underscores
  // after the one for `é`.
  expect(safeFileName('My Song 1.2 é🎛')).toBe('My Song 1_2 ___');
  expect(safeFileName('')).toBe('untitled');
});

test('sizes and dates', () => {
  // One byte short of a megabyte still counts in KB, though rounding shows it as 1024.0.
  expect([512, 1023, 1024, 1_048_575, 1_048_576].map(fmtSize)).toEqual([
    '512 B',
    '1023 B',
    '1.0 KB',
    '1024.0 KB',
    '1.0 MB',
  ]);
  const noon = new Date(2026, 4, 5, 12, 5);
  const sameDay = fmtDate(noon.getTime(), noon);
  expect(fmtDate(noon.getTime(), new Date(2026, 4, 6))).toMatch(new RegExp(`5.* ${sameDay}$`));
  expect(fmtMeta({ size: 0, modified: 0 })).toBe('');
  expect(fmtMeta({ size: 1536, modified: 0 })).toBe('1.5 KB');
});
