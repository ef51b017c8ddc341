// What a roll is asked with: settings remembered from the last one, and a seed of its own.

import type { RandomSettings } from '../../vocabulary';

export function randomizeSeed(): number {
  const source = globalThis.crypto;
  return source?.getRandomValues ? source.getRandomValues(new Uint32Array(1))[0] : Math.floor(Math.random() * 2 ** 32);
}

/** The defaults with what was stored in their place, as far as it is of the same type. */
export function randomizeSticky(defaults: RandomSettings, stored: unknown): RandomSettings {
  const known = typeof stored === 'object' && stored !== null ? (stored as RandomSettings) : {};
  const settled = Object.entries(defaults).map(([name, value]) => {
    const remembers = Object.hasOwn(known, name) && typeof known[name] === typeof value;
    return [name, remembers ? known[name] : value];
  });
  return Object.fromEntries(settled);
}
