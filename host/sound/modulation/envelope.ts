/**
 * The envelope that shapes every voice, and every ADSR modulator: attack, hold, decay, sustain, release. A stage reaches
 * its goal exactly at its time; what a knob changes meanwhile alters its pace, never its place.
 */
import { eased, exp, exp2At, ln } from '../maths';
import { isClose } from './curve';

export const STAGE = { off: 0, attack: 1, hold: 2, decay: 3, sustain: 4, release: 5 } as const;

export const ENV = {
  attack: 0,
  hold: 1,
  decay: 2,
  sustain: 3,
  release: 4,
  curve: 5,
  shot: 6,
  loudness: 7,
  soft: 8,
} as const;

/** Longest stretch that is drawn as a straight line, in frames. */
const STEP = 16;
/** How many times steeper than a straight line a decay sets out, at Curve 0. */
const STEEPEST = 7.05;
const LOG2_E = Math.LOG2E;
const scratch = new Float64Array(1);

/** How much sooner than a straight line a fall slows down. */
const fallOf = (curve: number) => (STEEPEST - 0.05) * (1 - curve) + 0.05;

/** The bend of a drawn line that falls alike: both have come so far at the same moment, and part nowhere by more than 7 %. */
export function bendOfFall(curve: number): number {
  const covered = 0.65;
  const fall = fallOf(curve);
  const time = -ln(1 - covered * (1 - exp(-fall))) / fall;
  const ratio = (time * (1 - covered)) / (covered * (1 - time));
  return (1 - ratio) / (1 + ratio);
}

export class Envelope {
  stage: number = STAGE.off;
  level = 0;
  /** How far the running stage has come, 0..1, and the level at which it began. */
  private progress = 0;
  private from = 0;

  /**
   * Times in frames, Sustain and Curve, by `ENV`. A shot runs through whatever the gate does: it holds, then decays to
   * its sustain, which has to be 0. Loudness scales what is rendered. A release sets out softly, over as many frames, and
   * is never shorter: a low note that broke off would tick.
   */
  readonly knobs = new Float64Array([0, 0, 0, 0, 0, 0, 0, 1, 0]);
  private bend = 0;
  private bendOver = 1;
  private curve = -1;
  private shot = 0;

  /** Rises from where it stands. */
  start(): void {
    this.enter(STAGE.attack);
  }

  /** Goes on as another one would, up to `most`. */
  follow(other: Envelope, most = Number.POSITIVE_INFINITY): void {
    this.stage = other.stage;
    this.level = Math.min(most, other.level);
    this.progress = other.progress;
    this.from = Math.min(most, other.from);
    this.shot = other.shot;
  }

  letGo(): void {
    if (this.stage !== STAGE.off && this.stage !== STAGE.release) this.enter(STAGE.release);
  }

  silence(): void {
    this.stage = STAGE.off;
    this.level = 0;
  }

  /** At 0 for good, unless it starts again. */
  get over(): boolean {
    return (
      this.stage === STAGE.off || (this.stage === STAGE.sustain && this.level === 0 && this.knobs[ENV.sustain] === 0)
    );
  }

  /** Standing still until somebody lets go or turns a knob. */
  get steady(): boolean {
    return this.stage === STAGE.sustain && this.level === this.knobs[ENV.sustain];
  }

  /** Whether a straight line can stand in for it over the next frames. */
  isStraight(frames: number): boolean {
    const { stage, knobs, progress } = this;
    if (stage === STAGE.sustain || stage === STAGE.off) return true;
    let time = knobs[ENV.attack];
    if (stage === STAGE.hold) time = knobs[ENV.hold];
    else if (stage !== STAGE.attack) time = knobs[stage === STAGE.decay ? ENV.decay : ENV.release];
    if ((1 - progress) * time < frames) return false;
    const share = frames / time;
    if (stage === STAGE.attack || stage === STAGE.hold) return isClose(knobs[ENV.loudness] * share, 0);
    const left = this.level - (stage === STAGE.decay ? knobs[ENV.sustain] : 0);
    const change = knobs[ENV.loudness] * STEEPEST * share * left;
    return isClose(change, change * STEEPEST * share);
  }

  /** Moves `level` on. */
  advance(frames: number): void {
    let left = frames;
    while (left > 0) left -= this.step(left);
  }

  /** Writes the level of each frame. */
  render(out: Float32Array, from: number, to: number): void {
    const gain = this.knobs[ENV.loudness];
    let at = from;
    while (at < to) {
      const before = this.level;
      const frames = this.step(Math.min(STEP, to - at));
      const slope = ((this.level - before) * gain) / frames;
      let level = before * gain;
      for (const end = at + frames; at < end; at++) {
        level += slope;
        out[at] = level;
      }
    }
  }

  private enter(stage: number): void {
    this.stage = stage;
    this.from = this.level;
    this.progress = 0;
  }

  /** Goes on by at most `most` frames, never past the end of a stage; answers how many. */
  private step(most: number): number {
    if (this.knobs[ENV.shot] !== this.shot) {
      this.shot = this.knobs[ENV.shot];
      // What it falls to is another level now: it sets out anew from where it stands.
      if (this.stage === STAGE.decay || this.stage === STAGE.sustain) this.enter(STAGE.decay);
    }
    let time: number;
    switch (this.stage) {
      case STAGE.attack:
        time = this.knobs[ENV.attack];
        break;
      case STAGE.hold:
        time = this.knobs[ENV.hold];
        break;
      case STAGE.decay:
        time = this.knobs[ENV.decay];
        break;
      case STAGE.release:
        time = Math.max(this.knobs[ENV.release], this.knobs[ENV.soft]);
        break;
      case STAGE.sustain:
        this.level = this.knobs[ENV.sustain];
        return most;
      default:
        this.level = 0;
        return most;
    }
    const left = Math.max(1, Math.floor((1 - this.progress) * time + 0.5));
    if (left <= most) {
      this.finish();
      return left;
    }
    this.progress += most / time;
    this.settle();
    return most;
  }

  /** Works out the level from how far the stage has come. */
  private settle(): void {
    const { stage, knobs, progress } = this;
    if (stage === STAGE.attack) {
      this.level = this.from + (1 - this.from) * progress;
      return;
    }
    if (stage === STAGE.hold) {
      this.level = 1;
      return;
    }
    if (knobs[ENV.curve] !== this.curve) {
      this.curve = knobs[ENV.curve];
      this.bend = fallOf(this.curve);
      this.bendOver = 1 / (1 - exp(-this.bend));
    }
    scratch[0] = -this.bend * progress * LOG2_E;
    exp2At(scratch, 0);
    let covered = (1 - scratch[0]) * this.bendOver;
    if (stage === STAGE.release && knobs[ENV.soft] > 0) {
      covered *= eased(Math.min(1, progress * Math.max(1, knobs[ENV.release] / knobs[ENV.soft])));
    }
    const goal = stage === STAGE.decay ? knobs[ENV.sustain] : 0;
    this.level = this.from + (goal - this.from) * covered;
  }

  private finish(): void {
    switch (this.stage) {
      case STAGE.attack:
        this.level = 1;
        this.enter(this.knobs[ENV.shot] === 1 && this.knobs[ENV.hold] >= 1 ? STAGE.hold : STAGE.decay);
        break;
      case STAGE.hold:
        this.enter(STAGE.decay);
        break;
      case STAGE.decay:
        this.level = this.knobs[ENV.sustain];
        this.enter(STAGE.sustain);
        break;
      default:
        this.silence();
    }
  }
}
