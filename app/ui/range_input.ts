// The labelled slider of sidebars, dialogs and Settings. Its travel may be narrower than what it accepts: a tap on the
// caption or the readout opens a dialog that takes any allowed number.

import { clampTo } from '../../vocabulary';
import { addDialogButtons, addDialogCheck, addDialogRow, focusField, openValueOverlay, pressOnEnter } from './dialog';
import { eventManager } from './event_manager';
import { createEl, textEl, wireDialogDismiss } from './html';
import { createNumberField, readNumber, signedNumberField } from './number_field';
import { deliver } from './redrawn';
import { inNameOf } from './speaker';
import { deviceTurns } from './turns';

/** A checkbox in the value dialog that carries something else along with the value. */
export interface RangeCheck {
  readonly label: string;
  readonly enabled: () => boolean;
  readonly run: (value: number, previous: number) => void;
}

export interface RangeInputOptions {
  readonly min: number;
  readonly max: number;
  /** The slider's travel. */
  readonly softMin?: number;
  readonly softMax?: number;
  readonly step?: number;
  /** What the dialog takes; `dialogMax` may be infinite. */
  readonly dialogMin?: number;
  readonly dialogMax?: number;
  readonly dialogStep?: number | 'any';
  readonly decimals?: number;
  /** Only whole numbers are kept, so a typed one is rounded. */
  readonly whole?: boolean;
  readonly value?: number;
  readonly onChange?: (value: number) => void;
  readonly onBeforeChange?: () => void;
  readonly onRelease?: () => void;
  /** What the readout shows in place of the number. */
  readonly displayFn?: (value: number) => string;
  readonly dialogCheck?: RangeCheck;
}

/** How a slide can end. Brought back to where it began, a slider never tells of a change. */
const SLIDE_ENDS = ['change', 'pointerup', 'pointercancel', 'keyup', 'blur'] as const;

const SIDEWAYS_PX = 5;

export class RangeInput {
  value: number;
  readonly el: HTMLElement;
  private readonly caption: HTMLElement;
  private readonly readout: HTMLElement;
  private readonly slider: HTMLInputElement;
  /** `touched`: a finger has landed. `brushed`: that moved the thumb, but the finger may only be about to scroll. */
  private state: 'resting' | 'touched' | 'brushed' | 'sliding' = 'resting';

  constructor(
    container: Element | null,
    private readonly label: string,
    private readonly options: RangeInputOptions,
  ) {
    const { min, max, softMin = min, softMax = max, step = 1, value } = options;
    this.value = value ?? softMin;
    this.el = createEl('div', { class: 'sb-range-wrap' }, container);
    this.caption = textEl('label', 'sb-range-label', label, this.el);
    this.readout = textEl('span', 'sb-range-value', '', this.el);
    this.slider = createEl(
      'input',
      { type: 'range', class: 'sb-range-input', min: softMin, max: softMax, step, 'aria-label': label || 'Value' },
      this.el,
    );
    this._updateDisplay();
    this._bind();
  }

  /** Shows a value, also one outside the slider's travel. Calls no one. */
  setValue(value: number): void {
    this.value = value;
    this._updateDisplay();
  }

  _clampSoft(value: number): number {
    const { min, max, softMin = min, softMax = max } = this.options;
    return clampTo(value, softMin, softMax);
  }

  _format(value: number): string {
    return this.options.displayFn?.(value) ?? this._numText(value);
  }

  _numText(value: number): string {
    const { decimals = 0 } = this.options;
    return decimals > 0 ? value.toFixed(decimals) : String(Number(value.toFixed(3)));
  }

  _updateDisplay(): void {
    const { min, max, softMin = min, softMax = max } = this.options;
    const shown = this._clampSoft(this.value);
    this.readout.textContent = this._format(this.value);
    this.slider.value = String(shown);
    // The track is filled up to the thumb.
    this.slider.style.setProperty('--fill', `${((shown - softMin) / (softMax - softMin || 1)) * 100}%`);
  }

  _bind(): void {
    let before = this.value;
    let landed = { x: 0, y: 0 };
    let turns = 0;
    let keyDown = false;
    const hasTurned = () => !keyDown && turns !== deviceTurns();
    this.slider.addEventListener('pointerdown', ({ pointerType, clientX: x, clientY: y }) => {
      turns = deviceTurns();
      if (pointerType !== 'touch' || this.state !== 'resting') return;
      this.state = 'touched';
      landed = { x, y };
    });
    // Only up and down can become a scroll. A quick drag may come as one event, and is heard under the finger too.
    this.slider.addEventListener('pointermove', ({ clientX: x, clientY: y }) => {
      if (hasTurned() || Math.abs(x - landed.x) < Math.abs(y - landed.y) + SIDEWAYS_PX) return;
      if (this.state === 'touched') this.state = 'resting';
      else if (this.state === 'brushed') this._slideTo(this.value);
    });
    this.slider.addEventListener('input', () => {
      const value = Number.parseFloat(this.slider.value);
      if (Number.isNaN(value)) return;
      if (this.state !== 'resting' && hasTurned()) this._updateDisplay();
      else if (this.state === 'touched') {
        this.state = 'brushed';
        before = this.value;
        this.setValue(value);
      } else this._slideTo(value);
    });
    this.slider.addEventListener('keydown', () => {
      keyDown = true;
    });
    for (const ending of SLIDE_ENDS) {
      this.slider.addEventListener(ending, () => {
        // A held key tells of a change at every repeat.
        if (ending === 'change' && keyDown) return;
        keyDown = false;
        if (this.state === 'brushed') {
          if (ending === 'pointercancel') this.setValue(before);
          else this._slideTo(this.value);
        }
        const slid = this.state === 'sliding';
        this.state = 'resting';
        if (slid) this.options.onRelease?.();
      });
    }
    for (const part of [this.caption, this.readout]) {
      part.addEventListener('click', (event) => {
        event.preventDefault();
        this._openDialog();
      });
    }
  }

  private _slideTo(value: number): void {
    if (this.state !== 'sliding') inNameOf(this, () => this.options.onBeforeChange?.());
    this.state = 'sliding';
    this.setValue(value);
    inNameOf(this, () => this.options.onChange?.(value));
  }

  _openDialog(): void {
    const { min, max, step = 1, dialogCheck } = this.options;
    const { dialogMin = min, dialogMax = max, dialogStep = step } = this.options;
    const { overlay, box } = openValueOverlay(this.label);

    const stack = createEl('div', { class: 'knob-dialog-val-stack' }, addDialogRow(box, 'Value'));
    const shown = this._numText(this.value);
    const field = createNumberField(shown, { min: dialogMin, max: dialogMax, step: dialogStep });
    stack.append(signedNumberField(field, dialogMin));
    const top = Number.isFinite(dialogMax) ? dialogMax : '∞';
    textEl('div', 'knob-dialog-range', `${dialogMin} – ${top}`, stack);
    const check = dialogCheck && addCheck(box, dialogCheck);

    const close = () => {
      eventManager.clean(overlay);
      overlay.remove();
    };
    const apply = () => {
      // The text is shorter than the value: left alone, it stands for the value itself.
      const typed = field.value === shown ? this.value : this._typed(field, dialogMin, dialogMax);
      if (!Number.isNaN(typed)) this._write(typed, check?.checked ? dialogCheck : undefined);
      close();
    };
    const commit = () => deliver(this.el, () => inNameOf(this, apply));
    addDialogButtons(box, [
      { label: 'Cancel', press: close },
      { label: 'OK', class: 'knob-dialog-ok', press: commit },
    ]);
    wireDialogDismiss(overlay, close);
    eventManager.on(field, 'keydown', (event) => pressOnEnter(event, commit));
    setTimeout(() => focusField(field));
  }

  private _typed(field: HTMLInputElement, min: number, max: number): number {
    const number = readNumber(field.value, field);
    return clampTo(this.options.whole ? Math.round(number) : number, min, max);
  }

  /** One whole edit, what the checkbox carries along included. */
  private _write(value: number, check?: RangeCheck): void {
    const { onBeforeChange, onChange, onRelease } = this.options;
    onBeforeChange?.();
    const previous = this.value;
    this.setValue(value);
    onChange?.(value);
    check?.run(value, previous);
    onRelease?.();
  }
}

function addCheck(box: HTMLElement, { label, enabled }: RangeCheck): HTMLInputElement {
  const check = addDialogCheck(box, 'knob-dialog-check', label, enabled());
  check.disabled = !check.checked;
  return check;
}
