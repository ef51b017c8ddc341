// What the player has chosen about the app itself, whichever project is open. Each row changes one preference, which is
// in force at once and kept with the next save.

import { clampTo } from '../../vocabulary';
import type { PelmatraApp } from '../shell/app';
import { SHORT_EDGE_MARGIN_MAX } from '../shell/app_shell';
import { DEFAULT_ORIENTATION, type OrientationMode } from '../shell/fields';

export function applicationSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'Application');
  const behaviours = [
    ['off', 'Turn audio off'],
    ['keep', 'Keep audio playing'],
  ] as const;
  view._settingsSelect(section, 'When backgrounded', behaviours, view.backgroundBehaviour, (value) => {
    view.backgroundBehaviour = value === 'keep' ? 'keep' : 'off';
    view._applyBackgroundMode();
    view._scheduleSave();
  });
  view._settingsCheck(section, 'Keep device awake', 'keep-device-awake', view.keepDeviceAwake, (on) => {
    view.keepDeviceAwake = on;
    if (on) view._requestWakeLock();
    else view._releaseWakeLock();
    view._scheduleSave();
  });
}

const ORIENTATIONS: readonly (readonly [value: OrientationMode, text: string])[] = [
  ['landscape', 'Landscape'],
  ['portrait', 'Portrait'],
  ['auto', 'Auto-rotate'],
];

export function uiSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'UI');
  const follow = 'Follow playing pattern (chain/song)';
  view._settingsCheck(section, follow, 'ui-follow-playing', view.followPlaying, (on) => {
    view.followPlaying = on;
    view._scheduleSave();
  });
  const silent = 'Silent note entry while playing';
  view._settingsCheck(section, silent, 'ui-silent-step-entry', view.silentStepEntry, (on) => {
    view.silentStepEntry = on;
    view._scheduleSave();
  });
  view._settingsSelect(section, 'Orientation', ORIENTATIONS, view.orientationMode, (picked) => {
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
      view.shortEdgeMargin = clampTo(Math.round(pixels), 0, SHORT_EDGE_MARGIN_MAX);
      view._applyShortEdgeMargin();
      view._scheduleSave();
    },
  });
  const tracker = 'Top-down sequencer in portrait (tracker layout)';
  view._settingsCheck(section, tracker, 'tracker-layout', view._trackerLayoutFlag, (on) =>
    view._setTrackerLayoutFlag(on),
  );
  view._settingsCheck(section, 'Show quick help on start', 'show-quick-start', !view.hideQuickStart, (on) => {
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
  const widen = (value: string) => {
    view.kbSize = value === 'large' ? 'large' : 'small';
    view._scheduleSave();
    view._rerenderKeyboard();
  };
  view._settingsSelect(section, 'Width', widths, view.kbSize, widen, { title: 'Keyboard width' });
  const hide = 'Hide disabled keys when scale is selected';
  view._settingsCheck(section, hide, 'kb-hide-off-scale', view.kbHideOffScale, (on) => {
    view.kbHideOffScale = on;
    view._scheduleSave();
    view._refreshKeyboardSelection();
  });
  view._settingsCheck(section, 'Use full width in landscape', 'kb-full-width', view.kbFullWidth, (on) => {
    view.kbFullWidth = on;
    view._scheduleSave();
    view._applyKbFullWidth();
  });
}

export function recordSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'Record');
  view._settingsCheck(section, 'Quantize', 'rec-quantize', view.recordQuantize, (on) => {
    view.recordQuantize = on;
    view._pushRecordConfig();
    view._scheduleSave();
  });
  const modes = [
    ['replace', 'Replace (latch)'],
    ['overdub', 'Overdub (merge)'],
  ] as const;
  const record = (value: string) => {
    view._autoRecordMode = value === 'overdub' ? 'overdub' : 'replace';
    view._pushRecordConfig();
    view._scheduleSave();
  };
  const naming = { id: 'rec-automation', title: 'Automation' };
  view._settingsSelect(section, 'Automation', modes, view._autoRecordMode, record, naming);
}

export function metronomeSection(view: PelmatraApp, screen: HTMLElement): void {
  const section = view._settingsSection(screen, 'Metronome');
  const changed = () => {
    view._pushMetronomeConfig();
    view._scheduleSave();
  };
  view._settingsCheck(section, 'Enable', 'met-enable', view.recordMetronome, (on) => {
    view.recordMetronome = on;
    changed();
  });
  view._settingsRange(section, 'Level', {
    min: 0,
    max: 1,
    step: 0.01,
    decimals: 2,
    value: view.metronomeLevel,
    onChange: (level) => {
      view.metronomeLevel = level;
      changed();
    },
  });
  view._settingsCheck(section, 'Leading clicks', 'met-leading', view.recordLeadingClicks, (on) => {
    view.recordLeadingClicks = on;
    changed();
  });
  view._settingsCheck(section, 'Accent on 1', 'met-accent', view.metronomeAccent, (on) => {
    view.metronomeAccent = on;
    changed();
  });
}
