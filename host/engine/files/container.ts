/**
 * The layout of a file: a header that says what it holds, the document as it is saved everywhere, and the sounds that
 * it plays. Each part stands in a block with a check sum of its own; blocks of an unknown kind are passed over.
 */
import { FILE_SCHEMA_VERSION, type FileKind } from '../../../vocabulary';
import { BYTES_PER_SAMPLE } from '../../sound/pcm';
import type { Bytes } from '../../sound/sound_file';
import { piecesOf } from '../../sound/taken_sound';
import { type SoundEntry, soundBytes } from '../sounds/sound_store';
import type { Reader, Writer } from './descriptors';

const LETTERS: { readonly [K in FileKind]: string } = { project: 'J', kit: 'K', pattern: 'P', voice: 'V' };

export const isFileKind = (kind: unknown): kind is FileKind => Object.hasOwn(LETTERS, kind as string);

const MAGIC = 'PLM';
const HEAD_BYTES = 6;
const BLOCK_BYTES = 12;
/** No document of ours comes near; one that says so would only fill the memory. */
const DOCUMENT_MAX = 2 ** 27;
const SOUND_LINE_MAX = 2 ** 14;
const BLOCKS_MAX = 2 ** 16;
const PIECE = 2 ** 19;

export interface CarriedSound extends Omit<SoundEntry, 'at'> {
  readonly name: string;
}

const encoder = new TextEncoder();

/** Goes on from `sum`. Every piece but the last holds whole groups of four bytes. */
export function summed(bytes: Uint8Array<ArrayBuffer>, sum = 0x811c9dc5): number {
  const groups = bytes.length >>> 2;
  const aligned = bytes.byteOffset % 4 ? bytes.slice() : bytes;
  const words = new Uint32Array(aligned.buffer, aligned.byteOffset, groups);
  let next = sum;
  const add = (word: number) => {
    next = Math.imul(next ^ word, 0x01000193);
    next ^= next >>> 15;
  };
  for (let at = 0; at < groups; at++) add(words[at]);
  for (let at = groups * 4; at < bytes.length; at++) add(bytes[at]);
  return next >>> 0;
}

// Writing

async function writeHead(out: Pick<Writer, 'write'>, tag: string, length: number, sum: number): Promise<void> {
  const head = new Uint8Array(BLOCK_BYTES);
  head.set(encoder.encode(tag));
  const view = new DataView(head.buffer);
  view.setUint32(4, length, true);
  view.setUint32(8, sum, true);
  await out.write(head);
}

export async function writeDocument(out: Pick<Writer, 'write'>, kind: FileKind, document: string): Promise<void> {
  const text = encoder.encode(document);
  if (text.length > DOCUMENT_MAX) throw new Error('it is too large.');
  const head = new Uint8Array(HEAD_BYTES);
  head.set(encoder.encode(MAGIC + LETTERS[kind]));
  new DataView(head.buffer).setUint16(4, FILE_SCHEMA_VERSION, true);
  await out.write(head);
  await writeHead(out, 'DOC ', text.length, summed(text));
  await out.write(text);
}

/** What the file says of a sound, in whole groups of four bytes. */
function soundHead({ hash, name, rate, channels, frames, format }: CarriedSound): Uint8Array<ArrayBuffer> {
  const line = encoder.encode(JSON.stringify({ hash, name: name.slice(0, 1000), rate, channels, frames, format }));
  const padded = new Uint8Array(line.length + 4 - (line.length % 4)).fill(0x20);
  padded.set(line);
  padded[padded.length - 1] = 0x0a;
  return padded;
}

/** How long a sound is in a file. */
export const soundBlockBytes = (sound: CarriedSound): number =>
  BLOCK_BYTES + soundHead(sound).length + soundBytes(sound);

export async function writeSound(out: Pick<Writer, 'write'>, sound: CarriedSound, audio: Bytes): Promise<void> {
  const head = soundHead(sound);
  await writeHead(out, 'SND ', head.length + audio.size, await summedAudio(audio, head));
  await out.write(head);
  await out.write(audio);
}

async function summedAudio(audio: Bytes, head: Uint8Array<ArrayBuffer>): Promise<number> {
  let sum = summed(head);
  for await (const piece of piecesOf(audio, PIECE)) sum = summed(piece, sum);
  return sum;
}

// Reading

interface Block {
  readonly tag: string;
  readonly at: number;
  readonly length: number;
  readonly sum: number;
}

export interface FileContents {
  readonly kind: FileKind;
  readonly document: string;
  readonly sounds: readonly SoundInFile[];
}

export interface SoundInFile extends CarriedSound {
  /** Null when it is damaged. */
  audio(): Promise<Bytes | null>;
}

export type Unread = 'foreign' | 'newer' | 'damaged';

/** What the header says the file is. */
export async function kindOf(reader: Reader): Promise<FileKind | 'foreign' | 'newer'> {
  const head = await reader.read(0, HEAD_BYTES);
  const text = String.fromCharCode(...head.subarray(0, 4));
  const kind = (Object.keys(LETTERS) as FileKind[]).find((one) => text === MAGIC + LETTERS[one]);
  if (!kind || head.length < HEAD_BYTES) return 'foreign';
  return new DataView(head.buffer).getUint16(4, true) > FILE_SCHEMA_VERSION ? 'newer' : kind;
}

/** The sounds can be read for as long as the file stays open. */
export async function readFile(reader: Reader): Promise<FileContents | Unread> {
  const kind = await kindOf(reader);
  if (!isFileKind(kind)) return kind;
  let document: string | null = null;
  const sounds: SoundInFile[] = [];
  for await (const block of blocksOf(reader)) {
    if (block.tag === 'DOC ' && document === null) {
      const bytes = block.length <= DOCUMENT_MAX ? await reader.read(block.at, block.length) : null;
      if (!bytes || bytes.length < block.length || summed(bytes) !== block.sum) return 'damaged';
      document = new TextDecoder().decode(bytes);
    } else if (block.tag === 'SND ') {
      const sound = await soundIn(reader, block);
      if (sound) sounds.push(sound);
    }
  }
  return document === null ? 'damaged' : { kind, document, sounds };
}

async function* blocksOf(reader: Reader): AsyncGenerator<Block> {
  let at = HEAD_BYTES;
  for (let count = 0; count < BLOCKS_MAX && at + BLOCK_BYTES <= reader.size; count++) {
    const head = await reader.read(at, BLOCK_BYTES);
    const view = new DataView(head.buffer);
    const length = view.getUint32(4, true);
    at += BLOCK_BYTES;
    yield { tag: String.fromCharCode(...head.subarray(0, 4)), at, length, sum: view.getUint32(8, true) };
    at += length;
  }
}

async function soundIn(reader: Reader, block: Block): Promise<SoundInFile | null> {
  const start = await reader.read(block.at, Math.min(block.length, SOUND_LINE_MAX));
  const end = start.indexOf(0x0a) + 1;
  const line = soundLine(new TextDecoder().decode(start.subarray(0, end)));
  if (!end || end % 4 || !line || soundBytes(line) !== block.length - end) return null;
  return {
    ...line,
    async audio() {
      // A cut file promises more than it has.
      if (block.at + block.length > reader.size) return null;
      const audio = await reader.part(block.at + end, block.length - end);
      return (await summedAudio(audio, start.subarray(0, end))) === block.sum ? audio : null;
    },
  };
}

function soundLine(text: string): CarriedSound | null {
  try {
    const { hash, name, rate, channels, frames, format } = JSON.parse(text);
    const isSound =
      typeof hash === 'string' &&
      typeof name === 'string' &&
      Object.hasOwn(BYTES_PER_SAMPLE, format) &&
      [rate, channels, frames].every((number) => Number.isSafeInteger(number) && number > 0);
    return isSound ? { hash, name, rate, channels, frames, format } : null;
  } catch {
    return null;
  }
}
