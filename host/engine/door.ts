/**
 * The engine's end of the bridge: takes calls, settles each once, orders what only a page can do, and pushes events to
 * the listeners the view has registered. What is said in one turn leaves in one message.
 */
import type {
  Answer,
  Call,
  CallName,
  Calls,
  EventName,
  Events,
  Json,
  NoticeName,
  Notices,
  Order,
  OrderName,
  Orders,
  Soon,
  ToEngine,
  ToPage,
} from '../../vocabulary';
import { Lanes } from './lanes';

export type Action = (...args: never[]) => unknown;
export type Services = { readonly [service: string]: ReadonlyMap<string, Action> };

export type Answering<Name extends CallName> = {
  readonly [N in Name]: (...args: Parameters<Calls[N]>) => Soon<ReturnType<Calls[N]>>;
};
type SaidInJson<Name extends CallName> = {
  readonly [N in Name]: (...args: Parameters<Calls[N]>) => Soon<ReturnType<Calls[N]> extends Json<infer T> ? T : never>;
};

export const asJson = <T>(value: T): Json<T> => JSON.stringify(value);

/** A subject's calls. */
export function answering<Name extends CallName>(actions: Answering<Name>): Answering<Name> {
  return actions;
}

/** The same for those whose answers cross as JSON text. */
export function inJson<Name extends CallName>(actions: SaidInJson<Name>): Answering<Name> {
  const asText =
    (run: Action) =>
    async (...args: never[]) =>
      JSON.stringify(await run(...args));
  const texts = Object.entries<Action>(actions).map(([name, run]) => [name, asText(run)]);
  return Object.fromEntries(texts);
}

/** Listener actions: called once with nothing to answer, then an event for every push. One with a body greets first. */
const LISTENERS: Readonly<Record<EventName, true>> = {
  setStatsListener: true,
  setDeviceChangeListener: true,
  setBleListener: true,
  setMidiDeviceListener: true,
  setMidiInputListener: true,
  setStoreChangeListener: true,
  setRemoteTransportListener: true,
  setSamplePreviewListener: true,
};

type PageOrders = Orders<Blob, File>;
type PageNotices = Notices<File, MessagePort>;

export class Door {
  private readonly lanes: Lanes;
  private readonly listeners = new Map<string, number>();
  private readonly orders = new Map<number, { done(value: unknown): void; failed(error: Error): void }>();
  private readonly notices = new Map<NoticeName, (value: never) => void>();
  private lastOrder = 0;
  private answered: Answer[] = [];
  /** Events leave behind the answer of the call that caused them. */
  private events: Answer[] = [];
  private ordered: Order[] = [];
  private sending = false;
  services: Services = {};

  constructor(
    private readonly post: (message: ToPage) => void,
    note?: ConstructorParameters<typeof Lanes>[0],
  ) {
    this.lanes = new Lanes(note);
  }

  take({ notices = [], done = [], calls = [] }: ToEngine): void {
    for (const [name, value] of notices) this.hear(name, value);
    for (const [id, value, fault] of done) {
      const order = this.orders.get(id);
      this.orders.delete(id);
      if (fault === null) order?.done(value);
      else order?.failed(new Error(fault));
    }
    for (const call of calls) this.lanes.take(call[1], call[2], () => this.run(call));
  }

  /** What the page notices by itself arrives here. */
  on<Name extends NoticeName>(name: Name, notice: (value: PageNotices[Name]) => void): void {
    this.notices.set(name, notice);
  }

  /** Orders page work and answers what came of it. */
  ask<Name extends OrderName>(
    name: Name,
    ...args: Parameters<PageOrders[Name]>
  ): Promise<ReturnType<PageOrders[Name]>> {
    return new Promise((done, failed) => {
      const id = ++this.lastOrder;
      this.orders.set(id, { done: done as (value: unknown) => void, failed });
      this.ordered.push([id, name, args]);
      this.sendSoon();
    });
  }

  /** Orders page work whose outcome nobody waits for. */
  tell<Name extends OrderName>(name: Name, ...args: Parameters<PageOrders[Name]>): void {
    this.ordered.push([0, name, args]);
    this.sendSoon();
  }

  /** An event for the listener that `action` registered; without one it is nobody's news. */
  push<Name extends EventName>(action: Name, value: Events[Name]): void {
    const id = this.listeners.get(action);
    if (!id) return;
    this.events.push([id, 'event', value]);
    this.sendSoon();
  }

  /** A fault in one notice must not cost the calls that came along. */
  private hear(name: NoticeName, value: unknown): void {
    try {
      this.notices.get(name)?.(value as never);
    } catch (error) {
      reportError(error);
    }
  }

  private run([id, service, action, args]: Call): unknown {
    try {
      const run = Object.hasOwn(this.services, service) ? this.services[service].get(action) : undefined;
      if (Object.hasOwn(LISTENERS, action)) {
        this.listeners.set(action, id);
        run?.();
        return;
      }
      if (!run) throw new Error(`The engine knows no "${service}.${action}"`);
      const value = run(...(args as never[]));
      if (value instanceof Promise) {
        return value.then(
          (late) => this.settle(id, late),
          (error) => this.refuse(id, action, error),
        );
      }
      this.settle(id, value);
    } catch (error) {
      this.refuse(id, action, error);
    }
  }

  private settle(id: number, value: unknown): void {
    if (!id) return;
    this.answered.push([id, 'answer', value ?? null]);
    this.sendSoon();
  }

  private refuse(id: number, action: string, error: unknown): void {
    const text = error instanceof Error ? error.message : String(error);
    if (!id) return void console.error(`[engine] ${action}: ${text}`);
    this.answered.push([id, 'fault', text]);
    this.sendSoon();
  }

  private sendSoon(): void {
    if (this.sending) return;
    this.sending = true;
    queueMicrotask(() => {
      this.sending = false;
      const message: ToPage = { answers: [...this.answered, ...this.events], orders: this.ordered };
      this.answered = [];
      this.events = [];
      this.ordered = [];
      this.post(message);
    });
  }
}
