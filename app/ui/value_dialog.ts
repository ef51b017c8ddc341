// The dialog behind every knob: its value as a typed number or a list, and the MIDI control that drives it.

import { clampTo, ctrlCurveEffective } from '../../vocabulary';
import { type CtrlKindChoice, type CtrlRef, type CtrlRow, type Learned, makeCtrlRow } from './ctrl_row';
import { addDialogButtons, addDialogRow, focusField, openValueOverlay, pressOnEnter } from './dialog';
import { eventManager } from './event_manager';
import { createEl, textEl, wireDialogDismiss } from './html';
import { createNumberField, readNumber, setFieldBounds, signedNumberField } from './number_field';
import { deliver } from './redrawn';
import { createSelect, type SelectButton } from './select_button';
import { inNameOf } from './speaker';
import { CTRL_CURVE_LABELS, CTRL_CURVES } from './tables/midi_controls';

/** A unit a value is typed in. Both functions rise. */
export interface ValueUnit {
  readonly label: string;
  readonly toKnob: (typed: number) => number;
  readonly fromKnob: (value: number) => number;
  readonly decimals?: number;
}

/** A knob's controller mapping as its dialog shows and edits it. */
export interface CcMapping extends CtrlRef {
  /** Semitones a pitch bend spans, or the knob's whole range. */
  readonly bend: number | 'full';
  /** Per cent of the controller's travel. As typed when the dialog hands it back: the contract sanitises. */
  readonly inMin: number | string;
  readonly inMax: number | string;
  readonly inCurve: string;
}

/** What lets a knob's dialog show, learn and store the MIDI control that drives it. */
export interface CcConfig {
  getCtrl(): CcMapping | null | undefined;
  setCtrl(ctrl: CcMapping | null): void;
  /** Asked before a mapping is stored without the value, whose undo entry it would join. */
  readonly beforeAlone?: () => void;
  /** Answers whether a capture is armed. */
  startLearn(onResult: Learned): boolean;
  cancelLearn(): void;
  readonly learnEnabled?: boolean;
  readonly inNone?: boolean;
  readonly inChannelNone?: boolean;
  /** The value counts in semitones, so a bend range may too. */
  readonly pitchParam?: boolean;
  readonly kinds?: readonly CtrlKindChoice[];
  readonly learnOffNote?: string;
  /** False: a mapping is only an address. */
  readonly shaping?: boolean;
}

export interface ValueDialogRecord {
  /** The control that it was opened from. */
  readonly control?: Element;
  readonly title?: string;
  /** Read whenever it is needed: a controller may move the knob while the dialog is open. */
  readonly value: number | string;
  readonly min: number;
  readonly max: number;
  readonly decimals?: number;
  readonly units?: readonly ValueUnit[];
  readonly values?: readonly (number | string)[];
  readonly labels?: readonly string[];
  readonly index?: number;
  /** An automation lane owns the value: only the mapping can be changed. */
  readonly readOnly?: boolean;
  readonly ccConfig?: CcConfig | null;
  readonly ccByPosition?: boolean;
  readonly onBeforeChange?: () => void;
  readonly onRelease?: () => void;
  readonly onReset?: () => void;
  set(value: number | string, index?: number): void;
}

/** The part of the dialog that holds the value. */
interface ValueControl {
  readonly field: HTMLInputElement | SelectButton;
  /** Writes what was changed, and nothing when nothing was. */
  apply(): void;
}

export function openValueDialog(record: ValueDialogRecord): void {
  const { overlay, box } = openValueOverlay(record.title ?? '');
  const value = record.values ? addChoice(box, record, record.values) : addNumber(box, record);
  const mapping = record.ccConfig ? addMapping(box, record.ccConfig) : null;

  const close = () => {
    mapping?.stopLearn();
    eventManager.clean(overlay);
    overlay.remove();
  };
  const confirm = () => {
    if (!record.readOnly) {
      record.onBeforeChange?.();
      value.apply();
    } else if (mapping) record.ccConfig?.beforeAlone?.();
    mapping?.apply();
    close();
    if (!record.readOnly) record.onRelease?.();
  };
  const commit = () => deliver(record.control, () => inNameOf(record, confirm));
  const reset = () => {
    close();
    record.onReset?.();
  };
  addDialogButtons(box, [
    ...(record.onReset ? [{ label: 'Reset', class: 'knob-dialog-reset', press: reset }] : []),
    { label: 'Cancel', press: close },
    { label: 'OK', class: 'knob-dialog-ok', press: commit },
  ]);
  wireDialogDismiss(overlay, close);
  eventManager.on(box, 'keydown', (event) => {
    // On a list, Enter opens its picker.
    if (event.target instanceof HTMLInputElement) pressOnEnter(event, commit);
  });
  requestAnimationFrame(() => {
    if (!overlay.isConnected) return;
    if (!record.readOnly) focusField(value.field);
    else mapping?.focus();
  });
}

function addValueStack(box: HTMLElement): HTMLElement {
  return createEl('div', { class: 'knob-dialog-val-stack' }, addDialogRow(box, 'Value'));
}

const LANE_OWNED = 'set by automation lane';

function addChoice(box: HTMLElement, record: ValueDialogRecord, values: readonly (number | string)[]): ValueControl {
  const stack = addValueStack(box);
  const shown = record.index ?? 0;
  const options = values.map((entry, i) => [i, record.labels?.[i] ?? String(entry)] as const);
  const field = createSelect('knob-dialog-input knob-dialog-select', options, shown, stack);
  field.disabled = record.readOnly === true;
  let note = '';
  if (record.readOnly) note = LANE_OWNED;
  else if (record.ccConfig) {
    note = record.ccByPosition
      ? 'MIDI value selects by position; above the last = last'
      : 'MIDI value sweeps the whole range';
  }
  textEl('div', 'knob-dialog-range', note, stack);
  return {
    field,
    apply() {
      const index = clampTo(Number.parseInt(field.value, 10) || 0, 0, values.length - 1);
      // A stored value between two entries shows as the nearest one and stays what it is until another is picked.
      if (index !== shown) record.set(values[index], index);
    },
  };
}

const PLAIN: ValueUnit = { label: '', toKnob: (x) => x, fromKnob: (v) => v };

function addNumber(box: HTMLElement, record: ValueDialogRecord): ValueControl {
  const stack = addValueStack(box);
  const { min, max, units = [] } = record;
  let unit = units[0] ?? PLAIN;
  const digits = () => unit.decimals ?? record.decimals ?? 2;
  const shown = (value: number) => {
    const x = unit.fromKnob(value);
    return digits() === 0 ? String(Math.round(x)) : x.toFixed(digits());
  };
  const bounds = () => ({
    min: unit.fromKnob(min),
    max: unit.fromKnob(max),
    step: digits() === 0 ? 1 : 10 ** -digits(),
  });
  const rangeText = () => (units.length > 0 ? `${shown(min)} – ${shown(max)}` : `${min} – ${max}`);

  const field = createNumberField(shown(Number(record.value)), bounds());
  field.disabled = record.readOnly === true;
  /** The text last written into the field, and the exact value behind it; null for the knob's own. */
  let written: { text: string; value: number | null } = { text: field.value, value: null };
  let typed = false;
  field.addEventListener('input', () => {
    typed = true;
  });
  /** What the field stands for now: null for the knob's own value, NaN for no number. */
  const read = (): number | null => {
    if (field.value === written.text) return written.value;
    const number = readNumber(field.value, field);
    return Number.isNaN(number) ? number : unit.toKnob(number);
  };

  const line = units.length > 0 ? createEl('div', { class: 'knob-dialog-val-line' }, stack) : stack;
  line.append(signedNumberField(field, bounds().min));
  const range = textEl('div', 'knob-dialog-range', record.readOnly ? LANE_OWNED : rangeText(), stack);
  if (units.length === 1) textEl('span', 'cc-dialog-unit', unit.label, line);
  if (units.length > 1) {
    const labels = units.map(({ label }, i) => [i, label] as const);
    const select = createSelect('knob-dialog-input knob-dialog-unit', labels, 0, line);
    select.setAttribute('aria-label', 'Unit');
    select.addEventListener('change', () => {
      const carried = typed ? read() : null;
      unit = units[select.selectedIndex];
      const value = carried === null || Number.isNaN(carried) ? null : carried;
      setFieldBounds(field, bounds());
      field.value = shown(value ?? Number(record.value));
      written = { text: field.value, value };
      if (!field.disabled) range.textContent = rangeText();
    });
  }
  return {
    field,
    apply() {
      const value = read();
      if (value !== null && !Number.isNaN(value)) record.set(clampTo(value, min, max));
    },
  };
}

/** Semitones that a pitch bend offers for a value in semitones. */
const BEND_RANGES = [1, 2, 3, 5, 7, 12, 24];

interface MappingRows {
  apply(): void;
  stopLearn(): void;
  focus(): void;
}

function addMapping(box: HTMLElement, cc: CcConfig): MappingRows {
  const stored = cc.getCtrl() ?? null;
  // The rows under the control follow its kind, and exist only after it.
  let shaping: ShapingRows | null = null;
  const control: CtrlRow = makeCtrlRow(box, 'In', stored, {
    withNone: true,
    kinds: cc.kinds,
    showLearn: cc.learnEnabled === true,
    armLearn: (onResult) => cc.learnEnabled === true && cc.startLearn(onResult),
    stopLearn: () => cc.cancelLearn(),
    onKindChange: (kind) => shaping?.follow(kind),
  });
  if (cc.inNone) {
    addNote(box, 'cc-dialog-in-off', 'MIDI In is off — set an In device to use this mapping');
  } else if (cc.inChannelNone) {
    addNote(box, 'cc-dialog-ch-none', "In channel is None — set the track's In channel to learn");
  } else if (!cc.learnEnabled && cc.learnOffNote) {
    addNote(box, 'cc-dialog-learn-off', cc.learnOffNote);
  }
  if (cc.shaping !== false) {
    shaping = addShaping(box, cc, stored);
    shaping.follow(stored ? (stored.kind ?? 'cc') : null);
  }
  return {
    apply() {
      const picked = control.get();
      // An address that does not parse leaves the stored mapping alone.
      if (picked === undefined) return;
      cc.setCtrl(picked && { ...picked, ...(shaping?.read(picked.kind) ?? UNSHAPED) });
    },
    stopLearn() {
      cc.cancelLearn();
      control.row._stopLearnUi();
    },
    focus: () => control.row.querySelector('select-button')?.focus(),
  };
}

function addNote(box: HTMLElement, className: string, text: string): void {
  textEl('div', `knob-dialog-range ${className}`, text, box);
}

type Shaping = Omit<CcMapping, 'kind' | 'address'>;
const UNSHAPED: Shaping = { bend: 'full', inMin: 0, inMax: 100, inCurve: 'lin' };

interface ShapingRows {
  /** Shows the rows that mean something for the kind. */
  follow(kind: string | null): void;
  read(kind: string): Shaping;
}

function addShaping(box: HTMLElement, cc: CcConfig, stored: CcMapping | null): ShapingRows {
  const bendRow = addDialogRow(box, 'Bend range');
  const bend = cc.pitchParam && typeof stored?.bend === 'number' ? stored.bend : 'full';
  const semitones = cc.pitchParam ? [...BEND_RANGES] : [];
  if (typeof bend === 'number' && !semitones.includes(bend)) semitones.push(bend);
  semitones.sort((a, b) => a - b);
  const bendSelect = createSelect(
    'knob-dialog-input',
    [['full', 'Full range'], ...semitones.map((count) => [count, `±${count} st`] as const)],
    bend,
    bendRow,
  );

  const windowRow = addDialogRow(box, 'Range');
  const percentField = (value: number | string) => {
    const text = String(Math.round(Number(value)));
    const field = createNumberField(text, { min: 0, max: 100, step: 1 });
    field.inputMode = 'numeric';
    field.classList.add('ctrl-inrange-input');
    windowRow.append(field);
    textEl('span', 'cc-dialog-unit', '%', windowRow);
    return field;
  };
  const low = percentField(stored?.inMin ?? 0);
  const high = percentField(stored?.inMax ?? 100);
  low.ariaLabel = 'Range from';
  high.ariaLabel = 'Range to';

  const curveRow = addDialogRow(box, 'Curve');
  const curves = CTRL_CURVES.map((id) => [id, CTRL_CURVE_LABELS[id]] as const);
  const curveSelect = createSelect('knob-dialog-input ctrl-incurve-select', curves, stored?.inCurve ?? 'lin', curveRow);
  const geoNote = textEl(
    'div',
    'cc-dialog-note ctrl-incurve-note',
    'Geometric needs a window above 0% — using Exponential.',
    box,
  );

  let kind: string | null = null;
  const judge = () => {
    const acts = ctrlCurveEffective(curveSelect.value, Number(low.value) / 100, Number(high.value) / 100);
    bendRow.classList.toggle('hidden', kind !== 'pb');
    windowRow.classList.toggle('hidden', kind === null);
    curveRow.classList.toggle('hidden', kind === null);
    geoNote.classList.toggle('hidden', kind === null || acts === curveSelect.value);
  };
  curveSelect.addEventListener('change', judge);
  low.addEventListener('input', judge);
  high.addEventListener('input', judge);
  return {
    follow(next) {
      kind = next;
      judge();
    },
    read: (picked) => ({
      bend: picked === 'pb' && bendSelect.value !== 'full' ? Number(bendSelect.value) : 'full',
      inMin: low.value,
      inMax: high.value,
      inCurve: curveSelect.value || 'lin',
    }),
  };
}
