/*
 * Checks the tapers between position and value in both directions, then how a control's range and
 * name are resolved. Each curve is run through its inverse as well, so changing one side alone
 * fails.
 */
import { expect, test } from 'vitest';
import {
  ctrlCurveShape,
  ctrlCurveUnshape,
  ctrlOutputAddress,
  ctrlRange,
  ctrlTargetString,
  parseCtrlTarget,
  targetPositionOf,
  targetValueAt,
} from './tapers';
import { MOD_TARGETS } from './targets';

// The square taper puts gain at 0.5 * 0.5 * 4 = 1, and arpType rests at 2.5 because nothing
// rounds.
test.each([
  ['filterFreq', 0.5, 632.4555],
  ['filterFreq', 0.25, 112.4683],
  ['gain', 0.5, 1],
  ['pan', 0.25, -0.5],
  ['arpType', 0.5, 2.5],
])('%s at %d is %d', (key, position, value) => {
  const range = MOD_TARGETS.find((target) => target.key === key);
  if (!range) throw new Error(`no target ${key}`);
  expect(targetValueAt(range, position)).toBeCloseTo(value, 3);
  expect(targetPositionOf(range, value)).toBeCloseTo(position, 6);
});

// A "geo" range from 0 gives the "exp" result, and an unknown curve is linear.
test.each([
  ['lin', 0, 127, 63.5],
  ['exp', 0, 127, 15.14],
  ['log', 0, 127, 105.57],
  ['geo', 0, 127, 15.14],
  ['geo', 20, 2000, 200],
  ['geo', 1, 16384, 128],
  ['bent', 0, 100, 50],
])('%s over %i..%i is at %d half-way', (curve, lo, hi, value) => {
  const shape = (position: number) => ctrlCurveShape(curve, position, lo, hi);
  expect(lo + shape(0.5) * (hi - lo)).toBeCloseTo(value, 2);
  expect([shape(-0.3), shape(1.7)]).toEqual([0, 1]);
  expect(ctrlCurveUnshape(curve, shape(0.3), lo, hi)).toBeCloseTo(0.3, 9);
});

// One bad end discards both: a max of 200 yields the kind's full range.
test.each([
  [{ min: 10, max: 100 }, 10, 100],
  [{ min: 100, max: 10 }, 0, 127],
  [{ max: 200 }, 0, 127],
  [{ kind: 'nrpn' }, 0, 16383],
])('the range of %j is %i..%i', (ctrl, lo, hi) => {
  expect(ctrlRange(ctrl)).toEqual({ lo, hi });
});

test('a control is named by kind and address', () => {
  expect([ctrlTargetString('cc', 74), ctrlTargetString('pb', 0)]).toEqual(['cc:74', 'pb']);
  expect([ctrlOutputAddress('cchr', 40), ctrlOutputAddress('pb', 5)]).toEqual([31, 0]);
  // Parsing stops at the first non-digit, while "pb" must match exactly.
  expect(parseCtrlTarget('cc:12x')).toEqual({ kind: 'cc', address: 12 });
  expect(parseCtrlTarget('pb')).toEqual({ kind: 'pb', address: 0 });
  expect(['pb:3', 'cc:', 'gain', 7].map(parseCtrlTarget)).toEqual([null, null, null, null]);
});
