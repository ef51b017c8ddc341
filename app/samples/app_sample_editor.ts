// One oscillator's sound with its region, or as the table of cycles that it is read as. Across it takes the grid's place;
// upright it is a sheet over the app, and the keyboard below goes on playing. It turns with the screen.

import { padParamValue, type TrackId } from '../../vocabulary';
import type { Onset } from '../engine/actions/samples';
import { installMixin, type PelmatraApp } from '../shell/app';
import { byId, createEl, eventManager, type SelectButton, textEl } from '../ui';
import type { VoiceEditContext } from '../voice/voice_context';
import { type SampleFacts, sampleFrameSelectShows } from './app_sample_surfaces';
import { type Mark, type MarkId, SAMPLE_MARKS } from './marks';
import { oncePerFrame, samplePeaksAsker } from './peaks_asker';
import { pcmRegionFrames, type RegionControl, sampleRegionControls } from './region';
import { type SampleSurface, sampleSurfaceSvg } from './surface';
import { SAMPLE_MIN_WINDOW, type Stretch, sampleColumns, sampleWindow, type WaveAnswer } from './wave';

/** A region with its markers, or a table with its cycles. */
type EditKind = 'region' | 'table';
export type SnapMode = 'off' | 'zero' | 'transient';

export interface SampleEditState {
  readonly track: TrackId;
  /** From 1. */
  readonly osc: number;
  /** What the surfaces were built for. */
  kind: EditKind | null;
  /** The part that is shown, of the sound and the length it was chosen for. */
  win: (Stretch & { readonly hash: string; readonly frames: number }) | null;
  waveAns: WaveAnswer | null;
  stripAns: WaveAnswer | null;
  onsets: { readonly key: string; readonly sample: string; list: readonly Onset[] | null } | null;
  /** Draws its surfaces at the next frame. */
  draw: () => void;
}

/** What the editor edits, as the store has it now. */
export interface SampleTarget extends SampleFacts {
  readonly track: TrackId;
  readonly osc: number;
}

/** Where the voice form draws an oscillator's region controls instead of its own section. */
export interface SampleSheetRows {
  readonly osc: number;
  readonly el: HTMLElement;
  readonly scroll: number;
}

const SAMPLE_SNAP_MODES: readonly (readonly [SnapMode, string])[] = [
  ['off', 'Off'],
  ['zero', 'Zero crossing'],
  ['transient', 'Transient'],
];
const SAMPLE_VIEW_KEY = /^osc\d+(Type|Sample|Start|End|Loop|LoopStart|LoopLen|LoopFade)$/;
/** Beyond this share of the width a marker's word stands on its left. */
const WORD_TURNS = 0.85;

const sampleEditKind = (t: SampleTarget | null): EditKind | null => t && (t.cycle > 0 ? 'table' : 'region');

export class AppSampleEditor {
  _enterSampleEdit(this: PelmatraApp, track: TrackId, osc: number): void {
    this._exitSampleEdit();
    this._closeVoiceGraph();
    this._exitEnvEdit();
    this._exitAutomationEdit();
    this._sampleEditState = {
      track,
      osc,
      kind: null,
      win: null,
      waveAns: null,
      stripAns: null,
      onsets: null,
      draw: () => {},
    };
    this._sampleEditContextKey = this._sidebarContextKey;
    this._refreshSampleEditor();
  }

  /** Every way out comes here. */
  _exitSampleEdit(this: PelmatraApp): void {
    if (!this._sampleEditState) return;
    if (this._sampleEditDrag) this._sampleMarkEnd(this._sampleEditDrag);
    if (this._sampleAuditionSent) {
      this._sampleAuditionSent = false;
      this._sampleAuditionHeld = null;
      this.engine.sampleAuditionStop();
    }
    this._sampleEditState = null;
    this._dropSampleMainArea();
    this._dropSampleSheet();
    this._syncMainAreaModes();
  }

  /** The editor's own way out. */
  _closeSampleEditor(this: PelmatraApp): void {
    this._exitSampleEdit();
    this._scheduleSidebarRender();
  }

  /** Builds it on the surface that the screen has for it. */
  _refreshSampleEditor(this: PelmatraApp): void {
    if (!this._sampleEditState) return;
    if (!this._sampleEditTarget()) {
      this._exitSampleEdit();
      return;
    }
    // The surface under the finger goes.
    if (this._sampleEditDrag) this._sampleMarkEnd(this._sampleEditDrag);
    this._dropSampleMainArea();
    if (this.portraitMode) this._mountSampleSheet();
    else {
      this._dropSampleSheet();
      const row = document.querySelector<HTMLElement>('.seq-row');
      if (row) this._mountSampleMainArea(row);
    }
    this._syncMainAreaModes();
  }

  _mountSampleMainArea(this: PelmatraApp, container: HTMLElement): void {
    const box = this._mkMainAreaSurface(container, 'sample-main-wrap', () => this._closeSampleEditor());
    this._renderSampleEditor(box);
  }

  _dropSampleMainArea(this: PelmatraApp): void {
    this._dropMainAreaSurface('sample-main-wrap');
  }

  /** A sheet that is up for the same kind keeps its controls: the voice form fills them. */
  _mountSampleSheet(this: PelmatraApp): void {
    const kind = sampleEditKind(this._sampleEditTarget());
    if (!kind) return;
    let sheet = document.querySelector<HTMLElement>('.sample-sheet');
    if (sheet && sheet.dataset.kind !== kind) {
      this._dropSampleSheet();
      sheet = null;
    }
    if (!sheet) {
      const layout = byId('layout');
      if (!layout) return;
      sheet = createEl('div', { class: 'sample-sheet', 'data-kind': kind }, layout);
      createEl('div', { class: 'sample-sheet-title' }, sheet);
      this._mkAreaClose(sheet, () => this._closeSampleEditor());
      createEl('div', { class: 'sample-sheet-editor' }, sheet);
      if (kind === 'region') createEl('div', { class: 'sample-sheet-controls sb-subsection' }, sheet);
      this._scheduleSidebarRender();
    }
    const [title, , editor] = sheet.children as HTMLCollectionOf<HTMLElement>;
    eventManager.clean(editor);
    editor.replaceChildren();
    this._renderSampleEditor(editor, title);
  }

  _dropSampleSheet(): void {
    const sheet = document.querySelector('.sample-sheet');
    if (!sheet) return;
    eventManager.clean(sheet);
    sheet.remove();
  }

  /** The form is about to be drawn: its former rows in the sheet go as a whole. */
  _sampleSheetRows(this: PelmatraApp, ctx: VoiceEditContext): SampleSheetRows | null {
    const open = this._sampleEditState;
    if (ctx.isOverride || !this.portraitMode || !open || open.track !== ctx.track) return null;
    const el = document.querySelector<HTMLElement>('.sample-sheet-controls');
    if (!el) return null;
    const scroll = el.scrollTop;
    eventManager.clean(el);
    el.replaceChildren();
    this._addSidebarGutter(el);
    return { osc: open.osc, el, scroll };
  }

  _sampleSheetOnScreen(this: PelmatraApp): boolean {
    return this._sampleEditState !== null && this.portraitMode && this.activeView === 'sequencer';
  }

  _sampleEditShows(this: PelmatraApp, track: TrackId, osc: number): boolean {
    return this._sampleEditState?.track === track && this._sampleEditState.osc === osc;
  }

  /** Null when there is nothing left to edit. */
  _sampleEditTarget(this: PelmatraApp): SampleTarget | null {
    if (!this._sampleEditState) return null;
    const { track, osc } = this._sampleEditState;
    const place = this._viewedPos(track);
    const pad = place === null ? null : this._snapPad(place);
    if (!pad || place === null) return null;
    const type = padParamValue(pad.params, place, `osc${osc}Type`);
    if (type !== 'pcm' && type !== 'wavetable') return null;
    const facts = this._sampleFacts(pad.params, `osc${osc}`, place);
    return facts && { ...facts, track, osc };
  }

  /** The window is the sound's: another sound starts whole. Null until its length is known. */
  _sampleEditWindow(this: PelmatraApp, t: SampleTarget | null): Stretch | null {
    const open = this._sampleEditState;
    if (!open || !t?.frames) return null;
    const { hash, frames } = t;
    if (open.win?.hash !== hash || open.win.frames !== frames) open.win = { hash, frames, a: 0, b: frames };
    return open.win;
  }

  _sampleEditSetWindow(this: PelmatraApp, t: SampleTarget, a: number, w: number): void {
    const open = this._sampleEditState;
    if (!open) return;
    const { hash, frames } = t;
    open.win = { hash, frames, ...sampleWindow(a, w, frames) };
    open.draw();
  }

  /** Asked once for every state of the sound, and never for a zoom. */
  _sampleOnsetsFor(this: PelmatraApp, t: SampleTarget): readonly Onset[] | null {
    const open = this._sampleEditState;
    if (!open || t.cycle > 0) return null;
    const key = `${t.sample}|${t.state}`;
    if (open.onsets?.key !== key) {
      const list = open.onsets?.sample === t.sample ? open.onsets.list : null;
      open.onsets = { key, sample: t.sample, list };
      void this._askSampleOnsets(open, t);
    }
    return open.onsets.list;
  }

  async _askSampleOnsets(this: PelmatraApp, open: SampleEditState, t: SampleTarget): Promise<void> {
    const question = open.onsets;
    const list = await this.engine.sampleOnsets(t.track, t.osc - 1).catch(() => null);
    if (!list || !question || this._sampleEditState !== open || open.onsets !== question) return;
    question.list = list;
    open.draw();
  }

  _sampleEditLook(this: PelmatraApp, which: 'whole' | 'region'): void {
    const t = this._sampleEditTarget();
    if (!t?.frames) return;
    const { frames } = t;
    if (which === 'whole') this._sampleEditSetWindow(t, 0, frames);
    else {
      const { lo, hi } = pcmRegionFrames(t.val, t.pfx, frames);
      const margin = (hi - lo) / 20;
      const [a, b] = [Math.max(0, lo - margin), Math.min(frames, hi + margin)];
      const width = Math.max(SAMPLE_MIN_WINDOW, b - a);
      this._sampleEditSetWindow(t, (a + b - width) / 2, width);
    }
  }

  /** The editor writes as the voice form does. */
  _sampleEditCtx(this: PelmatraApp, { track, p }: SampleTarget): VoiceEditContext {
    const machine = this.padTypes[this._viewedPos(track) ?? -1];
    return this._padVoiceCtx(this.engine.pad(track), p, p, machine, track);
  }

  _sampleMarkControl(this: PelmatraApp, t: SampleTarget, id: MarkId): RegionControl {
    const valueNow = (key: string) => (this._sampleEditTarget() ?? t).val(key);
    const controls = sampleRegionControls(t.pfx, t.frames, t.rate, valueNow);
    return controls[SAMPLE_MARKS.find((mark) => mark.id === id)!.ctl];
  }

  /** Answers a table's frame select. */
  _mkSampleEditBar(this: PelmatraApp, bar: HTMLElement, kind: EditKind): SelectButton | null {
    const mkLooks = (names: readonly (readonly [label: string, which: 'whole' | 'region'])[]) => {
      const looks = createEl('div', { class: 'sample-edit-looks' }, bar);
      for (const [label, which] of names) {
        const button = textEl('button', 'sb-btn', label, looks);
        button.type = 'button';
        eventManager.on(button, 'click', () => this._sampleEditLook(which));
      }
    };
    if (kind === 'table') {
      const select = this._mkSampleFrameSelect(bar);
      mkLooks([['Whole', 'whole']]);
      return select;
    }
    const play = textEl('button', 'sb-btn sample-edit-play', 'Play', bar);
    play.type = 'button';
    this._bindSampleAuditionPlay(play);
    const changed = () => {
      this._sampleEditSnap = snap.value as SnapMode;
    };
    const id = 'sample-edit-snap';
    const snap = this._sbSelect(bar, 'Snap', SAMPLE_SNAP_MODES, this._sampleEditSnap, changed, { id });
    mkLooks([
      ['Whole', 'whole'],
      ['Region', 'region'],
    ]);
    return null;
  }

  /** `title` is filled where the surface has one. */
  _renderSampleEditor(this: PelmatraApp, box: HTMLElement, title?: HTMLElement): void {
    const open = this._sampleEditState;
    const kind = sampleEditKind(this._sampleEditTarget());
    if (!open || !kind) return;
    open.kind = kind;
    // Its lift could never reach the new button.
    this._sampleAuditionLetGo();

    const frameSelect = this._mkSampleEditBar(createEl('div', { class: 'sample-edit-bar' }, box), kind);
    const view = createEl('div', { class: 'sample-edit-view' }, box);
    const main = sampleSurfaceSvg(view, 'sample-edit-wave', () => redraw());
    const words = createEl('div', { class: 'sample-mark-labels' }, view);
    const overview = createEl('div', { class: 'sample-edit-overview' }, box);
    const strip = sampleSurfaceSvg(overview, 'sample-edit-strip', () => redraw());

    const askerFor = (surface: SampleSurface, kept: 'waveAns' | 'stripAns') => {
      const landed = () => {
        open[kept] = asker.last;
        open.draw();
      };
      const asker = samplePeaksAsker(this.engine, surface.svg, landed, ({ hash }) => this._sampleBuildUnready(hash));
      asker.last = open[kept];
      return asker;
    };
    const mainAsker = askerFor(main, 'waveAns');
    const stripAsker = askerFor(strip, 'stripAns');

    const redraw = () => {
      const t = this._sampleEditTarget();
      // Of the other kind it is about to be built again.
      if (!t || sampleEditKind(t) !== kind) return;
      if (title) {
        const text = [this._trackName(t.track), `Osc ${t.osc}`, t.name].join(' · ');
        if (title.textContent !== text) title.textContent = text;
      }
      if (frameSelect) sampleFrameSelectShows(frameSelect, t.cycle);
      const win = this._sampleEditWindow(t);
      const { track, hash, sample, frames, rate, val, pfx, cycle } = t;
      const { a, b } = win ?? { a: 0, b: 1 };
      if (win) {
        const question = { track, osc: t.osc - 1, hash, sample };
        if (main.width > 0) mainAsker.want({ ...question, a, b, columns: sampleColumns(main.width) });
        if (strip.width > 0) stripAsker.want({ ...question, a: 0, b: frames, columns: sampleColumns(strip.width) });
      }
      const ofThis = (ans: WaveAnswer | null) => (ans?.sample === sample ? ans : null);
      const shown = { frames: win ? frames : 0, rate, val, pfx };
      const marked = kind === 'region';
      const marks = marked ? { shade: true, loop: true, fades: true, lines: true, handles: true } : { cycle };
      const onsets = win && this._sampleOnsetsFor(t);
      const layout = this._paintSampleSurface(main, {
        ...shown,
        a,
        b,
        ans: ofThis(mainAsker.last),
        onsets,
        ...marks,
      });
      const whole = { a: 0, b: frames, ans: ofThis(stripAsker.last), shade: marked };
      this._paintSampleSurface(strip, { ...shown, ...whole, ...(win && { win }) });
      placeWords(words, marked && layout ? layout.marks : [], a, b);
    };
    this._bindSampleWave(main.svg);
    this._bindSampleStrip(strip.svg);
    open.draw = oncePerFrame(redraw);
    redraw();
    this._registerSampleSurface(main.svg, redraw);
  }

  _sampleEditRedraw(this: PelmatraApp): void {
    this._sampleEditRedraws = this._sampleEditRedraws.filter(({ svg }) => svg.isConnected);
    for (const { redraw } of this._sampleEditRedraws) redraw();
  }

  /** Something that the surfaces draw has changed. */
  _sampleEditSync(this: PelmatraApp): void {
    const open = this._sampleEditState;
    if (open) {
      const kind = sampleEditKind(this._sampleEditTarget());
      if (!kind) this._exitSampleEdit();
      else if (open.kind !== kind) this._refreshSampleEditor();
    }
    this._sampleEditRedraw();
  }

  _sampleKeyMoved(this: PelmatraApp, name: string): void {
    if (SAMPLE_VIEW_KEY.test(name)) this._sampleEditSync();
  }
}

/**
 * At the top of their lines; those of the loop a row lower, so that two on one line can both be read. Each word's box is as
 * wide as the wave, so that moving it is a transform and no layout.
 */
function placeWords(layer: HTMLElement, marks: readonly Mark[], a: number, b: number): void {
  for (const { id, label, loop, frame } of marks) {
    const word =
      layer.querySelector<HTMLElement>(`[data-mark=${id}]`) ??
      createEl('span', { class: loop ? 'sample-mark-label loop' : 'sample-mark-label', 'data-mark': id }, layer);
    if (!word.textContent) word.textContent = label;
    const x = (frame - a) / (b - a);
    const turns = x > WORD_TURNS;
    word.classList.toggle('left', turns);
    word.classList.toggle('hidden', x < -1e-9 || x > 1 + 1e-9);
    word.style.transform = `translateX(${(100 * (turns ? x - 1 : x)).toFixed(3)}%)`;
  }
  for (const word of [...layer.children] as HTMLElement[]) {
    if (!marks.some(({ id }) => id === word.dataset.mark)) word.remove();
  }
}

installMixin(AppSampleEditor);
