/** Where each of a kit's effect values lies in the flat array that its chain plays from. */
import { GLOBAL_PARAM_IDS, type KitFxParamName } from '../../../vocabulary/index';

/** `masterGain` is stored but has no control, hence no number on the wire. */
export type KitFxKey = KitFxParamName | 'masterGain';

/** Choices stand there by their wire number, switches as 1 and 0, a track by the number in its id (0 = none). */
export const KIT_FX_KEYS: readonly KitFxKey[] = [...(Object.keys(GLOBAL_PARAM_IDS) as KitFxParamName[]), 'masterGain'];

export const FX = Object.fromEntries(KIT_FX_KEYS.map((key, place) => [key, place])) as Readonly<
  Record<KitFxKey, number>
>;

/** The keys of the second insert slot are those of the first with a 2 behind their family's name. */
export function twinOf(key: KitFxKey, slot: number): KitFxKey {
  return slot === 0 ? key : (key.replace(/^(insert|comp|dyneq|mb)/, '$12') as KitFxKey);
}
