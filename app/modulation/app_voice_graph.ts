// A picture of the selected track's voice playing one note. The engine renders the note offline, which takes it a
// moment: at most one render is out, what it has missed is asked for once more, and only the newest answer is painted.

import { OSC_COUNT } from '../../vocabulary';
import type { AudioEnginePlugin, OscPictures, TablePicture, VoicePicture } from '../engine/audio_engine_plugin';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, DEFAULT_NOTE, DEFAULT_VELOCITY, eventManager, light, midiNoteName, SVG_NS, textEl } from '../ui';
import {
  type Mark,
  oscLabel,
  oscMarks,
  spanText,
  spectrumMarks,
  tableLabel,
  tableMarks,
  waveLabel,
  waveMarks,
} from './voice_pictures';

/** The voice as a whole, or one of its oscillators. */
export type GraphView = 'wave' | 'spectrum' | `osc${number}`;

const VIEWS: readonly (readonly [GraphView, string])[] = [
  ['wave', 'Wave'],
  ['spectrum', 'Spectrum'],
  ...Array.from({ length: OSC_COUNT }, (_, i) => [`osc${i + 1}`, String(i + 1)] as const),
];

const oscOf = (view: GraphView) => (view.startsWith('osc') ? Number(view.slice(3)) - 1 : -1);

function draw(svg: SVGSVGElement, marks: readonly Mark[]): void {
  for (const mark of marks) createEl('path', { ...mark }, svg, SVG_NS);
}

export class AppVoiceGraph {
  _toggleVoiceGraph(this: PelmatraApp): void {
    const opens = !this._graphOpen;
    if (this.portraitMode && !opens) {
      this._closeVoiceGraph();
      return;
    }
    if (!this.portraitMode) this._closeMainAreaEditors();
    this._graphOpen = opens;
    if (opens) {
      // Track and sound may have changed meanwhile.
      this._dropGraphPictures();
      this._scheduleGraphRender(0);
    }
    if (this.portraitMode) this._renderCurrentSidebar();
    else this.render();
  }

  /** Every way out comes here. */
  _closeVoiceGraph(this: PelmatraApp): void {
    this._graphOpen = false;
    if (this._graphTimer !== null) clearTimeout(this._graphTimer);
    this._graphTimer = null;
    this._graphFlight = null;
    this._graphGen += 1;
    document.body.classList.remove('graph-mode');
    this._dropMainAreaSurface('graph-main-wrap');
    const box = document.querySelector('.sb-graph-box');
    if (!box) return;
    eventManager.clean(box);
    box.remove();
    this._renderCurrentSidebar();
  }

  _dropGraphPictures(this: PelmatraApp): void {
    this._graphData = null;
    this._graphOscData = null;
  }

  /** Another track is selected: its sound, on the first note that the pattern plays of it. */
  _graphFollowTrack(this: PelmatraApp): void {
    if (!this._graphOpen) return;
    if (!this._selTrack) {
      // A kit without tracks has no voice to draw, and its "+ Add" lies underneath.
      this._afterStoreReconcile(() => {
        if (!this._selTrack) this._closeVoiceGraph();
      });
      return;
    }
    this._dropGraphPictures();
    const steps = this._patOf(this._curSlot, this._selTrackAt)?.steps ?? [];
    this._graphNote = steps.find((step) => step?.notes.length)?.notes[0].noteNum ?? DEFAULT_NOTE;
    this._repaintVoiceGraph();
    this._scheduleGraphRender(0);
  }

  /** The last of many requests counts. While a render is out it is only told that it will be too old. */
  _scheduleGraphRender(this: PelmatraApp, delay: number): void {
    if (!this._graphOpen || !this._selTrack) return;
    if (this._graphFlight) {
      this._graphFlight.stale = true;
      return;
    }
    const plugin = globalThis.AudioEnginePlugin;
    const wantOscs = oscOf(this._graphMode) >= 0;
    if (!plugin?.previewRender || (wantOscs && !plugin.previewOscs)) return;
    if (this._graphTimer !== null) clearTimeout(this._graphTimer);
    this._graphTimer = setTimeout(() => {
      this._graphTimer = null;
      if (this._graphOpen && this._selTrack) this._runGraphRender(plugin, wantOscs);
    }, Math.round(delay));
  }

  /** A played note does not make a render too old: its answer compares the notes by itself. */
  _requestGraphNoteRender(this: PelmatraApp): void {
    if (this._graphOpen && !this._graphFlight) this._scheduleGraphRender(0);
  }

  /** A fault of the engine travels on to the page's uncaught errors. */
  async _runGraphRender(
    this: PelmatraApp,
    plugin: Pick<AudioEnginePlugin, 'previewRender' | 'previewOscs'>,
    wantOscs: boolean,
  ): Promise<void> {
    this._graphGen += 1;
    const gen = this._graphGen;
    const note = this._graphNote;
    const track = this._selTrack;
    const flight = { gen, note, stale: false };
    this._graphFlight = flight;
    const isNewest = () => gen === this._graphGen;
    const asked = [this.engine.sampleRate || 48000, track ?? '', note, DEFAULT_VELOCITY] as const;
    try {
      const picture = await (wantOscs ? plugin.previewOscs(...asked) : plugin.previewRender(...asked));
      if (!isNewest() || track !== this._selTrack) return;
      if (wantOscs) this._graphOscData = picture as OscPictures;
      else this._graphData = picture as VoicePicture;
      this._repaintVoiceGraph();
    } finally {
      if (this._graphFlight === flight) this._graphFlight = null;
      const missed = flight.stale || note !== this._graphNote || track !== this._selTrack;
      if (isNewest() && this._graphOpen && missed) this._scheduleGraphRender(0);
    }
  }

  /** Looked up at every paint: the sidebar rebuilds its box when it likes. */
  _graphHost(): HTMLElement | null {
    return document.querySelector('.graph-main-wrap .auto-main-editor, .sb-graph-box .sb-graph-host');
  }

  _repaintVoiceGraph(this: PelmatraApp): void {
    const host = this._graphHost();
    if (host) this._paintVoiceGraph(host);
  }

  _renderVoiceGraph(this: PelmatraApp, container: HTMLElement): void {
    const svg = { class: 'voice-graph-svg', viewBox: '0 0 1 1', preserveAspectRatio: 'none' };
    createEl('svg', svg, container, SVG_NS);
    textEl('div', 'voice-graph-label', '', container);
    this._mkGraphModes(container);
    this._paintVoiceGraph(container);
  }

  /** The buttons stay as they are: a picture may land while one of them is pressed. */
  _paintVoiceGraph(this: PelmatraApp, host: HTMLElement): void {
    const svg = host.querySelector<SVGSVGElement>('.voice-graph-svg');
    const label = host.querySelector<HTMLElement>('.voice-graph-label');
    if (!svg || !label) return;
    this._lightGraphMode(host);
    svg.replaceChildren();
    label.textContent = '';
    const osc = oscOf(this._graphMode);
    const picture = osc < 0 ? this._graphData : this._graphOscData;
    if (!picture) {
      label.textContent = 'Rendering…';
      this._scheduleGraphRender(0);
    } else if (osc >= 0) {
      this._drawGraphOsc(svg, label, osc);
    } else {
      const voice = picture as VoicePicture;
      label.textContent = waveLabel(midiNoteName(this._graphNote), voice, voice.sr);
      if (this._graphMode === 'wave') this._drawGraphWave(svg, voice);
      else this._drawGraphSpectrum(svg, voice);
    }
  }

  /** The buttons change what is looked at, not the voice. */
  _mkGraphModes(this: PelmatraApp, container: HTMLElement): void {
    const row = createEl('div', { class: 'voice-graph-modes' }, container);
    for (const [view, text] of VIEWS) {
      const button = textEl('button', 'voice-graph-mode', text, row);
      button.type = 'button';
      button.dataset.view = view;
      eventManager.on(button, 'click', () => {
        this._graphMode = view;
        if (oscOf(view) < 0 || this._graphOscData) {
          this._repaintVoiceGraph();
          return;
        }
        // The picture on the screen stays until the one of the oscillators is there.
        this._lightGraphMode(row);
        this._scheduleGraphRender(0);
      });
    }
  }

  _lightGraphMode(this: PelmatraApp, host: HTMLElement): void {
    for (const button of host.querySelectorAll<HTMLElement>('.voice-graph-mode')) {
      light(button, button.dataset.view === this._graphMode);
    }
  }

  _drawGraphWave(svg: SVGSVGElement, wave: Parameters<typeof waveMarks>[0]): void {
    draw(svg, waveMarks(wave));
  }

  _drawGraphSpectrum(svg: SVGSVGElement, voice: VoicePicture): void {
    draw(svg, spectrumMarks(voice));
  }

  /** Each kind of oscillator has its own picture. */
  _drawGraphOsc(this: PelmatraApp, svg: SVGSVGElement, label: HTMLElement, osc: number): void {
    const frame = this._graphOscData;
    if (!frame || !(osc < frame.peaks.length)) return;
    const note = midiNoteName(this._graphNote);
    const wave = frame.waves[osc];
    const table = frame.tables[osc];
    if (wave) {
      label.textContent = waveLabel(note, wave, frame.sr);
      this._drawGraphWave(svg, { ...wave, peak: frame.peaks[osc], gateFrames: frame.gateFrames });
    } else if (table) {
      this._drawGraphOscTable(svg, label, osc, table, note);
    } else {
      label.textContent = oscLabel(note, frame, osc);
      draw(svg, oscMarks(frame, osc));
    }
  }

  _drawGraphOscTable(
    this: PelmatraApp,
    svg: SVGSVGElement,
    label: HTMLElement,
    osc: number,
    table: TablePicture,
    note: string,
  ): void {
    const frame = this._graphOscData;
    if (!frame) return;
    label.textContent = tableLabel(note, frame, osc, table);
    draw(svg, tableMarks(frame, osc, table));
  }

  _graphSpanText(frames: number, sr: number): string {
    return spanText(frames, sr);
  }
}

installMixin(AppVoiceGraph);
