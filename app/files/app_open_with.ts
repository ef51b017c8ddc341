// A file from outside that the user opened with the app. The platform keeps it until the view can take it in.

import type { OpenAnswer } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';

export class AppOpenWith {
  /** At the start and at every return to the app. What comes while a file is taken in waits for its turn. */
  _checkPendingOpen(this: PelmatraApp): Promise<void> {
    const taken = this._pendingOpens.then(async () => {
      while (await this._takePendingOpen());
    });
    this._pendingOpens = taken.catch(() => {});
    return taken;
  }

  /** The service hands each file over once. False when there is no other to ask for. */
  async _takePendingOpen(this: PelmatraApp): Promise<boolean> {
    const service = globalThis.FileStorePlugin;
    // Before its seed the store has nothing to land a file in.
    if (!service?.consumePendingOpen || !this._storeSeeded) return false;
    const pending = await service.consumePendingOpen();
    if (!pending.ok) {
      console.error('[open-with] could not read the file', pending.message);
      this._openAlertDialog('Could not open the file', pending.message);
      return false;
    }
    const { file } = pending;
    if (!file) return false;
    const opened = await this._underLoadVeil(() => this.engine.fileOpen(file.fd, file.name ?? ''));
    const landed = opened.ok && opened.held ? await this._settleHeldProject() : opened;
    if (landed) await this._followOpenedFile(landed);
    // Behind a project the page starts anew.
    return landed?.kind !== 'project';
  }

  /** The engine holds a project back over unsaved changes. Null when it was let go. */
  async _settleHeldProject(this: PelmatraApp): Promise<OpenAnswer | null> {
    const land = await this._askUnsaved();
    const settled = await this._underLoadVeil(() => this.engine.fileOpenHeld(land));
    return land ? settled : null;
  }

  async _followOpenedFile(this: PelmatraApp, landed: OpenAnswer): Promise<void> {
    if (!landed.ok) {
      this._alertFileError('Could not open the file', landed);
      return;
    }
    const dropped = Array.isArray(landed.dropped) ? landed.dropped : [];
    const seen = Promise.all([this._reportDroppedFields(dropped), this._reportLostSamples('load', landed.lost)]);
    if (landed.kind === 'project') {
      // The page is loaded anew, and would take the reports away.
      await seen;
      await this._finishProjectImport();
      return;
    }
    this._followNewPattern(() => {
      this._showNewPattern();
      if (landed.track) this._selectPad(landed.track);
      this._scheduleSave();
    });
  }
}

installMixin(AppOpenWith);
