// What every structural change of the project begins with.

import { installMixin, type PelmatraApp } from '../shell/app';

export class AppArrangement {
  /** Held edits leave first: what a gesture wrote must come before the change that follows it in the history. */
  _flushPadQueuedWrites(this: PelmatraApp): void {
    this._flushQueuedEdits();
    this._flushPendingCcCtrlSend();
  }
}

installMixin(AppArrangement);
