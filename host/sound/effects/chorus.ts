/** Chorus and flanger: a short line whose length swings, heard beside the sound it was fed with. */
import { exp2, log2, sinAt, TAU } from '../maths';
import { type Effect, KNOB, LOOP_CEILING, onePole, settled } from './effect';

const scratch = new Float64Array(2);
const RATE_OCTAVES = log2(100);
/** Swings a second at a knob position. */
export function swingRate(position: number): number {
  return 0.05 * exp2(position * RATE_OCTAVES);
}

/** What both have in common; lengths are in frames. */
class SwingingLine {
  protected readonly left: Float32Array;
  protected readonly right: Float32Array;
  protected readonly mask: number;
  protected at = 0;
  /** Where the swing stands at both ends of the stretch, and how far it goes in a frame. */
  private phase = 0;
  private nextPhase = 0;
  private pace = 0;
  protected readonly now = new Float64Array(5);
  protected readonly goal = new Float64Array(5);
  /** Where the stretch at hand ends. */
  private readonly next = new Float64Array(5);
  protected fresh = true;
  /** Darkened return of each side. */
  protected readonly dark = new Float64Array(2);
  /** Length of each reader at the start and the end of the stretch. */
  private readonly lengths = new Float64Array(4);

  constructor(
    protected readonly rate: number,
    seconds: number,
    /** A second reader per side, a quarter swing away, makes a crowd of two. */
    private readonly readers: number,
  ) {
    let size = 64;
    while (size < seconds * rate + 8) size *= 2;
    this.left = new Float32Array(size);
    this.right = new Float32Array(size);
    this.mask = size - 1;
  }

  protected swing(hz: number): void {
    this.pace = hz / this.rate;
  }

  protected tuned(): void {
    if (!this.fresh) return;
    this.now.set(this.goal);
    this.fresh = false;
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (to <= from) return;
    const { now, goal } = this;
    const frames = to - from;
    this.next.set(goal);
    // However fast the knob is turned, the line slides: a jump of its length would chirp.
    for (const n of SLIDING) this.next[n] = now[n] + Math.min(0.5 * frames, Math.max(-0.5 * frames, goal[n] - now[n]));
    this.nextPhase = this.phase + this.pace * frames;
    this.renderSide(left, this.left, 0, from, to);
    if (right !== null) this.renderSide(right, this.right, 1, from, to);
    now.set(this.next);
    this.at = (this.at + frames) & this.mask;
    this.phase = this.nextPhase - Math.floor(this.nextPhase);
  }

  private renderSide(io: Float32Array, line: Float32Array, side: number, from: number, to: number): void {
    const { now, next: goal, mask, readers, lengths, phase, nextPhase } = this;
    const step = 1 / (to - from);
    // The right side swings up to half a turn behind the left one.
    const shift = side * 0.5;
    for (let r = 0; r < readers; r++) {
      const spread = 1 + 0.31 * r;
      scratch[0] = TAU * (phase + 0.25 * r + shift * now[WIDTH]);
      scratch[1] = TAU * (nextPhase + 0.25 * r + shift * goal[WIDTH]);
      sinAt(scratch, 0);
      sinAt(scratch, 1);
      const start = Math.max(2, now[CENTRE] * spread + now[DEPTH] * scratch[0]);
      lengths[2 * r] = start;
      lengths[2 * r + 1] = (Math.max(2, goal[CENTRE] * spread + goal[DEPTH] * scratch[1]) - start) * step;
    }
    let back = now[BACK];
    const backStep = (goal[BACK] - back) * step;
    const damp = goal[DAMP];
    let dark = this.dark[side];
    let at = this.at;
    for (let i = from; i < to; i++) {
      back += backStep;
      let heard = 0;
      for (let r = 0; r < readers; r++) {
        const length = lengths[2 * r] + lengths[2 * r + 1];
        lengths[2 * r] = length;
        const whole = length | 0;
        const t = length - whole;
        const u = 1 - t;
        const k = at - whole;
        const found =
          (line[k & mask] * u + line[(k - 1) & mask] * t) * (1 + t) * (2 - t) * 0.5 -
          (line[(k + 1) & mask] * (2 - t) + line[(k - 2) & mask] * (1 + t)) * t * u * (1 / 6);
        heard += found;
        if (r > 0) continue;
        dark += damp * (found - dark);
        line[at] = settled(io[i] + Math.min(LOOP_CEILING, Math.max(-LOOP_CEILING, dark * back)));
      }
      if (readers > 1) heard *= 0.7;
      // What rings on itself gathers; the more it does, the lower it is let out.
      io[i] = heard * Math.sqrt(1 - back * back) * (1 - 0.3 * back * back);
      at = (at + 1) & mask;
    }
    this.dark[side] = settled(dark);
  }

  clear(): void {
    this.left.fill(0);
    this.right.fill(0);
    this.dark.fill(0);
    this.fresh = true;
  }

  widen(): void {
    this.right.set(this.left);
    this.dark[1] = this.dark[0];
  }

  reach(): number {
    return this.mask;
  }

  skip(frames: number): void {
    this.now.set(this.goal);
    const next = this.phase + this.pace * frames;
    this.phase = next - Math.floor(next);
  }
}

const CENTRE = 0;
const DEPTH = 1;
const BACK = 2;
const WIDTH = 3;
const DAMP = 4;
const SLIDING = [CENTRE, DEPTH];

export class Chorus extends SwingingLine implements Effect {
  constructor(rate: number) {
    super(rate, 0.066, 2);
  }

  tune(knobs: Float64Array): void {
    const { goal, rate } = this;
    const delay = (0.002 + 0.038 * knobs[KNOB.p1]) * rate;
    this.swing(swingRate(knobs[KNOB.p2]));
    goal[CENTRE] = delay;
    goal[DEPTH] = Math.min(0.01 * knobs[KNOB.p3] * rate, 0.9 * delay);
    goal[BACK] = 0.9 * knobs[KNOB.p4];
    goal[WIDTH] = knobs[KNOB.p5];
    goal[DAMP] = 1;
    this.tuned();
  }
}

export class Flanger extends SwingingLine implements Effect {
  constructor(rate: number) {
    super(rate, 0.022, 1);
  }

  tune(knobs: Float64Array): void {
    const { goal, rate } = this;
    const manual = 0.0002 * exp2(knobs[KNOB.p4] * log2(50)) * rate;
    this.swing(swingRate(knobs[KNOB.p1]));
    goal[CENTRE] = manual;
    goal[DEPTH] = 0.95 * manual * knobs[KNOB.p3];
    goal[BACK] = 0.95 * knobs[KNOB.p2];
    goal[WIDTH] = knobs[KNOB.p5];
    goal[DAMP] = knobs[KNOB.tone] === 0 ? 1 : onePole(18000 * exp2(-4 * knobs[KNOB.tone]), rate);
    this.tuned();
  }
}
