/**
 * The bytes of files, in stretches that the browser holds, so that a long one never stands in our memory. Bytes once
 * written never change: a new version of a file is a new content under the old name, and the old one stays until its last
 * reader is done.
 */
import { type Database, isFull } from '../live/database';
import type { Piece, Reader, Writer } from './descriptors';
import { blobReader } from './memory';

/** Bytes that go to the storage together: each way there takes longer than a piece of a file itself. */
const STRETCH = 2 ** 23;
/** What is smaller lies in the database itself, not in a file of the browser's own. */
const SMALL = 2 ** 16;
/** Bytes without a name belong to a tab that ended while it wrote, unless another one is writing them now. */
const ABANDONED = 24 * 3600_000;

/** The time of its beginning, then something that no other tab has. */
export type ContentId = string;

export type Stretch = Blob | Uint8Array<ArrayBuffer>;

/** Bytes are stored as a Blob, so that they never pass through here. A private window of Safari refuses Blobs alone. */
export async function storeBlob(blob: Blob, put: (stretch: Stretch) => Promise<unknown>): Promise<void> {
  try {
    await put(blob);
  } catch (error) {
    if (isFull(error)) throw error;
    await put(new Uint8Array(await blob.arrayBuffer()));
  }
}

/**
 * Whether a stored stretch is all there. After a power cut its file may end before the browser thinks so, and Chromium never
 * answers who asks for what would lie behind that end; through a Response it does.
 */
export async function isAllThere(stretch: Stretch): Promise<boolean> {
  if (stretch instanceof Uint8Array || !stretch.size) return true;
  const last = await new Response(stretch.slice(stretch.size - 1)).arrayBuffer().catch(() => null);
  return last?.byteLength === 1;
}

/** Each stretch lies under the place where it begins. */
const chunksOf = (id: ContentId) => IDBKeyRange.bound([id], [id, []]);

export class Contents {
  private readonly reading = new Map<ContentId, number>();
  private readonly dropped = new Set<ContentId>();

  constructor(private readonly database: Database) {}

  writer(): ContentWriter {
    return new ContentWriter(this.database, `${Date.now()}-${crypto.getRandomValues(new Uint32Array(4)).join('-')}`);
  }

  reader(id: ContentId, size: number): Reader {
    this.reading.set(id, (this.reading.get(id) ?? 0) + 1);
    let opening: Promise<Reader> | null = null;
    const opened = () => {
      opening ??= this.open(id, size);
      return opening;
    };
    return {
      size,
      read: async (at, length) => (await opened()).read(at, length),
      part: async (at, length) => (await opened()).part(at, length),
      close: () => {
        const left = (this.reading.get(id) ?? 1) - 1;
        if (left) this.reading.set(id, left);
        else this.reading.delete(id);
        if (!left && this.dropped.delete(id)) void this.drop(id);
      },
    };
  }

  private async open(id: ContentId, size: number): Promise<Reader> {
    const stretches = await this.database.values<Stretch>('chunks', chunksOf(id));
    const there = await Promise.all(stretches.map(isAllThere));
    const whole = new Blob(stretches);
    return whole.size === size && there.every(Boolean) ? blobReader(whole) : missing();
  }

  /** Nothing names these bytes any more. A failure costs only room, until the next sweep. */
  async drop(id: ContentId): Promise<void> {
    if (this.reading.has(id)) return void this.dropped.add(id);
    await this.database.write(['chunks'], ({ chunks }) => chunks.delete(chunksOf(id)), 'relaxed').catch(warn);
  }

  /** Removes what ended tabs have left half written. */
  async sweep(named: ReadonlySet<ContentId>): Promise<void> {
    const stored = new Set((await this.database.keys('chunks')).map((key) => (key as [ContentId])[0]));
    for (const id of stored) {
      if (!named.has(id) && Date.now() - Number.parseInt(id, 10) > ABANDONED) await this.drop(id);
    }
  }
}

function missing(): never {
  throw new Error('A part of this file is missing.');
}

const warn = (error: unknown) => console.warn('[files]', error);

export class ContentWriter implements Writer {
  size = 0;
  closed = false;
  /** A stretch found no room: the file can never be whole. */
  private broken = false;
  /** Where each stored stretch begins. */
  private readonly starts: number[] = [];
  private stored = 0;
  /** What stands behind them. */
  private waiting: Blob[] = [];

  constructor(
    private readonly database: Database,
    readonly id: ContentId,
  ) {}

  async write(piece: Piece): Promise<void> {
    if (this.closed || this.broken) throw new Error('This file is closed.');
    const blob = piece instanceof Uint8Array ? new Blob([piece]) : (piece as Blob);
    this.waiting.push(blob);
    this.size += blob.size;
    if (this.size - this.stored >= STRETCH) await this.store();
  }

  async rewrite(at: number, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    if (this.closed || this.broken) throw new Error('This file is closed.');
    if (at + bytes.length > this.size) throw new RangeError('Only what stands there already can be written over.');
    await this.store();
    for (let done = 0; done < bytes.length; ) {
      const start = this.starts.findLast((start) => start <= at + done) ?? 0;
      const from = at + done - start;
      const old = new Blob([(await this.database.read<Stretch>('chunks', [this.id, start])) ?? missing()]);
      const part = bytes.subarray(done, done + old.size - from);
      await this.put(start, new Blob([old.slice(0, from), part, old.slice(from + part.length)]));
      done += part.length;
    }
  }

  async close(): Promise<void> {
    if (this.closed || this.broken) return;
    await this.store();
    this.closed = true;
  }

  private async store(): Promise<void> {
    if (this.stored === this.size) return;
    const { stored, waiting } = this;
    this.starts.push(stored);
    this.stored = this.size;
    this.waiting = [];
    await this.put(stored, new Blob(waiting));
  }

  private async put(start: number, blob: Blob): Promise<void> {
    this.broken = true;
    // A disk that had to settle each time would take far longer; what a power cut leaves out, the reader finds.
    const put = (stretch: Stretch) =>
      this.database.write(['chunks'], ({ chunks }) => chunks.put(stretch, [this.id, start]), 'relaxed');
    if (blob.size < SMALL) await put(new Uint8Array(await blob.arrayBuffer()));
    else await storeBlob(blob, put);
    this.broken = false;
  }
}
