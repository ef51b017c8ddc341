// The rotary control through which every parameter is edited. It knows nothing of the project: it is given a range, a
// value and a write, and calls its host's hooks around each gesture.

import { clampTo, ctrlCurveShape, ctrlCurveUnshape } from '../../vocabulary';
import { ccPositionStep, clampIndex, detentAt, indexForValue, intSteps } from './detents';
import { createEl, SVG_NS, textEl } from './html';
import { isDoubleTap } from './pointers';
import { inNameOf } from './speaker';
import { deviceTurns } from './turns';
import { type CcConfig, openValueDialog, type ValueUnit } from './value_dialog';

export type KnobValue = number | string;

/** `onGrab` and `onRelease` come in pairs around every press, `onBeforeChange` before the first value of a gesture. */
export interface KnobHooks {
  readonly onGrab?: () => void;
  readonly onBeforeChange?: () => void;
  readonly onRelease?: () => void;
}

export interface KnobOptions<V = number> extends KnobHooks {
  /** Equal travel is an equal ratio; needs a range above 0. */
  readonly log?: boolean;
  /** A controller taper, which also works from 0. */
  readonly curve?: string;
  /** The taper of a fader. */
  readonly sq?: boolean;
  readonly decimals?: number;
  readonly ccConfig?: CcConfig | null;
  readonly format?: ((value: V) => string) | null;
  /** Units the value is typed in, the first one at the start. */
  readonly units?: readonly ValueUnit[];
  /** Adds Reset to the value dialog. */
  readonly onReset?: () => void;
  /** The host's own dialog in place of the value dialog. */
  readonly openDialog?: (knob: Knob<V>) => void;
  /** Entries the knob moves between, and what each reads. */
  readonly values?: readonly V[];
  readonly labels?: readonly string[];
  /** Moves between whole numbers. */
  readonly int?: boolean;
}

/** Full travel takes this many pixels at gain 1. */
const THROW_PX = 150;
/** The speed, in pixels per millisecond, at which the gain is 1: slower is finer, faster is coarser. */
const ACCEL_REF = 0.4;
const ACCEL_CURVE = 0.6;
const ACCEL_MIN = 0.25;
const ACCEL_MAX = 3;
/** Events closer together than this tell no speed. */
const ACCEL_MIN_DT = 4;

const TAP_SLOP_PX = 8;
/** A click moves a mouse a pixel or two, and a tap a finger: that turns nothing yet. */
const TURN_SLOP_PX = 3;
const DOUBLE_TAP_KNOB_MS = 350;

/** The arc around the body that shows, at arm's length, how far the knob is turned: 270 degrees over the top. */
const TRAVEL = 'M8.82 29.18A14.4 14.4 0 1 1 29.18 29.18';

/** Drawn once and copied from then on: a voice has eighty knobs. The pointer lies at angle 0. */
let blank: HTMLElement | null = null;

function drawBlank(): HTMLElement {
  const el = createEl('div', { class: 'knob-wrap' });
  const drawing = { class: 'knob-canvas', viewBox: '0 0 38 38', width: 38, height: 38, 'aria-hidden': 'true' };
  const svg = createEl('svg', drawing, el, SVG_NS);
  createEl('path', { class: 'knob-travel', d: TRAVEL }, svg, SVG_NS);
  createEl('path', { class: 'knob-turned', d: TRAVEL, pathLength: 1 }, svg, SVG_NS);
  createEl('circle', { class: 'knob-ring', cx: 19, cy: 19, r: 12, fill: 'url(#knobBody)' }, svg, SVG_NS);
  createEl('line', { class: 'knob-pointer', x1: 26, y1: 19, x2: 29, y2: 19 }, svg, SVG_NS);
  createEl('circle', { class: 'knob-status', cx: 31, cy: 7, r: 2 }, svg, SVG_NS);
  textEl('div', 'knob-label', '', el);
  textEl('div', 'knob-value', '', el);
  return el;
}

/** A finger or the mouse on the knob. */
interface Press {
  readonly finger: number | 'mouse';
  readonly startX: number;
  readonly startY: number;
  x: number;
  y: number;
  time: number;
  gain: number;
  /** 0..1 of the travel. Runs on freely and is never set back to a snapped entry. */
  position: number;
  changing: boolean;
  readonly turns: number;
}

/** `V` is what the knob answers: numbers, or the texts of its `values`. */
export class Knob<V = number> {
  static openValueDialog = openValueDialog;

  value: V;
  /** The entries of a discrete knob. */
  readonly values?: readonly V[];
  readonly labels?: readonly string[];
  index = 0;
  /** Whether a mapped controller picks the entries by position. */
  readonly ccByPosition: boolean;
  laneLocked = false;
  /** What Reset in the value dialog does; without it there is none. */
  onReset?: () => void;

  readonly el: HTMLElement;
  readonly svg: SVGSVGElement;
  private readonly pointer: SVGLineElement;
  private readonly turned: SVGPathElement;
  private readonly caption: HTMLElement;
  private readonly readout: HTMLElement;
  /** Where the lit arc begins: at the left end, or in the middle where that is the value's zero. */
  private readonly origin: 0 | 0.5;

  private format: KnobOptions<V>['format'];
  private recordArmed: (() => boolean) | null = null;
  private press: Press | null = null;

  constructor(
    container: Element,
    private label: string,
    readonly min: number,
    readonly max: number,
    value: V,
    private readonly onChange: (value: V) => void,
    private readonly options: KnobOptions<V> = {},
  ) {
    const values = options.values?.length ? options.values : ((options.int && intSteps(min, max)) as V[] | null);
    if (values) this.values = values;
    if (values && options.labels?.length === values.length) this.labels = options.labels;
    this.ccByPosition = ccPositionStep(options.values) !== null;
    this.format = options.format;
    this.onReset = options.onReset;

    this.el = (blank ??= drawBlank()).cloneNode(true) as HTMLElement;
    const [svg, caption, readout] = this.el.children;
    const [, turned, , pointer] = svg.children;
    this.svg = svg as SVGSVGElement;
    this.turned = turned as SVGPathElement;
    this.pointer = pointer as SVGLineElement;
    this.caption = caption as HTMLElement;
    this.readout = readout as HTMLElement;
    caption.textContent = label;
    this.origin = Math.abs(this._valueToNorm(0) - 0.5) < 1e-6 ? 0.5 : 0;

    this.value = value;
    this.setValue(value as KnobValue);
    this._bindEvents();
    container.append(this.el);
  }

  setLabel(text: string): void {
    if (text === this.label) return;
    this.label = text;
    this.caption.textContent = text;
  }

  setFormat(format: KnobOptions<V>['format']): void {
    if (format === this.format) return;
    this.format = format;
    this._draw();
  }

  /** Moves the knob to a value without calling anyone: an answer of the store, or a controller. */
  setValue(value: KnobValue): void {
    const before = this.value;
    if (this.values) {
      this.index = this._indexForValue(value);
      this.value = this.values[this.index];
    } else {
      this.value = this._inRange(value) as V;
    }
    // A finger that holds the knob turns on from there.
    if (this.press && this.value !== before) this.press.position = this._position();
    this._draw();
  }

  /** Selects an entry by its place, like a mapped controller. Nothing on a continuous knob. */
  setDiscreteIndex(index: unknown): V | undefined {
    if (!this.values) return undefined;
    this.index = clampIndex(index, this.values.length);
    this.value = this.values[this.index];
    this._draw();
    return this.value;
  }

  /** An automation lane owns the value. `recordArmed` tells, at every move, whether turning records into the lane. */
  setLaneLocked(locked: boolean, recordArmed?: () => boolean): void {
    this.laneLocked = locked;
    this.recordArmed = (locked && recordArmed) || null;
    this.el.classList.toggle('knob-lane-locked', locked);
  }

  _laneRecordable(): boolean {
    return this.recordArmed?.() === true;
  }

  _indexForValue(value: unknown): number {
    return indexForValue((this.values ?? []) as readonly KnobValue[], value);
  }

  _inRange(value: KnobValue): KnobValue {
    return typeof value === 'number' && Number.isFinite(value) ? clampTo(value, this.min, this.max) : value;
  }

  _normToValue(position: number): number {
    const { min, max } = this;
    const { curve, log, sq } = this.options;
    if (curve) return min + (max - min) * ctrlCurveShape(curve, position, min, max);
    if (log) return min * (max / min) ** position;
    return min + (sq ? position * position : position) * (max - min);
  }

  _valueToNorm(value: KnobValue): number {
    if (this.values) {
      const last = this.values.length - 1;
      return last > 0 ? Math.max(0, this.values.indexOf(value as V)) / last : 0;
    }
    const { min, max } = this;
    const { curve, log, sq } = this.options;
    const number = Number(value);
    const share = (number - min) / (max - min);
    if (curve) return ctrlCurveUnshape(curve, share, min, max);
    if (log) return Math.log(number / min) / Math.log(max / min);
    return sq ? Math.sqrt(Math.max(0, share)) : share;
  }

  private _position(): number {
    return clampTo(this._valueToNorm(this.value as KnobValue) || 0, 0, 1);
  }

  _draw(): void {
    const position = this._position();
    this.pointer.setAttribute('transform', `rotate(${(135 + 270 * position).toFixed(1)} 19 19)`);
    const from = Math.min(position, this.origin);
    const length = Math.abs(position - this.origin);
    this.turned.setAttribute('stroke-dasharray', `0 ${from.toFixed(4)} ${length.toFixed(4)} 2`);
    this.readout.textContent = this._readoutText();
  }

  private _readoutText(): string {
    if (this.format) return this.format(this.value);
    if (this.labels) return this.labels[this.index];
    if (this.values || typeof this.value === 'string') return String(this.value);
    const { decimals = 2 } = this.options;
    const value = Number(this.value);
    return decimals === 0 ? String(Math.round(value)) : value.toFixed(decimals);
  }

  _bindEvents(): void {
    this.el.addEventListener('dblclick', (event) => {
      event.preventDefault();
      this._openDialog();
    });
    // Not claimed: the browser still has to tell a double click.
    this.svg.addEventListener('mousedown', (event) => {
      if (!this.press) this._grab('mouse', event, event.timeStamp);
    });
    this.svg.addEventListener(
      'touchstart',
      (event) => {
        if (this.press) return;
        if (event.cancelable) event.preventDefault();
        const touch = event.changedTouches[0];
        this._grab(touch.identifier, touch, event.timeStamp);
      },
      { passive: false },
    );
  }

  private _grab(finger: Press['finger'], { clientX: x, clientY: y }: PointXY, time: number): void {
    const start = { startX: x, startY: y, x, y, time, turns: deviceTurns() };
    this.press = { finger, ...start, gain: 1, position: this._position(), changing: false };
    this._followPress(true);
    this.el.classList.add('knob-grabbed');
    this.options.onGrab?.();
  }

  /**
   * A touch keeps reporting to the drawing it began on, also after a redraw has taken that out of the page. There its
   * events no longer reach the document, so both are listened to, and each event counts once.
   */
  private _followPress(on: boolean): void {
    const toggle = on ? 'addEventListener' : 'removeEventListener';
    for (const target of [this.svg, document]) {
      target[toggle]('touchmove', this.touchMoved, { passive: false });
      target[toggle]('touchend', this.touchEnded, { passive: false });
      target[toggle]('touchcancel', this.touchEnded);
    }
    document[toggle]('mousemove', this.mouseMoved);
    document[toggle]('mouseup', this.mouseReleased);
  }

  private lastEvent: Event | null = null;

  private followedTouch(event: TouchEvent): Touch | undefined {
    if (event === this.lastEvent) return undefined;
    this.lastEvent = event;
    return Array.from(event.changedTouches).find((touch) => touch.identifier === this.press?.finger);
  }

  private readonly touchMoved = (event: Event): void => {
    const touch = this.followedTouch(event as TouchEvent);
    if (touch && this._turn(touch, event.timeStamp) && event.cancelable) event.preventDefault();
  };

  private readonly touchEnded = (event: Event): void => {
    const touch = this.followedTouch(event as TouchEvent);
    if (!touch) return;
    try {
      if (event.type === 'touchend' && this._judgeTap(touch) && this.svg.isConnected) {
        if (event.cancelable) event.preventDefault();
        this._openDialog();
      }
    } finally {
      this._letGo();
    }
  };

  private readonly mouseMoved = (event: Event): void => {
    if (this.press?.finger === 'mouse') this._turn(event as MouseEvent, event.timeStamp);
  };

  private readonly mouseReleased = (): void => {
    if (this.press?.finger === 'mouse') this._letGo();
  };

  /** Whether this lift makes a double tap. */
  private _judgeTap(touch: Touch): boolean {
    const { press } = this;
    if (!press) return false;
    const travel = Math.max(Math.abs(touch.clientX - press.startX), Math.abs(touch.clientY - press.startY));
    return travel < TAP_SLOP_PX && isDoubleTap(touch, undefined, DOUBLE_TAP_KNOB_MS);
  }

  /** Every press ends here. */
  private _letGo(): void {
    if (!this.press) return;
    this.press = null;
    this._followPress(false);
    this.el.classList.remove('knob-grabbed');
    this.options.onRelease?.();
  }

  /** One move of the press; false when it does nothing at all. */
  private _turn({ clientX: x, clientY: y }: PointXY, time: number): boolean {
    const { press } = this;
    if (!press) return false;
    if (!this.svg.isConnected || press.turns !== deviceTurns()) {
      this._letGo();
      return false;
    }
    if (this.laneLocked && !this._laneRecordable()) return false;
    if (!press.changing) {
      press.time = time;
      if (Math.hypot(x - press.x, y - press.y) <= TURN_SLOP_PX) return true;
      press.changing = true;
      inNameOf(this, () => this.options.onBeforeChange?.());
    }

    const step = press.y - y + (x - press.x);
    const elapsed = time - press.time;
    if (elapsed >= ACCEL_MIN_DT && !this.values) {
      press.gain = clampTo((Math.abs(step) / elapsed / ACCEL_REF) ** ACCEL_CURVE, ACCEL_MIN, ACCEL_MAX);
    }
    press.x = x;
    press.y = y;
    press.time = time;
    press.position = clampTo(press.position + (step * press.gain) / THROW_PX, 0, 1);

    if (this.values) {
      const resting = Math.max(0, this.values.indexOf(this.value));
      const index = detentAt(press.position, resting, this.values.length);
      this.index = index;
      if (this.values[index] === this.value) return true;
      this.value = this.values[index];
    } else {
      this.value = this._normToValue(press.position) as V;
    }
    this._draw();
    inNameOf(this, () => this.onChange(this.value));
    return true;
  }

  _openDialog(): void {
    if (this.options.openDialog) this.options.openDialog(this);
    else this._openValueDialog();
  }

  _openValueDialog(): void {
    const { options } = this;
    const current = () => this.value;
    openValueDialog({
      control: this.el,
      title: this.label,
      get value() {
        return current() as KnobValue;
      },
      min: this.min,
      max: this.max,
      decimals: options.decimals,
      units: options.units,
      values: this.values as readonly KnobValue[] | undefined,
      labels: this.labels,
      index: this.index,
      readOnly: this.laneLocked && !this._laneRecordable(),
      ccConfig: options.ccConfig,
      ccByPosition: this.ccByPosition,
      onBeforeChange: options.onBeforeChange,
      onRelease: options.onRelease,
      onReset: this.onReset,
      set: (value, index) => {
        if (index !== undefined) this.index = index;
        this.value = value as V;
        this._draw();
        this.onChange(this.value);
      },
    });
  }
}

interface PointXY {
  readonly clientX: number;
  readonly clientY: number;
}
