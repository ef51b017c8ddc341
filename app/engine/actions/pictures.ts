/** What the engine itself plays, reduced to a picture: frames of floats, cut into views without copying. */
import { floats } from '../answers';
import { args, int, num, pad } from '../arguments';
import { type Actions, malformed, once } from '../call';

/**
 * Its two arrays are views into the one frame that came from the engine, so writing to them
 * changes that frame, and holding one keeps the whole frame in memory.
 */
export interface VoicePicture {
  readonly windowFrames: number;
  /** Where in the window the note was let go. */
  readonly gateFrames: number;
  readonly sr: number;
  readonly peak: number;
  /** Per column its lowest, then its highest value. */
  readonly columns: Float32Array;
  /**
   * The spectrum holds slices * bins values; slice s starts at s * bins.
   */
  readonly slices: number;
  readonly bins: number;
  /** The waterfall, slice by slice, 0..1. */
  readonly spectrum: Float32Array;
}

/** A sample's own wave. */
export interface WavePicture {
  readonly columns: Float32Array;
  readonly windowFrames: number;
}

/** A wavetable: its lines, and where the note read them (0 the first cycle, 1 the last). */
export interface TablePicture {
  /**
   * The data holds lines * points values. Points is one number for the whole frame, so tables of
   * the same frame differ only in their count of lines.
   */
  readonly lines: number;
  readonly points: number;
  readonly cycles: number;
  readonly scan: number;
  readonly scanLo: number;
  readonly scanHi: number;
  readonly liveScale: number;
  readonly data: Float32Array;
}

/**
 * Lists here run in parallel by oscillator: index o means the same one in waves, tables, peaks,
 * sliceFrames and freqs.
 */
export interface OscPictures {
  readonly gateFrames: number;
  /** By oscillator; null for one of another kind. */
  readonly waves: readonly (WavePicture | null)[];
  readonly tables: readonly (TablePicture | null)[];
  readonly slices: number;
  readonly points: number;
  readonly cycles: number;
  readonly sr: number;
  readonly windowFrames: number;
  readonly peaks: readonly number[];
  readonly sliceFrames: readonly number[];
  readonly freqs: readonly number[];
  readonly sliceNorms: Float32Array;
  readonly data: Float32Array;
}

/** Takes a frame apart from front to back. */
class FrameReader {
  /**
   * Index of the next unread float. Each read moves it, so the order of the reads is the wire
   * layout.
   */
  private at = 0;
  constructor(private readonly frame: Float32Array) {}
  /**
   * Past the end this gives undefined, which is no integer, so the checks on counts also catch a
   * frame that is too short to hold them.
   */
  one(): number {
    return this.frame[this.at++];
  }
  view(count: number): Float32Array {
    // The start is evaluated before the addition moves the position, so one expression both cuts
    // the view and steps over it. The view shares memory with the frame.
    return this.frame.subarray(this.at, (this.at += count));
  }
  list(count: number): number[] {
    // Copies into a plain array, unlike view; meant for the short lists.
    return [...this.view(count)];
  }
}

/**
 * The layout is seven header floats, 2 * count column values, then slices * bins spectrum values.
 * With count 1, slices 2 and bins 3 the columns are floats 7 and 8 and the spectrum floats 9 to
 * 14.
 */
function voicePicture(action: string, answer: unknown): VoicePicture {
  const frame = new FrameReader(floats(action, answer));
  const [windowFrames, gateFrames, sr, peak, count, slices, bins] = frame.list(7);
  // Counts travel as floats, so they are checked before they size a view; a header with 2.5 slices
  // is refused.
  if (![count, slices, bins].every(Number.isInteger)) throw malformed(action, [count, slices, bins]);
  // Must be read before the spectrum in the return below, which starts where this view ends.
  const columns = frame.view(2 * count);
  return { windowFrames, gateFrames, sr, peak, columns, slices, bins, spectrum: frame.view(slices * bins) };
}

function oscPictures(action: string, answer: unknown): OscPictures {
  const frame = new FrameReader(floats(action, answer));
  const [slices, points, cycles, sr, windowFrames, n] = frame.list(6);
  // At least one oscillator is required; a frame with n = 0 is malformed.
  if (![slices, points, n].every(Number.isInteger) || n < 1) throw malformed(action, [slices, points, n]);
  const peaks = frame.list(n);
  const sliceFrames = frame.list(n);
  const freqs = frame.list(n);
  const sliceNorms = frame.view(n * slices);
  const data = frame.view(n * slices * points);

  // From here the frame describes each oscillator's own source: all the per-oscillator lists
  // first, then the variable-length data they measure.
  const kinds = frame.list(n);
  const waveColumns = frame.one();
  const waveWindows = frame.list(n);
  const gateFrames = frame.one();
  const linePoints = frame.one();
  const lines = frame.list(n);
  const tableCycles = frame.list(n);
  const scan = frame.list(n);
  const scanLo = frame.list(n);
  const scanHi = frame.list(n);
  const liveScale = frame.list(n);
  if (![waveColumns, linePoints, ...kinds, ...lines].every(Number.isInteger)) {
    throw malformed(action, [waveColumns, linePoints, kinds, lines]);
  }
  // The wave columns of all oscillators lie ahead of the first table, so this map must finish
  // before the next one starts. Both rely on map going through the oscillators in order.
  const waves = kinds.map((kind, o) =>
    kind === 1 ? { columns: frame.view(2 * waveColumns), windowFrames: waveWindows[o] } : null,
  );
  const tables = kinds.map((kind, o) => {
    // Returns without reading, because an oscillator of another kind has no data in the frame even
    // if its entry in lines is not 0.
    if (kind !== 2) return null;
    return {
      lines: lines[o],
      points: linePoints,
      cycles: tableCycles[o],
      scan: scan[o],
      scanLo: scanLo[o],
      scanHi: scanHi[o],
      liveScale: liveScale[o],
      data: frame.view(lines[o] * linePoints),
    };
  });
  return {
    ...{ gateFrames, waves, tables, slices, points, cycles, sr, windowFrames },
    ...{ peaks, sliceFrames, freqs, sliceNorms, data },
  };
}

/**
 * Expects a count and then that many pairs: two points make a frame of 5 floats. A curve needs at
 * least two points, so a count of 1 with 3 floats is malformed although the length agrees. An
 * empty answer fails on the missing count.
 */
function shape(action: string, answer: unknown): Float32Array {
  const frame = floats(action, answer);
  const count = frame[0];
  if (!Number.isInteger(count) || count < 2 || frame.length !== 1 + 2 * count) {
    throw malformed(action, [count, frame.length]);
  }
  return frame.subarray(1);
}

export const pictureActions = {
  previewRender: once(voicePicture, args(num('sampleRate'), pad, int('note'), num('velocity'))),
  previewOscs: once(oscPictures, args(num('sampleRate'), pad, int('note'), num('velocity'))),
  /** Pairs of x and value, both 0..1. */
  adsrShape: once(shape, args(num('attack'), num('decay'), num('sustain'), num('release'), num('curve'))),
} satisfies Actions;
