/**
 * What loading and saving share: one folder of one location on the screen, and the ways to another. Whoever extends it
 * has a footer of its own and says what a tapped file means.
 */
import type { StoreEntry } from '../../vocabulary';
import { createEl, createSelect, eventManager, openSelectPicker, pressOnEnter, textEl, wireDialogDismiss } from '../ui';
import { alert, downloadFrom, modalConfirm, promptName } from './browser_dialogs';
import { fmtMeta } from './file_facts';
import { FileList } from './file_list';
import { compareNames, displayName, type Extensions, extensionList, extOf, joinPath, sortEntries } from './file_names';
import { BUILTIN_ROOT, type FileStore, type Location } from './file_store';
import { underWay } from './under_way';
import { upload } from './uploads';

/** How long a closing browser stays in the document. */
const FADE_MS = 140;

export interface BrowserOptions {
  readonly store: FileStore;
  /** Where this kind was last used. */
  readonly at?: { readonly location: string; readonly folder: string; readonly scroll?: number } | null;
  /** The kind's folder among the presets: nothing above it is shown. */
  readonly presets?: string;
  /** What the kind's files are called, in the plural. */
  readonly noun?: string;
  readonly title?: string;
  readonly ext?: Extensions;
}

export interface Place {
  readonly root: Location;
  readonly path: string;
  readonly scroll: number;
}

/** The path at which a location begins and ends in a browser of a kind. */
export function floorOf(root: Location, presets?: string): string {
  return root.kind === 'builtin' ? (presets ?? '') : '';
}

/** The presets first, the others as people read a list. */
export function rootOrder(roots: readonly Location[]): Location[] {
  const isBuiltin = ({ kind }: Location) => Number(kind === 'builtin');
  return [...roots].sort((a, b) => isBuiltin(b) - isBuiltin(a) || compareNames(a.label, b.label));
}

const button = (className: string, label: string, press: () => void, into: Element): HTMLButtonElement => {
  const made = textEl('button', className, label, into);
  made.type = 'button';
  made.addEventListener('click', press);
  return made;
};

/** Letters at a long name's end that are never cut off: takes differ there. */
const END = 8;

function drawName(name: string, into: Element): void {
  const line = createEl('div', { class: 'fb-name', dir: 'auto' }, into);
  const letters = [...name];
  const cut = letters.length > 2 * END ? letters.length - END : letters.length;
  textEl('span', 'fb-name-start', letters.slice(0, cut).join(''), line);
  textEl('span', 'fb-name-end', letters.slice(cut).join(''), line);
}

export abstract class BrowserPanel<Answer> {
  protected readonly overlay = createEl('div', { class: 'fb-overlay' });
  protected readonly panel = createEl(
    'div',
    { class: 'fb-panel', role: 'dialog', 'aria-modal': 'true', tabindex: -1 },
    this.overlay,
  );
  protected readonly store: FileStore;
  protected readonly extensions: readonly string[];
  protected root: Location;
  protected path: string;
  protected readonly list: FileList;
  protected readonly foot = createEl('div', { class: 'fb-foot' });

  private readonly where: HTMLElement;
  private readonly locations = createEl('div', { class: 'fb-locations' });
  private readonly crumbs = createEl('div', { class: 'fb-path' });
  /** By page: a folder comes back where it was left. */
  private readonly scrolls = new Map<string, number>();
  /** The page that the rows on screen belong to; until the next one lands they do nothing. */
  private drawnPage = '';
  private asked = 0;
  private closed = false;
  private answer!: (value: Answer | null) => void;
  private fail!: (fault: unknown) => void;

  constructor(
    protected readonly options: BrowserOptions,
    private roots: readonly Location[],
    place: Place,
    title: string,
  ) {
    this.store = options.store;
    this.extensions = extensionList(options.ext);
    this.root = roots.find(({ id }) => id === place.root.id) ?? place.root;
    this.path = place.path;
    this.scrolls.set(this.page, place.scroll);

    const head = createEl('div', { class: 'fb-head' }, this.panel);
    textEl('div', 'knob-dialog-title', options.title ?? title, head);
    this.where = createEl('div', { class: 'fb-where' }, head);
    this.panel.setAttribute('aria-label', options.title ?? title);
    this.list = new FileList(
      (entry, row) => this.drawRow(entry, row),
      (entry) => this.live && !entry.isDir && this.fileReached(entry),
    );
    this.panel.append(this.locations, this.crumbs, this.list.el, this.foot);
    this.list.el.addEventListener('click', (event) => this.onTap(event));
    this.list.el.addEventListener('keydown', (event) => this.onKey(event));
  }

  /** Shows the browser until something answers it. */
  run(): Promise<Answer | null> {
    document.body.append(this.overlay);
    wireDialogDismiss(this.overlay, () => this.close(null));
    this.drawPlace();
    this.refresh();
    return new Promise((answer, fail) => {
      this.answer = answer;
      this.fail = fail;
    });
  }

  /** The first way out has the say, and from then on nothing here takes input. */
  protected async close(answer: Answer | null): Promise<void> {
    if (this.closed) return;
    this.closed = true;
    this.panel.inert = true;
    this.overlay.classList.add('fb-closing');
    setTimeout(() => {
      eventManager.clean(this.overlay);
      this.overlay.remove();
    }, FADE_MS);
    try {
      await this.leaving(answer);
      this.answer(answer);
    } catch (fault) {
      this.fail(fault);
    }
  }

  protected get isOpen(): boolean {
    return !this.closed;
  }

  /** What must have ended before the browser answers. */
  protected leaving(_answer: Answer | null): Promise<void> | void {}
  /** A file's row was tapped, at this time: the page may have been busy since. */
  protected abstract fileTapped(entry: StoreEntry, at?: number): void;
  /** The keys have come to a file's row. */
  protected fileReached(_entry: StoreEntry): void {}
  protected fileChosen(entry: StoreEntry): void {
    this.fileTapped(entry);
  }
  /** Another page is shown, or the named file is gone. */
  protected unselect(_gone?: string): void {}
  protected selectedName(): string | null {
    return null;
  }
  protected paintWritable(): void {}
  /** No file of the kind lies in the folder shown. */
  protected foundNothing(): void {}

  // Where one is

  protected get page(): string {
    return `${this.root.id}/${this.path}`;
  }

  /** False while the rows of the page before are still on the screen. */
  protected get live(): boolean {
    return !this.closed && this.drawnPage === this.page;
  }

  private get floor(): string {
    return floorOf(this.root, this.options.presets);
  }

  /** The folders below the floor. */
  private get below(): readonly string[] {
    const path = this.floor ? this.path.slice(this.floor.length + 1) : this.path;
    return path ? path.split('/') : [];
  }

  /** The location, and the folders down to the one shown. */
  private get way(): readonly string[] {
    return [this.root.label, ...this.below];
  }

  private drawPlace(): void {
    this.where.textContent = this.way.join(' / ');
    this.drawLocations();
    this.drawCrumbs();
    this.paintWritable();
    this.takeKeys();
  }

  /** The keys go on in the list when what had them is gone. */
  private takeKeys(): void {
    if (document.activeElement === document.body) this.list.el.focus({ preventScroll: true });
  }

  private drawLocations(): void {
    const { fixedRoots } = this.store;
    const options = rootOrder(this.roots).map(({ id, label }) => [id, label] as const);
    const select = createSelect('sb-select fb-location', options, this.root.id);
    select.setAttribute('data-dialog-title', 'Locations');
    if (!fixedRoots) {
      for (const option of select.options) option.toggleAttribute('data-removable', option.value !== BUILTIN_ROOT.id);
    }
    select.openWith = () =>
      openSelectPicker(select, (option) => option && this.showRoot(option.value), {
        remove: (option) => this.forget(option.value),
      });
    this.locations.replaceChildren(select);
    if (!fixedRoots) {
      const add = button('knob-dialog-btn fb-add', '+', () => this.addLocation(), this.locations);
      add.setAttribute('aria-label', 'Add location');
    } else if (!this.root.readOnly) this.drawUpload();
  }

  private drawCrumbs(): void {
    const trail = createEl('div', { class: 'fb-crumbs' });
    this.crumbs.replaceChildren(trail);
    this.way.forEach((name, depth) => {
      const isHere = depth === this.below.length;
      if (depth > 0) textEl('span', 'fb-sep', '/', trail);
      const crumb = button('fb-crumb', name, () => !isHere && this.goTo(this.pathAt(depth)), trail);
      if (isHere) crumb.setAttribute('aria-current', 'location');
    });
    if (this.makesFolders && !this.root.readOnly) {
      button('knob-dialog-btn fb-mkdir', '+ Folder', () => this.makeFolder(), this.crumbs);
    }
    // The button takes some of its room.
    trail.scrollLeft = trail.scrollWidth;
  }

  protected get makesFolders(): boolean {
    return false;
  }

  private pathAt(depth: number): string {
    return [this.floor, ...this.below.slice(0, depth)].filter(Boolean).join('/');
  }

  protected goTo(path: string): void {
    if (this.closed) return;
    this.path = path;
    this.unselect();
    this.drawPlace();
    this.refresh();
  }

  protected showRoot(id: string): void {
    const root = this.roots.find((one) => one.id === id);
    if (!root) return;
    this.root = root;
    this.goTo(this.floor);
  }

  private async addLocation(): Promise<void> {
    const added = await this.store.addRoot();
    if (!added || this.closed) return;
    this.roots = await this.store.listRoots();
    this.showRoot(added.id);
  }

  private async forget(id: string): Promise<void> {
    const root = this.roots.find((one) => one.id === id);
    if (!root) return;
    const sure = await modalConfirm({
      title: 'Remove location',
      msg: `Remove "${root.label}" from Pelmatra? The folder and its files stay on your device — this only stops showing it here.`,
      ok: 'Remove',
      danger: true,
    });
    if (!sure) return;
    await this.store.removeRoot(root);
    this.roots = await this.store.listRoots();
    if (!this.roots.some((one) => one.id === this.root.id)) return this.showRoot(this.roots[0].id);
    this.drawPlace();
    this.refresh();
  }

  private async makeFolder(): Promise<void> {
    const { root, path } = this;
    const name = await promptName({ title: 'New folder', placeholder: 'Folder name', ok: 'Create' });
    if (!name) return;
    const made = await this.store.mkdir(root, path, name);
    if (!made.ok) alert({ title: 'Could not create folder', msg: made.message });
    else if (root === this.root && path === this.path) this.goTo(joinPath(path, name));
  }

  // The folder's rows

  /** Lists the folder shown. A provider's first answer can take seconds: one that was overtaken is never drawn. */
  protected async refresh(): Promise<void> {
    const mine = ++this.asked;
    const listed = await this.store.list(this.root, this.path);
    if (mine !== this.asked || this.closed) return;
    const known = ({ name, isDir }: StoreEntry) =>
      isDir || !this.extensions.some(Boolean) || extOf(name, this.extensions) !== null;
    const entries = listed.ok ? sortEntries(listed.entries.filter(known)) : [];
    const { noun } = this.options;
    const without = noun && entries.every(({ isDir }) => isDir) ? `This folder does not contain any ${noun}` : null;

    if (this.drawnPage) this.scrolls.set(this.drawnPage, this.list.scroll);
    this.drawnPage = this.page;
    const line = listed.ok ? without : listed.message;
    this.list.show(entries, line, this.selectedName(), this.scrolls.get(this.page) ?? 0);
    if (listed.ok && without) this.foundNothing();
    this.takeKeys();
  }

  private drawRow({ name, isDir, size, modified }: StoreEntry, row: HTMLElement): void {
    const glyph = createEl('span', { class: 'fb-glyph', 'aria-hidden': 'true' }, row);
    if (isDir) createEl('img', { src: 'img/folder.svg', class: 'bi', alt: '' }, glyph);
    else glyph.textContent = '♫';
    const text = createEl('div', { class: 'fb-text' }, row);
    drawName(isDir ? name : displayName(name, this.extensions), text);
    textEl('div', 'fb-sub', isDir ? 'Folder' : fmtMeta({ size, modified }), text);
    if (isDir || this.root.readOnly) return;
    if (this.store.fixedRoots) {
      const get = createEl('button', { type: 'button', class: 'fb-get', 'aria-label': 'Download file' }, row);
      createEl('img', { src: 'img/download.svg', class: 'bi', alt: '' }, get);
      textEl('span', 'fb-get-label', 'Download', get);
    }
    const del = createEl('button', { type: 'button', class: 'fb-del', 'aria-label': 'Delete file' }, row);
    del.textContent = '✕';
  }

  private onTap({ target, timeStamp }: MouseEvent): void {
    const entry = this.list.entryOf(target);
    if (!entry || !this.live || !(target instanceof Element)) return;
    if (target.closest('.fb-del')) this.deleteFile(entry);
    else if (target.closest('.fb-get')) this.downloadFile(entry);
    else if (entry.isDir) this.goTo(joinPath(this.path, entry.name));
    else this.fileTapped(entry, timeStamp);
  }

  private onKey(event: KeyboardEvent): void {
    const { current } = this.list;
    if (event.target !== this.list.el || !this.live) return;
    pressOnEnter(event, () => {
      if (current?.isDir) this.goTo(joinPath(this.path, current.name));
      else if (current) this.fileChosen(current);
    });
    if (event.key === 'Backspace' && this.below.length > 0) this.goTo(this.pathAt(this.below.length - 1));
  }

  private async deleteFile({ name }: StoreEntry): Promise<void> {
    const { root, path } = this;
    const sure = await modalConfirm({
      title: 'Delete file',
      msg: `Delete "${displayName(name, this.extensions)}"? This cannot be undone.`,
      ok: 'Delete',
      danger: true,
    });
    if (!sure) return;
    const deleted = await this.store.delete(root, path, name);
    if (!deleted.ok) alert({ title: 'Delete failed', msg: deleted.message });
    if (this.closed) return;
    this.unselect(name);
    await this.refresh();
  }

  // In and out of a browser's own storage

  private async downloadFile({ name }: StoreEntry): Promise<void> {
    await downloadFrom(this.store, this.root, this.path, name);
  }

  private drawUpload(): void {
    const field = createEl('input', {
      type: 'file',
      multiple: true,
      class: 'hidden',
      accept: this.extensions.filter(Boolean).join(','),
    });
    const chip = button('knob-dialog-btn fb-upload', '', () => field.click(), this.locations);
    createEl('img', { src: 'img/upload.svg', class: 'bi', alt: '' }, chip);
    chip.append('Upload');
    field.addEventListener('change', () => {
      const files = [...(field.files ?? [])];
      // The same file can be chosen again.
      field.value = '';
      this.upload(files);
    });
    this.locations.append(field);
  }

  private async upload(files: readonly File[]): Promise<void> {
    const { page } = this;
    const last = await underWay(upload(this.store, this.root, this.path, files, this.extensions));
    if (this.closed) return;
    await this.refresh();
    if (last !== null && this.live && page === this.page) this.list.bringIntoView(last);
  }
}
