/** The files that a browser keeps: written whole or not at all, found under the names they were given. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { FileStorePlugin } from '../../app/engine/file_store_plugin';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, inWorkers, launch, openApp } from '../app';
import { filled } from '../fixtures/device';

declare const app: PelmatraApp;
/**
 * A short name for the plugin inside page callbacks. ready() sets it, and it is gone with every
 * reload.
 */
declare const files: FileStorePlugin;

async function start(options: Parameters<typeof openApp>[0] = {}) {
  const opened = await openApp(options);
  await ready(opened.page);
  return opened;
}

async function ready(page: Page): Promise<void> {
  // The plugin appears some time after the page has loaded, so it is awaited before the short name
  // is made. Call this again after a reload, because a new document starts with new globals.
  await page.waitForFunction(() => globalThis.FileStorePlugin);
  await page.evaluate(() => Object.assign(globalThis, { files: globalThis.FileStorePlugin }));
}

const names = (page: Page, folder = '') =>
  page.evaluate(async (folder) => {
    const listed = await files.treeList('browser', folder);
    // Folders get a slash at the end. A failed listing gives its message as the only entry, so it
    // cannot pass for an empty folder.
    return listed.ok ? listed.entries.map(({ name, isDir }) => (isDir ? `${name}/` : name)) : [listed.message];
  }, folder);

test('names of every kind are kept and found again after a reload, bytes and folders with them', async () => {
  const { page, errors } = await start();
  // Markup, signs beyond ASCII with a script that runs from right to left, great length, and the
  // very ending that staged files get.
  const odd = ['<img src=x onerror=alert(1)>.wav', '🥁 صوت.wav', 'a'.repeat(200), '.tmp'];
  const found = await page.evaluate(async (odd) => {
    // The values repeat every 251 bytes, which fits no power of two. Blocks that were lost or
    // swapped would therefore show in the comparison.
    const bytes = Uint8Array.from({ length: 2_500_000 }, (_, at) => (at * 7) % 251);
    // Nobody makes One/Two beforehand: writing into a path is enough for its folders to exist.
    for (const name of odd) await files.treeWriteBytes('browser', 'One/Two', name, bytes, 'audio/wav');
    return files.treeList('browser', 'One');
  }, odd);
  expect(found).toMatchObject({ ok: true, entries: [{ name: 'Two', isDir: true, size: 0 }] });
  await page.reload();
  await ready(page);
  expect((await names(page, 'One/Two')).toSorted()).toEqual(odd.toSorted());
  // The bytes are compared in the page, so that only a yes or no has to cross and not 2.5 million
  // values.
  const right = await page.evaluate(async (name) => {
    const read = await files.treeReadBytes('browser', 'One/Two', name);
    return read.ok && read.bytes.length === 2_500_000 && read.bytes.every((byte, at) => byte === (at * 7) % 251);
  }, odd[1]);
  expect(right).toBe(true);
  // A folder that does not exist lists as empty and not as an error.
  expect(await names(page, 'Nowhere')).toEqual([]);
  expect(await names(page)).toEqual(['One/']);
  expect(errors).toEqual([]);
});

test('a folder of hundreds shows what has come and gone since the last look', async () => {
  const { page } = await start();
  const seen = await page.evaluate(async () => {
    const look = async () => {
      const listed = await files.treeList('browser', 'Many');
      return listed.ok ? listed.entries.map(({ name, size }) => `${name} ${size}`) : [];
    };
    // This first look comes before any record exists. The next must not repeat its empty answer,
    // although the records are then put into the database without the plugin's knowledge.
    const none = await look();
    const opening = indexedDB.open('pelmatra');
    await new Promise((done) => {
      opening.onsuccess = done;
    });
    const work = opening.result.transaction('files', 'readwrite');
    // The key is the folder with the name, and a listing needs just the record. No bytes are
    // stored under these content values, so these files can be listed but not read.
    for (let at = 0; at < 300; at++) {
      work.objectStore('files').put({ name: `${at}`, size: 1, modified: 1, content: `0-${at}` }, ['Many', `${at}`]);
    }
    // Only a completed transaction is sure to be seen by other connections. The success of the
    // single puts would be too early.
    await new Promise((done) => {
      work.oncomplete = done;
    });
    opening.result.close();
    // The entries are evaluated from left to right, so the two looks follow each other with no
    // change between them and must agree.
    const looks = [none, await look(), await look()];
    // One name is added, one replaced, one deleted and one folder made: 300 + 1 - 1 + 1 gives the
    // 301 expected below.
    await files.treeWriteBytes('browser', 'Many', 'new', new Uint8Array(1), '');
    await files.treeWriteBytes('browser', 'Many', '7', new Uint8Array(2), '');
    await files.treeDelete('browser', 'Many', '8');
    await files.treeMkdir('browser', 'Many/Folder');
    return [...looks, await look()].map((names) => names.toSorted());
  });
  expect(seen.map(({ length }) => length)).toEqual([0, 300, 300, 301]);
  // Without the old rows of 7 and 8 there are 298. The new size of 7, the new file and the folder
  // bring them to 301.
  const now = seen[1].filter((row) => row !== '7 1' && row !== '8 1');
  expect(seen[3]).toEqual([...now, '7 2', 'new 1', 'Folder 0'].toSorted());
});

test('what could lead out of a folder, or hide one, is refused with a sentence', async () => {
  const { page } = await start();
  const answers = await page.evaluate(async () => {
    const one = new Uint8Array([1]);
    const write = (folder: string, name: string) => files.treeWriteBytes('browser', folder, name, one, '');
    // The file and the folder must exist first, since the last three attempts collide with them: a
    // file named like a folder, and two paths that lead through a file.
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
  // The refused calls must not leave anything behind either, not even a folder made on the way.
  expect(await names(page)).toEqual(['file', 'folder/']);
});

test('a file that is being written is seen by nobody, and the earlier one stays until the commit', async () => {
  const { page, errors } = await start();
  const found = await page.evaluate(async () => {
    const write = (name: string, value: number) =>
      files.treeWriteBytes('browser', '', name, new Uint8Array([value]), '');
    // A name that is free is staged under itself. Once "song" exists, the next stage gets
    // "song.tmp", so the earlier file is not touched.
    const fresh = await files.treeCreateFd('browser', 'New folder', 'song', '');
    await write('song', 1);
    const over = await files.treeCreateFd('browser', '', 'song', '');
    // Nothing has been written through the stage yet, and the commit is refused. The discard after
    // it succeeds but finds nothing left to remove.
    const early = await files.treeCommitFd('browser', '', 'song', 'song.tmp');
    return { fresh, over, early, again: await files.treeDiscardFd('browser', '', 'song', 'song.tmp') };
  });
  expect(found).toMatchObject({
    fresh: { ok: true, staged: 'song' },
    over: { ok: true, staged: 'song.tmp' },
    early: { ok: false, code: 'IO' },
    again: { ok: true, removed: false },
  });
  // The folder made for the unfinished file is listed, the file in it is not.
  expect(await names(page)).toEqual(['New folder/', 'song']);
  expect(await names(page, 'New folder')).toEqual([]);

  const kept = await page.evaluate(() => files.treeReadBytes('browser', '', 'song'));
  expect(kept).toMatchObject({ ok: true, bytes: { 0: 1 } });
  expect(errors).toEqual([]);
});

/** Chooses a file in the open browser, as the device's own picker would. */
async function choose(page: Page, name: string, megabytes: number) {
  // It is enough that the field is in the document, as it need not be visible to be filled by
  // script.
  await page.waitForSelector('.fb-locations input', { state: 'attached' });
  // Whoever looks for a file is back later than a double tap.
  await page.waitForTimeout(300);
  await page.evaluate(
    ([name, megabytes]) => {
      // One stretch of 1 MiB is used again for every megabyte, so the pattern starts anew at each
      // multiple of 2 ** 20. The check of the bytes has to count in the same way.
      const part = Uint8Array.from({ length: 2 ** 20 }, (_, at) => (at * 7) % 251);
      // A file field accepts only a FileList, and a DataTransfer is the way for a script to make
      // one.
      const chosen = new DataTransfer();
      chosen.items.add(new File(Array(megabytes).fill(part), name));
      const field = document.querySelector<HTMLInputElement>('.fb-locations input')!;
      field.files = chosen.files;
      // Setting the files from a script fires no event, so the change has to be announced by hand.
      field.dispatchEvent(new Event('change'));
    },
    [name, megabytes] as const,
  );
}
const sizes = (page: Page) =>
  page.evaluate(async () => {
    const listed = await files.treeList('browser', '');
    return listed.ok ? listed.entries.map(({ name, size }) => `${name} ${size}`) : [];
  });
const press = (page: Page, label: string) => page.locator(`button.knob-dialog-btn:text-is("${label}")`).last().click();

test('a long file shows how far it is, and only a whole one takes the place of the earlier', async () => {
  const { page, errors } = await start();
  await page.evaluate(async () => {
    await files.treeWriteBytes('browser', '', 'Take.wav', new Uint8Array(9), '');
    void app._pickExport({ title: 'Export', defaultName: 'a.wav', ext: '.wav', noun: 'WAV files' });
    // The second stretch waits for the test.
    const { treeFillFd } = files;
    // Only the second call is held, until the test calls goOn. The count goes on, so the upload
    // after the cancelled one runs through without a stop.
    let stretch = 0;
    files.treeFillFd = async (...given) => {
      if (++stretch === 2) await new Promise<void>((goOn) => Object.assign(globalThis, { goOn }));
      return treeFillFd(...given);
    };
  });
  await choose(page, 'Take.wav', 20);
  await press(page, 'Replace');
  // 40% of 20 MiB are 8 MiB, which the first stretch has brought in while the second is held.
  await page.waitForSelector('.knob-dialog-msg:text-is("“Take.wav” — 40%")');
  await press(page, 'Cancel');
  // The cancel was pressed while a stretch was held. Only when that stretch goes on can the upload
  // come to its end and the message go.
  await page.evaluate(() => (globalThis as unknown as { goOn: () => void }).goOn());
  await page.waitForSelector('.export-progress-msg', { state: 'detached' });
  expect(await sizes(page)).toEqual(['Take.wav 9']);

  await choose(page, 'Take.wav', 20);
  await press(page, 'Replace');
  await expect.poll(() => sizes(page)).toEqual([`Take.wav ${20 * 2 ** 20}`]);
  await page.waitForSelector('.export-progress-msg', { state: 'detached' });
  const same = await page.evaluate(async () => {
    const read = await files.treeReadBlob('browser', '', 'Take.wav');
    // The slice starts at a whole MiB, so at % 2 ** 20 still fits the pattern, and 11 of the 20
    // MiB remain to compare.
    const bytes = new Uint8Array(read.ok ? await read.blob.slice(9 * 2 ** 20).arrayBuffer() : []);
    return bytes.length === 11 * 2 ** 20 && bytes.every((byte, at) => byte === ((at % 2 ** 20) * 7) % 251);
  });
  expect(same).toBe(true);
  const again = await page.evaluate(async () => {
    const read = await files.treeReadBlob('browser', '', 'Take.wav');
    const file = new File(read.ok ? [read.blob] : [], 'Take.wav');
    const [, root] = await app._fileStore.listRoots();
    // Any question would be answered with "cancel". The result "identical" therefore shows that
    // equal content is recognised without one.
    const cancel = async () => 'cancel' as const;
    return app._fileStore.saveFile(root, '', file, cancel, '', () => true);
  });
  expect(again).toMatchObject({ ok: true, action: 'identical' });
  expect(errors).toEqual([]);
});

test('an uploaded file is brought into sight, and picks nothing', async () => {
  const { page } = await start();
  await page.evaluate(async () => {
    // Forty rows are meant to overfill the list, so that a new row could lie out of sight.
    for (let at = 0; at < 40; at++) {
      await files.treeWriteBytes('browser', '', `${at}.pelmatra-kit`, new Uint8Array(9), '');
    }
    void app._fsLoad('kit', 'Load Kit');
  });
  await page.waitForSelector('.fb-row');
  await choose(page, 'Last.pelmatra-kit', 1);
  const last = page.locator('.fb-row', { hasText: 'Last' });
  const reaches = async () => {
    const [row, list] = await Promise.all([last, page.locator('.fb-list')].map((el) => el.boundingBox()));
    // The distance from the lower edge of the list to that of the row. A row ending at 540 in a
    // list ending at 500 gives 40 and is cut off; zero or less means that it does not reach below
    // the list. While either has no box the result is no number, and the poll goes on.
    return row && list && row.y + row.height - list.y - list.height;
  };
  await expect.poll(reaches).toBeLessThanOrEqual(0);
  expect(await page.locator('.fb-row[aria-selected=true]').count()).toBe(0);
});

test('a file that nothing here could use, or that has gone since, is not kept and says why', async () => {
  const { page } = await start();
  await page.evaluate(() => void app._fsLoad('kit', 'Load Kit'));
  await choose(page, 'Song.mp3', 1);
  await page.waitForSelector('.knob-dialog-msg:has-text("“Song.mp3” cannot be used here.")');
  await press(page, 'OK');
  const path = join(await mkdtemp(join(tmpdir(), 'upload-')), 'Gone.wav');
  // choose() builds its file in memory, which cannot vanish. This field takes a file from the
  // disk, so that its removal can be tried.
  await page.evaluate(() => {
    document.body.insertAdjacentHTML('beforeend', '<input type="file" id="gone">');
  });
  const keep = () =>
    page.evaluate(async () => {
      const [file] = document.querySelector<HTMLInputElement>('#gone')!.files!;
      // The second root is the browser's own storage, the one that files reaches as 'browser'.
      const [, root] = await app._fileStore.listRoots();
      const cancel = async () => 'cancel' as const;
      return app._fileStore.saveFile(root, '', file, cancel, '', () => true);
    });
  await writeFile(path, 'RIFF');
  await page.setInputFiles('#gone', path);
  // The page keeps its File after the file itself is gone. The loss shows only when the bytes are
  // read.
  await rm(path);
  // The dot at the end of the pattern asks for some reason after the colon but leaves its wording
  // to the browser.
  expect(await keep()).toMatchObject({ ok: false, message: expect.stringMatching(/^Could not read "Gone.wav": ./) });
  expect(await names(page)).toEqual([]);

  // What becomes of the device's own file later is no matter.
  await writeFile(path, 'RIFF');
  // The field is filled again, because the File from before belongs to the removed file.
  await page.setInputFiles('#gone', path);
  expect(await keep()).toMatchObject({ ok: true });
  await rm(path);
  const read = await page.evaluate(() => files.treeReadBytes('browser', '', 'Gone.wav'));
  // 82 and 70 are the R and the last F of "RIFF": the stored bytes are a copy that outlives the
  // source.
  expect(read).toMatchObject({ ok: true, bytes: { 0: 82, 3: 70 } });
});

test('where the storage takes no Blobs and does not say how large it is, files and sounds are kept all the same', async () => {
  const context = await (await launch()).newContext();
  // The patch is given to the context before a page of the app opens, so that its workers meet the
  // poorer storage from the start. Every put of a Blob fails, and other values go through to the
  // real method.
  await inWorkers(
    context,
    `if (globalThis.StorageManager) delete StorageManager.prototype.estimate;
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = function (value, key) {
      if (value instanceof Blob) throw new DOMException('No Blobs here.', 'DataCloneError');
      return put.call(this, value, key);
    };`,
  );
  const { page, errors } = await start({ context });
  await begun(page);
  await page.evaluate(() => {
    // The export covers one pattern only. The file it leaves is then used as the sample to import.
    const scope = { kind: 'pattern', slot: app._viewPattern! } as const;
    void app._runOfflineExport({ sampleRate: 44100, bitDepth: '24', scope });
  });
  await press(page, 'Save');
  await page.waitForSelector('.knob-dialog-title:text-is("Pattern exported")', { timeout: 45_000 });
  const [file] = await names(page);
  const imported = await page.evaluate(async (name) => {
    const opened = await files.treeOpenReadFd('browser', '', name);
    const engine = globalThis.AudioEnginePlugin!;
    const track = app._trackIdAt(0)!;
    // The oscillator is switched to samples before the import puts one into it.
    app._emitTrackEdit('setKitParam', track, { name: 'osc1Type', value: 'pcm' });
    return opened.ok && engine.importSample(opened.fd, name, track, 0);
  }, file);
  expect(imported).toMatchObject({ ok: true });
  // The state has to be saved before the reload, or the new start might know nothing of the
  // imported sample.
  await page.evaluate(() => globalThis.AudioEnginePlugin!.persistSave(true));
  await page.reload();
  await ready(page);
  // The sample comes back some time after the start, so its state is polled and not read once.
  await expect
    .poll(() => page.evaluate(() => globalThis.AudioEnginePlugin!.samplesStatus()))
    .toMatchObject([{ state: 'resident' }]);
  expect(errors).toEqual([]);
});

test('a full storage is told in a sentence and lists no half file', async () => {
  const context = await (await launch()).newContext();
  // A session needs a page to attach to, and this one serves for nothing else. The quota belongs
  // to the origin, so it also binds the app's page opened next.
  const session = await context.newCDPSession(await context.newPage());
  await session.send('Storage.overrideQuotaForOrigin', { origin: inject('origin'), quotaSize: 2_000_000 });
  const { page } = await start({ context });
  const full = await page.evaluate(() => {
    // A browser packs what repeats.
    const noise = Uint8Array.from({ length: 9_000_000 }, () => Math.random() * 256);
    return files.treeWriteBytes('browser', '', 'song', noise, 'audio/wav');
  });
  expect(full).toMatchObject({ ok: false, code: 'IO', message: 'The storage is full.' });
  // The parts written before the quota was reached must not show up as a file.
  expect(await names(page)).toEqual([]);
});

test('files that an installed app is opened with land one after the other, at its start and later', async () => {
  const { page, errors } = await start({
    // As the browser's queue does, it hands over at once what it holds already.
    before: () => {
      // A launch queue with two files waiting: they are handed over during the call that sets the
      // consumer. The inner function stays reachable as a global, so the test can launch more
      // later.
      const setConsumer = (taken: (launch: object) => void) => {
        const launched = (names: string[]) =>
          taken({
            files: names.map((name) => ({
              name,
              getFile: async () => {
                if (name === 'Gone.pelmatra-voice') throw new Error('It is not there.');
                // The contents are awaited, so the first two files are launched before their bytes
                // exist. They must wait and still land in order.
                return new File([await (globalThis as unknown as { voice: Promise<BlobPart> }).voice], name);
              },
            })),
          });
        Object.assign(globalThis, { launched });
        launched(['First.pelmatra-voice', 'Second.pelmatra-voice']);
      };
      // The promise is resolved from outside: its resolve function becomes the global "hand",
      // which the test calls with the voice.
      const voice = new Promise((hand) => Object.assign(globalThis, { hand }));
      Object.assign(globalThis, { voice });
      // In a browser that has a launchQueue the property is read-only, so a plain assignment would
      // not replace it.
      Object.defineProperty(globalThis, 'launchQueue', { value: { setConsumer } });
    },
  });
  // The bytes cross to the page as plain numbers and are made into a Uint8Array again there.
  const voice = Array.from(await (await filled()).file('voice'));
  await page.evaluate((voice) => {
    (globalThis as unknown as { hand: (bytes: Uint8Array) => void }).hand(Uint8Array.from(voice));
  }, voice);
  // Only the last two names are looked at, which shows both that a file has landed and what came
  // just before it.
  const patterns = () => page.evaluate(() => app.songPatterns.map(({ name }) => name).slice(-2));
  await expect.poll(patterns, { timeout: 20_000 }).toEqual(['First', 'Second']);
  await page.evaluate(() => {
    (globalThis as unknown as { launched: (names: string[]) => void }).launched(['Third.pelmatra-voice']);
  });
  await expect.poll(patterns).toEqual(['Second', 'Third']);
  expect(await page.evaluate(() => files.consumePendingOpen())).toEqual({ ok: true, file: null });
  // This check stands before the launch of a file that cannot be read, so it covers only the
  // launches that succeed.
  expect(errors).toEqual([]);
  await page.evaluate(() => {
    const names = ['Gone.pelmatra-voice', 'Fourth.pelmatra-voice'];
    (globalThis as unknown as { launched: (names: string[]) => void }).launched(names);
  });
  // The unreadable file is told in a dialog and does not hold up the one behind it.
  await expect.poll(patterns).toEqual(['Third', 'Fourth']);
  await page.waitForSelector('.knob-dialog-msg:text-is("Could not read \\"Gone.pelmatra-voice\\": It is not there.")');
});

test('a later start frees what nobody names any more, and nothing else', async () => {
  const context = await (await launch()).newContext();
  // Both starts share this context and with it the storage, so the second finds what the first has
  // left.
  const first = await start({ context });
  await begun(first.page);
  const voice = Array.from(await (await filled()).file('voice'));
  await first.page.evaluate(async (voice) => {
    const engine = globalThis.AudioEnginePlugin!;
    await files.treeWriteBytes('browser', '', 'kept', Uint8Array.from(voice), '');
    const kept = await files.treeOpenReadFd('browser', '', 'kept');
    // This file is written but not committed, so its bytes are stored while no listing names them.
    const half = await files.treeCreateFd('browser', '', 'half', '');
    if (kept.ok) await engine.fileOpen(kept.fd, 'kept');
    if (half.ok) await engine.fileSave('project', '', half.fd);
    await engine.persistSave(true);
  }, voice);
  const stored = (page: Page, put?: string) =>
    page.evaluate(
      (put) =>
        new Promise<{ sounds: number; chunks: number }>((done) => {
          const opening = indexedDB.open('pelmatra');
          opening.onsuccess = () => {
            const work = opening.result.transaction(['sounds', 'audio', 'chunks'], 'readwrite');
            const [sounds, chunks] = ['sounds', 'chunks'].map((name) => work.objectStore(name));
            // The made-up sound goes in within the transaction that counts, and before the counts,
            // so it is included in them.
            if (put) sounds.put({ hash: put, at: 0, rate: 1, channels: 1, frames: 1, format: 'int16' }, put);
            const [soundCount, chunkCount] = [sounds.count(), chunks.count()];
            // The results of both counts are ready once the transaction is complete, and closing
            // the connection leaves nothing open for the next start.
            work.oncomplete = () => {
              opening.result.close();
              done({ sounds: soundCount.result, chunks: chunkCount.result });
            };
          };
        }),
      put,
    );
  // Two sounds: the one from the opened voice and the made-up one that nothing uses. Two chunks:
  // those of the kept file and of the half one.
  expect(await stored(first.page, 'f'.repeat(64))).toEqual({ sounds: 2, chunks: 2 });
  // The first page has to go before the second start, since it still holds the unfinished file
  // open.
  await first.page.close();
  // Workers of the next start see a clock two days ahead, so what was left looks old. A timer of
  // 30000 ms runs after 2000, well within the 20 seconds of the poll, and other delays stay as
  // they are. The real functions are kept first, or the new ones would call themselves.
  await inWorkers(
    context,
    `const [now, later] = [Date.now, setTimeout];
    Date.now = () => now() + 2 * 24 * 3600_000;
    globalThis.setTimeout = (run, ms, ...more) => later(run, ms === 30000 ? 2000 : ms, ...more);`,
  );
  const { page } = await start({ context });
  // One of each is left: the sound that the saved state uses and the chunk of the kept file.
  await expect.poll(() => stored(page), { timeout: 20_000 }).toEqual({ sounds: 1, chunks: 1 });
  expect(await names(page)).toEqual(['kept']);
});
