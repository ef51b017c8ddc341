/** The user's projects, kits, patterns and voices: to files and back. */
import type { FileKind, PatternId } from '../../../vocabulary';
import { inJson } from '../door';
import { Fault, idOf, textOf } from '../fault';
import { isFileKind } from '../files/container';
import type { Descriptors } from '../files/descriptors';
import type { Documents, Read, Target } from '../files/documents';
import { type Opened, opened, withKitFrom, withPatternFrom } from '../store/parts';
import type { SavedMark } from '../store/saved_mark';
import type { ProjectStore } from '../store/store';
import type { Sources } from './sources';

/**
 * Only a successful read gets this far. A failed one is handed back to the caller as the answer,
 * before any of the helpers below see it.
 */
type Held = Extract<Read, { ok: true }>;

/**
 * An unknown kind throws before any id is looked at. A project needs no id, so whatever came along
 * is ignored, and the kind left over after project, kit and pattern is taken to name a track.
 */
function targetOf(kind: unknown, id: unknown): Target {
  if (!isFileKind(kind)) throw new Fault(`"${String(kind)}" is no kind of file`);
  if (kind === 'project') return { kind };
  if (kind === 'kit') return { kind, id: idOf('kit', id) };
  return kind === 'pattern' ? { kind, id: idOf('pat', id) } : { kind, id: idOf('pad', id) };
}

/** A file's name without its folders and extension. */
const bareName = (name: string): string =>
  name
    .replace(/^.*[/\\]/s, '')
    .replace(/\.[^.]*$/s, '')
    .trim();

/** `keepStorage` asks the browser to spare what this page has stored when room gets short. */
export function documentActions(
  documents: Documents,
  store: ProjectStore,
  descriptors: Descriptors,
  sources: Sources,
  keepStorage: () => void,
) {
  /** A project that would have replaced unsaved work: it waits for the user's answer. */
  let held: Held | null = null;

  const install = ({ document, lost }: Held) => {
    store.install(document, { kind: 'load' });
    return { ok: true, kind: 'project', kitId: null, dropped: document.dropped, lost } as const;
  };

  /** `letGo` marks the project whose unsaved changes the user gives up. */
  const replace = (file: Held, letGo: SavedMark | null = null) => {
    // Installs at once when nothing would be lost, or when the store still carries the very mark
    // whose changes were given up; the marks are compared by identity. Otherwise the file is
    // parked in `held` until fileOpenHeld, and a second file parked meanwhile takes the place of
    // the first.
    if (!store.unsavedChanges() || store.mark === letGo) return install(file);
    held = file;
    return { ok: true, kind: 'project', held: true } as const;
  };

  // Puts a kit or pattern file into an existing pattern. `mark` is the one taken when the import
  // was asked for, and a land that yields nothing is answered with `gone` instead of an error
  // text.
  const landed = ({ kind, document, lost }: Held, pattern: PatternId, withKit: boolean, mark: SavedMark) => {
    const part = document.project;
    const gen = store.land(
      (project, { ids }) =>
        kind === 'kit'
          ? withKitFrom(project, pattern, part, ids)
          : withPatternFrom(project, pattern, part, withKit, ids),
      mark,
    );
    if (!gen) return { ok: false, gone: true as const };
    // A kit file brings its kit in any case. A pattern file does so only if asked to and if the
    // kit of its first pattern has tracks: with `withKit` true but an empty `order`, the answer's
    // kitId is null.
    const brought = kind === 'kit' || (withKit && part.kits[part.patterns[0].kitId].order.length > 0);
    // Looked up after landing, so that kitId is read from the project as it now stands.
    const head = store.project.patterns.find(({ id }) => id === pattern);
    return { ok: true, kitId: brought ? head?.kitId : null, dropped: document.dropped, lost };
  };

  // Adds the file's content to the open project under `name`. `made` is filled from inside the
  // callback, so if it is still undefined afterwards the callback did not run and nothing was
  // added.
  const beside = (kind: Exclude<FileKind, 'project'>, { document, lost }: Held, name: string) => {
    let made: Omit<Opened, 'project'> | undefined;
    store.land((project, { ids }) => {
      const { project: next, pattern, track } = opened(project, kind, name, document.project, ids);
      made = { pattern, track };
      return next;
    });
    if (!made) return { ok: false, error: 'corrupt', message: 'There is no project to open this file in.' };
    return { ok: true, kind, ...made, dropped: document.dropped, lost };
  };

  return inJson({
    async fileSave(kind: string, id: string, fd: number) {
      const out = descriptors.takeWriter(fd);
      try {
        // targetOf runs inside the try, so a bad kind or id still gets the writer closed.
        const saved = await documents.save(targetOf(kind, id), out);
        if (saved.ok) keepStorage();
        return saved;
      } finally {
        // A failing close is swallowed here, or it would replace the answer of the save.
        await out.close().catch(() => {});
      }
    },

    fileExportSize: async (kind: string, id: string) => documents.size(targetOf(kind, id)),

    fileImport: (kind: string, id: string, fd: number, b64: string, withKit: boolean) => {
      // Another project may take its place while the file is read.
      const { settled, mark } = store.asked;
      return sources.read(fd, b64, async (reader) => {
        if (!isFileKind(kind) || kind === 'voice') return { misuse: `"${kind}" is no kind of file to import` };
        // The cast to PatternId further down rests on this test: "pat12" passes, "pat" and "pat1x"
        // do not.
        if (kind !== 'project' && !/^pat\d+$/.test(id)) return { misuse: `"${id}" is no pattern to land in` };
        const file = await documents.read(reader, kind);
        if (!file.ok) return file;
        if (kind !== 'project') return landed(file, id as PatternId, withKit, mark);
        // With null, only the store's unsaved changes decide, so an edit made during the read
        // makes the file wait. With the mark, the project may be replaced as long as the store
        // still has that same mark.
        return replace(file, mark.holds(settled) ? null : mark);
      });
    },

    fileOpen: (fd: number, name: string) =>
      sources.read(fd, '', async (reader) => {
        const file = await documents.read(reader);
        if (!file.ok) return file;
        const { kind } = file;
        // Called with "a/My Kit.v2.bin", bareName cuts the folder and the last extension only,
        // which leaves "My Kit.v2".
        if (kind !== 'project') return beside(kind, file, bareName(textOf(name)));
        return replace(file);
      }),

    // The slot is emptied before anything else, so one file can be answered for once; a second
    // call gets `nothing`. Without `land` the file is simply let go.
    async fileOpenHeld(land: boolean) {
      const waiting = held;
      held = null;
      if (!waiting) return { ok: false, error: 'nothing', message: 'No file is waiting to be opened.' };
      return land ? install(waiting) : { ok: true, dropped: true };
    },
  });
}
