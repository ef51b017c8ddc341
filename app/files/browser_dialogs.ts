// The small questions that may be asked over an open file browser, or by the storage beneath it.

import { createEl, type DialogButton, type DialogOptions, openDialog } from '../ui';
import { mimeFor } from './file_facts';
import { cleanName, displayName, type Extensions } from './file_names';
import type { FileStore, Location } from './file_store';

/**
 * The layer comes after the spread, so no caller can replace it and every question here opens in
 * the browser's own layer.
 */
const ask = <T>(opts: DialogOptions<T>): Promise<T> => openDialog({ ...opts, layer: 'fb-overlay' });

export interface ConfirmQuestion {
  readonly title?: string;
  readonly msg?: string;
  readonly ok?: string;
  readonly cancel?: string;
  readonly danger?: boolean;
  readonly okOnly?: boolean;
}

/**
 * True comes only from the confirming button; the other button and a dismissal both give false. An
 * empty label counts as missing and falls back to the default.
 */
export function modalConfirm({ title, msg, ok, cancel, danger, okOnly }: ConfirmQuestion): Promise<boolean> {
  const confirm = { label: ok || 'OK', class: danger ? 'sb-btn-danger' : 'knob-dialog-ok', value: true };
  const back = { label: cancel || 'Cancel', value: false };
  return ask<boolean>({ title, message: msg, buttons: okOnly ? [confirm] : [back, confirm], cancel: false });
}

/** Answered once it has been seen. */
export function alert(said: { readonly title: string; readonly msg?: string }): Promise<boolean> {
  return modalConfirm({ ...said, okOnly: true });
}

/**
 * Only asks. True means the user wants to choose a folder; opening the picker is up to the caller.
 */
export function confirmGrant(): Promise<boolean> {
  return modalConfirm({
    title: 'Add a location',
    msg:
      'Pick or create a folder to keep your projects, kits, voices and renders in (e.g. Documents → Pelmatra). ' +
      'You can reach it from a computer or cloud backup, and add more locations later. ' +
      'The built-in presets stay available.',
    cancel: 'Not now',
    ok: 'Choose folder',
  });
}

export interface Choice<T> {
  readonly label: string;
  readonly value: T;
  readonly primary?: boolean;
}

/**
 * Null means that the dialog was dismissed. An option whose own value is null could not be told
 * apart from that.
 */
export function choose<T>(question: {
  readonly title?: string;
  readonly msg?: string;
  readonly options: readonly Choice<T>[];
}): Promise<T | null> {
  const buttons = question.options.map(
    ({ label, value, primary }): DialogButton<T | null> => ({
      label,
      class: primary ? 'knob-dialog-ok' : undefined,
      value: () => value,
    }),
  );
  return ask<T | null>({ title: question.title, message: question.msg, buttons, cancel: null });
}

export type Collision = 'cancel' | 'keepboth' | 'replace';

/**
 * Dismissing the dialog counts as Cancel, so a file is replaced only when that button is pressed.
 * The extensions serve just to show the name.
 */
export function resolveCollision(name: string, ext: Extensions): Promise<Collision> {
  return ask<Collision>({
    title: `"${displayName(name, ext)}" already exists`,
    message: 'Replace it, or keep both?',
    buttons: [
      { label: 'Cancel', value: 'cancel' },
      { label: 'Keep both', value: 'keepboth' },
      { label: 'Replace', class: 'knob-dialog-ok', value: 'replace' },
    ],
    cancel: 'cancel',
  });
}

export interface NamePrompt {
  readonly title?: string;
  readonly placeholder?: string;
  readonly ok?: string;
  readonly cancel?: string;
}

/**
 * Gives the cleaned name, or null for Cancel, for a dismissal and for a name of which cleaning
 * leaves nothing. Callers need only one test.
 */
export function promptName({ title, placeholder, ok, cancel }: NamePrompt): Promise<string | null> {
  const field = createEl('input', {
    type: 'text',
    class: 'knob-dialog-input',
    placeholder: placeholder ?? '',
    'aria-label': placeholder || title || 'Name',
    enterkeyhint: 'done',
    autocomplete: 'off',
    spellcheck: 'false',
  });
  return ask<string | null>({
    title,
    // The OK button's value is a function because the field has to be read when it is pressed, not
    // when the dialog is built.
    body: (box) => {
      box.append(field);
      return field;
    },
    buttons: [
      { label: cancel || 'Cancel', value: null },
      { label: ok || 'OK', class: 'knob-dialog-ok', value: () => cleanName(field.value) || null },
    ],
    cancel: null,
  });
}

/** The browser may still be reading a download long after the tap. */
const DOWNLOAD_URL_MS = 40_000;

/**
 * Wraps the content in a blob typed by the name's extension and clicks a temporary link to it. The
 * link can go at once, but the URL has to outlive it for the delay above; without the later revoke
 * the blob would stay in memory as long as the page.
 */
export function download(name: string, content: Blob | Uint8Array<ArrayBuffer>): void {
  const url = URL.createObjectURL(new Blob([content], { type: mimeFor(name) }));
  const link = createEl('a', { href: url, download: name }, document.body);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), DOWNLOAD_URL_MS);
}

/**
 * A rejected read is turned into the same shape as a refused one, so both end in the one alert and
 * neither rejects to the caller.
 */
export async function downloadFrom(store: FileStore, root: Location, sub: string, name: string): Promise<void> {
  const read = await store
    .readBlob(root, sub, name)
    .catch((fault: Error) => ({ ok: false, message: fault.message }) as const);
  if (read.ok) download(name, read.blob);
  else await alert({ title: 'Download failed', msg: read.message });
}
