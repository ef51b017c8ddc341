/** What the host puts on the page for the view. Every module of the view meets the platform through `platform()`. */

/** One call of a service: it is answered at most once, through one of the two handlers, in a later turn. */
export type Exec = (
  success: (answer: unknown) => void,
  error: (native: unknown) => void,
  service: string,
  action: string,
  args: unknown[],
) => void;

export interface Platform {
  readonly exec: Exec;
  /** Registers a facade: what `run` answers stands on the page as `name` from the ready event on. */
  define(id: string, name: string, run: (exec: Exec) => unknown): void;
  /** The ready event is sticky: a listener added later still runs, once. */
  onReady(listener: () => void): void;
  /** A listener of Back answers whether the app stays. */
  on(event: 'resume' | 'back' | 'passedOn', listener: () => unknown): void;
  /** What a host offers beside the engine and the file store; a browser offers nothing more. */
  readonly services?: readonly string[];
  /** Ends the app, where the host can. */
  exitApp?(): void;
}

declare global {
  // The facades stand here from the ready event on, never before it, and only where the host offers their service.
  var AudioEnginePlugin: import('./audio_engine_plugin').AudioEnginePlugin | undefined;
  var FileStorePlugin: import('./file_store_plugin').FileStorePlugin | undefined;
  var BackgroundAudioPlugin: import('./background_audio_plugin').BackgroundAudioPlugin | undefined;
  var ScreenOrientationPlugin: import('./screen_orientation_plugin').ScreenOrientationPlugin | undefined;
  /** The engine class that the view makes its one engine of; absent where there is no platform. */
  var AudioEngine: typeof import('./audio_native').NativeAudioEngine | undefined;
}

export function platform(): Platform | undefined {
  return (globalThis as { pelmatraHost?: Platform }).pelmatraHost;
}

/** Whether the page came over plain HTTP from another machine: no browser gives it sound or MIDI. */
export const isInsecure = (): boolean => globalThis.isSecureContext === false;
