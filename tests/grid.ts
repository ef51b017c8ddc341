/** The step grid under test: a small pattern of its own, and fingers that count in columns. */
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import type { PelmatraApp } from '../app/shell/app';
import { begun, type OpenOptions, openApp } from './app';
import { type Fingers, touch } from './touch';

declare const app: PelmatraApp;

export type Entry = readonly [head: number, span: number];

/** Lets the engine's answers come late: by `engineLag` milliseconds, in their order. */
function delayable() {
  const { get, set } = Object.getOwnPropertyDescriptor(Worker.prototype, 'onmessage') as PropertyDescriptor;
  Object.defineProperty(Worker.prototype, 'onmessage', {
    get,
    set(this: Worker, heard: (event: MessageEvent) => void) {
      set?.call(this, (event: MessageEvent) => {
        const lag = (globalThis as { engineLag?: number }).engineLag;
        if (lag) setTimeout(() => heard(event), lag);
        else heard(event);
      });
    },
  });
}

/** The app with two empty tracks in front, `length` steps long, and entries on the first. */
export async function openGrid(size: OpenOptions['size'], length: number, ...entries: Entry[]) {
  const { page, context, errors } = await openApp({ size, before: delayable });
  onTestFinished(() => context.close());
  await begun(page);
  await page.evaluate(
    async ([steps, made]) => {
      const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
      const slot = app._viewPattern;
      while (app._trackCount > 0) {
        await send({ op: 'removeTrack', pad: app._trackIdAt(0) });
        await app._refreshed();
      }
      for (const name of ['One', 'Two']) {
        const kitId = app._curKitId();
        await send({ op: 'addTrack', kitId, name, voiceType: 'poly', kind: 'voice', defaultNote: 'c4' });
      }
      await app._refreshed();
      for (const place of [0, 1]) await send({ op: 'setTrackSteps', slot, pad: app._trackIdAt(place), steps });
      for (const [step, span] of made) {
        await send({ op: 'createStep', slot, pad: app._trackIdAt(0), step, span, velocity: 0.8 });
      }
      await app._refreshed();
    },
    [length, entries] as const,
  );
  await drawn(page);

  const fingers = await touch(page);
  /** The middle of a column on screen, counted from 0; it may lie outside the row. */
  const at = (column: number, pad = 0) =>
    page.evaluate(
      ([place, track]) => {
        const { left, top, width, height } = app._stepRowWrap(track)!.getBoundingClientRect();
        const along = (place + 0.5) / app._pageSize;
        return app._trackerLayout
          ? { x: left + width / 2, y: top + height * along }
          : { x: left + width * along, y: top + height / 2 };
      },
      [column, pad] as const,
    );
  const press = async (column: number, pad = 0, finger = 1) => {
    const { x, y } = await at(column, pad);
    await fingers.down(finger, x, y);
  };
  const slide = async (column: number, pad = 0, finger = 1) => {
    const { x, y } = await at(column, pad);
    await fingers.move(finger, x, y, 8);
  };
  return {
    page,
    errors,
    fingers,
    at,
    press,
    slide,
    tap: async (column: number, pad = 0, times = 1) => tapAt(fingers, await at(column, pad), times),
    async drag(from: number, to: number, pad = 0) {
      await press(from, pad);
      await slide(to, pad);
      await fingers.up(1);
    },
    async hold(column: number, pad = 0) {
      await press(column, pad);
      await page.waitForTimeout(480);
      await fingers.up(1);
    },
    /** The entries of a track as the store has them, and as they are drawn by then. */
    entries: async (pad = 0) => {
      await drawn(page);
      return page.evaluate((track) => {
        const { pattern } = app._curSlot.tracks[track];
        return pattern.steps.flatMap(({ active, span }, head): Entry[] => (active ? [[head, span]] : []));
      }, pad);
    },
    /** From now on the engine answers this much later. */
    late: (ms: number) => page.evaluate((lag) => void Object.assign(globalThis, { engineLag: lag }), ms),
    selected: () => page.evaluate(() => [app.selectedPad, app.selectedStep]),
    /** Steps whose cells wear a class, by track. */
    marked: (name: string) =>
      page.$$eval(`.seq-step.${name}`, (cells) =>
        cells.map((cell) => (cell as HTMLElement).dataset).map(({ pad, step }) => `${pad}:${step}`),
      ),
  };
}

/** Sent in one go, so that a busy machine makes no long press of a tap, nor two taps of a double one. */
export async function tapAt(fingers: Fingers, { x, y }: { x: number; y: number }, times = 1): Promise<void> {
  await Promise.all(Array.from({ length: times }, () => [fingers.down(1, x, y), fingers.up(1)]).flat());
}

/** To the page all presses come at the same moment from now on, however busy the machine is. */
export const atOnce = (page: Page) =>
  page.evaluate(() => void Object.defineProperty(Event.prototype, 'timeStamp', { value: performance.now() }));

/** After the store's answer to all that was sent has been painted. */
export const drawn = (page: Page) =>
  page.evaluate(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    await frame();
    await app._refreshed();
    await frame();
    await app._refreshed();
    await frame();
  });
