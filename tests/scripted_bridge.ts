/** A bridge for unit tests: notes what is sent and answers from a script, in a later turn, as a host does. */
import type { Exec } from '../app/engine/platform';

export class ScriptedBridge {
  readonly sent: [action: string, ...args: unknown[]][] = [];
  /** What the page's uncaught-error capture would hear. */
  readonly faults: Error[] = [];
  private readonly listeners = new Map<string, (event: unknown) => void>();

  /** Answers by action; an `Error` goes to the error handler, an absent one is never answered. */
  constructor(private readonly script: Readonly<Record<string, unknown>> = {}) {}

  readonly exec: Exec = (success, error, _service, action, args) => {
    this.sent.push([action, ...args]);
    this.listeners.set(action, success);
    if (!Object.hasOwn(this.script, action)) return;
    const answer = this.script[action];
    queueMicrotask(() => this.deliver(() => (answer instanceof Error ? error(answer.message) : success(answer))));
  };

  push(action: string, event: unknown): void {
    this.deliver(() => this.listeners.get(action)?.(event));
  }

  /** The actions sent since the last question. */
  take(): [action: string, ...args: unknown[]][] {
    return this.sent.splice(0);
  }

  private deliver(handler: () => void): void {
    try {
      handler();
    } catch (fault) {
      this.faults.push(fault as Error);
    }
  }
}

export const turn = (): Promise<void> => new Promise((resolve) => setTimeout(resolve));
