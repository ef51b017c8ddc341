// Previews of edits that are on their way: what they set, laid over a copy of the store's answer. Only the containers
// on the way to a set value are copied; all else stays shared with the snapshot, which is never written.

import type { TrackId } from '../../vocabulary';
import { unguarded } from './guard';

/** A path's step into a list: the element that carries this id, wherever it sits by now. */
export interface OverlayItem {
  readonly id: string | number;
}
export type OverlaySegment = string | number | OverlayItem;
export type OverlayPath = readonly OverlaySegment[];
/** Without a path the item it would name is gone, and the edit has no preview. */
export type OverlaySet = readonly [path: OverlayPath | null, value: unknown];

export interface Ticket {
  readonly view: string;
  /** The generation that the edit made, once the store has answered. */
  gen?: number;
  /** A finger has painted the edit onto this track's row, which is drawn anew at the answer, whatever that says. */
  readonly painted?: TrackId;
  readonly sets: readonly (readonly [path: OverlayPath, value: unknown])[];
}

/** The value of a set that takes its field back to absent. Known by identity. */
export const OVERLAY_CLEARED: { readonly overlayCleared: true } = Object.freeze({ overlayCleared: true });

export function overlayItem(id: string | number): OverlayItem {
  return { id };
}

export function isOverlayItem(segment: OverlaySegment): segment is OverlayItem {
  return typeof segment === 'object';
}

/** A value as a ticket keeps it: plain data, the elements of a list too. */
export function overlayRaw(value: unknown): unknown {
  const plain = unguarded(value);
  return Array.isArray(plain) ? plain.map((element) => unguarded(element)) : plain;
}

type Container = Record<string | number, unknown>;

function isContainer(value: unknown): value is Container {
  return typeof value === 'object' && value !== null;
}

function copyOf(container: object): Container {
  return (Array.isArray(container) ? container.slice() : { ...container }) as Container;
}

function keyIn(container: Container, segment: OverlaySegment): string | number | null {
  if (!isOverlayItem(segment)) return segment;
  if (!Array.isArray(container)) return null;
  const at = container.findIndex((element) => isContainer(element) && element.id === segment.id);
  return at < 0 ? null : at;
}

function put(container: Container, key: string | number, value: unknown): void {
  if (!Array.isArray(container)) {
    if (value === OVERLAY_CLEARED) delete container[key];
    else container[key] = value;
  } else if (value !== OVERLAY_CLEARED) {
    while (container.length < Number(key)) container.push(null);
    container[Number(key)] = value;
  } else if (Number(key) < container.length) {
    container[Number(key)] = null;
  }
}

function lay(top: Container, owned: Set<object>, path: OverlayPath, value: unknown): void {
  let at = top;
  for (let i = 0; i < path.length - 1; i++) {
    const key = keyIn(at, path[i]);
    if (key === null) return;
    const there = Object.hasOwn(at, key) ? at[key] : undefined;
    if (isContainer(there) && owned.has(there)) {
      at = there;
      continue;
    }
    // Nothing to clear, and no list to find an item in.
    if (!isContainer(there) && (value === OVERLAY_CLEARED || path.slice(i + 1).some(isOverlayItem))) return;
    const mine = copyOf(isContainer(there) ? there : typeof path[i + 1] === 'number' ? [] : {});
    owned.add(mine);
    put(at, key, mine);
    at = mine;
  }
  const key = keyIn(at, path[path.length - 1]);
  if (key !== null) put(at, key, value);
}

/** A copy of a view's data with the tickets laid over it, the later over the earlier. */
export function overlayApply<T extends object>(raw: T, tickets: readonly Ticket[]): T {
  const top = copyOf(raw);
  const owned = new Set<object>([top]);
  for (const ticket of tickets) {
    for (const [path, value] of ticket.sets) lay(top, owned, path, value);
  }
  return top as T;
}
