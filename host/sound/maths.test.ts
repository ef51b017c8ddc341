/*
 * Holds the home-made functions against the platform's own over wide ranges, then checks the exact
 * values at their limits and the behaviour of the seeded random numbers.
 */
import { expect, test } from 'vitest';
import { cos, dbToGain, exp, exp2, gainToDb, hash32, ln, log2, pow, Random, sin, tan } from './maths';

test.each([
  ['sin', sin, Math.sin, -700, 700],
  ['cos', cos, Math.cos, -700, 700],
  ['tan', tan, Math.tan, -1.5, 1.5],
  ['exp', exp, Math.exp, -30, 30],
  ['exp2', exp2, (x: number) => 2 ** x, -200, 200],
  ['log2', log2, Math.log2, 1e-9, 1e6],
  ['ln', ln, Math.log, 1e-9, 3],
  ['pow', (x: number) => pow(x, 2.7), (x: number) => x ** 2.7, 0, 50],
  ['decibels', (x: number) => gainToDb(dbToGain(x)), (x: number) => x, -200, 60],
])('%s agrees with the platform to eleven digits', (_name, ours, theirs, from, to) => {
  let worst = 0;
  for (let i = 0; i <= 20000; i++) {
    const x = from + ((to - from) * i) / 20000;
    // The 1 in the divisor makes the error absolute near 0 and relative for large results such as
    // exp(30).
    worst = Math.max(worst, Math.abs(ours(x) - theirs(x)) / (1 + Math.abs(theirs(x))));
  }
  expect(worst).toBeLessThan(1e-11);
});

test('ends are exact', () => {
  // Exponents beyond the table are held at its ends, where it has 0 and infinity. pow(0, 0) must
  // answer before the logarithm, as 0 times minus infinity is no number.
  expect([exp2(0), exp2(10), exp2(-1), exp2(-5000), exp2(5000), log2(8), log2(0), pow(0, 2), pow(0, 0)]).toEqual([
    1,
    1024,
    0.5,
    0,
    Number.POSITIVE_INFINITY,
    3,
    Number.NEGATIVE_INFINITY,
    0,
    1,
  ]);
});

test('random numbers are even, repeat with their seed and differ between seeds', () => {
  const a = new Random(hash32(1, 2, 3, 4));
  const b = new Random(hash32(1, 2, 3, 4));
  const c = new Random(hash32(1, 2, 3, 5));
  let sum = 0;
  let same = 0;
  for (let i = 0; i < 10000; i++) {
    const x = a.next();
    expect(b.next()).toBe(x);
    if (c.next() === x) same++;
    sum += x;
  }
  expect(sum / 10000).toBeCloseTo(0.5, 1);
  expect(same).toBeLessThan(3);
});
