/*
 * Pins down how curve points are stored, bent and read, and how an edit begun on older points
 * lands on the present ones. The stored results rest on a greatest bend of 0.96 and a last lane
 * place of 0.999.
 */
import { expect, test } from 'vitest';
import {
  bendAt,
  bendInverse,
  bendSlope,
  curveValueAt,
  envPointsAsStored,
  lanePointsAsStored,
  pointsLaidOver,
} from './curves';

test('points are stored sorted, held to the unit square and bare', () => {
  const drawn = [
    { t: 1, v: 1.5, b: 2, selected: true },
    { t: 0.3, v: 0.1 },
    { t: 0.3, v: 0.2, b: Number.NaN },
  ];
  // Shared by both results: the sort is stable, so of two points at 0.3 the one drawn first stays
  // first, and only that one moves to 0 in an envelope.
  const tail = { t: 0.3, v: 0.2, b: 0 };
  expect(lanePointsAsStored(drawn)).toEqual([{ t: 0.3, v: 0.1, b: 0 }, tail, { t: 0.999, v: 1, b: 0.96 }]);
  expect(envPointsAsStored(drawn)).toEqual([{ t: 0, v: 0.1, b: 0 }, tail, { t: 1, v: 1, b: 0.96 }]);
  expect(envPointsAsStored(envPointsAsStored(drawn))).toEqual(envPointsAsStored(drawn));
  expect(envPointsAsStored([])).toEqual([]);
});

test('a bend says how far the segment is at half its time', () => {
  for (const bend of [-0.96, -0.5, 0, 0.5, 0.96]) {
    expect(bendAt(0.5, bend)).toBeCloseTo((1 + bend) / 2, 12);
    expect(bendInverse(bendAt(0.3, bend), bend)).toBeCloseTo(0.3, 12);
    // A central difference over 0.0002 stands in for the derivative, hence the looser tolerance.
    expect((bendAt(0.3001, bend) - bendAt(0.2999, bend)) / 0.0002).toBeCloseTo(bendSlope(0.3, bend), 4);
  }
});

test('a curve is flat outside its points and jumps where two share a place', () => {
  const points = [
    { t: 0.2, v: 0, b: 0.5 },
    { t: 0.4, v: 1, b: 0 },
    { t: 0.4, v: 0.5, b: 0 },
    { t: 0.8, v: 0.1, b: 0 },
  ];
  const heard = [0, 0.2, 0.3, 0.4, 0.6, 0.8, 1].map((t) => curveValueAt(points, t));
  // At 0.3 the bend of 0.5 gives (1 + 0.5) / 2 = 0.75; at 0.4 the later of the two points counts.
  [0, 0, 0.75, 0.5, 0.3, 0.1, 0.1].forEach((v, i) => {
    expect(heard[i]).toBeCloseTo(v, 12);
  });
  expect(curveValueAt([], 0.5)).toBeNull();
});

test.each([
  ['nothing has changed since', 'a d', 'a b c d', 'a b c d', 'a d'],
  ['a take has come in front', 'a c', 'a b', 'x a y b z', 'x a c y z'],
  ['a point was moved to where others stand', 'b c a', 'a b c', 'a b c', 'b c a'],
  ['the other hand has taken another point away', 'a B c', 'a b c', 'a b', 'a B'],
  ['the point itself has gone', 'a B', 'a b', 'a x', null],
  ['a point was put down on an emptied curve', 'a b c', 'a c', '', 'b'],
])('what a hand makes of a curve is laid over it where %s', (_, made, found, stand, laid) => {
  // Each letter is a point told apart by its character code alone, so B is b after an edit.
  const curve = (names: string) =>
    [...names.replaceAll(' ', '')].map((name) => ({ t: 0, v: name.charCodeAt(0), b: 0 }));
  expect(pointsLaidOver(curve(made), curve(found), curve(stand))).toEqual(laid && curve(laid));
});
