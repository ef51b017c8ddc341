/** From a loop to a piece: tracks, patterns and kits made, copied, ordered and deleted with fingers. */
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, type OpenOptions, openApp } from '../app';
import { openGrid } from '../grid';
import { middleOf, touch } from '../touch';

/**
 * The app lives in the page, so this name can be used only inside functions handed to `evaluate`
 * and its like, not in the test's own process.
 */
declare const app: PelmatraApp;

/** What a player would call the state of the project. */
const piece = (page: Page) =>
  page.evaluate(async () => {
    await app._refreshed();
    // Names, kits and `plays` cover the whole project, `cells` only the current pattern. Each
    // track there is a string of step and note: note 3 on step 0 and note 125 on step 15 read "0:3
    // 15:125", and an empty track is "". A kit reads as its name, a colon and the names of its
    // tracks with blanks between.
    const { slots } = app._snapMeta();
    return {
      patterns: slots.map(({ name }) => name),
      shown: slots.find(({ id }) => id === app._viewPattern)?.name,
      kits: app.kits.map(({ name, pads }) => `${name}: ${pads?.map((pad) => pad.name).join(' ')}`),
      plays: slots.map(({ kitId }) => app.kits.find(({ id }) => id === kitId)?.name),
      cells: app._curSlot.tracks.map(({ pattern }) =>
        pattern.steps.flatMap(({ notes }, at) => notes.map(({ noteNum }) => `${at}:${noteNum}`)).join(' '),
      ),
    };
  });

/**
 * Opens the app and hands out helpers that work through fingers on the screen. What they cause
 * arrives later, so tests wait with `becomes` or a poll before they go on; `state` and `depth`
 * read once.
 */
async function openPiece(size: OpenOptions['size'] = 'landscape') {
  const { page, errors } = await openApp({ size });
  await begun(page);
  const fingers = await touch(page);
  const press = async (label: string, within = '.knob-dialog-overlay') => {
    // The whole text has to match, so "Load" does not find a longer label. The last match in the
    // document is taken, as more than one may be there.
    await fingers.tap(page.locator(`${within} button:text-is("${label}")`).last());
  };
  /** Opens a tab of the panel and picks from its menu. */
  const choose = async (tab: string, command: string) => {
    const more = page.locator('.sb-tab', { hasText: tab }).locator('.sb-tab-more');
    await fingers.tap(more);
    await fingers.tap(page.locator('#action-menu .sel-dialog-opt', { has: page.locator(`text="${command}"`) }));
  };
  const showPattern = () => fingers.tap(page.locator('.kp-edit-pat'));
  const state = () => piece(page);
  // Tests compare this with the depth at their start, which shows both that an action can be
  // undone and that it counts as a single step.
  const depth = () => page.evaluate(() => app._snap('history')!.undoDepth);
  /** Waits for the piece to be as wanted, in the parts that are named. */
  const becomes = (wanted: Partial<Awaited<ReturnType<typeof state>>>) => expect.poll(state).toMatchObject(wanted);
  const row = (name: string): Locator =>
    page.locator('#list-reorder-dialog .manage-row', { has: page.locator(`.manage-label:text-is("${name}")`) });
  const question = () => page.locator('.knob-dialog-msg').textContent();
  return { page, errors, fingers, press, choose, showPattern, state, depth, becomes, row, question };
}

// Each deletion, addition and clone has to be exactly one undo step, and a question answered with
// Cancel none. The final count of undos rests on this, so an action added in the middle changes
// the number below.
test('a project is emptied and built anew, and one undo after the other brings it all back', async () => {
  const { page, errors, fingers, press, choose, showPattern, state, depth, becomes, question } = await openPiece();
  const before = await state();
  const [first, second] = before.patterns;
  const [kit] = before.kits;
  const start = await depth();

  // A step is selected first so that clearing has a selection to drop; -1 below means that none is
  // left.
  await fingers.tap(page.locator('.seq-step.active').first());
  await showPattern();
  await choose('Pattern', 'Clear steps');
  await becomes({ cells: before.cells.map(() => '') });
  expect(await page.evaluate(() => app.selectedStep)).toBe(-1);

  // Its automation is left.
  await choose('Pattern', 'Delete pattern');
  await expect.poll(question).toBe(`${first} has content. Delete anyway?`);
  await press('Delete');
  await becomes({ patterns: [second] });
  await choose('Pattern', 'Delete pattern');
  // Calling it off must leave the pattern and add nothing to the history.
  await press('Cancel');
  await becomes({ patterns: [second] });
  await choose('Pattern', 'Delete pattern');
  await press('Delete');
  const kitName = kit.split(':')[0];
  // The last pattern cannot leave the project empty: a new one takes its place with a fresh kit of
  // no tracks, while the old kit stays in the list although nothing plays it.
  await becomes({ patterns: ['New Pattern'], kits: [kit, 'Kit 2: '], plays: ['Kit 2'] });

  await fingers.tap(page.locator('.seq-add-btn'));
  // By what is read out to those who cannot see the dialog.
  await page.getByRole('dialog', { name: 'Add Track' }).getByRole('textbox', { name: 'Name' }).fill('  Thump ');
  await press('Add');
  // The blanks around the typed name are gone.
  await becomes({ kits: [kit, 'Kit 2: Thump'] });
  await expect.poll(() => page.locator('.seq-pad-btn.selected').textContent()).toBe('Thump');
  await fingers.tap(page.locator('.seq-add-btn'));
  await press('Add');
  // These are two tracks, "Thump" and "Track 2"; the second got its name because nothing was
  // typed.
  await becomes({ kits: [kit, 'Kit 2: Thump Track 2'] });

  await showPattern();
  await choose('Pattern', 'Clone');
  // The clone shares the kit of its original instead of copying it, which is why deleting a track
  // next has to warn of one other pattern.
  await becomes({
    patterns: ['New Pattern', 'New Pattern Copy'],
    shown: 'New Pattern Copy',
    plays: ['Kit 2', 'Kit 2'],
  });
  await fingers.tap(page.locator('.seq-pad-btn:text-is("Thump")'));
  await choose('Track', 'Delete track');
  await expect
    .poll(question)
    .toBe(
      'Track "Thump" is in use by 1 other pattern and will be removed there too. Are you sure you want to continue?',
    );
  await press('Delete');
  await becomes({ kits: [kit, 'Kit 2: Track 2'] });
  await expect.poll(() => page.locator('.seq-pad-btn.selected').textContent()).toBe('Track 2');

  // What holds nothing goes without a question.
  await showPattern();
  await choose('Pattern', 'Delete pattern');
  await becomes({ patterns: ['New Pattern'] });

  // A clear, two patterns gone, two tracks, a clone, a track gone and a pattern gone.
  expect(await depth()).toBe(start + 8);
  for (let step = 0; step < 8; step++) await fingers.tap(page.locator('#undo-btn'));
  // `shown` is set apart from the rest because the undos bring back the contents, and the first
  // pattern is the one expected on screen after them.
  await becomes({ ...before, shown: first });
  expect(before.plays).toEqual([kitName, kitName]);
  expect(errors).toEqual([]);
});

test('a track that is gone to stands above the keys, and redraws leave the grid there', async () => {
  const { page, errors } = await openPiece();
  const last = page.locator('.seq-pad-btn[data-pad]').last();
  // Asks the page what lies topmost at the middle of the button. Anything drawn over it, or a
  // middle outside the window, gives another answer than the button itself.
  const isBare = () =>
    last.evaluate((el) => {
      const { x, y, width, height } = el.getBoundingClientRect();
      return document.elementFromPoint(x + width / 2, y + height / 2) === el;
    });
  // The button has to be covered at first, or the checks after the jump would prove nothing.
  expect(await isBare()).toBe(false);
  await page.evaluate(() => {
    app._goToTrack(app._trackIdAt(app._trackCount - 1)!);
    app.render();
  });
  expect(await isBare()).toBe(true);
  // A timeout set within a frame callback runs after that frame's callbacks are through, so work
  // that was put off to the next frame is done before the second redraw.
  await page.evaluate(() => new Promise((next) => requestAnimationFrame(() => setTimeout(next))));
  await page.evaluate(() => app.render());
  expect(await isBare()).toBe(true);
  expect(errors).toEqual([]);
});

test('a refused new pattern changes nothing of the one on the screen', async () => {
  const { page, errors, state } = await openPiece();
  const before = await state();
  await page.evaluate(async () => {
    // Bound before the method is replaced, so that every other edit still reaches the engine. The
    // new pattern asks for a new kit as well, and a kit left behind by the refusal would show up
    // in the comparison of the whole state.
    const send = app.engine.applyEdit.bind(app.engine);
    // The store says no to the pattern alone.
    const refusing: typeof send = (json, answer) => {
      // Answers 0 without sending the edit on, which is how the app hears of a refusal here.
      if (JSON.parse(json).op === 'addSongPattern') answer?.(0);
      else send(json, answer);
    };
    Object.assign(app.engine, { applyEdit: refusing });
    app._addPattern({ name: 'Never', kit: 'new' });
    await app._refreshed();
  });
  expect(await state()).toEqual(before);
  expect(errors).toEqual([]);
});

test('a new pattern is cued while another plays, and the cue is called off', async () => {
  const { page, errors, fingers, press, choose, showPattern, state } = await openPiece();
  const transport = () => page.evaluate(() => ({ queued: app._queuedPattern, playing: app._playingPattern }));
  const { patterns } = await state();
  await fingers.tap(page.locator('#play-btn'));
  // Playback begins some time after the tap, and the pattern that plays is needed as the fixed
  // point for all that follows.
  await expect.poll(transport).toMatchObject({ playing: expect.any(String) });
  const { playing } = await transport();

  await showPattern();
  await choose('Pattern', 'New…');
  await press('Add');
  const fresh = () => page.evaluate(() => app._viewPattern);
  await expect.poll(fresh).not.toBe(playing);
  // The new pattern comes into view and into the queue in one go, while the old one plays on.
  await expect.poll(transport).toEqual({ queued: await fresh(), playing });
  // The suggested name counts on from the patterns there are: with two of them it is "Pattern 3".
  expect((await state()).patterns).toEqual([...patterns, `Pattern ${patterns.length + 1}`]);

  const cue = page.locator('.kp-cue');
  await expect.poll(() => cue.getAttribute('aria-label')).toBe('Cancel queued switch');
  await fingers.tap(cue);
  // Calling the cue off empties the queue and leaves playback alone.
  await expect.poll(transport).toEqual({ queued: null, playing });
  await expect.poll(() => cue.getAttribute('aria-label')).toBe('Play next');
  expect(errors).toEqual([]);
});

test("a pattern's kit is changed and changed back, and what would be lost is asked for", async () => {
  const { page, errors, fingers, press, choose, showPattern, state, becomes, row, question } = await openPiece('phone');
  const before = await state();
  const kit = before.plays[0]!;
  const pickKit = async (name: string) => {
    await fingers.tap(page.locator('.kit-pattern-sel'));
    await fingers.tap(row(name).locator('.manage-label'));
  };
  await showPattern();
  await choose('Kit', 'Clone');
  // Only the pattern in view moves to the copy. Its steps stay as they are, because the copy has
  // the same tracks.
  await becomes({ plays: [`${kit} Copy`, kit], cells: before.cells });
  await fingers.tap(page.locator('.sb-tab-btn:text-is("Pattern")'));
  await pickKit(kit);
  await becomes({ plays: [kit, kit], cells: before.cells });

  // The name is "Kit 3" because the kit and its copy are both still there. A new kit has no
  // tracks, so the steps of the pattern would have nowhere to go, and this brings up the question.
  const newKit = async () => {
    await choose('Kit', 'New…');
    await press('OK');
    await expect
      .poll(question)
      .toMatch(/^Kit 3 has fewer tracks than this pattern uses\. \d+ tracks? of this pattern /);
  };
  await newKit();
  await press('Cancel');
  expect(await state()).toMatchObject({ plays: [kit, kit], cells: before.cells });
  await newKit();
  await press('Delete');
  // An empty list and not a list of empty strings: the pattern has no tracks left at all.
  await becomes({ plays: ['Kit 3', kit], cells: [] });
  await fingers.tap(page.locator('#undo-btn'));
  await becomes({ plays: [kit, kit], cells: before.cells });
  await fingers.tap(page.locator('#redo-btn'));
  await becomes({ plays: ['Kit 3', kit] });
  // Takes the redo back, so that both patterns use the kit again and the refusal below names both.
  await fingers.tap(page.locator('#undo-btn'));

  // In use, a kit stays.
  await fingers.tap(page.locator('.sb-tab-btn:text-is("Pattern")'));
  await fingers.tap(page.locator('.kit-pattern-sel'));
  await fingers.tap(row(kit).locator('.manage-del'));
  await expect
    .poll(question)
    .toBe(`${kit} is used by ${before.patterns.join(' and ')}. Point those at another kit first.`);
  await press('OK');
  expect((await state()).plays).toEqual([kit, kit]);
  expect(errors).toEqual([]);
});

// Each row gives the word for the title, the method of the app that opens the list, and a function
// that reads the order out of the state. The last one takes the first letter of every kit, which
// suffices because the kits are named A, B and C.
test.each([
  ['tracks', '_openTrackList', (now: Awaited<ReturnType<typeof piece>>) => now.kits[0].split(': ')[1]],
  ['patterns', '_openPatternList', (now: Awaited<ReturnType<typeof piece>>) => now.patterns.join(' ')],
  ['kits', '_openKitList', (now: Awaited<ReturnType<typeof piece>>) => now.kits.map((kit) => kit[0]).join(' ')],
] as const)('the list of %s is ordered by finger and by mouse, and stays open', async (what, open, order) => {
  const { page, errors, fingers, state } = await openPiece('phone');
  // Builds a project in which patterns, kits and tracks are each called A, B and C, so that one
  // course of drags and one set of expected orders serve all three lists.
  await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    await app.engine.loadProject('null');
    await app._refreshed();
    for (const name of ['A', 'B', 'C']) await send({ op: 'addSongPattern', name });
    await app._refreshed();
    // The pattern that the project began with stands before the added ones, so the second slot is
    // A. It is deleted only now that others exist.
    const [plain, slot] = app._snapMeta().slots;
    await send({ op: 'deleteSongPattern', pattern: plain.id });
    for (const name of ['A', 'B', 'C']) await send({ op: 'addKit', slot: slot.id, name, pads: [] });
    await app._refreshed();
    // Names longer than one letter belong to kits that were not made here. Patterns that use such
    // a kit are moved to kit A before it is removed, as a kit in use is not given up.
    for (const kit of app.kits.filter(({ name }) => name.length > 1)) {
      for (const { id, kitId } of app._snapMeta().slots) {
        if (kitId === kit.id)
          await send({ op: 'setSlotKit', slot: id, kitId: app.kits.find(({ name }) => name === 'A')!.id });
      }
      await send({ op: 'removeKit', kitId: kit.id });
    }
    const kitId = app.kits.find(({ name }) => name === 'A')!.id;
    await send({ op: 'setSlotKit', slot: slot.id, kitId });
    for (const name of ['A', 'B', 'C'])
      await send({ op: 'addTrack', kitId, name, voiceType: 'poly', kind: 'voice', defaultNote: 'c4' });
    await app._refreshed();
    app._adoptSlotFromMeta();
    await app._refreshed();
  });
  const now = async () => order(await state());
  expect(await now()).toBe('A B C');
  await page.evaluate((opener) => app[opener](), open);

  // Read from the list on screen, while `now` reads the store. Both are checked, since a list
  // could show an order that was not saved, or the other way round.
  const drawn = () => page.locator('#list-reorder-dialog .manage-label').allTextContents();
  const grip = (name: string) =>
    page
      .locator('#list-reorder-dialog .manage-row', { has: page.locator(`.manage-label:text-is("${name}")`) })
      .locator('.manage-handle');
  // Far enough down to carry A past B and C to the end.
  await fingers.longPress(grip('A'), 0, 300);
  await expect.poll(now).toBe('B C A');
  await expect.poll(drawn).toEqual(['B', 'C', 'A']);

  const { x, y } = await middleOf(grip('A'));
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The mouse rests before it moves, like the long press of the finger above. The drag then goes
  // up as far as the other went down, which restores the first order.
  await page.waitForTimeout(450);
  await page.mouse.move(x, y - 300, { steps: 8 });
  await page.mouse.up();
  await expect.poll(now).toBe('A B C');
  await expect.poll(drawn, { message: `${what} as the store holds them` }).toEqual(['A', 'B', 'C']);

  // A tap on a grip picks, and presses nothing of what lay under the list.
  const pressed = page.evaluate(
    () =>
      new Promise((done) => {
        // Caught on the way down from the document, before any element can stop the click. The
        // promise is not awaited until after the tap, so that the page is listening while the tap
        // happens; with no click it answers false after 800 ms.
        document.addEventListener('click', () => done(true), { capture: true, once: true });
        setTimeout(() => done(false), 800);
      }),
  );
  await fingers.tap(grip('B'));
  expect(await pressed).toBe(false);
  expect(await page.locator('#list-reorder-dialog').count()).toBe(0);
  expect(errors).toEqual([]);
});

test('steps turn within their track, and notes move no further than the keyboard goes', async () => {
  const { page, errors, fingers, press, choose, state, becomes } = await openPiece();
  // One note near each end of the keyboard, on the first and the last step, so that both wrapping
  // and the limits of transposing show up with small numbers.
  await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    const at = { slot: app._viewPattern, pad: app._trackIdAt(0) };
    await send({ op: 'clearTrack', ...at });
    await send({ op: 'toggleStepNote', ...at, step: 0, noteNum: 3, velocity: 0.8 });
    await send({ op: 'toggleStepNote', ...at, step: 15, noteNum: 125, velocity: 0.8 });
    await app._refreshed();
  });
  const { cells } = await state();
  const [, ...others] = cells;
  expect(cells[0]).toBe('0:3 15:125');
  await fingers.tap(page.locator('.seq-pad-btn').first());
  // Returns the hint on the allowed range, read before the dialog is confirmed and closes.
  const ask = async (command: string, ok: string, typed: string) => {
    await choose('Track', command);
    await page.fill('.knob-dialog-box input', typed);
    const note = await page.locator('.knob-dialog-range').textContent();
    await press(ok);
    return note;
  };
  expect(await ask('Shift steps…', 'Shift', '1')).toBe('−15 – 15 of 16 (wraps)');
  // Step 0 moves to 1, and step 15 wraps round to 0.
  await becomes({ cells: ['0:125 1:3', ...others] });
  // The number is cut to -15 before it is applied: step 0 goes to 1 and step 1 to 2. Wrapping by
  // the full -99 would have put the first note on step 13.
  await ask('Shift steps…', 'Shift', '-99');
  await becomes({ cells: ['1:125 2:3', ...others] });

  // The notes run from 3 to 125 within 0 to 127, which leaves 3 down and 2 up. So 99 becomes 2,
  // and both notes move by the same amount, to 5 and 127.
  expect(await ask('Transpose…', 'Transpose', '99')).toBe('-3 – +2 before the notes hit the ends of the range');
  await becomes({ cells: ['1:127 2:5', ...others] });
  // The range follows the notes as they are now, 5 and 127. All 5 down are used, which ends at 0
  // and 122.
  expect(await ask('Transpose…', 'Transpose', '-99')).toBe('-5 – +0 before the notes hit the ends of the range');
  await becomes({ cells: ['1:122 2:0', ...others] });
  // Two shifts and two transpositions, one undo each.
  for (let step = 0; step < 4; step++) await fingers.tap(page.locator('#undo-btn'));
  await becomes({ cells });
  expect(errors).toEqual([]);
});

test('what is copied is pasted after a question, and a cleared page takes its selected step along', async () => {
  const { page, errors, fingers, press, choose, showPattern, state, depth, becomes, question } = await openPiece();
  const before = await state();
  const start = await depth();
  const track = (place: number) => page.locator('.seq-pad-btn[data-pad]').nth(place);
  // The second track is left out because the paste overwrites it; `others` begins with the third.
  const [kick, , ...others] = before.cells;
  await fingers.tap(track(0));
  await choose('Track', 'Copy track');
  const name = await track(1).textContent();
  await fingers.tap(track(1));
  await choose('Track', 'Paste track');
  const asked = `Replace track “${name}”? Its sound and its steps in this pattern will be overwritten.`;
  await expect.poll(question).toBe(asked);
  await press('Cancel');
  await choose('Track', 'Paste track');
  await expect.poll(question).toBe(asked);
  await press('Replace');
  await becomes({ cells: [kick, kick, ...others] });
  // The sound and the steps of the track come back with a single undo, and the cancelled paste has
  // left no step.
  expect(await depth()).toBe(start + 1);

  // The second track is still selected here, so the page copied is the one that was just pasted.
  await choose('Track', 'Copy page');
  await fingers.tap(track(2));
  await choose('Track', 'Clear all');
  await becomes({ cells: [kick, kick, '', ...others.slice(1)] });
  await choose('Track', 'Paste page');
  await expect.poll(async () => (await state()).cells[2]).not.toBe('');
  // Selects a step of the third track, so that the clearing below takes away the very step that
  // the side panel shows.
  await fingers.tap(page.locator('.seq-pad-row').nth(2).locator('.seq-step.active').first());
  await page.waitForFunction(() => app.sidebarMode === 'step');
  await page.evaluate(() => app._clearTrackPage(app._viewPattern!, app._selTrack!));
  await becomes({ cells: [kick, kick, '', ...others.slice(1)] });
  // With the step gone the panel falls back to the track, and nothing stays selected.
  expect(await page.evaluate(() => [app.sidebarMode, app.selectedStep])).toEqual(['pad', -1]);

  await showPattern();
  await choose('Pattern', 'Copy steps');
  await fingers.tap(page.locator('.sb-tab', { hasText: 'Pattern' }).locator('.sb-tab-more'));
  // Two commands paste something, and they depend on what was copied last: after steps were copied
  // one is barred and the other can be used.
  const pastes = page.locator('#action-menu .sel-dialog-opt', { hasText: 'Paste' });
  expect(await pastes.evaluateAll((rows) => rows.map((row) => (row as HTMLButtonElement).disabled))).toEqual([
    true,
    false,
  ]);
  expect(errors).toEqual([]);
});

test('a level is measured as the last drag left it, and one undo brings that back', async () => {
  const { page, errors, choose, press, question } = await openPiece();
  const level = () => page.evaluate(() => Number(app._padParams(0).gain));
  // Stands in for a drag on a knob: the undo step is opened first, then the value is set. The
  // question below has to start from 0.05, which shows that the value reached the engine before
  // the measuring.
  await page.evaluate(() => {
    const { onBeforeChange } = app._knobUndo();
    onBeforeChange();
    // Still held back when the menu opens.
    app._syncParamToKit(app._trackIdAt(0)!, 'gain', 0.05);
  });
  await choose('Synth', 'Normalize level');
  await expect.poll(question).toMatch(/^Level 0\.05 → \d\.\d\d \(measured -\d+\.\d dBFS, peak -?\d+\.\d\)$/);
  // Split at the blanks, "Level 0.05 → 0.73 (measured" has the new level in the fourth place,
  // index 3.
  const said = Number((await question())?.split(' ')[3]);
  await press('OK');
  // The text shows two decimals, so the level itself can be compared only that closely.
  await expect.poll(level).toBeCloseTo(said, 2);
  await page.tap('#undo-btn');
  // The drag and the normalizing are separate steps: one undo goes back to the level after the
  // drag and not to the one before it.
  await expect.poll(level).toBeCloseTo(0.05);
  expect(errors).toEqual([]);
});

test('a level that is still being measured says so, and called off it comes over nothing', async () => {
  const { page, fingers, errors, late } = await openGrid('phone', 16);
  const said = () => page.locator('.knob-dialog-msg').allTextContents();
  const found = await page.evaluate(() => app._padParams(0).gain);
  // Holds the engine's answers back for 1.5 s, long enough to see the message and to cancel while
  // the measuring is under way.
  await late(1500);
  // The first round is cancelled and the second is left to finish. The late answer to the first
  // must not open a dialog over the second, so each check expects the full list of messages to
  // have a single entry.
  for (const waits of [false, true]) {
    // The promise is dropped on purpose: returned to `evaluate`, it would hold the test up until
    // the measuring is over, and the message could not be seen.
    await page.evaluate(() => void app._normalizeVoiceLevel(app._trackIdAt(0)!));
    await expect.poll(said).toEqual(['Measuring…']);
    if (!waits) await fingers.tap(page.locator('.knob-dialog-btn:text-is("Cancel")'));
  }
  // The second answer follows the first.
  await expect.poll(said).toEqual([expect.stringMatching(/^Level /)]);
  await late(0);
  await expect.poll(() => page.evaluate(() => app._snap('history')!.undoDepth)).toBe(1);
  await fingers.tap(page.locator('.knob-dialog-ok'));
  await fingers.tap(page.locator('#undo-btn'));
  await expect.poll(() => page.evaluate(() => app._padParams(0).gain)).toBe(found);
  expect(errors).toEqual([]);
});

test('a voice file is heard on a track of its own, which goes with Cancel and stays with Load', async () => {
  const { page, errors, fingers, press, state, depth, becomes } = await openPiece('phone');
  const before = await state();
  const [kit] = before.kits;
  const start = await depth();
  // The export is not awaited, since it needs the Save button that the test presses next. The
  // label is what the file and later the loaded track are recognised by.
  const saved = await page.evaluate(() => {
    void app._padExport(app._trackIdAt(0)!);
    return app._voiceLabel(app._trackIdAt(0));
  });
  await press('Save', '.fb-overlay');
  await page.waitForSelector('.fb-overlay', { state: 'detached' });

  const browse = async () => {
    await fingers.tap(page.locator('.seq-add-btn'));
    await press('Load');
    await fingers.tap(page.locator('.fb-row'));
    // Picking a file adds its track to the end of the kit at once so that it can be heard, though
    // the grid does not show it until Load is pressed.
    await becomes({ kits: [`${kit} ${saved}`] });
    // It sounds, and is not yet part of the piece.
    expect(await page.locator('.seq-pad-btn[data-pad]').count()).toBe(before.cells.length);
  };
  await browse();
  await press('Cancel', '.fb-overlay');
  await becomes({ kits: [kit] });
  // Cancel removes the trial track together with its trace in the history, so no undo could bring
  // it back.
  expect(await depth()).toBe(start);

  await browse();
  await press('Load', '.fb-overlay');
  await expect.poll(() => page.locator('.seq-pad-btn.selected').textContent()).toBe(saved);
  // Trying the file out and keeping it make one step together, and a single undo removes the
  // track.
  expect(await depth()).toBe(start + 1);
  await fingers.tap(page.locator('#undo-btn'));
  await becomes({ kits: [kit] });
  expect(errors).toEqual([]);
});
