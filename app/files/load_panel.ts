// Choosing a file to load, and hearing it before.

import type { StoreEntry } from '../../vocabulary';
import { addDialogButtons, DOUBLE_TAP_MS, textEl } from '../ui';
import { alert } from './browser_dialogs';
import { type BrowserOptions, BrowserPanel, floorOf, type Place } from './browser_panel';
import { joinPath } from './file_names';
import { BUILTIN_ROOT, type FileStore, type Location } from './file_store';
import { Picks, type PreviewHooks } from './picks';

export interface FilePlace {
  readonly name: string;
  readonly root: Location;
  readonly sub: string;
}

/** Lets the Preview button play a row that nothing has loaded. */
export interface PlayHooks {
  readonly start: (file: FilePlace) => void;
  readonly stop: () => void;
  /**
   * Asked afresh at each press and each repaint, so it must already be right when `watch` calls
   * back.
   */
  readonly playing: () => boolean;
  /** Tells when `playing` may have changed; answers the end of telling. */
  readonly watch: (changed: () => void) => () => void;
}

/**
 * With `play` the Preview button starts and stops it, even if `preview` is there too; with neither
 * there is no button.
 */
export interface LoadOptions extends BrowserOptions {
  readonly okLabel?: string;
  /** Every selected file is tried out at once. */
  readonly preview?: PreviewHooks;
  readonly play?: PlayHooks;
}

export interface LoadAnswer extends FilePlace {
  readonly scroll: number;
}

type OpenedFile = Awaited<ReturnType<FileStore['openRead']>>;

/** A preset's bytes serve every pick of it; a stored file's descriptor serves one. */
export async function previewSource(
  store: FileStore,
  presets: Map<string, OpenedFile>,
  root: Location,
  path: string,
  name: string,
): Promise<OpenedFile> {
  // A descriptor goes to the engine, which closes it, so a second pick needs a new one and nothing
  // is kept.
  if (root.kind !== 'builtin') return store.openRead(root, path, name);
  const key = joinPath(path, name);
  const opened = presets.get(key) ?? (await store.openRead(root, path, name));
  // A refusal is not kept, so the next pick of the preset tries again.
  if (opened.ok) presets.set(key, opened);
  return opened;
}

/**
 * Lets one file be selected, heard and confirmed. Rows arrive through `fileReached`, `fileTapped`
 * and `fileChosen`; `select` moves the selection, and `picks` or `play` makes it heard. `close`
 * gets the file's place, or null for Cancel, and `leaving` lets go of the listeners and the sound.
 */
export class LoadPanel extends BrowserPanel<LoadAnswer> {
  private selected: string | null = null;
  private tapped = { name: '', at: 0 };
  private readonly picks: Picks;
  private readonly play: PlayHooks | undefined;
  private readonly unwatch: (() => void) | undefined;
  private readonly confirm: HTMLButtonElement;
  private readonly listen: HTMLButtonElement | undefined;
  private readonly presetFiles = new Map<string, OpenedFile>();

  constructor(options: LoadOptions, roots: readonly Location[], place: Place) {
    super(options, roots, place, 'Load');
    const { okLabel, preview, play } = options;
    this.play = play;
    // Created without hooks too, so that the other methods need no check. A file that failed loses
    // its selection, which keeps Load from answering with it.
    this.picks = new Picks(preview ?? {}, (message) => {
      this.select(null);
      alert({ title: 'Load failed', msg: message });
    });
    const buttons = [
      { label: 'Cancel', press: () => this.close(null) },
      { label: okLabel ?? 'Load', class: 'knob-dialog-ok', press: () => this.load() },
    ];
    // Cancel is skipped. `confirm` must be set before `makePreview`, which uses its parent
    // element, and before `paintSelection`.
    [, this.confirm] = addDialogButtons(this.foot, buttons);
    if (preview || play) this.listen = this.makePreview(() => (play ? this.togglePlay(play) : preview?.onAudition?.()));
    this.paintSelection();
    this.unwatch = play?.watch(() => this.paintPlaying());
    if (preview) document.addEventListener('visibilitychange', this.onShown);
    this.paintPlaying();
    // The arrow keys work at once.
    requestAnimationFrame(() => this.isOpen && this.list.el.focus({ preventScroll: true }));
  }

  /** It sounds under the finger, not behind it. */
  private makePreview(press: () => void): HTMLButtonElement {
    const button = textEl('button', 'knob-dialog-btn fb-preview', 'Preview', this.confirm.parentElement);
    button.type = 'button';
    const act = (event: Event) => {
      event.preventDefault();
      if (this.selected !== null) press();
    };
    button.addEventListener('pointerdown', act);
    button.addEventListener('keydown', (event) => (event.key === 'Enter' || event.key === ' ') && act(event));
    return button;
  }

  private togglePlay(play: PlayHooks): void {
    if (play.playing()) play.stop();
    else if (this.selected !== null) play.start({ name: this.selected, root: this.root, sub: this.path });
  }

  private paintPlaying(): void {
    const playing = this.play?.playing() ?? false;
    this.list.el.classList.toggle('fb-playing', playing);
    if (this.play && this.listen) this.listen.textContent = playing ? 'Stop' : 'Preview';
  }

  protected override selectedName(): string | null {
    return this.selected;
  }

  private select(name: string | null): void {
    // Only a move off the selected row stops the sound; selecting the same row again lets it play
    // on.
    if (this.selected !== null && name !== this.selected) this.play?.stop();
    this.selected = name;
    this.list.select(name);
    this.paintSelection();
  }

  private paintSelection(): void {
    this.confirm.disabled = this.selected === null;
    if (this.listen) this.listen.disabled = this.selected === null;
  }

  protected override unselect(gone?: string): void {
    // With a name given, only the loss of the selected file counts; without one the selection goes
    // in any case.
    if (this.selected === null || (gone !== undefined && gone !== this.selected)) return;
    this.select(null);
    this.picks.pick(null);
  }

  /** Whoever has kept nothing yet is shown the way to what comes with the app. */
  protected override async foundNothing(): Promise<void> {
    if (this.root.id === BUILTIN_ROOT.id) return;
    // Remembered across the wait: if another page has come meanwhile, the offer would land in the
    // wrong list.
    const { page } = this;
    const there = await this.store.list(BUILTIN_ROOT, floorOf(BUILTIN_ROOT, this.options.presets));
    if (!there.ok || there.entries.length === 0 || !this.live || page !== this.page) return;
    this.list.offer('Look in Presets', () => this.showRoot(BUILTIN_ROOT.id));
  }

  /** A page that was left has let go of what was tried out: the lit row is heard again, and Load keeps it. */
  private readonly onShown = () => {
    if (document.visibilityState === 'visible' && this.selected !== null) this.pick(this.selected);
  };

  protected override fileReached({ name }: StoreEntry): void {
    this.select(name);
    this.pick(name);
  }

  private pick(name: string): void {
    // Taken now, so that `open` still points at this folder if it is called after the panel has
    // moved on.
    const { root, path } = this;
    this.picks.pick({ name, open: () => previewSource(this.store, this.presetFiles, root, path, name) });
  }

  protected override fileTapped(entry: StoreEntry, now = 0): void {
    const { name, at } = this.tapped;
    // Set before the decision, so each tap is measured against the one before it. Two quick taps
    // on a row load it only while it is still selected: if its file failed in between and the
    // selection was cleared, the second tap selects it again.
    this.tapped = { name: entry.name, at: now };
    // The first tap has selected it already.
    if (name === entry.name && name === this.selected && now - at < DOUBLE_TAP_MS) this.load();
    else this.fileReached(entry);
  }

  protected override fileChosen(entry: StoreEntry): void {
    if (entry.name !== this.selected) this.fileReached(entry);
    this.load();
  }

  private load(): void {
    if (this.selected === null) return;
    this.close({ name: this.selected, root: this.root, sub: this.path, scroll: this.list.scroll });
  }

  protected override leaving(answer: LoadAnswer | null): Promise<void> {
    // The watch ends before `stop`, so a change that this causes repaints nothing.
    this.unwatch?.();
    // `onShown` is one function for the panel's life, so this removes the very one that was added;
    // without `preview` none was, and nothing happens.
    document.removeEventListener('visibilitychange', this.onShown);
    this.play?.stop();
    return this.picks.end(answer !== null);
  }
}
