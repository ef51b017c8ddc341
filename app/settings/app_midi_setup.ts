// The Settings screen: every choice about this device in one column. It is built whole on entering and whenever
// something moves that a single row cannot follow; the fields and the preferences are its only state.

import { BASE_TUNING, clampTo } from '../../vocabulary';
import type { EngineStats } from '../engine/audio_native';
import { installMixin, type PelmatraApp } from '../shell/app';
import { incidentWhen } from '../shell/wording';
import { byId, createEl, eventManager, extClockText, textEl, whenFree } from '../ui';
import { AudioSection } from './audio_section';
import { applicationSection, keyboardSection, metronomeSection, recordSection, uiSection } from './general_sections';
import { midiSections } from './midi_sections';
import { browserFacts } from './stream_texts';

export class AppMidiSetup {
  _renderMidiSetup(this: PelmatraApp): void {
    const screen = byId('midi-setup');
    if (!screen) return;
    // A device that comes or goes must not take a slider from under the finger, nor a button from under a slow click.
    whenFree(screen, () => this.activeView === 'settings' && this._drawMidiSetup(screen));
  }

  _drawMidiSetup(this: PelmatraApp, screen: HTMLElement): void {
    this._cancelAnyMidiLearn();
    const { scrollTop } = screen;
    eventManager.clean(screen);
    screen.replaceChildren();
    textEl('h2', 'midi-title', 'Settings', createEl('div', { class: 'midi-header' }, screen));
    this._renderRecoverySection(screen);
    applicationSection(this, screen);
    uiSection(this, screen);
    keyboardSection(this, screen);
    recordSection(this, screen);
    const audio = new AudioSection(this, screen);
    metronomeSection(this, screen);
    if (this._midiAvailable) {
      midiSections(this, screen, audio);
      this._renderTuningSection(screen);
    } else textEl('div', 'midi-warn', 'MIDI not available.', screen);
    this._renderSupportSection(screen);
    screen.scrollTop = scrollTop;
  }

  _stopAudioStatsHeartbeat(this: PelmatraApp): void {
    if (this._audioStatsTimer !== null) clearInterval(this._audioStatsTimer);
    this._audioStatsTimer = null;
  }

  /** Where a browser owns the stream there is nothing to choose, only to read. */
  _renderBrowserStream(this: PelmatraApp, section: HTMLElement): (frame: EngineStats) => void {
    const fact = (label: string) => {
      const row = createEl('div', { class: 'midi-row' }, section);
      textEl('span', 'midi-setting-label', label, row);
      return textEl('span', 'midi-fact', '…', row);
    };
    const rate = fact('Sample rate');
    const sharing = fact('Sharing mode');
    const queue = fact('Queue depth');
    this._settingsNote(section, 'The browser owns the audio stream; these are what it provides.');
    return (frame) => {
      const facts = browserFacts(frame);
      rate.textContent = facts.rate;
      sharing.textContent = facts.sharing;
      queue.textContent = facts.queue;
    };
  }

  _refreshExtClockRow(this: PelmatraApp): void {
    const row = this._extClockRow;
    if (!row?.isConnected) return;
    const { bpm = 0, locked = false } = this._extClock ?? {};
    row.textContent = `External clock: ${extClockText(bpm, locked)}`;
  }

  _renderTuningSection(this: PelmatraApp, screen: HTMLElement): void {
    const { min, max } = BASE_TUNING;
    this._tuningRow = this._settingsRange(this._settingsSection(screen, 'Tuning'), 'Base tuning (A4, Hz)', {
      min,
      max,
      step: 0.5,
      value: this.baseTuning,
      onBeforeChange: () => this._pushUndo(),
      onChange: (hz) => {
        this._emitEdit('setBaseTuning', { value: clampTo(hz, min, max) });
        // A knob that steps through notes takes them from the tuning when it is made.
        this._renderSidebarAfterEdit();
      },
    });
  }

  /** The tuning is the project's, so that Undo may move it. */
  _refreshTuningRow(this: PelmatraApp): void {
    if (this._tuningRow?.el.isConnected) this._tuningRow.setValue(this.baseTuning);
  }

  _renderSupportSection(this: PelmatraApp, container: HTMLElement): void {
    const section = this._settingsSection(container, 'Support');
    const offer = (text: string, label: string, press: () => void) => {
      this._settingsNote(section, text);
      this._settingsButton(createEl('div', { class: 'midi-row midi-btn-row' }, section), label, press);
    };
    const incident = this._pendingIncident;
    if (incident) {
      const when = incidentWhen(incident.at);
      const waiting = `Pelmatra closed unexpectedly on ${when}. A report about it is still waiting to be sent.`;
      offer(waiting, 'Report that crash…', async () => {
        await this._openReportDialog();
        if (this.activeView === 'settings') this._renderMidiSetup();
      });
      return;
    }
    offer(
      'Something sounding wrong, or behaving oddly? Send me what this device and this project look like. You see the ' +
        'whole report before it goes, and nothing is ever sent on its own.',
      'Report a problem…',
      () => this._openReportDialog(null),
    );
  }
}

installMixin(AppMidiSetup);
