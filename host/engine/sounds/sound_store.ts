/**
 * Audio on this device, each sound once, under the hash of what it plays. A project names its sounds by hash; files carry
 * them from device to device as they lie here.
 */
import { BYTES_PER_SAMPLE, type SoundFormat } from '../../sound/pcm';
import type { Database } from '../live/database';

export interface SoundEntry {
  readonly hash: string;
  readonly rate: number;
  readonly channels: number;
  readonly frames: number;
  readonly format: SoundFormat;
  /** When it came, in ms. */
  readonly at: number;
}

export function soundBytes({ channels, frames, format }: Pick<SoundEntry, 'channels' | 'frames' | 'format'>): number {
  return channels * frames * BYTES_PER_SAMPLE[format];
}

export class SoundStore {
  /** Where the browser keeps nothing, sounds last as long as the page. */
  private readonly memory = new Map<string, { readonly entry: SoundEntry; readonly audio: Uint8Array<ArrayBuffer> }>();

  constructor(private readonly database: Promise<Database | null>) {}

  async entry(hash: string): Promise<SoundEntry | undefined> {
    const database = await this.database;
    return database ? database.read<SoundEntry>('sounds', hash) : this.memory.get(hash)?.entry;
  }

  async entries(): Promise<SoundEntry[]> {
    const database = await this.database;
    if (!database) return [...this.memory.values()].map(({ entry }) => entry);
    return (await database.readAll<SoundEntry>('sounds')).map(({ value }) => value);
  }

  async audio(hash: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    const database = await this.database;
    return database ? database.read<Uint8Array<ArrayBuffer>>('audio', hash) : this.memory.get(hash)?.audio;
  }

  /** Answers once it is durable; throws the storage's own reason when there is no room. */
  async keep(entry: SoundEntry, audio: Uint8Array<ArrayBuffer>): Promise<void> {
    const database = await this.database;
    if (!database) return void this.memory.set(entry.hash, { entry, audio });
    await database.write(['sounds', 'audio'], (stores) => {
      stores.sounds.put(entry, entry.hash);
      stores.audio.put(audio, entry.hash);
    });
  }

  async remove(hashes: readonly string[]): Promise<void> {
    for (const hash of hashes) this.memory.delete(hash);
    await (await this.database)?.write(['sounds', 'audio'], (stores) => {
      for (const hash of hashes) {
        stores.sounds.delete(hash);
        stores.audio.delete(hash);
      }
    });
  }
}
