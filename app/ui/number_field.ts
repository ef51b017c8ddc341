// Fields for numbers. They are plain text to the browser: its own number field knows either the comma or the point, by its
// language, and drops the other one without a word.

import { clampTo } from '../../vocabulary';
import { createEl } from './html';

const NUMBERS = 'input[type="text"][step]';

/** For phones: decimal keys, and an Enter key that reads "done". */
export function createNumberField(value: string, bounds: { min: number; max: number; step: number | 'any' }) {
  const field = createEl('input', {
    type: 'text',
    inputmode: 'decimal',
    enterkeyhint: 'done',
    autocomplete: 'off',
    class: 'knob-dialog-input',
  });
  setFieldBounds(field, bounds);
  field.value = value;
  return field;
}

export function setFieldBounds(
  field: HTMLInputElement,
  { min, max, step }: { min: number; max: number; step: number | 'any' },
): void {
  field.min = String(min);
  if (Number.isFinite(max)) field.max = String(max);
  field.step = String(step);
}

/**
 * The field itself, or, where values go below zero, a line with the field and a sign key: the number pads of some
 * phones have no minus. The key shows while the body carries `sign-key`.
 */
export function signedNumberField(input: HTMLInputElement, min: number): HTMLElement {
  if (!(min < 0)) return input;
  const line = createEl('div', { class: 'knob-dialog-sign-line' });
  line.append(input);
  const key = createEl('button', { type: 'button', class: 'knob-dialog-sign', 'aria-label': 'Change sign' }, line);
  key.textContent = '±';
  // The field keeps its focus, and the phone its keyboard.
  key.addEventListener('pointerdown', (event) => event.preventDefault());
  key.addEventListener('click', () => {
    if (input.disabled || input.value === '') return;
    input.value = input.value.startsWith('-') ? input.value.slice(1) : `-${input.value}`;
    input.dispatchEvent(new Event('input', { bubbles: true }));
  });
  return line;
}

/**
 * What a field's text says; NaN for what is no number as a whole. "12,000" is twelve thousand where the field knows no
 * fractions, or nothing as small as twelve.
 */
export function readNumber(text: string, field: { min?: string; max?: string; step?: string } = {}): number {
  const number = text.trim() === '' ? Number.NaN : Number(text);
  const thousands = /^[1-9]\d{0,2}(\.\d{3})+$/.test(text) ? Number(text.replaceAll('.', '')) : Number.NaN;
  const isWhole = field.step === '1' || !(number >= Number(field.min || Number.NEGATIVE_INFINITY));
  return isWhole && thousands <= Number(field.max || Number.POSITIVE_INFINITY) ? thousands : number;
}

/** As if typed: the field tells of it, also when it is left, and takes it back on request. */
function retype(field: HTMLInputElement, text: string): void {
  field.select();
  if (document.execCommand(text ? 'insertText' : 'delete', false, text)) return;
  field.value = text;
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

/** Whatever keys a phone shows, a comma is a point, a wide digit a digit, and a dash or a long vowel a minus. */
function spelled(text: string): string {
  // A half, a square or a digit in a circle would fall apart into other numbers.
  const digits = text.replace(/\p{No}/gu, '').normalize('NFKC');
  const signs = digits.replace(/[,、。]/g, '.').replace(/[‐-―−ー]/g, '-');
  // A unit may have an "e" that is no exponent.
  return signs.replace(/\p{L}{2,}/gu, ' ');
}

/** What belongs to no number does not appear. */
export const tidied = (text: string): string => spelled(text).replace(/[^\d.e+-]/gi, '');

/** Whether what remained of it would be another number: fourteen, of "1/4". */
export const isTorn = (text: string): boolean =>
  /\p{No}/u.test(text) || /[\d.e][^\d.e+-]+[\d.e+-]/i.test(spelled(text));

const isNumber = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.matches(NUMBERS);

/** A text that is pasted is taken whole or not at all. */
function onPasted(event: InputEvent): void {
  if (isNumber(event.target) && !event.isComposing && isTorn(event.data ?? '')) event.preventDefault();
}

globalThis.document?.addEventListener('beforeinput', onPasted, true);

/** A text that an input method is still composing is left alone, and told of to nobody. */
function onTyped(event: Event): void {
  const field = event.target;
  if (!isNumber(field)) return;
  const isOver = event.type === 'compositionend';
  const isComposing = !isOver && (event as InputEvent).isComposing;
  const text = tidied(field.value);
  if (!isComposing && !isOver && text === field.value) return;
  event.stopImmediatePropagation();
  if (isComposing) return;
  const behind = field.value.length - (field.selectionEnd ?? field.value.length);
  if (text === field.value) field.dispatchEvent(new Event('input', { bubbles: true }));
  else retype(field, text);
  const caret = Math.max(0, text.length - behind);
  field.setSelectionRange(caret, caret);
}

for (const type of ['input', 'compositionend']) globalThis.document?.addEventListener(type, onTyped, true);

/** Whether the last press on a number was on one without the focus. To keep the field would keep its whole panel. */
let enters = false;

globalThis.document?.addEventListener('pointerdown', ({ target }) => {
  if (isNumber(target)) enters = target !== document.activeElement;
});

/** What is typed next replaces the old number. The browser would put the caret behind its digits; the next tap may. */
globalThis.document?.addEventListener('click', ({ target }) => {
  if (!enters || !isNumber(target)) return;
  if (target.selectionStart === target.selectionEnd) target.select();
  enters = false;
});

globalThis.document?.addEventListener('keydown', (event) => {
  const way = { ArrowUp: 1, ArrowDown: -1 }[event.key];
  const field = event.target;
  if (!way || !isNumber(field)) return;
  event.preventDefault();
  const step = Number(field.step) || 1;
  const [low, high] = [field.min || Number.NEGATIVE_INFINITY, field.max || Number.POSITIVE_INFINITY].map(Number);
  // An empty field counts as what it shows to stand for.
  const next = clampTo((Number(field.value || field.placeholder) || 0) + way * step, low, high);
  retype(field, String(Number(next.toFixed(6))));
});
