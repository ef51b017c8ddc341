// The bar over the grid, and the row under it: the grid, and lying over it in landscape at most one editor.

import { installMixin, type PelmatraApp } from '../shell/app';
import type { SidebarMode } from '../shell/fields';
import { patternKitLabel } from '../store/compose';
import { createEl, createSelect, eventManager, textEl } from '../ui';

export class AppMainArea {
  _renderPads(this: PelmatraApp, container: HTMLElement): void {
    this._padsDrawn = this._padsShown();
    const project = createEl('div', { class: 'kp-half kp-half-project' }, container);
    const openProject = () => this._openSidebarView('project');
    eventManager.on(textEl('button', 'kp-project', this.projectName || 'Project', project), 'click', openProject);
    eventManager.on(pencil('kp-edit-proj', 'Edit project', project), 'click', openProject);

    const pattern = createEl('div', { class: 'kp-half kp-half-pattern' }, container);
    textEl('label', 'kp-label', 'Pattern/Kit', pattern);
    const select = createSelect('kp-sel kp-pat-sel', this._patternChoices(), this._viewPattern ?? '', pattern);
    select.openWith = () => this._openPatternList();
    eventManager.on(select, 'change', () => {
      const picked = this.songPatterns.find(({ id }) => id === select.value);
      if (picked?.id) this._selectSongPattern(picked.id);
    });
    const cue = createEl('button', { class: 'kp-cue hidden' }, pattern);
    eventManager.on(cue, 'click', () => this._cueButtonTap());
    eventManager.on(pencil('kp-edit-pat', 'Edit pattern', pattern), 'click', () => this._openSidebarView('pattern'));

    this._paintPatternSelect(select);
    this._syncSidebarTargetClass();
  }

  _patternChoices(this: PelmatraApp): (readonly [id: string, label: string])[] {
    const { kits } = this;
    // Their heads are enough: composed, each pattern would bring the cells of all its tracks.
    return this._snapMeta().slots.map((head, at) => [head.id, patternKitLabel(head, at, kits)]);
  }

  /** All that the bar is made of. What its controls show besides is painted on them. */
  _padsShown(this: PelmatraApp): string {
    return JSON.stringify([this.projectName, this._patternChoices()]);
  }

  _redrawPads(this: PelmatraApp, bar: HTMLElement): void {
    if (this._padsDrawn === this._padsShown()) {
      this._refreshPatternSelect();
      this._syncSidebarTargetClass();
      return;
    }
    eventManager.clean(bar);
    bar.replaceChildren();
    this._renderPads(bar);
  }

  _openSidebarView(this: PelmatraApp, mode: SidebarMode): void {
    this.sidebarMode = mode;
    this._renderCurrentSidebar();
    this._openSidebar();
  }

  /** The grid is built under an editor too: it keeps its scroll position, and is there when the editor goes. */
  _renderSequencer(this: PelmatraApp, container: HTMLElement): void {
    this._renderStepsArea(createEl('div', { id: 'steps-area', class: 'steps-area' }, container));
    if (!this.portraitMode) this._mountMainAreaEditor(container);
  }

  /** An editor whose subject is gone leaves by its own way out, and the next one held takes the surface. */
  _mountMainAreaEditor(this: PelmatraApp, container: HTMLElement): void {
    const curve = this._automationEditState;
    if (curve) {
      if (this._viewedPos(curve.track) !== null && this._laneIn(curve.pattern, curve.track, curve.laneId)) {
        this._renderAutomationMainEditor(container, curve);
        return;
      }
      this._exitAutomationEdit();
    }
    const envelope = this._envEditState;
    if (envelope) {
      const at = this._envEditIndex();
      const pad = this._viewedPos(envelope.track);
      if (pad !== null && this._padEnvs(pad)[at]?.points) {
        this._mountEnvEditor(container, envelope.track, at);
        return;
      }
      this._exitEnvEdit();
    }
    if (this._sampleEditState) {
      if (this._sampleEditTarget()) {
        this._mountSampleMainArea(container);
        return;
      }
      this._exitSampleEdit();
    }
    if (!this._graphOpen) return;
    this._renderVoiceGraph(this._mkMainAreaSurface(container, 'graph-main-wrap', () => this._toggleVoiceGraph()));
  }
}

function pencil(className: string, title: string, half: Element): HTMLButtonElement {
  const button = createEl('button', { class: `kp-edit ${className}`, title, 'aria-label': title }, half);
  createEl('img', { src: 'img/edit.svg', alt: 'Edit' }, button);
  return button;
}

installMixin(AppMainArea);
