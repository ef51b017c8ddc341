/** The app comes up whatever its surroundings do: slow outputs, a storage that fails, an old project that is none. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { inWorkers, launch, openApp } from '../app';

const drawn = (page: Page) => page.waitForSelector('#steps-area:not(.steps-area-pending) .seq-pad-row');

test('nothing but the sound waits for a browser that cannot name its outputs', async () => {
  const { page, errors } = await openApp({
    before: () => {
      MediaDevices.prototype.enumerateDevices = () => new Promise(() => {});
    },
  });
  await drawn(page);
  expect(errors).toEqual([]);
});

test.each([
  ['never answers', 'IDBFactory.prototype.open = () => ({});'],
  ['refuses every transaction', 'IDBDatabase.prototype.transaction = () => { throw new Error("broken"); };'],
])('with a storage that %s the app starts without it, and says so', async (_what, change) => {
  const context = await (await launch()).newContext({ viewport: { width: 412, height: 915 }, hasTouch: true });
  await inWorkers(context, change);
  const { page } = await openApp({ context });
  await drawn(page);
  await page.waitForSelector('.knob-dialog-msg:has-text("storage did not answer")');
  const files = await page.evaluate(() => globalThis.FileStorePlugin?.treeList('browser', ''));
  expect(files).toMatchObject({ ok: false, code: 'IO' });
});

test('an old project that holds a value nested without end opens without it', async () => {
  const { page, errors } = await openApp({
    before: () => {
      const tower = `${'['.repeat(1e5)}${']'.repeat(1e5)}`;
      const pads = `[{"id":"pad1","name":"Old","modOrder":[["lfo",${tower}]]}]`;
      localStorage.setItem('pelmatra_state', `{"kits":[{"id":"kit1","name":"Old","pads":${pads}}]}`);
    },
  });
  await drawn(page);
  expect(await page.locator('.seq-pad-btn').first().textContent()).toContain('Old');
  expect(errors).toEqual([]);
});
