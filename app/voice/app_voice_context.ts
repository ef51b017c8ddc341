// A track's voice as the form edits it.

import { type ParamMap, padParamValue, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { VoiceEditContext, VoiceWriter } from './voice_context';

/**
 * Binds the voice form to one track. The id is fixed when the context is made, but several
 * callbacks look up the position again, as the track may have moved since.
 */
export class AppVoiceContext {
  /** `pad` writes the track's parameters. Without `track` it is the selected one. */
  _padVoiceCtx(
    this: PelmatraApp,
    pad: VoiceWriter,
    p: ParamMap,
    kitPad: ParamMap,
    machineType: string,
    track?: TrackId | null,
  ): VoiceEditContext {
    const id = track ?? this._selTrack;
    const position = this._viewedPos(id);
    // Without a position, NaN is passed in place of a real one.
    const valueIn = (params: ParamMap, key: string) => padParamValue(params, position ?? Number.NaN, key);
    // Read from the store at each call; if the track has no entry there, the parameters given at
    // the start stand in.
    const paramsNow = () => this._snapPad(this._viewedPos(id) ?? -1)?.params ?? kitPad;
    const checkpoint = () => this._checkpoint();
    return {
      pad,
      p,
      kitPad,
      position,
      machine: machineType,
      track: id,
      channelControls: true,
      isOverride: false,
      value: (key) => valueIn(p, key),
      // Unlike `value`, which reads the parameters handed over at the start, this sees later
      // edits.
      valueNow: (key) => valueIn(paramsNow(), key),
      paramsNow,
      laneLocked: (key) => this._isParamLaneLocked(this._viewedPos(id), key),
      ccConfig: (key, min, max) => this._padCCConfig(id, key, min, max),
      touch: (key, on) => {
        if (this.playing) this._setParamTouch(id, key, on);
      },
      recordPoint: (key, value) => {
        // Turning a knob leaves no automation point unless there is a track and live recording is
        // running.
        if (!id || !this._isLiveRecording()) return;
        this._liveKnobDragging = true;
        this._recordKnobPoint(id, key, Number(value));
      },
      recordEnd: (key) => this._endKnobRecording(id, key),
      knobUndo: () => this._knobUndo(),
      pushUndo: checkpoint,
      checkpoint,
      afterControl: () => {},
    };
  }
}

installMixin(AppVoiceContext);
