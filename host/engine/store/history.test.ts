/*
 * Plays random runs of slides, sweeps, notes, taps, undos and redos on a `ProjectStore` and holds
 * its history against a small model. Each kind of move acts on the store and notes in `known` what
 * the two stacks should now contain. After every move the depths have to agree, and an undo or
 * redo has to change exactly the one value that the model names. The runs depend on a seed, which
 * failure messages tell along with the last moves. At the end everything is undone to the first
 * state and then redone.
 */
import { expect, test } from 'vitest';
import { chance } from '../../../tests/fixtures/random_edits';
import type { CurvePoint, NoteId } from '../../../vocabulary';
import { ProjectStore } from './store';

/**
 * Both can be set from the environment, to run longer or elsewhere. A seed of 1 with 60 rounds
 * plays 10000 to 10059.
 */
const ROUNDS = Number(process.env.ROUNDS ?? 60);
const SEED = Number(process.env.SEED ?? 1);

/** A step as the player knows it: what it has changed, and whose it is as long as they may go on with it. */
interface Known {
  readonly what: string;
  /**
   * Null once nobody may go on with the step, 0 for the controller, otherwise the number of a
   * gesture. Those count from 1, so they never meet the controller's 0.
   */
  by: number | null;
}
/** Thumbs are known by the numbers of their gestures. */
const CONTROLLER = 0;

function play(seed: number): void {
  const random = chance(seed);
  const pick = (most: number) => Math.floor(random() * most);
  const store = new ProjectStore();
  store.loadProject('null');
  const edit = (op: string, fields: object) => store.applyEdit(JSON.stringify({ op, ...fields }));
  const [{ id: slot, kitId }] = store.project.patterns;
  edit('addTrack', { kitId, name: 'Keys', kind: 'voice', voiceType: 'poly', defaultNote: 'c4' });
  const [track] = store.project.kits[kitId].order;

  const story: string[] = [];
  const told = () => `seed ${seed}: ${story.slice(-20).join(', ')}`;
  const known: { undo: Known[]; redo: Known[] } = { undo: [], redo: [] };
  const letGo = (all = false) => {
    for (const step of known.undo) if (all || step.by === CONTROLLER) step.by = null;
  };
  const expectStep = (what: string, by: number | null = null) => {
    story.push(what);
    known.redo = [];
    // A move with no owner adds a step of its own; one with an owner joins that owner's open step
    // if there is one.
    const own = known.undo.findIndex((step) => by !== null && step.by === by);
    // Say one thumb turns bpm, then the other, then the first again: its step now covers the value
    // and the second thumb's step goes. Lanes are spared, because points are added there and those
    // of both remain.
    if (own < 0) known.undo.push({ what, by });
    // Nothing is left of what others have made of the same value meanwhile.
    else if (!what.endsWith('lane')) known.undo = known.undo.filter((step, at) => at <= own || step.what !== what);
  };

  // What is turned never comes to a value for the second time.
  let count = 0;
  const record = (target: string, controller: 'begins' | 'goesOn' | null, gesture?: number) => {
    // The time grows with each call, so no two points share one, and a lane's count of points
    // tells whether a step was taken back.
    const point = { t: ++count / 1000, v: 0.5, b: 0 };
    const add = (old: readonly CurvePoint[]) => [...old, point];
    store.recordLanePoints(slot, track, target, add, controller, gesture);
  };
  const controls: readonly (readonly [what: string, turn: (gesture?: number) => void])[] = [
    ['bpm', (gesture) => edit('setSlotBpm', { slot, bpm: 60 + ++count, gesture })],
    ['gain', (gesture) => edit('setKitParam', { pad: track, name: 'gain', value: ++count / 1000, gesture })],
    ['pan lane', (gesture) => record('pan', null, gesture)],
  ];
  let gestures = 0;
  const thumbs = [0, 1].map(() => ({ gesture: 0, control: controls[0] }));
  const slide = () => {
    const thumb = thumbs[pick(2)];
    // A thumb takes hold anew on its first turn, and then about one time in six, with a fresh
    // gesture and perhaps another control.
    if (!thumb.gesture || pick(6) === 0) {
      thumb.gesture = ++gestures;
      thumb.control = controls[pick(3)];
      store.checkpoint();
    }
    const [what, turn] = thumb.control;
    turn(thumb.gesture);
    // Asked before the step is noted: a thumb that opens a step ends the controller's, one that
    // goes on with its own does not.
    if (!known.undo.some(({ by }) => by === thumb.gesture)) letGo();
    expectStep(what, thumb.gesture);
  };
  const sweep = () => {
    const begins = pick(4) === 0;
    if (begins) letGo();
    // Going on is tried even when no sweep is open; the model then expects a new step.
    record('osc1Gain', begins ? 'begins' : 'goesOn');
    expectStep('osc1Gain lane', CONTROLLER);
  };

  const held: NoteId[] = [];
  const lengths = new Map<NoteId, number>();
  const press = () => {
    const id = store.recordNote(slot, track, pick(16), { noteNum: 60, velocity: 1, position: 0, length: 1 })!;
    held.push(id);
    lengths.set(id, 1);
    expectStep(id);
  };
  const release = () => {
    const [id] = held.splice(pick(held.length), 1);
    // With no key held, `splice` on the empty list gives nothing and the move is skipped.
    if (!id) return;
    story.push(`${id} ends`);
    // From 1 to 5.75 in quarters. No step is expected for it: a length belongs to the step of its
    // note.
    lengths.set(id, 1 + pick(20) / 4);
    store.recordNoteLength(slot, id, lengths.get(id)!);
  };
  /** A key may come between the hand and what it does. */
  const tap = () => {
    store.checkpoint();
    // Half the time a note lands between the checkpoint and the edit, and both still have to be
    // steps of their own.
    if (pick(2)) press();
    const [what, turn] = controls[0];
    turn();
    letGo();
    expectStep(what);
  };

  const read = (): Map<string, unknown> => {
    const { patterns, cells, lanes, kits } = store.project;
    const notes = (cells[slot][track] ?? []).flatMap((step) => step?.notes ?? []);
    // Checked against the last release whenever the state is read, so a note that a redo brings
    // back must have its final length.
    for (const { id, length } of notes) expect(length, `${told()}: ${id}`).toBe(lengths.get(id));
    return new Map<string, unknown>([
      ['bpm', patterns[0].bpm],
      ['gain', kits[kitId].pads[track].params.gain],
      ...notes.map(({ id }) => [id, true] as const),
      ...(lanes[slot][track] ?? []).map(({ target, points }) => [`${target} lane`, points.length] as const),
    ]);
  };
  const step = (way: 'undo' | 'redo') => {
    const one = known[way].pop();
    const before = read();
    story.push(way);
    // An empty stack has to give 0 and leave the depths as they were.
    expect(store[way](), told()).toBe(one ? 1 : 0);
    if (!one) return;
    known[way === 'undo' ? 'redo' : 'undo'].push(one);
    // After the step has changed stacks, so that one just redone is closed as well and no hand
    // goes on with it.
    letGo(true);
    const after = read();
    // Keys from both sides, or a note or lane that appears or vanishes would be missed.
    const all = [...new Set([...before.keys(), ...after.keys()])];
    const changed = all.filter((what) => before.get(what) !== after.get(what));
    expect(changed, told()).toEqual([one.what]);
  };

  const first = read();
  const back = () => step('undo');
  const forth = () => step('redo');
  // Entries that stand here more than once come up more often.
  const moves = [press, press, release, release, slide, slide, slide, sweep, tap, back, forth];
  for (let move = 0; move < 120; move++) {
    moves[pick(moves.length)]();
    const { undoDepth, redoDepth } = JSON.parse(store.snapshot('history')).data;
    expect([undoDepth, redoDepth], told()).toEqual([known.undo.length, known.redo.length]);
  }
  while (known.undo.length) back();
  expect(read(), told()).toEqual(first);
  while (known.redo.length) forth();
}

test('whatever hands, keys and controllers do at once, each step takes back what one of them did', () => {
  for (let round = 0; round < ROUNDS; round++) play(SEED * 10000 + round);
});
