/** Where each of a kit's effect values lies in the flat array that its chain plays from, and how far it may go. */
import { ENUM_PARAM_TABLES, GLOBAL_PARAM_IDS, type KitFxParamName, ownValue } from '../../../vocabulary/index';

/** `masterGain` is stored but has no control, hence no number on the wire. */
export type KitFxKey = KitFxParamName | 'masterGain';

/** Choices stand there by their wire number, switches as 1 and 0, a track by the number in its id (0 = none). */
export const KIT_FX_KEYS: readonly KitFxKey[] = [...(Object.keys(GLOBAL_PARAM_IDS) as KitFxParamName[]), 'masterGain'];

export const FX = Object.fromEntries(KIT_FX_KEYS.map((key, place) => [key, place])) as Readonly<
  Record<KitFxKey, number>
>;

type Range = readonly [min: number, max: number];

/** Bands and second slots share a name here. What is not listed is a share or a switch. */
const RANGES: Readonly<Record<string, Range>> = {
  outputGain: [0, 1.5],
  masterGain: [0, 4],
  reverbPre: [0, 0.2],
  reverbSize: [0.25, 2],
  reverbDecay: [0.1, 60],
  reverbLowCut: [20, 1000],
  reverbWidth: [0, 2],
  delayTime: [0.01, 2],
  eqFreq: [20, 20000],
  eqQ: [0.1, 10],
  eqGain: [-12, 12],
  compThreshold: [-60, 0],
  compKnee: [0, 40],
  compRatio: [1, 20],
  compAttack: [0.0001, 1],
  compRelease: [0.01, 2],
  compGain: [0, 4],
  dyneqAttack: [0.0005, 0.2],
  dyneqRelease: [0.01, 1],
  dyneqFreq: [20, 20000],
  dyneqQ: [0.1, 10],
  dyneqThresh: [-60, 0],
  dyneqRange: [0, 18],
  mbXlo: [40, 1000],
  mbXhi: [500, 18000],
  mbAttack: [0.0005, 0.2],
  mbRelease: [0.01, 1],
  mbThresh: [-60, 0],
  mbRatio: [1, 20],
  mbUp: [1, 20],
  mbMakeup: [0, 4],
  masterWidth: [0, 2],
  bassMono: [0, 400],
  limiterInGain: [1, 4],
  limiterCeiling: [-2, 0],
  limiterRelease: [0.001, 0.5],
  limiterLookahead: [0, 0.005],
};

/** By place: a choice goes up to its highest number, a track's number is free. */
export const FX_RANGES: readonly Range[] = KIT_FX_KEYS.map((key) => {
  const choices = ownValue(ENUM_PARAM_TABLES, key) as Readonly<Record<string, number>> | undefined;
  if (choices) return [0, Math.max(...Object.values(choices))];
  if (key.endsWith('SidechainPad')) return [0, Number.MAX_SAFE_INTEGER];
  return ownValue(RANGES, key.replace(/2?B[123]|\d/, '')) ?? [0, 1];
});

/** The keys of the second insert slot are those of the first with a 2 behind their family's name. */
export function twinOf(key: KitFxKey, slot: number): KitFxKey {
  return slot === 0 ? key : (key.replace(/^(insert|comp|dyneq|mb)/, '$12') as KitFxKey);
}
