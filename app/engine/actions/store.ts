/** The project as a whole: loading, edits, history, the views of it, and what no single view can tell. */
import type { Content, TransposeRange, VoiceLevel } from '../../../vocabulary';
import { asSent, json } from '../answers';
import { args, asText, intArg, pad, padArg, pattern, patternOrNoneArg, truth } from '../arguments';
import { type Actions, ask, askOrZero, fire, misuse, none, once, shown } from '../call';

/**
 * The actions built on asSent pass the engine's answer on without checking its shape. A failed
 * applyEdit still calls back, with 0 for "refused", and is then raised; a failed generation is
 * raised and its callback is never called.
 */
export const storeActions = {
  loadProject: ask(asSent<string>, args(asText, truth)),
  applyEdit: askOrZero(asSent<number>, args(asText)),
  checkpoint: fire(none),
  undo: ask(asSent<number>, none),
  redo: ask(asSent<number>, none),
  generation: ask(asSent<number>, none),
  snapshot: ask(asSent<string | null>, args(asText)),
  changedViews: ask(asSent<string | null>, (action, sinceGen: number, views: readonly string[]) => {
    // Checked by hand because the list is flattened into one text: generation 7 with views a and b
    // is sent as '7' and 'a,b'.
    if (!Array.isArray(views)) throw misuse(action, `views ${shown(views)} is not a list`);
    // As text: a generation may pass 32 bits.
    return [String(intArg(action, 'sinceGen', sinceGen)), views.join(',')];
  }),
  saveProject: ask(asSent<string>, none),
  content: once(json<Content>, (_, scope?: { pattern?: string | null; track?: string | null } | null) => [
    patternOrNoneArg(scope?.pattern),
    padArg(scope?.track ?? ''),
  ]),
  transposeRange: once(json<TransposeRange | null>, args(pattern, pad)),
  measureVoiceLevel: once(json<VoiceLevel>, args(pad)),
} satisfies Actions;
