// Whether the page keeps drawing while a fader floods it.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { type FakeDesk, fakeMidi } from '../../tests/fake_midi';

declare const app: PelmatraApp;
declare const desk: FakeDesk;

const SECONDS = 10;

export async function benchMidi(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  // Runs inside the page and has to come before the first use of `desk` there.
  await page.evaluate(fakeMidi);
  await page.tap('.kb-white >> nth=1');
  await page.evaluate(async () => {
    const pad = app._trackIdAt(0)!;
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    await send({ op: 'setPadNoteChannel', pad, channel: 1 });
    // Controller 20 is tied to pan on the pad's own channel. The flood below sends just that
    // controller, so each message has something to move.
    await send({ op: 'setPadCcMapEntry', pad, key: 'pan', entry: { cc: 20, min: -1, max: 1 } });
    app._midiRigPatch({ midiInputId: 'midi:Keys' });
    app._padSidebarTabByTrack.set(pad, 'voice');
    app._selectPad(pad);
    app._openSidebar();
  });
  // Nothing is played until the page has opened an input, since the messages would otherwise have
  // no listener.
  await page.waitForFunction(() => desk.open().length > 0);
  await page.tap('#play-btn');
  await page.waitForTimeout(1000);
  const { frames, worst } = await page.evaluate(async (seconds) => {
    let due = performance.now();
    const end = due + seconds * 1000;
    const fader = setInterval(() => {
      // Sends one message for each millisecond passed, not for each timer call: a timer 6 ms late
      // sends about six at once. The value rises by one every 8 ms, so a sweep from 0 to 127 takes
      // 1024 ms.
      for (; due < performance.now(); due++) desk.play('Keys', [0xb0, 20, Math.round(due / 8) % 128]);
    });
    const gaps: number[] = [];
    // Collects the gaps between frame timestamps. 590 gaps in 10 seconds give 59.0 a second, and
    // the longest gap shows a stall that this average would hide.
    for (let last = await new Promise<number>(requestAnimationFrame); last < end; ) {
      const now = await new Promise<number>(requestAnimationFrame);
      gaps.push(now - last);
      last = now;
    }
    clearInterval(fader);
    return { frames: gaps.length / seconds, worst: Math.max(...gaps) };
  }, SECONDS);
  return [
    {
      name: 'frames a second under a fader at 1000 messages a second',
      value: `${frames.toFixed(1)}, longest ${worst.toFixed(0)} ms`,
      aim: '60',
    },
  ];
}
