// A controller has moved something. The sound has followed already; here the value goes into the store, in batches, and
// the knob on the screen turns without the panel being drawn anew.

import { ctrlKind, type KitId, MOD_CC_FIELDS, SYNC_DIVISIONS, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { Knob } from '../ui';

/** Every write is an edit, a save and a new picture of the store. */
const WRITE_EVERY_MS = 150;

const SLOWEST_FIRST = SYNC_DIVISIONS.map(({ label }) => label).reverse();

/** What is stored for a field whose knob counts in other units. */
function storedField(isEnv: boolean, field: string, value: number): number | string {
  if (isEnv) return value;
  if (field === 'speed') return 1 / Math.max(value, 0.000001);
  if (field !== 'syncDiv') return value;
  return SLOWEST_FIRST[Math.min(SLOWEST_FIRST.length - 1, Math.max(0, Math.round(value)))];
}

/** A knob that a later render has taken off the screen would be drawn for nobody. */
const onScreen = <K extends Pick<Knob, 'el'>>(knob: K | undefined): K | null => (knob?.el.isConnected ? knob : null);

export class AppReflection {
  _trackOnScreen(this: PelmatraApp, track: TrackId | null): boolean {
    return track !== null && this.sidebarMode === 'pad' && track === this._selTrack;
  }

  /** Written at once, and by the modulator's id: two values sent before the store answers cannot undo each other. */
  _applyModParamCc(
    this: PelmatraApp,
    track: TrackId | null,
    isEnv: boolean,
    modId: number,
    fieldId: number,
    value: number,
  ): void {
    const field = MOD_CC_FIELDS[fieldId];
    if (!field || !track || !modId || !this._trackHome(track)) return;
    const mod = [isEnv ? 'env' : 'lfo', modId] as const;
    this._emitEdit('setModField', { pad: track, mod, field, value: storedField(isEnv, field, value) }, null, 'turned');
    this._moveModKnobInPlace(track, isEnv, modId, field, value);
  }

  /** Another track's modulator may have the same id. */
  _moveModKnobInPlace(
    this: PelmatraApp,
    track: TrackId,
    isEnv: boolean,
    modId: number,
    field: string,
    value: number,
  ): boolean {
    const knob = track === this._selTrack && onScreen(this._modKnobByKey?.get(this._modCcKey(isEnv, modId, field)));
    if (!knob) return false;
    if (knob.values) knob.setDiscreteIndex(Math.round(value));
    else knob.setValue(value);
    return true;
  }

  // Knobs of an instrument's controllers

  _reflectPadCcKnob(this: PelmatraApp, track: TrackId | null, kindName: string, address: number, value: number): void {
    if (!track || !this._trackHome(track)) return;
    const kind = ctrlKind(kindName).name;
    this._pendingCcKnob ??= new Map();
    const controls = this._pendingCcKnob.get(track) ?? new Map();
    this._pendingCcKnob.set(track, controls.set(`${kind}:${address}`, { kind, address, value }));
    this._scheduleCcKnobPaint();
    this._ccKnobFlushTimer ??= setTimeout(() => {
      this._ccKnobFlushTimer = null;
      this._flushPendingCcKnobs();
    }, WRITE_EVERY_MS);
  }

  /** However fast values come, a knob is drawn once a frame. */
  _scheduleCcKnobPaint(this: PelmatraApp): void {
    if (this._ccKnobPaintPending) return;
    this._ccKnobPaintPending = true;
    requestAnimationFrame(() => {
      this._ccKnobPaintPending = false;
      for (const [track, controls] of this._pendingCcKnob ?? []) {
        if (!this._trackOnScreen(track)) continue;
        for (const { kind, address, value } of controls.values()) this._moveCcKnobInPlace(track, kind, address, value);
      }
    });
  }

  _flushPendingCcKnobs(this: PelmatraApp): boolean {
    const pending = this._pendingCcKnob;
    if (!pending?.size) return false;
    this._pendingCcKnob = null;
    let missing = false;
    for (const [pad, controls] of pending) {
      for (const { kind, address, value } of controls.values()) {
        this._emitEdit('upsertPadCcControl', { pad, kind, ccNum: address, value }, null, 'turned');
        if (this._trackOnScreen(pad) && !this._moveCcKnobInPlace(pad, kind, address, value)) missing = true;
      }
    }
    // The store is only now making that knob.
    if (missing) this._afterStoreReconcile(() => this._scheduleUnaskedSidebarRender());
    return true;
  }

  // Parameters of a voice

  _reflectVoiceParam(this: PelmatraApp, track: TrackId | null, paramId: number, value: number): void {
    const name = this.engine.paramNameById(paramId);
    if (!name || !track || !this._trackHome(track)) return;
    this._pendingParamReflect ??= new Map();
    this._pendingParamReflect.set(`${track}:${name}`, { pad: track, name, value });
    this._paramReflectTimer ??= setTimeout(() => {
      this._paramReflectTimer = null;
      this._flushPendingParamReflect();
    }, WRITE_EVERY_MS);
  }

  /** The edit says that the value came from the sound, which may be further by now and is not to be pulled back. */
  _flushPendingParamReflect(this: PelmatraApp): boolean {
    const pending = this._pendingParamReflect;
    if (!pending?.size) return false;
    this._pendingParamReflect = null;
    let missing = false;
    for (const { pad, name, value } of pending.values()) {
      this._emitEdit('reflectKitParam', { pad, name, value }, null, 'turned');
      if (this._trackOnScreen(pad) && !this._moveVoiceKnobInPlace(pad, name, value)) missing = true;
    }
    if (missing) this._scheduleUnaskedSidebarRender();
    return true;
  }

  _moveVoiceKnobInPlace(this: PelmatraApp, track: TrackId, name: string, value: number): boolean {
    const knob = this._voiceKnobTrack === track && onScreen(this._voiceKnobByParam?.get(name));
    if (!knob) return false;
    knob.setValue(value);
    return true;
  }

  // Effects of a kit

  /** The kit that sounds, which need not be the one on the screen. */
  _reflectKitFxParam(this: PelmatraApp, kitId: KitId | null, paramId: number, value: number): void {
    const name = this.engine.globalParamNameById(paramId);
    if (!name || !kitId) return;
    this._pendingKitFxReflect ??= new Map();
    this._pendingKitFxReflect.set(`${kitId}:${name}`, { kitId, name, value });
    this._kitFxReflectTimer ??= setTimeout(() => {
      this._kitFxReflectTimer = null;
      this._flushPendingKitFxReflect();
    }, WRITE_EVERY_MS);
  }

  _flushPendingKitFxReflect(this: PelmatraApp): boolean {
    const pending = this._pendingKitFxReflect;
    if (!pending?.size) return false;
    this._pendingKitFxReflect = null;
    for (const { kitId, name, value } of pending.values()) {
      this._emitEdit('reflectKitFxParam', { kitId, name, value }, null, 'turned');
      if (kitId === this._curKitId()) onScreen(this._kitFxKnobByKey.get(name))?.setValue(value);
    }
    return true;
  }
}

installMixin(AppReflection);
