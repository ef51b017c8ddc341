/**
 * Sends what MIDI tracks play to their instruments, and remembers what each of them holds, a key, a bent pitch or a moved
 * controller: whatever becomes of the track, its device or the music, it is let go where it was begun.
 */
import {
  boundMidiDevice,
  type CtrlKind,
  type KitId,
  type Pad,
  type Project,
  type Raised,
  raisedBy,
  type TrackId,
} from '../../../vocabulary';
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
  noteOn,
  PATCH_AHEAD,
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
  readonly track: TrackId;
  /** The note's handle, or who moves it; `glide` for notes that glide, and all behind them that do. */
  readonly by: number | 'hand' | 'music' | 'glide';
  readonly raised: Raised;
}

/** The switch comes before the note, in ms. */
const GLIDE_AHEAD = 1;

const placeOf = ({ device, channel }: Route): string => `${device} ${channel}`;
const keyOf = ({ device }: Route, { what, note }: Raised): string => `${device} ${what} ${note ?? ''}`;

export class Sender {
  /** By device and what is held there. */
  private readonly held = new Map<string, Held>();
  /** Between a start and its stop. */
  private runs = false;
  /** The kit that the instruments are ready for, and where each of its tracks was sent to then. */
  private kit: KitId | null = null;
  private readonly ready = new Map<TrackId, string>();
  private leaving: Departure[] = [];
  /** An instrument got another program while the music may be playing. */
  onPatch: () => void = () => {};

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

  /** Messages that belong together. */
  private to({ device }: Route, messages: readonly Bytes[], frame = -1, late = 0, raised?: Raised | null): void {
    this.leaving.push([device, messages, frame < 0 ? null : frame, late, raised]);
  }

  private sendPatch(pad: Pad, route: Route, frame = -1, late = 0): void {
    this.ready.set(pad.id, placeOf(route));
    for (const messages of patchMessages(route.channel, midiOf(pad), pad.ccControls ?? [])) {
      this.to(route, messages, frame, late);
    }
    if (frame < 0) this.onPatch();
  }

  /** In ms. Notes come with it in their frames. */
  private lateness(pad: Pad): number {
    return this.desk().rig.midiLatencyComp + midiOf(pad).delay;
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
        this.glide(event, route);
        this.raise(event.track, event.handle, route, [noteOn(route.channel, event.note, event.velocity)], event.frame);
        return;
      }
      case 'noteOff':
        this.letGo(({ by }) => by === event.handle, event.frame);
        this.endGlides(event.frame);
        return;
      case 'control':
        this.move(event);
        return;
      case 'patch':
        this.kit = event.kit;
        this.ready.clear();
        this.patchKit(event.kit, event.frame);
        return;
      case 'panic':
        this.panic();
        return;
      default:
        if (event.kind !== 'clock') this.runs = event.kind === 'start';
        this.endGlides(event.frame);
        this.sync(event.kind, event.frame);
    }
  }

  /** An instrument glides into the notes of all tracks that play it, until one comes that does not. */
  private glide({ track, glide, frame }: MidiOut & { readonly kind: 'noteOn' }, route: Route): void {
    const message = controller(route.channel, GLIDE, glide ? 127 : 0);
    const held = this.held.get(keyOf(route, raisedBy(message)!));
    if (glide !== (held?.by === 'glide')) this.raise(track, 'glide', route, [message], frame, -GLIDE_AHEAD);
  }

  /** Without music the last note of an instrument is the last to glide. */
  private endGlides(frame: number): void {
    if (this.runs) return;
    const notes = [...this.held.values()].filter(({ by }) => typeof by === 'number');
    const sounding = new Set(notes.map(placeOf));
    this.letGo((held) => held.by === 'glide' && !sounding.has(placeOf(held)), frame);
  }

  /** Sends what will have to be let go. */
  private raise(track: TrackId, by: Held['by'], route: Route, messages: readonly Bytes[], frame = -1, late = 0): void {
    const own = raisedBy(messages[0]);
    const raised = own && typeof by === 'number' ? { ...own, note: by } : own;
    if (raised) this.hold({ ...route, track, by, raised });
    this.to(route, messages, frame, late, raised);
  }

  private hold(one: Held): void {
    if (one.raised.up) this.held.set(keyOf(one, one.raised), one);
    else this.held.delete(keyOf(one, one.raised));
  }

  /** A controller under a lane or a modulator: whoever moves it owes its rest. */
  private move({ track, control, value, rest, frame }: MidiOut & { readonly kind: 'control' }): void {
    const pad = this.padOf(track);
    const route = this.routeOf(pad);
    if (!pad || !route) return;
    const messages = movedControl(route.channel, control, value);
    const raised: Raised = {
      what: raisedBy(messages[0])?.what ?? `${route.channel} control ${control}`,
      up: rest !== null && value !== rest,
      rest: rest === null ? [] : movedControl(route.channel, control, rest),
    };
    this.hold({ ...route, track, by: 'music', raised });
    // What an early track asks for was read ahead.
    this.to(route, messages, frame, Math.max(0, this.lateness(pad)), raised);
  }

  private letGo(which: (held: Held) => boolean, frame = -1): void {
    for (const [key, held] of [...this.held]) {
      if (!which(held)) continue;
      this.held.delete(key);
      this.to(held, held.raised.rest, frame, 0, { ...held.raised, up: false });
    }
  }

  /** The audio thread is gone or asleep: nobody will end what it has begun. */
  release(): void {
    this.runs = false;
    this.letGo(({ by }) => by !== 'hand');
    this.flush();
  }

  private patchKit(kit: KitId, frame = -1, device: string | null = null): void {
    const { pads } = this.desk().project.kits[kit] ?? { pads: {} };
    // A channel takes its programs in the order in which they are sent, and the earliest track needs its own first.
    for (const pad of Object.values<Pad>(pads).toSorted((a, b) => this.lateness(a) - this.lateness(b))) {
      const route = this.routeOf(pad);
      if (!route || (device !== null && route.device !== device)) continue;
      this.sendPatch(pad, route, frame, this.lateness(pad) - PATCH_AHEAD);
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
  through(track: TrackId, messages: readonly Bytes[]): void {
    const route = this.routeOf(this.padOf(track));
    if (!route) return;
    const onChannel = ([status, ...data]: Bytes) => [(status & 0xf0) | (route.channel - 1), ...data];
    this.raise(track, 'hand', route, messages.map(onChannel));
    this.flush();
  }

  /** Bank, program and knobs of one track, or of a whole kit. */
  patch(of: { readonly track: TrackId } | { readonly kit: KitId }): void {
    if ('kit' in of) this.patchKit(of.kit);
    else {
      const pad = this.padOf(of.track);
      const route = this.routeOf(pad);
      if (pad && route) this.sendPatch(pad, route);
    }
    this.flush();
  }

  /** After an undo or a redo: what a hand sets, the view sends itself. */
  restore(before: Project): void {
    for (const pad of allPads(this.desk().project)) {
      const old = findPad(before, pad.id);
      const route = old && old !== pad ? this.routeOf(pad) : null;
      if (!old || !route) continue;
      const [was, is] = [old, pad].map((one) => patchMessages(route.channel, midiOf(one), one.ccControls ?? []));
      const changed = is.filter((messages) => !was.some((one) => `${one}` === `${messages}`));
      // A program brings its own knobs.
      const all = changed.some((messages) => messages.some(([status]) => status >> 4 === 0xc));
      for (const messages of all ? is : changed) this.to(route, messages);
      if (all) this.onPatch();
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
    this.letGo(({ track, device, channel }) => {
      const route = this.routeOf(this.padOf(track));
      return route?.device !== device || route.channel !== channel;
    });
    this.flush();
  }

  /** While the music plays a track has its program and knobs wherever it is sent to. */
  catchUp(): void {
    const { pads } = (this.runs && this.kit && this.desk().project.kits[this.kit]) || { pads: {} };
    for (const pad of Object.values<Pad>(pads)) {
      const route = this.routeOf(pad);
      if (route && this.ready.get(pad.id) !== placeOf(route)) this.sendPatch(pad, route);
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
    return [...new Map(routes.flatMap((route) => (route ? [[placeOf(route), route]] : []))).values()];
  }

  private panic(): void {
    const routes = this.routes();
    this.letGo(() => true);
    for (const route of routes) this.to(route, silence(route.channel));
  }
}
