/**
 * Audio on this device, each sound once, under the hash of what it plays. A project names its sounds by hash; files carry
 * them from device to device as they lie here.
 */
import { BYTES_PER_SAMPLE } from '../../sound/pcm';
import type { Bytes } from '../../sound/sound_file';
import { type AudioShape, soundHash } from '../../sound/taken_sound';
import { isAllThere, type Stretch, storeBlob } from '../files/contents';
import { asPromise, type Database } from '../live/database';

export interface SoundEntry extends AudioShape {
  readonly hash: string;
  /** When it came, or was last seen in use, in ms. */
  readonly at: number;
}

export function soundBytes({ channels, frames, format }: Pick<SoundEntry, 'channels' | 'frames' | 'format'>): number {
  return channels * frames * BYTES_PER_SAMPLE[format];
}

export const sha256 = (bytes: Uint8Array<ArrayBuffer>) => crypto.subtle.digest('SHA-256', bytes);

/** Whether nothing but zeros is found in a few places. */
async function isBlank(audio: Bytes): Promise<boolean> {
  for (const place of [0.1, 0.3, 0.5, 0.7]) {
    const at = Math.floor(audio.size * place);
    const bytes = new Uint8Array(await audio.slice(at, at + 1024).arrayBuffer());
    if (bytes.some((byte) => byte !== 0)) return false;
  }
  return true;
}

export class SoundStore {
  /** Where the browser keeps nothing, sounds last as long as the page. */
  private readonly memory = new Map<string, { readonly entry: SoundEntry; readonly audio: Bytes }>();
  /**
   * Every sound that has been asked for or kept since the start. Whatever can still bring one back, be it the project, an
   * undo, a clipboard or a file that waits for an answer, has come to it through here: nobody has to sign in, and
   * housekeeping asks nobody else.
   */
  private readonly used = new Set<string>();

  onKept: (entry: SoundEntry, audio: Bytes) => void = () => {};

  constructor(private readonly database: Promise<Database | null>) {}

  async entry(hash: string): Promise<SoundEntry | undefined> {
    this.used.add(hash);
    const database = await this.database;
    return database
      ? ((await database.readKept<SoundEntry>('sounds', hash)) ?? undefined)
      : this.memory.get(hash)?.entry;
  }

  async entries(): Promise<SoundEntry[]> {
    const database = await this.database;
    if (!database) return [...this.memory.values()].map(({ entry }) => entry);
    return (await database.readAll<SoundEntry>('sounds')).flatMap(({ value }) => value ?? []);
  }

  /** Only a hold on it: the bytes are read where they are needed. */
  async audio(hash: string): Promise<Bytes | undefined> {
    const database = await this.database;
    if (!database) return this.memory.get(hash)?.audio;
    const stored = await database.readKept<Stretch>('audio', hash);
    if (stored && !(await isAllThere(stored))) return undefined;
    return stored instanceof Uint8Array ? new Blob([stored]) : (stored ?? undefined);
  }

  /** Null for a sound that the device lacks, or has only a part of, or only its length after a power cut. */
  async whole(hash: string): Promise<{ readonly shape: SoundEntry; readonly audio: Bytes } | null> {
    const shape = await this.entry(hash);
    const audio = shape && (await this.audio(hash));
    if (!shape || audio?.size !== soundBytes(shape)) return null;
    if ((await isBlank(audio)) && (await soundHash(shape, audio, sha256)) !== hash) return null;
    return { shape, audio };
  }

  /** Answers once it outlives the browser's end; throws the storage's own reason when there is no room. */
  async keep(entry: SoundEntry, audio: Bytes): Promise<void> {
    this.used.add(entry.hash);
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

  /** Frees those that nobody has used since then. */
  async free(hashes: readonly string[], since: number): Promise<void> {
    await this.remove(hashes, ({ hash, at }) => at < since && !this.used.has(hash));
  }

  async remove(hashes: readonly string[], may: (entry: SoundEntry) => boolean = () => true): Promise<void> {
    for (const hash of hashes) this.memory.delete(hash);
    await (await this.database)?.write(['sounds', 'audio'], async ({ sounds, audio }) => {
      for (const hash of hashes) {
        const entry = await asPromise<SoundEntry | undefined>(sounds.get(hash));
        if (entry && !may(entry)) continue;
        sounds.delete(hash);
        audio.delete(hash);
      }
    });
  }
}
