/*
 * Guards the demo project that ships with the app, in its document and in its sound. The packaged
 * document is compared with one freshly built from the sheets, loaded and saved through the
 * project store, and counted out part by part. Then the built project is rendered, and its
 * loudness and peaks are held within limits. A last test checks the loudness meter itself against
 * a tone whose level is known, since the limits mean nothing if the meter is off. The lists
 * gathered at the top are shared by the tests and are not changed by them.
 */
import { describe, expect, it } from 'vitest';
import { PELMATRA_DEFAULT_PROJECT } from '../../app/lifecycle/default_project.gen';
import { ProjectStore } from '../../host/engine/store/store';
import { LOUDNESS_RATE } from '../../host/sound/loudness';
import type { Kit, Lane, PatternHead, Step } from '../../vocabulary';
import { demoStore } from './build';
import { packagedDocument } from './document';
import { listen } from './listen';
import { loudness } from './loudness';

/**
 * Describes just the fields that these tests read; the cast below goes through unknown, so the
 * compiler does not check them against the generated module.
 */
interface Track {
  readonly pattern: { readonly steps: readonly (Step | null)[] };
  readonly steps: number;
  readonly beats: number;
  readonly automation: readonly Lane[];
}
interface Document {
  readonly kits: readonly [Kit];
  readonly nextIds: Readonly<Record<string, number>>;
  readonly songPatterns: readonly (Omit<PatternHead, 'tracks'> & { readonly tracks: Record<string, Track> })[];
}

const demo = PELMATRA_DEFAULT_PROJECT as unknown as Document;
const [{ pads, fxParams }] = demo.kits;
const tracks = demo.songPatterns.flatMap((pattern) => Object.values(pattern.tracks));
/**
 * Empty steps are dropped, but each filled one keeps its index, which is needed to tell where in
 * the track it lies.
 */
const steps = tracks.flatMap(({ pattern }) => pattern.steps.flatMap((step, at) => (step ? [{ step, at }] : [])));
const notes = steps.flatMap(({ step }) => step.notes);
const sizes = (list: readonly { readonly length: number }[]) => list.map(({ length }) => length);
/**
 * Counts entries over several lists, a missing list as none: lists of two, nothing and one give 3.
 */
const total = (list: readonly (readonly unknown[] | undefined)[]) => list.flatMap((part) => part ?? []).length;

describe('the packaged demo', () => {
  // Fails when a sound or pattern was changed and the packaged file was not written again with
  // `node tools/demo.mjs`.
  it('is what the sounds and patterns beside this file make', () => {
    expect(demo).toEqual(packagedDocument(demoStore()));
  });

  // The first save may differ in text from the packaged document, so it is not compared with that.
  // What must hold is that a save, loaded and saved again, comes out letter for letter the same.
  it('opens without repairs, and again from its own save', () => {
    const store = new ProjectStore();
    expect(store.loadProject(JSON.stringify(demo))).toBe('{"ok":true}');
    const saved = store.saveProject();
    expect(new ProjectStore().loadProject(saved)).toBe('{"ok":true}');
    store.loadProject(saved);
    expect(store.saveProject()).toBe(saved);
  });

  it('sounds like the project it was made from: what is left out is filled in alike', () => {
    const store = new ProjectStore();
    store.loadProject(JSON.stringify(demo));
    const made = demoStore().project;
    expect(store.project.cells).toEqual(made.cells);
    for (const { order, pads } of Object.values(store.project.kits)) {
      // The comparison goes through the names in the loaded project, so a parameter that the built
      // one alone has would pass unnoticed. Track id and name stand in both arrays merely so that
      // a failure says which value is wrong.
      for (const id of order) {
        const { params } = made.kits.kit1.pads[id];
        for (const name in pads[id].params) expect([id, name, pads[id].params[name]]).toEqual([id, name, params[name]]);
      }
    }
  });

  it('has the shape that the app was measured with', () => {
    const params = pads.map((pad) => Object.keys(pad.params));
    // Narrows down to the parameters that all tracks have in common.
    const shared = params.reduce((one, other) => one.filter((name) => other.includes(name)));
    const kinds = Object.values(fxParams).map((value) => typeof value);
    const numbers = new Map<string, number[]>();
    // Splits each id into its letters and its number, pad9 into pad and 9. The numbers of a kind
    // must then run from 1 without a hole or a repeat, and nextIds must hold the one after: pad1
    // to pad3 would need 4. Sorting compares as numbers, since as text 10 comes before 9.
    for (const [, kind, number] of JSON.stringify(demo).matchAll(/"id":"(\D+)(\d+)"/g)) {
      numbers.set(
        kind,
        [...(numbers.get(kind) ?? []), Number(number)].sort((one, other) => one - other),
      );
    }
    // All counts sit in one object, so a failure shows every difference at once. They also check
    // each other: 33 and 34 filled steps make 67, as do 57 single notes and 10 chords of three, so
    // no step holds another number of notes. A deliberate change to the demo needs these numbers
    // changed too.
    expect({
      fields: Object.keys(demo).length,
      machines: ['drum', 'mono', 'poly'].map((type) => pads.filter((pad) => pad.params.padType === type).length),
      effects: ['number', 'string', 'boolean'].map((kind) => kinds.filter((other) => other === kind).length),
      params: [new Set(params.flat()).size, shared.length, Math.min(...sizes(params)), Math.max(...sizes(params))],
      midi: pads.map(({ midi }) => Object.keys(midi ?? {}).length),
      mods: [total(pads.map(({ envs }) => envs)), total(pads.map(({ lfos }) => lfos))],
      drawn: pads.flatMap(({ envs = [] }) => envs.flatMap(({ points }) => points?.length ?? [])),
      owners: (['nextModId', 'envs', 'lfos', 'modOrder', 'ccMap', 'ccControls'] as const).map(
        (field) => pads.filter((pad) => pad[field]).length,
      ),
      lists: new Set(tracks.map(({ pattern }) => pattern.steps.length)),
      filled: demo.songPatterns.map((pattern) =>
        total(Object.values(pattern.tracks).map((track) => track.pattern.steps.filter(Boolean))),
      ),
      onFirstPage: steps.every(({ at }) => at < 16),
      notes: [1, 3].map((count) => steps.filter(({ step }) => step.notes.length === count).length),
      retriggers: notes.filter(({ retrigger }) => retrigger).length,
      cells: (['condition', 'chance', 'span', 'voiceOverride'] as const).map(
        (field) => steps.filter(({ step }) => step[field]).length,
      ),
      overrides: steps.filter(({ step }) => step.voiceOverride?.enabled).length,
      quarters: tracks.filter((track) => track.beats === track.steps).length,
      lanes: demo.songPatterns.map((pattern) =>
        Object.entries(pattern.tracks).flatMap(([id, { automation }]) =>
          automation.map(({ target, points }) => [id, target, points.length]),
        ),
      ),
      gaps: [...numbers].filter(
        ([kind, list]) => list.some((n, at) => n !== at + 1) || demo.nextIds[kind] !== list.length + 1,
      ),
      rows: demo.nextIds.row,
    }).toEqual({
      fields: 13,
      machines: [6, 2, 2],
      effects: [67, 6, 1],
      params: [199, 89, 97, 189],
      midi: new Array(10).fill(12),
      mods: [4, 3],
      drawn: [4],
      owners: [9, 4, 2, 2, 2, 1],
      lists: new Set([128]),
      filled: [33, 34],
      onFirstPage: true,
      notes: [57, 10],
      retriggers: 53,
      cells: [7, 1, 6, 6],
      overrides: 2,
      quarters: 1,
      lanes: [[['pad9', 'filterFreq', 3]], [['pad9', 'filterFreq', 8]]],
      gaps: [],
      rows: 0,
    });
  });

  it('is about as loud as records are, its second pattern begins with a break, and nothing clips', () => {
    const { project } = demoStore();
    // Both patterns are rendered from the same project; moving the cursor in a copy chooses which
    // one is heard.
    const [home, away] = project.patterns.map(({ id: currentSongPattern }) =>
      listen({ ...project, cursor: { ...project.cursor, currentSongPattern } }, 8),
    );
    // The first pattern must lie between -15 and -13 LUFS. The second must measure more than 3
    // below it, which is how its quiet beginning shows.
    expect(Math.abs(home.lufs + 14)).toBeLessThan(1);
    expect(home.lufs - away.lufs).toBeGreaterThan(3);
    expect(Math.max(home.peakDb, away.peakDb)).toBeLessThan(-0.9);
  }, 60_000);
});

// Three seconds of sine are followed by three of silence. A full-scale sine has a mean square of
// one half, about -3 dB; if the silence were averaged in, that would halve again to about -6 and
// miss the tolerance of 0.3.
it('a full-scale tone on one side measures -3 LUFS, its pause left out', () => {
  const tone = Float32Array.from({ length: 6 * LOUDNESS_RATE }, (_, i) =>
    i < 3 * LOUDNESS_RATE ? Math.sin((2 * Math.PI * 997 * i) / LOUDNESS_RATE) : 0,
  );
  expect(Math.abs(loudness(tone, new Float32Array(tone.length)) + 3)).toBeLessThan(0.3);
});
