// A problem report, after a crash or by the player's own wish. The engine writes it, the dialog shows the whole of it, and
// it leaves the device only by one of the three buttons.

import type { Incident } from '../engine/audio_engine_plugin';
import type { EngineStats } from '../engine/audio_native';
import type { SaveAnswer } from '../files/save_panel';
import { installMixin, type PelmatraApp } from '../shell/app';
import { incidentSentence, reportContainsLine } from '../shell/wording';
import { createEl, eventManager, textEl, wireDialogDismiss } from '../ui';

const UNBUILT = 'The report could not be built.';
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
      const close = () => {
        eventManager.clean(overlay);
        overlay.remove();
        closed();
      };

      textEl('div', 'knob-dialog-title', incident ? 'Pelmatra closed unexpectedly' : 'Report a problem', box);
      const why = incident
        ? incidentSentence(incident)
        : 'This sends me what your device and this project look like right now, so I can work out what went wrong.';
      textEl('div', 'report-dialog-msg', why, box);

      const described = createEl('div', { class: 'report-desc-row' }, box);
      textEl('label', 'report-desc-label', 'Description', described).htmlFor = 'report-description';
      const placeholder = 'What went wrong, and what you were doing when it did.';
      const field = { id: 'report-description', class: 'sb-textarea report-desc-input', rows: 3, placeholder };
      const description = createEl('textarea', field, described);

      const contains = createEl('div', { class: 'report-contains-row' }, box);
      textEl('div', 'report-dialog-msg', reportContainsLine(Boolean(incident?.trace)), contains);
      const view = textEl('button', 'knob-dialog-btn report-view-btn', 'View', contains);
      const payload = textEl('pre', 'report-payload hidden', plain || UNBUILT, box);

      const optIn = createEl('div', { class: 'report-optin-row' }, box);
      const include = createEl('input', { type: 'checkbox', id: 'report-include-project' }, optIn);
      textEl('label', 'report-optin-label', 'Include my project', optIn).htmlFor = include.id;
      const note = (text: string) => textEl('div', 'report-optin-note', text, box);
      note('Helps me reproduce the bug. This is your music — only tick it if you’re happy to share this song with me.');
      const attached = note('With the project attached, fewer apps can accept the report — email is the reliable one.');
      attached.classList.add('hidden');
      let includeProject = false;
      eventManager.on(include, 'change', () => {
        includeProject = include.checked;
        attached.classList.toggle('hidden', !includeProject);
      });

      /** With whatever stands in the description now, a line typed after the preview included. */
      const rebuilt = async () => {
        const typed = description.value.trim();
        const text = typed ? await this._buildReportText(incident, typed) : plain;
        payload.textContent = text || UNBUILT;
        return text;
      };
      eventManager.on(view, 'click', async () => {
        const shown = payload.classList.contains('hidden');
        if (shown) await rebuilt();
        payload.classList.toggle('hidden', !shown);
        view.textContent = shown ? 'Hide' : 'View';
      });

      const buttons = createEl('div', { class: 'knob-dialog-btns report-dialog-btns' }, box);
      const button = (label: string, className: string, press: () => void) =>
        eventManager.on(textEl('button', `knob-dialog-btn ${className}`, label, buttons), 'click', press);
      const dismiss = async () => {
        if (busy) return;
        if (incident) await this._dismissIncident();
        close();
      };
      // A second tap while the first is under way would send it twice.
      let busy = false;
      const act = (deliver: (text: string) => Promise<unknown>) => async () => {
        if (busy) return;
        busy = true;
        try {
          const text = await rebuilt();
          if (!text) await this._openAlertDialog(UNBUILT);
          else if ((await deliver(text)) && incident) await this._dismissIncident();
        } finally {
          close();
        }
      };
      button('Not now', 'report-not-now', dismiss);
      const saving = (text: string) => this._saveReportToFile(text);
      const sending = (mode: 'share' | 'email') => (text: string) => this._sendReport(mode, text, includeProject);
      button('Save to file', 'report-save', act(saving));
      button('Share…', 'report-share', act(sending('share')));
      button('Email it to me', 'report-email knob-dialog-ok', act(sending('email')));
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
    if (!taken) {
      const advice = 'No app on this device offered to take the report. Use "Save to file" and send the file yourself.';
      await this._openAlertDialog('Nothing could open it', advice);
    }
    return taken;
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
