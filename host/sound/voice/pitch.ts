/** How fast each of a voice's oscillators runs: the note or a frequency of its own, trims, bend and the pitch envelope. */
import { OSC_TYPE_IDS, PITCH_MODE_IDS } from '../../../vocabulary/index';
import { exp2At, log2 } from '../maths';
import type { Sound } from '../samples';
import { OSC, OSC_STRIDE, SLOT } from '../slots';

export const OSCILLATORS = 4;

const LOWEST = 20;
const HIGHEST = 20000;
const OCTAVES = log2(HIGHEST / LOWEST);
const LOG2_E = Math.LOG2E;
const scratch = new Float64Array(2);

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

  /** How far each pitch envelope has come, 0..1, and what is left of it: 1 at the hit, 0 once it is over. */
  private readonly falls = new Float64Array(OSCILLATORS);
  private readonly heights = new Float64Array(OSCILLATORS);
  private velocity = 1;
  /** Each oscillator's octaves above its reference and the power of two they make: a held note needs no new one. */
  private readonly octaves = new Float64Array(OSCILLATORS);
  private readonly raised = new Float64Array(OSCILLATORS).fill(-999);
  private readonly powers = new Float64Array(OSCILLATORS);

  constructor(private readonly rate: number) {}

  start(values: Float64Array, drum: boolean, velocity: number): void {
    this.velocity = velocity;
    for (let k = 0; k < OSCILLATORS; k++) {
      const at = k * OSC_STRIDE;
      const falls = drum && values[at + OSC.FreqEnvEnable] >= 0.5 && values[at + OSC.FreqEnv] > 0;
      const type = values[at + OSC.Type];
      this.falls[k] = falls && type !== OSC_TYPE_IDS.disabled && type !== OSC_TYPE_IDS.noise ? 0 : 1;
    }
  }

  /** Whether a pitch is still on its way down. */
  get falling(): boolean {
    const { falls } = this;
    return falls[0] < 1 || falls[1] < 1 || falls[2] < 1 || falls[3] < 1;
  }

  /** Works out all speeds, `frames` after the last time. */
  run(values: Float64Array, sounds: readonly (Sound | null)[], frames: number): void {
    for (let k = 0; k < OSCILLATORS; k++) this.runOne(k, values, sounds[k], frames);
  }

  private runOne(k: number, values: Float64Array, sound: Sound | null, frames: number): void {
    const { speeds, heights, powers, rate } = this;
    const at = k * OSC_STRIDE;
    const type = values[at + OSC.Type];
    if (type === OSC_TYPE_IDS.noise || type === OSC_TYPE_IDS.disabled || (type === OSC_TYPE_IDS.pcm && !sound)) {
      speeds[k] = 0;
      return;
    }
    heights[k] = 0;
    if (this.falls[k] < 1) this.fall(k, values, frames);
    const follows = values[SLOT.pitchMode] !== PITCH_MODE_IDS.fixed && values[at + OSC.FixedPitch] < 0.5;
    if (type === OSC_TYPE_IDS.pcm && sound !== null) {
      // A pitch envelope as every drum has it leaves a sample alone.
      const push = Math.max(0, values[at + OSC.FreqEnv] - 300) / 1700;
      this.runSample(k, values, follows);
      speeds[k] *= (sound.rate / rate) * (1 + 3 * push * push * heights[k]);
      return;
    }
    if (follows && this.automated[k] === 0) {
      this.follow(k, values);
      speeds[k] = this.tuning * powers[k];
    } else speeds[k] = values[at + OSC.Freq];
    if (this.travels[k] !== 0) this.travel(k);
    speeds[k] = (speeds[k] + values[at + OSC.FreqEnv] * heights[k]) / rate;
  }

  /** The frequency an oscillator has from its note alone. */
  hertz(k: number, values: Float64Array): number {
    const at = k * OSC_STRIDE;
    const type = values[at + OSC.Type];
    if (type === OSC_TYPE_IDS.noise || type === OSC_TYPE_IDS.disabled) return 0;
    if (values[SLOT.pitchMode] === PITCH_MODE_IDS.fixed || values[at + OSC.FixedPitch] >= 0.5) {
      return values[at + OSC.Freq];
    }
    this.follow(k, values);
    return this.tuning * this.powers[k];
  }

  /** How far the note and the trims lie from concert pitch. */
  private follow(k: number, values: Float64Array): void {
    this.octaves[k] = (this.note + this.bend - 69) / 12;
    this.raise(k, values);
  }

  /** Adds Octave, Tune and Fine to the octaves and works out their power of two. */
  private raise(k: number, values: Float64Array): void {
    const { octaves, raised, powers } = this;
    const at = k * OSC_STRIDE;
    octaves[k] += values[at + OSC.Octave] + (values[at + OSC.Tune] + values[at + OSC.Fine] * 0.01) / 12;
    if (octaves[k] === raised[k]) return;
    raised[k] = octaves[k];
    powers[k] = octaves[k];
    exp2At(powers, k);
  }

  /** Moves the frequency in `speeds` as its modulators want it. */
  private travel(k: number): void {
    scratch[0] = this.travels[k] * OCTAVES;
    exp2At(scratch, 0);
    this.speeds[k] = Math.min(HIGHEST, Math.max(LOWEST, this.speeds[k] * scratch[0]));
  }

  /** How much faster than recorded a sample runs. */
  private runSample(k: number, values: Float64Array, follows: boolean): void {
    const { speeds, octaves, powers } = this;
    const at = k * OSC_STRIDE;
    const root = values[at + OSC.Root];
    const note = follows ? this.note + this.bend : root;
    octaves[k] = (note - root) / 12;
    this.raise(k, values);
    if (this.travels[k] === 0 && this.automated[k] === 0) {
      speeds[k] = powers[k];
      return;
    }
    // Its note stands in for the frequency that a sample does not have.
    scratch[0] = (note - 69) / 12;
    exp2At(scratch, 0);
    const own = this.tuning * scratch[0];
    speeds[k] = this.automated[k] === 1 ? values[at + OSC.Freq] : own;
    this.travel(k);
    speeds[k] *= powers[k] / own;
  }

  private fall(k: number, values: Float64Array, frames: number): void {
    const at = k * OSC_STRIDE;
    const u = this.falls[k] + frames / (values[at + OSC.FreqEnvDecay] * this.rate);
    this.falls[k] = u;
    if (u >= 1) return;
    const bend = 7 * (1 - values[at + OSC.FreqEnvCurve]) + 0.05;
    scratch[0] = -bend * LOG2_E;
    scratch[1] = -bend * u * LOG2_E;
    exp2At(scratch, 0);
    exp2At(scratch, 1);
    const left = (scratch[1] - scratch[0]) / (1 - scratch[0]);
    // Snap lets a share of the height drop off eight times as fast.
    const square = left * left * left * left;
    const snap = 0.6 * values[at + OSC.FreqEnvSnap];
    const scale = 1 - values[at + OSC.FreqEnvVel] * (1 - this.velocity);
    this.heights[k] = scale * (left + snap * (square * square - left));
  }
}
