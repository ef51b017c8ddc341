/**
 * The bytes of files, in pieces, so that a long one never stands in memory whole. Bytes once written never change: a
 * new version of a file is a new content under the old name, and the old one stays until its last reader is done.
 */
import type { Database } from '../live/database';
import type { Reader, Writer } from './descriptors';

const CHUNK = 2 ** 20;
/** Pieces that go to the storage and come from it together: each way there takes longer than the piece itself. */
const GROUP = 8;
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
    let from = 0;
    let held: readonly Uint8Array[] = [];
    const chunk = async (index: number): Promise<Uint8Array> => {
      if (index < from || index >= from + held.length) {
        // Whoever reads on gets more at a time than one who only looks here and there.
        const count = held.length && index === from + held.length ? GROUP : 1;
        const range = IDBKeyRange.bound([id, index], [id, index + count - 1]);
        const found = await this.database.readAll<Uint8Array>('chunks', range);
        // Behind a lost piece none stands where it should.
        held = found.filter(({ key }, at) => (key as [ContentId, number])[1] === index + at).map(({ value }) => value);
        from = index;
      }
      return held[index - from] ?? missing();
    };
    return {
      size,
      read: async (at, length) => {
        const bytes = new Uint8Array(Math.max(0, Math.min(length, size - at)));
        for (let done = 0; done < bytes.length; ) {
          const from = at + done;
          const part = (await chunk(Math.floor(from / CHUNK))).subarray(from % CHUNK).subarray(0, bytes.length - done);
          if (!part.length) missing();
          bytes.set(part, done);
          done += part.length;
        }
        return bytes;
      },
      close: () => {
        held = [];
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

function missing(): never {
  throw new Error('A part of this file is missing.');
}

const warn = (error: unknown) => console.warn('[files]', error);

export class ContentWriter implements Writer {
  size = 0;
  closed = false;
  /** A piece found no room: the file can never be whole. */
  private broken = false;
  /** Pieces that the storage has not got yet, or not as they are now. */
  private held = new Map<number, Uint8Array<ArrayBuffer>>();

  constructor(
    private readonly database: Database,
    readonly id: ContentId,
  ) {}

  async write(bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    await this.lay(bytes, this.size);
  }

  async rewrite(at: number, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    if (at + bytes.length > this.size) throw new RangeError('Only what stands there already can be written over.');
    await this.lay(bytes, at);
  }

  async close(): Promise<void> {
    if (this.closed || this.broken) return;
    const last = Math.floor(this.size / CHUNK);
    const rest = this.held.get(last);
    if (rest) this.held.set(last, rest.slice(0, this.size % CHUNK));
    await this.store();
    this.closed = true;
  }

  private async lay(bytes: Uint8Array<ArrayBuffer>, start: number): Promise<void> {
    if (this.closed || this.broken) throw new Error('This file is closed.');
    for (let done = 0; done < bytes.length; ) {
      const at = start + done;
      const chunk = await this.chunk(Math.floor(at / CHUNK));
      const part = bytes.subarray(done, done + CHUNK - (at % CHUNK));
      chunk.set(part, at % CHUNK);
      done += part.length;
      this.size = Math.max(this.size, at + part.length);
      // The last one may still grow.
      if (this.held.size > GROUP) await this.store(Math.floor(this.size / CHUNK));
    }
  }

  private async chunk(index: number): Promise<Uint8Array<ArrayBuffer>> {
    let chunk = this.held.get(index);
    if (!chunk) {
      const isNew = index * CHUNK >= this.size;
      chunk = isNew ? new Uint8Array(CHUNK) : await this.database.read<typeof chunk>('chunks', [this.id, index]);
      this.held.set(index, chunk ?? missing());
    }
    return chunk ?? missing();
  }

  private async store(but?: number): Promise<void> {
    const ready = [...this.held].filter(([index]) => index !== but);
    const step = ({ chunks }: { readonly chunks: IDBObjectStore }) => {
      for (const [index, chunk] of ready) chunks.put(chunk, [this.id, index]);
    };
    this.broken = true;
    // A disk that had to settle each time would take far longer; what a power cut leaves out, the reader finds.
    await this.database.write(['chunks'], step, 'relaxed');
    this.broken = false;
    for (const [index] of ready) this.held.delete(index);
  }
}
