// The select control: used like a platform select (option children, `value`, `selectedIndex`, `change`), drawn as one of
// the app's buttons, and answered in the app's own picker.

import { eventManager } from './event_manager';
import { byId, createEl, textEl, wireDialogDismiss } from './html';
import { deliver } from './redrawn';

declare global {
  interface HTMLElementTagNameMap {
    'select-button': SelectButton;
  }
}

const STYLE = `
  :host { display: inline-flex; align-items: center; min-width: 0; cursor: pointer; }
  :host([disabled]) { opacity: 0.5; pointer-events: none; }
  .sel-btn-label { flex: 1; display: flex; flex-wrap: wrap; min-width: 0; height: 1lh; overflow: hidden; white-space: pre; }
  .name { display: flex; max-width: 100%; }
  .start { min-width: 0; overflow: hidden; text-overflow: ellipsis; }
  .end { flex: none; }
  .sel-btn-marker { flex: none; margin-left: 0.25em; opacity: 0.7; }
`;

/** The last word tells one choice from the next: "Low-pass 12dB", "Pattern 1 Copy". Where room is short it stays. */
const LAST_WORD = /(\s\d+)?\s[^\s()]{1,7}$/;
/** What is only added gives way whole: "Pattern 1 (Kit 1)" becomes "Pattern 1". */
const ADDED = /\s\([^()]*\)$/;

/** Read once, for the dozens of selects of a form. */
let look: CSSStyleSheet | null = null;

function sheetOf(css: string): CSSStyleSheet {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  return sheet;
}

// Modules that only pass the class on are loaded without a page too, by unit tests.
const PageElement = globalThis.HTMLElement ?? (class {} as typeof HTMLElement);

export class SelectButton extends PageElement {
  /** Takes the place of the picker: called with the control when it is activated. */
  openWith: ((control: SelectButton) => void) | null = null;
  /** Makes the options anew when they are looked at: long lists on many controls would be thousands of elements. */
  fill: (() => void) | null = null;

  /** Adds the choices beside the one that is shown, once somebody asks for them. */
  private addOthers: (() => void) | null = null;

  private readonly labelPart: HTMLElement;
  /** Of the label: the start of its name, the end, and what is added. */
  private readonly words: HTMLElement[];
  /** The options as they stood when nothing was selected; holds only while they are still the same. */
  private unselected: readonly HTMLOptionElement[] | null = null;
  /** What it is called after its place. */
  private placeName: string | null = null;
  /** Option texts are mostly written after the option is added, one level down. */
  private readonly watch = new MutationObserver(() => this._drawLabel());

  constructor() {
    super();
    const shadow = this.attachShadow({ mode: 'open' });
    shadow.adoptedStyleSheets = [(look ??= sheetOf(STYLE))];
    this.labelPart = createEl('span', { class: 'sel-btn-label' }, shadow);
    const name = createEl('span', { class: 'name' }, this.labelPart);
    this.words = [createEl('span', { class: 'start' }, name), createEl('span', { class: 'end' }, name)];
    this.words.push(createEl('span', { class: 'added' }, this.labelPart));
    createEl('span', { class: 'sel-btn-marker', part: 'marker', 'aria-hidden': 'true' }, shadow).textContent = '▾';
    this.addEventListener('click', () => this._openDialog());
    this.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      event.preventDefault();
      this._openDialog();
    });
  }

  connectedCallback(): void {
    this.setAttribute('role', 'combobox');
    this.setAttribute('aria-haspopup', 'dialog');
    this.setAttribute('aria-expanded', 'false');
    this._takeName();
    this.tabIndex = this.disabled ? -1 : 0;
    this._drawLabel();
    this.watch.observe(this, {
      childList: true,
      subtree: true,
      characterData: true,
      attributeFilter: ['selected', 'disabled'],
    });
  }

  disconnectedCallback(): void {
    this.watch.disconnect();
  }

  get options(): HTMLOptionElement[] {
    const add = this.addOthers;
    this.addOthers = null;
    add?.();
    return [...this.querySelectorAll('option')];
  }

  get selectedIndex(): number {
    const options = this.options;
    if (this._nothingSelected(options)) return -1;
    const chosen = options.findIndex((option) => option.selected);
    if (chosen >= 0) return chosen;
    const usable = options.findIndex((option) => !option.disabled);
    return usable >= 0 ? usable : Math.min(options.length, 1) - 1;
  }

  set selectedIndex(index: number) {
    this._selectOption(this.options[index]);
  }

  get value(): string {
    return this.options[this.selectedIndex]?.value ?? '';
  }

  /** A value that no option has selects nothing, until the options change. */
  set value(value: string | number) {
    this._selectOption(this.options.find((option) => option.value === String(value)));
  }

  get disabled(): boolean {
    return this.hasAttribute('disabled');
  }

  set disabled(off: boolean) {
    this.toggleAttribute('disabled', off);
    this.tabIndex = off ? -1 : 0;
  }

  /** What the closed control shows. */
  get label(): string {
    if (this.addOthers) return this.querySelector('option')?.text ?? '';
    return this.options[this.selectedIndex]?.text ?? '';
  }

  /** The same as a list of options, at the cost of one: a long table holds hundreds of selects. */
  offerLater(choices: readonly (readonly [value: string | number, text: string])[], current: string | number): void {
    const at = choices.findIndex(([value]) => value === current);
    const add = ([value, text]: readonly [string | number, string]) => addOption(this, value, text);
    if (at >= 0) add(choices[at]);
    this.addOthers = () => {
      this.replaceChildren();
      choices.forEach(add);
      this.value = current;
    };
  }

  /** Its words are the value; what it is called stands beside it, unless somebody has named it. */
  _takeName(): string {
    if (this.ariaLabel !== this.placeName) return dialogTitle(this);
    this.ariaLabel = null;
    this.placeName = dialogTitle(this);
    this.ariaLabel = this.placeName;
    return this.placeName;
  }

  private _nothingSelected(options: readonly HTMLOptionElement[]): boolean {
    const then = this.unselected;
    if (then && (then.length !== options.length || then.some((option, i) => option !== options[i]))) {
      this.unselected = null;
    }
    return this.unselected !== null;
  }

  private _selectOption(chosen: HTMLOptionElement | undefined): void {
    const options = this.options;
    for (const option of options) option.selected = option === chosen;
    this.unselected = chosen ? null : options;
    this._drawLabel();
  }

  private _drawLabel(): void {
    const { label } = this;
    if (this.labelPart.textContent === label) return;
    const added = ADDED.exec(label)?.[0] ?? '';
    const name = label.slice(0, label.length - added.length);
    const end = LAST_WORD.exec(name)?.[0] ?? '';
    const texts = [name.slice(0, name.length - end.length), end, added];
    this.words.forEach((word, at) => {
      word.textContent = texts[at];
    });
  }

  private _pick(picked: HTMLOptionElement): void {
    // The options may have been made anew while the picker was open.
    const option = this.contains(picked) ? picked : this.options.find(({ value }) => value === picked.value);
    if (!option) return;
    const before = this.value;
    this._selectOption(option);
    if (this.value !== before) this.dispatchEvent(new Event('change', { bubbles: true }));
  }

  _openDialog(): void {
    if (this.disabled) return;
    if (this.openWith) {
      this.openWith(this);
      return;
    }
    this.fill?.();
    // The panel around the control may be redrawn while the picker is open; the pick must still find its listener.
    eventManager.hold(this);
    openSelectPicker(this, (option) => {
      try {
        if (option) deliver(this, () => this._pick(option));
      } finally {
        eventManager.release(this);
      }
    });
  }
}

if (globalThis.customElements && !customElements.get('select-button')) {
  customElements.define('select-button', SelectButton);
}

/** A `select-button` with its choices, each a value and a text. The value that equals `current` as text is selected. */
export function createSelect(
  className: string,
  options: Iterable<readonly [value: string | number, text: string]>,
  current: unknown,
  appendTo?: Node | null,
): SelectButton {
  const select = createEl('select-button', { class: className }, appendTo);
  for (const [value, text] of options) addOption(select, value, text);
  select.value = String(current);
  return select;
}

/** Adds a choice to a `select-button` or to a group in one. */
export function addOption(parent: Element, value: string | number, text: string): HTMLOptionElement {
  const option = new Option(text, String(value));
  parent.append(option);
  return option;
}

const TITLE_MAX = 40;

/** The element's own words, without the options of a control inside it. */
function ownText(el: Element): string {
  const words = [...el.childNodes].map((node) =>
    node instanceof Text || (node instanceof Element && node.localName !== 'select-button') ? node.textContent : '',
  );
  return words
    .join('')
    .trim()
    .replace(/[:…]+$/, '');
}

/** The text of an element that names a control, or nothing. */
function labelTextOf(el: Element): string {
  if (!el.matches('label, span, h1, h2, h3, h4, h5, h6')) return '';
  const text = ownText(el);
  return text.length <= TITLE_MAX ? text : '';
}

/** The picker is titled by what stands beside the control: its own label, its group's, or the heading it sits in. */
function dialogTitle(control: Element): string {
  const given = control.getAttribute('data-dialog-title') || control.getAttribute('aria-label');
  if (given) return given;
  let level: Element | null = control;
  for (let depth = 0; level && depth < 3; depth++, level = level.parentElement) {
    let candidate = depth === 0 ? level.previousElementSibling : level;
    for (; candidate; candidate = candidate.previousElementSibling) {
      const text = labelTextOf(candidate);
      if (text) return text;
    }
  }
  return 'Select';
}

export interface PickerOptions {
  /** Gives every option with `data-removable` a button that asks to remove it. */
  readonly remove?: (option: HTMLOptionElement) => void;
}

/**
 * The picker over a control's options. `done` is called once, after the picker has gone, with the picked option or with
 * null for a dismissal. The control need not be on screen.
 */
export function openSelectPicker(
  el: SelectButton,
  done: (option: HTMLOptionElement | null) => void,
  { remove }: PickerOptions = {},
): void {
  if (byId('select-dialog')) {
    done(null);
    return;
  }
  const { overlay, box, list } = listDialog('select-dialog', el._takeName());
  overlay.classList.add('sel-dialog-overlay');

  let open = true;
  el.setAttribute('aria-expanded', 'true');
  const close = (option: HTMLOptionElement | null) => {
    if (!open) return;
    open = false;
    overlay.remove();
    el.setAttribute('aria-expanded', 'false');
    done(option);
  };

  const { options, selectedIndex } = el;
  let current = null as HTMLElement | null;
  const addRow = (option: HTMLOptionElement) => {
    const removable = remove && option.hasAttribute('data-removable');
    const line = removable ? createEl('div', { class: 'sel-dialog-row' }, list) : list;
    const row = createEl('button', { class: 'sel-dialog-opt', type: 'button', 'data-value': option.value }, line);
    row.textContent = option.text;
    row.disabled = option.disabled;
    row.addEventListener('click', () => close(option));
    if (option === options[selectedIndex]) {
      row.classList.add('selected');
      row.setAttribute('aria-current', 'true');
      current = row;
    }
    if (!removable) return;
    const del = createEl('button', {
      class: 'sel-dialog-del',
      type: 'button',
      'data-value': option.value,
      'aria-label': 'Remove',
    });
    del.textContent = '✕';
    del.addEventListener('click', () => {
      close(null);
      remove(option);
    });
    line.append(del);
  };
  for (const child of el.children) {
    if (child instanceof HTMLOptionElement) addRow(child);
    if (!(child instanceof HTMLOptGroupElement)) continue;
    textEl('div', 'sel-dialog-group', child.label, list);
    for (const option of child.children) if (option instanceof HTMLOptionElement) addRow(option);
  }

  const buttons = createEl('div', { class: 'knob-dialog-btns' }, box);
  const cancel = createEl('button', { class: 'knob-dialog-btn', type: 'button' }, buttons);
  cancel.textContent = 'Cancel';
  cancel.addEventListener('click', () => close(null));

  arrowsMoveFocus(box, '.sel-dialog-opt:enabled');
  document.body.append(overlay);
  wireDialogDismiss(overlay, () => close(null));
  if (current) centreRow(list, current);
  (current ?? cancel).focus({ preventScroll: true });
}

/** The narrow, tall box that pickers, menus and lists share, not yet in the page. Its rows go into `list`. */
export function listDialog(id: string, title: string): Record<'overlay' | 'box' | 'list', HTMLElement> {
  const overlay = createEl('div', { id, class: 'knob-dialog-overlay' });
  const box = createEl(
    'div',
    { class: 'knob-dialog-box sel-dialog-box', role: 'dialog', 'aria-modal': 'true', tabindex: -1 },
    overlay,
  );
  textEl('div', 'knob-dialog-title', title, box);
  return { overlay, box, list: createEl('div', { class: 'sel-dialog-list' }, box) };
}

/** The arrow keys go from row to row of a list. */
export function arrowsMoveFocus(box: HTMLElement, rowSelector: string): void {
  box.addEventListener('keydown', (event) => {
    const way = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0;
    if (way === 0) return;
    event.preventDefault();
    const rows = [...box.querySelectorAll<HTMLElement>(rowSelector)];
    rows[rows.indexOf(document.activeElement as HTMLElement) + way]?.focus();
  });
}

/** Scrolls the list until the row is in its middle. */
export function centreRow(list: HTMLElement, row: HTMLElement): void {
  const view = list.getBoundingClientRect();
  const box = row.getBoundingClientRect();
  list.scrollTop += box.top + box.height / 2 - (view.top + view.height / 2);
}
