// A Sample oscillator's region and loop as its controls have them: in source frames for the drawing, in seconds and in
// frames for whoever types them.

import { clampTo, OSC_LOOP_IDS, type Region, resolveRegion } from '../../vocabulary';
import type { KnobOptions, ValueUnit } from '../ui';
import type { ReadValue } from './sample_words';

/** In source frames. `start` and `end` are where the two controls land, crossed or not; `lo` to `hi` is what plays. */
export interface RegionFrames {
  readonly start: number;
  readonly end: number;
  readonly lo: number;
  readonly hi: number;
  readonly ls: number;
  readonly le: number;
}

const finite = (value: unknown): number => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
const share = (value: unknown): number => clampTo(finite(value), 0, 1);

function resolved(val: ReadValue, pfx: string, frames: number, rate: number): Region {
  const [start, end, loopStart, loopLen] = ['Start', 'End', 'LoopStart', 'LoopLen'].map((key) => share(val(pfx + key)));
  const mode = val(`${pfx}Loop`);
  const loop = mode === 'loop' || mode === 'pingpong' ? OSC_LOOP_IDS[mode] : OSC_LOOP_IDS.off;
  const fade = Math.max(0, finite(val(`${pfx}LoopFade`)));
  const region = { lo: 0, hi: 0, loop: 0, loopStart: 0, loopEnd: 0, fade: 0 };
  return resolveRegion(region, frames, rate, start, end, loop, loopStart, loopLen, fade);
}

export function pcmRegionFrames(val: ReadValue, pfx: string, frames: number): RegionFrames {
  const { lo, hi, loopStart, loopEnd } = resolved(val, pfx, frames, 0);
  const at = (key: string) => share(val(pfx + key)) * frames;
  return { start: at('Start'), end: at('End'), lo, hi, ls: loopStart, le: loopEnd };
}

/** The crossfade on each side of the loop's seam, in source frames; 0 where no loop plays. */
export function pcmLoopFadeFrames(val: ReadValue, pfx: string, frames: number, rate: number): number {
  const { loop, fade } = resolved(val, pfx, frames, rate);
  return loop === OSC_LOOP_IDS.off ? 0 : fade;
}

/** A place or a length in a sample. */
export function sampleSeconds(seconds: number): string {
  const size = Math.abs(seconds);
  return `${seconds.toFixed(size < 10 ? 3 : size < 100 ? 2 : 1)} s`;
}

type Span = readonly [origin: number, span: number];

function unitsOver(spanNow: () => Span, rate: number): ValueUnit[] {
  const fromKnob = (value: number) => {
    const [origin, span] = spanNow();
    return span > 0 ? origin + value * span : 0;
  };
  const toKnob = (frame: number) => {
    const [origin, span] = spanNow();
    return span > 0 ? (frame - origin) / span : 0;
  };
  return [
    { label: 'seconds', decimals: 3, fromKnob: (v) => fromKnob(v) / rate, toKnob: (x) => toKnob(x * rate) },
    { label: 'frames', decimals: 0, fromKnob, toKnob },
  ];
}

/** For a control whose share `v` names the source frame `origin` + `v` × `span`. */
export function sampleRegionUnits(origin: number, span: number, rate: number): ValueUnit[] | null {
  return span > 0 && rate > 0 ? unitsOver(() => [origin, span], rate) : null;
}

/** For a control whose span another control sets: asked anew at every conversion. */
export function sampleRegionUnitsLazy(span: () => Span, rate: number): ValueUnit[] | null {
  return rate > 0 ? unitsOver(span, rate) : null;
}

export interface RegionControl {
  readonly key: `osc${number}${'Start' | 'End' | 'LoopStart' | 'LoopLen'}`;
  readonly label: string;
  readonly opts: KnobOptions;
}

export type RegionControls = Readonly<Record<'start' | 'end' | 'loopStart' | 'loopLen', RegionControl>>;

/** The four controls wherever they are: knobs of the voice form, and markers. `valueNow` is asked when one is used. */
export function sampleRegionControls(
  pfx: `osc${number}`,
  frames: number,
  rate: number,
  valueNow: ReadValue,
): RegionControls {
  const units = sampleRegionUnits(0, frames, rate);
  const format = (share: number) => sampleSeconds((share * frames) / rate);
  const place: KnobOptions = { decimals: 3, ...(units && { units, format }) };
  const inRegion = (span: (region: RegionFrames) => Span): KnobOptions => {
    const lazy = sampleRegionUnitsLazy(() => span(pcmRegionFrames(valueNow, pfx, frames)), rate);
    return { decimals: 2, ...(lazy && { units: lazy }) };
  };
  return {
    start: { key: `${pfx}Start`, label: 'Start', opts: place },
    end: { key: `${pfx}End`, label: 'End', opts: place },
    loopStart: { key: `${pfx}LoopStart`, label: 'Loop start', opts: inRegion(({ lo, hi }) => [lo, hi - lo]) },
    loopLen: { key: `${pfx}LoopLen`, label: 'Loop length', opts: inRegion(({ hi, ls }) => [0, hi - ls]) },
  };
}
