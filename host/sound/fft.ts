/** Discrete Fourier transform in place, for lengths that are a power of two. */
import { cos, sin, TAU } from './maths';

/**
 * The tables are worked out once for `size`; `transform` then only reads them and makes nothing
 * new.
 */
export class Fourier {
  private readonly turns: Float64Array;
  private readonly swaps: Int32Array;

  constructor(readonly size: number) {
    this.turns = new Float64Array(size);
    // Half a circle of cosine and sine pairs fills all `size` places.
    for (let i = 0; i < size / 2; i++) {
      this.turns[2 * i] = cos((TAU * i) / size);
      this.turns[2 * i + 1] = sin((TAU * i) / size);
    }
    this.swaps = new Int32Array(size);
    // `j` is `i` with its bits mirrored, counted up from the top bit: leading ones are cleared,
    // the next zero is set. For 8 that gives 0, 4, 2, 6, 1, 5, 3, 7.
    for (let i = 1, j = 0; i < size; i++) {
      let bit = size >> 1;
      for (; j & bit; bit >>= 1) j ^= bit;
      j ^= bit;
      this.swaps[i] = j;
    }
  }

  /** `direction` -1 takes a signal apart, 1 puts it together again, `size` times as loud. */
  transform(real: Float64Array, imag: Float64Array, direction: -1 | 1): void {
    const { size, turns, swaps } = this;
    for (let i = 0; i < size; i++) {
      const j = swaps[i];
      // Each pair turns up twice; a second swap would undo the first.
      if (i >= j) continue;
      const re = real[i];
      const im = imag[i];
      real[i] = real[j];
      imag[i] = imag[j];
      real[j] = re;
      imag[j] = im;
    }
    for (let half = 1; half < size; half *= 2) {
      const stride = size / half;
      for (let start = 0; start < size; start += 2 * half) {
        for (let k = 0; k < half; k++) {
          const wr = turns[k * stride];
          const wi = direction * turns[k * stride + 1];
          const a = start + k;
          const b = a + half;
          const re = real[b] * wr - imag[b] * wi;
          const im = real[b] * wi + imag[b] * wr;
          // `b` is written first, since both results need the old value at `a`.
          real[b] = real[a] - re;
          imag[b] = imag[a] - im;
          real[a] += re;
          imag[a] += im;
        }
      }
    }
  }
}
