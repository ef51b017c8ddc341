// What an edit costs in a small and in a very large project, and how long the large one takes to open and to save.

import { ProjectStore } from '../../host/engine/store/store';

/**
 * Also the divisor of the knob's values in `edits`, which therefore run from 0 to just below 1
 * without repeating.
 */
const RUNS = 300;

interface Size {
  readonly patterns: number;
  readonly kits: number;
  readonly tracks: number;
  readonly cells: number;
}
const SMALL: Size = { patterns: 2, kits: 1, tracks: 10, cells: 16 };
/**
 * Tracks are counted for each kit, and a pattern uses one kit. With a note in every fourth of 128
 * cells, 64 patterns of 64 tracks hold 131,072 notes.
 */
const LARGE: Size = { patterns: 64, kits: 4, tracks: 64, cells: 128 };

const upTo = <T>(count: number, make: (at: number) => T): T[] => Array.from({ length: count }, (_, at) => make(at));

/** A project whose every fourth cell holds a note; the tracks' sounds are whole, as new tracks store them. */
function filled({ patterns, kits, tracks, cells }: Size): ProjectStore {
  const store = new ProjectStore();
  const edit = (fields: object) => store.applyEdit(JSON.stringify(fields));
  store.loadProject('null');
  const [{ id: slot }] = store.project.patterns;
  for (let kit = 1; kit <= kits; kit++) {
    // The empty project already brings the first kit, so only the others are added. The lookup
    // below relies on a new kit going to the end of `kitIndex`.
    if (kit > 1) edit({ op: 'addKit', slot, name: `Kit ${kit}`, pads: [] });
    const kitId = store.project.kitIndex[kit - 1].id;
    const track = { op: 'addTrack', kitId, name: 'Track', kind: 'voice', voiceType: 'poly', defaultNote: 'c4' };
    for (let at = 0; at < tracks; at++) edit(track);
  }
  // The tracks came in by edits, but the music is written straight into the saved document, which
  // spares an edit for each note.
  const document = JSON.parse(store.saveProject());
  const step = (at: number) =>
    at % 4 ? null : { active: true, notes: [{ velocity: 0.8, position: 0, length: 1, noteNum: 60 }] };
  // Four cells make a beat: 16 cells are 4 beats, 128 are 32. All tracks share this one object
  // until the text is parsed again, which gives each its own.
  const music = { pattern: { steps: upTo(cells, step) }, steps: cells, beats: cells / 4 };
  document.songPatterns = upTo(patterns, (at) => {
    const kit = document.kits[at % kits];
    return { kitId: kit.id, tracks: Object.fromEntries(kit.pads.map(({ id }: { id: string }) => [id, music])) };
  });
  store.loadProject(JSON.stringify(document));
  return store;
}

export const largeProject = (): ProjectStore => filled(LARGE);

/**
 * Answers the median, so that a few runs held up by garbage collection don't sway it. An even
 * count takes the upper middle: index 150 of 300. `runs` must be at least 1.
 */
function milliseconds(run: (at: number) => void, runs = RUNS): number {
  const times = upTo(runs, (at) => {
    const start = performance.now();
    run(at);
    return performance.now() - start;
  });
  return times.sort((one, other) => one - other)[runs >> 1];
}

/**
 * The measurements run in the order they are written, on one store. `undo` thus has the edits of
 * the two before it to take back.
 */
function edits(size: Size) {
  const store = filled(size);
  const { project } = store;
  const [{ id: slot, kitId }] = project.patterns;
  const pad = project.kits[kitId].order[3];
  const edit = (fields: object) => {
    // A refused edit does little work and would look fast.
    if (!store.applyEdit(JSON.stringify(fields))) throw new Error('refused');
  };
  const knob = (at: number) => edit({ op: 'setKitParam', pad, name: 'gain', value: at / RUNS });
  // Taken before any measured edit, so the first answer in `knobRoad` covers all of them. Later
  // ones cover a single turn, and the median hides the first.
  let since = store.generation;
  return {
    store,
    createStep: milliseconds(
      (at) => {
        store.checkpoint();
        // Filled cells are multiples of 4, so this one starts empty: with 16 cells, run 3 takes
        // cell 13 and run 4 goes round to cell 1. There are no more runs than tracks, so no track
        // is used twice.
        const step = (at * 4 + 1) % size.cells;
        edit({
          op: 'createStep',
          slot,
          pad: project.kits[kitId].order[at % size.tracks],
          step,
          span: 1,
          velocity: 0.8,
        });
      },
      Math.min(RUNS, size.tracks),
    ),
    setKitParam: milliseconds(knob),
    undo: milliseconds((at) => (at % 2 ? store.redo() : store.undo())),
    /** From the edit to what the page has parsed: the whole kit comes along. */
    knobRoad: milliseconds((at) => {
      knob(at);
      const answer = JSON.parse(
        store.changedViews(String(since), `meta,kits,kits:${kitId},steps:${slot},song,history`),
      );
      // Makes sure that the time includes carrying and parsing the kit.
      if (!answer.views[`kits:${kitId}`]) throw new Error('the kit did not come');
      since = answer.gen;
    }),
  };
}

export async function benchStore(): Promise<{ name: string; value: string; aim: string }[]> {
  const small = edits(SMALL);
  const large = edits(LARGE);
  const text = large.store.saveProject();
  // Opens into a fresh store each time, while the next line loads over a project already there.
  // The table shows the slower of the two.
  const open = milliseconds(() => new ProjectStore().loadProject(text), 5);
  const first = milliseconds(() => large.store.loadProject(text), 1);
  // Runs once, straight after the load, because a second save would no longer be the first.
  // Counting the bytes needs the whole text, so joining it can't be put off until after the clock
  // stops.
  const save = milliseconds(() => Buffer.byteLength(large.store.saveProject()), 1);
  const again = milliseconds((at) => {
    // A different octave each run means that no save finds the project unchanged. The small cost
    // of the edit is in the time.
    large.store.applyEdit(JSON.stringify({ op: 'setOctave', octave: at % 8 }));
    Buffer.byteLength(large.store.saveProject());
  }, 5);
  const ms = (value: number) => `${value.toFixed(3)} ms`;
  const rows = (['createStep', 'setKitParam', 'undo'] as const).flatMap((name) => [
    { name: `${name}, small project`, value: ms(small[name]), aim: 'under 1 ms' },
    { name: `${name}, 64 patterns of 64 tracks`, value: ms(large[name]), aim: 'under 1 ms, at most twice the small' },
  ]);
  const megabytes = (text.length / 2 ** 20).toFixed(1);
  return [
    ...rows,
    { name: 'a knob, from edit to parsed view, large project', value: ms(large.knobRoad), aim: 'under 5 ms' },
    { name: `opening the large project (${megabytes} MB)`, value: ms(Math.max(open, first)), aim: '' },
    { name: 'saving it, first time', value: ms(save), aim: '' },
    { name: 'saving it after an edit', value: ms(again), aim: '' },
  ];
}
