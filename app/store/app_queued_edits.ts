// A drag makes values far faster than the store should take edits. Its sound follows previews; its edits wait here
// until the drag pauses or ends, or until something needs the store complete.

import type { KitId, ParamValue, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { endTyping, inNameOf, speaker } from '../ui';
import type { PendingKitEdit } from './fields';
import { overlayItem, type Ticket } from './overlay';
import type { StoreEngine } from './views';

/** Milliseconds of quiet after which a held edit goes out. Each new sample starts them anew. */
const DRAG_PAUSE_MS = 150;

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
    if (speaker()) this._queueDragEdit('setKitParam', args, ticket);
    else this._emitEdit('setKitParam', args, ticket);
    this._sampleKeyMoved(name);
  }

  _kitFxKnobWrite(this: PelmatraApp, kitId: KitId, name: string, value: ParamValue): void {
    const args = { kitId, name, value };
    if (!speaker()) {
      this._emitEdit('setKitFxParam', args);
      return;
    }
    const engine: StoreEngine | null = this.engine;
    engine?.previewKitFxParam?.(kitId, name, value);
    this._queueDragEdit('setKitFxParam', args, null);
  }

  /** One edit waits for each thing that is turned. */
  _queueDragEdit(
    this: PelmatraApp,
    op: PendingKitEdit['op'],
    args: PendingKitEdit['args'],
    ticket: Ticket | null,
  ): void {
    const target = `${op} ${'pad' in args ? args.pad : args.kitId} ${args.name}`;
    const before = this._pendingKitParams.get(target);
    if (before) {
      clearTimeout(before.timer);
      // The new sample already shows, so the old value never comes back in between.
      this._overlayDrop(before.ticket, false);
    }
    const timer = setTimeout(() => this._sendDragEdit(target), DRAG_PAUSE_MS);
    this._pendingKitParams.set(target, { op, args, ticket, by: speaker(), timer });
  }

  _sendDragEdit(this: PelmatraApp, target: string): void {
    const edit = this._pendingKitParams.get(target);
    if (!edit) return;
    this._pendingKitParams.delete(target);
    clearTimeout(edit.timer);
    // A preview that came after its edit would overwrite an undo made right after the drag.
    const engine: StoreEngine | null = this.engine;
    if (edit.op === 'setKitFxParam') engine?.flushKitFxPreviews?.();
    inNameOf(edit.by, () => this._emitEdit(edit.op, edit.args, edit.ticket));
  }

  /** Whether there was an edit to send; so with every flush. */
  _flushPendingKitParam(this: PelmatraApp): boolean {
    const targets = [...this._pendingKitParams.keys()];
    for (const target of targets) this._sendDragEdit(target);
    return targets.length > 0;
  }

  /**
   * A controller knob of a MIDI track was dragged. Named by what it sends, not by its place in the list: a knob deleted
   * meanwhile cannot hand its value to its neighbour.
   */
  _emitPadCCControlsDebounced(this: PelmatraApp, track: TrackId, kind: string, ccNum: number, value: number): void {
    if (!this._trackHome(track)) return;
    this._pendingCcControls ??= new Map();
    const controls = this._pendingCcControls.get(track) ?? new Map();
    this._pendingCcControls.set(track, controls.set(`${kind}:${ccNum}`, { kind, ccNum, value, by: speaker() }));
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
      for (const { by, ...control } of controls.values()) {
        // The knob exists: one deleted meanwhile must not come back.
        inNameOf(by, () => this._emitEdit('upsertPadCcControl', { pad, ...control, create: false }));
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

  /** Before another project, or another moment of this one, takes its place: what is still in hand belongs to this one. */
  _sendAllInHand(this: PelmatraApp): void {
    endTyping();
    this._flushQueuedEdits();
  }
}

installMixin(AppQueuedEdits);
