// Every change of the project leaves the view here, as one edit. The view learns what became of it from the answer and
// from the pull that follows; meanwhile a ticket may show what the edit will have set.

import {
  type AtPart,
  type AtPattern,
  type AtTrack,
  type CcMapEntry,
  type CurvePoint,
  type EditAt,
  type EditMaker,
  type EditName,
  type EditRest,
  type Edits,
  type Lane,
  type LaneId,
  type LoosePoint,
  lanePointsAsStored,
  type PatternId,
  type TrackId,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { speaker } from '../ui';
import { overlayItem, type Ticket } from './overlay';
import type { StoreEngine } from './views';

export type LaneField = 'target' | 'stepCount' | 'lengthBeats' | 'snapToSteps';

/** The hooks that frame a drag, for a knob or a slider. */
export interface DragBracket {
  onBeforeChange(): void;
  onRelease(): void;
}

/** What a finger does to one control. All of it is one undo entry, whatever other fingers do meanwhile. */
export interface Gesture {
  readonly id: number;
  /** Whether it has its entry. */
  begun: boolean;
}

/** What `addLane` sends: the store mints the id, and refuses a member that a lane does not have. */
export interface NewLane extends Partial<Pick<Lane, 'target' | 'stepCount' | 'lengthBeats'>> {
  readonly snapToSteps: boolean;
  readonly points: readonly CurvePoint[];
}

export class AppEdits {
  _canEmit(this: PelmatraApp): boolean {
    const engine: StoreEngine | null = this.engine;
    return Boolean(engine?.applyEdit);
  }

  /** From here on the ticket belongs to the edit: its answer closes it. */
  _emitEdit<Op extends EditName>(
    this: PelmatraApp,
    op: Op,
    fields: Edits[Op],
    ticket?: Ticket | null,
    by?: EditMaker,
  ): void {
    if (this._canEmit()) this._maybeCheckpoint();
    this._emitEditNoCheckpoint(op, fields, ticket, by);
  }

  /** Joins whatever undo entry is open. */
  _emitEditNoCheckpoint<Op extends EditName>(
    this: PelmatraApp,
    op: Op,
    fields: Edits[Op],
    ticket?: Ticket | null,
    by?: EditMaker,
  ): void {
    if (!this._canEmit()) {
      this._overlayDrop(ticket, true);
      return;
    }
    // What a controller turns has moved its knob already, and what the view tidies up has no control.
    if (!ticket && !by) this._unshownEditAt = this._refreshesBegun;
    const engine: StoreEngine = this.engine;
    this._lastWords?.push(JSON.stringify({ op, ...fields, aside: true }));
    const gesture = this._gestureNow()?.id;
    engine.applyEdit?.(JSON.stringify({ op, ...fields, gesture, ...(by && { [by]: true }) }), (gen) => {
      if (gen > 0) this._scheduleSave();
      if (ticket) this._editAnswered(ticket, gen);
    });
  }

  _emitAside<Op extends EditName>(this: PelmatraApp, op: Op, fields: Edits[Op], ticket?: Ticket | null): void {
    this._emitEditNoCheckpoint(op, fields, ticket, 'aside');
  }

  /** False when the track is gone and nothing was sent; so with the others. */
  _emitTrackEdit<Op extends EditAt<AtTrack>>(
    this: PelmatraApp,
    op: Op,
    track: TrackId | null,
    fields: EditRest<Op, AtTrack>,
    ticket?: Ticket | null,
  ): boolean {
    if (!this._trackHome(track)) return this._emitMissed(op, 'track', track, ticket);
    this._emitEdit(op, { pad: track, ...fields } as Edits[Op], ticket);
    return true;
  }

  _emitPatternEdit<Op extends EditAt<AtPattern>>(
    this: PelmatraApp,
    op: Op,
    pattern: PatternId | null,
    fields: EditRest<Op, AtPattern>,
    ticket?: Ticket | null,
  ): boolean {
    if (this.resolveId('pat', pattern) === null) return this._emitMissed(op, 'pattern', pattern, ticket);
    this._emitEdit(op, { slot: pattern, ...fields } as Edits[Op], ticket);
    return true;
  }

  /** An edit of a track's part in a pattern, whose kit must hold the track. */
  _emitSlotTrackEdit<Op extends EditAt<AtPart>>(
    this: PelmatraApp,
    op: Op,
    pattern: PatternId | null,
    track: TrackId | null,
    fields: EditRest<Op, AtPart>,
    ticket?: Ticket | null,
  ): boolean {
    const place = this.resolveId('pat', pattern);
    if (place === null) return this._emitMissed(op, 'pattern', pattern, ticket);
    const home = this._trackHome(track);
    const { kitId } = this._snapMeta().slots[place];
    if (!home || (kitId && home.kit.id !== kitId)) return this._emitMissed(op, 'track', track, ticket);
    this._emitEdit(op, { slot: pattern, pad: track, ...fields } as Edits[Op], ticket);
    return true;
  }

  /** The item went while its handler was still on the screen. The store would refuse the edit anyway. */
  _emitMissed(
    this: PelmatraApp,
    op: string,
    kind: string,
    id: string | number | null | undefined,
    ticket?: Ticket | null,
  ): false {
    console.warn(`[ids] ${op}: no ${kind} ${id ?? null}`);
    this._overlayDrop(ticket, true);
    return false;
  }

  /** Asks for one undo entry for the present gesture. Its first edit takes it, so a gesture without edits has none. */
  _checkpoint(this: PelmatraApp): void {
    const control = speaker();
    if (control) this._gestures.set(control, { id: ++this._gesturesBegun, begun: false });
    else this._pendingCheckpoint = true;
  }

  /** Of the control that speaks. */
  _gestureNow(this: PelmatraApp): Gesture | undefined {
    const control = speaker();
    return control ? this._gestures.get(control) : undefined;
  }

  _pushUndo(this: PelmatraApp): void {
    this._checkpoint();
  }

  _maybeCheckpoint(this: PelmatraApp): void {
    const gesture = this._gestureNow();
    if (gesture ? gesture.begun : !this._pendingCheckpoint) return;
    if (gesture) gesture.begun = true;
    else this._pendingCheckpoint = false;
    const engine: StoreEngine | null = this.engine;
    engine?.checkpoint?.();
  }

  /** One drag, one undo entry. What it still holds back goes out when it ends. */
  _knobUndo(this: PelmatraApp): DragBracket {
    return { onBeforeChange: () => this._checkpoint(), onRelease: () => void this._flushPendingKitParam() };
  }

  _emitPadNoteChannel(this: PelmatraApp, track: TrackId, channel: number): void {
    this._emitTrackEdit('setPadNoteChannel', track, { channel });
  }

  _emitPadNoteRange(this: PelmatraApp, track: TrackId, start: number, end: number): void {
    this._emitTrackEdit('setPadNoteRange', track, { start, end });
  }

  /** One mapping of a track, null to remove it. */
  _emitPadCcMapEntry(this: PelmatraApp, track: TrackId, key: string, entry: CcMapEntry | null): void {
    if (entry === null) this._emitTrackEdit('removePadCcMapEntry', track, { key });
    else this._emitTrackEdit('setPadCcMapEntry', track, { key, entry });
  }

  _serializeLane(lane: Omit<Partial<Lane>, 'points'> & { readonly points?: readonly LoosePoint[] }): NewLane {
    return {
      target: lane.target,
      stepCount: lane.stepCount,
      lengthBeats: lane.lengthBeats,
      snapToSteps: lane.snapToSteps !== false,
      points: (lane.points ?? []).map(({ t, v, b }) => ({ t, v, b: (b as number) || 0 })),
    };
  }

  _lanePreview(
    this: PelmatraApp,
    pattern: PatternId | null,
    track: TrackId | null,
    laneId: LaneId,
    part: LaneField | 'points',
    value: unknown,
  ): Ticket | null {
    if (!track || !this._trackHome(track)) return null;
    return this._editPreview(this._patternView('automation', pattern), [[[track, overlayItem(laneId), part], value]]);
  }

  /** Shows the points as the store will keep them, so that nothing moves when its answer lands. */
  _lanePointsPreview(
    this: PelmatraApp,
    pattern: PatternId | null,
    track: TrackId | null,
    laneId: LaneId,
    points: readonly LoosePoint[],
  ): Ticket | null {
    return this._lanePreview(pattern, track, laneId, 'points', lanePointsAsStored(points));
  }

  /** One field alone: a take recorded into the lane meanwhile survives a change of its length. */
  _setLaneField(
    this: PelmatraApp,
    track: TrackId,
    laneId: LaneId,
    field: LaneField,
    value: string | number | boolean,
    pattern: PatternId | null = this._viewPattern,
  ): void {
    const ticket = this._lanePreview(pattern, track, laneId, field, value);
    this._emitSlotTrackEdit('setLaneField', pattern, track, { lane: laneId, field, value }, ticket);
  }

  /**
   * The whole curve. A sender that waited hands in the preview it has shown, null for none, and in `held` the ids it
   * read when the edit began: they are not looked up again, and the store refuses what is gone. It lays the curve over
   * what has become of the points that it was made of.
   */
  _setLanePoints(
    this: PelmatraApp,
    track: TrackId,
    laneId: LaneId,
    points: readonly LoosePoint[],
    pattern?: PatternId | null,
    ticket?: Ticket | null,
    held?: {
      readonly pattern: PatternId;
      readonly track: TrackId;
      readonly over?: readonly CurvePoint[];
    } | null,
  ): void {
    const stored = lanePointsAsStored(points);
    const shown = pattern ?? this._viewPattern;
    const preview = ticket === undefined ? this._lanePointsPreview(shown, track, laneId, stored) : ticket;
    const fields = { lane: laneId, points: stored };
    if (held)
      this._emitEdit('setLanePoints', { slot: held.pattern, pad: held.track, ...fields, over: held.over }, preview);
    else this._emitSlotTrackEdit('setLanePoints', shown, track, fields, preview);
  }
}

installMixin(AppEdits);
