import type { Edits, PatternId, TrackId } from '../../vocabulary';
import type { Gesture } from './app_edits';
import type { UndoFlash } from './app_undo';
import type { Slot } from './compose';
import type { Ticket } from './overlay';
import type { StepSignature } from './signature';
import type { PatternViewName, ShownKit, Snapshot } from './views';

export interface PendingKitEdit {
  readonly op: 'setKitParam' | 'setKitFxParam';
  readonly args: Edits[PendingKitEdit['op']];
  readonly ticket: Ticket | null;
  readonly by: object | null;
  /** Runs out when its knob pauses. */
  readonly timer: Timer;
}

export interface PendingCcValue {
  readonly kind: string;
  readonly ccNum: number;
  readonly value: number;
  readonly by: object | null;
}

export type Timer = ReturnType<typeof setTimeout>;

export interface StoreFields {
  _snapCache: Map<string, Snapshot>;
  _snapGen: number;
  _snapPulls: number;
  _snapViews: Set<string>;
  _viewsSinceReconcile: Set<string>;
  _overlay: Ticket[];
  _overlayShown: Map<string, { readonly base: unknown; readonly raw: unknown; readonly shown: unknown }>;
  _refusedViews: Set<string>;

  _kitsArr: readonly ShownKit[] | null;
  _songPatternsArr: readonly Slot[] | null;
  _composedSlots: Map<string, Slot>;
  _trackPage: Map<string, number>;

  _stepSigs: Map<string, StepSignature>;
  _paintedStepView: string | null;
  _paintedStepSig: StepSignature | null;
  _paintedGridMeta: string | null;

  _viewPattern: PatternId | null;
  _slotViewPattern: PatternId | null;
  _slotViewNames: readonly [PatternViewName<'steps'> | null, PatternViewName<'automation'> | null] | null;
  _selTrack: TrackId | null;
  _selTrackAt: number;
  /** The last one selected before a kit without tracks was shown. */
  _selTrackLeft: TrackId | null;
  _selectedStepVal: number;
  /** How many refreshes had begun by then: a later one knows the cell. */
  _stepChosenAt: number;
  /** The selected step that an undo or redo has taken away, until another one is selected, or none. */
  _stepLost: { readonly pattern: PatternId | null; readonly track: TrackId | null; readonly step: number } | null;

  _storeListenerRegistered: boolean;
  _reconcilePending: boolean;
  _lastReconciledGen: number | null;
  /** Counts of the refreshes: how many have begun, and the newest that has landed. */
  _refreshesBegun: number;
  _refreshLanded: number;
  /** What waits for a refresh that began after it was asked for. */
  _reconcileOnce: { readonly run: () => void; readonly asked: number }[];

  /** How many refreshes had begun when the newest edit without a ticket left: a later one knows what became of it. */
  _unshownEditAt: number;
  _pendingCheckpoint: boolean;
  /** What each control is doing, or has done last. */
  _gestures: WeakMap<object, Gesture>;
  _gesturesBegun: number;
  /** Gathers what is sent while the page is left. */
  _lastWords: string[] | null;
  _undoFlash: UndoFlash | null;
  /** By what they set. */
  _pendingKitParams: Map<string, PendingKitEdit>;
  _pendingCcControls: Map<TrackId, Map<string, PendingCcValue>> | null;
  _ccControlsFlushTimer: Timer | null;
  _queuedDrafts: Set<() => boolean>;
}

export function storeFields(): StoreFields {
  return {
    _snapCache: new Map(),
    _snapGen: -1,
    _snapPulls: 0,
    _snapViews: new Set(),
    _viewsSinceReconcile: new Set(),
    _overlay: [],
    _overlayShown: new Map(),
    _refusedViews: new Set(),
    _kitsArr: null,
    _songPatternsArr: null,
    _composedSlots: new Map(),
    _trackPage: new Map(),
    _stepSigs: new Map(),
    _paintedStepView: null,
    _paintedStepSig: null,
    _paintedGridMeta: null,
    _viewPattern: null,
    _slotViewPattern: null,
    _slotViewNames: null,
    _selTrack: null,
    _selTrackAt: -1,
    _selTrackLeft: null,
    _selectedStepVal: -1,
    _stepChosenAt: 0,
    _stepLost: null,
    _storeListenerRegistered: false,
    _reconcilePending: false,
    _lastReconciledGen: null,
    _refreshesBegun: 0,
    _refreshLanded: 0,
    _reconcileOnce: [],
    _unshownEditAt: -1,
    _pendingCheckpoint: false,
    _gestures: new WeakMap(),
    _gesturesBegun: 0,
    _lastWords: null,
    _undoFlash: null,
    _pendingKitParams: new Map(),
    _pendingCcControls: null,
    _ccControlsFlushTimer: null,
    _queuedDrafts: new Set(),
  };
}
