/** The end of an audition, whatever opened it: a voice from a file, a sound for a step, a roll. */
import type { Actions } from '../door';
import type { ProjectStore } from '../store/store';

export const previewActions = (store: ProjectStore): Actions => ({
  endPreview: (keep: boolean) => store.endPreview(keep === true),
});
