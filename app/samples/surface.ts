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
  /** The answer whose outline stands. */
  ans: WaveAnswer | null;
}

/** The window is `a` to `b`, in source frames. */
export interface SamplePaint extends Stretch {
  /** Of the whole sound; 0 draws an empty box. */
  readonly frames: number;
  readonly rate: number;
  readonly ans: WaveAnswer | null;
  readonly val: ReadValue;
  readonly pfx: string;
  /** Dims what lies outside the region. */
  readonly shade?: boolean;
  readonly loop?: boolean;
  readonly fades?: boolean;
  readonly lines?: boolean;
  /** The box on screen, for markers that have a handle. */
  readonly handles?: { readonly width: number; readonly height: number };
  /** A window to outline. */
  readonly win?: Stretch;
  /** Frames per cycle of a wavetable, and the width on screen that its lines need. */
  readonly cycle?: number;
  readonly px?: number;
  readonly onsets?: readonly Onset[] | null;
}

export function sampleSurfaceSvg(container: Element, cls: string): SampleSurface {
  const box = { class: `sample-wave-svg ${cls}`, viewBox: '0 0 1 1', preserveAspectRatio: 'none' };
  const svg = createEl('svg', box, container, SVG_NS);
  createEl('rect', { class: 'sample-wave-bg', x: 0, y: 0, width: 1, height: 1 }, svg, SVG_NS);
  const zero = createEl('line', { class: 'sample-wave-zero', x1: 0, y1: 0.5, x2: 1, y2: 0.5 }, svg, SVG_NS);
  const wave = createEl('g', null, svg, SVG_NS);
  const path = createEl('path', { class: 'sample-wave-fill' }, wave, SVG_NS);
  const marks = createEl('g', null, svg, SVG_NS);
  return { svg, zero, wave, path, marks, ans: null };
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
    s.marks.replaceChildren();
    return null;
  }
  const span = b - a;
  // While a fresh answer is on its way, the last one moves and stretches with the markers.
  if (ans) s.wave.setAttribute('transform', `matrix(${1 / span} 0 0 1 ${(ans.a - a) / span} 0)`);
  const layout = sampleMarks(val, pfx, frames);
  s.marks.replaceChildren(...drawMarks(v, layout));
  return layout;
}

function* drawMarks(v: SamplePaint, { r, looping, pingpong, marks }: SampleMarks): Iterable<SVGElement> {
  const { a, b, frames, handles, win, cycle = 0, px = 0 } = v;
  const span = b - a;
  const at = (frame: number) => (frame - a) / span;
  function* band(cls: string, from: number, to: number) {
    const left = Math.max(0, at(Math.min(from, to)));
    const width = Math.min(1, at(Math.max(from, to))) - left;
    if (width > 0) yield rect(cls, left, 0, width, 1);
  }

  if (cycle > 0 && (cycle / span) * px >= SAMPLE_CYCLE_MIN_PX) {
    for (let k = Math.max(1, Math.ceil(a / cycle)); k * cycle <= b && k * cycle < frames; k++) {
      yield line('sample-cycle-line', at(k * cycle), 1);
    }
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
    const length = handles?.height ? SAMPLE_TICK_PX / handles.height : 0.06;
    for (const { x } of sampleOnsetTicks(v.onsets, a, b, px)) yield line('sample-onset-tick', x, length);
  }
  for (const { frame, loop } of v.lines ? marks : []) {
    const x = at(frame);
    if (x < -EDGE || x > 1 + EDGE) continue;
    yield line(loop ? 'sample-mark-line loop' : 'sample-mark-line', x, 1);
    if (!handles) continue;
    const halfWidth = handles.width ? SAMPLE_HANDLE_PX / 2 / handles.width : 0.01;
    const halfHeight = handles.height ? SAMPLE_HANDLE_PX / 2 / handles.height : 0.03;
    yield rect('auto-curve-handle', x - halfWidth, 0.3 * halfHeight, 2 * halfWidth, 2 * halfHeight);
  }
  if (win) yield rect('sample-window', at(win.a), 0, at(win.b) - at(win.a), 1);
}

function rect(cls: string, x: number, y: number, width: number, height: number): SVGElement {
  return createEl('rect', { class: cls, x, y, width, height }, null, SVG_NS);
}

/** From the top edge down. */
function line(cls: string, x: number, length: number): SVGElement {
  return createEl('line', { class: cls, x1: x, y1: 0, x2: x, y2: length }, null, SVG_NS);
}
