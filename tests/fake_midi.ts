/**
 * Two instruments on a desk that has none, and a third that another program holds. Runs in the page before any script of
 * it; `desk` on the page then plays them and remembers what they were sent.
 */
export interface FakeDesk {
  /** Every message with the moment it is due and the moment it was handed over, both in ms of the page's clock. */
  readonly sent: { readonly to: string; readonly bytes: number[]; readonly due: number; readonly at: number }[];
  /** What leave was asked for. */
  readonly asked: unknown[];
  play(from: string, ...messages: number[][]): void;
  /**
   * Sends the clock of a machine at that tempo, each pulse stamped with its time however busy the page is, or with that of
   * its packet, so many ms long.
   */
  clock(from: string, bpm: number, packet?: number): () => void;
  plug(name: string, here: boolean): void;
  /** Names of the ports that are open. */
  open(): string[];
}

export function fakeMidi(): void {
  class Port extends EventTarget {
    state = 'connected';
    connection = 'closed';
    onmidimessage: ((event: object) => void) | null = null;
    readonly manufacturer = 'Maker';
    readonly version = '';
    constructor(
      readonly type: 'input' | 'output',
      readonly name: string,
      readonly id: string,
    ) {
      super();
    }
    async open(): Promise<Port> {
      if (this.name === 'Taken') throw new DOMException('The port is held.', 'InvalidAccessError');
      return this.turn('open');
    }
    async close(): Promise<Port> {
      return this.turn('closed');
    }
    /** Told to the page like a device that comes or goes. */
    private turn(connection: string): Port {
      this.connection = connection;
      access.onstatechange?.({});
      return this;
    }
    send(bytes: number[], due = 0): void {
      if (this.state !== 'connected') throw new DOMException('gone', 'InvalidStateError');
      const at = performance.now();
      const begins = bytes.flatMap((byte, n) => (byte >= 0x80 ? [n] : []));
      for (const [n, from] of begins.entries()) {
        desk.sent.push({ to: this.name, bytes: bytes.slice(from, begins[n + 1]), due: Math.max(due, at), at });
      }
    }
  }
  const ports = ['Keys', 'Synth', 'Taken'].flatMap((name, n) => [
    new Port('input', name, `in${n}`),
    new Port('output', name, `out${n}`),
  ]);
  const side = (type: string) => new Map(ports.flatMap((port) => (port.type === type ? [[port.id, port]] : [])));
  const access = {
    inputs: side('input'),
    outputs: side('output'),
    onstatechange: null as ((event: object) => void) | null,
  };
  const hear = (from: string, bytes: number[], timeStamp = performance.now()) =>
    ports
      .find(({ name, type }) => name === from && type === 'input')
      ?.onmidimessage?.({ data: Uint8Array.from(bytes), timeStamp });
  const desk: FakeDesk = {
    sent: [],
    asked: [],
    play(from, ...messages) {
      for (const bytes of messages) hear(from, bytes);
    },
    clock(from, bpm, packet = 0) {
      let next = performance.now();
      const comes = () => (packet ? Math.ceil(next / packet) * packet : next);
      const timer = setInterval(() => {
        for (; comes() <= performance.now(); next += 2500 / bpm) hear(from, [0xf8], comes());
      }, 10);
      return () => clearInterval(timer);
    },
    plug(name, here) {
      for (const port of ports) if (port.name === name) port.state = here ? 'connected' : 'disconnected';
      access.onstatechange?.({});
    },
    open: () => ports.flatMap(({ name, type, connection }) => (connection === 'open' ? [`${name} ${type}`] : [])),
  };
  Object.assign(globalThis, { desk });
  Object.defineProperty(navigator, 'requestMIDIAccess', {
    value: async (options: unknown) => {
      desk.asked.push(options ?? null);
      if ('refuseMidi' in globalThis) throw new DOMException('Refused', 'NotAllowedError');
      return access;
    },
  });
}
