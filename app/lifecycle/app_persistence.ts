// How the user's work is kept without being asked for: the autosave of the project, whose bytes the engine alone holds,
// and the device preferences, which belong to no project.

import { type SaveOutcome, type TrackId, UNSAVED } from '../../vocabulary';
import { platform } from '../engine/platform';
import { asView, installMixin, type PelmatraApp } from '../shell/app';
import { byId } from '../ui/html';
import { onceAtRest } from '../ui/unasked';
import { PELMATRA_DEFAULT_PROJECT } from './default_project.gen';
import { PREFERENCES_KEY, retireStoredProject, storedProject, storedRecord } from './local_storage';
import { type PreferencesRecord, preferencesRecord, takenPreferences } from './preferences';

/** How long a save waits at most, in milliseconds: for an idle moment, or for quiet where a browser names none. */
const SAVE_WAIT = {
  idle: { stopped: 600, playing: 2500 },
  quiet: { stopped: 500, playing: 2000 },
} as const;

const WHY_UNSAVED: { readonly [reason: string]: string } = {
  [UNSAVED.storageless]:
    'The browser’s storage did not answer, so the app has started without it. A project that you kept here is not ' +
    'shown, and nothing you change now is kept.\n\nReload the page to try again.',
  [UNSAVED.full]:
    'The storage is full, so anything you change from now on exists only while the app is open.' +
    '\n\nMake room on this device, or delete files of yours: Menu → Save lists them, each with ✕. The next change then ' +
    'saves everything.',
};

const BLOCKED =
  'This browser blocks cookies and other data for this page, so nothing that you change here is kept.' +
  '\n\nAllow them for this page, then reload it.';

export class AppPersistence {
  /** After every change of the project or of a preference. A sound that is only tried out is no change yet. */
  _scheduleSave(this: PelmatraApp): void {
    if (this._previewPad) return;
    this._pendingSave = true;
    this._armSave();
    this._scheduleStoreViewRefresh();
  }

  /** One save waits at a time, and each change starts its waiting anew. */
  _armSave(this: PelmatraApp): void {
    this._disarmSave();
    const pace = this.playing ? 'playing' : 'stopped';
    if (typeof requestIdleCallback === 'function') {
      this._saveIdleId = requestIdleCallback(() => this._onSaveDue(), { timeout: SAVE_WAIT.idle[pace] });
    } else this._saveTimer = setTimeout(() => this._onSaveDue(), SAVE_WAIT.quiet[pace]);
  }

  _disarmSave(this: PelmatraApp): void {
    if (this._saveTimer !== null) clearTimeout(this._saveTimer);
    if (this._saveIdleId !== null) cancelIdleCallback(this._saveIdleId);
    this._saveTimer = null;
    this._saveIdleId = null;
  }

  /** During an audition the save stays owed; the end of the audition brings it. */
  _onSaveDue(this: PelmatraApp): void {
    this._saveTimer = null;
    this._saveIdleId = null;
    if (!this._previewPad) this._bgSave();
  }

  /** The track that an open audition owns. */
  get _previewPad(): TrackId | null {
    return asView(this)._previewPadVal;
  }

  set _previewPad(track: TrackId | null) {
    const view = asView(this);
    view._previewPadVal = track;
    if (!track && view._pendingSave) view._armSave();
  }

  /** Ends an open audition without keeping its sound. Who began it finds the field empty and lets it be. */
  _cancelPreviewSession(this: PelmatraApp): void {
    if (!this._previewPad) return;
    this._previewPad = null;
    this.engine.endPreview(false);
  }

  _bgSave(this: PelmatraApp): void {
    this._saveState();
  }

  /** Null when there is nothing to save yet: before its seed the store is empty, and would empty the file too. */
  async _saveState(this: PelmatraApp, verify = false): Promise<SaveOutcome | null> {
    this._pendingSave = false;
    if (!this._storeSeeded) return null;
    this._flushQueuedEdits();
    this._savePrefs();
    return this._persistProject(verify);
  }

  /** `verify` reads the file back, at several times the cost. */
  async _persistProject(this: PelmatraApp, verify: boolean): Promise<SaveOutcome> {
    let saved: SaveOutcome;
    try {
      saved = await this.engine.persistSave(verify);
    } catch (failure) {
      this._noteSaveFailed({ name: String(failure) });
      throw failure;
    }
    if (saved.ok) {
      this._noteSaveSucceeded();
      return { ok: true };
    }
    const detail = saved.detail || 'unknown';
    const refused = Boolean(saved.refused);
    // Declined, with the project on disk as it was: no reason to alarm anybody.
    if (refused) console.error(`[save] REFUSED: ${detail}`);
    else this._noteSaveFailed({ name: detail });
    return { ok: false, refused, detail };
  }

  /** Announced once an outage. */
  _noteSaveFailed(this: PelmatraApp, failure: { readonly name?: string; readonly message?: string }): void {
    this._saveError = { reason: failure.name || failure.message || 'unknown', at: Date.now() };
    console.error('[save] FAILED to write pelmatra_state', failure);
    this._refreshSaveErrorBadge();
    onceAtRest(() => {
      if (this._saveError && !this._saveErrorAlerted) this._showSaveErrorDetails();
    });
  }

  _noteSaveSucceeded(this: PelmatraApp): void {
    if (!this._saveError) return;
    this._saveError = null;
    this._saveErrorAlerted = false;
    this._refreshSaveErrorBadge();
  }

  _refreshSaveErrorBadge(this: PelmatraApp): void {
    byId('save-error-badge')?.classList.toggle('hidden', !this._saveError);
  }

  _showSaveErrorDetails(this: PelmatraApp): Promise<void> {
    this._saveErrorAlerted = true;
    return this._openAlertDialog('Your changes are not being saved', this._whyUnsaved());
  }

  _whyUnsaved(this: PelmatraApp): string {
    if (this._saveError?.reason === UNSAVED.storageless && !navigator.cookieEnabled) return BLOCKED;
    return (
      WHY_UNSAVED[this._saveError?.reason ?? ''] ??
      'The app could not write to its storage, so anything you change from now on exists only while the app is open.' +
        '\n\nYour project itself is fine. Use Menu → Save to write it to a file now, and it is safe again.'
    );
  }

  /** The page is being left and may never come back: saves now, and makes sure of it. */
  _flushSaveNow(this: PelmatraApp): void {
    // A drag that has just paused has sent no edit yet, so no save waits for it.
    const sent = this._flushQueuedEdits();
    // A save that failed is still owed.
    if (!sent && !this._pendingSave && !this._saveError) return;
    this._disarmSave();
    this._saveState(true);
  }

  /** On a phone the app makes a last save while it is paused, with nobody to tell when it fails. */
  async _collectNativeSaveFailure(this: PelmatraApp): Promise<void> {
    const failure = await this.engine.consumeSaveFailure();
    if (failure) this._noteSaveFailed({ name: failure });
  }

  /** The return to the app is the only sign that another file may wait to be opened. */
  _wirePendingOpen(this: PelmatraApp): void {
    platform()?.on('resume', () => this._checkPendingOpen());
    platform()?.on('resume', () => this._collectNativeSaveFailure());
  }

  _prefsBlob(this: PelmatraApp): PreferencesRecord {
    return preferencesRecord(this);
  }

  /** A failure is only logged: the badge means that music is at risk. */
  _savePrefs(this: PelmatraApp): void {
    // The reset has cleared the storage, or another tab has the project: a save on the way out must not bring the old
    // settings back.
    if (this._factoryResetPending || this._passedOn) return;
    try {
      localStorage.setItem(PREFERENCES_KEY, JSON.stringify(this._prefsBlob()));
    } catch (error) {
      console.warn('[save] prefs not written', error);
    }
  }

  /** Once, while the view is made: the preferences, and the project to fall back on. */
  _loadState(this: PelmatraApp): void {
    // A copy, since whoever seeds with it may change it.
    this._loadedProject = storedProject() ?? structuredClone(PELMATRA_DEFAULT_PROJECT);
    const taken = takenPreferences(storedRecord(PREFERENCES_KEY));
    Object.assign(this, taken);
    if (taken.midiRig) this._midiRigJson = JSON.stringify(taken.midiRig);
    platform()?.on('passedOn', () => {
      this._passedOn = true;
    });
    // Painted whatever they are: nothing else shows them, and the first render comes next.
    this._applyShortEdgeMargin();
    this._applyKbFullWidth();
    this._applySignKey();
    if (taken.kbHold !== undefined) this._syncKbHoldToEngine();
    this._syncNoteVelocityToEngine();
  }

  /** Storage gives up an old project only after the engine's file has been written and found to read back. */
  async _migrateToStateFile(this: PelmatraApp): Promise<void> {
    const saved = await this.engine.persistSave(true);
    if (!saved.ok) {
      console.error('[migrate] could not write the project file:', saved.detail);
      if (!saved.refused) this._noteSaveFailed({ name: saved.detail });
      return;
    }
    const kept = await this.engine.persistVerify();
    if (!kept?.ok || kept.source !== 'current') {
      console.error('[migrate] the project file did not read back; local storage is left alone', kept);
      return;
    }
    retireStoredProject(this._loadedProject);
  }
}

installMixin(AppPersistence);
