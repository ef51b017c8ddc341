// The form in which a voice is edited, a track's or a step's, its sections in the order in which the sound passes them.

import { OSC_COUNT, type ParamValue } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { type Knob, type KnobHooks, oscModOptions } from '../ui';
import { drawCompressor } from './compressor_section';
import { renderPadFx, renderShaper } from './effect_slot';
import { renderFilter } from './filter_section';
import { mkOscSection } from './oscillator_section';
import { drawOutput } from './output_section';
import type { VoiceEditContext } from './voice_context';
import { VoiceForm } from './voice_form';

export class AppVoiceForm {
  _renderVoiceForm(this: PelmatraApp, host: HTMLElement, ctx: VoiceEditContext): void {
    if (!ctx.isOverride) {
      this._voiceKnobByParam = new Map();
      this._voiceKnobTrack = ctx.track;
    }
    const form = new VoiceForm(this, host, ctx);
    drawOutput(form);
    const sheet = this._sampleSheetRows(ctx);
    for (let n = 1; n <= OSC_COUNT; n++) mkOscSection(form, n, oscModOptions(n), sheet);
    if (sheet) sheet.el.scrollTop = sheet.scroll;
    renderFilter(form, 'Filter 1', 'filter');
    renderShaper(form);
    renderFilter(form, 'Filter 2', 'filter2');
    renderPadFx(form);
    drawCompressor(form);
  }

  /**
   * The one gesture that edits a voice parameter, of a knob or of anything dragged like one. The finger holds off the
   * lane, the first move opens an undo entry, every sample is written and recorded, the lift ends all three.
   */
  _voiceParamGesture(
    this: PelmatraApp,
    ctx: VoiceEditContext,
    key: string,
    write?: ((value: number) => void) | null,
    knobFn?: () => Knob | null,
  ): { apply: (value: number) => void; hooks: KnobHooks } {
    const apply = (value: number) => {
      if (write) write(value);
      else ctx.pad.setParamSmooth(key, value as ParamValue);
      ctx.recordPoint(key, value);
    };
    const bracket = ctx.knobUndo(apply, () => ctx.kitPad[key], knobFn ?? (() => null));
    const hooks = this._knobGrabHooks(
      (on) => ctx.touch(key, on),
      () => ctx.recordEnd(key),
      bracket,
    );
    return { apply, hooks };
  }
}

installMixin(AppVoiceForm);
