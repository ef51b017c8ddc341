/**
 * A sound file turned into what the device keeps: its samples, and the hash that names them. One audio from two files, of
 * whatever depth, is one sound. It goes through in pieces, so that a long one never stands in memory whole.
 */
import { BYTES_PER_SAMPLE, decodedPcm, isKept, keptFormat, keptPcm, type SoundFormat } from './pcm';
import { type Bytes, readSoundFile, type SoundTrouble } from './sound_file';

/** What a browser and Node each have of their own. */
export interface Tools {
  /** SHA-256. */
  digest(bytes: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer>;
  joined(parts: (Uint8Array<ArrayBuffer> | Bytes)[]): Bytes;
}

export interface AudioShape {
  readonly rate: number;
  readonly channels: number;
  readonly frames: number;
  readonly format: SoundFormat;
}

export interface ReadSound {
  readonly shape: AudioShape;
  readonly audio: Bytes;
  /** Frames in a cycle, where the file says that it is a wavetable. */
  readonly cycle: number | null;
}

export interface TakenSound extends ReadSound {
  readonly hash: string;
}

/** Samples that are worked on at a time, and hashed together. Browsers fetch buffers of a megabyte anew each time. */
const PIECE = 2 ** 17;
/** Pieces that are hashed side by side. */
const AT_ONCE = 8;

/** Bytes that are fetched at a time, the next while these are worked on: each look into a file costs a way of its own. */
const FETCHED = 2 ** 23;

export async function* piecesOf(bytes: Bytes, step: number): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  const length = step * Math.max(1, Math.floor(FETCHED / step));
  const fetched = (at: number) => {
    const part = at < bytes.size ? bytes.slice(at, Math.min(bytes.size, at + length)).arrayBuffer() : null;
    // Whoever stops reading has no use for its fault either.
    part?.catch(() => {});
    return part;
  };
  for (let next = fetched(0), at = length; next; at += length) {
    const part = await next;
    next = fetched(at);
    for (let from = 0; from < part.byteLength; from += step) {
      yield new Uint8Array(part, from, Math.min(step, part.byteLength - from));
    }
  }
}

export async function soundHash(
  { rate, channels, format }: Omit<AudioShape, 'frames'>,
  audio: Bytes,
  digest: Tools['digest'],
): Promise<string> {
  const making: Promise<ArrayBuffer>[] = [];
  for await (const piece of piecesOf(audio, PIECE * BYTES_PER_SAMPLE[format])) {
    making.push(digest(new Uint8Array(decodedPcm(piece, format).buffer)));
    await making[making.length - AT_ONCE];
  }
  const digests = [new Float64Array([rate, channels]).buffer, ...(await Promise.all(making))];
  const all = new Uint8Array(digests.reduce((length, part) => length + part.byteLength, 0));
  let at = 0;
  for (const part of digests) {
    all.set(new Uint8Array(part), at);
    at += part.byteLength;
  }
  return Array.from(new Uint8Array(await digest(all)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/**
 * A file's samples as they are kept, and nothing of the file besides. `rest` comes between two pieces of the work, and
 * what lies behind the first `most` frames is left out.
 */
export async function keptSound(
  file: Bytes,
  joined: Tools['joined'],
  { rest, most = Infinity }: { readonly rest?: () => Promise<void>; readonly most?: number } = {},
): Promise<ReadSound | SoundTrouble> {
  const found = await readSoundFile(file);
  if (typeof found === 'string') return found;
  const { rate, channels, at, code, cycle } = found;
  const frames = Math.min(found.frames, most);
  const shape = { rate, channels, frames, format: keptFormat(code) };
  const written = file.slice(at, at + frames * channels * code.bytes);
  if (isKept(code)) return { shape, audio: written, cycle };
  const parts: Bytes[] = [];
  for await (const piece of piecesOf(written, PIECE * code.bytes)) {
    parts.push(joined([keptPcm(piece, code)]));
    await rest?.();
  }
  return { shape, audio: joined(parts), cycle };
}

/** Samples of a sound, about 46 minutes in stereo: each start of its project has to bring all of them into memory. */
const MOST = 2 ** 28;

export async function takenSound(file: Bytes, { digest, joined }: Tools): Promise<TakenSound | SoundTrouble> {
  const read = await keptSound(file, joined);
  if (typeof read === 'string') return read;
  const { frames, channels } = read.shape;
  return frames * channels > MOST ? 'endless' : { ...read, hash: await soundHash(read.shape, read.audio, digest) };
}
