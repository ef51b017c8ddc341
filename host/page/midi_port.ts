/** The MIDI devices of a browser, which only a page may see. Without MIDI, or without leave, there are none. */
import type { Bridge } from './bridge';

interface Device {
  readonly name: string;
  readonly manufacturer: string;
  inputs: number;
  outputs: number;
}

export class MidiPort {
  private access: MIDIAccess | null = null;

  constructor(private readonly bridge: Bridge) {
    void this.openIfGranted();
  }

  /** Asks for nothing: leave that was given before is used, a question waits until something needs the answer. */
  private async openIfGranted(): Promise<void> {
    if (!navigator.requestMIDIAccess) return;
    try {
      const leave = await navigator.permissions.query({ name: 'midi' as PermissionName });
      if (leave.state !== 'granted') return;
      this.access = await navigator.requestMIDIAccess();
      this.access.onstatechange = () => this.report();
      this.report();
    } catch {
      // Refused, or a browser that cannot say: everything works without.
    }
  }

  /** Ports of one name and maker are one device. */
  private report(): void {
    const access = this.access;
    if (!access) return;
    const devices = new Map<string, Device>();
    const count = (port: MIDIPort, side: 'inputs' | 'outputs') => {
      if (port.state !== 'connected') return;
      const name = port.name ?? '';
      const manufacturer = port.manufacturer ?? '';
      const key = `${manufacturer}\n${name}`;
      const device = devices.get(key) ?? { name, manufacturer, inputs: 0, outputs: 0 };
      device[side]++;
      devices.set(key, device);
    };
    for (const port of access.inputs.values()) count(port, 'inputs');
    for (const port of access.outputs.values()) count(port, 'outputs');
    this.bridge.notice('midiDevices', [...devices.values()]);
  }
}
