// What the engine has kept aside: the project as it was before a run that ended badly, and what a second tab could not
// keep. It is said once, and stays in Settings until the player has decided.

import { type LiveFileNews, type RecoveryPin, UNSAVED } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { pinWhen } from '../shell/wording';
import { createEl, textEl } from '../ui';
import { copiedText, discardText, pinOrigin, pinsExplained, recoveredText } from './report_texts';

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

  _reportPutAside(this: PelmatraApp): void {
    console.error('[boot] two starts broke off — the project was put aside');
    this._reportAfterPaint(
      'Your project was put aside',
      'The app closed twice in a row while it opened your project. So that it opens at all, it has begun with an empty ' +
        'one.\n\nYour project is kept as a copy: look for “Recovery” in Settings.',
    );
  }

  /** The project may have been open in another tab, and this one comes to its file now. */
  _followLiveFile(this: PelmatraApp, { taken, copied, outdated }: LiveFileNews): void {
    if (outdated) {
      // Whatever has been said of an outage until now, this is another matter.
      this._saveErrorAlerted = false;
      this._noteSaveFailed({ name: UNSAVED.outdated });
      return;
    }
    if (taken) {
      this._arrivals++;
      // The engine lets go of it: it was meant for what stood here before.
      this._sendAllInHand();
      this.engine.followLiveFile();
      this._cancelPreviewSession();
      this._showReplacedProject();
    }
    // What could not be kept until now can be.
    if (this._saveError) this._bgSave();
    if (!copied) return;
    this._askForPins();
    const { title, message } = copiedText(taken);
    this._reportAfterPaint(title, message);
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
    const { _arrivals, _recoveryPins } = this;
    const what = discardText(_recoveryPins);
    if (!(await this._openConfirmDialog('Discard recovery saves', what, true, 'Discard'))) return;
    // There are more by now, or what stood here when one was asked is only a copy any more.
    if (_arrivals !== this._arrivals || _recoveryPins !== this._recoveryPins) return this._discardPins();
    await this.engine.recoveryDismiss();
    await this._askForPins();
  }

  /** Loads the copy as a project file would be, unsaved changes asked about first. */
  _revertToPin(this: PelmatraApp, { name }: RecoveryPin): void {
    this._confirmIfUnsaved(async () => {
      // Another tab may have discarded it.
      if (!(await this._importSource('project', { pin: name }))) return void this._askForPins();
      this._showReplacedProject();
      this._setActiveView('sequencer');
      this._scheduleSave();
    });
  }
}

installMixin(AppRecovery);
