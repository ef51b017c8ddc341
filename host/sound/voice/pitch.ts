/** How fast each of a voice's oscillators runs: the note or a frequency of its own, trims, bend and the pitch envelope. */
import { OSC_TYPE_IDS, PITCH_MODE_IDS } from '../../../vocabulary/index';
import { exp, exp2, log2 } from '../maths';
import type { Sound } from '../samples';
import { OSC, OSC_STRIDE, SLOT } from '../slots';

export const OSCILLATORS = 4;

const LOWEST = 20;
const HIGHEST = 20000;
const OCTAVES = log2(HIGHEST / LOWEST);

export class Pitch {
  /** Set by the voice before each stretch; the note may lie between two keys while it glides. */
  note = 60;
  /** In semitones. */
  bend = 0;
  /** Concert pitch in Hz. */
  tuning = 440;
  /** What modulators add to each pitch, as a share of the range, and 1 where a lane plays the oscillator's Freq. */
  readonly travels = new Float64Array(OSCILLATORS);
  readonly automated = new Uint8Array(OSCILLATORS);
  /** Cycles per frame, or source frames per frame for a sample, at the end of the stretch. */
  readonly speeds = new Float64Array(OSCILLATORS);

  /** How far each pitch envelope has come, 0..1. */
  private readonly falls = new Float64Array(OSCILLATORS);
  private velocity = 1;
  /** The last power of two of each oscillator: a held note needs no new one. */
  private readonly octaves = new Float64Array(OSCILLATORS).fill(-999);
  private readonly powers = new Float64Array(OSCILLATORS);

  constructor(private readonly rate: number) {}

  start(values: Float64Array, drum: boolean, velocity: number): void {
    this.velocity = velocity;
    for (let k = 0; k < OSCILLATORS; k++) {
      const at = k * OSC_STRIDE;
      const falls = drum && values[at + OSC.FreqEnvEnable] >= 0.5 && values[at + OSC.FreqEnv] > 0;
      this.falls[k] = falls && values[at + OSC.Type] !== OSC_TYPE_IDS.disabled ? 0 : 1;
    }
  }

  /** Whether a pitch is still on its way down. */
  get falling(): boolean {
    const { falls } = this;
    return falls[0] < 1 || falls[1] < 1 || falls[2] < 1 || falls[3] < 1;
  }

  /** Works out all speeds, `frames` after the last time. */
  run(values: Float64Array, sounds: readonly (Sound | null)[], frames: number): void {
    for (let k = 0; k < OSCILLATORS; k++) this.speeds[k] = this.speed(k, values, sounds[k], frames);
  }

  private speed(k: number, values: Float64Array, sound: Sound | null, frames: number): number {
    const at = k * OSC_STRIDE;
    const type = values[at + OSC.Type];
    if (type === OSC_TYPE_IDS.noise || type === OSC_TYPE_IDS.disabled) return 0;
    const follows = values[SLOT.pitchMode] !== PITCH_MODE_IDS.fixed && values[at + OSC.FixedPitch] < 0.5;
    const height = values[at + OSC.FreqEnv];
    const left = this.falls[k] < 1 ? this.fall(k, values, frames) : 0;
    if (type === OSC_TYPE_IDS.pcm) {
      if (sound === null) return 0;
      // A pitch envelope as every drum has it leaves a sample alone.
      const push = Math.max(0, height - 300) / 1700;
      return ((this.sampleRatio(k, values, follows) * sound.rate) / this.rate) * (1 + 3 * push * push * left);
    }
    let hertz = follows && this.automated[k] === 0 ? this.followed(k, values) : values[at + OSC.Freq];
    if (this.travels[k] !== 0) hertz = travelled(hertz, this.travels[k]);
    return (hertz + height * left) / this.rate;
  }

  /** The frequency an oscillator has from its note alone. */
  hertz(k: number, values: Float64Array): number {
    const at = k * OSC_STRIDE;
    const type = values[at + OSC.Type];
    if (type === OSC_TYPE_IDS.noise || type === OSC_TYPE_IDS.disabled) return 0;
    const follows = values[SLOT.pitchMode] !== PITCH_MODE_IDS.fixed && values[at + OSC.FixedPitch] < 0.5;
    return follows ? this.followed(k, values) : values[at + OSC.Freq];
  }

  private trim(at: number, values: Float64Array): number {
    return values[at + OSC.Octave] + (values[at + OSC.Tune] + values[at + OSC.Fine] * 0.01) / 12;
  }

  private followed(k: number, values: Float64Array): number {
    const octaves = this.trim(k * OSC_STRIDE, values) + (this.note + this.bend - 69) / 12;
    return this.tuning * this.power(k, octaves);
  }

  private power(k: number, octaves: number): number {
    if (octaves !== this.octaves[k]) {
      this.octaves[k] = octaves;
      this.powers[k] = exp2(octaves);
    }
    return this.powers[k];
  }

  private sampleRatio(k: number, values: Float64Array, follows: boolean): number {
    const at = k * OSC_STRIDE;
    const root = values[at + OSC.Root];
    const note = follows ? this.note + this.bend : root;
    const ratio = this.power(k, this.trim(at, values) + (note - root) / 12);
    if (this.travels[k] === 0 && this.automated[k] === 0) return ratio;
    // Its note stands in for the frequency that a sample does not have.
    const own = this.tuning * exp2((note - 69) / 12);
    return (ratio * travelled(this.automated[k] === 1 ? values[at + OSC.Freq] : own, this.travels[k])) / own;
  }

  /** What is left of the pitch envelope: 1 at the hit, 0 once it is over. */
  private fall(k: number, values: Float64Array, frames: number): number {
    const at = k * OSC_STRIDE;
    const u = this.falls[k] + frames / (values[at + OSC.FreqEnvDecay] * this.rate);
    this.falls[k] = u;
    if (u >= 1) return 0;
    const bend = 7 * (1 - values[at + OSC.FreqEnvCurve]) + 0.05;
    const end = exp(-bend);
    const left = (exp(-bend * u) - end) / (1 - end);
    // Snap lets a share of the height drop off eight times as fast.
    const square = left * left * left * left;
    const snap = 0.6 * values[at + OSC.FreqEnvSnap];
    const scale = 1 - values[at + OSC.FreqEnvVel] * (1 - this.velocity);
    return scale * (left + snap * (square * square - left));
  }
}

function travelled(hertz: number, travel: number): number {
  return Math.min(HIGHEST, Math.max(LOWEST, hertz * exp2(travel * OCTAVES)));
}
