// The demo as a song of a minute: how much faster than it sounds it becomes a file, alone and as stems; and what an hour
// of music takes in memory.

import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';

declare const app: PelmatraApp;

/**
 * `seconds` is the time the export took, `music` the length of the last file written, and `files`
 * how many there were. For stems, `music` thus speaks of one stem, not of their sum.
 */
interface Done {
  readonly seconds: number;
  readonly music: number;
  readonly files: number;
}

/** Every pattern in turn until the song is so long, with the kit's tracks or the first of them alone. */
async function arrange(page: Page, seconds: number, alone: boolean): Promise<void> {
  await page.evaluate(
    async ([length, single]) => {
      const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
      for (const { id } of app.songArrangement) await send({ op: 'removeSongEntry', row: id });
      const { slots } = app._snapMeta();
      const patterns = single ? slots.slice(0, 1) : slots;
      for (const { id, patternBeats, bpm } of patterns) {
        await send({ op: 'insertSongEntry', before: null });
        // The new entry's id is read from the app's own list, which has to catch up with the
        // engine first.
        await app._refreshed();
        const { id: row } = app.songArrangement.at(-1)!;
        // Each pattern gets an equal share of the length, rounded up to whole repeats. For 60 s
        // over four patterns of 16 beats at 120 bpm, that is 15 × (120 / 60 / 16) = 1.875, so 2
        // repeats, or 16 s.
        const repeats = Math.ceil((length / patterns.length) * (bpm / 60 / patternBeats));
        await send({ op: 'setSongEntryPattern', row, pattern: id });
        await send({ op: 'setSongEntryField', row, field: 'repeats', value: repeats });
      }
      // This takes tracks out of the project itself, so an arrangement with `alone` has to come
      // after whatever needs the full kit.
      for (const { id } of single ? (app.kits[0].pads ?? []).slice(1) : []) await send({ op: 'removeTrack', pad: id });
      await app._refreshed();
    },
    [seconds, alone] as const,
  );
}

function exported(page: Page, stems: boolean): Promise<Done> {
  return page.evaluate(async (apart) => {
    const engine = globalThis.AudioEnginePlugin!;
    const root = (await app._fileStore.defaultRoot(true))!;
    // The whole song is a plan with a single `null` in it, so both kinds of export go through the
    // same loop.
    const plan = apart ? await engine.stemPlan(0) : [null];
    const start = performance.now();
    let music = 0;
    for (const stem of plan) {
      const name = `${stem?.label ?? 'song'}.wav`;
      const staged = (await app._createExportFd(root, 'bench', name, 'audio/wav'))!;
      const arm = () => (stem ? app._armStem(stem, 48000, true) : app._armExport(48000, { kind: 'song' }));
      const how = { sampleRate: 48000, bd: 16, addTail: true, setMsg: () => {}, isCancelled: () => false } as const;
      const result = await app._renderExportFile(root, 'bench', name, { ...staged, ...how, arm });
      // Thrown, so that a render that stopped early is not taken for a fast one.
      if (result.failure) throw new Error(result.failure);
      const listed = await app._fileStore.list(root, 'bench');
      const size = listed.ok ? (listed.entries.find((entry) => entry.name === name)?.size ?? 0) : 0;
      // Four bytes are one frame of 16-bit stereo, and 48000 frames are one second: 11,520,000
      // bytes make 60 s. The file's header is counted too, but is too small to matter.
      music = size / 4 / 48000;
    }
    const seconds = (performance.now() - start) / 1000;
    if (apart) await engine.stemsRelease();
    return { seconds, music, files: plan.length };
  }, stems);
}

/** Megabytes of all pages and their workers, where the system tells. */
async function memoryOf(page: Page): Promise<number> {
  const session = await page.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  await session.detach();
  const used = processInfo
    .filter(({ type }) => type === 'renderer')
    .map(({ id }) => {
      // Linux gives the resident memory in kB, hence the division for megabytes. Where there is no
      // `/proc`, the read throws, and `benchExports` deals with that.
      const told = /VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${id}/status`, 'utf8'));
      return Number(told?.[1] ?? 0) / 1024;
    });
  return used.reduce((sum, one) => sum + one, 0);
}

export async function benchExports(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  const times = ({ music, seconds }: Done) => `${(music / seconds).toFixed(1)} x real time`;
  await arrange(page, 60, false);
  const mix = await exported(page, false);
  const stems = await exported(page, true);

  await arrange(page, 3600, true);
  let hour: Done | null = null;
  // Not awaited here: the export has to run while the loop below samples memory. `hour` is what
  // tells the loop to stop.
  const long = exported(page, false).then((done) => {
    hour = done;
  });
  const used: number[] = [];
  try {
    while (!hour) {
      used.push(await memoryOf(page));
      // Waits half a second between samples, but ends at once when the export is done.
      await Promise.race([long, new Promise((next) => setTimeout(next, 500))]);
    }
  } catch {
    // Two failures lead here. If memory could not be read, this waits for the export to finish and
    // keeps the samples so far; if the export itself failed, awaiting it throws the error again
    // for the caller.
    await long;
  }
  // Ten samples at half a second each are roughly the first 5 s. With no samples this is
  // -Infinity, which is why the row checks `used.length` before using it.
  const early = Math.max(...used.slice(0, 10));
  return [
    { name: 'the demo as one file, its tail included', value: times(mix), aim: '12 x and more' },
    {
      name: `its ${stems.files} stems against the one file`,
      value: `${(stems.seconds / mix.seconds).toFixed(1)} x its time`,
      aim: 'under 2 x',
    },
    {
      name: 'an hour of one track: most memory in use, over that of the first 5 s',
      value: used.length ? `${(Math.max(...used) - early).toFixed(0)} MB over ${early.toFixed(0)}` : 'not told',
      aim: 'flat',
    },
  ];
}
