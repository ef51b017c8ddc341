// The fingers on a sample's wave. One drags a marker, holds it for its value, taps to hear the sound from there, or pulls
// the window along; two pinch it.

import { clampTo } from '../../vocabulary';
import type { PelmatraApp } from '../shell/app';
import { claimTouches, eventManager, LONG_PRESS_MS } from '../ui';
import { type MarkDrag, markDrag } from './app_sample_marks';
import { sampleSurfaceBox } from './surface';
import type { Stretch } from './wave';

/** A press moves nothing until the finger has travelled this far. */
const SAMPLE_SLOP_PX = 8;
/** A marker looks for a zero crossing this far on the screen, or so many seconds of sound, whichever is more. */
const SAMPLE_SNAP_PX = 12;
const SAMPLE_SNAP_SECS = 0.05;
/** How near an onset catches a marker, or the start of a tap's play. */
export const SAMPLE_TRANSIENT_PX = 24;
/** Fingers one above the other are read as this far apart, or the zoom would jump. */
const SAMPLE_PINCH_MIN_PX = 16;
/** The wheel's travel that shows twice or half as much, as a pinch has it. */
const WHEEL_DOUBLE = 70;

interface Point {
  readonly x: number;
  readonly y: number;
}

type Gesture =
  | { readonly kind: 'mark'; readonly pointer: number; readonly from: Point; readonly drag: MarkDrag; active: boolean }
  | {
      readonly kind: 'pan';
      readonly pointer: number;
      readonly from: Point;
      readonly win: Stretch;
      active: boolean;
      /** A lift plays from where the press began. */
      tap: boolean;
    }
  | {
      readonly kind: 'pinch';
      readonly pointers: readonly [number, number];
      /** Between the fingers at the start, in pixels, and their middle from the surface's left edge. */
      readonly apart: number;
      readonly middle: number;
      readonly win: Stretch;
    };

export class WaveTouch {
  /** In the order in which they came down. */
  private readonly fingers = new Map<number, Point>();
  private gesture: Gesture | null = null;
  private longPress: ReturnType<typeof setTimeout> | undefined;
  /** Where the surface lies, as the newest press found it. */
  private box = { left: 0, width: 1 };

  constructor(
    private readonly view: PelmatraApp,
    private readonly svg: SVGSVGElement,
  ) {
    claimTouches(svg);
    eventManager.on(svg, 'pointerdown', (event) => this.press(event));
    eventManager.on(svg, 'pointermove', (event) => this.move(event));
    eventManager.on(svg, 'pointerup', (event) => this.lift(event, true));
    eventManager.on(svg, 'wheel', (event) => this.turn(event));
    // The system took it: nothing was meant.
    for (const name of ['pointercancel', 'lostpointercapture'] as const) {
      eventManager.on(svg, name, (event) => this.lift(event, false));
    }
  }

  private press(event: PointerEvent): void {
    event.preventDefault();
    this.box = sampleSurfaceBox(this.svg);
    holdPointer(this.svg, event.pointerId);
    const from = { x: event.clientX, y: event.clientY };
    this.fingers.set(event.pointerId, from);
    const t = this.view._sampleEditTarget();
    const win = this.view._sampleEditWindow(t);
    if (!t || !win || (this.gesture?.kind === 'mark' && this.gesture.active)) return;
    clearTimeout(this.longPress);
    if (this.fingers.size > 1) {
      this.pinchFrom(win);
      return;
    }
    const mark = this.view._sampleMarkAt(t, win, from.x - this.box.left, this.box.width);
    const pointer = event.pointerId;
    const gesture: Gesture = mark
      ? { kind: 'mark', pointer, from, drag: markDrag(mark), active: false }
      : { kind: 'pan', pointer, from, win, active: false, tap: true };
    this.gesture = gesture;
    this.longPress = setTimeout(() => this.held(gesture), LONG_PRESS_MS);
  }

  private held(gesture: Gesture): void {
    if (this.gesture !== gesture) return;
    if (gesture.kind === 'pan') gesture.tap = false;
    if (gesture.kind !== 'mark' || !this.svg.isConnected) return;
    this.gesture = null;
    this.view._openSampleMarkDialog(gesture.drag.id);
  }

  private pinchFrom(win: Stretch): void {
    const [[one, first], [two, second]] = this.fingers;
    this.gesture = { kind: 'pinch', pointers: [one, two], ...spread(first, second, this.box.left), win };
  }

  private move({ pointerId, clientX, clientY }: PointerEvent): void {
    if (!this.fingers.has(pointerId)) return;
    const now = { x: clientX, y: clientY };
    this.fingers.set(pointerId, now);
    const { gesture, view } = this;
    const t = gesture && view._sampleEditTarget();
    const win = t && view._sampleEditWindow(t);
    if (!gesture || !t || !win) return;
    const { left, width } = this.box;
    if (gesture.kind === 'pinch') {
      const [first, second] = gesture.pointers.map((id) => this.fingers.get(id) ?? now);
      const { apart, middle } = spread(first, second, left);
      const before = gesture.win.b - gesture.win.a;
      const zoomed = (before * gesture.apart) / apart;
      // The frame that was first between the fingers stays there.
      const held = gesture.win.a + (gesture.middle / width) * before;
      view._sampleEditSetWindow(t, held - (middle / width) * zoomed, zoomed);
      return;
    }
    if (gesture.pointer !== pointerId) return;
    const { from } = gesture;
    if (!gesture.active) {
      if (Math.hypot(now.x - from.x, now.y - from.y) < SAMPLE_SLOP_PX) return;
      clearTimeout(this.longPress);
      gesture.active = true;
      if (gesture.kind === 'mark' && !view._sampleMarkBegin(gesture.drag, t)) {
        this.gesture = null;
        return;
      }
    }
    if (gesture.kind === 'pan') {
      const { a, b } = gesture.win;
      view._sampleEditSetWindow(t, a - ((now.x - from.x) / width) * (b - a), b - a);
      return;
    }
    const perPx = (win.b - win.a) / width;
    const frame = Math.min(t.frames, Math.max(0, win.a + (now.x - left) * perPx));
    const reach = Math.max(1, SAMPLE_SNAP_PX * perPx, SAMPLE_SNAP_SECS * t.rate);
    view._sampleMarkMove(gesture.drag, t, frame, reach, SAMPLE_TRANSIENT_PX * perPx);
  }

  /** A trackpad's pinch comes as a wheel with Ctrl. Up and down alone scrolls the page. */
  private turn(event: WheelEvent): void {
    const { ctrlKey, deltaX, deltaY, clientX } = event;
    const t = this.view._sampleEditTarget();
    const win = this.view._sampleEditWindow(t);
    if (!t || !win || this.gesture || (!ctrlKey && Math.abs(deltaX) <= Math.abs(deltaY))) return;
    event.preventDefault();
    const { left, width } = sampleSurfaceBox(this.svg);
    const span = win.b - win.a;
    const zoomed = ctrlKey ? span * 2 ** clampTo(deltaY / WHEEL_DOUBLE, -1, 1) : span;
    // What lies under the pointer stays there, or goes with the wheel.
    const shift = ctrlKey ? ((clientX - left) / width) * (span - zoomed) : (deltaX / width) * span;
    this.view._sampleEditSetWindow(t, win.a + shift, zoomed);
  }

  private lift({ pointerId }: PointerEvent, lifted: boolean): void {
    if (!this.fingers.delete(pointerId)) return;
    const { gesture, view } = this;
    if (!gesture) return;
    if (gesture.kind === 'pinch') {
      if (!gesture.pointers.includes(pointerId)) return;
      // The finger that stays pulls the window on.
      const [left] = this.fingers;
      const win = view._sampleEditWindow(view._sampleEditTarget());
      this.gesture =
        left && win ? { kind: 'pan', pointer: left[0], from: left[1], win, active: true, tap: false } : null;
      return;
    }
    if (gesture.pointer !== pointerId) return;
    clearTimeout(this.longPress);
    this.gesture = null;
    if (gesture.kind === 'mark') {
      if (gesture.active) view._sampleMarkRelease(gesture.drag);
    } else if (gesture.tap && !gesture.active && lifted) {
      view._sampleTapPlay(gesture.from.x - this.box.left, this.box.width);
    }
  }
}

/** Only sideways distance counts. */
function spread(first: Point, second: Point, left: number): { apart: number; middle: number } {
  return {
    apart: Math.max(SAMPLE_PINCH_MIN_PX, Math.abs(first.x - second.x)),
    middle: (first.x + second.x) / 2 - left,
  };
}

/** Moves go on coming to the element that the finger began on. */
export function holdPointer(element: Element, pointer: number): void {
  try {
    element.setPointerCapture(pointer);
  } catch {
    // Without a live pointer the gesture goes on uncaptured.
  }
}
