// What the voice form costs an open page at a quarter of the machine's speed: drawing it, and turning a knob of it.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { costRow, cpuOf } from './cpu';

declare const app: PelmatraApp;

const MOVES = 200;
const DRAWINGS = 40;

/** Needs the page's project to itself: its first track becomes a synth with every section open. */
async function openFullForm(page: Page): Promise<void> {
  // This function runs in the page, where `app` is a global. It needs at least one track there.
  await page.evaluate(async () => {
    // Resolves when the engine calls back, so each edit is answered before the next is sent. The
    // pad's type goes first, and the settings follow.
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
    // Only asks for a drawing. The wait after this call gives it time to finish, so that it
    // doesn't run into the next measurement.
    app._scheduleSidebarRender();
  });
  await page.waitForTimeout(500);
}

/** Draws the form of the selected track's voice, without showing it. */
function drawForms(count: number): void {
  // The parameters are read once, but the context is built for each drawing and counts towards its
  // cost. The new element is never put into the document, so the browser has nothing to lay out.
  const params = app._padParams(app.selectedPad);
  for (let n = 0; n < count; n++) {
    const ctx = app._padVoiceCtx(app.engine.pad(app._selTrack!), params, params, app.padTypes[app.selectedPad]);
    app._renderVoiceForm(document.createElement('div'), ctx);
  }
}

export async function benchVoice(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  const { cost, metric, close } = await cpuOf(page);
  // Tells how many knobs the map holds now, so it is asked right after the drawings it describes
  // and before the form changes.
  const knobs = () => page.evaluate(() => app._voiceKnobByParam!.size);
  // Needs a project with a mono track, and takes the first one.
  await page.evaluate(() => app._holdSelectedTrack(app._trackIdAt(app.padTypes.indexOf('mono'))));
  const usual = await cost(DRAWINGS, drawForms);
  const usualKnobs = await knobs();
  await openFullForm(page);
  const full = await cost(DRAWINGS, drawForms);
  const fullKnobs = await knobs();
  const panel = await cost(DRAWINGS, (count) => {
    const sidebar = document.getElementById('sidebar')!;
    for (let n = 0; n < count; n++) {
      app._renderSidebarPad(sidebar);
      // Asking for the size forces the layout within the loop. Otherwise the browser could put it
      // off and do it once for all drawings.
      sidebar.getBoundingClientRect();
    }
  });
  // Read after the sidebar's drawings, which force layouts of their own, so that the difference
  // below leaves them out.
  const layouts = await metric('LayoutCount');
  const move = await cost(MOVES, (moves) => {
    const { svg } = app._voiceKnobByParam!.get('filterFreq')!;
    const finger = (type: string, clientY: number) => {
      // The same identifier in all three kinds of event makes them one finger.
      const touch = new Touch({ identifier: 7, target: svg, clientX: 0, clientY });
      svg.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, changedTouches: [touch] }));
    };
    finger('touchstart', 0);
    // The finger swings between -20 and 60, and a full swing takes about 57 moves. So 200 moves
    // turn the knob both ways about three and a half times, and hardly any move leaves it where it
    // was.
    for (let at = 0; at < moves; at++) finger('touchmove', 20 + 40 * Math.sin(at / 9));
    finger('touchend', 0);
  });
  // Counts every layout of the page in that time, whatever caused it.
  const forced = (await metric('LayoutCount')) - layouts;
  await close();

  return [
    costRow(`voice form of the demo's bass, ${usualKnobs} knobs`, usual, 30),
    costRow(`voice form with every section open, ${fullKnobs} knobs`, full, 30),
    costRow('the whole sidebar around that, laid out', panel),
    costRow('a knob, each move of the finger', move, 2),
    // The frames around the drag lay the page out now and then.
    { name: `layouts over ${MOVES} moves`, value: String(forced), aim: '< 10' },
  ];
}
