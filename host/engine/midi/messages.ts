/** Messages for outside instruments, as bytes. Channels count from 1. */
import {
  type CcControl,
  type CtrlKind,
  clampTo,
  ctrlKind,
  ctrlOfParam,
  ctrlOutputAddress,
  type PadMidi,
} from '../../../vocabulary';

export type Bytes = readonly number[];

const status = (kind: number, channel: number): number => kind | (channel - 1);

export const noteOn = (channel: number, note: number, velocity: number): Bytes => [
  status(0x90, channel),
  note,
  clampTo(Math.round(velocity * 127), 1, 127),
];
export const noteOff = (channel: number, note: number): Bytes => [status(0x80, channel), note, 64];
export const controller = (channel: number, number: number, value: number): Bytes => [
  status(0xb0, channel),
  number,
  value,
];

export const CLOCK: Bytes = [0xf8];
export const START: Bytes = [0xfa];
export const STOP: Bytes = [0xfc];

/** Cuts what sounds, then lets every key go. */
export const silence = (channel: number): readonly Bytes[] => [
  controller(channel, 120, 0),
  controller(channel, 123, 0),
];

export const GLIDE = 65;

/** What is out of the kind's space goes out at its edge. */
export function controlMessages(channel: number, kind: CtrlKind, address: number, value: number): readonly Bytes[] {
  const to = ctrlOutputAddress(kind, address);
  const held = clampTo(Math.round(value), 0, ctrlKind(kind).wireMax);
  const [high, low] = [held >> 7, held & 127];
  const send = (...pairs: readonly (readonly [number: number, value: number])[]) =>
    pairs.map(([number, one]) => controller(channel, number, one));
  switch (kind) {
    case 'cc':
      return send([to, held]);
    case 'cchr':
      return send([to, high], [to + 32, low]);
    case 'nrpn':
      return send([99, to >> 7], [98, to & 127], [6, high], [38, low]);
    case 'rpn':
      return send([101, to >> 7], [100, to & 127], [6, high], [38, low]);
    case 'pb':
      return [[status(0xe0, channel), low, high]];
  }
}

/** One that lanes or modulators move, by its number among the parameters. */
export function movedControl(channel: number, control: number, value: number): readonly Bytes[] {
  const moved = ctrlOfParam(control);
  return moved ? controlMessages(channel, moved.kind.name, moved.address, value) : [];
}

const isByte = (value: unknown): value is number => typeof value === 'number' && value >= 0 && value <= 127;

/** An instrument takes its time to change its program, in ms. */
export const PATCH_AHEAD = 20;

/** Bank and program together, then every knob. A byte that is not set is not sent. */
export function patchMessages(
  channel: number,
  midi: PadMidi,
  knobs: readonly CcControl[],
): readonly (readonly Bytes[])[] {
  const program = [
    ...(isByte(midi.bankMsb) ? [controller(channel, 0, midi.bankMsb)] : []),
    ...(isByte(midi.bankLsb) ? [controller(channel, 32, midi.bankLsb)] : []),
    ...(isByte(midi.program) ? [[status(0xc0, channel), midi.program]] : []),
  ];
  return [
    ...(program.length > 0 ? [program] : []),
    ...knobs.map(({ kind, ccNum, value }) => controlMessages(channel, ctrlKind(kind).name, ccNum, value)),
  ];
}
