/**
 * The bytes of files, in pieces, so that a long one never stands in memory whole. Bytes once written never change: a
 * new version of a file is a new content under the old name, and the old one stays until its last reader is done.
 */
import type { Database } from '../live/database';
import type { Reader, Writer } from './descriptors';

const CHUNK = 2 ** 20;
/** Bytes without a name belong to a tab that ended while it wrote, unless another one is writing them now. */
const ABANDONED = 24 * 3600_000;

/** The time of its beginning, then something that no other tab has. */
export type ContentId = string;

const chunksOf = (id: ContentId) => IDBKeyRange.bound([id], [id, []]);

export class Contents {
  private readonly reading = new Map<ContentId, number>();
  private readonly dropped = new Set<ContentId>();

  constructor(private readonly database: Database) {}

  writer(): ContentWriter {
    return new ContentWriter(this.database, `${Date.now()}-${crypto.randomUUID()}`);
  }

  reader(id: ContentId, size: number): Reader {
    this.reading.set(id, (this.reading.get(id) ?? 0) + 1);
    let held: readonly [number, Uint8Array] | undefined;
    const chunk = async (index: number): Promise<Uint8Array> => {
      if (held?.[0] === index) return held[1];
      const bytes = await this.database.read<Uint8Array>('chunks', [id, index]);
      if (!bytes) throw new Error('A part of this file is missing.');
      held = [index, bytes];
      return bytes;
    };
    return {
      size,
      read: async (at, length) => {
        const bytes = new Uint8Array(Math.max(0, Math.min(length, size - at)));
        for (let done = 0; done < bytes.length; ) {
          const from = at + done;
          const part = (await chunk(Math.floor(from / CHUNK))).subarray(from % CHUNK).subarray(0, bytes.length - done);
          if (!part.length) throw new Error('A part of this file is missing.');
          bytes.set(part, done);
          done += part.length;
        }
        return bytes;
      },
      close: () => {
        held = undefined;
        const left = (this.reading.get(id) ?? 1) - 1;
        if (left) this.reading.set(id, left);
        else this.reading.delete(id);
        if (!left && this.dropped.delete(id)) void this.drop(id);
      },
    };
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

const warn = (error: unknown) => console.warn('[files]', error);

export class ContentWriter implements Writer {
  size = 0;
  closed = false;
  /** A piece found no room: the file can never be whole. */
  private broken = false;
  private pending = new Uint8Array(CHUNK);

  constructor(
    private readonly database: Database,
    readonly id: ContentId,
  ) {}

  async write(bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    this.mustBeOpen();
    for (let done = 0; done < bytes.length; ) {
      const at = this.size % CHUNK;
      const part = bytes.subarray(done, done + CHUNK - at);
      this.pending.set(part, at);
      this.size += part.length;
      done += part.length;
      if (this.size % CHUNK === 0) await this.put(this.size / CHUNK - 1, this.pending);
    }
  }

  async rewrite(at: number, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    this.mustBeOpen();
    if (at + bytes.length > this.size) throw new RangeError('Only what stands there already can be written over.');
    for (let done = 0; done < bytes.length; ) {
      const from = at + done;
      const index = Math.floor(from / CHUNK);
      const isPending = index === Math.floor(this.size / CHUNK);
      const chunk = isPending ? this.pending : await this.database.read<typeof bytes>('chunks', [this.id, index]);
      if (!chunk) throw new Error('A part of this file is missing.');
      const part = bytes.subarray(done, done + CHUNK - (from % CHUNK));
      chunk.set(part, from % CHUNK);
      if (!isPending) await this.put(index, chunk);
      done += part.length;
    }
  }

  async close(): Promise<void> {
    if (this.closed || this.broken) return;
    const rest = this.size % CHUNK;
    if (rest) await this.put(Math.floor(this.size / CHUNK), this.pending.slice(0, rest));
    this.closed = true;
    this.pending = new Uint8Array();
  }

  private async put(index: number, chunk: Uint8Array): Promise<void> {
    // A disk that had to settle each piece would take ten times as long; what a power cut leaves out, the reader finds.
    const step = ({ chunks }: { readonly chunks: IDBObjectStore }) => chunks.put(chunk, [this.id, index]);
    this.broken = true;
    await this.database.write(['chunks'], step, 'relaxed');
    this.broken = false;
  }

  private mustBeOpen(): void {
    if (this.closed || this.broken) throw new Error('This file is closed.');
  }
}
