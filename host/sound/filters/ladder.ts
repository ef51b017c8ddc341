/**
 * The ladder: four one-pole stages in a loop that is solved without a delay, so it sings exactly on Freq. What enters the
 * loop is bent by x / sqrt(1 + x^2), which is why it can sing and growl but never run away.
 */
import { FILTER_TYPE_IDS } from '../../../vocabulary/index';
import { exp2At, log2, log2At, tanAt } from '../maths';
import { atanAt, FAINT, type FilterUnit, KNOB, settled } from './filter';

/** Places in the coefficients that glide. */
const STAGE = 0;
const LOOP = 1;
const SOLVE = 2;
const BITE = 3;
const IN = 4;
const OUT = 5;
const COEFFICIENTS = 6;
const SIDE = 5;

/** With Growl at 0 a full-scale wave is bent by this much less than it could be. */
const CLEAN = 0.25;
const GROWL_OCTAVES = log2(24);
const scratch = new Float64Array(2);

export class Ladder implements FilterUnit {
  private readonly now = new Float64Array(COEFFICIENTS);
  private readonly goal = new Float64Array(COEFFICIENTS);
  private readonly memory = new Float64Array(2 * SIDE);
  /** How much of the loop's input and of each stage is heard. */
  private readonly taps = new Float64Array(5);
  private moving = false;
  private fresh = true;

  constructor(private readonly rate: number) {}

  tune(mode: number, knobs: Float64Array): void {
    const { goal, taps, rate } = this;
    const freq = Math.min(0.45 * rate, knobs[KNOB.freq]);
    const q = knobs[KNOB.q];
    // 1 is where it starts to sing; the relation between peak and bass is about q below that.
    const singing = q <= 0.25 ? 0 : (1.075 * (q - 0.25)) / (q + 1);
    // The high-pass in the feedback pulls the song upwards, so the stages are set lower by as much.
    const bite = 0.8 * knobs[KNOB.fbHp] + 2 / freq;
    scratch[0] = bite;
    atanAt(scratch, 0);
    scratch[0] = (Math.PI + scratch[0]) / 4;
    scratch[1] = (Math.PI * freq) / rate;
    tanAt(scratch, 0);
    tanAt(scratch, 1);
    const stageRatio = 1 / scratch[0];
    const reach = 1 + 1 / (stageRatio * stageRatio);
    const k = singing * reach * reach * Math.sqrt(1 + bite * bite);
    const t = scratch[1];
    const g = t * stageRatio;
    const stage = g / (1 + g);
    const gBite = t * bite;
    const hp = gBite / (1 + gBite);
    const low = mode !== FILTER_TYPE_IDS.ladderhp && mode !== FILTER_TYPE_IDS.ladderbp;
    const loss = Math.sqrt(1 + 4 * singing);
    const growl = knobs[KNOB.drive] * GROWL_OCTAVES;
    scratch[0] = loss;
    log2At(scratch, 0);
    scratch[0] = growl + knobs[KNOB.comp] * scratch[0];
    scratch[1] = -0.65 * growl;
    exp2At(scratch, 0);
    exp2At(scratch, 1);
    goal[STAGE] = stage;
    goal[LOOP] = k * (1 - hp);
    goal[SOLVE] = 1 / (1 + k * (1 - hp) * stage * stage * stage * stage);
    goal[BITE] = hp;
    goal[IN] = CLEAN * scratch[0] * (low ? loss : 1);
    goal[OUT] = scratch[1] / CLEAN;
    if (low) {
      taps.fill(0);
      taps[4] = 1;
    } else if (mode === FILTER_TYPE_IDS.ladderhp) {
      taps[0] = 1;
      taps[1] = -4;
      taps[2] = 6;
      taps[3] = -4;
      taps[4] = 1;
    } else {
      taps[0] = 0;
      taps[1] = 0;
      taps[2] = 4;
      taps[3] = -8;
      taps[4] = 4;
    }
    if (this.fresh) {
      this.now.set(goal);
      this.fresh = false;
    } else this.moving = true;
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    if (to <= from) return;
    this.renderSide(left, 0, from, to);
    if (right !== null) this.renderSide(right, SIDE, from, to);
    if (this.moving) {
      this.now.set(this.goal);
      this.moving = false;
    }
  }

  private renderSide(io: Float32Array, m: number, from: number, to: number): void {
    const { now, goal, memory, taps } = this;
    const step = this.moving ? 1 / (to - from) : 0;
    let stage = now[STAGE];
    let loop = now[LOOP];
    let solve = now[SOLVE];
    let bite = now[BITE];
    let gainIn = now[IN];
    let gainOut = now[OUT];
    const stageStep = (goal[STAGE] - stage) * step;
    const loopStep = (goal[LOOP] - loop) * step;
    const solveStep = (goal[SOLVE] - solve) * step;
    const biteStep = (goal[BITE] - bite) * step;
    const inStep = (goal[IN] - gainIn) * step;
    const outStep = (goal[OUT] - gainOut) * step;
    const t0 = taps[0];
    const t1 = taps[1];
    const t2 = taps[2];
    const t3 = taps[3];
    const t4 = taps[4];
    let s1 = memory[m];
    let s2 = memory[m + 1];
    let s3 = memory[m + 2];
    let s4 = memory[m + 3];
    let held = memory[m + 4];
    for (let i = from; i < to; i++) {
      stage += stageStep;
      loop += loopStep;
      solve += solveStep;
      bite += biteStep;
      gainIn += inStep;
      gainOut += outStep;
      // What each stage would give without any input now; the loop is solved from these four.
      const rest = 1 - stage;
      const r1 = s1 * rest;
      const r2 = s2 * rest;
      const r3 = s3 * rest;
      const r4 = s4 * rest;
      const standing = ((r1 * stage + r2) * stage + r3) * stage + r4;
      const x = (io[i] * gainIn - loop * (standing - held)) * solve;
      const u = x / Math.sqrt(1 + x * x);
      const y1 = stage * u + r1;
      const y2 = stage * y1 + r2;
      const y3 = stage * y2 + r3;
      const y4 = stage * y3 + r4;
      s1 = 2 * y1 - s1;
      s2 = 2 * y2 - s2;
      s3 = 2 * y3 - s3;
      s4 = 2 * y4 - s4;
      held += 2 * bite * (y4 - held);
      io[i] = (t0 * u + t1 * y1 + t2 * y2 + t3 * y3 + t4 * y4) * gainOut;
    }
    memory[m] = settled(s1);
    memory[m + 1] = settled(s2);
    memory[m + 2] = settled(s3);
    memory[m + 3] = settled(s4);
    memory[m + 4] = settled(held);
  }

  clear(): void {
    this.memory.fill(0);
    this.fresh = true;
    this.moving = false;
  }

  widen(): void {
    this.memory.copyWithin(SIDE, 0, SIDE);
  }

  isIdle(): boolean {
    for (let i = 0; i < this.memory.length; i++) if (Math.abs(this.memory[i]) > FAINT) return false;
    return true;
  }
}
