// Every pointer on the page, and what lay under it when it came down. A press belongs to what the finger saw: whatever
// opens, closes, glides or is redrawn meanwhile neither takes it nor loses it. A press that would meet something else is
// stopped here, before anybody hears of it; one whose control was only redrawn still gets its click. Who redraws asks
// `isPressed`, or leaves the waiting to `whenFree`.

import { DOUBLE_TAP_MS, LONG_PRESS_MS } from './event_manager';
import { focusPressed } from './focus';
import { isLone, tellOf } from './lone_touches';
import { controlAt, type Finger, isNear, type Landing, misses, type Press } from './press';
import { finderOf } from './redrawn';
import { isOnKeys, isUnmeant, standingOf } from './unmeant';

/** How far a finger may travel, on each axis, and still tap. */
const TAP_SLOP = 12;
/** No finger gets further than this and back between two taps. */
const REACH_PX = 200;
/** A list still moves while its scroll events follow each other like this. */
const GLIDE_MS = 120;
/** A click comes this soon behind its lift, or never. */
const CLICK_MS = 100;
/** A press is remembered for as long as an answer may be late that it waits for. */
const KEPT_MS = 2000;

/** All that tells whose press it was: a pointer's event, or a touch. */
interface Trace {
  readonly pointerId?: number;
  readonly identifier?: number;
  readonly clientX?: number;
  readonly clientY?: number;
}

const KEYED = 'button, a, select-button, [role=option], input:is([type=range], [type=checkbox], [type=radio])';
/** Those that press such a control or slide it. All others may be held while the hand is elsewhere. */
const PRESSING = /^(Enter| |Arrow.+|Home|End|Page.+)$/;

/** Oldest first. */
let presses: readonly Press[] = [];
/** Whoever taps without a press, like a key. */
const nobody: Finger = { presses: 0, tap: null };
/** A finger scrolls, by the browser's hand or by ours. */
let panning = false;
let glide: { readonly el: EventTarget | null; readonly at: number } = { el: null, at: Number.NEGATIVE_INFINITY };
/** The newest that was heard of the mouse while its button is down. */
let held: PointerEvent | null = null;
/** What waits to be redrawn until nobody presses in it, there where it matters. */
const waiting = new Map<Element, { readonly draw: () => void; readonly on: string }>();

/** A touch on a list that glides only stops it. A slider knows itself whether it is slid. */
const stopsGlide = ({ at }: Landing, target: Element): boolean =>
  at - glide.at < GLIDE_MS && glide.el instanceof Element && glide.el.contains(target) && !target.matches('input');

/** A finger goes on tapping near where it was; further away it is another one. */
function fingerAt({ pointer, kind, x, y }: Landing, target: Element): Finger {
  const down = presses.filter(({ lifted }) => lifted === null).map(({ finger }) => finger);
  const alike = presses.filter((press) => press.kind === kind && isOnKeys(press.target) === isOnKeys(target));
  const free = alike.filter(({ finger }) => !down.includes(finger));
  const way = (press: Press) => (press.pointer === pointer ? 0 : Math.hypot(press.x - x, press.y - y));
  const [nearest] = free.sort((one, other) => way(one) - way(other));
  return nearest && way(nearest) < REACH_PX ? nearest.finger : { presses: 0, tap: null };
}

function begin(landing: Landing, target: Element, idle: boolean): Press {
  const finger = fingerAt(landing, target);
  const turn = ++finger.presses;
  const control = controlAt(target);
  const place = { control: finderOf(control), stood: standingOf(control) };
  const fresh = { touch: null, shared: false, still: true, claimed: false, clicked: false, lifted: null, over: false };
  const press: Press = { ...landing, ...fresh, ...place, finger, turn, target, idle };
  presses = [...presses, press];
  if (idle) end(press);
  return press;
}

function end(press: Press): void {
  if (press.over) return;
  press.over = true;
  press.lifted ??= performance.now();
  // It holds on to the panel that it was in.
  setTimeout(() => {
    presses = presses.filter((other) => other !== press);
  }, KEPT_MS);
  // Behind the handlers of its click, which see the page as it was pressed.
  if (waiting.size > 0) setTimeout(catchUp);
}

function endAll(which: (press: Press) => boolean = () => true): void {
  for (const press of presses) if (which(press)) end(press);
}

function catchUp(): void {
  for (const [part, { draw, on }] of [...waiting]) {
    if (isPressed(part, on)) continue;
    waiting.delete(part);
    if (part.isConnected) draw();
  }
}

/** Whether a finger, a mouse or a key is on something in this part of the page, or its click is still to come. */
export function isPressed(part: Element, on = '*'): boolean {
  return presses.some(({ over, target }) => !over && part.contains(target) && target.closest(on) !== null);
}

/** Draws now, or as soon as nobody presses in this part of the page. Of several that wait for one part the last is run. */
export function whenFree(part: Element, draw: () => void, on = '*'): void {
  waiting.delete(part);
  if (isPressed(part, on)) waiting.set(part, { draw, on });
  else draw();
}

/**
 * Whether this tap is the second of a double one: by the same finger on the same thing, whatever others do meanwhile. The
 * thing is the control that was pressed, also when the first tap has redrawn it, or goes by a name.
 */
export function isDoubleTap(tap: Trace = {}, name?: string, within = DOUBLE_TAP_MS): boolean {
  const press = pressOf(tap);
  const { finger, turn } = press ?? { finger: nobody, turn: 0 };
  const at = press?.lifted ?? performance.now();
  const thing = () => name ?? press?.control() ?? null;
  const before = finger.tap;
  finger.tap = { thing, at, turn };
  return before?.thing() === thing() && turn - before.turn <= 1 && at - before.at < within;
}

/** When the press began that a click ends. */
export const pressedAt = (click: MouseEvent): number => pressOf(click)?.at ?? click.timeStamp;

/** Whether a touch means nothing to what it lies on: it may still scroll. */
export function isIdleTouch({ changedTouches }: TouchEvent): boolean {
  return [...changedTouches].every(({ identifier }) => pressUnder(identifier)?.idle);
}

/** Actions that a press has begun, by name, and that still wait for the engine or for an answer. */
const running = new Set<string>();

/** Runs an action unless it is under way already: nobody is asked the same twice because the engine takes its time. */
export async function beginOnce(name: string, run: () => unknown): Promise<void> {
  if (running.has(name)) return;
  running.add(name);
  try {
    await run();
  } finally {
    running.delete(name);
  }
}

// What the browser tells

function drop(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}

/** Only the first button of a mouse presses. What the others do is the browser's alone. */
function onAnyButton(event: MouseEvent): void {
  if (event.button > 0) event.stopPropagation();
}

/** In a tab of its own, a place in the app would be the app once more. */
function onOtherClick(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('a[href^="#"]')) event.preventDefault();
}

/**
 * What a finger means that has just landed: it knows where it goes. What was pressed before it is done first, and what
 * glides has come.
 */
function hitBy({ pointerType, isTrusted, clientX, clientY, target }: PointerEvent): Element {
  if (pointerType !== 'touch' || !isTrusted) return target as Element;
  // A slider gets no click, nor does what was held.
  const isOwed = ({ kind, at, lifted, claimed, over, target: { localName } }: Press) =>
    !over && !claimed && kind === 'touch' && localName !== 'input' && lifted !== null && lifted - at < LONG_PRESS_MS;
  const owed = presses.filter(isOwed);
  const glides = [...document.querySelectorAll('#sidebar, #sidebar-handle')].flatMap((part) => part.getAnimations());
  if (owed.length + glides.length === 0) return target as Element;
  for (const press of owed) click(press);
  for (const glide of glides) glide.finish();
  return document.elementFromPoint(clientX, clientY) ?? (target as Element);
}

function onDown(event: PointerEvent): void {
  const { pointerId: pointer, pointerType: kind, clientX: x, clientY: y, timeStamp: at, target } = event;
  if (event.button > 0 || !(event.isTrusted || isLone(pointer)) || !(target instanceof Element)) return;
  const hit = hitBy(event);
  const told = hit === target ? event : new PointerEvent('pointerdown', event);
  // The first of its kind: the lifts of all others were lost, and the focus goes from what a key is on.
  if (event.isPrimary) {
    endAll((press) => press.kind === kind || press.kind === 'key');
    panning = false;
  }
  if (kind === 'mouse') held = event;
  const landing = { pointer, kind, x, y, at, sparesFocus: () => told.defaultPrevented };
  const idle = stopsGlide(landing, hit) || isUnmeant(landing, hit, presses);
  const press = begin(landing, hit, idle);
  if (idle || hit !== target) event.stopPropagation();
  if (idle || hit === target) return;
  press.shared = true;
  hit.setPointerCapture(pointer);
  hit.dispatchEvent(told);
}

const newestOf = (pointer: number): Press | undefined => presses.findLast((press) => press.pointer === pointer);
/** Every new finger takes the lowest number that is free. */
const pressUnder = (identifier: number): Press | undefined => presses.findLast(({ touch }) => touch === identifier);

/** A finger that the browser counts no more has lifted unheard. */
function endLostTouches(touches: TouchList): void {
  const here = new Set([...touches].map(({ identifier }) => identifier));
  // A lone one is told of in a moment.
  endAll(({ pointer, touch, lifted }) => touch !== null && lifted === null && !here.has(touch) && !isLone(pointer));
}

function onUp({ pointerId, pointerType, clientX, clientY, timeStamp }: PointerEvent): void {
  if (pointerType === 'mouse') held = null;
  const press = newestOf(pointerId);
  if (!press || press.lifted !== null) return;
  press.lifted = timeStamp;
  if (Math.max(Math.abs(clientX - press.x), Math.abs(clientY - press.y)) > TAP_SLOP) press.still = false;
  // Behind the end of the touch, which a control may claim, and behind the click of a mouse.
  setTimeout(() => clickInstead(press));
  setTimeout(() => end(press), CLICK_MS);
}

/** The browser makes none for a finger beside others, nor for a mouse whose button was redrawn under it. */
function clickInstead(press: Press): void {
  if (press.kind === 'touch' ? press.shared : !press.target.isConnected) click(press);
}

/** A control that is still there gets its click, covered or not. */
function click(press: Press): void {
  const { kind, pointer, x, y, still, clicked, claimed, idle, target, control, sparesFocus } = press;
  if (!still || clicked || claimed || idle) return;
  const find = () => (target.isConnected ? target : control());
  const hit = find();
  if (!hit?.checkVisibility() || hit.closest(':disabled, [disabled]')) return;
  press.clicked = true;
  if (!sparesFocus()) focusPressed(hit);
  end(press);
  const place = { clientX: x, clientY: y, pointerId: pointer ?? 0, pointerType: kind };
  const way = { bubbles: true, cancelable: true, composed: true, view: window, detail: 1 };
  // What was typed in the field that was left counts by now, and may have drawn the control anew.
  find()?.dispatchEvent(new PointerEvent('click', { ...way, ...place }));
}

function onCancel({ pointerId, pointerType }: PointerEvent): void {
  if (pointerType === 'mouse') held = null;
  const press = newestOf(pointerId);
  if (!press) return;
  press.still = false;
  panning ||= pointerType === 'touch';
  end(press);
}

function onTouchStart(event: TouchEvent): void {
  if (!event.isTrusted) return;
  endLostTouches(event.touches);
  for (const touch of event.changedTouches) {
    const here = ({ pointer, touch: known, x, y }: Press) =>
      pointer !== null && known === null && Math.hypot(x - touch.clientX, y - touch.clientY) < 1;
    if (!presses.some(here)) tellOf(touch);
    const press = presses.findLast(here);
    if (press) press.touch = touch.identifier;
  }
  if (event.touches.length > 1) for (const press of presses) press.shared ||= press.lifted === null;
  const isElsewhere = [...event.changedTouches].every(
    ({ identifier }) => (pressUnder(identifier)?.target ?? event.target) !== event.target,
  );
  if (!isIdleTouch(event) && !isElsewhere) return;
  event.stopPropagation();
  // A slider would follow the finger, heard or not.
  if (event.target instanceof HTMLInputElement && event.cancelable) event.preventDefault();
  if (isElsewhere) passOn(event);
}

/** A knob takes touches itself, also one that the browser has aimed at what glided over it. */
function passOn(event: TouchEvent): void {
  const { touches, changedTouches } = event;
  const told = new Event('touchstart', { bubbles: true, cancelable: true, composed: true });
  const hit = pressUnder(changedTouches[0].identifier)?.target.closest('.knob-canvas');
  hit?.dispatchEvent(Object.assign(told, { touches, changedTouches }));
  if (told.defaultPrevented && event.cancelable) event.preventDefault();
}

/** A touch that a control has claimed makes no click. */
function onTouchHandled({ changedTouches, defaultPrevented }: TouchEvent): void {
  if (!defaultPrevented) return;
  for (const { identifier } of changedTouches) {
    const press = pressUnder(identifier);
    if (press) press.claimed = true;
  }
}

function onTouchEnd({ touches }: TouchEvent): void {
  if (touches.length === 0) panning = false;
  endLostTouches(touches);
}

function onScroll({ target, timeStamp: at }: Event): void {
  if (panning || (target === glide.el && at - glide.at < GLIDE_MS)) glide = { el: target, at };
}

/** Not every browser tells whose click it is. */
function pressOf({ pointerId, identifier, clientX = Number.NaN, clientY = Number.NaN }: Trace): Press | undefined {
  if (identifier !== undefined) return pressUnder(identifier);
  const own = pointerId === undefined ? undefined : newestOf(pointerId);
  return own ?? presses.findLast((press) => isNear(press, clientX, clientY));
}

/** A label that was clicked clicks what it names. */
const isNamedBy = (el: Element, { target }: Press): boolean =>
  [...((el as HTMLInputElement).labels ?? [])].some((label) => label.contains(target));

function onClick(event: MouseEvent): void {
  const { target, detail, isTrusted } = event;
  if (!isTrusted || !(target instanceof Element)) return;
  // A key's.
  if (detail === 0) {
    endAll(({ kind }) => kind === 'key');
    return;
  }
  const press = pressOf(event);
  if (!press || (press.clicked && isNamedBy(target, press))) return;
  const strays = misses(press, target);
  if (press.idle || press.clicked || strays) drop(event);
  if (strays) click(press);
  press.clicked = true;
  end(press);
}

/** Those of a mouse, and the ones that the browser makes of a tap. */
function onMouse(event: MouseEvent): void {
  const press = event.isTrusted && event.target instanceof Element && pressOf(event);
  if (press && (press.idle || misses(press, event.target as Element))) drop(event);
}

const isDragging = ({ buttons }: MouseEvent): boolean => (buttons & 1) === 1;

function onMove(event: PointerEvent): void {
  if (!held || event.pointerType !== 'mouse') return;
  if (isDragging(event)) held = event;
  else loseMouse();
}

/** A tap ends as a mouse that comes, presses and lifts: who drags with the real one would follow it there, and let go. */
function onTapAsMouse(event: MouseEvent): void {
  if (held && event.isTrusted && !isDragging(event)) event.stopPropagation();
}

/**
 * The button comes up where nobody here hears it. A browser says when a touch is taken away, but not when a mouse is: who
 * drags would follow it without its button.
 */
function loseMouse(): void {
  if (!held) return;
  const { target, pointerId, clientX, clientY } = held;
  const el = target instanceof Element && target.isConnected ? target : document.body;
  const way = { bubbles: true, composed: true, view: window, clientX, clientY };
  el.dispatchEvent(new PointerEvent('pointercancel', { ...way, pointerId, pointerType: 'mouse' }));
  el.dispatchEvent(new MouseEvent('mouseup', way));
  if (el.hasPointerCapture(pointerId)) el.releasePointerCapture(pointerId);
}

/** Whoever took the window keeps the lifts. */
function onLeft(): void {
  loseMouse();
  endAll();
}

/**
 * Whether a key is an input method's: its Enter takes a proposal, its Escape drops it. Safari tells it by the number alone.
 * A phone's keyboard composes every word, but its Enter is meant; it has no `code`.
 */
const isComposing = ({ isComposing, code, keyCode }: KeyboardEvent): boolean =>
  keyCode === 229 || (isComposing && code !== '');

function onKey(event: KeyboardEvent): void {
  const { type, key, repeat, target, timeStamp: at } = event;
  if (isComposing(event)) {
    event.stopPropagation();
    return;
  }
  if (repeat) {
    // Each would press anew, and by now another control may have the focus. Space scrolls on where it presses nothing.
    const isPress = (key === 'Enter' || key === ' ') && target instanceof Element;
    if (isPress && target.matches(`${KEYED}, [tabindex="0"]`) && !(key === ' ' && target.matches('a'))) drop(event);
    return;
  }
  endAll(({ kind }) => kind === 'key');
  if (type === 'keyup' || !PRESSING.test(key) || !(target instanceof Element) || !target.matches(KEYED)) return;
  const nowhere = { x: Number.NaN, y: Number.NaN, sparesFocus: () => true };
  begin({ pointer: null, kind: 'key', at, ...nowhere }, target, false);
}

function watch(): void {
  for (const name of ['pointerdown', 'mousedown', 'mouseup'] as const) addEventListener(name, onAnyButton, true);
  addEventListener('pointerdown', onDown, true);
  addEventListener('pointerup', onUp, true);
  addEventListener('pointercancel', onCancel, true);
  addEventListener('pointermove', onMove, { capture: true, passive: true });
  addEventListener('touchstart', onTouchStart, { capture: true, passive: false });
  for (const name of ['touchend', 'touchcancel'] as const) addEventListener(name, onTouchEnd, true);
  for (const name of ['touchstart', 'touchend'] as const) addEventListener(name, onTouchHandled);
  for (const name of ['mousedown', 'dblclick'] as const) addEventListener(name, onMouse, true);
  for (const name of ['mousemove', 'mouseup'] as const) addEventListener(name, onTapAsMouse, true);
  addEventListener('click', onClick, true);
  addEventListener('auxclick', onOtherClick, true);
  addEventListener('scroll', onScroll, { capture: true, passive: true });
  addEventListener('keydown', onKey, true);
  addEventListener('keyup', onKey, true);
  addEventListener('blur', onLeft);
  document.addEventListener('visibilitychange', onLeft);
}

if (globalThis.document) watch();
