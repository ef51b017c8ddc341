/**
 * The envelope that shapes every voice, and every ADSR modulator: attack, hold, decay, sustain, release. A stage reaches
 * its goal exactly at its time; what a knob changes meanwhile alters its pace, never its place.
 */
import { exp } from '../maths';

export const STAGE = { off: 0, attack: 1, hold: 2, decay: 3, sustain: 4, release: 5 } as const;

export const ENV = { attack: 0, hold: 1, decay: 2, sustain: 3, release: 4, curve: 5, shot: 6 } as const;

/** Longest stretch that is drawn as a straight line, in frames. */
const STEP = 16;

export class Envelope {
  stage: number = STAGE.off;
  level = 0;
  /** How far the running stage has come, 0..1, and the level at which it began. */
  private progress = 0;
  private from = 0;

  /** Times in frames, Sustain and Curve, by `ENV`. A shot runs through whatever the gate does: it holds, then decays. */
  readonly knobs = new Float64Array(7);
  private bend = 0;
  private bendOver = 1;
  private curve = -1;

  /** Rises from where it stands. */
  start(): void {
    this.enter(STAGE.attack);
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
    return this.stage === STAGE.off || (this.stage === STAGE.sustain && this.level === 0 && this.held() === 0);
  }

  /** Standing still until somebody lets go or turns a knob. */
  get steady(): boolean {
    return this.stage === STAGE.sustain && this.level === this.held();
  }

  /** Moves on and answers the level reached. */
  advance(frames: number): number {
    let left = frames;
    while (left > 0) left -= this.step(left);
    return this.level;
  }

  /** Writes the level of each frame, times `gain`. */
  render(out: Float32Array, from: number, to: number, gain: number): void {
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

  private held(): number {
    return this.knobs[ENV.shot] === 0 ? this.knobs[ENV.sustain] : 0;
  }

  private enter(stage: number): void {
    this.stage = stage;
    this.from = this.level;
    this.progress = 0;
  }

  /** Goes on by at most `most` frames, never past the end of a stage; answers how many. */
  private step(most: number): number {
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
        time = this.knobs[ENV.release];
        break;
      case STAGE.sustain:
        this.level = this.held();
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
    this.level = this.levelAt(this.progress);
    return most;
  }

  private levelAt(u: number): number {
    if (this.stage === STAGE.attack) return this.from + (1 - this.from) * u;
    if (this.stage === STAGE.hold) return 1;
    if (this.knobs[ENV.curve] !== this.curve) {
      this.curve = this.knobs[ENV.curve];
      this.bend = 7 * (1 - this.curve) + 0.05;
      this.bendOver = 1 / (1 - exp(-this.bend));
    }
    const covered = (1 - exp(-this.bend * u)) * this.bendOver;
    // A decay starts at the top; only the sustain it aims at may move meanwhile.
    if (this.stage === STAGE.decay) return 1 + (this.held() - 1) * covered;
    return this.from * (1 - covered);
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
        this.level = this.held();
        this.enter(STAGE.sustain);
        break;
      default:
        this.silence();
    }
  }
}
