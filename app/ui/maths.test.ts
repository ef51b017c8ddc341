/** The small arithmetic of the controls: detents, addresses, list drags. */
import { describe, expect, test } from 'vitest';
import { type CtrlAddressSpace, ctrlAddressParse, ctrlAddressText } from './ctrl_address';
import { ccPositionStep, detentAt, indexForValue, intSteps } from './detents';
import { crossedRow, edgeScrollStep } from './list_reorder';
import { isTorn, readNumber, tidied } from './number_field';

// Between 2.2 and 2.8 lies no whole number, and null is expected there, not an empty list.
test.each([
  [0.5, 3.2, [1, 2, 3]],
  [2.2, 2.8, null],
])('whole numbers from %f to %f', (min, max, steps) => expect(intSteps(min, max)).toEqual(steps));

// Words count by their position, so they step by 1. Equal or unevenly spaced numbers have no
// common step and give null.
test.each([
  [[0, 1, 2, 3], 1],
  [[0, 0.25, 0.5, 0.75, 1], 0.25],
  [['1/4', '1/8', '1/16'], 1],
  [[7], 1],
  [[5, 5], null],
  [[1, 2, 4], null],
  [[], null],
  [undefined, null],
])('a controller steps through %j by %j', (values, step) => expect(ccPositionStep(values)).toBe(step));

// 300 is 38 away from 262 but 223 from 523, hence entry 2. Among words a number past the end
// selects the last.
test.each([
  [[20, 131, 262, 523], 300, 2],
  [['a', 'b', 'c'], 7, 2],
  [['a', 'b', 'c'], 'd', 0],
  [[0, 'x', 4], 2, 0],
  [[0, 1], Number.NaN, 0],
])('in %j the value %j selects entry %i', (values, value, index) => expect(indexForValue(values, value)).toBe(index));

test('a knob leaves its detent late and returns to it late', () => {
  expect([0.66, 0.6626].map((p) => detentAt(p, 2, 5))).toEqual([2, 3]);
  expect([0.588, 0.587].map((p) => detentAt(p, 3, 5))).toEqual([3, 2]);
  expect(detentAt(1, 0, 5)).toBe(4);
});

describe('a control address', () => {
  const cc = { name: 'cc', maxAddress: 127 };
  const nrpn = { name: 'nrpn', maxAddress: 16383 };
  const pb = { name: 'pb', maxAddress: 0 };
  type Case = [kind: CtrlAddressSpace, text: string, address: number | null];
  // Before the colon stand the 128s: 1 × 128 + 75 = 203.
  test.each<Case>([
    [cc, ' 74 ', 74],
    [cc, '007', 7],
    ...['128', '-1', '7.5', '1:75', ''].map((text) => [cc, text, null] as Case),
    [nrpn, '1 : 75', 203],
    [nrpn, '16383', 16383],
    ...['16384', '128:0', '1:2:3', ':5'].map((text) => [nrpn, text, null] as Case),
    [pb, 'anything', 0],
  ])('%j reads "%s" as %j', (kind, text, address) => expect(ctrlAddressParse(kind, text)).toBe(address));
  test('is written as it is read', () => {
    expect([ctrlAddressText(cc, 74), ctrlAddressText(nrpn, 203), ctrlAddressText(pb, 3)]).toEqual(['74', '1:75', '']);
  });
});

// Fractions, squares and circled digits must go before the text is normalized, or "10²" would
// become 102.
test.each([
  ['-3,5', '-3.5'],
  ['−0,5', '-0.5'],
  ['–3', '-3'],
  ['ー３', '-3'],
  ['１２。５', '12.5'],
  ['½', ''],
  ['1½', '1'],
  ['10²', '10'],
  ['\u2462 dB', ''],
])('typed into a number field, "%s" stands there as "%s"', (typed, shown) => expect(tidied(typed)).toBe(shown));

// "12,000" arrives as "12.000". Up to 20000 it is read as 12000; with a maximum of 100 that is too
// much, and 12 remains. A leading zero rules out thousands.
test.each([
  ['12,000', '20', '20000', '1', 12000],
  ['20,000', '20', '20000', '1', 20000],
  ['12,5', '0', '100', '1', 12.5],
  ['12,000', '0', '100', '1', 12],
  ['1,500', '0', '5000', '0.01', 1.5],
  ['1,500', '20', '5000', '0.01', 1500],
  ['0,500', '0', '5000', '1', 0.5],
  ['1,234,567', '0', '', 'any', 1234567],
  ['1,234,5', '0', '', 'any', Number.NaN],
])('"%s" from %s to "%s" in steps of %s is %d', (typed, min, max, step, number) =>
  expect(readNumber(tidied(typed), { min, max, step })).toBe(number),
);

test.each([
  ['1/4', true],
  ['1 000', true],
  ['1½', true],
  ['− 3 dB', false],
  ['50 %', false],
  ['1e-3', false],
  ['5 cents', false],
  ['5 cents 3', true],
])('whether "%s" would be another number without what belongs to none: %s', (pasted, torn) => {
  expect(isTorn(pasted)).toBe(torn);
});

// Over 400 px the band is 60 deep: at 30 the finger is halfway in, and half of 14 is 7. At 59 the
// speed rounds to 0 but is raised to 1. In a 30 px list both bands end at 15, where nothing
// scrolls.
test.each([
  [30, 0, 400, -7],
  [59, 0, 400, -1],
  [60, 0, 400, 0],
  [-200, 0, 400, -14],
  [399, 0, 400, 14],
  [15, 0, 30, 0],
  [5, 0, 0, 0],
])('a finger at %i over %i to %i scrolls by %i', (y, top, bottom, step) => {
  // To toBe, -0 and 0 differ; adding 0 leaves a plain 0.
  expect(edgeScrollStep(y, top, bottom) + 0).toBe(step);
});

test('a dragged row passes a neighbour at its middle', () => {
  const rows = [0, 40, 80, 120].map((top) => ({ top, bottom: top + 40 }));
  // The neighbours' middles are 60 and 140. The dragged row's own, at 100, does not count.
  expect([61, 59, 99, 101].map((y) => crossedRow(rows, 2, y))).toEqual([-1, 1, -1, -1]);
  expect([139, 141].map((y) => crossedRow(rows, 2, y))).toEqual([-1, 3]);
  expect([crossedRow(rows, 0, -50), crossedRow(rows, 3, 500)]).toEqual([-1, -1]);
});
