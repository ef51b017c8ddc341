/*
 * Builds small WAV, AIFF and AIFC files in memory and checks what `takenSound` makes of them. The
 * writers nest: `joined` lays down bytes, `chunk` frames them with tag and length, `written`
 * encodes the samples, and `wav` and `aiff` assemble a file, which `take` hands over as a Blob. A
 * good file is compared by hash with a plain 16-bit WAV of the same samples; a bad one must give
 * back the string that names its trouble.
 */
import { expect, test } from 'vitest';
import { tools } from '../render/tools';
import { decodedPcm, type SampleCode } from './pcm';
import { takenSound } from './taken_sound';

/** Frames of two channels that every depth holds exactly. */
const SAMPLES = [0, 0.5, -0.25, 0.75, -1, -0.5, 0.0078125, -0.9921875];

/**
 * Text is written letter by letter, a pair as an unsigned number of that many bytes, and bytes as
 * they stand, whatever the byte order.
 */
type Part = string | readonly [width: 1 | 2 | 4, value: number] | Uint8Array<ArrayBuffer>;

function joined(little: boolean, ...parts: Part[]): Uint8Array<ArrayBuffer> {
  const bytes = parts.flatMap((part) => {
    if (typeof part === 'string') return [...part].map((letter) => letter.charCodeAt(0));
    if (part instanceof Uint8Array) return [...part];
    const [width, value] = part;
    // Division instead of shifts keeps numbers above 31 bits right: 2 ** 32 - 1 gives four times
    // 255. The lowest byte comes first here, so [2, 0x400e] gives 0x0e, 0x40 until it is reversed.
    const places = Array.from({ length: width }, (_, k) => Math.floor(value / 256 ** k) % 256);
    return little ? places : places.reverse();
  });
  return Uint8Array.from(bytes);
}

/**
 * The stated length leaves out the zero byte that pads an odd body: the 9 letters of 'wavetable'
 * state 9 but take up 10. A reader that did not skip the padding would miss the next tag.
 */
function chunk(little: boolean, tag: string, ...content: Part[]): Uint8Array<ArrayBuffer> {
  const body = joined(little, ...content);
  return joined(little, tag, [4, body.length], body, new Uint8Array(body.length % 2));
}

function written({ kind, bytes, little }: SampleCode, samples: readonly number[] = SAMPLES): Uint8Array<ArrayBuffer> {
  const view = new DataView(new ArrayBuffer(bytes * samples.length));
  samples.forEach((sample, i) => {
    if (kind === 'float') view[bytes === 4 ? 'setFloat32' : 'setFloat64'](i * bytes, sample, little);
    else {
      // Full scale is half the range of the width, and unsigned samples are shifted up by one
      // first: 0.5 becomes 16384 in 16 signed bits and 192 in 8 unsigned ones.
      const value = (sample + (kind === 'unsigned' ? 1 : 0)) * 2 ** (8 * bytes - 1);
      for (let k = 0; k < bytes; k++) {
        // Rounding down before the mask yields two's complement for negative values: -0.25 in 16
        // bits is -8192, whose high byte is -32 & 255 = 224.
        view.setUint8(i * bytes + (little ? k : bytes - 1 - k), Math.floor(value / 256 ** k) & 255);
      }
    }
  });
  return new Uint8Array(view.buffer);
}

interface Wav {
  readonly format?: number;
  readonly channels?: number;
  readonly extended?: boolean;
  readonly data?: Uint8Array<ArrayBuffer>;
  readonly more?: readonly Uint8Array<ArrayBuffer>[];
}

/**
 * `format` and `channels` change only what the head claims; the samples stay as `code` writes
 * them, so a head can contradict its data.
 */
function wav(code: SampleCode, { format, channels = 2, extended, data = written(code), more = [] }: Wav = {}) {
  const { bytes, kind, little } = code;
  const tag = format ?? (kind === 'float' ? 3 : 1);
  const frame = bytes * channels;
  const head: Part[] = [
    [2, extended ? 0xfffe : tag],
    [2, channels],
    [4, 44100],
    [4, 44100 * frame],
    [2, frame],
  ];
  // Brings the format chunk to 40 bytes. The 22 counts what follows it, and the real format tag
  // lands at offset 24, where the reader looks once it has met 0xfffe.
  const tail: Part[] = extended ? [[2, 22], [2, 8 * bytes], [4, 3], [2, tag], new Uint8Array(14)] : [];
  const chunks = [chunk(little, 'fmt ', ...head, [2, 8 * bytes], ...tail), ...more, chunk(little, 'data', data)];
  return joined(
    little,
    little ? 'RIFF' : 'RIFX',
    [4, 4 + chunks.reduce((sum, { length }) => sum + length, 0)],
    'WAVE',
    ...chunks,
  );
}

/** 44100 as a number of 80 bits. */
const RATE = joined(false, [2, 0x400e], [4, 0xac440000], [4, 0]);

/**
 * Head fields are written highest byte first even when `code` is little, as for 'sowt', where only
 * the samples turn round. `frames` is merely claimed: four are always written.
 */
function aiff(code: SampleCode, packing: string | null, frames = 4) {
  const common = chunk(
    false,
    'COMM',
    [2, 2],
    [4, frames],
    [2, 8 * code.bytes],
    RATE,
    ...(packing ? [packing, [2, 0] as const] : []),
  );
  // The two zeros are the offset to the first sample and the block size, so the samples start 8
  // bytes into the chunk.
  const sound = chunk(false, 'SSND', [4, 0], [4, 0], written(code));
  return joined(false, 'FORM', [4, 4 + common.length + sound.length], packing ? 'AIFC' : 'AIFF', common, sound);
}

const signed = (bytes: number, little = true): SampleCode => ({ kind: 'signed', bytes, little });
const float = (bytes: number, little = true): SampleCode => ({ kind: 'float', bytes, little });
const unsigned: SampleCode = { kind: 'unsigned', bytes: 1, little: true };

const take = (file: Uint8Array<ArrayBuffer>) => takenSound(new Blob([file]), tools);

test.each([
  ['WAV of 8 bits', wav(unsigned), 'int16'],
  ['WAV of 16 bits', wav(signed(2)), 'int16'],
  ['WAV of 16 bits, extended header', wav(signed(2), { extended: true }), 'int16'],
  ['WAV of 16 bits, highest byte first', wav(signed(2, false)), 'int16'],
  ['WAV of 24 bits', wav(signed(3)), 'int24'],
  ['WAV of 32 bits', wav(signed(4)), 'float32'],
  ['WAV of floats', wav(float(4)), 'float32'],
  ['WAV of long floats', wav(float(8), { extended: true }), 'float32'],
  ['AIFF of 8 bits', aiff(signed(1, false), null), 'int16'],
  ['AIFF of 16 bits', aiff(signed(2, false), null), 'int16'],
  ['AIFF of 24 bits', aiff(signed(3, false), null), 'int24'],
  ['AIFC, lowest byte first', aiff(signed(2), 'sowt'), 'int16'],
  ['AIFC of 32 bits', aiff(signed(4, false), 'NONE'), 'float32'],
  ['AIFC of floats', aiff(float(4, false), 'fl32'), 'float32'],
  ['AIFC of long floats', aiff(float(8, false), 'fl64'), 'float32'],
])('%s is the one sound that it holds', async (_, file, format) => {
  const one = await take(wav(signed(2)));
  const taken = await take(file);
  // Trouble comes back as a string; throwing here shows which one and narrows both types for the
  // lines below.
  if (typeof taken === 'string' || typeof one === 'string') throw new Error(String(taken));
  expect(taken).toMatchObject({ shape: { rate: 44100, channels: 2, frames: 4, format }, cycle: null, hash: one.hash });
  expect([...decodedPcm(new Uint8Array(await taken.audio.arrayBuffer()), taken.shape.format)]).toEqual(SAMPLES);
});

test.each([
  ['the length of its cycle', '<!>2 10000000 wavetable', 2],
  ['no more than it has', '<!>9999999 00000000 wavetable', 4],
  ['none', 'wavetable', null],
])('a wavetable states %s', async (_, text, cycle) => {
  // The extra chunk lies between format and data and has an odd length, so the samples are found
  // only if its padding is skipped.
  const file = wav(signed(2), { more: [chunk(true, 'clm ', text)] });
  expect(await take(file)).toMatchObject({ cycle });
});

/** A file as a program leaves it that could not go back to its head. */
const piped = (whole: number, data: number, samples = written(signed(2))) =>
  joined(true, 'RIFF', [4, whole], wav(signed(2)).subarray(8, 40), [4, data], samples);

// The pairs are the lengths stated for the whole file and for the data: huge placeholders, or
// zeros. 36 is what a 44-byte head alone would state, so with a data length of 0 it also means
// that the end was never filled in.
test.each([
  [0x7ffff024, 0x7ffff000],
  [2 ** 32 - 1, 2 ** 32 - 1],
  [36, 0],
  [0, 0],
])('a WAV that was written into a pipe plays to its end: %i, %i', async (whole, data) => {
  const one = await take(wav(signed(2)));
  const taken = await take(piped(whole, data));
  // Had the reference failed, the expected hash would be false and match nothing.
  expect(taken).toMatchObject({ shape: { frames: 4 }, hash: typeof one !== 'string' && one.hash });
  // The last frame was cut off.
  expect(await take(piped(whole, data).slice(0, -3))).toMatchObject({ shape: { frames: 3 } });
  expect(await take(piped(whole, data, new Uint8Array()))).toBe('empty');
});

test('a recording of hours is refused before anybody has to hold it', async () => {
  // At 4 bytes a frame this is some 101 minutes at 44100. It stays below the lengths that count as
  // unknown, so the head is believed, and the file really is that long.
  const size = 2 ** 30;
  const part = new Blob([new Uint8Array(2 ** 20)]);
  const head = wav(signed(2)).slice(0, 44);
  new DataView(head.buffer).setUint32(40, size, true);
  const hours = new Blob([head, ...Array(size / part.size).fill(part)]);
  expect(await takenSound(hours, tools)).toBe('endless');
});

// Some cases hang on the order of checks: a thousand channels leave not one whole frame in 16
// bytes, yet the channel count is judged before emptiness. The 2 GB chunk states 0x7fffe000, just
// under the 0x7ffff000 from which a length counts as unknown, so it is held to its claim and found
// damaged.
test.each([
  ['foreign', 'another kind of file', joined(true, 'OggS', new Uint8Array(60))],
  ['nothing', 'an empty file', new Uint8Array()],
  ['compressed', 'WAV with another format', wav(signed(2), { format: 17 })],
  ['compressed', 'AIFC with another packing', aiff(signed(2, false), 'ima4')],
  ['empty', 'no frames', wav(signed(2), { data: new Uint8Array() })],
  ['empty', 'AIFF without frames', aiff(signed(2, false), null, 0)],
  ['manySided', 'a thousand channels', wav(signed(2), { channels: 1000 })],
  ['damaged', 'no channels', wav(signed(2), { channels: 0 })],
  ['damaged', 'more frames than bytes', aiff(signed(2, false), null, 2 ** 32 - 1)],
  ['damaged', 'a cut file', wav(signed(2)).subarray(0, 50)],
  [
    'damaged',
    'a chunk of 2 GB',
    joined(true, wav(signed(2)).subarray(0, 40), [4, 2 ** 31 - 2 ** 13], written(signed(2))),
  ],
])('%s: %s', async (trouble, _, file) => {
  expect(await take(file.slice())).toBe(trouble);
});
