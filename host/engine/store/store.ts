/**
 * The project store: the one place where the project changes. It runs operations over the tree, keeps history, clipboards
 * and the saved mark beside it, and tells its listeners what moved.
 */
import type { CurvePoint, KitId, NoteId, PatternId, Project, StepList, TrackId } from '../../../vocabulary';
import { Fault, idOf, idOrNone } from '../fault';
import { type BranchRow, isFollow, withBranches } from './branches';
import { operations } from './edits';
import type { Desk } from './edits/operation';
import { History, type Made } from './history';
import { type Counters, Ids } from './ids';
import { type Loaded, type Refused, readDocument } from './load';
import { type Piece, PreviewSession } from './preview_session';
import { content, transposeRange } from './questions';
import { Edit, isRecord, type Raw } from './reader';
import { type PlayedNote, strokeInto, withPlayedLength, withPlayedNote } from './recorded';
import { SavedMark } from './saved_mark';
import { documentText, listed } from './texts';
import { homeOf, NO_PROJECT, Refusal } from './tree';
import { RIG_DEFAULTS, type Rig, type ViewName, Views } from './views';

export type Origin =
  | { readonly kind: 'edit'; readonly edit: Raw }
  /** A controller moved the sound first: what plays may be newer than what is stored now. */
  | { readonly kind: 'reflect'; readonly kit: KitId; readonly track: TrackId | null; readonly name: string }
  | { readonly kind: 'history' | 'load' | 'import' | 'preview' | 'record' | 'rig' };

export interface Change {
  readonly gen: number;
  readonly before: Project;
  readonly after: Project;
  readonly origin: Origin;
  /** The same two trees as they are saved: without what is only auditioned. */
  readonly savedBefore: Project;
  readonly savedAfter: Project;
}

export class ProjectStore {
  generation = 1;
  project: Project = NO_PROJECT;
  /** Moves what live recording has placed into the store. Asked before anything that needs the store whole. */
  takeIn: () => void = () => {};
  /** It belongs to the project that stands here: a save whose end comes behind another project touches only its own. */
  mark = new SavedMark(null);

  private readonly desk: Desk = { ids: new Ids(), clipboards: {}, lastNotes: new Map() };
  private readonly history = new History();
  private readonly views = new Views();
  private readonly listeners: ((change: Change) => void)[] = [];
  private session: PreviewSession | null = null;
  private noted: ProjectStore['asked'] | null = null;
  private rig: Rig = RIG_DEFAULTS;

  get installed(): boolean {
    return this.project !== NO_PROJECT;
  }

  get counters(): Counters {
    return this.desk.ids.counters;
  }

  /** The project without what is only auditioned: what is saved, logged and compared. */
  get settled(): Project {
    return this.session?.putBack(this.project) ?? this.project;
  }

  /** The project as it stood when the call that starts now was taken: it may have waited for others since. */
  get asked(): Pick<ProjectStore, 'project' | 'settled' | 'mark'> {
    return this.noted ?? this;
  }

  /** For a call that may have to wait; answers how to start it. */
  note(): (start: () => unknown) => unknown {
    this.takeIn();
    const { project, settled, mark } = this;
    return (start) => {
      this.noted = { project, settled, mark };
      try {
        return start();
      } finally {
        this.noted = null;
      }
    };
  }

  onChange(listener: (change: Change) => void): void {
    this.listeners.push(listener);
  }

  /** The one way in. Every change takes the next generation, and `own` views are stamped whether they moved or not. */
  change(next: Project, own: readonly ViewName[], origin: Origin, turned = false, made: Made = {}): number {
    const before = this.project;
    const savedBefore = this.settled;
    const { again, always, played } = made;
    if (again && (always || played)) this.session?.carry(again);
    this.project = next;
    // What is only auditioned makes no step.
    if (again && always) this.history.rewrite(this.settled, again);
    else if (turned) this.history.turn(savedBefore, this.settled, again);
    else if (NOTED.has(origin.kind)) this.history.note(savedBefore, this.settled, made);
    return this.stampAndTell(before, savedBefore, own, origin);
  }

  /** A change that is a history entry of its own. */
  enter(next: Project, own: readonly ViewName[], origin: Origin): number {
    if (next !== this.project) this.history.mark();
    return this.change(next, own, origin);
  }

  /** What comes out of a file lands as one entry. One that is meant for a place lands in the project with this `mark` alone. */
  land(change: (project: Project, desk: Desk) => Project, mark = this.mark): number {
    if (mark !== this.mark) return 0;
    return this.attempt(() => this.enter(change(this.project, this.desk), [], { kind: 'import' }));
  }

  /** Answers the new generation, or 0 when the edit was refused and nothing has changed. */
  applyEdit(text: string): number {
    const fields = parsed(text);
    const operation = operations.get(String(fields.op));
    if (!this.installed || !operation) return 0;
    const edit = new Edit(fields);
    return this.attempt(() => {
      const own = operation.own(this.project, edit);
      const next = operation.operate(this.project, edit, this.desk);
      const { aside, gesture, turned } = fields;
      return this.change(next, [own], originOf(this.project, fields), turned === true, {
        aside: aside === true,
        gesture: typeof gesture === 'number' ? gesture : undefined,
        again: (tree) => unlessRefused(tree, () => operation.operate(tree, edit, this.desk)),
      });
    });
  }

  checkpoint(): void {
    if (this.installed) this.history.mark();
  }

  undo(): number {
    return this.step('undo');
  }

  redo(): number {
    return this.step('redo');
  }

  snapshot(view: string): string {
    const read = this.read(view);
    return read ? `{"gen":${read.gen},"data":${read.text()}}` : 'null';
  }

  /** The asked views whose own generation is above `since`; all of them below zero. */
  changedViews(since: string, names: string): string {
    const from = Number(since);
    if (!Number.isFinite(from)) throw new Fault(`"${since}" is no generation`);
    const moved = names.split(',').flatMap((name) => {
      const read = this.read(name);
      if (!read || (from >= 0 && read.gen <= from)) return [];
      return [`${JSON.stringify(name)}:{"gen":${read.gen},"data":${read.text()}}`];
    });
    return `{"gen":${this.generation},"views":{${listed(moved)}}}`;
  }

  /** New, the first start and the factory reset: what is installed counts as saved, unless it is said not to be. */
  loadProject(text: string, unsaved = false): string {
    const document = readDocument(text, this.counters);
    if (document.ok) this.install(document, { kind: 'load' }, unsaved ? null : undefined);
    return loadAnswer(document);
  }

  /** Reads a document without installing it. What a kit of it brings here keeps the numbers of its modulators. */
  readDocument(text: string): Loaded | Refused {
    const document = readDocument(text, this.counters);
    if (document.ok) this.desk.ids.raise({ mod: document.counters.mod });
    return document;
  }

  /** Replaces the project. `saved` is what the user's last named file holds; left out, it is what is installed. */
  install({ project, counters }: Pick<Loaded, 'project' | 'counters'>, origin: Origin, saved?: Project | null): void {
    const before = this.project;
    const savedBefore = this.settled;
    this.session = null;
    this.desk.ids.raise(counters);
    this.desk.lastNotes.clear();
    this.history.clear();
    this.mark = new SavedMark(saved === undefined ? project : saved);
    this.project = project;
    this.views.install(this.generation + 1);
    this.tell(before, savedBefore, origin);
  }

  /** The document as it is saved; "null" before there is any. */
  saveProject(): string {
    this.takeIn();
    return this.installed ? documentText(this.settled, this.counters) : 'null';
  }

  content(pattern: string, track: string): string {
    return JSON.stringify(content(this.project, idOrNone('pat', pattern), idOrNone('pad', track)));
  }

  transposeRange(pattern: string, track: string): string {
    return JSON.stringify(transposeRange(this.project, idOf('pat', pattern), idOf('pad', track)));
  }

  /** Whether anything has changed since the user's last named file. */
  unsavedChanges(): boolean {
    this.takeIn();
    return this.installed && !this.equalsSaved;
  }

  get equalsSaved(): boolean {
    return this.mark.holds(this.settled);
  }

  /** False when no file was written. */
  projectSaveCommitted(): boolean {
    return this.mark.commit();
  }

  /** Picking a device is no edit of the music: it has no entry, and no undo takes it back. */
  setRig(rig: Rig, perTrackMidi: Project['perTrackMidi'] = this.project.perTrackMidi): number {
    this.rig = rig;
    const { in: into, out } = this.project.perTrackMidi;
    const moved = this.installed && (into !== perTrackMidi.in || out !== perTrackMidi.out);
    return this.change(moved ? { ...this.project, perTrackMidi } : this.project, ['midi'], { kind: 'rig' });
  }

  /** One note of a take: an entry of its own. Null when the pattern or the track is gone. */
  recordNote(pattern: PatternId, track: TrackId, cell: number, played: PlayedNote): NoteId | null {
    let taken: NoteId | null = null;
    this.attempt(() => {
      const id = this.desk.ids.mint('note');
      const lay = (tree: Project) => withPlayedNote(tree, { pattern, track, cell }, { ...played, id }, this.desk);
      const next = lay(this.project);
      taken = id;
      const again = (tree: Project) => unlessRefused(tree, () => lay(tree));
      return this.change(next, [`steps:${pattern}`], { kind: 'record' }, false, { played: true, again });
    });
    return taken;
  }

  /** The end of a recorded note: wherever an undo or redo leads, a note that is there has been held so long. */
  recordNoteLength(pattern: PatternId, note: NoteId, length: number): number {
    const found = new Map<StepList, number>();
    const again = (tree: Project) => withPlayedLength(tree, pattern, note, length, found);
    const own = [`steps:${pattern}`] as const;
    return this.attempt(() =>
      this.change(again(this.project), own, { kind: 'record' }, false, { again, always: true }),
    );
  }

  /**
   * Points of a stroke. `change` gets the lane's points as they are now, and answers them as they are to be stored. A
   * controller's stroke `begins` with an entry; one of an on-screen knob is part of its `gesture`. What it `always` changes
   * does so wherever an undo or redo leads.
   */
  recordLanePoints(
    pattern: PatternId,
    track: TrackId,
    target: string,
    change: (points: readonly CurvePoint[]) => readonly CurvePoint[],
    controller: 'begins' | 'goesOn' | null = null,
    gesture?: number,
    always = false,
  ): number {
    return this.attempt(() => {
      const stroke = strokeInto(pattern, track, target, change, this.desk);
      const again = (tree: Project) => unlessRefused(tree, () => stroke(tree));
      const next = always ? again(this.project) : stroke(this.project);
      // The knob on the screen follows a moment later, in the same entry.
      if (controller === 'begins') this.history.letGo();
      const own = [`automation:${pattern}`] as const;
      return this.change(next, own, { kind: 'record' }, controller !== null, { gesture, again, always });
    });
  }

  get previewing(): boolean {
    return this.session !== null;
  }

  /**
   * A load or roll that is only auditioned. `piece` is what it replaces, asked for behind `next` where that makes it;
   * `next` makes the new tree from the present one or from `found`, the project as the session found it. A refusal
   * leaves what stands.
   */
  preview(piece: Piece | (() => Piece), next: (now: Project, found: Project, desk: Desk) => Project): number {
    return this.attempt(() => {
      const tree = next(this.project, this.settled, this.desk);
      const before = this.project;
      const savedBefore = this.settled;
      this.session ??= new PreviewSession();
      this.session.remember(typeof piece === 'function' ? piece() : piece, savedBefore);
      this.project = tree;
      return this.stampAndTell(before, savedBefore, [], { kind: 'preview' });
    });
  }

  /** Keeps what was auditioned last, as one entry, or puts everything back without one. */
  endPreview(keep: boolean): void {
    if (!this.session) return;
    const before = this.project;
    const savedBefore = this.settled;
    this.session = null;
    if (keep) {
      this.history.mark();
      this.history.note(savedBefore, before);
    }
    if (!keep) this.project = savedBefore;
    this.stampAndTell(before, savedBefore, [], { kind: 'preview' });
  }

  /** Runs something that may be refused: then it answers 0 and leaves no trace, not even in the ids. */
  attempt(change: () => number): number {
    if (!this.installed) return 0;
    const { counters, generation } = this;
    try {
      return change();
    } catch (error) {
      if (generation === this.generation) this.desk.ids.backTo(counters);
      if (error instanceof Refusal) return 0;
      throw error;
    }
  }

  private step(way: 'undo' | 'redo'): number {
    if (this.session) return 0;
    this.takeIn();
    const { perTrackMidi } = this.project;
    const tree = this.history[way](this.project);
    if (!tree) return 0;
    this.change(tree.perTrackMidi === perTrackMidi ? tree : { ...tree, perTrackMidi }, [], { kind: 'history' });
    return 1;
  }

  private stampAndTell(before: Project, savedBefore: Project, own: readonly ViewName[], origin: Origin): number {
    this.views.stamp(this.generation + 1, before, this.project, own);
    return this.tell(before, savedBefore, origin);
  }

  private tell(before: Project, savedBefore: Project, origin: Origin): number {
    const gen = ++this.generation;
    const change = { gen, before, after: this.project, origin, savedBefore, savedAfter: this.settled };
    for (const listener of this.listeners) listener(change);
    return gen;
  }

  private read(view: string) {
    const { undoDepth, redoDepth } = this.history;
    return this.views.read(view, this.project, this.generation, { undoDepth, redoDepth, rig: this.rig });
  }
}

/** The answer to the page for a document that was installed, or refused. */
function loadAnswer(document: Loaded | Refused): string {
  if (!document.ok) return JSON.stringify(document);
  const { dropped } = document;
  return JSON.stringify(dropped.length ? { ok: true, dropped } : { ok: true });
}

/**
 * The logged changes laid over a save, up to the first that does not fit. What comes out has gone through the reader
 * like any document, so a log can bring nothing that a file could not.
 */
export function replayed(
  saved: Loaded,
  rows: readonly BranchRow[],
): { readonly loaded: Loaded; readonly rows: number } {
  const ids = new Ids();
  ids.raise(saved.counters);
  let { project } = saved;
  let count = 0;
  for (const row of rows) {
    const next = withBranches(project, row);
    if (!next) break;
    project = next;
    ids.raise(row.counters);
    count++;
  }
  if (!count) return { loaded: saved, rows: 0 };
  // To read a whole document takes as long as the start itself, and a place in it can be looked up.
  if (rows.every(isFollow) && isPlaceIn(project))
    return { loaded: { ...saved, project, counters: ids.counters }, rows: count };
  try {
    const loaded = readDocument(documentText(project, ids.counters), ids.counters);
    if (loaded.ok) return { loaded: { ...loaded, dropped: [...saved.dropped, ...loaded.dropped] }, rows: count };
  } catch {
    // Rows that fit by their paths can still make no project.
  }
  return { loaded: saved, rows: 0 };
}

function isPlaceIn({ cursor, patterns }: Project): boolean {
  const { currentSongPattern, octave } = cursor;
  return patterns.some(({ id }) => id === currentSongPattern) && Number.isInteger(octave) && octave >= 0 && octave <= 8;
}

/** What begins or joins a step of the history. */
const NOTED: ReadonlySet<Origin['kind']> = new Set(['edit', 'reflect', 'record', 'import']);

/** An older tree may lack what the edit names. */
function unlessRefused(tree: Project, change: () => Project): Project {
  try {
    return change();
  } catch (error) {
    if (error instanceof Refusal) return tree;
    throw error;
  }
}

function parsed(text: string): Raw {
  let fields: unknown;
  try {
    fields = JSON.parse(text);
  } catch (error) {
    throw new Fault(`the edit does not parse: ${error}`);
  }
  if (!isRecord(fields)) throw new Fault('an edit is an object');
  return fields;
}

function originOf(project: Project, fields: Raw): Origin {
  if (fields.op === 'reflectKitParam') {
    const track = fields.pad as TrackId;
    return { kind: 'reflect', kit: homeOf(project, track) as KitId, track, name: String(fields.name) };
  }
  if (fields.op === 'reflectKitFxParam') {
    return { kind: 'reflect', kit: fields.kitId as KitId, track: null, name: String(fields.name) };
  }
  return { kind: 'edit', edit: fields };
}
