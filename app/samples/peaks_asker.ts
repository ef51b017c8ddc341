// What a drawn sound asks the engine about its wave: the newest question a frame, and none twice. Answers come in any
// order, and none is drawn over a newer one.

import type { TrackId } from '../../vocabulary';
import type { SamplePeaks } from '../engine/actions/samples';
import type { WaveAnswer } from './wave';

export interface WaveQuestion {
  readonly track: TrackId;
  /** From 0. */
  readonly osc: number;
  readonly hash: string;
  readonly sample: string;
  readonly a: number;
  readonly b: number;
  readonly columns: number;
}

interface Engine {
  samplePeaks(track: TrackId, osc: number, a: number, b: number, columns: number): Promise<SamplePeaks | null>;
}

export interface PeaksAsker {
  /** The answer to draw. */
  last: WaveAnswer | null;
  want(question: WaveQuestion): void;
}

const FRAME_MS = 16;

export function sampleNextFrame(run: () => void): void {
  if (typeof requestAnimationFrame === 'function') requestAnimationFrame(() => run());
  else setTimeout(run, FRAME_MS);
}

/** However often it is asked for, it runs once, at the next frame. */
export function oncePerFrame(run: () => void): () => void {
  let booked = false;
  return () => {
    if (booked) return;
    booked = true;
    sampleNextFrame(() => {
      booked = false;
      run();
    });
  };
}

const keyOf = ({ sample, a, b, columns }: WaveQuestion) => [sample, a, b, columns].join(':');

/** `landed`: there is something else to draw. `unready`: the engine still builds what the question is about. */
export function samplePeaksAsker(
  engine: Engine,
  svg: { readonly isConnected: boolean },
  landed: () => void,
  unready: (question: WaveQuestion) => void,
): PeaksAsker {
  let asked = 0;
  let drawn = 0;
  let waiting: WaveQuestion | null = null;
  let sent = '';

  const answered = (number: number, question: WaveQuestion, peaks: SamplePeaks | null) => {
    if (number === asked) sent = '';
    if (number <= drawn) return;
    drawn = number;
    const before = asker.last;
    const { sample, a, b } = question;
    asker.last = peaks && { key: keyOf(question), sample, a, b, ...peaks };
    if (!peaks) unready(question);
    if (before || peaks) landed();
  };
  const ask = async () => {
    const question = waiting;
    waiting = null;
    if (!question || !svg.isConnected) return;
    const number = ++asked;
    sent = keyOf(question);
    const { track, osc, a, b, columns } = question;
    let peaks: SamplePeaks | null;
    try {
      peaks = await engine.samplePeaks(track, osc, a, b, columns);
    } catch {
      // Refused: what was drawn stays.
      if (number === asked) sent = '';
      return;
    }
    answered(number, question, peaks);
  };
  const askSoon = oncePerFrame(() => void ask());
  const asker: PeaksAsker = {
    last: null,
    want(question) {
      const key = keyOf(question);
      if ([asker.last?.key, sent, waiting && keyOf(waiting)].includes(key)) return;
      waiting = question;
      askSoon();
    },
  };
  return asker;
}
