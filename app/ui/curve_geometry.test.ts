/*
 * Checks the curve helpers with small hand-made point lists whose results can be worked out on
 * paper. Most tests share one triangular curve, which works because the helpers return new lists
 * instead of changing their input. Drawing is compared as path text, hit tests as indices, and
 * edits as the resulting points or a missing result.
 */
import { describe, expect, test } from 'vitest';
import { MSEG_BEND_MAX } from '../../vocabulary';
import {
  CurvePath,
  holdPoints,
  middleOf,
  nearestBend,
  nearestPoint,
  withBendThrough,
  withoutPoint,
  withPoint,
  withPointAt,
} from './curve_geometry';

const anchored = { free: false, tMax: 1 };
const free = { free: true, tMax: 0.999 };
/**
 * A bend left out stays undefined, so the lists also exercise the default of 0.
 */
const points = (...list: [t: number, v: number, b?: number][]) => list.map(([t, v, b]) => ({ t, v, b }));
const three = points([0, 0], [0.5, 1], [1, 0]);
const box = { width: 360, height: 100 };

// A bend of 0.5 on a flat or upright segment still yields a plain `L`, since such a segment isn't
// bendable.
test.each([
  ['nothing', points(), ''],
  ['one point', points([0.25, 0.5]), 'M250,500'],
  ['a straight segment', points([0, 0], [1, 1]), 'M0,1000 L1000,0'],
  ['a flat one, whatever its bend', points([0, 0.5, 0.5], [1, 0.5]), 'M0,500 L1000,500'],
  ['a step, whatever its bend', points([0.5, 0, 0.5], [0.5, 1]), 'M500,1000 L500,0'],
])('%s is drawn', (_, list, path) => expect(new CurvePath(MSEG_BEND_MAX).write(list)).toBe(path));

// The order of the lists matters, as one instance carries its pieces from each to the next. The
// third changes only the first point's bend, yet the second piece must be rewritten because it
// starts there. The fifth drops the first point, so a former segment end has to become the `M`.
test('a curve that is written on reads like one written anew', () => {
  const path = new CurvePath(MSEG_BEND_MAX);
  for (const list of [
    three,
    points([0, 0], [0.6, 0.9], [1, 0]),
    points([0, 0, 0.5], [0.6, 0.9], [1, 0]),
    points([0, 0, 0.5], [0.2, 0.3], [0.6, 0.9], [1, 0]),
    points([0.2, 0.3], [0.6, 0.9], [1, 0]),
    points([0.2, 0.3]),
    points([0.2, 0.3], [0.6, 0.9]),
  ]) {
    expect(path.write(list)).toBe(new CurvePath(MSEG_BEND_MAX).write(list));
  }
});

test('a bent segment passes where its bend says and ends on its point', () => {
  const list = points([0, 0, 0.5], [1, 1]);
  const pieces = new CurvePath(MSEG_BEND_MAX).write(list).split('C').slice(1);
  // Eleven cuts in time and eleven in value, plus the end, would make 23, but two coincide with
  // others. One is u = 0.5, where the value reaches 0.75, itself a cut at 9/12.
  expect(pieces).toHaveLength(21);
  const ends = pieces.map((piece) => piece.trim().split(' ')[2]);
  expect(ends).toContain('500,250');
  expect(ends.at(-1)).toBe('1000,0');
  expect(middleOf(list[0], list[1])).toEqual({ t: 0.5, v: 0.75 });
});

test('handles are hit by their distance on the screen', () => {
  // 24 px are 67 view units across and 240 down.
  expect(nearestPoint(three, { x: 440, y: 0 }, box, 24)).toBe(1);
  // 70 units across are 25.2 px, just past the limit; the 60 above are 21.6.
  expect(nearestPoint(three, { x: 430, y: 0 }, box, 24)).toBe(-1);
  expect(nearestPoint(three, { x: 500, y: 230 }, box, 24)).toBe(1);
  expect(nearestBend(three, { x: 260, y: 600 }, box, 24)).toBe(0);
  expect(nearestBend(points([0, 0.5], [1, 0.5]), { x: 500, y: 500 }, box, 24)).toBe(-1);
  // So near to its points it has no handle, and the room above it is free.
  expect(nearestBend(points([0, 0.4], [0.05, 0.6]), { x: 25, y: 270 }, box, 24)).toBe(-1);
});

test('points are held by value', () => {
  const still = holdPoints(three);
  expect(still(three.map((point) => ({ ...point, b: 0 })))).toBe(true);
  expect(still(withPointAt(three, 1, 0.5, 0.9, anchored) ?? [])).toBe(false);
  expect(still(three.slice(1))).toBe(false);
});

describe('an added point', () => {
  // At 0.4999 the next point is 0.5, so the gap pushes the new one back to 0.496.
  test.each([
    ['lands between its neighbours', three, 0.25, anchored, { index: 1, t: 0.25 }],
    ['keeps the gap', three, 0.4999, anchored, { index: 1, t: 0.496 }],
    ['never goes before the first', points([0.2, 0], [1, 0]), 0.1, anchored, { index: 1, t: 0.2 + 0.004 }],
    ['goes anywhere in a free set', points([0.2, 0]), 0.1, free, { index: 0, t: 0.1 }],
    ['follows one at the same place', points([0.2, 0], [0.4, 0]), 0.2, free, { index: 1, t: 0.2 }],
  ])('%s', (_, list, t, rules, expected) => {
    const added = withPoint(list, t, 0.7, rules);
    expect({ index: added?.index, t: added?.points[added.index].t }).toEqual(expected);
    expect(added?.points).toHaveLength(list.length + 1);
  });
  // Behind the last point the lowest place would be 1.004, beyond `tMax`.
  test('needs room', () => expect(withPoint(three, 1, 0.5, anchored)).toBeNull());
});

test('an anchored set keeps its ends, a free one nothing', () => {
  expect([0, 1, 2].map((i) => withoutPoint(three, i, anchored)?.length)).toEqual([undefined, 2, undefined]);
  expect([0, 1, 2, 3].map((i) => withoutPoint(three, i, free)?.length)).toEqual([2, 2, 2, undefined]);
});

// An anchored first point ignores the time but still takes the value.
test.each([
  ['stops short of its neighbour', 1, 0.9999, anchored, 0.996],
  ['stays at the start when it is the first', 0, 0.4, anchored, 0],
  ['stops at the end when it is the last', 2, 1, anchored, 1],
  ['passes its neighbour in a free set', 0, 0.8, free, 0.8],
])('a dragged point %s', (_, index, t, rules, expected) => {
  expect(withPointAt(three, index, t, 0.3, rules)?.[index]).toEqual({ t: expected, v: 0.3, b: 0 });
});

// The segment rises from 0 to 1, so the bend is 2v - 1 before clamping: 0.75 gives 0.5.
test.each([
  [0.5, 0],
  [0.75, 0.5],
  [1, MSEG_BEND_MAX],
  [0, -MSEG_BEND_MAX],
])('a bend through %f', (v, bend) => {
  expect(withBendThrough(three, 0, v, MSEG_BEND_MAX)?.[0].b).toBeCloseTo(bend, 12);
});
