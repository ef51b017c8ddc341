// Where an oscillator's sound is drawn. No surface holds a value: each reads the store and the engine's last word at every
// draw, and keeps only the wave that it drew last.

import { type ParamMap, padParamValue } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, eventManager, type SelectButton } from '../ui';
import type { VoiceEditContext } from '../voice/voice_context';
import type { SampleMarks } from './marks';
import { samplePeaksAsker } from './peaks_asker';
import { oscFrameOf, oscFrameOptions, oscSampleName, type ReadValue } from './sample_words';
import { paintSampleSurface, type SamplePaint, type SampleSurface, sampleSurfaceSvg } from './surface';
import { sampleColumns } from './wave';

export interface SampleFacts {
  /** As stored. */
  readonly p: ParamMap;
  readonly val: ReadValue;
  readonly pfx: `osc${number}`;
  readonly hash: string;
  readonly name: string;
  /** Frames per cycle of a wavetable, 0 for a sample. */
  readonly cycle: number;
  /** What the oscillator reads: answers of the engine are filed under it. */
  readonly sample: string;
  /** 0 until the engine has told. */
  readonly frames: number;
  readonly rate: number;
  readonly state: string;
}

/** Makes the editor's select show a frame size, and leaves a list that is right alone: it may be open. */
export function sampleFrameSelectShows(select: SelectButton, cycle: number): void {
  const options = oscFrameOptions(cycle);
  const held = select.options.map(({ value }) => value);
  if (held.join() !== options.map(([value]) => value).join()) {
    select.replaceChildren(...options.map(([value, label]) => new Option(label, value)));
  }
  if (select.value !== String(cycle)) select.value = cycle;
}

export class AppSampleSurfaces {
  /** Null for an oscillator without a sound that the project lists. */
  _sampleFacts(this: PelmatraApp, p: ParamMap, pfx: `osc${number}`, pos: number): SampleFacts | null {
    const val = (key: string) => padParamValue(p, pos, key);
    const stored = val(`${pfx}Sample`);
    const hash = typeof stored === 'string' ? stored : '';
    const entry = this._sampleEntry(hash);
    if (!entry) return null;
    const cycle = val(`${pfx}Type`) === 'wavetable' ? oscFrameOf(p, pfx) : 0;
    const status = this._sampleStatusRow(hash);
    return {
      p,
      val,
      pfx,
      hash,
      name: oscSampleName(val, pfx, entry),
      cycle,
      sample: `${hash}:${cycle}`,
      frames: Math.max(0, status?.frames ?? 0),
      rate: Math.max(0, status?.rate ?? 0),
      state: status?.state ?? '',
    };
  }

  _paintSampleSurface(surface: SampleSurface, paint: SamplePaint): SampleMarks | null {
    return paintSampleSurface(surface, paint);
  }

  /** From now on the surface follows every write to a key that it draws. */
  _registerSampleSurface(this: PelmatraApp, svg: SVGSVGElement, redraw: () => void): void {
    this._sampleEditRedraws = [...this._sampleEditRedraws.filter((other) => other.svg.isConnected), { svg, redraw }];
  }

  /** The whole sound, to be looked at. A tap opens the editor, and a second one closes it. `osc` counts from 1. */
  _renderSamplePreview(this: PelmatraApp, container: HTMLElement, ctx: VoiceEditContext, osc: number): void {
    const { track, paramsNow } = ctx;
    if (!track || !paramsNow) return;
    const box = createEl('div', { class: 'env-curve-box sample-wave-box' }, container);
    const surface = sampleSurfaceSvg(box, 'sample-wave-preview env-curve-preview', () => redraw());
    const key = `${track}:${osc}`;
    const landed = () => {
      this._samplePreviewAnswers.set(key, asker.last);
      redraw();
    };
    const asker = samplePeaksAsker(this.engine, surface.svg, landed, ({ hash }) => this._sampleBuildUnready(hash));
    // A panel that was drawn again shows the wave at once.
    asker.last = this._samplePreviewAnswers.get(key) ?? null;

    const redraw = () => {
      const pfx = `osc${osc}` as const;
      const facts = this._sampleFacts(paramsNow(), pfx, this._viewedPos(track) ?? -1);
      const { hash = '', sample = '', cycle = 0, rate = 0, frames = 0, val = ctx.value } = facts ?? {};
      if (frames > 0 && surface.width > 0) {
        const columns = sampleColumns(surface.width);
        asker.want({ track, osc: osc - 1, hash, sample, a: 0, b: frames, columns });
      }
      const ans = asker.last?.sample === sample ? asker.last : null;
      const marks = cycle === 0 ? { shade: true, loop: true, lines: true } : { cycle };
      paintSampleSurface(surface, { frames: ans ? frames : 0, rate, a: 0, b: frames, ans, val, pfx, ...marks });
    };
    redraw();
    this._registerSampleSurface(surface.svg, redraw);

    box.classList.toggle('editing', this._sampleEditShows(track, osc));
    eventManager.on(surface.svg, 'click', () => {
      if (this._sampleEditShows(track, osc)) this._exitSampleEdit();
      else this._enterSampleEdit(track, osc);
      this._scheduleSidebarRender();
    });
  }
}

installMixin(AppSampleSurfaces);
