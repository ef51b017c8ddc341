/** The user's files. The engine alone reads and writes them, through descriptors. */
import { bytesToB64, type KitId, type PatternId, type TrackId } from '../../../vocabulary';
import { json } from '../answers';
import { args, bool, boolArg, fd, fdArg, kitArg, padArg, patternArg, textOrEmpty } from '../arguments';
import { type Actions, bridgeError, misuse, once, shown } from '../call';

export type FileKind = 'project' | 'kit' | 'pattern' | 'voice';

/** Where a load reads from: a stored file, a packaged preset, a recovery copy of a project. */
export type LoadSource = { readonly fd: number } | { readonly bytes: Uint8Array } | { readonly pin: string };

export interface LostSample {
  readonly hash: string;
  readonly name: string;
  readonly error: string;
  readonly message: string;
}

export interface SaveAnswer {
  readonly ok: boolean;
  readonly bytes?: number;
  readonly lost?: readonly LostSample[];
  readonly error?: 'nothing' | 'failed';
  readonly message?: string;
}

export interface ImportAnswer {
  readonly ok: boolean;
  /** The kit that a kit or pattern import bound. */
  readonly kitId?: KitId | null;
  /** What the file carried that this build cannot keep. */
  readonly dropped?: readonly string[];
  readonly lost?: readonly LostSample[];
  /** The pattern it was to land in went meanwhile: nothing is wrong with the file. */
  readonly gone?: true;
  readonly error?: string;
  readonly message?: string;
}

export interface OpenAnswer extends Omit<ImportAnswer, 'dropped'> {
  readonly kind?: FileKind;
  /** A project kept back over unsaved changes, until `fileOpenHeld`. */
  readonly held?: true;
  readonly pattern?: PatternId;
  readonly track?: TrackId | null;
  /** True when a held project was let go. */
  readonly dropped?: readonly string[] | true;
}

function fileTarget(kind: FileKind, target: string | null | undefined): string {
  if (kind === 'pattern') return patternArg(target);
  if (kind === 'kit') return kitArg(target);
  return kind === 'voice' ? padArg(target) : '';
}

/** The two arguments that stand for a source. */
export function sourceArgs(action: string, source: LoadSource): [fd: number, b64: string] {
  const given: { fd?: unknown; bytes?: unknown } = Object(source);
  const byFd = Object.hasOwn(given, 'fd');
  const byBytes = Object.hasOwn(given, 'bytes');
  if (byFd && !byBytes) return [fdArg(action, given.fd), ''];
  if (byBytes && !byFd && given.bytes instanceof Uint8Array) return [-1, bytesToB64(given.bytes)];
  throw misuse(action, `source ${shown(source)} is neither {fd} nor {bytes}`);
}

/** An answer that names a misuse is no answer. */
function landed<T>(action: string, answer: unknown): T {
  const value = json<T>(action, answer);
  if (Object.hasOwn(Object(value), 'misuse')) throw bridgeError(action, (value as { misuse: unknown }).misuse);
  return value;
}

export const fileActions = {
  fileSave: once(json<SaveAnswer>, (action, kind: FileKind, target: string | null | undefined, handle: number) => [
    String(kind),
    fileTarget(kind, target),
    fdArg(action, handle),
  ]),
  fileExportSize: once(json<SaveAnswer>, (_, kind: FileKind, target?: string | null) => [
    String(kind),
    fileTarget(kind, target),
  ]),
  fileImport: (call, action) => {
    const fromFile = once(
      landed<ImportAnswer>,
      (_, kind: FileKind, pattern: string | null, source: LoadSource, withKit: boolean) => [
        String(kind),
        kind === 'pattern' || kind === 'kit' ? patternArg(pattern) : '',
        ...sourceArgs(action, source),
        boolArg(action, 'withKit', withKit),
      ],
    )(call, action);
    const fromPin = once(landed<ImportAnswer>, (_, kind: FileKind, source: { pin: unknown }) => {
      if (kind === 'project' && typeof source.pin === 'string' && Object.keys(source).length === 1) return [source.pin];
      throw misuse(action, `source ${JSON.stringify(source)} is no recovery pin of a project`);
    })(call, 'recoveryPinImport');
    return (kind: FileKind, pattern: string | null, source: LoadSource, withKit: boolean) =>
      Object.hasOwn(Object(source), 'pin')
        ? fromPin(kind, source as { pin: unknown })
        : fromFile(kind, pattern, source, withKit);
  },
  fileOpen: once(landed<OpenAnswer>, args(fd, textOrEmpty)),
  fileOpenHeld: once(landed<OpenAnswer>, args(bool('land'))),
} satisfies Actions;
