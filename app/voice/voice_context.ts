// One voice as its form edits it: a track's own, or the one a step plays instead. The form never asks which.

import type { ParamMap, ParamValue, TrackId } from '../../vocabulary';
import type { DragBracket } from '../store/app_edits';
import type { Knob } from '../ui/knob';
import type { CcConfig } from '../ui/value_dialog';

/** Where values go: one write of one key a call. */
export interface VoiceWriter {
  setParam(key: string, value: ParamValue): void;
  /** A sample of a drag that glides. */
  setParamSmooth(key: string, value: ParamValue): void;
  /** One detent: pitch steps, it does not slide. */
  setParamStepped(key: string, value: ParamValue): void;
}

/**
 * Handlers outlive the render that made them by many turns, so every operation names its track by id and looks the rest
 * up when it is called. `position`, `p` and `value` are the render's own answers.
 */
export interface VoiceEditContext {
  readonly pad: VoiceWriter;
  /** The stored map, or what a step's override makes of it. */
  readonly p: ParamMap;
  readonly kitPad: ParamMap;
  readonly position: number | null;
  readonly machine: string;
  readonly track: TrackId | null;
  /** Whether Level, Pan, sends, Pad FX and compressor act on this voice. */
  readonly channelControls: boolean;
  readonly isOverride: boolean;
  /** What a control shows: what is stored, else what the engine plays. */
  value(key: string): ParamValue | undefined;
  valueNow(key: string): ParamValue | undefined;
  paramsNow?(): ParamMap;
  laneLocked(key: string): boolean;
  ccConfig(key: string, min: number, max: number): CcConfig | null;
  /** The finger is on the control: its lane leaves it alone. */
  touch(key: string, on: boolean): void;
  recordPoint(key: string, value: ParamValue): void;
  recordEnd(key: string): void;
  knobUndo(apply: (value: number) => void, before: () => unknown, knob: () => Knob | null): DragBracket;
  pushUndo(): void;
  checkpoint(): void;
  /** Called with every finished control that edits a key. */
  afterControl(control: Knob | Element, key: string): void;
}
