/** Exports: a second engine that renders a copy of the project into a file. Its status codes are answers. */
import type { Json, Stem } from '../../../vocabulary';
import { done, intAnswer, json } from '../answers';
import { args, bool, int, num, optional, pad, pattern } from '../arguments';
import { type Actions, malformed, none, once } from '../call';

/**
 * Takes the plan as JSON text and insists on a list: '{}' parses but is thrown as malformed, while
 * '[]' passes as an empty plan. The entries themselves are not checked.
 */
function stems(action: string, answer: Json<readonly Stem[]>): readonly Stem[] {
  const plan = json(action, answer);
  if (!Array.isArray(plan)) throw malformed(action, answer);
  return plan;
}

/**
 * An action read by intAnswer hands the engine's number to the caller as it is, negative codes
 * included; it rejects only when the answer is no whole number. Callers must therefore look at the
 * value, since a resolved promise alone does not tell that a render or a close went well. Actions
 * read by done drop whatever came.
 */
export const offlineActions = {
  offlineInit: once(done, args(num('sampleRate'))),
  offlineDestroy: once(done, none),
  offlineLoadProjectFromStore: once(done, none),
  offlineStartSong: once(done, none),
  offlineStartPattern: once(done, args(pattern, optional(pad, ''))),
  offlineStartSongStem: once(done, args(optional(pad, ''), optional(int('lane'), -1))),
  stemPlan: once(stems, args(int('grouping'))),
  stemsRelease: once(done, none),
  offlineSetMasterBypass: once(done, args(bool('on'))),
  offlineMeasureTailFrames: once(intAnswer, args(int('bodyFrames'), int('maxTailFrames'))),
  offlineMeasureProgress: once(intAnswer, none),
  offlineSongLengthFrames: once(intAnswer, none),
  offlineSetFadeOut: once(done, args(int('totalFrames'), int('fadeFrames'))),
  offlineInitFd: once(intAnswer, args(int('fd'), int('totalFrames'), num('sampleRate'), int('bitDepth'))),
  offlineRenderSpanToFd: once(intAnswer, args(int('numFrames'))),
  offlineRenderedFrames: once(intAnswer, none),
  offlineClippedSamples: once(intAnswer, none),
  offlineCloseFd: once(intAnswer, none),
  exportMidiToFd: once(intAnswer, args(int('fd'))),
  offlineCancelRender: once(done, none),
} satisfies Actions;
