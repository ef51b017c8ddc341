/**
 * One cycle of every plain wave, in as many copies as there are half octaves, each with only the partials that still fit
 * below the top of the spectrum at its pitch. Whoever reads picks the copy by the speed of the phase, so nothing folds
 * back. All waves start at 0 and rise, and are 0 again half-way: copies can change places there unheard.
 */
import { sin, TAU } from '../maths';

export const TABLE = 4096;
/** Highest share of the sample rate at which a partial may lie. */
export const TOP = 0.45;

/** Partials of each copy, the bare sine first. */
const PARTIALS = [1, 2, 3, 4, 6, 8, 11, 16, 23, 32, 45, 64, 91, 128, 181, 256, 362, 512, 724, 1024];
const MOST = PARTIALS[PARTIALS.length - 1];

/** The copy for a number of partials that fit. */
const copyFor = new Uint8Array(MOST + 1);
for (let fit = 1, copy = 0; fit <= MOST; fit++) {
  if (copy + 1 < PARTIALS.length && PARTIALS[copy + 1] <= fit) copy++;
  copyFor[fit] = copy;
}

const oneCycle = new Float64Array(TABLE);
for (let i = 0; i < TABLE; i++) oneCycle[i] = sin((TAU * i) / TABLE);

/** Two points more than the cycle, for a reader that stands on its very end. */
function build(partial: (n: number) => number): readonly Float32Array[] {
  const sum = new Float64Array(TABLE);
  let built = 0;
  return PARTIALS.map((partials) => {
    while (built < partials) {
      const n = ++built;
      const level = partial(n);
      if (level !== 0) for (let i = 0; i < TABLE; i++) sum[i] += level * oneCycle[(i * n) % TABLE];
    }
    return closed(sum);
  });
}

function closed(cycle: Float64Array): Float32Array {
  const table = new Float32Array(TABLE + 2);
  table.set(cycle);
  table[TABLE] = cycle[0];
  table[TABLE + 1] = cycle[1];
  return table;
}

const sine = closed(oneCycle);

export const SINE: readonly Float32Array[] = PARTIALS.map(() => sine);
export const TRIANGLE = build((n) => (n % 2 === 0 ? 0 : (n % 4 === 1 ? 8 : -8) / (Math.PI * Math.PI * n * n)));
/** Rises from 0, falls from 1 to -1 half-way. */
export const SAW = build((n) => (n % 2 === 0 ? -2 : 2) / (Math.PI * n));
export const SQUARE = build((n) => (n % 2 === 0 ? 0 : 4 / (Math.PI * n)));

/** The copy for a phase that moves by `speed` cycles in a frame; -1 when not even the bare sine fits. */
export function copyAt(speed: number): number {
  if (speed > TOP) return -1;
  const fit = TOP / speed;
  return fit >= MOST ? PARTIALS.length - 1 : copyFor[fit | 0];
}
