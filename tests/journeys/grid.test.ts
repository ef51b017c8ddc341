/** Steps under the fingers: made, widened, moved, pulled, copied, cleared, and all of it taken back. */
import { describe, expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { SIZES } from '../app';
import { drawn, type Entry, openGrid, tapAt } from '../grid';
import { middleOf } from '../touch';

/**
 * Exists in the page, not in this process: it is reached in callbacks that run there, and what
 * they need from here is handed over as an argument.
 */
declare const app: PelmatraApp;

describe.each(['phone', 'landscape'] as const)('at the size of a %s', (size) => {
  test('a finger makes, widens, moves, pulls and clears entries, and undo takes each back', async () => {
    const { page, errors, fingers, press, tap, drag, entries, selected, marked } = await openGrid(size, 16);

    await press(2);
    // The cell shows as active while the finger is still down. The entry itself is read after the
    // lift, once the grid is drawn.
    expect(await marked('active')).toEqual(['0:2']);
    await fingers.up(1);
    expect(await marked('selected')).toEqual(['0:2']);
    await drawn(page);
    expect(await entries()).toEqual([[2, 1]]);

    // A history of the states, one for each edit, that the undo loop at the end walks backwards.
    const steps: Entry[][] = [await entries()];
    const then = async (expected: Entry[]) => {
      expect(await entries()).toEqual(expected);
      steps.push(expected);
    };
    // Drawn over empty cells, a drag makes an entry from the first cell to the last, both
    // included: 6 to 9 gives a length of 4.
    await drag(6, 9);
    await then([
      [2, 1],
      [6, 4],
    ]);
    // Cell 7 is the second of the entry at 6, neither head nor end, so the whole entry moves by
    // the finger's travel: 7 to 9 is two steps, and 6 becomes 8.
    await drag(7, 9);
    await then([
      [2, 1],
      [8, 4],
    ]);
    expect([await selected(), await marked('selected')]).toEqual([[0, 8], ['0:8']]);
    // The entry now covers 8 to 11. Taken by its last cell, it keeps its head and is pulled to end
    // at 13, which makes it 6 long.
    await drag(11, 13);
    await then([
      [2, 1],
      [8, 6],
    ]);
    // Taken by the head, an entry keeps its end, here 13. The finger goes on to 0, but step 2 is
    // occupied, so the head stops at 3 and the length is 13 - 3 + 1 = 11.
    await drag(8, 0);
    await then([
      [2, 1],
      [3, 11],
    ]);
    // Two taps clear the entry at 2, and its neighbour stays. The selection then has no step,
    // which reads as -1.
    await tap(2, 0, 2);
    await then([[3, 11]]);
    expect(await selected()).toEqual([0, -1]);

    // The last state is the one on show, so it is skipped, and an empty grid is added for the time
    // before the first entry. Six edits thus need six undos, and an edit that took two would shift
    // the rest.
    for (const before of [...steps.reverse().slice(1), []]) {
      await page.tap('#undo-btn');
      expect(await entries()).toEqual(before);
    }
    expect(errors).toEqual([]);
  });

  test('held past the edge of its row, a drag turns the page', async () => {
    const { page, fingers, press, slide, entries, marked } = await openGrid(size, 40, [3, 3], [12, 1]);
    await press(4);
    // A page shows columns 0 to 15, so 16 lies just past the edge. Resting there is what turns the
    // page, hence the wait before the finger comes back.
    await slide(16);
    await page.waitForTimeout(650);
    // Column 5 of the second page is step 21. The entry was taken one cell behind its head, so it
    // lands at 20.
    await slide(5);
    // The entry has not moved yet: until the finger lifts, the mark stays with the step it was
    // taken from.
    expect(await marked('seq-step-lifted')).toEqual(['0:3']);
    await fingers.up(1);
    expect(await entries()).toEqual([
      [12, 1],
      [20, 3],
    ]);
    expect(await page.textContent('.page-num')).toBe('2');

    // Its end goes on to the third page, and no further: the track has 40 steps.
    await press(6);
    // Columns count from the page on show, so the press on 6 met step 22, the last of the entry at
    // 20. This is a pull at the end, and the longer wait leaves time for further page turns.
    await slide(16);
    await page.waitForTimeout(1800);
    await slide(15);
    await fingers.up(1);
    // Column 15 of the third page would be step 47, but the end stops at 39, the last step of the
    // track: 39 - 20 + 1 = 20.
    expect(await entries()).toEqual([
      [12, 1],
      [20, 20],
    ]);
  });

  test('an entry runs round the end of its track, and its head does not leave it', async () => {
    const { drag, entries, marked, tap, selected } = await openGrid(size, 12, [4, 4]);
    // Taken at its second cell and dragged to 12, the entry gets its head on 11, the last step.
    // Its other three cells run round to 0, 1 and 2.
    await drag(5, 12);
    expect(await entries()).toEqual([[11, 4]]);
    expect(await marked('seq-step-tail')).toEqual(['0:11']);
    // The entry is drawn in two pieces, and both carry the number of the head. That is why the
    // same mark comes twice.
    expect(await marked('selected')).toEqual(['0:11', '0:11']);
    // The end stays where it is, three steps past 11, while the head goes back to 9: two steps
    // more make a length of 6.
    await drag(11, 9);
    expect(await entries()).toEqual([[9, 6]]);
    // The head is dragged beyond the track and stops at 11, the last step, so the length is 4
    // again.
    await drag(9, 15);
    expect(await entries()).toEqual([[11, 4]]);
    await tap(5);
    // The tap on 5 has taken the selection away. Step 1 belongs to the part that ran round, and a
    // tap there has to select the entry by its head.
    await tap(1);
    expect(await selected()).toEqual([0, 11]);
  });

  test('a still long press copies, and pastes where nothing is', async () => {
    const { page, hold, tap, entries, selected, marked } = await openGrid(size, 16, [4, 3]);
    // Nothing has been copied yet, so this hold on an empty cell makes a plain entry of length 1.
    await hold(8, 1);
    expect(await entries(1)).toEqual([[8, 1]]);
    // Copying marks the entry but leaves the selection on the other track.
    await hold(4);
    expect(await marked('seq-step-copied')).toEqual(['0:4']);
    expect(await selected()).toEqual([1, 8]);
    // With a copy at hand, the same hold on an empty cell pastes it: the new entry has the copied
    // length of 3, and becomes the selected one.
    await hold(1, 1);
    expect(await entries(1)).toEqual([
      [1, 3],
      [8, 1],
    ]);
    expect(await selected()).toEqual([1, 1]);
    await tap(12, 1);
    // Three undos for the tap, the paste and the first entry. The copy changed no entries and
    // takes up none of them.
    for (const left of [
      [
        [1, 3],
        [8, 1],
      ],
      [[8, 1]],
      [],
    ]) {
      await page.tap('#undo-btn');
      expect(await entries(1)).toEqual(left);
    }
  });
});

test('two fingers on the grid do not mind each other, and a cancelled one leaves nothing', async () => {
  const { fingers, press, slide, entries, marked } = await openGrid('landscape', 16, [4, 3]);
  await press(5);
  await slide(8);
  await press(10, 1, 2);
  await slide(12, 1, 2);
  await fingers.up(2);
  // Finger 2 has lifted and its entry of 10 to 12 is there, while the move under finger 1 is still
  // pending and track 0 reads as before.
  expect([await entries(0), await entries(1)]).toEqual([[[4, 3]], [[10, 3]]]);
  expect(await marked('seq-step-lifted')).toEqual(['0:4']);
  // The drag of finger 1 goes on after the other's lift. Taken at 5, one behind the head, the
  // entry follows to 9 and starts at 8.
  await slide(9);
  await fingers.up(1);
  expect(await entries()).toEqual([[8, 3]]);

  // One finger moves an entry and the other is about to make one. The cancel has to drop both, in
  // the entries and in what is drawn.
  await press(9);
  await slide(2);
  await press(14, 1, 2);
  await fingers.cancel();
  expect([await entries(0), await entries(1)]).toEqual([[[8, 3]], [[10, 3]]]);
  expect(await marked('active')).toEqual(['0:8', '1:10']);
});

test('what a finger began on one pattern changes no other that comes under it', async () => {
  const { page, fingers, press, slide, entries } = await openGrid('landscape', 16, [4, 3]);
  const show = (place: number) =>
    page.evaluate(async (pos) => {
      app._setViewedSlot(pos, { follow: true });
      await app._refreshed();
    }, place);
  await page.evaluate(async () => {
    // The new pattern is a clone, so it has the same entry at 4. A drag that was wrongly carried
    // over would find something to move there too.
    const edit = { op: 'addSongPattern', name: 'Next', cloneFrom: app._viewPattern };
    await new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    await app._refreshed();
  });
  const next = await page.evaluate(() => app._snapMeta().slots.findIndex(({ name }) => name === 'Next'));
  // The first pair takes hold of the entry, the second begins a new one on empty cells. Both are
  // lifted after the pattern has changed under them.
  for (const [from, to] of [
    [5, 9],
    [10, 12],
  ]) {
    await show(0);
    await drawn(page);
    await press(from);
    await slide(to);
    await show(next);
    await fingers.up(1);
    expect(await entries()).toEqual([[4, 3]]);
  }
  await show(0);
  expect(await entries()).toEqual([[4, 3]]);
});

test('a device that is turned under a drag undoes it', async () => {
  const { page, fingers, press, slide, entries } = await openGrid('phone', 16, [4, 3]);
  await press(8);
  await slide(10);
  // The finger stays down while the layout changes. Lifted without the turn, it would have left an
  // entry of 8 to 10.
  await page.setViewportSize(SIZES.landscape);
  await page.waitForFunction(() => !app.portraitMode);
  await fingers.up(1);
  expect(await entries()).toEqual([[4, 3]]);
});

test('upright, a sideways drag from a cell scrolls the tracks and changes nothing', async () => {
  const { page, fingers, entries } = await openGrid('phone', 16, [4, 3]);
  await page.evaluate(async () => {
    const kitId = app._curKitId();
    // Eight more tracks make the grid wider than an upright phone, as it needs something to
    // scroll.
    for (let more = 0; more < 8; more++) {
      const edit = { op: 'addTrack', kitId, name: `More ${more}`, voiceType: 'poly', kind: 'voice', defaultNote: 'c4' };
      await new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    }
  });
  await drawn(page);
  const cell = page.locator('.seq-step[data-pad="2"][data-step="6"]');
  await fingers.drag(cell, -150, 4);
  await expect.poll(() => page.$eval('#steps-area', (grid) => grid.scrollLeft)).toBeGreaterThan(50);
  // Neither the entry that was there nor the track under the finger has changed, and the count
  // below finds no stray cell drawn as active.
  expect([await entries(0), await entries(2)]).toEqual([[[4, 3]], []]);
  expect(await page.$$eval('.seq-step.active', (cells) => cells.length)).toBe(1);

  // Beyond the first track the browser takes it now and then for the way back in its history, and the app stays.
  await fingers.tap(page.locator('.kb-white').nth(2));
  const address = page.url();
  for (let turn = 0; turn < 2; turn++) {
    // Two drags of 250 go further than the 150 of the way out, so they push against the start of
    // the grid, where a browser may read them as a step back.
    await fingers.drag(page.locator('.seq-step[data-pad="1"][data-step="6"]'), 250, 4);
    await page.waitForTimeout(400);
  }
  expect([page.url(), await page.$eval('#steps-area', (grid) => grid.scrollLeft)]).toEqual([address, 0]);
});

test('a track name selects at a tap, mutes at two and solos when held', async () => {
  const { page, fingers } = await openGrid('phone', 16, [4, 3]);
  const name = page.locator('.seq-pad-btn[data-pad="1"]');
  // Leaves the classes that tell the state, sorted, so that the order in which they were added
  // does not matter.
  const marks = () =>
    name.evaluate(({ classList }) => [...classList].filter((mark) => !mark.startsWith('seq-')).sort());
  await tapAt(fingers, await middleOf(name), 2);
  await expect.poll(marks).toEqual(['pad-muted', 'sb-target', 'selected']);
  // Solo comes on top of the mute, and neither the mute nor the selection is lost by holding.
  await fingers.longPress(name);
  await expect.poll(marks).toEqual(['pad-muted', 'pad-soloed', 'sb-target', 'selected']);
});
