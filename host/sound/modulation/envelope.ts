/**
 * The envelope that shapes every voice, and every ADSR modulator: attack, hold, decay, sustain, release. A stage reaches
 * its goal exactly at its time; what a knob changes meanwhile alters its pace, never its place.
 */
import { exp } from '../maths';

export const STAGE = { off: 0, attack: 1, hold: 2, decay: 3, sustain: 4, release: 5 } as const;

/** Longest stretch that is drawn as a straight line, in frames. */
const STEP = 16;

export class Envelope {
  stage: number = STAGE.off;
  level = 0;
  /** How far the running stage has come, 0..1, and the level at which it began. */
  private progress = 0;
  private from = 0;

  private attack = 1;
  private hold = 0;
  private decay = 1;
  private sustain = 0;
  private release = 1;
  private bend = 0;
  private bendOver = 1;
  private curve = -1;

  /** Times in frames. A `shot` runs through whatever the gate does: it holds, then decays to silence. */
  set(
    attack: number,
    hold: number,
    decay: number,
    sustain: number,
    release: number,
    curve: number,
    shot: boolean,
  ): void {
    this.attack = attack;
    this.hold = shot ? hold : 0;
    this.decay = decay;
    this.sustain = shot ? 0 : sustain;
    this.release = release;
    if (curve !== this.curve) {
      this.curve = curve;
      this.bend = 7 * (1 - curve) + 0.05;
      this.bendOver = 1 / (1 - exp(-this.bend));
    }
  }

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
    return this.stage === STAGE.off || (this.stage === STAGE.sustain && this.level === 0 && this.sustain === 0);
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
        time = this.attack;
        break;
      case STAGE.hold:
        time = this.hold;
        break;
      case STAGE.decay:
        time = this.decay;
        break;
      case STAGE.release:
        time = this.release;
        break;
      case STAGE.sustain:
        this.level = this.sustain;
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
    const covered = (1 - exp(-this.bend * u)) * this.bendOver;
    // A decay starts at the top; only the sustain it aims at may move meanwhile.
    if (this.stage === STAGE.decay) return 1 + (this.sustain - 1) * covered;
    return this.from * (1 - covered);
  }

  private finish(): void {
    switch (this.stage) {
      case STAGE.attack:
        this.level = 1;
        this.enter(this.hold >= 1 ? STAGE.hold : STAGE.decay);
        break;
      case STAGE.hold:
        this.enter(STAGE.decay);
        break;
      case STAGE.decay:
        this.level = this.sustain;
        this.enter(STAGE.sustain);
        break;
      default:
        this.silence();
    }
  }
}
