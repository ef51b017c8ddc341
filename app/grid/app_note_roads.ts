// What a note of the ribbon does: it sounds, goes into the selected step, or is recorded. Notes travel as played; what a
// pattern's transpose and scale make of them is the engine's. The sound always leaves first, everything else waits.

import type { PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { HeldKey } from '../shell/held_keys';
import type { Press, PressMarks, Release } from './fingers';
import { firstNote } from './key_layout';
import { type LatchState, latchOnPress, latchOnRelease } from './latches';

const TRIGGER_FLASH_MS = 100;

export class AppNoteRoads {
  /** False: the finger holds nothing. */
  _kbPress(this: PelmatraApp, note: number): PressMarks | false {
    if (this.selectedPad < 0) return false;
    this._initAudio();
    const latch = latchOnPress(this._latchState(this._selTrack, this._kbLatched.has(note)));
    if (latch === 'unlatch') {
      this._unlatchNote(note);
      return false;
    }
    // The engine does the same when the press arrives; the press itself paints the keys.
    if (latch === 'takeOver') this._forgetLatched(this._selTrack);
    return { track: this._selTrack, silent: this._stepEntrySilent() };
  }

  /** A press on the selected track ends nothing on another one, where a finger may still be. */
  _latchState(this: PelmatraApp, track: TrackId | null | undefined, ringing: boolean): LatchState {
    return {
      latching: this._kbLatching(),
      ringing,
      monophonic: track === this._selTrack && this._kbPressDropsLatches(),
    };
  }

  _kbNoteOn(this: PelmatraApp, note: number, { lateMs }: Pick<Press, 'lateMs'>): void {
    const track = this._selTrack;
    if (!track) return;
    if (this.playing && this.recording) {
      const velocity = this._noteVelocity();
      this._triggerPad(track, velocity, undefined, note);
      if (this.engine.recordAvailable()) this.engine.recordNoteOn(track, note, velocity, lateMs);
    } else if (this.selectedStep >= 0) {
      this._triggerKeyboard(note - firstNote(this.octave));
    } else {
      this._triggerPad(track, this._noteVelocity(), undefined, note);
    }
    if (!this._graphOpen) return;
    this._graphNote = note;
    this._requestGraphNoteRender();
  }

  _kbNoteOff(this: PelmatraApp, note: number, { held, slide }: Pick<Release, 'held' | 'slide'>): void {
    if (held.silent) return;
    const latch = latchOnRelease(this._latchState(held.track, this._kbLatched.get(note)?.track === held.track), slide);
    // Also for a note that latches: the engine makes that of the release.
    this._kbReleaseHeld(held);
    if (latch === 'unlatch') this._unpaintLatched(note);
    else if (latch === 'latch') this._latchNote(held);
  }

  /** The release of a held note, on the track that it was pressed on. A silent press has none. */
  _kbReleaseHeld(this: PelmatraApp, held: HeldKey | null | undefined): void {
    if (!held?.track || held.silent) return;
    if (this.engine.ready) this.engine.noteOffPad(held.track, held.noteNum);
    this._kbFinishNote(held.track, held.noteNum);
  }

  /** Gives a recorded note its length. Behind the note-off: where that latches, this waits with it. */
  _kbFinishNote(this: PelmatraApp, track: TrackId, note: number): void {
    if (this.recording && this.engine.recordAvailable()) this.engine.recordNoteOff(track, note);
  }

  /** Whether a press only writes its note into the step. */
  _stepEntrySilent(this: PelmatraApp): boolean {
    return this.silentStepEntry && this.playing && !this.recording && this.selectedStep >= 0;
  }

  /** Puts a key's note into the selected step, or takes it out. */
  _triggerKeyboard(this: PelmatraApp, semitone: number): void {
    const track = this._selTrack;
    if (this.selectedPad < 0 || !track) return;
    const note = firstNote(this.octave) + semitone;
    if (!this._stepEntrySilent()) this._triggerPad(track, this._noteVelocity(), undefined, note);
    this._ribbon.flash(note);
    if (this.selectedStep < 0) return;
    this._pushUndo();
    this._stepEntryToggleNote(track, this.selectedStep, note, this._noteVelocity());
    // Calls leave when this turn ends. Drawing in the next one, still before the frame, holds back no sound.
    queueMicrotask(() => {
      this._refreshKeyboardSelection();
      this._refreshPatternSelect();
    });
  }

  /** The one way a note enters a step by playing, from keys and from controllers. A pitch that is there goes. */
  _stepEntryToggleNote(this: PelmatraApp, track: TrackId, stepIdx: number, noteNum: number, velocity: number): void {
    const pad = this._viewedPos(track);
    if (pad === null) return;
    const pattern = this._viewPattern;
    const step = this._patOf(this._curSlot, pad)?.steps[stepIdx];
    const at = (field: 'active' | 'notes') => this._trackStepPath(track, stepIdx, field);
    const others = step?.notes.filter((note) => note.noteNum !== noteNum) ?? [];
    const added = { velocity, position: 0, length: step?.span || 1, noteNum };
    const leaves = step && others.length < step.notes.length;
    const preview =
      step &&
      this._editPreview(
        this._patternView('steps', pattern),
        // An emptied step stays on the grid while it is edited.
        leaves
          ? [[at('notes'), others]]
          : [
              [at('active'), true],
              [at('notes'), [...others, added]],
            ],
      );
    this._emitSlotTrackEdit('toggleStepNote', pattern, track, { step: stepIdx, noteNum, velocity }, preview);
    // Only the store knows the note by its id, and what else the step holds.
    this._afterStoreReconcile(() => {
      if (this._isSelectedStep(track, stepIdx)) this._drawStepView();
    });
  }

  /** Sounds a note on a track as the user sees it, and answers it. Without a time: now. */
  _triggerPad(
    this: PelmatraApp,
    track: TrackId,
    velocity: number,
    time: number | null | undefined,
    noteNum: number,
  ): number {
    const pad = this._viewedPos(track);
    if (pad === null) return noteNum;
    this._initAudio();
    this._onLFOTrigger(pad);
    this.engine.triggerPad(track, velocity, time, noteNum, null, false, null, this._auditionTargetFor(pad));
    const button = document.querySelector(`.seq-pad-btn[data-pad="${pad}"]`);
    if (button) {
      button.classList.add('triggered');
      setTimeout(() => button.classList.remove('triggered'), TRIGGER_FLASH_MS);
    }
    return noteNum;
  }

  /** What is on the screen is what sounds, whatever the transport plays: its kit, and the step's own voice. */
  _auditionTargetFor(this: PelmatraApp, padIdx: number): { slot: PatternId | null; step: number } {
    return { slot: this._viewPattern, step: padIdx === this.selectedPad ? this.selectedStep : -1 };
  }
}

installMixin(AppNoteRoads);
