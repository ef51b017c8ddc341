// What the view holds on to (the shown pattern, the selected track and step, held keys, open editors) is held by id.
// A place lives for one synchronous stretch of code; each landing checks that what is held still exists.

import type { IdKind, KitId, PatternId, RowId, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { checkIdKind, type IdList, isNoId, ownerListError, placeOf, StaleIdError } from './ids';

export class AppHeldIds {
  /** Where an item sits now, null when it is gone. Patterns and song rows need no list. */
  resolveId(this: PelmatraApp, kind: IdKind, id: string | null | undefined, list?: IdList | null): number | null {
    if (isNoId(id)) return null;
    checkIdKind(kind, id);
    const within = list === undefined ? this._idListOf(kind) : list;
    return within && placeOf(id, within);
  }

  /** The same for an id that the view has already tested. */
  resolveHeldId(this: PelmatraApp, kind: IdKind, id: string | null | undefined, list?: IdList | null): number {
    const place = this.resolveId(kind, id, list);
    if (place === null) throw new StaleIdError(kind, id);
    return place;
  }

  _heldPos(this: PelmatraApp, kind: IdKind, id: string | null | undefined, none: number, list?: IdList): number {
    if (id === null || id === undefined) return none;
    const within = list ?? this._idListOf(kind);
    return within.length === 0 ? none : this.resolveHeldId(kind, id, within);
  }

  _idListOf(this: PelmatraApp, kind: IdKind): IdList {
    if (kind === 'pat') return this._snapMeta().slots;
    if (kind === 'row') return this._snapSong();
    throw ownerListError(kind);
  }

  _patternIdAt(this: PelmatraApp, pos: number): PatternId | null {
    return this._snapMeta().slots[pos]?.id ?? null;
  }

  _rowIdAt(this: PelmatraApp, pos: number): RowId | null {
    return this._snapSong()[pos]?.id ?? null;
  }

  _patternPos(this: PelmatraApp, id: PatternId | null): number {
    return this.resolveId('pat', id) ?? -1;
  }

  _rowPos(this: PelmatraApp, id: RowId | null): number {
    return this.resolveId('row', id) ?? -1;
  }

  /** Null when the viewed kit does not hold the track, be it gone or another kit's. */
  _viewedPos(this: PelmatraApp, track: TrackId | null): number | null {
    return this.resolveId('pad', track, this._snapPads());
  }

  _trackIdAt(this: PelmatraApp, pos: number, kitId?: KitId | null): TrackId | null {
    const kit = kitId ? this.kits.find(({ id }) => id === kitId) : this._snapCurrentKit();
    return kit?.pads?.[pos]?.id ?? null;
  }

  /** For callers from outside, who count places. Never invents an id. */
  idAt(this: PelmatraApp, kind: 'kit' | 'track' | 'pattern' | 'row', i: number, kitId?: KitId | null): string {
    const readers = {
      kit: () => this.kits[i]?.id,
      track: () => this._trackIdAt(i, kitId),
      pattern: () => this._patternIdAt(i),
      row: () => this._rowIdAt(i),
    };
    if (!Object.hasOwn(readers, kind)) throw new Error(`idAt: no kind ${kind}`);
    const id = readers[kind]();
    if (!id) throw new RangeError(`idAt: no ${kind} at ${i}`);
    return id;
  }

  /** The shown pattern's place in the list. */
  get currentSongPattern(): number {
    const view = this as unknown as PelmatraApp;
    return view._heldPos('pat', view._viewPattern, 0);
  }

  /** The selected track's place in the viewed kit, -1 for none. */
  get selectedPad(): number {
    const view = this as unknown as PelmatraApp;
    return view._heldPos('pad', view._selTrack, -1, view._snapPads());
  }

  get selectedStep(): number {
    return (this as unknown as PelmatraApp)._selectedStepVal;
  }

  /** Hold is in force only while no step is selected, so the engine hears of every change. */
  set selectedStep(step: number) {
    const view = this as unknown as PelmatraApp;
    view._selectedStepVal = step;
    view._stepLost = null;
    view._stepChosenAt = view._refreshesBegun;
    view._syncKbHoldToEngine();
  }

  /** Shows a pattern, or lets go of it with null. The caller points the pattern's views at it. */
  _holdViewPattern(this: PelmatraApp, id: PatternId | null, { withStep = false } = {}): void {
    if (id !== this._viewPattern && !withStep) this._letGoOfStep();
    this._viewPattern = id;
    this._revalidateHeldIds();
  }

  /** The track or the pattern gives way to another one, where nobody chose a cell: the next key would write into it. */
  _letGoOfStep(this: PelmatraApp): void {
    if (this.selectedStep < 0) return;
    this.selectedStep = -1;
    if (this.sidebarMode !== 'step') return;
    this.sidebarMode = 'pad';
    this._scheduleUnaskedSidebarRender();
  }

  /** A deleted or replaced pattern gives way to the document's own choice, else to the first. */
  _revalidateViewPattern(this: PelmatraApp): void {
    const { slots, currentSongPattern } = this._snapMeta();
    const holds = (pattern: PatternId | null) => pattern !== null && placeOf(pattern, slots) !== null;
    if (slots.length === 0 || holds(this._viewPattern)) return;
    this._letGoOfStep();
    this._viewPattern = holds(currentSongPattern) ? currentSongPattern : slots[0].id;
  }

  /**
   * A selected track that left the viewed kit hands over to the one now in its place. After a kit without tracks the one
   * from before is selected again, or the keys would be silent.
   */
  _revalidateHeldTracks(this: PelmatraApp): void {
    const pads = this._snapCurrentKit()?.pads;
    const before = this._selTrack;
    // The first selection of all comes with the panel that the app opens on.
    if (!pads || (before === null && (pads.length === 0 || this._bootSidebarPending))) return;
    const held = before ?? this._selTrackLeft;
    const place = held && placeOf(held, pads);
    this._selTrackAt = place ?? Math.min(Math.max(this._selTrackAt, 0), pads.length - 1);
    this._selTrack = pads[this._selTrackAt]?.id ?? null;
    if (this._selTrack === before) return;
    if (this._selTrack === null) this._selTrackLeft = before;
    this._letGoOfStep();
    this._graphFollowTrack();
  }

  /**
   * Lets go of all that is held on something gone. Whatever changes the shown kit comes by here: a refresh that brought news,
   * or a move to another pattern.
   */
  _revalidateHeldIds(this: PelmatraApp): void {
    this._revalidateHeldTracks();
    // Of a kit whose tracks are still under way nothing can be said.
    if (!this.kits.length || this.kits.some(({ pads }) => !pads)) return;
    const exists = (track: TrackId | null | undefined) => this._trackHome(track) !== null;
    const viewed = (track: TrackId | null) => this._viewedPos(track) !== null;

    // The engine dropped a gone track's voices with it. A key held on another kit's track still lifts there.
    const lost = [...this._kbHeld].filter(([, key]) => !exists(key.track));
    for (const [finger] of lost) this._kbHeld.delete(finger);
    if (lost.length > 0) this._paintRibbon();
    for (const [note, { track }] of [...this._kbLatched]) if (!viewed(track)) this._unlatchNote(note);

    const learning = this._midiLearnPending?.track;
    if (learning && !viewed(learning)) this._cancelAnyMidiLearn();
    if (this._envEditState && !viewed(this._envEditState.track)) this._exitEnvEdit();
    if (this._sampleEditState && !viewed(this._sampleEditState.track)) this._exitSampleEdit();
    for (const key of [...this._samplePreviewAnswers.keys()]) {
      if (!exists(key.split(':')[0] as TrackId)) this._samplePreviewAnswers.delete(key);
    }
    const lane = this._automationEditState;
    if (lane && (!viewed(lane.track) || lane.pattern !== this._viewPattern)) this._exitAutomationEdit();
  }
}

installMixin(AppHeldIds);
