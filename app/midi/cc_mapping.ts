// A controller mapping as the store keeps it and as the value dialog edits it. The store holds only what differs from a
// plain controller over its whole travel.

import { type CcMapEntry, CTRL_CURVE_IDS, clampTo, ctrlCurveOf, ctrlKind } from '../../vocabulary';
import type { CcMapping } from '../ui';

export function mappingShown(entry: CcMapEntry | null | undefined): CcMapping | null {
  if (!entry) return null;
  const { cc, kind, bend, inMin, inMax, inCurve } = entry;
  const percent = (share: unknown, whole: number) => (typeof share === 'number' ? share * 100 : whole);
  return {
    kind: ctrlKind(kind).name,
    address: cc,
    bend: typeof bend === 'number' && bend > 0 ? bend : 'full',
    inMin: percent(inMin, 0),
    inMax: percent(inMax, 100),
    inCurve: ctrlCurveOf({ curve: inCurve }),
  };
}

/** What does not parse, or leaves no travel, means the whole travel. */
export function mappingStored(form: CcMapping, min: number, max: number): CcMapEntry {
  const percent = (typed: number | string, whole: number) => {
    const number = Number.parseFloat(String(typed));
    return Number.isNaN(number) ? whole : clampTo(Math.round(number), 0, 100);
  };
  const from = percent(form.inMin, 0);
  const to = percent(form.inMax, 100);
  const isWindow = from < to && (from > 0 || to < 100);
  const inCurve = ctrlCurveOf({ curve: form.inCurve });
  return {
    cc: form.address,
    min,
    max,
    ...(form.kind && form.kind !== 'cc' && { kind: form.kind }),
    ...(form.kind === 'pb' && typeof form.bend === 'number' && form.bend > 0 && { bend: form.bend }),
    ...(isWindow && { inMin: from / 100, inMax: to / 100 }),
    ...(inCurve !== CTRL_CURVE_IDS[0] && { inCurve }),
  };
}
