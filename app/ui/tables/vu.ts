// What a level looks like: the bar's length, its colour, and how it falls between the engine's answers.

const FLOOR_DB = -60;
const YELLOW_DB = -12;
const RED_DB = -3;
/** Longer than the gap between two answers, so that a steady sound reads steady. */
const HOLD_MS = 80;
const FALL_DB_PER_S = 120;

/** One meter's state; starts as `{ hold: 0 }`. */
export interface VuState {
  /** What was shown last. */
  hold: number;
  /** When. */
  at?: number;
  /** The newest answer that was not silence, and when it came. */
  last?: number;
  lastAt?: number;
}

/** The level to show at `nowMs`, `peak` being the answer since the last paint, 0 for none. */
export function vuHoldStep(state: VuState, peak: number, nowMs: number): number {
  if (peak > 0) {
    state.last = peak;
    state.lastAt = nowMs;
  }
  const isHeld = state.lastAt !== undefined && nowMs - state.lastAt < HOLD_MS;
  const floor = isHeld ? (state.last ?? 0) : 0;
  const elapsed = state.at === undefined ? 0 : Math.max(0, nowMs - state.at);
  const fallen = state.hold * 10 ** ((-FALL_DB_PER_S / 20) * (elapsed / 1000));
  state.hold = Math.max(floor, fallen);
  state.at = nowMs;
  return state.hold;
}

/** The bar of a linear peak: its length in per cent and its colour in the palette. */
export function vuFromPeak(peakLinear: number): { pct: number; color: string } {
  const db = peakLinear > 0 ? 20 * Math.log10(peakLinear) : Number.NEGATIVE_INFINITY;
  const pct = Math.min(100, Math.max(0, ((db - FLOOR_DB) / -FLOOR_DB) * 100));
  if (db > RED_DB) return { pct, color: 'var(--vu-red)' };
  return { pct, color: db > YELLOW_DB ? 'var(--vu-yellow)' : 'var(--vu-green)' };
}

/** Paints a meter; its style draws it from these two properties alone. */
export function paintVu(el: HTMLElement, peakLinear: number): void {
  const { pct, color } = vuFromPeak(peakLinear);
  el.style.setProperty('--vu', `${pct.toFixed(1)}%`);
  el.style.setProperty('--vu-color', color);
}
