// The knobs of an instrument's controllers. While one turns, its instrument hears it once a frame; the store gets the value
// when the hand rests.

import {
  type CcControl,
  ctrlCurveOf,
  ctrlKind,
  ctrlOutputAddress,
  ctrlRange,
  ctrlTargetString,
  type TrackId,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { eventManager, Knob } from '../ui';
import { ctrlLabel } from '../ui/tables/midi_names';

const keyOf = (track: TrackId, kind: string, address: number): string => `${track}:${kind}:${address}`;

export class AppCcKnobs {
  /** In whichever kit holds the track, as the store has it now. */
  _trackCcControls(this: PelmatraApp, track: TrackId | null): readonly CcControl[] {
    const home = this._trackHome(track);
    return home?.kit.pads?.[home.pos]?.ccControls ?? [];
  }

  /** What each knob sends. A track has no two that send the same. */
  _ccIdentitiesOf(controls: readonly CcControl[], exceptId: CcControl['id'] | null): Set<string> {
    return new Set(controls.flatMap(({ id, kind, ccNum }) => (id === exceptId ? [] : ctrlTargetString(kind, ccNum))));
  }

  /** The kind it listens on. */
  _ctrlInputKind({ inputKind, kind }: CcControl): string {
    return ctrlKind(inputKind || kind).name;
  }

  _renderMidiCCKnobs(this: PelmatraApp, container: HTMLElement, track: TrackId): void {
    const at = this._viewedPos(track);
    if (at === null) return;
    eventManager.clean(container);
    container.replaceChildren();
    this._ccKnobByAddr = new Map();
    const controls = this._padCcControls(at);
    if (controls.length === 0) return;
    const row = this._sbRow(container);
    for (const control of controls) this._mkCcKnob(row, container, track, control);
  }

  /** After an edit has landed. The panel may stand on another area by then: a device came, or the song went on. */
  _redrawMidiCCKnobs(this: PelmatraApp, container: HTMLElement, track: TrackId): void {
    if (container.isConnected) this._renderMidiCCKnobs(container, track);
    else this._scheduleUnaskedSidebarRender();
  }

  /** It holds the control by id: an undo may put another one in its place. */
  _mkCcKnob(this: PelmatraApp, row: HTMLElement, area: HTMLElement, track: TrackId, control: CcControl): void {
    const { id, ccNum, value, name } = control;
    const { lo, hi } = ctrlRange(control);
    const kind = ctrlKind(control.kind).name;
    const turn = (turned: number) => {
      const now = this._trackCcControls(track).find((one) => one.id === id);
      if (!now) return;
      const sent = [track, ctrlKind(now.kind).name, now.ccNum, Math.round(turned)] as const;
      this._sendPadMidiCtrlSmooth(...sent);
      this._emitPadCCControlsDebounced(...sent);
    };
    const bracket = this._knobUndo();
    const knob = new Knob(row, name || ctrlLabel(kind, ccNum), lo, hi, Math.min(hi, Math.max(lo, value)), turn, {
      curve: ctrlCurveOf(control),
      decimals: 0,
      onBeforeChange: bracket.onBeforeChange,
      // The instrument hears the end of the gesture first.
      onRelease: () => {
        this._flushPendingCcCtrlSend();
        this._flushPendingCcControls();
        bracket.onRelease();
      },
      openDialog: () => this._showCCEditDialog(track, id, area),
    });
    this._ccKnobByAddr?.set(keyOf(track, kind, ccNum), knob);
  }

  /** Whether there was a knob to move. */
  _moveCcKnobInPlace(this: PelmatraApp, track: TrackId, kind: string, address: number, value: number): boolean {
    const knob = this._ccKnobByAddr?.get(keyOf(track, kind, address));
    if (!knob?.el.isConnected) return false;
    knob.setValue(value);
    return true;
  }

  _sendPadMidiCtrlSmooth(this: PelmatraApp, track: TrackId, kind: string, address: number, value: number): void {
    if (!this._midiAvailable || !this._trackHome(track)) return;
    this._pendingCcCtrlSend ??= new Map();
    this._pendingCcCtrlSend.set(keyOf(track, kind, address), { pad: track, kind, address, value });
    if (this._ccCtrlSendScheduled) return;
    this._ccCtrlSendScheduled = true;
    requestAnimationFrame(() => this._flushPendingCcCtrlSend());
  }

  _flushPendingCcCtrlSend(this: PelmatraApp): void {
    this._ccCtrlSendScheduled = false;
    const pending = this._pendingCcCtrlSend;
    if (!pending) return;
    this._pendingCcCtrlSend = null;
    for (const { pad, kind, address, value } of pending.values()) this._sendPadMidiCtrl(pad, kind, address, value);
  }

  /** Now. An address from an old file that no message can hold sends at the edge. */
  _sendPadMidiCtrl(this: PelmatraApp, track: TrackId | null, kind: string, address: number, value: number): void {
    if (!this._midiAvailable || !track) return;
    this.engine.sendPadMidiCtrl(track, ctrlKind(kind).code, ctrlOutputAddress(kind, address), value);
  }
}

installMixin(AppCcKnobs);
