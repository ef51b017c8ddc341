/** How strongly people hear what sounds: the public recipe of two filters that weigh frequencies as heads and ears do. */

/** The filters' coefficients are those for this rate. */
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

export function weighed(input: ArrayLike<number>): Float64Array {
  return filtered(filtered(input, HEAD), EAR);
}
