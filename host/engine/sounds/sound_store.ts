/**
 * Audio on this device, each sound once, under the hash of what it plays. A project names its sounds by hash; files carry
 * them from device to device as they lie here.
 */
import { BYTES_PER_SAMPLE } from '../../sound/pcm';
import type { Bytes } from '../../sound/sound_file';
import type { AudioShape } from '../../sound/taken_sound';
import { type Stretch, storeBlob } from '../files/contents';
import type { Database } from '../live/database';

export interface SoundEntry extends AudioShape {
  readonly hash: string;
  /** When it came, in ms. */
  readonly at: number;
}

export function soundBytes({ channels, frames, format }: Pick<SoundEntry, 'channels' | 'frames' | 'format'>): number {
  return channels * frames * BYTES_PER_SAMPLE[format];
}

export class SoundStore {
  /** Where the browser keeps nothing, sounds last as long as the page. */
  private readonly memory = new Map<string, { readonly entry: SoundEntry; readonly audio: Bytes }>();

  onKept: (entry: SoundEntry, audio: Bytes) => void = () => {};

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

  /** Only a hold on it: the bytes are read where they are needed. */
  async audio(hash: string): Promise<Bytes | undefined> {
    const database = await this.database;
    if (!database) return this.memory.get(hash)?.audio;
    const stored = await database.read<Stretch>('audio', hash);
    return stored instanceof Uint8Array ? new Blob([stored]) : stored;
  }

  /** Null for a sound that the device lacks, or has only a part of. */
  async whole(hash: string): Promise<{ readonly shape: SoundEntry; readonly audio: Bytes } | null> {
    const shape = await this.entry(hash);
    const audio = shape && (await this.audio(hash));
    return shape && audio?.size === soundBytes(shape) ? { shape, audio } : null;
  }

  /** Answers once it outlives the browser's end; throws the storage's own reason when there is no room. */
  async keep(entry: SoundEntry, audio: Bytes): Promise<void> {
    const database = await this.database;
    if (!database) this.memory.set(entry.hash, { entry, audio });
    else {
      await storeBlob(audio as Blob, (stretch) =>
        database.write(
          ['sounds', 'audio'],
          (stores) => {
            stores.sounds.put(entry, entry.hash);
            stores.audio.put(stretch, entry.hash);
          },
          'relaxed',
        ),
      );
    }
    this.onKept(entry, audio);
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
