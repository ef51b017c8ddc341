/** Two ways of being an old machine: short words and a slow clock. */
import { exp2, log2 } from '../maths';
import { type Effect, KNOB } from './effect';

/**
 * Rounds to a word of 16 down to 2 bits. The steps lie on the root of the level, close together where it is quiet: a soft
 * note grows coarse too, but does not vanish.
 */
export class BitCrusher implements Effect {
  private levels = 32768;

  tune(knobs: Float64Array): void {
    this.levels = exp2(15 - 14 * knobs[KNOB.p1]);
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    this.crush(left, from, to);
    if (right !== null) this.crush(right, from, to);
  }

  private crush(io: Float32Array, from: number, to: number): void {
    const { levels } = this;
    for (let i = from; i < to; i++) {
      const x = io[i];
      const root = Math.floor(Math.sqrt(Math.abs(x)) * levels + 0.5) / levels;
      io[i] = x < 0 ? -root * root : root * root;
    }
  }

  clear(): void {}
  widen(): void {}
  reach(): number {
    return 0;
  }
  skip(): void {}
}

/** Takes a new value only 48000 / 96^Amount times a second and holds it in between. */
export class RateReducer implements Effect {
  /** The held value and the last input, per side. */
  private readonly memory = new Float64Array(4);
  private phase = 0;
  private pace = 1;

  constructor(private readonly rate: number) {}

  tune(knobs: Float64Array): void {
    this.pace = Math.min(1, (48000 * exp2(-knobs[KNOB.p1] * log2(96))) / this.rate);
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (this.pace === 1) return;
    const { phase } = this;
    this.holdSide(left, 0, from, to);
    if (right !== null) {
      this.phase = phase;
      this.holdSide(right, 2, from, to);
    }
  }

  /** The clock ticks between frames: the value it takes is read there, or the grid would whistle along. */
  private holdSide(io: Float32Array, m: number, from: number, to: number): void {
    const { memory, pace } = this;
    let { phase } = this;
    let taken = memory[m];
    let last = memory[m + 1];
    for (let i = from; i < to; i++) {
      const x = io[i];
      phase += pace;
      if (phase >= 1) {
        phase -= 1;
        taken = x + (phase / pace) * (last - x);
      }
      last = x;
      io[i] = taken;
    }
    this.phase = phase;
    memory[m] = taken;
    memory[m + 1] = last;
  }

  clear(): void {
    this.memory.fill(0);
    this.phase = 0;
  }

  widen(): void {
    this.memory.copyWithin(2, 0, 2);
  }

  reach(): number {
    return 1 / this.pace;
  }

  skip(): void {
    this.clear();
  }
}
