// Which pattern is on the screen, and what picking one asks of the transport, which plays a pattern of its own.

import type { PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { ShownKit } from '../store/views';
import { byId, createEl, type SelectButton } from '../ui';
import { type Cueing, canPlayNext, cueButtonMode, cueOfPick } from './cue';

const CUE_LOOK = {
  play: { icon: 'play', label: 'Play next' },
  cancel: { icon: 'stop', label: 'Cancel queued switch' },
} as const;

export class AppPatternNav {
  _cueing(this: PelmatraApp): Cueing {
    return {
      playing: this.playing,
      song: this._songPlaying,
      playingPattern: this._playingPattern,
      queued: this._queuedPattern,
      shown: this._viewPattern,
    };
  }

  /** The view goes to the picked pattern at once, the transport at the end of its cycle. */
  _selectSongPattern(this: PelmatraApp, pattern: PatternId): void {
    // Also a first touch that names nothing brings the engine up.
    this._initAudio();
    const pos = this._patternPos(pattern);
    if (pos < 0) return;
    const cue = cueOfPick(pattern, this._cueing());
    const again = pattern === this._viewPattern;
    if (!again) this._navigateToSlot(pos);
    if (cue !== undefined) this.engine.transportQueuePattern(cue);
    if (again) this._showPatternSidebar();
  }

  _showPatternSidebar(this: PelmatraApp, sidebar: HTMLElement | null = byId('sidebar')): void {
    this.sidebarMode = 'pattern';
    if (sidebar) this._renderSidebar(sidebar);
    if (!this.portraitMode) this._openSidebar();
  }

  _navigateToSlot(this: PelmatraApp, position: number, { sidebar }: { readonly sidebar?: HTMLElement } = {}): void {
    this._deselectStepIfEmpty();
    this.selectedStep = -1;
    this._closeMainAreaEditors();
    const kitBefore = this._curSlot.kitId;
    this._setViewedSlot(position);
    this._refreshFromStore();
    const { kitId } = this._curSlot;
    if (kitId !== kitBefore) this._applyKitNames(this.kits.find(({ id }) => id === kitId));
    this._resetStepCache();
    this._scheduleStepsAreaRender();
    this._refreshKitBar();
    this._refreshPatternSelect();
    this._showPatternSidebar(sidebar);
  }

  /** Back to the track that a menu was opened over, where the song has gone on since. False when its pattern is gone. */
  _showTrackIn(this: PelmatraApp, pattern: PatternId | null, track: TrackId): boolean {
    if (pattern === this._viewPattern) return true;
    const pos = this._patternPos(pattern);
    if (pos < 0) return false;
    this._navigateToSlot(pos);
    this._selectPad(track);
    return true;
  }

  /**
   * The one writer of a move of the view. The document's pattern goes with it, so that Play starts what is on the screen.
   * `follow`: the transport moved, which is no gesture and makes no undo entry.
   */
  _setViewedSlot(this: PelmatraApp, position: number, { follow = false }: { readonly follow?: boolean } = {}): void {
    const pattern = this._patternIdAt(position);
    if (!pattern) {
      console.warn(`[ids] setCurrentSongPattern: no pattern at ${position}`);
      return;
    }
    this._holdViewPattern(pattern);
    // Whatever the store moved to before it hears of this, the view stays here.
    const ticket = this._editPreview('meta', [[['currentSongPattern'], pattern]]);
    if (follow) this._emitEditNoCheckpoint('setCurrentSongPattern', { pattern }, ticket);
    else this._emitEdit('setCurrentSongPattern', { pattern }, ticket);
    this._registerCurrentSlotViews();
  }

  _canPlayNext(this: PelmatraApp, pattern: PatternId | null): boolean {
    return canPlayNext(pattern, this._cueing());
  }

  _cueButtonMode(this: PelmatraApp): 'play' | 'cancel' | null {
    return cueButtonMode(this._cueing());
  }

  _cueButtonTap(this: PelmatraApp): void {
    const mode = this._cueButtonMode();
    if (mode) this.engine.transportQueuePattern(mode === 'play' ? this._viewPattern : null);
  }

  /** After anything that moves the shown, the playing or the queued pattern, or the list of them. */
  _refreshPatternSelect(this: PelmatraApp): void {
    const select = document.querySelector<SelectButton>('.kp-pat-sel');
    if (select) this._paintPatternSelect(select);
    this._paintPatternListMarks();
  }

  _paintPatternSelect(this: PelmatraApp, select: SelectButton): void {
    select.value = this._viewPattern ?? '';
    const jumpWaits = this._pendingPatternIdx >= 0 || this._pendingLocateBeats !== null;
    select.classList.toggle('pending', jumpWaits);
    select.classList.toggle('off-playing', !this._viewShowsPlayhead());
    const button = select.parentElement?.querySelector<HTMLElement>('.kp-cue');
    if (button) this._paintCueButton(button);
  }

  _paintCueButton(this: PelmatraApp, button: HTMLElement): void {
    const mode = this._cueButtonMode();
    button.classList.toggle('hidden', mode === null);
    if (mode === null) return;
    const { icon, label } = CUE_LOOK[mode];
    button.classList.toggle('cancel', mode === 'cancel');
    button.setAttribute('aria-label', label);
    button.title = label;
    if (button.dataset.icon === icon) return;
    button.dataset.icon = icon;
    button.replaceChildren(createEl('img', { src: `img/${icon}.svg`, class: 'bi', alt: '' }));
  }

  _patternListMarks(this: PelmatraApp, pattern: PatternId | null): { current: boolean; playing: boolean } {
    return { current: pattern === this._viewPattern, playing: this.playing && pattern === this._playingPattern };
  }

  /** In place: the open list may be under a finger. */
  _paintPatternListMarks(this: PelmatraApp): void {
    const list = document.querySelector('#list-reorder-dialog[data-list="patterns"]');
    for (const row of list?.querySelectorAll<HTMLElement>('.manage-row') ?? []) {
      const { current, playing } = this._patternListMarks((row.dataset.id ?? null) as PatternId | null);
      row.classList.toggle('manage-row-current', current);
      row.classList.toggle('manage-row-playing', playing);
    }
  }

  /** Writes the viewed kit's names where they stand. Nothing is rebuilt: a knob may be under a finger. */
  _applyKitNames(this: PelmatraApp, kit: ShownKit | null | undefined): void {
    if (!kit?.pads) return;
    for (let pos = 0; pos < this._trackCount; pos++) {
      const button = document.querySelector(`.seq-pad-btn[data-pad="${pos}"]`);
      if (button) button.textContent = this._trackLabel(pos);
    }
    const title = byId<HTMLInputElement>('sb-title-input');
    // A name that is being typed is the player's.
    if (this.sidebarMode !== 'pad' || !title || document.activeElement === title) return;
    const pad = this._snapPad(this.selectedPad);
    const name = (this._currentPadTab() === 'voice' ? pad?.voiceName : pad?.name) ?? '';
    title.defaultValue = name;
    title.value = name;
  }
}

installMixin(AppPatternNav);
