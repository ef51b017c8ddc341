// Copy and paste of voices, tracks, runs of cells and patterns. What was copied is the store's; the view only remembers
// that there is something, and a copy counts as soon as it was sent.

import type { PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';

/**
 * Sends copies and pastes to the store and keeps flags that say whether a paste has anything to
 * work with. Voices, tracks and patterns each have their own entry in _clipboard, while runs of
 * cells share _stepClipboard, so a copied page also enables pasting all. A copy sets its flag only
 * if the edit was sent; a paste checks the flag, sends its edit and then has the affected views
 * redrawn.
 */
export class AppClipboards {
  _copyPad(this: PelmatraApp, track: TrackId): void {
    if (this._emitTrackEdit('copyVoice', track, {})) this._clipboard.pad = true;
  }

  _pastePad(this: PelmatraApp, track: TrackId): void {
    // With nothing copied the first test ends the line, and no edit is sent. The undo entry is the
    // caller's.
    if (!this._clipboard.pad || !this._emitTrackEdit('pasteVoice', track, {})) return;
    if (this.sidebarMode === 'pad') this._renderSidebarAfterEdit();
  }

  _copyTrack(this: PelmatraApp, pattern: PatternId, track: TrackId): void {
    if (this._emitSlotTrackEdit('copyTrack', pattern, track, {})) this._clipboard.track = true;
  }

  async _pasteTrack(this: PelmatraApp, pattern: PatternId, track: TrackId): Promise<void> {
    if (!this._clipboard.track) return;
    const name = this._trackName(track);
    if (name === null) {
      this._emitMissed('pasteTrack', 'track', track);
      return;
    }
    const { steps } = await this.engine.content({ pattern, track });
    if (steps.length > 0) {
      const question = `Replace track “${name}”? Its sound and its steps in this pattern will be overwritten.`;
      if (!(await this._openConfirmDialog('Replace track', question, true, 'Replace'))) return;
    }
    // Made only after the question is answered, so that a refused paste leaves no entry in the
    // history.
    this._pushUndo();
    this._emitSlotTrackEdit('pasteTrack', pattern, track, {});
    this._renderAfterEdit(() => {
      this._resetStepCache();
      this._scheduleStepsAreaRender();
      this._scheduleSidebarRender();
      this._refreshKitBar();
    });
  }

  _copyTrackAllSteps(this: PelmatraApp, pattern: PatternId, track: TrackId): void {
    this._copyCells(pattern, track, { start: 0, count: null });
  }

  _pasteTrackAllSteps(this: PelmatraApp, pattern: PatternId, track: TrackId): void {
    if (!this._stepClipboard) return;
    this._pushUndo();
    this._emitSlotTrackEdit('pasteTrackStepsAll', pattern, track, {});
    this._redrawCells();
  }

  _copyTrackPageSteps(this: PelmatraApp, pattern: PatternId, track: TrackId): void {
    const page = this._shownCells('copyTrackSteps', pattern, track);
    if (page) this._copyCells(pattern, track, page);
  }

  _pasteTrackPageSteps(this: PelmatraApp, pattern: PatternId, track: TrackId): void {
    // The flag is tested first, so an empty clipboard never reports a missed edit for a track that
    // is gone. With pages of 16, page 2 gives start 32 and count 16; a track of 32 steps ends
    // before that, so the result is null and nothing is pasted.
    const page = this._stepClipboard ? this._shownCells('pasteTrackStepsPage', pattern, track) : null;
    if (!page) return;
    this._pushUndo();
    this._emitSlotTrackEdit('pasteTrackStepsPage', pattern, track, { start: page.start, limit: page.count });
    this._redrawCells();
  }

  _copyCells(
    this: PelmatraApp,
    pattern: PatternId,
    track: TrackId,
    cells: { readonly start: number; readonly count: number | null },
  ): void {
    if (this._emitSlotTrackEdit('copyTrackSteps', pattern, track, cells)) this._stepClipboard = true;
  }

  /** The store holds the whole pattern either way; only a full copy offers its kit, name and tempo too. */
  _copyPattern(this: PelmatraApp, pattern: PatternId, kind: 'full' | 'steps'): boolean {
    if (!this._emitPatternEdit('copyPattern', pattern, {})) return false;
    this._clipboard.pattern = { kind: kind === 'full' ? 'full' : 'steps' };
    return true;
  }

  _pastePattern(this: PelmatraApp, pattern: PatternId, full: boolean): boolean {
    const copied = this._clipboard.pattern;
    // A steps paste accepts either kind of copy; a full paste needs a full one.
    if (!copied || (full && copied.kind !== 'full')) return false;
    const at = this._patternPos(pattern);
    if (at < 0) return this._emitMissed('pastePattern', 'pattern', pattern);
    // Music alone lands on the tracks that are there.
    const { kitId } = this._snapMeta().slots[at];
    // A kit that is not found, has no pads list or has an empty one refuses the paste before
    // anything is sent. A full paste skips this test.
    if (!full && !this.kits.find(({ id }) => id === kitId)?.pads?.length) return false;
    if (!this._emitPatternEdit('pastePattern', pattern, { full: Boolean(full) })) return false;
    this._refreshFromStore(() => {
      this._resetStepCache();
      // A full paste can change kit, name and tempo as well, so redrawing the steps area alone
      // would leave the rest out of date.
      if (full) this.render();
      else this._scheduleStepsAreaRender();
      this._refreshKeyboardSelection();
    });
    return true;
  }

  _redrawCells(this: PelmatraApp): void {
    this._refreshFromStore();
    this._resetStepCache();
    this._scheduleStepsAreaRender();
  }
}

installMixin(AppClipboards);
