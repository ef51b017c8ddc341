/** Playing, following, cueing and recording, with the engine that people hear. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { PatternId } from '../../vocabulary';
import { begun, type OpenOptions, openApp } from '../app';
import { middleOf, touch } from '../touch';

declare const app: PelmatraApp;

/** Two tracks over patterns of one beat in four steps each, so that a boundary comes every half second. */
async function openPatterns(patterns: number, size: OpenOptions['size'] = 'landscape') {
  const opened = await openApp({ size });
  const { page } = opened;
  await begun(page);
  const ids = await page.evaluate(async (count) => {
    // Settles when the engine has answered, so awaited edits are applied one after the other.
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    // The tracks behind move up, so the first one is removed until none is left. The refresh in
    // the loop brings count and ids up to date; without it the next round could name a track that
    // is already gone.
    while (app._trackCount > 0) {
      await send({ op: 'removeTrack', pad: app._trackIdAt(0) });
      await app._refreshed();
    }
    const kitId = app._curKitId();
    for (const name of ['One', 'Two']) {
      await send({ op: 'addTrack', kitId, name, voiceType: 'poly', kind: 'voice', defaultNote: 'c4' });
    }
    await app._refreshed();
    // One pattern is kept as the model. The others go, and the copies made below inherit its beats
    // and steps.
    const first = app._viewPattern;
    for (const { id } of app._snapMeta().slots) if (id !== first) await send({ op: 'deleteSongPattern', pattern: id });
    await send({ op: 'setSlotChainMode', slot: first, mode: 'repeat' });
    await send({ op: 'setSlotPatternBeats', slot: first, beats: 1 });
    for (const pad of [app._trackIdAt(0), app._trackIdAt(1)]) {
      // One beat of half a second in 4 steps makes a step of 125 ms.
      await send({ op: 'setTrackBeats', slot: first, pad, beats: 1 });
      await send({ op: 'setTrackSteps', slot: first, pad, steps: 4 });
    }
    // For 3 patterns this runs twice and adds "Pattern 2" and "Pattern 3". The refresh comes
    // first, so that the last slot is the copy just made.
    for (let more = 1; more < count; more++) {
      await app._refreshed();
      const cloneFrom = app._snapMeta().slots.at(-1)!.id;
      await send({ op: 'addSongPattern', name: `Pattern ${more + 1}`, cloneFrom });
    }
    // Every test starts from the first pattern, whatever adding the others has made current.
    await send({ op: 'setCurrentSongPattern', pattern: first });
    await app._refreshed();
    return app._snapMeta().slots.map(({ id }) => id);
  }, patterns);
  await page.evaluate(() => {
    app._registerCurrentSlotViews();
    app.render();
  });
  return { ...opened, ids };
}

/**
 * The condition runs in the page and cannot see the test's variables, so the value it compares
 * with travels as an argument.
 */
const until = <T>(page: Page, holds: (wanted: T) => boolean, wanted: T) => page.waitForFunction(holds, wanted as never);
/**
 * This asks what the engine plays, which may differ from the pattern in view.
 */
const untilPlaying = (page: Page, pattern: PatternId) =>
  until(page, (wanted) => app._transport?.playing === 1 && app._transport.pattern === wanted, pattern);
/**
 * The marks come back in this fixed order, whatever their order on the element, so that they can
 * be compared as a list.
 */
const selectMarks = (page: Page) =>
  page.$eval('.kp-pat-sel', ({ classList }) => ['pending', 'off-playing'].filter((mark) => classList.contains(mark)));

test('the playhead runs over every track, and Stop leaves the grid dark', async () => {
  const { page, errors } = await openPatterns(1);
  const lit = () =>
    page.$$eval('.seq-step.playing', (cells) => cells.map((cell) => (cell as HTMLElement).dataset.step));
  await page.tap('#play-btn');
  // Step 0 comes last on purpose: after step 3 it can only be reached by going round. Two lit
  // cells mean that both tracks stand at the same step.
  for (const step of ['1', '3', '0']) {
    await until(page, (wanted) => document.querySelectorAll(`.playing[data-step="${wanted}"]`).length === 2, step);
  }
  await page.tap('#stop-btn');
  await page.waitForFunction(() => app._transport?.playing === 0 && !document.querySelector('.seq-step.playing'));
  expect(await lit()).toEqual([]);
  expect(
    await page.$$eval('#play-btn, #stop-btn', (buttons) => buttons.map(({ classList }) => classList.value)),
  ).toEqual(['', 'active']);
  expect(errors).toEqual([]);
});

test('media keys play and stop, and the card of the system names the project and says whether it plays', async () => {
  const { page, errors } = await openApp({
    size: 'landscape',
    before: () => {
      const { setActionHandler } = MediaSession.prototype;
      const keys: Record<string, MediaSessionActionHandler | null> = {};
      // Calls the handler that the app registered for a key, as the system would. A key without a
      // handler does nothing.
      Object.assign(globalThis, { press: (action: MediaSessionAction) => keys[action]?.({ action }) });
      MediaSession.prototype.setActionHandler = function (action, handler) {
        keys[action] = handler;
        // The browser's own method still gets the handler, so the app registers as usual.
        setActionHandler.call(this, action, handler);
      };
    },
  });
  await begun(page);
  const press = (key: string) =>
    page.evaluate((key) => (globalThis as unknown as { press(key: string): void }).press(key), key);
  // The card and the app have to agree at the same moment.
  const shows = (state: string) =>
    until(
      page,
      (state) => navigator.mediaSession.playbackState === state && app.playing === (state === 'playing'),
      state,
    );
  await page.tap('#play-btn');
  await shows('playing');
  expect(await page.evaluate(() => navigator.mediaSession.metadata?.title)).toBe('Slow Lanterns');
  // Stop reads "paused" on the card as well. The play in between makes sure that stop has
  // something to end.
  for (const [key, state] of [
    ['pause', 'paused'],
    ['play', 'playing'],
    ['stop', 'paused'],
  ]) {
    await press(key);
    await shows(state);
  }
  expect(errors).toEqual([]);
});

test('a position that waits for the end of the cycle goes with Stop', async () => {
  const { page, errors } = await openPatterns(1);
  await page.tap('#play-btn');
  // Play is confirmed by the engine first; before that, Stop would end something that has not
  // begun.
  await page.waitForFunction(() => app._engineSawPlaying);
  // As a frame tells it of a master that has moved on.
  await page.evaluate(() => {
    // Both calls run in one go, so no frame can come between the waiting position and Stop.
    app._engineFollowPendingLocate(800);
    app._stop();
  });
  await expect.poll(() => selectMarks(page)).toEqual([]);
  expect(errors).toEqual([]);
});

test('Stop and Play within one frame leave one poll, and the music runs', async () => {
  const { page } = await openPatterns(1);
  await page.tap('#play-btn');
  await page.waitForFunction(() => app._engineSawPlaying);
  const asked = await page.evaluate(async () => {
    // Nothing is awaited in this loop, so all five pairs fall between two frames.
    for (let press = 0; press < 5; press++) {
      app._stop();
      app._play();
    }
    const frames = (count: number) =>
      new Promise<void>((done) => {
        const next = (left: number) => (left > 0 ? requestAnimationFrame(() => next(left - 1)) : done());
        next(count);
      });
    // Twenty frames let whatever the presses left behind run out before the counting starts.
    await frames(20);
    let ticks = 0;
    const tick = app._tickPlayhead;
    // A plain function and not an arrow, so that the original is called on the same app.
    app._tickPlayhead = function count(this: PelmatraApp) {
      ticks += 1;
      return tick.call(this);
    };
    await frames(30);
    return { ticks, playing: app.playing, confirmed: app._engineSawPlaying };
  });
  // One poll gives about 30 ticks in 30 frames, and a second one would give about 60. From 28 to
  // 32 passes, which allows for a frame at either edge.
  expect(asked.ticks).toBeGreaterThan(27);
  expect(asked.ticks).toBeLessThan(33);
  expect(asked).toMatchObject({ playing: true, confirmed: true });
});

test('the view goes along with a chain, without an undo entry, and stays where it is told to', async () => {
  const { page, errors, ids } = await openPatterns(2);
  const [first, second] = ids;
  await page.evaluate(
    async ([slot, next]) => {
      app._emitEdit('setSlotChainMode', { slot, mode: 'chain' });
      app._emitEdit('setSlotChainNext', { slot, next });
      await app._refreshed();
    },
    [first, second] as const,
  );
  const undoDepth = () => page.evaluate(() => app._snap('history')?.undoDepth);
  // Read after the chain edits are in, so that an entry added later could only come from playing
  // and following.
  const depth = await undoDepth();
  await page.tap('#play-btn');
  await until(page, (pattern) => app._viewPattern === pattern && app.playing, second);
  await page.waitForFunction(() => document.querySelector('.seq-step.playing'));
  expect(await undoDepth()).toBe(depth);

  await page.tap('#stop-btn');
  await page.evaluate(async (slot) => {
    // Following is switched off before the first pattern is chosen and played, so nothing moves
    // the view when the chain goes on.
    app.followPlaying = false;
    app._selectSongPattern(slot);
    await app._refreshed();
  }, first);
  await page.tap('#play-btn');
  await untilPlaying(page, second);
  expect(await page.evaluate(() => app._viewPattern)).toBe(first);
  expect(await selectMarks(page)).toEqual(['off-playing']);
  // The playhead runs in the second pattern, and the first one, which is in view, must not show
  // it.
  expect(await page.locator('.seq-step.playing').count()).toBe(0);
  expect(errors).toEqual([]);
});

test('the music moves on, and leaves the knob under the finger and the name being typed', async () => {
  const { page, errors, ids } = await openPatterns(2);
  const [first, second] = ids;
  await page.evaluate(
    async ([slot, next]) => {
      // Each pattern leads to the other, so the music alternates every half second until it is
      // stopped.
      for (const [pattern, follower] of [
        [slot, next],
        [next, slot],
      ]) {
        app._emitEdit('setSlotChainMode', { slot: pattern, mode: 'chain' });
        app._emitEdit('setSlotChainNext', { slot: pattern, next: follower });
      }
      await app._refreshed();
      app._selectPad(app._trackIdAt(0)!);
      // The voice tab is set for this track before the panel is drawn, because the knobs used
      // below are on it.
      app._padSidebarTabByTrack.set(app._selTrack!, 'voice');
      app._scheduleSidebarRender();
    },
    [first, second] as const,
  );
  // Only the second pattern automates Q.
  await page.evaluate((slot) => {
    const lane = { target: 'filterQ', stepCount: 4, lengthBeats: 1, snapToSteps: false, points: [] };
    app._emitEdit('addLane', { slot, pad: app._selTrack!, lane });
  }, second);
  const cutoff = page.locator('.sb-subsection:has(> h5:has-text("Filter 1")) .knob-wrap:has-text("Freq") svg');
  const fingers = await touch(page);
  // One pass is a whole round: it ends when the view is back at the first pattern, so the panel
  // has had to change twice.
  const passes = async (count: number) => {
    for (let pass = 0; pass < count; pass++) {
      await until(page, (pattern) => app._viewPattern === pattern, second);
      await until(page, (pattern) => app._viewPattern === pattern, first);
    }
  };
  await page.tap('#play-btn');
  // The lock on Q appears with the second pattern and goes with the first, which shows that the
  // panel really follows the music before the knob is tried.
  await page.waitForSelector('.knob-lane-locked:has-text("Q")');
  await page.waitForFunction(() => !document.querySelector('.knob-lane-locked'));

  const { x, y } = await middleOf(cutoff);
  await fingers.down(1, x, y);
  // A short move starts the drag, and the finger stays down while the patterns change.
  await fingers.move(1, x, y + 20, 4);
  await passes(1);
  // Counted from where the finger first went down, not from the last move. Had a redraw taken the
  // knob away meanwhile, this long way would no longer turn it.
  await fingers.move(1, x, y + 300, 4);
  await fingers.up(1);
  // The parameter itself is read, so turning the picture of the knob alone would not be enough.
  await page.waitForFunction(() => Number(app._padParams(0).filterFreq) < 30);

  await page.fill('#sb-title-input', 'Night');
  await passes(1);
  // Typed without touching the field again. It ends as "Night bus" only if the field kept its
  // focus, its text and its caret through the round.
  await page.keyboard.type(' bus');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => app._voiceName(0) === 'Night bus');
  expect(errors).toEqual([]);
});

test('a pattern picked while another plays is shown at once, cued, and played at the boundary', async () => {
  const { page, errors, ids } = await openPatterns(3);
  const [first, second, third] = ids;
  const cue = page.locator('.kp-cue');
  // Nothing plays yet, so there is nothing to queue behind.
  expect(await cue.isVisible()).toBe(false);
  // Long enough to cancel the cue within it.
  await page.evaluate(async (slot) => {
    // Eight beats of half a second make four seconds until the boundary.
    app._emitEdit('setSlotPatternBeats', { slot, beats: 8 });
    await app._refreshed();
  }, first);
  await page.tap('#play-btn');
  await untilPlaying(page, first);

  await page.tap('.kp-pat-sel');
  await page.tap('.manage-row:has-text("Pattern 2")');
  // Read without waiting: the view must change with the tap and not with the music.
  expect(await page.evaluate(() => app._viewPattern)).toBe(second);
  await page.waitForSelector('.kp-pat-sel.pending.off-playing');
  expect(await cue.getAttribute('aria-label')).toBe('Cancel queued switch');
  await cue.tap();
  // Cancelling takes back the switch alone. The view stays at the second pattern, which is still
  // not the one that plays.
  await page.waitForSelector('.kp-pat-sel.off-playing:not(.pending)');
  expect(await cue.getAttribute('aria-label')).toBe('Play next');

  await page.evaluate((pattern) => app._selectSongPattern(pattern), third);
  // The first pattern runs to its end before this holds, which can take up to four seconds.
  await untilPlaying(page, third);
  await page.waitForSelector('.kp-pat-sel:not(.pending):not(.off-playing)');
  // What is seen is what is heard again, so the button has nothing left to offer.
  expect(await cue.isVisible()).toBe(false);
  expect(errors).toEqual([]);
});

test('keys played while recording land in the pattern, and one undo takes the take back', async () => {
  const { page, errors } = await openPatterns(1);
  // All notes of the first track in one list, whichever step they landed on.
  const notes = () =>
    page.evaluate(() => app._curSlot.tracks[0].pattern.steps.flatMap((step) => step.notes).map((note) => note.noteNum));
  await page.evaluate(() => app._selectPad(app._trackIdAt(0)!));
  await page.tap('#record-btn');
  // Armed alone does not count as recording: the mark on the page needs recording and playing
  // together.
  expect(await page.evaluate(() => document.body.classList.contains('auto-recording'))).toBe(false);
  await page.tap('#play-btn');
  await page.waitForFunction(() => document.querySelector('.seq-step.playing'));
  expect(await page.evaluate(() => document.body.classList.contains('auto-recording'))).toBe(true);

  const fingers = await touch(page);
  const box = (await page.locator('.kb-row').boundingBox())!;
  await fingers.down(1, box.x + box.width * 0.5, box.y + box.height * 0.8);
  // Longer than a step of 125 ms, so the note reaches past a step's edge wherever it begins, and
  // must still be a single note.
  await page.waitForTimeout(150);
  await fingers.up(1);
  await page.waitForFunction(() => document.querySelector('.seq-step.active .step-note'));
  await page.tap('#stop-btn');
  // The notes are counted once the engine has stopped, when nothing more can be added to the take.
  await page.waitForFunction(() => app._transport?.playing === 0);
  expect(await notes()).toHaveLength(1);
  // The panel stays on the tab that it had opened for a track without music.
  expect(await page.textContent('.sb-tab.active')).toContain('Track');
  // Stop leaves recording armed and ends the marking of the page.
  expect(await page.evaluate(() => [app.recording, document.body.classList.contains('auto-recording')])).toEqual([
    true,
    false,
  ]);
  await page.tap('#undo-btn');
  await page.waitForFunction(() => !document.querySelector('.seq-step.active'));
  expect(errors).toEqual([]);
});

test('a smaller kit is taken only after the question, and one undo brings the music back', async () => {
  const { page, errors, ids } = await openPatterns(2);
  const [slot, other] = ids;
  const small = await page.evaluate(
    async ([first, second]) => {
      const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
      // One step on the second track is all the music there is. The small kit has no tracks at
      // all, yet the question speaks of 1 track, because the empty first one loses nothing.
      await send({ op: 'createStep', slot: first, pad: app._trackIdAt(1), step: 0, span: 1, velocity: 0.8 });
      await send({ op: 'addKit', slot: second, name: 'Small', pads: [] });
      await app._refreshed();
      return app.kits.find(({ name }) => name === 'Small')!.id;
    },
    [slot, other] as const,
  );
  // The promise is dropped on purpose: handing it back would make the test wait for the switch,
  // which itself waits for the answer to the dialog.
  const ask = () => page.evaluate(([pattern, kit]) => void app._switchSlotKit(pattern, kit), [slot, small] as const);
  const shown = () => page.evaluate(() => [app._currentKit()?.name, app._trackCount]);
  const before = await shown();

  await ask();
  expect(await page.locator('.knob-dialog-msg').textContent()).toBe(
    'Small has fewer tracks than this pattern uses. 1 track of this pattern would be cleared. Change anyway?',
  );
  await page.tap('.knob-dialog-btn:has-text("Cancel")');
  // Cancel must leave both the kit and the number of tracks as they were.
  expect(await shown()).toEqual(before);

  await ask();
  await page.tap('.knob-dialog-btn:has-text("Delete")');
  await page.waitForFunction(() => app._currentKit()?.name === 'Small' && app._trackCount === 0);
  await page.tap('#undo-btn');
  // Rows count from 0, so this is the second track. Its step is back along with the kit, after a
  // single undo.
  await page.waitForSelector('.seq-pad-row[data-pad="1"] .seq-step.active');
  expect(await shown()).toEqual(before);
  expect(errors).toEqual([]);
});
