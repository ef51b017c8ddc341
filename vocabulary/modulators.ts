// Which modulator may drive which. A modulator reaches only those above it in its owner's order, so links never form a
// circle. Page and engine both ask here; the checks at the end stop either from starting on rules that have drifted.

import type { ModFieldMode } from './bounds';
import type { ModRef } from './records';

/** An owner's modulators from top to bottom; whatever it does not name follows, envelopes first. */
export type ModOrder = readonly ModRef[];

/** The place of each modulator in its owner's order, 0 at the top, in the order of the owner's two lists. */
export interface ModPositions {
  readonly env: readonly number[];
  readonly lfo: readonly number[];
}

/** Orders come out of files: an entry that names no modulator, or one already placed, counts for nothing. */
export function modPositions(
  order: ModOrder | null | undefined,
  envIds: readonly number[] | null | undefined,
  lfoIds: readonly number[] | null | undefined,
): ModPositions {
  const ids = { env: envIds ?? [], lfo: lfoIds ?? [] };
  const places = { env: ids.env.map(() => -1), lfo: ids.lfo.map(() => -1) };
  let next = 0;
  for (const entry of (order ?? []) as readonly (ModOrder[number] | null | undefined)[]) {
    const kind = entry?.[0] === 'env' ? 'env' : 'lfo';
    const index = ids[kind].indexOf(entry?.[1] as number);
    if (index >= 0 && places[kind][index] < 0) places[kind][index] = next++;
  }
  const placed = (place: number) => (place < 0 ? next++ : place);
  const env = places.env.map(placed);
  return { env, lfo: places.lfo.map(placed) };
}

export function modGraphPos(isEnv: boolean, index: number, positions: ModPositions): number {
  const places = isEnv ? positions.env : positions.lfo;
  return index >= 0 && index < places.length ? places[index] : Number.POSITIVE_INFINITY;
}

/** A note-gated source never drives a continuous LFO: there would be no one note to take its value from. */
export function modLinkAllowed(
  sourceIsEnv: boolean,
  sourceIndex: number,
  sourceContinuous: boolean,
  destIsEnv: boolean,
  destIndex: number,
  destContinuous: boolean,
  positions: ModPositions,
): boolean {
  const source = modGraphPos(sourceIsEnv, sourceIndex, positions);
  const dest = modGraphPos(destIsEnv, destIndex, positions);
  if (!Number.isFinite(source) || !Number.isFinite(dest)) return false;
  if (dest >= source) return false;
  return !destContinuous || sourceContinuous;
}

/**
 * Whether a field of class `on` has a knob on a destination in `mode`: for an LFO 0 free and 1 synced, for an envelope
 * 0 ADSR, 1 Custom in seconds and 2 Custom in steps.
 */
export function modFieldCovers(on: ModFieldMode, destIsEnv: boolean, mode: number): boolean {
  if (on !== 'any' && on.startsWith('env') !== destIsEnv) return false;
  switch (on) {
    case 'any':
    case 'lfoAny':
    case 'envAny':
      return true;
    case 'lfoFree':
    case 'envAdsr':
      return mode === 0;
    case 'lfoSynced':
    case 'envMseg':
      return mode !== 0;
    case 'envMsegFree':
      return mode === 1;
    case 'envMsegSynced':
      return mode === 2;
    default:
      return false;
  }
}

const ENV = true;
const LFO = false;

const COVERS: readonly [on: ModFieldMode, destIsEnv: boolean, mode: number, covers: boolean][] = [
  ['lfoFree', LFO, 0, true],
  ['lfoFree', LFO, 1, false],
  ['lfoSynced', LFO, 1, true],
  ['lfoAny', LFO, 1, true],
  ['lfoAny', ENV, 0, false],
  ['envAdsr', ENV, 0, true],
  ['envAdsr', ENV, 1, false],
  ['envMseg', ENV, 1, true],
  ['envMseg', ENV, 2, true],
  ['envMsegFree', ENV, 1, true],
  ['envMsegFree', ENV, 2, false],
  ['envMsegSynced', ENV, 2, true],
  ['envMsegSynced', ENV, 1, false],
  ['envAny', ENV, 0, true],
  ['any', LFO, 1, true],
  ['any', ENV, 0, true],
];
for (const [on, destIsEnv, mode, covers] of COVERS) {
  if (modFieldCovers(on, destIsEnv, mode) !== covers) throw new Error(`modFieldCovers drifted from the engine: ${on}`);
}

const POSITIONS: readonly [order: ModOrder | null, env: number[], lfo: number[], places: ModPositions][] = [
  [null, [11, 12], [21, 22], { env: [0, 1], lfo: [2, 3] }],
  [
    [
      ['lfo', 22],
      ['env', 11],
    ],
    [11, 12],
    [21, 22],
    { env: [1, 2], lfo: [3, 0] },
  ],
  [
    [
      ['env', 99],
      ['lfo', 21],
      ['lfo', 21],
    ],
    [11],
    [21],
    { env: [1], lfo: [0] },
  ],
];
for (const [order, env, lfo, places] of POSITIONS) {
  if (JSON.stringify(modPositions(order, env, lfo)) !== JSON.stringify(places)) {
    throw new Error('modPositions drifted from the engine');
  }
}

type End = readonly [isEnv: boolean, index: number, continuous: boolean];
const FOUR = modPositions(null, [11, 12], [21, 22]);
const LFO_FIRST = modPositions(
  [
    ['lfo', 21],
    ['env', 11],
  ],
  [11],
  [21],
);
const ENV_FIRST = modPositions(null, [11], [21]);
const LINKS: readonly [source: End, dest: End, positions: ModPositions, allowed: boolean][] = [
  [[ENV, 1, false], [ENV, 0, false], FOUR, true],
  [[ENV, 0, false], [ENV, 1, false], FOUR, false],
  [[ENV, 1, false], [LFO, 0, false], FOUR, false],
  [[LFO, 0, true], [ENV, 1, false], FOUR, true],
  [[LFO, 0, false], [LFO, 1, false], FOUR, false],
  [[LFO, 1, false], [LFO, 0, true], FOUR, false],
  [[LFO, 1, true], [LFO, 0, true], FOUR, true],
  [[ENV, 0, false], [LFO, 0, false], LFO_FIRST, true],
  [[ENV, 0, false], [LFO, 0, false], ENV_FIRST, false],
];
for (const [source, dest, positions, allowed] of LINKS) {
  if (modLinkAllowed(...source, ...dest, positions) !== allowed) {
    throw new Error('modLinkAllowed drifted from the engine');
  }
}
