/**
 * The storage under the file browser and every file flow: the packaged presets, which it serves itself, and the folders
 * that the file-store service keeps. It never holds what is in a file.
 */
import { type FileStoreFailure, type StoreEntry, type StoreRoot, UNFETCHED } from '../../vocabulary';
import type { LoadSource } from '../engine/actions/files';
import { alert, type Collision, confirmGrant } from './browser_dialogs';
import { bytesEqual, freeName, joinPath, sortEntries } from './file_names';

/** A place that the browser lists. Its `id` is remembered across starts. */
export interface Location {
  readonly id: string;
  readonly label: string;
  readonly kind: 'builtin' | 'saf';
  readonly uri?: string;
  readonly readOnly: boolean;
}

export const BUILTIN_ROOT: Location = Object.freeze({
  id: 'builtin',
  label: 'Presets',
  kind: 'builtin',
  readOnly: true,
});

export interface Refusal extends Omit<FileStoreFailure, 'code'> {
  readonly code: FileStoreFailure['code'] | 'READ_ONLY';
}
/** An expected failure is an answer too, with the sentence to show. */
export type Stored<T = unknown> = ({ readonly ok: true } & Readonly<T>) | Refusal;

export type Resolver = (name: string) => Promise<Collision>;
export type SaveOutcome = Stored<
  { action: 'written' | 'replaced' | 'identical'; name: string } | { action: 'cancel'; name?: undefined }
>;

interface Packaged {
  readonly name: string;
  readonly size: number;
  readonly modified?: number;
}

const PRESETS = 'presets';

const OUT_OF_REACH: Refusal = { ok: false, code: 'IO', message: UNFETCHED };
const READ_ONLY: Refusal = { ok: false, code: 'READ_ONLY', message: 'This location is read-only' };

const granted = ({ uri, label }: StoreRoot): Location => ({ id: uri, label, kind: 'saf', uri, readOnly: false });

const service = () => globalThis.FileStorePlugin;
/** For operations on a granted folder: there is none without the service. */
function folders() {
  const store = service();
  if (!store) throw new Error('no file-store service');
  return store;
}
const uriOf = (root: Location): string => root.uri ?? '';

/** Bytes of a file that go over at a time. Between two, a Cancel is heard. */
const STRETCH = 2 ** 23;

/** Hears how many bytes have gone over, and answers whether to go on. */
export type Moved = (bytes: number) => boolean;

async function sameContent(one: Blob, other: Blob, moved: Moved): Promise<boolean> {
  if (one.size !== other.size) return false;
  for (let at = 0; at < one.size; at += STRETCH) {
    if (!moved(at)) return false;
    const [a, b] = [one, other].map((blob) => blob.slice(at, at + STRETCH));
    const compared = await folders().treeCompare(a, b);
    // One that cannot be read counts as another.
    if (!compared.ok || !compared.same) return false;
  }
  return true;
}

const CHANGED: Refusal = { ok: false, code: 'IO', message: 'The file has changed meanwhile.' };
const CANCELLED: Refusal = { ok: false, code: 'CANCELLED', message: 'It was cancelled.' };

/** Past every cache, so that an update's presets are there at once. Null when no answer tells what there is. */
async function packaged(path: string): Promise<Response | null> {
  const address = `${PRESETS}/${path.split('/').map(encodeURIComponent).join('/')}`;
  const response = await fetch(address, { cache: 'no-store' }).catch(() => null);
  return response?.ok || response?.status === 404 ? response : null;
}

export class FileStore {
  /** Whether the host has one location of its own, in place of folders that the user grants. */
  fixedRoots = false;
  private presets: Promise<readonly Packaged[] | null> | null = null;
  private adding: Promise<Location | null> | null = null;

  // Locations

  async listRoots(): Promise<Location[]> {
    const answer = await service()?.treeRoots();
    return [BUILTIN_ROOT, ...(answer?.ok ? answer.roots.map(granted) : [])];
  }

  /** Where a browser opens that remembers no place. A save without a writable location asks for one. */
  async defaultRoot(writable: boolean): Promise<Location | null> {
    const roots = await this.listRoots();
    return roots.find(({ readOnly }) => !readOnly) ?? (writable ? this.addRoot() : roots[0]);
  }

  /** The system's folder picker opens once, however often it is asked for. */
  addRoot(): Promise<Location | null> {
    this.adding ??= this.grant().finally(() => {
      this.adding = null;
    });
    return this.adding;
  }

  private async grant(): Promise<Location | null> {
    const store = service();
    if (!store) {
      alert({ title: 'File storage unavailable', msg: 'File storage needs the updated app build.' });
      return null;
    }
    if (!(await confirmGrant())) return null;
    const picked = await store.treePickRoot();
    if (picked.ok) return granted(picked);
    if (picked.code !== 'CANCELLED') alert({ title: 'Could not add location', msg: picked.message });
    return null;
  }

  /** A grant that is gone already is forgotten too. */
  async removeRoot(root: Location | null): Promise<boolean> {
    if (!root || root.kind === 'builtin') return false;
    await folders().treeRemoveRoot(uriOf(root));
    return true;
  }

  // Folders and files

  async list(root: Location, sub: string): Promise<Stored<{ entries: readonly StoreEntry[] }>> {
    if (root.kind !== 'builtin') return folders().treeList(uriOf(root), sub);
    const files = await this.manifest();
    return files ? { ok: true, entries: folderOf(files, sub) } : OUT_OF_REACH;
  }

  async exists(root: Location, sub: string, name: string): Promise<Stored<{ exists: boolean }>> {
    if (root.kind !== 'builtin') return folders().treeExists(uriOf(root), sub, name);
    const files = await this.manifest();
    if (!files) return OUT_OF_REACH;
    return { ok: true, exists: folderOf(files, sub).some((entry) => !entry.isDir && entry.name === name) };
  }

  async readBytes(root: Location, sub: string, name: string): Promise<Stored<{ bytes: Uint8Array<ArrayBuffer> }>> {
    if (root.kind !== 'builtin') return folders().treeReadBytes(uriOf(root), sub, name);
    const response = await packaged(joinPath(sub, name));
    if (!response) return OUT_OF_REACH;
    if (!response.ok) return { ok: false, code: 'NOT_FOUND', message: `There is no preset called "${name}"` };
    const bytes = await response.arrayBuffer().catch(() => null);
    return bytes ? { ok: true, bytes: new Uint8Array(bytes) } : OUT_OF_REACH;
  }

  /** A hold on the whole file, however long it is. */
  async readBlob(root: Location, sub: string, name: string): Promise<Stored<{ blob: Blob }>> {
    return folders().treeReadBlob(uriOf(root), sub, name);
  }

  /** The caller hands the descriptor to the engine at once, which closes it. */
  async openReadFd(root: Location, sub: string, name: string): Promise<Stored<{ fd: number; size: number }>> {
    if (root.kind === 'builtin') return folders().presetOpenReadFd(joinPath(sub, name));
    return folders().treeOpenReadFd(uriOf(root), sub, name);
  }

  /** What an engine load reads from. */
  async openRead(root: Location, sub: string, name: string): Promise<Stored<{ source: LoadSource }>> {
    if (root.kind === 'builtin') {
      const read = await this.readBytes(root, sub, name);
      return read.ok ? { ok: true, source: { bytes: read.bytes } } : read;
    }
    const opened = await this.openReadFd(root, sub, name);
    return opened.ok ? { ok: true, source: { fd: opened.fd } } : opened;
  }

  async mkdir(root: Location, sub: string, name: string): Promise<Stored> {
    return root.readOnly ? READ_ONLY : folders().treeMkdir(uriOf(root), joinPath(sub, name));
  }

  async writeBytes(root: Location, sub: string, name: string, bytes: Uint8Array, mime: string): Promise<Stored> {
    return root.readOnly ? READ_ONLY : folders().treeWriteBytes(uriOf(root), sub, name, bytes, mime);
  }

  async delete(root: Location, sub: string, name: string): Promise<Stored<{ removed: boolean }>> {
    return root.readOnly ? READ_ONLY : folders().treeDelete(uriOf(root), sub, name);
  }

  // Files that the engine writes: whole and committed, or gone without a trace

  async createFd(
    root: Location,
    sub: string,
    name: string,
    mime: string,
  ): Promise<Stored<{ fd: number; staged: string }>> {
    return root.readOnly ? READ_ONLY : folders().treeCreateFd(uriOf(root), sub, name, mime);
  }

  async commitFd(root: Location, sub: string, name: string, staged: string): Promise<Stored> {
    return root.readOnly ? READ_ONLY : folders().treeCommitFd(uriOf(root), sub, name, staged);
  }

  async discardFd(root: Location, sub: string, name: string, staged: string): Promise<Stored<{ removed: boolean }>> {
    return root.readOnly ? READ_ONLY : folders().treeDiscardFd(uriOf(root), sub, name, staged);
  }

  // What becomes of a save that meets a file of its name

  async saveResolved(
    root: Location,
    sub: string,
    name: string,
    content: Uint8Array,
    resolver: Resolver,
    mime: string,
  ): Promise<SaveOutcome> {
    const isSame = async () => {
      const old = await this.readBytes(root, sub, name);
      return old.ok && bytesEqual(old.bytes, content);
    };
    return this.settled(root, sub, name, resolver, isSame, (free) => this.writeBytes(root, sub, free, content, mime));
  }

  /** The same for a file of the device, of any length: it is never held, and an earlier one stays until it is whole. */
  async saveFile(
    root: Location,
    sub: string,
    file: File,
    resolver: Resolver,
    mime: string,
    moved: Moved,
  ): Promise<SaveOutcome> {
    const isSame = async () => {
      const old = await this.readBlob(root, sub, file.name);
      return old.ok && sameContent(old.blob, file, moved);
    };
    const write = (free: string) => this.writeFile(root, sub, free, file, mime, moved);
    const outcome = await this.settled(root, sub, file.name, resolver, isSame, write);
    return !outcome.ok && outcome.code === 'CANCELLED' ? { ok: true, action: 'cancel' } : outcome;
  }

  private async writeFile(
    root: Location,
    sub: string,
    name: string,
    file: Blob,
    mime: string,
    moved: Moved,
  ): Promise<Stored> {
    const made = await this.createFd(root, sub, name, mime);
    if (!made.ok) return made;
    const { staged } = made;
    let filled: Stored = CANCELLED;
    try {
      filled = await this.fill(root, sub, name, staged, file, moved);
    } finally {
      if (!filled.ok) await this.discardFd(root, sub, name, staged);
    }
    return filled.ok ? this.commitFd(root, sub, name, staged) : filled;
  }

  private async fill(
    root: Location,
    sub: string,
    name: string,
    staged: string,
    file: Blob,
    moved: Moved,
  ): Promise<Stored> {
    const { size } = file;
    let at = 0;
    // Once at least: an empty file is one too.
    do {
      if (!moved(at)) return CANCELLED;
      // A file that has gone since it was chosen seems to be empty, but cannot be read whole.
      const part = size > 0 ? file.slice(at, at + STRETCH) : file;
      if (part.size !== Math.min(STRETCH, size - at)) return CHANGED;
      const filled = await folders().treeFillFd(uriOf(root), sub, name, staged, part);
      if (!filled.ok) return filled;
      at += STRETCH;
    } while (at < size);
    return moved(size) ? { ok: true } : CANCELLED;
  }

  private async settled(
    root: Location,
    sub: string,
    name: string,
    resolver: Resolver,
    isSame: () => Promise<boolean>,
    write: (name: string) => Promise<Stored>,
  ): Promise<SaveOutcome> {
    const there = await this.exists(root, sub, name);
    if (!there.ok) return there;
    if (there.exists && (await isSame())) return { ok: true, action: 'identical', name };
    const outcome = await this.settleName(root, sub, name, there.exists, resolver);
    if (!outcome.ok || outcome.action === 'cancel') return outcome;
    const written = await write(outcome.name);
    return written.ok ? outcome : written;
  }

  /** The same without content: the engine writes the file afterwards. */
  async resolveName(root: Location, sub: string, name: string, resolver: Resolver): Promise<SaveOutcome> {
    const there = await this.exists(root, sub, name);
    return there.ok ? this.settleName(root, sub, name, there.exists, resolver) : there;
  }

  /** For a folder to be filled, one that is there included. */
  async resolveFolder(root: Location, sub: string, name: string, resolver: Resolver): Promise<SaveOutcome> {
    const around = await this.list(root, sub);
    if (!around.ok) return around;
    const taken = around.entries.some((entry) => entry.name === name);
    return this.settleName(root, sub, name, taken, resolver);
  }

  private async settleName(
    root: Location,
    sub: string,
    name: string,
    taken: boolean,
    resolver: Resolver,
  ): Promise<SaveOutcome> {
    if (!taken) return { ok: true, action: 'written', name };
    const wish = await resolver(name);
    if (wish === 'replace') return { ok: true, action: 'replaced', name };
    if (wish !== 'keepboth') return { ok: true, action: 'cancel' };
    const folder = await this.list(root, sub);
    if (!folder.ok) return folder;
    const names = folder.entries.map((entry) => entry.name);
    return { ok: true, action: 'written', name: freeName(names, name) };
  }

  /** Read once a page. A package without presets has none, which is no failure. */
  private async manifest(): Promise<readonly Packaged[] | null> {
    this.presets ??= packaged('manifest.json')
      .then((response) => response && (response.ok ? response.json() : []))
      .catch(() => null);
    const files = await this.presets;
    // The next look may reach them.
    if (!files) this.presets = null;
    return files;
  }
}

/** One level of the packaged files, whose names are whole paths. */
function folderOf(files: readonly Packaged[], sub: string): StoreEntry[] {
  const prefix = sub && `${sub}/`;
  const inside = files.filter(({ name }) => name.startsWith(prefix));
  const entries = new Map<string, StoreEntry>();
  for (const { name, size, modified = 0 } of inside) {
    const [first, ...deeper] = name.slice(prefix.length).split('/');
    const isDir = deeper.length > 0;
    entries.set(first, { name: first, isDir, size: isDir ? 0 : size, modified: isDir ? 0 : modified });
  }
  return sortEntries([...entries.values()]);
}
