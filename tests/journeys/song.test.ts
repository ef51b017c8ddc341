/** A song built with fingers, played to its end, jumped in and put in another order while it plays. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { RowId } from '../../vocabulary';
import { begun, type OpenOptions, openApp } from '../app';
import { atOnce, drawn as settled, tapAt } from '../grid';
import { middleOf, touch } from '../touch';

/**
 * Builds songs through the song view and the engine, then plays, reorders and edits them by touch.
 * `openSong` goes to the view through the app's menu, and `fillSong` supplies short rows where a
 * test is not about making them. The order of rows is read twice over: `arranged` takes it from
 * the app's state and `drawn` from the table on the page. The two may differ until an answer has
 * been painted, so most checks poll. As `drawn` has another meaning here, the helper of that name
 * from the grid is imported as `settled`.
 */
declare const app: PelmatraApp;

async function openSong(size: OpenOptions['size'] = 'landscape') {
  const opened = await openApp({ size });
  const { page } = opened;
  await begun(page);
  await page.tap('#app-menu-btn');
  await page.tap('.app-menu-item:has-text("Song")');
  return { ...opened, fingers: await touch(page) };
}

/**
 * The heading is a row as well and has to be left out, so that place 0 is the first entry.
 */
const row = (page: Page, place: number) => page.locator('.song-row:not(.song-thead)').nth(place);
const rows = (page: Page) => page.evaluate(() => app.songArrangement);
const arranged = (page: Page) => page.evaluate(() => app.songArrangement.map(({ id }) => id));
const drawn = (page: Page) =>
  page.$$eval('.song-row[data-row]', (all) => all.map((one) => (one as HTMLElement).dataset.row));

/** Rows of one beat, two passes each. Their pattern would repeat for ever by itself. */
async function fillSong(page: Page, count: number): Promise<string[]> {
  await page.evaluate(async (wanted) => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    for (let at = 0; at < wanted; at++) await send({ op: 'insertSongEntry', before: null });
    // The loop below goes over the app's own list, which holds the new entries and their ids only
    // after this refresh.
    await app._refreshed();
    for (const { id } of app.songArrangement) {
      for (const [field, value] of Object.entries({ repeats: 2, beats: 1, bpm: 80 })) {
        await send({ op: 'setSongEntryField', row: id, field, value });
      }
    }
    await app._refreshed();
  }, count);
  // The last of them is drawn too: no table comes in the place of this one any more.
  await expect
    .poll(() =>
      row(page, count - 1)
        .locator('.song-cell-bpm input')
        .inputValue(),
    )
    .toBe('80');
  return arranged(page);
}

test('four rows are made from nothing, each field as it was typed and as the store keeps it', async () => {
  const { page, errors, fingers } = await openSong('smallPhone');
  await page.tap('text=+ Add first entry');
  // Every pass waits for the new row to be painted, so the next tap does not hit a table about to
  // be replaced.
  for (const count of [2, 3, 4]) {
    await fingers.tap(row(page, 0).locator('.song-ins-btn'));
    await expect.poll(() => drawn(page)).toHaveLength(count);
  }
  // Fills the field without pressing Enter. It is the next tap, on another field or button, that
  // ends the typing and gets the value stored.
  const type = async (place: number, column: string, text: string) => {
    const field = row(page, place).locator(`.song-cell-${column} input`);
    await fingers.tap(field);
    await field.fill(text);
  };
  await type(0, 'rpt', '5000');
  await type(1, 'beats', '2.5');
  await type(2, 'bpm', '97.5');
  await type(2, 'beats', '-3');
  await fingers.tap(row(page, 3).locator('.song-cell-trans select-button'));
  await page.tap('.sel-dialog-opt:has-text("+5")');
  await fingers.tap(row(page, 3).locator('.song-trk-btn'));
  await page.tap('text=All off');
  // `nth` counts from 0, so this switches the second track on again after all were switched off:
  // one of ten plays, and nine are listed as disabled.
  await page.tap('.song-tk-btn >> nth=1');
  await page.tap('text=Close');

  await expect.poll(() => row(page, 3).locator('.song-trk-btn').textContent()).toBe('1 of 10');
  const [first, second, third, fourth] = await rows(page);
  // 5000 passes are held at 999, fractions of beats and tempo are kept, and -3 beats become
  // `null`, which the field shows as empty.
  expect([first.repeats, second.beats, third.bpm, third.beats, fourth.transpose]).toEqual([999, 2.5, 97.5, null, 5]);
  expect(fourth.disabled).toHaveLength(9);
  await expect.poll(() => row(page, 0).locator('.song-cell-rpt input').inputValue()).toBe('999');
  await expect.poll(() => row(page, 2).locator('.song-cell-beats input').inputValue()).toBe('');
  expect(errors).toEqual([]);
});

test('a song plays to its end, each row for its passes, rings out, and stands on its first row again', async () => {
  const { page, errors } = await openSong();
  const ids = await fillSong(page, 3);
  await page.tap('.song-mode-toggle');
  await page.evaluate(() => {
    const seen: string[] = [];
    Object.assign(globalThis, { seen });
    // The app's own painting runs first, so the row and the pass are read from the page as they
    // have just been drawn. Repaints of the same pass are skipped by comparing with the last mark.
    const paint = app._paintSongPointer;
    app._paintSongPointer = function watch(this: PelmatraApp) {
      paint.call(this);
      const live = document.querySelector<HTMLElement>('.song-row-active');
      const mark = live && `${live.dataset.row} ${live.querySelector('.song-cue-rep')?.textContent}`;
      if (mark && seen.at(-1) !== mark) seen.push(mark);
    };
    // Takes the place of the call that silences all notes. If the song ended with it, "cut off"
    // would stand in the list and the comparison below would fail, which is how the ringing out is
    // checked.
    app.engine.allNotesOff = () => seen.push('cut off');
  });
  await page.tap('#play-btn');
  // A song that has not started looks much like one that has ended, so its start has to be seen
  // before the wait for its end.
  await page.waitForFunction(() => app._engineSawPlaying);
  await page.waitForFunction(() => !app.playing && app._transport?.playing === 0);
  const seen = await page.evaluate(() => (globalThis as unknown as { seen: string[] }).seen);
  // Three rows of two passes make six marks, in order: the first row with 1 and 2, then the
  // second, then the third.
  expect(seen).toEqual(ids.flatMap((id) => [`${id} 1`, `${id} 2`]));
  await page.waitForSelector(`.song-row-cued[data-row="${ids[0]}"]`);
  expect(await page.textContent('#song-pos-display')).toBe('0.00/00:00.0');
  expect(errors).toEqual([]);
});

test('a tap queues a row, and rows change places under a playing song', async () => {
  const { page, errors, fingers } = await openSong();
  const ids = await fillSong(page, 4);
  // One beat at 80 BPM takes 0.75 seconds, so 999 passes last over twelve minutes. The song cannot
  // run out of its last row while the test is busy with it.
  await page.evaluate((last) => app._emitSongEntryField(last, 'repeats', 999), ids[3] as RowId);
  await page.tap('.song-mode-toggle');
  await page.tap('#play-btn');
  await page.waitForSelector('.song-row-active');
  await fingers.tap(row(page, 3).locator('.song-cell-cue'));
  await page.waitForSelector(`.song-row-active[data-row="${ids[3]}"]`);

  const grip = await middleOf(row(page, 3).locator('.song-cell-cue'));
  const top = await middleOf(row(page, 0).locator('.song-cell-cue'));
  await fingers.down(1, grip.x, grip.y);
  // Holding the finger still is what lifts the row. A move before this class appears might not
  // count as dragging it.
  await page.waitForSelector('.manage-row-dragging');
  // An answer that comes meanwhile leaves the rows where the finger has taken them.
  await fingers.move(1, grip.x, top.y - 8, 8);
  await page.evaluate((first) => app._emitSongEntryField(first, 'offset', 1), ids[0] as RowId);
  await page.waitForFunction(() => app.songArrangement[0].offset === 1);
  // The fourth row is carried over the other three: from 0, 1, 2, 3 to 3, 0, 1, 2.
  const carried = [ids[3], ...ids.slice(0, 3)];
  expect(await drawn(page)).toEqual(carried);
  await fingers.up(1);
  await expect.poll(() => arranged(page)).toEqual(carried);
  // The playing mark belongs to the row and not to its place, so it has to move to the top with
  // it.
  await page.waitForSelector(`.song-row-active[data-row="${ids[3]}"]`);
  expect(await drawn(page)).toEqual(carried);
  expect(await page.evaluate(() => app.playing && app._songPlaying)).toBe(true);

  // Without the song, its pattern plays on.
  await page.tap('.song-mode-toggle');
  await page.waitForFunction(() => app._transport?.playing === 1 && app._transport.songRow === null);
  expect(await page.isHidden('#song-pos-display')).toBe(true);
  expect(errors).toEqual([]);
});

test('a tap right behind a drag means the row that it touches', async () => {
  const { page } = await openSong();
  const ids = await fillSong(page, 3);
  const tapped = await page.evaluate(async () => {
    // A function and not a list, because the rows change places and the grip at the top has to be
    // looked up again after the drag.
    const grips = () => [...document.querySelectorAll('.song-row[data-row] .song-cell-cue')];
    const fire = (at: EventTarget, type: string, clientY: number) =>
      at.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 7, clientX: 20, clientY }));
    const [first, , last] = grips().map((grip) => grip.getBoundingClientRect());
    fire(grips()[0], 'pointerdown', first.top + 5);
    while (!document.querySelector('.manage-row-dragging')) await new Promise(requestAnimationFrame);
    const asked: unknown[] = [];
    // Requests to jump to a row are noted here and not carried out.
    Object.assign(app.engine, { transportSetSongPointer: (row: RowId | null) => asked.push(row) });
    // Within one turn: the store has not answered the drag.
    fire(document, 'pointerup', last.bottom - 5);
    fire(grips()[0], 'pointerdown', first.top + 5);
    fire(document, 'pointerup', first.top + 5);
    return asked;
  });
  // The first row went to the end, so the second is now at the top and is the one the tap means. A
  // single entry also shows that letting go of the dragged row was not itself taken for a tap.
  expect(tapped).toEqual([ids[1]]);
  await expect.poll(() => arranged(page)).toEqual([ids[1], ids[2], ids[0]]);
});

test('a finger that stays on a ✕ removes row after row, however quick it is', async () => {
  const { page, fingers } = await openSong();
  const ids = await fillSong(page, 5);
  // Measured once: every tap goes to the same spot, and it is the rows that move up beneath it.
  const first = await middleOf(row(page, 0).getByLabel('Remove entry'));
  await atOnce(page);
  for (const left of [4, 3, 2, 1]) {
    await tapAt(fingers, first);
    await expect.poll(() => drawn(page)).toEqual(ids.slice(-left));
  }
});

test('at the end of a long song the row that comes down under a finger on its ✕ is spared once', async () => {
  const { page, fingers } = await openSong();
  const ids = await fillSong(page, 14);
  // Scrolled to its end, the view has nothing below to move up. When a row goes, those above come
  // down instead, and another ✕ arrives under the finger.
  await page.$eval('#song-view', (view) => view.scrollTo(0, view.scrollHeight));
  const cross = await middleOf(row(page, 10).getByLabel('Remove entry'));
  await atOnce(page);
  // The first tap removes the row at index 10 and brings index 9 under the finger. The second tap
  // is ignored, leaving 13, and the third removes that row, so the two taken out at the end are 9
  // and 10.
  for (const left of [13, 13, 12]) {
    await tapAt(fingers, cross);
    await settled(page);
    expect(await drawn(page)).toHaveLength(left);
  }
  expect(await arranged(page)).toEqual(ids.toSpliced(9, 2));
});

test('what is being typed outlives the table around it', async () => {
  const { page, fingers } = await openSong();
  const ids = await fillSong(page, 3);
  await row(page, 1).locator('.song-cell-bpm input').tap();
  await page.keyboard.press('End');
  // A number that is none yet, with the caret inside it.
  await page.keyboard.type('.');
  await page.keyboard.press('ArrowLeft');
  // The text is `80.` and two steps back from its end put the caret between 8 and 0. If the
  // redrawn table lost the text or the caret, the 4 typed next would not give `840.`, nor the 5 at
  // the end `840.5`.
  await page.keyboard.press('ArrowLeft');
  await page.evaluate((last) => app._emitSongEntry('removeSongEntry', { row: last as RowId }), ids[0]);
  await expect.poll(() => drawn(page)).toEqual(ids.slice(1));
  await page.keyboard.type('4');
  await page.keyboard.press('End');
  await page.keyboard.type('5');
  await page.keyboard.press('Enter');
  // The row being edited was the second and has become the first, since the one above it was
  // removed during the typing.
  await page.waitForFunction(() => app.songArrangement[0].bpm === 840.5);

  // The next tap may be on what else takes fingers: a row's grip.
  await row(page, 0).locator('.song-cell-bpm input').fill('97');
  await fingers.tap(row(page, 1).locator('.song-cell-cue'));
  await page.waitForFunction(() => app.songArrangement[0].bpm === 97);
});
