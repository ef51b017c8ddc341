// How long a large project with a hundred megabytes of sounds takes to a file and back, and what memory that needs.

import { readFileSync } from 'node:fs';
import type { Browser, Page } from 'playwright-core';
import type { FileStorePlugin } from '../../app/engine/file_store_plugin';

declare const files: FileStorePlugin;
declare const maker: typeof import('./storage_maker');

/** Memory of the browser's page processes in MB, as the system counts it. Null where it doesn't tell. */
async function pageMemory(browser: Browser): Promise<number | null> {
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  await session.detach();
  try {
    const sizes = processInfo
      .filter(({ type }) => type === 'renderer')
      .map(({ id }) => Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1] ?? 0));
    return sizes.reduce((sum, size) => sum + size, 0) / 1024;
  } catch {
    return null;
  }
}

/** Runs `work` and answers its time, and by how much memory grew at its highest. */
async function measured(page: Page, work: () => Promise<unknown>) {
  const browser = page.context().browser() as Browser;
  const before = await pageMemory(browser);
  let peak = before;
  let running = true;
  const watching = (async () => {
    while (running) {
      const now = await pageMemory(browser);
      if (now !== null) peak = Math.max(peak ?? 0, now);
      await new Promise((next) => setTimeout(next, 50));
    }
  })();
  const start = performance.now();
  await work();
  const time = performance.now() - start;
  running = false;
  await watching;
  const more = before === null || peak === null ? 'memory not known' : `${Math.round(peak - before)} MB more`;
  return `${(time / 1000).toFixed(1)} s, ${more}`;
}

export async function benchStorage(
  page: Page,
  makerText: string,
): Promise<{ name: string; value: string; aim: string }[]> {
  await page.evaluate(async (text) => {
    const url = URL.createObjectURL(new Blob([text], { type: 'text/javascript' }));
    Object.assign(globalThis, { maker: await import(url), files: globalThis.FileStorePlugin });
  }, makerText);
  await page.evaluate(() => maker.placeLargeProject('Large'));

  const load = () =>
    page.evaluate(async () => {
      const opened = await files.treeOpenReadFd('browser', '', 'Large');
      if (!opened.ok) throw new Error(opened.message);
      const answer = await globalThis.AudioEnginePlugin?.fileImport('project', null, { fd: opened.fd }, false);
      if (!answer?.ok || answer.lost?.length) throw new Error(JSON.stringify(answer));
    });
  const save = () =>
    page.evaluate(async () => {
      const opened = await files.treeCreateFd('browser', '', 'Saved', '');
      if (!opened.ok) throw new Error(opened.message);
      const saved = await globalThis.AudioEnginePlugin?.fileSave('project', '', opened.fd);
      const kept = await files.treeCommitFd('browser', '', 'Saved', opened.staged);
      if (!saved?.ok || !kept.ok) throw new Error(JSON.stringify([saved, kept]));
    });
  return [
    { name: 'loading the large project with 100 MB of new sounds', value: await measured(page, load), aim: '' },
    { name: 'loading it again, its sounds on the device', value: await measured(page, load), aim: '' },
    { name: 'saving it', value: await measured(page, save), aim: '' },
  ];
}
