/**
 * `node tools/midi_timing.mjs [minutes]`: how far clock and notes for outside instruments lie from the sequencer's own
 * times, while the page is kept busy. Ten minutes unless told otherwise. Notes come on every sixteenth.
 * `node tools/midi_timing.mjs follow [minutes]`: how far they lie behind the pulses of another machine that leads, at three
 * tempi, and once where they come in packets. Half a minute each unless told otherwise.
 */
import { join } from 'node:path';
import { buildApp } from './build.mjs';
import { importTs } from './run_ts.mjs';
import { serve } from './serve.mjs';
import { findChromium, root } from './setup.mjs';

const follows = process.argv[2] === 'follow';
const minutes = Number(process.argv[follows ? 3 : 2] ?? (follows ? 0.5 : 10));
const SIXTEENTH = 125;
/** The page is blocked for up to so long, and as often as it can be while it still draws, in ms. */
const BUSY = 60;

const folder = process.env.DIST || join(root, 'dist');
if (!process.env.DIST) await buildApp({ quiet: true });
const { server, url } = await serve(folder, 0);
const { chromium } = await import('playwright-core');
const browser = await chromium.launch({ executablePath: findChromium() });
const page = await (await browser.newContext({ hasTouch: true })).newPage();
const { fakeMidi } = await importTs('tests/fake_midi.ts');
const { passQuickStart } = await importTs('tests/quick_start.ts');
await page.addInitScript(fakeMidi);
await passQuickStart(page);
await page.goto(url);
await page.waitForSelector('#steps-area:not(.steps-area-pending) .seq-pad-row');
await page.tap('.kb-white >> nth=1');
await page.evaluate(async () => {
  const send = (op, fields) => new Promise((done) => app.engine.applyEdit(JSON.stringify({ op, ...fields }), done));
  const slot = app._viewPattern;
  const track = { kitId: app._curKitId(), name: '', kind: 'midi', voiceType: 'poly', defaultNote: 'c4' };
  await send('addTrack', track);
  await app._refreshed();
  const pad = app._trackIdAt(app._trackCount - 1);
  await send('setSlotBpm', { slot, bpm: 120 });
  await send('setSlotChainMode', { slot, mode: 'repeat' });
  for (let step = 0; step < 16; step++) await send('createStep', { slot, pad, step, span: 1, velocity: 1 });
  app._midiRigPatch({ midiOutputId: 'midi:Synth' });
  app._midiRigPatch({
    midiSyncDevice: { stableId: 'midi:Synth', sendClock: true, sendTransport: true, delayMs: 0 },
  });
});
await page.waitForFunction(() => desk.open().length > 0);
// The clock by which all is timed has to have found itself.
await page.waitForTimeout(10_000);
await page.evaluate((busy) => {
  desk.sent.length = 0;
  setInterval(() => {
    for (const end = performance.now() + Math.random() * busy; performance.now() < end; );
  }, busy);
}, BUSY);
const figures = (off) => {
  const sorted = off.toSorted((a, b) => a - b);
  const at = (share) => sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))].toFixed(3);
  const over = off.filter((ms) => ms > 1).length;
  return `worst ${at(1)} ms, 99th ${at(0.99)} ms, middle ${at(0.5)} ms, ${over} over 1 ms`;
};

/** Behind a master: its Start comes two seconds after its clock, and the pulse that follows is the first beat. */
async function behind(...clock) {
  const [bpm, packet] = clock;
  const every = 2500 / bpm;
  const first = await page.evaluate(async (pace) => {
    const { inputs } = await navigator.requestMIDIAccess();
    const keys = [...inputs.values()].find(({ name }) => name === 'Keys');
    const hear = keys.onmidimessage;
    const pulses = [];
    keys.onmidimessage = (event) => {
      if (event.data[0] === 0xf8) pulses.push(event.timeStamp);
      hear(event);
    };
    globalThis.stopClock = desk.clock('Keys', ...pace);
    await new Promise((done) => setTimeout(done, 2000));
    desk.sent.length = 0;
    pulses.length = 0;
    desk.play('Keys', [0xfa]);
    await new Promise((done) => setTimeout(done, 500));
    return pulses[0];
  }, clock);
  await page.waitForTimeout(minutes * 60_000);
  const notes = await page.evaluate(() => {
    stopClock();
    desk.play('Keys', [0xfc]);
    return desk.sent.flatMap(({ bytes, due }) => (bytes[0] >> 4 === 9 ? [due] : []));
  });
  const late = notes.map((due, n) => due - first - 6 * n * every);
  const how = packet ? `${bpm}, in packets of ${packet} ms` : bpm;
  console.log(`behind a master at ${how}: the first note ${late[0].toFixed(1)} ms late; all others`);
  console.log(`  ${figures(late.slice(1))}, earliest ${Math.min(...late.slice(1)).toFixed(3)} ms`);
  await page.waitForTimeout(1000);
}

if (follows) {
  await page.evaluate(() =>
    app._midiRigPatch({ midiClockInId: 'midi:Keys', midiReceiveClock: true, midiReceiveStartStop: true }),
  );
  await page.waitForFunction(() => desk.open().includes('Keys input'));
  for (const bpm of [100, 120, 140]) await behind(bpm);
  await behind(133, 21);
  await browser.close();
  server.close();
  process.exit();
}

await page.tap('#play-btn');
await page.waitForTimeout(minutes * 60_000);
const sent = await page.evaluate(() => desk.sent);
const breaks = await page.evaluate(() => new Promise((done) => AudioEnginePlugin.getStats((s) => done(s?.xrunCount))));
await browser.close();
server.close();

for (const [name, status, every] of [
  ['notes', 0x90, SIXTEENTH],
  ['clock', 0xf8, SIXTEENTH / 6],
]) {
  // What a Play sends at once cannot be early.
  const mine = sent.filter(({ bytes }) => (bytes[0] & (status < 0xf0 ? 0xf0 : 0xff)) === status).slice(24);
  const late = mine.filter(({ due, at }) => due <= at).length;
  // Where the sound breaks off, the music itself comes later from then on: that is one step, not a shift of all that follow.
  const steps = mine.slice(1).map((one, n) => ({
    off: Math.abs(one.due - mine[n].due - every),
    inTime: one.due > one.at && mine[n].due > mine[n].at,
  }));
  console.log(`${name}: ${mine.length}, ${late} of them handed over too late; from each to the next`);
  console.log(`  all: ${figures(steps.map(({ off }) => off))}`);
  console.log(`  in time: ${figures(steps.flatMap(({ off, inTime }) => (inTime ? off : [])))}`);
}
console.log(`sound broke off ${breaks} times`);
