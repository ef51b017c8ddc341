// What an export covers, the dialogs that ask how it is written, and the notes as a MIDI file.

import { OFFLINE_STATUS, type PatternId, type TrackId } from '../../vocabulary';
import { reasonOf } from '../engine/call';
import { installMixin, type PelmatraApp } from '../shell/app';
import { patternLabel } from '../store/compose';
import {
  addDialogCheck,
  addDialogRow,
  byId,
  cancelDialog,
  createSelect,
  eventManager,
  MIDI_EXPORT_SAMPLE_RATE,
} from '../ui';
import type { AudioExport, StemsExport } from './app_render';
import { downloadFrom } from './browser_dialogs';
import { FileBrowser } from './file_browser';
import type { Location } from './file_store';
import { openProgress, type ProgressBox } from './progress';
import { nameOnly, type SaveAnswer, type SaveOptions } from './save_panel';
import { underWay } from './under_way';

/** By ids: places are read when they are used. */
export type ExportScope =
  | { readonly kind: 'song' }
  | { readonly kind: 'pattern'; readonly slot: PatternId }
  | { readonly kind: 'track'; readonly slot: PatternId; readonly pad: TrackId };

const SONG: ExportScope = { kind: 'song' };

/**
 * The first of each pair is the value that the export dialog compares: 'mix' leads to a single
 * file, 'lane' becomes grouping 1, and 'instrument' grouping 0.
 */
const WRITES = [
  ['mix', 'One mixdown'],
  ['instrument', 'Stems: one per instrument'],
  ['lane', 'Stems: one per track lane'],
] as const;
/**
 * A select gives its value back as text, so the dialog parses the rate into a number again; the
 * bit depth below stays text all the way.
 */
const RATES = [44100, 48000, 96000].map((rate) => [rate, `${rate} Hz`] as const);
const DEPTHS = [
  ['16', '16-bit PCM'],
  ['24', '24-bit PCM'],
  ['float', '32-bit float'],
] as const;

/**
 * The id belongs on the overlay, since that is the element `byId` later hands to `cancelDialog`. A
 * box outside an overlay stands for itself.
 */
const overlayOf = (box: HTMLElement): HTMLElement => box.closest<HTMLElement>('.knob-dialog-overlay') ?? box;

/** Gives the dialog its id. */
const named = (box: HTMLElement, id: string) => {
  overlayOf(box).id = id;
};

/**
 * Every path runs from a dialog, which yields a choice or null, to a flow that settles the app,
 * asks for a file name and has the engine write a staged file. `this` is the whole app, so calls
 * such as `_createExportFd` and `_openAlertDialog` land in other mixins.
 */
export class AppExport {
  /** What a scope is called in titles, and its file by default. */
  _exportScopeInfo(this: PelmatraApp, scope: ExportScope = SONG): { readonly what: string; readonly name: string } {
    if (scope.kind === 'pattern') {
      // The scope carries an id while the slots are indexed by position, so the position is looked
      // up anew at each call. A position without a slot gives an undefined name instead of a
      // throw.
      const pos = this._patternPos(scope.slot);
      const name = this._snapMeta().slots[pos]?.name?.trim();
      return { what: 'Pattern', name: this._safeFileName(patternLabel({ name }, pos)) };
    }
    if (scope.kind !== 'track') return { what: 'Song', name: 'song' };
    // Only a missing name becomes 'track'; an empty one goes to `_safeFileName` as it is.
    return { what: 'Track', name: this._safeFileName(this._trackName(scope.pad) ?? 'track') };
  }

  /** The engine writes the file, so the browser only finds its name. */
  _pickExport(
    this: PelmatraApp,
    options: Pick<SaveOptions, 'title' | 'defaultName' | 'ext' | 'noun'> & Partial<Pick<SaveOptions, 'commit'>>,
  ): Promise<SaveAnswer | null> {
    // `options` is spread last, so a caller's own `commit` takes the place of `nameOnly`.
    return FileBrowser.openSave({
      store: this._fileStore,
      at: this._fsFolder('export'),
      commit: nameOnly,
      ...options,
    });
  }

  /** Music that plays would go on behind the dialogs, and edits still on their way would be missing from the file. */
  _settleForExport(this: PelmatraApp): boolean {
    if (this.playing) this._stop();
    this._flushQueuedEdits();
    // Playback has stopped and the edits are flushed even when this answers false; callers must
    // then go no further.
    return this._fsAvailable();
  }

  _showExportProgress(what = 'Song'): ProgressBox {
    const id = 'export-progress';
    const open = byId(id);
    // A box that is already up is handed back with its old title, so `what` counts only when a new
    // one is made.
    if (open) {
      const msg = open.querySelector<HTMLElement>('.knob-dialog-msg')!;
      return { overlay: open, msg, cancelBtn: open.querySelector('button')! };
    }
    const made = openProgress(`Exporting ${what.toLowerCase()}…`, '0%', 'knob-dialog-overlay');
    made.overlay.id = id;
    return made;
  }

  // Audio

  /** A second tap on what opened it closes it. */
  async _showExportDialog(this: PelmatraApp, scope: ExportScope = SONG): Promise<void> {
    const isSong = scope.kind === 'song';
    if (isSong && this.songArrangement.length === 0) {
      this._openAlertDialog('Nothing to export', 'Add at least one entry to the song before exporting.');
      return;
    }
    if (!globalThis.AudioEnginePlugin?.offlineInit) {
      this._openAlertDialog('Export unavailable', 'Export requires the native engine build.');
      return;
    }
    if (cancelDialog(byId('export-dialog'))) return;

    const select = (options: Iterable<readonly [string | number, string]>, current: unknown) =>
      createSelect('knob-dialog-input', options, current);
    const write = select(WRITES, 'mix');
    write.id = 'export-stems-sel';
    const rate = select(RATES, 48000);
    const depth = select(DEPTHS, '16');
    // These stay null where the scope leaves the box out, and the defaults under Export then
    // apply: a song mixdown gets its tail, and a pattern does not bypass the master chain.
    let addTail: HTMLInputElement | null = null;
    let bypass: HTMLInputElement | null = null;
    let master: HTMLInputElement | null = null;
    const chosen = await this._openDialog<AudioExport | StemsExport | null>({
      title: `Export ${this._exportScopeInfo(scope).what}`,
      body: (box) => {
        named(box, 'export-dialog');
        if (isSong) addDialogRow(box, 'Write').append(write);
        addDialogRow(box, 'Sample rate').append(rate);
        addDialogRow(box, 'Bit depth').append(depth);
        if (!isSong) addTail = addDialogCheck(box, 'export-add-tail-chk', 'Add tail', true);
        if (scope.kind === 'track') {
          bypass = addDialogCheck(box, 'export-bypass-master-chk', 'Bypass master chain', false);
        }
        // Only a song can be written as stems, so the row about the master chain is built for it
        // alone.
        if (!isSong) return;
        const label = 'Include master chain (stems won’t sum exactly to the mix)';
        master = addDialogCheck(box, 'export-include-master-chk', label, false);
        const row = master.parentElement!;
        row.id = 'export-master-row';
        const showMaster = () => row.classList.toggle('hidden', write.value === 'mix');
        eventManager.on(write, 'change', showMaster);
        // The change event fires only once the user picks something, so the first state, hidden
        // for 'mix', has to be set by hand.
        showMaster();
      },
      buttons: [
        { label: 'Cancel', value: null },
        {
          label: 'Export',
          class: 'knob-dialog-ok',
          value: () => {
            const how = { sampleRate: Number.parseInt(rate.value, 10), bitDepth: depth.value };
            // For a song with 'lane', 96000 and '24' chosen and the box left unticked, the answer
            // is sampleRate 96000, bitDepth '24', grouping 1, includeMaster false.
            if (isSong && write.value !== 'mix') {
              return { ...how, grouping: write.value === 'lane' ? 1 : 0, includeMaster: master?.checked ?? false };
            }
            return { ...how, addTail: addTail?.checked ?? true, bypassMaster: bypass?.checked ?? false, scope };
          },
        },
      ],
      cancel: null,
    });
    if (!chosen) return;
    // The test is for the key, not its value: grouping 0, one stem per instrument, is falsy and
    // would otherwise be taken for a mixdown.
    await ('grouping' in chosen ? this._runStemsExport(chosen) : this._runOfflineExport(chosen as AudioExport));
  }

  // MIDI

  _midiExportAvailable(this: PelmatraApp): boolean {
    if (globalThis.AudioEnginePlugin?.exportMidiToFd) return true;
    this._openAlertDialog('MIDI export unavailable', 'MIDI export requires the native engine build.');
    return false;
  }

  async _showMidiExportDialog(this: PelmatraApp, scope: ExportScope = SONG): Promise<void> {
    if (!this._midiExportAvailable() || cancelDialog(byId('midi-export-dialog'))) return;
    const hasSong = this.songArrangement.length > 0;
    // A song or track scope names no pattern to offer here, so the one in view is used.
    const slot = scope.kind === 'pattern' ? scope.slot : this._viewPattern;
    // The song is listed only when it has entries, and the preselection below checks the same, so
    // it always names an option that exists.
    const choices = [['pattern', 'This pattern'], ...(hasSong ? [['song', 'The song']] : [])] as [string, string][];
    const write = createSelect('knob-dialog-input', choices, hasSong && scope.kind === 'song' ? 'song' : 'pattern');
    const chosen = await this._openDialog<ExportScope | null>({
      title: 'Export MIDI',
      body: (box) => {
        named(box, 'midi-export-dialog');
        addDialogRow(box, 'Write').append(write);
      },
      buttons: [
        { label: 'Cancel', value: null },
        {
          label: 'Export',
          class: 'knob-dialog-ok',
          value: () => (write.value === 'song' || !slot ? SONG : { kind: 'pattern', slot }),
        },
      ],
      cancel: null,
    });
    if (chosen) await this._runMidiExport(chosen);
  }

  _runMidiExport(this: PelmatraApp, scope: ExportScope = SONG): Promise<void> {
    // The flow is async, so even a throw before its first await arrives as a rejection that
    // `_sayExportFault` can report.
    return this._sayExportFault(this._midiExportFlow(scope));
  }

  async _midiExportFlow(this: PelmatraApp, scope: ExportScope): Promise<void> {
    // Asked again because `_runMidiExport` can be called without the dialog.
    if (!this._midiExportAvailable()) return;
    const { what, name } = this._exportScopeInfo(scope);
    if (!this._settleForExport()) return;
    const chosen = await this._pickExport({
      title: `Export ${what} to MIDI`,
      defaultName: `${name}.mid`,
      ext: '.mid',
      noun: 'MIDI files',
    });
    // Only the writing is passed to `underWay`; a save panel left open does not count as a write
    // in progress.
    if (chosen) await underWay(this._writeMidi(chosen, what, scope));
  }

  async _writeMidi(this: PelmatraApp, chosen: SaveAnswer, what: string, scope: ExportScope): Promise<void> {
    const { root, sub, name: file } = chosen;
    const out = await this._createExportFd(root, sub, file, 'audio/midi');
    // `_createExportFd` has already shown its own alert when it answers null.
    if (!out) return;

    const { overlay, msg, cancelBtn } = this._showExportProgress(what);
    msg.textContent = 'Writing MIDI…';
    // The whole file is written in one engine call, and nothing here listens for a cancel.
    cancelBtn.classList.add('hidden');
    const engine = globalThis.AudioEnginePlugin!;
    // Null means that the engine never answered, because arming or writing threw; it counts as a
    // failure below.
    let code: number | null = null;
    try {
      await this._armExport(MIDI_EXPORT_SAMPLE_RATE, scope);
      code = await engine.exportMidiToFd(out.fd);
    } finally {
      // Runs after a fault too, so that an engine armed only halfway is taken down as well.
      await engine.offlineDestroy();
      eventManager.clean(overlay);
      overlay.remove();
      // The staged file goes on a refusal and on a throw alike. After a throw the fault travels on
      // to `_sayExportFault`, and the lines below are skipped.
      if (code !== OFFLINE_STATUS.ok) await this._discardExportFile(root, sub, file, out.staged);
    }
    // The commit waits until the engine has reported success, so a failed write never takes the
    // place of an earlier file. Null means that the file now has its name.
    const refusal =
      code === OFFLINE_STATUS.ok
        ? await this._commitExportFile(root, sub, file, out.staged)
        : `MIDI write failed (${code})`;
    if (refusal !== null) {
      await this._openAlertDialog('MIDI export failed', refusal);
      return;
    }
    this._fsUsed('export', chosen);
    await this._exportDone(what, root, sub, [file]);
  }

  /** A call that the engine fails ends the export: the player is told, and the fault goes on to where it is recorded. */
  async _sayExportFault(this: PelmatraApp, flow: Promise<void>): Promise<void> {
    try {
      await flow;
    } catch (fault) {
      // Not awaited, so the fault is passed on at once instead of waiting for the user to close
      // the alert.
      this._openAlertDialog('Export failed', reasonOf(fault));
      throw fault;
    }
  }

  /** Files in a browser's own storage are out of sight of every other program: they are offered as downloads. */
  async _exportDone(
    this: PelmatraApp,
    what: string,
    root: Location,
    sub: string,
    files: readonly string[],
  ): Promise<void> {
    if (!this._fileStore.fixedRoots) return;
    // 'Live/Set 1' reads as “, in Live / Set 1”; at the top of a location nothing is added.
    const folder = sub && `, in ${sub.replaceAll('/', ' / ')}`;
    const wanted = await this._openDialog({
      title: `${what} exported`,
      message: `${files.length === 1 ? `“${files[0]}” is` : `${files.length} files are`} kept in this browser${folder}.`,
      buttons: [
        { label: 'Done', value: false },
        { label: 'Download', class: 'knob-dialog-ok', value: true },
      ],
      cancel: false,
    });
    if (!wanted) return;
    // One after the other, in the order of `files`; a download that rejects ends the loop.
    for (const name of files) await downloadFrom(this._fileStore, root, sub, name);
  }

  /** A fresh offline engine that stands at the top of what is exported, with the project as it is now. */
  async _armExport(this: PelmatraApp, sampleRate: number, scope: ExportScope): Promise<void> {
    // The order matters: the project is loaded into the engine just made, and playback starts on
    // what was loaded. It comes from the store, hence the flush in `_settleForExport` beforehand.
    // The caller owes an `offlineDestroy`, even when a step here fails.
    const engine = globalThis.AudioEnginePlugin!;
    await engine.offlineInit(sampleRate);
    await engine.offlineLoadProjectFromStore();
    if (scope.kind === 'song') await engine.offlineStartSong();
    else await engine.offlineStartPattern(scope.slot, scope.kind === 'track' ? scope.pad : null);
  }
}

installMixin(AppExport);
