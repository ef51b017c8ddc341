/*
 * Drives a ProjectStore through edits written as JSON text and checks what comes of them in the
 * project tree, the views and the history. A bench holds a store of its own, so no test sees the
 * edits of another; within one test the edits build on each other and their order matters. Edits
 * change the tree by replacing it, which is why `toBe` against an earlier project proves that
 * nothing was touched, while `toEqual` only compares contents. A call to `checkpoint` marks where
 * the next gesture begins, and edits without one before them join what came before instead of
 * adding an undo step.
 */
import { describe, expect, it, vi } from 'vitest';
import type { CurvePoint, Project, Step, TrackId } from '../../../vocabulary';
import { curveValueAt, padParamValue } from '../../../vocabulary';
import { Envelope } from '../../sound/modulation/envelope';
import { type BranchRow, changedBranches } from './branches';
import { Ids } from './ids';
import { readDocument } from './load';
import { kitPart, opened, patternPart, voicePart, withKitFrom, withPatternFrom } from './parts';
import { ProjectStore, replayed } from './store';
import { documentText } from './texts';
import { withSteps } from './tree';
import { RIG_DEFAULTS } from './views';

type Fields = Record<string, unknown>;

/** A fresh project with `tracks` drum tracks on its only kit, and short ways to edit and look at it. */
class Bench {
  readonly store = new ProjectStore();
  /**
   * Kept from the moment the bench was built. Adding a pattern moves the cursor to the new one,
   * but `cell` and `steps` go on working on this one.
   */
  readonly slot: Project['cursor']['currentSongPattern'];

  /**
   * The text 'null' stands for having no document and gives a fresh project. It must be loaded
   * before the slot is read and before tracks are added, since the store has no project until then
   * and refuses edits.
   */
  constructor(tracks = 2) {
    this.store.loadProject('null');
    this.slot = this.project.cursor.currentSongPattern;
    for (let track = 0; track < tracks; track++) this.addTrack();
  }

  get project(): Project {
    return this.store.project;
  }

  /**
   * Read anew on each call from the first pattern. After `addKit` or `copyKit` on that pattern it
   * names the new kit, and `tracks` follows it, so a test that needs the earlier kit has to note
   * its id first.
   */
  get kitId() {
    return this.project.patterns[0].kitId;
  }

  get tracks(): readonly TrackId[] {
    return this.project.kits[this.kitId].order;
  }

  /**
   * The default note c4 is the pitch that a step gets when it names none; it shows up as noteNum
   * 60 in the tests on cells.
   */
  addTrack(kind = 'voice', kitId: string = this.kitId): number {
    return this.edit('addTrack', { kitId, name: 'Kick', kind, voiceType: 'drum', defaultNote: 'c4' });
  }

  /**
   * Gives back 0 when the store refuses the edit and a number above 0 when it takes it, even if
   * the value was there already. Fields that are undefined drop out of the JSON text, so the store
   * sees them as not given.
   */
  edit(op: string, fields: Fields = {}): number {
    return this.store.applyEdit(JSON.stringify({ op, ...fields }));
  }

  /** An edit of the first track in the first pattern. */
  cell(op: string, fields: Fields = {}, pad: string = this.tracks[0]): number {
    // The given fields are spread last, so a test may name another slot or pad in them. The slot
    // and pad go along even with operations that have no use for them.
    return this.edit(op, { slot: this.slot, pad, ...fields });
  }

  /**
   * A track without a list of cells reads as empty here. That is also what a test sees right after
   * a track was added to a kit of its own.
   */
  steps(track = this.tracks[0]): readonly (Step | null)[] {
    return this.project.cells[this.slot][track] ?? [];
  }

  /** The views that the next changes move. */
  moving(change: () => unknown): string[] {
    // The generation has to be taken before the change, while the names are gathered after it, so
    // that kits and patterns which the change itself brings are asked for too. Callers compare the
    // answer as a list, so its order counts: general views first, then kits, then the views of
    // each pattern.
    const { generation } = this.store;
    change();
    const { project } = this;
    const names = [
      ...['meta', 'kits', 'song', 'samples', 'midi'],
      ...project.kitIndex.map(({ id }) => `kits:${id}`),
      ...project.patterns.flatMap(({ id }) => [`steps:${id}`, `automation:${id}`]),
    ];
    return Object.keys(JSON.parse(this.store.changedViews(String(generation), names.join())).views);
  }

  get depths(): [number, number] {
    // The history view holds both depths; the pair reads as steps to undo, then steps to redo. [2,
    // 0] means two steps back and none forward.
    const { undoDepth, redoDepth } = JSON.parse(this.store.snapshot('history')).data;
    return [undoDepth, redoDepth];
  }
}

/**
 * Names no pitch, so the track's default note decides which one is played.
 */
const note = { span: 1, velocity: 0.8 };

describe('views', () => {
  // The last column is a function because slot and kit ids exist only once the row's bench has
  // been built.
  it.each<[string, string, Fields, (bench: Bench) => string[]]>([
    ['a knob', 'setKitParam', { name: 'gain', value: 0.3 }, ({ kitId }) => [`kits:${kitId}`]],
    ['a cell', 'createStep', { step: 4, ...note }, ({ slot }) => [`steps:${slot}`]],
    ['a tempo', 'setSlotBpm', { bpm: 99 }, () => ['meta']],
    ['a track length', 'setTrackSteps', { steps: 12 }, ({ slot }) => ['meta', `steps:${slot}`]],
    ['a mute', 'togglePadMuted', {}, ({ kitId }) => [`kits:${kitId}`]],
    ['a lane', 'addLane', { lane: { target: 'gain' } }, ({ slot }) => [`automation:${slot}`]],
    ['a kit name', 'setKitName', { kitId: 'kit1', name: 'Drums' }, () => ['kits', 'kits:kit1']],
  ])('%s moves what shows it and nothing else', (_what, op, fields, views) => {
    const bench = new Bench();
    // The second pattern gives the edit something to leave alone: its steps and automation views
    // are asked for as well and must not show up in the answer.
    bench.edit('addSongPattern', { name: '', cloneFrom: bench.slot });
    expect(bench.moving(() => bench.cell(op, fields))).toEqual(views(bench));
  });

  it('a value sent again moves its own view, and leaves history alone', () => {
    const bench = new Bench();
    bench.store.checkpoint();
    bench.cell('setKitParam', { name: 'gain', value: 0.3 });
    bench.store.checkpoint();
    bench.cell('setKitParam', { name: 'gain', value: 0.4 });
    // Gain went to 0.3 and then 0.4 in two gestures, so this leaves it at 0.3 with one step each
    // way. Sending 0.3 once more is then an edit without effect on the tree, and the step that
    // leads on to 0.4 must survive it.
    bench.store.undo();
    const { project, depths } = bench;
    bench.store.checkpoint();
    expect(
      bench.moving(() => expect(bench.cell('setKitParam', { name: 'gain', value: 0.3 })).toBeGreaterThan(0)),
    ).toEqual([`kits:${bench.kitId}`]);
    // The edit was answered as taken and its view moved, yet the tree is the very same object, not
    // merely an equal one.
    expect(bench.project).toBe(project);
    expect(bench.depths).toEqual(depths);
  });

  it('answer nothing before there is a project, and never a view that does not exist', () => {
    const store = new ProjectStore();
    expect(store.snapshot('meta')).toBe('null');
    expect(store.applyEdit('{"op":"setProjectName","name":"x"}')).toBe(0);
    // A generation of -1 lies before anything the store has, so each view that has data answers.
    // Without a project that leaves midi and history. The name 'constructor' is one that plain
    // objects inherit, so a careless lookup by name would find something under it.
    expect(JSON.parse(store.changedViews('-1', 'meta,midi,history,kits:kit1,constructor')).views).toEqual({
      midi: { gen: 1, data: expect.objectContaining({ midiInputId: '', ccTakeover: 'jump' }) },
      history: { gen: 1, data: { undoDepth: 0, redoDepth: 0 } },
    });
    expect(store.saveProject()).toBe('null');
  });

  it('shade cells by the beat they begin on', () => {
    const bench = new Bench();
    // Each call sets the length of the same track and then reads one digit per cell from the steps
    // view. At 16 cells a 1 comes back every four cells with a 2 half way between; in the first
    // eight of 32 the 2 stands at cell 4 and a 3 at cells 2 and 6.
    const shade = (fields: Fields) => {
      bench.cell('setTrackSteps', fields);
      return JSON.parse(bench.store.snapshot(`steps:${bench.slot}`)).data.tracks[bench.tracks[0]].shade;
    };
    expect(shade({ steps: 16 })).toBe('1020102010201020');
    expect(shade({ steps: 4 })).toBe('0000');
    expect(shade({ steps: 32 }).slice(0, 8)).toBe('10302030');
  });
});

describe('history', () => {
  it('a refused edit behind a checkpoint leaves no entry', () => {
    const bench = new Bench();
    // A checkpoint alone makes no entry; the first edit that changes something does. Clearing an
    // empty cell is refused, so two checkpoints and one created step add up to a single entry.
    bench.store.checkpoint();
    expect(bench.cell('clearStep', { step: 0 })).toBe(0);
    bench.store.checkpoint();
    bench.cell('createStep', { step: 0, ...note });
    expect(bench.depths).toEqual([1, 0]);
  });

  it('the view that follows the music costs no redo', () => {
    const bench = new Bench();
    bench.edit('addSongPattern', { name: '' });
    bench.store.checkpoint();
    bench.cell('createStep', { step: 0, ...note });
    bench.store.undo();
    // Adding the pattern had moved the cursor away from `slot`, so this edit does change the
    // project. It comes after an undo, where an ordinary edit would throw the redo away.
    bench.edit('setCurrentSongPattern', { pattern: bench.slot });
    expect(bench.store.redo()).toBe(1);
    expect(bench.steps()[0]?.notes).toHaveLength(1);
  });

  it.each<[string, string, Fields]>([
    ['looking at another pattern', 'setCurrentSongPattern', { pattern: 'pat1' }],
    ['an edit that the view makes on its own', 'setOctave', { octave: 2, aside: true }],
  ])('%s costs no redo, even behind a gesture that changed nothing', (_what, op, fields) => {
    const bench = new Bench();
    bench.edit('addSongPattern', { name: '', cloneFrom: bench.slot });
    for (const bpm of [100, 110]) {
      bench.store.checkpoint();
      bench.edit('setSlotBpm', { slot: bench.slot, bpm });
    }
    // The two tempo gestures leave two steps, and this makes them one back and one forward. The
    // next checkpoint opens a gesture that changes nothing, so the edit after it is the first
    // thing to come, and it must neither fill that gesture nor drop the redo.
    bench.store.undo();
    bench.store.checkpoint();
    bench.edit(op, fields);
    expect(bench.depths).toEqual([1, 1]);
    // The gesture may still go on, and what it then does is its own.
    bench.edit('setSlotBpm', { slot: bench.slot, bpm: 120 });
    // Tempo 120 fills the gesture that was still open: it joins 100 as the second step back, and
    // the way forward to 110 is gone.
    expect(bench.depths).toEqual([2, 0]);
  });

  it('a gesture that comes back to where it began is no step, and neither is what tidying up has undone', () => {
    const bench = new Bench();
    const gain = (value: number) => bench.cell('setKitParam', { name: 'gain', value });
    bench.store.checkpoint();
    gain(0.3);
    bench.store.checkpoint();
    gain(0.7);
    gain(0.3);
    // From 0.3 to 0.7 and back leaves the second gesture without effect, so only the first one
    // counts. The gesture is still open, which is why 0.9 makes it a step after all without
    // another checkpoint.
    expect(bench.depths).toEqual([1, 0]);
    gain(0.9);
    expect(bench.depths).toEqual([2, 0]);
    bench.store.undo();

    bench.cell('setTrackSteps', { steps: 8 });
    bench.store.checkpoint();
    bench.cell('createStep', { step: 0, ...note });
    const [id] = bench.steps()[0]?.notes.map((one) => one.id) ?? [];
    bench.store.checkpoint();
    bench.cell('removeStepNote', { step: 0, note: id });
    bench.store.checkpoint();
    bench.cell('clearStep', { step: 0 });
    bench.store.undo();
    // The undo had brought back an entry without notes. Tidying it away by an edit that stands
    // aside from history reaches the same state that redo would lead to, so the redo has nothing
    // left to do and goes. What remains are the gain, the created entry and the removed note: [3,
    // 0].
    bench.cell('clearStepIfEmpty', { step: 0, aside: true });
    expect(bench.depths).toEqual([3, 0]);
  });

  it('keeps the devices that were picked meanwhile', () => {
    const bench = new Bench();
    bench.store.checkpoint();
    bench.cell('createStep', { step: 0, ...note });
    // Comes after the edit within the same gesture. An undo that simply put back the whole earlier
    // tree would lose this choice, so the device settings have to be carried over.
    bench.store.setRig(RIG_DEFAULTS, { in: true, out: false });
    bench.store.undo();
    expect(bench.project.perTrackMidi.in).toBe(true);
  });
});

describe('kits and tracks', () => {
  it('a track sounds the same wherever it stands', () => {
    const bench = new Bench(0);
    // A sparse track from a document plays what its place gives it.
    const pads = Array.from({ length: 12 }, (_, at) => ({ id: `pad${at + 1}`, params: {} }));
    // The pads have empty params, so what they sound like comes from their index in the kit. For
    // pad8 that is index 7, and the values expected further down are the ones for that index.
    bench.store.loadProject(JSON.stringify({ kits: [{ id: 'kit1', name: 'Drums', pads }] }));
    const bell = 'pad8';
    const sound = () => {
      const { order, pads: held } = bench.project.kits.kit1;
      return ['osc1Type', 'osc1Freq', 'osc2Gain', 'filterType'].map((name) =>
        padParamValue(held[bell].params, order.indexOf(bell), name),
      );
    };
    const before = sound();
    const [{ id }] = bench.project.patterns;
    expect(before).toEqual(['square', 562, 0.3, 'bandpass']);
    bench.store.checkpoint();
    const moved = ['meta', 'kits:kit1', `steps:${id}`];
    // With no track to stand before, the pad goes to the end, at index 11. `sound` asks with the
    // new index, so the move must hold on to what the old place gave. The steps view moves too,
    // although no cell was edited.
    expect(bench.moving(() => bench.edit('movePad', { pad: bell, before: null }))).toEqual(moved);
    expect(sound()).toEqual(before);
    expect(bench.moving(() => bench.store.undo())).toEqual(moved);
    expect(sound()).toEqual(before);
  });

  it('a shorter kit drops tracks until one undo', () => {
    const bench = new Bench(3);
    bench.cell('createStep', { step: 2, ...note }, bench.tracks[2]);
    bench.cell('createStep', { step: 1, ...note });
    const before = bench.project;
    bench.store.checkpoint();
    bench.edit('addKit', { slot: bench.slot, name: 'Short', pads: [] });
    bench.addTrack('voice', bench.kitId);
    expect(bench.tracks).toHaveLength(1);
    expect(bench.steps()).toEqual([]);
    // One checkpoint stood before both the new kit and its track, so a single undo takes back the
    // two together and returns the earlier tree object itself.
    bench.store.undo();
    expect(bench.project).toBe(before);
    const other = bench.project.kitIndex[0].id;
    bench.edit('copyKit', { slot: bench.slot, sourceId: other, name: 'Copy' });
    expect(bench.tracks).not.toEqual(before.kits[other].order);
    // The copied kit has track ids of its own. The note was entered under the old third track and
    // is found under the new third one, so cells follow a track's place when a pattern gets a copy
    // of its kit.
    expect(bench.steps(bench.tracks[2])[2]?.notes).toHaveLength(1);
  });

  it('a removed track is named by nothing any more', () => {
    const bench = new Bench(3);
    const [kick, bass, pump] = bench.tracks;
    bench.edit('setKitParam', { pad: bass, name: 'padCompSidechain', value: kick });
    bench.edit('setKitFxParam', { kitId: bench.kitId, name: 'compSidechainPad', value: kick });
    bench.cell('setStepOverrideParam', { step: 0, name: 'padCompSidechain', value: kick }, pump);
    bench.edit('insertSongEntry', { before: null });
    const row = bench.project.song[0].id;
    bench.edit('setSongEntryTrack', { row, pad: kick, on: false });
    // Makes sure that the row really names the track before it is removed; otherwise the last
    // check could pass without proving anything. The quotes around the id keep pad1 from being
    // found inside pad10.
    expect(JSON.stringify(bench.project)).toContain(`"disabled":["${kick}"]`);
    bench.edit('removeTrack', { pad: kick });
    expect(JSON.stringify(bench.project)).not.toContain(`"${kick}"`);
  });

  it("a song row keeps its mutes over another kit's pattern, as long as their kit is there", () => {
    const bench = new Bench(3);
    const [kick, bass] = bench.tracks;
    const [{ id: own }] = bench.project.patterns;
    bench.edit('addSongPattern', { name: 'Other' });
    const { id: other } = bench.project.patterns[1];
    bench.edit('addKit', { slot: other, name: 'Other', pads: [] });
    const { kitId } = bench.project.patterns[1];
    for (let track = 0; track < 2; track++) bench.addTrack('voice', kitId);
    const [hat] = bench.project.kits[kitId].order;
    bench.edit('insertSongEntry', { before: null });
    const mutes = () => bench.project.song[0].disabled ?? [];
    const row = bench.project.song[0].id;
    const play = (pattern: string) => bench.edit('setSongEntryPattern', { row, pattern });
    for (const pad of [kick, bass]) bench.edit('setSongEntryTrack', { row, pad, on: false });
    play(other);
    bench.edit('setSongEntryTrack', { row, pad: hat, on: false });
    bench.store.loadProject(bench.store.saveProject());
    expect(mutes().toSorted()).toEqual([kick, bass, hat].toSorted());
    // The row plays the other pattern at this point, so only the mute of `hat` is lifted. The
    // mutes of `kick` and `bass` belong to the first kit and are still there when the row goes
    // back to its pattern.
    bench.edit('setSongEntryAllTracks', { row, on: true });
    play(own);
    expect(mutes()).toEqual([kick, bass]);
    play(other);
    // `bench.kitId` is the kit of the first pattern, not of the one the row plays. Its tracks
    // vanish with it, and the mutes that named them must not stay in the row.
    bench.edit('removeKit', { kitId: bench.kitId });
    expect(mutes()).toEqual([]);
  });

  it('another machine tried and left again changes nothing, and neither does what was set on it', () => {
    const bench = new Bench(1);
    const params = () => bench.project.kits[bench.kitId].pads[bench.tracks[0]].params;
    // Params whose names begin with padPrev are left out, since they may differ after a switch of
    // machine even when the track sounds the same.
    const sound = () => Object.fromEntries(Object.entries(params()).filter(([name]) => !/^padPrev/.test(name)));
    const set = (name: string, value: unknown) => bench.cell('setKitParam', { name, value });
    bench.cell('setPadType', { padType: 'poly' });
    set('voiceSustain', 0);
    set('osc2FixedPitch', true);
    const plucked = sound();
    bench.cell('setPadType', { padType: 'drum' });
    expect(params()).toMatchObject({ osc1FixedPitch: true, voiceSustain: 0 });
    set('voiceSustain', 0.3);
    // Sustain was 0 on poly and has since been set to 0.3 on drum. Going back must give poly its 0
    // again, and the next switch must still find 0.3 on drum, so each machine keeps its own
    // settings.
    bench.cell('setPadType', { padType: 'poly' });
    expect(sound()).toEqual(plucked);
    bench.cell('setPadType', { padType: 'drum' });
    expect(params()).toMatchObject({ osc1FixedPitch: true, voiceSustain: 0.3 });
  });

  it('machine, filter and effect picks bring what belongs to them', () => {
    const bench = new Bench(1);
    const params = () => bench.project.kits[bench.kitId].pads[bench.tracks[0]].params;
    bench.cell('setPadType', { padType: 'poly' });
    expect(params()).toMatchObject({ padType: 'poly', osc2FixedPitch: false, voiceSustain: 1 });
    bench.cell('setPadType', { padType: 'midi' });
    // The type 'voice' is not kept as such: the pad returns to poly, the machine it had before it
    // became a MIDI track.
    bench.cell('setPadType', { padType: 'voice' });
    expect(params()).toMatchObject({ padType: 'poly', osc2FixedPitch: false });
    bench.cell('setKitParam', { name: 'filterFreqNote', value: true });
    bench.cell('setKitParam', { name: 'filterFreq', value: 450 });
    bench.cell('setFilterType', { name: 'filterType', value: 'ladderhp' });
    // Picking the filter type moves the cutoff although only the type was sent. The second
    // argument asks for one decimal, so a value within 0.05 of 20.6 passes.
    expect(params().filterFreq).toBeCloseTo(20.6, 1);
    bench.cell('setPadInsertType', { name: 'effectType', value: 'overdrive' });
    bench.cell('setKitParam', { name: 'effectParam1', value: 0.9 });
    // Overdrive and distortion share the turned knob, so 0.9 stays. Bitcrusher after it brings
    // values of its own, and the same knob falls to 0.25.
    bench.cell('setPadInsertType', { name: 'effectType', value: 'distortion' });
    expect(params()).toMatchObject({ effectType: 'distortion', effectParam1: 0.9 });
    bench.cell('setPadInsertType', { name: 'effectType', value: 'bitcrusher' });
    expect(params()).toMatchObject({ effectMix: 1, effectParam1: 0.25 });
  });
});

describe('knobs of an instrument', () => {
  it('are known by what they send: none twice, none back once deleted, one of an old file turns in its place', () => {
    const bench = new Bench(0);
    bench.addTrack('midi');
    const [pad] = bench.tracks;
    // When `create` is not given it drops out of the message, and turning an unknown controller
    // makes a knob. With false the edit only turns a knob that exists and is refused otherwise,
    // which keeps a deleted one from coming back.
    const turn = (ccNum: number, value: number, create?: boolean) =>
      bench.edit('upsertPadCcControl', { pad, kind: 'cc', ccNum, value, create });
    const knobs = () => {
      const { ccControls = [] } = bench.project.kits[bench.kitId].pads[pad];
      return ccControls.map(({ ccNum, value }) => [ccNum, value]);
    };
    expect(turn(74, 1, false)).toBe(0);
    expect(turn(74, 1)).toBeGreaterThan(0);
    expect(turn(127, 2)).toBeGreaterThan(0);
    expect(bench.edit('addPadCcControl', { pad, control: { ccNum: 74, value: 9 } })).toBe(0);
    const text = documentText(bench.project, new Ids().counters);
    // Replaces the first match only, which turns the knob for 74 into one for 200, a number above
    // the 127 that MIDI allows. Loading must keep it, and turning it must find it in its place
    // rather than add a third knob.
    bench.store.loadProject(text.replace('"ccNum":74', '"ccNum":200'));
    expect(turn(200, 3, false)).toBeGreaterThan(0);
    expect(knobs()).toEqual([
      [200, 3],
      [127, 2],
    ]);
    const [{ id: ctrl }] = bench.project.kits[bench.kitId].pads[pad].ccControls ?? [];
    // Sends the knob its own number again. That must not count as a clash with itself, while
    // adding a second knob for 74 was refused above.
    bench.edit('setPadCcControl', { pad, ctrl, control: { ccNum: 200, value: 4, name: 'Cutoff' } });
    expect(knobs()[0]).toEqual([200, 4]);
  });
});

describe('cells', () => {
  it('sixteen cells shortened to four and grown again still play', () => {
    const bench = new Bench();
    for (let step = 0; step < 16; step++) bench.cell('createStep', { step, ...note });
    const all = bench.steps();
    bench.cell('setTrackSteps', { steps: 4 });
    // Cells 4 to 15 lie beyond the end now but are still held, and the file has to carry them, or
    // growing the track again would show them empty.
    bench.store.loadProject(bench.store.saveProject());
    bench.cell('setTrackSteps', { steps: 16 });
    expect(bench.steps()).toEqual(all);
  });

  it('two fingers on one cell make one entry, and a note played into an empty one keeps it', () => {
    const bench = new Bench();
    const [track] = bench.tracks;
    expect(bench.cell('createStep', { step: 3, ...note })).toBeGreaterThan(0);
    expect(bench.cell('createStep', { step: 3, ...note })).toBe(0);
    bench.cell('removeStepNote', { step: 3, note: bench.steps()[3]?.notes[0].id });
    // Taking the last note out leaves an entry without notes, not an empty cell. The recorded note
    // then goes into that entry, so `clearStepIfEmpty` finds nothing to clear and answers 0.
    expect(bench.steps()[3]).toEqual({ active: true, notes: [] });
    bench.store.recordNote(bench.slot, track, 3, { noteNum: 50, velocity: 1, position: 0, length: 1 });
    expect(bench.cell('clearStepIfEmpty', { step: 3 })).toBe(0);
  });

  it('a moved entry wins a shared pitch, a longer note widens its entry, a run goes round the end', () => {
    const bench = new Bench();
    bench.cell('createStep', { step: 0, span: 1, velocity: 0.1 });
    bench.cell('createStep', { step: 5, span: 3, velocity: 0.9 });
    bench.cell('toggleStepNote', { step: 5, noteNum: 67, velocity: 0.9 });
    // Both entries hold pitch 60. The moved one brings velocity 0.1 and replaces the 0.9 there,
    // while 67 exists only at the target and stays. The span remains 3, the wider of 1 and 3.
    bench.cell('moveStep', { from: 0, to: 5 });
    const pitches = () => bench.steps()[5]?.notes.map(({ noteNum, velocity }) => [noteNum, velocity]);
    expect(pitches()).toEqual([
      [60, 0.1],
      [67, 0.9],
    ]);
    expect(bench.steps()[5]?.span).toBe(3);
    const [first] = bench.steps()[5]?.notes ?? [];
    bench.cell('setStepNoteField', { step: 5, note: first.id, field: 'length', value: 4.5 });
    // A length of 4.5 cells reaches into the fifth, so the span is rounded up to 5.
    expect(bench.steps()[5]?.span).toBe(5);
    bench.cell('copyStepRun', { start: 5, count: null });
    // The entry spans 5 cells, but from cell 14 of 16 only two are left, so the span and both
    // notes are cut to 2. Cell 0 was emptied by the earlier move and must stay so, since the tail
    // does not run on at the start.
    bench.cell('pasteStepRun', { start: 14 });
    // Cut at the track's last cell, its notes too.
    expect(bench.steps()[14]).toMatchObject({ span: 2, notes: [{ length: 2 }, { length: 2 }] });
    expect(bench.steps()[0]).toBeNull();
  });

  it('a new note takes the pitch last entered, after a load too', () => {
    const bench = new Bench();
    bench.cell('setKitParam', { name: 'defaultNote', value: 'last' });
    bench.cell('toggleStepNote', { step: 9, noteNum: 47, velocity: 1 });
    // Entered after the note at cell 9 but standing before it. The expected 52 shows that time of
    // entry decides and not position in the track, and that the loaded file still knows which was
    // last.
    bench.cell('toggleStepNote', { step: 2, noteNum: 52, velocity: 1 });
    bench.store.loadProject(bench.store.saveProject());
    bench.cell('createStep', { step: 12, ...note });
    expect(bench.steps()[12]?.notes[0].noteNum).toBe(52);
  });
});

describe('modulators', () => {
  const lfoOf = (bench: Bench) => bench.project.kits[bench.kitId].pads[bench.tracks[0]].lfos?.[0];

  it('an LFO keeps its pace when it leaves the clock, and drift has none', () => {
    const bench = new Bench();
    bench.cell('addLfo', { def: { target: 'gain' } });
    const mod = ['lfo', lfoOf(bench)?.id];
    bench.cell('setModField', { mod, field: 'syncToClock', value: true });
    // The speed of 4 is only kept here and does not set the pace while the clock does. Leaving the
    // clock therefore has to work out a new speed from the division and the tempo.
    expect(lfoOf(bench)).toMatchObject({ speed: 4, syncDiv: '1/4' });
    bench.cell('setModField', { mod, field: 'wave', value: 'drift' });
    // A quarter at 120 beats a minute.
    expect(lfoOf(bench)).toMatchObject({ syncToClock: false, speed: 0.5 });
    bench.cell('setModField', { mod, field: 'syncToClock', value: true });
    expect(lfoOf(bench)?.syncToClock).toBe(false);
  });

  it('only what stands below drives, one of a kind per target', () => {
    const bench = new Bench();
    const add = (op: string, target: string, more: Fields = {}) => bench.cell(op, { def: { target, ...more } });
    add('addLfo', 'gain', { type: 'hold' });
    const lfo = lfoOf(bench)?.id;
    // In order: a second LFO on gain is refused, an envelope there is not, since it is another
    // kind. The depth of the LFO takes one envelope but no second. The rest name an LFO that does
    // not exist, a field that cannot be driven, a name that plain objects merely inherit, and a
    // controller, which this voice track does not take.
    const results = [
      add('addLfo', 'gain'),
      add('addEnv', 'gain'),
      add('addEnv', `lfo:${lfo}:depth`),
      add('addEnv', `lfo:${lfo}:depth`),
      add('addEnv', 'lfo:999:depth'),
      add('addEnv', `lfo:${lfo}:velocity`),
      add('addEnv', 'constructor'),
      add('addEnv', 'cc:74'),
    ];
    expect(results.map(Boolean)).toEqual([false, true, true, false, false, false, false, false]);
    // Pointing the LFO at its own depth would make it drive itself, so the edit is refused and the
    // target stays on gain.
    expect(bench.cell('setModField', { mod: ['lfo', lfo], field: 'target', value: `lfo:${lfo}:depth` })).toBe(0);
  });

  it('a copied modulator arrives below all others, and on a step begins with its notes', () => {
    const bench = new Bench();
    bench.cell('addLfo', { def: { target: 'gain', depth: 0.25 } });
    bench.cell('addEnv', { def: { target: 'pan' } });
    const pad = () => bench.project.kits[bench.kitId].pads[bench.tracks[0]];
    const copied = pad().lfos?.[0];
    bench.cell('copyMod', { mod: ['lfo', copied?.id] });
    // The clipboard is not part of the document and must outlast the load. The source LFO is back
    // on gain as well, which is why pasting onto gain is refused next.
    bench.store.loadProject(bench.store.saveProject());
    expect(bench.cell('pasteMod', { target: 'gain' })).toBe(0);
    bench.cell('pasteMod', { target: null });
    const pasted = pad().lfos?.[1];
    expect(pasted).toEqual({ ...copied, id: pasted?.id, target: '' });
    expect(pad().modOrder?.at(-1)).toEqual(['lfo', pasted?.id]);
    // One envelope and two LFOs give three different ids, so the two kinds never share one on this
    // pad and the pasted one did not keep its source's id.
    expect(new Set([...(pad().envs ?? []), ...(pad().lfos ?? [])].map(({ id }) => id)).size).toBe(3);

    bench.cell('createStep', { step: 0, ...note });
    bench.cell('pasteStepMod', { step: 0, target: 'filterFreq' });
    const [own] = bench.steps()[0]?.voiceOverride?.voice.lfos ?? [];
    // The depth of 0.25 comes from the copy, while the type becomes 'retrigger' and the target is
    // the one named in the paste. It lands in the step's own voice, not on the pad.
    expect(own).toMatchObject({ type: 'retrigger', target: 'filterFreq', depth: 0.25 });
  });

  it('a drawn envelope begins where the knobs stood', () => {
    const bench = new Bench();
    // Its clock is from an earlier drawing.
    bench.cell('addEnv', { def: { attack: 1, decay: 2, release: 1, sustain: 0.5, curve: 1, timeSync: true } });
    const env = () => bench.project.kits[bench.kitId].pads[bench.tracks[0]].envs?.[0];
    const mod = ['env', env()?.id];
    // The three times add up to 1 + 2 + 1 = 4 seconds. As parts of that, the attack ends at 0.25
    // and the decay at 0.75, where the level stands at the sustain of 0.5 and the sustain begins.
    bench.cell('setEnvShape', { mod, shape: 'custom' });
    expect(env()?.timeSync).toBeUndefined();
    expect(env()).toMatchObject({ timeSecs: 4, sustainMode: 'single', sustainStart: 0.75 });
    expect(env()?.points?.map(({ t, v }) => [t, v])).toEqual([
      [0, 0],
      [0.25, 1],
      [0.75, 0.5],
      [1, 0],
    ]);
    bench.cell('setEnvShape', { mod, shape: 'adsr' });
    expect(env()).toMatchObject({ attack: 1, decay: 2 });
    expect(env()?.points).toBeUndefined();
  });
});

it.each([0, 0.3, 0.7, 1])('an envelope that becomes drawn falls as it did, at Curve %f', (curve) => {
  const bench = new Bench();
  bench.cell('addEnv', { def: { attack: 1, decay: 2, release: 1, sustain: 0.5, curve } });
  const env = () => bench.project.kits[bench.kitId].pads[bench.tracks[0]].envs?.[0];
  bench.cell('setEnvShape', { mod: ['env', env()?.id], shape: 'custom' });
  const before = new Envelope();
  // The same shape counted in frames: 100 up, 200 down to 0.5 and 100 out, 400 in all. That
  // matches the attack, decay and release of 1, 2 and 1 seconds above.
  before.knobs.set([100, 0, 200, 0.5, 100, curve]);
  before.start();
  // Stops at frame 299, one short of the 300 where the decay ends, so only attack and decay are
  // compared. Dividing by 400 turns a frame into the 0 to 1 position that the drawn points use.
  const apart = Array.from({ length: 299 }, (_, frame) => {
    before.advance(1);
    // Where the drawn curve gives no value, 9 takes its place. That lies far outside the 0.04
    // allowed, so a gap in the points cannot pass as a match.
    return Math.abs(before.level - (curveValueAt(env()?.points ?? [], (frame + 1) / 400) ?? 9));
  });
  expect(Math.max(...apart)).toBeLessThan(0.04);
});

describe('clipboards', () => {
  it('a pattern pasted after New brings its kit and its sounds, and takes a twin that is there', () => {
    const bench = new Bench();
    bench.cell('setKitParam', { name: 'osc1Sample', value: 'hash1' });
    bench.cell('setKitParam', { name: 'osc1SampleName', value: 'Break.wav' });
    bench.cell('createStep', { step: 1, ...note });
    bench.edit('copyPattern', { slot: bench.slot });
    // Starts a new project in the same store. The clipboard stays, so the paste has to bring the
    // kit, the cells and the sample list along by itself.
    bench.store.loadProject('null');
    const paste = () => bench.edit('pastePattern', { slot: bench.project.patterns[0].id, full: true });
    expect(paste()).toBeGreaterThan(0);
    const { patterns, kits, cells, samples, kitIndex } = bench.project;
    const [track] = kits[patterns[0].kitId].order;
    expect(cells[patterns[0].id][track][1]?.notes).toHaveLength(1);
    expect(samples).toEqual([{ hash: 'hash1', name: 'Break.wav' }]);
    // The kit that came with the first paste is there now and equals the copied one, so it is used
    // again and the list of kits does not grow.
    paste();
    expect(bench.project.kitIndex).toEqual(kitIndex);
  });

  it('a pattern pasted after a knob was turned brings its kit once, under a name of its own', () => {
    const bench = new Bench();
    const names = () => bench.project.kitIndex.map(({ name }) => name);
    bench.edit('copyPattern', { slot: bench.slot });
    // The copy still holds the kit with its old gain, so it no longer matches Kit 1. The first
    // paste adds it as Kit 2, and the paste into the second pattern finds that one instead of
    // adding a third.
    bench.cell('setKitParam', { name: 'gain', value: 0.123 });
    bench.edit('addSongPattern', { name: '', cloneFrom: bench.slot });
    for (const { id: slot } of bench.project.patterns) {
      bench.edit('pastePattern', { slot, full: true });
      expect(names()).toEqual(['Kit 1', 'Kit 2']);
    }
  });

  it('a pasted voice leaves name, mute and MIDI alone and replaces the modulators', () => {
    const bench = new Bench();
    const [from, to] = bench.tracks;
    bench.edit('addLfo', { pad: from, def: { target: 'pan' } });
    bench.edit('setKitParam', { pad: from, name: 'gain', value: 0.1 });
    bench.edit('setKitPadName', { pad: to, name: 'Snare' });
    bench.edit('togglePadMuted', { pad: to });
    bench.edit('copyVoice', { pad: from });
    bench.edit('pasteVoice', { pad: to });
    const pad = bench.project.kits[bench.kitId].pads[to];
    expect(pad).toMatchObject({ name: 'Snare', params: { gain: 0.1, muted: true }, lfos: [{ target: 'pan' }] });
    expect(pad.lfos?.[0].id).not.toBe(bench.project.kits[bench.kitId].pads[from].lfos?.[0].id);
  });

  // Lists the cells that hold at least one note. An entry left without notes does not count as
  // filled.
  const filled = (bench: Bench, track = bench.tracks[0]) =>
    bench.steps(track).flatMap((step, at) => (step?.notes.length ? [at] : []));
  /** Two tracks, with entries in these cells. */
  const withSteps = (...tracks: number[][]) => {
    // Within these tests the name hides the `withSteps` imported from the tree module, which
    // replaces a track's steps in a project and is used again further down.
    const bench = new Bench();
    tracks.forEach((steps, at) => {
      for (const step of steps) bench.cell('createStep', { step, ...note }, bench.tracks[at]);
    });
    return bench;
  };

  // The source has notes at 1 and 10, the target at 4 and 12. In the first row cells 0 to 7 land
  // on 8 to 15: 1 becomes 9, 12 is wiped and 4 lies outside. In the last row the run takes cells
  // 15, 0 and 1, so its note is the third of three and falls on cell 0 when pasted from 14.
  it.each<[string, Fields, string, Fields, number[]]>([
    [
      'a page onto another leaves the others',
      { start: 0, count: 8 },
      'pasteTrackStepsPage',
      { start: 8, limit: 8 },
      [4, 9],
    ],
    [
      'no more than the page takes',
      { start: 0, count: null },
      'pasteTrackStepsPage',
      { start: 0, limit: 4 },
      [1, 4, 12],
    ],
    ['a page in place of all', { start: 8, count: 8 }, 'pasteTrackStepsAll', {}, [2]],
    ['a run goes round the end', { start: 15, count: 3 }, 'pasteStepRun', { start: 14 }, [0, 4, 12]],
  ])('%s', (_, copied, paste, at, cells) => {
    const bench = withSteps([1, 10], [4, 12]);
    const [from, to] = bench.tracks;
    bench.cell(paste === 'pasteStepRun' ? 'copyStepRun' : 'copyTrackSteps', copied, from);
    expect(bench.cell(paste, at, to)).toBeGreaterThan(0);
    expect(filled(bench, to)).toEqual(cells);
  });

  // The note covers cells 4 to 9, and the target holds 0, 1, 8 and 15. With its head at 14 it is
  // cut at the end: 15 goes, 0 and 1 stay. Copied from cell 3 and pasted at 15, the empty cell
  // before the head wipes 15, and the head falls on 0, where its six cells cover 1 but not 8.
  it.each<[string, Fields, number, number[]]>([
    ['copied alone', { start: 4, count: null }, 14, [0, 1, 8, 14]],
    ['copied with cells around it', { start: 3, count: 7 }, 13, [0, 1, 8, 14]],
    ['whose head goes round the end', { start: 3, count: 7 }, 15, [0, 8]],
  ])('a long note wipes what it covers and nothing at the other end of the track: %s', (_, copied, start, cells) => {
    const bench = withSteps([], [0, 1, 8, 15]);
    const [from, to] = bench.tracks;
    bench.cell('createStep', { step: 4, span: 6, velocity: 0.8 }, from);
    bench.cell('copyStepRun', copied, from);
    bench.cell('pasteStepRun', { start }, to);
    expect(filled(bench, to)).toEqual(cells);
  });

  it('a page is cleared for itself', () => {
    const bench = withSteps([1, 7, 8, 15]);
    bench.cell('clearTrackSteps', { start: 0, count: 8 });
    expect(filled(bench)).toEqual([8, 15]);
  });

  it("a pattern's steps come without its kit, name and tempo, a track with its sound and without its mute", () => {
    const bench = withSteps([1], [4]);
    const [from, to] = bench.tracks;
    bench.edit('copyPattern', { slot: bench.slot });
    bench.edit('addSongPattern', { name: 'Other' });
    const { currentSongPattern: other } = bench.project.cursor;
    bench.edit('copyKit', { slot: other, sourceId: bench.kitId, name: 'Copy' });
    bench.edit('setSlotBpm', { slot: other, bpm: 90 });
    const { kitId } = bench.project.patterns[1];
    bench.edit('pastePattern', { slot: other, full: false });
    expect(bench.project.patterns[1]).toMatchObject({ name: 'Other', bpm: 90, kitId });
    // The note stood on the second track of the first kit. This pattern plays a copied kit with
    // other track ids, so the note arrives on the track in the same place.
    expect(bench.project.cells[other][bench.project.kits[kitId].order[1]][4]?.notes).toHaveLength(1);

    bench.cell('setKitParam', { name: 'gain', value: 0.1 });
    bench.cell('togglePadMuted');
    bench.cell('copyTrack', {}, from);
    bench.cell('pasteTrack', {}, to);
    expect(bench.project.kits[bench.kitId].pads[to].params).toMatchObject({ gain: 0.1 });
    expect(bench.project.kits[bench.kitId].pads[to].params.muted).toBeFalsy();
    expect(filled(bench, to)).toEqual([1]);
  });
});

describe('files', () => {
  /** Out through the document format and in again, as a file goes. */
  const throughFile = (part: Project): Project => {
    const document = readDocument(documentText(part, new Ids().counters));
    if (!document.ok) throw new Error(document.detail);
    // Nothing may be lost on the way, so each test that sends a part through here also checks that
    // the reader accepts all that the writer puts out.
    expect(document.dropped).toEqual([]);
    return document.project;
  };

  it('a kit comes back as the kit that is still there, a pattern onto the tracks it finds', () => {
    const bench = new Bench(3);
    bench.cell('createStep', { step: 1, ...note }, bench.tracks[2]);
    const kit = throughFile(kitPart(bench.project, bench.kitId));
    const pattern = throughFile(patternPart(bench.project, bench.slot));
    const before = bench.project;
    bench.store.land((project, { ids }) => withKitFrom(project, bench.slot, kit, ids));
    expect(bench.project).toBe(before);

    bench.edit('addKit', { slot: bench.slot, name: 'Other', pads: [] });
    bench.addTrack();
    // With false the pattern brings its steps but not its kit, and the pattern keeps the single
    // track it has. With true, further down, the first kit is recognised and used again, so there
    // are still two kits, and the note at cell 1 is back on a third track.
    bench.store.land((project, { ids }) => withPatternFrom(project, bench.slot, pattern, false, ids));
    expect(bench.tracks).toHaveLength(1);
    bench.store.land((project, { ids }) => withPatternFrom(project, bench.slot, pattern, true, ids));
    expect(bench.project.kitIndex).toHaveLength(2);
    expect(bench.steps(bench.tracks[2])[1]?.notes).toHaveLength(1);
  });

  it('a voice opens on a kit of its own, with its sound listed', () => {
    const bench = new Bench();
    bench.cell('setKitParam', { name: 'osc2Sample', value: 'hash2' });
    bench.cell('togglePadMuted');
    const voice = throughFile(voicePart(bench.project, bench.tracks[0]));
    bench.store.loadProject('null');
    bench.store.land((project, { ids }) => opened(project, 'voice', 'Thump', voice, ids).project);
    const head = bench.project.patterns[1];
    expect([head.name, bench.project.cursor.currentSongPattern]).toEqual(['Thump', head.id]);
    const [pad] = Object.values(bench.project.kits[head.kitId].pads);
    expect(pad).toMatchObject({ name: 'Kick', params: { osc2Sample: 'hash2' } });
    expect(pad.params.muted).toBeUndefined();
    // Only the hash was set on the oscillator, so the name in the list is empty. The sound itself
    // has to be listed, or a project saved from here would play something it does not name.
    expect(bench.project.samples).toEqual([{ hash: 'hash2', name: '' }]);
  });
});

describe('auditions', () => {
  // Builds on the tree handed in and copies each level down to the pad, so the settled project
  // stays as it was. Calling it again replaces the audition: 2 and then 3 shows 3.
  const louder = (bench: Bench, gain: number) =>
    bench.store.preview({ kind: 'voice', track: bench.tracks[0] }, (now) => {
      const pad = now.kits[bench.kitId].pads[bench.tracks[0]];
      const next = { ...pad, params: { ...pad.params, gain } };
      const kit = now.kits[bench.kitId];
      return { ...now, kits: { ...now.kits, [bench.kitId]: { ...kit, pads: { ...kit.pads, [pad.id]: next } } } };
    });
  const gainOf = (bench: Bench, project = bench.project) => project.kits[bench.kitId].pads[bench.tracks[0]].params.gain;

  it('a cancelled one leaves nothing behind, a note recorded meanwhile stays', () => {
    const bench = new Bench();
    const found = bench.project;
    louder(bench, 2);
    louder(bench, 3);
    expect(gainOf(bench)).toBe(3);
    expect(bench.store.settled).toBe(found);
    expect(bench.store.saveProject()).not.toContain('"gain":3');
    bench.store.recordNote(bench.slot, bench.tracks[0], 2, { noteNum: 50, velocity: 1, position: 0, length: 1 });
    // While an audition is open an undo is refused, even though the recorded note has already made
    // an entry. Once the audition has ended, the same call takes the note back and reaches the
    // tree from before.
    expect(bench.store.undo()).toBe(0);
    bench.store.endPreview(false);
    expect([gainOf(bench), bench.steps()[2]?.notes.length]).toEqual([0.8, 1]);
    bench.store.undo();
    expect(bench.project).toBe(found);
  });

  it.each([false, true])('keys played over rolled steps are steps of their own, kept (%s) or not', (keep) => {
    const bench = new Bench();
    const { store, slot } = bench;
    const [track] = bench.tracks;
    const notes = () =>
      bench.steps().flatMap((step) => step?.notes.map(({ noteNum, length }) => [noteNum, length]) ?? []);
    const press = (noteNum: number) =>
      store.recordNote(slot, track, 0, { noteNum, velocity: 1, position: 0, length: 1 });
    const held = press(50)!;
    // The audition shows the track as empty, so the held note cannot be seen in the project. Its
    // length must still reach the settled tree below, where it is 3 after the audition ends.
    store.preview({ kind: 'cells', pattern: slot, track }, (now) => withSteps(now, slot, track, []));
    store.recordNoteLength(slot, held, 3);
    press(60);
    expect(notes()).toEqual([[60, 1]]);
    store.endPreview(keep);
    // A kept audition lies above both notes as a third step. One undo takes it away and leaves two
    // steps back and one forward; a cancelled one leaves two and none. The notes are the same
    // either way.
    if (keep) store.undo();
    expect([notes(), ...bench.depths]).toEqual([
      [
        [50, 3],
        [60, 1],
      ],
      2,
      Number(keep),
    ]);
    store.undo();
    expect(notes()).toEqual([[50, 3]]);
  });

  it('a kept one is one entry', () => {
    const bench = new Bench();
    const found = bench.project;
    louder(bench, 2);
    bench.store.endPreview(true);
    expect([gainOf(bench), ...bench.depths]).toEqual([2, 1, 0]);
    bench.store.undo();
    expect(bench.project).toBe(found);
  });
});

describe('what is recorded', () => {
  const key = (noteNum: number) => ({ noteNum, velocity: 1, position: 0, length: 1 });
  const lengths = (bench: Bench) => bench.steps()[0]?.notes.map(({ length }) => length) ?? [];

  it('a chord is a step for each key, and what an undo leaves is as long as it was held', () => {
    const bench = new Bench();
    const [track] = bench.tracks;
    const ids = [60, 64, 67].map((noteNum) => bench.store.recordNote(bench.slot, track, 0, key(noteNum))!);
    bench.store.undo();
    // The third note has been undone by now, but its length is written all the same. It goes into
    // the states that undo and redo lead to as well, so the redo brings the note back with 6 and
    // not with its first length of 1.
    for (const id of ids) bench.store.recordNoteLength(bench.slot, id, 6);
    expect(lengths(bench)).toEqual([6, 6]);
    bench.store.redo();
    expect(lengths(bench)).toEqual([6, 6, 6]);
    bench.store.undo();
    bench.store.undo();
    expect(lengths(bench)).toEqual([6]);
  });

  it('a key that is held while its note is drawn longer or gets another kit is as long as it was held', () => {
    const bench = new Bench();
    bench.edit('copyKit', { slot: bench.slot, sourceId: bench.kitId, name: 'Copy' });
    const [other] = bench.project.kitIndex;
    const held = bench.store.recordNote(bench.slot, bench.tracks[0], 0, key(60))!;
    for (const edit of [
      () => bench.cell('resizeStep', { step: 0, to: 0, span: 3 }),
      () => bench.edit('setSlotKit', { slot: bench.slot, kitId: other.id }),
    ]) {
      bench.store.checkpoint();
      expect(edit()).toBeGreaterThan(0);
    }
    bench.store.recordNoteLength(bench.slot, held, 5);
    // Recording, drawing and changing the kit were three changes, yet two steps remain. With a
    // length of 5 written into each state, the drawing to 3 no longer makes a difference and drops
    // out. The note is found by its id, although it now stands on a track of another kit.
    expect([lengths(bench), ...bench.depths]).toEqual([[5], 2, 0]);
    bench.store.undo();
    expect(lengths(bench)).toEqual([5]);
  });

  it.each([
    ['a controller', undefined],
    ['an on-screen knob', 1],
  ])('the sweep of %s is one step, whatever keys are played meanwhile', (_, gesture) => {
    const bench = new Bench();
    const [track] = bench.tracks;
    const points = () => bench.project.lanes[bench.slot]?.[track]?.[0]?.points.length ?? 0;
    const sweep = (v: number, begins = false, ends = false) => {
      const controller = gesture ? null : begins ? 'begins' : 'goesOn';
      // Puts a point where the value says, so 0.1 lies at time 0.1. The last call of a sweep adds
      // nothing to an empty lane: where the sweep has been undone, its end must not leave a lone
      // point behind.
      const add = (old: readonly CurvePoint[]) => (ends && !old.length ? old : [...old, { t: v, v, b: 0 }]);
      bench.store.recordLanePoints(bench.slot, track, 'gain', add, controller, gesture, ends);
    };
    sweep(0.1, true);
    for (const at of [2, 3, 4]) {
      bench.store.recordNote(bench.slot, track, at, key(60));
      sweep(at / 10);
    }
    // Four points but one step for the sweep, and three more for the notes. Each later point joins
    // the sweep's own step, although recorded notes lie above it in history.
    expect([points(), ...bench.depths]).toEqual([4, 4, 0]);
    const { lanes } = bench.project;
    for (let notes = 0; notes < 3; notes++) bench.store.undo();
    // One and the same: a long sweep would otherwise fill the memory, and every point take longer.
    expect(bench.project.lanes).toBe(lanes);
    // The hand lets go only now.
    sweep(0.5, false, true);
    expect([points(), ...bench.depths]).toEqual([5, 1, 3]);
    bench.store.undo();
    expect(points()).toBe(0);
    // Or only behind the undo: the sweep that a redo brings back has its end all the same.
    sweep(0.6, false, true);
    // The present lane is empty, so the last point leaves it alone. The states ahead still hold
    // the sweep with its five points and do receive it, which makes six after one redo.
    expect([points(), ...bench.depths]).toEqual([0, 0, 4]);
    bench.store.redo();
    expect(points()).toBe(6);
  });

  it('the knob on the screen follows what a controller records, in the same step', () => {
    const bench = new Bench();
    const [pad] = bench.tracks;
    bench.store.recordLanePoints(bench.slot, pad, 'gain', () => [{ t: 0.1, v: 0.1, b: 0 }], 'begins');
    // Moves the knob to the recorded value without a checkpoint. It joins the step that the lane
    // began, so one undo would take back both.
    bench.edit('reflectKitParam', { pad, name: 'gain', value: 0.1, turned: true });
    expect(bench.depths).toEqual([1, 0]);
  });

  it('what controllers turn is one step until the next edit by hand, whatever pauses they make', () => {
    const bench = new Bench();
    const [pad] = bench.tracks;
    bench.store.checkpoint();
    bench.edit('togglePadMuted', { pad });
    const turn = (name: string, value: number) => bench.edit('reflectKitParam', { pad, name, value, turned: true });
    const stands = () => {
      const { params } = bench.project.kits[bench.kitId].pads[pad];
      return [params.muted === true, params.gain === 0.5, params.pan === 0.5, lengths(bench).length === 1];
    };
    // Lets 301 turns with three seconds between them, about a quarter of an hour, pass at once. If
    // a pause alone closed a step, the undo checks further down would find more of them. The real
    // clock is put back before the test goes on.
    vi.useFakeTimers();
    for (let n = 0; n <= 300; n++) {
      turn('gain', n / 600);
      vi.advanceTimersByTime(3000);
    }
    vi.useRealTimers();
    bench.store.recordNote(bench.slot, pad, 0, key(60));
    // Comes after the recorded note but belongs to the turning that began before it. The first
    // undo therefore removes only the note, the second takes back gain and pan together, and the
    // third the mute.
    turn('pan', 0.5);
    expect(stands()).toEqual([true, true, true, true]);
    const steps = [1, 2, 3].map(() => {
      bench.store.undo();
      return stands();
    });
    expect(steps).toEqual([
      [true, true, true, false],
      [true, false, false, false],
      [false, false, false, false],
    ]);
  });
});

describe('saving', () => {
  it('an undo back to what was saved reads unchanged, and so does looking around', () => {
    const bench = new Bench();
    // Nothing has been saved yet, so even a project just begun counts as unsaved. Committing
    // without a staged tree answers false and leaves it that way.
    expect(bench.store.unsavedChanges()).toBe(true);
    expect(bench.store.projectSaveCommitted()).toBe(false);
    // Staging alone does not count as saved; the commit after it does. It is the settled tree that
    // is staged, since that is what a file holds while an audition may be showing something else.
    bench.store.mark.stage(bench.store.settled);
    expect(bench.store.projectSaveCommitted()).toBe(true);
    bench.store.checkpoint();
    bench.cell('createStep', { step: 0, ...note });
    expect(bench.store.unsavedChanges()).toBe(true);
    bench.store.undo();
    bench.edit('setOctave', { octave: 2 });
    expect(bench.store.unsavedChanges()).toBe(false);
  });

  it('the log replays what fits and stops where it does not', () => {
    const bench = new Bench();
    const saved = readDocument(bench.store.saveProject());
    if (!saved.ok) throw new Error(saved.detail);
    const rows: BranchRow[] = [];
    // Each change gives one row, made from the saved trees before and after it. The way through
    // JSON text leaves the rows as a log would give them back, with undefined fields gone and no
    // objects shared with the store.
    bench.store.onChange(({ savedBefore, savedAfter }) => {
      rows.push(JSON.parse(JSON.stringify(changedBranches(savedBefore, savedAfter, bench.store.counters))));
    });
    bench.cell('createStep', { step: 3, ...note });
    bench.addTrack();
    const text = bench.store.saveProject();
    // The added row leads to a pad 'x' that the kit does not have. The replay applies the two real
    // rows, stops there and reports 2, and its result must match the saved text down to the id
    // counters.
    const { loaded, rows: count } = replayed(saved, [
      ...rows,
      { ...rows[0], moves: [[['kits', 'kit1', 'pads', 'x', 'y'], 1]] },
    ]);
    expect(count).toBe(2);
    expect(documentText(loaded.project, loaded.counters)).toBe(text);
  });

  it('ids never come back, whatever a document says', () => {
    const bench = new Bench();
    const { counters } = bench.store;
    bench.store.loadProject(JSON.stringify({ nextIds: { pad: 0, kit: 1 } }));
    bench.addTrack();
    // The document asks for numbering from 0, but the store goes on from the counter it had before
    // the load. Another store starts at pad1 again, so the counters belong to a store and are not
    // shared.
    expect(bench.tracks[0]).toBe(`pad${counters.pad}`);
    expect(new Bench(1).tracks[0]).toBe('pad1');
  });

  it('asks before music is lost, beyond a track’s end too', () => {
    const bench = new Bench();
    bench.cell('createStep', { step: 12, ...note });
    bench.cell('setTrackSteps', { steps: 4 });
    const [track] = bench.tracks;
    expect(JSON.parse(bench.store.content('', ''))).toEqual({ steps: [{ pattern: bench.slot, track }], lanes: [] });
    // The only note has pitch 60 and lies at cell 12, past the shortened end, yet it sets the
    // limits: 60 down to 0 and 67 up to 127. Ignoring it would allow a shift that pushes it out of
    // range.
    expect(JSON.parse(bench.store.transposeRange(bench.slot, track))).toEqual({ down: -60, up: 67 });
    // A track that the pattern does not have answers 'null', while a pattern id that cannot be one
    // makes the call throw. Callers have to be ready for both.
    expect(bench.store.transposeRange(bench.slot, 'pad999')).toBe('null');
    expect(() => bench.store.transposeRange('?', track)).toThrow();
  });
});
