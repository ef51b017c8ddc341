/** The folders the user gave the app. An expected failure is an answer with `ok` false and a sentence to show. */
import { b64ToBytes, bytesToB64, type FileCalls, type FileStoreAnswer } from '../../vocabulary';
import { nativeText } from './call';
import { type Exec, platform } from './platform';

const SERVICE = 'FileStorePlugin';
type Files = FileCalls<Blob>;

/**
 * Quotes a string, so that in a message the text "5" can be told from the number 5.
 */
const shown = (value: unknown): string => (typeof value === 'string' ? JSON.stringify(value) : String(value));

/** For a failure of the native side; `nativeAnswer` keeps what it sent. */
export function serviceError(service: string, action: string, native: unknown): Error {
  return Object.assign(new Error(`${service}.${action}: ${nativeText(native)}`), { nativeAnswer: native });
}

export function fileStorePlugin(exec: Exec) {
  // `Name` ties the arguments and the answer to one row of `Files`. Without a `read` the answer is
  // passed on as it came: the cast checks nothing at run time.
  function send<Name extends keyof Files, T = ReturnType<Files[Name]>>(
    action: Name,
    args: Parameters<Files[Name]>,
    read: (answer: ReturnType<Files[Name]>) => T = (answer) => answer as T,
  ): Promise<T> {
    // Runs before the promise exists, so a bad argument throws straight at the caller instead of
    // rejecting, and nothing is sent. `treeList('r', undefined)` throws "FileStorePlugin.treeList:
    // argument 1 undefined is not a string".
    args.forEach((arg, i) => {
      if (typeof arg === 'string' || arg instanceof Blob) return;
      throw new Error(`${SERVICE}.${action}: argument ${i} ${shown(arg)} is not a string`);
    });
    return new Promise((resolve, reject) => {
      const answered = (answer: unknown) => {
        // `read` may throw, and once the executor has returned such a throw would no longer settle
        // the promise; the catch makes it a rejection.
        try {
          resolve(read(answer as ReturnType<Files[Name]>));
        } catch (fault) {
          reject(fault);
        }
      };
      // Only a failed call rejects here. An answer with `ok` false resolves like any other, so
      // callers have to look at `ok` as well as catch.
      exec(answered, (native) => reject(serviceError(SERVICE, action, native)), SERVICE, action, args);
    });
  }

  const withBytes = (
    answer: ReturnType<Files['treeReadBytes']>,
  ): FileStoreAnswer<{ bytes: Uint8Array<ArrayBuffer> }> => {
    // A refusal carries no content to decode and goes to the caller untouched.
    if (!answer.ok) return answer;
    // Tests the type and not the truth of the value, so an empty string still counts as content.
    // The throw reaches the caller as a rejection, because `send` calls this as its `read`.
    if (typeof answer.b64 !== 'string') throw new Error(`${SERVICE}.treeReadBytes: the answer holds no content`);
    return { ok: true, bytes: b64ToBytes(answer.b64) };
  };

  return {
    treePickRoot: () => send('treePickRoot', []),
    treeRoots: () => send('treeRoots', []),
    treeRemoveRoot: (rootUri: string) => send('treeRemoveRoot', [rootUri]),
    treeList: (rootUri: string, sub: string) => send('treeList', [rootUri, sub]),
    treeMkdir: (rootUri: string, path: string) => send('treeMkdir', [rootUri, path]),
    treeReadBytes: (rootUri: string, sub: string, name: string) =>
      send('treeReadBytes', [rootUri, sub, name], withBytes),
    treeWriteBytes: (rootUri: string, sub: string, name: string, bytes: Uint8Array | ArrayBuffer, mimeType: string) => {
      // Has to stand before the conversion: `send` sees only the converted value and could not
      // tell what the caller gave.
      if (!(bytes instanceof Uint8Array || bytes instanceof ArrayBuffer)) {
        throw new Error(`${SERVICE}.treeWriteBytes: bytes ${shown(bytes)} is neither a byte array nor a buffer`);
      }
      return send('treeWriteBytes', [rootUri, sub, name, bytesToB64(bytes), mimeType]);
    },
    /** A hold on a file of any length: its bytes stay where they are until somebody reads them. */
    treeReadBlob: (rootUri: string, sub: string, name: string) => send('treeReadBlob', [rootUri, sub, name]),
    /** Whether two stretches of files hold the same bytes. */
    treeCompare: (one: Blob, other: Blob) => send('treeCompare', [one, other]),
    /** The file the app was opened with, once. */
    consumePendingOpen: () => send('consumePendingOpen', []),
    treeExists: (rootUri: string, sub: string, name: string) => send('treeExists', [rootUri, sub, name]),
    treeDelete: (rootUri: string, sub: string, name: string) => send('treeDelete', [rootUri, sub, name]),
    /** A streamed save. */
    treeCreateFd: (rootUri: string, sub: string, name: string, mimeType: string) =>
      send('treeCreateFd', [rootUri, sub, name, mimeType]),
    /** Adds to a staged file that the page itself writes. */
    treeFillFd: (rootUri: string, sub: string, name: string, staged: string, content: Blob) => {
      // `send` lets strings through as well as blobs, so text given as content would pass its
      // check.
      if (!(content instanceof Blob)) {
        throw new Error(`${SERVICE}.treeFillFd: content ${shown(content)} is no blob`);
      }
      return send('treeFillFd', [rootUri, sub, name, staged, content]);
    },
    // Nothing here remembers a staged file: the caller hands over `staged` each time, to fill,
    // commit or discard it.
    treeCommitFd: (rootUri: string, sub: string, name: string, staged: string) =>
      send('treeCommitFd', [rootUri, sub, name, staged]),
    treeDiscardFd: (rootUri: string, sub: string, name: string, staged: string) =>
      send('treeDiscardFd', [rootUri, sub, name, staged]),
    treeOpenReadFd: (rootUri: string, sub: string, name: string) => send('treeOpenReadFd', [rootUri, sub, name]),
    presetOpenReadFd: (path: string) => send('presetOpenReadFd', [path]),
  };
}

export type FileStorePlugin = ReturnType<typeof fileStorePlugin>;

// Runs once, on import. Where `platform()` gives nothing, no facade is defined; unlike
// `defineIfOffered`, this does not ask whether the host lists the service.
platform()?.define(`pelmatra-file-store-plugin.${SERVICE}`, SERVICE, fileStorePlugin);
