/** The engine that people hear: it sounds, stops, and computes the same samples in a browser as anywhere else. */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import type { PelmatraApp } from '../../app/shell/app';
import { tools } from '../../host/render/tools';
import { Studio } from '../../host/sound/studio';
import { demoStore } from '../../tools/demo/build';
import { openApp } from '../app';
import { middleOf, touch } from '../touch';

/**
 * It lives in the page: only functions that Playwright runs there can use it, and they see no
 * variable of this module unless it is passed as an argument.
 */
declare const app: PelmatraApp;

/**
 * Both renders have to use the same rate, or their samples could not match.
 */
const RATE = 48000;
const demo = demoStore();

/** The loudest sample of a while. The app's own meter asks too, and each answer tells only of the time since the last. */
const loudestOf = (page: Page, looks = 20) =>
  page.evaluate(async (looks) => {
    const engine: { masterPeak(done: (peak: number) => void): void } = app.engine;
    // Bound, because from here on it is called without its engine, and put back below as a bare
    // function.
    const ask = engine.masterPeak.bind(engine);
    // This answer is thrown away: it holds the peak of the time before the measurement.
    await new Promise<number>((done) => ask(done));
    let most = 0;
    // The app's meter passes through here as well. If it is told 0.3 and the next look then gets
    // 0, the 0.3 still counts.
    engine.masterPeak = (done) =>
      ask((peak) => {
        most = Math.max(most, peak);
        done(peak);
      });
    // A look takes at least 25 ms, so 20 looks last half a second or more, and 100 looks two and a
    // half.
    for (let look = 0; look < looks; look++) {
      await new Promise((next) => setTimeout(next, 25));
      await new Promise<number>((done) => engine.masterPeak(done));
    }
    // Measurements of one page must not overlap: the first to end would take away the wrapper of
    // the other.
    engine.masterPeak = ask;
    return most;
  }, looks);

test('the first key pressed is heard, Play moves the playhead, and Stop silences it all', async () => {
  const { page, errors } = await openApp({ size: 'landscape' });
  await page.waitForFunction(() => 'app' in globalThis && app.selectedPad === 0);
  const loudest = (looks?: number) => loudestOf(page, looks);
  expect(await loudest()).toBe(0);
  // Not awaited yet, so that the tap falls within the measurement.
  const first = loudest(100);
  await page.tap('.kb-white >> nth=3');
  expect(await first).toBeGreaterThan(0.01);
  await page.tap('#play-btn');
  // Step 2 after step 1 shows that the playhead moves, and is not merely lit.
  for (const step of ['1', '2']) await page.waitForSelector(`.seq-step.playing[data-step="${step}"]`);
  expect(await loudest()).toBeGreaterThan(0.01);
  await page.tap('#stop-btn');
  // The room rings on for a while.
  await expect.poll(loudest, { timeout: 20_000 }).toBeLessThan(1e-4);
  expect(errors).toEqual([]);
});

test('the very first press is heard at its lift, however long it was held', async () => {
  // A finger's press alone lets no page sound. The test's own questions would pass for a gesture.
  const untilLift = () => {
    let lifted = false;
    // Capturing at the window sets the flag before the handlers of elements further down run, so a
    // resume from one of those already succeeds.
    addEventListener('pointerup', () => (lifted = true), true);
    globalThis.AudioContext = class extends AudioContext {
      constructor(options?: AudioContextOptions) {
        super(options);
        // A context made while the finger is down stays suspended until something resumes it after
        // the lift.
        if (!lifted) void this.suspend();
      }
      override resume = () => (lifted ? super.resume() : Promise.reject(new Error('No gesture yet')));
    };
  };
  const { page } = await openApp({ size: 'landscape', before: untilLift });
  await page.waitForFunction(() => 'app' in globalThis && app.selectedPad === 0);
  const fingers = await touch(page);
  const { x, y } = await middleOf(page.locator('.kb-white >> nth=3'));
  await fingers.down(1, x, y);
  // 40 looks take a second or more, while the finger stays down for at least one and a half. This
  // result is awaited before the next measurement starts, which keeps the two apart.
  const whileHeld = loudestOf(page, 40);
  await page.waitForTimeout(1500);
  expect(await whileHeld).toBe(0);
  const heard = loudestOf(page, 100);
  await fingers.up(1);
  expect(await heard).toBeGreaterThan(0.01);
});

test('headphones that are heard later than the speaker before them are taken into account', async () => {
  const { page } = await openApp({
    size: 'landscape',
    before: () => {
      const { get } = Object.getOwnPropertyDescriptor(AudioContext.prototype, 'outputLatency')!;
      // An object, so that the test can still change the delay when the getter is long in place.
      // It counts in seconds, as outputLatency does.
      const later = { s: 0 };
      Object.defineProperty(AudioContext.prototype, 'outputLatency', {
        get() {
          return get!.call(this) + later.s;
        },
      });
      Object.assign(globalThis, { later });
    },
  });
  await page.waitForFunction(() => 'app' in globalThis && app.selectedPad === 0);
  await page.tap('.kb-white >> nth=3');
  // A missing value counts as 0, which keeps the first poll waiting until the engine can tell its
  // lead.
  const lead = () =>
    page.evaluate(() => new Promise<number>((done) => app.engine.getStats(({ dacLeadMs }) => done(dacLeadMs ?? 0))));
  await expect.poll(lead).toBeGreaterThan(0);
  const before = await lead();
  await page.evaluate(() => ((globalThis as unknown as { later: { s: number } }).later.s = 0.2));
  // The 0.2 s add 200 ms, and asking for 150 leaves 50 for the lead's own wavering: from 40 ms it
  // has to pass 190.
  await expect.poll(lead, { timeout: 5000 }).toBeGreaterThan(before + 150);
});

test('a track shows what it sounds like, and the Level that puts it among the others', async () => {
  const { page } = await openApp();
  await page.waitForSelector('.seq-step');
  const seen = await page.evaluate(async () => {
    const track = app._trackIdAt(0)!;
    const [wave, oscillators, level] = await Promise.all([
      AudioEnginePlugin!.previewRender(48000, track, 60, 0.8),
      AudioEnginePlugin!.previewOscs(48000, track, 60, 0.8),
      app.engine.measureVoiceLevel(track),
    ]);
    return { wave, oscillators, level };
  });
  expect(seen.wave).toMatchObject({ peak: expect.toSatisfy((peak) => peak > 0.01) });
  expect(seen.oscillators.waves).toHaveLength(4);
  expect(seen.level).toMatchObject({ ok: true });
});

/** The built render worker, by a sentence that no other file holds. */
function renderWorker(): string {
  const folder = `${process.env.DIST || 'dist'}/assets`;
  // It is searched for in the built files, so the build has to be there before the test runs.
  const file = readdirSync(folder).find((name) =>
    readFileSync(`${folder}/${name}`, 'utf8').includes('The studio knows no'),
  );
  return `${inject('origin')}/assets/${file}`;
}

test('the browser renders the same bytes as Node, answers in between, and stops when told', async () => {
  const { page } = await openApp();
  const frames = 3 * RATE;
  const [{ id: pattern }] = demo.project.patterns;
  const studio = new Studio(async () => {}, tools);
  await studio.open(RATE, demo.project);
  const length = studio.armPattern(pattern, null);
  const here = await studio.render(frames);
  // Two silent renders would have equal hashes too, so there has to be sound for the comparison to
  // mean anything.
  expect(here.left.some((sample) => Math.abs(sample) > 0.01)).toBe(true);

  const there = await page.evaluate(
    async ({ url, rate, project, pattern, frames }) => {
      const worker = new Worker(url, { type: 'module' });
      // Answers are matched to their questions by number, so a later question may be answered
      // first.
      const waiting = new Map<number, (value: never) => void>();
      // A fault takes the place of the value and settles the same promise.
      worker.onmessage = ({ data: [id, value, fault] }) => waiting.get(id)?.((fault ?? value) as never);
      let last = 0;
      const ask = <T>(name: string, ...args: unknown[]): Promise<T> =>
        new Promise((done) => {
          waiting.set(++last, done);
          worker.postMessage([last, name, args]);
        });
      await ask('open', rate, project);
      const length = await ask<number>('armPattern', pattern, null);
      const { left, right } = await ask<{ left: Float32Array; right: Float32Array }>('render', frames);
      let over = false;
      // A minute is 2,880,000 frames. It is left running, so that the next question reaches the
      // worker in the middle of it.
      const long = ask<{ left: Float32Array }>('render', 60 * rate).finally(() => {
        over = true;
      });
      await ask('setBypass', false);
      const between = !over;
      // Its own answer is of no interest: the effect shows in how short the long render comes
      // back.
      ask('cancel');
      const { length: cut } = (await long).left;
      // Plain numbers cross to Node, and Float32Array.from restores them exactly, since a double
      // holds each 32-bit float without loss.
      return { length, between, cut, samples: [Array.from(left), Array.from(right)] };
    },
    { url: renderWorker(), rate: RATE, project: demo.project, pattern, frames },
  );
  const hash = (sides: readonly Float32Array[]) => {
    const sum = createHash('sha256');
    // Offset and length matter because an array may cover just a part of its buffer.
    for (const side of sides) sum.update(Buffer.from(side.buffer, side.byteOffset, side.byteLength));
    return sum.digest('hex');
  };
  expect(there.length).toBe(length);
  expect(hash(there.samples.map((side) => Float32Array.from(side)))).toBe(hash([here.left, here.right]));
  expect(there.between).toBe(true);
  expect(there.cut).toBeLessThan(60 * RATE);
});
