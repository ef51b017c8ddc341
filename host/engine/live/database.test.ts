/** The one thing that a browser's database does and none should: it ends well after a request that has failed. */
import { afterEach, expect, test, vi } from 'vitest';
import { FakeBrowser, Tab } from '../../../tests/fake_tabs';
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
    const write = (value: unknown) => database.write(['chunks'], ({ chunks }) => chunks.put(value, 'one'));
    await write('bytes').then(() => outcome('kept'));
    await write(new Blob(['bytes'])).catch(({ name }) => outcome(name));
  });
  await browser.pass(1000);
  expect(outcome.mock.calls.flat()).toEqual(['kept', 'DataError']);
});
