/*
 * Drives the Randomize actions the way a caller does, with JSON text in and JSON text out, over
 * the demo project. A roll is laid on the store as a preview, so the tests read its effect from
 * `store.project` and compare it with a project or sound taken earlier. Rolls pile up in one
 * audition until `endPreview` is called: true keeps what sounds, false puts the found project
 * back. Each test builds its own desk, so neither rolls nor edits pass from one to the next.
 */
import { expect, test } from 'vitest';
import { demoStore } from '../../../tools/demo/build';
import { activeParamsFor, inScale, type Project, SCALE_MASKS, type ScaleKey } from '../../../vocabulary';
import { randomizeActions } from './randomize';

const KICK = 'pad1';
const BASS = 'pad7';
const KEYS = 'pad10';

function desk() {
  const store = demoStore();
  const { randomize } = randomizeActions(store) as unknown as { randomize: (ask: string) => Promise<string> };
  const ask = async (fields: object) => JSON.parse(await randomize(JSON.stringify(fields)));
  return { store, ask };
}

/**
 * Takes a project and not the store, so a project held from before a cancel can still be read
 * afterwards.
 */
const pad = ({ kits }: Project, track: string) => kits.kit1.pads[track as typeof KICK];
/**
 * Only note number and length are compared; an empty cell gives undefined, so the place of every
 * step counts too.
 */
const pitches = ({ cells }: Project, track: string) =>
  (cells.pat1[track as typeof KICK] ?? []).map((step) => step?.notes.map(({ noteNum, length }) => [noteNum, length]));

test('the same seed rolls the same, another one something else, and none of it outlives a cancel', async () => {
  const rolled = async (seed: number) => {
    const { store, ask } = desk();
    const before = store.project;
    for (const track of [KICK, BASS, KEYS]) {
      const roll = { op: 'roll', track, settings: {}, seed };
      // The order matters: `vary` starts from the sound playing now, which is the one `new` has
      // just laid, while `steps` starts from the cells the session found.
      expect(await ask({ ...roll, kind: 'new' })).toMatchObject({ ok: true });
      expect(await ask({ ...roll, kind: 'vary' })).toMatchObject({ ok: true });
      expect(await ask({ ...roll, kind: 'steps', pattern: 'pat1' })).toMatchObject({ ok: true });
    }
    const { project } = store;
    store.endPreview(false);
    // `toBe` asks for the very same project object, not for an equal one.
    expect(store.project).toBe(before);
    return [KICK, BASS, KEYS].map((track) => [pad(project, track).params, pitches(project, track)]);
  };
  const first = await rolled(7);
  expect(await rolled(7)).toEqual(first);
  expect(await rolled(8)).not.toEqual(first);
});

test('the session keeps its rolls in order; one made after a step back is the newest', async () => {
  const { store, ask } = desk();
  const sound = () => pad(store.project, BASS);
  // `seen[0]` is the sound before any roll, `seen[1]` the one of seed 1 and `seen[2]` the one of
  // seed 2.
  const seen = [sound()];
  const roll = (seed: number) => ask({ op: 'roll', track: BASS, kind: 'new', settings: { character: 'Lead' }, seed });
  for (const seed of [1, 2]) {
    expect(await roll(seed)).toMatchObject({ at: seed - 1, count: seed, settings: { character: 'Lead' } });
    seen.push(sound());
  }
  // The newest roll stands at 1 of 2, so index 2 holds nothing; the refusal leaves the position
  // where it was.
  expect(await ask({ op: 'step', delta: 1 })).toMatchObject({ ok: false });
  expect(await ask({ op: 'step', delta: -1 })).toMatchObject({ at: 0, count: 2 });
  expect(sound()).toEqual(seen[1]);
  expect(await ask({ op: 'step', delta: -1 })).toMatchObject({ ok: false });
  // Position 0 was sounding, yet the new roll goes to the end as index 2 of 3; the roll at index 1
  // is not thrown away.
  expect(await roll(3)).toMatchObject({ at: 2, count: 3 });
  store.endPreview(true);
  // Ending the audition empties the list, so there is nothing to step back to even though three
  // rolls were made.
  expect(await ask({ op: 'step', delta: -1 })).toMatchObject({ ok: false });
  // One undo takes back the whole audition, not just its last roll.
  store.undo();
  expect(sound()).toEqual(seen[0]);
});

test('a section that is not ticked stays exactly as it was', async () => {
  const locked = { oscillators: false, filter: false, envelopes: false, lfos: false, effects: false };
  // The parameters each section may touch. In `envelopes`, `voiceSustain` matches, while a name
  // starting with `voiceSt` is kept out by `[^t]`.
  const owns = { filter: /^filter/, envelopes: /^voice(A|D|S[^t]|R|H|E)/, effects: /^(effect|padComp)/ };
  for (const [section, names] of Object.entries(owns)) {
    for (const kind of ['vary', 'new'] as const) {
      const { store, ask } = desk();
      const before = pad(store.project, BASS);
      // The computed key comes last and so overrides its false from `locked`: exactly one section
      // is ticked.
      const settings = { ...locked, amount: 1, [section]: true };
      await ask({ op: 'roll', track: BASS, kind, settings, seed: 5 });
      const after = pad(store.project, BASS);
      // Names from both sides are joined, so a parameter that was added or dropped counts as
      // changed as well.
      const changed = Object.keys({ ...before.params, ...after.params }).filter(
        (name) => before.params[name] !== after.params[name],
      );
      // Without this, a roll that did nothing would pass the next check.
      expect(changed.length).toBeGreaterThan(0);
      expect(changed.filter((name) => !names.test(name))).toEqual([]);
      expect(after.lfos).toEqual(before.lfos);
      if (section !== 'envelopes') expect(after.envs).toEqual(before.envs);
    }
  }
});

test('a new sound knows nothing of what the one before was like on another machine', async () => {
  const { store, ask } = desk();
  const become = (padType: string) => store.applyEdit(JSON.stringify({ op: 'setPadType', pad: KEYS, padType }));
  // The sound starts with 0, so the 1 at the end cannot be a value carried over through the drum
  // machine.
  expect(pad(store.project, KEYS).params.voiceSustain).toBe(0);
  become('drum');
  await ask({ op: 'roll', track: KEYS, kind: 'new', settings: {}, seed: 1 });
  store.endPreview(true);
  become('poly');
  expect(pad(store.project, KEYS).params.voiceSustain).toBe(1);
});

test('steps fit the key, the range and the track, and an old device may remember nonsense', async () => {
  const { store, ask } = desk();
  const [{ root, scale }] = store.project.patterns;
  // Each value but `chords` and `maxNotes` is off: the limits are swapped, two numbers are too big
  // and one is no number. The answer shows them put right: 72 and 48 change places, 9 becomes 1,
  // 99 becomes 16, and `wild` falls back to 0.3.
  const settings = { low: 72, high: 48, density: 9, maxLen: 99, chords: 1, maxNotes: 4, movement: 'wild' };
  const answer = await ask({ op: 'roll', pattern: 'pat1', track: KEYS, kind: 'steps', settings, seed: 3 });
  expect(answer.settings).toMatchObject({ low: 48, high: 72, density: 1, maxLen: 16, movement: 0.3 });
  const { steps } = store.project.patterns[0].tracks[KEYS];
  const cells = store.project.cells.pat1[KEYS] ?? [];
  const notes = cells.flatMap((step) => step?.notes ?? []);
  // With one note per cell there could be no more notes than steps, so this proves that chords
  // were rolled.
  expect(notes.length).toBeGreaterThan(steps);
  for (const { noteNum } of notes) {
    expect(noteNum >= 48 && noteNum <= 72 && inScale(noteNum, root, SCALE_MASKS[scale as ScaleKey])).toBe(true);
  }
  cells.forEach((step, at) => {
    // A step may not reach past the end: in a track of 16, one at index 14 can span 2 at most.
    expect(at + (step?.span ?? 0)).toBeLessThanOrEqual(steps);
  });
});

test('only empty cells are filled, roll after roll, and a full track says so', async () => {
  const { store, ask } = desk();
  const before = store.project.cells.pat1[KICK] ?? [];
  const roll = (seed: number, density: number) =>
    ask({ op: 'roll', pattern: 'pat1', track: KICK, kind: 'steps', settings: { fill: true, density }, seed });
  for (const seed of [1, 2]) {
    expect(await roll(seed, 0.5)).toMatchObject({ ok: true });
    const now = store.project.cells.pat1[KICK] ?? [];
    before.forEach((step, at) => {
      // The same object, not a copy: a filled roll leaves the steps it found alone.
      if (step) expect(now[at]).toBe(step);
    });
    expect(now.filter(Boolean).length).toBeGreaterThan(before.filter(Boolean).length);
  }
  await ask({ op: 'roll', pattern: 'pat1', track: KICK, kind: 'steps', settings: { density: 1, maxLen: 1 }, seed: 1 });
  // Filling looks at the track as the session found it, so the full track must be kept first;
  // otherwise the old empty cells would still count.
  store.endPreview(true);
  expect(await roll(1, 0.5)).toEqual({ ok: false, message: 'No empty cell is left to fill.' });
  expect(store.previewing).toBe(false);
});

test('a wavetable is asked for exactly when the roll plays it, and is listed as long as it is heard', async () => {
  const { store, ask } = desk();
  const table = { hash: 'a'.repeat(64), frame: 2048, name: 'Glass' };
  const settings = { wavetables: 'any' };
  const wished = new Set<boolean>();
  for (let seed = 1; seed <= 12; seed++) {
    // The question and the roll get the same settings and seed, so they must agree. The roll is
    // handed the table either way and has to leave it unused when it is not wanted.
    const { wants } = await ask({ op: 'wantsTable', track: KEYS, settings, seed });
    await ask({ op: 'roll', track: KEYS, kind: 'new', settings, seed, table });
    const { params } = pad(store.project, KEYS);
    expect(params.osc1Type === 'wavetable').toBe(wants);
    expect(store.project.samples.some(({ hash }) => hash === table.hash)).toBe(wants);
    wished.add(wants);
  }
  // Both answers must have come up among the twelve seeds, or the loop would have tested one side
  // only.
  expect(wished.size).toBe(2);
  // Without one, no oscillator is left without a wave.
  await ask({ op: 'roll', track: KEYS, kind: 'new', settings, seed: 1 });
  expect(activeParamsFor(pad(store.project, KEYS).params, -1).has('osc1Scan')).toBe(false);
  store.endPreview(false);
  expect(store.project.samples).toEqual([]);
});

test('a MIDI track rolls steps and no sound', async () => {
  const { store, ask } = desk();
  store.applyEdit(JSON.stringify({ op: 'setPadType', pad: BASS, padType: 'midi' }));
  expect(await ask({ op: 'defaults', kind: 'steps', track: BASS })).toMatchObject({ machine: 'midi' });
  const roll = { op: 'roll', track: BASS, settings: {}, seed: 1 };
  expect(await ask({ ...roll, kind: 'vary' })).toEqual({ ok: false, message: 'A MIDI track has no sound to roll.' });
  expect(await ask({ ...roll, kind: 'steps', pattern: 'pat1' })).toMatchObject({ ok: true });
  // The id is well formed but no kit holds it; that is found out before the kind of roll is looked
  // at.
  expect(await ask({ ...roll, track: 'pad99', kind: 'vary' })).toEqual({ ok: false, message: 'This track is gone.' });
});
