/** What live recording puts into the project: notes as they were played, and strokes of knobs and controllers. */
import {
  AGGREGATE_TARGETS,
  type CurvePoint,
  type Lane,
  type LoosePoint,
  lanePointsAsStored,
  type Note,
  type NoteId,
  type PatternId,
  type Project,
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
  played: PlayedNote,
  { ids, lastNotes }: Desk,
): { readonly project: Project; readonly id: NoteId } {
  const { steps, timing } = partOf(project, pattern, track);
  if (cell >= timing.steps) refuse();
  const note = noteRecord({
    id: ids.mint('note'),
    velocity: heldTo(played.velocity, 0, 1),
    position: heldTo(played.position, EARLIEST_POSITION, timing.steps),
    length: heldTo(played.length, MIN_NOTE_LENGTH, timing.steps),
    noteNum: heldTo(played.noteNum, 0, 127, true),
  });
  const there = steps[cell] ?? emptyStep;
  const entry = isEntry(there) ? there : { ...there, active: true };
  const step = widened({ ...entry, notes: [...entry.notes, note] }, note, timing.steps);
  lastNotes.set(track, note.noteNum);
  return { project: withSteps(project, pattern, track, withCell(steps, cell, stepRecord(step))), id: note.id };
}

/** The note ended: it gets its length, wherever it stands by now. */
export function withPlayedLength(
  project: Project,
  pattern: PatternId,
  track: TrackId,
  id: NoteId,
  length: number,
): Project {
  const { steps, timing } = partOf(project, pattern, track);
  const at = steps.findIndex((step) => step?.notes.some((note) => note.id === id));
  const step = steps[at] ?? refuse();
  const held = (note: Note) => noteRecord({ ...note, length: heldTo(length, MIN_NOTE_LENGTH, timing.steps) });
  const notes = step.notes.map((note) => (note.id === id ? held(note) : note));
  const next = widened({ ...step, notes }, notes.find((note) => note.id === id) as Note, timing.steps);
  return withSteps(project, pattern, track, withItem(steps, at, stepRecord(next)));
}

/** The lane a stroke goes into: that of exactly this parameter, else one that drives it with all oscillators. */
export function strokeLane(lanes: readonly Lane[], target: string): Lane | undefined {
  const drives = (lane: Lane) =>
    AGGREGATE_TARGETS.some(({ key, members }) => key === lane.target && members.some((member) => member === target));
  return lanes.find((lane) => lane.target === target) ?? lanes.find(drives);
}

export function withStroke(
  project: Project,
  pattern: PatternId,
  track: TrackId,
  target: string,
  change: (points: readonly CurvePoint[], lane: Lane) => readonly LoosePoint[],
  { ids }: Desk,
): Project {
  const form = targetForm(target);
  if (form !== 'param' && form !== 'control') refuse();
  const { lanes, timing } = partOf(project, pattern, track);
  const known = strokeLane(lanes, target);
  const lane: Lane = known ?? {
    id: ids.mint('lane'),
    target,
    stepCount: timing.steps,
    lengthBeats: timing.beats,
    snapToSteps: false,
    points: [],
  };
  const points = lanePointsAsStored(change(lane.points, lane));
  // No lane is made for nothing.
  if (!known && !points.length) refuse();
  const next = { ...lane, points };
  return withLanes(project, pattern, track, known ? withItem(lanes, lanes.indexOf(known), next) : [...lanes, next]);
}
