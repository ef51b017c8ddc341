/** Edits of what belongs to the project as a whole. */
import { BASE_TUNING, type Project, STEPS_PER_PAGE, TIME_SIG } from '../../../../vocabulary';
import { refuse, withFields } from '../tree';
import { metaView, showing } from './operation';

/**
 * The info lies one level down, so the merge runs twice: the changes into the info, then that into
 * the project.
 */
function withInfo(project: Project, changes: Partial<Project['info']>): Project {
  return withFields(project, { info: withFields(project.info, changes) });
}

export const projectEdits = showing(metaView, {
  setProjectName(project, edit) {
    return withInfo(project, { name: edit.text('name') });
  },

  setProjectDescription(project, edit) {
    return withInfo(project, { description: edit.text('description') });
  },

  setTimeSignature(project, edit) {
    const timeSigNum = edit.whole('num', TIME_SIG.numMin, TIME_SIG.numMax);
    // Read with an open range first, because the permitted values are a list and not a span. A
    // number missing from `TIME_SIG.denominators` is refused, not moved to the nearest one that
    // fits.
    const timeSigDen = edit.number('den', 0, Infinity);
    if (!TIME_SIG.denominators.some((den) => den === timeSigDen)) refuse();
    return withInfo(project, { timeSigNum, timeSigDen });
  },

  setStepsPerPage(project, edit) {
    return withInfo(project, { stepsPerPage: edit.whole('value', STEPS_PER_PAGE.min, STEPS_PER_PAGE.max) });
  },

  setBaseTuning(project, edit) {
    return withInfo(project, { baseTuning: edit.number('value', BASE_TUNING.min, BASE_TUNING.max) });
  },

  // The octave belongs to the cursor, beside the current pattern, and not to the info like the
  // other settings here.
  setOctave(project, edit) {
    return withFields(project, { cursor: withFields(project.cursor, { octave: edit.whole('octave', 0, 8) }) });
  },
});
