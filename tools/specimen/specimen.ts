// Every control in every state, and the screens they make, in the real page frame without an engine. For looking at:
// run `npx vite` and open /tools/specimen/. `#play`, `#song` and so on open a scene, the menu leads to all of them.

import * as ui from '../../app/ui';
import {
  CurveEditor,
  createEl,
  createSelect,
  DOUBLE_TAP_MS,
  Knob,
  LONG_PRESS_MS,
  openDialog,
  paintVu,
  RangeInput,
  textEl,
} from '../../app/ui';
import { MSEG_BEND_MAX } from '../../vocabulary';
import { drawSettings, drawSidebar, drawSong } from './panels';
import { drawGrid, drawKeyboard, drawPatternBar } from './play';

/**
 * Waits at the top level, because everything below looks up elements of this page by id.
 */
const page = new DOMParser().parseFromString(await (await fetch('/index.html')).text(), 'text/html');
// The spread copies the live list before `append` moves its nodes. Scripts that DOMParser has read
// do not run, so the frame arrives without starting the app.
document.body.append(...page.body.childNodes);
const el = (id: string) => document.getElementById(id) as HTMLElement;

/**
 * Exactly one of the four views stays visible. The menu and dialogs lie outside this and can open
 * over any of them.
 */
function show(view: string): void {
  for (const id of ['midi-setup', 'help-view', 'song-view', 'layout']) el(id).classList.toggle('hidden', id !== view);
}

/**
 * The keys are used three times: as names in the address hash, as entries of the menu and, for
 * four of them, as dialog buttons. A new scene needs no other entry to appear in the menu.
 */
const scenes: Record<string, () => void> = {
  controls() {
    show('midi-setup');
    drawControls(el('midi-setup'));
  },
  play: () => show('layout'),
  // The sidebar is drawn once at load, so opening it takes only the class on the body.
  drawer() {
    show('layout');
    document.body.classList.add('sidebar-open');
  },
  song() {
    show('song-view');
    drawSong(el('song-view'));
  },
  settings() {
    show('midi-setup');
    drawSettings(el('midi-setup'));
  },
  menu: () => el('app-menu').classList.remove('hidden'),
  badges() {
    for (const badge of document.querySelectorAll('[class*="-badge"]')) badge.classList.remove('hidden');
  },
  value() {
    // The knob's element is never put on the page: only its dialog is wanted. It is mapped, so
    // that the controller settings have something to show.
    demoKnob(document.createElement('div'), true)._openDialog();
  },
  picker: () => document.querySelector<HTMLElement>('.kp-pat-sel')?.click(),
  confirm() {
    void openDialog({
      title: 'Delete pattern',
      message: '“Verse 2” plays in the song. Its steps go with it.',
      cancel: false,
      buttons: [
        { label: 'Cancel', value: false },
        { label: 'Delete', class: 'sb-btn-danger', value: true },
      ],
    });
  },
  point() {
    void CurveEditor.openPointDialog({
      title: 'Automation point',
      fields: [
        { label: 'Position', value: 4.25, min: 0, max: 16, unit: 'steps' },
        { label: 'Cutoff', value: 1234.5, min: -20, max: 20000, unit: 'Hz' },
      ],
    });
  },
};

function section(host: HTMLElement, title: string): HTMLElement {
  const box = createEl('div', { class: 'sb-section' }, host);
  textEl('h3', '', title, box);
  return box;
}

/**
 * Shared by the row of knobs and the value dialog. With `mapped` it gets a controller and a reset.
 * Without it both are left out, as for a knob that cannot be assigned.
 */
function demoKnob(host: Element, mapped = false): Knob {
  return new Knob(host, 'Cutoff', 20, 20000, 1200, () => {}, {
    log: true,
    decimals: 0,
    ccConfig: mapped
      ? {
          // Gives the same made-up assignment each time, and `setCtrl` keeps nothing, so changes
          // in the dialog are gone when it is read again.
          getCtrl: () => ({ kind: 'cc', address: 74, bend: 'full', inMin: 0, inMax: 100, inCurve: 'geo' }),
          setCtrl: () => {},
          startLearn: () => true,
          cancelLearn: () => {},
          learnEnabled: true,
        }
      : null,
    onReset: mapped ? () => {} : undefined,
  });
}

/**
 * Rebuilds everything at each opening, so values that were tried out return to their start.
 */
function drawControls(host: HTMLElement): void {
  host.replaceChildren();
  host.classList.add('specimen');
  host.style.padding = '1rem';

  const knobs = createEl('div', { class: 'knobs-row' }, section(host, 'Knobs'));
  demoKnob(knobs);
  new Knob(knobs, 'Level', 0, 4, 1, () => {}, { sq: true });
  new Knob(knobs, 'Pan', -1, 1, 0, () => {});
  new Knob(knobs, 'Feedback', 0, 1, 1, () => {});
  const delay = { values: [0, 0.25, 0.5, 0.75, 1], labels: ['Slap', 'Ping', 'Filt', 'Tape', 'Dbl'] };
  // Values and labels pair up by index, so 0.75 shows 'Tape'.
  new Knob(knobs, 'Mode', 0, 1, 0.75, () => {}, delay);
  new Knob(knobs, 'Locked', 0, 1, 0.3, () => {}).setLaneLocked(true);
  new Knob(knobs, 'Override', 0, 1, 0.6, () => {}).el.classList.add('voice-overridden');
  new Knob(knobs, 'Grabbed', 0, 1, 0.6, () => {}).el.classList.add('knob-grabbed');
  new Knob(knobs, 'Flash', 0, 1, 0.2, () => {}).el.classList.add('undo-flash');
  // The format replaces the top of the range with a sign: 60 reads '∞', while 12.34 would read
  // '12.3'.
  new Knob(knobs, 'Decay', 0.1, 60, 60, () => {}, { log: true, format: (v) => (v >= 60 ? '∞' : v.toFixed(1)) });

  const sliders = section(host, 'Sliders');
  // The value lies above the soft maximum of 240 but within the hard one of 999, to show a slider
  // beyond its usual range.
  const tempo = { min: 20, max: 999, softMin: 60, softMax: 240, value: 300 };
  new RangeInput(sliders, 'Tempo', tempo);
  new RangeInput(sliders, 'Swing', { min: 50, max: 75, value: 58, displayFn: (v) => `${v}%` });
  new RangeInput(sliders, 'Offset', { min: -12, max: 12, value: -3 });

  const lists = section(host, 'Lists');
  const rows: [string, string, boolean][] = [
    ['Pitch', 'Follows transpose and scale', false],
    ['Steal', 'Quietest', false],
    ['Mod', 'Ring osc 1', true],
  ];
  for (const [label, chosen, off] of rows) {
    const wrap = createEl('div', { class: 'sb-select-wrap' }, lists);
    textEl('label', '', label, wrap);
    const choices = [chosen, 'Another', 'A third with a much longer name', 'None'];
    createSelect(
      'sb-select',
      choices.map((text) => [text, text] as const),
      chosen,
      wrap,
    ).disabled = off;
  }

  const buttons = createEl('div', { class: 'sb-btn-row' }, section(host, 'Buttons'));
  // The key is the extra class and the value the label. 'disabled' is thus only a class here: the
  // button can still be pressed.
  for (const [name, text] of Object.entries({
    '': 'Plain',
    active: 'On',
    'sb-btn-danger': 'Delete',
    disabled: 'Off',
  })) {
    textEl('button', `sb-btn ${name}`, text, buttons);
  }
  const checks = section(host, 'Switches');
  for (const [text, on, off] of [
    ['Legato', true, false],
    ['Portamento', false, false],
    ['Inert', true, true],
  ] as const) {
    const row = createEl('label', { class: 'lfo-check-wrap' }, checks);
    const box = createEl('input', { type: 'checkbox' }, row);
    box.checked = on;
    box.disabled = off;
    row.append(text);
  }
  const field = createEl('input', { class: 'sb-title-input', placeholder: 'Track name' }, section(host, 'Text'));
  field.value = '';

  const meters = section(host, 'Levels');
  for (const peak of [0, 0.05, 0.4, 0.9]) paintVu(createEl('div', { class: 'sb-vu' }, meters), peak);

  // The curve's only state. The editor reads it through `getPoints`, and `set` swaps in a new
  // list. Times rise from 0 to 1, and the last two points share a level, which gives a flat end.
  let points = [
    { t: 0, v: 0.1, b: 0.6 },
    { t: 0.3, v: 0.9, b: -0.7 },
    { t: 0.7, v: 0.35, b: 0 },
    { t: 1, v: 0.35, b: 0 },
  ];
  const curve = createEl('div', { style: 'height: 12rem; margin: 1rem 0' }, section(host, 'Curve'));
  // Drafts and finished edits both land here, since there is no undo or sound to tell them apart
  // for.
  const set = (next: typeof points) => {
    points = next;
    editor.redraw();
  };
  // The callbacks use `editor` itself, which works because they run after the constructor has
  // returned.
  const editor: CurveEditor = new CurveEditor(curve, {
    getPoints: () => points,
    bendMax: MSEG_BEND_MAX,
    doubleTapMs: DOUBLE_TAP_MS,
    longPressMs: LONG_PRESS_MS,
    onDraft: (next) => set(next),
    onCommit: (next) => set(next),
    onRelease: () => editor.redraw(),
    // The dialog answers later. A null answer leaves the bend as it was, any other is written to
    // the same point through `apply`.
    editBend: (i, list, apply) => {
      void CurveEditor.openBendDialog(list[i].b, MSEG_BEND_MAX).then((b) => {
        if (b !== null) apply((next) => (next[i].b = b));
      });
    },
  });
  editor.redraw();

  const dialogs = createEl('div', { class: 'sb-btn-row' }, section(host, 'Dialogs'));
  for (const name of ['value', 'picker', 'confirm', 'point']) {
    textEl('button', 'sb-btn', name, dialogs).addEventListener('click', scenes[name]);
  }
}

// The three rows are appended from top to bottom. The middle one stays empty until `turn` fills
// it.
drawPatternBar(createEl('div', { class: 'row pads-row' }, el('main-area')));
const seqRow = createEl('div', { class: 'row seq-row' }, el('main-area'));
drawKeyboard(createEl('div', { class: 'row kb-row' }, el('main-area')));
drawSidebar(el('sidebar'));

const upright = matchMedia('(orientation: portrait)');
/**
 * Upright screens get the tracker layout. The class and the grid change together, at load and at
 * each turn of the device.
 */
const turn = () => {
  document.body.classList.toggle('portrait-mode', upright.matches);
  drawGrid(seqRow, upright.matches);
};
upright.addEventListener('change', turn);
turn();
document.body.classList.add('kb-full-width');
// From here on, the bare frame is dressed as if music were playing: undo ready, play lit, some
// load and level.
el('undo-btn').removeAttribute('disabled');
el('play-btn').classList.add('active');
el('cpu-display').textContent = '12%';
paintVu(el('master-vu'), 0.4);
el('sidebar-handle').addEventListener('click', () => document.body.classList.toggle('sidebar-open'));

const menu = el('app-menu');
for (const name of Object.keys(scenes)) {
  // Scenes without an icon here get an entry with text alone.
  const icons: Record<string, string> = { play: 'sequencer', song: 'song', settings: 'settings', controls: 'help' };
  const item = createEl('button', { class: 'app-menu-item', type: 'button' }, menu);
  if (icons[name]) createEl('img', { src: `img/${icons[name]}.svg`, class: 'bi', alt: '' }, item);
  textEl('span', 'bi-label', name, item);
  item.addEventListener('click', () => {
    // Hides the menu before the scene runs, so that the scene named 'menu' can open it again.
    menu.classList.add('hidden');
    scenes[name]();
  });
}
createEl('div', { class: 'app-menu-sep' }, menu);
textEl('button', 'app-menu-item app-menu-quit', '✕ Quit', menu);
el('app-menu-btn').addEventListener('click', () => menu.classList.toggle('hidden'));

// Scenes run in the order given: '#song+menu' draws the song and opens the menu over it. An empty
// hash means 'play', and unknown names do nothing.
for (const name of (location.hash.slice(1) || 'play').split('+')) scenes[name]?.();
// For the console, and for journeys that try single controls.
Object.assign(globalThis, { ui });
// Set last, so whoever waits for it finds the frame filled and the chosen scenes started.
document.body.dataset.ready = 'yes';
