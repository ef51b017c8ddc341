/**
 * The one view object. Each concern is a class without state whose members are copied onto it when its module loads;
 * this file knows them as types only, and `app/main.ts` loads it first, then them, in order.
 */

import type { TrackId } from '../../vocabulary';
import type { AppActionMenus } from '../arrangement/app_action_menus';
import type { AppArrangement } from '../arrangement/app_arrangement';
import type { AppClipboards } from '../arrangement/app_clipboards';
import type { AppKitSwitch } from '../arrangement/app_kit_switch';
import type { AppKits } from '../arrangement/app_kits';
import type { AppManageLists } from '../arrangement/app_manage_lists';
import type { AppPatternNav } from '../arrangement/app_pattern_nav';
import type { AppPatterns } from '../arrangement/app_patterns';
import type { AppRandomize } from '../arrangement/app_randomize';
import type { AppTrackFromVoice } from '../arrangement/app_track_from_voice';
import type { AppTrackTools } from '../arrangement/app_track_tools';
import type { AppTracks } from '../arrangement/app_tracks';
import type { NativeAudioEngine } from '../engine/audio_native';
import { platform } from '../engine/platform';
import type { AppExport } from '../files/app_export';
import type { AppFiles } from '../files/app_files';
import type { AppOpenWith } from '../files/app_open_with';
import type { AppProjects } from '../files/app_projects';
import type { AppRender } from '../files/app_render';
import type { AppVoiceFiles } from '../files/app_voice_files';
import type { AppGrid } from '../grid/app_grid';
import type { AppGridGestures } from '../grid/app_grid_gestures';
import type { AppGridMarks } from '../grid/app_grid_marks';
import type { AppGridTracks } from '../grid/app_grid_tracks';
import type { AppHeldTouch } from '../grid/app_held_touch';
import type { AppKeyboard } from '../grid/app_keyboard';
import type { AppLatches } from '../grid/app_latches';
import type { AppMainArea } from '../grid/app_main_area';
import type { AppNoteRoads } from '../grid/app_note_roads';
import type { AppStepEdits } from '../grid/app_step_edits';
import type { RibbonKeyboard } from '../grid/ribbon_keyboard';
import type { AppQuickStart } from '../guide/app_quick_start';
import type { AppAudio } from '../lifecycle/app_audio';
import type { AppBootDialogs } from '../lifecycle/app_boot_dialogs';
import type { AppHealth } from '../lifecycle/app_health';
import type { AppPersistence } from '../lifecycle/app_persistence';
import type { AppRecovery } from '../lifecycle/app_recovery';
import type { AppReportDialog } from '../lifecycle/app_report_dialog';
import type { AppReports } from '../lifecycle/app_reports';
import type { AppCcKnobs } from '../midi/app_cc_knobs';
import type { AppCcMappings } from '../midi/app_cc_mappings';
import type { AppCtrlDialogs } from '../midi/app_ctrl_dialogs';
import type { AppMidi } from '../midi/app_midi';
import type { AppMidiEvents } from '../midi/app_midi_events';
import type { AppMidiRig } from '../midi/app_midi_rig';
import type { AppReflection } from '../midi/app_reflection';
import type { AppTrackMidi } from '../midi/app_track_midi';
import type { AppAutomation } from '../modulation/app_automation';
import type { AppEnvCurve } from '../modulation/app_env_curve';
import type { AppEnvEditor } from '../modulation/app_env_editor';
import type { AppLaneEditor } from '../modulation/app_lane_editor';
import type { AppLfoEditor } from '../modulation/app_lfo_editor';
import type { AppMainSurface } from '../modulation/app_main_surface';
import type { AppModContexts } from '../modulation/app_mod_contexts';
import type { AppModLinks } from '../modulation/app_mod_links';
import type { AppModList } from '../modulation/app_mod_list';
import type { AppModTargets } from '../modulation/app_mod_targets';
import type { AppModulation } from '../modulation/app_modulation';
import type { AppModulators } from '../modulation/app_modulators';
import type { AppVoiceGraph } from '../modulation/app_voice_graph';
import type { AppSampleEditor } from '../samples/app_sample_editor';
import type { AppSampleGestures } from '../samples/app_sample_gestures';
import type { AppSampleMarks } from '../samples/app_sample_marks';
import type { AppSampleSurfaces } from '../samples/app_sample_surfaces';
import type { AppSamples } from '../samples/app_samples';
import type { AppBle } from '../settings/app_ble';
import type { AppMidiSetup } from '../settings/app_midi_setup';
import type { AppSettingsRows } from '../settings/app_settings_rows';
import type { AppDrawer } from '../sidebar/app_drawer';
import type { AppKitFx } from '../sidebar/app_kit_fx';
import type { AppPatternView } from '../sidebar/app_pattern_view';
import type { AppProjectView } from '../sidebar/app_project_view';
import type { AppSidebar } from '../sidebar/app_sidebar';
import type { AppSidebarRows } from '../sidebar/app_sidebar_rows';
import type { AppComposed } from '../store/app_composed';
import type { AppEdits } from '../store/app_edits';
import type { AppHeldIds } from '../store/app_held_ids';
import type { AppMidiModel } from '../store/app_midi_model';
import type { AppModel } from '../store/app_model';
import type { AppOverlay } from '../store/app_overlay';
import type { AppQueuedEdits } from '../store/app_queued_edits';
import type { AppReconcile } from '../store/app_reconcile';
import type { AppStore } from '../store/app_store';
import type { AppUndo } from '../store/app_undo';
import { patternKitLabel } from '../store/compose';
import { type StoreFields, storeFields } from '../store/fields';
import type { AppFollow } from '../transport/app_follow';
import type { AppPlayhead } from '../transport/app_playhead';
import type { AppRecording } from '../transport/app_recording';
import type { AppSong } from '../transport/app_song';
import type { AppSongMode } from '../transport/app_song_mode';
import type { AppTransport } from '../transport/app_transport';
import type { AppArpeggiator } from '../voice/app_arpeggiator';
import type { AppOverrideSection } from '../voice/app_override_section';
import type { AppStepOverride } from '../voice/app_step_override';
import type { AppStepView } from '../voice/app_step_view';
import type { AppTrackMeter } from '../voice/app_track_meter';
import type { AppTrackTab } from '../voice/app_track_tab';
import type { AppVoiceContext } from '../voice/app_voice_context';
import type { AppVoiceForm } from '../voice/app_voice_form';
import type { AppVoiceViews } from '../voice/app_voice_views';
import type { AppDialogs } from './app_dialogs';
import type { AppPage } from './app_page';
import type { AppShell } from './app_shell';
import type { AppViews } from './app_views';
import { type viewFields as Fields, viewFields } from './fields';
import { FILE_EXT, FILE_FOLDER_KINDS, FILE_MIME, FILE_NOUN, FILE_PRESETS, voiceNameFromFile } from './file_kinds';
import { HeldKeyMap } from './held_keys';
import { incidentSentence, incidentWhen, pinWhen, reportContainsLine } from './wording';

/**
 * It has to be `var`: only that makes `globalThis.app` known to the type checker, which `let` or
 * `const` would not.
 */
declare global {
  /** The one view object, from the moment the document has loaded. */
  var app: PelmatraApp | undefined;
}

/**
 * Holds little more than the constructor and some statics. The methods it calls on itself come
 * from the concern classes, which `installMixin` copies onto this prototype, and their types come
 * from the interface of the same name below. All concerns must therefore be installed before the
 * first `new PelmatraApp()`, since the constructor calls into many of them at once. The document's
 * body must exist by then too. Make one per page: the constructor adds listeners to the window and
 * the document that `_wirePageLife` never takes away.
 */
export class PelmatraApp {
  static readonly FILE_EXT = FILE_EXT;
  static readonly FILE_MIME = FILE_MIME;
  static readonly FILE_NOUN = FILE_NOUN;
  static readonly FILE_PRESETS = FILE_PRESETS;
  static readonly FILE_FOLDER_KINDS = FILE_FOLDER_KINDS;
  /** A span, not a number of samples: a count over it stays true at any rate of statistics. */
  static readonly XRUN_WINDOW_MS = 10_000;

  /**
   * The imported functions themselves, not wrappers, bound to these names when the class is
   * evaluated.
   */
  static readonly patternKitLabel = patternKitLabel;
  static readonly _voiceNameFromFile = voiceNameFromFile;
  static readonly _incidentWhen = incidentWhen;
  static readonly _incidentSentence = incidentSentence;
  static readonly _reportContainsLine = reportContainsLine;
  static readonly _pinWhen = pinWhen;
  /**
   * Everything held in memory goes with the page. The `beforeunload` and `pagehide` listeners of
   * `_wirePageLife` send queued edits and pending saves on the way out.
   */
  static _reload(): void {
    location.reload();
  }

  /**
   * `declare` gives the type alone and makes no field, so there is nothing to read here until the
   * constructor has assigned it.
   */
  declare readonly engine: NativeAudioEngine;
  /** Fingers on the ribbon. */
  declare readonly _kbHeld: HeldKeyMap;
  /** One for the page's life; every redraw only mounts it again. */
  declare readonly _ribbon: RibbonKeyboard;

  /** The start of the app. What it starts answers only after it has returned, so every answer finds the whole view. */
  constructor() {
    const Engine = globalThis.AudioEngine;
    // Checked before anything is wired, so that a page without the engine stops with a plain
    // message and leaves no listener behind.
    if (!Engine) throw new Error('Pelmatra requires its native audio engine: browser audio support was removed.');
    this.engine = new Engine();
    // Every field stands before the first step that may read it.
    Object.assign(this, viewFields(), storeFields());
    // The arrow functions keep `this` on the view and look the method up at each call. The cast to
    // `TrackId` checks nothing at run time; it only tells the compiler what the engine's value is
    // taken for.
    this.engine.onPadParam = (track, name, value) => this._syncParamToKit(track as TrackId, name, value);
    // A track counts as present when `_trackHome` finds a place for it; only null means no.
    this.engine.hasTrack = (track) => this._trackHome(track as TrackId) !== null;
    this.engine.onSamplePreview = (state) => this._onSamplePreview(state);
    this._installErrorCapture();

    this._registerStoreChangeListener();
    this._registerRemoteTransportListener();

    const upright = matchMedia('(orientation: portrait)');
    // Set by hand and not through `_setPortraitMode`, which would also close editors and redraw
    // the steps, the keyboard and the sidebar, none of which stand yet. It has to come before the
    // first render, because `_trackerLayout` and `_pageSize` read `portraitMode` to choose the
    // layout.
    this.portraitMode = upright.matches;
    document.body.classList.toggle('portrait-mode', this.portraitMode);

    // The ribbon keeps its fingers in the map, and the first pull refreshes the ribbon.
    this._kbHeld = new HeldKeyMap(() => this._syncKbHeldClass());
    this._ribbon = this._makeRibbon();
    this._initSnapshotCache();
    this._initSnapshotViews();

    // Comes before the render below, so that the first picture is drawn from what was loaded, and
    // before the look at `_loadedProject` in the next line.
    this._loadState();
    const kits = this._loadedProject?.kits;
    // No loaded project, a `kits` that is no list and an empty list all come to the same: nothing
    // is seeded. One kit is enough to ask for it.
    if (Array.isArray(kits) && kits.length > 0) this._bootSeedWhenReady(0);
    // The first full build of the main area. It needs the fields, the orientation and the ribbon
    // made above, for it draws the keyboard as well as the grid. Where the page has no `main-area`
    // element, it returns without drawing or complaining.
    this.render();
    this._maybeShowBootDialogs();
    this._bindTransport();
    this._initMidi();
    this._bootAudioWhenReady();
    this._wireBackButton();
    // `platform()` may give nothing, and then neither of these two settings is applied here.
    // Otherwise `_applyOrientation` reads `orientationMode` when the callback runs, not now, so it
    // finds the loaded preference and any change made since.
    platform()?.onReady(() => this._applyOrientation());
    platform()?.onReady(() => this._applyBackgroundMode());

    // Later turns take the full way, which closes open curves and the voice graph and redraws what
    // depends on the page size, so it waits until there is a view to redraw. No turn is lost
    // between the first reading and this line: the constructor runs in one go, and events are
    // delivered only after it.
    upright.addEventListener('change', ({ matches }) => this._setPortraitMode(matches));
    // Within it the order counts as well: the listeners that reconcile held touches are added
    // before the scroller's.
    this._wirePageLife();
    // `_onPageHidden` gives the lock up, and `_onPageShown` asks for it again, so this call serves
    // only the time until the page is first hidden.
    this._requestWakeLock();
    // The running watches start last, when the fields, the loaded state and the first render are
    // all in place for them.
    this._startCpuMonitor();
    this._startMasterVuLoop();
    this._startXrunTelemetry();
    this._startDryStartWatch();
  }
}

/**
 * Merges with the class above and exists for the compiler alone. Listing a concern here installs
 * nothing: without its `installMixin` call the code still compiles, and the first call of a
 * missing method fails at run time. A new concern therefore needs its type import, its place in
 * this list, the call at the end of its own module, and the loading of that module before the view
 * is made. Fields need no such care: their types follow what `viewFields` returns, so one added
 * there is known here at once.
 */
export interface PelmatraApp
  extends ReturnType<typeof Fields>,
    StoreFields,
    AppStore,
    AppComposed,
    AppEdits,
    AppHeldIds,
    AppMidiModel,
    AppModel,
    AppOverlay,
    AppQueuedEdits,
    AppReconcile,
    AppUndo,
    AppShell,
    AppViews,
    AppDialogs,
    AppPage,
    AppAudio,
    AppHealth,
    AppPersistence,
    AppReports,
    AppReportDialog,
    AppRecovery,
    AppBootDialogs,
    AppQuickStart,
    AppFiles,
    AppProjects,
    AppVoiceFiles,
    AppOpenWith,
    AppExport,
    AppRender,
    AppGrid,
    AppGridGestures,
    AppGridMarks,
    AppGridTracks,
    AppMainArea,
    AppStepEdits,
    AppKeyboard,
    AppHeldTouch,
    AppLatches,
    AppNoteRoads,
    AppTransport,
    AppPlayhead,
    AppFollow,
    AppRecording,
    AppSong,
    AppSongMode,
    AppSidebar,
    AppSidebarRows,
    AppDrawer,
    AppProjectView,
    AppPatternView,
    AppKitFx,
    AppVoiceContext,
    AppVoiceForm,
    AppVoiceViews,
    AppTrackTab,
    AppStepView,
    AppStepOverride,
    AppOverrideSection,
    AppArpeggiator,
    AppTrackMeter,
    AppArrangement,
    AppPatternNav,
    AppRandomize,
    AppKitSwitch,
    AppPatterns,
    AppTracks,
    AppTrackFromVoice,
    AppKits,
    AppClipboards,
    AppTrackTools,
    AppActionMenus,
    AppManageLists,
    AppMainSurface,
    AppModulators,
    AppModLinks,
    AppModTargets,
    AppModContexts,
    AppModList,
    AppLfoEditor,
    AppEnvEditor,
    AppEnvCurve,
    AppModulation,
    AppAutomation,
    AppLaneEditor,
    AppVoiceGraph,
    AppSamples,
    AppSampleSurfaces,
    AppSampleMarks,
    AppSampleGestures,
    AppSampleEditor,
    AppMidi,
    AppCtrlDialogs,
    AppCcKnobs,
    AppCcMappings,
    AppReflection,
    AppTrackMidi,
    AppMidiRig,
    AppMidiEvents,
    AppSettingsRows,
    AppMidiSetup,
    AppBle {}

/** The view from inside an accessor, which cannot declare its `this`. */
export const asView = (concern: object): PelmatraApp => concern as PelmatraApp;

/** Copies a concern's members onto the view object, getters as getters. A name taken twice is a programming fault. */
export function installMixin(concern: { readonly prototype: object; readonly name: string }): void {
  // Reads descriptors because class methods are not enumerable, so `Object.assign` would pass over
  // them. It also keeps getters alive: `_trackerLayout` of `AppShell` must be worked out on the
  // view at each reading, not once while copying. Only named members of the prototype travel;
  // statics, instance fields and members keyed by a symbol stay behind. Each concern's module
  // calls this as it loads, so `PelmatraApp` must already be defined, which is why this file
  // imports the concerns as types only.
  for (const [name, member] of Object.entries(Object.getOwnPropertyDescriptors(concern.prototype))) {
    // Every class prototype has its own `constructor`, and so has the view's; without this line
    // the check below would refuse every concern.
    if (name === 'constructor') continue;
    // Without this check the concern that loads later would silently replace the other's method.
    // The compiler does not help where both have the same type, as two methods without arguments
    // easily do. Only members of the prototype are compared, not the fields that the constructor
    // assigns to the object itself, so a new field needs a name that no concern uses.
    if (Object.hasOwn(PelmatraApp.prototype, name)) throw new Error(`${concern.name}: "${name}" is taken`);
    // The descriptor goes over unchanged, so a method stays writable and hidden from enumeration,
    // as in its own class. Inside it `this` is then the whole view, which is how concerns call one
    // another and why their methods declare `this: PelmatraApp`.
    Object.defineProperty(PelmatraApp.prototype, name, member);
  }
}
