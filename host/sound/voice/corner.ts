/**
 * How a jump and a kink sound once all is gone from them that lies beyond the top of the spectrum. A wave that is torn up
 * anywhere comes `LATE` and adds what round corners then differ by from its sharp ones; nothing of that comes before its
 * time.
 */
import { Fourier } from '../fft';
import { cos, exp, ln, sin, TAU } from '../maths';

/** Share of the rate up to which a corner is heard whole. */
const PASS = 0.46;
/** Frames that a corner takes to settle, and points to a frame. */
export const CORNER = 32;
export const FINE = 64;
const POINTS = CORNER * FINE;

/** Left over of a jump of 1, and of a slope that grows by 1 in a frame, for each point since. */
export const JUMP = new Float32Array(POINTS + FINE + 2);
export const KINK = new Float32Array(POINTS + FINE + 2);

/** A pulse that holds what can be heard, as early as it can be: all of its sound lies as near to its start as may be. */
function earlyPulse(): Float64Array {
  const size = 4 * POINTS;
  const fourier = new Fourier(size);
  const real = new Float64Array(size);
  const imag = new Float64Array(size);
  for (let n = 1; n < POINTS; n++) {
    const turn = (TAU * n) / POINTS;
    const soft = 0.35875 - 0.48829 * cos(turn) + 0.14128 * cos(2 * turn) - 0.01168 * cos(3 * turn);
    const x = (Math.PI * 2 * PASS * (n - POINTS / 2)) / FINE;
    real[n] = soft * (x === 0 ? 1 : sin(x) / x);
  }
  fourier.transform(real, imag, -1);
  for (let k = 0; k < size; k++) {
    real[k] = 0.5 * ln(real[k] * real[k] + imag[k] * imag[k] + 1e-9);
    imag[k] = 0;
  }
  // Of the logarithm's own spectrum only the later half is kept, twice: that is what pulls a pulse together.
  fourier.transform(real, imag, 1);
  for (let n = 0; n < size; n++) {
    real[n] *= (n === 0 || n === size / 2 ? 1 : n < size / 2 ? 2 : 0) / size;
    imag[n] = 0;
  }
  fourier.transform(real, imag, -1);
  for (let k = 0; k < size; k++) {
    const level = exp(real[k]);
    real[k] = level * cos(imag[k]);
    imag[k] = level * sin(imag[k]);
  }
  fourier.transform(real, imag, 1);
  return real.subarray(0, POINTS);
}

const pulse = earlyPulse();
const whole = pulse.reduce((sum, x) => sum + x, 0);
let late = 0;
for (let n = 0, risen = 0; n < POINTS; n++) {
  JUMP[n] = risen / whole - 1;
  late -= JUMP[n] / FINE;
  risen += pulse[n];
}
/** Frames by which a round wave follows its sharp one. */
export const LATE = late;
for (let n = 0, left = late; n < POINTS; n++) {
  KINK[n] = left;
  left += JUMP[n] / FINE;
}
