/**
 * The MIDI rig: what belongs to the device the app runs on, not to a song. The view keeps the record and hands it back
 * at the next start; here each key is held to its form. And the devices, as the page has last reported them.
 */
import { CC_TAKEOVER_IDS, MIDI_IN_ROUTE_IDS, type PortDevice } from '../../vocabulary';
import type { Door } from './door';
import type { MidiDevice } from './midi/wiring';
import { isRecord } from './store/reader';
import type { ProjectStore } from './store/store';
import { RIG_DEFAULTS, type Rig, type SyncDevice } from './store/views';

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

export class MidiRig {
  rig: Rig = RIG_DEFAULTS;
  devices: readonly MidiDevice[] = [];
  /** Told when the rig or the devices are others. */
  onMoved: () => void = () => {};
  /** Numbers of this run by name and maker: a device that returns is the same. */
  private readonly numbers = new Map<string, number>();
  private listed = false;

  constructor(
    private readonly store: ProjectStore,
    private readonly door: Door,
  ) {
    door.on('midiDevices', (found) => {
      this.devices = found.map((device) => this.known(device));
      this.onMoved();
      door.push('setMidiDeviceListener', null);
    });
  }

  private known({ name, manufacturer, inputs, outputs, blocked }: PortDevice): MidiDevice {
    const key = `${manufacturer}\n${name}`;
    const id = this.numbers.get(key) ?? this.numbers.size + 1;
    this.numbers.set(key, id);
    return { id, key, name, stableId: `midi:${name}`, manufacturer, inputs, outputs, sendBlocked: blocked };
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
    this.rig = next as unknown as Rig;
    this.store.setRig(this.rig, perTrack);
    this.onMoved();
    return this.rig;
  }

  /** The list at the start asks nobody; a later one is for somebody who looks for devices. */
  rows() {
    if (this.listed) this.door.tell('wantMidi');
    this.listed = true;
    return this.devices.map(({ key: _, manufacturer, ...device }) =>
      manufacturer ? { ...device, manufacturer } : device,
    );
  }
}
