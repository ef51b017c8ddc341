// Music emptied, and patterns, kits and tracks put in another order. Nothing is asked first: one undo brings it all back.

import type { KitId, PatternId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';

/** The item that moves, and the one that it now stands before; null when it is the last. */
export interface Move<Id extends string = string> {
  readonly id: Id;
  readonly before: Id | null;
}

export class AppArrangement {
  /** Held edits leave first: what a gesture wrote must come before the change that follows it in the history. */
  _flushPadQueuedWrites(this: PelmatraApp): void {
    this._flushQueuedEdits();
    this._flushPendingCcCtrlSend();
  }

  _clearPattern(this: PelmatraApp, pattern: PatternId): void {
    if (this._patternPos(pattern) < 0) {
      this._emitMissed('clearPattern', 'pattern', pattern);
      return;
    }
    this._pushUndo();
    if (!this._emitPatternEdit('clearPattern', pattern, {})) return;
    // The pattern's own panel stays, since that is where the clear was asked for.
    if (pattern === this._viewPattern) this._letGoOfStep();
    this._afterClear();
  }

  _clearTrack(this: PelmatraApp, pattern: PatternId, track: TrackId): void {
    if (!this._trackHome(track)) {
      this._emitMissed('clearTrack', 'track', track);
      return;
    }
    this._pushUndo();
    if (!this._emitSlotTrackEdit('clearTrack', pattern, track, {})) return;
    this._dropClearedSelection(pattern, track, 0, Number.POSITIVE_INFINITY);
    this._afterClear();
  }

  _clearTrackPage(this: PelmatraApp, pattern: PatternId, track: TrackId): void {
    const page = this._shownCells('clearTrackSteps', pattern, track);
    if (!page) return;
    this._pushUndo();
    if (!this._emitSlotTrackEdit('clearTrackSteps', pattern, track, page)) return;
    this._dropClearedSelection(pattern, track, page.start, page.start + page.count);
    this._afterClear();
  }

  /** The page of cells that the grid shows of a track; null when the track is gone or ends before it. */
  _shownCells(
    this: PelmatraApp,
    op: string,
    pattern: PatternId,
    track: TrackId,
  ): { readonly start: number; readonly count: number } | null {
    const timing = this._laneTiming(pattern, track);
    if (!timing) {
      this._emitMissed(op, 'track', track);
      return null;
    }
    const count = this._pageSize;
    const start = this._pageOf(pattern, track) * count;
    return start < timing.steps ? { start, count } : null;
  }

  /** The panel of a step that was emptied gives way to its track's. */
  _dropClearedSelection(this: PelmatraApp, pattern: PatternId, track: TrackId, from: number, to: number): void {
    const { selectedStep } = this;
    const selected = pattern === this._viewPattern && track === this._selTrack;
    if (!selected || selectedStep < from || selectedStep >= to) return;
    this.selectedStep = -1;
    this.sidebarMode = 'pad';
    this._scheduleSidebarRender();
  }

  _afterClear(this: PelmatraApp): void {
    this._resetStepCache();
    this._scheduleStepsAreaRender();
    this._refreshPatternSelect();
    this._refreshKeyboardSelection();
  }

  _movePattern(this: PelmatraApp, { id, before }: Move<PatternId>): void {
    if (this._patternPos(id) < 0) {
      this._emitMissed('moveSongPattern', 'pattern', id);
      return;
    }
    this._pushUndo();
    this._emitEdit('moveSongPattern', { pattern: id, before });
    this._renderAfterEdit(() => {
      this._adoptSlotFromMeta();
      this._registerCurrentSlotViews();
      this._refreshKitBar();
      this._refreshPatternSelect();
      this._reRenderAfterKitChange();
    });
  }

  _moveKit(this: PelmatraApp, { id, before }: Move<KitId>): void {
    if (!this.kits.some((kit) => kit.id === id)) {
      this._emitMissed('moveKit', 'kit', id);
      return;
    }
    this._pushUndo();
    this._emitEdit('moveKit', { kit: id, before });
    this._renderKitsAfterEdit();
  }

  _movePadInKit(this: PelmatraApp, { id, before }: Move<TrackId>): void {
    const home = this._trackHome(id);
    if (!home) {
      this._emitMissed('movePad', 'track', id);
      return;
    }
    this._flushPadQueuedWrites();
    this._pushUndo();
    this._emitEdit('movePad', { pad: id, before });
    this._renderAfterEdit(() => {
      const kit = this._currentKit();
      if (kit?.id === home.kit.id) this._applyKitNames(kit);
      this._refreshKitBar();
      this._scheduleStepsAreaRender();
      this._refreshPadMuteClasses();
      this._reRenderAfterKitChange();
    });
  }

  /** What a drag from place `from` to place `to` asks of the store, read from the list that it was made on. */
  _moveRef<Id extends string>(list: readonly { readonly id: Id }[], from: number, to: number): Move<Id> | null {
    const moved = list[from];
    if (!moved) return null;
    const others = list.filter((item) => item !== moved);
    return { id: moved.id, before: others[to]?.id ?? null };
  }
}

installMixin(AppArrangement);
