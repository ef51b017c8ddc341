// The one row in which a MIDI control is picked: its kind, its address, and Learn, which takes the next one that moves.

import { CTRL_KINDS } from '../../vocabulary';
import { type CtrlAddressSpace, ctrlAddressParse, ctrlAddressText } from './ctrl_address';
import { addDialogRow } from './dialog';
import { createEl } from './html';
import { createSelect } from './select_button';
import { CTRL_KIND_LABELS } from './tables/midi_names';

export interface CtrlRef {
  readonly kind: string;
  readonly address: number;
}

export interface CtrlKindChoice extends CtrlAddressSpace {
  readonly label: string;
}

/** Told of the control that was caught, null when the learn is called off. */
export type Learned = (kind: string | null, address?: number) => void;

export interface CtrlRowOptions {
  /** The kinds on offer; all of the engine's when absent. */
  readonly kinds?: readonly CtrlKindChoice[];
  /** Offers "—", no control, first. */
  readonly withNone?: boolean;
  readonly showLearn?: boolean;
  /** Answers whether a capture is armed, and calls back when a control arrives. */
  readonly armLearn?: (onResult: Learned) => boolean;
  readonly stopLearn?: () => void;
  /** Told after every change of the kind, null for none. */
  readonly onKindChange?: (kind: string | null) => void;
}

export interface CtrlRow {
  readonly row: HTMLElement & { _stopLearnUi(): void };
  /** The control, null for none, undefined for an address that does not parse: the caller keeps what it had. */
  get(): CtrlRef | null | undefined;
  set(kind: string | null | undefined, address?: number): void;
  isNone(): boolean;
}

const ENGINE_KINDS: readonly CtrlKindChoice[] = CTRL_KINDS.map(({ name, maxAddress }) => ({
  name,
  maxAddress,
  label: CTRL_KIND_LABELS[name],
}));

export function makeCtrlRow(
  parent: Node | null,
  caption: string,
  cur: { readonly kind?: string; readonly address?: number } | null,
  opts: CtrlRowOptions = {},
): CtrlRow {
  const kinds = opts.kinds ?? ENGINE_KINDS;
  const kindNamed = (name = 'cc'): CtrlKindChoice => {
    const found = kinds.find((kind) => kind.name === name);
    if (!found) throw new Error(`no MIDI control kind ${JSON.stringify(name)}`);
    return found;
  };

  const row = addDialogRow(parent, caption);
  const choices = kinds.map(({ name, label }) => [name, label] as const);
  const select = createSelect(
    'knob-dialog-input ctrl-kind-select',
    opts.withNone ? [['', '—'], ...choices] : choices,
    '',
    row,
  );
  select.setAttribute('aria-label', 'Control kind');
  const field = createEl(
    'input',
    {
      type: 'text',
      inputmode: 'numeric',
      autocomplete: 'off',
      class: 'knob-dialog-input ctrl-addr-input',
      'aria-label': 'Address',
    },
    row,
  );

  const selected = () => (select.value === '' ? null : kindNamed(select.value));
  const syncField = () => {
    const kind = selected();
    field.disabled = !kind?.maxAddress;
    if (!kind?.maxAddress) {
      field.value = '';
      field.placeholder = '';
      field.classList.remove('ctrl-addr-invalid');
      return;
    }
    field.placeholder = kind.name === 'nrpn' || kind.name === 'rpn' ? 'MSB:LSB' : `0–${kind.maxAddress}`;
  };
  const get = (): CtrlRef | null | undefined => {
    const kind = selected();
    const address = kind && ctrlAddressParse(kind, field.value);
    field.classList.toggle('ctrl-addr-invalid', kind !== null && address === null);
    if (!kind) return null;
    return address === null ? undefined : { kind: kind.name, address };
  };
  const set = (name: string | null | undefined, address?: number) => {
    const kind = name ? kindNamed(name) : null;
    select.value = kind?.name ?? '';
    syncField();
    if (kind) field.value = ctrlAddressText(kind, Number.isFinite(address) ? (address as number) : 0);
    get();
  };

  field.addEventListener('input', get);
  select.addEventListener('change', () => {
    const kind = selected();
    syncField();
    if (kind?.maxAddress) {
      const address = ctrlAddressParse(kind, field.value);
      field.value = address === null ? '' : ctrlAddressText(kind, address);
    }
    get();
    opts.onKindChange?.(kind?.name ?? null);
  });

  const stopLearnUi = opts.showLearn ? addLearnButton(row, opts, set) : () => {};
  if (cur) set(cur.kind ?? 'cc', cur.address);
  else set(null);
  return { row: Object.assign(row, { _stopLearnUi: stopLearnUi }), get, set, isNone: () => select.value === '' };
}

/** Answers what puts the button back to rest without touching the capture. */
function addLearnButton(row: HTMLElement, opts: CtrlRowOptions, show: CtrlRow['set']): () => void {
  const button = createEl('button', { type: 'button', class: 'knob-dialog-btn' }, row);
  const rest = () => {
    button.textContent = 'Learn';
    button.classList.remove('midi-learn-active');
  };
  rest();
  button.addEventListener('click', () => {
    if (button.classList.contains('midi-learn-active')) {
      rest();
      opts.stopLearn?.();
      return;
    }
    button.textContent = 'Cancel';
    button.classList.add('midi-learn-active');
    const armed = opts.armLearn?.((kind, address) => {
      rest();
      if (kind === null) return;
      show(kind, address);
      opts.onKindChange?.(kind);
    });
    if (!armed) rest();
  });
  return rest;
}
