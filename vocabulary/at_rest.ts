import type { CtrlKindRow } from './controls';

/**
 * What a MIDI message leaves behind on an instrument until another one takes it back: a key that is down, a bent pitch,
 * pressure, a pedal. Whoever sends the first owes the second.
 */
export interface Raised {
  /** Names it within its device. */
  readonly what: string;
  /** Whether the message raises it, or brings it back to rest. */
  readonly up: boolean;
  /** The messages that bring it to rest. */
  readonly rest: readonly (readonly number[])[];
  /** Of a key the note that has it down: several may want the same one, each until its own end. */
  readonly note?: number;
}

/** Sustain, glide, sostenuto and soft: a foot is on them or not. */
const PEDALS: readonly number[] = [64, 65, 66, 67];

/** Null for all that stays as it is set. */
export function raisedBy([status, first, second]: readonly number[]): Raised | null {
  const channel = status & 0x0f;
  switch (status >> 4) {
    case 0x8:
    case 0x9: {
      const up = status >> 4 === 0x9 && second > 0;
      return { what: `${channel} key ${first}`, up, rest: [[0x80 | channel, first, 64]] };
    }
    case 0xa:
      return { what: `${channel} pressure ${first}`, up: second > 0, rest: [[status, first, 0]] };
    case 0xb:
      if (!PEDALS.includes(first)) return null;
      return { what: `${channel} pedal ${first}`, up: second > 0, rest: [[status, first, 0]] };
    case 0xd:
      return { what: `${channel} pressure`, up: first > 0, rest: [[status, 0]] };
    case 0xe:
      return { what: `${channel} bend`, up: first !== 0 || second !== 64, rest: [[status, 0, 64]] };
  }
  return null;
}

/** The wheel, expression and pedals: shares of their scale at which instruments put them when they reset. */
const RESETS: Readonly<Record<number, number>> = { 1: 0, 11: 1, 64: 0, 65: 0, 66: 0, 67: 0 };

/** Where a controller rests that no knob holds; null for those like volume, which stay where they were set. */
export function ctrlAtRest({ name, wireMax }: CtrlKindRow, address: number): number | null {
  if (name === 'pb') return (wireMax + 1) / 2;
  const share = name === 'cc' || name === 'cchr' ? RESETS[address] : undefined;
  return share === undefined ? null : share * wireMax;
}
