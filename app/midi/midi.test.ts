/*
 * These tests check the small conversions behind MIDI devices and controller knobs, and one method
 * that tells the engine which step is selected. The conversions are plain functions, run over
 * tables of input and expected output. A mapping is also taken from form to store and back, to
 * show that nothing is lost on the way. The step test borrows its method from the `AppMidiEvents`
 * prototype and calls it on a stub that has just the fields listed there.
 */
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../shell/app';
import type { CcMapping } from '../ui';
import { AppMidiEvents } from './app_midi_events';
import { knobName, rangeOf, rescaled, savedRange, wholeOf } from './cc_fields';
import { mappingShown, mappingStored } from './cc_mapping';
import { ccMapRange } from './cc_range';
import { savedDeviceName } from './device_names';

// With three or more parts the last is dropped, with fewer all are kept. After `midi:` the rest is
// taken as it stands, bar included.
test.each([
  ['usb:Maker|Product|0042', 'Maker Product'],
  ['usb:Maker|Product|Mk|0042', 'Maker Product Mk'],
  ['usb:Maker|Product', 'Maker Product'],
  ['usb:Product', 'Product'],
  ['midi:Keys|2', 'Keys|2'],
  ['something else', 'something else'],
])('a device that was never seen is called by its id %s', (saved, name) => {
  expect(savedDeviceName(saved)).toBe(name);
});

// For 2, 4, 6 the step is 2, so the sweep ends at 2 + 127 × 2 = 256. Words count as steps of 1
// from 0. The uneven list falls back to the knob's 0 to 9, and `ccRange` wins over any list.
test.each<[string, Parameters<typeof ccMapRange>[2], readonly [number, number]]>([
  ['a smooth knob', {}, [0, 9]],
  ['a list, by position', { values: [2, 4, 6] }, [2, 256]],
  ['words, by position', { values: ['1/4', '1/8'] }, [0, 127]],
  ['an uneven list', { values: [20, 21, 23] }, [0, 9]],
  ['a model that reaches further than the knob', { ccRange: [0, 4], values: [0, 1] }, [0, 4]],
])('a controller sweeps %s', (_, options, range) => expect(ccMapRange(0, 9, options)).toEqual(range));

const form = { kind: 'cc', address: 7, bend: 'full', inMin: 0, inMax: 100, inCurve: 'lin' } as const;

// Bounds are rounded to whole percents before they are divided: '12.6' becomes 13 and then 0.13.
// -5 and 150 are clamped to 0 and 100, which is the whole travel and so is not stored.
test.each<[string, Partial<CcMapping>, object]>([
  ['a plain controller', {}, {}],
  [
    'a window and a taper',
    { inMin: '12.6', inMax: '87.4', inCurve: 'exp' },
    { inMin: 0.13, inMax: 0.87, inCurve: 'exp' },
  ],
  ['a window beyond the travel', { inMin: -5, inMax: 150 }, {}],
  ['an empty window', { inMin: 40, inMax: 40 }, {}],
  ['letters for a bound', { inMin: 'x', inMax: 80 }, { inMin: 0, inMax: 0.8 }],
  ['a bend in semitones', { kind: 'pb', address: 0, bend: 2 }, { cc: 0, kind: 'pb', bend: 2 }],
  ['semitones of no bend', { bend: 2 }, {}],
])('%s is stored with what differs from a plain one, and shown as it was meant', (_, typed, stored) => {
  const entry = mappingStored({ ...form, ...typed }, -12, 12);
  expect(entry).toEqual({ cc: 7, min: -12, max: 12, ...stored });
  // The shares come back as percents and are rounded again, so a tiny error from multiplying by
  // 100 cannot change the entry.
  expect(mappingStored(mappingShown(entry) as CcMapping, -12, 12)).toEqual(entry);
});

test('a knob keeps its place on another kind of control, and its name whole', () => {
  // One scale is exactly 129 times the other: 64 × 129 = 8256. Text that is no number comes back
  // unchanged.
  expect([rescaled('64', 'cc', 'pb'), rescaled('8256', 'pb', 'cc'), rescaled('', 'cc', 'pb')]).toEqual([
    '8256',
    '64',
    '',
  ]);
  expect([rangeOf('50', '20', 'cc'), rangeOf('0', '128', 'cc'), rangeOf('1', '2', 'cc')]).toEqual([
    null,
    null,
    { lo: 1, hi: 2 },
  ]);
  // The low end is clamped to 126 first, which leaves room for a high end of 127.
  expect(savedRange(null, { lo: 8000, hi: 16000 }, 'cc')).toEqual({ lo: 126, hi: 127 });
  expect([wholeOf('64.5'), wholeOf('-')]).toEqual([65, Number.NaN]);
  // The emoji takes two UTF-16 units, so 63 + 2 would pass the limit of 64 and it is left out
  // whole.
  const name = `${'a'.repeat(63)}🎹 and more`;
  expect([knobName(` ${name}`), knobName('  ')]).toEqual(['a'.repeat(63), '']);
});

test('a selected step takes keys from outside only where they are seen to enter', () => {
  const steps: unknown[] = [];
  const engine = { setUiSelection: (_track: string, step: number) => steps.push(step) };
  const view = { engine, _midiAvailable: true, _selTrack: 'pad1', selectedStep: 3, _uiRecordKey: () => '00' };
  // The same `view` object is changed on each pass, so whatever the method keeps on it carries
  // over. Leaving the sequencer sends -1, and coming back sends step 3 again.
  for (const activeView of ['sequencer', 'settings', 'sequencer', 'song']) {
    AppMidiEvents.prototype._pushUiSelectionToNative.call(
      Object.assign(view, { activeView }) as unknown as PelmatraApp,
    );
  }
  expect(steps).toEqual([3, -1, 3, -1]);
});
