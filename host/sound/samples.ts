/**
 * Sounds in memory, made ready to be played at any pitch: each one beside copies of itself halved in rate, each
 * wavetable in copies that hold fewer and fewer partials. Built once, when a sound is loaded; plain data, so that it may
 * cross from one thread to another.
 */
import { SAMPLE_TABLE_MAX_BYTES, type SoundRef } from '../../vocabulary/index';
import { Fourier } from './fft';
import { cos, exp2, sin } from './maths';

/** Room in front of and behind every copy for the reader's neighbours: there the sound goes on as in a mirror. */
export const SOUND_PAD = 4;

export interface Sound {
  readonly rate: number;
  readonly frames: number;
  /** Copies of each side, each at half the rate of the one before, padded. */
  readonly left: readonly Float32Array[];
  readonly right: readonly Float32Array[] | null;
}

export interface Wavetable {
  readonly cycles: number;
  /** Partials, points and samples of each copy, the fullest first. A cycle takes points + 3 places. */
  readonly partials: Int32Array;
  readonly points: Int32Array;
  readonly copies: readonly Float32Array[];
}

const TAPS = 23;
/** Low-pass at a quarter of the rate: a sinc under a raised cosine. Every second tap but the middle one is 0. */
const halfBand = new Float64Array(TAPS + 1);
for (let i = 1; i <= TAPS; i += 2) {
  const x = (Math.PI * i) / 2;
  halfBand[i] = (sin(x) / x / 2) * (0.5 + 0.5 * cos((Math.PI * i) / (TAPS + 2)));
}

/** Fills in a stretch of the copy at half the rate. */
function halve(source: Float32Array, half: Float32Array, from: number, to: number): void {
  for (let i = from; i < to; i++) {
    const middle = SOUND_PAD + 2 * i;
    let sum = 0.5 * source[middle];
    for (let k = 1; k <= TAPS; k += 2) {
      const before = middle - k >= 0 ? source[middle - k] : 0;
      const after = middle + k < source.length ? source[middle + k] : 0;
      sum += halfBand[k] * (before + after);
    }
    half[SOUND_PAD + i] = sum;
  }
}

/** Frames that are halved at a stretch. */
const STRETCH = 2 ** 18;

function mirrorEnds(copy: Float32Array): void {
  const end = copy.length - SOUND_PAD;
  for (let i = 0; i < SOUND_PAD; i++) {
    copy[SOUND_PAD - 1 - i] = copy[Math.min(end - 1, SOUND_PAD + i)];
    copy[end + i] = copy[Math.max(SOUND_PAD, end - 1 - i)];
  }
}

/** Octaves above its own pitch up to which a sound is played without anything folding back, and one. */
const COPIES = 8;
/**
 * Frames from which on a recording has no copies: they would double what already fills a phone's memory, and nobody
 * plays minutes of music octaves up.
 */
const LONG = 2 ** 23;
/** A single cycle would lose its edges in copies at a lower rate. */
const SHORT = 1024;

/** The copies of one side; between two stretches of the work somebody else may have a turn. */
function* copying(padded: Float32Array, most: number): Generator<void, Float32Array[]> {
  const copies = [padded];
  mirrorEnds(padded);
  for (let source = padded; copies.length < most && source.length > SHORT; source = copies[copies.length - 1]) {
    const frames = Math.floor((source.length - 2 * SOUND_PAD + 1) / 2);
    const half = new Float32Array(frames + 2 * SOUND_PAD);
    for (let at = 0; at < frames; at += STRETCH) {
      halve(source, half, at, Math.min(frames, at + STRETCH));
      yield;
    }
    mirrorEnds(half);
    copies.push(half);
  }
  return copies;
}

/** Room for a channel, to be filled from `SOUND_PAD` on. */
export function paddedChannel(frames: number): Float32Array<ArrayBuffer> {
  return new Float32Array(frames + 2 * SOUND_PAD);
}

/** Makes a sound of one or two filled channels, in steps. */
export function* makingSound(padded: readonly Float32Array[], rate: number, most = COPIES): Generator<void, Sound> {
  const frames = padded[0].length - 2 * SOUND_PAD;
  const copies = frames < LONG ? most : 1;
  const left = yield* copying(padded[0], copies);
  const right = padded.length > 1 ? yield* copying(padded[1], copies) : null;
  return { rate, frames, left, right };
}

/** From one or two decoded channels; any further ones are left out. */
export function makeSound(channels: readonly Float32Array[], rate: number): Sound {
  const padded = channels.slice(0, 2).map((channel) => {
    const room = paddedChannel(channel.length);
    room.set(channel, SOUND_PAD);
    return room;
  });
  return atOnce(makingSound(padded, rate));
}

/** Does a work of many steps without a rest. */
function atOnce<T>(work: Generator<void, T>): T {
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
  }
}

function powerAtLeast(n: number): number {
  let size = 1;
  while (size < n) size *= 2;
  return size;
}

/** Whether a sound is too long to be cut into a table. */
export function isTableLong(channels: number, frames: number): boolean {
  return channels * frames * 4 > SAMPLE_TABLE_MAX_BYTES;
}

/** Partials and points of each copy of a table, the fullest first, and the room that a cycle is read into. */
function tableShape(frame: number) {
  const size = Math.max(8, powerAtLeast(frame));
  const partials = [size / 2 - 1];
  for (let octaves = 0.5; partials[partials.length - 1] > 1; octaves += 0.5) {
    partials.push(Math.max(1, Math.floor(size / 2 / exp2(octaves))));
  }
  return { size, partials, points: partials.map((top) => Math.max(8, powerAtLeast(4 * top))) };
}

const cyclesIn = (frames: number, frame: number): number => Math.max(1, Math.floor(frames / frame));

/** Memory that a table takes, in bytes. */
export function tableBytes(channels: number, frames: number, frame: number): number {
  if (isTableLong(channels, frames)) return 0;
  return tableShape(frame).points.reduce((sum, count) => sum + 4 * cyclesIn(frames, frame) * (count + 3), 0);
}

/** Cycles that are cut at a stretch. */
const CYCLES = 16;

export const makeWavetable = (sound: Sound, frame: number): Wavetable | null => atOnce(makingWavetable(sound, frame));

/** Null when the sound is too long for a table: its oscillator stays silent. */
export function* makingWavetable(sound: Sound, frame: number): Generator<void, Wavetable | null> {
  if (isTableLong(sound.right ? 2 : 1, sound.frames)) return null;
  const cycles = cyclesIn(sound.frames, frame);
  const { size, partials, points } = tableShape(frame);
  const copies = points.map((count) => new Float32Array(cycles * (count + 3)));
  const transforms = new Map<number, Fourier>();
  const transformOf = (count: number) => {
    const known = transforms.get(count) ?? new Fourier(count);
    transforms.set(count, known);
    return known;
  };
  const real = new Float64Array(size);
  const imag = new Float64Array(size);
  for (let cycle = 0; cycle < cycles; cycle++) {
    readCycle(sound, cycle * frame, frame, real);
    imag.fill(0);
    transformOf(size).transform(real, imag, -1);
    for (let copy = 0; copy < copies.length; copy++) {
      const count = points[copy];
      const re = new Float64Array(count);
      const im = new Float64Array(count);
      // Its mean is left out: a recording is rarely cut where a cycle balances, and each note would begin with a thump.
      for (let n = 1; n <= partials[copy]; n++) {
        re[n] = real[n] / size;
        im[n] = imag[n] / size;
        re[count - n] = re[n];
        im[count - n] = -im[n];
      }
      transformOf(count).transform(re, im, 1);
      const at = cycle * (count + 3);
      const out = copies[copy];
      for (let i = 0; i < count + 3; i++) out[at + i] = re[(i + count - 1) % count];
      if (count >= STRETCH) yield;
    }
    if ((cycle + 1) % CYCLES === 0) yield;
  }
  return { cycles, partials: Int32Array.from(partials), points: Int32Array.from(points), copies };
}

/** One cycle, the mean of both sides, stretched to the length of `out` when its own is no power of two. */
function readCycle({ left, right, frames }: Sound, start: number, frame: number, out: Float64Array): void {
  const at = (i: number) => {
    const place = start + (((i % frame) + frame) % frame);
    if (place >= frames) return 0;
    const one = left[0][SOUND_PAD + place];
    return right ? (one + right[0][SOUND_PAD + place]) / 2 : one;
  };
  const ratio = frame / out.length;
  for (let i = 0; i < out.length; i++) {
    const place = i * ratio;
    const whole = Math.floor(place);
    const part = place - whole;
    out[i] = part === 0 ? at(whole) : cubic(at(whole - 1), at(whole), at(whole + 1), at(whole + 2), part);
  }
}

/** The curve through b and c that follows its neighbours, at the share u of the way. */
export function cubic(a: number, b: number, c: number, d: number, u: number): number {
  return b + 0.5 * u * (c - a + u * (2 * a - 5 * b + 4 * c - d + u * (3 * (b - c) + d - a)));
}

/** All sample memory in a value, so that it moves to another thread instead of being copied. */
export function memoryIn(value: unknown): ArrayBuffer[] {
  if (ArrayBuffer.isView(value)) return [value.buffer as ArrayBuffer];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(memoryIn) : [];
}

/** The sounds that tracks may play, by content hash. */
export class SoundBank {
  private readonly sounds = new Map<string, Sound>();
  private readonly tables = new Map<string, Wavetable | null>();
  private listed: ReadonlySet<string> = new Set();
  private list: readonly SoundRef[] = [];

  /** Only what the project lists may sound. Answers whether the list is another one. */
  allow(list: readonly SoundRef[]): boolean {
    if (list === this.list) return false;
    this.list = list;
    this.listed = new Set(list.map(({ hash }) => hash));
    return true;
  }

  put(hash: string, sound: Sound): void {
    this.sounds.set(hash, sound);
  }

  drop(hash: string): void {
    this.sounds.delete(hash);
    for (const key of this.tables.keys()) if (key.startsWith(`${hash}:`)) this.tables.delete(key);
  }

  sound(hash: string): Sound | null {
    return this.listed.has(hash) ? (this.sounds.get(hash) ?? null) : null;
  }

  /** Tables are made elsewhere: it takes far longer than a block lasts. */
  putTable(hash: string, frame: number, table: Wavetable | null): void {
    this.tables.set(`${hash}:${frame}`, table);
  }

  table(hash: string, frame: number): Wavetable | null {
    return this.listed.has(hash) ? (this.tables.get(`${hash}:${frame}`) ?? null) : null;
  }
}
