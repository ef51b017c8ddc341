/**
 * Sound files, told from their bytes: WAV, AIFF and AIFC without compression. The head says where the samples lie and how
 * each is written. What it claims counts only as far as the file reaches, so nothing is taken for what isn't there.
 */
import type { SampleCode } from './pcm';
import { LONGEST_CYCLE } from './program';

/** The bytes of a file wherever they lie: a Blob is one. */
export interface Bytes {
  readonly size: number;
  slice(from: number, to: number): Bytes;
  arrayBuffer(): Promise<ArrayBuffer>;
}

export interface SoundFile {
  readonly rate: number;
  readonly channels: number;
  readonly frames: number;
  /** Where the samples begin, the channels in turn. */
  readonly at: number;
  readonly code: SampleCode;
  /** Frames in a cycle, where the file says that it is a wavetable. */
  readonly cycle: number | null;
}

export type SoundTrouble = 'nothing' | 'endless' | 'foreign' | 'compressed' | 'damaged' | 'empty' | 'manySided';

interface Chunk {
  readonly at: number;
  readonly length: number;
}

/** No real file has so many; one that does would only keep us busy. */
const CHUNKS_MAX = 1024;
const RATE_MAX = 2 ** 24;
const CYCLE_BYTES = 64;

/** Where most files have all that is read here: one look at it spares many. */
const START = 2 ** 12;

/** A file whose start is in memory already. */
interface Opened {
  readonly file: Bytes;
  readonly start: ArrayBuffer;
}

async function viewOf({ file, start }: Opened, at: number, length: number): Promise<DataView> {
  if (at + length <= start.byteLength) return new DataView(start, at, length);
  return new DataView(await file.slice(at, at + length).arrayBuffer());
}

function textIn(view: DataView, at = 0, length = view.byteLength - at): string {
  return String.fromCharCode(...new Uint8Array(view.buffer, view.byteOffset + at, length));
}

export async function readSoundFile(bytes: Bytes): Promise<SoundFile | SoundTrouble> {
  if (bytes.size === 0) return 'nothing';
  const file = { file: bytes, start: await bytes.slice(0, START).arrayBuffer() };
  const head = await viewOf(file, 0, 12);
  if (head.byteLength < 12) return 'foreign';
  const form = textIn(head, 0, 4) + textIn(head, 8, 4);
  if (form === 'RIFFWAVE' || form === 'RIFXWAVE') return readWav(file, form === 'RIFFWAVE');
  if (form === 'FORMAIFF' || form === 'FORMAIFC') return readAiff(file);
  return 'foreign';
}

async function chunksOf(file: Opened, little: boolean): Promise<ReadonlyMap<string, Chunk>> {
  const chunks = new Map<string, Chunk>();
  for (let at = 12, count = 0; at + 8 <= file.file.size && count < CHUNKS_MAX; count++) {
    const head = await viewOf(file, at, 8);
    const tag = textIn(head, 0, 4);
    const length = head.getUint32(4, little);
    if (!chunks.has(tag)) chunks.set(tag, { at: at + 8, length });
    at += 8 + length + (length % 2);
  }
  return chunks;
}

/** Lengths from here on stand for one that nobody knew yet: the file was written into a pipe. */
const UNKNOWN = 0x7ffff000;

/** Where the samples lie: up to the end of a file whose head was never gone back to. */
async function dataOf(opened: Opened, { at, length }: Chunk, little: boolean): Promise<Chunk> {
  const rest = opened.file.size - at;
  const whole = (await viewOf(opened, 4, 4)).getUint32(0, little);
  const isOpen = length === 0 ? whole + 8 <= at || whole >= UNKNOWN : length >= UNKNOWN && length > rest;
  return { at, length: isOpen ? rest : length };
}

async function readWav(file: Opened, little: boolean): Promise<SoundFile | SoundTrouble> {
  const chunks = await chunksOf(file, little);
  const format = chunks.get('fmt ');
  const samples = chunks.get('data');
  if (!format || !samples) return 'damaged';
  const data = await dataOf(file, samples, little);
  const view = await viewOf(file, format.at, Math.min(format.length, 40));
  if (view.byteLength < 16) return 'damaged';
  const tag = view.getUint16(0, little);
  // The extensible header names the format again, behind the places of the speakers.
  const kind = tag === 0xfffe && view.byteLength >= 26 ? view.getUint16(24, little) : tag;
  if (kind !== 1 && kind !== 3) return 'compressed';
  const channels = view.getUint16(2, little);
  const bytes = view.getUint16(12, little) / channels;
  const code: SampleCode = { kind: kind === 3 ? 'float' : bytes === 1 ? 'unsigned' : 'signed', bytes, little };
  const states = chunks.get('clm ');
  const text = states ? textIn(await viewOf(file, states.at, Math.min(states.length, CYCLE_BYTES))) : '';
  const frames = Math.floor(data.length / (bytes * channels));
  const stated = Number(/^<!>([1-9]\d{0,6})/.exec(text)?.[1] ?? 0);
  // Whatever a file says, its cycle is no longer than its sound.
  const cycle = Math.min(stated, frames, LONGEST_CYCLE) || null;
  return checked(file.file, { rate: view.getUint32(4, little), channels, frames, at: data.at, code, cycle }, data);
}

/** Ways to write samples in an AIFC file: the kind, and whether the lowest byte comes first. */
const AIFC_CODES: { readonly [tag: string]: readonly [kind: SampleCode['kind'], little: boolean, bytes?: number] } = {
  NONE: ['signed', false],
  twos: ['signed', false],
  sowt: ['signed', true],
  'raw ': ['unsigned', false, 1],
  in24: ['signed', false, 3],
  in32: ['signed', false, 4],
  fl32: ['float', false, 4],
  FL32: ['float', false, 4],
  fl64: ['float', false, 8],
  FL64: ['float', false, 8],
};

async function readAiff(file: Opened): Promise<SoundFile | SoundTrouble> {
  const chunks = await chunksOf(file, false);
  const common = chunks.get('COMM');
  if (!common) return 'damaged';
  const view = await viewOf(file, common.at, Math.min(common.length, 22));
  if (view.byteLength < 18) return 'damaged';
  const tag = view.byteLength === 22 ? textIn(view, 18, 4) : 'NONE';
  if (!Object.hasOwn(AIFC_CODES, tag)) return 'compressed';
  const [kind, little, wide] = AIFC_CODES[tag];
  const channels = view.getUint16(0);
  const frames = view.getUint32(2);
  if (frames === 0) return 'empty';
  const code: SampleCode = { kind, little, bytes: wide ?? Math.ceil(view.getUint16(6) / 8) };
  const data = chunks.get('SSND');
  if (!data) return 'damaged';
  const start = await viewOf(file, data.at, 4);
  if (start.byteLength < 4) return 'damaged';
  // Behind the offset stands the size of a block, which nobody uses.
  const at = data.at + 8 + start.getUint32(0);
  return checked(file.file, { rate: wideNumber(view, 8), channels, frames, at, code, cycle: null }, data);
}

/** A number of 80 bits, as these files give their rate, to the nearest whole one. */
function wideNumber(view: DataView, at: number): number {
  const exponent = view.getUint16(at) - 16383;
  return Math.round((view.getUint32(at + 2) + view.getUint32(at + 6) / 2 ** 32) * 2 ** (exponent - 31));
}

const WIDTHS = { signed: [1, 2, 3, 4], unsigned: [1], float: [4, 8] };

function checked(file: Bytes, sound: SoundFile, { at, length }: Chunk): SoundFile | SoundTrouble {
  const { rate, channels, frames, code } = sound;
  if (channels > 2) return 'manySided';
  if (channels < 1 || !WIDTHS[code.kind].includes(code.bytes)) return 'damaged';
  if (!(rate >= 1 && rate <= RATE_MAX)) return 'damaged';
  if (frames === 0) return 'empty';
  const end = sound.at + frames * channels * code.bytes;
  return end <= at + length && at + length <= file.size ? sound : 'damaged';
}
