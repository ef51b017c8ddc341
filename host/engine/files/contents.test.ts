import { expect, test, vi } from 'vitest';
import type { Database } from '../live/database';
import { Contents } from './contents';

test('a long file reads as it was written, with its head written over at the end', async () => {
  const pieces = new Map<string, Uint8Array>();
  const chunks = { put: (bytes: Uint8Array, key: unknown[]) => pieces.set(key.join(), bytes.slice()) };
  const database = {
    write: async (_: unknown, step: (stores: object) => void) => step({ chunks }),
    read: async (_: unknown, key: unknown[]) => pieces.get(key.join())?.slice(),
    readAll: async (_: unknown, [[id, from], [, to]]: [[string, number], [string, number]]) =>
      Array.from({ length: to - from + 1 }, (_, more) => [id, from + more])
        .map((key) => ({ key, value: pieces.get(key.join()) }))
        .filter(({ value }) => value),
  };
  vi.stubGlobal('IDBKeyRange', { bound: (...ends: unknown[]) => ends });
  const contents = new Contents(database as unknown as Database);
  const whole = Uint8Array.from({ length: 11 * 2 ** 20 + 777 }, (_, at) => at % 251);
  const writer = contents.writer();
  for (let at = 0; at < whole.length; at += 99_991) await writer.write(whole.subarray(at, at + 99_991));
  // Over the seams of two pieces, the last one still open.
  for (const at of [0, 2 ** 20 - 3, 11 * 2 ** 20 - 3]) {
    const patch = Uint8Array.of(1, 2, 3, 4, 5, 6);
    whole.set(patch, at);
    await writer.rewrite(at, patch);
  }
  await writer.close();
  const reader = contents.reader(writer.id, writer.size);
  expect(pieces.size).toBe(12);
  expect(Buffer.compare(await reader.read(0, reader.size), whole)).toBe(0);
  expect(await reader.read(8 * 2 ** 20 - 1, 3)).toEqual(whole.slice(8 * 2 ** 20 - 1, 8 * 2 ** 20 + 2));
  expect(await reader.read(whole.length - 2, 100)).toEqual(whole.slice(-2));

  pieces.delete([writer.id, 4].join());
  await expect(reader.read(0, reader.size)).rejects.toThrow('missing');
});
