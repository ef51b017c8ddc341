/**
 * The user's files in this browser: folders, names and the contents behind them. A file that is being written has no
 * name yet; it takes one in a single step, so a closed tab or a full disk leaves what was there.
 */
import { type FileStoreFailure, type StoreEntry, UNSAVED } from '../../../vocabulary';
import { asPromise, type Database, isFull } from '../live/database';
import { type ContentId, Contents, type ContentWriter } from './contents';
import type { Descriptors, Reader, Writer } from './descriptors';

/** Under its folder and its name. A folder has no content. */
interface Row {
  readonly name: string;
  readonly size: number;
  readonly modified: number;
  readonly content: ContentId | null;
}

export type Place = readonly [folder: string, name: string];

/** Bytes that will never have a name, kept for as long as somebody works with them. */
export interface Scratch {
  readonly writer: Writer;
  /** Once the writer is closed. */
  reader(): Reader;
  drop(): void;
}

/** What is left of the storage holds a scratch so many times. */
const SCRATCH_SHARE = 16;

interface Staged {
  readonly place: Place;
  readonly token: number;
  readonly writer: ContentWriter;
  /** The page hands over what is in it: it is whole at its commit. */
  filled: boolean;
}

/** In bytes. A browser that does not say has none to spare. */
async function spareRoom(): Promise<number> {
  const { quota = 0, usage = 0 } = (await navigator.storage?.estimate?.().catch(() => null)) ?? {};
  return quota - usage;
}

/** What a user can run into: the message is shown. */
export class FileTrouble extends Error {
  constructor(
    readonly code: FileStoreFailure['code'],
    message: string,
  ) {
    super(message);
  }
}

/** A sentence for a reason that the browser gives in its own words. */
export function storageTrouble(error: unknown): string {
  if (error instanceof FileTrouble) return error.message;
  if (isFull(error)) return UNSAVED.full;
  return (error instanceof Error ? error.message : String(error)) || 'The storage refused.';
}

/** Names come from typed text and from other people's files. */
function checkedName(name: string): string {
  if (!name || name === '.' || name === '..' || /[/\\]/.test(name)) {
    throw new FileTrouble('IO', 'That is not a possible file name.');
  }
  return name;
}

const checkedFolder = (path: string): string => (path ? path.split('/').map(checkedName).join('/') : '');

export const placeOf = (folder: string, name: string): Place => [checkedFolder(folder), checkedName(name)];

/** Each folder of a path with the one it lies in, the outermost first. */
function foldersOf(path: string): Place[] {
  const names = path ? checkedFolder(path).split('/') : [];
  return names.map((name, depth) => [names.slice(0, depth).join('/'), name]);
}

/** Rows that a browser hands over one by one take far longer than the same in one piece. */
const MANY = 300;

/** A large folder's rows in one piece. No folder's own rows lie around this key. */
const listingOf = (folder: string) => [[folder]];

const gone = ([, name]: Place) => new FileTrouble('NOT_FOUND', `There is no file called "${name}" any more.`);

export class FileStore {
  private readonly contents: Contents;
  private readonly staged = new Map<string, Staged>();

  constructor(
    private readonly database: Database,
    private readonly descriptors: Descriptors,
  ) {
    this.contents = new Contents(database);
  }

  async list(folder: string): Promise<StoreEntry[]> {
    const path = checkedFolder(folder);
    const range = IDBKeyRange.bound([path], [path, []]);
    const listing = await this.database.read<readonly Row[]>('files', listingOf(path)).catch(() => null);
    const rows = listing ?? (await this.database.values<Row>('files', range));
    // Null for one that is there and does not read: nobody could save into the folder any more.
    if (listing === null || (!listing && rows.length >= MANY)) {
      const step = async ({ files }: { readonly files: IDBObjectStore }) => {
        files.put(await asPromise(files.getAll(range)), listingOf(path));
      };
      // Nobody waits for it, and without it the next look only takes as long as this one.
      void this.database.write(['files'], step, 'relaxed').catch((error) => console.warn('[files]', error));
    }
    return rows.map(({ name, size, modified, content }) => ({ name, isDir: content === null, size, modified }));
  }

  async makeFolder(path: string): Promise<void> {
    const folders = foldersOf(path);
    await this.database.write(['files'], ({ files }) => ensured(files, folders));
  }

  async exists(place: Place): Promise<boolean> {
    return Boolean(await this.find(place));
  }

  async delete(place: Place): Promise<boolean> {
    const row = await this.find(place);
    if (!row) return false;
    await this.database.write(['files'], ({ files }) => enter(files, place, null));
    void this.contents.drop(row.content);
    return true;
  }

  async read(place: Place): Promise<Reader> {
    const row = await this.find(place);
    if (!row) throw gone(place);
    return this.contents.reader(row.content, row.size);
  }

  async write(place: Place, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    const writer = this.contents.writer();
    try {
      await writer.write(bytes);
      await writer.close();
      await this.name(place, writer);
    } catch (error) {
      void this.contents.drop(writer.id);
      throw error;
    }
  }

  /** Opens a file to be written. What `staged` names is seen by nobody before its commit. */
  async stage(place: Place): Promise<{ readonly fd: number; readonly staged: string }> {
    const [folder, name] = place;
    const staged = (await this.exists(place)) ? `${name}.tmp` : name;
    await this.makeFolder(folder);
    await this.discard(place, staged);
    const writer = this.contents.writer();
    const token = this.descriptors.offerWriter(writer);
    this.staged.set(keyOf(folder, staged), { place, token, writer, filled: false });
    return { fd: token, staged };
  }

  /** Adds to a staged file what the page hands over, without its bytes passing through here. */
  async fill(place: Place, staged: string, content: Blob): Promise<void> {
    const writing = this.staged.get(keyOf(place[0], staged));
    if (!writing) throw gone(place);
    this.descriptors.forgetWriter(writing.token);
    writing.filled = true;
    await writing.writer.write(content);
  }

  /** The whole file takes its name, over an earlier one. */
  async commit(place: Place, staged: string): Promise<void> {
    const writing = this.take(place, staged);
    if (!writing) throw gone(place);
    const { writer, filled } = writing;
    try {
      if (filled) await writer.close();
      if (!writer.closed) throw new FileTrouble('IO', 'The file was not written to its end.');
      await this.name(place, writer);
    } catch (error) {
      this.abandon(writing);
      throw error;
    }
  }

  /** False when there was nothing to drop. */
  async discard(place: Place, staged: string): Promise<boolean> {
    const writing = this.take(place, staged);
    if (writing) this.abandon(writing);
    return Boolean(writing);
  }

  /** Null where so much would leave too little room for the user's own files. */
  async scratch(bytes: number): Promise<Scratch | null> {
    if (bytes * SCRATCH_SHARE > (await spareRoom())) return null;
    const writer = this.contents.writer();
    return {
      writer,
      reader: () => this.contents.reader(writer.id, writer.size),
      drop: () => {
        writer.closed = true;
        void this.contents.drop(writer.id);
      },
    };
  }

  /** Frees the room of files that an ended tab was still writing. */
  async sweep(): Promise<void> {
    const rows = await this.database.values<Row>('files');
    await this.contents.sweep(new Set(rows.flatMap(({ content }) => content ?? [])));
  }

  private take([folder]: Place, staged: string): Staged | undefined {
    const key = keyOf(folder, staged);
    const writing = this.staged.get(key);
    this.staged.delete(key);
    return writing;
  }

  private abandon({ token, writer }: Staged): void {
    this.descriptors.forgetWriter(token);
    writer.closed = true;
    void this.contents.drop(writer.id);
  }

  private async find(place: Place): Promise<(Row & { readonly content: ContentId }) | null> {
    const row = await this.database.read<Row>('files', [...place]);
    return row?.content ? { ...row, content: row.content } : null;
  }

  private async name(place: Place, { id, size }: ContentWriter): Promise<void> {
    let earlier: Row | undefined;
    await this.database.write(['files'], async ({ files }) => {
      await ensured(files, foldersOf(place[0]));
      earlier = await asPromise<Row | undefined>(files.get([...place]));
      if (earlier?.content === null) throw new FileTrouble('IO', `There is a folder called "${place[1]}" already.`);
      await enter(files, place, { name: place[1], size, modified: Date.now(), content: id });
    });
    if (earlier?.content) void this.contents.drop(earlier.content);
  }
}

const keyOf = (folder: string, staged: string) => `${folder}/${staged}`;

/** Every change of a folder goes through here; null takes the name out. */
async function enter(files: IDBObjectStore, [folder, name]: Place, row: Row | null): Promise<void> {
  if (row) await asPromise(files.put(row, [folder, name]));
  else files.delete([folder, name]);
  const listing = await asPromise<readonly Row[] | undefined>(files.get(listingOf(folder)));
  if (!listing) return;
  await asPromise(files.put([...listing.filter((one) => one.name !== name), ...(row ? [row] : [])], listingOf(folder)));
}

async function ensured(files: IDBObjectStore, folders: readonly Place[]): Promise<void> {
  for (const folder of folders) {
    const row = await asPromise<Row | undefined>(files.get([...folder]));
    if (row?.content) throw new FileTrouble('IO', `There is a file called "${folder[1]}" already.`);
    if (!row) await enter(files, folder, { name: folder[1], size: 0, modified: Date.now(), content: null });
  }
}
