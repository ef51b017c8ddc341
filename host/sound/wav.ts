/** Music as every other program reads it: WAV files in stereo, their head written before the music is there. */
import type { SoundFormat } from './pcm';

const CHANNELS = 2;
/** By the bits that a user picks. */
export const WAV_FORMATS: ReadonlyMap<number, SoundFormat> = new Map([
  [16, 'int16'],
  [24, 'int24'],
  [32, 'float32'],
]);

const frameBytes = { int16: 2 * CHANNELS, int24: 3 * CHANNELS, float32: 4 * CHANNELS };
/** What the file says of its length has 32 bits. */
const LONGEST = 2 ** 32 - 1;

/** Null when no such file can be so long. */
export function wavHead(frames: number, rate: number, format: SoundFormat): Uint8Array<ArrayBuffer> | null {
  const bytes = frameBytes[format];
  const isFloat = format === 'float32';
  const length = isFloat ? 58 : 44;
  if (length + frames * bytes > LONGEST) return null;
  const view = new DataView(new ArrayBuffer(length));
  let at = 0;
  const tag = (text: string) => {
    for (const letter of text) view.setUint8(at++, letter.charCodeAt(0));
  };
  const long = (value: number) => {
    view.setUint32(at, value, true);
    at += 4;
  };
  const short = (value: number) => {
    view.setUint16(at, value, true);
    at += 2;
  };
  tag('RIFF');
  long(length - 8 + frames * bytes);
  tag('WAVEfmt ');
  long(isFloat ? 18 : 16);
  short(isFloat ? 3 : 1);
  short(CHANNELS);
  long(rate);
  long(rate * bytes);
  short(bytes);
  short((8 * bytes) / CHANNELS);
  if (isFloat) {
    short(0);
    tag('fact');
    long(4);
    long(frames);
  }
  tag('data');
  long(frames * bytes);
  return new Uint8Array(view.buffer);
}

/** How many samples a file of whole numbers cuts off, because they are louder than it can say. */
export function cutSamples(left: Float32Array, right: Float32Array, format: SoundFormat): number {
  if (format === 'float32') return 0;
  let cut = 0;
  for (let i = 0; i < left.length; i++) {
    if (Math.abs(left[i]) > 1) cut++;
    if (Math.abs(right[i]) > 1) cut++;
  }
  return cut;
}

/** Silence stays silence: whole numbers are rounded without any noise, and held to what they can say. */
export function wavSamples(left: Float32Array, right: Float32Array, format: SoundFormat): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(left.length * frameBytes[format]);
  if (format === 'float32') {
    const samples = new Float32Array(bytes.buffer);
    for (let i = 0; i < left.length; i++) {
      samples[2 * i] = left[i];
      samples[2 * i + 1] = right[i];
    }
    return bytes;
  }
  const width = format === 'int16' ? 2 : 3;
  const full = 2 ** (8 * width - 1);
  let at = 0;
  for (let i = 0; i < left.length; i++) {
    for (let side = 0; side < CHANNELS; side++) {
      const sample = Math.floor((side === 0 ? left[i] : right[i]) * full + 0.5);
      const held = Math.min(full - 1, Math.max(-full, sample));
      for (let byte = 0; byte < width; byte++) bytes[at++] = held >> (8 * byte);
    }
  }
  return bytes;
}
