/**
 * `npm run bench`: the measured budgets as a table. Times depend on the machine and on what else it does, so none of
 * them fails. `npm run bench sound` prints only the groups of that name.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { buildApp } from './build.mjs';
import { bundleTs, importTs } from './run_ts.mjs';
import { serve } from './serve.mjs';
import { findChromium, installTools, root } from './setup.mjs';

// Has to stay ahead of the import of `playwright-core` below, which is dynamic for that: a static
// import would be resolved before this call had run.
installTools();
const wanted = process.argv.slice(2);
setFlagsFromString('--expose-gc');
// A flag set while Node is running does not add `gc` to the context that already exists, but a new
// context gets it, so the function is fetched from there.
globalThis.gc = runInNewContext('gc');

const NAME = 64;
const VALUE = 24;

/** A group that breaks says so and holds no other back. */
async function group(name, run) {
  // The words match any part of a name: `sound` runs both `sound` and `sound in the browser`.
  // Without words every group runs.
  if (wanted.length && !wanted.some((word) => name.includes(word))) return;
  console.log(`\n${name}`);
  try {
    // Rows are printed once the whole group has finished, so one that breaks halfway prints its
    // error and no rows.
    for (const { name, value, aim } of await run()) {
      console.log(`  ${name.padEnd(NAME)}${value.padStart(VALUE)}   ${aim}`);
    }
  } catch (error) {
    console.log(`  could not be measured: ${error.stack ?? error}`);
  }
}

// The import sits inside the callback, so a group that is not wanted loads nothing, and a module
// that fails to load counts as that group's failure. Awaiting each group keeps the measurements
// from overlapping.
await group('store', async () => (await importTs('tools/bench/store.ts')).benchStore());
await group('view', async () => (await importTs('tools/bench/overlay.ts')).benchOverlay());
await group('sound', async () => (await importTs('tools/bench/sound.ts')).benchSound());

const folder = process.env.DIST || join(root, 'dist');
// A build named by DIST is measured as it stands; only the default folder is built afresh.
if (!process.env.DIST) await buildApp({ quiet: true });
const { server, url } = await serve(folder, 0);
const { chromium } = await import('playwright-core');
const browser = await chromium.launch({ executablePath: findChromium() });
const { openDemo, benchPage } = await importTs('tools/bench/page.ts');

/** Each on a page of its own, since some fill the project and slow the page down. */
async function inPage(name, run) {
  // The page is opened inside the group, so a skipped group opens none, and the context is closed
  // even when the measurement throws.
  await group(name, async () => {
    const page = await openDemo(browser, url);
    try {
      return await run(page);
    } finally {
      await page.context().close();
    }
  });
}

await inPage('page', benchPage);
await inPage('sound in the browser', async (page) => {
  // One bundle serves twice: imported here in Node, and handed over as source text for the page.
  const file = await bundleTs('tools/bench/sound.ts');
  const { benchBesideNodes, benchLive } = await import(file);
  return [...(await benchBesideNodes(page, readFileSync(file, 'utf8'))), ...(await benchLive(page))];
});
await inPage('storage', async (page) => {
  const maker = await bundleTs('tools/bench/storage_maker.ts');
  return (await importTs('tools/bench/storage.ts')).benchStorage(page, readFileSync(maker, 'utf8'));
});
await inPage('grid', async (page) => (await importTs('tools/bench/grid.ts')).benchGrid(page));
await inPage('song and rolls', async (page) => (await importTs('tools/bench/song.ts')).benchSong(page));
await inPage('lists', async (page) => (await importTs('tools/bench/lists.ts')).benchLists(page));
await inPage('voice form', async (page) => (await importTs('tools/bench/voice.ts')).benchVoice(page));
await inPage('modulators', async (page) => (await importTs('tools/bench/modulators.ts')).benchModulators(page));
await inPage('curves', async (page) => (await importTs('tools/bench/curves.ts')).benchCurves(page));
await inPage('midi', async (page) => (await importTs('tools/bench/midi.ts')).benchMidi(page));
await inPage('samples', async (page) => {
  const maker = await bundleTs('tools/bench/storage_maker.ts');
  return (await importTs('tools/bench/samples.ts')).benchSamples(page, readFileSync(maker, 'utf8'));
});
await inPage('files', async (page) => (await importTs('tools/bench/files.ts')).benchFiles(page));
await inPage('exports', async (page) => (await importTs('tools/bench/exports.ts')).benchExports(page));

// Reached even after a broken group, since `group` catches its errors. An open server would keep
// Node from exiting.
await browser.close();
server.close();
