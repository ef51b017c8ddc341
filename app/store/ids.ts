// Items are held by id and found by place at the moment of use. Gone is an answer; a place where an id belongs, or
// another kind's id, is a programming fault.

import { type IdKind, type IdOf, idKindOf } from '../../vocabulary';

export interface Identified {
  readonly id?: string | null;
}
export type IdList = readonly (Identified | null | undefined)[];

/** Raised for an id that the view holds, has tested, and still cannot find. Nothing catches it. */
export class StaleIdError extends Error {
  constructor(kind: IdKind, id: unknown) {
    super(`stale held ${kind} id ${JSON.stringify(id)}: the view has no such item`);
    this.name = 'StaleIdError';
  }
}

/** No id at all: the one value that stands for "none" beside null. */
export function isNoId(id: unknown): id is null | undefined | '' {
  return id === null || id === undefined || id === '';
}

export function checkIdKind<K extends IdKind>(kind: K, id: unknown): asserts id is IdOf<K> {
  if (idKindOf(id) !== kind) throw new TypeError(`resolveId: not a ${kind} id: ${JSON.stringify(id)}`);
}

/** Where the first item with this id sits; null when none has it. */
export function placeOf(id: string, list: IdList): number | null {
  const at = list.findIndex((item) => item?.id === id);
  return at < 0 ? null : at;
}

export function ownerListError(kind: string): TypeError {
  return new TypeError(`resolveId: a ${kind} id is found in its owner's list`);
}
