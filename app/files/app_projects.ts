// The project as a whole: saved to a file, loaded from one, begun anew, left. Whether anything is unsaved is the
// engine's answer alone, so a change counts wherever it came from.

import { platform } from '../engine/platform';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { Exported } from './app_files';
import { allDone } from './under_way';

export class AppProjects {
  /** Answers what was saved, if anything was. A second tap joins the save under way: it may take its time to show. */
  async _fileExport(this: PelmatraApp): Promise<Exported | null | false> {
    if (!this._fsAvailable()) return false;
    this._projectExport ??= this._exportProject().finally(() => {
      this._projectExport = null;
    });
    return this._projectExport;
  }

  async _exportProject(this: PelmatraApp): Promise<Exported | null> {
    // What the user sees is what the file holds.
    await this._saveState();
    return this._fsExport('project', 'Save Project', this._snapMeta().name || 'Project', null);
  }

  /** Runs what would throw the project away. A second tap, before the engine has answered, is not asked about too. */
  async _confirmIfUnsaved(this: PelmatraApp, action: () => void): Promise<void> {
    if (this._unsavedInQuestion) return;
    this._unsavedInQuestion = true;
    let allowed = false;
    try {
      allowed = await this._mayGo();
    } finally {
      this._unsavedInQuestion = false;
    }
    if (allowed) action();
  }

  /** Whether the project may be thrown away. `letGo`: the user has said so already. */
  async _mayGo(this: PelmatraApp, letGo = false): Promise<boolean> {
    // What is still being written would end with the page, and counts as unsaved until it is there.
    const written = await this._openWaitDialog(
      allDone(),
      'Still saving',
      'This goes on as soon as the file is written.',
    );
    if (!written) return false;
    // A knob turned a moment ago counts, and so does a name.
    this._sendAllInHand();
    return !(await this.engine.unsavedChanges()) || letGo || this._askUnsaved();
  }

  /**
   * Discard holds for the project, a save for what it wrote. What has come meanwhile, as by a turn of a knob, is asked about
   * too.
   */
  async _askUnsaved(this: PelmatraApp): Promise<boolean> {
    const wish = await this._showUnsavedDialog();
    if (wish === 'cancel' || (wish === 'save' && !(await this._fileExport()))) return false;
    return this._mayGo(wish === 'discard');
  }

  _showUnsavedDialog(this: PelmatraApp): Promise<'save' | 'discard' | 'cancel'> {
    return this._openDialog<'save' | 'discard' | 'cancel'>({
      title: 'Unsaved changes',
      message: 'Save changes before continuing?',
      buttons: [
        { label: 'Cancel', value: 'cancel' },
        { label: 'Discard', value: 'discard' },
        { label: 'Save', class: 'knob-dialog-ok', value: 'save' },
      ],
      cancel: 'cancel',
    });
  }

  /** Clipboards and preferences stay: copy, New, paste works. */
  _newProject(this: PelmatraApp): void {
    this._releaseAllLatched();
    if (this.playing) this._stop();
    // No document stands for the engine's own fresh one.
    this.engine.loadProject('null');
    this._projectRefused = false;
    this._holdViewPattern(null);
    this._registerCurrentSlotViews();
    this.songPlayMode = false;
    this._refreshSongModePlay();
    this._setSongRow(null);
    this._pendingCheckpoint = false;
    this.selectedStep = -1;
    this.sidebarMode = 'pattern';
    this._resetStepCache();
    // Whatever reads the store waits for the fresh project.
    this._refreshFromStore(() => {
      this._applyKitNames(this._currentKit());
      this._bgSave();
      this._renderWhole();
      this._afterStoreReconcile(() => this._renderWhole());
    });
  }

  /** Another project has taken the place of the shown one, and the page goes on. */
  _showReplacedProject(this: PelmatraApp): void {
    this._releaseAllLatched();
    this._exitEnvEdit();
    this._exitAutomationEdit();
    this._exitSampleEdit();
    this._letGoOfStep();
    this._refreshFromStore(() => {
      this._adoptSlotFromMeta();
      // The first pull brought the old pattern's cells.
      this._refreshFromStore(() => {
        this._revalidateHeldIds();
        if (!this._trackIdAt(0)) this.sidebarMode = 'pattern';
        this._resetStepCache();
        this._applyKitNames(this._currentKit());
        this._renderWhole();
        this._scheduleStoreViewRefresh();
      });
    });
  }

  _renderWhole(this: PelmatraApp): void {
    this.render();
    this._refreshPadMuteClasses();
    this._refreshPatternSelect();
    if (this.songViewActive) this._renderSongView();
  }

  async _fileImport(this: PelmatraApp): Promise<void> {
    const letGo = await this.engine.unsavedChanges();
    // While one looks for the file, a controller may turn a knob.
    const question = async () => ((await this._mayGo(letGo)) ? false : null);
    if (await this._fsImport('project', 'Load Project', null, false, question)) await this._finishProjectImport();
  }

  /** The view starts anew on what was saved: after a refused save that is the project from before. */
  async _finishProjectImport(this: PelmatraApp): Promise<void> {
    // The question below says it.
    this._saveErrorAlerted = true;
    const saved = await this._underLoadVeil(() => this._saveState());
    if (saved && !saved.ok && saved.refused) {
      const why = `It could not be saved (${saved.detail}), so the previous project stays.`;
      await this._openAlertDialog('Could not keep the loaded project', why);
    } else if (saved && !saved.ok && (await this._askUnkept())) {
      this._showReplacedProject();
      this._setActiveView('sequencer');
      return;
    }
    this._reloadView();
  }

  /** Whether to go on with a project that is only in memory; otherwise the one from before comes back. */
  _askUnkept(this: PelmatraApp): Promise<boolean> {
    return this._openDialog<boolean>({
      title: 'Could not keep the loaded project',
      message: `${this._whyUnsaved()}\n\nYou can play it all the same, or go back to the project from before.`,
      buttons: [
        { label: 'Go back', value: false },
        { label: 'Play it', class: 'knob-dialog-ok', value: true },
      ],
      cancel: true,
    });
  }

  _reloadView(): void {
    location.reload();
  }

  _quit(this: PelmatraApp): void {
    const host = platform();
    if (host?.exitApp) {
      host.exitApp();
      return;
    }
    // A tab closes only when a script opened it; when it did, nothing is left to show the alert.
    window.close();
    setTimeout(() => this._openAlertDialog('Please close this tab to quit'), 200);
  }
}

installMixin(AppProjects);
