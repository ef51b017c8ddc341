/** Music and notes that leave as files: listened to, written, cancelled, and met again under the same name. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { openGrid } from '../grid';

/**
 * Only the page has this global. Callbacks given to page.evaluate run there and may use it, while
 * code outside them runs in Node, where reading it would throw.
 */
declare const app: PelmatraApp;

/**
 * At 120 beats a minute a beat lasts half a second, so this stands for 48000 frames a second.
 */
const FRAMES_A_BEAT = 24000;

/** Two tracks at 120 beats a minute, and a song of one row that plays them for so many passes. */
async function openMusic(repeats: number) {
  const opened = await openGrid('phone', 16, [0, 1], [14, 2]);
  await opened.page.evaluate(async (passes) => {
    // Turns the engine's callback into a promise, so that an edit can be awaited before the next
    // one builds on it.
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    await send({ op: 'setSlotPatternBeats', slot: app._viewPattern, beats: 4 });
    await send({ op: 'insertSongEntry', before: null });
    // The id of the new row is read from the app's own state, which has to catch up with the
    // engine first.
    await app._refreshed();
    const [{ id: row }] = app.songArrangement;
    await send({ op: 'setSongEntryField', row, field: 'bpm', value: 120 });
    await send({ op: 'setSongEntryField', row, field: 'repeats', value: passes });
    await app._refreshed();
  }, repeats);
  return opened;
}

/**
 * Gives sorted lines such as "song.wav 7". A listing that fails gives an empty list too, so an
 * empty result alone does not tell the two apart.
 */
const files = (page: Page, folder = '') =>
  page.evaluate(async (sub) => {
    const listed = await globalThis.FileStorePlugin!.treeList('browser', sub);
    return listed.ok ? listed.entries.map(({ name, size }) => `${name} ${size}`).sort() : [];
  }, folder);
/**
 * Dialogs can lie on top of each other with equal labels. The last match in the document is the
 * one that gets the tap.
 */
const press = (page: Page, label: string) => page.locator(`button.knob-dialog-btn:text-is("${label}")`).last().tap();
/**
 * Waiting for "detached" also succeeds at once when there is no overlay, so call this only after
 * the overlay has been seen.
 */
const over = (page: Page) => page.waitForSelector('#export-progress', { state: 'detached', timeout: 45_000 });
/** Tells where the files are, and goes when it is answered. */
async function exported(page: Page, answer: 'Done' | 'Download' = 'Done') {
  await page.waitForSelector('.knob-dialog-title:text-matches(" exported$")', { timeout: 45_000 });
  // The message has to be read before the press, which closes the dialog.
  const said = await page.locator('.knob-dialog-msg').textContent();
  await press(page, answer);
  return said;
}
/** What the overlay says. */
const told = (page: Page, text: RegExp) =>
  expect.poll(() => page.locator('#export-progress .knob-dialog-msg').textContent()).toMatch(text);

/** From the open dialog on. */
async function save(page: Page, answer?: 'Keep both' | 'Replace') {
  // The steps follow the dialogs in order: options, file name, then the question about a taken
  // name, if an answer is given for it. It returns with the overlay up and the export still
  // running; exported() or over() waits for its end.
  await press(page, 'Export');
  await page.waitForSelector('.fb-name-field');
  await press(page, 'Save');
  if (answer) await press(page, answer);
  await page.waitForSelector('#export-progress');
}

/**
 * A header of 44 bytes, then 4 bytes a frame, as two channels of 16 bits take. Four beats are
 * 96000 frames, hence 384044 bytes.
 */
const wav = (frames: number) => 44 + 4 * frames;
/**
 * The size is what follows the last space, so spaces inside a name such as "song (2).wav" do no
 * harm.
 */
const sizeOf = (line: string) => Number(line.split(' ').at(-1));

test('a track, a pattern and the song leave as files, and as notes', async () => {
  const { page, errors } = await openMusic(2);
  const slot = await page.evaluate(() => {
    const pattern = app._viewPattern!;
    // The slash cannot stay in a file name. The export is expected to put an underscore in its
    // place.
    app._emitPatternEdit('setSlotName', pattern, { name: 'Verse 1/2' });
    app._emitPatternEdit('setSlotBpm', pattern, { bpm: 120 });
    return app._refreshed().then(() => pattern);
  });
  await page.evaluate((pattern) => app._openPatternActions(pattern), slot);
  await page.tap('.sel-dialog-opt:has-text("Export audio")');
  await page.tap('label:text-is("Add tail")');
  await save(page);
  // The wait for the download starts together with the press. Started after it, the wait could
  // miss the event.
  const [download, said] = await Promise.all([page.waitForEvent('download'), exported(page, 'Download')]);
  expect([download.suggestedFilename(), said]).toEqual(['Verse 1_2.wav', '“Verse 1_2.wav” is kept in this browser.']);
  // A loop is exactly as long as its beats.
  expect(await files(page)).toEqual([`Verse 1_2.wav ${wav(4 * FRAMES_A_BEAT)}`]);

  // The dialog's promise is dropped with void. Returned, it would keep evaluate waiting for
  // presses that only come afterwards.
  await page.evaluate((pattern) => {
    void app._showExportDialog({ kind: 'track', slot: pattern, pad: app._trackIdAt(0)! });
  }, slot);
  await save(page);
  await exported(page);
  await page.evaluate(() => void app._showExportDialog());
  await save(page);
  await exported(page);
  // Sorting puts capitals before small letters, which gives the order One, Verse, song.
  const [track, pattern, song] = await files(page);
  expect([track, pattern, song].map((line) => line.replace(/ \d+$/, ''))).toEqual([
    'One.wav',
    'Verse 1_2.wav',
    'song.wav',
  ]);
  // These two exports keep the tail, so they must outgrow their bare beats: 4 for the track, and
  // two passes of 4 for the song.
  expect(sizeOf(track)).toBeGreaterThan(wav(4 * FRAMES_A_BEAT));
  expect(sizeOf(song)).toBeGreaterThan(wav(8 * FRAMES_A_BEAT));

  // The same music has the same bytes, under its old name and a new one.
  const bytesOf = (name: string) =>
    page.evaluate(async (file) => {
      const read = await globalThis.FileStorePlugin!.treeReadBytes('browser', '', file);
      // The hash is taken in the page, so a short string crosses to the test and not the whole
      // file.
      const hash = await crypto.subtle.digest('SHA-256', (read as unknown as { bytes: Uint8Array<ArrayBuffer> }).bytes);
      return [...new Uint8Array(hash)].join();
    }, name);
  const before = await bytesOf('song.wav');
  // Each round renders the song again. "Replace" puts the result in song.wav, "Keep both" in song
  // (2).wav, so equal hashes show that rendering repeats itself to the byte.
  for (const answer of ['Replace', 'Keep both'] as const) {
    await page.evaluate(() => void app._showExportDialog());
    await save(page, answer);
    await exported(page);
  }
  expect([await bytesOf('song.wav'), await bytesOf('song (2).wav')]).toEqual([before, before]);

  await page.evaluate(() => void app._showMidiExportDialog());
  await press(page, 'Export');
  await page.waitForSelector('.fb-name-field');
  await press(page, 'Save');
  await exported(page);
  // Track, pattern, song, the second song and now the notes.
  expect(await files(page)).toHaveLength(5);
  expect(errors).toEqual([]);
});

test('stems of two kits stand side by side, and a folder that is there is asked about', async () => {
  const { page, errors } = await openMusic(1);
  await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    await send({ op: 'addSongPattern', name: 'Second' });
    await app._refreshed();
    // The ids of the new pattern, kit and track are read back from the state, hence a refresh
    // after each step that makes one.
    const slot = app._snapMeta().currentSongPattern;
    await send({ op: 'addKit', slot, name: 'Other', pads: [] });
    await app._refreshed();
    const { kitId } = app._snapMeta().slots.find(({ id }) => id === slot)!;
    // The name differs from the first kit's "One" only in its capitals. The stems must still get
    // names that differ by more than case, so the kit's name is added to this one.
    await send({ op: 'addTrack', kitId, name: 'ONE', voiceType: 'drum', kind: 'voice', defaultNote: 'c4' });
    await send({ op: 'insertSongEntry', before: null });
    await app._refreshed();
    // A row inserted before null goes to the end, where at(-1) finds it.
    await send({ op: 'setSongEntryPattern', row: app.songArrangement.at(-1)!.id, pattern: slot });
    const pad = app.kits.find(({ id }) => id === kitId)!.pads![0].id;
    await send({ op: 'createStep', slot, pad, step: 0, span: 1, velocity: 0.8 });
    await app._refreshed();
  });
  const stems = async (answer?: 'Keep both') => {
    await page.evaluate(() => void app._showExportDialog());
    // Only stems have a say in the master chain.
    expect(await page.locator('#export-master-row').isVisible()).toBe(false);
    await page.tap('#export-stems-sel');
    await page.tap('.sel-dialog-opt:has-text("one per instrument")');
    await page.waitForSelector('#export-master-row');
    await save(page, answer);
    await exported(page);
  };
  await stems();
  // The stem folder is the only entry at the top by now, listed with a size like a file, which is
  // cut off here.
  const [folder] = (await files(page)).map((line) => line.replace(/ \d+$/, ''));
  const written = await files(page, folder);
  expect(written.map((line) => line.replace(/ \d+$/, ''))).toEqual(['ONE - Other.wav', 'One.wav']);
  await stems('Keep both');
  // The second folder must match in names and in sizes, since the lines hold both.
  expect(await files(page, `${folder} (2)`)).toEqual(written);
  expect(errors).toEqual([]);
});

/** To a worker the disk is full once so many more bytes of files have been written. */
function fillDisk(room: number) {
  const { put } = IDBObjectStore.prototype;
  let left = room;
  IDBObjectStore.prototype.put = function (value, key) {
    // A Blob tells its size, a buffer its byteLength. Only chunks use up the room, but once it is
    // below zero a put to any store throws.
    if (this.name === 'chunks') left -= value.size ?? value.byteLength;
    if (left < 0) throw new DOMException('No room is left.', 'QuotaExceededError');
    return put.call(this, value, key);
  };
}

test('a cancel and a full disk leave the earlier file as it was', async () => {
  // 2000 passes of 4 beats are 4000 seconds of music, long enough to be interrupted halfway.
  const { page } = await openMusic(2000);
  const earlier = await page.evaluate(async () => {
    await globalThis.FileStorePlugin!.treeWriteBytes('browser', '', 'song.wav', new Uint8Array(7), 'audio/wav');
    return ['song.wav 7'];
  });
  await page.evaluate(() => void app._showExportDialog());
  await save(page, 'Replace');
  // A figure that starts with 0.0 does not count yet, so the cancel comes when measuring is truly
  // under way.
  await told(page, /^Measuring tail… (?!0\.0)/);
  // It lies where Replace was: at once it would be the second tap of a double one.
  await page.waitForTimeout(300);
  await press(page, 'Cancel');
  await over(page);

  const withoutTail = async () => {
    await page.evaluate(() => {
      // Without a tail there is nothing to measure. The overlay goes to percentages, and a value
      // from 1 to 99 shows that the render has begun and not ended.
      void app._runOfflineExport({ sampleRate: 48000, bitDepth: 'float', addTail: false });
    });
    await page.waitForSelector('.fb-name-field');
    await press(page, 'Save');
    await press(page, 'Replace');
    await told(page, /^[1-9]\d?%$/);
  };
  await withoutTail();
  await page.keyboard.press('Escape');
  await over(page);
  expect([await files(page), await page.locator('.knob-dialog-overlay').count()]).toEqual([earlier, 0]);

  // All workers of the page get the limit, so it does not matter which one writes. 50 MB is far
  // less than 192 million frames need, so the render must run into it.
  await Promise.all(page.workers().map((worker) => worker.evaluate(fillDisk, 50_000_000)));
  await withoutTail();
  await page.waitForSelector('.knob-dialog-title:text-is("Song export failed")', { timeout: 45_000 });
  expect(await page.locator('.knob-dialog-msg').last().textContent()).toBe('Render failed (code 1)');
  // The third attempt fails by itself and not by a cancel, yet the 7 bytes written at the start
  // are still the only file.
  expect(await files(page)).toEqual(earlier);
});
