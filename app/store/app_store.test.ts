/*
 * Drives the app's store methods against an in-memory engine whose calls wait in a queue, so that
 * a test decides how pulls, edits and repaints interleave. Before each test a bare object on the
 * app's prototype gets the store's fields and muted neighbours, pulls its first views, and has its
 * logs emptied. From there `engine.answer()` moves the store by one call, `frames` holds the
 * animation frames, and the fake timers hold the drag pauses. `settle()` works off the first two
 * and never the timers. Tests then compare what was painted, what was sent, and what the app reads
 * back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PelmatraApp } from '../shell/app';
import { viewFields } from '../shell/fields';
import { HeldKeyMap } from '../shell/held_keys';
import { inNameOf } from '../ui';
import '../grid/app_latches';
import './app_composed';
import './app_edits';
import './app_held_ids';
import './app_model';
import './app_overlay';
import './app_queued_edits';
import './app_reconcile';
import './app_store';
import './app_undo';
import { chance } from '../../tests/fixtures/random_edits';
import type { PatternId, TrackId } from '../../vocabulary';
import { storeFields } from './fields';
import { type Slice, sliceDiff } from './undo_diff';

/** A store that takes and answers calls in their order, but only when the test lets it. */
class LateEngine {
  /**
   * Rises by one with each `put` and each accepted edit. It starts above 0, because an edit
   * answered with 0 counts as refused.
   */
  gen = 1;
  refuses = false;
  /**
   * Logged when a call is made, not when it is answered, so the order here is the order of
   * sending. `edits` likewise keeps edits that are refused later.
   */
  readonly calls: string[] = [];
  readonly edits: Record<string, unknown>[] = [];
  private readonly views = new Map<string, { gen: number; data: unknown }>();
  private readonly waiting: (() => void)[] = [];

  /**
   * Raises the generation first, so the view carries the same number as the store. Nobody is told:
   * this engine has no change listener, so a test has to ask for the refresh itself.
   */
  put(view: string, data: unknown): void {
    this.gen += 1;
    this.views.set(view, { gen: this.gen, data });
  }
  /** When a view last moved, as far as was known at generation `upTo`. */
  genOf(view: string, upTo: number): number {
    const { gen } = this.views.get(view) ?? { gen: 0 };
    // A view that moved again after `upTo` gives 0, since its earlier generation has been
    // overwritten. Moved at 12 and asked about 10, it sets no demand.
    return gen <= upTo ? gen : 0;
  }
  /** Takes the next call and answers it. */
  answer(): boolean {
    // The call leaves the queue before it runs, since its answer may ask for more, which then
    // lines up at the end. False means that nothing waited, which ends the loop in `settle`.
    const next = this.waiting.shift();
    next?.();
    return next !== undefined;
  }
  private take<T>(name: string, read: () => T, answer?: (value: T) => void): void {
    this.calls.push(name);
    // `read` runs when the call is answered, not when it is made. A `put` between the two is
    // therefore seen by a pull that was asked for earlier, while an edit queued behind that pull
    // is not.
    this.waiting.push(() => {
      const value = read();
      answer?.(value);
    });
  }

  generation(answer: (gen: number) => void): void {
    this.take('generation', () => this.gen, answer);
  }
  snapshot(view: string, answer: (json: string) => void): void {
    this.take(`snapshot ${view}`, () => JSON.stringify(this.views.get(view) ?? null), answer);
  }
  changedViews(since: number, names: string[], answer: (json: string) => void): void {
    // Strictly newer: with `since` at 5, a view at 5 stays out and one at 6 is sent. A name that
    // the store lacks counts as 0.
    const moved = () => names.filter((name) => (this.views.get(name)?.gen ?? 0) > since);
    const read = () => ({
      gen: this.gen,
      views: Object.fromEntries(moved().map((name) => [name, this.views.get(name)])),
    });
    this.take('changedViews', () => JSON.stringify(read()), answer);
  }
  applyEdit(json: string, answer: (gen: number) => void): void {
    const edit = JSON.parse(json);
    this.edits.push(edit);
    const apply = () => {
      if (this.refuses) return 0;
      // Whatever the parameter or track, the value ends up as the gain of pad1. Any other op
      // raises the generation without moving a view, and `put` has raised it already in the first
      // case.
      if (edit.op === 'setKitParam') this.put('kits:kit1', kit(edit.value));
      else this.gen += 1;
      return this.gen;
    };
    this.take(`edit ${edit.op}`, apply, answer);
  }
  /**
   * Takes no place in the queue, so its entry in `calls` shows only where it fell among the sends.
   */
  checkpoint(): void {
    this.calls.push('checkpoint');
  }
}

const pads = (...ids: string[]) => ids.map((id) => ({ id, params: {} }));
const kit = (gain: unknown) => ({
  id: 'kit1',
  name: 'Drums',
  pads: [{ id: 'pad1', params: { gain } }, ...pads('pad2', 'pad3')],
  fxParams: {},
});
const timing = { steps: 16, beats: 4, swing: 0 };
const head = (id: string, kitId: string) => ({
  ...{ id, kitId, name: '', bpm: 120, patternBeats: 4, transpose: 0, scale: 'chromatic', root: 0 },
  ...{ chainMode: 'repeat', chainRepeat: 1, chainNext: null, tracks: { pad1: timing, pad2: timing, pad3: timing } },
});
const meta = (slots: object[], currentSongPattern = 'pat1') => ({
  version: 32,
  name: 'Song',
  currentSongPattern,
  slots,
});
/**
 * `cells(0, 7)` gives sixteen steps with 0 and 7 active and null everywhere else.
 */
const cells = (...active: number[]) => {
  const steps = Array.from({ length: 16 }, (_, i) => (active.includes(i) ? { active: true, notes: [] } : null));
  return { ...timing, pattern: { steps }, shade: '1020' };
};
/**
 * Only pad2 varies. It is the second track of its kit, so a change made through here should
 * repaint row 1 alone.
 */
const stepsView = (pad2: object) => ({ patternBeats: 4, tracks: { pad1: cells(0), pad2, pad3: cells(4) } });

let engine: LateEngine;
let view: PelmatraApp;
let frames: (() => void)[];
/** What the grid painted: the places of its rows, or everything. */
let painted: (number[] | 'all')[];

/** Lets the engine answer and the frames run until nothing is left to do. */
function settle(): void {
  // The engine is drained before each batch of frames, and a batch is taken whole, so frames asked
  // for by a frame wait for the next round. It ends when a round finds no frame. Timers do not
  // move here: an edit held by a drag stays held.
  for (;;) {
    while (engine.answer());
    const frame = frames.splice(0);
    if (frame.length === 0) return;
    for (const run of frame) run();
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  frames = [];
  painted = [];
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.push(run));
  const grid = {};
  // Only the grid exists. `_reconcileView` paints cells just when it finds that element, and one
  // empty object is enough because the methods that would draw into it are replaced below.
  vi.stubGlobal('document', { getElementById: (id: string) => (id === 'steps-area' ? grid : null) });

  engine = new LateEngine();
  engine.put('meta', meta([head('pat1', 'kit1'), head('pat2', 'kit2')]));
  engine.put('kits', [
    { id: 'kit1', name: 'Drums' },
    { id: 'kit2', name: 'Bass' },
  ]);
  engine.put('kits:kit1', kit(0.5));
  engine.put('kits:kit2', { id: 'kit2', name: 'Bass', pads: pads('pad8'), fxParams: {} });
  // pat1 plays kit1 with three tracks, pat2 plays kit2 with only pad8. Changing pattern thus takes
  // every track of the first one off the screen, which several tests count on.
  engine.put('steps:pat1', stepsView(cells(0)));
  engine.put('automation:pat1', {});
  for (const name of ['samples', 'song', 'midi', 'history', 'memory']) engine.put(name, []);
  engine.put('steps:pat2', { patternBeats: 4, tracks: { pad8: cells() } });

  const shownSteps = () => view._patternView('steps', view._viewPattern);
  const neighbours = {
    _renderStepsArea: () => {
      painted.push('all');
      view._noteStepsPainted(shownSteps());
    },
    // Keeps the bargain that `_reconcileView` relies on: false means that rows alone will not do,
    // and the whole grid is painted next. Both ways note what was painted, so that the next
    // comparison starts from there.
    _patchStepRows: () => {
      const rows = view._staleStepRows(shownSteps());
      if (!rows) return false;
      painted.push([...rows]);
      view._noteStepsPainted(shownSteps());
      return true;
    },
    _scheduleSave: () => view._scheduleStoreViewRefresh(),
    // The real one calls `querySelectorAll`, which the empty grid object does not have.
    _refreshStepRowLabels: () => {},
  };
  const others = `_ensurePadState _paintRibbon _scheduleGraphRender _dropGraphPictures _graphFollowTrack _refreshKeyboardSelection _keepMidiRig _refreshLowMemoryUi
     _refreshDryStartUi _refreshKitBar _refreshPatternSelect _refreshSamplesViews _samplesStatusAges _sampleEditSync _sampleKeyMoved
     _adsrShapesSync _autoCurveRedraw _scheduleSidebarRender _flushPendingCcKnobs _flushPendingParamReflect _flushPendingKitFxReflect`;
  view = Object.create(PelmatraApp.prototype);
  // The muted flushes return undefined, which `_flushQueuedEdits` does not count as something
  // sent.
  const quiet = Object.fromEntries(others.split(/\s+/).map((name) => [name, () => {}]));
  const state = { engine, activeView: 'sequencer', sidebarMode: 'pad', playing: false, songPlayMode: false };
  const fields = { ...viewFields(), ...storeFields(), _kbHeld: new HeldKeyMap() };
  for (const [name, value] of Object.entries({ ...fields, ...quiet, ...neighbours, ...state })) {
    // Defined rather than assigned, so that an accessor of the same name on the prototype can
    // neither refuse the value nor catch it. Later spreads win, so `state` overrides the default
    // fields.
    Object.defineProperty(view, name, { value, writable: true, configurable: true });
  }
  view._initSnapshotCache();
  view._initSnapshotViews();
  view._onStoreChanged();
  settle();
  painted.length = 0;
  engine.calls.length = 0;
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const gain = () => view._padParams(0).gain;

// Both notices fall into one frame, since `_onStoreChanged` returns early while a reconcile is
// pending.
test('one step edit repaints one row, however often its news arrives', () => {
  engine.put('steps:pat1', stepsView(cells(0, 7)));
  view._onStoreChanged();
  view._onStoreChanged();
  settle();
  expect(painted).toEqual([[1]]);
  expect(view._trackOf(1).pattern.steps[7]?.active).toBe(true);
});

test('a project renamed repaints no grid; a track that starts to follow a transposed pattern does', () => {
  engine.put('meta', { ...meta([head('pat1', 'kit1'), head('pat2', 'kit2')]), name: 'Other' });
  view._onStoreChanged();
  settle();
  expect(painted).toEqual([]);
  engine.put('meta', meta([{ ...head('pat1', 'kit1'), transpose: 5 }, head('pat2', 'kit2')]));
  view._onStoreChanged();
  settle();
  painted.length = 0;
  engine.put('kits:kit1', {
    ...kit(0.5),
    pads: [{ id: 'pad1', params: { pitchMode: 'noteTranspose' } }, ...pads('pad2', 'pad3')],
  });
  view._onStoreChanged();
  settle();
  expect(painted).toEqual(['all']);
  // Pattern transposed by 5: pad1 now follows it, so 60 becomes 65, while pad2 does not and keeps
  // 60.
  expect([view._effectiveNote(0, 60), view._effectiveNote(1, 60)]).toEqual([65, 60]);
});

test('a reconcile that overtakes another pull draws what that pull brings, and only then calls back', () => {
  engine.put('steps:pat1', stepsView(cells(0, 7)));
  const seen: unknown[] = [];
  view._refreshFromStore();
  view._afterStoreReconcile(() => seen.push(view._trackOf(1).pattern.steps[7]?.active));
  view._onStoreChanged();
  // Both polls have asked for the generation before the first has pulled anything.
  for (const run of frames.splice(0)) run();
  settle();
  expect(painted).toEqual([[1]]);
  expect(seen).toEqual([true]);
});

test('what waits for an edit is not drawn behind a pull that was under way before it', () => {
  const seen: unknown[] = [];
  engine.put('steps:pat1', stepsView(cells(0, 7)));
  view._onStoreChanged();
  for (const run of frames.splice(0)) run();
  // One answer puts the older pull halfway. The edit then queues behind it, so the callback must
  // wait for a later refresh to read 0.9 and not 0.5.
  engine.answer();
  view._emitTrackEdit('setKitParam', 'pad1', { name: 'gain', value: 0.9 });
  view._afterStoreReconcile(() => seen.push(gain()));
  settle();
  expect(seen).toEqual([0.9]);
});

test.each([0, 1, 2, 3])('what waits for another pattern has it, %i answers into an older pull', (answers) => {
  const seen: unknown[] = [];
  engine.put('automation:pat2', { pad8: [{ id: 'lane1' }] });
  view._onStoreChanged();
  for (const run of frames.splice(0)) run();
  for (let i = 0; i < answers; i++) engine.answer();
  view._holdViewPattern('pat2');
  view._registerCurrentSlotViews();
  view._afterStoreReconcile(() => seen.push(view._lanesOf(view._curSlot, 0)?.length));
  settle();
  expect(seen).toEqual([1]);
});

test('whatever waits runs once, with everything as new as when it was asked for', () => {
  const random = chance(20);
  const pick = (count: number) => Math.floor(random() * count);
  // The spy lets calls through and records which views were given up, so that the check below can
  // excuse them.
  const left = vi.spyOn(view, '_unregisterSnapshotView');
  let late = 0;
  for (let turn = 0; turn < 3000; turn++) {
    const acts = [
      () => engine.answer(),
      () => engine.answer(),
      () => engine.answer(),
      () => {
        for (const run of frames.splice(0)) run();
      },
      () => view._refreshFromStore(),
      () => engine.put(`steps:pat${1 + pick(2)}`, stepsView(cells(turn % 16))),
      () => engine.put('automation:pat2', {}),
      () => {
        // The shown pattern was deleted, or came back.
        const left = meta([head('pat1', 'kit1'), head('pat2', 'kit2')].slice(pick(2)));
        engine.put('meta', left);
        view._onStoreChanged();
      },
      () => {
        view._holdViewPattern(view._snapMeta().slots[0].id);
        view._registerCurrentSlotViews();
        view._refreshFromStore();
      },
      () => {
        const { gen } = engine;
        const shown = ['meta', ...(view._slotViewNames ?? [])].map(String);
        const before = left.mock.calls.length;
        // Counts the callbacks still owed. One that is lost leaves it above 0 at the end, and one
        // that runs twice takes it below.
        late += 1;
        view._afterStoreReconcile(() => {
          late -= 1;
          const since = left.mock.calls.slice(before).map(String);
          for (const name of shown.filter((one) => !since.includes(one))) {
            // Each view shown when the callback was asked for, and not given up since, must be at
            // least as new as the store was then. One missing from the cache counts as -1 and
            // fails even against 0.
            expect(view._snapCache.get(name)?.gen ?? -1, name).toBeGreaterThanOrEqual(engine.genOf(name, gen));
          }
        });
      },
    ];
    acts[pick(acts.length)]();
  }
  settle();
  expect(late).toBe(0);
});

// The changes are functions because this table is built before `beforeEach` has made `engine` and
// `view`.
test.each([
  ['a new kit', () => engine.put('meta', meta([head('pat1', 'kit2')]))],
  ['another pattern', () => view._holdViewPattern('pat2')],
  ['a pattern that the document moved to', () => engine.put('meta', meta([head('pat2', 'kit2')], 'pat2'))],
])('a latched note ends when %s takes its key from the screen; a finger keeps its own', (_, change) => {
  const ended: string[] = [];
  Object.assign(engine, { ready: true, noteOffPad: (track: string, note: number) => ended.push(`${track} ${note}`) });
  view._kbLatched.set(60, { track: 'pad1' });
  view._kbHeld.set(1, { noteNum: 64, fingerEl: null, track: 'pad2' });
  change();
  view._refreshFromStore();
  settle();
  expect([ended, [...view._kbLatched], view._kbHeld.size]).toEqual([['pad1 60'], [], 1]);
});

test('a row patched on the way hides no change that all rows share', () => {
  engine.put('steps:pat1', stepsView(cells(0, 7)));
  engine.put('meta', meta([{ ...head('pat1', 'kit1'), transpose: 5 }, head('pat2', 'kit2')]));
  view._refreshFromStore(() => view._patchStepRows(null));
  view._onStoreChanged();
  settle();
  // A lone `'all'` also shows that the early patch painted nothing, or `[1]` would come before it.
  expect(painted).toEqual(['all']);
});

// No `put` here, so the generation stays the same. `_drawLanded` has to go by the views that
// landed, or the old pattern would stay on the grid.
test('cells that land while the store stands still are drawn all the same', () => {
  view._holdViewPattern('pat2');
  view._registerCurrentSlotViews();
  view._refreshFromStore();
  settle();
  expect(painted).toEqual(['all']);
});

test('a view dropped while its answer is under way is pulled afresh when it is shown again', () => {
  engine.put('steps:pat1', stepsView(cells(1)));
  view._refreshFromStore();
  engine.answer();
  view._holdViewPattern('pat2');
  view._registerCurrentSlotViews();
  settle();
  engine.put('steps:pat1', stepsView(cells(2)));
  view._refreshFromStore();
  settle();
  view._holdViewPattern('pat1');
  view._registerCurrentSlotViews();
  view._refreshFromStore();
  settle();
  expect(
    view
      ._trackOf(1)
      .pattern.steps.slice(0, 3)
      .map((step) => step?.active),
  ).toEqual([false, false, true]);
});

test('a preview shows until the store holds its edit, and never falls back in between', () => {
  view._refreshFromStore();
  // 0.6 is the value that would flash up if the landing pull closed the preview. The ticket has no
  // generation yet, so `_overlayClose` keeps it.
  engine.put('kits:kit1', kit(0.6));
  view._syncParamToKit('pad1', 'gain', 0.9);
  const shown = [gain()];
  // The pull asked for before the edit lands after it was sent, and does not hold it.
  for (let i = 0; i < 2; i++) {
    engine.answer();
    shown.push(gain());
  }
  settle();
  expect([...shown, gain()]).toEqual([0.9, 0.9, 0.9, 0.9]);
  expect(view._overlay).toEqual([]);
});

test('an answer that comes after its view has landed closes the preview at once', () => {
  const ticket = view._editPreview('kits:kit1', [[['name'], 'Mine']]);
  engine.put('kits:kit1', kit(0.7));
  view._refreshFromStore();
  settle();
  expect(view._currentKit()?.name).toBe('Mine');
  // The kit's `put` was the last change, so `engine.gen` equals the generation of the landed view
  // and `_editAnswered` drops the ticket without waiting for another pull.
  view._editAnswered(ticket!, engine.gen);
  expect(view._currentKit()?.name).toBe('Drums');
});

test('refused previews vanish, and one repaint shows the stored values', () => {
  const repaint = vi.spyOn(view, '_reconcileView');
  engine.refuses = true;
  view._syncParamToKit('pad1', 'gain', 0.9);
  view._syncParamToKit('pad1', 'pan', 1);
  expect(view._padParams(0)).toEqual({ gain: 0.9, pan: 1 });
  settle();
  expect(view._padParams(0)).toEqual({ gain: 0.5 });
  // The first refusal schedules the frame and the second only joins `_refusedViews`. The refresh
  // beside them finds nothing landed and the generation unmoved, so it draws nothing.
  expect(repaint).toHaveBeenCalledTimes(1);
});

test('edits name their items first, and none is sent for an item that is gone', () => {
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const sent = [
    view._emitSlotTrackEdit('clearStep', 'pat1', 'pad2', { step: 3 }),
    view._emitSlotTrackEdit('clearStep', 'pat2', 'pad2', { step: 3 }),
    view._emitSlotTrackEdit('clearStep', 'pat9', 'pad2', { step: 3 }),
    view._emitTrackEdit('copyVoice', 'pad77', {}),
    view._emitPatternEdit('clearPattern', null, {}),
  ];
  expect(sent).toEqual([true, false, false, false, false]);
  // Compared as text, because the order of the keys matters here and `toEqual` on objects would
  // ignore it.
  expect(engine.edits.map((edit) => JSON.stringify(edit))).toEqual([
    '{"op":"clearStep","slot":"pat1","pad":"pad2","step":3}',
  ]);
  expect(warned.mock.calls.flat()).toEqual([
    '[ids] clearStep: no track pad2',
    '[ids] clearStep: no pattern pat9',
    '[ids] copyVoice: no track pad77',
    '[ids] clearPattern: no pattern null',
  ]);
  expect(() => view._emitTrackEdit('copyVoice', 2 as unknown as TrackId, {})).toThrow(TypeError);
});

test('a gesture has one undo entry, taken by its first edit and not by a follow', () => {
  view._pushUndo();
  view._pushUndo();
  view._emitEditNoCheckpoint('setCurrentSongPattern', { pattern: 'pat2' });
  view._emitTrackEdit('copyVoice', 'pad1', {});
  view._emitTrackEdit('copyVoice', 'pad2', {});
  // Two `_pushUndo` calls leave one checkpoint. It goes out just before the first `copyVoice`, not
  // before the change of pattern that was sent without one.
  expect(engine.calls).toEqual(['edit setCurrentSongPattern', 'checkpoint', 'edit copyVoice', 'edit copyVoice']);
});

test('a drag sends its last value, at each pause and at its end', () => {
  const knobs = { pad1: view._knobUndo(), pad2: view._knobUndo() };
  const drag = (track: 'pad1' | 'pad2', value: number) => {
    // Inside `inNameOf` there is a speaker, so `_syncParamToKit` holds the edit back instead of
    // sending it. The 16 ms that follow are far less than the pause of 150, so each sample starts
    // the wait anew.
    inNameOf(knobs[track], () => view._syncParamToKit(track, 'gain', value));
    vi.advanceTimersByTime(16);
  };
  const sent = () => engine.edits.splice(0).map(({ pad, value }) => [pad, value]);
  for (const knob of Object.values(knobs)) inNameOf(knob, knob.onBeforeChange);
  for (let i = 0; i < 100; i++) drag('pad1', i);
  expect(sent()).toEqual([]);
  // Each sample drops the ticket of the one before, so a hundred values leave a single preview.
  expect([gain(), view._overlay.length]).toEqual([99, 1]);
  vi.advanceTimersByTime(150);
  expect(sent()).toEqual([['pad1', 99]]);
  drag('pad1', 7);
  drag('pad2', 8);
  drag('pad1', 9);
  expect(sent()).toEqual([]);
  knobs.pad1.onRelease();
  // Letting go of one knob sends what waits for both. pad1 comes first because setting a key again
  // in a Map keeps its place, though its value 9 came after the 8 of pad2.
  expect(sent()).toEqual([
    ['pad1', 9],
    ['pad2', 8],
  ]);
  vi.advanceTimersByTime(1000);
  expect(sent()).toEqual([]);
  // The knob that went on joins its entry, the other has its own.
  expect(engine.calls.filter((call) => call === 'checkpoint')).toHaveLength(2);
});

test('one flush sends all that waits, in its order', () => {
  const draft = () => {
    view._queuedDrafts.delete(draft);
    view._emitEdit('setLanePoints', { slot: 'pat1', pad: 'pad1', lane: 'lane1', points: [] });
    return true;
  };
  view._queuedDrafts.add(draft);
  for (const [track, cc, value] of [
    ['pad2', 74, 1],
    ['pad1', 7, 2],
    ['pad2', 10, 3],
    ['pad2', 74, 4],
  ] as const) {
    view._emitPadCCControlsDebounced(track, 'cc', cc, value);
  }
  inNameOf({}, () => view._syncParamToKit('pad1', 'gain', 1));
  expect([view._flushQueuedEdits(), view._flushQueuedEdits()]).toEqual([true, false]);
  // Knob edits go first, then controllers, then drafts, even though the draft was queued first.
  // Controller 74 of pad2 keeps its first place but sends its last value, 4, and pad2 stays ahead
  // of pad1 as the first one touched.
  expect(engine.edits.map(({ op, pad, ccNum, value }) => [op, pad, ccNum, value].join(' ').trim())).toEqual([
    'setKitParam pad1  1',
    'upsertPadCcControl pad2 74 4',
    'upsertPadCcControl pad2 10 3',
    'upsertPadCcControl pad1 7 2',
    'setLanePoints pad1',
  ]);
});

test.each([
  ['removed from the middle', 'pad2', 1, ['pad1', 'pad3'], 'pad3', 1],
  ['removed from the end', 'pad3', 2, ['pad1', 'pad2'], 'pad2', 1],
  ['moved', 'pad1', 0, ['pad2', 'pad3', 'pad1'], 'pad1', 2],
  ['the only one, removed', 'pad1', 0, [], null, -1],
] as const)('the selected track, %s, hands over to its place', (_, selected, at, left, now, place) => {
  view._selTrack = selected;
  view._selTrackAt = at;
  engine.put('kits:kit1', { ...kit(0.5), pads: pads(...left) });
  view._refreshFromStore();
  settle();
  // The id decides while it still exists: the moved pad1 is followed to place 2. Otherwise the old
  // place does, stepping back to 1 when the last track went, and to -1 when none is left.
  expect([view._selTrack, view._selTrackAt, view.selectedPad]).toEqual([now, place, place]);
});

test('a pattern whose kit is unknown plays, and selects, on the first one', () => {
  view._selTrack = 'pad9';
  view._selTrackAt = 1;
  engine.put('meta', meta([head('pat1', 'kit9')]));
  view._refreshFromStore();
  settle();
  // kit9 is not in the store, so kit1 serves. pad9 is not in that kit either, so its place 1 picks
  // pad2.
  expect([view._curKitId(), view._selTrack, view.selectedPad]).toEqual(['kit1', 'pad2', 1]);
});

test('a deleted pattern gives way to the document’s own choice, whose cells come with the same refresh', () => {
  engine.put('meta', meta([head('pat2', 'kit2')], 'pat2'));
  const landed = vi.fn(() => view._trackOf(0).pattern.steps.length);
  view._refreshFromStore(landed);
  settle();
  expect(landed).toHaveReturnedWith(128);
  expect([view._viewPattern, view._snap('steps:pat1'), view._snap('steps:pat2')?.patternBeats]).toEqual([
    'pat2',
    null,
    4,
  ]);
});

test('with the guard up, whatever was read refuses a write and says where', () => {
  vi.stubGlobal('PELMATRA_SNAPSHOT_GUARD', false);
  view._curSlot;
  view._armSnapshotGuard();
  // `Reflect.set` reports a failed write by returning false, so an error here comes from the guard
  // itself. A missing record becomes a plain object that takes the write, and the expectation then
  // fails.
  const write = (record: object | null | undefined, name: string) => () => Reflect.set(record ?? {}, name, 'x');
  expect(write(view._snapPad(0), 'name')).toThrow('write to kits:kit1.pads[0].name — snapshot data is the store');
  expect(write(view._curSlot.tracks[1], 'swing')).toThrow('write to _snapSlot(0).tracks[1].swing');
  engine.put('steps:pat1', stepsView(cells(0, 7)));
  view._onStoreChanged();
  settle();
  expect([painted, view._trackOf(1).pattern.steps[7]?.active]).toEqual([[[1]], true]);
});

test('an undo that moves to another pattern points at a changed knob, never at a step', () => {
  const slice = (pattern: PatternId, cutoff: number, steps: string): Slice => {
    return { pattern, track: 'pad1', params: { cutoff }, steps: new Map([['pad1', steps]]) };
  };
  const before = slice('pat1', 1, '[1,2]');
  expect(sliceDiff(before, slice('pat1', 1, '[1,3]'))).toEqual({ kind: 'step', track: 'pad1', step: 1 });
  // The steps differ as before, but they belong to two patterns, so there is no single step to
  // point at. Only the cutoff going from 1 to 2 gives the last case something to show.
  expect(sliceDiff(before, slice('pat2', 1, '[1,3]'))).toBeNull();
  expect(sliceDiff(before, slice('pat2', 2, '[1,3]'))).toEqual({ kind: 'param', name: 'cutoff' });
});
