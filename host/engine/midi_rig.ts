/**
 * The MIDI rig: what belongs to the device the app runs on, not to a song. The view keeps the record and hands it back
 * at the next start; here each key is held to its form. And the devices, as the page has last reported them.
 */
import { CC_TAKEOVER_IDS, MIDI_IN_ROUTE_IDS } from '../../vocabulary';
import type { Door } from './door';
import { isRecord } from './store/reader';
import type { ProjectStore } from './store/store';
import { RIG_DEFAULTS, type Rig } from './store/views';

const PER_TRACK = '@perTrack';

type Check = (value: unknown) => unknown;
const text: Check = (value) => (typeof value === 'string' ? value : undefined);
const flag: Check = (value) => (typeof value === 'boolean' ? value : undefined);
const from =
  (low: number, high = Infinity): Check =>
  (value) =>
    typeof value === 'number' && Number.isFinite(value) ? Math.min(high, Math.max(low, value)) : undefined;
const oneOf =
  (names: readonly string[]): Check =>
  (value) =>
    names.includes(value as string) ? value : undefined;

interface SyncDevice {
  readonly stableId: string;
  readonly sendClock: boolean;
  readonly sendTransport: boolean;
  readonly delayMs: number;
}

function syncDevice(value: unknown): SyncDevice | undefined {
  if (!isRecord(value) || typeof value.stableId !== 'string' || !value.stableId) return undefined;
  const delay = from(-2000)(value.delayMs);
  const { stableId, sendClock, sendTransport } = value;
  return {
    stableId,
    sendClock: sendClock === true,
    sendTransport: sendTransport === true,
    delayMs: Number(delay ?? 0),
  };
}

/** Each key of the rig with its form; what does not fit answers undefined and is ignored. */
const KEYS: { readonly [key: string]: Check } = {
  rigInputId: text,
  rigOutputId: text,
  midiLatencyComp: from(0),
  midiCcTail: from(0),
  midiCcRate: from(10, 250),
  ccTakeover: oneOf(CC_TAKEOVER_IDS),
  midiInRoute: oneOf(MIDI_IN_ROUTE_IDS),
  midiClockInId: text,
  midiProgramChangeInId: text,
  midiReceiveClock: flag,
  midiReceiveStartStop: flag,
  midiSyncDevices: (value) => (Array.isArray(value) ? value.map(syncDevice).filter(Boolean) : undefined),
};

interface Device {
  readonly name: string;
  readonly manufacturer: string;
  readonly inputs: number;
  readonly outputs: number;
}

export class MidiRig {
  private rig: Rig = RIG_DEFAULTS;
  private devices: readonly Device[] = [];
  /** Numbers of this run by name and maker: a device that returns is the same. */
  private readonly numbers = new Map<string, number>();

  constructor(
    private readonly store: ProjectStore,
    door: Door,
  ) {
    door.on('midiDevices', (devices: readonly Device[]) => {
      this.devices = devices;
      door.push('setMidiDeviceListener', null);
    });
  }

  /** Applies what fits and answers the whole rig. */
  patch(patch: unknown): Rig {
    if (!isRecord(patch)) return this.rig;
    const next: Record<string, unknown> = { ...this.rig };
    const perTrack = { ...this.store.project.perTrackMidi };
    for (const [key, value] of Object.entries(patch)) {
      if (key === 'midiInputId' || key === 'midiOutputId') {
        if (typeof value !== 'string') continue;
        const side = key === 'midiInputId' ? 'in' : 'out';
        perTrack[side] = value === PER_TRACK;
        if (value !== PER_TRACK) next[side === 'in' ? 'rigInputId' : 'rigOutputId'] = value;
      } else if (key === 'midiSyncDevice') {
        const row = syncDevice(value);
        const rows = (next.midiSyncDevices as SyncDevice[]).filter(({ stableId }) => stableId !== row?.stableId);
        if (row) next.midiSyncDevices = [...rows, row];
      } else if (Object.hasOwn(KEYS, key)) {
        const held = KEYS[key](value);
        if (held !== undefined) next[key] = held;
      }
    }
    this.rig = next as Rig;
    this.store.setRig(this.rig, perTrack);
    return this.rig;
  }

  rows(): object[] {
    return this.devices.map(({ name, manufacturer, inputs, outputs }) => {
      const key = `${manufacturer}\n${name}`;
      const id = this.numbers.get(key) ?? this.numbers.size + 1;
      this.numbers.set(key, id);
      const maker = manufacturer ? { manufacturer } : {};
      return { id, name, stableId: `midi:${name}`, ...maker, inputs, outputs, sendBlocked: false };
    });
  }
}
