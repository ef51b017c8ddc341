// The rows that the Settings screen is made of. Each shows a value and hands on a new one; nothing is read back later.

import { installMixin, type PelmatraApp } from '../shell/app';
import {
  addOption,
  createEl,
  eventManager,
  RangeInput,
  type RangeInputOptions,
  type SelectButton,
  textEl,
} from '../ui';

export type Choices = Iterable<readonly [value: string | number, text: string]>;

export interface SelectRowOptions {
  readonly id?: string;
  /** Of the picker, where the row's own label would not tell enough. */
  readonly title?: string;
}

/** Empties a select and fills it anew; a value that no choice has selects the first. */
export function refill(select: SelectButton, choices: Choices, current: string | number): void {
  select.replaceChildren();
  for (const [value, text] of choices) {
    addOption(select, value, text).toggleAttribute('selected', String(value) === String(current));
  }
}

export class AppSettingsRows {
  _settingsSection(screen: HTMLElement, title: string): HTMLElement {
    const section = createEl('div', { class: 'midi-section' }, screen);
    textEl('h3', 'midi-section-title', title, section);
    return section;
  }

  _settingsNote(section: HTMLElement, text: string): HTMLElement {
    return textEl('p', 'midi-section-desc', text, section);
  }

  _settingsSelect(
    this: PelmatraApp,
    section: HTMLElement,
    label: string,
    choices: Choices,
    current: string | number,
    apply: (value: string) => void,
    { id, title }: SelectRowOptions = {},
  ): SelectButton {
    const row = createEl('div', { class: 'midi-row' }, section);
    textEl('label', 'midi-setting-label', label, row);
    const select = createEl('select-button', { class: 'midi-ch-sel' }, row);
    refill(select, choices, current);
    if (id) select.id = id;
    if (title) select.setAttribute('data-dialog-title', title);
    eventManager.on(select, 'change', () => {
      apply(select.value);
      this._settingsOutlived(select);
    });
    return select;
  }

  _settingsCheck(
    section: HTMLElement,
    label: string,
    id: string,
    on: boolean,
    apply: (on: boolean) => void,
  ): HTMLInputElement {
    const row = createEl('div', { class: 'midi-row midi-check-row' }, section);
    const check = createEl('input', { type: 'checkbox', id }, row);
    check.checked = on;
    textEl('label', 'midi-setting-label', label, row).htmlFor = id;
    eventManager.on(check, 'change', () => apply(check.checked));
    return check;
  }

  _settingsRange(this: PelmatraApp, section: HTMLElement, label: string, options: RangeInputOptions): RangeInput {
    const range: RangeInput = new RangeInput(createEl('div', { class: 'midi-range-row' }, section), label, {
      ...options,
      onRelease: () => {
        options.onRelease?.();
        this._settingsOutlived(range.el);
      },
    });
    return range;
  }

  _settingsButton(row: HTMLElement, label: string, press: () => void): HTMLButtonElement {
    const button = createEl('button', { type: 'button', class: 'midi-btn' }, row);
    button.textContent = label;
    eventManager.on(button, 'click', press);
    return button;
  }

  /** A picker or a value dialog stays open when the screen is drawn anew, and then changes what only the old one shows. */
  _settingsOutlived(this: PelmatraApp, control: HTMLElement): void {
    if (!control.isConnected && this.activeView === 'settings') this._renderMidiSetup();
  }
}

installMixin(AppSettingsRows);
