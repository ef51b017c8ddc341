// What a sparsely stored sound plays: the value behind every voice parameter, whether it was ever written or not.
// Controls, staging and randomizing all read it here and bring no default of their own.

import { FILTER_TYPE_DEFAULTS, FX_TYPE_DEFAULTS, FX_TYPE_FAMILY, PAD_PARAM_DEFAULTS } from './defaults';
import { ownValue } from './params';
import type { ParamMap, ParamValue } from './records';
import { MOD_TARGETS } from './targets';

export type EffectSlot = 'effect' | 'effect2';
export type FilterSlot = 'filter' | 'filter2';

/** "effect2" begins with "effect" too, so it is asked for first. */
function effectSlotOf(key: string): EffectSlot | null {
  if (key.startsWith('effect2')) return 'effect2';
  return key.startsWith('effect') ? 'effect' : null;
}

/** The starting value that the stored effect type gives this key; none without a stored type. */
function effectTypeValue(params: ParamMap, key: string): number | undefined {
  const slot = effectSlotOf(key);
  if (!slot) return undefined;
  const row = ownValue(FX_TYPE_DEFAULTS, String(ownValue(params, `${slot}Type`)));
  return row && ownValue(row, key.slice(slot.length));
}

/**
 * The value of `key` on the track at place `idx` of its kit, whose stored map is `params`. Undefined for a key that is
 * neither stored nor known, such as `legato`.
 */
export function padParamValue(params: ParamMap | null | undefined, idx: number, key: string): ParamValue | undefined {
  if (params) {
    const stored = ownValue(params, key);
    const played = stored === undefined ? effectTypeValue(params, key) : stored;
    if (played !== undefined) return played;
  }
  const place = PAD_PARAM_DEFAULTS.byIndex[idx];
  return (place && ownValue(place, key)) ?? ownValue(PAD_PARAM_DEFAULTS.base, key);
}

/** What picking an effect type writes, by the slot's suffixes. Within a family the knobs both types have stay put. */
export function effectTypeRow(params: ParamMap, slot: EffectSlot, type: string): Record<string, ParamValue> {
  const row: Record<string, ParamValue> = { ...ownValue(FX_TYPE_DEFAULTS, type) };
  const before = String(ownValue(params, `${slot}Type`));
  const family = ownValue(FX_TYPE_FAMILY, type);
  if (!family || ownValue(FX_TYPE_FAMILY, before) !== family) return row;
  const kept = FX_TYPE_DEFAULTS[before];
  for (const suffix of Object.keys(row)) {
    if (Object.hasOwn(kept, suffix)) row[suffix] = ownValue(params, slot + suffix) ?? kept[suffix];
  }
  return row;
}

/** What picking a filter mode writes, by the filter's suffixes; nothing for "disable". */
export function filterTypeRow(slot: FilterSlot, type: string): Record<string, number> {
  const row = ownValue(FILTER_TYPE_DEFAULTS, type) ?? {};
  const lowest = (key: string) => MOD_TARGETS.find((target) => target.key === key)?.min ?? 0;
  return Object.fromEntries(Object.entries(row).map(([suffix, value]) => [suffix, value ?? lowest(slot + suffix)]));
}

/** The sound a step plays with: its override laid over the track's stored parameters. */
export function resolveStepConfig(
  padBase: ParamMap | null | undefined,
  overlay: ParamMap | null | undefined,
): Record<string, ParamValue> {
  return { ...padBase, ...overlay };
}

interface OverridableStep {
  readonly voiceOverride?: { readonly enabled?: unknown } | null;
}

/** Whether a step sounds different from its track. A disabled override keeps its data and is not heard. */
export function stepOverrideActive(step: OverridableStep | null | undefined): boolean {
  return Boolean(step?.voiceOverride?.enabled);
}
