// When a step's own value counts as another one than its track's.

/** Files and engines write switches as 1 or true and numbers as texts. */
function asPlayed(value: unknown): unknown {
  if (!value) return 0;
  if (typeof value === 'boolean') return 1;
  return typeof value === 'string' && value.trim() !== '' && Number.isFinite(Number(value)) ? Number(value) : value;
}

export function sameValue(one: unknown, other: unknown): boolean {
  const [a, b] = [asPlayed(one), asPlayed(other)];
  return typeof a === 'number' && typeof b === 'number' ? Math.abs(a - b) < 1e-6 : a === b;
}
