// The one modal box of the app, and the small pieces that every dialog with a typed value shares.

import { eventManager } from './event_manager';
import { byId, cancelDialog, createEl, TYPED_INPUT, textEl, wireDialogDismiss } from './html';

export interface DialogButton<T> {
  readonly label: string;
  /** `knob-dialog-ok` for the confirming button, `sb-btn-danger` for a destructive one. */
  readonly class?: string;
  /** What the dialog answers; a function is asked at the tap, so that OK can read the fields. */
  readonly value: T | (() => T);
}

export interface DialogOptions<T> {
  readonly title?: string;
  readonly message?: string;
  /** Fills the rows between message and buttons and answers the field to focus. `close` ends the dialog. */
  // biome-ignore lint/suspicious/noConfusingVoidType: a body without a field returns nothing
  readonly body?: (box: HTMLElement, close: (value: T) => void) => HTMLElement | null | undefined | void;
  /** From left to right. Enter presses the confirming one, else the last, unless that destroys and nothing was typed. */
  readonly buttons: readonly DialogButton<T>[];
  /** The answer of a press on the backdrop, of Escape and of Back. */
  readonly cancel: T;
  /** The style class of the overlay; the file browser's questions have its own. */
  readonly layer?: 'knob-dialog-overlay' | 'fb-overlay';
}

export function openDialog<T>(opts: DialogOptions<T>): Promise<T> {
  return new Promise((answer) => {
    const overlay = createEl('div', { class: opts.layer ?? 'knob-dialog-overlay' }, document.body);
    const box = createEl('div', { class: 'knob-dialog-box', role: 'dialog', 'aria-modal': 'true' }, overlay);
    let open = true;
    const close = (value: T) => {
      if (!open) return;
      open = false;
      eventManager.clean(overlay);
      overlay.remove();
      answer(value);
    };

    if (opts.title) textEl('div', 'knob-dialog-title', opts.title, box);
    if (opts.message) textEl('div', 'knob-dialog-msg', opts.message, box);
    const field = opts.body?.(box, close);
    const buttons = addDialogButtons(
      box,
      opts.buttons.map(({ label, class: extra, value }) => ({
        label,
        class: extra,
        press: () => close(typeof value === 'function' ? (value as () => T)() : value),
      })),
    );
    wireDialogDismiss(overlay, () => close(opts.cancel));
    const primary = buttons.find((button) => button.matches('.knob-dialog-ok')) ?? buttons.at(-1);
    // A body may have brought buttons of its own.
    const last = primary ?? [...box.querySelectorAll<HTMLElement>('.knob-dialog-btns button')].at(-1);
    eventManager.on(box, 'keydown', (event) => {
      const { target } = event;
      // One on a button of the dialog is that button's.
      const isTyped = target === field || (target instanceof Element && target.matches(TYPED_INPUT));
      const isAnswer = target === box && primary?.matches(':not(.sb-btn-danger)');
      if (isTyped || isAnswer) pressOnEnter(event, () => last?.click());
    });
    if (field) {
      setTimeout(() => focusField(field));
      return;
    }
    // Keys must not reach the control that opened the dialog.
    box.tabIndex = -1;
    box.focus({ preventScroll: true });
  });
}

/** The button row under a dialog; none without buttons. */
export function addDialogButtons(
  box: HTMLElement,
  buttons: readonly { label: string; class?: string; press: () => void }[],
): HTMLButtonElement[] {
  if (buttons.length === 0) return [];
  const row = createEl('div', { class: 'knob-dialog-btns' }, box);
  return buttons.map(({ label, class: extra, press }) => {
    const className = extra ? `knob-dialog-btn ${extra}` : 'knob-dialog-btn';
    const button = createEl('button', { class: className, type: 'button' }, row);
    button.textContent = label;
    eventManager.on(button, 'click', press);
    return button;
  });
}

export function pressOnEnter(event: KeyboardEvent, press: () => void): void {
  if (event.key !== 'Enter') return;
  event.preventDefault();
  // The key that opened the dialog may still be down.
  if (!event.repeat) press();
}

/** Focuses a field with its text selected, so that typing replaces it. */
export function focusField(field: HTMLElement): void {
  field.focus();
  if (field instanceof HTMLInputElement) field.select();
}

/** A caption and, behind it, whatever the caller adds. */
export function addDialogRow(box: Node | null, caption: string): HTMLElement {
  const row = createEl('div', { class: 'cc-dialog-row' }, box);
  textEl('label', 'cc-dialog-lbl', caption, row);
  return row;
}

/** A checkbox and its label, which toggles it too. */
export function addDialogCheck(box: Node, id: string, label: string, checked: boolean): HTMLInputElement {
  const row = createEl('div', { class: 'cc-dialog-row cc-dialog-check-row' }, box);
  const check = createEl('input', { type: 'checkbox', id }, row);
  textEl('label', '', label, row).htmlFor = id;
  check.checked = checked;
  return check;
}

/** A field for a name, selected when its dialog opens. */
export function createNameField(value: string): HTMLInputElement {
  const field = createEl('input', {
    type: 'text',
    inputmode: 'text',
    enterkeyhint: 'done',
    autocomplete: 'off',
    class: 'knob-dialog-input',
  });
  field.value = value;
  return field;
}

/**
 * A fresh overlay with its box for the one value dialog that may be open. An open one is cancelled first, its own way,
 * so that nothing it armed stays armed.
 */
export function openValueOverlay(title: string): { overlay: HTMLElement; box: HTMLElement } {
  closeValueDialog();
  const overlay = createEl('div', { id: 'knob-value-dialog', class: 'knob-dialog-overlay' }, document.body);
  const box = createEl('div', { class: 'knob-dialog-box', role: 'dialog', 'aria-modal': 'true' }, overlay);
  textEl('div', 'knob-dialog-title', title || 'Value', box);
  return { overlay, box };
}

/** Cancels the value dialog or name prompt that is open, if any. */
export function closeValueDialog(): void {
  const open = byId('knob-value-dialog');
  if (!open) return;
  cancelDialog(open);
  eventManager.clean(open);
  open.remove();
}
