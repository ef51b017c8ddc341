/**
 * Open files by token. The view hands a token from the action that opened the file to the one that uses it; whoever takes
 * a token closes what it stands for, whatever comes of it.
 */
import type { Bytes } from '../../sound/sound_file';
import { Fault } from '../fault';

export type Piece = Uint8Array<ArrayBuffer> | Bytes;

/** Keeps the bytes that it was opened on, even when the file is replaced. */
export interface Reader {
  readonly size: number;
  read(at: number, length: number): Promise<Uint8Array<ArrayBuffer>>;
  /** A hold on a stretch of it, without its bytes passing through here. Other threads can read it too. */
  part(at: number, length: number): Promise<Blob>;
  close(): void;
}

/** Nobody sees what it writes until the file is committed. A full storage throws its own reason. */
export interface Writer {
  /** Behind all that was written before. What the browser holds already never passes through here. */
  write(piece: Piece): Promise<void>;
  /** Over what stands at that place already, as a length that is known only at the end. */
  rewrite(at: number, bytes: Uint8Array<ArrayBuffer>): Promise<void>;
  close(): Promise<void>;
}

export class Descriptors {
  private readonly readers = new Map<number, Reader>();
  private readonly writers = new Map<number, Writer>();
  private last = 0;

  offerReader(reader: Reader): number {
    this.readers.set(++this.last, reader);
    return this.last;
  }

  offerWriter(writer: Writer): number {
    this.writers.set(++this.last, writer);
    return this.last;
  }

  /** Nobody will come for it any more. */
  forgetWriter(token: number): void {
    this.writers.delete(token);
  }

  takeReader(token: unknown): Reader {
    return take(this.readers, token);
  }

  takeWriter(token: unknown): Writer {
    return take(this.writers, token);
  }
}

function take<T>(open: Map<number, T>, token: unknown): T {
  const file = open.get(token as number);
  if (!file) throw new Fault(`${String(token)} is no open file`);
  open.delete(token as number);
  return file;
}
