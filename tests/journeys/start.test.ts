/** The app comes up and goes on whatever its surroundings do: slow outputs, a storage that fails, a network that goes. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { inWorkers, launch, openApp } from '../app';

declare const app: PelmatraApp;

/**
 * The grid counts as drawn once its pending mark is gone and at least one track row is there.
 */
const drawn = (page: Page) => page.waitForSelector('#steps-area:not(.steps-area-pending) .seq-pad-row');

test('nothing but the sound waits for a browser that cannot name its outputs', async () => {
  const { page, errors } = await openApp({
    before: () => {
      // The promise never settles, so a start that awaited it would never draw the grid and the
      // wait below would time out.
      MediaDevices.prototype.enumerateDevices = () => new Promise(() => {});
    },
  });
  await drawn(page);
  expect(errors).toEqual([]);
});

// Each change is source text, to be run inside the workers. The first hands out a bare object on
// which no event ever fires, neither success nor error; the second throws at once.
test.each([
  ['never answers', 'IDBFactory.prototype.open = () => ({});'],
  ['refuses every transaction', 'IDBDatabase.prototype.transaction = () => { throw new Error("broken"); };'],
])('with a storage that %s the app starts without it, and says so', async (_what, change) => {
  const context = await (await launch()).newContext({ viewport: { width: 412, height: 915 }, hasTouch: true });
  // The change has to be in the context before the app opens in it and starts its workers.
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
      // 100,000 brackets opened and closed again: valid JSON, but very deep. Putting it together
      // as text needs no recursion here.
      const tower = `${'['.repeat(1e5)}${']'.repeat(1e5)}`;
      const pads = `[{"id":"pad1","name":"Old","modOrder":[["lfo",${tower}]]}]`;
      localStorage.setItem('pelmatra_state', `{"kits":[{"id":"kit1","name":"Old","pads":${pads}}]}`);
    },
  });
  await drawn(page);
  // The name comes from the same pad that holds the tower, so the rest of that pad has survived.
  expect(await page.locator('.seq-pad-btn').first().textContent()).toContain('Old');
  expect(errors).toEqual([]);
});

test('once it is open, the app needs no network to open its sound anew, or to export', async () => {
  const context = await (await launch()).newContext({ viewport: { width: 915, height: 412 }, hasTouch: true });
  const workers = new Set<string>();
  // Finished requests count, not started ones, and a script fetched twice counts once.
  context.on('requestfinished', (request) => request.url().includes('/worker-') && workers.add(request.url()));
  const { page } = await openApp({ context });
  await drawn(page);
  // The engine's, and the one that renders, which nobody has asked for yet.
  await expect.poll(() => workers.size, { timeout: 10_000 }).toBe(2);
  // From here on every request fails, so both worker scripts must have arrived before.
  await context.route('**', (route) => route.abort());

  await page.tap('#play-btn');
  await page.evaluate(() => app._restartAudio());
  const peak = () => page.evaluate(() => new Promise<number>((done) => app.engine.masterPeak(done)));
  await expect.poll(peak, { timeout: 10_000 }).toBeGreaterThan(0.01);
  await page.tap('#stop-btn');

  await page.evaluate(() => {
    const scope = { kind: 'pattern', slot: app._viewPattern! } as const;
    // The promise is not handed back, because the dialog that the next tap answers belongs to this
    // export.
    void app._runOfflineExport({ sampleRate: 48000, bitDepth: '16', addTail: false, scope });
  });
  await page.tap('.fb-foot .knob-dialog-ok');
  await page.waitForSelector('.knob-dialog-title:text-is("Pattern exported")');
});

test('an engine whose script does not arrive frightens nobody about the project', async () => {
  const context = await (await launch()).newContext({ hasTouch: true });
  await context.route('**/assets/worker-*.js', (route) => route.abort());
  const { page } = await openApp({ context });
  await page.waitForSelector('.knob-dialog-title:text-is("The app did not load completely")');
  // The way has to be clear before Reload is tapped, or the second start would miss the script as
  // well.
  await context.unroute('**/assets/worker-*.js');
  await page.tap('.knob-dialog-ok:text-is("Reload")');
  await drawn(page);
});
