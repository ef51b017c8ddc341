// What the app does not do yet. Whoever builds an action takes its member out of the class, and the last one deletes this
// file.

import type { KitId, ParamMap, TrackId } from '../../vocabulary';
import type { ModKnobPlace } from '../modulation/modulators';
import { Knob, type KnobOptions, type KnobValue } from '../ui/knob';
import type { CcConfig } from '../ui/value_dialog';
import { installMixin } from './app';

/** Asked by whoever draws a control whose member may still be one of these: a button that does nothing is worse. */
export function isBuilt(member: string): boolean {
  return !Object.hasOwn(AppLater.prototype, member);
}

export class AppLater {
  // Controllers
  _flushPendingCcCtrlSend(): void {}
  _reflectPadCcKnob(_track: TrackId | null, _kind: string, _address: number, _value: number): void {}
  _reflectVoiceParam(_track: TrackId | null, _paramId: number, _value: number): void {}
  _reflectKitFxParam(_kit: KitId | null, _paramId: number, _value: number): void {}
  _padCCConfig(_track: TrackId | null, _param: string, _min: number, _max: number): CcConfig | null {
    return null;
  }
  _kitFxCCConfig(_kit: KitId | null, _param: string, _min: number, _max: number): CcConfig | null {
    return null;
  }
  _renderSidebarPadMidi(_host: HTMLElement, _client: object, _params: ParamMap): void {}
  /** A knob on a field of a modulator, which a controller does not reach yet. */
  _modKnob<V extends KnobValue>(
    container: Element,
    label: string,
    min: number,
    max: number,
    value: V,
    apply: (value: V) => void,
    opts: KnobOptions<V>,
    _place: ModKnobPlace,
  ): Knob<V> {
    return new Knob(container, label, min, max, value, apply, opts);
  }
  _applyModParamCc(_track: TrackId | null, _isEnv: boolean, _mod: number, _field: number, _value: number): void {}
  _flushPendingCcKnobs(): boolean {
    return false;
  }
  _flushPendingParamReflect(): boolean {
    return false;
  }
  _flushPendingKitFxReflect(): boolean {
    return false;
  }

  // Export
  _showExportDialog(_scope: object): void {}
  _showMidiExportDialog(_scope: object): void {}
  _runMidiExport(_scope: object): void {}

  // Start
  _openQuickStartDialog(): void {}
}

installMixin(AppLater);
