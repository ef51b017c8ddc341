/*
 * Exercises both directions of the preference record. Single stored values go through
 * `takenPreferences` to show what its checks take, cut down or refuse, and then a full set of
 * defaults goes out through `preferencesRecord`, through JSON and back. A refused value shows up
 * as a missing field, so the caller's default stands.
 */
import { expect, test } from 'vitest';
import { PreferenceFields } from '../shell/fields';
import { preferencesRecord, takenPreferences } from './preferences';

test('stored preferences are taken one by one, each only when it is sound', () => {
  // Key, stored value, what is taken; undefined leaves the default.
  const cases: [key: string, stored: unknown, taken: unknown, field?: string][] = [
    ['metronomeLevel', 1, 1],
    ['metronomeLevel', 1.5, undefined],
    ['audioBufMult', 12.7, 12],
    ['audioBufMult', 65, undefined],
    ['audioSrHint', Number.POSITIVE_INFINITY, undefined],
    ['lfoQuality', 3.9, 3],
    ['lfoQuality', 4, undefined],
    ['shortEdgeMargin', 50, 50],
    ['shortEdgeMargin', 51, undefined],
    ['kbSize', 'huge', undefined],
    ['backgroundBehaviour', 'keep', 'keep'],
    ['audioPerfMode', 'toString', undefined],
    ['audioDeviceKey', '', ''],
    ['kbHold', 1, undefined],
    ['autoRecordMode', 'overdub', 'overdub', '_autoRecordMode'],
    ['midiCompByRoute', { a: 12, b: -1, c: 'x' }, { a: 12 }, '_midiCompByRoute'],
    ['bleRemembered', ['Keys', 'Keys', '', 5, 'Pads'], ['Keys', 'Pads']],
    ['randomizeSoundMode', { drum: 'vary', mono: 3 }, { drum: 'vary' }],
    ['randomizeSteps', { drum: { a: 1 }, mono: [1], poly: null }, { drum: { a: 1 } }],
    ['randomizeNew', [{ a: 1 }], undefined],
    ['midiRig', { unknown: true }, { unknown: true }],
    ['midiRig', [], undefined],
    [
      'fileFolders',
      {
        sample: { location: 'app', folder: 'a/b', scroll: 0 },
        voice: { location: 'app', folder: '', scroll: 40, more: 1 },
        kit: { location: 'app', folder: 7 },
        photo: { location: 'app', folder: '' },
      },
      { voice: { location: 'app', folder: '', scroll: 40 }, sample: { location: 'app', folder: 'a/b' } },
    ],
    ['metronomeBeatsPerBar', 4, undefined],
  ];
  // The fourth entry is needed only where the field carries a leading underscore that its key in
  // the record lacks.
  for (const [key, stored, taken, field = key] of cases) {
    // `toEqual` ignores the order of keys, so the folders may come back in another order than they
    // are listed above.
    expect(takenPreferences({ [key]: stored }), `${key} ${JSON.stringify(stored)}`).toEqual(
      taken === undefined ? {} : { [field]: taken },
    );
  }
  for (const damaged of [null, [1], 'text']) expect(takenPreferences(damaged)).toEqual({});
});

test('every preference survives being stored, and nothing but preferences is', () => {
  const fields = { ...new PreferenceFields(), playing: true };
  // JSON drops undefined values, so the count of 38 also proves that no preference defaults to
  // undefined.
  const record = JSON.parse(JSON.stringify(preferencesRecord(fields)));
  expect(Object.keys(record)).toHaveLength(38);
  expect(record).not.toHaveProperty('playing');
  // The default `midiRig` is written, but its check takes only a record, so it does not come back.
  const { midiRig: _, ...stored } = new PreferenceFields();
  expect(takenPreferences(record)).toEqual(stored);
});
