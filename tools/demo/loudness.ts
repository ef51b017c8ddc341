/**
 * How loud music is to people, in LUFS: the public recipe of two filters that weigh frequencies as heads and ears do,
 * and the mean over all stretches of 400 ms that are not pauses. Its coefficients are those for 48 kHz.
 */
export const LOUDNESS_RATE = 48000;

/** Biquads as b0, b1, b2, a1, a2: a head lifts the treble, an ear misses the deepest bass. */
const HEAD = [1.53512485958697, -2.69169618940638, 1.19839281085285, -1.69065929318241, 0.73248077421585];
const EAR = [1, -2, 1, -1.99004745483398, 0.99007225036621];

function filtered(input: ArrayLike<number>, [b0, b1, b2, a1, a2]: readonly number[]): Float64Array {
  const output = new Float64Array(input.length);
  let one = 0;
  let two = 0;
  for (let i = 0; i < input.length; i++) {
    const x = input[i];
    const y = b0 * x + one;
    one = b1 * x - a1 * y + two;
    two = b2 * x - a2 * y;
    output[i] = y;
  }
  return output;
}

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
    const weighed = filtered(filtered(side, HEAD), EAR);
    for (let i = 0; i < hops.length * HOP; i++) hops[Math.floor(i / HOP)] += (weighed[i] * weighed[i]) / HOP;
  }
  const stretches = hops.slice(HOPS - 1).map((_, at) => mean(hops.slice(at, at + HOPS)));
  const heard = stretches.filter((power) => lufs(power) > SILENCE);
  if (!heard.length) return Number.NEGATIVE_INFINITY;
  const floor = lufs(mean(heard)) + PAUSE;
  return lufs(mean(heard.filter((power) => lufs(power) > floor)));
}
