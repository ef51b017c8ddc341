/** Where a browser's database is not what one expects: it ends well after a failed request, and a reader keeps writers out. */
import { afterEach, expect, test, vi } from 'vitest';
import { FakeBrowser, Tab, type Thread } from '../../../tests/fake_tabs';
import { Database } from './database';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('a write with a request that fails is refused, also where the browser completes it', async () => {
  const browser = new FakeBrowser();
  const outcome = vi.fn();
  browser.in(new Tab().engine, async () => {
    const database = (await Database.open()) as Database;
    browser.refused = (value) => value instanceof Blob;
    // The step returns the request and no promise, so `write` commits before the request has
    // failed. Only the transaction's `onerror` can then refuse the write, ahead of `oncomplete`.
    const write = (value: unknown) => database.write(['chunks'], ({ chunks }) => chunks.put(value, 'one'));
    await write('bytes').then(() => outcome('kept'));
    await write(new Blob(['bytes'])).catch(({ name }) => outcome(name));
  });
  await browser.pass(1000);
  expect(outcome.mock.calls.flat()).toEqual(['kept', 'DataError']);
});

test('a thread that computes, and has not heard yet what it read, keeps no other tab from writing', async () => {
  const browser = new FakeBrowser();
  const [reader, writer] = [new Tab().engine, new Tab().engine];
  const open = (thread: Thread) => browser.in(thread, () => Database.open()) as Promise<Database>;
  const opening = [open(reader), open(writer)];
  await browser.pass(100);
  const [one, other] = await Promise.all(opening);
  const written = vi.fn();
  browser.in(reader, () => one.readAll('log'));
  // `look` awaits the connection before it asks, so the reader needs a turn here to get its
  // request out before it is busy.
  await browser.pass(0);
  // Busy for 5000 ms, while the writer gets 100: the write can only be through in time if the
  // read's transaction ended without the reader hearing its answer, which is what the early
  // `commit` in `look` is for.
  reader.busyUntil = browser.now + 5000;
  browser.in(writer, () => other.write(['log'], ({ log }) => log.put('row', 1)).then(written));
  await browser.pass(100);
  expect(written).toHaveBeenCalled();
});
