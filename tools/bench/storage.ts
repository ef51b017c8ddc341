// How long a large project with a hundred megabytes of sounds takes to a file and back, and what memory that needs.

import { readFileSync } from 'node:fs';
import type { Browser, Page } from 'playwright-core';
import type { FileStorePlugin } from '../../app/engine/file_store_plugin';

/**
 * These names exist only inside the page: `benchStorage` sets `files` and `maker` on the page's
 * globalThis, `recording` adds `track`. Functions given to `page.evaluate` travel as text, so they
 * reach these globals but no variable of this module.
 */
declare const files: FileStorePlugin;
/** The track that the recording is picked onto. */
declare const track: string;
declare const maker: typeof import('./storage_maker');

/** Memory of the browser's page processes in MB, as the system counts it. Null where it doesn't tell. */
async function pageMemory(browser: Browser): Promise<number | null> {
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  await session.detach();
  try {
    // Linux gives VmRSS in kB, so 512000 kB over all renderers comes out as 500 MB. A status
    // without that line counts as 0, and memory shared between processes counts once for each of
    // them.
    const sizes = processInfo
      .filter(({ type }) => type === 'renderer')
      .map(({ id }) => Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'))?.[1] ?? 0));
    return sizes.reduce((sum, size) => sum + size, 0) / 1024;
  } catch {
    // Reached without /proc, and also when a process ends between the listing and the reading. One
    // failed reading drops the whole sample.
    return null;
  }
}

/** Runs `work` and answers its time, and by how much memory grew at its highest. */
async function measured(page: Page, work: () => Promise<unknown>) {
  const browser = page.context().browser() as Browser;
  const before = await pageMemory(browser);
  let peak = before;
  let running = true;
  // Starts at once and runs beside the work. Samples lie at least 50 ms apart, so a shorter peak
  // can go unseen.
  const watching = (async () => {
    while (running) {
      const now = await pageMemory(browser);
      // A sample that failed leaves the peak as it was.
      if (now !== null) peak = Math.max(peak ?? 0, now);
      await new Promise((next) => setTimeout(next, 50));
    }
  })();
  const start = performance.now();
  await work();
  const time = performance.now() - start;
  // The flag has to fall before the wait below, or the loop would never end. The time is already
  // taken, so the watcher's last pause isn't in it.
  running = false;
  await watching;
  // `peak` starts from `before` and can only rise, so the growth is never negative: 400 MB before
  // and 650 at the highest gives "250 MB more".
  const more = before === null || peak === null ? 'memory not known' : `${Math.round(peak - before)} MB more`;
  return `${(time / 1000).toFixed(1)} s, ${more}`;
}

/**
 * `makerText` must be a module bundled into one text: it is imported from a blob URL, where
 * relative imports can't be resolved.
 */
export async function benchStorage(
  page: Page,
  makerText: string,
): Promise<{ name: string; value: string; aim: string }[]> {
  await page.evaluate(async (text) => {
    const url = URL.createObjectURL(new Blob([text], { type: 'text/javascript' }));
    Object.assign(globalThis, { maker: await import(url), files: globalThis.FileStorePlugin });
  }, makerText);
  // Done ahead of all measuring, so making the file isn't part of any result.
  await page.evaluate(() => maker.placeLargeProject('Large'));

  const load = () =>
    page.evaluate(async () => {
      const opened = await files.treeOpenReadFd('browser', '', 'Large');
      if (!opened.ok) throw new Error(opened.message);
      const answer = await globalThis.AudioEnginePlugin?.fileImport('project', null, { fd: opened.fd }, false);
      // A load that lost a sound counts as failed, since it would have had less to do. A page
      // without the engine ends here too, because `answer` is then undefined.
      if (!answer?.ok || answer.lost?.length) throw new Error(JSON.stringify(answer));
    });
  const save = () =>
    page.evaluate(async () => {
      // Saving takes three steps, all within the measured time: create a file, write the project
      // to its `fd`, then commit it by the `staged` value from the first step.
      const opened = await files.treeCreateFd('browser', '', 'Saved', '');
      if (!opened.ok) throw new Error(opened.message);
      const saved = await globalThis.AudioEnginePlugin?.fileSave('project', '', opened.fd);
      const kept = await files.treeCommitFd('browser', '', 'Saved', opened.staged);
      if (!saved?.ok || !kept.ok) throw new Error(JSON.stringify([saved, kept]));
    });
  const pick = () =>
    page.evaluate(async () => {
      const opened = await files.treeOpenReadFd('browser', '', 'Long.wav');
      if (!opened.ok) throw new Error(opened.message);
      const engine = globalThis.AudioEnginePlugin;
      const answer = await engine?.importSample(opened.fd, 'Long.wav', track, 0);
      if (!answer?.ok) throw new Error(JSON.stringify(answer));
      // The import can answer while the sound is still loading, so the time runs on until no
      // sample has that state. The pause between questions can add up to about 50 ms.
      while ((await engine?.samplesStatus())?.some(({ state }) => state === 'loading')) {
        await new Promise((next) => setTimeout(next, 50));
      }
    });
  /** Mean time of a question, zoomed to so many frames of the recording and moving on. */
  const scrolled = async (zoom: number) => {
    // The window keeps its width and moves on by a fiftieth of it each time. With a zoom of 44100,
    // question 10 asks for 8820 to 52920. So no two questions are the same.
    const time = await page.evaluate(async (zoom) => {
      const start = performance.now();
      for (let i = 0; i < 60; i++) {
        const answer = await globalThis.AudioEnginePlugin?.samplePeaks(
          track,
          0,
          i * zoom * 0.02,
          zoom * (1 + i * 0.02),
          400,
        );
        // Without this, a missing engine or an empty answer would pass for a very fast one.
        if (!answer) throw new Error('The recording is not in memory.');
      }
      return (performance.now() - start) / 60;
    }, zoom);
    return `${time.toFixed(1)} ms`;
  };
  const recording = async () => {
    await page.evaluate(async () => {
      await maker.placeRecording('Long.wav');
      const project = await new Promise<string>((done) => globalThis.AudioEnginePlugin?.saveProject(done));
      const track = JSON.parse(project).kits[0].pads[0].id;
      // `pick` and `scrolled` read this global, so neither can run before `recording` has set it.
      Object.assign(globalThis, { track });
      const edit = { op: 'setKitParam', pad: track, name: 'osc1Type', value: 'pcm' };
      await new Promise((done) => globalThis.AudioEnginePlugin?.applyEdit(JSON.stringify(edit), done));
    });
    // The entries are awaited from top to bottom: the peaks can only be asked for once `pick` has
    // brought the recording in.
    return [
      { name: 'ten minutes of stereo from a file onto an oscillator', value: await measured(page, pick), aim: '' },
      { name: 'columns of its whole waveform', value: await scrolled(20_000_000), aim: 'under 16 ms' },
      { name: 'columns of a second of it, scrolled', value: await scrolled(44_100), aim: 'under 16 ms' },
    ];
  };
  // The order carries meaning here. The second load finds the sounds on the device only because
  // the first one ran.
  return [
    ...(await recording()),
    { name: 'loading the large project with 100 MB of new sounds', value: await measured(page, load), aim: '' },
    { name: 'loading it again, its sounds on the device', value: await measured(page, load), aim: '' },
    { name: 'saving it', value: await measured(page, save), aim: '' },
  ];
}
