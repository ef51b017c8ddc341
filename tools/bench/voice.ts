// What the voice form costs an open page at a quarter of the machine's speed: drawing it, and turning a knob of it.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';

declare const app: PelmatraApp;

const SLOWDOWN = 4;
const MOVES = 200;

/** Needs the page's project to itself: its first track becomes a synth with every section open. */
async function openFullForm(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    const pad = app._trackIdAt(0)!;
    await send({ op: 'setPadType', pad, padType: 'mono' });
    await send({ op: 'setFilterType', pad, name: 'filterType', value: 'ladderlp' });
    await send({ op: 'setFilterType', pad, name: 'filter2Type', value: 'modal' });
    await send({ op: 'setPadInsertType', pad, name: 'effectType', value: 'overdrive' });
    await send({ op: 'setPadInsertType', pad, name: 'effect2Type', value: 'delay' });
    const sound = { osc1Type: 'saw', osc2Type: 'square', osc3Type: 'morph', osc4Type: 'sine', osc2Mod: 'sync1' };
    const switches = { unisonCount: 4, padCompEnable: 1, arpEnabled: true };
    for (const [name, value] of Object.entries({ ...sound, ...switches })) {
      await send({ op: 'setKitParam', pad, name, value });
    }
    await app._refreshed();
    app._holdSelectedTrack(pad);
    app.sidebarMode = 'pad';
    app._padSidebarTabByTrack.set(pad, 'voice');
    app._scheduleSidebarRender();
  });
  await page.waitForTimeout(500);
}

export async function benchVoice(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  await openFullForm(page);
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  await session.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
  const layouts = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'LayoutCount')?.value ?? 0;
  };

  const { form, panel, knobs } = await page.evaluate(() => {
    const median = (count: number, run: () => void) => {
      const times = Array.from({ length: count }, () => {
        const start = performance.now();
        run();
        return performance.now() - start;
      });
      return times.sort((a, b) => a - b)[count >> 1];
    };
    const sidebar = document.getElementById('sidebar')!;
    const track = app._selTrack!;
    const params = app._padParams(app.selectedPad);
    const drawForm = () => {
      const host = document.createElement('div');
      app._renderVoiceForm(host, app._padVoiceCtx(app.engine.pad(track), params, params, 'mono'));
    };
    drawForm();
    const form = median(25, drawForm);
    const panel = median(25, () => {
      app._renderSidebarPad(sidebar);
      sidebar.getBoundingClientRect();
    });
    return { form, panel, knobs: app._voiceKnobByParam!.size };
  });

  const before = await layouts();
  const move = await page.evaluate((moves) => {
    const { svg } = app._voiceKnobByParam!.get('filterFreq')!;
    const finger = (type: string, clientY: number) => {
      const touch = new Touch({ identifier: 7, target: svg, clientX: 0, clientY });
      svg.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, changedTouches: [touch] }));
    };
    finger('touchstart', 0);
    const times = Array.from({ length: moves }, (_, at) => {
      const start = performance.now();
      finger('touchmove', 20 + 40 * Math.sin(at / 9));
      return performance.now() - start;
    });
    finger('touchend', 0);
    return times.sort((a, b) => a - b)[moves >> 1];
  }, MOVES);
  const forced = (await layouts()) - before;
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await session.detach();

  const row = (name: string, ms: number, aim: number) => ({ name, value: `${ms.toFixed(2)} ms`, aim: `< ${aim} ms` });
  return [
    row(`voice form of ${knobs} knobs`, form, 30),
    row('the whole sidebar around it, laid out', panel, 60),
    row('a knob, each move of the finger', move, 2),
    // The frames around the drag lay the page out once or twice.
    { name: `layouts over ${MOVES} moves`, value: String(forced), aim: '< 5' },
  ];
}
