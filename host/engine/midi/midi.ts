/** Outside instruments and controllers: joins the rig, what arrives and what leaves. */
import { boundMidiDevice } from '../../../vocabulary';
import type { Door } from '../door';
import type { MidiRig } from '../midi_rig';
import type { ProjectStore } from '../store/store';
import { choicesOf, type Desk, hearsAll } from './wiring';

export class Midi {
  private opened = '';

  constructor(
    readonly door: Door,
    private readonly store: ProjectStore,
    readonly rig: MidiRig,
  ) {
    rig.onMoved = () => this.open();
    store.onChange(({ before, after }) => {
      if (before.kits !== after.kits || before.perTrackMidi !== after.perTrackMidi) this.open();
    });
  }

  private get desk(): Desk {
    return { project: this.store.project, rig: this.rig.rig, devices: this.rig.devices };
  }

  /** Opens the ports that something needs, and lets all others go. */
  private open(): void {
    const { desk } = this;
    const choices = choicesOf(desk);
    const bound = (ids: ReadonlySet<string>, out: boolean) =>
      [...ids].flatMap((id) => boundMidiDevice(desk.devices, id, out)?.key ?? []);
    const all = desk.devices.filter(({ inputs }) => inputs > 0).map(({ key }) => key);
    const inputs = hearsAll(desk) ? all : bound(choices.inputs, false);
    const outputs = bound(choices.outputs, true);
    const opened = JSON.stringify([inputs, outputs]);
    if (choices.inputs.size + choices.outputs.size > 0 && desk.devices.length === 0) this.door.tell('wantMidi');
    if (opened === this.opened) return;
    this.opened = opened;
    this.door.tell('openMidi', inputs, outputs);
  }
}
