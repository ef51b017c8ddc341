/** Samples and wavetables. Their audio stays in the engine; oscillators count from 0 here. */
import type {
  SamplePick,
  SamplePreviewStart,
  SamplePreviewState,
  SampleStatus,
  SampleStoreStats,
} from '../../../vocabulary';
import { answerInt, floats, json } from '../answers';
import { args, fdArg, int, intArg, num, pad, padArg, textArg } from '../arguments';
import { type Actions, fire, listen, malformed, none, once } from '../call';

/**
 * A view into the answer's frame, with the overall peak beside it.
 */
export interface SamplePeaks {
  readonly peak: number;
  /** Per column its lowest, then its highest value. */
  readonly columns: Float32Array;
}

export interface Onset {
  /**
   * A whole number from 0 up; isOnset refuses anything else.
   */
  readonly frame: number;
  readonly strength: number;
}

/**
 * The frame is a count, the peak, then two values per column. The floats 1, 0.5, -0.5, 0.25 give
 * peak 0.5 and one column from -0.5 to 0.25. A count of 3 needs 8 floats, so 6 are malformed. An
 * empty frame means there are no peaks and gives null.
 */
function peaks(action: string, answer: unknown): SamplePeaks | null {
  const frame = floats(action, answer);
  if (!frame.length) return null;
  const count = frame[0];
  if (!Number.isInteger(count) || frame.length !== 2 + 2 * count) throw malformed(action, [count, frame.length]);
  return { peak: frame[1], columns: frame.subarray(2) };
}

/**
 * The engine says "none" with -1, which becomes null so that it can't be used as a position. Frame
 * 0 stays a valid answer; -2 and below are malformed.
 */
function frameOrNone(action: string, answer: unknown): number | null {
  const frame = answerInt(answer);
  if (!Number.isInteger(frame) || frame < -1) throw malformed(action, answer);
  return frame === -1 ? null : frame;
}

/**
 * Strictly 1 or 0. Another code is thrown and not read as true, so a 2 rejects.
 */
function queued(action: string, answer: unknown): boolean {
  const code = answerInt(answer);
  if (code !== 0 && code !== 1) throw malformed(action, answer);
  return code === 1;
}

/**
 * Exactly a pair: a whole frame from 0 up and a finite strength. [12, 0.5] passes, [12.5, 0.3]
 * does not.
 */
function isOnset(entry: unknown): entry is [number, number] {
  return (
    Array.isArray(entry) &&
    entry.length === 2 &&
    Number.isInteger(entry[0]) &&
    entry[0] >= 0 &&
    Number.isFinite(entry[1])
  );
}

/**
 * Three outcomes must stay apart: null while the search is not ready, a list (possibly empty) once
 * it is, and a throw for everything else. One bad entry refuses the whole list.
 */
function onsets(action: string, answer: unknown): Onset[] | null {
  let found: { ready?: unknown; onsets?: unknown } | null = null;
  try {
    found = JSON.parse(String(answer));
  } catch {
    // No answer: malformed, below.
  }
  if (found?.ready === false) return null;
  if (found?.ready === true && Array.isArray(found.onsets) && found.onsets.every(isOnset)) {
    return found.onsets.map(([frame, strength]) => ({ frame, strength }));
  }
  // Cut to 80 characters, so that a long list does not fill the error.
  throw malformed(action, String(answer ?? '').slice(0, 80));
}

export const sampleActions = {
  importSample: once(json<SamplePick>, (action, handle: number, origin: string, track: string, osc: number) => {
    // The origin is checked first: if textArg throws, fdArg has not yet touched the handle. Keep
    // this order.
    const name = textArg(action, 'origin', origin);
    return [fdArg(action, handle), name, padArg(track), intArg(action, 'osc', osc)];
  }),
  samplesStatus: once(json<SampleStatus[]>, none),
  sampleStoreStats: once(json<SampleStoreStats>, none),
  samplePeaks: once(peaks, args(pad, int('osc'), num('a'), num('b'), int('columns'))),
  sampleZeroCrossing: once(frameOrNone, args(pad, int('osc'), num('frame'), num('maxDist'))),
  sampleOnsets: once(onsets, args(pad, int('osc'))),
  sampleAuditionStart: once(queued, args(pad, int('osc'))),
  sampleAuditionStartAt: once(queued, args(pad, int('osc'), num('frame'))),
  sampleAuditionStop: fire(none),
  samplePreviewStart: once(
    json<SamplePreviewStart>,
    (action, handle: number, origin: string, table?: { readonly track: string; readonly osc: number } | null) => {
      // As in importSample, the text is checked before the handle goes through fdArg. Without a
      // table the last two places are '' and -1, so an empty track is sent as '?' to remain
      // distinct from that case.
      const name = textArg(action, 'origin', origin);
      const source = fdArg(action, handle);
      // A table that names no track is for the engine to refuse.
      return table
        ? [source, name, padArg(table.track || '?'), intArg(action, 'osc', table.osc)]
        : [source, name, '', -1];
    },
  ),
  samplePreviewStop: fire(none),
  samplePreviewState: once(json<SamplePreviewState>, none),
  setSamplePreviewListener: listen(json<SamplePreviewState>),
} satisfies Actions;
