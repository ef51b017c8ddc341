/**
 * MIDI ports, which only a page may hold. The engine says which devices it needs and what to send when; everything that
 * arrives goes to it with its time. Leave is asked for when something needs it, and never for system-exclusive messages.
 */
import type { Arrival, Departure } from '../../vocabulary/bridge';
import type { Bridge } from './bridge';
import type { StreamPort } from './stream_port';

/** Ports of one name and maker are one device. */
interface Device {
  readonly name: string;
  readonly manufacturer: string;
  inputs: number;
  outputs: number;
  /** Another program holds the port to send to. */
  blocked: boolean;
}

const GESTURES = ['pointerup', 'keydown'] as const;
const SYSTEM_EXCLUSIVE = 0xf0;
/** The clock that messages are timed by is read as often while there is anybody to send to, in ms. */
const CLOCK_EVERY = 200;

const deviceOf = ({ manufacturer, name }: MIDIPort): string => `${manufacturer ?? ''}\n${name ?? ''}`;
const isHere = ({ state }: MIDIPort): boolean => state === 'connected';

export class MidiPort {
  private access: MIDIAccess | null = null;
  /** Leave is being asked for, or will be at the next touch. */
  private asking = false;
  private refused = false;
  private needed: { readonly inputs: readonly string[]; readonly outputs: readonly string[] } = {
    inputs: [],
    outputs: [],
  };
  private readonly opened = new Set<MIDIPort>();
  private readonly blocked = new Set<MIDIPort>();
  private clockTimer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly bridge: Bridge,
    private readonly stream: StreamPort,
  ) {
    void this.mayAsk().then((granted) => {
      if (granted) void this.ask();
    });
  }

  readonly orders = {
    /** Somebody wants to see the devices, or one of them is chosen. The question waits for a finger. */
    wantMidi: () => {
      if (this.access || this.asking) return;
      if (navigator.userActivation?.hasBeenActive !== false) return void this.ask();
      this.asking = true;
      const touched = () => {
        for (const gesture of GESTURES) removeEventListener(gesture, touched, true);
        void this.ask();
      };
      for (const gesture of GESTURES) addEventListener(gesture, touched, true);
    },
    /** The devices to listen and to send to. All others are closed, and free for other programs. */
    openMidi: (inputs: readonly string[], outputs: readonly string[]) => {
      this.needed = { inputs, outputs };
      this.reconcile();
    },
    retryMidi: () => {
      this.blocked.clear();
      this.reconcile();
    },
    sendMidi: (departures: readonly Departure[]) => this.send(departures),
  };

  /** Whether leave was given before: then there is no question. */
  private async mayAsk(): Promise<boolean> {
    try {
      return (await navigator.permissions.query({ name: 'midi' as PermissionName })).state === 'granted';
    } catch {
      return false;
    }
  }

  private async ask(): Promise<void> {
    if (this.access || !navigator.requestMIDIAccess) return;
    this.asking = true;
    try {
      this.access = await navigator.requestMIDIAccess();
      this.access.onstatechange = () => this.moved();
      this.moved();
    } catch {
      // Everything works without, and the next wish may ask again. Said once: whoever hears it looks for devices anew.
      if (!this.refused) this.report();
      this.refused = true;
    }
    this.asking = false;
  }

  private moved(): void {
    for (const port of this.opened) if (!isHere(port)) this.opened.delete(port);
    for (const port of this.blocked) if (!isHere(port)) this.blocked.delete(port);
    this.report();
    this.reconcile();
  }

  private report(): void {
    const devices = new Map<string, Device>();
    const count = (port: MIDIPort, side: 'inputs' | 'outputs') => {
      if (!isHere(port)) return;
      const key = deviceOf(port);
      const fresh = { name: port.name ?? '', manufacturer: port.manufacturer ?? '', inputs: 0, outputs: 0 };
      const device = devices.get(key) ?? { ...fresh, blocked: false };
      device[side]++;
      if (this.blocked.has(port)) device.blocked = true;
      devices.set(key, device);
    };
    for (const port of this.access?.inputs.values() ?? []) count(port, 'inputs');
    for (const port of this.access?.outputs.values() ?? []) count(port, 'outputs');
    this.bridge.notice('midiDevices', [...devices.values()]);
  }

  private reconcile(): void {
    const { inputs, outputs } = this.needed;
    for (const port of this.access?.inputs.values() ?? []) {
      const wanted = inputs.includes(deviceOf(port)) && isHere(port);
      port.onmidimessage = wanted ? (event) => this.hear(port, event) : null;
      this.turn(port, wanted);
    }
    for (const port of this.access?.outputs.values() ?? []) {
      this.turn(port, outputs.includes(deviceOf(port)) && isHere(port));
    }
    clearInterval(this.clockTimer);
    if (outputs.length > 0) this.clockTimer = setInterval(() => this.stream.readClock(), CLOCK_EVERY);
  }

  private turn(port: MIDIPort, wanted: boolean): void {
    if (wanted === this.opened.has(port) || this.blocked.has(port)) return;
    if (!wanted) {
      this.opened.delete(port);
      port.close().catch(() => {});
      return;
    }
    this.opened.add(port);
    port.open().catch(() => {
      if (!this.opened.delete(port) || !isHere(port)) return;
      this.blocked.add(port);
      this.report();
    });
  }

  private hear(port: MIDIPort, { data, timeStamp }: MIDIMessageEvent): void {
    if (!data?.length || data[0] === SYSTEM_EXCLUSIVE) return;
    const at = performance.timeOrigin + timeStamp;
    this.bridge.notice('midiIn', [deviceOf(port), data[0], data[1] ?? 0, data[2] ?? 0, at] satisfies Arrival);
  }

  private send(departures: readonly Departure[]): void {
    const ports = new Map<string, MIDIOutput>();
    for (const port of this.access?.outputs.values() ?? []) {
      if (this.opened.has(port) && !ports.has(deviceOf(port))) ports.set(deviceOf(port), port);
    }
    const heardAt = this.stream.readClock();
    const now = performance.now();
    for (const [device, bytes, frame, late] of departures) {
      const due = frame === null || heardAt === null ? 0 : heardAt(frame) + late;
      try {
        ports.get(device)?.send(bytes as number[], due > now ? due : undefined);
      } catch {
        // It has left this very moment; its end is on the way.
      }
    }
  }
}
