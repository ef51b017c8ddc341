/**
 * How an action of the engine is called. An action is one line of a table: its mode, what its answer becomes, and the
 * arguments it takes. Whatever is wrong is refused before anything is sent, and no answer is taken for another shape.
 */
import type { CallName, Calls, EventName, Events } from '../../vocabulary';
import type { Exec } from './platform';

export const SERVICE = 'AudioEnginePlugin';

/** A value as a message shows it. */
export function shown(value: unknown): string {
  return typeof value === 'string' || typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** The text of what a native side sent as its failure. */
export function nativeText(native: unknown): string {
  return typeof native === 'object' && native !== null && 'message' in native ? String(native.message) : String(native);
}

/** An argument that no caller should send. */
export function misuse(action: string, what: string): Error {
  return new Error(`${SERVICE}.${action}: ${what}`);
}

/** The engine failed the call: always a fault, since a refusal is an answer. */
export function bridgeError(action: string, native: unknown): Error {
  return new Error(`${SERVICE}.${action}: ${nativeText(native)}`);
}

/** What the engine said, without the name of the call. */
export const reasonOf = (fault: unknown): string => nativeText(fault).replace(/^\w+\.\w+: /, '');

/** The engine answered in another shape than the action has. */
export function malformed(action: string, answer: unknown): Error {
  const error = new Error(`${SERVICE}.${action}: malformed answer ${JSON.stringify(answer)}`);
  return Object.assign(error, { nativeAnswer: answer });
}

type Failed = (error: Error) => void;
export type Heard<T> = (answer: T) => void;
/** The way to the engine for an action that sends `Sent` and is answered with an `A`. */
export type Call<Sent extends unknown[] = unknown[], A = unknown> = (
  action: string,
  args: Sent,
  onSuccess?: Heard<A>,
  onError?: Failed,
) => void;
/** Turns what the engine sent into what callers get, or throws. */
export type Reader<T, A = unknown> = (action: string, answer: A) => T;
/** Checks what callers gave and answers what crosses, or throws. */
export type Pack<Given extends unknown[], Sent extends unknown[]> = (action: string, ...given: Given) => Sent;
export type Action<F, Sent extends unknown[], A = unknown> = (call: Call<Sent, A>, action: string) => F;
type AnswerOf<Name extends CallName> = Name extends EventName ? Events[Name] : ReturnType<Calls[Name]>;
/** Each action of a table is held to its row in the table of calls. */
export type Actions = {
  readonly [Name in CallName]?: Action<unknown, Parameters<Calls[Name]>, AnswerOf<Name>>;
};

export const none: Pack<[], []> = () => [];

/** The one way to the engine. A failure nobody handles is thrown, so that it reaches the page's uncaught errors. */
export function caller(exec: Exec): Call {
  return (action, args, onSuccess = () => {}, onError) => {
    const failed = (native: unknown) => {
      const error = bridgeError(action, native);
      if (!onError) throw error;
      onError(error);
    };
    exec(onSuccess, failed, SERVICE, action, args);
  };
}

/** The operations a table of actions stands for. */
export function bind<T extends { readonly [name: string]: (call: never, action: string) => unknown }>(
  call: Call,
  actions: T,
): { readonly [K in keyof T]: ReturnType<T[K]> } {
  const operations = Object.entries(actions).map(([name, action]) => [name, action(call as never, name)]);
  return Object.fromEntries(operations) as { [K in keyof T]: ReturnType<T[K]> };
}

/** Sent and forgotten. */
export function fire<Given extends unknown[], Sent extends unknown[]>(
  pack: Pack<Given, Sent>,
): Action<(...given: Given) => void, Sent> {
  return (call, action) =>
    (...given) =>
      call(action, pack(action, ...given));
}

/** Operations that hear their answer through a callback take it last; no other argument is ever a function. */
function splitCallback<T>(given: unknown[]): [own: unknown[], callback?: Heard<T>, failed?: Failed] {
  const at = given.findIndex((value) => typeof value === 'function');
  return at < 0 ? [given] : [given.slice(0, at), given[at] as Heard<T>, given[at + 1] as Failed | undefined];
}

type Asking<Given extends unknown[], T> = (...given: [...Given, callback?: Heard<T>, failed?: Failed]) => void;

/**
 * Answered through a callback. Without an answer the callback never runs and the fault is thrown; `failed` hears it
 * first, for those who promised an answer to somebody else.
 */
export function ask<Given extends unknown[], Sent extends unknown[], T, A>(
  read: Reader<T, A>,
  pack: Pack<Given, Sent>,
): Action<Asking<Given, T>, Sent, A> {
  return (call, action) =>
    (...all) => {
      const [given, callback, failed] = splitCallback<T>(all);
      const raise = (fault: unknown) => {
        failed?.(fault as Error);
        throw fault;
      };
      const answered = (answer: A) => {
        let value: T;
        try {
          value = read(action, answer);
        } catch (fault) {
          return raise(fault);
        }
        callback?.(value);
      };
      call(action, pack(action, ...(given as Given)), answered, raise);
    };
}

/** As `ask`, but a failed call first answers 0, "refused": somebody holds something until the answer comes. */
export function askOrZero<Given extends unknown[], Sent extends unknown[], A>(
  read: Reader<number, A>,
  pack: Pack<Given, Sent>,
): Action<(...given: [...Given, callback?: Heard<number>]) => void, Sent, A> {
  return (call, action) =>
    (...all) => {
      const [given, callback] = splitCallback<number>(all);
      const refused = (error: Error) => {
        callback?.(0);
        throw error;
      };
      const answered = (answer: A) => callback?.(read(action, answer));
      call(action, pack(action, ...(given as Given)), answered, refused);
    };
}

function promise<Given extends unknown[], Sent extends unknown[], T, A>(
  read: Reader<T, A>,
  pack: Pack<Given, Sent>,
  onNative: (error: Error, resolve: Heard<T>, reject: Failed) => void,
): Action<(...given: Given) => Promise<T>, Sent, A> {
  return (call, action) =>
    (...given) =>
      new Promise((resolve, reject) => {
        const answered = (answer: A) => {
          try {
            resolve(read(action, answer));
          } catch (fault) {
            reject(fault);
            // A text that does not parse is the engine's own fault: it is reported even where a caller forgives it.
            if (fault instanceof SyntaxError) throw fault;
          }
        };
        call(action, pack(action, ...given), answered, (error) => onNative(error, resolve, reject));
      });
}

/** Answered once, by a promise that always settles: somebody may be waiting behind a veil. */
export function once<Given extends unknown[], Sent extends unknown[], T, A>(
  read: Reader<T, A>,
  pack: Pack<Given, Sent>,
) {
  return promise(read, pack, (error, _, reject) => reject(error));
}

/** As `once`, with an optional callback that gets the answer first, in the turn it arrives. */
export function onceHeard<Given extends unknown[], Sent extends unknown[], T, A>(
  read: Reader<T, A>,
  pack: Pack<Given, Sent>,
): Action<(...given: [...Given, callback?: Heard<T>]) => Promise<T>, Sent, A> {
  return (call, action) =>
    (...all) => {
      const [given, callback] = splitCallback<T>(all);
      const heard: Reader<T, A> = (name, answer) => {
        const value = read(name, answer);
        callback?.(value);
        return value;
      };
      return once(heard, pack)(call, action)(...(given as Given));
    };
}

/** For the road that reports failures: a failed call answers `fallback`, or reporting would fail into itself. */
export function report<Given extends unknown[], Sent extends unknown[], T, A>(
  fallback: T,
  read: Reader<T, A>,
  pack: Pack<Given, Sent>,
) {
  return promise(read, pack, (_, resolve) => resolve(fallback));
}

export function needsCallback(action: string, callback: unknown): void {
  if (typeof callback !== 'function') throw misuse(action, 'a listener needs a callback');
}

/** Registered once; hears every event for as long as the page lives. */
export function listen<T, A>(read: Reader<T, A>): Action<(callback: Heard<T>) => void, [], A> {
  return (call, action) => (callback) => {
    needsCallback(action, callback);
    call(action, [], (event) => callback(read(action, event)));
  };
}

/** Acts on every item, whatever one of them throws; the first failure travels on after the last. */
export function toEach<T>(items: Iterable<T>, act: (item: T) => void): void {
  const failures: unknown[] = [];
  for (const item of items) {
    try {
      act(item);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length) throw failures[0];
}
