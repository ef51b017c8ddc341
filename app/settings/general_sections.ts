// What the player has chosen about the app itself, whichever project is open. Each row changes one preference, which is
// in force at once and kept with the next save.

import { clampTo } from '../../vocabulary';
import type { PelmatraApp } from '../shell/app';
import { SHORT_EDGE_MARGIN_MAX } from '../shell/app_shell';
import { DEFAULT_ORIENTATION, type OrientationMode, type PreferenceFields } from '../shell/fields';

/** Preferences that are on or off. */
type Switch = {
  /**
   * A boolean field maps to its own name and any other to never. Indexing with all the keys then
   * leaves a union of the boolean names, so a row that names a text or number field does not
   * compile.
   */
  [F in keyof PreferenceFields]: PreferenceFields[F] extends boolean ? F : never;
}[keyof PreferenceFields];

/**
 * `apply` is for a preference that has to take effect somewhere beyond its field; a row without it
 * just stores and saves.
 */
type SwitchRow = readonly [label: string, id: string, field: Switch, apply?: (on: boolean) => void];

/**
 * The field is written before `apply` runs. Callbacks such as the `push` of the Record and
 * Metronome sections drop the `on` they are given, so the view is where the new state has to be by
 * then. The save comes last and covers the field in either case.
 */
function switches(view: PelmatraApp, section: HTMLElement, rows: readonly SwitchRow[]): void {
  for (const [label, id, field, apply] of rows) {
    view._settingsCheck(section, label, id, view[field], (on) => {
      view[field] = on;
      apply?.(on);
      view._scheduleSave();
    });
  }
}

export function applicationSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'Application');
  const behaviours = [
    ['off', 'Turn audio off'],
    ['keep', 'Keep audio playing'],
  ] as const;
  view._settingsSelect(section, 'When backgrounded', behaviours, view.backgroundBehaviour, (value) => {
    // The select hands on a plain string. Comparing it narrows the type, and whatever is not
    // 'keep' falls back to 'off'.
    view.backgroundBehaviour = value === 'keep' ? 'keep' : 'off';
    view._applyBackgroundMode();
    view._scheduleSave();
  });
  // This one does use its argument, since on and off need different calls.
  const awake = (on: boolean) => (on ? view._requestWakeLock() : view._releaseWakeLock());
  switches(view, section, [['Keep device awake', 'keep-device-awake', 'keepDeviceAwake', awake]]);
}

/**
 * Serves twice: as the choices of the picker and, in its handler, as the list that a picked value
 * is checked against.
 */
const ORIENTATIONS: readonly (readonly [value: OrientationMode, text: string])[] = [
  ['landscape', 'Landscape'],
  ['portrait', 'Portrait'],
  ['auto', 'Auto-rotate'],
];

export function uiSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'UI');
  switches(view, section, [
    ['Follow playing pattern (chain/song)', 'ui-follow-playing', 'followPlaying'],
    ['Silent note entry while playing', 'ui-silent-step-entry', 'silentStepEntry'],
  ]);
  view._settingsSelect(section, 'Orientation', ORIENTATIONS, view.orientationMode, (picked) => {
    // Taking the value from the row that matches gives it the type OrientationMode without a cast.
    // A string that no row has becomes DEFAULT_ORIENTATION.
    view.orientationMode = ORIENTATIONS.find(([value]) => value === picked)?.[0] ?? DEFAULT_ORIENTATION;
    view._applyOrientation();
    view._scheduleSave();
  });
  view._settingsRange(section, 'Short-edge margin', {
    min: 0,
    max: SHORT_EDGE_MARGIN_MAX,
    whole: true,
    value: view.shortEdgeMargin,
    onChange: (pixels) => {
      // Rounded first and limited afterwards, so the stored margin is a whole number within the
      // range whatever the control hands on: 12.6 becomes 13, and -3 becomes 0.
      view.shortEdgeMargin = clampTo(Math.round(pixels), 0, SHORT_EDGE_MARGIN_MAX);
      view._applyShortEdgeMargin();
      view._scheduleSave();
    },
  });
  const tracker = 'Top-down sequencer in portrait (tracker layout)';
  // The setter gets the new state and nothing else happens here: no field is written and no save
  // is scheduled in this handler.
  view._settingsCheck(section, tracker, 'tracker-layout', view._trackerLayoutFlag, (on) =>
    view._setTrackerLayoutFlag(on),
  );
  // These two are written at once: the boxes that show them elsewhere may be opened next.
  view._settingsCheck(section, 'Show quick help on start', 'show-quick-start', !view.hideQuickStart, (on) => {
    // The box says the opposite of the stored field: ticked means hideQuickStart is false. The
    // negation is needed both here and where the box gets its first state.
    view.hideQuickStart = !on;
    view._savePrefs();
  });
  view._settingsCheck(section, 'Show a ± key in number dialogs', 'ui-sign-key', view.signKey, (on) => {
    view.signKey = on;
    view._savePrefs();
    view._applySignKey();
  });
  view._settingsNote(
    section,
    'For a keyboard without a minus key (e.g. some Samsungs): a value that can go below zero gets a ± key beside it.',
  );
}

export function keyboardSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'Keyboard');
  const widths = [
    ['small', '2 octaves in landscape, 1 in portrait'],
    ['large', '3 octaves in landscape, 2 in portrait'],
  ] as const;
  // kbSize is set before the keyboard is drawn again, so that the drawing can use the new width.
  // Anything but 'large' counts as 'small'.
  const widen = (value: string) => {
    view.kbSize = value === 'large' ? 'large' : 'small';
    view._scheduleSave();
    view._rerenderKeyboard();
  };
  view._settingsSelect(section, 'Width', widths, view.kbSize, widen, { title: 'Keyboard width' });
  // Wrapped in functions without parameters, so the `on` that switches() passes does not reach the
  // view's methods as an argument.
  const [redraw, widenPage] = [() => view._refreshKeyboardSelection(), () => view._applyKbFullWidth()];
  switches(view, section, [
    ['Hide disabled keys when scale is selected', 'kb-hide-off-scale', 'kbHideOffScale', redraw],
    ['Use full width in landscape', 'kb-full-width', 'kbFullWidth', widenPage],
  ]);
}

export function recordSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'Record');
  // Shared by the Quantize box and the Automation picker. Either one changes its field on the view
  // first and then pushes.
  const push = () => view._pushRecordConfig();
  switches(view, section, [['Quantize', 'rec-quantize', 'recordQuantize', push]]);
  const modes = [
    ['replace', 'Replace (latch)'],
    ['overdub', 'Overdub (merge)'],
  ] as const;
  const record = (value: string) => {
    // Must come before push(), which passes no value along; in the other order the mode from
    // before the change could go out.
    view._autoRecordMode = value === 'overdub' ? 'overdub' : 'replace';
    push();
    view._scheduleSave();
  };
  const naming = { id: 'rec-automation', title: 'Automation' };
  view._settingsSelect(section, 'Automation', modes, view._autoRecordMode, record, naming);
}

export function metronomeSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'Metronome');
  // Each control of this section calls it after its own field is set, so a change is heard without
  // waiting for the save.
  const push = () => view._pushMetronomeConfig();
  switches(view, section, [['Enable', 'met-enable', 'recordMetronome', push]]);
  view._settingsRange(section, 'Level', {
    min: 0,
    max: 1,
    step: 0.01,
    decimals: 2,
    value: view.metronomeLevel,
    // The level is stored as the control hands it on, between 0 and 1 in steps of 0.01; unlike the
    // margin in the UI section it is neither rounded nor limited again.
    onChange: (level) => {
      view.metronomeLevel = level;
      push();
      view._scheduleSave();
    },
  });
  // A second call, because rows appear in the order they are made: the Level slider stands between
  // Enable and these two.
  switches(view, section, [
    ['Leading clicks', 'met-leading', 'recordLeadingClicks', push],
    ['Accent on 1', 'met-accent', 'metronomeAccent', push],
  ]);
}
