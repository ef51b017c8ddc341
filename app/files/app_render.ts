// Music as WAV files: the song, a pattern or a track as one, or every stem of the song. The engine renders straight into
// staged files; the view drives it, and shows how far it is.

import { OFFLINE_STATUS, type Stem } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { EXPORT_TAIL_MAX_SEC, eventManager, exportCutFadeFrames, exportTailHitGuard } from '../ui';
import type { ExportScope } from './app_export';
import { joinPath } from './file_names';
import type { Location } from './file_store';
import { folderOnly, type SaveAnswer } from './save_panel';
import { underWay } from './under_way';

interface HowRendered {
  readonly sampleRate: number;
  /** "16", "24" or "float". */
  readonly bitDepth: string;
}

/**
 * Options for one mixdown file. _writeMixdown fills in what is left out: the tail is added, the
 * master stays in and the scope is the whole song.
 */
export interface AudioExport extends HowRendered {
  /** Whether what still rings follows the last beat. */
  readonly addTail?: boolean;
  readonly bypassMaster?: boolean;
  readonly scope?: ExportScope;
}

export interface StemsExport extends HowRendered {
  /** 0 a file for each track, 1 one for each place in the kits. */
  readonly grouping?: number;
  /**
   * Left out or false, the master is bypassed for every stem, because _armStem receives the
   * opposite of this flag.
   */
  readonly includeMaster?: boolean;
}

/**
 * What one file's render needs, passed unchanged from _renderExportFile down to _renderInto. The
 * mixdown and each stem differ mainly in their `arm`, so both share the same path from there on.
 */
export interface RenderRequest {
  readonly fd: number;
  readonly staged: string;
  readonly sampleRate: number;
  readonly bd: 16 | 24 | 32;
  readonly addTail: boolean;
  /** Makes the offline engine and arms it: once more after the tail is measured, which uses the first one up. */
  readonly arm: () => Promise<void>;
  readonly setMsg: (text: string) => void;
  /**
   * A function and not a value, since the answer can change during any await. The steps ask again
   * each time they come back from the engine.
   */
  readonly isCancelled: () => boolean;
  readonly what?: string;
}

/** A `failure` is the sentence that says why there is no file. */
export type RenderResult =
  | {
      readonly cancelled: boolean;
      readonly tailTruncated: boolean;
      /** Some of it is louder than its file can say. */
      readonly clipped: boolean;
      /**
       * Declared as undefined so that testing `failure !== undefined` tells the two shapes apart
       * for the type checker as well.
       */
      readonly failure?: undefined;
    }
  | { readonly failure: string };

/**
 * Any depth other than "float" or "24" gives 16, an unknown word included.
 */
const bitsOf = (depth: string) => (depth === 'float' ? 32 : depth === '24' ? 24 : 16);
const plugin = () => globalThis.AudioEnginePlugin!;

/** Asks once a frame, one question at a time, until the answer is called. */
function readout(ask: () => Promise<number>, show: (frames: number) => void): () => void {
  let on = true;
  const run = async () => {
    while (on) {
      const frames = await ask();
      // Tested again after the await: an answer that arrives after the stop is dropped, so it
      // can't overwrite a newer message.
      if (on) show(frames);
      await new Promise(requestAnimationFrame);
    }
  };
  void run();
  return () => {
    on = false;
  };
}

export class AppRender {
  _runOfflineExport(this: PelmatraApp, opts: AudioExport): Promise<void> {
    return this._sayExportFault(this._offlineExportFlow(opts));
  }

  _runStemsExport(this: PelmatraApp, opts: StemsExport): Promise<void> {
    return this._sayExportFault(this._stemsExportFlow(opts));
  }

  async _offlineExportFlow(this: PelmatraApp, opts: AudioExport): Promise<void> {
    const { what, name } = this._exportScopeInfo(opts.scope);
    if (!this._settleForExport()) return;
    const chosen = await this._pickExport({
      title: `Export ${what} to WAV`,
      defaultName: `${name}.wav`,
      ext: '.wav',
      noun: 'WAV files',
    });
    // No descriptor exists before this point, so leaving the picker without a choice needs no
    // tidying up.
    if (chosen) await underWay(this._writeMixdown(chosen, opts));
  }

  async _writeMixdown(this: PelmatraApp, chosen: SaveAnswer, opts: AudioExport): Promise<void> {
    const { sampleRate, bitDepth, addTail = true, bypassMaster = false, scope = { kind: 'song' } } = opts;
    const { what } = this._exportScopeInfo(scope);
    const { root, sub, name: file } = chosen;
    const out = await this._createExportFd(root, sub, file, 'audio/wav');
    if (!out) return;

    // The bypass belongs inside `arm`: with a tail, the first engine is destroyed after measuring,
    // and the second must be set up the same way or the file would differ from what was measured.
    const arm = async () => {
      await this._armExport(sampleRate, scope);
      if (bypassMaster) await plugin().offlineSetMasterBypass(true);
    };
    // The progress overlay is gone by the time this resolves, so the dialogs below never open on
    // top of it.
    const result = await this._underExportProgress(what, (setMsg, isCancelled) => {
      const how = { sampleRate, bd: bitsOf(bitDepth), addTail, arm, setMsg, isCancelled, what } as const;
      return this._renderExportFile(root, sub, file, { ...out, ...how });
    });
    // Three ways out: a failure is explained, a cancel ends without a word, and only a finished
    // file is remembered as the last export place and reported.
    if (result.failure !== undefined) await this._openAlertDialog(`${what} export failed`, result.failure);
    else if (!result.cancelled) {
      this._fsUsed('export', chosen);
      // What is opened last is read first.
      await Promise.all([
        this._exportDone(what, root, sub, [file]),
        result.tailTruncated && this._warnTailTruncated(1),
        result.clipped && this._warnClipped([file]),
      ]);
    }
  }

  /** The user's Cancel stops the engine at once; the flow finds out when its step comes back. */
  async _underExportProgress<T>(
    this: PelmatraApp,
    what: string,
    run: (setMsg: RenderRequest['setMsg'], isCancelled: RenderRequest['isCancelled']) => Promise<T>,
  ): Promise<T> {
    const { overlay, msg, cancelBtn } = this._showExportProgress(what);
    let cancelled = false;
    // Sets the flag before telling the engine, so whichever step returns next already sees the
    // cancel. The button is disabled because one press is enough.
    cancelBtn.onclick = () => {
      cancelled = true;
      cancelBtn.disabled = true;
      void plugin().offlineCancelRender();
    };
    const setMsg = (text: string) => {
      msg.textContent = text;
    };
    // The overlay goes on success, cancel and throw alike, and a throw still reaches the caller.
    try {
      return await run(setMsg, () => cancelled);
    } finally {
      eventManager.clean(overlay);
      overlay.remove();
    }
  }

  /** A file that is not whole misstates its length, so it goes; one that had the name before stays until the commit. */
  async _renderExportFile(
    this: PelmatraApp,
    root: Location,
    sub: string,
    name: string,
    request: RenderRequest,
  ): Promise<RenderResult> {
    // Stays null if the render throws, which is how the finally block knows to discard the staged
    // file in that case too.
    let result: RenderResult | null = null;
    try {
      result = await this._renderOneExport(request);
    } finally {
      if (!result || result.failure !== undefined || result.cancelled) {
        await this._discardExportFile(root, sub, name, request.staged);
      }
    }
    if (result.failure !== undefined || result.cancelled) return result;
    // Reached only with a whole file whose descriptor is already closed. Null means the commit
    // went through; a sentence means it was refused, and it becomes the failure shown to the user.
    const refusal = await this._commitExportFile(root, sub, name, request.staged);
    return refusal === null ? result : { failure: refusal };
  }

  /**
   * Renders and then always closes the descriptor and destroys the engine, even after a throw. The
   * status of the close is kept because a render that went well is still a failure if its file did
   * not close properly.
   */
  async _renderOneExport(this: PelmatraApp, request: RenderRequest): Promise<RenderResult> {
    let result: RenderResult;
    let closed: number;
    try {
      result = await this._renderInto(request);
    } finally {
      closed = await plugin().offlineCloseFd();
      await plugin().offlineDestroy();
    }
    // The render's own failure comes first: it says more than the code of the close that followed
    // it.
    if (result.failure !== undefined) return result;
    // All samples are there, but the button still says Cancel.
    if (request.isCancelled()) return { ...result, cancelled: true };
    return closed === OFFLINE_STATUS.ok ? result : { failure: `Render failed (code ${closed})` };
  }

  /**
   * Arms the engine, measures the tail if wanted, then renders body plus tail into the descriptor.
   * Closing and destroying are left to _renderOneExport, so every early return here is still
   * tidied up.
   */
  async _renderInto(this: PelmatraApp, request: RenderRequest): Promise<RenderResult> {
    const { fd, sampleRate, bd, addTail, arm, setMsg, isCancelled, what = 'Export' } = request;
    const engine = plugin();
    // Starts as a function that does nothing, so the finally block can call it even when `arm`
    // throws before any readout has begun. Calling it twice does no harm.
    let endReadout = () => {};
    try {
      await arm();
      const body = await engine.offlineSongLengthFrames();
      let tail = 0;
      if (addTail && !isCancelled()) {
        // Frames become seconds for the message: 72000 frames at a rate of 48000 read "1.5 s".
        endReadout = readout(engine.offlineMeasureProgress, (frames) =>
          setMsg(`Measuring tail… ${(frames / sampleRate).toFixed(1)} s`),
        );
        tail = await engine.offlineMeasureTailFrames(body, Math.round(EXPORT_TAIL_MAX_SEC * sampleRate));
        // Ended before "0%" is written below, or a late measurement could replace it.
        endReadout();
        await engine.offlineDestroy();
        await arm();
        setMsg('0%');
      }
      const total = body + tail;
      // Also keeps the percentage further down from dividing by zero.
      if (total <= 0) return { failure: `${what} is empty.` };

      // The fade is placed by the full length, so it has to wait until the tail is known. An
      // engine without this call renders without the fade.
      await engine.offlineSetFadeOut?.(total, exportCutFadeFrames(addTail, tail, sampleRate));
      // A cancelled render takes the descriptor too: nobody else would close it.
      const opened = await engine.offlineInitFd(fd, total, sampleRate, bd);
      if (opened !== OFFLINE_STATUS.ok) return { failure: `FD init failed (code ${opened})` };
      // With a total of 96000, 24000 rendered frames show 25%. The upper limit keeps a count
      // beyond the total from showing more than 100%.
      endReadout = readout(engine.offlineRenderedFrames, (frames) =>
        setMsg(`${Math.min(100, Math.round((100 * frames) / total))}%`),
      );
      // A cancel that came before this step skips the render altogether. The cancelled code is not
      // a failure: it goes on to the normal result, which carries the cancel in its own field.
      const code = isCancelled() ? OFFLINE_STATUS.cancelled : await engine.offlineRenderSpanToFd(total);
      if (code !== OFFLINE_STATUS.ok && code !== OFFLINE_STATUS.cancelled) {
        return { failure: `Render failed (code ${code})` };
      }
      // One sample over the limit is enough for the warning.
      const clipped = (await engine.offlineClippedSamples()) > 0;
      return { cancelled: isCancelled(), tailTruncated: exportTailHitGuard(addTail, tail, sampleRate), clipped };
    } finally {
      endReadout();
    }
  }

  // Stems

  async _stemsExportFlow(this: PelmatraApp, opts: StemsExport): Promise<void> {
    const { sampleRate, bitDepth, grouping = 0, includeMaster = false } = opts;
    if (!this._settleForExport()) return;
    const engine = plugin();
    // Checked before anything is planned or asked, so an engine without stems costs the user only
    // this one dialog.
    if (!engine.stemPlan) {
      const msg = 'This build of the engine cannot render stems. A plain mixdown still works.';
      this._openAlertDialog('Stems unavailable', msg);
      return;
    }
    const plan = await engine.stemPlan(grouping);
    // The plan is held through the folder picker and every render, since each stem is armed from
    // it, and released however that ends.
    try {
      await this._writeStems(plan, sampleRate, bitDepth, includeMaster);
    } finally {
      void engine.stemsRelease();
    }
  }

  async _writeStems(
    this: PelmatraApp,
    plan: readonly Stem[],
    sampleRate: number,
    bitDepth: string,
    includeMaster: boolean,
  ): Promise<void> {
    // Said before the picker opens, so nobody chooses a folder for nothing.
    if (plan.length === 0) {
      const msg = 'No track in this song makes a sound — every one is empty, muted, or a MIDI track.';
      this._openAlertDialog('Nothing to export', msg);
      return;
    }
    // A project name of nothing but spaces counts as none, and the folder is then offered as "Song
    // stems".
    const song = this._safeFileName(this.projectName.trim() || 'Song');
    const chosen = await this._pickExport({
      title: 'Export stems to folder',
      defaultName: `${song} stems`,
      ext: '',
      commit: folderOnly,
    });
    if (chosen) await underWay(this._writeStemsInto(chosen, plan, sampleRate, bitDepth, includeMaster));
  }

  async _writeStemsInto(
    this: PelmatraApp,
    chosen: SaveAnswer,
    plan: readonly Stem[],
    sampleRate: number,
    bitDepth: string,
    includeMaster: boolean,
  ): Promise<void> {
    const { root, name: folder } = chosen;
    // The name chosen here is a folder, not a file: the stems go inside it.
    const sub = joinPath(chosen.sub, folder);
    const written: string[] = [];
    const clipped: string[] = [];
    let cut = 0;
    // The first failure ends the loop. Stems committed before it stay in the folder.
    let failure: string | null = null;
    let refused = false;
    const cancelled = await this._underExportProgress('Stems', async (setMsg, isCancelled) => {
      for (const [at, stem] of plan.entries()) {
        if (isCancelled()) break;
        // Put before every message of the stem's render, as in "Stem 2 of 5 — Bass — 40%".
        const heading = `Stem ${at + 1} of ${plan.length} — ${stem.label} — `;
        setMsg(`${heading}0%`);
        const file = `${this._safeFileName(stem.label)}.wav`;
        const out = await this._createExportFd(root, sub, file, 'audio/wav');
        // Without a descriptor the export stops here, and the method later returns with no dialog
        // of its own.
        refused = !out;
        if (!out) break;
        const result = await this._renderExportFile(root, sub, file, {
          ...out,
          sampleRate,
          bd: bitsOf(bitDepth),
          addTail: true,
          arm: () => this._armStem(stem, sampleRate, !includeMaster),
          setMsg: (text) => setMsg(heading + text),
          isCancelled,
          what: `Stem ${stem.label}`,
        });
        if (result.failure !== undefined) {
          ({ failure } = result);
          break;
        }
        if (result.cancelled) break;
        // Only committed files are listed, so the count in the cancel message matches what is in
        // the folder.
        written.push(file);
        if (result.tailTruncated) cut++;
        if (result.clipped) clipped.push(file);
      }
      return isCancelled();
    });
    if (failure !== null) await this._openAlertDialog('Stems export failed', failure);
    if (failure !== null || refused) return;
    if (!cancelled) this._fsUsed('export', chosen);
    const count = `${written.length} of ${plan.length} stems were written to “${folder}”.`;
    // Conditions that don't hold leave a plain false in the list, which Promise.all passes
    // through. A cancel before the first finished stem shows nothing.
    await Promise.all([
      !cancelled && this._exportDone('Stems', root, sub, written),
      cut > 0 && this._warnTailTruncated(cut),
      clipped.length > 0 && this._warnClipped(clipped),
      cancelled &&
        written.length > 0 &&
        this._openAlertDialog('Stems export cancelled', `${count} The one being rendered was removed.`),
    ]);
  }

  /** From the project as it was when the stems were planned. */
  async _armStem({ pad, lane }: Stem, sampleRate: number, bypassMaster: boolean): Promise<void> {
    const engine = plugin();
    await engine.offlineInit(sampleRate);
    // A missing pad or lane is handed over as null, not undefined.
    await engine.offlineStartSongStem(pad ?? null, lane ?? null);
    if (bypassMaster) await engine.offlineSetMasterBypass(true);
  }

  _warnClipped(this: PelmatraApp, files: readonly string[]): Promise<void> {
    const names = files.map((file) => `“${file}”`).join(', ');
    return this._openAlertDialog(
      'Louder than the file can hold',
      `The loudest moments are cut off in ${names}. Export again with 32-bit float, which keeps them, or turn the sound down.`,
    );
  }

  _warnTailTruncated(this: PelmatraApp, n: number): Promise<void> {
    const minutes = EXPORT_TAIL_MAX_SEC / 60;
    // Whole minutes are named as such: 120 seconds give "2 minutes" and 60 give "1 minute", while
    // 90 would be 1.5 and is therefore written "90 seconds".
    const limit = Number.isInteger(minutes)
      ? `${minutes} minute${minutes === 1 ? '' : 's'}`
      : `${EXPORT_TAIL_MAX_SEC} seconds`;
    return this._openAlertDialog(
      `${n === 1 ? 'Tail' : 'Tails'} cut at ${limit}`,
      `${n === 1 ? 'The sound never fell silent' : `${n} of the stems never fell silent`} within ${limit}, so the render stopped there and the last two seconds were faded out. An endless reverb, or a long delay at high feedback, will do this. Shorten its decay or feedback if you need the file to end on its own.`,
    );
  }
}

installMixin(AppRender);
