/** The Settings screen, and what helps after something went wrong, as a user meets them. */
import type { BrowserContext, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, inWorkers, launch, type OpenOptions, openApp, SIZES } from '../app';
import { middleOf, touch } from '../touch';

/**
 * The callbacks given to page.evaluate and page.waitForFunction run inside the browser, where app
 * is a global of the running program; this line only lends them its type. They cannot see the
 * variables of a test, so a value such as a project name has to be handed over as an argument.
 */
declare const app: PelmatraApp;

/**
 * Nothing is touched before begun has returned. What openApp gave is passed on along with a touch
 * driver for the same page. A test that hands in its own context can start a second page on the
 * storage of the first.
 */
async function start(options: OpenOptions = {}) {
  const opened = await openApp(options);
  await begun(opened.page);
  return { ...opened, fingers: await touch(opened.page) };
}

/**
 * Returns once a title stands in #midi-setup. Rows that wait for an answer may still be disabled
 * then, so a test that needs those has to wait further.
 */
async function settings(page: Page) {
  await page.tap('#app-menu-btn');
  await page.tap('.app-menu-item:has-text("Settings")');
  await page.waitForSelector('#midi-setup .midi-title');
}

/**
 * The test holds this context itself, so it can open a second page on the same storage, start a
 * CDP session or prepare the workers.
 */
const newContext = async (): Promise<BrowserContext> =>
  (await launch()).newContext({ viewport: SIZES.phone, hasTouch: true });
const title = (page: Page, text: string) => page.locator(`.knob-dialog-title:text-is("${text}")`);
/**
 * The label has to match in full, so "Reset" does not hit "Reset to factory data". Of several
 * dialogs with the same button, the last in the document is the one pressed.
 */
const press = (page: Page, label: string) => page.locator(`.knob-dialog-btn:text-is("${label}")`).last().tap();
const nameNow = (page: Page) => page.evaluate(() => app.projectName);
/**
 * The poll holds the test until app.projectName shows the new name, so a later save or reload
 * cannot run ahead of it.
 */
const rename = async (page: Page, name: string) => {
  await page.evaluate((text) => app._applyProjectName(text), name);
  await expect.poll(() => nameNow(page)).toBe(name);
};

/** An instrument with both ports, and a second output. */
function surroundings(): void {
  // Built on a real EventTarget, so listeners can be added as on a browser's MIDI port. The id is
  // the type, which keeps the input and the output apart.
  const port = (type: string) =>
    Object.assign(new EventTarget(), {
      id: type,
      type,
      name: 'Keys',
      manufacturer: 'Maker',
      state: 'connected',
      connection: 'closed',
      open: async () => {},
      close: async () => {},
      send: () => {},
    });
  // Web MIDI hands out its ports as map-like objects keyed by port id, and a Map answers the same
  // calls.
  const ports = (type: string) => new Map([[type, port(type)]]);
  const access = { inputs: ports('input'), outputs: ports('output'), onstatechange: null };
  // An own property of navigator hides the browser's method on the prototype, so access is granted
  // at once and no permission prompt can hold up the test.
  Object.defineProperty(navigator, 'requestMIDIAccess', { value: async () => access });
  const output = { kind: 'audiooutput', deviceId: 'phones', label: 'Headphones' };
  Object.defineProperty(navigator.mediaDevices, 'enumerateDevices', { value: async () => [output] });
  // No device called "phones" exists, and the browser's own setSinkId would reject an id it does
  // not know.
  Object.assign(AudioContext.prototype, { setSinkId: async () => {} });
}

const ROW = '#midi-setup :is(select-button, .sb-range-input, input[type="checkbox"])';

/** What each row says, by its words; with `turned`, after every one of them was changed in its turn. */
const rowsOf = (page: Page, turned = false) =>
  page.evaluate(
    async ([selector, turn]) => {
      // The controls are looked up anew at each call, because a change may redraw the section and
      // leave an element held from before outside the document.
      const rows = () => [...document.querySelectorAll<HTMLElement & { label: string }>(selector)];
      // Gives the label and the value as one string, such as "Output device: Headphones". For a
      // slider the value is the number printed beside it and not the input's own, so a slider that
      // moves without its number moving is found out.
      const said = (control: HTMLElement & { label: string }) => {
        const row = control.parentElement!;
        const words = row.querySelector('.midi-setting-label, .sb-range-label')!.textContent;
        if (control.localName === 'select-button') return `${words}: ${control.label}`;
        const { type, checked } = control as unknown as HTMLInputElement;
        return `${words}: ${type === 'checkbox' ? checked : row.querySelector('.sb-range-value')!.textContent}`;
      };
      const change = (control: HTMLElement) => {
        if (control.matches('.sb-range-input')) {
          const slider = control as HTMLInputElement;
          // Goes to the far end: from the maximum to the minimum, and from anywhere else to the
          // maximum. That differs from the old value wherever the two bounds differ.
          slider.value = slider.value === slider.max ? slider.min : slider.max;
          // Setting value from a script fires no event, so both are sent by hand: input, as while
          // dragging, and change, as on letting go.
          slider.dispatchEvent(new Event('input', { bubbles: true }));
          slider.dispatchEvent(new Event('change', { bubbles: true }));
          return;
        }
        control.click();
        // For a select-button the click has opened a list, and the last option not yet chosen is
        // taken. For a checkbox the click was the whole change; no list is found and the optional
        // call does nothing.
        const others = document.querySelectorAll<HTMLElement>('#select-dialog .sel-dialog-opt:not(.selected)');
        [...others].at(-1)?.click();
      };
      const silent: string[] = [];
      // The length is read again at each turn, since a change can add or remove rows. Without turn
      // the loop is skipped and the rows are only read.
      for (let at = 0; turn && at < rows().length; at++) {
        const before = said(rows()[at]);
        change(rows()[at]);
        // Nothing is awaited between the change and this reading, so a row that corrects its words
        // only later counts as silent.
        if (said(rows()[at]) === before) silent.push(before);
        // One frame passes between two rows, so that a redraw put off to the next frame is done
        // before the next control is looked up.
        await new Promise((painted) => requestAnimationFrame(painted));
      }
      return { silent, rows: rows().map(said) };
    },
    [ROW, turned] as const,
  );

test('every row changes what it says at once, and says it again after a reload', async () => {
  const { page, errors } = await start({ before: surroundings });
  // Used before and after the reload. Without its waits a list could be read while its buttons are
  // still disabled, and the two readings would differ for that reason alone.
  const open = async () => {
    await settings(page);
    // The outputs and the instrument are answers that come late.
    await page.waitForSelector('.midi-sync-device');
    await page.waitForFunction(() => !document.querySelector('#midi-setup select-button[disabled]'));
  };
  await open();
  const { silent, rows } = await rowsOf(page, true);
  expect(silent).toEqual([]);
  // An empty list would pass the check for silent rows too; this makes sure that the selector
  // still finds the controls.
  expect(rows.length).toBeGreaterThan(30);
  // The changes themselves may have disabled a button again while its answer is fetched, so the
  // state to compare with is read only after that.
  await page.waitForFunction(() => !document.querySelector('#midi-setup select-button[disabled]'));
  const after = (await rowsOf(page)).rows;
  // The stubbed output is the last option in its list, so the round of changes must have picked
  // it.
  expect(after).toContain('Output device: Headphones');
  await page.reload();
  await begun(page);
  await open();
  // Whole lists are compared, so the order of the rows counts as well as their values. The poll
  // allows for rows that fill in after the page has loaded.
  await expect.poll(async () => (await rowsOf(page)).rows).toEqual(after);
  expect(errors).toEqual([]);
});

test('a phone lets the stream be chosen, and a stream opened anew takes nothing from a pick that is under way', async () => {
  const { page } = await start();
  await page.evaluate(() => {
    // A burst of 96 frames at 48000 Hz lasts 2 ms, so three bursts, 288 frames, last 6 ms. The
    // label "3× burst (~6 ms)" picked below rests on these numbers.
    const frame = { sampleRate: 48000, framesPerBurst: 96, bufferCapacity: 288, actualPerf: 1, actualSharing: 0 };
    // Set before the screen is drawn, so that it is drawn as on a phone, with the rows for the
    // audio stream.
    app._onWeb = () => false;
    app.engine.getStats = (answer) => answer(frame as Parameters<typeof answer>[0]);
  });
  await settings(page);
  // meanwhile runs in the page after the list was opened and before the option is tapped, which is
  // where a restart could get in the way of the pick.
  const choose = async (row: string, choice: string, meanwhile = () => {}) => {
    await page.tap(`#midi-setup .midi-row:has-text("${row}") select-button`);
    await page.evaluate(meanwhile);
    await page.tap(`.sel-dialog-opt:text-is("${choice}")`);
  };
  await choose('Sample rate', '96000 Hz');
  await choose('Performance mode', 'Power saving');
  await choose('Sharing mode', 'Exclusive (lowest latency, may fail)');
  // The restart is reported while the list is open. The tap that follows must still count, which
  // the 3 in the check below shows.
  await choose('Buffer size', '3× burst (~6 ms)', () => app._audioRestartSub!({ type: 'restart' } as never));
  expect(await page.evaluate(() => [app.audioSrHint, app.audioPerfMode, app.audioSharing, app.audioBufMult])).toEqual([
    96000,
    'powerSaving',
    'exclusive',
    3,
  ]);
  // Comes from the stubbed statistics and not from the picks: power saving and exclusive were
  // asked for, and the line still tells what the stream reports of itself.
  await page.waitForSelector('text=LowLatency/Shared/');
});

test('each output keeps its own latency compensation, also the one that was in use at the start', async () => {
  const { page, fingers } = await start({ before: surroundings });
  await settings(page);
  const late = page.locator('.sb-range-wrap:has-text("Latency comp.") .sb-range-value');
  // Leaving out the disabled button makes the tap wait until the outputs are known.
  const output = page.locator('#midi-setup .midi-row:has-text("Output device") select-button:not([disabled])');
  // Switches to an output, expects the compensation known for it, then opens the number prompt and
  // confirms it untouched. That must not store the value under another output or change it, which
  // the later picks would show.
  const pick = async (name: string, known: string) => {
    await fingers.tap(output);
    await fingers.tap(page.locator(`.sel-dialog-opt:text-is("${name}")`));
    await expect.poll(() => late.textContent()).toBe(known);
    // Confirmed as it stands, it is no other.
    await fingers.tap(late);
    await press(page, 'OK');
  };
  // Headphones start at 0 and are set to 150. The default output, in use from the start without
  // having been picked, must still say 0; going back gives 150, and the default once more 0.
  await pick('Headphones', '0');
  await fingers.tap(late);
  await page.fill('.knob-dialog-input', '150');
  await press(page, 'OK');
  await pick('System default', '0');
  await pick('Headphones', '150');
  await pick('System default', '0');
});

test('what is in force follows: a margin is typed within its bounds, and Undo moves the tuning back', async () => {
  const { page, fingers } = await start();
  await settings(page);
  // Answers what the row says right after OK. It is read once and not polled, so the bounded value
  // has to be there by then.
  const typeInto = async (row: string, value: string) => {
    await fingers.tap(page.locator(`.sb-range-wrap:has-text("${row}") .sb-range-value`));
    await page.fill('.knob-dialog-input', value);
    await press(page, 'OK');
    return page.locator(`.sb-range-wrap:has-text("${row}") .sb-range-value`).textContent();
  };
  // Reads the custom property on the root element, so the check covers the margin in force and not
  // just the number in the row.
  const margin = () => page.evaluate(() => document.documentElement.style.getPropertyValue('--short-edge-margin'));
  // 37.6 is rounded to 38, and 80 is held at the upper bound of 50. The array is filled from left
  // to right, so the margin is read after the typing.
  expect([await typeInto('Short-edge margin', '37.6'), await margin()]).toEqual(['38', '38px']);
  expect([await typeInto('Short-edge margin', '80'), await margin()]).toEqual(['50', '50px']);

  // Held at 450, the upper bound. One Undo then leads straight back to 440.
  expect(await typeInto('Base tuning', '452')).toBe('450');
  await page.waitForSelector('#undo-btn:enabled');
  await page.tap('#undo-btn');
  await page.waitForSelector('.sb-range-wrap:has-text("Base tuning") .sb-range-value:text-is("440")');
  // A single Undo has emptied the history, so the margins typed before have left no steps in it.
  expect(await page.locator('#undo-btn').isDisabled()).toBe(true);
});

test('leaving and coming back leaves one listener of each kind, and a redraw meanwhile takes nothing from a finger', async () => {
  const { page, fingers } = await start();
  await settings(page);
  const listeners = () =>
    page.evaluate(() => [app.engine._statsListeners.length, app.engine._deviceChangeListeners.length]);
  // Counted while the screen is up, as the number to return to. A visit that adds its listeners
  // without taking off the old ones would raise it.
  const inside = await listeners();
  await page.evaluate(() => {
    app._setActiveView('sequencer');
    app._setActiveView('settings');
    app._renderMidiSetup();
  });
  expect(await listeners()).toEqual(inside);

  const check = page.locator('#ui-follow-playing');
  // The spot is fixed before the redraw. The finger goes down on the old checkbox and comes up at
  // the same place, where a new element may lie by then.
  const { x, y } = await middleOf(check);
  await fingers.down(1, x, y);
  await page.evaluate(() => app._renderMidiSetup());
  await fingers.up(1);
  // The setting was on, so the touch has to turn it off once in spite of the redraw.
  await expect.poll(() => page.evaluate(() => app.followPlaying)).toBe(false);

  // A picker that was opened before a redraw changes what is shown after it.
  await fingers.tap(page.locator('select-button:has-text("Auto-rotate")'));
  await page.evaluate(() => app._renderMidiSetup());
  await fingers.tap(page.locator('.sel-dialog-opt:text-is("Portrait")'));
  await page.waitForSelector('#midi-setup select-button:has-text("Portrait")');
  // The wait above looks at the text; this looks at the label property, which is what rowsOf reads
  // from such a button.
  expect(
    await page.evaluate(() =>
      [...document.querySelectorAll('#midi-setup select-button')].some(
        (el) => (el as HTMLElement & { label: string }).label === 'Portrait',
      ),
    ),
  ).toBe(true);

  await page.evaluate(() => app._setActiveView('sequencer'));
  expect(await page.evaluate(() => app._audioStatsTimer)).toBeNull();
  // The first count is that of the statistics listeners. Leaving takes off just the one that
  // belongs to this screen; the others stay.
  expect((await listeners())[0]).toBe(inside[0] - 1);
});

test('a crash is offered at the next start, its report saved to a file, and never offered again', async () => {
  const context = await newContext();
  const { page } = await start({ context });
  await rename(page, 'Secret song');
  // Thrown from a timer, the error is uncaught in the page. Thrown directly, it would come back to
  // the test as a failed evaluate. Calling null gives a TypeError whose message names null, which
  // the report is searched for below.
  await page.evaluate(() => setTimeout(() => (null as unknown as () => void)()));
  // Leaves time for the crash to be stored before the reload ends the page.
  await page.waitForTimeout(500);
  await page.reload();
  await title(page, 'Pelmatra closed unexpectedly').waitFor();
  await page.tap('.report-view-btn');
  // The spaces around the text are there to be trimmed: the report must hold "It went quiet."
  // without them.
  await page.fill('#report-description', '  It went quiet. ');
  // A save browser that is left takes nothing of it along.
  await press(page, 'Save to file');
  await page.waitForSelector('.fb-name-field');
  await page.keyboard.press('Escape');
  await page.waitForSelector('.fb-overlay', { state: 'detached' });
  await press(page, 'Save to file');
  const name = await page.inputValue('.fb-name-field');
  expect(name).toMatch(/^pelmatra-report-\d{4}(-\d\d){5}\.txt$/);
  await press(page, 'Save');
  await page.waitForSelector('.report-dialog', { state: 'detached' });
  const text = await page.evaluate(async (file) => {
    // Reads the file back through the app's own file store, from the first root. If the roots
    // cannot be had, that failure is carried on in place of the read, and its message is what
    // comes out.
    const root = await FileStorePlugin!.treeRoots();
    const read = root.ok ? await FileStorePlugin!.treeReadBytes(root.roots[0].uri, '', file) : root;
    return read.ok ? new TextDecoder().decode(read.bytes) : read.message;
  }, name);
  const report = JSON.parse(text);
  expect(report).toMatchObject({
    version: 1,
    description: 'It went quiet.',
    platform: 'web',
    currentView: 'sequencer',
  });
  expect(report.incident.message).toContain('null');
  expect(report.project.patterns).toBeGreaterThan(0);
  // The report counts the patterns of the project but must not give away its name, which was set
  // before the crash for this check.
  expect(JSON.stringify(report)).not.toContain('Secret song');
  await page.reload();
  await begun(page);
  // A dialog that must not come cannot be waited for, so it gets half a second in which to appear.
  await page.waitForTimeout(500);
  expect(await page.locator('.report-dialog').count()).toBe(0);
});

test('a report that nothing took stays open with all that was typed, and its crash waits', async () => {
  const { page } = await start();
  // After each failed way out, the alert is closed and both the typed text and the waiting crash
  // must still be there. The 5 is the time given to the incident below.
  const attempt = async (button: string, alert: string) => {
    await press(page, button);
    await title(page, alert).waitFor();
    await press(page, 'OK');
    expect(await page.inputValue('#report-description')).toBe('It went quiet.');
    expect(await page.evaluate(() => app._pendingIncident?.at)).toBe(5);
  };
  await page.evaluate(() => {
    app._pendingIncident = { at: 5, source: 'view', kind: 'error', message: 'Broke' } as typeof app._pendingIncident;
    // The sound stands still, and the report is about that.
    Object.assign(app.engine, { getStats: () => {}, shareReport: async () => false });
  });
  // evaluate waits for a promise it is given back. void drops it, so the test can go on while the
  // dialog is open.
  await page.evaluate(() => void app._openReportDialog());
  await page.fill('#report-description', 'It went quiet.');
  // Nobody has said where a mail would go.
  expect(await page.locator('.report-email').count()).toBe(0);
  await page.tap('#report-include-project');
  expect(await page.locator('.report-dialog').innerText()).not.toMatch(/e-?mail/i);
  // getStats has been replaced by one that never answers and shareReport by one that says false,
  // so the alert must come without any statistics.
  await attempt('Share…', 'Nothing could open it');
  // A share sheet that was left is no failure.
  await page.evaluate(() => {
    // null stands for a sheet the user left, unlike false, which raised the alert before. The flag
    // tells the test that the call was made.
    const left = async () => {
      Object.assign(globalThis, { left: true });
      return null;
    };
    Object.assign(app.engine, { shareReport: left });
  });
  await press(page, 'Share…');
  await page.waitForFunction(() => 'left' in globalThis);
  await page.evaluate(() => void Object.assign(app.engine, { buildReport: async () => '' }));
  // An empty report counts as a failure to build one, and leaves the dialog as the failed share
  // did.
  await attempt('Save to file', 'The report could not be built.');
});

test('after a killed tab the changes are back, and so is the project before them if the user wants it', async () => {
  const context = await newContext();
  const first = await start({ context });
  await rename(first.page, 'Before');
  // The app's own save would take the next edit along.
  await first.page.waitForFunction(() => !app._pendingSave);
  // Puts "Before" into the save, which is the state that the recovery must offer to go back to.
  await first.page.evaluate(() => app.engine.persistSave(true));
  // An edit that no save has caught up with.
  const after = JSON.stringify({ op: 'setProjectName', name: 'After' });
  // The edit goes straight to the engine, and the promise resolves when the engine calls back.
  await first.page.evaluate((text) => new Promise((done) => app.engine.applyEdit(text, done)), after);
  await first.page.waitForTimeout(300);
  // Crashing the page over CDP ends it without the events of an orderly close, so no handler gets
  // a last chance to save.
  const session = await context.newCDPSession(first.page);
  // The wait is set up before the command, or the event could pass unseen. The command itself is
  // not awaited and its rejection is swallowed, since a crashed page may not answer it.
  const crashed = first.page.waitForEvent('crash');
  session.send('Page.crash').catch(() => {});
  await crashed;

  // The second page shares the context and therefore the storage. Its errors are collected apart
  // from those of the page that crashed.
  const { page, errors, fingers } = await start({ context });
  await title(page, 'Recovered your last changes').waitFor();
  await press(page, 'OK');
  expect(await nameNow(page)).toBe('After');
  await expect.poll(() => page.evaluate(() => app._recoveryPins.length)).toBe(1);
  // There from the first picture on: a section that came late would push all others down.
  const topmost = () => document.querySelector('#midi-setup .midi-section-title')?.textContent;
  await page.evaluate(() => app._setActiveView('settings'));
  expect(await page.evaluate(topmost)).toBe('Recovery');
  // Two redraws at once ask twice, and show one section.
  await page.evaluate(() => {
    app._renderMidiSetup();
    app._renderMidiSetup();
  });
  // However late the engine answers, two taps are one wish.
  await page.evaluate(() => {
    const { engine } = app;
    // Holds the true answer back for 400 ms, long enough for the second tap to fall while the
    // first is still waiting. bind keeps the engine as this for the original method.
    const late = (unsaved: boolean) => new Promise<boolean>((answer) => setTimeout(() => answer(unsaved), 400));
    const ask = engine.unsavedChanges.bind(engine);
    Object.assign(engine, { unsavedChanges: () => ask().then(late) });
  });
  await fingers.doubleTap(page.locator('text=Revert to this'));
  await press(page, 'Discard');
  await page.waitForFunction(() => app.activeView === 'sequencer');
  // The revert brings back the name from the save, yet the recovery itself stays on offer until it
  // is discarded below.
  await expect.poll(() => nameNow(page)).toBe('Before');
  await settings(page);
  await page.waitForSelector('.midi-section-title:text-is("Recovery")');
  expect(await page.locator('.midi-section-title:text-is("Recovery")').count()).toBe(1);
  await page.tap('text=Discard the recovery save');
  await press(page, 'Discard');
  await page.waitForSelector('.midi-section-title:text-is("Recovery")', { state: 'detached' });
  expect(errors).toEqual([]);
});

test('a factory reset on a full disk changes nothing, and with room it starts anew', async () => {
  const context = await newContext();
  // The storage is written in workers, which page.evaluate does not reach, so the patch is passed
  // as text and switched over a BroadcastChannel. It has to be in place before the app starts. The
  // replacement is a plain function, so that this remains the object store.
  await inWorkers(
    context,
    `const { put } = IDBObjectStore.prototype;
    let full = false;
    new BroadcastChannel('disk').onmessage = ({ data }) => { full = data; };
    IDBObjectStore.prototype.put = function (...given) {
      if (full) throw new DOMException('', 'QuotaExceededError');
      return put.apply(this, given);
    };`,
  );
  const { page } = await start({ context });
  await rename(page, 'Mine');
  await page.evaluate(() => app.engine.persistSave(true));
  // A preference that differs from its default. It shows later whether the stored preferences were
  // left alone or cleared.
  await page.evaluate(() => {
    app.signKey = true;
    app._savePrefs();
  });
  const fill = (full: boolean) => page.evaluate((now) => new BroadcastChannel('disk').postMessage(now), full);
  const reset = async () => {
    // Opens the question directly, without a damaged store to cause it. void keeps evaluate from
    // waiting for the user's answer.
    await page.evaluate(() => void app._afterRestoreQuestion({ restored: true, madeAt: 1_790_000_000 }));
    await press(page, 'Reset to factory data');
    await press(page, 'Reset');
  };
  await fill(true);
  await reset();
  await title(page, 'Reset failed').waitFor();
  expect(await page.locator('.knob-dialog-msg').textContent()).toBe('The storage is full.');
  await expect.poll(() => nameNow(page)).toBe('Mine');
  // A failed reset must take back its own pending mark and leave the preferences in localStorage
  // as they were.
  expect(
    await page.evaluate(() => [
      app._factoryResetPending,
      localStorage.getItem('pelmatra_prefs')?.includes('"signKey":true'),
    ]),
  ).toEqual([false, true]);
  // Nothing has been saved to a file: New still asks.
  expect(await page.evaluate(() => app.engine.unsavedChanges())).toBe(true);
  await press(page, 'OK');
  await fill(false);

  // A mark on the global object does not outlive a page load, so its absence proves that the page
  // was loaded anew.
  await page.evaluate(() => Object.assign(globalThis, { marked: true }));
  await reset();
  await page.waitForFunction(() => !('marked' in globalThis));
  await begun(page);
  expect(await nameNow(page)).not.toBe('Mine');
  expect(await page.evaluate(() => app.signKey)).toBe(false);
});

test('Bluetooth devices are found, kept and forgotten by name, where the platform has them', async () => {
  const { page, fingers } = await start();
  await settings(page);
  expect(await page.locator('#ble-devices-btn').count()).toBe(0);
  await page.evaluate(() => {
    const sent: unknown[] = [];
    let changed = () => {};
    // The one state behind all the stubs. bleView hands out a copy, so the app sees a change only
    // by asking again after it has been told of one.
    const picture = {
      status: 'permission',
      auto: true,
      scanning: true,
      remembered: [] as object[],
      nearby: ['Keys', 'Pads'],
    };
    Object.assign(globalThis, { sent });
    Object.assign(AudioEnginePlugin!, {
      bleAvailable: (answer: (available: boolean) => void) => answer(true),
      bleDialog: (open: boolean) => sent.push(open ? 'opened' : 'closed'),
      setBleListener: (heard: () => void) => {
        changed = heard;
      },
      bleAllow: () => {
        picture.status = 'ready';
        changed();
      },
      bleView: (answer: (shown: object) => void) => answer(structuredClone(picture)),
      // Logs the call, then moves devices between the lists: with ["Keys"] remembered, only "Pads"
      // is left nearby.
      bleSetPrefs: (names: string[], auto: boolean) => {
        sent.push([names, auto]);
        Object.assign(picture, { auto, remembered: names.map((name) => ({ name, state: 'connected' })) });
        picture.nearby = ['Keys', 'Pads'].filter((name) => !names.includes(name));
        changed();
      },
    });
    // Run again now that the platform says it has Bluetooth; only then does the button appear.
    app._initBle();
  });
  await page.tap('#ble-devices-btn');
  await page.tap('#ble-dialog >> text=Allow…');
  await page.waitForSelector('#ble-dialog >> text=Allow…', { state: 'detached' });
  // After the first tap Keys leaves the list, and Pads may move to where the finger is. The second
  // tap must not take it along, so the log holds a single entry with Keys alone.
  await fingers.doubleTap(page.locator('#ble-dialog .midi-btn:text-is("Keys")'));
  await page.waitForSelector('#ble-dialog >> text=Connected');
  await page.tap('#ble-auto');
  await page.waitForSelector('text=only while this window is open');
  await page.tap('#ble-dialog >> text=Forget');
  await page.waitForSelector('text=None yet');
  await page.keyboard.press('Escape');
  // The first two entries come before the dialog is opened. Then Keys is added, auto is turned off
  // with Keys kept, Keys is forgotten with auto still off, and Escape reports the closing.
  expect(await page.evaluate(() => (globalThis as unknown as { sent: unknown[] }).sent)).toEqual([
    'closed',
    [[], true],
    'opened',
    [['Keys'], true],
    [['Keys'], false],
    [[], false],
    'closed',
  ]);
  expect(await page.evaluate(() => app.bleRemembered)).toEqual([]);
});
