// What a finger, an edit and the playhead cost on a full step grid, in an open page at a quarter of the machine's speed.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';

declare const app: PelmatraApp;

const SLOWDOWN = 4;
const TRACKS = 32;
const EDITS = 25;

/** Needs the page's project to itself: afterwards it has 32 tracks, half of their cells filled. */
async function fill(page: Page): Promise<void> {
  await page.evaluate(async (tracks) => {
    // Resolves when the engine calls back, so awaited edits go in strictly one after the other.
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    const kitId = app._curKitId();
    const track = { op: 'addTrack', kitId, name: 'Track', voiceType: 'poly', kind: 'voice', defaultNote: 'c4' };
    // Adds only what is lacking: a project with 8 tracks gets 24 more, and one with 32 or more
    // gets none.
    for (let more = app._trackCount; more < tracks; more++) await send(track);
    await app._refreshed();
    for (let place = 0; place < tracks; place++) {
      const cell = { slot: app._viewPattern, pad: app._trackIdAt(place) };
      await send({ op: 'clearTrack', ...cell });
      // Steps 0, 2, 4 up to 14 are set, eight of sixteen. The odd ones stay empty, which the
      // presses and the edits further down rely on.
      for (let step = 0; step < 16; step += 2) await send({ op: 'createStep', ...cell, step, span: 1, velocity: 0.8 });
    }
    await app._refreshed();
  }, TRACKS);
  await page.waitForTimeout(500);
}

export async function benchGrid(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  await fill(page);
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  // Set only after the filling, which therefore runs at full speed.
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  // The metric is a running total in seconds. Turned into milliseconds, it gives the cost of an
  // edit as the difference between two readings.
  const scriptTime = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return 1000 * (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? 0);
  };

  const { press, whole, playhead } = await page.evaluate(async () => {
    // Times each run alone and takes the sorted entry at half the count, index 50 of 100. With a
    // count of 1 it is simply a stopwatch for one run.
    const median = (count: number, run: (at: number) => void) => {
      const times = Array.from({ length: count }, (_, at) => {
        const start = performance.now();
        run(at);
        return performance.now() - start;
      });
      return times.sort((a, b) => a - b)[count >> 1];
    };
    const grid = app._stepGridEl()!;
    const finger = (type: string) => new PointerEvent(type, { bubbles: true, pointerId: 77, clientX: 1, clientY: 1 });
    // Only cells that are dark at the start are collected, so finding one active after the press
    // shows that the press lit it.
    const tiles = [...grid.querySelectorAll('.seq-step[data-track]:not(.active)')];
    const press = median(100, (at) => {
      const tile = tiles[at % tiles.length];
      tile.dispatchEvent(finger('pointerdown'));
      if (!tile.classList.contains('active')) throw new Error('a pressed cell stays dark');
      // The gesture is cancelled within the same run, so that the next press starts with no finger
      // down.
      grid.dispatchEvent(finger('pointercancel'));
    });
    const draws: number[] = [];
    for (let draw = 0; draw < 15; draw++) {
      draws.push(median(1, () => app._renderStepsArea(grid)));
      // Laid out in its frame, as it is when no finger comes sooner.
      await new Promise(requestAnimationFrame);
      // The promise continues before the browser does that frame's own layout, so the rectangle
      // forces it here. Its time is added to the drawing's: 6 ms of drawing and 3 ms of layout
      // make an entry of 9.
      draws[draw] += median(1, () => grid.getBoundingClientRect());
    }
    const whole = draws.sort((a, b) => a - b)[7];
    const playhead = median(200, (at) => {
      app._padHighlightStep.fill(at % 16);
      app._updateStepHighlight();
    });
    // Puts every entry outside the 0 to 15 used by the runs, then updates the highlight once more,
    // untimed.
    app._padHighlightStep.fill(-1);
    app._updateStepHighlight();
    return { press, whole, playhead };
  });

  const edits: number[] = [];
  for (let at = 0; at < EDITS; at++) {
    const before = await scriptTime();
    await page.evaluate(async (place) => {
      // Registered before the edit is sent, so that the reconcile it leads to cannot be missed.
      const drawn = new Promise<void>((done) => app._afterStoreReconcile(done));
      // Each edit goes to another track, on step 1, which the filling left empty. That needs EDITS
      // to be no larger than TRACKS: 25 of 32 here.
      const cell = { slot: app._viewPattern, pad: app._trackIdAt(place), step: 1 };
      app.engine.applyEdit(JSON.stringify({ op: 'createStep', ...cell, span: 1, velocity: 0.8 }), () => {});
      await drawn;
    }, at);
    // Script time is compared instead of the clock, so waiting for the engine's answer does not
    // count.
    edits.push((await scriptTime()) - before);
  }
  const edit = edits.sort((a, b) => a - b)[EDITS >> 1];
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await session.detach();

  const row = (name: string, ms: number, aim: number) => ({ name, value: `${ms.toFixed(2)} ms`, aim: `< ${aim} ms` });
  return [
    row('finger on a cell until it is lit', press, 4),
    row('one step edited, pulled and drawn', edit, 8),
    row(`a whole grid of ${TRACKS} tracks`, whole, 50),
    row('playhead, each frame', playhead, 1),
  ];
}
