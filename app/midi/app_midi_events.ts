// The two things in which incoming MIDI still needs the view: the engine is told what is selected and armed, and hands
// back what is to be written or shown. The sound has been made by then.

import {
  ctrlKindWhere,
  MIDI_UI_STRIDE,
  type MidiUiFields,
  type MidiUiName,
  midiUiRecord,
  type PatternId,
  type TrackId,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';

type Handlers = { readonly [N in MidiUiName]: (view: PelmatraApp, fields: MidiUiFields<N>) => void };

const isSet = (flag: number): boolean => Math.round(flag) === 1;
const kindName = (code: number): string => ctrlKindWhere('code', Math.round(code)).name;

/** Where each record goes. One that names nothing any more is dropped by whoever gets it. */
const MIDI_UI_APPLY: Handlers = {
  stepEntry: (view, { pad, step, note, velocity }) =>
    view._applyMidiStepEntry(pad, Math.round(step), Math.round(note), velocity),
  learnResult: (view, { pad, paramId, kind, address }) =>
    view._applyMidiLearnResult(pad, Math.round(paramId), kindName(kind), Math.round(address)),
  padCcKnob: (view, { pad, kind, address, value14 }) =>
    view._reflectPadCcKnob(pad, kindName(kind), Math.round(address), Math.round(value14)),
  paramReflect: (view, { pad, paramId, value }) => view._reflectVoiceParam(pad, Math.round(paramId), value),
  transportState: (view, { playing }) => view._onRemoteTransport(isSet(playing)),
  extClock: (view, { bpm, locked }) => view._onExtClockStatus(bpm, isSet(locked)),
  patternSelect: (view, { pattern, queued }) => view._onRemotePatternSelect(pattern, isSet(queued)),
  modParam: (view, { pad, isEnv, modId, field, value }) =>
    view._applyModParamCc(pad, isSet(isEnv), Math.round(modId), Math.round(field), value),
  extBeat: (view) => view._onExtClockBeat(),
  kitFxReflect: (view, { kitId, paramId, value }) => view._reflectKitFxParam(kitId, Math.round(paramId), value),
};

export class AppMidiEvents {
  /** Tells the engine when any of it changed. It never loses what it was told, not even with its stream. */
  _pushUiSelectionToNative(this: PelmatraApp): void {
    if (!this._midiAvailable) return;
    const track = this._selTrack ?? '';
    // Nobody would see a note enter a step behind Settings, where keys are pressed to look at what arrives.
    const step = this.activeView === 'sequencer' ? this.selectedStep : -1;
    const recordKey = this._uiRecordKey();
    const key = `${track}:${step}:${recordKey}${this.silentStepEntry ? 's' : ''}`;
    if (key === this._lastUiSelKey) return;
    this._lastUiSelKey = key;
    this._lastUiRecordKey = recordKey;
    this.engine.setUiSelection(track, step, this.recording, this.recordPlayThrough, this.silentStepEntry);
  }

  _uiRecordKey(this: PelmatraApp): string {
    return `${this.recording ? 1 : 0}${this.recordPlayThrough ? 1 : 0}`;
  }

  /** Runs for the page's life. Without MIDI input only the record arm is watched, which the metronome follows too. */
  _startMidiUiLoop(this: PelmatraApp): void {
    if (this._midiUiLoopActive) return;
    this._midiUiLoopActive = true;
    let listened = false;
    const tick = () => {
      const listening = this._midiInputConfigured();
      if (listening || this._uiRecordKey() !== this._lastUiRecordKey) this._pushUiSelectionToNative();
      if (listening) this._drainMidiUiEvents();
      // The engine's last word on its clock is never asked for.
      else if (listened) this._onExtClockStatus(0, false);
      listened = listening;
      requestAnimationFrame(tick);
    };
    requestAnimationFrame(tick);
  }

  /** The clock and the Program Change have devices of their own, also while notes come from nowhere. */
  _midiInputConfigured(this: PelmatraApp): boolean {
    if (!this._midiAvailable) return false;
    const { midiInputId, midiClockInId, midiReceiveClock, midiReceiveStartStop, midiProgramChangeInId } =
      this._snapMidi();
    const clock = midiClockInId && (midiReceiveClock || midiReceiveStartStop);
    // An instrument that is only played speaks up when a learn listens to all.
    return Boolean(midiInputId || clock || midiProgramChangeInId || this._learnListenAll);
  }

  _drainMidiUiEvents(this: PelmatraApp): void {
    if (this._midiUiDrainPending) return;
    this._midiUiDrainPending = true;
    const answered = () => {
      this._midiUiDrainPending = false;
    };
    this.engine.drainMidiUiEvents((frame) => {
      // First, so that a handler that throws does not end the draining.
      answered();
      for (let at = 0; frame && at + MIDI_UI_STRIDE <= frame.length; at += MIDI_UI_STRIDE) {
        const record = midiUiRecord(frame, at);
        if (record) (MIDI_UI_APPLY[record.name] as (view: PelmatraApp, fields: object) => void)(this, record.fields);
      }
    }, answered);
  }

  /** A note for the selected step. The engine decided that it is one, and has sounded it. */
  _applyMidiStepEntry(this: PelmatraApp, track: TrackId | null, step: number, note: number, velocity: number): void {
    const pad = this._viewedPos(track);
    if (!track || pad === null || !this._patOf(this._curSlot, pad)?.steps[step]) return;
    this._pushUndo();
    this._stepEntryToggleNote(track, step, note, velocity);
    this._refreshKeyboardSelection();
  }

  /** A Program Change. Queued, it shows in the next playhead frame, and its turn comes as a chain's does. */
  _onRemotePatternSelect(this: PelmatraApp, pattern: PatternId | null, queued: boolean): void {
    if (!pattern || this._patternPos(pattern) < 0 || queued) return;
    // The shown one, too: it takes back what was picked before it.
    if (this._viewHeld()) this._heldPatternSelect = pattern;
    else if (pattern !== this._viewPattern) this._selectSongPattern(pattern);
  }

  /** A control was caught for the dialog that waits for it; for another track's it waits on. */
  async _applyMidiLearnResult(
    this: PelmatraApp,
    track: TrackId | null,
    _paramId: number,
    kind: string,
    address: number,
  ): Promise<void> {
    const armed = this._midiLearnPending;
    if (!armed || armed.track !== track || (track && this._viewedPos(track) === null)) return;
    this._midiLearnPending = null;
    this._clearLearnListenAll();
    if (!armed.onResult) return;
    if (kind !== 'cchr') {
      armed.onResult(kind, address);
      return;
    }
    // Two controllers that come together are no proof of a pair: only the player knows the instrument.
    const question =
      `CC ${address} arrived together with CC ${address + 32} — the way a 14-bit (CC14) controller sends. ` +
      `Map it as 14-bit? "Cancel" maps plain CC ${address}.`;
    const paired = await this._openConfirmDialog('14-bit controller?', question, false, 'Use 14-bit');
    armed.onResult(paired ? 'cchr' : 'cc', address);
  }

  /** Harmless when nothing is armed. */
  _cancelAnyMidiLearn(this: PelmatraApp): void {
    this._clearLearnListenAll();
    const armed = this._midiLearnPending;
    if (!armed) return;
    this._midiLearnPending = null;
    this.engine.cancelMidiLearn();
    armed.onResult?.(null);
  }

  /** Closes the ports that were opened only to learn from. */
  _clearLearnListenAll(this: PelmatraApp): void {
    if (!this._learnListenAll) return;
    this._learnListenAll = false;
    this.engine.setLearnListenAll(false);
  }
}

installMixin(AppMidiEvents);
