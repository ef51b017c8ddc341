// The dialogs that the whole app asks by name. All go through `_openDialog`.

import { addDialogRow, closeValueDialog, createNameField, type DialogOptions, openDialog } from '../ui/dialog';
import { eventManager } from '../ui/event_manager';
import { createEl, textEl } from '../ui/html';
import { createNumberField, signedNumberField } from '../ui/number_field';
import { ABOUT_EMAIL, ABOUT_TERMS } from './about';
import { installMixin, type PelmatraApp } from './app';

export interface NumberQuestion {
  readonly title: string;
  readonly label: string;
  /** Answered too when what was typed is no number. */
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly note?: string;
  readonly okLabel?: string;
}

/** In ms: a wait that is over sooner is never seen. */
const PATIENCE = 500;

const overlayOf = (box: Element): Element => box.closest('.knob-dialog-overlay') ?? box;

export class AppDialogs {
  _openDialog<T>(opts: DialogOptions<T>): Promise<T> {
    return openDialog(opts);
  }

  /** Answered once the user has seen it, whichever way it went. */
  _openAlertDialog(this: PelmatraApp, title: string, message?: string): Promise<void> {
    return this._openDialog<void>({
      title,
      message,
      buttons: [{ label: 'OK', class: 'knob-dialog-ok', value: undefined }],
      cancel: undefined,
    });
  }

  /** `out` is the engine's answer for the file it refused. */
  _alertFileError(this: PelmatraApp, title: string, out?: { readonly message?: string } | null): Promise<void> {
    return this._openAlertDialog(title, out?.message || 'The data seems to be corrupt.');
  }

  /** A destructive action that deletes nothing says itself, in `okLabel`, what is about to happen. */
  _openConfirmDialog(
    this: PelmatraApp,
    title: string,
    message?: string,
    destructive = false,
    okLabel = '',
  ): Promise<boolean> {
    return this._openDialog<boolean>({
      title,
      message,
      buttons: [
        { label: 'Cancel', value: false },
        {
          label: okLabel || (destructive ? 'Delete' : 'OK'),
          class: destructive ? 'sb-btn-danger' : 'knob-dialog-ok',
          value: true,
        },
      ],
      cancel: false,
    });
  }

  /** Waits for a work, and says so where that takes a while. Null when the player would not wait. */
  async _openWaitDialog<T>(this: PelmatraApp, work: Promise<T>, title: string, message: string): Promise<T | null> {
    const waited = new Promise<false>((over) => setTimeout(over, PATIENCE, false));
    if (await Promise.race([work.then(() => true), waited])) return work;
    return this._openDialog<T | null>({
      title,
      message,
      body: (_box, close) => {
        work.then(close, (error) => {
          close(null);
          throw error;
        });
      },
      buttons: [{ label: 'Cancel', value: null }],
      cancel: null,
    });
  }

  /** A whole number within its bounds, or null. */
  _openNumberDialog(this: PelmatraApp, question: NumberQuestion): Promise<number | null> {
    const { title, label, value, min, max, note, okLabel } = question;
    const field = createNumberField(String(value), { min, max, step: 1 });
    field.inputMode = 'numeric';
    field.classList.add('cc-dialog-steps');
    const typed = () => {
      const number = Number.parseInt(field.value, 10);
      // Typing ignores the field's own limits.
      return Number.isNaN(number) ? value : Math.min(Math.max(number, min), max);
    };
    return this._openDialog<number | null>({
      title,
      body: (box) => {
        addDialogRow(box, label).append(signedNumberField(field, min));
        if (note) textEl('div', 'knob-dialog-range', note, box);
        return field;
      },
      buttons: [
        { label: 'Cancel', value: null },
        { label: okLabel || 'OK', class: 'knob-dialog-ok', value: typed },
      ],
      cancel: null,
    });
  }

  /** What an empty name means is the caller's to say. */
  _openNameDialog(
    this: PelmatraApp,
    title: string,
    currentName: string | null | undefined,
    onApply: (name: string) => void,
  ): void {
    closeValueDialog();
    const field = createNameField(currentName ?? '');
    this._openDialog<string | undefined>({
      title,
      body: (box) => {
        overlayOf(box).id = 'knob-value-dialog';
        addDialogRow(box, 'Name').append(field);
        return field;
      },
      buttons: [
        { label: 'Cancel', value: undefined },
        { label: 'OK', value: () => field.value.trim() },
      ],
      cancel: undefined,
    }).then((name) => {
      if (name !== undefined) onApply(name);
    });
  }

  _openAboutDialog(this: PelmatraApp): Promise<void> {
    return this._openDialog<void>({
      title: 'About',
      body: (box) => {
        overlayOf(box).id = 'about-dialog';
        textEl('div', 'knob-dialog-msg', 'Pelmatra (working title)', box);
        textEl('div', 'knob-dialog-msg', 'Beta software - this may contain bugs!', box);
        if (ABOUT_EMAIL) {
          const contact = createEl('div', { class: 'knob-dialog-msg' }, box);
          createEl('a', { href: `mailto:${ABOUT_EMAIL}` }, contact).textContent = ABOUT_EMAIL;
        }
        const terms = createEl('a', { href: '#terms' }, createEl('div', { class: 'knob-dialog-msg' }, box));
        terms.textContent = 'Terms of use';
        eventManager.on(terms, 'click', (event) => {
          event.preventDefault();
          this._openTermsDialog();
        });
      },
      buttons: [{ label: 'Close', value: undefined }],
      cancel: undefined,
    });
  }

  _openTermsDialog(this: PelmatraApp): Promise<void> {
    return this._openDialog<void>({
      title: 'Terms of use',
      body: (box) => {
        overlayOf(box).id = 'terms-dialog';
        const text = createEl('div', { class: 'terms-text' }, box);
        for (const [heading, paragraph] of ABOUT_TERMS) {
          textEl('h3', '', heading, text);
          textEl('p', '', paragraph, text);
        }
      },
      buttons: [{ label: 'Close', value: undefined }],
      cancel: undefined,
    });
  }
}

installMixin(AppDialogs);
