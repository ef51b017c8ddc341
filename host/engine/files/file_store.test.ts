/*
 * Checks that `FileStore.list` still answers when the stored listing fails to read: the rows come
 * from the folder's own entries, and a new listing is put under the same key afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Database } from '../live/database';
import type { Descriptors } from './descriptors';
import { FileStore } from './file_store';

afterEach(() => vi.unstubAllGlobals());

test('a folder whose listing does not read any more is listed from its files, and has a listing again', async () => {
  vi.stubGlobal('IDBKeyRange', { bound: () => null });
  const rows = [{ name: 'Evening.wav', size: 3, modified: 1, content: 'one' }];
  const put = vi.fn();
  const getAll = () => {
    const request = { result: rows, onsuccess() {} };
    // The handler is looked up a microtask later, so one that the caller sets on the returned
    // request runs in place of the empty one.
    queueMicrotask(() => request.onsuccess());
    return request;
  };
  const database = {
    read: () => Promise.reject(new Error('Failed to read large value')),
    values: async () => rows,
    write: async (_: unknown, step: (stores: object) => unknown) => step({ files: { put, getAll } }),
  };
  const files = new FileStore(database as unknown as Database, {} as Descriptors);
  expect(await files.list('Takes')).toEqual([{ name: 'Evening.wav', size: 3, modified: 1, isDir: false }]);
  await vi.waitFor(() => expect(put).toHaveBeenCalledWith(rows, [['Takes']]));
});
