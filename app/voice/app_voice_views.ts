// The selected track in the sidebar, in two tabs: what it is in the arrangement, and how it sounds. Both are built on
// every render, so that what a controller moves finds its knob whichever is open.

import { type ParamMap, padParamValue, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, eventManager, light, type Option, textEl } from '../ui';

const MACHINE_OPTS: readonly Option[] = [
  ['poly', 'Poly synth'],
  ['mono', 'Mono synth'],
  ['drum', 'Drum synth'],
];
const NO_PARAMS: ParamMap = Object.freeze({});

export class AppVoiceViews {
  _renderSidebarPad(this: PelmatraApp, sidebar: HTMLElement): void {
    const track = this._selTrack;
    const pattern = this._viewPattern;
    if (!track) {
      this.sidebarMode = 'pattern';
      this._renderSidebarPattern(sidebar);
      return;
    }
    // Another project's kit is still on its way.
    if (this._viewedPos(track) === null) return;
    const tab = this._currentPadTab();
    this._sidebarBeginRender(sidebar, { view: 'pad', tab, instance: track });
    const isMidi = this.padTypes[this.selectedPad] === 'midi';
    const openTab = (picked: typeof tab) => () => {
      this._padSidebarTabByTrack.set(track, picked);
      this._scheduleSidebarRender();
    };
    this._sbTabStrip(sidebar, [
      {
        label: 'Track',
        active: tab === 'track',
        onSelect: openTab('track'),
        onMore: () => this._openTrackActions(sidebar, pattern, track),
      },
      {
        label: isMidi ? 'MIDI' : 'Synth',
        active: tab === 'voice',
        onSelect: openTab('voice'),
        onMore: isMidi ? undefined : () => this._openVoiceActions(sidebar, pattern, track),
      },
    ]);
    if (tab === 'track') this._mkTrackTitle(sidebar, track);

    const content = createEl('div', { class: 'sb-tab-content' }, sidebar);
    const section = (name: typeof tab) =>
      createEl('div', { class: name === tab ? 'sb-section' : 'sb-section hidden' }, content);
    this._mkTrackTab(section('track'), track, pattern);
    this._mkVoiceTab(section('voice'), track, sidebar);
  }

  /** A track always has a name: it labels a row of the grid. */
  _mkTrackTitle(this: PelmatraApp, sidebar: HTMLElement, track: TrackId): void {
    const at = this.selectedPad;
    this._mkTitleInput(sidebar, {
      value: this._padName(at),
      placeholder: this._unnamedTrackLabel(at),
      apply: (typed) => {
        this._pushUndo();
        const home = this._trackHome(track);
        if (!home) return;
        const name = typed || this._unnamedTrackLabel(home.pos);
        if (!this._emitTrackEdit('setKitPadName', track, { name })) return;
        this._renderAfterEdit(() => {
          this._refreshStepRowLabels();
          this._scheduleSidebarRender();
        });
      },
    });
  }

  _mkVoiceTab(this: PelmatraApp, host: HTMLElement, track: TrackId, sidebar: HTMLElement): void {
    const at = this.selectedPad;
    const machine = this.padTypes[at];
    const isOpen = this._currentPadTab() === 'voice';
    const params = this._snapPad(at)?.params ?? NO_PARAMS;
    const client = this.engine.pad(track);

    const head = createEl('div', { class: 'sb-sticky-head' }, host);
    this._mkMuteSolo(head, track);
    if (machine !== 'midi') {
      // Across there is no height to spare: only the buttons and the meter stay in sight.
      this._mkGraphRow(this.portraitMode ? head : host);
      if (isOpen) {
        this._mountVuMeter(
          this.portraitMode ? head : createEl('div', { class: 'sb-sticky-head sb-sticky-head-vu' }, host),
        );
      }
    }
    if (isOpen) {
      this._mkTitleInput(host, {
        value: this._voiceName(at),
        placeholder: this._trackLabel(at),
        apply: (name) => {
          this._pushUndo();
          if (this._emitTrackEdit('setVoiceName', track, { name })) this._renderSidebarAfterEdit();
        },
      });
    }
    if (machine === 'midi') this._renderSidebarPadMidi(host, client, params);
    else {
      const select = this._sbSelect(host, 'Type', MACHINE_OPTS, machine, () =>
        this._changePadType(track, select.value),
      );
      this._renderVoiceForm(host, this._padVoiceCtx(client, params, params, machine));
    }
    const value = (key: string) => padParamValue(params, at, key);
    this._renderArpSection(host, { pad: client, kitPad: params, value }, sidebar);
    textEl('h4', '', 'Modulators', host);
    // Draws last, and so ends the render.
    this._renderModList(host, this._kitModCtx(track, sidebar));
  }

  /** The buttons read out the flags that they flip: the view never holds one. */
  _mkMuteSolo(this: PelmatraApp, head: HTMLElement, track: TrackId): void {
    const row = createEl('div', { class: 'sb-ms-row' }, head);
    const msBtn = (label: 'mute' | 'solo', key: 'muted' | 'soloed', op: 'togglePadMuted' | 'togglePadSoloed') => {
      const button = createEl('button', { type: 'button', class: `mix-${label}-btn sb-ms-btn` }, row);
      light(button, this._kitFlagSet(key).has(this.selectedPad));
      createEl('img', { src: `img/${label}.svg`, class: 'bi-sm', alt: '' }, button);
      textEl('span', 'sb-ms-label', label, button);
      eventManager.on(button, 'click', () => this._togglePadFlag(track, key, op, button));
    };
    msBtn('mute', 'muted', 'togglePadMuted');
    msBtn('solo', 'soloed', 'togglePadSoloed');
  }

  /** Upright the picture opens in place of the button, across it takes the main area. */
  _mkGraphRow(this: PelmatraApp, container: HTMLElement): void {
    const toggle = () => this._toggleVoiceGraph();
    if (this._graphOpen && this.portraitMode) {
      const box = createEl('div', { class: 'sb-graph-box' }, container);
      this._renderVoiceGraph(createEl('div', { class: 'sb-graph-host' }, box));
      this._mkAreaClose(box, toggle);
      return;
    }
    const row = createEl('div', { class: 'sb-btn-row' }, container);
    const button = createEl('button', { type: 'button', class: 'sb-btn' }, row);
    button.classList.toggle('active', this._graphOpen);
    button.textContent = this._graphOpen ? 'Close graph' : 'Graph';
    eventManager.on(button, 'click', toggle);
  }

  /** What is drawn depends on the type, and is read from the store. */
  _changePadType(this: PelmatraApp, track: TrackId, type: string): void {
    this._pushUndo();
    this._setPadTypeForCurrentKit(track, type);
    this._renderSidebarAfterEdit();
  }

  /** "voice" brings back the machine that a MIDI track was before. */
  _setPadTypeForCurrentKit(this: PelmatraApp, track: TrackId, type: string): void {
    this._emitTrackEdit('setPadType', track, { padType: type });
  }

  /**
   * The tab last chosen for this track. Before that, a track with music opens on its sound, and one without on its steps.
   * It stays on what it has opened: the next pattern of a chain may have no music for it, or the first note arrive.
   */
  _currentPadTab(this: PelmatraApp): 'track' | 'voice' {
    const chosen = this._selTrack && this._padSidebarTabByTrack.get(this._selTrack);
    if (chosen === 'track' || chosen === 'voice') return chosen;
    for (const open of ['track', 'voice'] as const) {
      if (this._sidebarContextKey === `pad:${open}#${this._selTrack}`) return open;
    }
    return this._padHasActiveSteps(this.selectedPad) ? 'voice' : 'track';
  }

  _padHasActiveSteps(this: PelmatraApp, pos: number): boolean {
    return pos >= 0 && this._patOf(this._curSlot, pos)?.steps.some((step) => step?.active) === true;
  }
}

installMixin(AppVoiceViews);
