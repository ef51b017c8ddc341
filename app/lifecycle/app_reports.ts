// What makes a failure visible afterwards. The engine alone can write durably while the page is failing, and it alone
// knows how the last run ended.

import type { LostSample } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { afterPaint } from './after_paint';
import { type Crash, crashOfError, crashOfRejection, droppedText, exitLine, lostText } from './report_texts';

declare global {
  /** The view whose engine hears of the page's failures: the newest one. */
  var __pelmatraCrashTarget: PelmatraApp | undefined;
  /** The page listens for failures. */
  var __pelmatraCrashArmed: boolean | undefined;
}

/** The first failure is the cause. Those that follow, perhaps in every frame, are its consequences. */
function record(crash: () => Crash): void {
  const view = globalThis.__pelmatraCrashTarget;
  if (!view || view._errorCaptured) return;
  view._errorCaptured = true;
  try {
    view.engine.crashReportView(...crash());
  } catch {
    // A handler of errors that raises one would be called for its own.
  }
}

export class AppReports {
  _installErrorCapture(this: PelmatraApp): void {
    this._errorCaptured = false;
    globalThis.__pelmatraCrashTarget = this;
    if (globalThis.__pelmatraCrashArmed) return;
    globalThis.__pelmatraCrashArmed = true;
    addEventListener('error', (event) => record(() => crashOfError(event)));
    addEventListener('unhandledrejection', (event) => record(() => crashOfRejection(event.reason)));
  }

  async _reportLastExit(this: PelmatraApp): Promise<void> {
    const exit = await this.engine.lastExitReason();
    if (!exit) return;
    const { line, orderly } = exitLine(exit);
    if (orderly) console.info(line);
    else console.warn(line);
  }

  async _loadPendingIncident(this: PelmatraApp): Promise<void> {
    const incident = await this.engine.pendingIncident();
    if (!incident?.at) return;
    this._pendingIncident = incident;
    const { source, kind, message } = incident;
    console.warn(`[report] unreported incident: ${source}/${kind} — ${message || '(no message)'}`);
    this._onPendingIncident();
  }

  /** By the time the page is painted the report may have been sent from Settings. */
  _onPendingIncident(this: PelmatraApp): void {
    afterPaint(() => {
      if (this._pendingIncident) this._openReportDialog(this._pendingIncident);
    });
  }

  /** On a painted page; answered once it has been seen. */
  _reportAfterPaint(this: PelmatraApp, title: string, message: string): Promise<void> {
    return new Promise((seen) => afterPaint(() => this._openAlertDialog(title, message).then(seen)));
  }

  async _reportDroppedFields(this: PelmatraApp, dropped: readonly string[] = []): Promise<void> {
    if (dropped.length === 0) return;
    console.warn('[load] dropped on the way in:', dropped.join('; '));
    await this._reportAfterPaint('Opened with repairs', droppedText(dropped));
  }

  async _reportLostSamples(this: PelmatraApp, what: 'save' | 'load', lost: readonly LostSample[] = []): Promise<void> {
    if (lost.length === 0) return;
    const names = lost.map(({ name, error }) => `${name} (${error})`);
    console.warn(`[samples] ${what}: not carried: ${names.join('; ')}`);
    const title = what === 'save' ? 'Saved without some samples' : 'Some samples are missing';
    await this._reportAfterPaint(title, lostText(what, lost));
  }

  /** The engine offers the incident at every start until it is told. */
  async _dismissIncident(this: PelmatraApp): Promise<void> {
    const incident = this._pendingIncident;
    this._pendingIncident = null;
    if (incident) await this.engine.incidentDismiss(incident.at);
  }
}

installMixin(AppReports);
