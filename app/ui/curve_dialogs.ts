// The dialogs a long press on a curve opens. They know numbers and their ranges, nothing of what is edited.

import { clampTo } from '../../vocabulary';
import { addDialogRow, openDialog } from './dialog';
import { createEl, textEl } from './html';
import { createNumberField, readNumber, signedNumberField } from './number_field';

export interface PointField {
  readonly label: string;
  readonly value: number;
  readonly min: number;
  readonly max: number;
  readonly unit?: string;
  /** Why the field cannot change, in place of its range. */
  readonly fixed?: string;
}

export interface PointDialogOptions {
  readonly title: string;
  readonly message?: string;
  readonly fields: readonly PointField[];
}

/** Five significant digits in plain decimal form. */
function shownNumber(value: number): string {
  const short = Number(value.toPrecision(5));
  if (!Number.isFinite(short) || short === 0) return '0';
  return short.toLocaleString('en-US', { useGrouping: false, maximumSignificantDigits: 5 });
}

/** One number per field, or null when dismissed. */
export function openPointDialog({ title, message, fields }: PointDialogOptions): Promise<number[] | null> {
  const inputs: HTMLInputElement[] = [];
  return openDialog<number[] | null>({
    title,
    message,
    cancel: null,
    body(box) {
      for (const field of fields) inputs.push(addField(box, field));
      return inputs.find((input) => !input.disabled);
    },
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'OK', class: 'knob-dialog-ok', value: () => fields.map((field, i) => readField(field, inputs[i])) },
    ],
  });
}

function addField(box: HTMLElement, { label, value, min, max, unit, fixed }: PointField): HTMLInputElement {
  const stack = createEl('div', { class: 'knob-dialog-val-stack' }, addDialogRow(box, label));
  const bounds = { min: Number(shownNumber(min)), max: Number(shownNumber(max)), step: 'any' } as const;
  const input = createNumberField(shownNumber(value), bounds);
  input.disabled = fixed !== undefined;
  stack.append(signedNumberField(input, min));
  const range = `${shownNumber(min)} – ${shownNumber(max)}${unit ? ` ${unit}` : ''}`;
  textEl('div', 'knob-dialog-range', fixed ?? range, stack);
  return input;
}

/** The text is shorter than the value, so an untouched field gives the value itself. */
function readField({ value, min, max, fixed }: PointField, input: HTMLInputElement): number {
  if (fixed !== undefined || input.value === shownNumber(value)) return value;
  const typed = readNumber(input.value, input);
  return Number.isFinite(typed) ? clampTo(typed, min, max) : value;
}

export async function openBendDialog(value: number | undefined, bendMax: number): Promise<number | null> {
  const answer = await openPointDialog({
    title: 'Segment bend',
    message: '0 is a straight line. Above 0 the segment moves early, below 0 late.',
    fields: [{ label: 'Bend', value: value ?? 0, min: -bendMax, max: bendMax }],
  });
  return answer?.[0] ?? null;
}
