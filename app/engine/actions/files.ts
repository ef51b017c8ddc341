/** The user's files. The engine alone reads and writes them, through descriptors. */
import {
  bytesToB64,
  type Calls,
  type FileKind,
  type ImportAnswer,
  type Json,
  type LetGo,
  type Misuse,
  type OpenAnswer,
  type SaveAnswer,
} from '../../../vocabulary';
import { json } from '../answers';
import { args, bool, boolArg, fd, fdArg, kitArg, padArg, patternArg, textOrEmpty } from '../arguments';
import { type Actions, bridgeError, type Call, misuse, once, shown } from '../call';

/** Where a load reads from: a stored file, a packaged preset, a recovery copy of a project. */
export type LoadSource = { readonly fd: number } | { readonly bytes: Uint8Array } | { readonly pin: string };

/**
 * The kind decides which check the target goes through: pattern, kit or, for a voice, pad. For
 * other kinds the target is dropped unchecked.
 */
function fileTarget(kind: FileKind, target: string | null | undefined): string {
  if (kind === 'pattern') return patternArg(target);
  if (kind === 'kit') return kitArg(target);
  return kind === 'voice' ? padArg(target) : '';
}

/** The two arguments that stand for a source. */
export function sourceArgs(action: string, source: LoadSource): [fd: number, b64: string] {
  // `Object()` turns null and undefined into an empty object, so a missing source ends in the
  // misuse below and not in a TypeError from `Object.hasOwn`.
  const given: { fd?: unknown; bytes?: unknown } = Object(source);
  const byFd = Object.hasOwn(given, 'fd');
  const byBytes = Object.hasOwn(given, 'bytes');
  if (byFd && !byBytes) return [fdArg(action, given.fd), ''];
  // -1 fills the descriptor's place when bytes are sent. A source with both keys fits neither
  // branch and is refused, as is one whose bytes are a plain array.
  if (byBytes && !byFd && given.bytes instanceof Uint8Array) return [-1, bytesToB64(given.bytes)];
  throw misuse(action, `source ${shown(source)} is neither {fd} nor {bytes}`);
}

/** An answer that names a misuse is no answer. */
function landed<T extends object>(action: string, answer: Json<T | Misuse>): T {
  const value: T | Misuse = json(action, answer);
  // Tests for the key and not its content, so a `misuse` of any value throws.
  if ('misuse' in value) throw bridgeError(action, value.misuse);
  return value;
}

export const fileActions = {
  fileSave: once(json<SaveAnswer>, (action, kind: FileKind, target: string | null | undefined, handle: number) => [
    kind,
    fileTarget(kind, target),
    fdArg(action, handle),
  ]),
  fileExportSize: once(json<SaveAnswer>, (_, kind: FileKind, target?: string | null) => [
    kind,
    fileTarget(kind, target),
  ]),
  // Has two routes with different arguments. Both are bound here, once per `call`, and the
  // function returned at the end picks one for each import.
  fileImport: (call, action) => {
    const fromFile = once(
      landed<ImportAnswer>,
      (
        _,
        kind: FileKind,
        pattern: string | null,
        source: LoadSource,
        withKit: boolean,
      ): Parameters<Calls['fileImport']> => [
        kind,
        kind === 'pattern' || kind === 'kit' ? patternArg(pattern) : '',
        ...sourceArgs(action, source),
        boolArg(action, 'withKit', withKit),
      ],
    )(call, action);
    // Binds the same `call` again under the name `recoveryPinImport`, retyped to take a single
    // string. Misuse found in the arguments is still reported under the outer action's name.
    const fromPin = once(landed<ImportAnswer>, (_, kind: FileKind, source: { pin: unknown }): [string] => {
      // The pin must be the source's only key: `{ pin, fd }` is refused, and so is a pin for a
      // kit.
      if (kind === 'project' && typeof source.pin === 'string' && Object.keys(source).length === 1) return [source.pin];
      throw misuse(action, `source ${JSON.stringify(source)} is no recovery pin of a project`);
    })(call as unknown as Call<[name: string], Json<ImportAnswer>>, 'recoveryPinImport');
    // The mere presence of `pin` chooses the route, whatever else the source holds. `pattern` and
    // `withKit` are not passed on there.
    return (kind: FileKind, pattern: string | null, source: LoadSource, withKit: boolean) =>
      Object.hasOwn(Object(source), 'pin')
        ? fromPin(kind, source as { pin: unknown })
        : fromFile(kind, pattern, source, withKit);
  },
  fileOpen: once(landed<OpenAnswer>, args(fd, textOrEmpty)),
  fileOpenHeld: once(landed<OpenAnswer | LetGo>, args(bool('land'))),
} satisfies Actions;
