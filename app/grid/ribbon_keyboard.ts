// The ribbon: the keys that fingers play. It knows nothing of tracks or the project. What its keys show is asked of the
// host at every use, and what a note does is the host's. One lives as long as the page and is drawn again and again, so
// the fingers belong to it and not to its elements: a key held across a redraw still ends by its own lift.

import { inScale } from '../../vocabulary';
import type { HeldKey } from '../shell/held_keys';
import { arrowPairSide, createEl, eventManager, light, textEl } from '../ui';
import { type Finger, Fingers, type NoteRoads } from './fingers';
import { firstNote, type KeyLayout, type KeyScale, keyLayout } from './key_layout';

/** Anything that can say whether it holds a note. */
export interface NoteSet {
  has(note: number): boolean;
}

export interface RibbonOptions extends NoteRoads {
  octaves(): number;
  octave(): number;
  noteName(note: number): string;
  scale?(): KeyScale | null;
  latched?(): NoteSet;
  selected?(): NoteSet;
  holdOn?(): boolean;
  onHold?(): void;
  accentOn?(): boolean;
  onAccent?(tap: MouseEvent): void;
  onOctave?(dir: -1 | 1): void;
  /** Puts the host's own controls on top of the column beside the keys. */
  leftSlot?(column: HTMLElement): void;
  held?: Map<Finger, HeldKey>;
}

const FLASH_MS = 100;

export class RibbonKeyboard {
  readonly held: Map<Finger, HeldKey>;
  keys: HTMLElement | null = null;
  holdButton: HTMLButtonElement | null = null;
  accentButton: HTMLButtonElement | null = null;
  octaveLabel: HTMLElement | null = null;
  private readonly fingers: Fingers;

  constructor(private readonly opts: RibbonOptions) {
    this.held = opts.held ?? new Map();
    this.fingers = new Fingers(this.held, opts);
    // The button may come up anywhere.
    document.addEventListener('mouseup', () => this.release('mouse'));
  }

  /** How late a touch reached the page, by its own time of birth. */
  static lateMs({ timeStamp }: Pick<Event, 'timeStamp'>): number {
    return timeStamp > 0 ? performance.now() - timeStamp : 0;
  }

  static _inScale(note: number, { root, mask }: KeyScale): boolean {
    return inScale(note, root, mask);
  }

  static _text(element: Element, text: string): void {
    if (element.textContent !== text) element.textContent = text;
  }

  mount(container: HTMLElement): void {
    const { onHold, onAccent, onOctave, leftSlot } = this.opts;
    const wrap = createEl('div', { class: 'kb-wrap' }, container);
    this.holdButton = null;
    this.accentButton = null;
    this.octaveLabel = null;
    if (onHold || onAccent || onOctave || leftSlot) this._drawControls(createEl('div', { class: 'kb-left' }, wrap));
    const keys = createEl('div', { class: 'kb-keys' }, wrap);
    this.keys = keys;
    // Beside the registry: a finger that is down while the host clears its page keeps sliding.
    keys.addEventListener('touchmove', (event) => this._slideAll(event), { passive: false });
    this.refresh();
  }

  private _drawControls(column: HTMLElement): void {
    const { opts } = this;
    opts.leftSlot?.(column);
    if (opts.onHold || opts.onAccent) {
      const row = createEl('div', { class: 'kb-btn-row' }, column);
      if (opts.onAccent) {
        this.accentButton = textEl('button', 'kb-accent-btn', 'Acct', row);
        eventManager.on(this.accentButton, 'click', (tap) => opts.onAccent?.(tap));
      }
      if (opts.onHold) {
        this.holdButton = textEl('button', 'kb-hold-btn', 'Hold', row);
        eventManager.on(this.holdButton, 'click', () => opts.onHold?.());
      }
    }
    if (!opts.onOctave) return;
    const control = createEl('div', { class: 'kb-oct-ctrl' }, column);
    const down = textEl('button', 'oct-btn', '◀', control);
    const label = textEl('span', 'oct-label', '', control);
    const up = textEl('button', 'oct-btn', '▶', control);
    down.setAttribute('aria-label', 'Octave down');
    up.setAttribute('aria-label', 'Octave up');
    this.octaveLabel = label;
    eventManager.on(control, 'click', (event) => opts.onOctave?.(arrowPairSide(event, control, down, up, label)));
  }

  layout(): KeyLayout {
    return keyLayout(this.opts.octaves(), this.opts.octave(), this.opts.scale?.() ?? null);
  }

  /** Draws everything from the host's values. Keys are built anew only where others are needed. */
  refresh(): void {
    const { keys, opts } = this;
    if (!keys) return;
    const layout = this.layout();
    if (keys.dataset.layout !== layout.sig) this._build(layout);
    if (this.octaveLabel) RibbonKeyboard._text(this.octaveLabel, `Oct ${opts.octave()}`);
    light(this.holdButton, Boolean(opts.holdOn?.()));
    light(this.accentButton, Boolean(opts.accentOn?.()));

    const scale = opts.scale?.() ?? null;
    const selected = opts.selected?.();
    for (const [key, note] of this._notes()) {
      if (key.firstElementChild) RibbonKeyboard._text(key.firstElementChild, opts.noteName(note));
      key.classList.toggle('kb-selected', Boolean(selected?.has(note)));
      key.classList.toggle('kb-oos', scale !== null && !RibbonKeyboard._inScale(note, scale));
    }
    this.paint();
  }

  /** Lights the keys by their notes: after a change of octave the light is where the note went, not the finger. */
  paint(): void {
    const held = new Set([...this.held.values()].map(({ noteNum }) => noteNum));
    const latched = this.opts.latched?.();
    for (const [key, note] of this._notes()) {
      key.classList.toggle('kb-pressed', held.has(note));
      key.classList.toggle('kb-latched', Boolean(latched?.has(note)));
    }
  }

  /** A blink of its own, which no paint cuts short. */
  flash(note: number): void {
    const key = this.keys?.querySelector(`[data-semi="${note - firstNote(this.opts.octave())}"]`);
    if (!key) return;
    key.classList.add('kb-flash');
    setTimeout(() => key.classList.remove('kb-flash'), FLASH_MS);
  }

  /** The note leaves before the key lights up. */
  press(semi: number, keyEl: Element | null, id: Finger, lateMs?: number): void {
    this.fingers.press(firstNote(this.opts.octave()) + semi, keyEl, { id, lateMs });
    this.paint();
  }

  slide(id: Finger, keyEl: Element | null): void {
    if (!this.fingers.slidesOnto(id, keyEl)) return;
    const semi = semiOf(keyEl);
    if (!Number.isNaN(semi)) this.press(semi, keyEl, id);
  }

  release(id: Finger): void {
    if (this.fingers.release(id)) this.paint();
  }

  /** Releases every finger whose lift got lost: the screen no longer feels it. */
  reconcileTouches({ touches }: Pick<TouchEvent, 'touches'>): number {
    if (this.held.size === 0) return 0;
    const down = new Set<Finger>(Array.from(touches, ({ identifier }) => identifier));
    return this._releaseWhere((id) => id !== 'mouse' && !down.has(id));
  }

  releaseAll(): number {
    return this._releaseWhere(() => true);
  }

  private _releaseWhere(lost: (id: Finger) => boolean): number {
    const count = this.fingers.releaseWhere(lost);
    if (count > 0) this.paint();
    return count;
  }

  private *_notes(): Iterable<[HTMLElement, number]> {
    const first = firstNote(this.opts.octave());
    for (const key of this.keys?.children ?? []) yield [key as HTMLElement, first + (semiOf(key) || 0)];
  }

  private _build(layout: KeyLayout): void {
    const keys = this.keys!;
    eventManager.clean(keys);
    keys.replaceChildren();
    keys.dataset.layout = layout.sig;
    keys.classList.toggle('kb-scale-mode', layout.scaleMode);
    const share = 100 / layout.whites.length;
    layout.whites.forEach(({ semi }, i) => {
      const style = `left:${i * share}%;width:calc(${share}% - 1px)`;
      const key = createEl('div', { class: 'kb-white', 'data-semi': semi, style }, keys);
      if (layout.scaleMode || semi % 12 === 0) createEl('span', { class: 'kb-note-label' }, key);
      this._bindKey(key, semi, false);
    });
    for (const { semi, gap } of layout.blacks) {
      const style = `left:${(gap + 1) * share}%;width:${0.6 * share}%`;
      this._bindKey(createEl('div', { class: 'kb-black', 'data-semi': semi, style }, keys), semi, true);
    }
  }

  /**
   * A touch reports to the element it began on for as long as it lasts, on the page or off it. So its listeners stay
   * with the key, beside the registry.
   */
  private _bindKey(key: HTMLElement, semi: number, black: boolean): void {
    /** Without its default action a touch neither scrolls nor comes again as a mouse. One that stops a throw has none. */
    const claim = (event: Event) => {
      if (event.cancelable) event.preventDefault();
      if (black) event.stopPropagation();
    };
    const lift = (event: TouchEvent) => this.release(event.changedTouches[0].identifier);
    eventManager.on(key, 'mousedown', (event) => {
      claim(event);
      this.press(semi, key, 'mouse');
    });
    key.addEventListener(
      'touchstart',
      (event) => {
        claim(event);
        this.press(semi, key, event.changedTouches[0].identifier, RibbonKeyboard.lateMs(event));
      },
      { passive: false },
    );
    key.addEventListener('touchend', lift);
    key.addEventListener('touchcancel', lift);
  }

  private _slideAll(event: TouchEvent): void {
    for (const { identifier, clientX, clientY } of event.changedTouches) {
      if (!this.held.has(identifier)) continue;
      if (event.cancelable) event.preventDefault();
      this.slide(identifier, this._keyAt(clientX, clientY));
    }
  }

  /** The page's own hit test, which knows that black keys lie on top. */
  private _keyAt(x: number, y: number): Element | null {
    const key = document.elementFromPoint(x, y)?.closest('.kb-white, .kb-black') ?? null;
    return key && this.keys?.contains(key) ? key : null;
  }
}

function semiOf(key: Element): number {
  return Number.parseInt((key as HTMLElement).dataset.semi ?? '', 10);
}
