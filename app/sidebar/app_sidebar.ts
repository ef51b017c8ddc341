// The frame that every sidebar view is drawn into. A render rebuilds the whole panel from the store: only its scroll
// offset, and what is being typed into it, outlive the old one.

import type { KitId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { nextFrame } from '../store/next_frame';
import { byId, createEl, enterField, eventManager, inNameOf, isPressed, textEl, whenFree } from '../ui';

/** What a view is about to draw. Its instance is the one pattern, track or step that it shows. */
export interface SidebarWhere {
  readonly view: 'pad' | 'step' | 'pattern' | 'project';
  readonly tab?: string;
  readonly instance?: number | string | null;
}

export interface TitleField {
  readonly value?: string | null;
  readonly placeholder?: string;
  /** Handed the trimmed name, which may be empty. */
  readonly apply: (name: string) => void;
}

/** Controls of the panel. Upright, some of a sample's stand on its sheet. */
const HELD = ':is(#sidebar, .sample-sheet-controls) :is(a, button, input, textarea, select-button, label, svg)';

/**
 * Nothing takes a control from under the finger, nor a button from under a slow click: no late answer, no music that moves
 * on, and no other thumb that sets steps meanwhile.
 */
const inHand = () => isPressed(document.body, HELD);

export class AppSidebar {
  /** Comes before anything is added to the panel; `_sidebarEndRender` comes last. */
  _sidebarBeginRender(this: PelmatraApp, sidebar: HTMLElement, { view, tab, instance }: SidebarWhere): void {
    const scrollKey = tab ? `${view}:${tab}` : view;
    const contextKey = instance === undefined || instance === null ? scrollKey : `${scrollKey}#${instance}`;
    // A main area editor belongs to the panel it was opened from.
    if (this._envEditState && this._envEditContextKey !== contextKey) this._exitEnvEdit();
    if (this._automationEditState && this._automationEditContextKey !== contextKey) this._exitAutomationEdit();
    if (this._sampleEditState && this._sampleEditContextKey !== contextKey) this._exitSampleEdit();
    // Read before the panel is emptied, which takes the offset to 0.
    this._sidebarSavedScroll = scrollKey === this._sidebarScrollKey ? sidebar.scrollTop : 0;
    this._sidebarScrollKey = scrollKey;
    this._sidebarContextKey = contextKey;
    this._clearSidebar(sidebar);
  }

  _sidebarEndRender(this: PelmatraApp, sidebar: HTMLElement): void {
    sidebar.scrollTop = this._sidebarSavedScroll;
    this._syncSidebarTargetClass();
    this._paintUndoFlash();
  }

  /** The only place where the panel is emptied. */
  _clearSidebar(this: PelmatraApp, sidebar: HTMLElement): void {
    // A tap elsewhere comes here before the field has lost its focus, and a removed field tells nobody.
    this._flushTitleInput();
    // Whatever else was typed into is told apart from the gesture that draws the panel anew.
    inNameOf(sidebar, () => enterField(sidebar));
    eventManager.clean(sidebar);
    sidebar.replaceChildren();
    this._forgetDrawn();
    this._addSidebarGutter(sidebar);
  }

  /** Whoever looks for a knob or a curve to repaint would keep the whole panel that it was drawn in. */
  _forgetDrawn(this: PelmatraApp): void {
    this._modKnobByKey = null;
    this._voiceKnobByParam = null;
    this._overrideCtrlByKey = null;
    this._kitFxKnobByKey = new Map();
    // Those of an editor in the main area stay.
    this._envCurveRedraws = this._envCurveRedraws.filter(({ svg }) => svg.isConnected);
    this._autoCurveRedraws = this._autoCurveRedraws.filter(({ svg }) => svg.isConnected);
    this._sampleEditRedraws = this._sampleEditRedraws.filter(({ svg }) => svg.isConnected);
    this._adsrShapes = this._adsrShapes.filter(({ svg }) => svg.isConnected);
  }

  /**
   * The strip for a scrolling thumb. The browser hands a touch to the nearest element that can be clicked, which would be
   * a knob beside the strip: the listener is there to be one.
   */
  _addSidebarGutter(sidebar: HTMLElement): void {
    eventManager.on(createEl('div', { class: 'sidebar-gutter' }, sidebar), 'click', () => {});
  }

  /** The name under the tabs. */
  _mkTitleInput(
    this: PelmatraApp,
    container: Element,
    { value, placeholder = '', apply }: TitleField,
  ): HTMLInputElement {
    const field = createEl(
      'input',
      {
        type: 'text',
        inputmode: 'text',
        enterkeyhint: 'done',
        id: 'sb-title-input',
        class: 'sb-title-input',
        placeholder,
        'aria-label': 'Name',
      },
      container,
    );
    field.defaultValue = value ?? '';
    field.value = field.defaultValue;
    this._titleApply = apply;
    // To the browser, a name that is back at what it was before the page was hidden is no change.
    for (const left of ['change', 'blur']) eventManager.on(field, left, () => this._commitTitleInput(field));
    eventManager.on(field, 'keydown', ({ key }) => key === 'Enter' && field.blur());
    return field;
  }

  /** Once for each typing. The field's default value is what was last drawn or sent. */
  _commitTitleInput(this: PelmatraApp, field: HTMLInputElement): void {
    const name = field.value.trim();
    if (name === field.defaultValue) return;
    field.defaultValue = name;
    inNameOf(field, () => this._titleApply?.(name));
  }

  _flushTitleInput(this: PelmatraApp): void {
    const field = byId<HTMLInputElement>('sb-title-input');
    if (field && this._titleApply) this._commitTitleInput(field);
  }

  /** A name that opens a dialog when it is tapped. `title` stands in for an empty one. */
  _mkNameHeader(
    this: PelmatraApp,
    container: Element,
    title: string,
    currentName: string,
    onApply: (name: string) => void,
  ): HTMLElement {
    const heading = textEl(
      'h3',
      'sb-name-hdr',
      currentName || title,
      createEl('div', { class: 'sb-name-hdr-wrap' }, container),
    );
    eventManager.on(heading, 'click', () => this._openNameDialog(title, currentName, onApply));
    return heading;
  }

  /** An empty name is a cancel: a kit without one could not be picked from a list. */
  _applyKitName(this: PelmatraApp, kit: { readonly id: KitId } | null | undefined, name: string): void {
    if (!kit || !name) return;
    this._pushUndo();
    this._emitEdit('setKitName', { kitId: kit.id, name });
    this._renderKitsAfterEdit();
  }

  /** Whoever wants the panel drawn anew asks here or books it: both wait for the finger that is on it. */
  _renderSidebar(this: PelmatraApp, sidebar: HTMLElement): void {
    if (this.sidebarMode === 'pad' || inHand()) this._scheduleSidebarRender();
    else this._drawSidebar(sidebar);
  }

  /** Asks no finger. A view whose subject is gone falls back by itself. */
  _drawSidebar(this: PelmatraApp, sidebar: HTMLElement): void {
    if (this.sidebarMode === 'pad') this._renderSidebarPad(sidebar);
    else if (this.sidebarMode === 'step') this._renderSidebarStep(sidebar);
    else if (this.sidebarMode === 'pattern') this._renderSidebarPattern(sidebar);
    else if (this.sidebarMode === 'project') this._renderSidebarProject(sidebar);
    if (this._isBehindEdits()) this._renderSidebarOnceKnown();
  }

  /** With what the player's last edits have made of the project. */
  _renderSidebarOnceKnown(this: PelmatraApp): void {
    this._afterStoreReconcile(() => this._scheduleUnaskedSidebarRender());
  }

  /** One rebuild on the next frame, however many ask, of whichever view is up by then. */
  _scheduleSidebarRender(this: PelmatraApp): void {
    if (this._sidebarRenderPending) return;
    this._sidebarRenderPending = true;
    nextFrame(() => {
      this._sidebarRenderPending = false;
      const sidebar = byId('sidebar');
      if (!sidebar) return;
      if (!inHand()) {
        this._drawSidebar(sidebar);
        return;
      }
      const draw = () => {
        // At once, the control would fall back for a moment from where the finger has left it.
        if (this._isBehindEdits()) this._renderSidebarOnceKnown();
        // The finger may go on to the name.
        else this._scheduleUnaskedSidebarRender();
      };
      whenFree(document.body, draw, HELD);
    });
  }

  /** For what the music changes and no player asked for. A name is typed to its end first. */
  _scheduleUnaskedSidebarRender(this: PelmatraApp): void {
    const title = byId('sb-title-input');
    if (title && title === document.activeElement) title.onblur = () => this._scheduleSidebarRender();
    else this._scheduleSidebarRender();
  }
}

installMixin(AppSidebar);
