/** Wavetables, each a way from one colour to another in steps too small to be heard. */
import { Fourier } from '../../host/sound/fft';
import type { Preset } from './preset';
import { wavFile } from './wav';

const CYCLE = 2048;
const FRAMES = 32;
const PARTIALS = 512;
const PEAK = 0.95;

/** A partial's strength at a place 0 to 1 of the way. */
type Partials = (partial: number, place: number) => number;

/** The partials begin their cycles together: as sines do, or at their tops. */
function table(strength: Partials, begin: 'sines' | 'tops' = 'sines'): Uint8Array {
  const fourier = new Fourier(CYCLE);
  const samples = new Float32Array(CYCLE * FRAMES);
  for (let frame = 0; frame < FRAMES; frame++) {
    const cycle = new Float64Array(CYCLE);
    const turned = new Float64Array(CYCLE);
    for (let partial = 1; partial <= PARTIALS; partial++) {
      const level = strength(partial, frame / (FRAMES - 1));
      if (begin === 'tops') cycle[partial] = level;
      else turned[partial] = -level;
    }
    fourier.transform(cycle, turned, 1);
    const peak = cycle.reduce((most, x) => Math.max(most, Math.abs(x)), 0);
    samples.set(
      cycle.map((x) => (x * PEAK) / peak),
      frame * CYCLE,
    );
  }
  return wavFile([samples], CYCLE);
}

/** A hill of strength, as high as 1, round a middle. */
const hill = (distance: number, width: number) => Math.exp(-((distance / width) ** 2));

/** Between the two nearest of several stops. */
function between(stops: readonly number[], place: number): number {
  const at = place * (stops.length - 1);
  const before = Math.min(stops.length - 2, Math.floor(at));
  return stops[before] + (stops[before + 1] - stops[before]) * (at - before);
}

/** A hum that opens until it rings; the even partials come last. */
const openingReed: Partials = (partial, place) => {
  const dampened = Math.exp(-(partial - 1) * (1 - place) * 0.9);
  return (dampened * (partial % 2 ? 1 : place)) / partial;
};

/** From a hollow square to a needle of sound. */
const narrowingPulse: Partials = (partial, place) =>
  Math.sin(Math.PI * partial * 0.5 * 0.14 ** place) / partial / (1 + (partial / 160) ** 2);

/** A throat that goes through u, o, a, e and i: its resonances in Hz, for a voice of 130 Hz. */
const THROAT = [
  [300, 570, 730, 530, 270],
  [870, 840, 1090, 1840, 2290],
  [2240, 2410, 2440, 2480, 3010],
];
const vowelWalk: Partials = (partial, place) => {
  const pitch = partial * 130;
  const heard = THROAT.map((stops, at) => hill(pitch - between(stops, place), 110 + 40 * at) / (1 + at));
  return heard.reduce((sum, x) => sum + x, 0.02) / Math.sqrt(partial);
};

/** One clear partial above the root after the other, like a finger on the rims of glasses. */
const STAIRS = [2, 3, 5, 7, 9, 12, 16, 21];
const glassStairs: Partials = (partial, place) => {
  if (partial === 1) return 1;
  const stair = STAIRS.indexOf(partial);
  return stair < 0 ? 0 : 0.8 * hill(stair - place * (STAIRS.length - 1), 0.75);
};

/** Clusters that break up ever further, with gaps between them: clean metal, then torn. */
const tornMetal: Partials = (partial, place) => {
  const comb = Math.cos(partial * (0.25 + 2.2 * place)) ** 2;
  const torn = Math.sin(partial * partial * 1.7) * place + (1 - place);
  return (comb * torn * hill(partial - 1, 6 + 60 * place)) / partial ** (0.9 - 0.35 * place);
};

const TABLES: { readonly [name: string]: () => Uint8Array } = {
  'Glass Stairs': () => table(glassStairs),
  'Narrowing Pulse': () => table(narrowingPulse, 'tops'),
  'Opening Reed': () => table(openingReed),
  'Torn Metal': () => table(tornMetal),
  'Vowel Walk': () => table(vowelWalk),
};

export const wavetableFile = (name: string): Uint8Array => TABLES[name]();

export const wavetables: readonly Preset[] = Object.keys(TABLES).map((name) => ({
  name: `Wavetables/${name}.wav`,
  make: () => wavetableFile(name),
}));
