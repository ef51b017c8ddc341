/** The files that a browser keeps: written whole or not at all, found under the names they were given. */
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { FileStorePlugin } from '../../app/engine/file_store_plugin';
import { launch, openApp } from '../app';

declare const files: FileStorePlugin;

async function start(options: Parameters<typeof openApp>[0] = {}) {
  const opened = await openApp(options);
  await ready(opened.page);
  return opened;
}

async function ready(page: Page): Promise<void> {
  await page.waitForFunction(() => globalThis.FileStorePlugin);
  await page.evaluate(() => Object.assign(globalThis, { files: globalThis.FileStorePlugin }));
}

const names = (page: Page, folder = '') =>
  page.evaluate(async (folder) => {
    const listed = await files.treeList('browser', folder);
    return listed.ok ? listed.entries.map(({ name, isDir }) => (isDir ? `${name}/` : name)) : [listed.message];
  }, folder);

test('names of every kind are kept and found again after a reload, bytes and folders with them', async () => {
  const { page, errors } = await start();
  const odd = ['<img src=x onerror=alert(1)>.wav', '🥁 صوت.wav', 'a'.repeat(200), '.tmp'];
  const found = await page.evaluate(async (odd) => {
    const bytes = Uint8Array.from({ length: 2_500_000 }, (_, at) => (at * 7) % 251);
    for (const name of odd) await files.treeWriteBytes('browser', 'One/Two', name, bytes, 'audio/wav');
    return files.treeList('browser', 'One');
  }, odd);
  expect(found).toMatchObject({ ok: true, entries: [{ name: 'Two', isDir: true, size: 0 }] });
  await page.reload();
  await ready(page);
  expect((await names(page, 'One/Two')).toSorted()).toEqual(odd.toSorted());
  const right = await page.evaluate(async (name) => {
    const read = await files.treeReadBytes('browser', 'One/Two', name);
    return read.ok && read.bytes.length === 2_500_000 && read.bytes.every((byte, at) => byte === (at * 7) % 251);
  }, odd[1]);
  expect(right).toBe(true);
  expect(await names(page, 'Nowhere')).toEqual([]);
  expect(await names(page)).toEqual(['One/']);
  expect(errors).toEqual([]);
});

test('what could lead out of a folder, or hide one, is refused with a sentence', async () => {
  const { page } = await start();
  const answers = await page.evaluate(async () => {
    const one = new Uint8Array([1]);
    const write = (folder: string, name: string) => files.treeWriteBytes('browser', folder, name, one, '');
    await write('', 'file');
    await files.treeMkdir('browser', 'folder');
    return [
      await write('', '..'),
      await write('', 'a/b'),
      await write('', 'a\\b'),
      await write('..', 'a'),
      await write('a//b', 'a'),
      await files.treeMkdir('browser', './a'),
      await write('', 'folder'),
      await write('file', 'a'),
      await files.treeMkdir('browser', 'file/deeper'),
    ];
  });
  for (const answer of answers) expect(answer).toMatchObject({ ok: false, code: 'IO' });
  expect(await names(page)).toEqual(['file', 'folder/']);
});

test('a file that is being written is seen by nobody, and the earlier one stays until the commit', async () => {
  const { page, errors } = await start();
  const found = await page.evaluate(async () => {
    const write = (name: string, value: number) =>
      files.treeWriteBytes('browser', '', name, new Uint8Array([value]), '');
    const fresh = await files.treeCreateFd('browser', 'New folder', 'song', '');
    await write('song', 1);
    const over = await files.treeCreateFd('browser', '', 'song', '');
    const early = await files.treeCommitFd('browser', '', 'song', 'song.tmp');
    return { fresh, over, early, again: await files.treeDiscardFd('browser', '', 'song', 'song.tmp') };
  });
  expect(found).toMatchObject({
    fresh: { ok: true, staged: 'song' },
    over: { ok: true, staged: 'song.tmp' },
    early: { ok: false, code: 'IO' },
    again: { ok: true, removed: false },
  });
  expect(await names(page)).toEqual(['New folder/', 'song']);
  expect(await names(page, 'New folder')).toEqual([]);

  const kept = await page.evaluate(() => files.treeReadBytes('browser', '', 'song'));
  expect(kept).toMatchObject({ ok: true, bytes: { 0: 1 } });
  expect(errors).toEqual([]);
});

test('a full storage is told in a sentence and lists no half file', async () => {
  const context = await (await launch()).newContext();
  const session = await context.newCDPSession(await context.newPage());
  await session.send('Storage.overrideQuotaForOrigin', { origin: inject('origin'), quotaSize: 2_000_000 });
  const { page } = await start({ context });
  const full = await page.evaluate(() => {
    // A browser packs what repeats.
    const noise = Uint8Array.from({ length: 9_000_000 }, () => Math.random() * 256);
    return files.treeWriteBytes('browser', '', 'song', noise, 'audio/wav');
  });
  expect(full).toMatchObject({ ok: false, code: 'IO', message: 'The storage is full.' });
  expect(await names(page)).toEqual([]);
});

test('a file that an installed app is opened with is handed out once', async () => {
  const { page } = await start({
    before: () => {
      const setConsumer = (taken: unknown) => Object.assign(globalThis, { launched: taken });
      Object.defineProperty(globalThis, 'launchQueue', { value: { setConsumer } });
    },
  });
  const both = await page.evaluate(async () => {
    const { launched } = globalThis as unknown as { launched: (launch: object) => Promise<void> };
    await launched({ files: [{ getFile: async () => new File(['abc'], 'Mine.pelmatra-kit') }] });
    return [await files.consumePendingOpen(), await files.consumePendingOpen()];
  });
  expect(both).toMatchObject([
    { ok: true, file: { name: 'Mine.pelmatra-kit' } },
    { ok: true, file: null },
  ]);
});
