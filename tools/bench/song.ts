// A long song opened, and a roll of Randomize from the tap until its cells or its sound are there.

import type { Page } from 'playwright-core';
import type { PelmatraApp } from '../../app/shell/app';

declare const app: PelmatraApp;

const ROWS = 500;
const ROLLS = 25;

async function songView(page: Page): Promise<number> {
  return page.evaluate(async (rows) => {
    const send = (edit: object) => new Promise((done) => app.engine.applyEdit(JSON.stringify(edit), done));
    // Entries are added to whatever the song already holds. The check for exactly 500 rows further
    // down therefore needs a song that had none.
    for (let at = 0; at < rows; at++) await send({ op: 'insertSongEntry', before: null });
    await app._refreshed();
    const times: number[] = [];
    for (let run = 0; run < 15; run++) {
      app._setActiveView('sequencer');
      // Set back to null before each run, so that every run begins from the same state and not
      // from what the last one left.
      app._songDrawn = null;
      // A timer set inside a frame callback runs after that callback has returned, giving the
      // frame a chance to be painted. The cost of showing the sequencer is thus kept out of the
      // time.
      await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
      const start = performance.now();
      app._setActiveView('song');
      // Forces the layout of the new view, so it counts as part of the opening.
      document.getElementById('song-view')?.getBoundingClientRect();
      times.push(performance.now() - start);
    }
    const drawn = document.querySelectorAll('.song-row[data-row]').length;
    // A view with fewer rows would be quicker and make the median meaningless, so the run fails
    // instead.
    if (drawn !== rows) throw new Error(`${drawn} rows of ${rows}`);
    app._setActiveView('sequencer');
    return times.sort((one, other) => one - other)[times.length >> 1];
  }, ROWS);
}

/** Until the store's answer has landed in the view. */
async function roll(page: Page, kind: 'steps' | 'new' | 'vary'): Promise<number> {
  return page.evaluate(
    async ([kind, rolls]) => {
      const track = app._trackIdAt(6)!;
      const times: number[] = [];
      // The seeds are always 1 to 25, so every kind of roll is asked with the same series and a
      // later run repeats it.
      for (let seed = 1; seed <= rolls; seed++) {
        const start = performance.now();
        const pattern = app._viewPattern!;
        const ask = { op: 'roll', track, kind, settings: {}, seed } as const;
        // Only a roll of steps names a pattern. The two kinds that concern the sound are asked
        // with the track alone.
        const answer = await app.engine.randomize(kind === 'steps' ? { ...ask, pattern } : ask);
        // A refused roll stops the whole measurement, so its short time never gets among the
        // others.
        if (!answer.ok) throw new Error(answer.message);
        await app._refreshed();
        times.push(performance.now() - start);
      }
      // Ends the preview once, after the last roll and outside the measured times, before the next
      // kind begins.
      await app.engine.endPreview(false);
      return times.sort((one, other) => one - other)[times.length >> 1];
    },
    [kind, ROLLS] as const,
  );
}

export async function benchSong(page: Page): Promise<{ name: string; value: string; aim: string }[]> {
  const row = (name: string, ms: number) => ({ name, value: `${ms.toFixed(1)} ms`, aim: '< 50 ms' });
  // The entries of the array are awaited in order, so the rolls are finished before the song gets
  // its 500 rows.
  return [
    row('steps rolled, there and back', await roll(page, 'steps')),
    row('a new sound', await roll(page, 'new')),
    row('a sound varied', await roll(page, 'vary')),
    row(`the song view with ${ROWS} rows`, await songView(page)),
  ];
}
