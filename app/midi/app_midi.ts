// MIDI devices as the view lists, names and resolves them. The engine owns them: it opens the ports and binds the saved
// choices, by the same rule that the view uses here, so that no select shows a device that is not bound.

import { boundMidiDevice, type MidiDevice } from '../../vocabulary';
import { platform } from '../engine/platform';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, eventManager, textEl } from '../ui';
import { savedDeviceName } from './device_names';

/** How a screen draws the note that a device is taken. */
export interface SendBlockedLook {
  readonly tag: 'p' | 'div';
  readonly text?: string;
  readonly row: string;
  readonly btn: string;
  readonly id: string;
}

export class AppMidi {
  /** The view is made before the engine is on the page; the ready event brings the second and last try. */
  _initMidi(this: PelmatraApp): void {
    this._midiAvailable = this.engine.midiAvailable();
    if (!this._midiAvailable) {
      const host = platform();
      if (!host || this._midiInitRetryArmed) return;
      this._midiInitRetryArmed = true;
      host.onReady(() => this._initMidi());
      return;
    }
    this._pushMidiRig();
    this._initBle();
    this.engine.setMidiDeviceListener(() => this._onMidiDevicesChanged());
    this._refreshMidiDevices();
    this._startMidiUiLoop();
    if (this.activeView === 'settings') this._renderMidiSetup();
  }

  /** A device came or went, or the port to send to was taken or freed. */
  _onMidiDevicesChanged(this: PelmatraApp): void {
    this._refreshMidiDevices(() => {
      if (this.activeView === 'settings') this._renderMidiSetup();
      if (this.sidebarMode === 'pad' && this._midiOutPerTrack()) this._scheduleUnaskedSidebarRender();
    });
  }

  _refreshMidiDevices(this: PelmatraApp, done?: () => void): void {
    if (!this._midiAvailable) {
      done?.();
      return;
    }
    this.engine.midiListDevices((devices) => {
      this._midiDevices = devices ?? [];
      for (const device of this._midiDevices) this._midiNameCache.set(this._midiSelId(device), device.name);
      done?.();
    });
  }

  /** What a saved choice of the device holds. Its name may change with every connection. */
  _midiSelId(device: MidiDevice | null | undefined): string {
    return device?.stableId ?? '';
  }

  _midiDisplayName(this: PelmatraApp, selection: string): string {
    return selection && (this._midiNameCache.get(selection) ?? savedDeviceName(selection));
  }

  /** Null while the device is away. */
  _resolveMidiDevice(this: PelmatraApp, selection: string | null | undefined, needOut: boolean): MidiDevice | null {
    return boundMidiDevice(this._midiDevices, selection, needOut);
  }

  /** The chosen device keeps the saved value, so that choosing it again writes nothing. */
  _midiOptValue(this: PelmatraApp, device: MidiDevice, bound: MidiDevice | null, current: string): string {
    return device === bound ? current : this._midiSelId(device);
  }

  /** Under an Out select: another program holds the device. Draws nothing where that is not so. */
  _renderMidiSendBlocked(this: PelmatraApp, parent: HTMLElement, selection: string, look: SendBlockedLook): void {
    const device = this._resolveMidiDevice(selection, true);
    if (!device?.sendBlocked) return;
    const text = `Another app is using ${device.name}, so nothing can be sent to it. Close that app, then tap Retry.`;
    textEl(look.tag, look.text ?? '', text, parent);
    const retry = textEl('button', look.btn, 'Retry', createEl('div', { class: look.row }, parent));
    retry.id = look.id;
    // A port that opens is a change of devices, and redraws this.
    eventManager.on(retry, 'click', () => this.engine.midiRetryOpen());
  }

  /** Whether incoming MIDI reaches a track at all. */
  _trackListens(this: PelmatraApp, pos: number | null): boolean {
    return pos !== null && (this._midiInSelected() || this._padMidi(pos).noteChannel >= 1);
  }
}

installMixin(AppMidi);
