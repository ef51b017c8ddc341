// Bluetooth LE MIDI, where the platform has it. The engine searches, links and connects; the view keeps the names of the
// devices that the player wants, says when its dialog is open, and draws the picture that the engine answers.

import type { BlePicture } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, eventManager, textEl, whenFree } from '../ui';

interface StatusWords {
  readonly text: string;
  /** Leads to where it can be changed. */
  readonly button?: string;
}

const BLE_STATUS: Readonly<Record<Exclude<BlePicture['status'], 'ready'>, StatusWords>> = {
  unsupported: { text: 'This phone has no Bluetooth LE, which MIDI needs.' },
  off: { text: 'Bluetooth is off. Turn it on to connect devices.' },
  permission: {
    text: 'Pelmatra needs permission to find Bluetooth devices nearby. It is only used to find MIDI devices.',
    button: 'Allow…',
  },
  blocked: {
    text: 'Permission to find Bluetooth devices nearby was refused. Allow it in Pelmatra’s app settings, under Permissions.',
    button: 'Open app settings',
  },
  location: {
    text: 'Location is off. On this Android version a Bluetooth search needs it on; Pelmatra does not use your location.',
  },
};

const BLE_STATE_TEXT = new Map([
  ['connected', 'Connected'],
  ['connecting', 'Connecting…'],
  ['notFound', 'Not found'],
]);

export class AppBle {
  _initBle(this: PelmatraApp): void {
    this.engine.bleAvailable((available) => {
      this._bleAvailable = available;
      if (!available) return;
      // An engine that lived through a reload may still hold the old page's dialog open.
      this.engine.bleDialog(false);
      this.engine.setBleListener(() => this._refreshBleDialog());
      this._pushBlePrefs();
      if (this.activeView === 'settings') this._renderMidiSetup();
    });
  }

  _pushBlePrefs(this: PelmatraApp): void {
    if (this._bleAvailable) this.engine.bleSetPrefs([...this.bleRemembered], this.bleAuto);
  }

  /** The engine's picture follows, and with it the dialog. */
  _setBlePrefs(this: PelmatraApp, remembered: readonly string[], auto: boolean): void {
    this.bleRemembered = remembered;
    this.bleAuto = auto;
    this._savePrefs();
    this._pushBlePrefs();
  }

  _renderBleRow(this: PelmatraApp, section: HTMLElement): void {
    if (!this._bleAvailable) return;
    const row = createEl('div', { class: 'midi-row midi-btn-row' }, section);
    this._settingsButton(row, 'Bluetooth devices…', () => this._openBleDialog()).id = 'ble-devices-btn';
  }

  async _openBleDialog(this: PelmatraApp): Promise<void> {
    if (this._bleBody?.isConnected) return;
    const closed = this._openDialog<void>({
      title: 'Bluetooth MIDI devices',
      body: (box) => {
        this._bleBody = createEl('div', { class: 'ble-body' }, box);
        const overlay = box.closest('.knob-dialog-overlay');
        if (overlay) overlay.id = 'ble-dialog';
      },
      buttons: [{ label: 'Close', value: undefined }],
      cancel: undefined,
    });
    // An open dialog is what starts the search, and the question for the permission.
    this.engine.bleDialog(true);
    this._refreshBleDialog();
    await closed;
    this._bleBody = null;
    this.engine.bleDialog(false);
  }

  _refreshBleDialog(this: PelmatraApp): void {
    const body = this._bleBody;
    if (!body?.isConnected) return;
    this.engine.bleView((picture) => {
      if (!body.isConnected) return;
      // A search that goes on must not take a button from under the finger.
      whenFree(body, () => this._paintBleDialog(body, picture));
    });
  }

  /** What is drawn is the engine's; what a control changes is computed from the view's own names. */
  _paintBleDialog(this: PelmatraApp, body: HTMLElement, picture: BlePicture): void {
    const { status, auto, scanning, remembered, nearby } = picture;
    eventManager.clean(body);
    body.replaceChildren();
    if (status !== 'ready') {
      const { text = '', button } = BLE_STATUS[status] ?? {};
      this._settingsNote(body, text);
      if (button)
        this._settingsButton(createEl('div', { class: 'midi-row' }, body), button, () => this.engine.bleAllow());
    }
    this._settingsCheck(body, 'Look for remembered devices automatically', 'ble-auto', auto, (on) =>
      this._setBlePrefs([...this.bleRemembered], on),
    );
    this._settingsNote(
      body,
      auto
        ? 'While Pelmatra is open, a remembered device that is not connected is looked for, and connected when it is in ' +
            'range.'
        : 'Remembered devices are looked for only while this window is open.',
    );

    textEl('h3', 'ble-heading', 'Remembered', body);
    if (remembered.length === 0) this._settingsNote(body, 'None yet: tap a device under Nearby to connect it.');
    for (const { name, state } of remembered) {
      const row = createEl('div', { class: 'midi-row' }, body);
      textEl('span', 'midi-setting-label', name, row);
      textEl('span', 'midi-fact', BLE_STATE_TEXT.get(state) ?? '', row);
      const others = () => this.bleRemembered.filter((other) => other !== name);
      this._settingsButton(row, 'Forget', () => this._setBlePrefs(others(), this.bleAuto));
    }

    textEl('h3', 'ble-heading', scanning ? 'Nearby — searching…' : 'Nearby', body);
    if (scanning && nearby.length === 0) {
      this._settingsNote(body, 'Switch the device on, or into its Bluetooth pairing mode.');
    }
    for (const name of nearby) {
      this._settingsButton(createEl('div', { class: 'midi-row' }, body), name, () => {
        if (!this.bleRemembered.includes(name)) this._setBlePrefs([...this.bleRemembered, name], this.bleAuto);
      });
    }
  }
}

installMixin(AppBle);
