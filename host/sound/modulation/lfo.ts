/**
 * What an LFO's wave gives at a place in its run. The place counts cycles from the start, so a wave needs no memory: the
 * random ones draw a level for each whole cycle from a hash.
 */
import { LFO_WAVE_IDS } from '../../../vocabulary/index';
import { hash32, sin, TAU } from '../maths';

const POINTS = 1024;
const sine = Float64Array.from({ length: POINTS + 2 }, (_, n) => sin((TAU * n) / POINTS));

/** The waves that go round, -1..1. In place: a number of cycles becomes what the wave gives there. */
export function cyclicWaveAt(io: Float64Array, at: number, wave: number): void {
  const u = io[at] - Math.floor(io[at]);
  if (wave === LFO_WAVE_IDS.sine) {
    const place = u * POINTS;
    const k = place | 0;
    io[at] = sine[k] + (sine[k + 1] - sine[k]) * (place - k);
  } else if (wave === LFO_WAVE_IDS.triangle) io[at] = u < 0.25 ? 4 * u : u < 0.75 ? 2 - 4 * u : 4 * u - 4;
  else if (wave === LFO_WAVE_IDS.saw) io[at] = 2 * u - 1;
  else io[at] = u < 0.5 ? 1 : -1;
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
