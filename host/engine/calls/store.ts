/** The project store's actions. */
import { answering, asJson } from '../door';
import type { ProjectStore } from '../store/store';

/**
 * `answering` hands this object back unchanged; it only holds the signatures to those of the
 * bridge's calls.
 */
export const storeActions = (store: ProjectStore) =>
  answering({
    loadProject: (text: string, unsaved?: boolean) => store.loadProject(text, unsaved),
    applyEdit: (text: string) => store.applyEdit(text),
    checkpoint: () => store.checkpoint(),
    undo: () => store.undo(),
    redo: () => store.redo(),
    // A property, not a method: read anew on each call, so the answer is current.
    generation: () => store.generation,
    snapshot: (view: string) => store.snapshot(view),
    changedViews: (since: string, names: string) => store.changedViews(since, names),
    saveProject: () => store.saveProject(),
    content: (pattern: string, track: string) => store.content(pattern, track),
    transposeRange: (pattern: string, track: string) => store.transposeRange(pattern, track),
    // The door posts what an action returns as it stands, so the JSON text is made here.
    unsavedChanges: () => asJson({ changed: store.unsavedChanges() }),
  });
