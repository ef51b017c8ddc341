// A drawn sound: its wave, and over it the region, the loop and the markers. Across and down it runs from 0 to 1 and is
// stretched to its box, so a window that moves costs one transform, not another outline.

import type { Onset } from '../engine/actions/samples';
import { createEl, SVG_NS } from '../ui';
import { type SampleMarks, sampleMarks } from './marks';
import { pcmLoopFadeFrames } from './region';
import type { ReadValue } from './sample_words';
import { type Stretch, sampleOnsetTicks, sampleWavePath, type WaveAnswer } from './wave';

const SAMPLE_CYCLE_MIN_PX = 4;
const SAMPLE_TICK_PX = 10;
const SAMPLE_HANDLE_PX = 11;
/** What stands exactly at the window's edge is drawn. */
const EDGE = 1e-9;

export interface SampleSurface {
  readonly svg: SVGSVGElement;
  readonly zero: Element;
  readonly wave: Element;
  readonly path: Element;
  readonly marks: Element;
  /** On screen, in pixels; 0 until the first layout. */
  width: number;
  height: number;
  /** The answer whose outline stands. */
  ans: WaveAnswer | null;
  /** What stands over it. */
  drawn: readonly Shape[];
}

type Shape = readonly [className: string, d: string];

/** The window is `a` to `b`, in source frames. */
export interface SamplePaint extends Stretch {
  /** Of the whole sound; 0 draws an empty box. */
  readonly frames: number;
  readonly rate: number;
  readonly ans: WaveAnswer | null;
  readonly val: ReadValue;
  readonly pfx: `osc${number}`;
  /** Dims what lies outside the region. */
  readonly shade?: boolean;
  readonly loop?: boolean;
  readonly fades?: boolean;
  readonly lines?: boolean;
  /** Markers have a handle. */
  readonly handles?: boolean;
  /** A window to outline. */
  readonly win?: Stretch;
  /** Frames per cycle of a wavetable. */
  readonly cycle?: number;
  readonly onsets?: readonly Onset[] | null;
}

/** `resized` is called once it has a size, and when that changes: nothing measures in the middle of painting. */
export function sampleSurfaceSvg(container: Element, cls: string, resized: () => void): SampleSurface {
  const box = { class: `sample-wave-svg ${cls}`, viewBox: '0 0 1 1', preserveAspectRatio: 'none' };
  const svg = createEl('svg', box, container, SVG_NS);
  createEl('rect', { class: 'sample-wave-bg', x: 0, y: 0, width: 1, height: 1 }, svg, SVG_NS);
  const zero = createEl('path', { class: 'sample-wave-zero', d: 'M0 .5H1' }, svg, SVG_NS);
  // Handles stand out over the ends, the wave does not.
  const inside = createEl('svg', { width: 1, height: 1, viewBox: '0 0 1 1' }, svg, SVG_NS);
  const wave = createEl('g', null, inside, SVG_NS);
  const path = createEl('path', { class: 'sample-wave-fill' }, wave, SVG_NS);
  const marks = createEl('g', null, svg, SVG_NS);
  const surface: SampleSurface = { svg, zero, wave, path, marks, width: 0, height: 0, ans: null, drawn: [] };
  new ResizeObserver(([{ contentRect }]) => {
    if (!svg.isConnected) return;
    surface.width = contentRect.width;
    surface.height = contentRect.height;
    resized();
  }).observe(svg);
  return surface;
}

export function paintSampleSurface(s: SampleSurface, v: SamplePaint): SampleMarks | null {
  const { frames, a, b, ans, val, pfx } = v;
  s.zero.classList.toggle('hidden', !(frames > 0));
  if (ans !== s.ans) {
    s.ans = ans;
    s.path.setAttribute('d', ans ? sampleWavePath(ans) : '');
  }
  s.wave.classList.toggle('hidden', !(frames > 0 && ans));
  if (!(frames > 0)) {
    drawShapes(s, []);
    return null;
  }
  const span = b - a;
  // While a fresh answer is on its way, the last one moves and stretches with the markers.
  if (ans) s.wave.setAttribute('transform', `matrix(${1 / span} 0 0 1 ${(ans.a - a) / span} 0)`);
  const layout = sampleMarks(val, pfx, frames);
  drawShapes(s, [...shapesOf(v, layout, s)]);
  return layout;
}

/** Where the drawing lies on the screen, without the room around it. */
export function sampleSurfaceBox(svg: SVGSVGElement): { readonly left: number; readonly width: number } {
  const { left, width } = (svg.firstElementChild ?? svg).getBoundingClientRect();
  return { left, width: Math.max(width, 1) };
}

/** A window on the move changes few of many shapes, and each written one costs the browser another look. */
function drawShapes(s: SampleSurface, shapes: readonly Shape[]): void {
  const { children } = s.marks;
  while (children.length > shapes.length) s.marks.lastChild?.remove();
  shapes.forEach(([className, d], i) => {
    const before = s.drawn[i] ?? [];
    const el = children[i] ?? createEl('path', null, s.marks, SVG_NS);
    if (before[0] !== className) el.setAttribute('class', className);
    if (before[1] !== d) el.setAttribute('d', d);
  });
  s.drawn = shapes;
}

/** What stands over the wave, from the bottom up. */
function* shapesOf(
  v: SamplePaint,
  { r, looping, pingpong, marks }: SampleMarks,
  { width, height }: Pick<SampleSurface, 'width' | 'height'>,
): Iterable<Shape> {
  const { a, b, frames, win, cycle = 0 } = v;
  const span = b - a;
  const at = (frame: number) => (frame - a) / span;
  function* band(cls: string, from: number, to: number): Iterable<Shape> {
    const left = Math.max(0, at(Math.min(from, to)));
    const right = Math.min(1, at(Math.max(from, to)));
    if (right > left) yield [cls, box(left, 0, right, 1)];
  }

  if (cycle > 0 && (cycle / span) * width >= SAMPLE_CYCLE_MIN_PX) {
    let d = '';
    for (let k = Math.max(1, Math.ceil(a / cycle)); k * cycle <= b && k * cycle < frames; k++)
      d += line(at(k * cycle), 1);
    yield ['sample-cycle-line', d];
  }
  if (v.shade) {
    yield* band('sample-wave-out', 0, r.lo);
    yield* band('sample-wave-out', r.hi, frames);
  }
  if (v.loop && looping) yield* band(pingpong ? 'env-loop-band pingpong' : 'env-loop-band', r.ls, r.le);
  const fade = v.fades && looping ? pcmLoopFadeFrames(v.val, v.pfx, frames, v.rate) : 0;
  if (fade > 0) {
    yield* band('sample-fade-band', r.ls, r.ls + fade);
    yield* band('sample-fade-band', r.le - fade, r.le);
  }
  if (v.onsets) {
    const length = height > 0 ? SAMPLE_TICK_PX / height : 0.06;
    const ticks = sampleOnsetTicks(v.onsets, a, b, width);
    yield ['sample-onset-tick', ticks.map(({ x }) => line(x, length)).join('')];
  }
  for (const { frame, loop } of v.lines ? marks : []) {
    const x = at(frame);
    if (x < -EDGE || x > 1 + EDGE) continue;
    yield [loop ? 'sample-mark-line loop' : 'sample-mark-line', line(x, 1)];
    if (!v.handles) continue;
    const halfWidth = width > 0 ? SAMPLE_HANDLE_PX / 2 / width : 0.01;
    const halfHeight = height > 0 ? SAMPLE_HANDLE_PX / 2 / height : 0.03;
    yield ['auto-curve-handle', box(x - halfWidth, 0.3 * halfHeight, x + halfWidth, 2.3 * halfHeight)];
  }
  if (win) yield ['sample-window', box(at(win.a), 0, at(win.b), 1)];
}

function box(left: number, top: number, right: number, bottom: number): string {
  return `M${left} ${top}H${right}V${bottom}H${left}Z`;
}

/** From the top edge down. */
function line(x: number, length: number): string {
  return `M${x} 0V${length}`;
}
