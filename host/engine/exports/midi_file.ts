/** Standard MIDI files: a track for the tempo, then one for each instrument. */

/** Of a quarter note. */
export const TICKS = 960;

/** Messages on one tick keep the order in which they are given. */
export type Timed = readonly [tick: number, bytes: readonly number[]];

export interface MidiTrack {
  readonly name: string;
  readonly events: readonly Timed[];
}

const NAME = 0x03;
const END = 0x2f;
const TEMPO = 0x51;
const METER = 0x58;

/** Seven bits a byte, the highest first. */
function varying(value: number): number[] {
  const bytes = [value & 127];
  for (let rest = value >>> 7; rest > 0; rest >>>= 7) bytes.unshift((rest & 127) | 128);
  return bytes;
}

const note = (kind: number, data: ArrayLike<number>): number[] => [
  0xff,
  kind,
  ...varying(data.length),
  ...Array.from(data),
];

export function tempo(bpm: number): number[] {
  const micros = Math.min(0xffffff, Math.round(60_000_000 / bpm));
  return note(TEMPO, [micros >> 16, (micros >> 8) & 255, micros & 255]);
}

/** The lower number is a power of two. */
export const meter = (beats: number, unit: number): number[] =>
  note(METER, [beats, Math.round(Math.log2(unit)), 24, 8]);

function chunk(tag: string, body: readonly number[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(8 + body.length);
  for (let at = 0; at < 4; at++) bytes[at] = tag.charCodeAt(at);
  new DataView(bytes.buffer).setUint32(4, body.length);
  bytes.set(body, 8);
  return bytes;
}

function trackChunk({ name, events }: MidiTrack, end: number): Uint8Array<ArrayBuffer> {
  const body = [0, ...note(NAME, new TextEncoder().encode(name))];
  let now = 0;
  const put = (tick: number, bytes: readonly number[]) => {
    body.push(...varying(tick - now), ...bytes);
    now = tick;
  };
  for (const [tick, bytes] of [...events].sort(([a], [b]) => a - b)) put(Math.min(tick, end), bytes);
  put(end, note(END, []));
  return chunk('MTrk', body);
}

/** Every track ends on the tick `end`. */
export function midiFile(tracks: readonly MidiTrack[], end: number): Uint8Array<ArrayBuffer> {
  const head = chunk('MThd', [0, 1, tracks.length >> 8, tracks.length & 255, TICKS >> 8, TICKS & 255]);
  const chunks = [head, ...tracks.map((track) => trackChunk(track, end))];
  const file = new Uint8Array(chunks.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const one of chunks) {
    file.set(one, at);
    at += one.length;
  }
  return file;
}
