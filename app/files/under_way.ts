// Works that would end half done with the page, such as an export or an upload. Whoever loads it anew waits for them.

import { busyWith } from '../engine/busy';

const works = new Set<Promise<unknown>>();

export async function underWay<T>(work: Promise<T>): Promise<T> {
  works.add(work);
  busyWith(work);
  try {
    return await work;
  } finally {
    works.delete(work);
  }
}

/** Also with what has begun meanwhile. */
export async function allDone(): Promise<true> {
  while (works.size > 0) await Promise.allSettled(works);
  return true;
}
