/*
 * Checks which live device a saved MIDI choice binds to, across both forms of id, and that doubt
 * binds none.
 */
import { expect, test } from 'vitest';
import { boundMidiDevice } from './devices';

const synth = { stableId: 'midi:Acme  Synth One MIDI 1', manufacturer: 'ACME', inputs: 1, outputs: 1 };
const twin = { stableId: 'midi:Synth One copy', inputs: 0, outputs: 1 };
/**
 * The serial differs from the saved 77 on purpose: it takes no part in the match.
 */
const usb = { stableId: 'usb:Acme|Synth One|0001', manufacturer: 'Acme', inputs: 1, outputs: 1 };

test.each([
  ['the exact id', synth.stableId, [twin, synth], synth],
  ['maker, product and serial', 'usb:acme|synth one|77', [synth], synth],
  ['product and serial', 'usb:Synth One|77', [synth], synth],
  ['another maker', 'usb:Other|Synth One|77', [synth], null],
  ['two candidates', 'usb:Synth One', [synth, twin], null],
  ['a name from a browser', synth.stableId, [usb], usb],
  ['an empty product', 'usb:', [synth], null],
  ['another id of the same form', 'midi:Synth', [synth], null],
  ['none', '', [synth], null],
])('a saved choice binds by %s', (_how, saved, devices, bound) => {
  expect(boundMidiDevice(devices, saved, true)).toBe(bound);
});

test('a device without the needed port is no candidate', () => {
  expect(boundMidiDevice([twin], twin.stableId, false)).toBeNull();
  // The same choice is ambiguous when outputs are needed; here the twin drops out for having no
  // input, which leaves one candidate.
  expect(boundMidiDevice([synth, twin], 'usb:Synth One', false)).toBe(synth);
});
