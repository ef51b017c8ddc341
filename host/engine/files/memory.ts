/** Files that stand in memory, or lie where the browser has opened them. */
import type { Piece, Reader, Writer } from './descriptors';

export function bytesReader(bytes: Uint8Array<ArrayBuffer>): Reader {
  return {
    size: bytes.length,
    read: async (at, length) => bytes.slice(at, at + length),
    part: async (at, length) => new Blob([bytes.subarray(at, at + length)]),
    close: () => {},
  };
}

/** Whoever reads a little of a file soon reads what stands behind it, and each way to the browser's bytes is long. */
const AHEAD = 2 ** 16;

/** The same from bytes that the browser holds. */
export function blobReader(blob: Blob): Reader {
  let from = 0;
  let held: Uint8Array<ArrayBuffer> = new Uint8Array();
  const bytesOf = async (at: number, end: number) => new Uint8Array(await blob.slice(at, end).arrayBuffer());
  return {
    size: blob.size,
    read: async (at, length) => {
      const end = Math.min(at + length, blob.size);
      if (length > AHEAD) return bytesOf(at, end);
      if (at < from || end > from + held.length) {
        held = await bytesOf(at, at + AHEAD);
        from = at;
      }
      return held.slice(at - from, end - from);
    },
    part: async (at, length) => blob.slice(at, at + length),
    close: () => {},
  };
}

/** A whole file where other threads can read it too. */
export const blobOf = (reader: Reader): Promise<Blob> => reader.part(0, reader.size);

export async function isSame(one: Blob, other: Blob): Promise<boolean> {
  if (one.size !== other.size) return false;
  const [a, b] = await Promise.all([one, other].map(async (blob) => new Uint8Array(await blob.arrayBuffer())));
  for (let at = 0; at < a.length; at++) if (a[at] !== b[at]) return false;
  return true;
}

/** Gathers what is written. */
export class MemoryWriter implements Writer {
  private readonly pieces: Uint8Array<ArrayBuffer>[] = [];

  async write(piece: Piece): Promise<void> {
    this.pieces.push(piece instanceof Uint8Array ? piece.slice() : new Uint8Array(await piece.arrayBuffer()));
  }

  async rewrite(at: number, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
    const all = this.bytes;
    all.set(bytes, at);
    this.pieces.splice(0, this.pieces.length, all);
  }

  async close(): Promise<void> {}

  get bytes(): Uint8Array<ArrayBuffer> {
    const all = new Uint8Array(this.pieces.reduce((length, piece) => length + piece.length, 0));
    let at = 0;
    for (const piece of this.pieces) {
      all.set(piece, at);
      at += piece.length;
    }
    return all;
  }
}
