// The sample editor on a recording of ten minutes, in an open page at a quarter of the machine's speed.

import type { CDPSession, Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';

declare const app: PelmatraApp;
declare const maker: { placeRecording(name: string): Promise<void> };

const SLOWDOWN = 4;
const MOVES = 200;

/** Puts the recording on the first track's first oscillator. */
async function pick(page: Page): Promise<void> {
  // The page may still be starting, so this waits until the app exists and its kit has at least
  // one pad.
  await page.waitForFunction(() => 'app' in globalThis && app._currentKit()?.pads?.length);
  await page.evaluate(async () => {
    // The recording has to be completely in place before it can be opened by name from the same
    // storage below.
    await maker.placeRecording('Long.wav');
    const track = app._trackIdAt(0)!;
    const root = await app._fileStore.defaultRoot(true);
    const opened = await app._fileStore.openReadFd(root!, '', 'Long.wav');
    if (opened.ok) await app.engine.importSample(opened.fd, 'Long.wav', track, 0);
    app.engine.pad(track).setParam('osc1Type', 'pcm');
    await app._refreshed();
    app._padSidebarTabByTrack.set(track, 'voice');
    app._selectPad(track);
    app._openSidebarView('pad');
  });
  // The outline counts as drawn once its path data begins with M, the command every SVG path
  // starts with. An empty path does not match. Two minutes are allowed for the long recording.
  await page.waitForSelector('.sample-wave-preview .sample-wave-fill[d^=M]', { timeout: 120_000 });
}

/**
 * Measures up to the first frame in which the editor's waveform has path data, so the result is as
 * coarse as one frame.
 */
const openEditor = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const start = performance.now();
    app._enterSampleEdit(app._trackIdAt(0)!, 1);
    while (!document.querySelector('.sample-edit-wave .sample-wave-fill[d^=M]')) {
      await new Promise(requestAnimationFrame);
    }
    return performance.now() - start;
  });

/** What the page's thread computes in a frame, painting included, while two fingers spread and close or rest. */
async function frameCost(page: Page, session: CDPSession, moving: boolean): Promise<number> {
  // The total is cumulative and in seconds. Two readings in milliseconds, subtracted, give the
  // work done in between.
  const busy = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0);
  };
  const before = await busy();
  await page.evaluate(
    async ({ moves, moving }) => {
      const svg = document.querySelector('.sample-edit-wave')!;
      const { left, width, top } = svg.getBoundingClientRect();
      const finger = (type: string, pointerId: number, share: number) => {
        const place = { clientX: left + share * width, clientY: top + 60 };
        svg.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId, ...place }));
      };
      // `entries()` yields the index first, so `id` is 0 and then 1, while `share` holds the
      // pointer ids 7 and 8. The fingers go down at 0.45 and 0.55 of the width.
      for (const [id, share] of [7, 8].entries()) finger('pointerdown', share, 0.45 + id / 10);
      for (let move = 0; move < moves; move++) {
        // Each finger is between 0.05 and 0.45 away from the middle, so both stay within the
        // waveform. Spreading and closing once takes about 79 moves.
        const apart = 0.05 + 0.4 * Math.abs(Math.sin(move / 25));
        if (moving) finger('pointermove', 7, 0.5 - apart);
        if (moving) finger('pointermove', 8, 0.5 + apart);
        // Waited for with resting fingers too, so both kinds of run last the same number of frames
        // and can be subtracted from each other.
        await new Promise(requestAnimationFrame);
      }
      for (const id of [7, 8]) finger('pointerup', id, 0.5);
    },
    { moves: MOVES, moving },
  );
  // An average over all 200 frames, not a median, because the metric is read only before and after
  // the whole run.
  return ((await busy()) - before) / MOVES;
}

/** `makerCode` places files in the page's storage. */
export async function benchSamples(
  page: Page,
  makerCode: string,
): Promise<{ name: string; value: string; aim: string }[]> {
  await page.evaluate(async (code) => {
    const url = URL.createObjectURL(new Blob([code], { type: 'text/javascript' }));
    // Code handed over as text becomes a module through a blob address, and its exports are what
    // `maker` offers in the page.
    Object.assign(globalThis, { maker: await import(url) });
  }, makerCode);
  await pick(page);
  const session = await page.context().newCDPSession(page);
  // Time on the processor, whatever else the machine does.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  // Slowed only after the recording has been imported and drawn, so that part of the preparation
  // runs at full speed.
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  const opened = await openEditor(page);
  const resting = await frameCost(page, session, false);
  // A first pinch whose result is dropped, so the one that counts does not include work done only
  // the first time.
  await frameCost(page, session, true);
  const moving = await frameCost(page, session, true);
  await session.detach();
  return [
    { name: 'the editor opened on ten minutes of stereo', value: `${opened.toFixed(0)} ms`, aim: 'under 200 ms' },
    {
      name: 'a frame of a pinch on it, beyond one at rest',
      value: `${(moving - resting).toFixed(1)} ms`,
      aim: 'under 8 ms',
    },
  ];
}
