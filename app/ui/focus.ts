// Whom the keys reach. Panels are drawn anew and dialogs come and go: the focus stays with what was pressed, or goes to
// its neighbour. What is typed into keeps none: on a phone the screen's keyboard would come up again. Only a question over
// a dialog gives it back to the field that it was asked about.

import { finderOf } from './redrawn';

const STOPS = 'a[href], button, input, textarea, [tabindex]';
const TYPED = 'input:not([type="checkbox"], [type="range"]), textarea';

const controls = (root: Element): HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(STOPS)].filter((el) => el.tabIndex >= 0 && !el.matches(':disabled'));

/** What the tab key stops at, in its order. */
export const tabStops = (root: Element): HTMLElement[] => controls(root).filter((el) => el.getClientRects().length > 0);

/** What had the focus when a dialog opened. */
interface Opener {
  readonly dialog: Element;
  el: HTMLElement;
}
const openers: Opener[] = [];

const focused = (): HTMLElement | null => {
  // Views are tried without a page too.
  const el = globalThis.document?.activeElement as HTMLElement | null | undefined;
  return el && el !== document.body && !el.matches(TYPED) ? el : null;
};
const focusIfNone = (el: HTMLElement | undefined): void => {
  if (document.activeElement === document.body) el?.focus({ preventScroll: true });
};

/** Finds a control again, or else its neighbour, among what is drawn by then. */
function placeOf(el: HTMLElement, panel: Element): () => HTMLElement | undefined {
  const again = finderOf(el);
  const around = [panel, panel.parentElement, panel.parentElement?.parentElement];
  // What goes from the page itself is a dialog, and the focus its opener's.
  const places = around.flatMap((root) =>
    root && !root.contains(document.body) ? [{ root, at: controls(root).indexOf(el) }] : [],
  );
  return () => {
    const place = places.find(({ root }) => root.isConnected);
    if (!place) return undefined;
    const stops = controls(place.root);
    const same = again();
    if (same && stops.includes(same)) return same;
    const next = stops[Math.min(place.at, stops.length - 1)];
    // The next keys would write into a field that nobody chose.
    return next?.matches(TYPED) ? undefined : next;
  };
}

/** Finds again what has lost the focus in this very turn, to a panel that is drawn anew. */
let lost: (() => HTMLElement | undefined) | null = null;

/** Called before a panel is drawn anew, all in one go. */
export function keepFocus(panel: Element): void {
  const el = focused();
  if (el && el !== panel && panel.contains(el)) {
    const again = placeOf(el, panel);
    lost = again;
    queueMicrotask(() => {
      lost = null;
      focusIfNone(again());
    });
  }
  for (const opener of openers) {
    if (!panel.contains(opener.el)) continue;
    const again = placeOf(opener.el, panel);
    queueMicrotask(() => {
      opener.el = again() ?? opener.el;
    });
  }
}

/** Once the dialog has gone, the keys are again where they were when it opened. */
export function giveFocusBack(dialog: Element): void {
  // One that opens as another closes has the same opener.
  const el =
    focused() ??
    lost?.() ??
    openers.findLast((opener) => !opener.dialog.isConnected)?.el ??
    document.activeElement?.closest<HTMLElement>('[role="dialog"] *');
  if (!el || dialog.contains(el)) return;
  const opener: Opener = { dialog, el };
  openers.push(opener);
  new MutationObserver((_, watch) => {
    if (dialog.isConnected) return;
    watch.disconnect();
    openers.splice(openers.indexOf(opener), 1);
    focusIfNone(opener.el);
  }).observe(document.body, { childList: true });
}

/** What each field held before it was typed in. */
const before = new WeakMap<HTMLInputElement, string>();

/** Whether a field holds something else by now. */
const isChanged = (field: HTMLInputElement): boolean => before.has(field) && field.value !== before.get(field);

/** The field that is typed in. */
export function typedIn(): HTMLInputElement | null {
  const field = globalThis.document?.activeElement as HTMLInputElement | null | undefined;
  return field && before.has(field) ? field : null;
}

/** Takes back what was typed in the field that has the focus; notes stay, for they may be long. Answers whether there is one. */
export function leaveField(): boolean {
  const field = typedIn();
  if (!field) return false;
  const text = before.get(field)!;
  if (field.value !== text && field.localName !== 'textarea') {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
  field.blur();
  return true;
}

/**
 * What is typed counts, as if the field had been left: nobody leaves it any more when the page goes, or the panel around it
 * is drawn anew. Answers whether anything was typed.
 */
export function enterField(panel?: Element): boolean {
  const field = typedIn();
  if (!field || !isChanged(field)) return false;
  if (panel && !panel.contains(field)) return false;
  return field.dispatchEvent(new Event('change', { bubbles: true }));
}

/** As if the player had gone on to something else: what was typed counts, and the next letters reach nothing. */
export function endTyping(): void {
  typedIn()?.blur();
}

/** As the browser's own click does. A finger that only rested on the ground takes the focus from nobody when it lifts. */
export function focusPressed(el: Element): void {
  const control = el.closest<HTMLElement>('a[href], button, input, textarea, select-button, label');
  // A label hands it on by itself.
  if (control?.localName !== 'label') control?.focus({ preventScroll: true });
}

globalThis.document?.addEventListener('focusin', ({ target }) => {
  const field = target as HTMLInputElement;
  if (field.matches(TYPED)) before.set(field, field.value);
});

/** Entered and still in the field: from here on there is nothing to take back, and nothing owed. */
globalThis.document?.addEventListener('change', ({ target, isTrusted }) => {
  const field = target as HTMLInputElement;
  if (isTrusted && before.has(field)) before.set(field, field.value);
});

/** A surface that claims its presses leaves the focus on the button before: the next key would press that again. */
globalThis.document?.addEventListener(
  'pointerdown',
  ({ target }) => {
    const el = focused();
    if (el && target instanceof Element && !target.closest(`${STOPS}, label`)) el.blur();
  },
  true,
);
