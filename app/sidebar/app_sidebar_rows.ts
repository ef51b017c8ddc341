// The rows that every sidebar form is made of, and what a knob in one of them reports to whom. A row's listeners go with
// the next render of the panel.

import { PAD_REF_PARAMS, type PadRefParam, type ParamMap, type ParamValue } from '../../vocabulary';
import { ccMapRange, type MappedKnob } from '../midi/cc_range';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { DragBracket } from '../store/app_edits';
import {
  addOption,
  type CcConfig,
  createEl,
  eventManager,
  Knob,
  type KnobHooks,
  type KnobOptions,
  light,
  type SelectButton,
  textEl,
} from '../ui';

export type SelectOption = readonly [value: string | number, text: string];

export interface SidebarTab {
  readonly label: string;
  readonly active: boolean;
  /** None on the only tab of its view. */
  readonly onSelect?: () => void;
  /** Opens the tab's menu; none on a tab without one. */
  readonly onMore?: () => void;
}

/** What a knob reads and writes. A track leaves all but the first three to the sidebar; a step's own sound brings all. */
export interface SidebarKnobContext {
  readonly pad: { setParamSmooth(key: string, value: ParamValue): void };
  readonly kitPad: ParamMap;
  value(key: string): unknown;
  recordPoint?(key: string, value: number): void;
  touch?(key: string, on: boolean): void;
  recordEnd?(key: string): void;
  knobUndo?(apply: (value: number) => void, before: () => unknown, knob: () => Knob): Partial<DragBracket>;
  ccConfig?(key: string, min: number, max: number): CcConfig | null;
  laneLocked?(key: string): boolean;
  afterControl?(knob: Knob, key: string): void;
}

export class AppSidebarRows {
  _sbSection(host: Element, title: string): HTMLElement {
    const section = createEl('div', { class: 'sb-subsection' }, host);
    textEl('h5', '', title, section);
    return section;
  }

  _sbRow(container: Element): HTMLElement {
    return createEl('div', { class: 'knobs-row' }, container);
  }

  /** `current` is found by its text: a model's number stands beside an option's string as often as not. */
  _sbSelect(
    parent: Element,
    label: string,
    options: Iterable<SelectOption>,
    current: unknown,
    onChange?: ((event: Event) => void) | null,
    { id, selClass }: { readonly id?: string; readonly selClass?: string } = {},
  ): SelectButton {
    const row = createEl('div', { class: 'sb-select-wrap' }, parent);
    // The picker is titled by the label before it.
    const caption = textEl('label', '', label, row);
    const select = createEl('select-button', { class: selClass ? `sb-select ${selClass}` : 'sb-select' }, row);
    if (id) {
      select.id = id;
      caption.htmlFor = id;
    }
    for (const [value, text] of options) {
      addOption(select, value, text).toggleAttribute('selected', String(value) === String(current));
    }
    if (onChange) eventManager.on(select, 'change', onChange);
    return select;
  }

  _sbCheck(
    container: Element,
    label: string,
    id: string,
    on: boolean,
    onChange: (on: boolean) => void,
  ): HTMLInputElement {
    const row = createEl('div', { class: 'lfo-check-wrap' }, container);
    const check = createEl('input', { type: 'checkbox', id }, row);
    check.checked = on;
    textEl('label', '', label, row).htmlFor = id;
    eventManager.on(check, 'change', () => onChange(check.checked));
    return check;
  }

  /** The tracks of the viewed kit, for a parameter that names one. */
  _padRefOptions(this: PelmatraApp, param: string, noneLabel: string): SelectOption[] {
    // The engine clears the references that it knows of when their track goes.
    if (!PAD_REF_PARAMS.includes(param as PadRefParam)) {
      throw new Error(`not a declared pad reference: ${param}; it must be in the engine's PAD_REF_PARAMS`);
    }
    return [['', noneLabel], ...this._snapPads().map(({ id }, pos): SelectOption => [id, this._trackLabel(pos)])];
  }

  /** Moves the control that switches a section off into its heading, so that a section that is off is one row. */
  _sbHeaderControl<C extends Element>(this: PelmatraApp, host: Element | null | undefined, control: C): C {
    const heading = host?.matches('h1, h2, h3, h4, h5, h6') ? host : host?.querySelector('h2, h3, h4, h5, h6');
    if (!heading || !control) return control;
    const row = control.closest('.sb-select-wrap, .lfo-check-wrap');
    control.classList.add('sb-hdr-ctl');
    heading.classList.add('sb-hdr-has-ctl');
    if (control instanceof HTMLInputElement) control.ariaLabel = heading.textContent;
    heading.append(control);
    if (row !== heading) row?.remove();
    if (control instanceof HTMLInputElement && control.type === 'checkbox') this._sbHeaderToggle(heading, control);
    return control;
  }

  /** The whole heading is the switch. */
  _sbHeaderToggle(heading: Element, control: HTMLInputElement): void {
    control.classList.add('sb-hdr-led');
    heading.classList.add('sb-hdr-toggle');
    eventManager.on(heading, 'click', ({ target }) => {
      // The switch itself has toggled already, and a picker beside it means something else.
      if (target instanceof Element && !target.closest('input, button, select-button')) control.click();
    });
  }

  _sbTabStrip(parent: Element, tabs: readonly SidebarTab[]): HTMLElement {
    const strip = createEl('div', { class: 'sb-tabs' }, parent);
    for (const { label, active, onSelect, onMore } of tabs) {
      const lit = active ? ' active' : '';
      const tab = createEl('div', { class: `sb-tab${lit}` }, strip);
      const id = `sb-tab-${label}`;
      const button = createEl('button', { type: 'button', class: 'sb-tab-btn', id }, tab);
      light(button, active);
      button.textContent = label;
      if (onSelect) eventManager.on(button, 'click', onSelect);
      if (!onMore) continue;
      const more = createEl('button', { type: 'button', class: 'sb-tab-more', 'aria-label': 'Actions' }, tab);
      // "Track Actions": there is one for each tab.
      more.id = `${id}-more`;
      more.setAttribute('aria-labelledby', `${id} ${more.id}`);
      more.textContent = '⋮';
      eventManager.on(more, 'click', () => {
        // A menu never acts on a panel that the player does not see.
        if (!active) onSelect?.();
        onMore();
      });
    }
    return strip;
  }

  /** The finger owns the touch, so that a lane yields from the first frame; the value owns the undo entry. */
  _knobGrabHooks(
    touch: (on: boolean) => void,
    recordEnd?: (() => void) | null,
    undo?: Partial<DragBracket> | null,
  ): Required<KnobHooks> {
    return {
      onGrab: () => touch(true),
      onBeforeChange: () => undo?.onBeforeChange?.(),
      onRelease: () => {
        touch(false);
        recordEnd?.();
        undo?.onRelease?.();
      },
    };
  }

  _sbKnob(
    this: PelmatraApp,
    ctx: SidebarKnobContext,
    container: Element,
    label: string,
    min: number,
    max: number,
    paramKey: string,
    opts: KnobOptions & MappedKnob = {},
  ): Knob {
    // Held by id: the knob is turned long after this render.
    const track = this._selTrack;
    const write = (value: number) => {
      ctx.pad.setParamSmooth(paramKey, value);
      if (ctx.recordPoint) ctx.recordPoint(paramKey, value);
      else if (track && this._isLiveRecording()) {
        this._liveKnobDragging = true;
        this._recordKnobPoint(track, paramKey, value);
      }
    };
    const touch = (on: boolean) => {
      if (ctx.touch) ctx.touch(paramKey, on);
      else if (this.playing) this._setParamTouch(track, paramKey, on);
    };
    const recordEnd = () => {
      if (ctx.recordEnd) ctx.recordEnd(paramKey);
      else this._endKnobRecording(track, paramKey);
    };
    const undo =
      ctx.knobUndo?.(
        write,
        () => ctx.kitPad[paramKey],
        () => knob,
      ) ?? this._knobUndo();
    const [low, high] = ccMapRange(min, max, opts);
    const ccConfig = ctx.ccConfig ? ctx.ccConfig(paramKey, low, high) : this._padCCConfig(track, paramKey, low, high);
    const knob: Knob = new Knob(container, label, min, max, ctx.value(paramKey) as number, write, {
      ...opts,
      ccConfig,
      ...this._knobGrabHooks(touch, recordEnd, undo),
    });
    const locked = ctx.laneLocked ? ctx.laneLocked(paramKey) : this._isParamLaneLocked(this.selectedPad, paramKey);
    if (locked) knob.setLaneLocked(true, () => this._isLiveRecording());
    ctx.afterControl?.(knob, paramKey);
    return knob;
  }

  /** The end of a drag that may have been recorded into a lane, whose finished curve the panel then shows. */
  _endKnobRecording(this: PelmatraApp, track: PelmatraApp['_selTrack'], paramKey: string): void {
    if (track && this._isLiveRecording()) this.engine.recordParamEnd(track, paramKey);
    if (!this._liveKnobDragging) return;
    this._liveKnobDragging = false;
    if (this.sidebarMode === 'pad') this._scheduleSidebarRender();
  }
}

installMixin(AppSidebarRows);
