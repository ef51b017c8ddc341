/** Files that stand in memory, or lie where the browser has opened them. */
import type { Reader, Writer } from './descriptors';

export function bytesReader(bytes: Uint8Array<ArrayBuffer>): Reader {
  return {
    size: bytes.length,
    read: async (at, length) => bytes.slice(at, at + length),
    close: () => {},
  };
}

/** The same from a file of the device that the browser has opened. */
export function blobReader(blob: Blob): Reader {
  return {
    size: blob.size,
    read: async (at, length) => new Uint8Array(await blob.slice(at, at + length).arrayBuffer()),
    close: () => {},
  };
}

const PIECE = 2 ** 23;

/** A stretch of a file where other threads can read it too. Each piece is the browser's as soon as it is read. */
export async function blobOf(reader: Reader, from = 0, length = reader.size - from): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let at = 0; at < length; at += PIECE) {
    pieces.push(new Blob([await reader.read(from + at, Math.min(PIECE, length - at))]));
  }
  return new Blob(pieces);
}

/** Gathers what is written. */
export class MemoryWriter implements Writer {
  private readonly pieces: Uint8Array<ArrayBuffer>[] = [];

  async write(piece: Uint8Array<ArrayBuffer>): Promise<void> {
    this.pieces.push(piece.slice());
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
