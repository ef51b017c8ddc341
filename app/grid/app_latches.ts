// Hold: notes that ring on without a finger. The engine owns them and ends them by its own rules; the view remembers them
// only to paint their keys, so a way that was missed can leave a stale mark but never a ringing voice.

import type { TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { HeldKey } from '../shell/held_keys';

export class AppLatches {
  _kbToggleHold(this: PelmatraApp): void {
    this.kbHold = !this.kbHold;
    this._refreshKeyboardSelection();
    this._syncKbHoldToEngine();
    if (!this.kbHold) this._releaseAllLatched();
    this._scheduleSave();
  }

  /** Notes entered into a step never latch. */
  _kbLatching(this: PelmatraApp): boolean {
    return this.kbHold && this.selectedStep < 0;
  }

  _syncKbHoldToEngine(this: PelmatraApp): void {
    const latching = this._kbLatching();
    if (latching === this._lastKbHoldPushed) return;
    this._lastKbHoldPushed = latching;
    this.engine.setKbHold(latching);
  }

  /** Whether a press on the selected track ends what it latched before. An arpeggiator collects the keys instead. */
  _kbPressDropsLatches(this: PelmatraApp): boolean {
    const pad = this.selectedPad;
    return pad >= 0 && this.padTypes[pad] === 'mono' && !this._arpOn(pad);
  }

  _latchNote(this: PelmatraApp, held: HeldKey | null | undefined): void {
    if (!held?.track) return;
    // One key shows one note: that of another track could never be tapped off.
    this._unlatchNote(held.noteNum);
    this._kbLatched.set(held.noteNum, { track: held.track });
    this._paintRibbon();
  }

  _unpaintLatched(this: PelmatraApp, noteNum: number): void {
    if (this._kbLatched.delete(noteNum)) this._paintRibbon();
  }

  /** The keys of one track. Those of others ring on: a finger may have held them while another track was selected. */
  _forgetLatched(this: PelmatraApp, track: TrackId | null): void {
    for (const [note, latched] of [...this._kbLatched]) if (latched.track === track) this._kbLatched.delete(note);
  }

  /** The engine takes a latched note's own note-off as its end. */
  _unlatchNote(this: PelmatraApp, noteNum: number): void {
    const latched: { track: TrackId } | undefined = this._kbLatched.get(noteNum);
    if (!latched) return;
    if (this.engine.ready) this.engine.noteOffPad(latched.track, noteNum);
    this._unpaintLatched(noteNum);
  }

  _releaseAllLatched(this: PelmatraApp): void {
    if (this._kbLatched.size === 0) return;
    this.engine.releaseKbLatched();
    this._kbLatched.clear();
    this._paintRibbon();
  }
}

installMixin(AppLatches);
