/*
 * Runs Contents over a Map in place of the database, so that single stretches can be counted and
 * removed by key. A long file is written, patched, closed and read back, then compared with a
 * plain array that got the same patches. Stretches that claim more bytes than they have are put to
 * isAllThere on their own.
 */
import { expect, test, vi } from 'vitest';
import type { Database } from '../live/database';
import { Contents, isAllThere } from './contents';

test('a long file reads as it was written, with its head written over at the end', async () => {
  const stretches = new Map<string, Blob | Uint8Array>();
  const chunks = { put: (bytes: Blob | Uint8Array, key: unknown[]) => stretches.set(key.join(), bytes) };
  const database = {
    write: async (_: unknown, step: (stores: object) => void) => step({ chunks }),
    read: async (_: unknown, key: unknown[]) => stretches.get(key.join()),
    values: async () => [...stretches.values()],
  };
  vi.stubGlobal('IDBKeyRange', { bound: () => null });
  const contents = new Contents(database as unknown as Database);
  const whole = Uint8Array.from({ length: 19 * 2 ** 20 + 777 }, (_, at) => at % 251);
  const writer = contents.writer();
  for (let at = 0; at < whole.length; at += 99_991) await writer.write(whole.subarray(at, at + 99_991));
  // 84 pieces of 99,991 bytes are the first to reach 2 ** 23, so the second stretch begins at
  // 8,399,244 and not at 8,388,608.
  const [, second] = [...stretches.keys()].map((key) => Number(key.split(',')[1]));
  // Over the seam of two stretches, and where the last one is not stored yet.
  for (const at of [0, second - 3, whole.length - 6]) {
    // At second - 3 the loop in rewrite has to turn twice: three bytes end the first stretch,
    // three begin the next.
    const patch = Uint8Array.of(1, 2, 3, 4, 5, 6);
    whole.set(patch, at);
    await writer.rewrite(at, patch);
  }
  await writer.close();
  const reader = contents.reader(writer.id, writer.size);
  expect(stretches.size).toBe(3);
  expect(Buffer.compare(await reader.read(0, reader.size), whole)).toBe(0);
  expect(await reader.read(second - 1, 3)).toEqual(whole.slice(second - 1, second + 2));
  expect(await reader.read(whole.length - 2, 100)).toEqual(whole.slice(-2));

  // This takes a new reader, since one that has read keeps what it opened.
  stretches.delete([writer.id, second].join());
  await expect(contents.reader(writer.id, writer.size).read(0, 1)).rejects.toThrow('missing');
});

/** As a power cut leaves it: the browser still goes by the old length. */
class CutShort extends Blob {
  override get size(): number {
    return super.size + 9;
  }
}

test('a stretch that ends too soon is not all there', async () => {
  // An empty Blob passes unasked; the empty CutShort claims 9 bytes, and its slice from 8 on
  // yields none.
  const there = [new Blob(['all']), new Blob(), new CutShort(['half']), new CutShort()].map(isAllThere);
  expect(await Promise.all(there)).toEqual([true, true, false, false]);
});
