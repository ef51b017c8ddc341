// A file from outside that the user opened with the app. The platform keeps it until the view can take it in.

import type { OpenAnswer } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { allDone } from './under_way';

export class AppOpenWith {
  /** At the start and at every return to the app. What comes while a file is taken in waits for its turn. */
  _checkPendingOpen(this: PelmatraApp): Promise<void> {
    const taken = this._pendingOpens.then(() => this._takePendingOpens());
    this._pendingOpens = taken.catch(() => {});
    return taken;
  }

  async _takePendingOpens(this: PelmatraApp): Promise<void> {
    let startsAnew = false;
    try {
      for (let file = await this._nextPendingOpen(); file; file = await this._nextPendingOpen()) {
        const { fd, name } = file;
        this._sendAllInHand();
        const opened = await this._underLoadVeil(() => this.engine.fileOpen(fd, name ?? ''));
        const landed = opened.ok && opened.held ? await this._settleHeldProject() : opened;
        startsAnew ||= landed?.ok === true && landed.kind === 'project';
        if (landed) await this._followOpenedFile(landed, startsAnew);
      }
    } finally {
      // The page is loaded anew with the project, and with what came along and has landed in it.
      if (startsAnew) await this._finishProjectImport();
    }
  }

  /** The service hands each file over once. A project ends the page, and with it whatever is still being written. */
  async _nextPendingOpen(this: PelmatraApp) {
    const service = globalThis.FileStorePlugin;
    // Before its seed the store has nothing to land a file in.
    if (!service?.consumePendingOpen || !this._storeSeeded) return null;
    await allDone();
    const pending = await service.consumePendingOpen();
    if (pending.ok) return pending.file;
    console.error('[open-with] could not read the file', pending.message);
    this._openAlertDialog('Could not open the file', pending.message);
    return null;
  }

  /** The engine holds a project back over unsaved changes. Null when it was let go. */
  async _settleHeldProject(this: PelmatraApp): Promise<OpenAnswer | null> {
    const land = await this._askUnsaved();
    const settled = await this._underLoadVeil(() => this.engine.fileOpenHeld(land));
    return land && settled.dropped !== true ? settled : null;
  }

  async _followOpenedFile(this: PelmatraApp, landed: OpenAnswer, startsAnew: boolean): Promise<void> {
    if (!landed.ok) {
      this._alertFileError('Could not open the file', landed);
      return;
    }
    const seen = Promise.all([this._reportDroppedFields(landed.dropped), this._reportLostSamples('load', landed.lost)]);
    // The page that is loaded anew would take the reports away, and follows by itself.
    if (startsAnew) return void (await seen);
    this._followNewPattern(() => {
      this._showNewPattern();
      if (landed.track) this._selectPad(landed.track);
      this._scheduleSave();
    });
  }
}

installMixin(AppOpenWith);
