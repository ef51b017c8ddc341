/** Fingers faster than the machine: nothing they do is lost, doubled, or left on the screen as something else. */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { atOnce, drawn, type Entry, openGrid, tapAt } from '../grid';
import { middleOf } from '../touch';

declare const app: PelmatraApp;
/** Presses that have got past those who drop what nobody means. */
declare let heard: number;

const SIZES = ['phone', 'landscape'] as const;

/**
 * The edits go one by one, each after the engine has called back for the last, and the grid is
 * drawn before this returns. Callers can measure the new rows at once.
 */
async function addTracks(page: Page, count: number): Promise<void> {
  await page.evaluate(async (more) => {
    for (let track = 0; track < more; track++) {
      const edit = { op: 'addTrack', kitId: app._curKitId(), name: `More ${track}`, voiceType: 'poly', kind: 'voice' };
      await new Promise((done) => app.engine.applyEdit(JSON.stringify({ ...edit, defaultNote: 'c4' }), done));
    }
  }, count);
  await drawn(page);
}

test('two thumbs at full speed lose none of 200 taps', async () => {
  const { page, fingers, entries } = await openGrid('laptop', 16);
  await addTracks(page, 5);
  const places = await page.evaluate(() =>
    app._snapPads().map((_, track) => {
      const { left, top, width, height } = app._stepRowWrap(track)!.getBoundingClientRect();
      return { left, top: top + height / 2, column: width / 16 };
    }),
  );
  // Cells are counted down the tracks first: cell 37 is track 37 % 7 = 2 and column floor(37 / 7)
  // = 5, and its middle lies 5.5 columns from the left.
  const middle = (cell: number) => {
    const { left, top, column } = places[cell % 7];
    return { x: left + column * (Math.floor(cell / 7) + 0.5), y: top };
  };
  for (let round = 0; round < 2; round++) {
    // The thumbs take turns, each press 0 to 45 ms after the last lift, and rows are redrawn all the while.
    const sent: Promise<void>[] = [];
    for (let tap = 0; tap < 100; tap++) {
      // 37 and 112 share no factor, so the 100 taps of a round fall on 100 different cells of the
      // 7 x 16. A cell hit twice would spoil the count.
      const { x, y } = middle((tap * 37) % 112);
      // Not awaited, so that a slow answer to one press cannot hold up the next. The promises are
      // gathered and awaited together before anything is counted.
      sent.push(fingers.down(1 + (tap % 2), x, y));
      await page.waitForTimeout(15);
      sent.push(fingers.up(1 + (tap % 2)));
      await page.waitForTimeout((tap * 7) % 46);
    }
    await Promise.all(sent);
    const counts: number[] = [];
    for (let track = 0; track < 7; track++) counts.push((await entries(track)).length);
    expect(counts.reduce((sum, count) => sum + count)).toBe(100);
    // The second round taps the same cells, so they have to be empty again, or its taps would meet
    // the entries of the first.
    await page.evaluate(async () => {
      for (const { id } of app._snapPads()) app._emitSlotTrackEdit('clearTrack', app._viewPattern, id, {});
    });
    await drawn(page);
  }
});

describe.each(SIZES)('at the size of a %s', (size) => {
  test('the first tap after a swift swipe counts', async () => {
    const { page, fingers, press, slide, entries } = await openGrid(size, 16);
    for (let round = 0; round < 3; round++) {
      await press(1);
      await slide(9);
      await fingers.up(1);
      await page.waitForTimeout(200);
      // This is the tap in question. The swipe has drawn an entry, and it would still be there if
      // the tap on Undo were lost.
      await fingers.tap(page.locator('#undo-btn'));
      expect(await entries()).toEqual([]);
    }
  });

  test('an entry is pulled before the store has told of it', async () => {
    const { page, late, press, slide, tap, fingers, entries, marked } = await openGrid(size, 16);
    // The engine answers 400 ms late from here on, so the second press comes down on an entry that
    // the store has not yet confirmed.
    await late(400);
    await tap(2);
    await press(2);
    await slide(5);
    await fingers.up(1);
    await page.waitForTimeout(1500);
    // An entry is its first step and its length: pulled from 2 to 5 it covers 2, 3, 4 and 5, hence
    // 4. One active cell shows that the press has made no second entry.
    expect([await entries(), await marked('active')]).toEqual([[[2, 4]], ['0:2']]);
    await late(0);
    await expect.poll(() => drawnEntries(page)).toEqual([[2, 4]]);
  });
});

/** Entries as the grid shows them. */
const drawnEntries = (page: Page): Promise<Entry[]> =>
  page.$$eval('.seq-step.active[data-pad="0"]', (cells) =>
    (cells as HTMLElement[]).map(({ dataset, style }) => {
      // The length is read from the two grid lines: `5 / 9` gives 9 - 5 = 4. The style must name
      // both lines, or the length is NaN.
      const [from, to] = style.gridColumn.split('/').map(Number);
      return [Number(dataset.step), to - from] as const;
    }),
  );

test('what the store refuses does not stay drawn', async () => {
  const { page, press, slide, fingers, entries, marked } = await openGrid('landscape', 16, [12, 2]);
  // Compares the grid with the store once it has settled, checks that no cell is still marked as
  // lifted, and gives the number of entries for the caller to judge.
  const asStored = async () => {
    const stored = await entries();
    await expect.poll(() => drawnEntries(page)).toEqual(stored);
    expect(await marked('seq-step-lifted')).toEqual([]);
    return stored.length;
  };
  // Two fingers on one empty cell, where the first to lift makes the entry.
  await press(2);
  // The same cell of track 0 again, by finger 2. When finger 1 lifts, the other is still holding a
  // cell that was empty as it came down.
  await press(2, 0, 2);
  await fingers.up(1);
  await drawn(page);
  await slide(6, 0, 2);
  await fingers.up(2);
  // The entry at 12 that the grid was opened with, and the one made by the two fingers.
  expect(await asStored()).toBe(2);

  // An entry goes while it is dragged.
  await press(12);
  await slide(9);
  await page.evaluate(() => {
    // Sent straight to the engine while finger 1 still drags the entry at 12, so the app learns of
    // it from outside its own gesture.
    const edit = { op: 'clearStep', slot: app._viewPattern, pad: app._trackIdAt(0), step: 12 };
    app.engine.applyEdit(JSON.stringify(edit), () => {});
  });
  await drawn(page);
  // The drag goes on although its entry has gone. It must not bring it back: the entry made before
  // is the one left.
  await slide(8);
  await fingers.up(1);
  expect(await asStored()).toBe(1);
});

test('a name is muted by two taps in a row, not by two taps', async () => {
  const { page, fingers } = await openGrid('landscape', 16);
  const places = ['.seq-pad-btn[data-pad="0"]', '.seq-pad-btn[data-pad="1"]', '.seq-step[data-step="3"]'];
  const [onOne, onTwo, onStep] = await Promise.all(places.map((place) => middleOf(page.locator(place).first())));
  // Two taps on the first name with another between them, once on the second name and once on a
  // cell. Neither makes a pair, so nothing may be muted after both rounds.
  for (const between of [onTwo, onStep]) {
    await Promise.all([onOne, between, onOne].map((place) => tapAt(fingers, place)));
    await drawn(page);
    // Long enough that the last tap of one round and the first of the next are not taken for two
    // in a row.
    await page.waitForTimeout(500);
  }
  await drawn(page);
  expect(await page.locator('.pad-muted').count()).toBe(0);
  // A third tap mutes back.
  for (const muted of [0, 1, 0]) {
    // The first tap stands alone and mutes nothing, and the second makes the pair. The size of the
    // muted set is therefore 0, 1 and 0 again.
    await tapAt(fingers, onOne);
    await expect.poll(() => page.evaluate(() => app.mutedPads.size)).toBe(muted);
  }
});

test('a list that glides is only stopped by a touch, and the next one counts', async () => {
  const { page, fingers, entries } = await openGrid('phone', 16);
  await addTracks(page, 12);
  const made = async () => {
    const counts: number[] = [];
    // The tap may fall on any row, so the entries of all 14 tracks are added up, the two at the
    // start and the twelve new ones.
    for (let track = 0; track < 14; track++) counts.push((await entries(track)).length);
    return counts.reduce((sum, count) => sum + count);
  };
  const { x, y } = await middleOf(page.locator('#steps-area'));
  await page.evaluate(() => {
    let scrolledAt = 0;
    document.getElementById('steps-area')!.addEventListener('scroll', ({ timeStamp }) => (scrolledAt = timeStamp));
    // A press within 60 ms of the last scroll event has met a list that was still moving. Both
    // times are event time stamps, so they are on one clock.
    const press = ({ timeStamp }: Event) => Object.assign(globalThis, { stoppedIt: timeStamp - scrolledAt < 60 });
    // Listens while the event is on its way down, so that a handler further in cannot keep the
    // press from being noted.
    addEventListener('pointerdown', press, true);
  });
  // A busy machine may make no flick of one, or let it end too soon.
  for (let way = -1, stopped = false; !stopped; way = -way) {
    await fingers.down(1, x - 80 * way, y);
    // Nine moves of 20 px from where the finger came down 80 px off the middle: 180 px in all, and
    // then it lifts without resting, which makes a flick.
    for (let at = 60; at >= -100; at -= 20) await fingers.move(1, x - at * way, y);
    await fingers.up(1);
    await page.waitForTimeout(30);
    await tapAt(fingers, { x, y });
    stopped = await page.evaluate('stoppedIt');
    const count = await made();
    if (stopped) expect(count).toBe(0);
    else if (count) await fingers.tap(page.locator('#undo-btn'));
    await page.waitForTimeout(300);
  }
  const cell = await page.evaluate(() => {
    const area = document.getElementById('steps-area')!.getBoundingClientRect();
    const cells = [...document.querySelectorAll('.seq-step[data-track]')].map((one) => one.getBoundingClientRect());
    // At least 60 px from the left and right edges of the area, so that the cell is in full view
    // wherever the list has stopped.
    const inside = cells.find(({ left, right }) => left > area.left + 60 && right < area.right - 60)!;
    return { x: inside.x + inside.width / 2, y: inside.y + inside.height / 2 };
  });
  await tapAt(fingers, cell);
  await expect.poll(made).toBe(1);
});

test('the bar over the grid waits for the finger, and then shows what has changed', async () => {
  const { page } = await openGrid('laptop', 16);
  // Changes the volume of the kit and waits for the refresh and for a frame on either side of it,
  // so that a bar which did not wait for the finger would have been redrawn by then.
  const turn = (value: number) =>
    page.evaluate(async (volume) => {
      const edit = { op: 'setKitParam', pad: app._trackIdAt(0), name: 'volume', value: volume };
      await new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
      await new Promise(requestAnimationFrame);
      await app._refreshed();
      await new Promise(requestAnimationFrame);
    }, value);
  const project = page.locator('.kp-project');
  for (const control of ['.kp-pat-sel', '.kp-edit-pat', '.kp-edit-proj']) {
    const { x, y } = await middleOf(page.locator(control));
    await page.mouse.move(x, y);
    await page.mouse.down();
    // The selectors are 11, 12 and 13 characters long, which gives 0.275, 0.3 and 0.325: another
    // volume each time, and so a real change.
    await turn(control.length / 40);
    await page.evaluate((name) => {
      // The project takes the selector as its name, which is easy to look for: absent while the
      // button is held, and there once it is let go.
      app._emitEdit('setProjectName', { name });
    }, control);
    await drawn(page);
    expect(await project.textContent()).not.toBe(control);
    await page.mouse.up();
    await expect.poll(() => project.textContent()).toBe(control);
    // Just the first of the three opens a list, which has to be closed before the next button can
    // be pressed.
    if (control !== '.kp-pat-sel') continue;
    await page.waitForSelector('#list-reorder-dialog');
    await page.keyboard.press('Escape');
  }
  // Set by the last press, on the pencil of the project. It counted although the project had
  // changed while the button was down.
  expect(await page.evaluate(() => app.sidebarMode)).toBe('project');
});

test('two thumbs press two buttons, however they overlap', async () => {
  const { page, fingers } = await openGrid('landscape', 16);
  const [name, pencil] = await Promise.all(
    ['.seq-pad-btn[data-pad="1"]', '.kp-edit-proj'].map((place) => middleOf(page.locator(place))),
  );
  // All four are sent without waiting in between, so the second thumb is down before the first is
  // up. Each lift must count for its own button.
  await Promise.all([
    fingers.down(1, name.x, name.y),
    fingers.down(2, pencil.x, pencil.y),
    fingers.up(1),
    fingers.up(2),
  ]);
  await expect.poll(() => page.evaluate(() => [app.selectedPad, app.sidebarMode])).toEqual([1, 'project']);
});

test('a button under one thumb is pressed, also when the other has a list laid over it', async () => {
  const { page, fingers, tap, entries } = await openGrid('phone', 16);
  await tap(2);
  expect(await entries()).toEqual([[2, 1]]);
  // Both are measured beforehand, as the list that opens may cover them.
  const [undo, pattern] = [await middleOf(page.locator('#undo-btn')), await middleOf(page.locator('.kp-pat-sel'))];
  await fingers.down(1, pattern.x, pattern.y);
  await fingers.down(2, undo.x, undo.y);
  // This lift opens the list while finger 2 is still on Undo. That finger came down before the
  // list was there, so its own lift belongs to the button.
  await fingers.up(1);
  await page.waitForSelector('#list-reorder-dialog');
  await fingers.up(2);
  await expect.poll(() => entries()).toEqual([]);
  // The second lift has undone the entry, and it must not also have closed the list or picked
  // something in it.
  expect(await page.locator('#list-reorder-dialog').count()).toBe(1);
});

test('cells and buttons answer one hand while the other rests on a panel that it has scrolled', async () => {
  const { page, fingers, tap, drag, entries } = await openGrid('landscape', 16);
  await page.evaluate(() => {
    app._padSidebarTabByTrack.set(app._trackIdAt(0)!, 'voice');
    app._selectPad(app._trackIdAt(0)!);
  });
  const { x, y } = await middleOf(page.locator('.sidebar-gutter'));
  const scrolled = () => page.$eval('#sidebar', ({ scrollTop }) => scrollTop);
  await fingers.down(7, x, y);
  // Finger 7 scrolls the panel up by 80 px and then stays down until the end, so every tap and
  // drag in between is made beside a resting hand.
  await fingers.move(7, x, y - 80, 8);
  await expect.poll(scrolled).toBeGreaterThan(0);
  await tap(3);
  await drag(6, 8);
  await expect
    .poll(() => entries())
    .toEqual([
      [3, 1],
      [6, 3],
    ]);
  // Takes back the drag alone. The tap before it was a change of its own and stays.
  await fingers.tap(page.locator('#undo-btn'));
  await expect.poll(() => entries()).toEqual([[3, 1]]);
  await fingers.up(7);
});

type Grid = Awaited<ReturnType<typeof openGrid>>;

/** What the other thumb does, and what the panel shows of it then. */
const MEANWHILE: Readonly<Record<string, readonly [act: (grid: Grid) => Promise<void>, panel: string]>> = {
  'sets a step': [
    async ({ tap, entries }) => {
      await tap(3);
      await expect.poll(() => entries()).toEqual([[3, 1]]);
    },
    'Add note',
  ],
  'picks a pattern': [
    async ({ page, fingers }) => {
      // Kept so that the wait below can tell when another pattern is in view.
      const before = await page.evaluate(() => app._viewPattern);
      // By finger 2, as finger 7 is holding the knob all the while.
      await fingers.tap(page.locator('.kp-pat-sel'), 2);
      await fingers.tap(page.locator('.manage-row:not(.manage-row-current) .manage-label').first(), 2);
      await expect.poll(() => page.evaluate(() => app._viewPattern)).not.toBe(before);
      await drawn(page);
    },
    'BPM',
  ],
};

test.each(Object.entries(MEANWHILE))(
  'a knob is turned on while the other thumb %s, and the panel follows when it is let go',
  async (_, [act, panel]) => {
    const grid = await openGrid('landscape', 16);
    const { page, fingers } = grid;
    await page.evaluate(() => {
      app._padSidebarTabByTrack.set(app._trackIdAt(0)!, 'voice');
      app._selectPad(app._trackIdAt(0)!);
    });
    // A track that has no decay of its own counts as 0.3, so that there is a number to compare
    // with before the first turn.
    const level = () => page.evaluate(() => Number(app._padParams(0).voiceDecay ?? 0.3));
    const { x, y } = await middleOf(page.locator('#sidebar .knob-wrap', { hasText: 'Decay' }).first().locator('svg'));
    const before = await level();
    await fingers.down(7, x, y);
    await fingers.move(7, x, y - 30, 4);
    await act(grid);
    const then = await level();
    await fingers.move(7, x, y - 90, 6);
    await fingers.up(7);
    // The first 30 px raised the level by `then - before`, and the 60 px after it must add more
    // than that again: from 0.3 to 0.4 at first means above 0.5 at the end. A knob that had lost
    // the finger would stay at `then`.
    await expect.poll(level).toBeGreaterThan(then + (then - before));
    // While the knob was held the panel had to stay as it was. What the other thumb has done shows
    // in it after the lift.
    await expect.poll(() => page.locator('#sidebar').textContent()).toContain(panel);
  },
);

test('Back is heard while two thumbs play, however they slide over the keys', async () => {
  const { page, fingers } = await openGrid('phone', 16);
  const [low, high] = await Promise.all([0, 4].map((key) => middleOf(page.locator('.kb-white').nth(key))));
  await fingers.tap(page.locator('.kb-white').first());
  const plays: Record<string, () => Promise<void>> = {
    'overlapping presses': async () => {
      await fingers.down(1, low.x, low.y);
      await fingers.down(2, high.x, high.y);
      await fingers.up(1);
      await fingers.up(2);
    },
    'a slide': async () => {
      await fingers.down(1, low.x, low.y);
      await fingers.move(1, high.x, high.y, 5);
      await fingers.up(1);
    },
  };
  const heading = await page.evaluate(() => {
    app._openSidebarPanel();
    // The heading can be measured only with the panel open, which is why the third way to play is
    // added after the other two.
    const { left, top } = document.querySelector('#sidebar h4')!.getBoundingClientRect();
    return { x: left + 5, y: top + 5 };
  });
  plays['a drag sideways'] = async () => {
    await fingers.down(1, heading.x, heading.y);
    await fingers.move(1, heading.x + 90, heading.y, 5);
    await fingers.up(1);
  };
  const closed: Record<string, boolean> = {};
  for (const [name, play] of Object.entries(plays)) {
    // Opened again for each way to play, as going back is meant to have closed it the time before.
    await page.evaluate(() => app._openSidebarPanel());
    await play();
    await page.evaluate(() => history.back());
    await page.waitForTimeout(500);
    closed[name] = await page.evaluate(() => !app._drawerOpen());
  }
  // Compared as a whole, so that a failure names the way of playing after which Back was not
  // heard.
  expect(closed).toEqual({ 'overlapping presses': true, 'a slide': true, 'a drag sideways': true });
});

test.each([0, 300])(
  'the panel of a step takes back what a key has put there, with the engine %i ms late',
  async (lag) => {
    const { page, fingers, late, tap } = await openGrid('landscape', 16);
    const notes = () =>
      page.evaluate(() => app._curSlot.tracks[0].pattern.steps[3].notes.map(({ noteNum }) => noteNum));
    const shown = () =>
      page.$$eval('#sidebar .sb-note-sel', (picks) => picks.map((pick) => Number((pick as HTMLSelectElement).value)));
    const key = await middleOf(page.locator('.kb-white').nth(2));
    // Set before the tap, so that the cell itself is also confirmed late and the key comes while
    // the engine is still telling of it.
    await late(lag);
    await tap(3);
    // A late engine is just telling of the cell.
    await page.waitForTimeout(400);
    await tapAt(fingers, key);
    // The cell just tapped is selected, so the key adds a note to it: two in the store, and then
    // the same two in the pickers of the panel.
    await expect.poll(async () => (await notes()).length).toBe(2);
    await expect.poll(shown).toEqual(await notes());
    await fingers.tap(page.locator('.step-note-del').last());
    await expect.poll(async () => (await notes()).length).toBe(1);
    await drawn(page);
    // Compares the notes and not just their number: a panel that had dropped the wrong row would
    // still show one.
    expect(await shown()).toEqual(await notes());
  },
);

test('a key that writes into a step has only its row drawn, and the panel when the drawer opens', async () => {
  const { page, fingers, tap } = await openGrid('phone', 16, [3, 1]);
  const notes = () => page.evaluate(() => app._curSlot.tracks[0].pattern.steps[3].notes.length);
  await fingers.tap(page.locator('.seq-pad-btn[data-pad="0"]'));
  await tap(3);
  await drawn(page);
  // The first class of what is marked tells what it is. With the step as the sole target, the key
  // writes there.
  expect(await page.$$eval('.sb-target', (marked) => marked.map(({ className }) => className.split(' ')[0]))).toEqual([
    'seq-step',
  ]);
  // Holds on to the elements themselves. Had the other row or the panel been drawn anew, these
  // would have been replaced and no longer be connected.
  const others = await page.$$('.seq-pad-row[data-pad="1"], #sidebar > .sidebar-gutter');
  await fingers.tap(page.locator('.kb-white').nth(2));
  await expect.poll(notes).toBe(2);
  await drawn(page);
  expect(await page.locator('.seq-step[data-step="3"] .step-note').count()).toBe(2);
  expect(await Promise.all(others.map((part) => part.evaluate(({ isConnected }) => isConnected)))).toEqual([
    true,
    true,
  ]);
  // The closed drawer was left as it was, so its pickers have to be brought up to date as it
  // opens.
  await fingers.tap(page.locator('#sidebar-handle'));
  await expect.poll(() => page.locator('#sidebar .sb-note-sel').count()).toBe(2);
});

test('the panel of a step shows a new note also when another one has gone meanwhile', async () => {
  const { page, late, tap } = await openGrid('landscape', 16);
  const notes = () => page.evaluate(() => app._curSlot.tracks[0].pattern.steps[3].notes.length);
  // The event goes straight to the button, without a pointer and without the checks that a real
  // click waits for, so it is not delayed while the panel changes.
  const press = (button: string) => page.locator(button).first().dispatchEvent('click');
  await tap(3);
  await press('.note-add-btn');
  await expect.poll(notes).toBe(2);
  await late(300);
  await press('.note-add-btn');
  // A late engine is just telling of the note.
  await page.waitForTimeout(450);
  // Comes when the engine has just told of the third note. One note goes as another arrives, so
  // the number is 2 as before, and a panel that went by the number alone would miss the change.
  await press('.step-note-del');
  await page.waitForTimeout(1500);
  expect([await notes(), await page.locator('.step-note-del').count()]).toEqual([2, 2]);
});

test('the next tap in a list counts as soon as a row has been moved', async () => {
  const { page, fingers, late } = await openGrid('phone', 16);
  await page.evaluate(() => app._openTrackList());
  const row = (name: string) => page.locator('.manage-row', { hasText: name });
  await late(150);
  // Taken before the rows change places. The tap below goes to this spot, whichever row lies there
  // by then.
  const { x, y } = await middleOf(row('Two').locator('.manage-label'));
  // Dragged down by 60 px from its handle, which takes the first row past the second.
  await fingers.longPress(row('One').locator('.manage-handle'), 0, 60);
  // Drawn anew when the engine has answered.
  await page.waitForFunction(() => app._trackLabel(0) === 'Two');
  await page.waitForTimeout(60);
  await tapAt(fingers, { x, y });
  // A tap on a label closes the list, so its going away shows that the tap was heard although the
  // rows had just been drawn anew.
  await page.waitForSelector('#list-reorder-dialog', { state: 'detached' });
});

test('after an undo a key only plays', async () => {
  const { page, fingers, tap, entries, selected } = await openGrid('landscape', 16);
  await tap(3);
  await expect.poll(() => entries()).toEqual([[3, 1]]);
  await fingers.tap(page.locator('#undo-btn'));
  await expect.poll(() => entries()).toEqual([]);
  // The track is still selected, but -1 stands for no step: the entry has gone, and a key has
  // nothing to write into.
  expect(await selected()).toEqual([0, -1]);
  await fingers.tap(page.locator('.kb-white').nth(2));
  expect(await entries()).toEqual([]);
  // The key has put no change of its own into the history, so the undone entry can still be
  // brought back.
  expect(await page.locator('#redo-btn').isEnabled()).toBe(true);
});

test('an entry that the other thumb takes back is not dragged on, and leaves nothing selected', async () => {
  const { page, fingers, press, slide, tap, entries, selected } = await openGrid('landscape', 16);
  await tap(2);
  expect(await entries()).toEqual([[2, 1]]);
  await page.evaluate(() => app._selectPad(app._trackIdAt(0)!));
  // Once the finger stays in the cell that it pressed, and once it has dragged the entry on to
  // step 6 before the other takes it back.
  for (const far of [2, 6]) {
    await press(2);
    await slide(far);
    await fingers.tap(page.locator('#undo-btn'), 2);
    await expect.poll(() => page.locator('.seq-step.active[data-pad="0"]').count()).toBe(0);
    await fingers.up(1);
    expect([await entries(), (await selected())[1]]).toEqual([[], -1]);
    await fingers.tap(page.locator('#redo-btn'));
    // The entry comes back one step long. So the lift after the undo has neither written the drag
    // nor lost what could be redone, and the next round starts as this one did.
    expect(await entries()).toEqual([[2, 1]]);
  }
});

describe('a curve under one thumb', () => {
  /** A lane across, and how its middle point and the history stand. */
  async function openCurve() {
    const { page, fingers } = await openGrid('landscape', 16);
    await page.evaluate(async () => {
      const track = app._trackIdAt(0)!;
      const points = [0.2, 0.5, 0.8].map((t) => ({ t, v: 0.5, b: 0 }));
      const lane = { target: 'gain', stepCount: 16, lengthBeats: 4, snapToSteps: false, points };
      const edit = { op: 'addLane', slot: app._viewPattern, pad: track, lane };
      await new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
      await app._refreshed();
      app._padSidebarTabByTrack.set(track, 'track');
      app._selectPad(track);
    });
    await fingers.tap(page.locator('.auto-lane .env-curve-preview').first());
    const curve = page.locator('.lane-curve .auto-curve-bg');
    await middleOf(curve);
    const box = (await curve.boundingBox())!;
    // Screen heights grow downwards and values upwards: in a box 200 px high that starts at 100,
    // the value 0.9 lies at 100 + 200 * 0.1 = 120.
    const height = (v: number) => box.y + box.height * (1 - v);
    const middle = async () => {
      await drawn(page);
      const { lane, depth } = await page.evaluate(() => ({
        lane: app._lanesOf(app._curSlot, 0)![0],
        depth: app._snap('history')!.undoDepth,
      }));
      // Rounded to tenths, as a finger moves by pixels and does not hit a value exactly.
      return [Math.round(10 * lane.points[1].v) / 10, depth] as const;
    };
    const [, before] = await middle();
    const x = box.x + box.width / 2;
    await fingers.down(1, x, height(0.5));
    await fingers.move(1, x, height(0.9), 5);
    // One change is already in the history while the finger is still down. The tests below start
    // from there.
    await expect.poll(middle).toEqual([0.9, before + 1]);
    // The finger is not lifted here. A test goes on with `drawTo` and has to lift it itself.
    return { page, fingers, middle, before, drawTo: (v: number) => fingers.move(1, x, height(v), 2) };
  }

  test('an undo by the other takes back what it was drawn to, and the rest of the drag is another change', async () => {
    const { page, fingers, middle, before, drawTo } = await openCurve();
    await fingers.tap(page.locator('#undo-btn'), 2);
    await expect.poll(middle).toEqual([0.5, before]);
    // The same finger, still down, draws on after the undo. This has to become a new change, so
    // the history stands at one more again and not at two.
    await drawTo(0.1);
    await fingers.up(1);
    await expect.poll(middle).toEqual([0.1, before + 1]);
    await fingers.tap(page.locator('#undo-btn'));
    await expect.poll(middle).toEqual([0.5, before]);
  });

  test('is one change to its last bit, whatever the other turns meanwhile', async () => {
    const { page, fingers, middle, before, drawTo } = await openCurve();
    await fingers.tap(page.locator('#sidebar .sb-range-input').first(), 2);
    await expect.poll(middle).toEqual([0.9, before + 2]);
    // The drag goes on after the other thumb has made a change of its own. The depth stays at two
    // more, so this last stretch joins the change that the drag began with.
    await drawTo(0.2);
    await fingers.up(1);
    await expect.poll(middle).toEqual([0.2, before + 2]);
    // Takes back the slider, which came second: the curve keeps 0.2. The next undo takes back the
    // drag as a whole, from 0.2 straight to 0.5.
    await fingers.tap(page.locator('#undo-btn'));
    await expect.poll(middle).toEqual([0.2, before + 1]);
    await fingers.tap(page.locator('#undo-btn'));
    await expect.poll(middle).toEqual([0.5, before]);
  });
});

test('the panel shows where a slider was left, whatever was taken back under the finger, however late the engine is', async () => {
  const { page, fingers, late } = await openGrid('landscape', 16);
  await page.evaluate(() => app._openSidebarView('pattern'));
  const tempo = page.locator('.sb-range-wrap', { hasText: 'BPM' });
  await middleOf(tempo);
  const { x, y, width } = (await tempo.locator('input').boundingBox())!;
  // The press itself sets the slider, by where it falls along its width: 0.2 is a fifth of the way
  // from the left.
  const press = (share: number) => fingers.down(1, x + width * share, y + 10);
  // What the panel shows and what the store knows, both as text, so that the two can be compared
  // directly.
  const left = async () => {
    await drawn(page);
    const known = await page.evaluate(() => String(app._snapCurSlot.bpm));
    return [await tempo.locator('.sb-range-value').textContent(), known];
  };
  await press(0.2);
  await fingers.up(1);
  const [first] = await left();
  for (const lag of [0, 100]) {
    await late(lag);
    await press(0.9);
    await fingers.tap(page.locator('#undo-btn'), 2);
    // Depth 0 tells that the undo has gone through while finger 1 is still on the slider. Its lift
    // comes after that and has to stand.
    await expect.poll(() => page.evaluate(() => app._snap('history')!.undoDepth)).toBe(0);
    await page.waitForTimeout(100);
    await fingers.up(1);
    await page.waitForTimeout(500);
    const [shown, known] = await left();
    expect(shown).toBe(known);
    // Agreement alone would also come from a slider that had fallen back. The value must be that
    // of the second press, not the one set at first.
    expect(known).not.toBe(first);
  }
  // Drawn anew before the engine has answered.
  await late(800);
  await press(0.4);
  await fingers.up(1);
  // The tab has the panel drawn again while the engine is still 800 ms behind, so the store does
  // not know the new tempo yet.
  await fingers.tap(page.locator('#sb-tab-Pattern'));
  await page.waitForTimeout(2000);
  const [shown, known] = await left();
  expect(shown).toBe(known);
});

test('a thumb that rests on the ground of the panel holds nothing there', async () => {
  const { page, fingers } = await openGrid('landscape', 16);
  await page.evaluate(() => app._selectPad(app._trackIdAt(0)!));
  const { x, y } = await middleOf(page.locator('#sidebar .sidebar-gutter'));
  await fingers.down(7, x, y);
  await fingers.tap(page.locator('.seq-pad-btn[data-pad="1"]'), 2);
  // Finger 7 is still down here. A finger on a control would keep the panel as it is, but one on
  // its empty ground must not.
  await expect.poll(() => page.inputValue('#sb-title-input')).toBe('Two');
  await fingers.up(7);
});

test('keys sound beside the open menu, and a tap on a cell only closes it', async () => {
  const { page, fingers, at, entries } = await openGrid('phone', 16);
  const menu = page.locator('#app-menu');
  await fingers.tap(page.locator('#app-menu-btn'));
  const key = await middleOf(page.locator('.kb-white').nth(2));
  await fingers.down(1, key.x, key.y);
  // One key is held while the menu is open, so the press has reached the keyboard, and the menu
  // has not been closed by it.
  expect(await page.evaluate(() => app._kbHeld.size)).toBe(1);
  await fingers.up(1);
  expect(await menu.isVisible()).toBe(true);
  await tapAt(fingers, await at(12, 1));
  await expect.poll(() => menu.isVisible()).toBe(false);
  // The cell was empty and stays so: the tap was used up by closing the menu.
  expect(await entries(1)).toEqual([]);
});

test('a knob turns under the finger that has just opened the panel', async () => {
  const { page, errors, fingers } = await openGrid('phone', 16);
  await page.evaluate(() => {
    const track = app._trackIdAt(0)!;
    app._padSidebarTabByTrack.set(track, 'voice');
    app._selectPad(track);
  });
  const handle = await middleOf(page.locator('#sidebar-handle'));
  await tapAt(fingers, handle);
  const knob = page.locator('#sidebar .knob-wrap:visible').first();
  const { x, y } = await middleOf(knob.locator('svg'));
  const value = () => knob.locator('.knob-value').textContent();
  // The panel is opened once to learn where the knob will be and what it shows, and is then
  // closed. The real attempt can press there without looking first.
  const before = await value();
  await page.evaluate(() => app._closeSidebar());
  await drawn(page);
  await page.waitForTimeout(300);
  await tapAt(fingers, handle);
  // Straight after the tap that opens the panel, with no wait for it to come to rest.
  await fingers.down(1, x, y);
  await fingers.move(1, x, y + 60, 6);
  await fingers.up(1);
  expect(await value()).not.toBe(before);
  // A downward drag on the panel could also have closed it. Here it belongs to the knob, so the
  // drawer stays open.
  expect(await page.evaluate(() => app._drawerOpen())).toBe(true);
  expect(errors).toEqual([]);
});

test('typing ends with the panel that it is in', async () => {
  const { page, fingers } = await openGrid('phone', 16);
  await fingers.tap(page.locator('#sidebar-handle'));
  await fingers.tap(page.locator('#sb-title-input'));
  await page.keyboard.type('x');
  await fingers.tap(page.locator('#sidebar-handle'));
  expect(await page.evaluate(() => document.activeElement?.id)).not.toBe('sb-title-input');
});

test('a name is typed while the chain goes on, and the panel then shows what plays', async () => {
  const { page, fingers } = await openGrid('landscape', 16);
  const names = () => page.evaluate(() => app._snapMeta().slots.map(({ name }) => name));
  const [, second] = await names();
  await page.evaluate(() => app._openSidebarView('pattern'));
  const title = page.locator('#sb-title-input');
  await fingers.tap(title);
  await page.keyboard.press('Control+A');
  await page.keyboard.type('Typed');
  // Puts the second pattern in view while the name of the first is half typed.
  await page.evaluate(() => app._switchPatternDuringPlayback(1));
  await drawn(page);
  expect(await title.inputValue()).toBe('Typed');
  // Ends the typing. The name must go to the pattern that it was typed for, and the panel is then
  // free to show the other one.
  await page.keyboard.press('Enter');
  await expect.poll(() => title.inputValue()).toBe(second);
  expect((await names()).slice(0, 2)).toEqual(['Typed', second]);
});

test('the second tap on Close means nothing to the grid, and the next touch plays again', async () => {
  const { page, fingers, entries } = await openGrid('phone', 16);
  await page.evaluate(() => {
    app._selectPad(app._trackIdAt(0)!);
    void app._openAboutDialog();
    // Over the grid, wherever that lies.
    const cell = document.querySelector('.seq-step[data-track]')!.getBoundingClientRect();
    const close = document.querySelector<HTMLElement>('#about-dialog .knob-dialog-btn')!;
    // Lays the button exactly over the first cell of the grid, so that a second tap would write
    // there as soon as the dialog has gone.
    close.style.cssText = `position:fixed;left:${cell.left}px;top:${cell.top}px;width:${cell.width}px`;
  });
  const close = await middleOf(page.locator('#about-dialog .knob-dialog-btn'));
  // Not awaited, so that the second tap can follow 100 ms after the first was begun, as a quick
  // double tap does.
  const first = tapAt(fingers, close);
  await page.waitForTimeout(100);
  await Promise.all([first, tapAt(fingers, close)]);
  await expect.poll(() => page.locator('#about-dialog').count()).toBe(0);
  expect(await entries()).toEqual([]);
  const key = await middleOf(page.locator('.kb-white').nth(2));
  // The keyboard must hear the next touch, although the grid has just ignored one.
  await fingers.down(1, key.x, key.y);
  expect(await page.evaluate(() => app._kbHeld.size)).toBe(1);
  await fingers.up(1);
  await page.waitForTimeout(300);
  // The same spot as before. The tap is now one of its own, and it makes the entry that the second
  // tap on Close must not make.
  await tapAt(fingers, close);
  await expect.poll(async () => (await entries()).length).toBe(1);
});

test('one hand writes two steps, opens the panel and is heard in it where the last step was', async () => {
  const { page, fingers, at } = await openGrid('phone', 16, [1, 1]);
  const handle = await middleOf(page.locator('#sidebar-handle'));
  const last = await at(3);
  await atOnce(page);
  for (const place of [await at(2), last, handle]) await tapAt(fingers, place);
  await page.evaluate(() => {
    Object.assign(globalThis, { heard: 0 });
    // Added after the three taps, so that the count is of the fourth alone.
    document.addEventListener('pointerdown', () => void heard++, true);
  });
  await tapAt(fingers, last);
  expect(await page.evaluate(() => heard)).toBe(1);
});

test('one hand is heard at once in what has just opened, and where something has closed', async () => {
  const { page, fingers, at, entries } = await openGrid('phone', 16);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const about = page.locator('#about-dialog');
  // `void` gives the page nothing to return, so the call does not wait for the promise of the
  // dialog.
  const open = () => page.evaluate(() => void app._openAboutDialog());
  await open();
  // The dialog is opened a first time just to learn where its button lies. Escape then closes it
  // without a touch.
  const close = await middleOf(about.locator('.knob-dialog-btn'));
  await page.keyboard.press('Escape');
  await atOnce(page);
  // Closes the dialog by its button and then by a tap in the corner of the screen, both as soon as
  // it has been opened.
  for (const place of [close, { x: 4, y: 4 }]) {
    await open();
    await tapAt(fingers, place);
    await expect.poll(() => about.count()).toBe(0);
  }
  const cell = await at(5);
  await page.evaluate(() => {
    // Opened and closed in one turn, so the tap that follows comes at the very moment the panel
    // goes. It has to reach the cell.
    app._openSidebarPanel();
    app._closeSidebar();
  });
  await tapAt(fingers, cell);
  await expect.poll(async () => (await entries()).length).toBe(1);
});

test.each([150, 400])(
  'a thumb that plays every %i ms means nothing to what the other one opens over its keys',
  async (pace) => {
    const { page, fingers } = await openGrid('landscape', 16);
    await page.evaluate(() => app._selectPad(app._trackIdAt(0)!));
    const [more, key] = await Promise.all(
      [page.locator('#sb-tab-Track-more'), page.locator('.kb-white').nth(6)].map((place) => middleOf(place)),
    );
    const play = async () => {
      await tapAt(fingers, key);
      await page.waitForTimeout(pace);
    };
    // Two taps at the pace of the test before the menu opens, so that the thumb is already playing
    // and the third tap is one more in the row.
    await play();
    await play();
    await fingers.down(2, more.x, more.y);
    await fingers.up(2);
    await page.waitForSelector('#action-menu');
    await play();
    // The third tap falls where the key was. It must neither pick something in the menu nor close
    // it.
    expect(await page.locator('#action-menu').count()).toBe(1);
  },
);

test('a hand that draws a curve writes nothing into the pattern that the music brings under it', async () => {
  const { page, fingers, at, entries } = await openGrid('landscape', 16);
  const next = await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    const [slot, pad] = [app._viewPattern!, app._trackIdAt(0)!];
    // Cloned before the lane is added, so the next pattern has no such lane, and the large curve
    // goes when that pattern comes into view.
    await send({ op: 'addSongPattern', name: 'Next', cloneFrom: slot });
    await send({ op: 'setCurrentSongPattern', pattern: slot });
    await send({ op: 'addLane', slot, pad, lane: { target: 'gain', points: [] } });
    await app._refreshed();
    app._navigateToSlot(app._patternPos(slot));
    app._padSidebarTabByTrack.set(pad, 'track');
    app._selectPad(pad);
    return app._snapMeta().slots.findIndex(({ name }) => name === 'Next');
  });
  const cell = await at(5);
  await fingers.tap(page.locator('.auto-lane .env-curve-preview'));
  await middleOf(page.locator('.lane-main-wrap .lane-curve'));
  // A tap on the curve, 90 px to the right of the cell that is tapped next. It makes the hand one
  // that is drawing.
  await tapAt(fingers, { x: cell.x + 90, y: cell.y });
  await page.evaluate((pos) => app._navigateToSlot(pos), next);
  await expect.poll(() => page.locator('.lane-main-wrap').count()).toBe(0);
  await tapAt(fingers, cell);
  await page.waitForTimeout(600);
  // The tap came down where the curve had just been, so it was meant for the curve and writes
  // nothing.
  expect(await entries()).toEqual([]);
  // The same spot after 600 ms: now the grid is what the hand sees there, and the tap counts.
  await tapAt(fingers, cell);
  await expect.poll(async () => (await entries()).length).toBe(1);
});

test('who taps a folder twice picks nothing in it, and the next tap there picks at once', async () => {
  const { page, fingers } = await openGrid('landscape', 16);
  await page.evaluate(() => void app._padImport(app._trackIdAt(0)!));
  await fingers.tap(page.locator('.fb-way'));
  const picked = page.locator('.fb-row.selected');
  const folder = page.locator('.fb-row', { hasText: 'Mallets' });
  // After a pause of 400 ms the second tap picks one row. Without a pause it is the other half of
  // a double tap on the folder and picks none.
  for (const [pause, picks] of [
    [400, 1],
    [0, 0],
  ]) {
    // The list is scrolled there, and its folder's is not.
    await page.locator('.fb-row', { hasText: 'Toms' }).scrollIntoViewIfNeeded();
    const place = await middleOf(folder);
    if (!pause) await atOnce(page);
    await tapAt(fingers, place);
    await folder.waitFor({ state: 'detached' });
    await page.waitForTimeout(pause);
    // The folder has opened, so the same spot now holds whatever its own list has there.
    await tapAt(fingers, place);
    await page.waitForTimeout(100);
    expect(await picked.count()).toBe(picks);
    // Back to the list that holds the folder, which the next round needs in view before it can be
    // measured.
    await fingers.tap(page.locator('.fb-crumb').first());
    await folder.waitFor();
  }
});

test('a mouse that has turned its wheel presses the next button at once', async () => {
  const { page } = await openGrid('laptop', 16);
  await addTracks(page, 24);
  const grid = page.locator('#steps-area');
  await grid.evaluate((el) => el.scrollTo(0, 400));
  const names = page.locator('.seq-pad-btn');
  const [{ x, y }, above] = [await middleOf(names.nth(14)), await middleOf(names.nth(11))];
  await atOnce(page);
  await page.mouse.click(x, y);
  // Row 11 lies above row 14, so the difference is negative and the list scrolls back by just that
  // much: row 11 comes to where row 14 was.
  await page.mouse.wheel(0, above.y - y);
  await expect.poll(async () => Math.round((await middleOf(names.nth(11))).y)).toBe(Math.round(y));
  // The mouse has not moved, but another button is under it. Its selection is what shows that the
  // click counted.
  await page.mouse.click(x, y);
  await expect.poll(() => page.evaluate(() => app.selectedPad)).toBe(11);
});

test('a switch whose rows have come into the panel is switched back by the next tap', async () => {
  const { page, fingers, tap } = await openGrid('landscape', 16, [2, 1]);
  await tap(2);
  const power = await middleOf(page.locator('.sb-voice-override .sb-hdr-led'));
  const rows = () => page.locator('.sb-voice-override .sb-btn-row').count();
  await atOnce(page);
  await tapAt(fingers, power);
  await expect.poll(rows).toBeGreaterThan(0);
  // The first tap has brought rows into the panel. The second falls on the same switch a moment
  // later and must take them away again, not be dropped as a stray.
  await tapAt(fingers, power);
  await expect.poll(rows).toBe(0);
});

test('a button is the same one, whatever it says by the second tap', async () => {
  const { page, fingers } = await openGrid('landscape', 16);
  await page.evaluate(() => {
    app._padSidebarTabByTrack.set(app._trackIdAt(0)!, 'voice');
    app._selectPad(app._trackIdAt(0)!);
  });
  const graph = await middleOf(page.locator('#sidebar .sb-btn', { hasText: 'Graph' }));
  await atOnce(page);
  for (const says of ['Close graph', 'Graph']) {
    await tapAt(fingers, graph);
    // The whole text must match, so `Graph` is not found in `Close graph`. The second round passes
    // only if the second tap has switched the graph off again.
    await page.waitForSelector(`#sidebar .sb-btn:text-is("${says}")`);
  }
});

describe('a tap counts for what has come under it a moment ago, where', () => {
  type Grid = Awaited<ReturnType<typeof openGrid>>;
  const depth = (page: Page) => page.evaluate(() => app._snap('history')!.undoDepth);
  const scrollTo = async (page: Page, top: number) => {
    await page.$eval('#steps-area', (grid, to) => void grid.scrollTo(0, to), top);
    await drawn(page);
  };

  test.each([
    [
      'an undo has scrolled the grid to its step',
      async ({ page, tap, at }: Grid) => {
        await addTracks(page, 8);
        // Further than the grid reaches, so it stops at its end, with the last tracks in view.
        await scrollTo(page, 9999);
        await tap(5, 9);
        await scrollTo(page, 0);
        return at(9, 1);
      },
      (page: Page) => page.evaluate(() => app._undo()),
    ],
    [
      'the last track has gone from the end of the grid',
      async ({ page, at }: Grid) => {
        await addTracks(page, 8);
        await scrollTo(page, 9999);
        // A place on the last track but one. When the last one goes, the grid becomes shorter and
        // cannot stay scrolled as far, so another row slides under it.
        return at(9, 8);
      },
      (page: Page) => page.evaluate(() => app._emitEdit('removeTrack', { pad: app._trackIdAt(9)! })),
    ],
    [
      'a new note has pushed its button down',
      async ({ page, tap }: Grid) => {
        await tap(3);
        const { x, y } = await middleOf(page.locator('.note-add-btn'));
        const { width } = (await page.locator('.note-add-btn').boundingBox())!;
        // From the middle on by 0.43 of the width, which is 0.93 of the way across the button.
        return { x: x + 0.43 * width, y };
      },
      (page: Page) => page.locator('.note-add-btn').dispatchEvent('click'),
    ],
  ])('%s', async (_, aim, move) => {
    const grid = await openGrid('landscape', 16);
    const { page, fingers } = grid;
    const place = await aim(grid);
    // Tells what lies at the place by its classes and its track, which is enough to see that
    // something else has come there.
    const under = () =>
      page.evaluate(({ x, y }) => {
        const { className, dataset } = document.elementFromPoint(x, y) as HTMLElement;
        return [className, dataset.track].join();
      }, place);
    const aimedAt = await under();
    await atOnce(page);
    await move(page);
    await expect.poll(under).not.toBe(aimedAt);
    await drawn(page);
    // Read after the move, since the move may change the history itself. The tap must then add
    // exactly one change.
    const before = await depth(page);
    await tapAt(fingers, place);
    await expect.poll(() => depth(page)).toBe(before + 1);
  });
});

test('a question that the engine is late for is asked once', async () => {
  const { page, tap } = await openGrid('landscape', 16);
  await tap(2);
  await drawn(page);
  await page.evaluate(() => {
    // Both in one turn: no engine answers in between.
    for (let time = 0; time < 2; time++) {
      // The second time round the menu is opened and the same row is clicked again, before an
      // answer to the first click can have come.
      app._openTrackActions(document.getElementById('sidebar')!, app._viewPattern, app._trackIdAt(0)!);
      const rows = [...document.querySelectorAll<HTMLElement>('#action-menu .sel-dialog-opt')];
      rows.find(({ textContent }) => textContent?.includes('Delete track'))?.click();
    }
  });
  await page.waitForSelector('text=Delete Track');
  await drawn(page);
  // Both clicks ask about the deletion, and one dialog must come of them, not two on top of each
  // other.
  expect(await page.locator('.knob-dialog-overlay').count()).toBe(1);
});

test('what a dialog answers after the song has moved on shows where it belongs, however late the engine is', async () => {
  const { page, errors, late } = await openGrid('laptop', 16);
  const panel = page.locator('#sidebar');
  const first = await page.evaluate(async () => {
    const add = { op: 'addSongPattern', name: 'Other', cloneFrom: app._viewPattern };
    await new Promise((done) => app.engine.applyEdit(JSON.stringify(add), done));
    await app._refreshed();
    const track = app._trackIdAt(0)!;
    app._padSidebarTabByTrack.set(track, 'voice');
    app._selectPad(track);
    return app._viewPattern!;
  });
  // Goes from position 0 to 1 and from 1 back to 0, so it has to be called with one of the first
  // two patterns in view.
  const moveOn = () =>
    page
      .evaluate(() => app._switchPatternDuringPlayback(1 - app._patternPos(app._viewPattern)))
      .then(() => drawn(page));
  const level = panel.locator('.knob-wrap:has(> .knob-label:text-is("Level"))').first();
  const select = (label: string) => panel.locator(`label:text-is("${label}") + select-button:visible`);
  const label = (name: string) => select(name).evaluate((el) => (el as HTMLElementTagNameMap['select-button']).label);
  await drawn(page);
  for (const [lag, value, steal] of [
    [0, '1.25', 'Newest'],
    [250, '2.50', 'Oldest'],
  ] as const) {
    await late(lag);
    await level.locator('svg').dblclick();
    // The dialog was opened over one pattern and is answered over the other. The level belongs to
    // the kit that both play, so the panel must show it there too.
    await moveOn();
    await page.fill('#knob-value-dialog .knob-dialog-input', value);
    await page.click('#knob-value-dialog .knob-dialog-ok');
    await expect.poll(() => level.locator('.knob-value').textContent()).toBe(value);
    await select('Steal').click();
    await moveOn();
    await page.click(`.sel-dialog-opt:text-is("${steal}")`);
    await expect.poll(() => label('Steal')).toBe(steal);
  }
  await late(0);

  // Another pattern's own scale and tempo stand there by now.
  await page.evaluate(() => app._openSidebarView('pattern'));
  // Each of the two rounds has moved on twice, so the first pattern is in view again and the scale
  // is asked for that one.
  await select('Scale').click();
  await moveOn();
  await page.click('.sel-dialog-opt:text-is("Major")');
  const bpm = panel.locator('.sb-range-wrap:has(.sb-range-label:text-is("BPM")) .sb-range-value');
  const tempo = await bpm.textContent();
  await drawn(page);
  // The answer Major belongs to the first pattern. The other one is in view, and the panel must go
  // on showing its own scale.
  expect(await label('Scale')).toBe('Natural minor');
  // Now the other way round: the tempo is asked for the second pattern and answered with the first
  // in view, which shows its Major and its old tempo.
  await bpm.click();
  await moveOn();
  await page.fill('#knob-value-dialog .knob-dialog-input', '99');
  await page.click('#knob-value-dialog .knob-dialog-ok');
  await drawn(page);
  expect([await label('Scale'), await bpm.textContent()]).toEqual(['Major', tempo]);
  const kept = await page.evaluate(
    (id) =>
      app
        ._snapMeta()
        .slots.slice(0, 2)
        .map((head) => [head.id === id, head.scale, head.bpm]),
    first,
  );
  // In the store each answer has gone to the pattern that it was asked for: Major to the first, 99
  // BPM to the second, and nothing else has changed in either.
  expect(kept).toEqual([
    [true, 'major', Number(tempo)],
    [false, 'minor', 99],
  ]);
  expect(errors).toEqual([]);
});
