// Patterns, kits and steps as drawing code indexes them, kept until the store moves, and the record of what the grid
// has painted from them.

import type { Pad, PatternId, Step, TrackId, TrackTiming } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { composeSlot, type DenseStep, normStep, pendingSlot, type Slot } from './compose';
import { snapshotGuard, snapshotGuardOn } from './guard';
import type { OverlayPath, OverlaySegment } from './overlay';
import { GRID_BLIND_META, GRID_BLIND_SLOT, staleTracks, stepSignature, without } from './signature';
import type { ShownKit, StepsView } from './views';

const guarded = <T>(path: string, value: T): T => (snapshotGuardOn() ? snapshotGuard(path, value) : value);

export class AppComposed {
  _normStep(stored: Step | null | undefined): DenseStep {
    return normStep(stored);
  }

  /** The pattern at place `pos` of the list; a pending one before the project has landed and past the list's end. */
  _snapSlot(this: PelmatraApp, pos: number): Slot {
    const head = this._snap('meta')?.slots[pos];
    if (!head) return guarded(`_snapSlot(${pos})`, pendingSlot());
    const known = this._composedSlots.get(head.id);
    if (known) return known;

    const steps = this._snap(this._patternView('steps', head.id));
    const kits = this._snapKits();
    const kit = kits.find(({ id }) => id === head.kitId) ?? kits[0] ?? null;
    const lanes = this._snap(this._patternView('automation', head.id));
    const slot = guarded(`_snapSlot(${pos})`, composeSlot(head, kit, steps, lanes));
    // The shown pattern's cells may land after its head: kept now, its empty grid would stay.
    const complete = kit?.pads && (steps || head.id !== this._slotViewPattern);
    if (complete) this._composedSlots.set(head.id, slot);
    return slot;
  }

  get _snapCurSlot(): Slot {
    const view = this as unknown as PelmatraApp;
    return view._snapSlot(view.currentSongPattern);
  }

  _dropComposedSlots(this: PelmatraApp): void {
    this._composedSlots = new Map();
    this._songPatternsArr = null;
  }

  /** The kits in order. One whose own view has not landed is its entry in the index, without `pads`. */
  _snapKits(this: PelmatraApp): readonly ShownKit[] {
    if (this._kitsArr) return this._kitsArr;
    const index = this._snap('kits');
    if (!index) return [];
    const kits = guarded(
      '_snapKits()',
      index.map((entry): ShownKit => this._snap(`kits:${entry.id}`) ?? entry),
    );
    if (index.every(({ id }) => this._snapCache.has(`kits:${id}`))) this._kitsArr = kits;
    return kits;
  }

  /** The shown pattern's kit. Asks the pattern's head alone: cells are composed for those who draw them. */
  _snapCurrentKit(this: PelmatraApp): ShownKit | null {
    const kits = this._snapKits();
    if (kits.length === 0) return null;
    const kitId = this._snap('meta')?.slots[this.currentSongPattern]?.kitId;
    return kits.find(({ id }) => id === kitId) ?? kits[0];
  }

  _noteStepSignature(this: PelmatraApp, view: string, data: StepsView | null): void {
    this._stepSigs.set(view, stepSignature(data));
  }

  /** Every paint of the grid ends here, whole or in part: the record tells what is on the screen. */
  _noteStepsPainted(this: PelmatraApp, view: string | null): void {
    this._paintedStepView = view;
    this._paintedStepSig = (view !== null && this._stepSigs.get(view)) || null;
    this._paintedGridMeta = this._gridMetaSig();
  }

  _forgetStepsPainted(this: PelmatraApp): void {
    this._paintedStepView = null;
    this._paintedStepSig = null;
    this._paintedGridMeta = null;
  }

  /** The row shows something else than was last drawn from the store. */
  _forgetRowPainted(this: PelmatraApp, track: TrackId): void {
    const painted = this._paintedStepSig;
    if (painted?.tracks.has(track)) {
      this._paintedStepSig = { ...painted, tracks: new Map(painted.tracks).set(track, '') };
    }
  }

  /** Places of the grid's rows that are out of date; null when only a full paint is safe. */
  _staleStepRows(this: PelmatraApp, view: string | null): Set<number> | null {
    const now = view === null ? undefined : this._stepSigs.get(view);
    if (!now || !this._paintedStepSig || this._paintedStepView !== view) return null;
    // What all rows share has moved: patching some of them would pass for a paint of the others.
    if (this._paintedGridMeta !== this._gridMetaSig()) return null;
    const places = staleTracks(now, this._paintedStepSig)?.map((track) => this._viewedPos(track));
    return places?.every((place) => place !== null) ? new Set(places) : null;
  }

  /** What the grid draws beside the cells, as a text; null before the project has landed. */
  _gridMetaSig(this: PelmatraApp): string | null {
    const meta = this._snap('meta');
    if (!meta) return null;
    const shown = meta.slots.find(({ id }) => id === this._viewPattern);
    // Notes are named as they sound, and whether a track follows the pattern's pitch is the kit's business.
    const bent = shown && (shown.transpose || shown.scale !== 'chromatic');
    const followers = bent ? this._snapPads().map((_, i) => this._padFollowsLens(i)) : [];
    return JSON.stringify([without(meta, GRID_BLIND_META), shown ? without(shown, GRID_BLIND_SLOT) : null, followers]);
  }

  /** Which page of its cells a track shows. */
  _pageOf(this: PelmatraApp, pattern: PatternId | null, track: TrackId | null): number {
    return (pattern && track && this._trackPage.get(`${pattern}:${track}`)) || 0;
  }

  _setPageOf(this: PelmatraApp, pattern: PatternId | null, track: TrackId | null, page: number): void {
    if (pattern && track) this._trackPage.set(`${pattern}:${track}`, page);
  }

  /** Where a `steps:` view holds one step, for its preview. */
  _trackStepPath(track: TrackId, step: number, ...more: OverlaySegment[]): OverlayPath {
    return ['tracks', track, 'pattern', 'steps', step, ...more];
  }

  /** A track's timing in any pattern, shown or not; null when the pattern's kit does not hold it. */
  _laneTiming(this: PelmatraApp, pattern: PatternId | null, track: TrackId): TrackTiming | null {
    const head = this._snapMeta().slots.find(({ id }) => id === pattern);
    return head?.tracks[track] ?? null;
  }

  _homePad(this: PelmatraApp, track: TrackId | null): Pad | null {
    const home = this._trackHome(track);
    return home?.kit.pads?.[home.pos] ?? null;
  }

  /** What a dialog calls a track, in whichever kit it sits. */
  _trackName(this: PelmatraApp, track: TrackId | null): string | null {
    const home = this._trackHome(track);
    return home && (home.kit.pads?.[home.pos].name || this._unnamedTrackLabel(home.pos));
  }
}

installMixin(AppComposed);
