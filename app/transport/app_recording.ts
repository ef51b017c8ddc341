// Live recording. The engine places notes and knob movements where they were played; the view arms it, tells it how, and
// brings in what it has placed.

import type { TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { byId, light, textEl } from '../ui';
import { feedbackDevice } from './feedback';

const RECORD_REDRAW_MS = 120;
const BEAT_FLASH_MS = 90;
const HINT_MS = 12_000;

export class AppRecording {
  _toggleRecord(this: PelmatraApp): void {
    this.recording = !this.recording;
    light(byId('record-btn'), this.recording);
    if (this.recording) {
      this._maybeShowMidiThruHint();
      this._pushRecordConfig();
    } else this._endAllRecordStrokes();
    // The metronome follows the record arm, and must not wait for the next frame.
    this._pushUiSelectionToNative();
    this._refreshAutoRecordArmed();
  }

  /** The engine knows how late its output and MIDI out are; naming that here would cancel it out. */
  _pushRecordConfig(this: PelmatraApp): void {
    this.engine.setRecordConfig(this.recordQuantize, 0, this._autoRecordMode === 'overdub');
  }

  _pushMetronomeConfig(this: PelmatraApp): void {
    const { recordMetronome, recordLeadingClicks, metronomeLevel, metronomeAccent } = this;
    this.engine.setMetronomeConfig(recordMetronome, recordLeadingClicks, metronomeLevel, metronomeAccent);
  }

  /** Asked by a knob as it is dragged: on, a parameter that a lane owns is recorded instead of refused. */
  _isLiveRecording(this: PelmatraApp): boolean {
    return this.playing && this.recording && this.engine.autoRecordAvailable();
  }

  _refreshAutoRecordArmed(this: PelmatraApp): void {
    document.body.classList.toggle('auto-recording', this._isLiveRecording());
  }

  /** The drag's undo entry comes before its first point, or undo would leave the points behind. */
  _recordKnobPoint(this: PelmatraApp, track: TrackId, key: string, value: number): void {
    this._maybeCheckpoint();
    this.engine.recordParamPoint(track, key, value, this._gestureNow()?.id);
  }

  /** Whether a track takes in controllers as they move. The Record button has no part in that. */
  _ccRecordLive(this: PelmatraApp): boolean {
    return this.playing && this._snapPads().some(({ midi }) => midi?.record);
  }

  _endAllRecordStrokes(this: PelmatraApp): void {
    this.engine.recordEndAll();
    this._drainBehindEngine();
  }

  _drainRecordedEdits(this: PelmatraApp): void {
    if (this._recDrainPending) return;
    this._recDrainPending = true;
    const answered = () => {
      this._recDrainPending = false;
    };
    this.engine.drainRecordedEdits((placed) => {
      answered();
      if (placed > 0) this._showRecorded();
    }, answered);
  }

  /** Only rows can have moved, and a rebuilt grid would lose the finger that plays. */
  _showRecorded(this: PelmatraApp): void {
    this._refreshFromStore(() => {
      if (!this._patchStepRows(byId('steps-area'))) this._scheduleStepsAreaRender();
      this._refreshPatternSelect();
      this._refreshKeyboardSelection();
    });
    if (this._selTrack) this._scheduleRecordRedraw(this._selTrack);
    this._scheduleSave();
  }

  _scheduleRecordRedraw(this: PelmatraApp, track: TrackId): void {
    if (this._autoRecordRedrawTimer !== null) return;
    this._autoRecordRedrawTimer = setTimeout(() => {
      this._autoRecordRedrawTimer = null;
      if (this._automationEditState && !this.portraitMode) this._refreshAutomationEditor();
      else if (this.sidebarMode !== 'pad' || this._selTrack !== track) return;
      // A new panel would take the knob from under the finger that records.
      else if (this._liveKnobDragging) this._autoCurveRedraw();
      else if (byId('sidebar')?.classList.contains('hidden') === false) this._scheduleUnaskedSidebarRender();
    }, RECORD_REDRAW_MS);
  }

  /** Once a page, since nothing is filtered: the player alone knows what the instrument does with notes. */
  _maybeShowMidiThruHint(this: PelmatraApp): void {
    if (this._midiThruHintShown || !this._midiAvailable) return;
    const { midiInputId: inputId, midiOutputId: outputId } = this;
    const tracks = this._snapPads().map((_, place) => this._padMidi(place));
    const device = feedbackDevice({ inputId, outputId }, tracks);
    if (!device) return;
    this._midiThruHintShown = true;
    const text =
      `Recording from "${this._midiDisplayName(device)}", which this project also sends to. If the device has USB MIDI ` +
      'Thru enabled, disable it — otherwise played-back notes echo into the recording.';
    const hint = textEl('div', 'midi-thru-hint', text, document.body);
    hint.addEventListener('click', () => hint.remove());
    setTimeout(() => hint.remove(), HINT_MS);
  }

  _onExtClockBeat(this: PelmatraApp): void {
    const play = byId('play-btn');
    if (!play) return;
    play.classList.add('ext-beat');
    if (this._extBeatTimer !== null) clearTimeout(this._extBeatTimer);
    this._extBeatTimer = setTimeout(() => {
      this._extBeatTimer = null;
      play.classList.remove('ext-beat');
    }, BEAT_FLASH_MS);
  }

  _onExtClockStatus(this: PelmatraApp, bpm: number, locked: boolean): void {
    this._extClock = bpm > 0 ? { bpm, locked } : null;
    this._refreshExtClockRow();
  }
}

installMixin(AppRecording);
