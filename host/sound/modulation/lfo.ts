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

/** The levels between which a random wave moves: for each of its two rows the running cycle, its level and the next one. */
export class Draws {
  readonly rows = new Float64Array(6).fill(Number.NaN);
  private seed = 0;

  start(seed: number): void {
    this.seed = seed;
    this.rows.fill(Number.NaN);
  }

  reach(row: number, cycle: number): void {
    if (this.rows[row] === cycle) return;
    this.rows[row] = cycle;
    this.rows[row + 1] = levelOf(this.seed + (row === 0 ? 0 : 1), cycle);
    this.rows[row + 2] = levelOf(this.seed + (row === 0 ? 0 : 1), cycle + 1);
  }
}

/**
 * Random levels, each gliding to the next over the last share of its cycle, which stands at `glide` among the fields; or a
 * drift without any cycle. In place, as above.
 */
export function randomWaveAt(
  io: Float64Array,
  at: number,
  wave: number,
  draws: Draws,
  fields: Float64Array,
  glide: number,
): void {
  const { rows } = draws;
  const place = io[at];
  const cycle = Math.floor(place);
  const u = place - cycle;
  draws.reach(0, cycle);
  if (wave !== LFO_WAVE_IDS.drift) {
    const share = fields[glide];
    const glided = Math.max(0, (u - (1 - share)) / Math.max(share, 1e-6));
    io[at] = rows[1] + (rows[2] - rows[1]) * glided;
    return;
  }
  const quick = place * 2.7;
  const quickCycle = Math.floor(quick);
  const v = quick - quickCycle;
  draws.reach(3, quickCycle);
  const slow = rows[1] + (rows[2] - rows[1]) * u * u * (3 - 2 * u);
  io[at] = 0.75 * slow + 0.25 * (rows[4] + (rows[5] - rows[4]) * v * v * (3 - 2 * v));
}

export function isRandom(wave: number): boolean {
  return wave === LFO_WAVE_IDS.random || wave === LFO_WAVE_IDS.drift;
}
