/** Instruments and controllers on the desk: they play the app, turn its knobs, lead it and are played by it. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import type { CcMapEntry, TrackId } from '../../vocabulary';
import { begun, openApp } from '../app';
import { type FakeDesk, fakeMidi } from '../fake_midi';
import { middleOf, touch } from '../touch';

/**
 * `app` and `desk` live in the page, not in the test process. They may be named only inside
 * functions given to `evaluate` or `waitForFunction`, which are sent over as text: what such a
 * function needs from the test must come in as its argument, since a closure does not survive the
 * trip.
 */
declare const app: PelmatraApp;
declare const desk: FakeDesk;

/** The demo with a synth on channel 1 and an instrument that listens on 2 and is played on 5. */
async function openDesk(size: 'phone' | 'landscape' = 'landscape') {
  const { page, errors } = await openApp({ size, before: fakeMidi });
  await begun(page);
  // Leave is asked for at a touch.
  await page.tap('.kb-white >> nth=1');
  const tracks = await page.evaluate(async () => {
    // Resolves when the engine calls back, so the edits below reach it one after another, in the
    // order they stand.
    const send = (op: string, fields: object) =>
      new Promise((done) => app.engine.applyEdit(JSON.stringify({ op, ...fields }), done));
    const kitId = app._curKitId();
    const add = { kitId, voiceType: 'poly', defaultNote: 'c4' };
    await send('addTrack', { ...add, name: 'Lead', kind: 'voice' });
    await send('addTrack', { ...add, name: 'Outside', kind: 'midi' });
    await app._refreshed();
    // Read from the end of the list, because the two tracks were added last: with six tracks, `[2,
    // 1]` gives positions 4 and 5, thus Lead and then Outside. The refresh before it is needed, or
    // the count would not hold them yet.
    const [synth, outside] = [2, 1].map((from) => app._trackIdAt(app._trackCount - from) as TrackId);
    await send('setPadNoteChannel', { pad: synth, channel: 1 });
    await send('setPadNoteChannel', { pad: outside, channel: 2 });
    await send('setPadMidiChannel', { pad: outside, channel: 5 });
    app._midiRigPatch({ midiInputId: 'midi:Keys', midiOutputId: 'midi:Synth' });
    await app._refreshed();
    return { synth, outside };
  });
  // One input and one output. Until both are open, a played message has no listener and nothing
  // that is sent can be noted.
  await page.waitForFunction(() => desk.open().length === 2);
  return { page, errors, ...tracks };
}

/**
 * Each argument is one message of raw bytes. The low half of the status byte is the channel less
 * one: 0x91 is a note-on for channel 2, 0x84 a note-off on channel 5.
 */
const play = (page: Page, ...messages: number[][]) => page.evaluate((list) => desk.play('Keys', ...list), messages);
/** All that has been sent since `forget`. */
const sent = (page: Page) => page.evaluate(() => desk.sent.map(({ bytes }) => bytes));
/**
 * Empties the array in place, so the desk goes on writing to the same one. `void` keeps the
 * removed messages from being carried back to the test.
 */
const forget = (page: Page) => page.evaluate(() => void desk.sent.splice(0));
const send = (page: Page, op: string, fields: object) =>
  page.evaluate(
    async ([op, fields]) => {
      // Waits first for the engine's answer and then for the app's refresh, so that what a test
      // reads from `app` afterwards already contains the edit.
      await new Promise((done) => app.engine.applyEdit(JSON.stringify({ op, ...fields }), done));
      await app._refreshed();
    },
    [op, fields] as const,
  );
const showTrack = (page: Page, track: TrackId) =>
  page.evaluate((track) => {
    // Tab, selection and mode are set before a render is scheduled, so that the one drawing finds
    // all three in place.
    app._padSidebarTabByTrack.set(track, 'voice');
    app._takeStep(track, -1);
    app.sidebarMode = 'pad';
    app._scheduleSidebarRender();
  }, track);

test('only chosen ports open, without system-exclusive rights, and a device that leaves and returns is bound again', async () => {
  const { page, errors } = await openDesk();
  // One entry in `asked` is one request for access. The list of open ports is compared whole, so a
  // port that nobody chose would fail here.
  expect(await page.evaluate(() => [desk.asked, desk.open()])).toEqual([[null], ['Keys input', 'Synth output']]);
  await page.evaluate(() => app._midiRigPatch({ midiOutputId: 'midi:Taken' }));
  await page.waitForFunction(() => app._midiDevices.some(({ name, sendBlocked }) => name === 'Taken' && sendBlocked));
  await page.evaluate(() => desk.plug('Keys', false));
  await page.waitForFunction(() => app._resolveMidiDevice('midi:Keys', false) === null);
  // The choice outlives the device. Were it cleared when the device goes, nothing would tell the
  // app what to bind when it is plugged in again, and the wait below would never end.
  expect(await page.evaluate(() => app.midiInputId)).toBe('midi:Keys');
  await page.evaluate(() => desk.plug('Keys', true));
  await page.waitForFunction(() => desk.open().includes('Keys input'));
  expect(errors).toEqual([]);
});

test('a refusal is taken once, and asked about again only when somebody looks for devices', async () => {
  const { page, errors } = await openApp({ size: 'landscape', before: fakeMidi });
  // Set ahead of `begun` and the first touch, so that already the first request meets the refusal.
  await page.evaluate(() => Object.assign(globalThis, { refuseMidi: true }));
  await begun(page);
  await page.evaluate(() => app._midiRigPatch({ midiInputId: 'midi:Keys' }));
  await page.tap('.kb-white >> nth=1');
  await page.waitForFunction(() => desk.asked.length > 0);
  // Time for a repeated request to show itself. Polling would not do: it would be content with the
  // first good count and miss those that come later.
  await page.waitForTimeout(500);
  const asked = await page.evaluate(() => desk.asked.length);
  expect(asked).toBeLessThanOrEqual(2);
  await page.evaluate(() => app._refreshMidiDevices());
  // Measured against the count from before, so it takes a new request to pass, not one left over
  // from the touch.
  await page.waitForFunction((before) => desk.asked.length > before, asked);
  expect(errors).toEqual([]);
});

test('a key sounds, plays an instrument at once, and is written where it was played', async () => {
  const { page, synth } = await openDesk();
  // Drops what the setup has sent, because the comparison below is with the whole list.
  await forget(page);
  // 0x91 is channel 2, where the outside track listens. It comes out as 0x94, on channel 5, where
  // the instrument is played. The note-off arrives with velocity 0 and leaves with 64, so it is
  // written anew and not passed through byte for byte.
  await play(page, [0x91, 60, 100], [0x81, 60, 0]);
  await expect
    .poll(() => sent(page))
    .toEqual([
      [0x94, 60, 100],
      [0x84, 60, 64],
    ]);
  await page.tap('#record-btn');
  await page.tap('#play-btn');
  // The note must fall into a running pattern; before a step is lit there is no place to write it
  // to.
  await page.waitForSelector('.seq-step.playing');
  // 0x90 is channel 1, the synth's.
  await play(page, [0x90, 67, 100]);
  await page.waitForTimeout(150);
  await play(page, [0x80, 67, 0]);
  const written = () =>
    page.evaluate((track) => {
      const at = app._viewedPos(track) as number;
      // Gathers the notes of the whole pattern, since the step that was hit depends on timing.
      // What must hold is that there is exactly one note, and that it is 67.
      return app._patOf(app._curSlot, at)?.steps.flatMap((step) => step?.notes.map(({ noteNum }) => noteNum) ?? []);
    }, synth);
  await expect.poll(written).toEqual([67]);
  await page.tap('#stop-btn');
});

test('hold a knob, move a controller, done: each kind is learned, and turns the knob and the sound', async () => {
  const { page, synth } = await openDesk();
  await showTrack(page, synth);
  const fingers = await touch(page);
  const knob = page.locator('.knob-wrap:visible:has(.knob-label:text-is("Release"))').first();
  // An NRPN takes three messages: 99 and 98 carry the high and low part of its number, 6 the
  // value. 1 × 128 + 75 gives the 203 that is stored. Pitch bend has no number, hence 0. Its place
  // at the end matters: every pass replaces the entry of the one before, and the rest of the test
  // turns the knob by pitch bend.
  for (const [messages, entry] of [
    [[[0xb0, 80, 64]], { cc: 80 }],
    [
      [
        [0xb0, 99, 1],
        [0xb0, 98, 75],
        [0xb0, 6, 64],
      ],
      { cc: 203, kind: 'nrpn' },
    ],
    [[[0xe0, 0, 70]], { cc: 0, kind: 'pb' }],
  ] as const) {
    await fingers.doubleTap(knob);
    await page.tap('.knob-dialog-box button:text-is("Learn")');
    await page.waitForSelector('button.midi-learn-active:text-is("Cancel")');
    await play(page, ...messages.map((bytes) => [...bytes]));
    // The button reads Learn again once the control has been caught. Only then is there something
    // for OK to store.
    await page.waitForSelector('.knob-dialog-box button:text-is("Learn")');
    await page.tap('.knob-dialog-ok');
    const stored = () =>
      page.evaluate((track) => app._padCcMap(app._viewedPos(track) as number).voiceRelease as CcMapEntry, synth);
    // Compares only the named fields; an entry may hold more, such as its range.
    await expect.poll(stored).toMatchObject(entry);
  }
  const value = () => knob.locator('.knob-value').textContent();
  const before = await value();
  // Both bytes at 127 make 127 × 128 + 127 = 16383, the top of the 14-bit range, which the entry
  // maps to a release of 16.
  await play(page, [0xe0, 127, 127]);
  await expect.poll(value).not.toBe(before);
  const release = () => page.evaluate((track) => app._padParams(app._viewedPos(track) as number).voiceRelease, synth);
  await expect.poll(release).toBe(16);
});

test('a fader at a thousand values a second lands on its newest, in one undo entry at most, and pick-up waits for it', async () => {
  const { page, synth } = await openDesk();
  // Stretches 0 to 127 over -1 to 1, so 127 is hard right.
  await send(page, 'setPadCcMapEntry', { pad: synth, key: 'pan', entry: { cc: 20, min: -1, max: 1 } });
  await showTrack(page, synth);
  const pan = () => page.evaluate((track) => app._padParams(app._viewedPos(track) as number).pan, synth);
  const depth = () => page.evaluate(() => app._snap('history')?.undoDepth);
  const before = await depth();
  await page.evaluate(async () => {
    // A hundred bursts of ten values with 10 ms between them, about a thousand in a second. The
    // value climbs and wraps at 128, and the last of the loop is 999 % 128 = 103. The 127 sent
    // after it is therefore a value of its own, and a pan of 1 proves that the newest was not
    // dropped.
    for (let n = 0; n < 1000; n += 10) {
      for (let k = 0; k < 10; k++) desk.play('Keys', [0xb0, 20, (n + k) % 128]);
      await new Promise((next) => setTimeout(next, 10));
    }
    desk.play('Keys', [0xb0, 20, 127]);
  });
  await expect.poll(pan).toBe(1);
  // However many values came, one Undo must be enough to take the movement back.
  expect((await depth()) as number).toBeLessThanOrEqual((before as number) + 1);

  await page.evaluate(() => app._midiRigPatch({ ccTakeover: 'pickup' }));
  // Moves the parameter away from the controller, which was last at 127. Only with such a gap does
  // pick-up have something to wait for.
  await send(page, 'setKitParam', { pad: synth, name: 'pan', value: 0 });
  await page.waitForTimeout(500);
  // 120 stands for -1 + 2 × 120 / 127, about 0.89. That is still on the same side of 0 as the last
  // position, so the pan may not follow.
  await play(page, [0xb0, 20, 120]);
  await page.waitForTimeout(300);
  expect(await pan()).toBe(0);
  // 30 stands for about -0.53. On its way from 120 the controller has passed 0, so it takes hold
  // and the pan goes there.
  await play(page, [0xb0, 20, 30]);
  await expect.poll(pan).toBeLessThan(-0.5);
});

test('an instrument has its patch before its first note, its clock, and silence behind a Stop', async () => {
  const { page, outside } = await openDesk();
  await send(page, 'setPadMidiProgram', { pad: outside, value: 9 });
  await page.evaluate(() =>
    app._midiRigPatch({ midiSyncDevice: { stableId: 'midi:Synth', sendClock: true, sendTransport: true, delayMs: 0 } }),
  );
  const slot = await page.evaluate(() => app._viewPattern);
  for (const step of [0, 4, 8, 12]) {
    await send(page, 'createStep', { slot, pad: outside, step, span: 1, velocity: 1 });
  }
  // From here on the list holds just this one run, so the counts below are not mixed with messages
  // of the setup.
  await forget(page);
  await page.tap('#play-btn');
  await page.waitForFunction(() => desk.sent.filter(({ bytes }) => bytes[0] === 0x94).length >= 4);
  await page.tap('#stop-btn');
  await page.waitForFunction(() => desk.sent.some(({ bytes }) => bytes[0] === 0xfc));
  // Note-offs may still follow the Stop message; they have to be in before they are counted.
  await page.waitForTimeout(300);
  const kinds = (await sent(page)).map(([status]) => status);
  // 0xc4 is the Program Change and 0x94 the note-on, both on channel 5. An instrument changes its
  // patch only for what it plays afterwards, so the order counts.
  expect(kinds.indexOf(0xc4)).toBeLessThan(kinds.indexOf(0x94));
  expect(kinds.filter((kind) => kind === 0xfa)).toHaveLength(1);
  // As many note-offs as note-ons: no note is left hanging when the music stops.
  expect(kinds.filter((kind) => kind === 0x94).length).toBe(kinds.filter((kind) => kind === 0x84).length);
});

test('the knobs of an instrument: added, turned by a finger and by a controller, edited, never twice the same', async () => {
  const { page, outside, errors } = await openDesk();
  await showTrack(page, outside);
  const fingers = await touch(page);
  // Pressed twice before the engine answers, it makes one knob and opens one dialog.
  await page.locator('button:text-is("+ Add CC")').evaluate((add: HTMLElement) => [add.click(), add.click()]);
  await page.waitForSelector('.cc-dialog-title');
  // Typed before the sidebar is drawn again and looked for on the knob afterwards: a render must
  // not throw away what stands in an open dialog.
  await page.fill('.cc-dialog-title', 'Cutoff');
  // What a device does that comes or goes meanwhile.
  await page.evaluate(() => app._scheduleSidebarRender());
  await page.fill('.ctrl-addr-input >> nth=0', '74');
  await page.tap('.knob-dialog-ok');
  const knob = page.locator('.midi-cc-area .knob-wrap');
  await expect.poll(() => knob.locator('.knob-label').textContent()).toBe('Cutoff');
  // A new knob sends its value at once, 64 being the middle. Other messages may stand around it,
  // so it is searched for and not compared by position.
  await expect.poll(() => sent(page)).toContainEqual([0xb4, 74, 64]);

  const { x, y } = await middleOf(knob.locator('svg'));
  await fingers.down(1, x, y);
  await fingers.move(1, x, y - 200, 12);
  await fingers.up(1);
  await expect.poll(() => sent(page).then((list) => list.at(-1))).toEqual([0xb4, 74, 127]);
  // Comes in on channel 2 and must both turn the knob and go out again on channel 5.
  await play(page, [0xb1, 74, 20]);
  await expect.poll(() => knob.locator('.knob-value').textContent()).toBe('20');
  await expect.poll(() => sent(page).then((list) => list.at(-1))).toEqual([0xb4, 74, 20]);

  // A pair of controllers has no 74th: without an address the knob stays all that it was.
  await fingers.doubleTap(knob);
  await page.tap('.ctrl-kind-select >> nth=0');
  await page.tap('.sel-dialog-opt:text-is("CCHR")');
  await page.tap('.knob-dialog-ok');
  await page.waitForSelector('.knob-dialog-box', { state: 'detached' });
  expect((await sent(page)).at(-1)).toEqual([0xb4, 74, 20]);

  // A second knob with address 74 is turned away with a message, since two knobs would contend for
  // one control.
  await page.tap('button:text-is("+ Add CC")');
  await page.fill('.ctrl-addr-input >> nth=0', '74');
  await page.tap('.knob-dialog-ok');
  await page.waitForSelector('text=That control is already on this track');
  expect(errors).toEqual([]);
});

test('another machine sets the tempo, starts and stops the music, and picks the pattern', async () => {
  const { page } = await openDesk();
  await page.evaluate(() => {
    app._midiRigPatch({
      midiClockInId: 'midi:Keys',
      midiProgramChangeInId: 'midi:Keys',
      midiReceiveClock: true,
      midiReceiveStartStop: true,
    });
    app._refreshFromStore();
  });
  const second = await page.evaluate(() => app._snapMeta().slots[1].id);
  // A Program Change that comes before the input is bound would be lost, and nothing repeats it.
  await page.waitForFunction(() => app._midiInputConfigured());
  // Programs count from 0 on the wire, so 1 picks the second slot.
  await play(page, [0xc0, 1]);
  await page.waitForFunction((id) => app._viewPattern === id, second);
  await page.evaluate(() => {
    desk.play('Keys', [0xfa]);
    // `clock` returns the function that silences it. A function cannot be handed back to the test,
    // so it is kept in the page until the clock has to end.
    Object.assign(globalThis, { hush: desk.clock('Keys', 100) });
  });
  await page.waitForSelector('.seq-step.playing');
  // The tempo is worked out from the arriving ticks and is rarely a whole number: anything from
  // 99.5 to just under 100.5 will do. Before the first reading there is no clock, hence the 0.
  await page.waitForFunction(() => Math.round(app._extClock?.bpm ?? 0) === 100);
  expect(await page.evaluate(() => app.playing)).toBe(true);
  await page.evaluate(() => {
    (globalThis as unknown as { hush(): void }).hush();
    desk.play('Keys', [0xfc]);
  });
  await page.waitForFunction(() => !app.playing);
  await page.waitForSelector('.seq-step.playing', { state: 'detached' });
  await page.evaluate(() => app._midiRigPatch({ midiClockInId: '', midiInputId: '', midiProgramChangeInId: '' }));
  // With its input gone the outside clock must be gone too, and not stay behind with its last
  // tempo.
  await page.waitForFunction(() => app._extClock === null);
});
