// Choosing a folder and a name to save into.

import type { StoreEntry } from '../../vocabulary';
import { addDialogButtons, createEl, pressOnEnter, textEl } from '../ui';
import { alert, resolveCollision } from './browser_dialogs';
import { type BrowserOptions, BrowserPanel, type Place } from './browser_panel';
import { cleanName, displayName } from './file_names';
import type { FileStore, Location, Resolver, SaveOutcome } from './file_store';

/** The caller's own step in place of the browser's write. */
export type Commit = (
  root: Location,
  sub: string,
  name: string,
  store: FileStore,
  resolver: Resolver,
) => Promise<SaveOutcome>;

/** For what the engine writes afterwards: the browser only finds the name. */
export const nameOnly: Commit = (root, sub, name, store, resolver) => store.resolveName(root, sub, name, resolver);
export const folderOnly: Commit = (root, sub, name, store, resolver) => store.resolveFolder(root, sub, name, resolver);

export interface SaveOptions extends BrowserOptions {
  readonly defaultName?: string;
  /** What the browser writes itself when there is no `commit`. */
  readonly content?: Uint8Array;
  readonly mime?: string;
  readonly commit?: Commit;
  /** Lines for under the name, when they are known. */
  readonly notes?: Promise<readonly string[] | null>;
}

export interface SaveAnswer {
  /** What the file got in the end. */
  readonly name: string;
  readonly action: 'written' | 'replaced' | 'identical';
  readonly root: Location;
  readonly sub: string;
  readonly scroll: number;
}

export class SavePanel extends BrowserPanel<SaveAnswer> {
  private readonly ext: string;
  private readonly field = createEl('input', {
    type: 'text',
    class: 'knob-dialog-input fb-name-field',
    'aria-label': 'File name',
    enterkeyhint: 'done',
    autocomplete: 'off',
    spellcheck: 'false',
  });
  private readonly notes = createEl('div', { class: 'fb-notes' });
  private readonly hint = createEl('div', { class: 'fb-hint' });
  private readonly confirm: HTMLButtonElement;
  private saving = false;

  constructor(
    protected override readonly options: SaveOptions,
    roots: readonly Location[],
    place: Place,
  ) {
    super(options, roots, place, 'Save');
    this.ext = this.extensions[0] ?? '';
    this.field.value = options.defaultName ?? `untitled${this.ext}`;
    this.foot.append(this.field, this.notes, this.hint);
    const buttons = [
      { label: 'Cancel', press: () => this.close(null) },
      { label: 'Save', class: 'knob-dialog-ok', press: () => this.save() },
    ];
    [, this.confirm] = addDialogButtons(this.foot, buttons);
    this.field.addEventListener('keydown', (event) => pressOnEnter(event, () => this.save()));
    this.drawNotes();
    // Typing replaces the name and leaves the extension.
    requestAnimationFrame(() => {
      if (this.root.readOnly || !this.isOpen) return;
      this.field.focus();
      this.field.setSelectionRange(0, displayName(this.field.value, this.ext).length);
    });
  }

  /** Without them the save goes on: whoever made them has its own way to say what is wrong. */
  private async drawNotes(): Promise<void> {
    const lines = await this.options.notes?.catch(() => null);
    for (const line of lines ?? []) textEl('div', '', line, this.notes);
  }

  protected override get makesFolders(): boolean {
    return true;
  }

  protected override paintWritable(): void {
    const { readOnly } = this.root;
    this.field.disabled = readOnly;
    this.confirm.disabled = readOnly;
    const way = this.store.fixedRoots ? 'pick another location' : 'pick or add a location';
    this.hint.textContent = readOnly ? `This location is read-only — ${way} to save into.` : '';
  }

  /** The user means to overwrite it. */
  protected override fileTapped({ name }: StoreEntry): void {
    if (this.root.readOnly || !this.ext) return;
    this.field.value = name;
    this.field.focus();
  }

  private async save(): Promise<void> {
    if (this.root.readOnly || this.saving || !this.isOpen) return;
    const typed = cleanName(this.field.value);
    const stem = typed.endsWith(this.ext) ? typed.slice(0, typed.length - this.ext.length) : typed;
    // The ending alone is no name.
    if (!cleanName(stem)) return this.field.focus();
    this.saving = true;
    try {
      await this.saveAs(stem + this.ext);
    } finally {
      this.saving = false;
    }
  }

  private async saveAs(name: string): Promise<void> {
    const { root, path, store } = this;
    const { commit, content = new Uint8Array(), mime = 'application/octet-stream' } = this.options;
    // Whoever has backed out while the storage was looking is asked nothing more.
    const collide: Resolver = async (taken) => (this.isOpen ? resolveCollision(taken, this.ext) : 'cancel');
    const saved = await (commit
      ? commit(root, path, name, store, collide)
      : store.saveResolved(root, path, name, content, collide, mime));
    if (!saved.ok) alert({ title: 'Save failed', msg: saved.message });
    else if (saved.action === 'cancel') this.refresh();
    else this.close({ name: saved.name, action: saved.action, root, sub: path, scroll: this.list.scroll });
  }
}
