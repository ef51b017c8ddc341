// Words for MIDI controls, notes and patterns.

import { CTRL_KINDS, type CtrlKind, ctrlKind } from '../../../vocabulary';
import { ctrlAddressText } from '../ctrl_address';
import { checkCovers } from './coverage';

export const CTRL_KIND_LABELS: Readonly<Record<CtrlKind, string>> = {
  cc: 'CC',
  cchr: 'CCHR',
  nrpn: 'NRPN',
  rpn: 'RPN',
  pb: 'PB',
};
checkCovers(
  'CTRL_KIND_LABELS does not cover the engine vocabulary',
  Object.keys(CTRL_KIND_LABELS),
  CTRL_KINDS.map(({ name }) => name),
);

/** The device setting under which each track has a device of its own. */
export const MIDI_PER_TRACK = '@perTrack';

export const NOTE_NAMES = ['C', 'C#', 'D', 'D#', 'E', 'F', 'F#', 'G', 'G#', 'A', 'A#', 'B'] as const;

/** 60 is "C4". */
export function midiNoteName(num: number): string {
  return `${NOTE_NAMES[num % 12]}${Math.floor(num / 12) - 1}`;
}

export function formatCtrlAddress(kind: string | undefined, addr: number): string {
  return ctrlAddressText(ctrlKind(kind), addr);
}

export function ctrlLabel(kind: string | undefined, addr: number): string {
  const { name } = ctrlKind(kind);
  return name === 'pb' ? 'Pitch bend' : `${CTRL_KIND_LABELS[name]} ${formatCtrlAddress(name, addr)}`;
}

/** What a Program Change must carry to select the pattern at place `i`: bank and program. */
export function midiPatternAddress(i: number): string {
  const place = Math.max(0, Math.trunc(i));
  return `${Math.floor(place / 128)}:${place % 128}`;
}

export function extClockText(bpm: number, locked: boolean): string {
  return bpm > 0 ? `${Math.round(bpm)} BPM, ${locked ? 'locked' : 'freewheeling'}` : 'none';
}
