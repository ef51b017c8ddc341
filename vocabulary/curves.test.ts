import { expect, test } from 'vitest';
import { bendAt, bendInverse, bendSlope, curveValueAt, envPointsAsStored, lanePointsAsStored } from './curves';

test('points are stored sorted, held to the unit square and bare', () => {
  const drawn = [
    { t: 1, v: 1.5, b: 2, selected: true },
    { t: 0.3, v: 0.1 },
    { t: 0.3, v: 0.2, b: Number.NaN },
  ];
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
  [0, 0, 0.75, 0.5, 0.3, 0.1, 0.1].forEach((v, i) => {
    expect(heard[i]).toBeCloseTo(v, 12);
  });
  expect(curveValueAt([], 0.5)).toBeNull();
});
