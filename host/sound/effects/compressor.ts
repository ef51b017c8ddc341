/**
 * Every compressor: the track's, the kit's and each band of the multiband. It looks at a level a few times per millisecond,
 * decides on a gain in dB, and moves there in the attack's or the release's time. Both sides get the same gain, so the
 * picture never leans.
 */
import { dbToGainAt, exp, gainToDbAt } from '../maths';
import { type Effect, type Feed, settled } from './effect';

/** Frames between two looks at the level. */
const LOOK = 4;
/** No level is lower than this, in dB. */
const FLOOR = 1e-6;
/** Upward gain ends here, and leaves alone what lies so low that it would lift the noise. */
const MOST_UP = 24;
const LOWEST_UP = -70;
/** Nobody hears so little of a gain come or go. */
const OPEN_DB = 0.001;

/** What a compressor takes off a level, in dB and at least 0: nothing below the knee, all over the ratio above it. */
export function reduction(level: number, threshold: number, ratio: number, knee: number): number {
  const over = level - threshold;
  const slope = 1 - 1 / ratio;
  if (2 * over <= -knee) return 0;
  if (2 * over >= knee) return slope * over;
  const into = over + knee / 2;
  return (slope * into * into) / (2 * knee);
}

const scratch = new Float64Array(1);

/** Settings in the order in which a track's lie among its values. Levels in dB, times in seconds, makeup as a gain. */
const COMP = { threshold: 0, ratio: 1, knee: 2, attack: 3, release: 4, makeup: 5 } as const;
const COMP_KNOBS = 6;

const PEAK = 0;
const MEAN = 1;
const GAIN_DB = 2;
const GAIN = 3;
const MAKEUP = 4;

export class Compressor implements Effect {
  /** Whose level decides over the next stretch; without a key it hears what it presses. */
  key: Feed | null = null;
  private readonly memory = new Float64Array(5);
  /** By `COMP`. */
  private readonly knobs = new Float64Array(COMP_KNOBS);
  private detect = 0;
  private levelDb = LOWEST_UP;
  private up = 1;
  private range = 1000;
  private direction = -1;
  private attackTime = -1;
  private releaseTime = -1;
  private attack = 1;
  private release = 1;
  private readonly meanShare: number;
  private fresh = true;

  constructor(private readonly rate: number) {
    this.meanShare = 1 - exp(-LOOK / (0.01 * rate));
  }

  /** Takes over the settings that lie among `values` from `at` on, by `COMP`. */
  set(values: Float64Array, at: number): void {
    const { knobs, rate } = this;
    for (let n = 0; n < COMP_KNOBS; n++) knobs[n] = values[at + n];
    if (knobs[COMP.attack] !== this.attackTime) {
      this.attackTime = knobs[COMP.attack];
      this.attack = 1 - exp(-LOOK / (this.attackTime * rate));
    }
    if (knobs[COMP.release] !== this.releaseTime) {
      this.releaseTime = knobs[COMP.release];
      this.release = 1 - exp(-LOOK / (this.releaseTime * rate));
    }
  }

  /** Leads from the peak (0) to the mean power (1). */
  setDetection(detect: number): void {
    this.detect = detect;
  }

  /** Above 1, what lies below the threshold is lifted towards it by this ratio. */
  setUpward(ratio: number): void {
    this.up = Math.max(1, ratio);
  }

  /** Moves by at most `range` dB, and upwards instead of down when it boosts. */
  setRange(range: number, boost: boolean): void {
    this.range = range;
    this.direction = boost ? 1 : -1;
  }

  tune(): void {}

  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const { memory, knobs, detect, attack, release, meanShare } = this;
    const keyLeft = this.key === null ? left : this.key.left;
    const keyRight = this.key === null ? right : this.key.right;
    const makeup = knobs[COMP.makeup];
    let peak = memory[PEAK];
    let mean = memory[MEAN];
    let gainDb = memory[GAIN_DB];
    let gain = memory[GAIN];
    // A peak is held long enough that the gain does not follow the wave itself.
    const fall = Math.min(1, 5 * release);
    let makeupNow = this.fresh ? makeup : memory[MAKEUP];
    if (this.fresh) gain = makeup;
    this.fresh = false;
    const makeupStep = (makeup - makeupNow) / (to - from);
    for (let at = from; at < to; at += LOOK) {
      const end = Math.min(to, at + LOOK);
      let highest = 0;
      let power = 0;
      for (let i = at; i < end; i++) {
        const l = keyLeft[i] * keyLeft[i];
        const r = keyRight[i] * keyRight[i];
        const larger = Math.max(l, r);
        if (larger > highest) highest = larger;
        power += larger;
      }
      highest = Math.sqrt(highest);
      mean += meanShare * (power / (end - at) - mean);
      peak = highest > peak ? highest : peak + fall * (highest - peak);
      // A sine reads the same either way.
      scratch[0] = peak + detect * (Math.sqrt(2 * mean) - peak);
      this.aim();
      const goal = scratch[0];
      gainDb += (this.answers(goal, gainDb) ? attack : release) * (goal - gainDb);
      makeupNow += makeupStep * (end - at);
      scratch[0] = gainDb;
      dbToGainAt(scratch, 0);
      const next = scratch[0] * makeupNow;
      const step = (next - gain) / (end - at);
      for (let i = at; i < end; i++) {
        gain += step;
        left[i] *= gain;
        right[i] *= gain;
      }
    }
    memory[PEAK] = settled(peak);
    memory[MEAN] = settled(mean);
    memory[GAIN_DB] = settled(gainDb);
    memory[GAIN] = gain;
    memory[MAKEUP] = makeup;
  }

  /** Whether a sound has come that the gain answers. Otherwise it lets go. */
  private answers(goal: number, gainDb: number): boolean {
    if (goal > gainDb) return goal > 0;
    // What was lifted comes down as fast as what is pressed, but not for silence: the next note is as soft.
    return this.direction < 0 && !(gainDb > 0 && this.levelDb < LOWEST_UP + 10);
  }

  /** Turns the level in `scratch` into the gain that it asks for, in dB. */
  private aim(): void {
    const { knobs, up, range, direction } = this;
    const threshold = knobs[COMP.threshold];
    const knee = knobs[COMP.knee];
    const slope = 1 - 1 / Math.max(1, knobs[COMP.ratio]);
    scratch[0] = Math.max(scratch[0], FLOOR);
    gainToDbAt(scratch, 0);
    const levelDb = scratch[0];
    this.levelDb = levelDb;
    const over = levelDb - threshold;
    // The same curve as `reduction`, which would leave garbage here.
    let less = 0;
    if (2 * over >= knee) less = slope * over;
    else if (2 * over > -knee) less = (slope * (over + knee / 2) * (over + knee / 2)) / (2 * knee);
    let goal = direction * Math.min(range, less);
    if (up > 1 && levelDb < threshold && levelDb > LOWEST_UP) {
      const heard = Math.min(1, (levelDb - LOWEST_UP) / 10);
      goal += heard * Math.min(MOST_UP, (threshold - levelDb) * (1 - 1 / up));
    }
    scratch[0] = goal;
  }

  /** It lets go as if it heard the silence, though one look at the level has to do for all of it. */
  skip(frames: number): void {
    const { memory, detect, attack, release, meanShare } = this;
    const makeup = this.knobs[COMP.makeup];
    if (memory[PEAK] > 0 || memory[GAIN_DB] !== 0) {
      const fall = Math.min(1, 5 * release);
      let peak = memory[PEAK];
      let mean = memory[MEAN];
      let attackLeft = 1;
      let releaseLeft = 1;
      for (let at = 0; at < frames; at += LOOK) {
        peak -= fall * peak;
        mean -= meanShare * mean;
        attackLeft -= attack * attackLeft;
        releaseLeft -= release * releaseLeft;
      }
      memory[PEAK] = settled(peak);
      memory[MEAN] = settled(mean);
      scratch[0] = peak + detect * (Math.sqrt(2 * mean) - peak);
      this.aim();
      const goal = scratch[0];
      const gainDb = memory[GAIN_DB];
      memory[GAIN_DB] = settled(goal + (this.answers(goal, gainDb) ? attackLeft : releaseLeft) * (gainDb - goal));
    }
    scratch[0] = memory[GAIN_DB];
    dbToGainAt(scratch, 0);
    memory[GAIN] = scratch[0] * makeup;
    memory[MAKEUP] = makeup;
  }

  /** Whether it leaves the level alone, for now. */
  isOpen(): boolean {
    return Math.abs(this.memory[GAIN_DB]) < OPEN_DB;
  }

  clear(): void {
    this.memory.fill(0);
    this.fresh = true;
  }

  widen(): void {}

  /** It never rests while its key sounds: what it presses may come in at any moment. */
  reach(): number {
    return this.key?.fed ? Number.POSITIVE_INFINITY : 0;
  }
}
