// A voice with sixteen modulators, and a curve under a finger.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { costRow, cpuOf } from './cpu';

declare const app: PelmatraApp;

const DRAWINGS = 40;
const MOVES = 200;

/** Half of them LFOs, on a track that had none. */
async function addMods(page: Page): Promise<void> {
  await page.evaluate(async () => {
    // Takes the last track of this type. One has to exist, because `lastIndexOf` gives -1
    // otherwise.
    const pad = app._trackIdAt(app.padTypes.lastIndexOf('poly'))!;
    const send = (op: string, fields: object) =>
      new Promise((done) => app.engine.applyEdit(JSON.stringify({ op, pad, ...fields }), done));
    app._holdSelectedTrack(pad);
    // The old modulators are removed first, so that the section ends up with exactly the sixteen
    // added below.
    for (const { id } of app._padEnvs(app.selectedPad)) await send('removeEnv', { mod: ['env', id] });
    for (const { id } of app._padLfos(app.selectedPad)) await send('removeLfo', { mod: ['lfo', id] });
    // Each of the eight targets gets one LFO and one envelope. The target is written after the
    // spread so that it replaces the one in the new definition.
    for (const target of ['filterFreq', 'filterQ', 'osc1Gain', 'osc1Tune', 'osc1Fine', 'gain', 'pan', 'reverbSend']) {
      await send('addLfo', { def: { ...app._newLfoDef(), target } });
      await send('addEnv', { def: { ...app._newEnvDef(), target } });
    }
    await app._refreshed();
    app.sidebarMode = 'pad';
    app._padSidebarTabByTrack.set(pad, 'voice');
  });
}

/** Opens the last envelope on the main area, beside its small picture. */
async function openCurve(page: Page, count: number): Promise<void> {
  await page.evaluate(async (count) => {
    const track = app._selTrack!;
    const { id } = app._padEnvs(app.selectedPad).at(-1)!;
    // Spreads the points evenly over 0 to 1: three of them stand at 0, 0.5 and 1 with the values
    // 0, 0.37 and 0.74. The count must be at least 2, as 1 would divide by zero.
    const points = Array.from({ length: count }, (_, i) => ({ t: i / (count - 1), v: (i * 0.37) % 1, b: 0 }));
    app._modPointsEdit(app._kitModOwnerOf(track, true, id), points);
    await app._refreshed();
    app._renderSidebarPad(document.getElementById('sidebar')!);
    app._enterEnvEdit(track, id);
  }, count);
  await page.waitForTimeout(500);
}

/** Each move is a drag's own: the page paints as it does under a finger. */
function dragPoint(moves: number): void {
  const svg = document.querySelector('.env-main-wrap .env-curve-svg')!;
  const box = document.querySelector('.env-main-wrap .auto-curve-bg')!.getBoundingClientRect();
  const finger = (type: string, y: number) => {
    const [clientX, clientY] = [box.left, box.top + box.height * y];
    svg.dispatchEvent(new PointerEvent(type, { pointerId: 7, clientX, clientY, bubbles: true, cancelable: true }));
  };
  // Screen height runs downwards and values upwards, hence the subtraction. A first point with
  // value 0 is grabbed at share 1, the bottom edge. Its current value is read so that the press
  // lands on it.
  const from = 1 - app._padEnvs(app.selectedPad).at(-1)!.points![0].v;
  finger('pointerdown', from);
  // The height swings between 0.1 and 0.9 of the box, so the finger stays inside it. One full
  // swing takes about 57 moves.
  for (let at = 1; at <= moves; at++) finger('pointermove', 0.5 + 0.4 * Math.sin(at / 9));
  finger('pointerup', from);
}

export async function benchModulators(page: Page): Promise<ReturnType<typeof costRow>[]> {
  const { cost, close } = await cpuOf(page);
  await addMods(page);
  const section = await cost(DRAWINGS, (count) => {
    const sidebar = document.getElementById('sidebar')!;
    // Ending a render is replaced by nothing, and each list goes into a new element outside the
    // document. What is measured is building the section, not laying it out.
    const context = { ...app._kitModCtx(app._selTrack!, sidebar), endRender: () => {} };
    for (let n = 0; n < count; n++) app._renderModList(document.createElement('div'), context);
  });
  const rows = [costRow('the section with 16 modulators', section, 40)];
  // Both rounds use the same envelope, the last one. Opening it with the new number of points
  // replaces those of the round before.
  for (const points of [3, 500]) {
    await openCurve(page, points);
    rows.push(costRow(`a point of ${points} dragged, each move, on two surfaces`, await cost(MOVES, dragPoint), 4));
  }
  await close();
  return rows;
}
