// How close the instrument is to the finger: the bridge, the start of the page, and a key until its sound is computed.

import type { Browser, Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';
import { passQuickStart } from '../../tests/quick_start';

declare const app: PelmatraApp;
declare const arrivals: number[];

interface Row {
  readonly name: string;
  readonly value: string;
  readonly aim: string;
}

const ms = (value: number, places = 2): string => `${value.toFixed(places)} ms`;
/**
 * Sorts the given array in place and returns that same array.
 */
const inOrder = (times: number[]): number[] => times.sort((one, other) => one - other);

/** A page on a fresh profile: it opens with the demo. */
export async function openDemo(browser: Browser, url: string): Promise<Page> {
  const context = await browser.newContext({ viewport: { width: 915, height: 412 }, hasTouch: true });
  const page = await context.newPage();
  // Has to be registered before the page is opened. An init script runs again on every navigation,
  // so the listener is also there after the reloads in `start`.
  await page.addInitScript(listenBesideTheAudioThread);
  await passQuickStart(page);
  await page.goto(url);
  await page.waitForSelector('.seq-step');
  return page;
}

/**
 * Puts a small listener in front of the audio thread's own, which notes when each press arrives there. That thread's only
 * clock counts whole milliseconds, so the page reads the same one.
 */
function listenBesideTheAudioThread(): void {
  // Never called here. Its source text becomes a module for the audio thread, so it may use
  // nothing from the code around it.
  const inside = () => {
    const scope = globalThis as unknown as {
      AudioWorkletProcessor: new () => { port: MessagePort };
      registerProcessor(name: string, processor: unknown): void;
    };
    let page: MessagePort | undefined;
    scope.registerProcessor(
      'press',
      class extends scope.AudioWorkletProcessor {
        constructor() {
          super();
          page = this.port;
        }
        process() {
          // Returning true keeps the processor alive although it has no input and makes no sound.
          return true;
        }
      },
    );
    const { set, get } = Object.getOwnPropertyDescriptor(MessagePort.prototype, 'onmessage') as PropertyDescriptor;
    // Replaces the setter on the prototype, so that any port given a listener afterwards in this
    // scope is covered. The original setter, kept above, still does the real work.
    Object.defineProperty(MessagePort.prototype, 'onmessage', {
      get,
      set(listener: (event: MessageEvent) => void) {
        set?.call(this, (event: MessageEvent) => {
          // The time is taken before the engine's own listener runs, so the handling of the press
          // is not part of it. Other messages pass through unmarked.
          if (event.data?.command?.[0] === 'trigger') page?.postMessage(Date.now());
          listener.call(this, event);
        });
      },
    });
  };
  const url = URL.createObjectURL(new Blob([`(${inside})()`], { type: 'text/javascript' }));
  const heard: number[] = [];
  // The page's `arrivals` and `heard` are one array. It has to be emptied in place, because a new
  // array put there would no longer receive anything.
  Object.assign(globalThis, { arrivals: heard });
  const { addModule } = AudioWorklet.prototype;
  AudioWorklet.prototype.addModule = async function first(module) {
    // This module must be loaded first: a port whose listener is set before the setter is replaced
    // would go unnoticed.
    await addModule.call(this, url);
    return addModule.call(this, module);
  };
  const Node = AudioWorkletNode;
  globalThis.AudioWorkletNode = class extends Node {
    constructor(...args: ConstructorParameters<typeof Node>) {
      super(...args);
      // Every node the page makes gets a companion in the same context that carries the arrival
      // times back. It is built from the original class, as the replaced one would call itself
      // without end.
      new Node(args[0], 'press').port.onmessage = ({ data }) => heard.push(data);
    }
  };
}

/** A call there and back, on an idle page. */
async function bridge(page: Page): Promise<Row[]> {
  const times = await page.evaluate(async () => {
    const call = () => new Promise((done) => AudioEnginePlugin!.masterPeak(done));
    const times: number[] = [];
    for (let at = 0; at < 120; at++) {
      await new Promise((next) => setTimeout(next, 5));
      const start = performance.now();
      await call();
      // The first 20 calls are warm-up and are left out. Of the 100 kept, sorted index 50 is the
      // median and index 98 the 99th.
      if (at >= 20) times.push(performance.now() - start);
    }
    return times;
  });
  const sorted = inOrder(times);
  return [
    { name: 'a call to the engine and back, median', value: ms(sorted[50]), aim: 'under 0.5 ms' },
    { name: 'the 99th of 100', value: ms(sorted[98]), aim: '' },
  ];
}

/** From the address until the demo stands there and its audio thread takes orders, at a quarter of the speed. */
async function start(page: Page): Promise<Row> {
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 4 });
  const times: number[] = [];
  for (let run = 0; run < 5; run++) {
    // Returns as soon as the navigation is committed, so the looking begins while the page is
    // still loading. `performance.now()` counts from the start of that navigation, which is why no
    // start time is taken.
    await page.reload({ waitUntil: 'commit' });
    times.push(
      await page.evaluate(
        () =>
          new Promise<number>((done) => {
            const look = () => {
              // Before the page's script has run, `app` does not exist at all, and reading it
              // would throw. The check for its name has to come first.
              const stands = document.querySelector('.seq-step') && 'app' in globalThis && app.engine.ready;
              if (!stands) return requestAnimationFrame(look);
              // Asks for the playhead until its last number has caught up with the fence. With a
              // fence of 3 and a last number of 2, or with no frame at all, it asks again after 5
              // ms.
              const reached = (fence: number): void =>
                app.engine.transportPlayhead((frame) => {
                  // The fence ends every frame.
                  if (frame && frame[frame.length - 1] >= fence) done(performance.now());
                  else setTimeout(() => reached(fence), 5);
                });
              void app.engine.transportFence().then(reached);
            };
            look();
          }),
      ),
    );
  }
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  await session.detach();
  return {
    name: 'page load until the demo can be played, slowed 4 times',
    value: ms(inOrder(times)[2], 0),
    aim: 'under 2000 ms',
  };
}

/** From the moment the page hears of the finger. */
async function press(page: Page): Promise<Row[]> {
  await page.waitForSelector('.kb-row');
  const box = await page.locator('.kb-row').boundingBox();
  if (!box) throw new Error('no keys');
  await page.evaluate(() => {
    // Listens on the window in the capture phase, so the time is noted before handlers further
    // down the page begin their work.
    addEventListener('pointerdown', () => Object.assign(globalThis, { pressedAt: Date.now() }), true);
  });
  const session = await page.context().newCDPSession(page);
  const times: number[] = [];
  for (let at = 0; at < 60; at++) {
    // Moves the touch about between 0.3 and 0.7 of the width, so that it does not stay on one
    // spot: 0.3 at first, then 0.448.
    const point = { x: box.x + box.width * (0.3 + 0.4 * ((at * 0.37) % 1)), y: box.y + box.height * 0.8 };
    // Emptied before each touch, so that the wait below cannot be ended by an earlier press.
    await page.evaluate(() => arrivals.splice(0));
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [point] });
    await page.waitForFunction(() => arrivals.length > 0);
    // The first ten presses are warm-up, which leaves 50 times: index 25 is the median and index
    // 49 the slowest.
    if (at >= 10) {
      times.push(await page.evaluate(() => arrivals[0] - (globalThis as unknown as { pressedAt: number }).pressedAt));
    }
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    await page.waitForTimeout(30);
  }
  const sorted = inOrder(times);
  return [
    { name: 'a key pressed until the audio thread has it, median', value: ms(sorted[25], 0), aim: 'under 3 ms' },
    { name: 'the slowest of 50', value: ms(sorted[49], 0), aim: '' },
  ];
}

export async function benchPage(page: Page): Promise<Row[]> {
  // The three run in this order, one at a time. The reloads in `start` drop whatever was added to
  // the page, so `press` installs its listener after them.
  return [...(await bridge(page)), await start(page), ...(await press(page))];
}
