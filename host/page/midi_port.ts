/**
 * MIDI ports, which only a page may hold. The engine says which devices it needs and what to send when; everything that
 * arrives goes to it with its time. Leave is asked for when something needs it, and never for system-exclusive messages.
 */
import type { Departure, PortDevice } from '../../vocabulary/bridge';
import type { Bridge } from './bridge';
import { Instrument } from './instrument';
import type { StreamPort } from './stream_port';

/** One that is being counted. */
type Device = { -readonly [Key in keyof PortDevice]: PortDevice[Key] };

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
  /** By port; one that went away and returns still owes what it was sent. */
  private readonly instruments = new Map<string, Instrument>();
  private closing: ReturnType<typeof setTimeout> | undefined;
  private clockTimer: ReturnType<typeof setInterval> | undefined;

  constructor(
    private readonly bridge: Bridge,
    private readonly stream: StreamPort,
  ) {
    void this.mayAsk().then((granted) => {
      if (granted) void this.ask();
    });
    // The engine's answer to a Stop would find no page any more.
    addEventListener('pagehide', () => this.letGo());
  }

  letGo(): void {
    for (const port of this.opened) this.instruments.get(port.id)?.letGo(performance.now());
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
      const wanted = outputs.includes(deviceOf(port)) && isHere(port);
      // One that leaves or returns may hold notes from before. Sending opens the port.
      const stays = wanted && this.opened.has(port);
      if (!stays && isHere(port) && this.instruments.get(port.id)?.letGo(performance.now())) this.opened.add(port);
      this.turn(port, wanted);
    }
    clearInterval(this.clockTimer);
    if (outputs.length > 0) this.clockTimer = setInterval(() => this.stream.readClock(), CLOCK_EVERY);
  }

  private turn(port: MIDIPort, wanted: boolean): void {
    if (wanted === this.opened.has(port) || this.blocked.has(port)) return;
    if (!wanted) {
      // Closed at once, it might keep the ends of notes to itself.
      const left = (this.instruments.get(port.id)?.quietAt ?? 0) - performance.now();
      if (left >= 0) {
        clearTimeout(this.closing);
        this.closing = setTimeout(() => this.reconcile(), left + 1);
        return;
      }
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
    const [status, first = 0, second = 0] = data;
    // Clock, position, start and stop: the music has to meet them.
    const heard = status > SYSTEM_EXCLUSIVE ? this.stream.frameAt(timeStamp) : undefined;
    this.bridge.notice('midiIn', [deviceOf(port), status, first, second, at, heard]);
  }

  private send(departures: readonly Departure[]): void {
    const instruments = new Map<string, Instrument>();
    for (const port of this.access?.outputs.values() ?? []) {
      if (!this.opened.has(port) || instruments.has(deviceOf(port))) continue;
      const instrument = this.instruments.get(port.id) ?? new Instrument(port);
      this.instruments.set(port.id, instrument);
      instruments.set(deviceOf(port), instrument);
    }
    const heardAt = this.stream.readClock();
    const now = performance.now();
    for (const [device, messages, frame, late, raised] of departures) {
      const due = frame === null || heardAt === null ? 0 : heardAt(frame) + late;
      instruments.get(device)?.send(messages, due, now, raised);
    }
  }
}
