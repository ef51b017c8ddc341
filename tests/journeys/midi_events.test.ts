/** What incoming MIDI asks of the view, handed over in the engine's own records. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { type MidiUiFields, type MidiUiName, midiUiNumbers, type TrackId } from '../../vocabulary';
import { begun, openApp } from '../app';

declare const app: PelmatraApp;

/** Two patterns, and a track whose first step is selected. Notes every command that leaves for the transport. */
async function openListening() {
  const { page, errors } = await openApp({ size: 'landscape' });
  await begun(page);
  const track = await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    const kitId = app._curKitId();
    const [first] = app._snapMeta().slots;
    await send({ op: 'addTrack', kitId, name: 'One', voiceType: 'poly', kind: 'voice', defaultNote: 'c4' });
    await send({ op: 'addSongPattern', name: 'Second' });
    // Puts the song back on its first pattern after the second was added, so the tests know where
    // the view starts.
    await send({ op: 'setCurrentSongPattern', pattern: first.id });
    await app._refreshed();
    app._takeStep(app._trackIdAt(app._trackCount - 1)!, 0);
    const facade = globalThis.AudioEnginePlugin!;
    const sent: string[] = [];
    for (const name of ['transportPlay', 'transportStop', 'transportStopToTop', 'setUiSelection'] as const) {
      // Fetched before it is replaced; looked up later, it would find the wrapper and call itself
      // without end. The call still goes through, so the app behaves as it does without the notes.
      const command = facade[name] as (...args: unknown[]) => void;
      Object.assign(facade, {
        [name]: (...args: unknown[]) => {
          sent.push(name);
          command(...args);
        },
      });
    }
    Object.assign(globalThis, { sent });
    return app._selTrack as TrackId;
  });
  // Hands over the names and empties the list in one go, so each call tells only what has left
  // since the one before.
  const sent = () => page.evaluate(() => (globalThis as unknown as { sent: string[] }).sent.splice(0));
  return { page, errors, track, sent };
}

/** One answered drain. Tells how Play looks right after it: a beat's flash is short. */
const feed = (page: Page, ...numbers: number[][]) =>
  page.evaluate((frame) => {
    // Stands in for the engine's own drain and answers at once, inside the call. So the records
    // are already dealt with when the button's class is read, before the page can do anything
    // else.
    const drainMidiUiEvents = (answer: (numbers: number[]) => void) => answer(frame);
    Object.assign(globalThis.AudioEnginePlugin!, { drainMidiUiEvents });
    app._drainMidiUiEvents();
    return document.getElementById('play-btn')!.className;
  }, numbers.flat());
/**
 * Turns a named record into its plain numbers. `feed` joins several of them into one flat frame,
 * which is how the app receives them.
 */
const record = <N extends MidiUiName>(name: N, fields: MidiUiFields<N>) => midiUiNumbers(name, fields);

test('a played note goes into the selected step and out again; what the frame cuts short is left alone', async () => {
  const { page, errors, track } = await openListening();
  const notes = () =>
    page.evaluate(async () => {
      await app._refreshed();
      return app._curSlot.tracks[app.selectedPad].pattern.steps[0].notes.map(({ noteNum }) => noteNum);
    });
  const entry = (note: number) => record('stepEntry', { pad: track, step: 0, note, velocity: 0.7 });
  // The third record ends after four numbers. The two whole ones before it must count all the
  // same, and 67 may not appear.
  await feed(page, entry(60), entry(64), entry(67).slice(0, 4));
  expect(await notes()).toEqual([60, 64]);
  // A note that the step already has is taken out by playing it again.
  await feed(page, entry(60));
  expect(await notes()).toEqual([64]);
  // No track has this id, so the record must pass without effect and without an error.
  await feed(page, record('stepEntry', { pad: 'pad999', step: 0, note: 72, velocity: 1 }));
  expect(await notes()).toEqual([64]);
  // Takes back one change only, the removal of 60. The record for the unknown track left no entry
  // in the history.
  await page.tap('#undo-btn');
  expect(await notes()).toEqual([60, 64]);
  expect(errors).toEqual([]);
});

test('a Program Change moves the standing view, and waits for an open browser', async () => {
  const { page } = await openListening();
  const [first, second] = await page.evaluate(() => app._snapMeta().slots.map(({ id }) => id));
  const shown = () => page.evaluate(() => app._viewPattern);
  // Queued means that the change is still to come, so the view stays where it is.
  await feed(page, record('patternSelect', { pattern: second, queued: 1 }));
  expect(await shown()).toBe(first);
  await feed(page, record('patternSelect', { pattern: second, queued: 0 }));
  expect(await shown()).toBe(second);

  // Holding the view returns the function that releases it. As a global it takes the place of the
  // browser's own `close`, so the bare `close()` below runs it.
  await page.evaluate(() => Object.assign(globalThis, { close: app._holdViewForBrowser() }));
  await feed(page, record('patternSelect', { pattern: first, queued: 0 }));
  expect(await shown()).toBe(second);
  await page.evaluate(() => close());
  expect(await shown()).toBe(first);

  await page.evaluate(() => Object.assign(globalThis, { close: app._holdViewForBrowser() }));
  // Two picks during one hold: the later one counts. The view stands on the first pattern, so it
  // would end on the second if the earlier pick won.
  const picked = [second, first].map((pattern) => record('patternSelect', { pattern, queued: 0 }));
  await feed(page, ...picked);
  await page.evaluate(() => close());
  expect(await shown()).toBe(first);
});

test('a master that starts and stops the transport is mirrored, and never answered with a command', async () => {
  const { page, sent } = await openListening();
  await sent();
  // Both records are in one frame, and the class is compared whole: Play is lit and flashes for
  // the beat at the same time.
  expect(await feed(page, record('transportState', { playing: 1 }), record('extBeat', {}))).toBe('active ext-beat');
  await feed(page, record('transportState', { playing: 0 }), record('extClock', { bpm: 121.6, locked: 1 }));
  expect(await page.$eval('#stop-btn', ({ className }) => className)).toBe('active');
  expect(await page.evaluate(() => [app.playing, app._extClock])).toEqual([false, { bpm: 121.6, locked: true }]);
  // An answer would reach the transport that the master has just moved. The selection may still be
  // reported, so only transport commands are counted.
  expect((await sent()).filter((name) => name.startsWith('transport'))).toEqual([]);
});

test('the record arm reaches the engine at once and once, with no MIDI device chosen', async () => {
  const { page, sent } = await openListening();
  // The app reports its record state once on its own. Without this wait that first report could be
  // counted with the one for the tap.
  await page.waitForFunction(() => app._lastUiRecordKey !== null);
  await sent();
  await page.tap('#record-btn');
  // Leaves time for a second report, which must not come.
  await page.evaluate(() => new Promise((done) => setTimeout(done, 100)));
  expect(await sent()).toEqual(['setUiSelection']);
});

test('a caught control goes to the dialog that waits for it, and a pair of controllers is asked about', async () => {
  const { page, track } = await openListening();
  const caught = { paramId: 1, min: 0, max: 1 };
  const arm = (pad: TrackId | null) =>
    page.evaluate((armed) => {
      const heard: unknown[] = [];
      Object.assign(globalThis, { heard });
      app._midiLearnPending = { track: armed, onResult: (kind, address) => heard.push([kind, address]) };
    }, pad);
  const heard = () => page.evaluate(() => (globalThis as unknown as { heard: unknown[] }).heard);
  await arm(track);
  await feed(page, record('learnResult', { pad: null, kind: 0, address: 20, ...caught }));
  // A control caught for no track is not for a dialog that waits on one. The wait goes on: the
  // next record is delivered without arming again.
  expect(await heard()).toEqual([]);
  await feed(page, record('learnResult', { pad: track, kind: 0, address: 20, ...caught }));
  expect(await heard()).toEqual([['cc', 20]]);

  // Controllers 7 and 39 are 32 apart, the two halves of a 14-bit value. Cancel refuses only the
  // pairing: CC 7 is still learned, as a plain controller. Either way the dialog gets one answer.
  for (const [button, kind] of [
    ['Cancel', 'cc'],
    ['Use 14-bit', 'cchr'],
  ]) {
    await arm(null);
    await feed(page, record('learnResult', { pad: null, kind: 1, address: 7, ...caught }));
    expect(await page.locator('.knob-dialog-msg').textContent()).toContain('CC 7 arrived together with CC 39');
    await page.tap(`.knob-dialog-btn:has-text("${button}")`);
    await page.waitForSelector('.knob-dialog-overlay', { state: 'detached' });
    expect(await heard()).toEqual([[kind, 7]]);
  }
});
