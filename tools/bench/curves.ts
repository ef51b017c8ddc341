// What a finger on a curve costs, and how long the voice graph takes to follow the sound, in an open page at a quarter of
// the machine's speed.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { aim } from '../../tests/aim';

/**
 * Lives in the page; the functions below touch it only inside callbacks that run there.
 */
declare const app: PelmatraApp;

/**
 * The clock is read inside the throttled page, so the times already contain the slowdown and are
 * not multiplied by it.
 */
const SLOWDOWN = 4;

/** The lane editor on the main area, with this many points. */
async function openLane(page: Page, count: number): Promise<void> {
  await page.evaluate(
    async (points) => {
      const track = app._trackIdAt(0)!;
      // Resolves when the engine answers, so the edits of a loop arrive one after the other.
      const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
      const at = { slot: app._viewPattern, pad: track };
      const lane = { target: 'gain', stepCount: 16, lengthBeats: 4, snapToSteps: false, points };
      app._exitAutomationEdit();
      // Old lanes go first, so that the first preview picture, which is clicked below, is the new
      // lane's.
      for (const { id } of app._lanesOf(app._curSlot, 0) ?? []) await send({ op: 'removeLane', ...at, lane: id });
      await send({ op: 'addLane', ...at, lane });
      await app._refreshed();
      app._selectPad(track);
      app._padSidebarTabByTrack.set(track, 'track');
      app._renderCurrentSidebar();
    },
    Array.from({ length: count }, (_, i) => ({ t: i / count, v: 0.5 + 0.4 * Math.sin(i / 9), b: 0 })),
  );
  const picture = page.locator('.auto-lane .env-curve-preview').first();
  await aim(picture);
  await picture.click();
  await page.waitForSelector('.lane-main-wrap .auto-curve-handle');
}

/** Every surface that shows the lane is painted again with each move; layout included. */
function dragPoint(page: Page): Promise<number[]> {
  return page.evaluate(async () => {
    const svg = document.querySelector('.lane-main-wrap .auto-curve-svg')!;
    // Takes the second handle, so the lane needs at least two points.
    const dot = svg.querySelectorAll('.auto-curve-handle')[1].getBoundingClientRect();
    const [x, y] = [dot.x + dot.width / 2, dot.y + dot.height / 2];
    const finger = (type: string, dx: number, dy: number) =>
      svg.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 7, clientX: x + dx, clientY: y + dy }));
    finger('pointerdown', 0, 0);
    const times: number[] = [];
    for (let at = 1; at <= 120; at++) {
      const start = performance.now();
      // The offset runs from -8 to -47 pixels and starts over: move 39 goes to -47, move 40 to -8.
      // No two moves in a row land on the same spot, so each has something to change.
      finger('pointermove', 0, -8 - (at % 40));
      // Reading the box forces the pending layout, which puts it inside the measured time. The
      // wait for the next frame comes after the clock has stopped.
      svg.getBoundingClientRect();
      times.push(performance.now() - start);
      await new Promise(requestAnimationFrame);
    }
    finger('pointerup', 0, -20);
    // The first 20 moves are warm-up. The other 100 come back sorted, which the caller relies on
    // when it picks by index.
    return times.slice(20).sort((a, b) => a - b);
  });
}

/** From an edit until its own picture stands; and how many pictures came after a newer one had been asked for. */
async function followSound(page: Page): Promise<{ readonly times: number[]; readonly overtaken: number }> {
  await page.evaluate(() => {
    app._closeMainAreaEditors();
    app._toggleVoiceGraph();
  });
  await page.waitForSelector('.voice-graph-slice');
  return page.evaluate(async () => {
    const plugin = AudioEnginePlugin as { previewRender: (...args: unknown[]) => Promise<object> };
    const { previewRender } = plugin;
    // Ties each answer to the number of its request, so the data behind a picture can be traced
    // back to when it was asked for. This works only while `_graphData` is the very object that
    // `previewRender` resolved to.
    const asked = new WeakMap<object, number>();
    let newest = 0;
    let overtaken = 0;
    plugin.previewRender = async (...args) => {
      newest += 1;
      const mine = newest;
      const answer = await previewRender(...args);
      asked.set(answer, mine);
      return answer;
    };
    const painted = () =>
      new Promise<void>((done) => {
        const seen = new MutationObserver(() => {
          if (!document.querySelector('.voice-graph-slice')) return;
          seen.disconnect();
          // If requests 3 and 4 are out and the picture shows the answer to 3, then 3 < 4 and it
          // counts as overtaken. Data with no known request counts as current.
          if (app._graphData && (asked.get(app._graphData) ?? newest) < newest) overtaken += 1;
          done();
        });
        // Looked up anew on every call, because the graph is closed and reopened below; it must be
        // open when `painted` is called.
        seen.observe(document.querySelector('.graph-main-wrap .auto-main-editor')!, { childList: true, subtree: true });
      });
    const edit = (value: number) =>
      app.engine.applyEdit(
        JSON.stringify({ op: 'setKitParam', pad: app._selTrack, name: 'voiceDecay', value }),
        () => {},
      );
    const times: number[] = [];
    for (let at = 0; at < 10; at++) {
      const start = performance.now();
      // Values climb from 0.2 to 0.38 in steps of 0.02, so each edit changes the sound. The
      // observer is attached in the same turn, before a later one can bring the picture.
      edit(0.2 + at / 50);
      await painted();
      times.push(performance.now() - start);
    }
    // Closed and opened again while a render is out: its answer belongs to a graph that is gone.
    for (let at = 0; at < 5; at++) {
      // The 10 ms give the render time to start; the two toggles then close the graph and open a
      // fresh one.
      app._scheduleGraphRender(0);
      await new Promise((next) => setTimeout(next, 10));
      app._toggleVoiceGraph();
      app._toggleVoiceGraph();
      await painted();
    }
    app._closeMainAreaEditors();
    plugin.previewRender = previewRender;
    return { times: times.sort((a, b) => a - b), overtaken };
  });
}

export async function benchCurves(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  const session = await page.context().newCDPSession(page);
  await page.waitForFunction(() => 'app' in globalThis && app._currentKit()?.pads?.length);
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  const rows = [];
  // The same aim for a short lane and a long one shows whether the cost of a move grows with the
  // number of points.
  for (const count of [3, 500]) {
    await openLane(page, count);
    const times = await dragPoint(page);
    const value = `${times[50].toFixed(2)} ms (${times[95].toFixed(2)})`;
    rows.push({ name: `a point of ${count} dragged, each move (95th of 100)`, value, aim: '< 4 ms' });
  }
  const { times, overtaken } = await followSound(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await session.detach();
  // Of the ten sorted times, index 5 is the upper of the two in the middle.
  return [
    ...rows,
    { name: 'the voice graph, from an edit to its picture', value: `${times[5].toFixed(0)} ms`, aim: '150 of it rest' },
    { name: 'pictures of renders that a newer one had overtaken', value: String(overtaken), aim: 'none' },
  ];
}
