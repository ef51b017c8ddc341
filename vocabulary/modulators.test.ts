/*
 * Checks how modulators are placed and which fields each mode offers, on top of the checks that
 * run when the module under test is imported.
 */
import { expect, test } from 'vitest';
import { MOD_FIELDS } from './bounds';
import { type ModOrder, modFieldCovers, modGraphPos, modPositions } from './modulators';
import { MOD_CC_FIELDS } from './targets';

test('a broken order still gives each modulator one place', () => {
  // The text '11' is not the number 11, so it places nothing. Any kind but 'env' is looked up
  // among the LFOs: 22 takes place 0, then envelope 12 takes 1 and its repeat is ignored. The
  // unnamed 11 and 21 follow as 2 and 3.
  const order = [null, ['env', '11'], [], ['osc', 22], ['env', 12], ['env', 12]] as unknown as ModOrder;
  const positions = modPositions(order, [11, 12], [21, 22]);
  expect(positions).toEqual({ env: [2, 1], lfo: [3, 0] });
  expect([-1, 2].map((index) => modGraphPos(true, index, positions))).toEqual([Infinity, Infinity]);
});

test.each([
  ['a free LFO', false, 0, 'speed offset depth'],
  ['a synced LFO', false, 1, 'syncDiv offset depth'],
  ['an ADSR envelope', true, 0, 'depth attack decay sustain release curve velocity'],
  ['a Custom envelope in seconds', true, 1, 'depth velocity timeSecs sustainStart sustainLength'],
  ['a Custom envelope in steps', true, 2, 'depth velocity timeSteps sustainStart sustainLength'],
])('%s has its own fields', (_name, isEnv, mode, fields) => {
  const covered = MOD_FIELDS.filter(({ on }) => modFieldCovers(on, isEnv, mode)).map(({ name }) => name);
  expect(covered.join(' ')).toBe(fields);
});

test('a field has one number in both tables', () => {
  expect(MOD_FIELDS.map(({ name }) => name)).toEqual(MOD_CC_FIELDS);
});
