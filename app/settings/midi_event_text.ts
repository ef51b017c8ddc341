// The last MIDI message in words.

import { midiNoteName } from '../ui/tables/midi_names';

/** By the kind of message; system messages carry no channel and have no row. */
const KINDS: Readonly<Record<number, (data1: number, data2: number) => string>> = {
  8: (note) => `Note Off ${note} ${midiNoteName(note)}`,
  9: (note, velocity) => `Note On ${note} ${midiNoteName(note)} vel ${velocity || '0 (= Note Off)'}`,
  10: (note, pressure) => `Aftertouch ${note} ${midiNoteName(note)} ${pressure}`,
  11: (controller, value) => `CC ${controller} = ${value}`,
  12: (program) => `Program ${program}`,
  13: (pressure) => `Ch aftertouch ${pressure}`,
  14: (fine, coarse) => `Pitch bend ${coarse * 128 + fine - 8192}`,
};

/** `word` holds status, data 1 and data 2 in a byte each. */
export function midiInEventText(word: number, _deviceId: number, count: number, deviceName: string): string {
  if (count === 0) return 'none yet';
  const [status, data1, data2] = [16, 8, 0].map((shift) => (word >> shift) & 0xff);
  const text = KINDS[status >> 4];
  const event = text
    ? `ch ${(status & 15) + 1} ${text(data1, data2)}`
    : `0x${status.toString(16).toUpperCase()} ${data1} ${data2}`;
  return deviceName ? `${event} · ${deviceName}` : event;
}
