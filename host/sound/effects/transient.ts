/**
 * The transient shaper: lifts or cuts the attack and the body of a sound apart from each other, whatever its level. An
 * attack is where a quick follower runs ahead of a slow one, a body where the sound has fallen behind its own peak.
 */
import { dbToGainAt } from '../maths';
import { type Effect, KNOB, onePole, STRETCH, settled } from './effect';

const REACH_DB = 12;
/** Followers: quick, slow to rise, slow to fall; the gain that was reached; frames for which the last peak stands. */
const QUICK = 0;
const RISING = 1;
const FALLING = 2;
const GAIN = 3;
const STANDS = 4;
/** Frames between two looks at the followers. */
const LOOK = 8;
/** Seconds for which a peak stands, or the gain would move within each cycle of a bass. */
const PEAK_SECONDS = 0.015;
const scratch = new Float64Array(1);
const silence = new Float32Array(STRETCH);

export class Transient implements Effect {
  private readonly memory = new Float64Array(5);
  private readonly quickUp: number;
  private readonly slowUp: number;
  private readonly down: number;
  private readonly bodyDown: number;
  private readonly smooth: number;
  private attack = 0;
  private body = 0;
  /** How much of the sound is heard behind it. */
  level = 1;

  constructor(private readonly rate: number) {
    this.quickUp = onePole(400, rate);
    this.slowUp = onePole(6, rate);
    this.down = onePole(5, rate);
    this.bodyDown = onePole(0.6, rate);
    this.smooth = onePole(300 * LOOK, rate);
    this.clear();
  }

  tune(knobs: Float64Array): void {
    this.attack = REACH_DB * (2 * knobs[KNOB.p1] - 1);
    this.body = REACH_DB * (2 * knobs[KNOB.p2] - 1);
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    const { memory, quickUp, slowUp, down, bodyDown, rate, level } = this;
    let quick = memory[QUICK];
    let rising = memory[RISING];
    let falling = memory[FALLING];
    let gain = memory[GAIN];
    let stands = memory[STANDS];
    for (let at = from; at < to; at += LOOK) {
      const end = Math.min(to, at + LOOK);
      for (let i = at; i < end; i++) {
        let size = Math.abs(left[i]);
        if (right !== null) size = Math.max(size, Math.abs(right[i]));
        size *= level;
        // The cycles of a steady bass are not quite as high as each other.
        if (size >= 0.9 * quick) stands = PEAK_SECONDS * rate;
        if (size > quick) quick += quickUp * (size - quick);
        else if (--stands < 0) quick += down * (size - quick);
        rising += (quick > rising ? slowUp : down) * (quick - rising);
        falling += (quick > falling ? quickUp : bodyDown) * (quick - falling);
      }
      const floor = 1e-4;
      const ahead = Math.max(0, (quick - rising) / (quick + floor));
      const behind = Math.max(0, (falling - quick) / (falling + floor));
      scratch[0] = this.attack * Math.min(1, 1.3 * ahead) + this.body * Math.min(1, 1.5 * behind);
      dbToGainAt(scratch, 0);
      const next = gain + this.smooth * (scratch[0] - gain);
      const step = (next - gain) / (end - at);
      for (let i = at; i < end; i++) {
        gain += step;
        left[i] *= gain;
        if (right !== null) right[i] *= gain;
      }
    }
    memory[QUICK] = settled(quick);
    memory[RISING] = settled(rising);
    memory[FALLING] = settled(falling);
    memory[GAIN] = gain;
    memory[STANDS] = stands;
  }

  clear(): void {
    this.memory.fill(0);
    this.memory[GAIN] = 1;
  }

  widen(): void {}

  reach(): number {
    return 0.1 * this.rate;
  }

  skip(frames: number): void {
    if (this.memory[FALLING] > 0) this.render(silence, null, 0, frames);
  }
}
