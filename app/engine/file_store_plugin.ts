/** The folders the user gave the app. An expected failure is an answer with `ok` false and a sentence to show. */
import { b64ToBytes, bytesToB64 } from '../../vocabulary';
import { nativeText } from './call';
import { type Exec, platform } from './platform';

const SERVICE = 'FileStorePlugin';

export interface FileStoreFailure {
  readonly ok: false;
  readonly code: 'NO_ROOT' | 'NOT_FOUND' | 'CANCELLED' | 'IO';
  readonly message: string;
}
export type FileStoreAnswer<T = unknown> = ({ readonly ok: true } & Readonly<T>) | FileStoreFailure;

export interface StoreRoot {
  readonly uri: string;
  readonly label: string;
}

export interface StoreEntry {
  readonly name: string;
  readonly isDir: boolean;
  readonly size: number;
  readonly modified: number;
}

const shown = (value: unknown): string => (typeof value === 'string' ? JSON.stringify(value) : String(value));

/** For a failure of the native side; `nativeAnswer` keeps what it sent. */
export function serviceError(service: string, action: string, native: unknown): Error {
  return Object.assign(new Error(`${service}.${action}: ${nativeText(native)}`), { nativeAnswer: native });
}

export function fileStorePlugin(exec: Exec) {
  function send<T>(
    action: string,
    args: string[],
    read: (answer: unknown) => unknown = (answer) => answer,
    content: readonly Blob[] = [],
  ): Promise<FileStoreAnswer<T>> {
    args.forEach((arg, i) => {
      if (typeof arg === 'string') return;
      throw new Error(`${SERVICE}.${action}: argument ${i} ${shown(arg)} is not a string`);
    });
    return new Promise((resolve, reject) => {
      const answered = (answer: unknown) => {
        try {
          resolve(read(answer) as FileStoreAnswer<T>);
        } catch (fault) {
          reject(fault);
        }
      };
      exec(answered, (native) => reject(serviceError(SERVICE, action, native)), SERVICE, action, [...args, ...content]);
    });
  }

  const withBytes = (answer: unknown) => {
    const { ok, b64 } = answer as { ok: boolean; b64?: unknown };
    if (!ok) return answer;
    if (typeof b64 !== 'string') throw new Error(`${SERVICE}.treeReadBytes: the answer holds no content`);
    return { ok, bytes: b64ToBytes(b64) };
  };

  return {
    treePickRoot: () => send<StoreRoot>('treePickRoot', []),
    treeRoots: () => send<{ roots: readonly StoreRoot[] }>('treeRoots', []),
    treeRemoveRoot: (rootUri: string) => send('treeRemoveRoot', [rootUri]),
    treeList: (rootUri: string, sub: string) => send<{ entries: readonly StoreEntry[] }>('treeList', [rootUri, sub]),
    treeMkdir: (rootUri: string, path: string) => send('treeMkdir', [rootUri, path]),
    treeReadBytes: (rootUri: string, sub: string, name: string) =>
      send<{ bytes: Uint8Array<ArrayBuffer> }>('treeReadBytes', [rootUri, sub, name], withBytes),
    treeWriteBytes: (rootUri: string, sub: string, name: string, bytes: Uint8Array | ArrayBuffer, mimeType: string) => {
      if (!(bytes instanceof Uint8Array || bytes instanceof ArrayBuffer)) {
        throw new Error(`${SERVICE}.treeWriteBytes: bytes ${shown(bytes)} is neither a byte array nor a buffer`);
      }
      return send('treeWriteBytes', [rootUri, sub, name, bytesToB64(bytes), mimeType]);
    },
    /** A hold on a file of any length: its bytes stay where they are until somebody reads them. */
    treeReadBlob: (rootUri: string, sub: string, name: string) =>
      send<{ blob: Blob }>('treeReadBlob', [rootUri, sub, name]),
    /** Whether two stretches of files hold the same bytes. */
    treeCompare: (one: Blob, other: Blob) => send<{ same: boolean }>('treeCompare', [], undefined, [one, other]),
    /** The file the app was opened with, once. */
    consumePendingOpen: () =>
      send<{ file: { readonly name: string | null; readonly fd: number } | null }>('consumePendingOpen', []),
    treeExists: (rootUri: string, sub: string, name: string) =>
      send<{ exists: boolean }>('treeExists', [rootUri, sub, name]),
    treeDelete: (rootUri: string, sub: string, name: string) =>
      send<{ removed: boolean }>('treeDelete', [rootUri, sub, name]),
    /** A streamed save: it ends in exactly one commit or discard of the `staged` it answers. */
    treeCreateFd: (rootUri: string, sub: string, name: string, mimeType: string) =>
      send<{ fd: number; staged: string }>('treeCreateFd', [rootUri, sub, name, mimeType]),
    /** Adds to a staged file that the page itself writes. */
    treeFillFd: (rootUri: string, sub: string, name: string, staged: string, content: Blob) => {
      if (!(content instanceof Blob)) {
        throw new Error(`${SERVICE}.treeFillFd: content ${shown(content)} is no blob`);
      }
      return send('treeFillFd', [rootUri, sub, name, staged], undefined, [content]);
    },
    treeCommitFd: (rootUri: string, sub: string, name: string, staged: string) =>
      send('treeCommitFd', [rootUri, sub, name, staged]),
    treeDiscardFd: (rootUri: string, sub: string, name: string, staged: string) =>
      send<{ removed: boolean }>('treeDiscardFd', [rootUri, sub, name, staged]),
    treeOpenReadFd: (rootUri: string, sub: string, name: string) =>
      send<{ fd: number; size: number }>('treeOpenReadFd', [rootUri, sub, name]),
    presetOpenReadFd: (path: string) => send<{ fd: number; size: number }>('presetOpenReadFd', [path]),
  };
}

export type FileStorePlugin = ReturnType<typeof fileStorePlugin>;

platform()?.define(`pelmatra-file-store-plugin.${SERVICE}`, SERVICE, fileStorePlugin);
