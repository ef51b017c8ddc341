// A drag makes values far faster than the store should take edits. Its sound follows previews; its edits wait here
// until the drag pauses or ends, or until something needs the store complete.

import type { KitId, ParamValue, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { PendingKitEdit } from './fields';
import { overlayItem, type Ticket } from './overlay';
import type { StoreEngine } from './views';

/** Milliseconds of quiet after which a held edit goes out. Each new sample starts them anew. */
const DRAG_PAUSE_MS = 150;

function sameTarget(one: PendingKitEdit, other: PendingKitEdit): boolean {
  const { args: a } = one;
  const { args: b } = other;
  return one.op === other.op && a.kitId === b.kitId && a.pad === b.pad && a.name === b.name;
}

export class AppQueuedEdits {
  /** A track's parameter was set by a knob, a load or a dialog. Shows at once. */
  _syncParamToKit(this: PelmatraApp, track: TrackId, name: string, value: ParamValue): void {
    const home = this._trackHome(track);
    if (!home) {
      this._emitMissed('setKitParam', 'track', track);
      return;
    }
    const args = { pad: track, name, value };
    // By its id, so that a preview held across a move of the track stays on it.
    const path = ['pads', overlayItem(track), 'params', name];
    const ticket = this._editPreview(`kits:${home.kit.id}`, [[path, value]]);
    if (this._knobDragging) this._queueDragEdit('setKitParam', args, ticket);
    else this._emitEdit('setKitParam', args, ticket);
    this._sampleKeyMoved(name);
  }

  _kitFxKnobWrite(this: PelmatraApp, kitId: KitId, name: string, value: ParamValue): void {
    const args = { kitId, name, value };
    if (!this._knobDragging) {
      this._emitEdit('setKitFxParam', args);
      return;
    }
    const engine: StoreEngine | null = this.engine;
    engine?.previewKitFxParam?.(kitId, name, value);
    this._queueDragEdit('setKitFxParam', args, null);
  }

  /** One edit waits at a time, whatever knob it is from. */
  _queueDragEdit(
    this: PelmatraApp,
    op: PendingKitEdit['op'],
    args: PendingKitEdit['args'],
    ticket: Ticket | null,
  ): void {
    const edit = { op, args, ticket };
    const before = this._pendingKitParam;
    if (before && !sameTarget(before, edit)) this._flushPendingKitParam();
    // The new sample already shows, so the old value never comes back in between.
    else if (before) this._overlayDrop(before.ticket, false);
    this._pendingKitParam = edit;
    if (this._kitParamFlushTimer !== null) clearTimeout(this._kitParamFlushTimer);
    this._kitParamFlushTimer = setTimeout(() => this._flushPendingKitParam(), DRAG_PAUSE_MS);
  }

  /** Whether there was an edit to send; so with every flush. */
  _flushPendingKitParam(this: PelmatraApp): boolean {
    if (this._kitParamFlushTimer !== null) clearTimeout(this._kitParamFlushTimer);
    this._kitParamFlushTimer = null;
    const edit = this._pendingKitParam;
    if (!edit) return false;
    this._pendingKitParam = null;
    // A preview that came after its edit would overwrite an undo made right after the drag.
    const engine: StoreEngine | null = this.engine;
    if (edit.op === 'setKitFxParam') engine?.flushKitFxPreviews?.();
    this._emitEdit(edit.op, edit.args, edit.ticket);
    return true;
  }

  /**
   * A controller knob of a MIDI track was dragged. Named by what it sends, not by its place in the list: a knob deleted
   * meanwhile cannot hand its value to its neighbour.
   */
  _emitPadCCControlsDebounced(this: PelmatraApp, track: TrackId, kind: string, ccNum: number, value: number): void {
    if (!this._trackHome(track)) return;
    this._pendingCcControls ??= new Map();
    const controls = this._pendingCcControls.get(track) ?? new Map();
    this._pendingCcControls.set(track, controls.set(`${kind}:${ccNum}`, { kind, ccNum, value }));
    if (this._ccControlsFlushTimer !== null) clearTimeout(this._ccControlsFlushTimer);
    this._ccControlsFlushTimer = setTimeout(() => this._flushPendingCcControls(), DRAG_PAUSE_MS);
  }

  _flushPendingCcControls(this: PelmatraApp): boolean {
    if (this._ccControlsFlushTimer !== null) clearTimeout(this._ccControlsFlushTimer);
    this._ccControlsFlushTimer = null;
    const pending = this._pendingCcControls;
    if (!pending?.size) return false;
    this._pendingCcControls = new Map();
    for (const [pad, controls] of pending) {
      for (const { kind, ccNum, value } of controls.values()) {
        // The knob exists: one deleted meanwhile must not come back.
        this._emitEdit('upsertPadCcControl', { pad, kind, ccNum, value, create: false });
      }
    }
    return true;
  }

  /** Sends all that waits anywhere, before whatever needs the store complete: undo, saves, exports, removals. */
  _flushQueuedEdits(this: PelmatraApp): boolean {
    // A copy: a flush takes itself out of the set.
    const drafts = [...this._queuedDrafts];
    const sent = [
      this._flushPendingKitParam(),
      this._flushPendingCcControls(),
      this._flushPendingCcKnobs(),
      this._flushPendingParamReflect(),
      this._flushPendingKitFxReflect(),
      ...drafts.map((flush) => flush()),
    ];
    return sent.includes(true);
  }
}

installMixin(AppQueuedEdits);
