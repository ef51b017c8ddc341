/** A musician brings a sound in, hears it, trims and loops it with the fingers, and finds it again. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { WAV_RATE, wavFile } from '../../tools/presets/wav';
import { begun, type OpenOptions, openApp } from '../app';
import { openSynth } from '../synth';
import { middleOf } from '../touch';

declare const app: PelmatraApp;

/** A steady tone whose cycle is 100 frames long. */
const tone = (seconds: number, gain = 0.8) =>
  Float32Array.from({ length: seconds * WAV_RATE }, (_, i) => gain * Math.sin((2 * Math.PI * i) / 100));

async function openSampler(size: OpenOptions['size'], type: 'Sample' | 'Wavetable') {
  const opened = await openSynth(size);
  const { page, fingers, tap, pick } = opened;
  await page.evaluate(() => app._openSidebar());
  // The heading must be a direct child, so an outer section that merely contains the oscillator's
  // section doesn't match.
  const section = (n: number) => `.sb-subsection:has(> h5:has-text("Oscillator ${n}"))`;
  const typeOf = (n: number) => `${section(n)} h5 select-button`;
  /** Opens the browser on an oscillator's sound and selects a file that is uploaded there. */
  const upload = async (n: number, name: string, buffer: Uint8Array) => {
    await tap(`${section(n)} .osc-sample-btn`);
    await page.setInputFiles('input[type=file]', { name, mimeType: '', buffer: Buffer.from(buffer) });
    // The text is matched as a part of the row, so the row is found whether or not it shows the
    // extension.
    await fingers.tap(page.locator('.fb-row', { hasText: name.replace('.wav', '') }));
  };
  const press = (label: string) => tap(`.fb-panel button:text-is("${label}")`);
  const bring = async (n: number, name: string, buffer: Uint8Array) => {
    await upload(n, name, buffer);
    await press('Pick');
    // The path data starts with M once there is an outline to draw, so this waits for the wave
    // itself and not just for its frame.
    await page.waitForSelector(`${section(n)} .sample-wave-fill[d^=M]`);
  };
  await pick(typeOf(1), type);
  await page.waitForSelector('.samples-sub:has-text("silent until")');
  return { ...opened, press, upload, bring, section, typeOf };
}

const undoDepth = (page: Page) => page.evaluate(() => app._snap('history')!.undoDepth);
/**
 * Reads the first pad's parameter from the snapshot; a parameter that isn't in there comes back as
 * undefined.
 */
const shown = (page: Page, name: string) => page.evaluate((key) => app._snapPad(0)!.params[key], name);
const phase = (page: Page) => page.evaluate(() => app.samplePreview?.phase);

test('a sound is heard before it is picked, trimmed and looped by hand, undone, and there after a reload', async () => {
  const { page, fingers, tap, pick, press, upload, param, errors } = await openSampler('phone', 'Sample');
  await upload(1, 'Hum.wav', wavFile([tone(2)]));
  await press('Preview');
  await expect.poll(() => phase(page)).toBe('playing');
  await press('Stop');
  await expect.poll(() => phase(page)).toBe('idle');
  // Hearing a sound in the browser must not assign it: the oscillator gets its sample only with
  // Pick.
  expect(await shown(page, 'osc1Sample')).toBeUndefined();
  await press('Pick');
  await page.waitForSelector('.samples-caption:text-is("2.0 s · mono · 44.1 kHz")');

  await tap('.sample-wave-preview');
  const wave = page.locator('.sample-edit-wave .sample-wave-bg');
  await page.waitForSelector('.sample-edit-wave .sample-wave-fill[d^=M]');
  await middleOf(wave);
  const { x, y, width } = (await wave.boundingBox())!;
  const before = await undoDepth(page);
  // The finger takes the end mark at the right edge and pulls it to 0.6 of the width, which is 1.2
  // s of the 2 s tone.
  await fingers.down(1, x + width, y + 90);
  await fingers.move(1, x + width * 0.6, y + 90, 8);
  await fingers.up(1);
  // The drag moves in eight steps but makes one undo entry.
  await expect.poll(() => undoDepth(page)).toBe(before + 1);
  // It stands where the wave crosses zero, next to the finger.
  const frame = Number(await param('osc1End')) * 2 * WAV_RATE;
  // The end may lie up to 1 % of the whole length, 0.02 s, from the finger, which leaves room for
  // moving to a crossing.
  expect(Math.abs(frame - 1.2 * WAV_RATE)).toBeLessThan(2 * WAV_RATE * 0.01);
  // With 100 frames to a cycle, the sine crosses zero every 50 frames. The end must be within 1.5
  // frames of such a place, 0.03 times 50.
  expect(Math.abs(frame / 50 - Math.round(frame / 50))).toBeLessThan(0.03);

  // The wheel comes closer with Ctrl, as a trackpad's pinch does, and pulls the window along sideways.
  const window = () => page.evaluate(() => app._sampleEditWindow(app._sampleEditTarget())!);
  const whole = await window();
  // Zooming keeps the place under the pointer, here a quarter of the way along, so the numbers
  // below depend on this position.
  await page.mouse.move(x + width / 4, y + 60);
  const zoom = async (turn: number) => {
    await page.keyboard.down('Control');
    await page.mouse.wheel(0, turn);
    await page.keyboard.up('Control');
  };
  await zoom(-70);
  // The window halves around the pointer: it starts at 1/8 and ends at 5/8, and a quarter of the
  // way along it is still 1/4 of the sound. A precision of -3 allows 500 frames of difference.
  await expect.poll(async () => (await window()).a).toBeCloseTo(whole.b / 8, -3);
  expect((await window()).b).toBeCloseTo((whole.b * 5) / 8, -3);
  // A pull by the full width would go further left than the 1/8 that is there, so the window stops
  // at 0.
  await page.mouse.wheel(-width, 0);
  await expect.poll(async () => (await window()).a).toBe(0);
  // Doubling around the pointer would start before the sound, so the window is held at its ends
  // and is the whole again.
  await zoom(70);
  await expect.poll(window).toEqual(whole);

  await pick('.sample-sheet-controls h6 select-button', 'Loop');
  await page.waitForSelector('.sample-sheet-controls .knob-label:text-is("Loop length")');
  expect(await page.locator('.sample-edit-wave .sample-mark-line').count()).toBe(4);
  // The first Undo takes back the loop and the second the trim. The single Redo then brings back
  // the trim alone.
  await tap('#undo-btn');
  await tap('#undo-btn');
  await expect.poll(() => shown(page, 'osc1End')).toBe(1);
  await tap('#redo-btn');
  await expect.poll(() => shown(page, 'osc1End')).toBeCloseTo(frame / 2 / WAV_RATE);

  await page.reload();
  await begun(page);
  await page.evaluate(() => {
    // The tab is noted for the track before its pad is selected, so that the sidebar opens on the
    // oscillators.
    app._padSidebarTabByTrack.set(app._trackIdAt(0)!, 'voice');
    app._selectPad(app._trackIdAt(0)!);
    app._openSidebarView('pad');
  });
  // The drawn wave shows that the audio survived the reload, and not only its name, which is
  // checked next.
  await page.waitForSelector('.sample-wave-preview .sample-wave-fill[d^=M]');
  await expect
    .poll(() => page.locator('.osc-sample-btn').evaluate((el) => (el as { label?: string }).label))
    .toBe('Hum.wav');
  expect(errors).toEqual([]);
});

test('a preview that is stopped before it starts stays silent, and says nothing', async () => {
  const { page, press, upload, errors } = await openSampler('phone', 'Sample');
  await upload(1, 'Long.wav', wavFile([tone(20), tone(20)]));
  // Both starts and both stops happen in one turn, so neither preview can finish opening before it
  // is stopped.
  await page.evaluate(() => {
    const button = document.querySelector('.fb-preview')!;
    const tap = () => button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, cancelable: true }));
    tap();
    app._stopSamplePreview();
    tap();
    app._stopSamplePreview();
  });
  // The promise is returned and so awaited, which lets the openings settle. Without it, the checks
  // for silence and for no message could pass too early.
  await page.evaluate(() => app._samplePreviewOpens);
  await expect.poll(() => phase(page)).toBe('idle');
  expect(await page.locator('.knob-dialog-title:has-text("Could not")').count()).toBe(0);
  // The next one is heard.
  await press('Preview');
  await expect.poll(() => phase(page)).toBe('playing');
  await press('Cancel');
  await expect.poll(() => phase(page)).toBe('idle');
  expect(errors).toEqual([]);
});

test('a wavetable comes with its frame size, and shows its cycles', async () => {
  const { page, tap, pick, bring, param, errors } = await openSampler('landscape', 'Wavetable');
  await bring(1, 'Sweep.wav', wavFile([tone(0.2)], 512));
  await expect.poll(() => param('osc1Frame')).toBe(512);
  await tap('.sample-wave-preview');
  // Each cycle is drawn as its own stroke beginning with M, so the pieces between them, less one,
  // give the number of cycles.
  const cycles = () =>
    page
      .locator('.sample-edit-wave .sample-cycle-line')
      .evaluate((line) => line.getAttribute('d')!.split('M').length - 1);
  // Only whole frames count: 0.2 s at 44.1 kHz is 8820 frames, which makes 17 cycles of 512, and
  // further down 8 of 1024.
  await expect.poll(cycles).toBe(Math.floor((0.2 * WAV_RATE) / 512));
  // A wavetable has neither a Play button nor marks in the editor. The count doesn't wait, so it
  // comes after the cycles have been drawn.
  expect(await page.locator('.sample-edit-play, .sample-mark-line').count()).toBe(0);
  await pick('#sample-edit-frame', '1024');
  await expect.poll(() => param('osc1Frame')).toBe(1024);
  await expect.poll(cycles).toBe(Math.floor((0.2 * WAV_RATE) / 1024));
  // The form's own control follows.
  await expect.poll(() => page.locator('#osc1Frame').evaluate((el) => (el as { value?: string }).value)).toBe('1024');
  expect(errors).toEqual([]);
});

test('a sound too long for a wavetable says so when its oscillator becomes one, after Redo too', async () => {
  const { page, tap, pick, bring, typeOf, errors } = await openSampler('phone', 'Sample');
  await bring(1, 'Long.wav', wavFile([tone(13), tone(13)]));
  const mark = page.locator('.samples-mark:text-is("too long for a wavetable")');
  // The message must be closed before the test goes on, while the mark beside the sound stays
  // after it.
  const told = async () => {
    await page.waitForSelector('.knob-dialog-title:text-is("Too long for a wavetable")');
    await tap('.knob-dialog-ok');
    await mark.waitFor();
  };
  await pick(typeOf(1), 'Wavetable');
  await told();
  await tap('#undo-btn');
  // One Undo brings the old type back, and the mark goes with it.
  await mark.waitFor({ state: 'detached' });
  // Nobody picks a type here, so the message has to come from the change itself and not from the
  // menu.
  await tap('#redo-btn');
  await told();
  expect(errors).toEqual([]);
});

test('two files of one audio are one sound, and each oscillator keeps the name it was given', async () => {
  const { page, fingers, pick, bring, section, typeOf, errors } = await openSampler('laptop', 'Sample');
  const file = wavFile([tone(0.5)]);
  await bring(1, 'Mine.wav', file);
  await pick(typeOf(2), 'Sample');
  await page.waitForSelector(`${section(2)} .osc-sample`);
  await bring(2, 'Yours.wav', file);
  const names = () =>
    page.locator('.osc-sample-btn').evaluateAll((all) => all.map((button) => (button as { label?: string }).label));
  expect(await names()).toEqual(['Mine.wav', 'Yours.wav']);
  // The same bytes under two names are stored once; the names belong to the oscillators.
  expect(await page.evaluate(() => app._projectSamples().length)).toBe(1);

  const before = await undoDepth(page);
  // Clearing the second oscillator must leave the first one its sound, though they share it.
  await fingers.tap(page.locator(`${section(2)} .osc-sample-clear`));
  await expect.poll(names).toEqual(['Mine.wav', '— none —']);
  await expect.poll(() => undoDepth(page)).toBe(before + 1);
  await fingers.tap(page.locator('#undo-btn'));
  await expect.poll(names).toEqual(['Mine.wav', 'Yours.wav']);
  expect(errors).toEqual([]);
});

test('a project takes its sound along in its file, to a browser that never heard it', async () => {
  const { page, press, bring, errors } = await openSampler('laptop', 'Sample');
  await bring(1, 'Hum.wav', wavFile([tone(0.5)]));
  /** One note of the first track, rendered. */
  const heard = (on: Page) =>
    on.evaluate(async () => {
      const picture = await AudioEnginePlugin!.previewRender!(48000, app._trackIdAt(0)!, 60, 0.8);
      // Typed arrays would be written as objects with numbered keys, so they are spread into plain
      // lists. The string can then be compared between two browsers.
      return JSON.stringify(picture, (_key, value) =>
        ArrayBuffer.isView(value) ? [...(value as Float32Array)] : value,
      );
    });
  const before = await heard(page);
  await page.evaluate(() => void app._fileExport());
  await page.fill('.fb-name-field', 'Travels');
  await press('Save');
  // The overlay closes before the file is read, so that the saving is over.
  await page.waitForSelector('.fb-overlay', { state: 'detached' });
  const file = await page.evaluate(async () => {
    const root = await app._fileStore.defaultRoot(true);
    const read = await app._fileStore.readBytes(root!, '', 'Travels.pelmatra-project');
    // The bytes travel from the page to the test as plain numbers and become a Buffer again below.
    // A failed read gives an empty list.
    return read.ok ? [...read.bytes] : [];
  });
  await page.close();

  const other = await openApp({ size: 'laptop' });
  await begun(other.page);
  await other.page.evaluate(() => {
    // This mark lives only as long as the page's globals. When it is gone, the import has reloaded
    // the page.
    Object.assign(globalThis, { old: true });
    void app._fileImport();
  });
  const buffer = Buffer.from(file);
  await other.page.setInputFiles('input[type=file]', { name: 'Travels.pelmatra-project', mimeType: '', buffer });
  await other.page.locator('.fb-row').first().tap();
  await other.page.locator('.fb-panel .knob-dialog-ok').tap();
  // The test for app comes before its use, because naming it in a page that is still loading would
  // throw. The wait ends when the first track exists.
  await other.page.waitForFunction(() => !('old' in globalThis) && 'app' in globalThis && app._trackIdAt(0));
  // The rendered note must match to the last value, not just sound alike.
  await expect.poll(() => heard(other.page)).toBe(before);
  expect([...errors, ...other.errors]).toEqual([]);
});

test('the editor turns with the screen, and a finger that holds Play never leaves it sounding', async () => {
  const { page, fingers, tap, bring, errors } = await openSampler('phone', 'Sample');
  await bring(1, 'Hum.wav', wavFile([tone(2)]));
  const before = await undoDepth(page);
  const preview = page.locator('.sample-wave-preview');
  // The preview is put in the middle first, so that both taps land on the screen.
  await preview.evaluate((el) => el.scrollIntoView({ block: 'center' }));
  await fingers.doubleTap(preview);
  await page.waitForSelector('.sample-sheet .sample-edit-play');
  // The second tap fell on a control of the sheet that the first one opened.
  await page.waitForSelector('.sample-sheet-controls .knob-label');
  // The second tap reached a control but must not have changed a value, so there is no new undo
  // entry.
  expect(await undoDepth(page)).toBe(before);
  const loud = () =>
    page.evaluate(async () => {
      const peak = () => new Promise<number>((done) => AudioEnginePlugin!.masterPeak(done));
      // This reading is dropped; only the one taken 100 ms later decides.
      await peak();
      await new Promise((next) => setTimeout(next, 100));
      return (await peak()) > 0.1;
    });
  const play = await middleOf(page.locator('.sample-edit-play'));
  await fingers.down(1, play.x, play.y);
  await expect.poll(loud).toBe(true);
  // The screen turns while the finger is still down, which moves the editor from the sheet to the
  // main area.
  await page.setViewportSize({ width: 915, height: 412 });
  await page.waitForSelector('.sample-main-wrap .sample-edit-wave');
  // Silence is awaited before the finger lifts, so it must come from the turn and not from letting
  // go.
  await expect.poll(loud).toBe(false);
  await fingers.up(1);
  expect(await page.locator('.sample-sheet').count()).toBe(0);
  // Closing the editor in the main area has to bring the step grid back in its place.
  await tap('.main-area-close');
  await page.waitForSelector('#steps-area .seq-pad-row');
  expect(errors).toEqual([]);
});
