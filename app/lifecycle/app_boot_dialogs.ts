// What a start may have to say or to offer over the painted app: that the platform has put a backup in place, with the
// way back to the factory's state, and the quick start.

import { attempt, type RestoreNotice } from '../../vocabulary';
import { platform } from '../engine/platform';
import { installMixin, PelmatraApp } from '../shell/app';
import { afterPaint } from './after_paint';
import { PELMATRA_DEFAULT_PROJECT } from './default_project.gen';

/** Outlives a reload, but not the app: a project that is opened is no new start. */
const QUICK_START_OFFERED = 'pelmatra.quickStartOffered';

export class AppBootDialogs {
  _maybeShowBootDialogs(this: PelmatraApp): void {
    afterPaint(() => {
      const host = platform();
      if (host && !globalThis.AudioEnginePlugin) host.onReady(() => this._askForRestore());
      else this._askForRestore();
    });
  }

  async _askForRestore(this: PelmatraApp): Promise<void> {
    const engine = globalThis.AudioEnginePlugin;
    if (!engine?.takeRestoreNotice) return this._maybeOpenQuickStart();
    // The engine answers once. A question that failed must not take the quick start along.
    await this._afterRestoreQuestion(await engine.takeRestoreNotice().catch(() => null));
  }

  async _afterRestoreQuestion(this: PelmatraApp, notice: RestoreNotice | null): Promise<void> {
    if (notice?.restored === true) await this._openRestoreNotice(notice.madeAt);
    this._maybeOpenQuickStart();
  }

  _maybeOpenQuickStart(this: PelmatraApp): void {
    if (this.hideQuickStart || this._factoryResetPending) return;
    if (attempt(() => sessionStorage.getItem(QUICK_START_OFFERED))) return;
    attempt(() => sessionStorage.setItem(QUICK_START_OFFERED, '1'));
    this._openQuickStartDialog();
  }

  async _openRestoreNotice(this: PelmatraApp, madeAt: number | null): Promise<void> {
    const style = { dateStyle: 'medium', timeStyle: 'short' } as const;
    const made = madeAt && madeAt > 0 ? ` of ${new Date(madeAt * 1000).toLocaleString(undefined, style)}` : '';
    const answer = await this._openDialog<'reset' | 'keep'>({
      title: 'Restored from backup',
      message:
        `Android restored Pelmatra's project and settings from your Google backup${made}. If that is not what you ` +
        'wanted, you can start over from the factory demo instead. Your saved files are not affected.',
      buttons: [
        { label: 'Reset to factory data', class: 'sb-btn-danger', value: 'reset' },
        { label: 'Keep', class: 'knob-dialog-ok', value: 'keep' },
      ],
      cancel: 'keep',
    });
    if (answer === 'reset') await this._confirmFactoryReset();
  }

  async _confirmFactoryReset(this: PelmatraApp): Promise<void> {
    const what =
      'The current project and all settings are replaced by the factory demo, exactly as on a fresh install. ' +
      'This cannot be undone.';
    if (await this._openConfirmDialog('Reset to factory data?', what, true, 'Reset')) await this._factoryReset();
  }

  /** Takes the first start's own road. What cannot be done whole leaves the project and the settings as they were. */
  async _factoryReset(this: PelmatraApp): Promise<void> {
    const { engine } = this;
    if (!globalThis.AudioEnginePlugin?.loadProject || !PELMATRA_DEFAULT_PROJECT) return;
    if (this.playing) this._stop();
    // From here on a page that is left writes no old settings back.
    this._factoryResetPending = true;
    let reloading = false;
    try {
      const before = await engine.saveProject();
      const unsaved = await engine.unsavedChanges();
      const loaded = await engine.loadProject(JSON.stringify(PELMATRA_DEFAULT_PROJECT));
      if (!loaded.ok) {
        this._openAlertDialog('Reset failed', loaded.message || 'The factory demo could not be loaded.');
        return;
      }
      const saved = await engine.persistSave(true);
      if (!saved.ok) {
        if (before && before !== 'null') await engine.loadProject(before, unsaved);
        this._adoptInstalledSlot();
        this._openAlertDialog('Reset failed', saved.detail);
        return;
      }
      attempt(() => localStorage.clear());
      attempt(() => sessionStorage.removeItem(QUICK_START_OFFERED));
      reloading = true;
      PelmatraApp._reload();
    } finally {
      this._factoryResetPending = reloading;
    }
  }
}

installMixin(AppBootDialogs);
