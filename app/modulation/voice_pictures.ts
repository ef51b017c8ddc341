// What the voice graph shows, as paths on the unit square: x from the left, y from the top. One path a wave, a band or a
// line, whatever the number of its points.

import type { OscPictures, TablePicture, VoicePicture, WavePicture } from '../engine/audio_engine_plugin';

export interface Mark {
  readonly class: string;
  readonly d: string;
  /** Of the line alone. Dozens of paths that are blended whole would blacken the ground under them, step by step. */
  readonly 'stroke-opacity'?: string;
}

/** Below it there is nothing to see: scaled up to the frame's height it would be the residue of arithmetic. */
const SILENCE = 1e-4;
/** A spread or a reach narrower than this is float noise. */
const STILL = 0.004;

type Along = (i: number) => number;

function run(count: number, x: Along, y: Along): string[] {
  return Array.from({ length: count }, (_, i) => `${x(i).toFixed(5)},${y(i).toFixed(5)}`);
}

const open = (points: readonly string[]) => `M${points.join('L')}`;
/** There along the upper edge, back along the lower one. */
const outline = (upper: readonly string[], lower: readonly string[]) => `${open([...upper, ...lower.toReversed()])}Z`;

const MIDDLE: Mark = { class: 'voice-graph-mid', d: 'M0,0.5H1' };

/** One wave from edge to edge, and where its note was let go. */
export function waveMarks({
  columns,
  peak,
  windowFrames,
  gateFrames,
}: WavePicture & Pick<VoicePicture, 'peak' | 'gateFrames'>): Mark[] {
  const marks = [MIDDLE];
  if (windowFrames > 0 && gateFrames < windowFrames) {
    marks.push({ class: 'voice-graph-gate', d: `M${(gateFrames / windowFrames).toFixed(5)},0V1` });
  }
  const count = Math.floor(columns.length / 2);
  if (count < 1 || !(peak > SILENCE)) return marks;
  const x: Along = (i) => (count > 1 ? i / (count - 1) : 0);
  const edge = (side: 0 | 1) => run(count, x, (i) => 0.5 - (columns[2 * i + side] * 0.5) / peak);
  marks.push({ class: 'voice-graph-wave', d: outline(edge(1), edge(0)) });
  return marks;
}

/** The note's spectrum as a slab that recedes with time. The lines stay whole; only their fading gives the depth. */
export function spectrumMarks({ slices, bins, spectrum }: VoicePicture): Mark[] {
  const depthX = 0.3;
  const depthY = 0.6;
  if (slices < 1 || bins < 2 || spectrum.length < slices * bins) return [];
  const slice = (s: number): Mark => {
    const near = slices > 1 ? 1 - s / (slices - 1) : 1;
    const left = depthX * (1 - near);
    const base = 0.94 - depthY * (1 - near);
    const x: Along = (b) => left + ((1 - depthX) * b) / (bins - 1);
    const y: Along = (b) => base - 0.3 * spectrum[s * bins + b];
    return {
      class: 'voice-graph-slice',
      d: open(run(bins, x, y)),
      'stroke-opacity': (0.32 + 0.68 * near ** 1.8).toFixed(3),
    };
  };
  return Array.from({ length: slices }, (_, s) => slice(slices - 1 - s));
}

/** Where a normalised window stands. */
interface Stand {
  readonly left: number;
  readonly width: number;
  readonly base: number;
  readonly height: number;
}

/** The windows of one oscillator: how far its shape travels over the note, and one of them as the trace in front. */
function windowMarks(frame: OscPictures, osc: number, reference: number, stand: Stand): Mark[] {
  const { slices, points, data } = frame;
  const x: Along = (i) => stand.left + (stand.width * i) / (points - 1);
  const yOf = (window: number): Along => {
    const from = (osc * slices + window) * points;
    const scale = stand.height / divisorOf(frame, osc, window);
    return (i) => stand.base - data[from + i] * scale;
  };
  const top = new Float64Array(points).fill(Number.POSITIVE_INFINITY);
  const bottom = new Float64Array(points).fill(Number.NEGATIVE_INFINITY);
  for (let window = 0; window < slices; window++) {
    const y = yOf(window);
    for (let i = 0; i < points; i++) {
      top[i] = Math.min(top[i], y(i));
      bottom[i] = Math.max(bottom[i], y(i));
    }
  }
  const trace: Mark = { class: 'voice-graph-osc', d: open(run(points, x, yOf(reference))) };
  if (!bottom.some((low, i) => low - top[i] > STILL)) return [trace];
  const upper = run(points, x, (i) => top[i]);
  const lower = run(points, x, (i) => bottom[i]);
  return [{ class: 'voice-graph-band', d: outline(upper, lower) }, trace];
}

/** Each window is as high as the next: the view shows shape, not level. */
function divisorOf({ slices, sliceNorms, peaks }: OscPictures, osc: number, window: number): number {
  const own = sliceNorms[osc * slices + window];
  return own > 0 ? own : peaks[osc];
}

const hasWindows = ({ peaks, slices, points }: OscPictures, osc: number) =>
  peaks[osc] > SILENCE && slices > 0 && points > 1;

/** An oscillator's own shape; nothing at all for one that adds nothing to the sound. */
export function oscMarks(frame: OscPictures, osc: number): Mark[] {
  if (!hasWindows(frame, osc)) return [];
  let loudest = 0;
  for (let window = 1; window < frame.slices; window++) {
    const louder = frame.sliceNorms[osc * frame.slices + window] > frame.sliceNorms[osc * frame.slices + loudest];
    if (louder) loudest = window;
  }
  return [MIDDLE, ...windowMarks(frame, osc, loudest, { left: 0, width: 1, base: 0.5, height: 0.42 })];
}

/** A wavetable as a slab of its cycles, with the note's own read standing where Scan held it. */
export function tableMarks(frame: OscPictures, osc: number, table: TablePicture): Mark[] {
  const { lines, points, data, scan, scanLo, scanHi, liveScale } = table;
  const width = 0.78;
  const leftAt = (z: number) => 0.22 * z;
  const baseAt = (z: number) => 0.88 - 0.6 * z;
  if (lines < 1 || points < 2) return [];
  const marks: Mark[] = [];
  if (scanHi - scanLo > STILL) {
    const floor = (z: number) =>
      run(
        2,
        (i) => leftAt(z) + width * i,
        () => baseAt(z),
      );
    marks.push({ class: 'voice-graph-scan', d: outline(floor(scanLo), floor(scanHi)) });
  }
  const count = repeats(frame) * points;
  for (let line = lines - 1; line >= 0; line--) {
    const z = lines > 1 ? line / (lines - 1) : 0;
    const x: Along = (i) => leftAt(z) + (width * i) / count;
    const y: Along = (i) => baseAt(z) - 0.08 * data[line * points + (i % points)];
    marks.push({ class: 'voice-graph-frame', d: open(run(count + 1, x, y)) });
  }
  if (!hasWindows(frame, osc)) return marks;
  const z = Math.min(1, Math.max(0, scan));
  const height = 0.08 * (liveScale > 0 ? liveScale : 1);
  return [...marks, ...windowMarks(frame, osc, 0, { left: leftAt(z), width, base: baseAt(z), height })];
}

/** Cycles that one window spans. */
const repeats = ({ cycles }: OscPictures) => Math.max(1, Math.round(cycles) || 1);

const joined = (...parts: readonly (string | false)[]) => parts.filter(Boolean).join('  ·  ');

/** "2 s", "1.5 s", "250 ms". */
export function spanText(frames: number, sr: number): string {
  const seconds = sr > 0 ? frames / sr : 0;
  return seconds >= 1 ? `${Number(seconds.toFixed(2))} s` : `${Math.round(seconds * 1000)} ms`;
}

export function waveLabel(note: string, { windowFrames }: Pick<WavePicture, 'windowFrames'>, sr: number): string {
  return joined(note, spanText(windowFrames, sr));
}

function hertz(freq: number): string | false {
  if (!(freq > 0)) return false;
  return freq >= 1000 ? `${(freq / 1000).toFixed(2)} kHz` : `${freq.toFixed(1)} Hz`;
}

export function oscLabel(note: string, { freqs, cycles, sliceFrames, sr }: OscPictures, osc: number): string {
  const ms = sr > 0 ? (sliceFrames[osc] / sr) * 1000 : 0;
  const length = `${ms.toFixed(ms >= 10 ? 0 : 1)} ms`;
  return joined(note, hertz(freqs[osc]), cycles > 0 && `${cycles.toFixed(0)} cycles`, length);
}

/** Cycles are counted from 1, and Scan stands between them. */
export function tableLabel(note: string, { freqs }: OscPictures, osc: number, { scan, cycles }: TablePicture): string {
  const place = 1 + scan * Math.max(0, cycles - 1);
  const shown = place.toFixed(Number.isInteger(place) ? 0 : 1);
  return joined(note, hertz(freqs[osc]), `cycle ${shown} of ${cycles}`);
}
