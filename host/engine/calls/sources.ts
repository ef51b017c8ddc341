/** What a load reads from: a stored file by its token, or a packaged preset by its bytes. */
import { b64ToBytes } from '../../../vocabulary';
import type { Descriptors, Reader } from '../files/descriptors';
import { bytesReader } from '../files/memory';

export class Sources {
  constructor(private readonly descriptors: Descriptors) {}

  /** Closes the file whatever comes of the work. */
  async read<T>(fd: number, b64: string, work: (reader: Reader) => Promise<T>): Promise<T> {
    const reader = fd === -1 ? bytesReader(b64ToBytes(b64)) : this.descriptors.takeReader(fd);
    try {
      return await work(reader);
    } finally {
      reader.close();
    }
  }
}
