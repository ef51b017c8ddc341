// Where the soak goes besides the grid and the keys: every screen, list, dialog and file action.

import type { PelmatraApp } from '../../app/shell/app';

/**
 * The declaration emits no code. The functions below run only where a global `app` exists, which
 * is why they belong in the page.
 */
declare const app: PelmatraApp;

/**
 * Each open function reaches only `app`, its argument and built-ins, nothing else of this module.
 * Its source text alone is therefore enough to run it in another context.
 */
export interface Visit {
  /** Runs in the page; `at` picks from a list, from 0 to 1. */
  readonly open: (at: number) => void;
  /** Buttons and rows that are pressed first, in this order; `*` is any file. */
  readonly press?: readonly string[];
  /** Where the finger then tries what it finds, and how often. A dialog comes first, and is all there is without a part. */
  readonly part?: string;
  /**
   * Left out by rows whose presses are the whole visit, such as cloning or deleting a pattern.
   */
  readonly tries?: number;
  /** Each thing tried is taken back at once: no Undo would. */
  readonly onlyLook?: boolean;
}

const PANEL = '#sidebar';
/**
 * A selector list matches whichever of its parts is there, so the finger finds the automation
 * editor full size, in a sheet or in the sidebar.
 */
const EDITOR = '.auto-main-wrap, .sample-sheet, #sidebar';

const openPattern = () => app._openSidebarView('pattern');
/**
 * One number picks both the track and its tab. With 8 tracks, 0.4 gives index 3 and the track tab
 * (2.8 is below 3), while 0.5 gives index 4 and the voice tab.
 */
const openTrack = (at: number) => {
  // An `at` of exactly 1 gives the track count, one past the last index. Without an id the visit
  // opens nothing.
  const track = app._trackIdAt(Math.floor(at * app._trackCount));
  if (!track) return;
  // The tab is noted before the pad is selected and the sidebar opens, so both steps already find
  // it in the map.
  app._padSidebarTabByTrack.set(track, at * 7 < 3 ? 'track' : 'voice');
  app._selectPad(track);
  app._openSidebar();
};
/**
 * Ignores `at` and takes the first track with its voice tab, since the rows that use it go on to
 * press Add LFO, Add Env or Graph.
 */
const openVoice = () => {
  const track = app._trackIdAt(0);
  if (!track) return;
  app._padSidebarTabByTrack.set(track, 'voice');
  app._selectPad(track);
  app._openSidebar();
};
/**
 * Takes the first step of the picked track, then opens the panel, which needs a step to show.
 */
const openStep = (at: number) => {
  const track = app._trackIdAt(Math.floor(at * app._trackCount));
  if (!track) return;
  app._takeStep(track, 0);
  app._openSidebarPanel();
};

/**
 * Weights count against each other, not as percentages: those of SCREENS add up to 24, of which
 * the track panel has 6.
 */
type Row = readonly [weight: number, name: string, visit: Visit];

/**
 * Rows without a part open dialogs. The `void` drops their promise, so `open` returns at once and
 * does not wait for an answer.
 */
const SCREENS: readonly Row[] = [
  [3, 'song', { open: () => app._setActiveView('song'), part: '#song-view', tries: 5 }],
  [2, 'settings', { open: () => app._setActiveView('settings'), part: '#midi-setup', tries: 4, onlyLook: true }],
  [1, 'help', { open: () => app._setActiveView('help'), part: '#help-view', tries: 3 }],
  [1, 'about', { open: () => void app._openAboutDialog(), tries: 1 }],
  [1, 'quick start', { open: () => void app._openQuickStartDialog(), tries: 4 }],
  [1, 'report', { open: () => void app._openReportDialog(null), tries: 2 }],
  [2, 'project panel', { open: () => app._openSidebarView('project'), part: PANEL, tries: 4 }],
  [3, 'pattern panel', { open: openPattern, part: PANEL, tries: 5 }],
  [6, 'track panel', { open: openTrack, part: PANEL, tries: 6 }],
  [4, 'step panel', { open: openStep, part: PANEL, tries: 6 }],
];

/**
 * Presses follow the path through nested dialogs: deleting a pattern takes the menu entry first,
 * then the button that confirms it.
 */
const LISTS: readonly Row[] = [
  [2, 'pattern menu', { open: () => app._openPatternActions(app._viewPattern), tries: 3 }],
  [2, 'kit menu', { open: () => app._openKitActions(app._viewPattern), tries: 3 }],
  [1, 'manage patterns', { open: () => app._openPatternList(), tries: 3 }],
  [1, 'manage tracks', { open: () => app._openTrackList(), tries: 3 }],
  [1, 'manage kits', { open: () => app._openKitList(), tries: 3 }],
  [2, 'add a track', { open: () => void app._addTrack(), tries: 1, press: ['Add'] }],
  [1, 'clone a pattern', { open: () => app._openPatternActions(app._viewPattern), press: ['Clone'] }],
  [
    1,
    'delete a pattern',
    { open: () => app._openPatternActions(app._viewPattern), press: ['Delete pattern', 'Delete'] },
  ],
  [1, 'accent', { open: () => void app._openAccentDialog(), tries: 3 }],
];

/**
 * The `!` marks only quiet the type checker: these rows count on a first track and a viewed
 * pattern. Automation presses Track first because openTrack may have left the voice tab open.
 */
const MAKING: readonly Row[] = [
  [2, 'randomize a sound', { open: () => void app._randomizeSoundDialog(app._trackIdAt(0)!), tries: 4 }],
  [
    2,
    'randomize steps',
    { open: () => void app._randomizeStepsDialog(app._viewPattern!, app._trackIdAt(0)!), tries: 4 },
  ],
  [2, 'LFO', { open: openVoice, press: ['Add LFO'], part: '.lfo-entry', tries: 5 }],
  [2, 'envelope', { open: openVoice, press: ['Add Env'], part: '.lfo-entry, .env-main-wrap', tries: 5 }],
  [2, 'automation', { open: openTrack, press: ['Track', '+ Add automation'], part: EDITOR, tries: 4 }],
  [2, 'voice graph', { open: openVoice, press: ['Graph'], part: '.graph-main-wrap, .sb-graph-host', tries: 4 }],
  [
    3,
    'sample',
    {
      open: () => {
        const track = app._trackIdAt(0)!;
        app._padSidebarTabByTrack.set(track, 'voice');
        app._selectPad(track);
        app._openSidebar();
        // The undo point comes before the edit, so that it holds the oscillator type from before
        // the change to a sample.
        app._pushUndo();
        app._emitTrackEdit('setKitParam', track, { name: 'osc1Type', value: 'sample' });
        void app._pickOscSample(track, 1, false);
      },
      press: ['*', '*', 'Preview', 'Pick'],
      part: '.osc-sample, .sample-sheet, .sample-main-wrap',
      tries: 6,
    },
  ],
];

/**
 * The voice rows end both ways: one goes through three files and loads the last, the other goes
 * through two and cancels.
 */
const FILES: readonly Row[] = [
  [1, 'save the project', { open: () => void app._fileExport(), press: ['Save', 'Replace'] }],
  // To load one starts the page anew.
  [1, 'look for a project', { open: () => void app._fileImport(), press: ['*'] }],
  [1, 'save a kit', { open: () => void app._kitExport(app._currentKit()!), press: ['Save', 'Replace'] }],
  [1, 'load a kit', { open: () => void app._kitImport(app._viewPattern), press: ['*', 'Load'], tries: 1 }],
  [1, 'save a pattern', { open: () => void app._patternExport(app._viewPattern), press: ['Save', 'Replace'] }],
  [1, 'load a pattern', { open: () => void app._patternImport(app._viewPattern), press: ['*', 'Load'], tries: 1 }],
  [1, 'save a voice', { open: () => void app._padExport(app._trackIdAt(0)!), press: ['Save', 'Replace'] }],
  [2, 'try voices', { open: () => void app._padImport(app._trackIdAt(0)!), press: ['*', '*', '*', 'Load'] }],
  [1, 'try voices and keep none', { open: () => void app._padImport(app._trackIdAt(0)!), press: ['*', '*', 'Cancel'] }],
  // Whoever looks on leaves at a moment of its own: the export is cancelled.
  [1, 'export audio', { open: () => void app._showExportDialog(), press: ['Export', 'Save', 'Replace', 'Cancel'] }],
  [1, 'export MIDI', { open: () => void app._showMidiExportDialog(), press: ['Export', 'Save', 'Replace', 'Cancel'] }],
];

/**
 * The four groups share one scale with a sum of 63, so a heavier row in one group lowers the share
 * of the rows in the others.
 */
export const VISITS: readonly Row[] = [...SCREENS, ...LISTS, ...MAKING, ...FILES];
