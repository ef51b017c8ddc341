/** Edits of a whole track in one pattern: its length, and all its cells at once. */
import type { AtPart, Project, StepList } from '../../../../vocabulary';
import { type Edit, heldTo } from '../reader';
import { MAX_BEATS, MAX_CELLS, MIN_BEATS } from '../records';
import { type Part, partOf, withSteps, withTiming } from '../tree';
import { metaView, showing, stepsView } from './operation';

/** The track's cells, changed. */
function withCells(project: Project, edit: Edit<AtPart>, change: (part: Part) => StepList): Project {
  return withSteps(project, edit.slot, edit.pad, change(partOf(project, edit.slot, edit.pad)));
}

/** Exactly as many cells as the track plays. */
export function cellsInPlay({ steps, timing }: Part): StepList {
  // With a length of 4 and two cells stored, two nulls fill up the end; with six stored, the last
  // two are left out.
  return Array.from({ length: timing.steps }, (_, at) => steps[at] ?? null);
}

/**
 * Empty cells stay null. Pitches stop at the ends of the range, so a way up and down again need
 * not lead back: 120 raised by 12 is held at 127, and lowered by 12 that gives 115.
 */
function withPitches(steps: StepList, semis: number): StepList {
  return steps.map(
    (step) =>
      step && {
        ...step,
        notes: step.notes.map((note) => ({ ...note, noteNum: heldTo(note.noteNum + semis, 0, 127) })),
      },
  );
}

export const timingEdits = {
  ...showing(metaView, {
    /** Cells beyond a shorter length stay, and come back when it grows. */
    setTrackSteps(project, edit) {
      return withTiming(project, edit.slot, edit.pad, { steps: edit.whole('steps', 1, MAX_CELLS) });
    },

    setTrackBeats(project, edit) {
      return withTiming(project, edit.slot, edit.pad, { beats: edit.number('beats', MIN_BEATS, MAX_BEATS) });
    },

    setTrackSwing(project, edit) {
      return withTiming(project, edit.slot, edit.pad, { swing: edit.number('swing', 0, 0.5) });
    },
  }),

  ...showing(stepsView, {
    // Takes the cells beyond the track's length as well; the timing is not touched.
    clearTrack(project, edit) {
      return withCells(project, edit, () => []);
    },

    clearTrackSteps(project, edit) {
      const start = edit.cell('start');
      const count = edit.whole('count', 0, MAX_CELLS);
      // The end is held to the track's length, so cells out of play survive. With a length of 8, a
      // start of 6 and a count of 4, cells 6 and 7 are emptied and 8 and 9 stay.
      return withCells(project, edit, ({ steps, timing }) =>
        steps.map((step, at) => (at >= start && at < Math.min(start + count, timing.steps) ? null : step)),
      );
    },

    shiftTrackSteps(project, edit) {
      const amount = edit.whole('amount', -Number.MAX_SAFE_INTEGER, Number.MAX_SAFE_INTEGER);
      return withCells(project, edit, (part) => {
        const inPlay = cellsInPlay(part);
        // The remainder keeps the sign of `amount`, hence the second round: -1 on 4 cells gives
        // -1, then 3. Cell 0 then takes what stood in cell 1, a turn to the left by one.
        const by = ((amount % inPlay.length) + inPlay.length) % inPlay.length;
        const turned = inPlay.map((_, at) => inPlay[(at - by + inPlay.length) % inPlay.length]);
        // Cells beyond the length do not turn with the others; they keep their places.
        return [...turned, ...part.steps.slice(inPlay.length)];
      });
    },

    transposeTrackSteps(project, edit) {
      const semis = edit.whole('semis', -127, 127);
      // Works on the stored cells, not just those in play, so hidden ones have the new pitch when
      // the track grows again.
      return withCells(project, edit, ({ steps }) => withPitches(steps, semis));
    },
  }),
};
