/** Edits of automation lanes. Each names one part of its lane: a take recorded meanwhile survives the others. */
import { type AtLane, type Lane, lanePointsAsStored, type Project, type TrackId } from '../../../../vocabulary';
import { type Edit, Reader, strict } from '../reader';
import { LANE_FIELDS, laneRecord, MAX_BEATS, MAX_CELLS, MIN_BEATS, readPoints, readPointsOver } from '../records';
import { isControlTarget, targetForm } from '../targets';
import { padOf, partOf, present, refuse, withItem, withLanes } from '../tree';
import { played } from '../voice_params';
import { copying, lanesView, showing } from './operation';

/** A lane drives what sounds, never a modulator, and shares its target with no other lane of the track. */
function laneTarget(project: Project, track: TrackId, others: readonly Lane[], target: string): string {
  const form = targetForm(target);
  if (form === null || form === 'link') refuse();
  // An empty target skips this check, so several lanes of one track may stand without a target.
  // `others` must leave out the lane being edited.
  if (target && others.some((lane) => lane.target === target)) refuse();
  if (form === 'control') {
    // The pad type is read as it is played, and a controller target passes only where that type is
    // 'midi'.
    const onMidi = played(padOf(project, track).params, 'padType') === 'midi';
    if (!onMidi || !isControlTarget(target)) refuse();
  }
  return target;
}

/**
 * An id that no lane has gives -1 for `at` and undefined for the lane. `present` therefore stands
 * between the search and the callers that write at that index.
 */
function laneAt(project: Project, edit: Edit<AtLane>): { lanes: readonly Lane[]; at: number; lane: Lane } {
  const id = edit.id('lane', 'lane');
  const { lanes } = partOf(project, edit.slot, edit.pad);
  const at = lanes.findIndex((lane) => lane.id === id);
  return { lanes, at, lane: present(lanes[at]) };
}

/**
 * The changes are spread last and win over the stored lane, while fields they don't name keep what
 * this project holds. The lane keeps its place in the list.
 */
function withLane(project: Project, edit: Edit<AtLane>, changes: Partial<Lane>): Project {
  const { lanes, at, lane } = laneAt(project, edit);
  return withLanes(project, edit.slot, edit.pad, withItem(lanes, at, laneRecord({ ...lane, ...changes })));
}

export const laneEdits = {
  ...showing(lanesView, {
    addLane(project, edit, { ids }) {
      // The steps and beats of the pattern part serve as defaults for a lane sent without its own
      // count or length.
      const { lanes, timing } = partOf(project, edit.slot, edit.pad);
      const read = new Reader(edit.record('lane'), strict).only(...LANE_FIELDS);
      const points = read.has('points') ? read.list('points') : [];
      const lane: Lane = {
        id: ids.mint('lane'),
        target: laneTarget(project, edit.pad, lanes, read.text('target', '')),
        stepCount: read.whole('stepCount', 1, MAX_CELLS, timing.steps),
        lengthBeats: read.number('lengthBeats', MIN_BEATS, MAX_BEATS, timing.beats),
        snapToSteps: read.flag('snapToSteps', true),
        points: lanePointsAsStored(readPoints(points, strict)),
      };
      return withLanes(project, edit.slot, edit.pad, [...lanes, lane]);
    },

    removeLane(project, edit) {
      // Both come from the same lookup, so the filter below can tell the lane by reference.
      const { lanes, lane } = laneAt(project, edit);
      return withLanes(
        project,
        edit.slot,
        edit.pad,
        lanes.filter((one) => one !== lane),
      );
    },

    setLaneField(project, edit) {
      const { lanes, lane } = laneAt(project, edit);
      // Each reader is a function, so just the chosen field's one runs. Run together they would
      // read one value as text, number and flag at once.
      const read = {
        target: () => {
          // Left among the others, the lane would clash with itself when its present target is
          // sent again.
          const others = lanes.filter((one) => one !== lane);
          return laneTarget(project, edit.pad, others, edit.text('value'));
        },
        stepCount: () => edit.whole('value', 1, MAX_CELLS),
        lengthBeats: () => edit.number('value', MIN_BEATS, MAX_BEATS),
        snapToSteps: () => edit.flag('value'),
      };
      // The keys of the table are the permitted field names, so a reader added there is accepted
      // here too.
      const field = edit.choice('field', Object.keys(read) as (keyof typeof read)[]);
      return withLane(project, edit, { [field]: read[field]() });
    },

    setLanePoints(project, edit) {
      const { lane } = laneAt(project, edit);
      return withLane(project, edit, { points: lanePointsAsStored(readPointsOver(edit, lane.points)) });
    },

    pasteLane(project, edit, { ids, clipboards }) {
      const copy = present(clipboards.lane);
      const { lanes } = partOf(project, edit.slot, edit.pad);
      // The copy's own target is not taken over: null pastes the lane without one, and a named
      // target is checked against the lanes already here.
      const target = edit.value('target') === null ? '' : edit.text('target');
      const lane = { ...copy, id: ids.mint('lane'), target: laneTarget(project, edit.pad, lanes, target) };
      return withLanes(project, edit.slot, edit.pad, [...lanes, lane]);
    },
  }),

  ...copying({
    copyLane(project, edit, clipboards) {
      clipboards.lane = laneAt(project, edit).lane;
    },
  }),
};
