/** The file store as the page sees it: one location, and a sentence for whatever goes wrong in it. */
import { B64_BYTES_MAX, b64ToBytes, bytesToB64, type FileCalls, type FileStoreAnswer } from '../../../vocabulary';
import { Fault, textOf } from '../fault';
import type { Descriptors, Reader } from '../files/descriptors';
import { type FileStore, FileTrouble, placeOf, storageTrouble } from '../files/file_store';
import { blobOf, blobReader, isSame } from '../files/memory';
import { openPreset } from '../files/presets';

const ROOT = { uri: 'browser', label: 'This browser' };

/** Bytes that are copied at once: in a private window a Blob goes on pointing at the device's own file. */
const SHORT = 2 ** 23;

/** What the page knows better than a worker. */
export interface Surroundings {
  /** Address of the page: what comes with the app lies beside it. */
  base: string;
  /** Files that the browser has opened the app with, until they are asked for; a text says why one cannot be read. */
  readonly opened: (File | string)[];
}

type Files = FileCalls<Blob>;
type FileAnswering = {
  readonly [Name in keyof Files]: (
    ...args: Parameters<Files[Name]>
  ) => ReturnType<Files[Name]> | Promise<ReturnType<Files[Name]>>;
};

export function fileStoreActions(
  opened: Promise<FileStore | null>,
  descriptors: Descriptors,
  surroundings: Surroundings,
): FileAnswering {
  const answered = async <T>(work: () => Promise<T>): Promise<FileStoreAnswer<T>> => {
    try {
      return { ok: true, ...(await work()) };
    } catch (error) {
      return { ok: false, code: error instanceof FileTrouble ? error.code : 'IO', message: storageTrouble(error) };
    }
  };
  const at = <T>(uri: string, run: (store: FileStore) => Promise<T>) =>
    answered(async () => {
      if (uri !== ROOT.uri) throw new FileTrouble('NO_ROOT', 'This location is not there any more.');
      const store = await opened;
      if (!store) throw new FileTrouble('IO', 'This browser keeps no files for this page.');
      return run(store);
    });
  /** An action on the one location; every argument is text. */
  const on =
    <T>(run: (store: FileStore, ...args: string[]) => Promise<T>) =>
    (uri: string, ...args: string[]) => {
      args.forEach(textOf);
      return at(uri, (store) => run(store, ...args));
    };
  const offered = (reader: Reader) => ({ fd: descriptors.offerReader(reader), size: reader.size });

  return {
    treeRoots: () => ({ ok: true, roots: [ROOT] }),
    treePickRoot: () => ({ ok: false, code: 'CANCELLED', message: 'This browser has one location only.' }),
    treeRemoveRoot: () => ({ ok: true }),
    treeList: on(async (store, folder) => ({ entries: await store.list(folder) })),
    treeMkdir: on((store, path) => store.makeFolder(path)),
    treeReadBytes: on(async (store, folder, name) => {
      const reader = await store.read(placeOf(folder, name));
      try {
        if (reader.size > B64_BYTES_MAX) throw new FileTrouble('IO', 'This file is too large to be handed over.');
        return { b64: bytesToB64(await reader.read(0, reader.size)) };
      } finally {
        reader.close();
      }
    }),
    /** A hold on the file: its bytes are read where they are needed. */
    treeReadBlob: on(async (store, folder, name) => {
      const reader = await store.read(placeOf(folder, name));
      try {
        return { blob: await blobOf(reader) };
      } finally {
        reader.close();
      }
    }),
    /** Whether two stretches of files hold the same: a page would stand still meanwhile. */
    treeCompare: (one: Blob, other: Blob) => answered(async () => ({ same: await isSame(one, other) })),
    treeWriteBytes: on((store, folder, name, b64) => store.write(placeOf(folder, name), b64ToBytes(b64))),
    treeExists: on(async (store, folder, name) => ({ exists: await store.exists(placeOf(folder, name)) })),
    treeDelete: on(async (store, folder, name) => ({ removed: await store.delete(placeOf(folder, name)) })),
    treeCreateFd: on((store, folder, name) => store.stage(placeOf(folder, name))),
    treeFillFd: (uri: string, folder: string, name: string, staged: string, content: Blob) => {
      if (!(content instanceof Blob)) throw new Fault('There is nothing to write');
      return at(uri, async (store) => {
        const isShort = content.size < SHORT;
        // One that has gone or changed since it was chosen: the storage would only say that something failed.
        const read = await (isShort ? content : content.slice(0, 1)).arrayBuffer().catch(({ message }) => {
          throw new FileTrouble('IO', `Could not read "${name}": ${message}`);
        });
        const kept = isShort ? new Blob([read]) : content;
        await store.fill(placeOf(textOf(folder), textOf(name)), textOf(staged), kept);
      });
    },
    treeCommitFd: on((store, folder, name, staged) => store.commit(placeOf(folder, name), staged)),
    treeDiscardFd: on(async (store, folder, name, staged) => {
      return { removed: await store.discard(placeOf(folder, name), staged) };
    }),
    treeOpenReadFd: on(async (store, folder, name) => offered(await store.read(placeOf(folder, name)))),
    presetOpenReadFd: (path: string) =>
      answered(async () => {
        const preset = await openPreset(surroundings.base, textOf(path));
        if (!preset) throw new FileTrouble('NOT_FOUND', `There is no preset called "${path}".`);
        return offered(preset);
      }),
    consumePendingOpen: () => {
      const { opened: files } = surroundings;
      const readable = files.findIndex((one) => typeof one !== 'string');
      const [file] = readable < 0 ? [] : files.splice(readable, 1);
      if (file instanceof File) {
        return { ok: true, file: { name: file.name, fd: descriptors.offerReader(blobReader(file)) } };
      }
      // Those that cannot be read hold nothing up, and are told of in one go.
      return files.length ? { ok: false, code: 'IO', message: files.splice(0).join('\n') } : { ok: true, file: null };
    },
  };
}
