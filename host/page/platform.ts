/**
 * The page object a phone gives an app, given by a browser: calls to the engine, the ready event, resume, Back. The
 * view tests that it exists before anything else.
 */
import type { Bridge, Handler } from './bridge';

/** `passedOn`: another tab has the project. */
type PageEvent = 'resume' | 'back' | 'passedOn';
type Run = (exec: Platform['exec']) => unknown;

export class Platform {
  private readonly modules = new Map<string, { readonly name: string; readonly run: Run }>();
  private readonly listeners = new Map<string, (() => unknown)[]>();
  private waitingForReady: (() => void)[] = [];
  private ready = false;

  constructor(private readonly bridge: Bridge) {}

  readonly exec = (
    success: Handler | undefined | null,
    error: Handler | undefined | null,
    service: string,
    action: string,
    args: unknown[] = [],
  ): void => this.bridge.exec(success ?? undefined, error ?? undefined, service, action, args);

  /** Registers a facade of the view; what `run` answers stands on the page as `name` from the ready event on. */
  define(id: string, name: string, run: Run): void {
    this.modules.set(id, { name, run });
    if (this.ready) this.place(name, run);
  }

  /** The ready event is sticky: a listener added later still runs, once. */
  onReady(listener: () => void): void {
    if (this.ready) queueMicrotask(listener);
    else this.waitingForReady.push(listener);
  }

  on(event: PageEvent, listener: () => unknown): void {
    const listeners = this.listeners.get(event) ?? [];
    listeners.push(listener);
    this.listeners.set(event, listeners);
  }

  /** Answers whether a listener answered true. */
  fire(event: PageEvent): boolean {
    return (this.listeners.get(event) ?? []).map(guarded).includes(true);
  }

  /** Puts the facades on the page, then tells everybody who waits. */
  becomeReady(): void {
    if (this.ready) return;
    this.ready = true;
    for (const { name, run } of this.modules.values()) this.place(name, run);
    const waiting = this.waitingForReady;
    this.waitingForReady = [];
    for (const listener of waiting) guarded(listener);
  }

  private place(name: string, run: Run): void {
    Object.defineProperty(globalThis, name, { value: run(this.exec), configurable: true, writable: true });
  }
}

function guarded(listener: () => unknown): unknown {
  try {
    return listener();
  } catch (error) {
    reportError(error);
  }
}
