// A step's own sound, laid over its track's: the form of a voice edits it key by key, and marks what differs. Every edit
// names one part and leaves the rest to the store, which may have changed it meanwhile.

import {
  type AtCell,
  type AtPart,
  activeParamsFor,
  type EditAt,
  type EditRest,
  type ParamMap,
  type ParamValue,
  padParamValue,
  resolveStepConfig,
} from '../../vocabulary';
import type { StepTarget } from '../grid/app_step_edits';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { DenseStep } from '../store/compose';
import { OVERLAY_CLEARED, type OverlayPath } from '../store/overlay';
import { Knob } from '../ui';
import { sameValue } from './step_override';
import type { VoiceEditContext } from './voice_context';

/** What an edit will have set, by paths within the override. */
export type OverridePreview = readonly (readonly [path: OverlayPath, value: unknown])[];

const MACHINES: readonly unknown[] = ['drum', 'mono', 'poly'];
const NOTHING: ParamMap = Object.freeze({});

export class AppStepOverride {
  /** Without a preview where only the store knows what will come of it. */
  _emitOverrideEdit<Op extends EditAt<AtCell>>(
    this: PelmatraApp,
    target: StepTarget,
    op: Op,
    fields: EditRest<Op, AtCell>,
    previews?: OverridePreview | null,
  ): void {
    const { pattern, track, step } = target;
    const sets = previews?.map(([path, value]) => [['voiceOverride', ...path], value] as const);
    const ticket = sets ? this._stepPreview(target, sets) : null;
    this._emitSlotTrackEdit(op, pattern, track, { step, ...fields } as EditRest<Op, AtPart>, ticket);
  }

  _setOverrideParam(this: PelmatraApp, target: StepTarget, key: string, value: ParamValue): void {
    const previews: [OverlayPath, unknown][] = [[['voice', 'params', key], value]];
    if (!this._stepAt(target)?.voiceOverride) previews.push([['enabled'], true]);
    this._emitOverrideEdit(target, 'setStepOverrideParam', { name: key, value }, previews);
    // With the write, not the gesture: a control may write its neighbour's key.
    this._refreshOverrideMark(key, target);
  }

  _clearOverrideParam(this: PelmatraApp, target: StepTarget, key: string): void {
    const previews = [[['voice', 'params', key], OVERLAY_CLEARED]] as const;
    this._emitOverrideEdit(target, 'clearStepOverrideParam', { name: key }, previews);
  }

  _overrideOverlay(step: DenseStep | null): ParamMap {
    return step?.voiceOverride?.voice?.params ?? NOTHING;
  }

  /** A MIDI track stays one, whatever its steps say. */
  _overrideMachine(this: PelmatraApp, overlay: ParamMap): string {
    const own = this.padTypes[this.selectedPad];
    return own !== 'midi' && MACHINES.includes(overlay.padType) ? String(overlay.padType) : own;
  }

  /** The sound that the step plays. */
  _overrideParams(this: PelmatraApp, step: DenseStep | null): ParamMap {
    const overlay = this._overrideOverlay(step);
    const params = resolveStepConfig(this._padParams(this.selectedPad), overlay);
    return { ...params, padType: this._overrideMachine(overlay) };
  }

  _overrideActiveParams(this: PelmatraApp, step: DenseStep | null): ReadonlySet<string> {
    return activeParamsFor(this._overrideParams(step), this.selectedPad);
  }

  _overrideVoiceCtx(this: PelmatraApp, step: DenseStep): VoiceEditContext {
    const target = this._stepTarget();
    const position = this._viewedPos(target.track);
    const overlay = this._overrideOverlay(step);
    const own = this._padParams(this.selectedPad);
    const effective = this._overrideParams(step);
    const value = (key: string) =>
      Object.hasOwn(overlay, key) ? overlay[key] : padParamValue(own, position ?? Number.NaN, key);
    // Nothing is heard until the step plays, so every movement is a plain edit.
    const write = (key: string, next: ParamValue) => this._setOverrideParam(target, key, next);
    const checkpoint = () => this._checkpoint();
    return {
      pad: { setParam: write, setParamSmooth: write, setParamStepped: write },
      p: effective,
      kitPad: effective,
      position,
      machine: String(effective.padType),
      track: target.track,
      channelControls: step.voiceOverride?.channelLevel === true,
      isOverride: true,
      value,
      valueNow: value,
      // A step's own value wins over the track's lanes, and no controller reaches it.
      laneLocked: () => false,
      ccConfig: () => null,
      touch: () => {},
      recordPoint: () => {},
      recordEnd: () => {},
      knobUndo: () => ({ onBeforeChange: checkpoint, onRelease: () => {} }),
      pushUndo: checkpoint,
      checkpoint,
      afterControl: (control, key) => this._decorateOverrideControl(control, key, target),
    };
  }

  _refreshOverrideMark(this: PelmatraApp, key: string, target: StepTarget): void {
    const control = this._overrideCtrlByKey?.get(key);
    if (control) this._decorateOverrideControl(control, key, target);
  }

  /** Marks a control whose value is the step's own, and gives a knob its way back. */
  _decorateOverrideControl(this: PelmatraApp, control: Knob | Element, key: string, target: StepTarget): void {
    const step = this._stepAt(target);
    if (!step) return;
    this._overrideCtrlByKey?.set(key, control);
    const element = control instanceof Knob ? control.el : control;
    element.classList.toggle('voice-overridden', this._isOverridden(step, key));
    if (control instanceof Knob) control.onReset = () => this._resetOverrideControl(target, key);
  }

  /** Also at the track's value when only the step has such a control at all. */
  _isOverridden(this: PelmatraApp, step: DenseStep, key: string): boolean {
    const own = this._padParams(this.selectedPad);
    if (this._stepOnlyParams(step, own).has(key)) return true;
    const overlay = this._overrideOverlay(step);
    return Object.hasOwn(overlay, key) && !sameValue(overlay[key], padParamValue(own, this.selectedPad, key));
  }

  /** What the step's sound uses and its track's does not. Kept for the hundred controls of a form. */
  _stepOnlyParams(this: PelmatraApp, step: DenseStep, own: ParamMap): ReadonlySet<string> {
    const known = this._stepOnlyKnown;
    if (known?.step === step && known.own === own) return known.keys;
    const track = this._padActiveParams(this.selectedPad);
    const keys = new Set([...this._overrideActiveParams(step)].filter((key) => !track.has(key)));
    this._stepOnlyKnown = { step, own, keys };
    return keys;
  }

  _resetOverrideControl(this: PelmatraApp, target: StepTarget, key: string): void {
    const step = this._stepAt(target);
    if (step && !Object.hasOwn(this._overrideOverlay(step), key)) return;
    this._checkpoint();
    this._clearOverrideParam(target, key);
    this._drawStepView();
  }
}

installMixin(AppStepOverride);
