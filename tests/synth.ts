/** The app with one track that sounds all the time, for whoever listens to what an edit does. */
import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../app/shell/app';
import { ProjectStore } from '../host/engine/store/store';
import { begun, type OpenOptions, openApp } from './app';
import { touch } from './touch';

declare const app: PelmatraApp;

/** One bright synth that never pauses, opened on its sound. */
export async function openSynth(size: OpenOptions['size'] = 'landscape') {
  const store = new ProjectStore();
  store.loadProject('null');
  const edit = (op: string, fields: object) => store.applyEdit(JSON.stringify({ op, ...fields }));
  const kitId = store.project.kitIndex[0].id;
  edit('addTrack', { kitId, name: 'Lead', kind: 'voice', voiceType: 'poly', defaultNote: 'c4' });
  const [pad] = store.project.kits[kitId].order;
  const slot = store.project.patterns[0].id;
  const sound = { osc1Type: 'saw', voiceSustain: 1, filterFreq: 12000, filterType: 'lowpass24', osc2Type: 'sine' };
  for (const [name, value] of Object.entries(sound)) edit('setKitParam', { pad, name, value });
  for (let step = 0; step < 16; step++) edit('toggleStepNote', { slot, pad, step, noteNum: 57, velocity: 1 });

  const opened = await openApp({ size });
  const { page } = opened;
  await begun(page);
  await page.evaluate(async (text) => {
    await app.engine.loadProject(text);
    await app._refreshed();
    app._holdSelectedTrack(app._trackIdAt(0));
    app.sidebarMode = 'pad';
    app._scheduleSidebarRender();
  }, store.saveProject());
  await page.waitForSelector('.sb-tab.active:has-text("Synth")');
  const fingers = await touch(page);
  const tap = (selector: string) => fingers.tap(page.locator(selector).first());
  const pick = async (control: string, choice: string) => {
    await tap(control);
    await fingers.tap(page.locator('.sel-dialog-opt').getByText(choice, { exact: true }));
  };
  return { ...opened, fingers, tap, pick, param: (name: string) => paramOf(page, name) };
}

/** As the engine has it, with nothing under way. */
const paramOf = (page: Page, name: string) =>
  page.evaluate(async (name) => {
    const text = await new Promise<string | null>((done) => app.engine.saveProject(done));
    return JSON.parse(text!).kits[0].pads[0].params[name];
  }, name);

/** The quietest quarter of a second, as a share of the loudest. The app's own meter asks too, and shares the answers. */
export const steadiness = (page: Page) =>
  page.evaluate(async () => {
    const engine: { masterPeak(done: (peak: number) => void): void } = app.engine;
    const ask = engine.masterPeak.bind(engine);
    await new Promise<number>((done) => ask(done));
    const loudest = Array<number>(7).fill(0);
    let quarter = 0;
    engine.masterPeak = (done) =>
      ask((peak) => {
        loudest[quarter] = Math.max(loudest[quarter], peak);
        done(peak);
      });
    for (; quarter < 6; quarter++) {
      for (let look = 0; look < 5; look++) {
        await new Promise((next) => setTimeout(next, 50));
        await new Promise<number>((done) => engine.masterPeak(done));
      }
    }
    engine.masterPeak = ask;
    const heard = loudest.slice(0, 6);
    return Math.min(...heard) / Math.max(...heard);
  });
