/*
 * Pins the id and frame codecs to literal numbers, so a changed wire layout fails here even while
 * encoder and decoder still agree with each other. Ids are tried alone as well as inside the
 * playhead and MIDI frames, which carry only their numbers. The tests share no state.
 */
import { expect, test } from 'vitest';
import { CTRL_KINDS, CTRL_PARAM_BASES, ctrlKind, ctrlKindWhere } from './controls';
import {
  MIDI_UI_STRIDE,
  midiUiNumbers,
  midiUiRecord,
  PLAYHEAD_TRAIL,
  type PlayheadTrail,
  playheadFrame,
  playheadTrail,
  STATS_FIELDS,
  STATS_KINDS,
} from './frames';
import { type IdKind, idFromWire, idKindOf, idToWire } from './ids';

// The pattern takes one to ten digits without a leading zero, so 4294967296 passes it and falls
// only to the maximum, while the eleven-digit number fails the pattern itself.
test.each<[unknown, IdKind | null]>([
  ['pad1', 'pad'],
  ['pad4294967295', 'pad'],
  ['note5', 'note'],
  ['pad0', null],
  ['pad01', null],
  ['pad4294967296', null],
  ['pad12345678901', null],
  ['Pad1', null],
  ['pads1', null],
  ['pad', null],
  ['pad 1', null],
  ['pad1\n', null],
  ['', null],
  [7, null],
])('%j is an id of kind %s', (id, kind) => {
  expect(idKindOf(id)).toBe(kind);
});

// Numbers are rounded before the range check: 0.5 becomes 1 and names an item, 0.49 becomes 0 and
// names none. A note is refused whatever its number, since no frame carries that kind.
test.each<[IdKind, unknown, string | null]>([
  ['pad', 3, 'pad3'],
  ['pat', 2.5, 'pat3'],
  ['kit', 0.5, 'kit1'],
  ['row', 0.49, null],
  ['pad', 0, null],
  ['pad', -1, null],
  ['pad', undefined, null],
  ['pad', '3', null],
  ['note', 5, null],
])('%s number %s of a frame is %s', (kind, n, id) => {
  expect(idFromWire(kind, n)).toBe(id);
});

test('a control kind outside the table is refused', () => {
  expect(ctrlKind().name).toBe('cc');
  expect(() => ctrlKind('CC')).toThrow('no MIDI control kind has name "CC"');
  expect(() => ctrlKind(null)).toThrow('no MIDI control kind has name null');
  expect(() => ctrlKindWhere('code', 5)).toThrow('no MIDI control kind has code 5');
  const bandEnds = CTRL_KINDS.map(({ name, maxAddress }) => CTRL_PARAM_BASES[name] + maxAddress);
  expect(bandEnds).toEqual([16511, 20511, 49151, 65535, 65536]);
});

test('a playhead frame carries its tracks first and the transport in its last numbers', () => {
  const trail: PlayheadTrail = {
    pattern: 'pat3',
    deck: 1,
    songRow: null,
    playing: 1,
    pending: null,
    repeat: -1,
    posCenti: -1,
    posMs: -1,
    locate: -1,
    pointer: 'row9',
    pendingPattern: null,
    gen: 12,
    fence: 4,
  };
  const frame = playheadFrame(
    [
      ['pad7', 0],
      ['pad2', 15],
    ],
    trail,
  );
  // Two pairs take four places and the trail thirteen, so decoding starts at 17 - 13 = 4. Null ids
  // travel as 0.
  expect(frame).toEqual([7, 0, 2, 15, 3, 1, 0, 1, 0, -1, -1, -1, -1, 9, 0, 12, 4]);
  expect(playheadTrail(frame)).toEqual(trail);
  // Counting back from the end lets a bare trail decode too, from place 0.
  expect(playheadTrail(frame.slice(-PLAYHEAD_TRAIL))).toEqual(trail);
});

test('MIDI records come back as they were sent, and an unknown tag is skipped', () => {
  // The widest record has six fields, so the stride is 7 and records start at 0, 7 and 14. The 10
  // at place 21 is one past the last tag.
  const frame = [
    ...midiUiNumbers('learnResult', { pad: null, paramId: 102, kind: 2, address: 203, min: 0, max: 1 }),
    ...midiUiNumbers('extBeat', {}),
    ...midiUiNumbers('kitFxReflect', { kitId: 'kit4', paramId: 106, value: 0.25 }),
    10,
  ];
  expect(MIDI_UI_STRIDE).toBe(7);
  expect(frame.slice(0, 8)).toEqual([1, 0, 102, 2, 203, 0, 1, 8]);
  expect([0, 7, 14, 21].map((at) => midiUiRecord(frame, at))).toEqual([
    { name: 'learnResult', fields: { pad: null, paramId: 102, kind: 2, address: 203, min: 0, max: 1 } },
    { name: 'extBeat', fields: {} },
    { name: 'kitFxReflect', fields: { kitId: 'kit4', paramId: 106, value: 0.25 } },
    null,
  ]);
  expect(midiUiRecord([-1], 0)).toBeNull();
  // Rounding a missing number gives NaN, which finds no row.
  expect(midiUiRecord([], 0)).toBeNull();
});

test('one number of the statistics frame is a track', () => {
  expect(STATS_KINDS[STATS_FIELDS.indexOf('lastDryPad')]).toBe('pad');
  expect(STATS_KINDS.filter((kind) => kind !== '')).toHaveLength(1);
  expect(idToWire('pad7')).toBe(7);
});
