/** The ribbon under several fingers: what they play, enter and leave ringing, as the engine gets to hear it. */
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, type OpenOptions, openApp } from '../app';
import { middleOf, touch } from '../touch';

declare const app: PelmatraApp;
declare const sent: string[];

/** Notes every call about live notes as it leaves the page. */
function listen(): void {
  const heard: string[] = [];
  // The page's global and the list that is written to are one and the same array. Whoever empties
  // it must do so in place, or the listener goes on filling the old one.
  Object.assign(globalThis, { sent: heard });
  // Turns a call into a short word and picks the one argument that matters: `+60` begins note 60,
  // `-60` ends it. Calls that are not named here are left out of the log.
  const names: Record<string, (args: unknown[]) => string> = {
    trigger: (args) => `+${args[5]}`,
    noteOff: (args) => `-${args[3]}`,
    recordNoteOn: (args) => `rec ${args[1]}`,
    recordNoteOff: (args) => `rec end ${args[1]}`,
    setKbHold: ([on]) => `hold ${on}`,
    releaseKbLatched: () => 'end latches',
  };
  const post = Worker.prototype.postMessage;
  // A plain function, because `this` is the worker that the message is meant for.
  Worker.prototype.postMessage = function (this: Worker, message, ...more: never[]) {
    // A message may carry several calls, or none at all, in which case there is nothing to note.
    for (const [, , action, args] of message?.calls ?? []) {
      // Asks for own names, so that an action called like something every object inherits is not
      // taken for one of these.
      if (Object.hasOwn(names, action)) heard.push(names[action](args));
    }
    // Passed on unchanged, so the engine works as it would without a listener.
    post.call(this, message, ...more);
  };
}

const frame = (page: Page) => page.evaluate(() => new Promise((done) => requestAnimationFrame(done)));

/** The app with a mono track and a poly one, the poly one selected, the ribbon on octave 4. */
async function openRibbon(size: OpenOptions['size'] = 'phone') {
  // The listener goes in as `before`, since calls can be noted from the moment that `postMessage`
  // is replaced and not earlier.
  const { page, context, errors } = await openApp({ size, before: listen });
  onTestFinished(() => context.close());
  await begun(page);
  await page.evaluate(async () => {
    // Resolves when the engine has answered the edit, which keeps the edits below in their order.
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    // Removes whatever track is first until none is left. The refresh in the loop is needed: the
    // count and the first id are the app's own and have to follow the edit before they are read
    // again.
    while (app._trackCount > 0) {
      await send({ op: 'removeTrack', pad: app._trackIdAt(0) });
      await app._refreshed();
    }
    // The order fixes the places that the tests rely on: the mono track is 0, the poly one is 1.
    for (const voiceType of ['mono', 'poly']) {
      const kitId = app._curKitId();
      await send({ op: 'addTrack', kitId, name: voiceType, voiceType, kind: 'voice', defaultNote: 'c4' });
    }
    await send({ op: 'setSlotScale', slot: app._viewPattern, scale: 'chromatic' });
    // On octave 4 the first key is note 60, so key 4 is heard as 64 and key 12 as 72.
    await send({ op: 'setOctave', octave: 4 });
    await app._refreshed();
    app._selectPad(app._trackIdAt(1)!);
    // The setup has left calls of its own in the log. Emptied like this, it remains the array that
    // the listener writes to.
    sent.length = 0;
  });
  await frame(page);

  const fingers = await touch(page);
  // Keys are named by their distance in semitones from the ribbon's first C, whatever octave is on
  // show.
  const key = (semi: number) => page.locator(`.kb-keys [data-semi="${semi}"]`);
  /** Low on the key, where white ones are free of black ones. */
  const spot = async (semi: number) => {
    const { x, y, width, height } = (await key(semi).boundingBox())!;
    return [x + width / 2, y + height * 0.85] as const;
  };
  // The place is measured at the time of the press, as the ribbon may have been redrawn since the
  // last one.
  const press = async (id: number, semi: number) => fingers.down(id, ...(await spot(semi)));
  return {
    page,
    errors,
    fingers,
    spot,
    press,
    // With more steps the finger passes over the keys in between. With one it jumps straight to
    // its goal.
    slide: async (id: number, semi: number, steps = 1) => fingers.move(id, ...(await spot(semi)), steps),
    // Uses finger 1, so that finger must not be down already.
    async tapKey(semi: number) {
      await press(1, semi);
      await fingers.up(1);
    },
    /** What left for the engine since the last question. */
    sent: () => page.evaluate(() => sent.splice(0).join(' ')),
    /** The keys that wear a mark, counted from the ribbon's first C. */
    marked: (mark: string) =>
      page.$$eval(`.kb-keys .${mark}`, (keys) => keys.map((el) => Number((el as HTMLElement).dataset.semi))),
    // How many presses the app believes in, and whether the page is marked as being played. The
    // two have to agree: nothing held, no mark.
    held: () => page.evaluate(() => [app._kbHeld.size, document.body.classList.contains('kb-note-held')]),
  };
}

test.each(['phone', 'landscape'] as const)('fingers slide and lift, and no note stays (%s)', async (size) => {
  const { page, errors, fingers, spot, press, slide, sent, marked, held } = await openRibbon(size);
  await press(1, 0);
  await press(2, 7);
  await press(3, 7);
  // Fingers 2 and 3 share a key, and each begins a note of its own.
  expect(await sent()).toBe('+60 +67 +67');
  expect(await marked('kb-pressed')).toEqual([0, 7]);
  await slide(1, 4, 24);
  // Through every key on the way, the lower edge of the whites being free of black ones.
  expect(await sent()).toBe('-60 +62 -62 +64');
  // Finger 3 is still on the same key, so the key stays pressed and two presses remain.
  await fingers.up(2);
  expect(await marked('kb-pressed')).toEqual([4, 7]);
  expect(await held()).toEqual([2, true]);

  // Off the keys a finger keeps its note.
  const [x] = await spot(4);
  await fingers.move(1, x, 200, 4);
  // This one end belongs to the lift of finger 2. The way off the keys has added nothing, so
  // finger 1 still holds 64.
  expect(await sent()).toBe('-67');
  await fingers.up(1);
  await fingers.up(3);
  expect(await sent()).toBe('-64 -67');
  expect(await marked('kb-pressed')).toEqual([]);
  expect(await held()).toEqual([0, false]);
  // Once all fingers are up, nothing follows: a second end for one of the notes would show here.
  expect(await page.evaluate(() => sent.length)).toBe(0);
  expect(errors).toEqual([]);
});

test('a key held across a change of octave and a redraw ends the note that it began', async () => {
  const { page, fingers, press, slide, sent, marked } = await openRibbon();
  await press(1, 0);
  await press(2, 12);
  const up = page.locator('.oct-btn').last();
  // Two quick taps go two octaves.
  await fingers.tap(up, 3);
  // Another pair of taps would be lost here if the button took two quick ones for a double tap.
  await fingers.tap(up, 3);
  await page.waitForSelector('text="Oct 6"');
  expect(await page.locator('.kb-note-label').allTextContents()).toEqual(['C6', 'C7']);
  // The held notes 60 and 72 have no keys on the ribbon any more, and the keys now under the
  // fingers must not look pressed in their place.
  expect(await marked('kb-pressed')).toEqual([]);
  // Where it is, it stays: the note moved, the finger did not.
  await slide(1, 0);
  expect(await sent()).toBe('+60 +72');
  // Replaces the drawn keys while the fingers are down. What a finger began must therefore be
  // remembered apart from the key's element.
  await page.evaluate(() => app.render());
  await fingers.up(1);
  await fingers.up(2);
  // The notes that were begun, not 84 and 96, which lie under the fingers now.
  expect(await sent()).toBe('-60 -72');
  // Goes back from octave 6 to 5, not to 4: the two quick taps were two edits.
  await page.evaluate(() => app._undo());
  await page.waitForSelector('text="Oct 5"');
});

test('Hold lets notes ring until their key is tapped again, and its own switch ends the rest', async () => {
  const { page, press, slide, fingers, tapKey, sent, marked } = await openRibbon();
  await page.tap('#kb-hold-btn');
  await tapKey(0);
  await press(1, 4);
  await slide(1, 7, 16);
  await fingers.up(1);
  // The ends are sent on lifting even so. That the notes ring on is the engine's doing, which was
  // told `hold 1` beforehand. The slide from 4 to 7 crosses 5, and that note is latched as well.
  expect(await sent()).toBe('hold 1 +60 -60 +64 -64 +65 -65 +67 -67');
  expect(await marked('kb-latched')).toEqual([0, 4, 5, 7]);
  await tapKey(4);
  // A tap on a ringing key sends an end and no new beginning.
  expect(await sent()).toBe('-64');
  await page.tap('#kb-hold-btn');
  // One call ends all that still rings, in place of an end for each note.
  expect(await sent()).toBe('hold 0 end latches');
  expect(await marked('kb-latched')).toEqual([]);

  // On a mono track the next press takes over.
  await page.evaluate(() => app._selectPad(app._trackIdAt(0)!));
  await page.tap('#kb-hold-btn');
  await tapKey(0);
  await press(1, 4);
  // The old latch goes as soon as the new key is pressed. The new one is latched when the finger
  // lifts.
  expect(await marked('kb-latched')).toEqual([]);
  await fingers.up(1);
  expect(await marked('kb-latched')).toEqual([4]);
  // Another track leaves them behind.
  await sent();
  await page.evaluate(() => app._selectPad(app._trackIdAt(1)!));
  expect(await sent()).toBe('end latches');
});

test('keys put notes into the selected step and take them out, each for one undo', async () => {
  const { page, errors, tapKey, sent, marked } = await openRibbon();
  const notes = () =>
    page.evaluate(async () => {
      // The steps are read from the app's copy, which has to catch up with the engine first.
      await app._refreshed();
      return app._curSlot.tracks[1].pattern.steps[2].notes.map(({ noteNum }) => noteNum);
    });
  await page.evaluate(() => app._emitCreateStep(app._trackIdAt(1)!, 2, 3));
  // A new step starts with the track's default note, c4, which is 60.
  expect(await notes()).toEqual([60]);
  await page.locator('.seq-step[data-pad="1"][data-step="2"]').first().tap();
  expect(await marked('kb-selected')).toEqual([0]);
  await tapKey(4);
  await tapKey(7);
  // 60 is already in the step, so its key takes it out, where the two keys before put theirs in.
  await tapKey(0);
  // All three keys sound, also the one that removes its note.
  expect(await sent()).toBe('+64 -64 +67 -67 +60 -60');
  expect(await marked('kb-selected')).toEqual([4, 7]);
  expect(await notes()).toEqual([64, 67]);
  const undone: number[][] = [];
  // The states are read after each undo. The first brings 60 back, the second takes 67 away and
  // the third 64, so no two taps share an undo.
  for (let i = 0; i < 3; i++) {
    await page.evaluate(() => app._undo());
    undone.push(await notes());
  }
  expect(undone).toEqual([[60, 64, 67], [60, 64], [60]]);
  expect(errors).toEqual([]);
});

test('what a key does follows from what plays, records and is selected', async () => {
  const { page, tapKey, sent } = await openRibbon();
  const tapIn = async (state: object) => {
    // Each case starts from the same state and names what differs, so nothing is carried over in
    // these fields. The notes in the step are carried over.
    const stopped = { playing: false, recording: false, silentStepEntry: false, selectedStep: -1 };
    await page.evaluate((fields) => Object.assign(app, fields), { ...stopped, ...state });
    await tapKey(0);
    const notes = await page.evaluate(() => app._curSlot.tracks[1].pattern.steps[2].notes.length);
    // Changes of Hold are cut out of the log, as they say nothing about the key.
    return [(await sent()).replace(/hold \d ?/g, ''), notes];
  };
  const playing = true;
  const selectedStep = 2;
  expect(await tapIn({})).toEqual(['+60 -60', 0]);
  expect(await tapIn({ playing })).toEqual(['+60 -60', 0]);
  // Recording goes before the selected step: the note is sent to be recorded, and the step stays
  // empty.
  expect(await tapIn({ playing, recording: true, selectedStep })).toEqual(['+60 rec 60 -60 rec end 60', 0]);
  // While playing, silent entry writes the note into the selected step without a sound.
  expect(await tapIn({ playing, selectedStep, silentStepEntry: true })).toEqual(['', 1]);
  // When stopped, the key sounds in spite of silent entry. The step holds 60 from the case before,
  // so the key takes it out and the count is 0 again. This case depends on that one.
  expect(await tapIn({ selectedStep, silentStepEntry: true })).toEqual(['+60 -60', 0]);
});

test('a double tap on Acct asks for both velocities, and leaves the accent as it was', async () => {
  const { page } = await openRibbon('smallPhone');
  const accent = () => page.evaluate(() => [app.kbAccent, app.kbLowVelocity, app.kbAccentVelocity]);
  expect(await accent()).toEqual([true, 0.4, 0.8]);
  await page.tap('#kb-accent-btn');
  expect(await accent()).toEqual([false, 0.4, 0.8]);
  // Long enough that the first tap is over and does not form a double one with the next.
  await page.waitForTimeout(460);
  // Two taps at once: between real ones a busy machine may take its time.
  await page.$eval('#kb-accent-btn', (button) => [1, 2].map(() => (button as HTMLElement).click()));
  const [low, high] = await page.locator('.knob-dialog-input').all();
  // 1.5 is above the range and ends up as 1. The field that is left empty keeps its old value of
  // 0.4.
  await high.fill('1.5');
  await low.fill('');
  await low.press('Enter');
  // The accent was off before the double tap and is off after it, whatever its first tap did.
  expect(await accent()).toEqual([false, 0.4, 1]);
});

test('fingers that the system takes away end their notes, and it is explained once', async () => {
  const { page, fingers, press, sent, held } = await openRibbon();
  const title = page.locator('.knob-dialog-title', { hasText: 'Your phone took that gesture' });
  await press(1, 0);
  await fingers.cancel();
  // A single finger that is cancelled brings up no explanation.
  expect(await title.count()).toBe(0);
  for (let time = 0; time < 2; time++) {
    await press(1, 0);
    await press(2, 4);
    // Empties the log of the two beginnings, so that the ends stand alone.
    await sent();
    // The page loses its focus while the fingers are still down. The notes must end now and not
    // wait for a lift, which might not come.
    await page.evaluate(() => dispatchEvent(new Event('blur')));
    expect(await sent()).toBe('-60 -64');
    expect(await held()).toEqual([0, false]);
    await fingers.up(1);
    await fingers.up(2);
    // It waits until nobody plays.
    expect(await title.count()).toBe(0);
    // The first time it appears once both fingers are up, and is closed. The second time the test
    // waits long enough to see that it stays away.
    if (time === 0) {
      await title.waitFor();
      await page.keyboard.press('Escape');
    } else {
      await page.waitForTimeout(1500);
      expect(await title.count()).toBe(0);
    }
  }
  // The lifts that came after the blur found their notes already ended and sent nothing more.
  expect(await sent()).toBe('');
});

test('beside a held key another finger scrolls the page and throws it', async () => {
  const { page, fingers, press } = await openRibbon();
  await page.evaluate(() => {
    const list = document.createElement('div');
    // A list of 9000 in a window of 300, placed above the ribbon, so that there is far to scroll
    // and the keys remain free.
    list.id = 'long-list';
    list.style.cssText = 'position:fixed;inset:100px 0 auto;height:300px;overflow:auto;z-index:99';
    list.innerHTML = '<div style="height:9000px"></div>';
    document.getElementById('app-frame')!.append(list);
  });
  const list = page.locator('#long-list');
  const scrolled = () => list.evaluate((el) => el.scrollTop);
  const { x, y } = await middleOf(list);
  await press(1, 0);
  await fingers.down(2, x, y + 100);
  // It may set out sideways.
  await fingers.move(2, x + 8, y + 100, 2);
  // From 100 below the middle up to it: the list follows by exactly 100, and the 8 sideways
  // neither count nor spoil the drag.
  await fingers.move(2, x, y, 10);
  await expect.poll(scrolled).toBe(100);
  // The key may go: the drag is this finger's until it lifts.
  await fingers.up(1);
  await fingers.move(2, x, y - 50, 5);
  await expect.poll(scrolled).toBe(150);
  await fingers.up(2);

  await press(1, 0);
  // A flick within one turn: a busy machine would stretch real ones until they are none.
  const thrownFrom = await list.evaluate((el) => {
    // Real touch events list all fingers on the screen, so the one that the app holds on a key has
    // to be among them, under the same identifier.
    const onKey = [...app._kbHeld.keys()].map((id) => new Touch({ identifier: Number(id), target: el }));
    const send = (type: string, clientY: number) => {
      const touch = new Touch({ identifier: 99, target: el, clientX: 100, clientY });
      const lists = { changedTouches: [touch], touches: [...onKey, touch] };
      el.dispatchEvent(new TouchEvent(type, { ...lists, bubbles: true, cancelable: true }));
      // Spends 10 ms on the spot, so that the moves lie apart in time. Each covers 20 in that
      // span, which gives the throw a speed.
      const until = performance.now() + 10;
      while (performance.now() < until);
    };
    send('touchstart', 300);
    for (const at of [280, 260, 240]) send('touchmove', at);
    send('touchend', 240);
    // Where the list stood at the lift. What it scrolls beyond this comes from the throw alone.
    return el.scrollTop;
  });
  await expect.poll(scrolled).toBeGreaterThan(thrownFrom + 50);
  // A finger that is put down catches the moving list. Two readings 100 ms apart must then be the
  // same.
  await fingers.down(2, x, y);
  const caught = await scrolled();
  await page.waitForTimeout(100);
  expect(await scrolled()).toBe(caught);
});

test('beside a held key a control keeps the finger that means it, and a scroll lets go of it', async () => {
  const { page, fingers, press } = await openRibbon('landscape');
  const panel = page.locator('#sidebar');
  await page.evaluate(async () => {
    app.sidebarMode = 'pattern';
    app._renderCurrentSidebar();
  });
  const slider = page.locator('.sb-range-wrap:has(.sb-range-label:text-is("BPM"))');
  await slider.waitFor();
  const { x, y } = await middleOf(slider.locator('input'));
  const at = () => panel.evaluate((el) => el.scrollTop);
  const bpm = () => slider.locator('.sb-range-value').textContent();
  const from = await at();
  const before = await bpm();
  await press(1, 0);
  await fingers.down(2, x, y);
  // 40 across and 14 up is mainly sideways, so the slider takes the finger and the panel stays
  // where it was.
  await fingers.move(2, x - 40, y - 14, 8);
  const slid = await bpm();
  expect([await at(), slid === before]).toEqual([from, false]);
  await fingers.up(2);

  await fingers.down(2, x, y);
  // 10 across and 60 up is mainly upright, so the panel scrolls. The slider has to give back what
  // the touch may have changed: the BPM reads as it did after the first drag.
  await fingers.move(2, x - 10, y - 60, 8);
  await fingers.up(2);
  expect(await at()).toBeGreaterThan(from + 20);
  expect(await bpm()).toBe(slid);

  // The grid draws under a finger that it would not let pan.
  const grid = page.locator('#steps-area');
  // Eight more tracks give the grid something to scroll. Without them the 0 at the end would prove
  // nothing.
  await page.evaluate(async () => {
    for (let track = 0; track < 8; track++) {
      const edit = { op: 'addTrack', kitId: app._curKitId(), name: 'More', voiceType: 'poly', kind: 'voice' };
      await new Promise((done) => app.engine.applyEdit(JSON.stringify({ ...edit, defaultNote: 'c4' }), done));
    }
    await app._refreshed();
  });
  const cell = await middleOf(page.locator('.seq-step[data-pad="1"][data-step="2"]'));
  await fingers.down(2, cell.x, cell.y);
  await fingers.move(2, cell.x + 90, cell.y - 40, 8);
  await fingers.up(2);
  expect(await grid.evaluate((el) => el.scrollTop)).toBe(0);
});

test('a step of another track ends what rings on the one that is left', async () => {
  const { page, tapKey, sent } = await openRibbon('landscape');
  await page.evaluate(async () => {
    // Gives track 0 an entry, so that there is a step to tap which belongs to another track than
    // the one being played.
    const fields = { slot: app._viewPattern, pad: app._trackIdAt(0), step: 3, span: 1, velocity: 0.8 };
    await new Promise((done) => app.engine.applyEdit(JSON.stringify({ op: 'createStep', ...fields }), done));
    await app._refreshed();
  });
  const entry = '.seq-step.active[data-pad="0"]';
  // The ribbon moves to the entry's notes now, and stays there.
  await page.tap(entry);
  await page.tap('.seq-pad-btn[data-pad="1"]');
  await page.tap('#kb-hold-btn');
  await tapKey(7);
  // Makes sure that something is ringing before the track is left.
  await expect.poll(() => page.locator('.kb-latched').count()).toBe(1);
  // Drops what was sent so far, so that an earlier end of latches cannot pass for the one expected
  // next.
  await sent();
  await page.tap(entry);
  // The tap may send other calls as well, so the log is searched and not compared as a whole.
  expect(await sent()).toContain('end latches');
  expect(await page.locator('.kb-latched').count()).toBe(0);
});
