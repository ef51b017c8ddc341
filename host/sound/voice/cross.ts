/**
 * What a higher oscillator does to a lower one. It leaves its mark in the lower one's buffers, which that one reads when its
 * turn comes: several add their phases and multiply their factors.
 */
import { OSC_MOD_KINDS, OSC_MODS } from '../../../vocabulary/index';
import { outputFactors, phaseMoves, RUN, run, speedFactors, wave } from './buffers';
import { OSCILLATORS } from './pitch';

const KINDS = Object.keys(OSC_MOD_KINDS);
const FM = KINDS.indexOf('fm');
const RING = KINDS.indexOf('ring');
const AM = KINDS.indexOf('am');
const PM = KINDS.indexOf('pm');
export const SYNC = KINDS.indexOf('sync');
export const SOFT_SYNC = KINDS.indexOf('softsync');

/** By oscillator and the wire number of its Mod: what it does (-1 nothing), and to which one. */
export const MOD_PLACES = 32;
export const modKinds = new Int8Array(OSCILLATORS * MOD_PLACES).fill(-1);
export const modTargets = new Int8Array(OSCILLATORS * MOD_PLACES);
for (const osc of [2, 3, 4] as const) {
  OSC_MODS[osc].forEach(({ kind, to }, at) => {
    modKinds[(osc - 1) * MOD_PLACES + at + 1] = KINDS.indexOf(kind);
    modTargets[(osc - 1) * MOD_PLACES + at + 1] = to - 1;
  });
}

/** What reaches each oscillator in the running stretch, as bits. */
export const reached = new Uint8Array(OSCILLATORS);
export const MOVED = 1;
export const SPED = 2;
export const SCALED = 4;
export const RESTARTED = 8;
export const SOFTLY = 16;

/** Lets the finished wave act on a lower oscillator, as deep as `run` says. */
export function actOn(target: number, kind: number, from: number, to: number): void {
  let depth = run[RUN.depth];
  const step = (run[RUN.depthTo] - depth) / (to - from);
  if (kind === PM) {
    const moves = phaseMoves[target];
    if ((reached[target] & MOVED) === 0) moves.fill(0, from, to);
    reached[target] |= MOVED;
    for (let n = from; n < to; n++) {
      depth += step;
      moves[n] += depth * wave[n];
    }
    return;
  }
  const factors = kind === FM ? speedFactors[target] : outputFactors[target];
  const bit = kind === FM ? SPED : SCALED;
  if ((reached[target] & bit) === 0) factors.fill(1, from, to);
  reached[target] |= bit;
  if (kind === FM) {
    for (let n = from; n < to; n++) {
      depth += step;
      factors[n] *= 1 + depth * wave[n];
    }
    return;
  }
  const offset = kind === AM ? 0.5 : 0;
  const scale = kind === RING ? 1 : 0.5;
  for (let n = from; n < to; n++) {
    depth += step;
    const d = Math.min(depth, 1);
    factors[n] *= 1 - d + d * (offset + scale * wave[n]);
  }
}
