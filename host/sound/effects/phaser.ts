/** The phaser: a row of all-passes that swings round its centre. Beside the dry sound it cuts notches that wander. */
import { exp2At, log2, sinAt, TAU, tanAt } from '../maths';
import { swingRate } from './chorus';
import { type Effect, KNOB, LOOP_CEILING, settled } from './effect';

const STAGES = 12;
const SIDE = STAGES + 1;
const CENTRE_OCTAVES = log2(60);

export class Phaser implements Effect {
  private readonly memory = new Float64Array(2 * SIDE);
  private centre = 0;
  private depth = 0;
  private width = 0;
  private back = 0;
  /** What Stages asks for. The row takes it over once the last change has come in. */
  private wanted = 2;
  private stages = 2;
  /** Where the row ended before Stages was turned; it gives way within 5 ms. */
  private oldStages = 2;
  private fade = 0;
  private phase = 0;
  private pace = 0;
  /** Turn of the all-passes at the end of the last stretch, per side, and the feedback. */
  private readonly reached = new Float64Array(3);
  /** Where each side's turn is led in this one. */
  private readonly goals = new Float64Array(2);
  private fresh = true;

  constructor(private readonly rate: number) {}

  tune(knobs: Float64Array): void {
    this.pace = swingRate(knobs[KNOB.p1]) / this.rate;
    this.back = 0.9 * knobs[KNOB.p2];
    this.depth = 2 * knobs[KNOB.p3];
    this.centre = log2(100) + knobs[KNOB.p4] * CENTRE_OCTAVES;
    this.width = knobs[KNOB.tone];
    this.wanted = 2 * (1 + Math.floor(5 * knobs[KNOB.p5] + 0.5));
  }

  /** Turns a place of the swing into what the all-passes turn by there. */
  private turnAt(io: Float64Array, at: number): void {
    io[at] *= TAU;
    sinAt(io, at);
    io[at] = this.centre + this.depth * io[at];
    exp2At(io, at);
    io[at] = (Math.PI * Math.min(io[at], 0.45 * this.rate)) / this.rate;
    tanAt(io, at);
    io[at] = (io[at] - 1) / (io[at] + 1);
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (to <= from) return;
    const { reached, goals, width } = this;
    if (this.fresh) {
      reached[0] = this.phase;
      reached[1] = this.phase + 0.5 * width;
      this.turnAt(reached, 0);
      this.turnAt(reached, 1);
      reached[2] = this.back;
      this.fresh = false;
      this.stages = this.wanted;
    } else if (this.fade === 0 && this.stages !== this.wanted) {
      this.oldStages = this.stages;
      this.stages = this.wanted;
      this.fade = 1;
    }
    const next = this.phase + this.pace * (to - from);
    goals[0] = next;
    goals[1] = next + 0.5 * width;
    this.turnAt(goals, 0);
    this.turnAt(goals, 1);
    const { fade } = this;
    this.renderSide(left, 0, from, to);
    if (right !== null) {
      this.fade = fade;
      this.renderSide(right, 1, from, to);
    }
    reached[2] = this.back;
    this.phase = next - Math.floor(next);
  }

  private renderSide(io: Float32Array, side: number, from: number, to: number): void {
    const { memory, reached, stages, oldStages } = this;
    const goal = this.goals[side];
    const m = side * SIDE;
    const step = 1 / (to - from);
    const fadeStep = 200 / this.rate;
    let { fade } = this;
    let turn = reached[side];
    const turnStep = (goal - turn) * step;
    let back = reached[2];
    const backStep = (this.back - back) * step;
    let last = memory[m + STAGES];
    for (let i = from; i < to; i++) {
      turn += turnStep;
      back += backStep;
      const level = Math.sqrt(1 - back * back);
      let x = io[i] + Math.min(LOOP_CEILING, Math.max(-LOOP_CEILING, back * last));
      const rows = fade > 0 && oldStages > stages ? oldStages : stages;
      let now = 0;
      let old = 0;
      for (let n = 0; n < rows; n++) {
        const s = memory[m + n];
        const y = turn * x + s;
        memory[m + n] = x - turn * y;
        x = y;
        if (n === stages - 1) now = y;
        if (n === oldStages - 1) old = y;
      }
      if (fade > 0) {
        fade -= fadeStep;
        if (fade > 0) now += fade * (old - now);
        else fade = 0;
      }
      last = now;
      io[i] = now * level;
    }
    for (let n = 0; n < STAGES; n++) memory[m + n] = settled(memory[m + n]);
    memory[m + STAGES] = settled(last);
    reached[side] = goal;
    this.fade = fade;
  }

  clear(): void {
    this.memory.fill(0);
    this.fade = 0;
    this.fresh = true;
  }

  widen(): void {
    this.memory.copyWithin(SIDE, 0, SIDE);
  }

  reach(): number {
    return 0.1 * this.rate;
  }

  skip(frames: number): void {
    const next = this.phase + this.pace * frames;
    this.phase = next - Math.floor(next);
    this.fade = 0;
    this.fresh = true;
  }
}
