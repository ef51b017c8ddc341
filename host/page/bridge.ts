/**
 * The page's end of the bridge: `exec` for the view, orders for the page's ports. Calls made in one turn cross in one
 * message, so that half a gesture never lands a frame later than the rest.
 */
import {
  type Answer,
  type Call,
  type NoticeName,
  type Notices,
  type Order,
  type OrderName,
  type Orders,
  type Soon,
  type ToEngine,
  type ToPage,
  UNFETCHED,
} from '../../vocabulary/bridge';

export type Handler = (value: unknown) => void;
type PageOrders = Orders<Blob, File>;
type PageNotices = Notices<File, MessagePort>;
/** What the ports do for the engine, by order name. Order matters to some, so each runs as soon as it arrives. */
type Ports = {
  readonly [Name in OrderName]: (...args: Parameters<PageOrders[Name]>) => Soon<ReturnType<PageOrders[Name]>>;
};

interface Waiting {
  readonly success: Handler | undefined;
  readonly error: Handler | undefined;
}

/** A handler's own fault belongs to the page's uncaught errors; the answers behind it must still arrive. */
function deliver(handler: Handler | undefined, value: unknown): void {
  try {
    handler?.(value);
  } catch (error) {
    reportError(error);
  }
}

const asText = (error: unknown): string => (error instanceof Error ? error.message : String(error));

export class Bridge {
  private readonly waiting = new Map<number, Waiting>();
  private lastId = 0;
  private calls: Call[] = [];
  private done: [number, unknown, string | null][] = [];
  private notices: [NoticeName, unknown][] = [];
  private transfers: Transferable[] = [];
  private flushing = false;
  private alive = false;
  private dead: string | null = null;
  /** Null until all of them stand. */
  ports: Ports | null = null;

  constructor(private readonly worker: Worker) {
    worker.onmessage = (event: MessageEvent<ToPage>) => {
      this.alive = true;
      this.take(event.data);
    };
    worker.onerror = (event) => {
      // One that runs goes on after a fault, and keeps a record of it; one that never came up says nothing more.
      if (!this.alive) this.fail(event.message || UNFETCHED);
    };
  }

  exec(success: Handler | undefined, error: Handler | undefined, service: string, action: string, args: unknown[]) {
    if (this.dead !== null) {
      const fault = this.dead;
      setTimeout(() => deliver(error, fault));
      return;
    }
    const id = success || error ? ++this.lastId : 0;
    if (id) this.waiting.set(id, { success, error });
    this.calls.push([id, service, action, structuredClone(args)]);
    this.flushSoon();
  }

  /** Tells the engine what the page noticed by itself. */
  notice<Name extends NoticeName>(name: Name, value: PageNotices[Name], transfer: Transferable[] = []): void {
    this.notices.push([name, value]);
    this.transfers.push(...transfer);
    this.flushSoon();
  }

  private flush(): void {
    this.flushing = false;
    const message: ToEngine = { calls: this.calls, done: this.done, notices: this.notices };
    const transfers = this.transfers;
    this.calls = [];
    this.done = [];
    this.notices = [];
    this.transfers = [];
    this.worker.postMessage(message, transfers);
  }

  private flushSoon(): void {
    if (this.flushing) return;
    this.flushing = true;
    queueMicrotask(() => this.flush());
  }

  private take({ answers, orders }: ToPage): void {
    for (const order of orders) this.obey(order);
    for (const answer of answers) this.settle(answer);
  }

  private settle([id, kind, value]: Answer): void {
    const waiting = this.waiting.get(id);
    if (kind !== 'event') this.waiting.delete(id);
    deliver(kind === 'fault' ? waiting?.error : waiting?.success, value);
  }

  private obey([id, name, args]: Order): void {
    const settle = (value: unknown, fault: string | null) => {
      if (!id) return;
      this.done.push([id, value, fault]);
      this.flushSoon();
    };
    const run: ((...args: never[]) => unknown) | undefined = this.ports?.[name];
    try {
      if (!run) throw new Error(`The page has no port for "${name}".`);
      Promise.resolve(run(...(args as never[]))).then(
        (value) => settle(value ?? null, null),
        (error) => settle(null, asText(error)),
      );
    } catch (error) {
      settle(null, asText(error));
    }
  }

  private fail(fault: string): void {
    if (this.dead !== null) return;
    this.dead = fault;
    const waiting = [...this.waiting.values()];
    this.waiting.clear();
    for (const { error } of waiting) deliver(error, fault);
  }
}
