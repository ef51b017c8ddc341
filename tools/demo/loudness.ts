/** How loud music is to people, in LUFS: the mean over all weighed stretches of 400 ms that are not pauses. */
import { LOUDNESS_RATE, weighed } from '../../host/sound/loudness';

const HOP = LOUDNESS_RATE / 10;
const HOPS = 4;
const SILENCE = -70;
const PAUSE = -10;

const lufs = (power: number) => -0.691 + 10 * Math.log10(power);
const mean = (list: readonly number[]) => list.reduce((sum, x) => sum + x, 0) / list.length;

/** The loudness of a stereo sound as a whole; negative infinity for silence. */
export function loudness(left: ArrayLike<number>, right: ArrayLike<number>): number {
  const hops = new Array<number>(Math.floor(left.length / HOP)).fill(0);
  for (const side of [left, right]) {
    const heard = weighed(side);
    for (let i = 0; i < hops.length * HOP; i++) hops[Math.floor(i / HOP)] += (heard[i] * heard[i]) / HOP;
  }
  const stretches = hops.slice(HOPS - 1).map((_, at) => mean(hops.slice(at, at + HOPS)));
  const heard = stretches.filter((power) => lufs(power) > SILENCE);
  if (!heard.length) return Number.NEGATIVE_INFINITY;
  const floor = lufs(mean(heard)) + PAUSE;
  return lufs(mean(heard.filter((power) => lufs(power) > floor)));
}
