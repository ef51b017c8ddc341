/** The view's own emitters against the real store, which answers when it pleases: what Undo and Redo promise holds. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ProjectStore } from '../../host/engine/store/store';
import { documentText } from '../../host/engine/store/texts';
import { chance, EditSource, OPS } from '../../tests/fixtures/random_edits';
import type { EditName, Edits, PatternId, TrackId } from '../../vocabulary';
import { PelmatraApp } from '../shell/app';
import { viewFields } from '../shell/fields';
import { inNameOf } from '../ui';
import '../arrangement/app_kit_switch';
import '../arrangement/app_kits';
import '../arrangement/app_pattern_nav';
import '../arrangement/app_patterns';
import '../files/app_projects';
import '../grid/app_grid_gestures';
import '../grid/app_grid_tracks';
import '../grid/app_keyboard';
import '../grid/app_note_roads';
import '../grid/app_step_edits';
import '../midi/app_cc_mappings';
import './app_composed';
import './app_edits';
import './app_held_ids';
import './app_model';
import './app_overlay';
import './app_queued_edits';
import './app_reconcile';
import './app_store';
import './app_undo';
import { storeFields } from './fields';

/** Takes calls at once and does them, in their order, when the test lets it. */
class LateStore {
  readonly store = new ProjectStore();
  /**
   * Oldest first. Nothing in here has touched the store yet, so a test decides how far the store
   * has come by the number of times it calls work().
   */
  private readonly waiting: (() => void)[] = [];

  /**
   * Does the oldest waiting call and says whether there was one, which is what ends the loop in
   * settle(). An answer may queue further calls; they go to the end.
   */
  work(): boolean {
    const next = this.waiting.shift();
    next?.();
    return next !== undefined;
  }
  /**
   * The call is evaluated when its turn comes, not when it is made: a snapshot asked for before an
   * edit shows the store without it, and one asked for after shows it. The answer follows at once,
   * in the same turn.
   */
  private take<T>(run: () => T, answer?: (value: T) => void): void {
    this.waiting.push(() => {
      const value = run();
      answer?.(value);
    });
  }
  generation(answer: (gen: number) => void): void {
    this.take(() => this.store.generation, answer);
  }
  snapshot(view: string, answer: (json: string) => void): void {
    this.take(() => this.store.snapshot(view), answer);
  }
  changedViews(since: number, names: string[], answer: (json: string) => void): void {
    this.take(() => this.store.changedViews(String(since), names.join()), answer);
  }
  applyEdit(json: string, answer: (gen: number) => void): void {
    this.take(() => this.store.applyEdit(json), answer);
  }
  /**
   * Gives no answer, yet waits in the same queue, so it still falls between the edits that were
   * sent before it and after it.
   */
  checkpoint(): void {
    this.take(() => this.store.checkpoint());
  }
  undo(answer: (stepped: number) => void): void {
    this.take(() => this.store.undo(), answer);
  }
  redo(answer: (stepped: number) => void): void {
    this.take(() => this.store.redo(), answer);
  }
}

/** Without a lean towards making, most edits would meet an empty project. */
const MAKING = ['createStep', 'toggleStepNote', 'addTrack', 'addLane', 'addEnv'];
/** Where the document is on, only the view's own gestures say. */
const EDITS = OPS.filter((op) => !op.endsWith('SongPattern'));
/**
 * Edits that can sweep away or replace much at once; the random test lets about one in five of
 * those it draws through, which leaves the document room to grow. A `$` binds its own alternative
 * alone: `removeKit` matches, a longer name beginning so does not.
 */
const SWEEPING = /^(remove(Track|Kit$)|clear(Pattern|Track|Step$)|addKit|pastePattern|setSlotKit)/;

let engine: LateStore;
let view: PelmatraApp;
let frames: (() => void)[];

/** What is not loaded here does nothing. */
function quietly<T extends object>(target: T): T {
  // A name that is found nowhere, prototype included, reads as a function that does nothing. Such
  // a member is therefore truthy and returns undefined when called. Getters run with the proxy as
  // `this`, so what they reach for is covered too.
  return new Proxy(target, {
    get: (own, name, self) => (Reflect.has(own, name) ? Reflect.get(own, name, self) : () => {}),
  });
}

/**
 * Lets time, store and frames take turns until a round leaves no frame waiting. The frames are
 * spliced out before they run, so one that is asked for during a frame falls into the next round,
 * after timers and store have had their turn again.
 */
function settle(): void {
  for (;;) {
    vi.advanceTimersByTime(200);
    while (engine.work());
    const frame = frames.splice(0);
    if (frame.length === 0) return;
    for (const run of frame) run();
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  frames = [];
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => frames.push(run));
  vi.stubGlobal('document', { getElementById: () => null, querySelector: () => null, querySelectorAll: () => [] });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  engine = new LateStore();
  engine.store.loadProject('null');
  const ribbon = { layout: () => ({ whites: [{ semi: 0 }] }) };
  const fakes = { engine: quietly(engine), _ribbon: quietly(ribbon), _kbHeld: new Map(), _kbOctaves: () => 2 };
  // The fakes come last and so win over fields of the same name.
  const own = { ...viewFields(), ...storeFields(), ...fakes };
  // Made without running the constructor. The fields are then defined, not assigned, so that each
  // becomes a writable member of this object even where the prototype has an accessor by that
  // name.
  const blank = Object.create(PelmatraApp.prototype);
  for (const [name, value] of Object.entries(own)) {
    Object.defineProperty(blank, name, { value, writable: true, configurable: true });
  }
  view = quietly(blank);
  view._initSnapshotCache();
  view._initSnapshotViews();
  engine.store.onChange(() => view._onStoreChanged());
  settle();
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * As it is saved, but for the pattern that is looked at, since going back to another one is no step, and for the numbers
 * that ids go on from.
 */
function saved(): string {
  // The lazy match ends at the first `},`, so it counts on `nextIds` being flat, on one line and
  // followed by another member. Were it left in, a document whose edits had been undone could
  // still differ by the ids it had used up.
  const { project, counters } = engine.store;
  const cursor = { ...project.cursor, currentSongPattern: 'pat0' } as const;
  return documentText({ ...project, cursor }, counters).replace(/"nextIds":{.*?},/, '');
}

/**
 * Read by place: 0 is how many steps Undo can take, 1 how many Redo can. Without a history
 * snapshot the list is empty, which ride() takes for no steps.
 */
const depths = () => Object.values(view._snap('history') ?? {});

/** Steps as far as it goes; the documents on the way. */
function ride(way: '_undo' | '_redo'): string[] {
  // Begins with the document as it stands, so three steps give four texts. Each text is taken
  // after settling, when the store has done the step.
  const passed = [saved()];
  for (const at = way === '_undo' ? 0 : 1; depths()[at]; settle()) {
    view[way]();
    settle();
    passed.push(saved());
  }
  return passed;
}

/**
 * A step of its own. It settles before it reads the id, because the new track is looked up at the
 * last place of the view's list.
 */
const addTrack = () => {
  view._pushUndo();
  const kind = { kind: 'voice', voiceType: 'drum', defaultNote: 'c4' };
  view._emitEdit('addTrack', { kitId: view._curKitId()!, name: 'Kick', ...kind });
  settle();
  return view._trackIdAt(view._trackCount - 1)!;
};

/** A control under a finger: it tells the view of everything in its own name. */
function control() {
  // The empty object is the control's identity: two controls made here count as two hands even if
  // they turn the same knob. Both callbacks come from one _knobUndo() call and have to stay
  // together.
  const { onBeforeChange, onRelease } = view._knobUndo();
  const name = {};
  const tell = (what: () => void) => inNameOf(name, what);
  return { grab: () => tell(onBeforeChange), tell, lift: onRelease };
}

test('two thumbs turn two knobs: an edit at each lift, and a step for each knob', () => {
  const [one, other] = [addTrack(), addTrack()];
  // Set after both tracks are made, so their edits are not counted. The view holds a proxy of this
  // same engine and reads the method through it, so its calls reach the spy.
  const sent = vi.spyOn(engine, 'applyEdit');
  const gains = () => [0, 1].map((place) => view._padParams(place).gain);
  const before = gains();
  const hands = [control(), control()];
  for (const { grab } of hands) grab();
  for (let i = 1; i <= 50; i++) {
    if (i <= 25) hands[0].tell(() => view._syncParamToKit(one, 'gain', i / 100));
    hands[1].tell(() => view._syncParamToKit(other, 'gain', i / 50));
    vi.advanceTimersByTime(16);
    // The first thumb lifts long before the second.
    if (i === 25) hands[0].lift();
  }
  hands[1].lift();
  settle();
  // Seventy-five writes, 25 and 50, leave as three edits. The last values are 25 / 100 and 50 /
  // 50.
  expect([gains(), sent.mock.calls.length]).toEqual([[0.25, 1], 3]);
  view._undo();
  settle();
  expect(gains()).toEqual([0.25, before[1]]);
  view._undo();
  settle();
  expect(gains()).toEqual(before);
});

test('whatever two thumbs do at once, each gesture is one step and takes back nothing of the other', () => {
  const track = addTrack();
  const [slot, kit] = [view._viewPattern!, view._curKitId()!];
  /** Writes a value from 1 to 9, never the one it began at, and reads it. */
  const controls: Record<string, [write: (value: number) => void, read: () => unknown]> = {
    knob: [(value) => view._syncParamToKit(track, 'gain', value / 11), () => view._padParams(0).gain],
    effect: [
      (value) => view._kitFxKnobWrite(kit, 'reverbMix', value / 11),
      () => engine.store.project.kits[kit].fxParams.reverbMix,
    ],
    BPM: [(value) => view._emitPatternEdit('setSlotBpm', slot, { bpm: 60 + value }), () => view._snapCurSlot.bpm],
    steps: [
      (value) => view._emitSlotTrackEdit('setTrackSteps', slot, track, { steps: 20 + value }),
      () => view._curSlot.tracks[0].steps,
    ],
    grid: [
      (value) => view._applyStepCreate(track, value, 1),
      () => view._patOf(view._curSlot, 0)?.steps.filter(({ active }) => active).length,
    ],
  };
  // Five names give 25 ordered pairs. Five pair a control with itself and four more begin with the
  // grid, which leaves 16: both orders of the four held controls, and each of these with a grid
  // tap in its midst.
  const pairs = Object.keys(controls).flatMap((one) => Object.keys(controls).map((other) => [one, other]));
  for (const [one, other] of pairs.filter(([one, other]) => one !== other && one !== 'grid')) {
    const read = () => [one, other].map((name) => controls[name][1]());
    const [first, second] = [control(), control()];
    const move = (hand: typeof first, name: string, value: number) => {
      hand.tell(() => controls[name][0](value));
      // Long enough for what is held back to go out.
      vi.advanceTimersByTime(200);
    };
    // Taken anew for each pair. The pair before has undone its two steps, so the values start from
    // the same place again.
    const [before, deep] = [read(), depths()[0]];
    first.grab();
    move(first, one, 1);
    // A tap on the grid is a whole gesture by itself: it makes cell 3 once, while the first
    // control is held, and the loop below leaves it alone.
    if (other === 'grid') controls.grid[0](3);
    else second.grab();
    // The values differ between the hands: the first goes through 2, 3, 4 and the second through
    // 5, 6, 7. With BPM first and the knob second, the pair ends at 65 and 7 / 11, since the first
    // moves once more, to 5, after the second has lifted.
    for (const value of [2, 3, 4]) {
      move(first, one, value);
      if (other !== 'grid') move(second, other, value + 3);
    }
    second.lift();
    move(first, one, 5);
    first.lift();
    settle();
    const after = read();
    expect(depths()[0] - deep, `${one} ${other}`).toBe(2);
    view._undo();
    settle();
    // What goes first is the gesture that began later, although the other one ended last. The
    // first control keeps its final value, including the move it made after the second had lifted.
    expect(read(), `${one} ${other}`).toEqual([after[0], before[1]]);
    view._redo();
    settle();
    expect(read(), `${one} ${other}`).toEqual(after);
    // Both are asked for before the store has answered either, so the second may not lean on the
    // outcome of the first.
    for (const _ of [1, 2]) view._undo();
    settle();
    expect(read(), `${one} ${other}`).toEqual(before);
  }
});

test('a slider that was back where it began goes on in a step of its own, whatever the other thumb has done', () => {
  const track = addTrack();
  const bpm = () => view._snapCurSlot.bpm ?? 0;
  const cells = () => view._patOf(view._curSlot, 0)?.steps.filter(({ active }) => active).length;
  const before = bpm();
  const { grab, tell, lift } = control();
  const slide = (by: number) =>
    tell(() => view._emitPatternEdit('setSlotBpm', view._viewPattern!, { bpm: before + by }));
  // Nothing settles until the slider is lifted, so the store has answered none of these edits
  // while they are made. By the time the cell is drawn, the slider has gone to 1 and back to 0,
  // which adds up to no change.
  grab();
  slide(1);
  slide(0);
  view._applyStepCreate(track, 3, 1);
  slide(5);
  lift();
  settle();
  expect([bpm(), cells()]).toEqual([before + 5, 1]);
  view._undo();
  // Takes back the slide to 5 alone. The cell was drawn in between and stays, so the slider's move
  // after it cannot have been joined to what it did before.
  settle();
  expect([bpm(), cells()]).toEqual([before, 1]);
});

test('a value typed together with a controller for it is one step, for a track and for a kit', () => {
  const track = addTrack();
  const kit = view._curKitId()!;
  const form = { kind: 'cc', address: 74, bend: 'full', inMin: 0, inMax: 100, inCurve: 'lin' } as const;
  // The depth before both dialogs. They follow each other without settling, so what parts them
  // into steps is the grab and lift of each.
  const [undoable] = depths();
  for (const [write, mapping] of [
    [() => view._syncParamToKit(track, 'gain', 0.3), view._padCCConfig(track, 'gain', 0, 4)],
    [() => view._kitFxKnobWrite(kit, 'reverbMix', 0.3), view._kitFxCCConfig(kit, 'reverbMix', 0, 1)],
  ] as const) {
    const dialog = control();
    dialog.grab();
    dialog.tell(write);
    dialog.tell(() => mapping?.setCtrl(form));
    dialog.lift();
  }
  settle();
  const { pads, ccMap, fxParams } = engine.store.project.kits[kit];
  const { gain } = pads[track].params;
  expect([gain, pads[track].ccMap?.gain?.cc, fxParams.reverbMix, ccMap.reverbMix?.cc]).toEqual([0.3, 74, 0.3, 74]);
  // Four edits, a value and a mapping in each dialog, come to two steps.
  expect(depths()[0] - undoable).toBe(2);
});

test('a knob that was only touched, another pattern and another octave cost no redo', () => {
  const track = addTrack();
  view._pushUndo();
  view._emitEdit('addSongPattern', { name: '', cloneFrom: view._viewPattern });
  settle();
  const notes = (noteNum: number) => ({ notes: [{ noteNum }] });
  // The first round grabs and lifts without a write; the second writes 0.4, the value that the
  // undo has just brought back. Either way the step to 0.6 has to remain for Redo.
  for (const touched of [[], [0.4]]) {
    view._syncParamToKit(track, 'gain', 0.4);
    view._pushUndo();
    view._syncParamToKit(track, 'gain', 0.6);
    settle();
    view._undo();
    settle();
    const knob = control();
    knob.grab();
    for (const value of touched) knob.tell(() => view._syncParamToKit(track, 'gain', value));
    knob.lift();
    view._focusRibbonOctave(notes(24));
    view._navigateToSlot(0);
    view._focusRibbonOctave(notes(90));
    view._navigateToSlot(1);
    settle();
    // One step to redo, as before the knob was touched: a gesture that had opened a step of its
    // own would have emptied the list.
    expect(depths()[1]).toBe(1);
    view._redo();
    settle();
    expect(view._padParams(0).gain).toBe(0.6);
  }
});

test('an empty step that the next one takes away comes back with the undo of that', () => {
  const [one, other] = [addTrack(), addTrack()];
  const steps = () =>
    [0, 1].map((pad) => view._patOf(view._curSlot, pad)!.steps.flatMap(({ active }, i) => (active ? i : [])));
  for (const begin of [
    () => view._applyStepCreate(other, 5, 1),
    () => view._applyStepMove(other, 5, 6),
    () => view._selectTappedStep(other, 7, 1),
  ]) {
    // Makes a cell with a note and then toggles that same note off, which leaves the cell active
    // and empty. `before` is the document with that empty cell in it.
    view._applyStepCreate(one, 2, 1);
    settle();
    const [{ noteNum }] = view._patOf(view._curSlot, 0)!.steps[2].notes;
    view._pushUndo();
    view._emitSlotTrackEdit('toggleStepNote', view._viewPattern, one, { step: 2, noteNum, velocity: 1 });
    settle();
    const before = saved();
    begin();
    settle();
    // The gesture on the other track has taken the empty cell along. Both changes belong to one
    // step, so a single undo has to give back the very same text.
    expect(steps()[0]).toEqual([]);
    view._undo();
    settle();
    expect(saved()).toBe(before);
    // Leaves the outcome standing for the next way to begin: the second one moves the cell 5 that
    // the first has made.
    view._redo();
    settle();
  }
});

test('a cell that a quick key has emptied goes with the selection, and one with notes costs no redo', () => {
  const track = addTrack();
  const made = () => view._patOf(view._curSlot, 0)!.steps.flatMap(({ active }, i) => (active ? i : []));
  // The engine has come this far by the time of the key, and by the time of the next cell.
  for (let calls = 0; calls <= 12; calls++) {
    view._selectTappedStep(track, 2, 1);
    // With 0 the key comes before the store has done anything for the tap; higher counts let more
    // of the queue through. Once the queue is empty, further calls change nothing.
    for (let call = 0; call < calls; call++) engine.work();
    view._pushUndo();
    view._stepEntryToggleNote(track, 2, 60, 1);
    for (let call = 0; call < calls; call++) engine.work();
    view._selectTappedStep(track, 5, 1);
    settle();
    expect(made(), `${calls} calls`).toEqual([5]);
    view._selectTappedStep(track, 7, 1);
    settle();
    view._undo();
    settle();
    // Cell 5 has notes, so choosing it and leaving it for its track sends nothing that counts as
    // an edit: the undone cell 7 can still be redone.
    view._selectTappedStep(track, 5, null);
    view._selectPad(track);
    settle();
    expect([made(), depths()[1]]).toEqual([[5], 1]);
    view._clearTappedStep(track, 5);
    settle();
  }
});

test.each(['_undo', '_redo'] as const)(
  'a cell that is chosen behind %s stays chosen, unless that has taken it away',
  (step) => {
    const track = addTrack();
    // The engine has come this far by the time of the tap.
    for (let calls = 0; calls <= 12; calls++) {
      for (const [cell, emptied, kept] of [
        [5, 1, 5],
        [2, null, -1],
      ] as const) {
        view._applyStepCreate(track, 2, 1);
        settle();
        // Redo needs a step that takes cell 2 away, as undoing its making does. So the cell is
        // made, cleared and brought back by an undo, and the redo clears it again.
        if (step === '_redo') {
          view._clearTappedStep(track, 2);
          settle();
          view._undo();
          settle();
        }
        view[step]();
        for (let call = 0; call < calls; call++) engine.work();
        const there = view._patOf(view._curSlot, 0)!.steps[cell].active;
        // Cell 5 is tapped in any case and has to stay chosen. Cell 2 is tapped while the view
        // still shows it; once it is seen to be gone there is nothing to tap, and the expected -1
        // holds without it.
        if (there || emptied) view._selectTappedStep(track, cell, emptied);
        settle();
        expect(view.selectedStep, `${calls} calls, cell ${cell}`).toBe(kept);
        view._clearTappedStep(track, 5);
        settle();
      }
    }
  },
);

test.each([
  ['nothing else', (): void => {}, 3, 'step'],
  ['another panel', (): void => void (view.sidebarMode = 'pattern'), 3, 'pattern'],
  ['its track', (): void => view._selectPad(view._selTrack!), -1, 'pad'],
  ['another cell', (): void => view._selectTappedStep(view._selTrack!, 5, 1), 5, 'step'],
] as const)(
  'a cell that is made, undone and redone is selected again where %s was chosen',
  (_, choose, step, panel) => {
    const track = addTrack();
    // Cell 3 is made last, so it is the one that the undos take out of the selection and the redos
    // may bring back.
    for (const cell of [5, 3]) {
      view._applyStepCreate(track, cell, 1);
      view._stepEntryToggleNote(track, cell, 60, 1);
      settle();
    }
    for (let back = 0; back < 2; back++) view._undo();
    settle();
    expect(view.selectedStep).toBe(-1);
    // Chosen while the cell is gone. A choice of track or cell made here outranks the memory of
    // cell 3, while another panel keeps its place and lets the cell be selected behind it.
    choose();
    for (let on = 0; on < 2; on++) view._redo();
    settle();
    expect([view.selectedStep, view.sidebarMode]).toEqual([step, panel]);
  },
);

test('after a look at a kit without tracks the keys play the same track again, and no cell is selected', () => {
  const [, second] = [addTrack(), addTrack()];
  view._bootSidebarPending = false;
  view._holdSelectedTrack(second);
  view._selectTappedStep(second, 3, null);
  view._pushUndo();
  view._addPattern({ kit: 'new' });
  settle();
  // The new pattern's kit has no tracks, so there is nothing to hold a selection.
  expect([view._selTrack, view.selectedStep]).toEqual([null, -1]);
  view._undo();
  settle();
  // The track is held by id and the pad is its place: the second of two tracks sits at 1. The cell
  // does not come back with them.
  expect([view._selTrack, view.selectedPad, view.selectedStep]).toEqual([second, 1, -1]);
});

test('another project that takes the place of the shown one leaves no panel of a step that it does not have', () => {
  view._selectTappedStep(addTrack(), 3, null);
  expect(view.sidebarMode).toBe('step');
  // Goes to the store itself, past the queue, so whatever the tap has sent is still waiting when
  // the project is replaced.
  engine.store.loadProject(engine.store.saveProject());
  view._showReplacedProject();
  settle();
  expect([view.sidebarMode, view.selectedStep]).toEqual(['pad', -1]);
});

/** Tells of a selection that nobody made: the next key would write there, or be silent. */
function watchSelection(): () => string[] {
  // Patterns seen at some check so far. `away` holds those of them that were not in view when the
  // last cell was chosen. Say A and B have been seen and a cell is chosen in A: finding it
  // selected in B is strange, while a pattern C added later may carry it.
  const shown = new Set<PatternId | null>();
  let chosen: unknown[] = [];
  let away = new Set(shown);
  view._bootSidebarPending = false;
  const take = view._takeStep;
  // Laid over the view's own method, which still does the work first. The cell is noted
  // afterwards, as the track and step that were asked for.
  view._takeStep = (...cell) => {
    take.apply(view, cell);
    chosen = cell;
    away = new Set([...shown].filter((pattern) => pattern !== view._viewPattern));
  };
  return () => {
    const { _viewPattern: pattern, _selTrack: track, selectedStep: step } = view;
    shown.add(pattern);
    // Only a pattern that was added since may have taken the cell along.
    const strange = step >= 0 && (`${chosen}` !== `${[track, step]}` || away.has(pattern));
    // A missing track is fine where the kit has no pads; with pads there, the keys would have
    // nothing to play.
    const silent = track === null && view._kitOf(pattern)?.pads?.length;
    return [strange ? `${pattern} ${track} ${step}, chosen ${chosen}` : [], silent ? 'no track' : []].flat();
  };
}

const GESTURES = Number(process.env.UNDO_GESTURES ?? 300);

test(`${GESTURES} gestures by chance: undo and redo pass the same documents, and every step changes one`, {
  timeout: 600_000,
}, () => {
  // The gestures and the edit source draw from this one generator, so an added or removed draw
  // changes what follows it under the same seed.
  const random = chance(Number(process.env.UNDO_SEED ?? 11));
  const source = new EditSource(random);
  // With null among the choices there is something to pick even from a kit without tracks. Callers
  // take it as no gesture.
  const track = () => source.one<TrackId | null>([null, ...view._snapPads().map(({ id }) => id)]);
  const turn = (write: (value: number) => void, from: number) => {
    const { grab, tell, lift } = control();
    const to = (value: () => number) => () => tell(() => write(value()));
    // A turn is a list of moves still to be made, so that two hands can be mixed. No sample at all
    // is a knob merely touched. Each value is drawn when its move runs, and about three turns in
    // ten end by writing `from`, the way back to a start.
    const samples = Array.from({ length: source.one([0, 1, 4]) }, () => to(() => source.whole(0, 10) / 10));
    return [grab, ...samples, ...(random() < 0.3 ? [to(() => from)] : []), lift];
  };
  const knob = () => {
    const pad = track();
    if (!pad) return [];
    const name = source.one(['gain', 'pan', 'osc1Gain']);
    const from = Number(view._padParams(view._viewedPos(pad) ?? -1)[name] ?? 0.5);
    return turn((value) => view._syncParamToKit(pad, name, value), from);
  };
  const effect = () => {
    const kit = view._curKitId();
    return kit ? turn((value) => view._kitFxKnobWrite(kit, 'reverbMix', value), 0.5) : [];
  };
  /** It sends every sample. */
  const slider = () => {
    const [slot, pad] = [view._viewPattern!, track()];
    if (!pad || random() < 0.5)
      return turn((value) => view._emitPatternEdit('setSlotBpm', slot, { bpm: 100 + 10 * value }), 2);
    // Samples from 0 to 1 give 4 to 14 steps, and 100 to 110 BPM above. The value to return to
    // lies outside these ranges: 1.2 gives 16 steps and 2 gives 120 BPM.
    return turn((value) => view._emitSlotTrackEdit('setTrackSteps', slot, pad, { steps: 4 + 10 * value }), 1.2);
  };
  const draw = () =>
    Array.from({ length: source.whole(1, 3) }, () => () => {
      const pad = track();
      if (pad) view._applyStepCreate(pad, source.whole(0, 7), 1);
    });
  /** Of the selected step, which the next one then takes away. */
  const takeNotes = () => {
    const { selectedPad, selectedStep: step, _selTrack: pad } = view;
    // With no step selected the index is -1, no notes are found, and this push is left without an
    // edit.
    view._pushUndo();
    for (const { id: note } of view._patOf(view._curSlot, selectedPad)?.steps[step]?.notes ?? [])
      view._emitSlotTrackEdit('removeStepNote', view._viewPattern, pad, { step, note });
  };
  /** Undo or Redo came in the middle of a gesture. */
  let stepped = false;
  const gestures: (() => unknown)[] = [
    () => {
      view._pushUndo();
      for (let edits = source.whole(1, 3); edits > 0; edits--) {
        // Drawn against the store's own project, as far as the queue has got, and not against what
        // the view shows. Half of the draws lean towards making.
        const { op, ...fields } = source.next(engine.store.project, source.one(random() < 0.5 ? MAKING : EDITS));
        if (!SWEEPING.test(String(op)) || random() < 0.2)
          view._emitEdit(op as EditName, fields as unknown as Edits[EditName]);
      }
    },
    () => {
      // Two thumbs, each in its own time.
      const hands = [source.one([knob, slider])(), source.one([knob, effect, slider, draw])()];
      while (hands.some((moves) => moves.length > 0)) {
        // May pick a hand that has finished; then only time passes. After each pick there is a 2
        // in 100 chance of an undo or redo while a control may still be held.
        source.one(hands).shift()?.();
        vi.advanceTimersByTime(source.one([1, 16, 200]));
        if (random() >= 0.02) continue;
        view[source.one(['_undo', '_redo'] as const)]();
        stepped = true;
      }
    },
    () => view._navigateToSlot(source.whole(0, view._snapMeta().slots.length - 1)),
    () => {
      const pad = track();
      if (pad) view._selectTappedStep(pad, source.whole(0, 7), null);
    },
    () => {
      const pad = track();
      if (pad) view._applyStepCreate(pad, source.whole(0, 7), source.whole(1, 2));
    },
    takeNotes,
    () => view[source.one(['_undo', '_redo'] as const)](),
    () => {
      view._pushUndo();
      view._addPattern(source.one([{ cloneFrom: view._viewPattern ?? undefined }, { kit: 'new' as const }, {}]));
    },
    () => {
      view._pushUndo();
      // Half of the time nothing follows the push, and a push alone must not become a step.
      if (random() < 0.5) view._deletePattern(source.one(view._snapMeta().slots).id);
    },
    () => view._applySlotKitSwitch(view._viewPattern!, view._curSlot, source.one(view.kits).id),
  ];
  const wrong = watchSelection();
  for (let gesture = 1; gesture <= GESTURES; gesture++) {
    source.one(gestures)();
    const met = wrong();
    // The store comes a random way, up to 12 calls, and the selection is checked after each: a
    // wrong one may last only until the next answer.
    for (let calls = source.whole(0, 12); calls > 0; calls--) {
      engine.work();
      met.push(...wrong());
    }
    if (random() < 0.5) for (const run of frames.splice(0)) run();
    expect([...met, ...wrong()], `gesture ${gesture}`).toEqual([]);
    // Nine gestures in ten leave calls and frames in flight for the next one. At every tenth all
    // is settled and the history examined, 30 times in 300 gestures.
    if (gesture % 10) continue;

    settle();
    // A step goes back to what stood when its gesture began.
    takeNotes();
    settle();
    const [began, deep] = [saved(), depths()[0]];
    stepped = false;
    source.one(gestures)();
    settle();
    // A gesture may make several steps or none, and an undo makes this negative. From 12 to 14,
    // for example, two undos have to lead back to `began`.
    const steps = depths()[0] - deep;
    for (let step = 0; step < steps; step++) {
      view._undo();
      settle();
    }
    // Full, the history says no more how many steps there were.
    if (steps > 0 && !stepped && deep + steps < 200) expect(saved(), `gesture ${gesture}`).toBe(began);
    expect(engine.store.project.cursor.currentSongPattern, `gesture ${gesture}`).toBe(view._viewPattern);
    // Goes to the newest end first, so that the ways down and up both cover the whole history. The
    // way up is reversed to put the same document at the same place in both lists.
    ride('_redo');
    const down = ride('_undo');
    const up = ride('_redo').reverse();
    const said = `after ${gesture} gestures`;
    expect(down.length, said).toBe(up.length);
    // Compares by place, so a failure names the first step that differs instead of printing two
    // long documents.
    expect(
      down.findIndex((text, i) => text !== up[i]),
      said,
    ).toBe(-1);
    // Two equal neighbours would be a step that changed nothing. The last text is compared with
    // undefined and cannot match.
    expect(
      down.findIndex((text, i) => text === down[i + 1]),
      said,
    ).toBe(-1);
  }
  // The history ends at 200 steps.
  expect(depths()[0]).toBeGreaterThan(Math.min(GESTURES / 10, 100));
});
