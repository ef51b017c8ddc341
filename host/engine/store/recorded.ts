/** What live recording puts into the project: notes as they were played, and strokes of knobs and controllers. */
import {
  AGGREGATE_TARGETS,
  type CurvePoint,
  type Lane,
  type Note,
  type NoteId,
  type PatternId,
  type Project,
  type StepList,
  type TrackId,
} from '../../../vocabulary';
import { widened } from './edits/cells';
import type { Desk } from './edits/operation';
import { heldTo } from './reader';
import { EARLIEST_POSITION, emptyStep, isEntry, MIN_NOTE_LENGTH, noteRecord, stepRecord } from './records';
import { targetForm } from './targets';
import { partOf, refuse, withCell, withItem, withLanes, withSteps } from './tree';

export interface PlayedNote {
  readonly noteNum: number;
  readonly velocity: number;
  readonly position: number;
  /** In cells; a note that is still held has the length it reached so far. */
  readonly length: number;
}

/** Adds the note as a hit of its own, also onto a pitch that is there. */
export function withPlayedNote(
  project: Project,
  { pattern, track, cell }: { readonly pattern: PatternId; readonly track: TrackId; readonly cell: number },
  played: PlayedNote & Pick<Note, 'id'>,
  { lastNotes }: Desk,
): Project {
  const { steps, timing } = partOf(project, pattern, track);
  if (cell >= timing.steps) refuse();
  const note = noteRecord({
    id: played.id,
    velocity: heldTo(played.velocity, 0, 1),
    position: heldTo(played.position, EARLIEST_POSITION, timing.steps),
    length: heldTo(played.length, MIN_NOTE_LENGTH, timing.steps),
    noteNum: heldTo(played.noteNum, 0, 127, true),
  });
  const there = steps[cell] ?? emptyStep;
  const entry = isEntry(there) ? there : { ...there, active: true };
  const step = widened({ ...entry, notes: [...entry.notes, note] }, note, timing.steps);
  lastNotes.set(track, note.noteNum);
  return withSteps(project, pattern, track, withCell(steps, cell, stepRecord(step)));
}

/**
 * The note ended: it gets its length, wherever in the pattern it stands by now. With another kit its track is another.
 * `found`: its place in steps that many states of the project share.
 */
export function withPlayedLength(
  project: Project,
  pattern: PatternId,
  id: NoteId,
  length: number,
  found = new Map<StepList, number>(),
): Project {
  const cells = project.cells[pattern] ?? {};
  for (const track of Object.keys(cells) as TrackId[]) {
    const list = cells[track];
    const at = found.get(list) ?? list.findIndex((one) => one?.notes.some((note) => note.id === id));
    found.set(list, at);
    const step = list[at];
    if (!step) continue;
    const { steps, timing } = partOf(project, pattern, track);
    const held = (note: Note) => noteRecord({ ...note, length: heldTo(length, MIN_NOTE_LENGTH, timing.steps) });
    const notes = step.notes.map((note) => (note.id === id ? held(note) : note));
    const next = widened({ ...step, notes }, notes.find((note) => note.id === id) as Note, timing.steps);
    return withSteps(project, pattern, track, withItem(steps, at, stepRecord(next)));
  }
  return project;
}

/** The lane a stroke goes into: that of exactly this parameter, else one that drives it with all oscillators. */
function strokeLane(lanes: readonly Lane[], target: string): Lane | undefined {
  const drives = (lane: Lane) =>
    AGGREGATE_TARGETS.some(({ key, members }) => key === lane.target && members.some((member) => member === target));
  return lanes.find((lane) => lane.target === target) ?? lanes.find(drives);
}

/**
 * Lays a point of a stroke into a state of the project: the present one first, then perhaps older ones. States that had the
 * same lanes share the new ones, for a long sweep goes into all since it began; a lane that has to be made is one in all.
 */
export function strokeInto(
  pattern: PatternId,
  track: TrackId,
  target: string,
  change: (points: readonly CurvePoint[]) => readonly CurvePoint[],
  { ids }: Desk,
): (project: Project) => Project {
  const form = targetForm(target);
  if (form !== 'param' && form !== 'control') refuse();
  const laid = new Map<Project['lanes'], Project['lanes']>();
  let made: Lane | null = null;
  return (project) => {
    const { lanes, timing } = partOf(project, pattern, track);
    const shared = laid.get(project.lanes);
    if (shared) return { ...project, lanes: shared };
    const known = strokeLane(lanes, target);
    const old = known?.points ?? [];
    const points = change(old);
    if (points === old) refuse();
    const lane: Lane = known ??
      made ?? {
        id: ids.mint('lane'),
        target,
        stepCount: timing.steps,
        lengthBeats: timing.beats,
        snapToSteps: false,
        points: [],
      };
    if (!known) made = lane;
    const next = { ...lane, points };
    const list = known ? withItem(lanes, lanes.indexOf(known), next) : [...lanes, next];
    const after = withLanes(project, pattern, track, list);
    laid.set(project.lanes, after.lanes);
    return after;
  };
}
