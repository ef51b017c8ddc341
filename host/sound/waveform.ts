/**
 * A sound as it is looked at: the mean of its sides, with the lowest and highest value of every stretch prepared, so that
 * any zoom reads a few thousand numbers.
 */
import { BYTES_PER_SAMPLE, decodedPcm, orSilence } from './pcm';
import { cubic, SOUND_PAD, type Sound } from './samples';
import type { Bytes } from './sound_file';
import type { AudioShape } from './taken_sound';

/** Frames of a fine stretch; so many of these make a coarse one. */
const FINE = 64;

export interface Waveform {
  /** The largest absolute value. */
  readonly peak: number;
  /** Minimum and maximum of each stretch in turn. */
  readonly fine: Float32Array;
  readonly coarse: Float32Array;
}

/** What is looked at and heard as one line. */
export function monoOf({ left, right, frames }: Sound, from: number, to: number): Float32Array {
  const mono = new Float32Array(Math.max(0, Math.min(to, frames) - from));
  const one = left[0];
  const two = right ? right[0] : one;
  for (let i = 0, at = from + SOUND_PAD; i < mono.length; i++, at++) mono[i] = (one[at] + two[at]) / 2;
  return mono;
}

/** Lowest and highest of the stretches from `first` until `last` go to the place `at`. */
function gather(out: Float32Array, at: number, source: Float32Array, first: number, last: number): void {
  let low = out[2 * at];
  let high = out[2 * at + 1];
  for (let i = first; i < last; i++) {
    if (source[2 * i] < low) low = source[2 * i];
    if (source[2 * i + 1] > high) high = source[2 * i + 1];
  }
  out[2 * at] = low;
  out[2 * at + 1] = high;
}

const emptyRanges = (count: number): Float32Array => {
  const ranges = new Float32Array(2 * count);
  for (let i = 0; i < count; i++) {
    ranges[2 * i] = Number.POSITIVE_INFINITY;
    ranges[2 * i + 1] = Number.NEGATIVE_INFINITY;
  }
  return ranges;
};

const STRETCH = 2 ** 20;

export function* drawing(sound: Sound): Generator<void, Waveform> {
  const fine = emptyRanges(Math.ceil(sound.frames / FINE));
  for (let from = 0; from < sound.frames; from += STRETCH) {
    const mono = monoOf(sound, from, from + STRETCH);
    for (let i = 0; i < mono.length; i++) {
      const at = 2 * Math.floor((from + i) / FINE);
      const value = mono[i];
      if (value < fine[at]) fine[at] = value;
      if (value > fine[at + 1]) fine[at + 1] = value;
    }
    yield;
  }
  const coarse = emptyRanges(Math.ceil(fine.length / 2 / FINE));
  for (let i = 0; i < coarse.length / 2; i++)
    gather(coarse, i, fine, i * FINE, Math.min(fine.length / 2, (i + 1) * FINE));
  let peak = 0;
  for (const value of coarse) peak = Math.max(peak, Math.abs(value));
  return { peak, fine, coarse };
}

/** Frames to a column from which the prepared stretches are fine enough to draw. */
const WIDE = 4 * FINE;
const BLOCK = 2 ** 16;
/** Blocks that stay in memory: where somebody looks, and a little around it. */
const BLOCKS = 32;

/** Reads single frames from where the sound is kept. */
export class MonoFrames {
  private readonly blocks = new Map<number, Promise<Float32Array>>();

  constructor(
    readonly shape: AudioShape,
    private readonly audio: Bytes,
  ) {}

  /** Those that there are between two frames. */
  async read(from: number, to: number): Promise<Float32Array> {
    const first = Math.max(0, from);
    const last = Math.min(this.shape.frames, to);
    const out = new Float32Array(Math.max(0, last - first));
    const wanted: Promise<Float32Array>[] = [];
    const start = Math.floor(first / BLOCK);
    for (let block = start; block * BLOCK < last; block++) wanted.push(this.block(block));
    (await Promise.all(wanted)).forEach((block, i) => {
      const at = (start + i) * BLOCK;
      out.set(block.subarray(Math.max(0, first - at), Math.max(0, last - at)), Math.max(0, at - first));
    });
    return out;
  }

  private block(index: number): Promise<Float32Array> {
    const known = this.blocks.get(index) ?? this.load(index * BLOCK);
    this.blocks.delete(index);
    this.blocks.set(index, known);
    for (const old of this.blocks.keys()) if (this.blocks.size > BLOCKS) this.blocks.delete(old);
    return known;
  }

  private async load(from: number): Promise<Float32Array> {
    const { channels, format, frames } = this.shape;
    const width = channels * BYTES_PER_SAMPLE[format];
    const piece = this.audio.slice(from * width, Math.min(frames, from + BLOCK) * width);
    const samples = decodedPcm(new Uint8Array(await piece.arrayBuffer()), format).map(orSilence);
    if (channels === 1) return samples;
    const mono = new Float32Array(samples.length / 2);
    for (let i = 0; i < mono.length; i++) mono[i] = (samples[2 * i] + samples[2 * i + 1]) / 2;
    return mono;
  }
}

/**
 * Minimum and maximum of each of `count` columns between two places, which may lie outside the sound. A column has the
 * frames that begin in it; one too narrow for any has the curve's value at its middle.
 */
export async function columnsOf(
  { fine, coarse }: Waveform,
  mono: MonoFrames,
  a: number,
  b: number,
  count: number,
): Promise<Float32Array> {
  const width = (b - a) / count;
  const { frames } = mono.shape;
  const out = emptyRanges(count);
  if (width >= WIDE) {
    for (let i = 0; i < count; i++) {
      let first = Math.max(0, Math.ceil((a + i * width) / FINE));
      const last = Math.min(fine.length / 2, Math.ceil((a + (i + 1) * width) / FINE));
      const whole = Math.ceil(first / FINE);
      const wholeEnd = Math.floor(last / FINE);
      if (wholeEnd > whole) {
        gather(out, i, fine, first, whole * FINE);
        gather(out, i, coarse, whole, wholeEnd);
        first = wholeEnd * FINE;
      }
      gather(out, i, fine, first, last);
    }
  } else {
    const start = Math.max(0, Math.floor(a) - 2);
    const near = await mono.read(start, Math.ceil(b) + 3);
    const at = (frame: number) => near[frame - start] ?? 0;
    for (let i = 0; i < count; i++) {
      const from = a + i * width;
      const first = Math.ceil(from);
      const last = Math.ceil(from + width);
      for (let frame = Math.max(0, first); frame < Math.min(frames, last); frame++) {
        const value = near[frame - start];
        if (value < out[2 * i]) out[2 * i] = value;
        if (value > out[2 * i + 1]) out[2 * i + 1] = value;
      }
      const middle = from + width / 2;
      if (first < last || middle < 0 || middle >= frames) continue;
      const k = Math.floor(middle);
      out.fill(cubic(at(k - 1), at(k), at(k + 1), at(k + 2), middle - k), 2 * i, 2 * i + 2);
    }
  }
  for (let i = 0; i < count; i++) if (out[2 * i] > out[2 * i + 1]) out.fill(0, 2 * i, 2 * i + 2);
  return out;
}

/** The crossing of zero nearest to a place, of two as near the earlier; -1 for none among these frames. */
function crossingIn(mono: Float32Array, first: number, place: number): number {
  let best = -1;
  const offer = (frame: number) => {
    if (best < 0 || Math.abs(frame - place) < Math.abs(best - place)) best = frame;
  };
  for (let i = 0; i < mono.length; i++) {
    if (mono[i] === 0) offer(first + i);
    else if (i > 0 && mono[i - 1] * mono[i] < 0) offer(first + (Math.abs(mono[i]) < Math.abs(mono[i - 1]) ? i : i - 1));
  }
  return best;
}

/** Frames that are looked at first on either side of a place. */
const NEAR = 1024;

/** The same wherever it lies within reach. Around a sound is silence: it may be cut at its very ends as well. */
export async function crossingNear(mono: MonoFrames, place: number, reach: number): Promise<number> {
  const { frames } = mono.shape;
  for (let around = Math.min(NEAR, reach); ; around = Math.min(around * 8, reach)) {
    const first = Math.max(0, Math.ceil(place - around));
    const last = Math.min(frames, Math.floor(place + around) + 1);
    // A change of sign shows in the frame beyond.
    const from = Math.max(0, first - 1);
    const found = [crossingIn(await mono.read(from, last + 1), from, place), 0, frames]
      .filter((frame) => frame >= 0 && Math.abs(frame - place) <= around)
      .sort((one, two) => Math.abs(one - place) - Math.abs(two - place) || one - two);
    if (found.length || around >= reach) return found[0] ?? -1;
  }
}
