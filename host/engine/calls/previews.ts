/** Sounds from files that are heard in the running music before anybody keeps them, and the end of every audition. */
import type { Pad, Project, TrackId } from '../../../vocabulary';
import { answering, inJson } from '../door';
import { idOf, numberOf, textOf } from '../fault';
import type { Documents } from '../files/documents';
import { withVoiceOn } from '../store/edits/clipboards';
import type { Ids } from '../store/ids';
import { voiceIn, withProgram, withVoiceTrack } from '../store/parts';
import type { Piece } from '../store/preview_session';
import type { ProjectStore } from '../store/store';
import { present } from '../store/tree';
import type { Sources } from './sources';

type Source = [fd: number, b64: string];

/**
 * Where one audition goes: `piece` names it to the store, `lay` makes the project that is heard.
 */
interface Place {
  /** What the audition takes the place of. */
  readonly piece: Piece | (() => Piece);
  readonly lay: (project: Project, voice: Pad, ids: Ids) => Project;
}

export function previewActions(store: ProjectStore, documents: Documents, sources: Sources) {
  /** Loads the file's voice and lays it where it belongs, each pick over the project as the audition found it. */
  const preview = ([fd, b64]: Source, placeOf: () => Place) => {
    // Taken before the file is read, to be compared with the store's mark afterwards.
    const { mark } = store.asked;
    return sources.read(fd, b64, async (reader) => {
      // The ids are checked in here, ahead of reading the file, so a bad one costs no parsing.
      const { piece, lay } = placeOf();
      const file = await documents.read(reader, 'voice');
      if (!file.ok) return file;
      const { project, dropped } = file.document;
      const voice = present(voiceIn(project));
      // The marks are compared first, so a voice read for one project is never laid into another
      // that has taken its place. `lay` works on `found` and ignores the first argument: picking
      // voice A and then B gives B alone, not B on top of A.
      if (mark === store.mark && store.preview(piece, (_, found, { ids }) => lay(found, voice, ids))) {
        return { ok: true as const, dropped, lost: file.lost };
      }
      // Reached both when the mark has changed and when the store turns the preview down; the
      // caller cannot tell which.
      return { ok: false as const, error: 'gone', message: 'The place for this voice is gone.' };
    });
  };

  return {
    ...inJson({
      previewVoice: (id: string, ...source: Source) =>
        preview(source, () => {
          const track = idOf('pad', id);
          return {
            piece: { kind: 'voice', track },
            lay: (project, voice, ids) => withVoiceOn(project, track, voice, ids),
          };
        }),

      async previewVoiceIntoNewTrack(id: string, name: string, ...source: Source) {
        // Only a starting value. `lay` overwrites it with a freshly minted id, and it is handed
        // out solely with a successful answer.
        let track: TrackId = 'pad0';
        const answer = await preview(source, () => {
          const kit = idOf('kit', id);
          const lay: Place['lay'] = (project, voice, ids) => {
            track = ids.mint('pad');
            return withVoiceTrack(project, kit, track, textOf(name), voice, ids);
          };
          // A function, because the id does not exist until `lay` has minted it; a plain object
          // built here would hold the starting value for good.
          return { piece: () => ({ kind: 'made', track }), lay };
        });
        return answer.ok ? { ...answer, pad: track } : answer;
      },

      // One `cell` serves both the piece and the edit, so the step that the store knows as being
      // auditioned is the same one that withProgram changes.
      previewProgramIntoStep: (slot: string, id: string, at: number, ...source: Source) =>
        preview(source, () => {
          const cell = { pattern: idOf('pat', slot), track: idOf('pad', id), step: numberOf(at) };
          return {
            piece: { kind: 'override', ...cell },
            lay: (project, voice, ids) => withProgram(project, cell, voice, ids),
          };
        }),
    }),

    ...answering({ endPreview: (keep: boolean) => store.endPreview(keep === true) }),
  };
}
