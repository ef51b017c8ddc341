// A development aid: while the page's flag is up, everything read from the store refuses to be written, at the write
// and by name. Children are wrapped when first read, so the cost follows what the screen touches.

interface GuardFlags {
  PELMATRA_SNAPSHOT_GUARD?: unknown;
  PELMATRA_SNAPSHOT_GUARD_LOG?: unknown;
}
const page = globalThis as GuardFlags;

const wrappers = new WeakMap<object, object>();
const raws = new WeakMap<object, object>();
const paths = new WeakMap<object, string>();

export function snapshotGuardOn(): boolean {
  return page.PELMATRA_SNAPSHOT_GUARD === true;
}

export function raiseSnapshotGuard(): void {
  page.PELMATRA_SNAPSHOT_GUARD = true;
}

function memberPath(target: object, key: PropertyKey, inBrackets: boolean): string {
  const name = String(key);
  return `${paths.get(target)}${inBrackets ? `[${name}]` : `.${name}`}`;
}

function refuse(verb: string, target: object, key: PropertyKey): never {
  const path = memberPath(target, key, Array.isArray(target) && /^\d+$/.test(String(key)));
  const message = `snapshot write guard: ${verb} ${path} — snapshot data is the store's: send the edit as an op`;
  // Logged as well, for callers that swallow the error.
  if (Array.isArray(page.PELMATRA_SNAPSHOT_GUARD_LOG)) page.PELMATRA_SNAPSHOT_GUARD_LOG.push(message);
  throw new TypeError(message);
}

const readOnly: ProxyHandler<object> = {
  get(target, key) {
    const value: unknown = Reflect.get(target, key);
    // The language forbids to hide a frozen member behind a wrapper, and nobody can write into it anyway.
    if (typeof value !== 'object' || value === null || Object.isFrozen(target)) return value;
    return snapshotGuard(memberPath(target, key, Array.isArray(target)), value);
  },
  set: (target, key) => refuse('write to', target, key),
  deleteProperty: (target, key) => refuse('delete of', target, key),
  defineProperty: (target, key) => refuse('define of', target, key),
};

/** The read-only face of a value. An object has one, known by the path that reached it first. */
export function snapshotGuard<T>(path: string, value: T): T {
  if (typeof value !== 'object' || value === null || raws.has(value)) return value;
  const known = wrappers.get(value);
  if (known) return known as T;
  const wrapper = new Proxy(value, readOnly);
  wrappers.set(value, wrapper);
  raws.set(wrapper, value);
  paths.set(value, path);
  return wrapper as T;
}

/** The plain value behind a guarded one. */
export function unguarded<T>(value: T): T {
  return typeof value === 'object' && value !== null ? ((raws.get(value) as T | undefined) ?? value) : value;
}
