/**
 * The transient at the front of a drum hit: a few milliseconds of noise, tick, chirp, metal or a flam of three bursts,
 * with a saturation of its own.
 */
import { CLICK_TYPE_IDS } from '../../../vocabulary/index';
import { exp, exp2, Random, sin, TAU, tan } from '../maths';

/** A tick comes when the shortest attack has opened, or nobody would hear it, and no Decay ends before that. */
const TICK_SECONDS = 0.0009;
const LEAST_TICK = 0.005;

const METAL_RATIOS = [1, 1.342, 1.792, 2.214, 2.731] as const;

export class Click {
  private readonly random = new Random(1);
  private type = 0;
  private level = 0;
  private freq = 0;
  private tone = 0;
  /** Frames since the hit, frames until silence. */
  private at = 0;
  private length = 0;
  private decay = 0;
  private readonly phases = new Float64Array(METAL_RATIOS.length);
  private low = 0;
  private band = 0;
  private gap = 0;

  constructor(private readonly rate: number) {}

  get over(): boolean {
    return this.at >= this.length;
  }

  stop(): void {
    this.at = 0;
    this.length = 0;
  }

  start(type: number, level: number, freq: number, decay: number, tone: number, variation: number, seed: number): void {
    const { random, rate } = this;
    random.reseed(seed);
    const least = type === CLICK_TYPE_IDS.tick ? LEAST_TICK : 0;
    const seconds = Math.max(least, decay * exp2(variation * random.bipolar() * 0.7));
    this.type = type;
    this.freq = Math.min(0.45 * rate, freq * exp2(variation * 0.5 * random.bipolar()));
    this.level = level * exp2(variation * random.bipolar());
    this.tone = tone;
    this.at = 0;
    this.gap = type === CLICK_TYPE_IDS.flam ? Math.floor((0.002 + 0.013 * tone) * rate) : 0;
    // Down by 60 dB at the end.
    this.decay = exp(-6.9 / (seconds * rate));
    this.length = level > 0 ? Math.floor(seconds * rate) + 2 * this.gap : 0;
    this.low = 0;
    this.band = 0;
    this.phases.fill(0);
  }

  /** Adds nothing once it is over; otherwise overwrites the stretch. */
  render(out: Float32Array, from: number, to: number, drive: number): void {
    const end = Math.min(to, from + this.length - this.at);
    if (this.type === CLICK_TYPE_IDS.chirp) this.chirp(out, from, end);
    else if (this.type === CLICK_TYPE_IDS.metal) this.metal(out, from, end);
    else this.burst(out, from, end);
    this.at += end - from;
    if (drive > 0) {
      const push = 1 + 15 * drive * drive;
      // Rises with the drive, but by far less than the push.
      const back = 1 / Math.sqrt(push);
      for (let n = from; n < end; n++) {
        const x = out[n] * push;
        out[n] = (x / Math.sqrt(1 + x * x)) * back * (1 + drive);
      }
    }
    out.fill(0, end, to);
  }

  private burst(out: Float32Array, from: number, to: number): void {
    const { random, rate, gap, type, decay } = this;
    const g = tan((Math.PI * this.freq) / rate);
    const q = type === CLICK_TYPE_IDS.flam ? 0.8 : 0.5 * exp2(4 * this.tone);
    const k = 1 / q;
    const a = 1 / (1 + g * (g + k));
    const ticks = type === CLICK_TYPE_IDS.tick;
    // A narrow band of noise is as loud as a wide one, and a short pulse has to ring the band up at any pitch.
    const loud = this.level * (ticks ? 1.6 / (g * k) : 2.4 * Math.sqrt(q / Math.sqrt(Math.min(1, 2 * g))));
    const pulse = Math.floor(TICK_SECONDS * rate);
    let { low, band } = this;
    let fade = powerOf(decay, this.inBurst(this.at));
    for (let n = from, at = this.at; n < to; n++, at++) {
      if (gap > 0 && (at === gap || at === 2 * gap)) fade = 1;
      const source = ticks ? (at === pulse ? 1 : 0) : random.bipolar() * fade;
      const v = a * (band + g * (source - low));
      band = 2 * v - band;
      low += 2 * g * v;
      // A tick dies by its own ringing, held to the length that was asked for.
      out[n] = loud * k * v * (ticks ? fade : 1);
      fade *= decay;
    }
    this.low = low + 1e-15 - 1e-15;
    this.band = band + 1e-15 - 1e-15;
  }

  /** Frames since the running burst of a flam began. */
  private inBurst(at: number): number {
    return this.gap === 0 ? at : at - this.gap * Math.min(2, Math.floor(at / this.gap));
  }

  private chirp(out: Float32Array, from: number, to: number): void {
    const { phases, rate, decay, freq } = this;
    const sweep = exp2(5 * this.tone) - 1;
    let phase = phases[0];
    let fade = powerOf(decay, this.at);
    for (let n = from; n < to; n++) {
      out[n] = this.level * fade * sin(TAU * phase);
      phase += Math.min(0.45, (freq * (1 + sweep * fade * fade)) / rate);
      fade *= decay;
    }
    phases[0] = phase - Math.floor(phase);
  }

  private metal(out: Float32Array, from: number, to: number): void {
    const { phases, rate, decay, freq } = this;
    const start = powerOf(decay, this.at);
    out.fill(0, from, to);
    for (let k = 0; k < METAL_RATIOS.length; k++) {
      const speed = (freq * (1 + (METAL_RATIOS[k] - 1) * (1 + 0.6 * this.tone))) / rate;
      if (speed > 0.45) continue;
      let phase = phases[k];
      let fade = start * this.level * 0.35;
      for (let n = from; n < to; n++) {
        // The steps of the square are rounded over a frame on either side.
        out[n] += fade * ((phase < 0.5 ? 1 : -1) + corner(phase, speed) - corner((phase + 0.5) % 1, speed));
        phase += speed;
        if (phase >= 1) phase -= 1;
        fade *= decay;
      }
      phases[k] = phase;
    }
  }
}

function corner(phase: number, speed: number): number {
  if (phase < speed) {
    const t = phase / speed - 1;
    return -t * t;
  }
  if (phase > 1 - speed) {
    const t = (phase - 1) / speed + 1;
    return t * t;
  }
  return 0;
}

function powerOf(base: number, frames: number): number {
  let result = 1;
  for (let n = frames, square = base; n > 0; n = Math.floor(n / 2), square *= square) if (n % 2 === 1) result *= square;
  return result;
}
