/**
 * `node tools/browsers.mjs [firefox] [webkit]`: opens the built app in the browsers that the journeys do not drive, plays
 * and works in it with a mouse, and prints what passed.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Desk, pause, until } from './browsers/desk.mjs';
import { OPENERS, Window } from './browsers/drivers.mjs';
import { buildApp } from './build.mjs';
import { serve } from './serve.mjs';
import { findOtherBrowsers, installTools, root } from './setup.mjs';

/** Softer than this nothing is heard, 1 for full scale. */
const AUDIBLE = 0.01;

const READY = '#steps-area:not(.steps-area-pending) .seq-pad-row';

/** What a person does, in order, and finds done. */
const WALK = {
  async starts({ window, url }) {
    await window.go(url);
    await window.see(READY);
    await window.press('.quick-start-foot button', 'Close');
  },

  async plays({ window, desk }) {
    await window.press('#play-btn');
    await until('sound', async () => (await desk.listen()) > AUDIBLE);
    // What is asked of the sound card while it starts may come to an answer late.
    await pause(3000);
    const place = () => window.run(() => String(app._padHighlightStep));
    const before = await place();
    await window.waitFor('the playhead', async () => (await place()) !== before);
    await window.press('#stop-btn');
  },

  async 'draws a step'(it) {
    await drawStep(it);
  },

  async 'keeps the project when the page is left and opened again'(it) {
    const { window, url } = it;
    const kept = async () => {
      await window.see(READY);
      const now = await steps(window);
      if (String(now) !== String(it.drawn)) throw new Error(`steps ${now} in place of ${it.drawn}`);
    };
    for (const comeBack of [() => window.go(url), () => window.back(), () => window.go(url)]) {
      // Nobody is gone sooner, and what is drawn is written within that time.
      await pause(500);
      await window.run(() => void Object.assign(globalThis, { left: true }));
      await window.go(`${url}/img/app.svg`);
      await comeBack();
      // A page that was put to sleep begins anew.
      await until('the page', () => window.run(() => !('left' in globalThis)).catch(() => false));
      await kept();
      await drawStep(it);
    }
    if (await window.run(() => !document.querySelector('#save-error-badge.hidden'))) throw new Error('NOT SAVING');
  },

  async 'keeps what is typed when the page is left or loaded again'({ window, url }) {
    let typed = await window.run(() => app.projectDescription);
    for (const place of [`${url}/img/app.svg`, url, `${url}/img/app.svg`]) {
      await window.press('.kp-edit-proj');
      await window.type('.sb-textarea', 'word ');
      typed += 'word ';
      await window.go(place);
      await window.go(url);
      await window.see(READY);
      const kept = await window.run(() => app.projectDescription);
      if (kept !== typed) throw new Error(`“${kept}” in place of “${typed}”`);
    }
  },

  async 'saves a project'({ window }) {
    await window.press('#app-menu-btn');
    await window.press('.app-menu-item', 'Save');
    await window.press('.fb-foot button', 'Save');
    await window.waitFor('the file', () => fileOf(window, '.pelmatra-project'));
  },

  async 'exports sound'({ window }) {
    await window.run(() => void app._showExportDialog({ kind: 'pattern', slot: app._viewPattern }));
    await window.press('.knob-dialog-btn', 'Export');
    await window.press('.fb-foot button', 'Save');
    await window.press('.knob-dialog-btn', 'Done');
    const bytes = Buffer.from(await fileOf(window, '.wav'), 'base64');
    const samples = new Int16Array(bytes.buffer, bytes.byteOffset + 44, (bytes.length - 44) >> 1);
    if (samples.every((sample) => Math.abs(sample) < AUDIBLE * 32768)) throw new Error(`${bytes.length} silent bytes`);
  },

  async 'uploads a file and loads it'({ window, desk }) {
    const file = join(desk.folder, 'Uploaded.pelmatra-project');
    writeFileSync(file, await fileOf(window, '.pelmatra-project'), 'base64');
    await window.press('#app-menu-btn');
    await window.press('.app-menu-item', 'Load');
    await window.see('.fb-upload');
    await window.type('input[type=file]', file);
    await window.press('.fb-row', 'Uploaded');
    await window.run(() => void Object.assign(globalThis, { left: true }));
    await window.press('.fb-foot button', 'Load');
    await until('the project', () => window.run(() => !('left' in globalThis)).catch(() => false));
    await window.see(READY);
  },
};

/** The steps that sound on the first track. */
const steps = (window) =>
  window.run(() => app._curSlot.tracks[0].pattern.steps.flatMap(({ active }, step) => (active ? [step] : [])));

/** On the first track, where there is none. */
async function drawStep(it) {
  const taken = await steps(it.window);
  // Where a long note lies there are no cells.
  const cells = () =>
    [...document.querySelectorAll('.seq-step[data-pad="0"]')].map(({ dataset }) => Number(dataset.step));
  const free = (await it.window.run(cells)).find((step) => !taken.includes(step));
  await it.window.press(`.seq-step[data-pad="0"][data-step="${free}"]`);
  it.drawn = [...taken, free].sort((a, b) => a - b);
  await it.window.waitFor('the step', async () => String(await steps(it.window)) === String(it.drawn));
}

/** The first file whose name ends so, in letters: lists of numbers take a browser minutes to hand over. */
const fileOf = (window, ending) =>
  window.run(async (end) => {
    const { entries = [] } = await FileStorePlugin.treeList('browser', '');
    const file = entries.find(({ name }) => name.endsWith(end));
    const read = file && (await FileStorePlugin.treeReadBytes('browser', '', file.name));
    if (!read?.ok) return '';
    const reader = new FileReader();
    reader.readAsDataURL(new Blob([read.bytes]));
    await new Promise((done) => reader.addEventListener('load', done));
    return reader.result.split(',')[1];
  }, ending);

/** Answers whether all of it passed. */
async function walk(name, url) {
  const desk = new Desk();
  let doing = 'opens';
  try {
    await desk.open();
    const { command, version } = await OPENERS[name](desk);
    console.log(`${name} ${version}`);
    const it = { desk, url, window: new Window(command), drawn: [] };
    for (const [what, pass] of Object.entries(WALK)) {
      doing = what;
      await pass(it);
      console.log(`  ok      ${what}`);
    }
    return true;
  } catch (fault) {
    console.log(`  FAILED  ${doing}: ${fault.message}`);
    return false;
  } finally {
    await desk.close();
  }
}

installTools();
findOtherBrowsers();
if (!process.env.DIST) await buildApp({ quiet: true });
const { server, url } = await serve(process.env.DIST || join(root, 'dist'), 0);
const asked = process.argv.slice(2).map((name) => name.toLowerCase());
let passed = true;
for (const name of Object.keys(OPENERS)) {
  if (asked.length === 0 || asked.includes(name.toLowerCase())) passed = (await walk(name, url)) && passed;
}
server.close();
process.exit(passed ? 0 : 1);
