/** Outside instruments and controllers: joins the rig, what arrives and what leaves. */
import { boundMidiDevice, playheadTrail, type TrackId } from '../../../vocabulary';
import type { Arrival } from '../../../vocabulary/bridge';
import type { Road } from '../../sound/transport/road';
import type { Door } from '../door';
import type { MidiRig } from '../midi_rig';
import type { ProjectStore } from '../store/store';
import { findPad } from '../store/tree';
import { Master } from './master';
import { Outcomes } from './outcomes';
import { Receiver, type Scene } from './receiver';
import { Sender } from './sender';
import { choicesOf, type Desk, hearsAll } from './wiring';

export class Midi {
  readonly outcomes = new Outcomes();
  readonly sender: Sender;
  readonly receiver: Receiver;
  private readonly master: Master;
  /** The last message that was no clock: its bytes in one number, its device, and how many there have been. */
  readonly received = { last: 0, device: 0, count: 0 };
  /** Whether leave to use devices was wished for because one is chosen. */
  private wanted = false;
  private opened = '';
  private settings = '';
  /** The devices that are heard, and how many ports each has. */
  private listening: ReadonlyMap<string, number> = new Map();
  private speaking: readonly string[] = [];
  private listensToAll = false;

  constructor(
    readonly door: Door,
    private readonly store: ProjectStore,
    private readonly road: Road,
    readonly rig: MidiRig,
  ) {
    this.sender = new Sender(
      () => this.desk,
      (departures) => door.tell('sendMidi', departures),
    );
    this.receiver = new Receiver(road, this.sender, this.outcomes, () => this.scene());
    this.master = new Master(road, this.outcomes, () => {
      const { pattern, songRow, fence } = playheadTrail(road.frame());
      return { ...this.desk, playing: pattern, inSong: songRow !== null, fence };
    });
    this.sender.onPatch = () => road.send('outsidePatched');
    road.onMidi = (events) => this.sender.play(events);
    road.onBreak = () => this.sender.release();
    rig.onMoved = () => this.settle();
    store.onChange(({ before, after, origin }) => {
      if (before.kits !== after.kits || before.perTrackMidi !== after.perTrackMidi) this.settle();
      if (origin.kind === 'history') this.sender.restore(before);
    });
    door.on('midiIn', (arrival) => this.hear(arrival));
  }

  private get desk(): Desk {
    return { project: this.store.project, rig: this.rig.rig, devices: this.rig.devices };
  }

  private scene(): Scene {
    const { project } = this.store;
    const { pattern: playing } = playheadTrail(this.road.heard());
    const viewed = project.cursor.currentSongPattern;
    const kitId = project.patterns.find(({ id }) => id === (playing ?? viewed))?.kitId ?? null;
    const [, track = '', step = -1, recording = false, playThrough = false, silentStepEntry = false] =
      this.road.setting('setUiSelection') ?? [];
    return {
      ...this.desk,
      kitId,
      kit: kitId && project.kits[kitId],
      selected: track ? findPad(project, track) : null,
      playing,
      viewed,
      step,
      recording: Boolean(recording),
      playThrough: Boolean(playThrough),
      silentStepEntry: Boolean(silentStepEntry),
    };
  }

  private hear(arrival: Arrival): void {
    const [key, status, first, second, at, heard] = arrival;
    const device = this.rig.devices.find((one) => one.key === key);
    if (!device) return;
    const { midiClockInId, midiProgramChangeInId } = this.rig.rig;
    const is = (choice: string) => boundMidiDevice(this.rig.devices, choice, false) === device;
    // Clock and active sensing come without end and tell nobody anything.
    if (status !== 0xf8 && status !== 0xfe) {
      Object.assign(this.received, { last: (status << 16) | (first << 8) | second, device: device.id });
      this.received.count++;
    }
    if (status >= 0xf0) {
      if (is(midiClockInId)) this.master.hear(status, first, second, at, heard);
      return;
    }
    if (is(midiProgramChangeInId) && this.master.pick(status, first, second)) return;
    const late = performance.timeOrigin + performance.now() - at;
    this.receiver.hear(device, arrival, Math.max(0, late));
  }

  /** What the view has not heard of yet. From then on it may see a stop, too. */
  drain(): number[] {
    this.road.stopUnseen = false;
    return this.outcomes.drain();
  }

  /** Bank, program and knobs of one track, or of the current kit. */
  patch(track: TrackId | null): void {
    const kit = this.scene().kitId;
    if (track) this.sender.patch({ track });
    else if (kit) this.sender.patch({ kit });
  }

  /** While it is on every device is heard: a learn waits for an instrument that is only played otherwise. */
  listenToAll(on: boolean): void {
    this.listensToAll = on;
    this.settle();
  }

  /** The project, the rig or the devices are others. */
  private settle(): void {
    this.sender.settle();
    this.receiver.settle();
    this.master.settle();
    this.open();
    this.sender.catchUp();
    this.tellAudio();
  }

  /** Opens the ports that something needs, and lets all others go. */
  private open(): void {
    const { desk } = this;
    const choices = choicesOf(desk);
    const bound = (ids: ReadonlySet<string>, out: boolean) =>
      [...ids].flatMap((id) => boundMidiDevice(desk.devices, id, out)?.key ?? []);
    const all = desk.devices.filter(({ inputs }) => inputs > 0).map(({ key }) => key);
    const inputs = this.listensToAll || hearsAll(desk) ? all : bound(choices.inputs, false);
    const outputs = bound(choices.outputs, true);
    if (choices.inputs.size + choices.outputs.size > 0 && !this.wanted) {
      this.wanted = true;
      this.door.tell('wantMidi');
    }
    const ports = new Map(inputs.map((key) => [key, desk.devices.find((one) => one.key === key)?.inputs ?? 0]));
    // Two of a kind are one device, and nobody knows whose keys are down when one of them leaves.
    for (const [key, before] of this.listening) if ((ports.get(key) ?? 0) < before) this.receiver.leave(key);
    this.listening = ports;
    const opened = JSON.stringify([inputs, outputs]);
    if (opened === this.opened) return;
    this.opened = opened;
    this.door.tell('openMidi', inputs, outputs);
    const kit = this.scene().kitId;
    for (const key of outputs) if (!this.speaking.includes(key)) this.sender.greet(key, kit);
    this.speaking = outputs;
  }

  /** What the audio thread has to know to be on time. */
  private tellAudio(): void {
    const { midiLatencyComp: delay, midiCcRate, midiCcTail, midiSyncDevices } = this.rig.rig;
    const clocked = midiSyncDevices.filter(({ sendClock }) => sendClock);
    const settings = {
      delay,
      clock: clocked.length > 0,
      clockEarly: Math.max(0, ...clocked.map(({ delayMs }) => -(delay + delayMs))),
      controlRate: midiCcRate,
      controlTail: midiCcTail,
    };
    const text = JSON.stringify(settings);
    if (text === this.settings) return;
    this.settings = text;
    this.road.send('setMidiOut', settings);
  }
}
