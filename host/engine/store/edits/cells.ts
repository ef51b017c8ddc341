/** Edits of a track's cells: entries made, moved and emptied, and the notes in them. */
import type { AtCell, AtPart, AtTrack, Note, NoteId, PatternId, Project, Step, TrackId } from '../../../../vocabulary';
import { type Edit, heldTo } from '../reader';
import {
  EARLIEST_POSITION,
  emptyStep,
  isCondition,
  isEntry,
  MIN_NOTE_LENGTH,
  noteRecord,
  stepRecord,
} from '../records';
import { type Part, padOf, partOf, present, refuse, withCell, withSteps } from '../tree';
import { type Desk, showing, stepsView } from './operation';

/** The track's cells with the one at `at` changed. */
export function withStep(project: Project, edit: Edit<AtPart>, at: number, step: Step | null): Project {
  // A null step skips stepRecord and empties the cell. Anything else goes through stepRecord
  // first, so callers may hand over loosely spread objects.
  const { steps } = partOf(project, edit.slot, edit.pad);
  return withSteps(project, edit.slot, edit.pad, withCell(steps, at, step && stepRecord(step)));
}

/**
 * One cell seen together with its track's part of the pattern, so that an edit reads the length
 * and the neighbouring cells from the same state of the project.
 */
interface Cell extends Part {
  readonly at: number;
  readonly step: Step | null;
}

/**
 * For edits that name their cell as "step". Edits with "from" and "to" read those themselves and
 * go through entryOf.
 */
export function cellOf(project: Project, edit: Edit<AtCell>): Cell {
  return cellAt(project, edit, edit.cell('step'));
}

/**
 * A place beyond the end of the stored list reads as null, just like an emptied cell, so callers
 * have one kind of empty to handle.
 */
function cellAt(project: Project, edit: Edit<AtPart>, at: number): Cell {
  const part = partOf(project, edit.slot, edit.pad);
  return { ...part, at, step: part.steps[at] ?? null };
}

/** Entries are made, moved and laid within the track's length. */
export function inPlay({ timing }: Part, at: number): number {
  // On a track of 16 cells, 15 passes and 16 is refused. The stored list can be longer than the
  // track, so finding a cell there does not show that it is in play.
  return at < timing.steps ? at : refuse();
}

/**
 * A cell that is not null may still be no entry: withCellField leaves a chance or a condition
 * waiting on an empty cell. Edits that need a real entry must therefore come through here and not
 * test for null.
 */
function entryOf(project: Project, edit: Edit<AtPart>, at: number): Cell & { readonly step: Step } {
  const cell = cellAt(project, edit, at);
  return isEntry(cell.step) ? { ...cell, step: present(cell.step) } : refuse();
}

/** The pitch entered last; after a load the newest note of the track tells it. */
function lastNote(project: Project, track: TrackId, lastNotes: Desk['lastNotes']): number {
  // The desk's memory wins. Without it the cells of this track are searched in all patterns, as
  // the newest note may lie in another one than is edited; a track without notes gives 60.
  const known = lastNotes.get(track);
  if (known !== undefined) return known;
  let newest = 0;
  let pitch = 60;
  for (const pattern in project.cells) {
    for (const step of project.cells[pattern as PatternId][track] ?? []) {
      for (const { id, noteNum } of step?.notes ?? []) {
        // Compared as numbers, because as text "note9" would come after "note12". With note9 at
        // pitch 62 and note12 at pitch 55 the answer is 55.
        const number = Number(id.slice('note'.length));
        if (number > newest) {
          newest = number;
          pitch = noteNum;
        }
      }
    }
  }
  return pitch;
}

/** The pitch a new note of the track gets; null when the track wants none by itself. */
function defaultPitch(project: Project, track: TrackId, { lastNotes }: Desk): number | null {
  // Any setting other than "none" and "last", a missing one included, gives 60.
  const wanted = padOf(project, track).params.defaultNote;
  if (wanted === 'none') return null;
  return wanted === 'last' ? lastNote(project, track, lastNotes) : 60;
}

/**
 * Makes the note at the start of its cell. It takes an id and changes lastNotes right away, so
 * call it after the checks that can refuse the edit.
 */
function newNote(
  edit: Edit<AtTrack & { velocity: number }>,
  { ids, lastNotes }: Desk,
  noteNum: number,
  length: number,
): Note {
  const velocity = edit.number('velocity', 0, 1);
  lastNotes.set(edit.pad, noteNum);
  return noteRecord({ id: ids.mint('note'), velocity, position: 0, length, noteNum });
}

/**
 * An entry without a stored span, and an empty cell, count as one cell wide.
 */
const spanOf = (step: Step | null) => step?.span ?? 1;

/** The moved entry stays itself; the other one gives the notes, the width and the override that it lacks. */
function merged(step: Step, onto: Step | null): Step {
  // A pitch that both have is kept once, from the moved entry: 60 and 64 moved onto 60 and 67 give
  // 60, 64 and 67. Chance, condition and the like come from the moved entry alone.
  if (!onto) return step;
  const others = onto.notes.filter((note) => !step.notes.some(({ noteNum }) => noteNum === note.noteNum));
  return {
    ...step,
    notes: [...step.notes, ...others],
    span: Math.max(spanOf(step), spanOf(onto)),
    voiceOverride: step.voiceOverride ?? onto.voiceOverride,
  };
}

/** Wide enough for the note; nothing makes an entry narrower by itself. */
export function widened(step: Step, note: Note, cells: number): Step {
  // Counts from the cell in which the note starts: position 1.5 with length 1.25 needs ceil(1 +
  // 1.25) = 3 cells. A note that starts before its cell counts as starting at 0, and the track's
  // length caps the result.
  const needed = Math.ceil(Math.max(0, Math.floor(note.position)) + note.length);
  return { ...step, span: Math.max(spanOf(step), Math.min(needed, cells)) };
}

function withNote(step: Step, note: Note): Step {
  return { ...step, notes: step.notes.map((one) => (one.id === note.id ? noteRecord(note) : one)) };
}

/**
 * Returns the very object from the step's list, which removeStepNote relies on when it filters by
 * identity.
 */
function noteOf(step: Step, edit: Edit<{ note: NoteId }>): Note {
  const id = edit.id('note', 'note');
  return present(step.notes.find((note) => note.id === id));
}

/** Sets a value of the cell; on an empty one it waits there for the entry to come. */
function withCellField(project: Project, edit: Edit<AtCell>, changes: Partial<Step>): Project {
  // The order of the spreads matters: defaults first, then what the cell holds, then the change. A
  // null step adds nothing.
  const { at, step } = cellOf(project, edit);
  return withStep(project, edit, at, { ...emptyStep, ...step, ...changes });
}

function conditionIn(edit: Edit<{ condition: string }>): string {
  const condition = edit.value('condition');
  return isCondition(condition) ? condition : refuse();
}

export const cellEdits = showing(stepsView, {
  /** Refused on a cell that is taken: two fingers on one cell make one entry. */
  createStep(project, edit, desk) {
    const cell = cellOf(project, edit);
    const at = inPlay(cell, cell.at);
    if (isEntry(cell.step)) refuse();
    const span = edit.whole('span', 1, cell.timing.steps);
    // A null pitch still makes an entry, only without notes. The first note is otherwise as long
    // as the entry is wide.
    const pitch = defaultPitch(project, edit.pad, desk);
    const notes = pitch === null ? [] : [newNote(edit, desk, pitch, span)];
    // Spreading the cell's old step keeps a chance or condition that was set before the entry
    // existed.
    return withStep(project, edit, at, { ...cell.step, active: true, notes, span });
  },

  clearStep(project, edit) {
    // Clearing takes waiting values away too. An already empty cell is refused.
    const { at, step } = cellOf(project, edit);
    return step ? withStep(project, edit, at, null) : refuse();
  },

  /** An entry that gained a note meanwhile, from a take, is kept. */
  clearStepIfEmpty(project, edit) {
    const { at, step } = cellOf(project, edit);
    return step && !step.notes.length ? withStep(project, edit, at, null) : refuse();
  },

  moveStep(project, edit) {
    const entry = entryOf(project, edit, edit.cell('from'));
    const to = inPlay(entry, edit.cell('to'));
    // Handing back the same project object means no change, since changedBranches compares by
    // identity.
    if (to === entry.at) return project;
    const step = merged(entry.step, entry.steps[to] ?? null);
    // The old place is emptied before the new one is written. What lay at the target was read from
    // the list as it was before both.
    return withStep(withStep(project, edit, entry.at, null), edit, to, step);
  },

  resizeStep(project, edit) {
    const entry = entryOf(project, edit, edit.cell('step'));
    const to = inPlay(entry, edit.cell('to'));
    const cells = entry.timing.steps;
    const span = edit.whole('span', 1, cells);
    const by = span - spanOf(entry.step);
    // Notes grow and shrink by as many cells as the entry: from span 2 to 4, a length of 1.5
    // becomes 3.5. From 4 to 1, a length of 2 stops at 1, while a note of 0.5 keeps its 0.5.
    const resized: Step = {
      ...entry.step,
      span,
      notes: by
        ? entry.step.notes.map((note) => ({
            ...note,
            length: heldTo(note.length + by, Math.min(1, note.length), Math.max(cells, note.length)),
          }))
        : entry.step.notes,
    };
    // No merging in place: merged takes the larger span, so an entry made narrower from 4 to 1
    // would get its 4 back.
    if (to === entry.at) return withStep(project, edit, to, resized);
    return withStep(withStep(project, edit, entry.at, null), edit, to, merged(resized, entry.steps[to] ?? null));
  },

  toggleStepNote(project, edit, desk) {
    const { at, step, ...part } = cellOf(project, edit);
    const noteNum = edit.whole('noteNum', 0, 127);
    const there = step ?? emptyStep;
    const others = there.notes.filter((note) => note.noteNum !== noteNum);
    // A shorter list means that the pitch was there, so this call switches it off. The entry
    // stays, even with its last note gone.
    if (others.length < there.notes.length)
      return withStep(project, edit, at, { ...there, active: true, notes: others });
    // Only a new entry has to lie within the track's length; one that exists can be changed beyond
    // it.
    if (!isEntry(step)) inPlay(part, at);
    const note = newNote(edit, desk, noteNum, spanOf(step));
    return withStep(project, edit, at, { ...there, active: true, notes: [...there.notes, note] });
  },

  addSeededNote(project, edit, desk) {
    const { at, step, ...part } = cellOf(project, edit);
    if (!isEntry(step)) inPlay(part, at);
    const there = step ?? emptyStep;
    // A note is asked for here, so a track whose default is "none" gets 60. Unlike toggleStepNote
    // this adds the note even if its pitch is there already.
    const note = newNote(edit, desk, defaultPitch(project, edit.pad, desk) ?? 60, spanOf(step));
    return withStep(project, edit, at, { ...there, active: true, notes: [...there.notes, note] });
  },

  removeStepNote(project, edit) {
    const { at, step } = entryOf(project, edit, edit.cell('step'));
    const note = noteOf(step, edit);
    // The entry stays active without notes; emptying the cell is left to clearStep and
    // clearStepIfEmpty.
    return withStep(project, edit, at, { ...step, active: true, notes: step.notes.filter((one) => one !== note) });
  },

  setStepNoteField(project, edit, { lastNotes }) {
    const { at, step, timing } = entryOf(project, edit, edit.cell('step'));
    const note = noteOf(step, edit);
    // Each field has its own range, and its reader runs only once the field is chosen. The keys
    // are also the list of permitted fields, so a new field needs just one line here.
    const read = {
      noteNum: () => edit.whole('value', 0, 127),
      velocity: () => edit.number('value', 0, 1),
      position: () => edit.number('value', EARLIEST_POSITION, timing.steps),
      length: () => edit.number('value', MIN_NOTE_LENGTH, timing.steps),
      retrigger: () => edit.whole('value', 1, 8),
      chance: () => edit.whole('value', 0, 100),
    };
    const field = edit.choice('field', Object.keys(read) as (keyof typeof read)[]);
    const next = { ...note, [field]: read[field]() };
    // Only a changed pitch counts as the last one entered; a new velocity or length leaves the
    // memory alone.
    if (next.noteNum !== note.noteNum) lastNotes.set(edit.pad, next.noteNum);
    // Only a new position or length can carry a note past its entry's width, so only these widen
    // the entry.
    const placed = field === 'position' || field === 'length';
    const changed = withNote(step, next);
    return withStep(project, edit, at, placed ? widened(changed, next, timing.steps) : changed);
  },

  setStepNoteCondition(project, edit) {
    const { at, step } = entryOf(project, edit, edit.cell('step'));
    // This condition belongs to one note; setStepCondition sets the one of the whole cell.
    return withStep(project, edit, at, withNote(step, { ...noteOf(step, edit), condition: conditionIn(edit) }));
  },

  setStepChance(project, edit) {
    return withCellField(project, edit, { chance: edit.whole('chance', 0, 100) });
  },

  setStepCondition(project, edit) {
    return withCellField(project, edit, { condition: conditionIn(edit) });
  },

  setStepPortamento(project, edit) {
    return withCellField(project, edit, { portamento: edit.flag('portamento') });
  },

  setStepLegato(project, edit) {
    return withCellField(project, edit, { legato: edit.flag('legato') });
  },
});
