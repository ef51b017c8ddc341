/**
 * What an LFO's wave gives at a place in its run. The place counts cycles from the start, so a wave needs no memory: the
 * random ones draw a level for each whole cycle from a hash.
 */
import { LFO_WAVE_IDS } from '../../../vocabulary/index';
import { hash32, sin, TAU } from '../maths';

/** -1..1, the same for the same seed and cycle. */
function levelOf(seed: number, cycle: number): number {
  return hash32(seed, cycle | 0, 0x6c666f, 0) / 2147483648 - 1;
}

function smooth(u: number): number {
  return u * u * (3 - 2 * u);
}

function wander(seed: number, place: number): number {
  const cycle = Math.floor(place);
  const from = levelOf(seed, cycle);
  return from + (levelOf(seed, cycle + 1) - from) * smooth(place - cycle);
}

/** `offset` shifts the periodic waves; under random it is the share of a cycle spent gliding to the next level. */
export function lfoWave(wave: number, place: number, offset: number, seed: number): number {
  if (wave === LFO_WAVE_IDS.drift) return 0.75 * wander(seed, place) + 0.35 * wander(seed + 1, place * 2.7);
  if (wave === LFO_WAVE_IDS.random) {
    const cycle = Math.floor(place);
    const from = levelOf(seed, cycle);
    const glided = (place - cycle - (1 - offset)) / Math.max(offset, 1e-6);
    return glided <= 0 ? from : from + (levelOf(seed, cycle + 1) - from) * glided;
  }
  const shifted = place + offset;
  const u = shifted - Math.floor(shifted);
  switch (wave) {
    case LFO_WAVE_IDS.triangle:
      return u < 0.25 ? 4 * u : u < 0.75 ? 2 - 4 * u : 4 * u - 4;
    case LFO_WAVE_IDS.square:
      return u < 0.5 ? 1 : -1;
    case LFO_WAVE_IDS.saw:
      return 2 * u - 1;
    default:
      return sin(TAU * u);
  }
}
