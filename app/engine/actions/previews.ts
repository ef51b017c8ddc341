/** Sounds heard before they are kept: a session that loads voices or rolls dice for real, and can take it all back. */
import type { TrackId } from '../../../vocabulary';
import { done, json } from '../answers';
import { args, boolArg, int, intArg, kitArg, optional, pad, padArg, patternArg } from '../arguments';
import { type Actions, fire, once } from '../call';
import { type LoadSource, type LostSample, sourceArgs } from './files';

export interface VoicePreview {
  readonly ok: boolean;
  readonly dropped?: readonly string[];
  readonly lost?: readonly LostSample[];
  /** The provisional track, where one was made. */
  readonly pad?: TrackId;
  readonly error?: string;
  readonly message?: string;
}

export type RandomKind = 'steps' | 'vary' | 'new';
export type RandomSettings = Readonly<Record<string, unknown>>;

export type RandomRequest =
  | {
      readonly op: 'roll';
      readonly pattern?: string;
      readonly track: string;
      readonly kind: RandomKind;
      readonly settings: RandomSettings;
      readonly seed: number;
      readonly table?: { readonly hash: string; readonly frame: number; readonly name: string };
    }
  | { readonly op: 'step'; readonly delta: -1 | 1 }
  | { readonly op: 'defaults'; readonly kind: RandomKind; readonly track: string }
  | { readonly op: 'wantsTable'; readonly track: string; readonly settings: RandomSettings; readonly seed: number };

export interface RandomAnswer {
  readonly ok: boolean;
  /** The roll that sounds, of `count`. */
  readonly at?: number;
  readonly count?: number;
  readonly kind?: RandomKind;
  readonly settings?: RandomSettings;
  readonly machine?: string;
  readonly characters?: readonly unknown[];
  readonly wants?: boolean;
  readonly message?: string;
}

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
  endPreview: (call, action) => (commit: boolean) => {
    const sent = [boolArg(action, 'commit', commit)];
    return once(done, () => sent)(call, action)();
  },
  randomize: once(json<RandomAnswer>, (_, request: RandomRequest) => [JSON.stringify(request)]),
} satisfies Actions;
