// After a run that ended badly: what the engine brought back, said once, and the project as it was before, kept in
// Settings until the player has decided.

import type { RecoveryPin } from '../engine/audio_engine_plugin';
import { installMixin, type PelmatraApp } from '../shell/app';
import { pinWhen } from '../shell/wording';
import { createEl, textEl } from '../ui';
import { recoveredText } from './report_texts';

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

  /** Stands above everything else in Settings, and only while there is something to go back to. */
  async _renderRecoverySection(this: PelmatraApp, container: HTMLElement): Promise<void> {
    const asked = ++this._recoveryAsked;
    const pins = await this.engine.recoveryPins();
    // The screen may have been left or drawn again meanwhile, and that drawing asked for itself.
    if (pins.length === 0 || asked !== this._recoveryAsked || !container.isConnected) return;
    const section = this._settingsSection(container, 'Recovery');
    container.insertBefore(section, container.children[1]);
    textEl(
      'div',
      'midi-latency-info',
      'The app closed unexpectedly and restored your unsaved changes. If anything looks wrong, you can go back to how ' +
        'the project was just before that happened.',
      section,
    );
    const row = () => createEl('div', { class: 'midi-row' }, section);
    const offer = (parent: HTMLElement, label: string, press: () => void) =>
      this._settingsButton(parent, label, press).classList.add('knob-dialog-btn');
    for (const pin of pins) {
      const copy = row();
      textEl('span', 'midi-setting-label', `Before recovery — ${pinWhen(pin.at)}`, copy);
      offer(copy, 'Revert to this', () => this._revertToPin(pin));
    }
    offer(row(), pins.length > 1 ? 'Discard all recovery saves' : 'Discard the recovery save', () =>
      this._discardPins(),
    );
  }

  async _discardPins(this: PelmatraApp): Promise<void> {
    const what =
      'This permanently deletes the saved copies from before recovery — you won’t be able to go back to them.';
    if (!(await this._openConfirmDialog('Discard recovery saves', what, true, 'Discard'))) return;
    await this.engine.recoveryDismiss();
    if (this.activeView === 'settings') this._renderMidiSetup();
  }

  /** Loads the copy as a project file would be, unsaved changes asked about first. */
  _revertToPin(this: PelmatraApp, { name }: RecoveryPin): void {
    this._confirmIfUnsaved(async () => {
      if (!(await this._importSource('project', { pin: name }))) return;
      this._adoptInstalledSlot();
      this._setActiveView('sequencer');
      this._scheduleSave();
    });
  }
}

installMixin(AppRecovery);
