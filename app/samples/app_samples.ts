// The project's sounds as the view knows them: what the engine last said about them, the pick of another one, and a file
// heard before it is picked.

import type {
  SamplePick,
  SamplePreviewStart,
  SamplePreviewState,
  SampleStatus,
  SoundRef,
  TrackId,
} from '../../vocabulary';
import { FileBrowser } from '../files/file_browser';
import type { FilePlace, PlayHooks } from '../files/load_panel';
import { installMixin, type PelmatraApp } from '../shell/app';
import { FILE_PRESETS } from '../shell/file_kinds';
import { textEl } from '../ui';
import { SAMPLE_EXTS, sampleCaption, tableTooLongText } from './sample_words';

/** How long a sound may load until it is asked about again. */
const SAMPLES_STATUS_RETRY_MS = 1000;

/** An oscillator of a track, counted from 0, that would read a previewed file as its wavetable. */
type TableOf = { readonly track: TrackId; readonly osc: number };

const NO_SOUNDS: readonly SoundRef[] = Object.freeze([]);

export class AppSamples {
  _projectSamples(this: PelmatraApp): readonly SoundRef[] {
    return this._snap('samples') ?? NO_SOUNDS;
  }

  _sampleEntry(this: PelmatraApp, hash: string): SoundRef | null {
    return this._projectSamples().find((entry) => hash !== '' && entry.hash === hash) ?? null;
  }

  _sampleStatusRow(this: PelmatraApp, hash: string): SampleStatus | null {
    return this._samplesStatus.rows?.find((row) => row.hash === hash) ?? null;
  }

  /** Only the newest question's answer counts. No change of the store tells that a sound has loaded. */
  async _askSamplesStatus(this: PelmatraApp): Promise<void> {
    const status = this._samplesStatus;
    if (status.retry !== null) clearTimeout(status.retry);
    status.retry = null;
    status.stale = false;
    status.pending = true;
    const number = ++status.asked;
    const rows = await this.engine.samplesStatus().catch(() => null);
    if (number !== status.asked) return;
    status.pending = false;
    if (!rows) return;
    const moved = JSON.stringify(rows) !== JSON.stringify(status.rows);
    const was = status.rows ?? [];
    status.rows = rows;
    this._alertTablesTooLong(was, rows);
    if (moved) {
      if (this._sidebarDrawsSample()) this._scheduleSidebarRender();
      this._sampleEditSync();
    }
    const loads = rows.some(({ hash, state }) => state === 'loading' && this._sampleEntry(hash));
    if (!loads || !this._samplesStatusWanted()) return;
    status.retry = setTimeout(() => {
      status.retry = null;
      if (this._samplesStatusWanted()) void this._askSamplesStatus();
    }, SAMPLES_STATUS_RETRY_MS);
  }

  /** A control of this sound is being drawn. */
  _wantSampleStatus(this: PelmatraApp, hash: string): void {
    const state = this._sampleStatusRow(hash)?.state;
    if (!state || state === 'loading' || this._samplesStatus.stale) this._askSamplesStatusOnce();
  }

  /** The engine could not read a sound that it had called settled: an oscillator asks something else of it by now. */
  _sampleBuildUnready(this: PelmatraApp, hash: string): void {
    const state = this._sampleStatusRow(hash)?.state;
    if (state === 'resident' || state === 'unused') this._askSamplesStatusOnce();
  }

  _askSamplesStatusOnce(this: PelmatraApp): void {
    if (!this._samplesStatus.pending && this._samplesStatus.retry === null) void this._askSamplesStatus();
  }

  /** Tracks have been edited, whoever did it. */
  _samplesStatusAges(this: PelmatraApp): void {
    this._samplesStatus.stale = true;
    if (this._samplesStatusWanted()) void this._askSamplesStatus();
  }

  _refreshSamplesViews(this: PelmatraApp): void {
    if (this._samplesStatusWanted()) void this._askSamplesStatus();
    // It may describe a list that is gone.
    else this._samplesStatus.rows = null;
  }

  _samplesStatusWanted(this: PelmatraApp): boolean {
    return this._sampleEditState !== null || this._sidebarDrawsSample();
  }

  _sidebarDrawsSample(): boolean {
    return document.querySelector('#sidebar .osc-sample') !== null;
  }

  /** A sound that is silent for its length is told of once; its control says so for as long as it is. */
  _alertTablesTooLong(this: PelmatraApp, was: readonly SampleStatus[], rows: readonly SampleStatus[]): void {
    const known = new Set(was.filter(({ tooLong }) => tooLong).map(({ hash }) => hash));
    const texts = rows
      .filter(({ hash, tooLong }) => tooLong && !known.has(hash))
      .map((row) => tableTooLongText(this._sampleEntry(row.hash)?.name ?? row.hash, row));
    if (texts.length > 0) this._openAlertDialog('Too long for a wavetable', texts.join(' '));
  }

  /** The line under a sound's name. */
  _paintSampleSub(host: Element, status: SampleStatus | null, table: boolean): HTMLElement {
    const sub = textEl('div', 'samples-sub', '', host);
    const caption = sampleCaption(status);
    if (caption) textEl('span', 'samples-caption', caption, sub);
    if (status?.state === 'loading') textEl('span', 'samples-mark', 'loading…', sub);
    else if (status?.state === 'missing') textEl('span', 'samples-mark samples-missing', 'missing', sub);
    else if (table && status?.tooLong) {
      textEl('span', 'samples-mark samples-missing', 'too long for a wavetable', sub);
    }
    return sub;
  }

  /** `osc` counts from 0. The engine lists the sound, puts it on the oscillator and makes one undo step of it. */
  async _pickOscSample(this: PelmatraApp, track: TrackId, osc: number, table: boolean): Promise<void> {
    if (!this._fsAvailable()) return;
    const picked = await FileBrowser.openLoad({
      store: this._fileStore,
      at: this._fsFolder('sample'),
      noun: 'samples',
      presets: FILE_PRESETS[table ? 'wavetable' : 'sample'],
      title: table ? 'Pick a wavetable' : 'Pick a sample',
      ext: SAMPLE_EXTS,
      okLabel: 'Pick',
      play: this._samplePreviewPlay(table ? { track, osc } : null),
    });
    if (!picked) return;
    const opened = await this._fileStore.openReadFd(picked.root, picked.sub, picked.name);
    if (!opened.ok) {
      this._openAlertDialog('Could not import the sample', opened.message);
      return;
    }
    // At once: nobody else closes the descriptor.
    const out = await this.engine.importSample(opened.fd, picked.name, track, osc);
    if (out.ok) this._fsUsed('sample', picked);
    // The audio of a sound that the project names already may have come back, and no view moves for that.
    this._refreshSamplesViews();
    if (!out.ok) {
      this._pickRefused(track, out);
      return;
    }
    this._scheduleSave();
    this._renderSidebarAfterEdit();
  }

  _pickRefused(this: PelmatraApp, track: TrackId, { gone, message }: SamplePick): void {
    if (gone) this._emitMissed('importSample', 'track', track);
    else this._openAlertDialog('Could not import the sample', message ?? '');
  }

  /** Lets the browser play a file that is no part of the project. */
  _samplePreviewPlay(this: PelmatraApp, table: TableOf | null): PlayHooks {
    return {
      start: (file) => void this._startSamplePreview(file, table),
      stop: () => this._stopSamplePreview(),
      playing: () => this.samplePreview !== null && this.samplePreview.phase !== 'idle',
      watch: (changed) => {
        this._samplePreviewWatchers.add(changed);
        return () => this._samplePreviewWatchers.delete(changed);
      },
    };
  }

  async _startSamplePreview(this: PelmatraApp, { name, root, sub }: FilePlace, table: TableOf | null): Promise<void> {
    const number = ++this._samplePreviewAsked;
    const isCurrent = () => number === this._samplePreviewAsked;
    const handOver = async (): Promise<{ answer: Promise<SamplePreviewStart> }> => {
      const opened = await this._fileStore.openReadFd(root, sub, name);
      if (!opened.ok) return { answer: Promise.resolve({ ok: false, message: opened.message }) };
      const answer = this.engine.samplePreviewStart(opened.fd, name, table);
      // Overtaken while its file opened: the engine closes the file all the same.
      if (!isCurrent()) this.engine.samplePreviewStop();
      return { answer };
    };
    // One after the other, so that the engine hears of them in the order in which the fingers asked.
    const handed = this._samplePreviewOpens.then(handOver);
    this._samplePreviewOpens = handed.catch(() => {});
    const { ok, message } = await (await handed).answer;
    // The view's own dialogs would lie under the browser.
    if (!ok && message && isCurrent()) FileBrowser.alert({ title: 'Could not preview the sample', msg: message });
  }

  _stopSamplePreview(this: PelmatraApp): void {
    this._samplePreviewAsked += 1;
    this.engine.samplePreviewStop();
  }

  _onSamplePreview(this: PelmatraApp, state: SamplePreviewState | null): void {
    this.samplePreview = state ?? null;
    for (const changed of [...this._samplePreviewWatchers]) changed(this.samplePreview);
  }
}

installMixin(AppSamples);
