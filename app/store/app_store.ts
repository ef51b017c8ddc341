// The view's picture of the project: the store's views as they were last pulled, which of them the screen needs, and
// the one refresh through which everything new arrives.

import type { PatternId, SongRow } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { GRAPH_DEBOUNCE_MS } from '../ui/tables/view_constants';
import { raiseSnapshotGuard, snapshotGuard, snapshotGuardOn } from './guard';
import { placeOf } from './ids';
import {
  CHROME_VIEWS,
  isKitView,
  type MetaView,
  type MidiView,
  type PatternViewKind,
  type PatternViewName,
  PROJECT_VIEWS,
  patternOfView,
  type Snapshot,
  type StoreEngine,
  type ViewData,
} from './views';

export class AppStore {
  _initSnapshotCache(this: PelmatraApp): void {
    this._snapCache = new Map();
    this._snapGen = -1;
    this._snapPulls = 0;
    this._snapViews = new Set();
    this._viewsSinceReconcile = new Set();
    this._overlay = [];
    this._overlayShown = new Map();
  }

  /** Once, right after the cache is made. No pattern is shown yet: its views follow with the first refresh. */
  _initSnapshotViews(this: PelmatraApp): void {
    for (const view of PROJECT_VIEWS) this._registerSnapshotView(view);
    this._registerCurrentSlotViews();
    this._refreshFromStore();
  }

  /** Pulls what moved. Readers see the new data inside `done`, never before. */
  _refreshFromStore(this: PelmatraApp, done?: (changed: boolean) => void): void {
    const refresh = ++this._refreshesBegun;
    const landed = (changed: boolean) => {
      this._refreshLanded = Math.max(this._refreshLanded, refresh);
      if (changed) this._revalidateHeldIds();
      done?.(changed);
    };
    this._pollSnapshots((changed) => {
      if (changed) this._followNewSnapshots();
      // These read views that never count as a change.
      this._updateUndoRedoButtons();
      this._keepMidiRig();
      this._refreshLowMemoryUi();
      this._refreshDryStartUi();

      const newKits = this._reconcileKitViews();
      const newPattern = this._reconcileSlotViews();
      if (newKits) this._kitsArr = null;
      if (newPattern) this._dropComposedSlots();
      if (!newKits && !newPattern) {
        landed(changed);
        return;
      }
      this._pollSnapshots((more) => {
        // A kit's tracks may only now be known.
        if (more) this._ensurePadState();
        landed(changed || more);
      });
    });
  }

  _refreshed(this: PelmatraApp): Promise<boolean> {
    return new Promise((resolve) => this._refreshFromStore(resolve));
  }

  _followNewSnapshots(this: PelmatraApp): void {
    this._ensurePadState();
    this._kitsArr = null;
    this._dropComposedSlots();
    this._dropGraphPictures();
    this._scheduleGraphRender(GRAPH_DEBOUNCE_MS);
    this._refreshKeyboardSelection();
  }

  /** One poll. `done` runs once, after every pull has answered; true when the project moved. */
  _pollSnapshots(this: PelmatraApp, done: (changed: boolean) => void): void {
    const engine: StoreEngine | null = this.engine;
    if (!engine?.generation || !engine.snapshot) {
      done(false);
      return;
    }
    engine.generation((gen) => {
      const since = this._snapGen;
      this._snapGen = gen;
      const views = [...this._snapViews];
      const missing = views.filter((view) => !this._snapCache.has(view));
      const cached = views.filter((view) => this._snapCache.has(view));
      const earlierPulls = this._snapPulls;
      let changed = false;
      // The poll itself counts as one: an engine that answers at once must not end it before all pulls are sent.
      let waiting = 1;
      const answered = () => {
        waiting -= 1;
        if (waiting === 0) done(changed);
      };
      const pull = (send: (answer: (json: string | null) => void) => void, land: (answer: unknown) => void) => {
        waiting += 1;
        this._snapPulls += 1;
        send((json) => {
          this._snapPulls -= 1;
          land(json === null ? null : JSON.parse(json));
          answered();
        });
      };
      const land = (view: string, snapshot: Snapshot | null) => {
        // Dropped while its answer was under way: kept, it would pass for fresh when the view is needed again.
        if (!snapshot || !this._snapViews.has(view)) return;
        this._setSnap(view, snapshot.gen, snapshot.data);
        if (CHROME_VIEWS.has(view)) return;
        changed = true;
        this._noteViewChanged(view);
      };
      const pullOne = (view: string) =>
        pull(
          (answer) => engine.snapshot?.(view, answer),
          (snapshot) => land(view, snapshot as Snapshot | null),
        );

      if (gen !== since && cached.length > 0) {
        if (engine.changedViews) {
          pull(
            (answer) => engine.changedViews?.(since, cached, answer),
            (batch) => {
              const moved = (batch as { views?: Record<string, Snapshot> } | null)?.views ?? {};
              for (const [view, snapshot] of Object.entries(moved)) land(view, snapshot);
            },
          );
        } else cached.forEach(pullOne);
      }
      missing.forEach(pullOne);
      // Another poll is still bringing this generation. Answers keep the order of their calls, so one more call ends
      // after it, and whoever waits for this poll finds the new data landed.
      if (waiting === 1 && earlierPulls > 0) {
        waiting += 1;
        engine.generation?.(answered);
      }
      answered();
    });
  }

  /** The one way a pulled view enters the cache. */
  _setSnap(this: PelmatraApp, view: string, gen: number, data: unknown): void {
    this._snapCache.set(view, { gen, data: snapshotGuardOn() ? snapshotGuard(view, data) : data });
    this._overlayClose(view, gen);
    if (view === 'meta') this._revalidateViewPattern();
    if (view === 'meta' || isKitView(view)) {
      this._kitsArr = null;
      this._dropComposedSlots();
      this._revalidateHeldTracks();
    }
    // Cells and lanes land apart, and a reader in between may have composed the pattern from one of them.
    if (patternOfView(view) !== null) this._overlayInvalidate(view);
    if (view.startsWith('steps:')) this._noteStepSignature(view, this._snapRaw(view as `steps:${string}`));
  }

  /** Gathered across pulls: whoever pulled a view, the next reconcile draws it. */
  _noteViewChanged(this: PelmatraApp, view: string): void {
    this._viewsSinceReconcile.add(view);
    // The reconcile of this generation is over. Without another one the view would stay undrawn.
    if (this._snapGen === this._lastReconciledGen) this._onStoreChanged();
  }

  _registerSnapshotView(this: PelmatraApp, view: string | null): void {
    if (view) this._snapViews.add(view);
  }

  _unregisterSnapshotView(this: PelmatraApp, view: string | null): void {
    if (!view) return;
    this._snapViews.delete(view);
    this._stepSigs.delete(view);
    if (this._paintedStepView === view) this._forgetStepsPainted();
    this._snapCache.delete(view);
    this._overlay = this._overlay.filter((ticket) => ticket.view !== view);
    this._overlayShown.delete(view);
  }

  /** Points the per-pattern views at the shown pattern; the next refresh pulls them. */
  _registerCurrentSlotViews(this: PelmatraApp): void {
    const shown = this._viewPattern;
    const names = [this._patternView('steps', shown), this._patternView('automation', shown)] as const;
    if (this._slotViewNames && this._slotViewNames[0] !== names[0]) {
      for (const view of this._slotViewNames) this._unregisterSnapshotView(view);
    }
    this._slotViewPattern = shown;
    this._slotViewNames = names;
    for (const view of names) this._registerSnapshotView(view);
  }

  /** Points the pattern's views at the shown one. Whether one has yet to land, as with the kits. */
  _reconcileSlotViews(this: PelmatraApp): boolean {
    if (!this._slotViewNames) return false;
    if (this._slotViewNames[0] !== this._patternView('steps', this._viewPattern)) this._registerCurrentSlotViews();
    return this._slotViewNames.some((view) => view !== null && !this._snapCache.has(view));
  }

  /**
   * One view for each kit of the index, and none for a kit that is gone. Whether one has yet to land: another poll may
   * have registered it and still be waiting.
   */
  _reconcileKitViews(this: PelmatraApp): boolean {
    const index = this._snap('kits');
    if (!index) return false;
    const wanted = new Set(index.map(({ id }) => `kits:${id}`));
    for (const view of wanted) this._registerSnapshotView(view);
    for (const view of [...this._snapViews]) {
      if (view.startsWith('kits:') && !wanted.has(view)) this._unregisterSnapshotView(view);
    }
    return [...wanted].some((view) => !this._snapCache.has(view));
  }

  /** A view's data with the pending previews laid over it; null until it has landed. */
  _snap<V extends string>(this: PelmatraApp, view: V | null): ViewData<V> | null {
    const entry = view === null ? undefined : this._snapCache.get(view);
    if (view === null || !entry) return null;
    return (this._overlay.length === 0 ? entry.data : this._overlayShownOf(view, entry).shown) as ViewData<V> | null;
  }

  /** The same as plain data, for whoever serialises it whole. */
  _snapRaw<V extends string>(this: PelmatraApp, view: V | null): ViewData<V> | null {
    const entry = view === null ? undefined : this._snapCache.get(view);
    return view !== null && entry ? (this._overlayShownOf(view, entry).raw as ViewData<V> | null) : null;
  }

  _snapMeta(this: PelmatraApp): MetaView {
    return this._snap('meta') ?? this._defaultMetaSnap();
  }

  _defaultMetaSnap(): MetaView {
    return {
      version: 2,
      name: '',
      description: '',
      octave: 4,
      currentSongPattern: null,
      baseTuning: 440,
      slots: [],
    };
  }

  _snapMidi(this: PelmatraApp): MidiView {
    return this._snap('midi') ?? this._defaultMidiSnap();
  }

  _defaultMidiSnap(): MidiView {
    return {
      midiInputId: '',
      midiOutputId: '',
      midiLatencyComp: 0,
      midiClockInId: '',
      midiReceiveClock: false,
      midiReceiveStartStop: false,
      ccTakeover: 'jump',
      midiInRoute: 'tracks',
    };
  }

  _snapSong(this: PelmatraApp): readonly SongRow[] {
    return this._snap('song') ?? [];
  }

  _patternView<K extends PatternViewKind>(kind: K, id: PatternId | null | undefined): PatternViewName<K> | null {
    return id ? (`${kind}:${id}` as PatternViewName<K>) : null;
  }

  _slotView<K extends PatternViewKind>(this: PelmatraApp, kind: K, pos: number): PatternViewName<K> | null {
    return this._patternView(kind, this._patternIdAt(pos));
  }

  /** The document's current pattern becomes the shown one. Only inside a refresh: earlier it is the old document's. */
  _adoptSlotFromMeta(this: PelmatraApp, { withStep = false } = {}): boolean {
    const { slots, currentSongPattern } = this._snapMeta();
    if (slots.length === 0) return false;
    const held = [currentSongPattern, this._viewPattern].find((id) => id !== null && placeOf(id, slots) !== null);
    const choice = held ?? slots[0].id;
    if (choice === this._viewPattern && this._slotViewNames?.[0] === this._patternView('steps', choice)) return false;
    this._holdViewPattern(choice, { withStep });
    this._registerCurrentSlotViews();
    return true;
  }

  _armSnapshotGuard(this: PelmatraApp): void {
    raiseSnapshotGuard();
    for (const [view, { gen, data }] of this._snapCache) {
      this._snapCache.set(view, { gen, data: snapshotGuard(view, data) });
    }
    this._kitsArr = null;
    this._dropComposedSlots();
  }
}

installMixin(AppStore);
