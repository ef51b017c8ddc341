/** What other browsers do otherwise, played by this one. `node tools/browsers.mjs` opens the app in the real ones. */
import { expect, inject, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { begun, inWorkers, launch, openApp } from '../app';

declare const app: PelmatraApp;

test('a page that must not ask for its latency, has no MIDI and may be muted by a switch plays all the same', async () => {
  // Only the name is that of Firefox. It leads code that looks at the user agent down that path,
  // while the engine underneath stays the one that was launched.
  const userAgent = 'Mozilla/5.0 (X11; Linux x86_64; rv:140.0) Gecko/20100101 Firefox/140.0';
  const context = await (await launch()).newContext({ userAgent, hasTouch: true });
  const { page, errors } = await openApp({
    context,
    before: () => {
      // A real freeze would merely hang the test, whereas an exception points at the very read
      // that must not happen.
      const freeze = () => {
        throw new Error('The page would freeze here');
      };
      Object.defineProperty(AudioContext.prototype, 'outputLatency', { get: freeze });
      AudioContext.prototype.getOutputTimestamp = freeze;
      // The property itself is fixed but the object in it can be written to, so the app can change
      // the type, which is read back further down.
      Object.defineProperty(navigator, 'audioSession', { value: { type: 'auto' } });
      // Removing the method from the prototype makes it absent for every kind of check, where
      // setting it to undefined would still leave its name.
      delete (Navigator.prototype as Partial<Navigator>).requestMIDIAccess;
    },
  });
  await begun(page);
  await page.tap('#play-btn');
  // Two different steps have to light up, since a single one would not show that the playhead
  // moves.
  for (const step of ['1', '2']) await page.waitForSelector(`.seq-step.playing[data-step="${step}"]`);
  expect(await page.evaluate(() => (navigator as { audioSession?: object }).audioSession)).toEqual({
    type: 'playback',
  });
  await page.evaluate(() => app._setActiveView('settings'));
  await page.waitForSelector('#midi-setup :text-is("This browser has no MIDI.")');
  expect(errors).toEqual([]);
});

test('with all cookies blocked the app plays, and says that it keeps nothing', async () => {
  const context = await (await launch()).newContext({ hasTouch: true });
  // Kept as source text because it runs in pages and in workers alike. Opening a channel or a
  // database throws at once, while a lock request returns a promise that rejects, so callers meet
  // both forms of refusal.
  const refuse = `{
    const refuse = () => { throw new DOMException('The operation is insecure.', 'SecurityError'); };
    globalThis.BroadcastChannel = class { constructor() { refuse(); } };
    IDBFactory.prototype.open = refuse;
    LockManager.prototype.request = async () => refuse();
  }`;
  // Workers have globals of their own that a page's init script does not reach, so the refusal is
  // installed in both places.
  await inWorkers(context, refuse);
  await context.addInitScript(refuse);
  const { page, errors } = await openApp({
    context,
    before: () => {
      const get = () => {
        throw new DOMException('The operation is insecure.', 'SecurityError');
      };
      // The getters throw on the mere mention of the storage, before any method of it is called.
      // Workers have neither of the two, so this part concerns the page alone.
      for (const name of ['localStorage', 'sessionStorage']) Object.defineProperty(globalThis, name, { get });
      Object.defineProperty(navigator, 'cookieEnabled', { value: false });
    },
  });
  await page.waitForSelector('.knob-dialog-msg:text("blocks cookies")');
  // It has no memory of the quick start either.
  for (const label of ['OK', 'Close']) await page.tap(`.knob-dialog-ok:text-is("${label}")`);
  await page.tap('#play-btn');
  for (const step of ['1', '2']) await page.waitForSelector(`.seq-step.playing[data-step="${step}"]`);
  // Failed saves and migrations are expected when storage refuses, and any other error still fails
  // the test.
  expect(errors.filter((line) => !line.includes('[save] FAILED') && !line.includes('[migrate]'))).toEqual([]);
});

test('what is typed is kept when a page ends its engine as soon as it is left', async () => {
  const { page, errors } = await openApp({
    before: () => {
      // From the moment of leaving, messages to workers vanish, so text that is first sent to the
      // engine then would be lost.
      addEventListener('beforeunload', () => {
        Worker.prototype.postMessage = () => {};
      });
    },
  });
  await begun(page);
  // Reloads right after filling the field, with no Enter and no other click, so the text has to be
  // rescued while the page is being left.
  const typed = async (open: string, field: string, text: string) => {
    await page.click(open);
    await page.fill(field, text);
    await page.reload();
    await begun(page);
  };
  await typed('.kp-edit-pat', '#sb-title-input', 'Verse');
  await typed('.kp-edit-proj', '.sb-textarea', 'Slower');
  const read = () => page.evaluate(() => app._refreshed().then(() => [app._curSlot.name, app.projectDescription]));
  expect(await read()).toEqual(['Verse', 'Slower']);
  // They count once.
  await page.evaluate(() => app._emitEdit('setProjectDescription', { description: 'Faster' }));
  // This edit goes through the engine, which is cut off on reload, so it gets time to be stored
  // first.
  await page.waitForTimeout(300);
  await page.reload();
  await begun(page);
  // If the text rescued earlier were applied again on this load, Slower would have replaced
  // Faster.
  expect(await read()).toEqual(['Verse', 'Faster']);
  expect(errors).toEqual([]);
});

test('over plain HTTP from another machine there is no sound, and whoever asks for it is told why', async () => {
  const { page } = await openApp();
  // A browser treats localhost as secure even over HTTP, but not another host name, and that takes
  // away what the sound needs.
  await page.goto(inject('origin').replace('localhost', 'another.test'));
  const told = page.locator('.knob-dialog-box', { hasText: 'only over HTTPS or from localhost.' });
  // The first round presses nothing, because the message must appear by itself on loading. The
  // second asks for sound with the Play button.
  for (const press of [() => {}, () => page.tap('#play-btn')]) {
    await press();
    await told.locator('.knob-dialog-ok').tap();
    // The box has to be gone before the next round, or the old one would pass for the answer to
    // the tap.
    await told.waitFor({ state: 'detached' });
  }
  const answers = await page.evaluate(async () => {
    const files = globalThis.FileStorePlugin!;
    const written = await files.treeWriteBytes('browser', '', 'a.wav', new Uint8Array(9), 'audio/wav');
    const opened = await files.treeOpenReadFd('browser', '', 'a.wav');
    // Storing and opening the file must work without sound. Had opening failed, this would be
    // false instead of the refusal expected from the import.
    return [written, opened.ok && (await app.engine.importSample(opened.fd, 'a.wav', app._trackIdAt(0)!, 0))];
  });
  expect(answers).toMatchObject([{ ok: true }, { ok: false, message: expect.stringContaining('only over HTTPS') }]);
});
