/*
 * Runs a long series of random edits, repeatable by seed, through one store and checks the
 * project's rules after each accepted one. Each edit is drawn to fit the present project, applied,
 * and compared with the project, counters and clipboards as they stood before. Two listeners
 * follow along: one rebuilds the project from changed branches sent through JSON, the other stages
 * each new project into a playing transport. Dearer checks of views, saving and undo come at every
 * 20th, 40th and 90th count, if that edit was accepted.
 */
import { describe, expect, it } from 'vitest';
import { chance, EditSource, OPS } from '../../../tests/fixtures/random_edits';
import {
  type ItemId,
  idKindOf,
  idToWire,
  PAD_REF_PARAMS,
  type ParamMap,
  type PatternHead,
  type PatternId,
  type Project,
} from '../../../vocabulary';
import { SILENCE } from '../../sound/transport/notes';
import { Transport } from '../../sound/transport/transport';
import { changedBranches, withBranches } from './branches';
import { operations } from './edits';
import type { Desk } from './edits/operation';
import type { Counters } from './ids';
import { readDocument } from './load';
import { ProjectStore } from './store';
import { documentText } from './texts';
import { homeOf } from './tree';
import { RIG_DEFAULTS, Views } from './views';

const SEED = 20250611;
const EDITS = 5000;
/** Without a lean towards making, most edits would meet an empty project. */
const MAKING = [
  'createStep',
  'toggleStepNote',
  'setStepOverrideParam',
  'addStepMod',
  'addEnv',
  'addLfo',
  'addLane',
  'addTrack',
  'addSongPattern',
  'setSlotChainMode',
  'setSlotChainNext',
];

/**
 * Copies apart from copyKit leave the project alone: the last check expects every one of them to
 * have been refused a new generation, and everything else to have been accepted at least once.
 */
const COPIES = /^copy(?!Kit)/;
const SWEEPING =
  /^(remove(Track|Kit$)|clear(Pattern|Track|Step$)|deleteSong|addKit|pastePattern|setSlotKit|pasteTrackSteps)/;

/** Keeps the project at a size that can be checked after every edit. */
function isFull({ patterns, kitIndex, kits }: Project, op: string): boolean {
  // Sizes are those before the edit: with four patterns a fifth may still be added, with five the
  // edit is swapped for a deletion.
  if (op === 'addSongPattern') return patterns.length > 4;
  if (/^(addKit|copyKit|pastePattern)$/.test(op)) return kitIndex.length > 3;
  const tracks = kitIndex.reduce((count, { id }) => count + kits[id].order.length, 0);
  return /^(addTrack|pasteTrackNew)$/.test(op) && tracks > 15;
}

/** All that always holds, after a load and after every edit. Answers what does not. */
function broken(project: Project): string[] {
  const faults: string[] = [];
  const hold = (truth: unknown, what: string) => {
    if (!truth) faults.push(what);
  };
  const patterns = new Map(project.patterns.map((head) => [head.id, head]));
  hold(project.kitIndex.length && patterns.size, 'a kit and a pattern');
  hold(patterns.has(project.cursor.currentSongPattern), 'the current pattern');
  hold(Object.keys(project.kits).length === project.kitIndex.length, 'a kit for each entry of the index');
  // Counted over the pads of all kits, since one armed track is the limit for the whole project
  // and not for each kit.
  let armed = 0;

  const refs = (params: ParamMap, pads: object, what: string) => {
    for (const name of PAD_REF_PARAMS) {
      const track = params[name];
      hold(!track || Object.hasOwn(pads, track as string), `${what}: ${name} names a track of its kit`);
    }
  };
  const mods = (
    owner: { envs?: readonly { target: string; id: number }[]; lfos?: typeof owner.envs },
    what: string,
  ) => {
    for (const list of [owner.envs ?? [], owner.lfos ?? []]) {
      // Modulators without a target do not compete, so any number of them may stand in a list.
      // Envelopes and LFOs are checked apart, so one of each may share a target.
      const targets = list.map(({ target }) => target).filter(Boolean);
      hold(new Set(targets).size === targets.length, `${what}: one modulator of a kind per target`);
      hold(new Set(list.map(({ id }) => id)).size === list.length, `${what}: modulator numbers`);
    }
  };

  for (const { id } of project.kitIndex) {
    const { order, pads, fxParams } = project.kits[id];
    hold(order.length === Object.keys(pads).length && order.every((track) => pads[track].id === track), `${id}: order`);
    refs(fxParams, pads, id);
    for (const pad of Object.values(pads)) {
      refs(pad.params, pads, pad.id);
      mods(pad, pad.id);
      armed += Number(pad.midi?.record ?? false);
      const controls = (pad.ccControls ?? []).map(({ kind, ccNum }) => `${kind}:${ccNum}`);
      hold(new Set(controls).size === controls.length, `${pad.id}: one control of an identity`);
      hold(
        ['osc1Freq', 'voiceDecay', 'filterType'].every((name) => name in pad.params),
        `${pad.id}: place parameters`,
      );
    }
  }
  hold(armed < 2, 'one armed track');

  for (const head of project.patterns) {
    const kit = project.kits[head.kitId];
    const tracks = Object.keys(head.tracks);
    // Compares order as well as membership. Object keys keep the order of insertion here because
    // ids begin with letters; keys that look like whole numbers would be sorted.
    hold(kit && tracks.join() === kit.order.join(), `${head.id}: its tracks in the kit's order`);
    hold(head.chainNext === null || patterns.has(head.chainNext), `${head.id}: chainNext`);
    hold(head.patternBeats >= 0.001 && head.patternBeats <= 1024, `${head.id}: length`);
    for (const [track, steps] of Object.entries(project.cells[head.id])) {
      // Cells end at their last filled step: a gap before a step is fine, a gap after the last one
      // is not, and a track without steps has no entry.
      hold(tracks.includes(track) && steps.length && steps[steps.length - 1], `${head.id} ${track}: cells`);
      for (const step of steps) {
        if (!step) continue;
        // An inactive step without notes must carry something more: active and notes alone make
        // two keys and fail, a voiceOverride makes a third and passes.
        hold(
          step.active || step.notes.length || Object.keys(step).length > 2,
          `${head.id} ${track}: a cell for nothing`,
        );
        if (step.voiceOverride) {
          refs(step.voiceOverride.voice.params, kit.pads, `${head.id} ${track}`);
          mods(step.voiceOverride.voice, `${head.id} ${track}`);
        }
      }
    }
    for (const [track, lanes] of Object.entries(project.lanes[head.id])) {
      const targets = lanes.map(({ target }) => target).filter(Boolean);
      // An empty list must not stay behind, because content() takes the mere presence of an entry
      // as automation to ask about.
      hold(tracks.includes(track) && lanes.length, `${head.id} ${track}: lanes`);
      hold(new Set(targets).size === targets.length, `${head.id} ${track}: one lane per target`);
    }
  }
  for (const row of project.song) {
    const head = patterns.get(row.pattern);
    hold(head && (row.disabled ?? []).every((track) => homeOf(project, track)), `${row.id}: pattern and mutes`);
  }
  return faults;
}

/** Patterns from which the music comes to an end by itself, if nobody steps in. */
function ending({ patterns }: Project): PatternId[] {
  const end = (head: PatternHead | undefined, passed: readonly PatternHead[]): boolean => {
    // No next pattern means an end; a repeat or a pattern already passed means none. A to B to
    // nothing ends, A to B to A does not. The list of passed patterns also stops the recursion.
    if (!head || head.chainMode === 'repeat' || passed.includes(head)) return !head;
    // A pattern chained to itself counts as having no next one.
    return end(
      patterns.find(({ id }) => id === head.chainNext && id !== head.id),
      [...passed, head],
    );
  };
  return patterns.filter((head) => end(head, [])).map(({ id }) => id);
}

/** Ids that are there twice, or that would be minted again. */
function brokenIds(text: string, counters: Counters): string[] {
  const ids = new Set<string>();
  return [...text.matchAll(/"id":"([a-z]+\d+)"/g)].flatMap(([, id]) => {
    const kind = idKindOf(id);
    // The counter must lie above every number in use: with a counter at 8, number 7 is fine and 8
    // would be given out a second time.
    const fine = kind && !ids.has(id) && idToWire(id as ItemId) < counters[kind];
    ids.add(id);
    return fine ? [] : [id];
  });
}

/** Where two documents part, since nobody reads both whole. */
function difference(one: string, other: string): string {
  let at = 0;
  while (at < one.length && one[at] === other[at]) at++;
  return one === other ? '' : `${one.slice(at - 80, at + 60)} <> ${other.slice(at - 10, at + 60)}`;
}

const fixedViews = ['meta', 'kits', 'song', 'samples', 'midi'];

function viewsOf(store: ProjectStore): Map<string, { gen: number; text: string }> {
  const { project, generation } = store;
  const names = [
    ...fixedViews,
    ...project.kitIndex.map(({ id }) => `kits:${id}`),
    ...project.patterns.flatMap(({ id }) => [`steps:${id}`, `automation:${id}`]),
  ];
  const chrome = { undoDepth: 0, redoDepth: 0, rig: RIG_DEFAULTS };
  return new Map(
    names.map((name) => {
      const answer = JSON.parse(store.snapshot(name)) as { gen: number; data: unknown };
      const text = new Views().read(name, project, generation, chrome)?.text() ?? '';
      if (JSON.stringify(answer.data) !== JSON.stringify(JSON.parse(text)))
        throw new Error(`${name} answers an old text`);
      return [name, { gen: answer.gen, text }];
    }),
  );
}

describe('thousands of edits by chance', () => {
  it(`keep the project whole (seed ${SEED})`, { timeout: 120_000 }, () => {
    const random = chance(SEED);
    const source = new EditSource(random);
    const store = new ProjectStore();
    store.loadProject('null');
    const accepted = new Map<string, number>();
    let logged = store.project;
    store.onChange(({ savedBefore, savedAfter }) => {
      const row = JSON.parse(JSON.stringify(changedBranches(savedBefore, savedAfter, store.counters)));
      logged = withBranches(logged, row) as Project;
    });
    let views = viewsOf(store);
    const transport = new Transport(48000, SILENCE, 1);
    store.onChange(({ after, gen }) => transport.stage(after, gen));
    // The listener hears later changes only, so the loaded project is staged by hand before
    // playing starts.
    transport.stage(store.project, 1);
    transport.play(false);
    const { clipboards } = Reflect.get(store, 'desk') as Desk;

    for (let count = 0; count < EDITS; count++) {
      let op = source.one(random() < 0.3 ? MAKING : OPS);
      if (SWEEPING.test(op) && random() < 0.85) op = source.one(MAKING);
      const waiting = OPS.filter((name) => !accepted.has(name) && !COPIES.test(name));
      // Operations not yet accepted get extra draws, even sweeping ones that were just swapped
      // out, so that the final check on coverage can be met.
      if (waiting.length && random() < 0.15) op = source.one(waiting);
      // Comes after all other draws, so that the size limit holds for whichever operation was
      // chosen.
      if (isFull(store.project, op)) op = op === 'addSongPattern' ? 'deleteSongPattern' : 'setOctave';
      const edit = source.next(store.project, op);
      const said = `edit ${count}: ${JSON.stringify(edit)}`;
      if (random() < 0.3) store.checkpoint();
      const before = store.project;
      const { counters, generation } = store;
      const cue = before.patterns[count % before.patterns.length].id;
      transport.queuePattern(cue);
      const copied = Object.entries(clipboards);
      const gen = store.applyEdit(JSON.stringify(edit));

      // What comes next, what a paste brings and where the music ends is for the player to say.
      const { patterns } = store.project;
      // A queued pattern stays queued through any edit, unless the edit removed it; then the cue
      // is empty.
      expect(transport.course.cue, said).toBe(patterns.some(({ id }) => id === cue) ? cue : null);
      if (!COPIES.test(op)) expect(Object.entries(clipboards), said).toEqual(copied);
      if (!/^setSlotChain/.test(op)) {
        // Only patterns that exist both before and after can be compared, as added and deleted
        // ones have no counterpart.
        const both = (ends: PatternId[]) => ends.filter((id) => [before, store.project].every((one) => one.cells[id]));
        expect(both(ending(store.project)).sort(), said).toEqual(both(ending(before)).sort());
      }

      if (gen === 0) {
        // A refused edit must leave the very same project object, not an equal copy, and must use
        // up no ids.
        expect(store.project === before && store.generation === generation, said).toBe(true);
        expect(store.counters, said).toEqual(counters);
        continue;
      }
      accepted.set(op, (accepted.get(op) ?? 0) + 1);
      expect(gen, said).toBe(generation + 1);
      expect(broken(store.project), said).toEqual([]);
      if (count % 20 === 0) {
        const now = viewsOf(store);
        // A view whose text changed since the last look must carry a higher generation, or a
        // reader that compares generations would keep the old text. Views new since then have
        // nothing to be compared with.
        const stale = [...now].filter(([name, { gen: own, text }]) => {
          const was = views.get(name);
          return was && was.text !== text && own <= was.gen;
        });
        expect(
          stale.map(([name]) => name),
          said,
        ).toEqual([]);
        views = now;
      }
      if (count % 40 === 0) {
        const text = store.saveProject();
        expect(brokenIds(text, store.counters), said).toEqual([]);
        const loaded = readDocument(text);
        // A failed load gives false here, which is not an empty list, so it fails this check too.
        expect(loaded.ok && loaded.dropped, said).toEqual([]);
        expect(loaded.ok && difference(documentText(loaded.project, loaded.counters), text), said).toBe('');
        // The project rebuilt from the logged branches must save to the same text, so nothing may
        // get lost in their passage through JSON.
        expect(difference(documentText(logged, store.counters), text), said).toBe('');
      }
      if (count % 90 === 0) {
        const roots = [store.project];
        while (roots.length < 60 && store.undo()) roots.push(store.project);
        expect(broken(store.project), said).toEqual([]);
        // Redo walks back over the same roots and must give the identical objects. With three
        // roots there were two undos, so it meets roots 1 and 0 and leaves the store where it was
        // for the next edit.
        for (let back = roots.length - 2; back >= 0; back--) {
          store.redo();
          expect(store.project === roots[back], said).toBe(true);
        }
      }
    }

    // The fixture's list must match the registered operations, so an operation added on one side
    // only fails here.
    expect([...operations.keys()].sort()).toEqual([...OPS].sort());
    expect(OPS.filter((op) => !accepted.has(op))).toEqual(OPS.filter((op) => COPIES.test(op)));
  });
});
