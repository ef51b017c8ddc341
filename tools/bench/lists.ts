// What a long list of patterns costs to open and to reorder.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';

declare const app: PelmatraApp;

const PATTERNS = 200;

/** Needs the page's project to itself. */
export async function benchLists(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  const { opened, moved } = await page.evaluate(async (count) => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    // Starts at the number of patterns already there, so a project with 3 gets "Part 3" to "Part
    // 199" and ends at 200.
    for (let at = app._snapMeta().slots.length; at < count; at++)
      await send({ op: 'addSongPattern', name: `Part ${at}` });
    await app._refreshed();
    const pause = () => new Promise((next) => setTimeout(next, 50));
    await pause();
    const times = { opened: [] as number[], moved: [] as number[] };
    const clocked = (name: keyof typeof times, run: () => void) => {
      const start = performance.now();
      run();
      // Asking for a row's rectangle forces the pending layout, so it is timed together with the
      // change that caused it.
      document.querySelector('.manage-row')?.getBoundingClientRect();
      times[name].push(performance.now() - start);
    };
    for (let run = 0; run < 21; run++) {
      await pause();
      // Opened 21 times with no closing in between. The list from the last run stays and is the
      // one dragged in below.
      clocked('opened', () => app._openPatternList());
    }

    const grip = document.querySelector<HTMLElement>('.manage-row:nth-child(2) .manage-handle')!;
    const { left, top, height } = grip.getBoundingClientRect();
    // Every event is sent to the grip itself, wherever its coordinates lie, as a captured pointer
    // would do.
    const finger = (type: string, y: number) =>
      grip.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 77, clientX: left + 5, clientY: y }));
    finger('pointerdown', top + 5);
    // The finger rests for 450 ms before its first move, which makes this a hold and not a swipe.
    await new Promise((armed) => setTimeout(armed, 450));
    // Each move goes one grip height further down, measured from where the grip first stood. With
    // a height of 40, the first lands 70 below the top, the second 110.
    for (let row = 1; row < 9; row++) clocked('moved', () => finger('pointermove', top + row * height + height * 0.75));
    finger('pointercancel', top);
    // Sorts in place and takes the entry at half the length: index 10 of the 21 openings, index 4
    // of the 8 moves.
    const median = (values: number[]) => values.sort((one, other) => one - other)[values.length >> 1];
    return { opened: median(times.opened), moved: median(times.moved) };
  }, PATTERNS);
  return [
    { name: `a list of ${PATTERNS} patterns opened`, value: `${opened.toFixed(1)} ms`, aim: 'under 30 ms' },
    { name: 'a row dragged past its neighbour in it', value: `${moved.toFixed(1)} ms`, aim: 'under 4 ms' },
  ];
}
