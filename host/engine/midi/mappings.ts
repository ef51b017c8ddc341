/** What a mapped controller makes of its travel: a value of the parameter that it drives. */
import {
  type CcMapEntry,
  clampTo,
  ctrlCurveOf,
  ctrlCurveShape,
  ctrlKind,
  GLOBAL_PARAM_IDS,
  MOD_CC_FIELDS,
  MOD_FIELDS,
  type ModField,
  ownValue,
  PARAM_IDS,
  type ParamMap,
  SYNC_DIVISIONS,
} from '../../../vocabulary';
import { fittedFx, fxPlaceOfId } from '../../sound/program';
import { fitted, slotOf } from '../../sound/slots';
import { linkOf } from '../store/targets';
import { onNote } from '../store/voice_params';
import type { Control } from './control_reader';

export const isMappedTo = (entry: CcMapEntry, { kind, address }: Control): boolean =>
  (entry.kind ?? 'cc') === kind && (kind === 'pb' || entry.cc === address);

/** On the range that the mapping sweeps. */
export function sweptValue(entry: CcMapEntry, value: number): number {
  const { min, max, bend, inMin = 0, inMax = 1 } = entry;
  const travel = clampTo(value / ctrlKind(entry.kind).wireMax, 0, 1);
  const [from, to] = inMin < inMax ? [inMin, inMax] : [0, 1];
  const place = clampTo((travel - from) / (to - from), 0, 1);
  const shaped = ctrlCurveShape(ctrlCurveOf({ curve: entry.inCurve }), place, from, to);
  if (bend && entry.kind === 'pb') return (min + max) / 2 + (2 * shaped - 1) * bend;
  return min + shaped * (max - min);
}

/** What a key of a track's map drives, with its number on the wire. */
export type Driven =
  | { readonly kind: 'param'; readonly id: number }
  | { readonly kind: 'mod'; readonly isEnv: boolean; readonly mod: number; readonly field: number };

export function drivenBy(key: string): Driven | null {
  const link = linkOf(key);
  if (link) {
    const field = MOD_CC_FIELDS.indexOf(link.field as ModField);
    return field < 0 ? null : { kind: 'mod', isEnv: link.kind === 'env', mod: link.id, field };
  }
  const id = ownValue(PARAM_IDS, key);
  return id === undefined ? null : { kind: 'param', id };
}

/** A voice parameter as it can be played: past the last entry of a list the last one holds, a fixed pitch is a note. */
export function heldParam(params: ParamMap, key: string, value: number, tuning: number): number {
  const slot = slotOf(key);
  const held = slot < 0 ? value : fitted(slot, value);
  const pitched = /^(filter2?)Freq$/.exec(key);
  return pitched && params[`${pitched[1]}FreqNote`] ? onNote(held, tuning) : held;
}

/** A modulator's field in the units of its knob. */
export function heldField(field: number, value: number): number {
  const name = MOD_CC_FIELDS[field];
  if (name === 'syncDiv') return clampTo(Math.round(value), 0, SYNC_DIVISIONS.length - 1);
  const row = MOD_FIELDS.find((one) => one.name === name);
  return row ? clampTo(value, row.min, row.max) : value;
}

export function heldKitFx(key: string, value: number): { readonly id: number; readonly value: number } | null {
  const id = ownValue(GLOBAL_PARAM_IDS, key);
  const place = id === undefined ? -1 : fxPlaceOfId(id);
  return id === undefined || place < 0 ? null : { id, value: fittedFx(place, value) };
}

/**
 * Pick-up: a controller that disagrees with its parameter does nothing until it passes it. Then it leads, until somebody
 * else moves the parameter.
 */
export class PickUp {
  private readonly hands = new Map<string, { at: number; leads: boolean; given: number; time: number }>();

  /** Whether `value` applies, with the parameter standing at `setting`. `reach` is what counts as meeting it. */
  takes(control: string, value: number, setting: number, reach: number, now: number): boolean {
    const hand = this.hands.get(control);
    // What it has just set may not stand in the project yet.
    const kept = hand?.leads && (now - hand.time < SETTLED || Math.abs(setting - hand.given) <= reach);
    const passed = hand !== undefined && (hand.at - setting) * (value - setting) <= 0;
    const leads = kept || passed || Math.abs(value - setting) <= reach;
    this.hands.set(control, { at: value, leads, given: leads ? value : (hand?.given ?? value), time: now });
    return leads;
  }
}

/** In ms: a controller's values are written down in batches. */
const SETTLED = 400;
