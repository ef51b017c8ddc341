// What every file flow runs on. The app's own kinds are written and read by the engine alone: the view picks the place,
// stages the file, and settles it once the engine has said how it went.

import type { FileKind, ImportAnswer, KitId, LostSample, PatternId, SaveAnswer as Written } from '../../vocabulary';
import type { LoadSource } from '../engine/actions/files';
import { installMixin, type PelmatraApp } from '../shell/app';
import { FILE_EXT, FILE_MIME, FILE_NOUN, FILE_PRESETS, type FolderKind } from '../shell/file_kinds';
import { FileBrowser } from './file_browser';
import { fmtSize } from './file_facts';
import { safeFileName } from './file_names';
import type { Location } from './file_store';
import type { LoadAnswer } from './load_panel';
import { underVeil } from './load_veil';
import { nameOnly, type SaveAnswer } from './save_panel';
import { underWay } from './under_way';

/** A save that the engine wrote, with the samples that the file does not carry. */
export type Exported = SaveAnswer & { readonly lost: readonly LostSample[] };
export interface StagedFile {
  readonly fd: number;
  readonly staged: string;
}

/** A voice load is a preview, so a host without those cannot load voices. */
const NEEDED = ['fileSave', 'fileImport', 'previewVoice', 'endPreview', 'auditionVoice'] as const;

export class AppFiles {
  _fsAvailable(this: PelmatraApp): boolean {
    const engine = globalThis.AudioEnginePlugin;
    return Boolean(globalThis.FileStorePlugin && engine && NEEDED.every((action) => engine[action]));
  }

  /** Where the kind's browser was last used. */
  _fsFolder(this: PelmatraApp, kind: FolderKind) {
    return this.fileFolders[kind] ?? null;
  }

  /** Only for a file that was loaded or written whole. */
  _fsUsed(
    this: PelmatraApp,
    kind: FolderKind,
    { root, sub, scroll }: Pick<LoadAnswer, 'root' | 'sub' | 'scroll'>,
  ): void {
    const place = { location: root.id, folder: sub, ...(scroll > 0 && { scroll }) };
    this.fileFolders = { ...this.fileFolders, [kind]: place };
    this._savePrefs();
  }

  _safeFileName(text: string | null | undefined): string {
    return safeFileName(text);
  }

  _fsDefaultName(kind: FileKind | 'report', name: string | null | undefined): string {
    return safeFileName(name) + FILE_EXT[kind];
  }

  /** What every browser of a kind opens with. */
  _fsOptions(this: PelmatraApp, kind: FileKind | 'report', title: string) {
    return {
      store: this._fileStore,
      at: this._fsFolder(kind),
      noun: FILE_NOUN[kind],
      presets: kind === 'report' ? undefined : FILE_PRESETS[kind],
      ext: FILE_EXT[kind],
      title,
    };
  }

  _fsLoad(this: PelmatraApp, kind: FileKind, title: string): Promise<LoadAnswer | null> {
    return FileBrowser.openLoad(this._fsOptions(kind, title));
  }

  /** Bytes that the view itself holds. */
  async _fsSave(
    this: PelmatraApp,
    kind: FileKind | 'report',
    title: string,
    name: string,
    content: Uint8Array,
  ): Promise<SaveAnswer | null> {
    const defaultName = this._fsDefaultName(kind, name);
    const options = this._fsOptions(kind, title);
    const saved = await FileBrowser.openSave({ ...options, defaultName, content, mime: FILE_MIME[kind] });
    if (saved) this._fsUsed(kind, saved);
    return saved;
  }

  /** The one way every document is saved. `target` is whose file it is; none for the project. */
  async _fsExport(
    this: PelmatraApp,
    kind: FileKind,
    title: string,
    name: string,
    target: string | null,
  ): Promise<Exported | null> {
    if (!this._fsAvailable()) return null;
    const chosen = await FileBrowser.openSave({
      ...this._fsOptions(kind, title),
      defaultName: this._fsDefaultName(kind, name),
      notes: this.engine.fileExportSize(kind, target).then((size) => this._saveNotes(size)),
      commit: nameOnly,
    });
    if (!chosen) return null;
    const write = (fd: number): Promise<Written> => this.engine.fileSave(kind, target, fd);
    const written = await underWay(this._writeStaged(chosen, FILE_MIME[kind], write));
    if (!written) return null;
    // From here on unsaved is what differs from this file.
    if (kind === 'project') await this.engine.projectSaveCommitted();
    this._fsUsed(kind, chosen);
    const lost = written.lost ?? [];
    this._reportLostSamples('save', lost);
    return { ...chosen, lost };
  }

  /** Whatever goes wrong, the earlier file of that name stays, and it has been said. */
  async _writeStaged(
    this: PelmatraApp,
    { root, sub, name }: Pick<SaveAnswer, 'root' | 'sub' | 'name'>,
    mime: string,
    write: (fd: number) => Promise<Written>,
  ): Promise<Written | null> {
    const file = await this._createExportFd(root, sub, name, mime);
    if (!file) return null;
    let written: Written | null = null;
    try {
      written = await write(file.fd);
    } finally {
      if (!written?.ok) await this._discardExportFile(root, sub, name, file.staged);
    }
    const refusal = written.ok ? await this._commitExportFile(root, sub, name, file.staged) : saveRefusal(written);
    if (refusal === null) return written;
    // Nobody is asked about the project before that has been read.
    await this._openAlertDialog('Save failed', refusal);
    return null;
  }

  /** Lines for under the name of a file that is about to be saved. */
  _saveNotes(size: Written): readonly string[] {
    if (!size.ok) return [];
    const lost = (size.lost ?? []).map(({ name, message }) => `${name || 'A sample'} — ${message}`);
    return [`Size: ${fmtSize(size.bytes ?? 0)}`, ...(lost.length > 0 ? ['Without the audio of:', ...lost] : [])];
  }

  /** What the engine writes into; the earlier file stays whole until the commit. */
  async _createExportFd(
    this: PelmatraApp,
    root: Location,
    sub: string,
    name: string,
    mime: string,
  ): Promise<StagedFile | null> {
    const made = await this._fileStore.createFd(root, sub, name, mime);
    if (!made.ok) {
      await this._openAlertDialog('Save failed', made.message);
      return null;
    }
    const { fd, staged } = made;
    if (Number.isInteger(fd) && fd >= 0 && typeof staged === 'string') return { fd, staged };
    throw new Error(`createFd answered ${JSON.stringify(made)}`);
  }

  /** Null once the file has its name, else why not. */
  async _commitExportFile(
    this: PelmatraApp,
    root: Location,
    sub: string,
    name: string,
    staged: string,
  ): Promise<string | null> {
    const done = await this._fileStore.commitFd(root, sub, name, staged);
    return done.ok ? null : done.message;
  }

  async _discardExportFile(
    this: PelmatraApp,
    root: Location,
    sub: string,
    name: string,
    staged: string,
  ): Promise<void> {
    const done = await this._fileStore.discardFd(root, sub, name, staged);
    if (!done.ok) console.warn(`[export] could not remove ${name}: ${done.message}`);
  }

  /** `question` is asked behind the pick and before the file is opened; its answer takes the place of `withKit`. */
  async _fsImport(
    this: PelmatraApp,
    kind: FileKind,
    title: string,
    pattern: PatternId | null,
    withKit: boolean,
    question?: () => Promise<boolean | null>,
  ): Promise<ImportAnswer | null> {
    if (!this._fsAvailable()) return null;
    const chosen = await this._fsLoad(kind, title);
    if (!chosen) return null;
    const kit = question ? await question() : withKit;
    if (kit === null) return null;
    const opened = await this._fileStore.openRead(chosen.root, chosen.sub, chosen.name);
    if (!opened.ok) {
      this._openAlertDialog('Load failed', opened.message);
      return null;
    }
    const landed = await this._importSource(kind, opened.source, pattern, kit);
    if (landed) this._fsUsed(kind, chosen);
    return landed;
  }

  /** The engine makes the undo step. A refused file leaves the project as it was. */
  async _importSource(
    this: PelmatraApp,
    kind: FileKind,
    source: LoadSource,
    pattern: PatternId | null = null,
    withKit = false,
  ): Promise<ImportAnswer | null> {
    const read = await this._underLoadVeil(() => this.engine.fileImport(kind, pattern, source, withKit));
    const landed = read.held ? await this._settleHeldProject() : read;
    if (!landed) return null;
    if (landed.gone) {
      this._emitMissed('fileImport', 'pattern', pattern);
      return null;
    }
    if (!landed.ok) {
      const title = landed.error === 'unreadable' ? 'Could not read that version' : 'Could not open the file';
      this._alertFileError(title, landed);
      return null;
    }
    const seen = Promise.all([this._reportDroppedFields(landed.dropped), this._reportLostSamples('load', landed.lost)]);
    // The page is about to be loaded anew, and would take them away.
    if (kind === 'project') await seen;
    return landed;
  }

  _underLoadVeil<T>(run: () => Promise<T>): Promise<T> {
    return underVeil(run);
  }

  /** What an import leaves to the view, once the imported state has landed. */
  _afterImport(this: PelmatraApp, kind: Exclude<FileKind, 'project'>): void {
    this._refreshFromStore(() => {
      this._releaseAllLatched();
      if (this._midiLearnPending?.track) this._cancelAnyMidiLearn();
      this._exitEnvEdit();
      this._exitAutomationEdit();
      this._exitSampleEdit();
      this._applyKitNames(this._currentKit());
      if (kind === 'pattern') {
        this._resetStepCache();
        this._scheduleStepsAreaRender();
        this._rerenderKeyboard();
      }
      this._refreshKitBar();
      this._reRenderAfterKitChange();
      this._scheduleSave();
    });
  }

  async _kitExport(this: PelmatraApp, kit: { readonly id: KitId; readonly name: string }): Promise<void> {
    await this._fsExport('kit', 'Save Kit', kit.name, kit.id);
  }

  async _kitImport(this: PelmatraApp, pattern: PatternId | null): Promise<void> {
    if (await this._fsImport('kit', 'Load Kit', pattern, false)) this._afterImport('kit');
  }
}

const saveRefusal = ({ error, message }: Written): string =>
  error === 'nothing' || !message ? 'The file could not be created.' : message;

installMixin(AppFiles);
