/** What the ear would say of a rendered sound, for the tools that listen to many. */
import { Fourier } from '../host/sound/fft';

export const WINDOW = 8192;

/** Power of each bin, summed over the whole sound. */
export function spectrum(side: Float32Array): Float64Array {
  const fourier = new Fourier(WINDOW);
  const powers = new Float64Array(WINDOW / 2);
  for (let at = 0; at + WINDOW <= side.length; at += WINDOW / 2) {
    const real = Float64Array.from({ length: WINDOW }, (_, n) => side[at + n] * Math.sin((Math.PI * n) / WINDOW) ** 2);
    const imag = new Float64Array(WINDOW);
    fourier.transform(real, imag, -1);
    for (let bin = 0; bin < powers.length; bin++) powers[bin] += real[bin] ** 2 + imag[bin] ** 2;
  }
  return powers;
}

/** Hz below and above which half of the power lies. */
export function centreOf(powers: Float64Array, rate: number): number {
  const total = powers.reduce((sum, x) => sum + x, 1e-12);
  let below = 0;
  let centre = 0;
  while (below < total / 2 && centre < powers.length) below += powers[centre++];
  return (centre * rate) / WINDOW;
}
