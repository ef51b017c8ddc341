// Elements, and the one way every modal is left. Texts reach the page through `textContent` alone: names come out of files.

import { giveFocusBack, tabStops } from './focus';

export type ElAttrs = Readonly<Record<string, string | number | boolean>>;

export const SVG_NS = 'http://www.w3.org/2000/svg';

export function createEl<K extends keyof HTMLElementTagNameMap>(
  name: K,
  attrs?: ElAttrs | null,
  appendTo?: Node | null,
): HTMLElementTagNameMap[K];
export function createEl<K extends keyof SVGElementTagNameMap>(
  name: K,
  attrs: ElAttrs | null,
  appendTo: Node | null,
  ns: typeof SVG_NS,
): SVGElementTagNameMap[K];
export function createEl(name: string, attrs?: ElAttrs | null, appendTo?: Node | null, ns?: string): Element {
  const el = ns ? document.createElementNS(ns, name) : document.createElement(name);
  if (attrs) for (const key of Object.keys(attrs)) el.setAttribute(key, String(attrs[key]));
  appendTo?.appendChild(el);
  return el;
}

/** An element with a style class and a text: the usual piece of a screen. */
export function textEl<K extends keyof HTMLElementTagNameMap>(
  name: K,
  className: string,
  text: string,
  appendTo?: Node | null,
): HTMLElementTagNameMap[K] {
  const el = createEl(name, className ? { class: className } : null, appendTo);
  el.textContent = text;
  return el;
}

/** What is looked up: parts of the page's own markup, then what the app draws into it. */
// biome-ignore format: a list
export type ElementId =
  | 'app-menu' | 'app-menu-btn' | 'cpu-display' | 'dry-start-badge' | 'help-view' | 'layout' | 'low-memory-badge'
  | 'main-area' | 'master-vu' | 'mem-display' | 'midi-setup' | 'play-btn' | 'record-btn' | 'redo-btn'
  | 'save-error-badge' | 'settings-btn' | 'sidebar' | 'sidebar-handle' | 'sidebar-overlay' | 'sidebar-toggle'
  | 'song-btn' | 'song-pos-display' | 'song-view' | 'stop-btn' | 'undo-btn' | 'wake-repaint'
  | 'action-menu' | 'export-dialog' | 'knob-value-dialog' | 'list-reorder-dialog' | 'low-memory-info'
  | 'low-memory-info-row' | 'export-progress' | 'midi-export-dialog' | 'sb-title-input' | 'select-dialog'
  | 'song-tracks-dialog' | 'steps-area';

export function byId<E extends HTMLElement = HTMLElement>(id: ElementId): E | null {
  return document.getElementById(id) as E | null;
}

/** Shows that a button is on, to the eye and to whoever has the page read out. */
export function light(button: Element | null | undefined, on: boolean, look = 'active'): void {
  button?.classList.toggle(look, on);
  button?.setAttribute('aria-pressed', String(on));
}

/** Through all scrollers that it lies in: their edges hide more than the window's. */
export function bringIntoSight(el: Element | null): void {
  el?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  // The grid may be drawn anew, and scrolled back, before the browser tells it.
  el?.closest('#steps-area')?.dispatchEvent(new Event('scroll'));
}

const ONE_CLASS = /^\.([A-Za-z]+[A-Za-z0-9-]*)$/;

/** A single class answers the live collection, any other selector the matches of this moment, a list itself. */
export function getEls(els: string, ctx?: Document | Element): HTMLCollectionOf<Element> | NodeListOf<Element>;
export function getEls<E extends EventTarget>(els: E | ArrayLike<E>, ctx?: Document | Element): ArrayLike<E>;
export function getEls(els: unknown, ctx: Document | Element = document): unknown {
  if (els instanceof Element) return [els];
  if (typeof els !== 'string') return els;
  const one = ONE_CLASS.exec(els);
  return one ? ctx.getElementsByClassName(one[1]) : ctx.querySelectorAll(els);
}

/** Inputs that are typed into. */
export const TYPED_INPUT = 'input:not([type=range], [type=checkbox], [type=radio])';

/** Matches exactly the modals: dialogs, pickers and lists, and the file browser's panels. */
export const DIALOG_OVERLAY_SEL = '.knob-dialog-overlay, .fb-overlay';

/** How to cancel each open modal. An entry goes when it fires: a panel that is still fading cannot be cancelled twice. */
const cancels = new WeakMap<Element, () => unknown>();

/** Cancels a modal as its own Cancel button would; false when there is nothing to cancel. */
export function cancelDialog(overlay: Element | null | undefined): boolean {
  const cancel = overlay && cancels.get(overlay);
  if (!cancel) return false;
  cancels.delete(overlay);
  if (cancel() === false) cancels.set(overlay, cancel);
  return true;
}

function topDialog(): Element | undefined {
  return [...document.querySelectorAll(DIALOG_OVERLAY_SEL)].at(-1);
}

/** Cancels the modal on top, and never one beneath it. */
export function cancelTopDialog(): boolean {
  return cancelDialog(topDialog());
}

/** For those who hear the page: a dialog is called by its title, and a field in it by the caption of its row. */
function nameByCaptions(overlay: Element): void {
  const title = overlay.querySelector('.knob-dialog-title');
  const box = overlay.querySelector('[role="dialog"]:not([aria-label])');
  if (title) box?.setAttribute('aria-label', title.textContent);
  for (const field of overlay.querySelectorAll('.cc-dialog-row input:not([aria-label])')) {
    const caption = field.closest('.cc-dialog-row')?.querySelector('.cc-dialog-lbl');
    if (caption) field.setAttribute('aria-label', caption.textContent);
  }
}

globalThis.document?.addEventListener(
  'keydown',
  (event) => {
    if (!(event.key === 'Tab' ? turnInDialog(event.shiftKey) : event.key === 'Escape' && cancelTopDialog())) return;
    event.preventDefault();
    event.stopPropagation();
  },
  true,
);

/** At its last control the tab key goes round in the modal on top: Enter must not press what lies beneath. */
function turnInDialog(back: boolean): boolean {
  const top = topDialog();
  if (!top) return false;
  const stops = tabStops(top);
  const at = stops.indexOf(document.activeElement as HTMLElement);
  const inside = at < 0 ? top.contains(document.activeElement) && !back : at !== (back ? 0 : stops.length - 1);
  if (inside) return false;
  stops.at(back ? -1 : 0)?.focus();
  return true;
}

/**
 * Every modal backs out by its Cancel button, a press on its backdrop, Escape and Back, all through `onCancel`, which
 * closes it, or answers false while it has to stay. `backdrop: false` leaves the backdrop inert.
 */
export function wireDialogDismiss(
  overlay: HTMLElement,
  onCancel: () => unknown,
  { backdrop = true }: { backdrop?: boolean } = {},
): void {
  cancels.set(overlay, onCancel);
  nameByCaptions(overlay);
  giveFocusBack(overlay);
  if (!backdrop) return;
  let beganOnBackdrop = false;
  overlay.addEventListener(
    'pointerdown',
    (event) => {
      beganOnBackdrop = event.target === overlay;
    },
    true,
  );
  overlay.addEventListener('click', (event) => {
    const dismissed = beganOnBackdrop && event.target === overlay;
    beganOnBackdrop = false;
    if (dismissed) cancelDialog(overlay);
  });
}

/** Which half of a control with two arrows was tapped. The whole control is the target: an arrow is a glyph wide. */
export function arrowPairSide(event: MouseEvent, cell: Element, prev: Element, next: Element, mid: Element): -1 | 1 {
  const target = event.target as Node;
  if (prev.contains(target)) return -1;
  if (next.contains(target)) return 1;
  const box = cell.getBoundingClientRect();
  // Some layouts give the control no box of its own.
  const { left, width } = box.width === 0 ? mid.getBoundingClientRect() : box;
  return event.clientX < left + width / 2 ? -1 : 1;
}
