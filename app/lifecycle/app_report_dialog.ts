// A problem report, after a crash or by the player's own wish. The engine writes it, the dialog shows the whole of it, and
// it leaves the device only by one of the three buttons.

import type { Incident } from '../../vocabulary';
import type { EngineStats } from '../engine/audio_native';
import type { SaveAnswer } from '../files/save_panel';
import { ABOUT_EMAIL } from '../shell/about';
import { installMixin, type PelmatraApp } from '../shell/app';
import { addDialogButtons, createEl, eventManager, wireDialogDismiss } from '../ui';
import { reportForm, UNBUILT } from './report_form';

/** A stream that never answers must not hold up the report about it. */
const STATS_WAIT_MS = 250;

const whole = (value: number | null | undefined): number => Math.trunc(Number(value ?? 0)) || 0;

export class AppReportDialog {
  /** What only the view and the platform know. */
  async _buildReportInput(this: PelmatraApp, incident: Incident | null, description: string): Promise<object> {
    const { engine } = this;
    const device = await engine.deviceInfo();
    const stats = await new Promise<Partial<EngineStats>>((answer) => {
      engine.getStats((frame) => answer(frame ?? {}));
      setTimeout(() => answer({}), STATS_WAIT_MS);
    });
    const exit = await engine.lastExitReason();
    const underruns = this._xrunWindowSummary();
    return {
      ...device,
      sampleRate: stats.sampleRate || engine.sampleRate || 0,
      bufferMultiplier: this.audioBufMult || 0,
      bufferSize: stats.bufferSize ?? 0,
      framesPerBurst: stats.framesPerBurst ?? 0,
      sharingMode: whole(stats.actualSharing),
      performanceMode: whole(stats.actualPerf),
      channels: whole(stats.actualChannels),
      audioDeviceId: whole(stats.actualDeviceId),
      xrunCount: whole(stats.xrunCount),
      streamRestarts: whole(stats.streamRestartCount),
      cpuPct: whole(stats.cpuPct),
      currentView: this.activeView ?? '',
      transportPlaying: this.playing,
      recording: this.recording,
      xrunWindowSeconds: underruns.seconds,
      xrunWindowCount: whole(underruns.count),
      saveErrorReason: this._saveError?.reason ?? '',
      saveErrorAt: this._saveError?.at ?? 0,
      exit,
      incident,
      description: description.trim(),
    };
  }

  async _buildReportText(this: PelmatraApp, incident: Incident | null, description: string): Promise<string> {
    return this.engine.buildReport(await this._buildReportInput(incident, description));
  }

  /** Answered once the dialog has closed, whichever way. While it is open, or being made, there is no second one. */
  _openReportDialog(this: PelmatraApp, incident: Incident | null = this._pendingIncident): Promise<void> {
    this._reportDialog ??= this._showReportDialog(incident).finally(() => {
      this._reportDialog = null;
    });
    return this._reportDialog;
  }

  async _showReportDialog(this: PelmatraApp, incident: Incident | null): Promise<void> {
    const plain = await this._buildReportText(incident, '');
    await new Promise<void>((closed) => {
      const overlay = createEl('div', { class: 'knob-dialog-overlay' }, document.body);
      const attrs = { class: 'knob-dialog-box report-dialog', role: 'dialog', 'aria-modal': 'true', tabindex: -1 };
      const box = createEl('div', attrs, overlay);
      /** With whatever stands in the description now, a line typed after the preview included. */
      const rebuilt = async () => {
        const typed = form.description();
        const text = typed ? await this._buildReportText(incident, typed) : plain;
        form.show(text);
        return text;
      };
      const form = reportForm(box, incident, rebuilt);
      form.show(plain);

      // From the first press on a button: another would send the report twice.
      let busy = false;
      const close = () => {
        eventManager.clean(overlay);
        overlay.remove();
        closed();
      };
      const dismiss = () => {
        if (busy) return false;
        if (incident) this._dismissIncident();
        close();
        return true;
      };
      const deliver = async (take: (text: string) => Promise<unknown>) => {
        if (busy) return;
        busy = true;
        try {
          const text = await rebuilt();
          if (!text) await this._openAlertDialog(UNBUILT);
          else if (await take(text)) {
            if (incident) await this._dismissIncident();
            close();
          }
        } finally {
          // What nothing has taken is still there, with all that was typed.
          busy = false;
        }
      };
      const send = (mode: 'share' | 'email') => deliver((text) => this._sendReport(mode, text, form.includesProject()));
      const buttons = addDialogButtons(box, [
        { label: 'Not now', class: 'report-not-now', press: dismiss },
        { label: 'Save to file', class: 'report-save', press: () => deliver((text) => this._saveReportToFile(text)) },
        { label: 'Share…', class: 'report-share', press: () => send('share') },
        ...(ABOUT_EMAIL
          ? [{ label: 'Email it to me', class: 'report-email knob-dialog-ok', press: () => send('email') }]
          : []),
      ]);
      buttons[0].parentElement?.classList.add('report-dialog-btns');
      wireDialogDismiss(overlay, dismiss);
      box.focus({ preventScroll: true });
    });
  }

  /** Whether anything on the device took it. With the project only the wish passes: the engine attaches the file. */
  async _sendReport(
    this: PelmatraApp,
    mode: 'share' | 'email',
    text: string,
    includeProject: boolean,
  ): Promise<boolean> {
    if (!globalThis.AudioEnginePlugin?.shareReport) {
      const advice = 'This build cannot open the share sheet. Use "Save to file" and send the file yourself.';
      await this._openAlertDialog('Cannot send from here', advice);
      return false;
    }
    const taken = await this.engine.shareReport(mode, text, includeProject);
    if (taken === false) {
      const advice = 'No app on this device offered to take the report. Use "Save to file" and send the file yourself.';
      await this._openAlertDialog('Nothing could open it', advice);
    }
    return taken === true;
  }

  /** The report alone, whether or not the project was to go along. */
  async _saveReportToFile(this: PelmatraApp, text: string): Promise<SaveAnswer | null | false> {
    if (!this._fsAvailable()) {
      const why = 'This build has no file access, so the report cannot be written to a file.';
      await this._openAlertDialog('Cannot save here', why);
      return false;
    }
    const now = new Date().toISOString().slice(0, 19).replace(/[T:]/g, '-');
    return this._fsSave('report', 'Save report', `pelmatra-report-${now}`, new TextEncoder().encode(text));
  }
}

installMixin(AppReportDialog);
