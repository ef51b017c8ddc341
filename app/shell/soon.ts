// Stands in for concerns that are being built: a member that no concern has brought yet does nothing. It never covers a
// real one, and goes when none of these names is missing any more.

import { byId } from '../ui/html';
import { PelmatraApp } from './app';

const NAMES = [
  // grid and keyboard
  '_renderPads',
  '_renderSequencer',
  '_renderKeyboard',
  '_renderStepsArea',
  '_patchStepRows',
  '_makeRibbon',
  '_syncKbHeldClass',
  '_syncKbHoldToEngine',
  '_syncNoteVelocityToEngine',
  '_selectPad',
  '_releaseHeldKeysOnInterrupt',
  '_showGestureHint',
  '_reconcileHeldTouches',
  '_initHeldScroll',
  '_scheduleStepsAreaRender',
  '_rerenderKeyboard',
  '_refreshKeyboardSelection',
  '_resetStepCache',
  '_paintRibbon',
  '_unlatchNote',
  // transport
  '_registerRemoteTransportListener',
  '_adoptEngineTransport',
  '_stop',
  '_pullTransport',
  '_meetPlayingPattern',
  // sidebar
  '_scheduleSidebarRender',
  '_closeSidebar',
  '_renderSidebarPattern',
  '_renderSidebarProject',
  '_renderSidebarStep',
  '_drawerOpen',
  // arrangement, MIDI
  '_applyKitNames',
  '_setViewedSlot',
  '_refreshPatternSelect',
  '_onRemotePatternSelect',
  '_initMidi',
  '_routeLatencyComp',
  '_keepMidiRig',
];

const members = PelmatraApp.prototype as unknown as Record<string, unknown>;

function standIn(name: string, run: (this: PelmatraApp) => void): void {
  if (!Object.hasOwn(members, name)) members[name] = run;
}

for (const name of NAMES) standIn(name, () => {});

standIn('_bindTransport', function () {
  const menu = byId('app-menu')!;
  byId('app-menu-btn')!.addEventListener('click', (event) => {
    event.stopPropagation();
    if (menu.classList.contains('hidden')) this._renderAppMenu(menu);
    menu.classList.toggle('hidden');
  });
  document.addEventListener('click', (event) => {
    if (!menu.contains(event.target as Node)) menu.classList.add('hidden');
  });
  byId('song-btn')!.addEventListener('click', () => this._setActiveView(this.songViewActive ? 'sequencer' : 'song'));
  byId('settings-btn')!.addEventListener('click', () =>
    this._setActiveView(this.activeView === 'settings' ? 'sequencer' : 'settings'),
  );
});
