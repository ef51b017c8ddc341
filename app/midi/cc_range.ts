// What a mapped controller sweeps on a knob.

import { ccPositionStep } from '../ui/detents';

export interface MappedKnob {
  /** The model's own range, for a knob whose top follows a display mode: a mapping means the same under every mode. */
  readonly ccRange?: readonly [min: number, max: number];
  readonly values?: readonly (number | string)[];
}

/** Evenly stepped entries are picked by position: controller value n lands on entry n, and past the last on the last. */
export function ccMapRange(min: number, max: number, { ccRange, values }: MappedKnob = {}): readonly [number, number] {
  if (ccRange) return ccRange;
  const step = ccPositionStep(values);
  if (step === null) return [min, max];
  const first = typeof values?.[0] === 'number' ? values[0] : 0;
  return [first, first + 127 * step];
}
