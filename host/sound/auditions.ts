/**
 * Sounds played alone and dry: the sample on an oscillator, or a file that is only tried out. They are mixed in behind
 * everything else, and are in no render.
 */
import { OSC_LOOP_IDS } from '../../vocabulary/index';
import { exp2 } from './maths';
import type { Sound, SoundBank, Wavetable } from './samples';
import { BLOCK, RUN, run, wave, waveRight } from './voice/buffers';
import { CyclicState } from './voice/cyclic';
import { renderSample, SamplerState } from './voice/sampler';
import { newRegion, playRegion } from './voice/seam';
import { renderWavetable } from './voice/wavetable';

/** An oscillator's sample, which sounds as soon as it is in memory. */
export interface SampleAudition {
  readonly hash: string;
  /** Start, end, loop, its start, length and crossfade, as the track has them. */
  readonly region: readonly [number, number, number, number, number, number];
  readonly reverse: boolean;
  /** Frame from which it plays forwards to the region's end, -1 for the region as it is. */
  readonly from: number;
}

/** A file that is no part of the project, as a sound or as a table. */
export interface FileAudition {
  readonly token: number;
  readonly sound: Sound | null;
  readonly table: Wavetable | null;
}

const FADE_SECONDS = 0.003;
/** A table is heard at C3, from its first cycle to its last in so many seconds. */
const TABLE_NOTE = 48;
const TABLE_SECONDS = 3;

class Alone {
  private readonly sampler = new SamplerState(1);
  private readonly cyclic = new CyclicState(1);
  private readonly region = newRegion();
  private sound: Sound | null = null;
  private gain = 0;
  private at = 0;
  /** Somebody wants it to end; then it fades. */
  cut = false;
  over = false;

  constructor(
    private readonly rate: number,
    readonly sample: SampleAudition | null,
    readonly file: FileAudition | null,
  ) {
    if (file?.sound) this.begin(file.sound, [0, 1, OSC_LOOP_IDS.off, 0, 1, 0], false, -1);
    if (file?.table) this.cyclic.start(0, 0);
  }

  private begin(sound: Sound, shares: SampleAudition['region'], reverse: boolean, from: number): void {
    const { region } = this;
    playRegion(region, sound, ...shares);
    if (from >= 0) {
      region.loop = OSC_LOOP_IDS.off;
      region.lo = Math.min(from, sound.frames);
      if (region.hi <= from) region.hi = sound.frames;
    }
    const backwards = reverse && from < 0;
    this.sampler.start(0, region, backwards);
    this.sound = sound;
    // The very start of a sound is never softened.
    if (region.lo === 0 && !backwards) this.gain = 1;
  }

  /** Adds the next block. */
  render(bank: SoundBank, left: Float32Array, right: Float32Array, tuning: number): void {
    const { sample, file } = this;
    if (sample && !this.sound) {
      const sound = bank.sound(sample.hash);
      if (sound) this.begin(sound, sample.region, sample.reverse, sample.from);
      else this.over = this.cut;
    }
    run[RUN.feedback] = 0;
    run[RUN.bend] = 0;
    let other = wave;
    let ends = this.cut;
    if (this.sound) {
      const speed = this.sound.rate / this.rate;
      run[RUN.speed] = speed;
      run[RUN.speedTo] = speed;
      if (this.sound.right) other = waveRight;
      renderSample(this.sampler, 0, this.sound, this.region, wave, other === wave ? null : other, 0, BLOCK, null, null);
      if (this.sampler.ways[0] === 0) this.over = true;
    } else if (file?.table) {
      const speed = (tuning * exp2((TABLE_NOTE - 69) / 12)) / this.rate;
      const length = TABLE_SECONDS * this.rate;
      run[RUN.speed] = speed;
      run[RUN.speedTo] = speed;
      run[RUN.scan] = this.at / length;
      run[RUN.scanTo] = (this.at + BLOCK) / length;
      renderWavetable(this.cyclic, 0, file.table, wave, 0, BLOCK, null, null);
      this.at += BLOCK;
      ends ||= this.at >= length;
    } else return;
    const step = (ends ? -1 : 1) / (FADE_SECONDS * this.rate);
    for (let n = 0; n < BLOCK; n++) {
      this.gain = Math.min(1, Math.max(0, this.gain + step));
      left[n] += this.gain * wave[n];
      right[n] += this.gain * other[n];
    }
    if (this.gain === 0) this.over = true;
  }
}

export class Auditions {
  /** Token of the file that has come to its end by itself, until somebody takes it. */
  ended = 0;
  private sounding: Alone[] = [];

  constructor(
    private readonly rate: number,
    private readonly bank: SoundBank,
  ) {}

  get silent(): boolean {
    return this.sounding.length === 0;
  }

  playSample(sample: SampleAudition): void {
    this.stop(false);
    this.sounding.push(new Alone(this.rate, sample, null));
  }

  playFile(file: FileAudition): void {
    this.stop(true);
    this.sounding.push(new Alone(this.rate, null, file));
  }

  /** Cuts what sounds of files, or of oscillators' samples. */
  stop(files: boolean): void {
    for (const one of this.sounding) if ((one.file !== null) === files) one.cut = true;
  }

  render(left: Float32Array, right: Float32Array, tuning: number): void {
    for (let i = this.sounding.length - 1; i >= 0; i--) {
      const one = this.sounding[i];
      one.render(this.bank, left, right, tuning);
      if (!one.over) continue;
      this.sounding.splice(i, 1);
      if (one.file && !one.cut) this.ended = one.file.token;
    }
  }
}
