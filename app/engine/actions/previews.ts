/** Sounds heard before they are kept: a session that loads voices or rolls dice for real, and can take it all back. */
import type { RandomAnswer, RandomRequest, VoicePreview } from '../../../vocabulary';
import { done, json } from '../answers';
import { args, boolArg, int, intArg, kitArg, optional, pad, padArg, patternArg } from '../arguments';
import { type Actions, fire, once } from '../call';
import { type LoadSource, sourceArgs } from './files';

/**
 * In the three loading actions the target comes first and sourceArgs supplies the tail of the
 * list, so what it returns never shifts the target's place. A missing name for a new track is sent
 * as empty text.
 */
export const previewActions = {
  previewVoice: once(json<VoicePreview>, (action, track: string, source: LoadSource) => [
    padArg(track),
    ...sourceArgs(action, source),
  ]),
  previewVoiceIntoNewTrack: once(
    json<VoicePreview>,
    (action, kitId: string, name: string | null | undefined, source: LoadSource) => [
      kitArg(kitId),
      String(name ?? ''),
      ...sourceArgs(action, source),
    ],
  ),
  previewProgramIntoStep: once(
    json<VoicePreview>,
    (action, slot: string, track: string, step: number, source: LoadSource) => [
      patternArg(slot),
      padArg(track),
      intArg(action, 'step', step),
      ...sourceArgs(action, source),
    ],
  ),
  auditionVoice: fire(args(pad, optional(int('step'), -1))),
  // Whether the session is kept must be said outright: commit goes through boolArg and has no
  // default.
  endPreview: (call, action) => (commit: boolean) => {
    // Checked before once is entered, so an error from boolArg is thrown straight at the caller
    // and not through the promise.
    const sent: [boolean] = [boolArg(action, 'commit', commit)];
    return once(done, () => sent)(call, action)();
  },
  randomize: once(json<RandomAnswer>, (_, request: RandomRequest) => [JSON.stringify(request)]),
} satisfies Actions;
