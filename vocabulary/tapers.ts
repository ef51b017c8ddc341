// How travel becomes a value: the position of a knob, a controller, a modulator or a lane on the range it moves over.
// What a hand turns, what a controller sends and what the engine plays all land on the same number.

import { CTRL_KINDS, type CtrlKind, ctrlKind } from './controls';
import { clampTo } from './curves';
import { CTRL_CURVE_IDS, CTRL_CURVE_K, type CtrlCurve } from './limits';

/** The range of a modulation or lane target: `log` and `sq` (square) are its taper, neither means linear. */
export interface TargetRange {
  readonly min: number;
  readonly max: number;
  readonly log?: boolean;
  readonly sq?: boolean;
}

/** The value at position 0..1. It is not rounded: a lane over a list of choices may rest between two. */
export function targetValueAt({ min, max, log, sq }: TargetRange, position: number): number {
  const p = clampTo(position, 0, 1);
  if (log && min > 0 && max > 0) return min * (max / min) ** p;
  return min + (sq ? p * p : p) * (max - min);
}

export function targetPositionOf({ min, max, log, sq }: TargetRange, value: number): number {
  if (log && min > 0 && max > 0) {
    return clampTo(Math.log(clampTo(value, min, max) / min) / Math.log(max / min), 0, 1);
  }
  const share = clampTo((value - min) / Math.max(max - min, 1e-12), 0, 1);
  return sq ? Math.sqrt(share) : share;
}

/** A control as far as its range and taper go. An unset end follows the value space of its kind. */
export interface CtrlSpan {
  readonly kind?: string;
  readonly min?: number;
  readonly max?: number;
  readonly curve?: string;
}

export function ctrlRange(ctrl: CtrlSpan): { lo: number; hi: number } {
  const { wireMax } = ctrlKind(ctrl.kind);
  const lo = ctrl.min ?? 0;
  const hi = ctrl.max ?? wireMax;
  const sound = Number.isFinite(lo) && Number.isFinite(hi) && lo >= 0 && hi <= wireMax && lo < hi;
  return sound ? { lo, hi } : { lo: 0, hi: wireMax };
}

export function ctrlCurveOf(ctrl: Pick<CtrlSpan, 'curve'> | null | undefined): CtrlCurve {
  return CTRL_CURVE_IDS.find((id) => id === ctrl?.curve) ?? 'lin';
}

/** "geo" makes equal travel an equal ratio, which a range that touches 0 does not have. */
export function ctrlCurveEffective<C extends string>(curve: C, lo: number, hi: number): C | 'exp' {
  return curve === 'geo' && !(lo > 0 && hi > 0 && lo !== hi) ? 'exp' : curve;
}

const REACH = Math.exp(CTRL_CURVE_K) - 1;
const rising = (x: number) => (Math.exp(CTRL_CURVE_K * x) - 1) / REACH;
const falling = (x: number) => Math.log(1 + x * REACH) / CTRL_CURVE_K;

/** The share of the range lo..hi that a control's position 0..1 selects. */
export function ctrlCurveShape(curve: string, pos: number, lo: number, hi: number): number {
  const p = clampTo(pos, 0, 1);
  switch (ctrlCurveEffective(curve, lo, hi)) {
    case 'exp':
      return rising(p);
    case 'log':
      return falling(p);
    case 'geo':
      // The ends are exact, so that full travel reaches the top value.
      return p === 0 || p === 1 ? p : clampTo((lo * (hi / lo) ** p - lo) / (hi - lo), 0, 1);
    default:
      return p;
  }
}

/** The position 0..1 that selects this share of the range. */
export function ctrlCurveUnshape(curve: string, unit: number, lo: number, hi: number): number {
  const u = clampTo(unit, 0, 1);
  switch (ctrlCurveEffective(curve, lo, hi)) {
    case 'exp':
      return falling(u);
    case 'log':
      return rising(u);
    case 'geo':
      return u === 0 || u === 1 ? u : clampTo(Math.log((lo + u * (hi - lo)) / lo) / Math.log(hi / lo), 0, 1);
    default:
      return u;
  }
}

/** The address a control sends on. Old files may hold one beyond its kind's space: it sends at the edge. */
export function ctrlOutputAddress(kind: string | undefined, ccNum: number): number {
  return clampTo(ccNum, 0, ctrlKind(kind).maxAddress);
}

/** A control as lanes and modulators name it: "cc:74", or "pb" for the one kind without an address. */
export function ctrlTargetString(kind: string | undefined, addr: number): string {
  const { name, maxAddress } = ctrlKind(kind);
  return maxAddress === 0 ? name : `${name}:${Math.trunc(addr)}`;
}

/** Null for a target that is no control. The address may lie beyond the kind's space. */
export function parseCtrlTarget(target: unknown): { kind: CtrlKind; address: number } | null {
  if (typeof target !== 'string') return null;
  for (const { name, maxAddress } of CTRL_KINDS) {
    if (maxAddress === 0) {
      if (target === name) return { kind: name, address: 0 };
    } else if (target.startsWith(`${name}:`)) {
      const address = Number.parseInt(target.slice(name.length + 1), 10);
      return Number.isNaN(address) ? null : { kind: name, address };
    }
  }
  return null;
}
