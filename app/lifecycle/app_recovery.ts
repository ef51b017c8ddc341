// What the engine has kept aside, as the project was before a run that ended badly. It is said once, and stays in Settings
// until the player has decided.

import type { RecoveryPin } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { pinWhen } from '../shell/wording';
import { createEl, textEl } from '../ui';
import { discardText, pinOrigin, pinsExplained, recoveredText } from './report_texts';

export class AppRecovery {
  async _reportRecovered(this: PelmatraApp, changes: number): Promise<void> {
    console.info(`[boot] recovered ${changes} change(s) from the log`);
    const text = recoveredText(changes, await this.engine.lastExitReason());
    if (text) await this._reportAfterPaint(text.title, text.message);
    else console.info('[boot] restored after an app update — no dialog');
  }

  _reportFellBackToPrev(this: PelmatraApp): void {
    console.error('[boot] the newest save was unreadable — loaded the previous one');
    this._reportAfterPaint(
      'Recovered an earlier version',
      'The most recent save could not be read, so the one before it was loaded.\n\n' +
        'Anything you changed just before closing the app last time may be missing. Check your project before carrying on.',
    );
  }

  /** Whether to open the project that two starts have broken off with. */
  _askToOpenAgain(this: PelmatraApp): Promise<boolean> {
    console.error('[boot] two starts broke off');
    return this._openDialog<boolean>({
      title: 'Open your project again?',
      message:
        'The app closed twice in a row soon after it had begun to open it. If that goes on, the project may hold more than ' +
        'this device can carry.\n\nYou can begin another one instead. Yours is then kept as a copy: look for “Recovery” in ' +
        'Settings.',
      buttons: [
        { label: 'Begin another', value: false },
        { label: 'Open it again', class: 'knob-dialog-ok', value: true },
      ],
      cancel: true,
    });
  }

  /** Known before Settings opens, which would jump if its first section came late. */
  async _askForPins(this: PelmatraApp): Promise<void> {
    const pins = await this.engine.recoveryPins();
    if (JSON.stringify(pins) === JSON.stringify(this._recoveryPins)) return;
    this._recoveryPins = pins;
    if (this.activeView === 'settings') this._renderMidiSetup();
  }

  /** Stands above everything else in Settings, and only while there is something to go back to. */
  _renderRecoverySection(this: PelmatraApp, container: HTMLElement): void {
    const pins = this._recoveryPins;
    this._askForPins();
    if (pins.length === 0) return;
    const section = this._settingsSection(container, 'Recovery');
    for (const text of pinsExplained(pins)) textEl('div', 'midi-latency-info', text, section);
    const row = () => createEl('div', { class: 'midi-row' }, section);
    const offer = (parent: HTMLElement, label: string, press: () => void) =>
      this._settingsButton(parent, label, press).classList.add('knob-dialog-btn');
    for (const pin of pins) {
      const copy = row();
      // A damaged one tells no time, and there is nothing to go back to.
      const isWhole = pin.at > 0;
      textEl('span', 'midi-setting-label', pinOrigin(pin) + (isWhole ? ` — ${pinWhen(pin.at)}` : ''), copy);
      if (isWhole) offer(copy, 'Revert to this', () => this._revertToPin(pin));
    }
    offer(row(), pins.length > 1 ? 'Discard all recovery saves' : 'Discard the recovery save', () =>
      this._discardPins(),
    );
  }

  async _discardPins(this: PelmatraApp): Promise<void> {
    const what = discardText(this._recoveryPins);
    if (!(await this._openConfirmDialog('Discard recovery saves', what, true, 'Discard'))) return;
    await this.engine.recoveryDismiss();
    await this._askForPins();
  }

  /** Loads the copy as a project file would be, unsaved changes asked about first. */
  _revertToPin(this: PelmatraApp, { name }: RecoveryPin): void {
    this._confirmIfUnsaved(async () => {
      if (!(await this._importSource('project', { pin: name }))) return;
      this._showReplacedProject();
      this._setActiveView('sequencer');
      this._scheduleSave();
    });
  }
}

installMixin(AppRecovery);
