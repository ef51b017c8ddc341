/** Wavetables as sums of partials, each frame a step further on the way. */
import type { Preset } from './preset';
import { wavFile } from './wav';

const CYCLE = 2048;
const FRAMES = 32;
const PARTIALS = 256;

/** `level` gives a partial's strength at a place 0 to 1 of the way. */
function table(level: (partial: number, place: number) => number): Uint8Array {
  const samples = new Float32Array(CYCLE * FRAMES);
  for (let frame = 0; frame < FRAMES; frame++) {
    const cycle = samples.subarray(frame * CYCLE, (frame + 1) * CYCLE);
    for (let partial = 1; partial <= PARTIALS; partial++) {
      const strength = level(partial, frame / (FRAMES - 1));
      if (Math.abs(strength) < 1e-5) continue;
      for (let at = 0; at < CYCLE; at++) cycle[at] += strength * Math.sin((2 * Math.PI * partial * at) / CYCLE);
    }
    const peak = cycle.reduce((most, x) => Math.max(most, Math.abs(x)), 0);
    for (let at = 0; at < CYCLE; at++) cycle[at] *= 0.95 / peak;
  }
  return wavFile([samples], CYCLE);
}

/** A hum that opens until it rings; the even partials come last. */
const openingReed = (partial: number, place: number): number => {
  const dampened = Math.exp(-(partial - 1) * (1 - place) * 0.9);
  return (dampened * (partial % 2 ? 1 : place)) / partial;
};

export const wavetables: readonly Preset[] = [{ name: 'Wavetables/Opening Reed.wav', make: () => table(openingReed) }];
