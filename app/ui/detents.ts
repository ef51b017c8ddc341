// Knobs that move between the entries of a list.

/** Every whole number in the range, null when there is none. */
export function intSteps(min: number, max: number): number[] | null {
  const first = Math.ceil(min);
  const count = Math.floor(max) - first + 1;
  return count > 0 ? Array.from({ length: count }, (_, i) => first + i) : null;
}

/**
 * How far apart the entries of an evenly stepped list lie, texts counting by their place: a mapped controller then picks
 * an entry by position. Null for an uneven list, whose whole range is swept instead.
 */
export function ccPositionStep(values: readonly unknown[] | null | undefined): number | null {
  if (!Array.isArray(values) || values.length === 0) return null;
  if (typeof values[0] !== 'number' || values.length === 1) return 1;
  const step = (values[values.length - 1] - values[0]) / (values.length - 1);
  if (step === 0) return null;
  // Generated lists are written to ten decimals.
  const even = values.every((value, i) => i === 0 || Math.abs(value - values[i - 1] - step) <= Math.abs(step) * 1e-6);
  return even ? step : null;
}

/** Which entry a value selects: itself, the nearest number, or, in a list of texts alone, the entry at that place. */
export function indexForValue(values: readonly (string | number)[], value: unknown): number {
  const same = values.indexOf(value as string | number);
  if (same >= 0) return same;
  if (typeof value !== 'number' || Number.isNaN(value)) return 0;
  let nearest = -1;
  let distance = Number.POSITIVE_INFINITY;
  values.forEach((entry, i) => {
    if (typeof entry !== 'number' || !(Math.abs(entry - value) < distance)) return;
    nearest = i;
    distance = Math.abs(entry - value);
  });
  return nearest >= 0 ? nearest : clampIndex(value, values.length);
}

export function clampIndex(index: unknown, count: number): number {
  const whole = Math.round(Number(index));
  return Math.min(count - 1, Math.max(0, Number.isNaN(whole) ? 0 : whole));
}

/** How far past the middle between two entries the hand must go, in entries: a resting finger never flips a knob. */
const DETENT_H = 0.15;

/** The entry under position 0..1 for a knob that rests on entry `current`. */
export function detentAt(position: number, current: number, count: number): number {
  const at = position * (count - 1);
  if (at > current + 0.5 + DETENT_H) return Math.min(count - 1, Math.round(at - DETENT_H));
  if (at < current - 0.5 - DETENT_H) return Math.max(0, Math.round(at + DETENT_H));
  return current;
}
