/**
 * What an LFO's wave gives at a place in its run. The place counts cycles from the start, so a wave needs no memory: the
 * random ones draw a level for each whole cycle from a hash.
 */
import { LFO_WAVE_IDS } from '../../../vocabulary/index';
import { hash32, sin, TAU } from '../maths';

const POINTS = 1024;
const sine = Float64Array.from({ length: POINTS + 2 }, (_, n) => sin((TAU * n) / POINTS));

/** The waves that go round, -1..1. `offset` is a share of the cycle. */
export function cyclicWave(wave: number, place: number, offset: number): number {
  const shifted = place + offset;
  const u = shifted - Math.floor(shifted);
  if (wave === LFO_WAVE_IDS.sine) {
    const at = u * POINTS;
    const k = at | 0;
    return sine[k] + (sine[k + 1] - sine[k]) * (at - k);
  }
  if (wave === LFO_WAVE_IDS.triangle) return u < 0.25 ? 4 * u : u < 0.75 ? 2 - 4 * u : 4 * u - 4;
  if (wave === LFO_WAVE_IDS.saw) return 2 * u - 1;
  return u < 0.5 ? 1 : -1;
}

/** -1..1, the same for the same seed and cycle. */
function levelOf(seed: number, cycle: number): number {
  return hash32(seed, cycle | 0, 0x6c666f, 0) / 2147483648 - 1;
}

function wander(seed: number, place: number): number {
  const cycle = Math.floor(place);
  const u = place - cycle;
  const from = levelOf(seed, cycle);
  return from + (levelOf(seed, cycle + 1) - from) * u * u * (3 - 2 * u);
}

/** Random levels, each gliding to the next over the last share `glide` of its cycle; or a drift without any cycle. */
export function randomWave(wave: number, place: number, glide: number, seed: number): number {
  if (wave === LFO_WAVE_IDS.drift) return 0.75 * wander(seed, place) + 0.25 * wander(seed + 1, place * 2.7);
  const cycle = Math.floor(place);
  const from = levelOf(seed, cycle);
  const glided = (place - cycle - (1 - glide)) / Math.max(glide, 1e-6);
  return glided <= 0 ? from : from + (levelOf(seed, cycle + 1) - from) * glided;
}

export function isRandom(wave: number): boolean {
  return wave === LFO_WAVE_IDS.random || wave === LFO_WAVE_IDS.drift;
}
