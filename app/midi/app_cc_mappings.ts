// Which control of an outside controller drives which knob, and how one is learned: hold a knob, move the control, done.
// A mapping is stored beside what it drives.

import { type CcMapEntry, type KitId, modCcKey, ownValue, type TrackId } from '../../vocabulary';
import type { ModKnobPlace } from '../modulation/modulators';
import { installMixin, type PelmatraApp } from '../shell/app';
import { type CcConfig, Knob, type KnobOptions, type KnobValue, type Learned } from '../ui';
import { mappingShown, mappingStored } from './cc_mapping';
import { ccMapRange, type MappedKnob } from './cc_range';

/** For a learn whose target is no voice parameter. The engine echoes it and asks nothing of it. */
const NO_PARAM = 0xffff;
const OSC_TUNE = /^osc\dTune$/;

export class AppCcMappings {
  /** A knob on a field of an LFO or envelope, which a controller finds by that field. */
  _modKnob<V extends KnobValue>(
    this: PelmatraApp,
    container: Element,
    label: string,
    min: number,
    max: number,
    value: V,
    apply: (value: V) => void,
    opts: KnobOptions<V> & MappedKnob,
    { track, isEnv, id, field }: ModKnobPlace,
  ): Knob<V> {
    const ccConfig = this._modCCConfig(track, isEnv, id, field, ...ccMapRange(min, max, opts));
    const knob = new Knob(container, label, min, max, value, apply, { ...opts, ccConfig });
    this._modKnobByKey ??= new Map();
    this._modKnobByKey.set(this._modCcKey(isEnv, id, field), knob as unknown as Knob);
    return knob;
  }

  _modCcKey(isEnv: boolean, id: number, field: string): string {
    return modCcKey(isEnv, id, field);
  }

  _padCCConfig(this: PelmatraApp, track: TrackId | null, paramKey: string, min: number, max: number): CcConfig | null {
    return (
      track && { ...this._trackCcConfig(track, paramKey, paramKey, min, max), pitchParam: OSC_TUNE.test(paramKey) }
    );
  }

  _modCCConfig(
    this: PelmatraApp,
    track: TrackId,
    isEnv: boolean,
    id: number,
    field: string,
    min: number,
    max: number,
  ): CcConfig {
    return this._trackCcConfig(track, this._modCcKey(isEnv, id, field), NO_PARAM, min, max);
  }

  /** `param` is what the engine learns for. The track is held by id: a knob is turned long after its render. */
  _trackCcConfig(
    this: PelmatraApp,
    track: TrackId,
    key: string,
    param: string | number,
    min: number,
    max: number,
  ): CcConfig {
    const listens = this._trackListens(this._viewedPos(track));
    return {
      getCtrl: () => {
        const at = this._viewedPos(track);
        return at === null ? null : mappingShown(ownValue(this._padCcMap(at), key) as CcMapEntry | undefined);
      },
      setCtrl: (form) => {
        // The value typed above it leaves first, and takes the dialog's one undo entry.
        this._flushPendingKitParam();
        this._emitPadCcMapEntry(track, key, form && mappingStored(form, min, max));
      },
      beforeAlone: () => this._pushUndo(),
      startLearn: (onResult) => this._viewedPos(track) !== null && this._startLearn(track, param, min, max, onResult),
      cancelLearn: () => this._cancelLearnOf(track),
      learnEnabled: this._midiInOn() && listens,
      inNone: this._midiInNone(),
      inChannelNone: !listens,
      pitchParam: false,
    };
  }

  _kitFxCCConfig(this: PelmatraApp, kitId: KitId | null, paramKey: string, min: number, max: number): CcConfig | null {
    if (!kitId) return null;
    return {
      getCtrl: () => mappingShown(ownValue(this._kitCcMap(), paramKey) as CcMapEntry | undefined),
      setCtrl: (form) => {
        if (!this._flushPendingKitParam()) this._pushUndo();
        if (form) this._emitEdit('setKitCcMapEntry', { kitId, key: paramKey, entry: mappingStored(form, min, max) });
        else this._emitEdit('removeKitCcMapEntry', { kitId, key: paramKey });
        this._renderSidebarAfterEdit();
      },
      startLearn: (onResult) => this._startLearn(null, NO_PARAM, min, max, onResult),
      cancelLearn: () => this._cancelLearnOf(null),
      learnEnabled: this._midiInOn() && (this._midiInSelected() || this.kitInChannel >= 1),
      inNone: this._midiInNone(),
    };
  }

  /** Without a track, for a kit effect. A new learn takes the place of the one before. */
  _startLearn(
    this: PelmatraApp,
    track: TrackId | null,
    param: string | number,
    min: number,
    max: number,
    onResult: Learned,
    outRow = false,
  ): boolean {
    const armed = this.engine.armMidiLearn(track ?? '', param, outRow, min, max);
    if (armed) this._midiLearnPending = { track, onResult };
    return armed;
  }

  _cancelLearnOf(this: PelmatraApp, track: TrackId | null): void {
    if (this._midiLearnPending?.track !== track) return;
    this._midiLearnPending = null;
    this.engine.cancelMidiLearn();
  }

  /** For a row of an instrument's control. What it sends is learned from the instrument itself, on any device. */
  _armCcControlLearn(this: PelmatraApp, track: TrackId, outRow: boolean, onCc: Learned): boolean {
    const at = this._viewedPos(track);
    if (at === null || !this._trackListens(at)) return false;
    if (outRow) {
      this._learnListenAll = true;
      this.engine.setLearnListenAll(true);
    }
    const armed = this._startLearn(track, NO_PARAM, 0, 127, onCc, outRow);
    if (!armed) this._clearLearnListenAll();
    return armed;
  }
}

installMixin(AppCcMappings);
