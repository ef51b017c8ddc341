// The file browser over a folder of thousands, and a voice from its tap until the track has its sound.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';

declare const app: PelmatraApp;

const FILES = 5000;

/**
 * Writes `count` small files in batches of 100 at once, each batch awaited before the next starts.
 * With `at` 300 and `more` 5 the name is "Take 305.pelmatra-project". The count has to be a
 * multiple of 100, since a batch is never cut short.
 */
async function fill(page: Page): Promise<void> {
  await page.evaluate(async (count) => {
    const files = globalThis.FileStorePlugin!;
    const bytes = new Uint8Array(100);
    for (let at = 0; at < count; at += 100) {
      const names = Array.from({ length: 100 }, (_, more) => `Take ${at + more}.pelmatra-project`);
      await Promise.all(names.map((name) => files.treeWriteBytes('browser', '', name, bytes, '')));
    }
  }, FILES);
}

/** Opened, flung through from end to end, closed. */
async function listing(page: Page) {
  return page.evaluate(async () => {
    const frame = () => new Promise<number>((done) => requestAnimationFrame(done));
    // Looks once per frame, so the times it gives are as coarse as a frame. It has no time limit:
    // a selector that never matches keeps it waiting.
    const until = async (selector: string) => {
      while (!document.querySelector(selector)) await frame();
      return performance.now();
    };
    await frame();
    const start = performance.now();
    // Not awaited here, because the promise is needed again only after the browser has been closed
    // below.
    const answer = app._fsLoad('project', 'Load Project');
    const stands = (await until('.fb-panel')) - start;
    const listed = (await until('.fb-row')) - start;
    const list = document.querySelector('.fb-list')!;
    // What a frame of a fling costs the page: the rows that come, and their layout.
    const times: number[] = [];
    for (let at = 0; at < 200; at++) {
      const before = performance.now();
      list.scrollTop += 200;
      list.dispatchEvent(new Event('scroll'));
      // Reading a rectangle makes the browser lay the list out at once, which puts the layout
      // inside the measured time.
      list.lastElementChild?.getBoundingClientRect();
      times.push(performance.now() - before);
    }
    const cancel = document.querySelector<HTMLElement>('.fb-foot button');
    cancel?.click();
    await answer;
    // Of 200 sorted times, index 100 is the median.
    return { stands, listed, flung: times.sort((a, b) => a - b)[100] };
  });
}

/** From the tap on a packaged voice until the engine has it on the track. */
async function picking(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const load = app.engine.previewVoice;
    let landed = () => {};
    // Calls the method taken before the replacement, with the engine as `this`, and then whatever
    // `landed` holds at that moment. Through `finally` a rejected load ends the wait of a tap as
    // well.
    const heard = (...given: Parameters<typeof load>) => load.apply(app.engine, given).finally(() => landed());
    Object.defineProperty(app.engine, 'previewVoice', { value: heard });
    app.fileFolders = { voice: { location: 'builtin', folder: 'Voices/Basses' } };
    const track = app._trackIdAt(0)!;
    // Left pending while the rows are tapped, and awaited once the button in the foot has been
    // clicked.
    const over = app._padImport(track);
    let row: HTMLElement | null = null;
    while (!row) {
      await new Promise(requestAnimationFrame);
      row = document.querySelector('.fb-row');
    }
    const times: number[] = [];
    for (let tap = 0; tap < 21; tap++) {
      // Past the time in which a second tap would load.
      await new Promise((next) => setTimeout(next, 500));
      const start = performance.now();
      // `landed` is exchanged before the click, so even a load that ends quickly finds the
      // resolver of its own tap.
      const done = new Promise<void>((resolve) => {
        landed = resolve;
      });
      row.click();
      await done;
      times.push(performance.now() - start);
    }
    document.querySelector<HTMLElement>('.fb-foot button')?.click();
    await over;
    return times.sort((a, b) => a - b)[10];
  });
}

export async function benchFiles(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  // The voice is measured before the storage is filled with the files for the listing.
  const voice = await picking(page);
  await fill(page);
  const { stands, listed, flung } = await listing(page);
  const ms = (value: number) => `${value.toFixed(1)} ms`;
  return [
    { name: 'a voice tapped until its track has the sound, median', value: ms(voice), aim: 'under 50 ms' },
    { name: `the browser opened on ${FILES} files until it stands`, value: ms(stands), aim: 'a frame' },
    { name: 'until its rows stand', value: ms(listed), aim: 'under 100 ms' },
    { name: 'a frame of a fling through them', value: ms(flung), aim: 'under 4 ms' },
  ];
}
