/**
 * The two-pole section that most filters here are built from: a state-variable filter whose loop is solved without a
 * delay. Its state turns and shrinks but can never grow, whatever its coefficients are and however they glide, so it may
 * be swept by audio at any resonance. What is heard is any mixture of its input, its band and its low output.
 */
import { exp2At, tanAt } from '../maths';
import { FAINT, settled } from './filter';

/** A bell's dB in octaves of gain, half of them: its width takes the other half. */
const DB_TO_HALF_LOG2 = 0.08304820237218406;

/** Numbers that make up one section, and numbers it remembers per side. */
export const SECTION = 6;
export const MEMORY = 2;

/** What the next section is shaped from: its frequency, warped by `aim`, its Q, and the dB by which a bell lifts. */
export const form = new Float64Array(3);
export const G = 0;
export const Q = 1;
export const LIFT = 2;

/** Turns Hz in `form` into tan(pi f / rate), the frequency as sections take it. */
export function aim(rate: number): void {
  form[G] = (Math.PI * Math.min(0.45 * rate, Math.max(1, form[G]))) / rate;
  tanAt(form, G);
}

/** `input` and `low` say how much of each is heard, `band` how much of the band, by which it peaks at 1. */
export function shapeSection(section: Float64Array, at: number, input: number, band: number, low: number): void {
  const g = form[G];
  const damping = 1 / form[Q];
  const a1 = 1 / (1 + g * (g + damping));
  const a2 = g * a1;
  const a3 = g * a2;
  const heard = band * damping;
  section[at] = 2 * a1 - 1;
  section[at + 1] = 2 * a2;
  section[at + 2] = 2 * a3;
  section[at + 3] = input + heard * a2 + low * a3;
  section[at + 4] = heard * a1 + low * a2;
  section[at + 5] = low - heard * a2 - low * a3;
}

/** A bell, its width the same for lift and cut. */
export function shapeBell(section: Float64Array, at: number): void {
  const g = form[G];
  form[LIFT] *= DB_TO_HALF_LOG2;
  exp2At(form, LIFT);
  const a = form[LIFT];
  const damping = 1 / (form[Q] * a);
  const a1 = 1 / (1 + g * (g + damping));
  const a2 = g * a1;
  const heard = damping * (a * a - 1);
  section[at] = 2 * a1 - 1;
  section[at + 1] = 2 * a2;
  section[at + 2] = 2 * g * a2;
  section[at + 3] = 1 + heard * a2;
  section[at + 4] = heard * a1;
  section[at + 5] = -heard * a2;
}

/**
 * Renders one section in place with standing coefficients. Each frame has to wait for the one before it, and that is most
 * of what a filter costs: so two of them are worked out from the same state.
 */
function runSection(
  io: Float32Array,
  from: number,
  to: number,
  section: Float64Array,
  at: number,
  memory: Float64Array,
  m: number,
): void {
  const turn = section[at];
  const cross = section[at + 1];
  const lift = section[at + 2];
  const direct = section[at + 3];
  const band = section[at + 4];
  const low = section[at + 5];
  const stay = 1 - lift;
  // What the state and the first input are to the state, and to the output, two frames on.
  const turned = turn * turn - cross * cross;
  const crossed = cross * (turn + stay);
  const stayed = stay * stay - cross * cross;
  const inTurn = cross * (turn - lift);
  const inStay = cross * cross + stay * lift;
  const nextDirect = band * cross + low * lift;
  const nextBand = band * turn + low * cross;
  const nextLow = low * stay - band * cross;
  const even = to - ((to - from) & 1);
  let s1 = memory[m];
  let s2 = memory[m + 1];
  for (let i = from; i < even; i += 2) {
    const x = io[i];
    const y = io[i + 1];
    io[i] = direct * x + (band * s1 + low * s2);
    io[i + 1] = direct * y + nextDirect * x + (nextBand * s1 + nextLow * s2);
    const next = turned * s1 - crossed * s2 + (inTurn * x + cross * y);
    s2 = crossed * s1 + stayed * s2 + (inStay * x + lift * y);
    s1 = next;
  }
  if (even < to) {
    const x = io[even];
    io[even] = direct * x + (band * s1 + low * s2);
    const next = turn * s1 - cross * s2 + cross * x;
    s2 = cross * s1 + stay * s2 + lift * x;
    s1 = next;
  }
  memory[m] = settled(s1);
  memory[m + 1] = settled(s2);
}

/** The same while its coefficients glide from `now` to `goal`. */
function glideSection(
  io: Float32Array,
  from: number,
  to: number,
  now: Float64Array,
  goal: Float64Array,
  at: number,
  memory: Float64Array,
  m: number,
): void {
  const step = 1 / (to - from);
  let turn = now[at];
  let cross = now[at + 1];
  let lift = now[at + 2];
  let direct = now[at + 3];
  let band = now[at + 4];
  let low = now[at + 5];
  const turnStep = (goal[at] - turn) * step;
  const crossStep = (goal[at + 1] - cross) * step;
  const liftStep = (goal[at + 2] - lift) * step;
  const directStep = (goal[at + 3] - direct) * step;
  const bandStep = (goal[at + 4] - band) * step;
  const lowStep = (goal[at + 5] - low) * step;
  let s1 = memory[m];
  let s2 = memory[m + 1];
  for (let i = from; i < to; i++) {
    turn += turnStep;
    cross += crossStep;
    lift += liftStep;
    direct += directStep;
    band += bandStep;
    low += lowStep;
    const x = io[i];
    const e = x - s2;
    io[i] = direct * x + band * s1 + low * s2;
    s2 = s2 + cross * s1 + lift * e;
    s1 = turn * s1 + cross * e;
  }
  memory[m] = settled(s1);
  memory[m + 1] = settled(s2);
}

/**
 * A row of sections one after the other, on one or two sides: the whole of most filters. The owner writes `goal` and
 * says `retuned`; the next render glides there.
 */
export class SectionChain {
  readonly goal: Float64Array;
  private readonly now: Float64Array;
  private readonly memory: Float64Array;
  private readonly side: number;
  private joining: number;
  private moving = false;
  private fresh = true;

  constructor(readonly sections: number) {
    this.joining = sections;
    this.goal = new Float64Array(sections * SECTION);
    this.now = new Float64Array(sections * SECTION);
    this.side = sections * MEMORY;
    this.memory = new Float64Array(2 * this.side);
  }

  retuned(): void {
    if (this.fresh) {
      this.now.set(this.goal);
      this.fresh = false;
    } else this.moving = true;
  }

  /** Only the first `count` sections sound. */
  render(left: Float32Array, right: Float32Array | null, from: number, to: number, count = this.sections): void {
    if (to <= from) return;
    const { now, goal, memory, side } = this;
    for (let n = 0; n < count; n++) {
      const at = n * SECTION;
      const m = n * MEMORY;
      if (n >= this.joining) {
        memory[m] = memory[side + m] = 0;
        memory[m + 1] = left[from];
        memory[side + m + 1] = right === null ? 0 : right[from];
      }
      if (this.moving) {
        glideSection(left, from, to, now, goal, at, memory, m);
        if (right !== null) glideSection(right, from, to, now, goal, at, memory, side + m);
      } else {
        runSection(left, from, to, now, at, memory, m);
        if (right !== null) runSection(right, from, to, now, at, memory, side + m);
      }
    }
    this.joining = this.sections;
    this.arrive();
  }

  /** Silence has gone by: nothing rings any more, and it stands where it was going. */
  rest(): void {
    this.memory.fill(0);
    this.arrive();
  }

  private arrive(): void {
    if (!this.moving) return;
    this.now.set(this.goal);
    this.moving = false;
  }

  clear(): void {
    this.memory.fill(0);
    this.joining = this.sections;
    this.fresh = true;
    this.moving = false;
  }

  /** From this section on they join a sound that is already there, and start as if they had heard it all along. */
  join(section: number): void {
    this.joining = section;
  }

  widen(): void {
    this.memory.copyWithin(this.side, 0, this.side);
  }

  isIdle(): boolean {
    for (let i = 0; i < this.memory.length; i++) if (Math.abs(this.memory[i]) > FAINT) return false;
    return true;
  }
}
