/**
 * Noise: white in the middle of Tone, darker below and brighter above, and thinned by Density into single clicks. It is
 * as loud in an export at a higher rate as it is live.
 */
import { exp2At, log2 } from '../maths';
import { OSC } from '../slots';

const LOG2_E = Math.LOG2E;
const scratch = new Float64Array(2);
/** At any other rate noise has the same power below the edge of hearing as here. */
const USUAL_RATE = 48000;
/** Clicks a second at the bottom of Density, and the octaves they gain on the way up. */
const FEWEST = 20;
const MORE = log2(1000);
/** Those they gain near its top beside, where they close up into noise. */
const CLOSING = log2(USUAL_RATE / FEWEST) - MORE;

export class NoiseState {
  readonly seeds: Int32Array;
  /** Memory of the tone filter. */
  readonly memory: Float64Array;

  constructor(count: number) {
    this.seeds = new Int32Array(count);
    this.memory = new Float64Array(count);
  }

  start(i: number, seed: number): void {
    this.seeds[i] = seed | 1;
    this.memory[i] = 0;
  }
}

/** Turns octaves above `hertz` into the coefficient of a one-pole filter there, and leaves that of the usual rate behind it. */
function poleAt(io: Float64Array, at: number, hertz: number, rate: number): void {
  exp2At(io, at);
  io[at + 1] = -2 * Math.PI * LOG2_E * Math.min(hertz * io[at], 0.45 * rate);
  io[at] = io[at + 1] / rate;
  io[at + 1] /= USUAL_RATE;
  exp2At(io, at);
  exp2At(io, at + 1);
  io[at] = 1 - io[at];
  io[at + 1] = 1 - io[at + 1];
}

/** Tone and Density are those of the oscillator whose values begin at `at`. */
export function renderNoise(
  state: NoiseState,
  i: number,
  out: Float32Array,
  from: number,
  to: number,
  values: Float64Array,
  at: number,
  rate: number,
): void {
  const tone = values[at + OSC.Tone];
  const density = values[at + OSC.Density];
  const level = Math.sqrt(rate / USUAL_RATE);
  let seed = state.seeds[i];
  if (density >= 1) {
    const scale = level / 2147483648;
    for (let n = from; n < to; n++) {
      seed ^= seed << 13;
      seed ^= seed >>> 17;
      seed ^= seed << 5;
      out[n] = seed * scale;
    }
  } else {
    const fourth = density * density * density * density;
    scratch[0] = density * MORE + fourth * fourth * CLOSING;
    exp2At(scratch, 0);
    const clicks = FEWEST * scratch[0];
    const chance = Math.min(1, clicks / rate);
    const scale = 1 / (chance * 2147483648);
    // A click lasts a frame: the shorter that is, the higher it has to be.
    const height = level * Math.sqrt(clicks / (chance * USUAL_RATE));
    for (let n = from; n < to; n++) {
      seed ^= seed << 13;
      seed ^= seed >>> 17;
      seed ^= seed << 5;
      const draw = seed * scale;
      out[n] = draw > -1 && draw < 1 ? draw * height : 0;
    }
  }
  state.seeds[i] = seed;
  if (tone === 0) return;
  let memory = state.memory[i];
  // Either filter starts out at the edge of hearing, so that the middle of the knob is seamless.
  const dark = tone < 0;
  scratch[0] = tone * (dark ? 6.643856189774724 : 8.643856189774723);
  poleAt(scratch, 0, dark ? 20000 : 20, rate);
  const c = scratch[0];
  const usual = scratch[1];
  // Half of what the darkness takes away is given back. A bright filter lets more through the higher the rate is.
  const lift = dark
    ? Math.sqrt(Math.sqrt((2 - usual) / usual))
    : (((1 - usual) / usual) * rate) / (((1 - c) / c) * USUAL_RATE);
  for (let n = from; n < to; n++) {
    memory += c * (out[n] - memory);
    out[n] = lift * (dark ? memory : out[n] - memory);
  }
  state.memory[i] = memory;
}
