/** The project as a whole: loading, edits, history, the views of it, and what no single view can tell. */
import type { PatternId, TrackId } from '../../../vocabulary';
import { asSent, json } from '../answers';
import { args, asText, intArg, pad, padArg, pattern, patternOrNoneArg, truth } from '../arguments';
import { type Actions, ask, askOrZero, fire, misuse, none, once, shown } from '../call';

/** What `loadProject` answers, as JSON text. */
export interface ProjectLoad {
  readonly ok: boolean;
  /** What the document carried that this build cannot keep. */
  readonly dropped?: readonly string[];
  readonly error?: 'tooNew' | 'corrupt';
  /** The sentence to show. */
  readonly message?: string;
  readonly detail?: string;
}

export interface ContentPlace {
  readonly pattern: PatternId;
  readonly track: TrackId;
}

export interface Content {
  readonly steps: readonly ContentPlace[];
  readonly lanes: readonly ContentPlace[];
}

/** How many semitones the notes can move before one leaves the range. */
export interface TransposeRange {
  readonly down: number;
  readonly up: number;
}

export interface VoiceLevel {
  readonly ok: boolean;
  readonly rmsDb?: number;
  readonly peakDb?: number;
  /** The Level that puts the voice on the reference. */
  readonly suggestedGain?: number;
  readonly message?: string;
}

export const storeActions = {
  loadProject: ask(asSent<string>, args(asText, truth)),
  applyEdit: askOrZero(asSent<number>, args(asText)),
  checkpoint: fire(none),
  undo: ask(asSent<number>, none),
  redo: ask(asSent<number>, none),
  generation: ask(asSent<number>, none),
  snapshot: ask(asSent<string | null>, args(asText)),
  changedViews: ask(asSent<string | null>, (action, sinceGen: number, views: readonly string[]) => {
    if (!Array.isArray(views)) throw misuse(action, `views ${shown(views)} is not a list`);
    // As text: a generation may pass 32 bits.
    return [String(intArg(action, 'sinceGen', sinceGen)), views.join(',')];
  }),
  saveProject: ask(asSent<string>, none),
  content: once(json<Content>, (_, scope: { pattern?: string | null; track?: string | null } = {}) => [
    patternOrNoneArg(scope.pattern),
    padArg(scope.track ?? ''),
  ]),
  transposeRange: once(json<TransposeRange | null>, args(pattern, pad)),
  measureVoiceLevel: once(json<VoiceLevel>, args(pad)),
} satisfies Actions;
