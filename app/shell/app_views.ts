// Which screen is up, the menu that picks it, and the order in which Back takes things away.

import { platform } from '../engine/platform';
import { eventManager } from '../ui/event_manager';
import { leaveField } from '../ui/focus';
import { byId, cancelTopDialog, createEl, DIALOG_OVERLAY_SEL, type ElementId, light, textEl } from '../ui/html';
import { asView, installMixin, type PelmatraApp } from './app';
import type { ViewName } from './fields';

declare global {
  /** The packaged manual, where the build has one. */
  var HELP_HTML: string | undefined;
}

const SCREENS: Readonly<Record<ViewName, ElementId>> = {
  sequencer: 'layout',
  song: 'song-view',
  settings: 'midi-setup',
  help: 'help-view',
};

interface MenuEntry {
  readonly label: string;
  readonly icon?: string;
  readonly lit?: boolean;
  readonly class?: string;
  readonly run: () => void;
}

export class AppViews {
  get songViewActive(): boolean {
    return asView(this).activeView === 'song';
  }

  get helpViewActive(): boolean {
    return asView(this).activeView === 'help';
  }

  /** The one way into and out of every view. */
  _setActiveView(this: PelmatraApp, next: ViewName): void {
    const left = this.activeView;
    if (next === left) return;
    if (left === 'settings') this._leaveSettings();
    this.activeView = next;

    // Reaching a view that lies beneath, by whichever road, is going back to it.
    const beneath = this._viewTrail.indexOf(next);
    if (next === 'sequencer') this._viewTrail = [];
    else if (beneath >= 0) this._viewTrail = this._viewTrail.slice(0, beneath);
    else this._viewTrail = [...this._viewTrail, left];

    if (next !== 'sequencer') this._closeSidebar();
    const hadKeys = byId(SCREENS[left])?.contains(document.activeElement);
    this._applyViewVisibility();
    // What scrolls hears its keys at once, and the way back leads to the button that led here.
    if (next !== 'sequencer') byId(SCREENS[next])?.focus({ preventScroll: true });
    else if (hadKeys) byId('app-menu-btn')?.focus({ preventScroll: true });
    if (next === 'song') this._renderSongView();
    else if (next === 'settings') {
      // Here devices are looked for: the list asks for leave to see them, and their arrival draws the screen again.
      this._refreshMidiDevices();
      this._renderMidiSetup();
      byId('midi-setup')?.scrollTo(0, 0);
    } else if (next === 'help') this._renderHelp(byId('help-view'));
  }

  /** Whatever the way out, nothing that the Settings screen subscribed outlives it. */
  _leaveSettings(this: PelmatraApp): void {
    this._cancelAnyMidiLearn();
    if (this._audioStatsSub) this.engine.removeStatsListener(this._audioStatsSub);
    this._audioStatsSub = null;
    if (this._audioRestartSub) this.engine.removeDeviceChangeListener(this._audioRestartSub);
    this._audioRestartSub = null;
    this._stopAudioStatsHeartbeat();
  }

  _applyViewVisibility(this: PelmatraApp): void {
    for (const [view, id] of Object.entries(SCREENS)) {
      byId(id)?.classList.toggle('hidden', view !== this.activeView);
    }
    light(byId('song-btn'), this.activeView === 'song');
    light(byId('settings-btn'), this.activeView === 'settings');
  }

  _showHelp(this: PelmatraApp): void {
    this._setActiveView('help');
  }

  /** Leaves Help alone: another view may have taken its place meanwhile. */
  _hideHelp(this: PelmatraApp): void {
    if (this.helpViewActive) this._setActiveView('sequencer');
  }

  _renderHelp(this: PelmatraApp, container: HTMLElement | null): void {
    if (!container) return;
    container.replaceChildren();
    const header = createEl('div', { class: 'help-header' }, container);
    textEl('h2', 'help-title', 'Help', header);
    const body = createEl('div', { class: 'help-body' }, container);
    const manual = globalThis.HELP_HTML;
    if (!manual) {
      textEl('p', '', 'Help content is not available in this build.', body);
      return;
    }
    body.innerHTML = manual;

    const jumpTo = (id: string) => container.querySelector(`#${CSS.escape(id)}`)?.scrollIntoView({ block: 'start' });
    body.addEventListener('click', (event) => {
      const link = event.target instanceof Element ? event.target.closest('a') : null;
      const target = link?.getAttribute('href');
      if (!target?.startsWith('#')) return;
      event.preventDefault();
      jumpTo(target.slice(1));
    });
    const contents = textEl('button', 'help-contents-btn', 'Contents', header);
    contents.addEventListener('click', () => jumpTo('help-contents'));
    const quickStart = textEl('button', 'help-contents-btn help-quick-btn', 'Quick help', header);
    quickStart.addEventListener('click', () => this._openQuickStartDialog());
  }

  /** Built afresh at every opening, so that its marks tell how things stand now. */
  _renderAppMenu(this: PelmatraApp, menu: HTMLElement): void {
    eventManager.clean(menu);
    menu.replaceChildren();
    const editorUp = this._mainAreaEditorUp();
    const view = this.activeView;
    // The hidden buttons of the bar are the one road into these two views.
    const press = (id: ElementId) => byId(id)?.click();
    const groups: readonly (readonly MenuEntry[])[] = [
      [
        { label: 'New', icon: 'new', run: () => this._confirmIfUnsaved(() => this._newProject()) },
        { label: 'Load', icon: 'load', run: () => this._confirmIfUnsaved(() => this._fileImport()) },
        { label: 'Save', icon: 'save', run: () => this._fileExport() },
      ],
      [
        {
          label: 'Sequencer',
          icon: 'sequencer',
          lit: view === 'sequencer' && !editorUp,
          run: () => {
            this._hideHelp();
            if (this.songViewActive) press('song-btn');
            else if (view === 'settings') press('settings-btn');
            if (editorUp) this._backToGrid();
          },
        },
        { label: 'Song', icon: 'song', lit: view === 'song', run: () => view !== 'song' && press('song-btn') },
        {
          label: 'Settings',
          icon: 'settings',
          lit: view === 'settings',
          run: () => view !== 'settings' && press('settings-btn'),
        },
      ],
      [
        { label: 'Help', icon: 'help', run: () => this._showHelp() },
        { label: 'About', icon: 'about', run: () => this._openAboutDialog() },
      ],
      [{ label: '✕ Quit', class: 'app-menu-quit', run: () => this._quit() }],
    ];

    for (const group of groups) {
      if (menu.childElementCount > 0) createEl('div', { class: 'app-menu-sep' }, menu);
      for (const entry of group) {
        const button = menuButton(entry);
        menu.append(button);
        eventManager.on(button, 'click', () => {
          closeAppMenu(menu);
          entry.run();
        });
      }
    }
  }

  _backToGrid(this: PelmatraApp): void {
    this._closeMainAreaEditors();
    this.render();
  }

  /** Answers whether the app stays. With nothing left to take away a browser leaves it, and a phone ends it. */
  _onBackPressed(this: PelmatraApp): boolean {
    if (this._leaveTopmost()) return true;
    platform()?.exitApp?.();
    return false;
  }

  /**
   * One thing a press, from the top of the screen down; false when nothing lies over the sequencer. What may lie there
   * needs its step here.
   */
  _leaveTopmost(this: PelmatraApp): boolean {
    // One that is still fading out: nothing beneath a dialog is touched.
    if (cancelTopDialog() || document.querySelector(DIALOG_OVERLAY_SEL)) return true;
    const menu = byId('app-menu');
    if (menu && !menu.classList.contains('hidden')) closeAppMenu(menu);
    else if (this.activeView !== 'sequencer') this._setActiveView(this._viewTrail.at(-1) ?? 'sequencer');
    else if (this._sampleSheetOnScreen()) this._closeSampleEditor();
    else if (this._drawerOpen()) this._closeSidebar();
    else if (this._mainAreaEditorUp()) this._backToGrid();
    else return false;
    return true;
  }

  /**
   * The host routes Back from the ready event on, and from then on only here. Escape goes the same way, but never out of
   * the app; in a field it takes back what was typed.
   */
  _wireBackButton(this: PelmatraApp): void {
    const host = platform();
    host?.onReady(() => host.on('back', () => this._onBackPressed()));
    document.addEventListener('keydown', ({ key }) => {
      if (key === 'Escape' && !leaveField()) this._leaveTopmost();
    });
  }
}

/** The keys are back at the button that opened it. */
function closeAppMenu(menu: HTMLElement): void {
  if (menu.contains(document.activeElement)) byId('app-menu-btn')?.focus({ preventScroll: true });
  menu.classList.add('hidden');
}

function menuButton({ label, icon, lit, class: extra }: MenuEntry): HTMLButtonElement {
  const classes = ['app-menu-item', lit && 'app-menu-item-active', extra].filter(Boolean).join(' ');
  const button = createEl('button', { type: 'button', class: classes });
  if (!icon) {
    button.textContent = label;
    return button;
  }
  createEl('img', { src: `img/${icon}.svg`, class: 'bi', alt: '' }, button);
  button.append(' ');
  textEl('span', 'bi-label', label, button);
  return button;
}

installMixin(AppViews);
