// The settings of a roll as controls. Each gives and takes the engine's own values; what it is shown wrongly, out of old
// preferences, it ignores or holds to its range.

import { clampTo, type RandomKind, type RandomSettings } from '../../vocabulary';
import { addDialogRow, createEl, createSelect, eventManager, midiNoteName, RangeInput, textEl } from '../ui';

/**
 * `get` promises the type, while `set` takes anything, so an implementation has to check or
 * convert what it is given.
 */
export interface Control<T = unknown> {
  get(): T;
  /** Shows a value and tells nobody. */
  set(value: unknown): void;
}
export type Controls = Readonly<Record<string, Control>>;

/** What a roll is made from: the kind that the form shows, and its settings. */
export interface RandomizeForm {
  read(): { readonly kind: RandomKind; readonly settings: RandomSettings };
  show(kind: RandomKind, settings: RandomSettings): void;
}

/**
 * The keys of `fields` become the names of the settings, and randomizeShow looks values up by the
 * same keys. Renaming one changes both directions.
 */
export function randomizeRead(fields: Controls): RandomSettings {
  return Object.fromEntries(Object.entries(fields).map(([name, control]) => [name, control.get()]));
}

/**
 * Walks the controls, not the settings, so a setting without a control is passed over. Without the
 * `Object.hasOwn` test a missing name would reach `set` as undefined, which a slider takes as 0
 * held to its range.
 */
export function randomizeShow(fields: Controls, settings: RandomSettings): void {
  for (const [name, control] of Object.entries(fields)) if (Object.hasOwn(settings, name)) control.set(settings[name]);
}

export function randomizeSelect<T>(
  host: Element,
  label: string,
  options: readonly (readonly [value: T, text: string])[],
  changed?: (value: T) => void,
): Control<T> {
  const select = createSelect(
    'knob-dialog-input knob-dialog-select',
    options.map(([, text], at) => [at, text] as const),
    0,
    addDialogRow(host, label),
  );
  // The select works with positions, and the value is looked up in `options`. Booleans and numbers
  // so come back with their own type, not as DOM strings. The list must not be empty, or this
  // lookup throws.
  const get = () => options[select.selectedIndex][0];
  if (changed) eventManager.on(select, 'change', () => changed(get()));
  return {
    get,
    set(value) {
      // Strict equality: a stored '3' does not match the option 3 and leaves the choice as it was.
      // Setting `selectedIndex` by script fires no change event, so `changed` is not called.
      const at = options.findIndex(([known]) => known === value);
      if (at >= 0) select.selectedIndex = at;
    },
  };
}

export interface SliderOptions {
  readonly min: number;
  readonly max: number;
  /** The wire counts from 0 to 1. */
  readonly percent?: boolean;
  readonly face?: (value: number) => string;
}

const PERCENT: SliderOptions = { min: 0, max: 100, percent: true };

export function randomizeSlider(host: Element, label: string, options: SliderOptions): Control<number> {
  const { min, max, percent, face = (value: number) => (percent ? `${value}%` : String(value)) } = options;
  const slider = new RangeInput(host.appendChild(createEl('div', { class: 'rnd-slider' })), label, {
    min,
    max,
    step: 1,
    displayFn: (value) => face(Math.round(value)),
  });
  // The slider moves in whole steps. For a percentage, 0.7 is shown as 70 and read back as 70 /
  // 100; other sliders pass their number through undivided.
  const unit = percent ? 100 : 1;
  // `|| 0` turns the NaN of an unusable value into 0 before the clamp, so text given to a slider
  // from 1 to 16 ends at 1. Rounding also absorbs float error: 0.29 * 100 falls just short of 29
  // and becomes 29.
  const whole = (value: number) => clampTo(Math.round(value) || 0, min, max);
  return {
    get: () => whole(slider.value) / unit,
    set: (value) => slider.setValue(whole(Number(value) * unit)),
  };
}

/** The whole row is the box's label, so a tap beside the word counts too. */
function sectionBox(host: Element, name: string, label: string): Control<boolean> {
  const row = createEl('label', { class: 'rnd-section' }, host);
  const box = createEl('input', { type: 'checkbox', id: `rnd-sound-${name}` }, row);
  textEl('span', '', label, row);
  return {
    get: () => box.checked,
    set: (value) => {
      if (typeof value === 'boolean') box.checked = value;
    },
  };
}

const hint = (host: Element, text: string) => textEl('div', 'knob-dialog-range', text, host);

/**
 * Position and note number agree, 0 to 127, and both note selects share this one list.
 */
const NOTES = Array.from({ length: 128 }, (_, note) => [note, `${midiNoteName(note)} (${note})`] as const);

export function stepsForm(host: Element): RandomizeForm {
  // The two follow each other only under the player's hand: what is shown stands as it is.
  const low = randomizeSelect(host, 'Lowest note', NOTES, (note) => note > high.get() && high.set(note));
  // With the highest note at 48, choosing 60 as the lowest lifts the highest to 60. The handler
  // above may name `high` before this line has run because it is called only on a change event. As
  // `set` fires none, the two selects do not answer each other.
  const high = randomizeSelect(host, 'Highest note', NOTES, (note) => note < low.get() && low.set(note));
  const density = randomizeSlider(host, 'Density', PERCENT);
  const syncopation = randomizeSlider(host, 'Syncopation', PERCENT);
  const maxLen = randomizeSlider(host, 'Max step length', { min: 1, max: 16 });
  const movement = randomizeSlider(host, 'Movement', PERCENT);
  hint(host, '0% moves by step, 100% leaps');
  const fields: Controls = {
    low,
    high,
    density,
    syncopation,
    maxLen,
    movement,
    velocity: randomizeSlider(host, 'Velocity', PERCENT),
    velSpread: randomizeSlider(host, 'Velocity spread', PERCENT),
    fill: randomizeSelect(host, 'Scope', [
      [false, 'Replace the track'],
      [true, 'Fill empty cells'],
    ]),
    chords: randomizeSlider(host, 'Chords', { ...PERCENT, face: (value) => (value > 0 ? `${value}%` : 'Off') }),
    maxNotes: randomizeSelect(
      host,
      'Max chord notes',
      [2, 3, 4].map((count) => [count, String(count)] as const),
    ),
  };
  return {
    read: () => ({ kind: 'steps', settings: randomizeRead(fields) }),
    show: (_, settings) => randomizeShow(fields, settings),
  };
}

const SECTIONS = {
  oscillators: 'Oscillators',
  filter: 'Filter',
  envelopes: 'Envelopes',
  lfos: 'LFOs',
  effects: 'Effects',
} as const;

/** `characters`: the machine's names, and the one that is chosen first. */
export function soundForm(host: Element, characters: readonly string[], character: unknown): RandomizeForm {
  type Mode = 'vary' | 'new';
  // Reads `groups`, which is defined further down, so it must not be called before that; the
  // select calls it only on a change.
  const only = (shown: Mode) => {
    for (const mode of ['vary', 'new'] as const) groups[mode].classList.toggle('hidden', mode !== shown);
  };
  const mode = randomizeSelect<Mode>(
    host,
    'Mode',
    [
      ['vary', 'Vary this sound'],
      ['new', 'New sound'],
    ],
    only,
  );
  const group = () => createEl('div', { class: 'rnd-group' }, host);
  const groups = { vary: group(), new: group() };

  const amount = randomizeSlider(groups.vary, 'Amount', PERCENT);
  hint(groups.vary, 'How far the knobs move from where they are');
  // The controls that belong to one mode alone, keyed by setting name. The `Record` type makes the
  // compiler ask for an entry when a mode is added.
  const own: Readonly<Record<Mode, Controls>> = {
    vary: { amount },
    new: {
      character: randomizeSelect(
        groups.new,
        'Character',
        characters.map((name) => [name, name] as const),
      ),
      wavetables: randomizeSelect(groups.new, 'Wavetables', [
        ['none', 'None'],
        ['presets', 'From the presets'],
        ['any', 'Any'],
      ]),
    },
  };
  // A character that is not in the list is ignored, and the first one stays chosen.
  own.new.character.set(character);
  // One set for both modes: an unticked box locks its part of the sound, whatever is rolled.
  const boxes = createEl('div', { class: 'rnd-sections' }, host);
  const sections = Object.fromEntries(
    Object.entries(SECTIONS).map(([name, label]) => [name, sectionBox(boxes, name, label)]),
  );
  // No change event has fired yet, so without this call both groups would be visible on opening.
  only(mode.get());
  return {
    // Only the chosen mode's controls are read: 'vary' yields `amount` and the sections, and
    // leaves out `character` and `wavetables`.
    read: () => ({ kind: mode.get(), settings: randomizeRead({ ...own[mode.get()], ...sections }) }),
    show(kind, settings) {
      // An unknown kind leaves the mode as it was, so the next steps go by `mode.get()` and not by
      // `kind`. `only` is called by hand because `set` tells nobody.
      mode.set(kind);
      only(mode.get());
      randomizeShow({ ...own[mode.get()], ...sections }, settings);
    },
  };
}
