// The newest document on its way to the audio thread: only what moved travels, and all else stays the same object there, so
// that whatever was made from it is still good.

/** A value as a whole, or the parts of it that changed; `gone` names those that it no longer has. */
export type Change =
  | { readonly whole: unknown }
  | { readonly parts: readonly (readonly [key: string, change: Change])[]; readonly gone: readonly string[] };

type Branch = { readonly [key: string]: unknown };

const isBranch = (value: unknown): value is Branch => typeof value === 'object' && value !== null;

/** Null when both are the same. Lists of another length travel whole. */
export function changeBetween(before: unknown, after: unknown): Change | null {
  if (Object.is(before, after)) return null;
  if (!isBranch(before) || !isBranch(after) || Array.isArray(before) !== Array.isArray(after)) return { whole: after };
  if (Array.isArray(before) && before.length !== (after as unknown as unknown[]).length) return { whole: after };
  const parts: [string, Change][] = [];
  for (const key of Object.keys(after)) {
    const change = Object.hasOwn(before, key) ? changeBetween(before[key], after[key]) : { whole: after[key] };
    if (change) parts.push([key, change]);
  }
  const gone = Object.keys(before).filter((key) => !Object.hasOwn(after, key));
  return { parts, gone };
}

export function changed(before: unknown, change: Change): unknown {
  if ('whole' in change) return change.whole;
  const parts = new Map(change.parts);
  const value = (key: string, old: unknown) => {
    const part = parts.get(key);
    return part ? changed(old, part) : old;
  };
  if (Array.isArray(before)) return before.map((old, at) => value(String(at), old));
  const kept = Object.entries(before as Branch).filter(([key]) => !change.gone.includes(key));
  const fresh = change.parts.filter(([key]) => !Object.hasOwn(before as Branch, key));
  // A name such as "__proto__" is data here: entries make it a key like any other.
  return Object.fromEntries([
    ...kept.map(([key, old]) => [key, value(key, old)]),
    ...fresh.map(([key, part]) => [key, changed(undefined, part)]),
  ]);
}
