/**
 * Sends what MIDI tracks play to their instruments, and remembers every note that one of them holds: whatever becomes of
 * the track, its device or the music, each is let go where it was begun.
 */
import { boundMidiDevice, type CtrlKind, type KitId, type Pad, type TrackId } from '../../../vocabulary';
import type { Departure } from '../../../vocabulary/bridge';
import type { MidiOut } from '../../sound/transport/notes';
import { allPads, findPad } from '../store/tree';
import {
  type Bytes,
  CLOCK,
  controller,
  controlMessages,
  GLIDE,
  movedControl,
  noteOff,
  noteOn,
  patchMessages,
  START,
  STOP,
  silence,
} from './messages';
import { type Desk, isMidiTrack, midiOf, outputOf } from './wiring';

interface Route {
  readonly device: string;
  readonly channel: number;
}

interface Held extends Route {
  readonly note: number;
  /** On which it begins, -1 for at once. */
  readonly frame: number;
}

/** A note that is ended before its time was due still ends behind its beginning. */
const SHORTEST = 64;

export class Sender {
  private readonly held = new Map<string, Held>();
  private readonly gliding = new Set<TrackId>();
  private leaving: Departure[] = [];

  constructor(
    private readonly desk: () => Desk,
    private readonly send: (departures: readonly Departure[]) => void,
  ) {}

  private padOf(track: TrackId): Pad | null {
    return findPad(this.desk().project, track);
  }

  /** Null for a track that sends nothing. */
  private routeOf(pad: Pad | null): Route | null {
    const channel = pad && isMidiTrack(pad) ? midiOf(pad).channel : 0;
    const device = pad && channel > 0 ? outputOf(this.desk(), pad) : null;
    return device && { device: device.key, channel };
  }

  private to({ device }: Route, messages: readonly Bytes[], frame = -1, late = 0): void {
    for (const bytes of messages) this.leaving.push([device, bytes, frame < 0 ? null : frame, late]);
  }

  private flush(): void {
    if (this.leaving.length === 0) return;
    this.send(this.leaving);
    this.leaving = [];
  }

  /** From the audio thread: notes, patches, clock. */
  play(events: readonly MidiOut[]): void {
    for (const event of events) this.playOne(event);
    this.flush();
  }

  private playOne(event: MidiOut): void {
    switch (event.kind) {
      case 'noteOn': {
        const route = this.routeOf(this.padOf(event.track));
        if (!route) return;
        const key = `${event.track} ${event.note}`;
        this.letGo(key, event.frame);
        if (event.glide !== this.gliding.has(event.track)) {
          if (event.glide) this.gliding.add(event.track);
          else this.gliding.delete(event.track);
          this.to(route, [controller(route.channel, GLIDE, event.glide ? 127 : 0)], event.frame);
        }
        this.held.set(key, { ...route, note: event.note, frame: event.frame });
        this.to(route, [noteOn(route.channel, event.note, event.velocity)], event.frame);
        return;
      }
      case 'noteOff':
        this.letGo(`${event.track} ${event.note}`, event.frame);
        return;
      case 'control': {
        const route = this.routeOf(this.padOf(event.track));
        if (route) this.to(route, movedControl(route.channel, event.control, event.value), event.frame);
        return;
      }
      case 'patch':
        this.patchKit(event.kit, event.frame);
        return;
      case 'panic':
        this.panic();
        return;
      default:
        this.sync(event.kind, event.frame);
    }
  }

  private letGo(key: string, frame: number): void {
    const held = this.held.get(key);
    if (!held) return;
    this.held.delete(key);
    const end = held.frame < 0 ? frame : Math.max(frame, held.frame + SHORTEST);
    this.to(held, [noteOff(held.channel, held.note)], end);
  }

  private patchKit(kit: KitId, frame = -1, device: string | null = null): void {
    const { pads } = this.desk().project.kits[kit] ?? { pads: {} };
    for (const pad of Object.values<Pad>(pads)) {
      const route = this.routeOf(pad);
      if (!route || (device !== null && route.device !== device)) continue;
      this.to(route, patchMessages(route.channel, midiOf(pad), pad.ccControls ?? []), frame);
    }
  }

  /** The clock's own device is never told what it says. */
  private sync(kind: 'start' | 'stop' | 'clock', frame: number): void {
    const { rig, devices } = this.desk();
    const master = boundMidiDevice(devices, rig.midiClockInId, false);
    const bytes = { start: START, stop: STOP, clock: CLOCK }[kind];
    for (const { stableId, sendClock, sendTransport, delayMs } of rig.midiSyncDevices) {
      const device = (kind === 'clock' ? sendClock : sendTransport) && boundMidiDevice(devices, stableId, true);
      if (!device || device.key === master?.key) continue;
      this.to({ device: device.key, channel: 0 }, [bytes], frame, rig.midiLatencyComp + delayMs);
    }
  }

  /** A knob of the view, or a controller that drives it. */
  control(track: TrackId, kind: CtrlKind, address: number, value: number): void {
    const route = this.routeOf(this.padOf(track));
    if (route) this.to(route, controlMessages(route.channel, kind, address, value));
    this.flush();
  }

  /** Passes on what a player does to a track's instrument and the app has no part in. */
  through(track: TrackId, status: number, ...data: readonly number[]): void {
    const route = this.routeOf(this.padOf(track));
    if (route) this.to(route, [[(status & 0xf0) | (route.channel - 1), ...data]]);
    this.flush();
  }

  /** Bank, program and knobs of one track, or of a whole kit. */
  patch(of: { readonly track: TrackId } | { readonly kit: KitId }): void {
    if ('kit' in of) this.patchKit(of.kit);
    else {
      const pad = this.padOf(of.track);
      const route = this.routeOf(pad);
      if (pad && route) this.to(route, patchMessages(route.channel, midiOf(pad), pad.ccControls ?? []));
    }
    this.flush();
  }

  /** Whether a track plays that device on that channel. */
  plays(pad: Pad, device: string, channel: number): boolean {
    const route = this.routeOf(pad);
    return route?.device === device && route.channel === channel;
  }

  /** The project, the rig or the devices are others: what is played elsewhere now is let go where it was. */
  settle(): void {
    for (const [key, { device, channel }] of [...this.held]) {
      const route = this.routeOf(this.padOf(key.split(' ')[0] as TrackId));
      if (route?.device !== device || route.channel !== channel) this.letGo(key, -1);
    }
    this.flush();
  }

  /** A device that was away may hold notes from before, and knows nothing of the project. */
  greet(device: string, kit: KitId | null): void {
    for (const route of this.routes()) if (route.device === device) this.to(route, silence(route.channel));
    if (kit) this.patchKit(kit, -1, device);
    this.flush();
  }

  private routes(): readonly Route[] {
    const routes = [...allPads(this.desk().project).map((pad) => this.routeOf(pad)), ...this.held.values()];
    return [
      ...new Map(routes.flatMap((route) => (route ? [[`${route.device} ${route.channel}`, route]] : []))).values(),
    ];
  }

  private panic(): void {
    const routes = this.routes();
    for (const key of [...this.held.keys()]) this.letGo(key, -1);
    for (const route of routes) this.to(route, silence(route.channel));
  }
}
