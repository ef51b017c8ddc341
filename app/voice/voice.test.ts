/** What the voice form works out without a page: the notes a filter can be fixed to, its faces, and a step's conditions. */
import { expect, test } from 'vitest';
import { CONDITION_GROUPS } from './conditions';
import { filterIsPitched, modeFace, modeKnobName, noteGrid } from './filter_modes';
import { sameValue } from './step_override';

// The limits of 20 and 20000 Hz stay put while the tuning moves the notes. At 440 Hz the top limit
// lies at about note 135.1, so D#10 (135) still fits; at 450 Hz it drops to about 134.7, and D10
// (134) is the last.
test.each([
  [440, 120, 'E0', 'D#10'],
  [430, 120, 'E0', 'D#10'],
  [450, 119, 'E0', 'D10'],
])('at %d Hz a filter reaches %d notes', (a4, count, lowest, highest) => {
  const { noteFreqs, noteLabels } = noteGrid(a4);
  expect([noteFreqs.length, noteLabels[0], noteLabels.at(-1)]).toEqual([count, lowest, highest]);
  // Finding the frequency by the label's index also checks that both lists run in step.
  expect(noteFreqs[noteLabels.indexOf('A4')]).toBeCloseTo(a4);
});

test('a mode reads its knobs in its own terms', () => {
  expect(modeFace('formant', 'Freq')?.format(1000)).toBe('1.00×');
  expect([2, 12.34].map((seconds) => modeFace('modal', 'Q')?.format(seconds))).toEqual(['2.00 s', '12.3 s']);
  // Two modes to each unit of Disp: 9 modes are 4.5 on the knob, and 6 on the knob are 12 modes.
  const [modes] = modeFace('modal', 'Disp')?.units ?? [];
  expect([modes.toKnob(9), modes.fromKnob(6)]).toEqual([4.5, 12]);
  expect([modeKnobName('modal', 'Q'), modeKnobName('lowpass', 'Q'), modeKnobName('comb', 'Fb')]).toEqual([
    'Decay',
    'Q',
    'Feedback',
  ]);
  expect(modeFace('lowpass', 'Freq')).toBeUndefined();
  // 'constructor' is a property that plain objects inherit, and it must not pass for a mode.
  expect(['comb', 'lowpass', 'constructor'].map(filterIsPitched)).toEqual([true, false, false]);
});

test('conditions count passes in cycles of two to eight', () => {
  expect(CONDITION_GROUPS[0]).toEqual({
    label: 'every 2',
    conditions: ['1 of 2', '2 of 2', 'not 1 of 2', 'not 2 of 2'],
  });
  // Cycles of 2 to 8 have 35 passes in all, and each comes plain and with "not", which makes 70.
  expect(CONDITION_GROUPS.flatMap(({ conditions }) => conditions)).toHaveLength(70);
});

test.each([
  [0.5, '0.5', true],
  [1, true, true],
  [false, undefined, true],
  ['0', false, true],
  [0.1 + 0.2, 0.3, true],
  ['saw', 'saw', true],
  ['saw', 'sine', false],
  ['', 1, false],
  [1, 2, false],
])('%j and %j are the same setting: %s', (one, other, same) => expect(sameValue(one, other)).toBe(same));
