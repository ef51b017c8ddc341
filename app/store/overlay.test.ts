/*
 * Feeds overlayApply raw data and tickets and looks at what comes out. One table drives most of
 * it: each row gives the data, the sets of a single ticket and the expected result, and the shared
 * body runs them. A separate test looks at identity, which equality of values cannot show.
 */
import { expect, test } from 'vitest';
import { OVERLAY_CLEARED, type OverlayPath, overlayApply, overlayItem } from './overlay';

const cleared = OVERLAY_CLEARED;
const list = [
  { id: 'lane1', n: 1 },
  { id: 'lane2', n: 2 },
];

test.each<[what: string, raw: object, sets: [OverlayPath, unknown][], shown: unknown]>([
  [
    'the later set of a path wins',
    { a: { b: 0 } },
    [
      [['a', 'b'], 1],
      [['a', 'b'], 2],
    ],
    { a: { b: 2 } },
  ],
  ['a list grows with nulls', { s: [1, 2] }, [[['s', 5], 6]], { s: [1, 2, null, null, null, 6] }],
  ['also on the way to a value', { s: [1] }, [[['s', 3, 'on'], true]], { s: [1, null, null, { on: true }] }],
  ['a missing container is made', {}, [[['a', 1, 'b'], 7]], { a: [null, { b: 7 }] }],
  ['clearing takes the key away', { a: { b: 1, c: 2 } }, [[['a', 'b'], cleared]], { a: { c: 2 } }],
  [
    'clearing nulls an element',
    { s: [1, 2, 3] },
    [
      [['s', 1], cleared],
      [['s', 7], cleared],
    ],
    { s: [1, null, 3] },
  ],
  ['clearing makes nothing', {}, [[['a', 'b'], cleared]], {}],
  [
    'an item is found by its id',
    { l: list },
    [[['l', overlayItem('lane2'), 'n'], 9]],
    { l: [list[0], { id: 'lane2', n: 9 }] },
  ],
  ['a gone item changes nothing', { l: list }, [[['l', overlayItem('lane7'), 'n'], 9]], { l: list }],
  ['no list is made to find an item in', {}, [[['a', 'l', overlayItem('lane1'), 'n'], 9]], {}],
])('%s', (_, raw, sets, shown) => {
  // Cloned before the call, so a write into a container that the result shares with raw shows up
  // as a difference afterwards.
  const before = structuredClone(raw);
  expect(overlayApply(raw, [{ view: 'v', sets }])).toEqual(shown);
  expect(raw).toEqual(before);
});

test('only what lies on the way to a value is copied', () => {
  const raw = { tracks: { pad1: { steps: [1] }, pad2: { steps: [2] } } };
  const shown = overlayApply(raw, [{ view: 'v', sets: [[['tracks', 'pad1', 'steps', 0], 5]] }]);
  // Compares by identity: an equal copy of pad2 would satisfy toEqual and fail here.
  expect(shown.tracks.pad2).toBe(raw.tracks.pad2);
});
