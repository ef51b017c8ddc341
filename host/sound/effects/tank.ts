/**
 * The room behind most reverbs: eight lines that pour into each other through a matrix that loses nothing. What a pass
 * loses is set for each line by its length, so all of the room dies at the pace the Decay knob says. Each line holds an
 * all-pass of its own and drifts a little, or the tail would ring on the lines' pitches.
 */
import { cos, exp2, log2, sinAt, TAU } from '../maths';
import { LOOP_CEILING, STRETCH, settled } from './effect';

const LINES = 8;
/** 1 / sqrt(8): the matrix turns eight sounds without changing their energy. */
const EVEN = 0.3535533905932738;
const LOG2_60DB = log2(1000);
/** Where Damp is measured. */
const BRIGHT = 5000;
/** The most by which a line changes its length, in frames per frame: a slight bend of pitch, never a jump. */
const SLIDE = 0.03;
/** Seconds of the longest line in the largest room. */
const LONGEST = 0.15;

const wave = new Float64Array(LINES * STRETCH);
const swing = new Float64Array(2);

export interface TankShape {
  /** Milliseconds at size 1 of the lines and of the all-passes within them. */
  readonly lines: readonly number[];
  readonly allpasses: readonly number[];
}

export class Tank {
  private readonly memory: Float32Array;
  private readonly mask: number;
  private readonly inner: Float32Array;
  private readonly innerMask: number;
  private readonly base = new Float64Array(LINES);
  private readonly lengths = new Float64Array(LINES);
  private readonly goals = new Float64Array(LINES);
  private readonly innerLengths = new Int32Array(LINES);
  private readonly innerBase = new Float64Array(LINES);
  private readonly gains = new Float64Array(LINES);
  private readonly gainGoals = new Float64Array(LINES);
  /** What the all-passes lose: with no loss of their own some tones would outlive the others, and ring. */
  private readonly innerGains = new Float64Array(LINES);
  private readonly innerGainGoals = new Float64Array(LINES);
  private readonly damps = new Float64Array(LINES);
  private readonly dampGoals = new Float64Array(LINES);
  private readonly dark = new Float64Array(LINES);
  private at = 0;
  private drift = 0;
  private driftGoal = 0;
  private blur = 0;
  private blurGoal = 0;
  /** Since the core's first frame: they move the drift. */
  seconds = 0;
  private decay = 0;
  private endless = false;
  /** Mean time of a pass in seconds. */
  private pass = 0.05;

  constructor(private readonly rate: number) {
    let size = 256;
    while (size < LONGEST * rate + 2 * STRETCH) size *= 2;
    this.memory = new Float32Array(LINES * size);
    this.mask = size - 1;
    let inner = 128;
    while (inner < 0.042 * rate) inner *= 2;
    this.inner = new Float32Array(LINES * inner);
    this.innerMask = inner - 1;
  }

  shape(shape: TankShape): void {
    for (let n = 0; n < LINES; n++) {
      this.base[n] = shape.lines[n] * 0.001 * this.rate;
      this.innerBase[n] = shape.allpasses[n] * 0.001 * this.rate;
    }
  }

  /**
   * `decay` in seconds for 60 dB; Infinity keeps all there is. `damp` is the share of that time that the highs lose, `drift`
   * the wander of the lines in seconds, `blur` the gain of the all-passes. `atOnce` leaves nothing to glide.
   */
  tune(size: number, decay: number, damp: number, drift: number, blur: number, atOnce: boolean): void {
    const { rate, mask } = this;
    this.endless = decay === Number.POSITIVE_INFINITY;
    // A stretch must never read what it has yet to write.
    let shortest = this.base[0];
    for (let n = 1; n < LINES; n++) shortest = Math.min(shortest, this.base[n]);
    const scale = Math.max(size, (1.12 * STRETCH + 6 + rate * 0.0012) / shortest);
    const w = (TAU * Math.min(BRIGHT, 0.4 * rate)) / rate;
    const turn = cos(w);
    let total = 0;
    for (let n = 0; n < LINES; n++) {
      this.goals[n] = Math.min(mask - 2 * STRETCH, Math.floor(this.base[n] * scale + 0.5));
      if (atOnce) {
        this.innerLengths[n] = Math.min(
          this.innerMask,
          Math.max(1, Math.floor(this.innerBase[n] * Math.min(1.6, scale))),
        );
      }
      const passes = (this.goals[n] + this.innerLengths[n]) / rate;
      total += passes;
      if (this.endless) {
        this.gainGoals[n] = 1;
        this.innerGainGoals[n] = 1;
        this.dampGoals[n] = 0;
        continue;
      }
      this.gainGoals[n] = exp2((-LOG2_60DB * this.goals[n]) / (rate * decay));
      this.innerGainGoals[n] = exp2((-LOG2_60DB * this.innerLengths[n]) / (rate * decay));
      // A one-pole that takes as much more off the highs in this line as their shorter life asks for.
      const bright = Math.max(0.04, (1 - damp) * Math.sqrt(1 - damp));
      const ratio = exp2((-LOG2_60DB * passes * (1 / bright - 1)) / decay);
      const square = ratio * ratio;
      const b = 1 - square * turn;
      const rest = 1 - square;
      this.dampGoals[n] = rest < 1e-9 ? 0 : Math.min(0.98, (b - Math.sqrt(Math.max(0, b * b - rest * rest))) / rest);
    }
    this.pass = total / LINES;
    this.decay = decay;
    this.driftGoal = this.endless ? 0 : drift * rate;
    this.blurGoal = blur;
    if (!atOnce) return;
    this.lengths.set(this.goals);
    this.gains.set(this.gainGoals);
    this.innerGains.set(this.innerGainGoals);
    this.damps.set(this.dampGoals);
    this.drift = this.driftGoal;
    this.blur = this.blurGoal;
  }

  /** What the tail of a steady sound is louder by than the sound that enters, against a short room. */
  gather(): number {
    return Math.sqrt(Math.min(60, this.decay) / (13.8 * this.pass));
  }

  /** Wet sound replaces the input. */
  render(left: Float64Array, right: Float64Array, frames: number): void {
    const phase = this.seconds;
    const { memory, mask, inner, innerMask, at, dark } = this;
    const size = mask + 1;
    const innerSize = innerMask + 1;
    const next = phase + frames / this.rate;
    const drift = this.drift;
    this.drift += Math.min(1, frames / (0.05 * this.rate)) * (this.driftGoal - this.drift);
    if (Math.abs(this.drift) < 0.001 && this.driftGoal === 0) this.drift = 0;
    const blur = this.blur;
    const blurStep = (this.blurGoal - blur) / frames;
    this.blur = this.blurGoal;
    for (let n = 0; n < LINES; n++) {
      const line = n * size;
      const w = n * STRETCH;
      // The line's place, drifting.
      const pace = 0.31 + 0.117 * n;
      swing[0] = TAU * (pace * phase + 0.37 * n);
      swing[1] = TAU * (pace * next + 0.37 * n);
      sinAt(swing, 0);
      sinAt(swing, 1);
      const start = this.lengths[n] + drift * (1 + swing[0]);
      const apart = this.goals[n] - this.lengths[n];
      const most = SLIDE * frames;
      this.lengths[n] += Math.min(most, Math.max(-most, apart));
      const end = this.lengths[n] + this.drift * (1 + swing[1]);
      if (start === end && start === Math.floor(start)) {
        const place = at - start;
        for (let i = 0; i < frames; i++) wave[w + i] = memory[line + ((place + i) & mask)];
      } else {
        const step = (end - start) / frames;
        let length = start;
        // Mostly it moves on by exactly a frame: then three of the four are at hand.
        let before = -1;
        let newer = 0;
        let a = 0;
        let b = 0;
        let older = 0;
        for (let i = 0; i < frames; i++) {
          length += step;
          const whole = length | 0;
          const t = length - whole;
          const place = at + i - whole;
          if (whole === before) {
            older = b;
            b = a;
            a = newer;
          } else {
            older = memory[line + ((place - 2) & mask)];
            b = memory[line + ((place - 1) & mask)];
            a = memory[line + (place & mask)];
            before = whole;
          }
          newer = memory[line + ((place + 1) & mask)];
          const u = 1 - t;
          const up = 1 + t;
          const down = 2 - t;
          wave[w + i] = (a * u + b * t) * up * down * 0.5 - (newer * down + older * up) * t * u * 0.16666666666666666;
        }
      }
      // Its all-pass, its loss and its damping.
      const cloud = n * innerSize;
      const back = this.innerLengths[n];
      const gainStep = (this.gainGoals[n] - this.gains[n]) / frames;
      const damp = this.dampGoals[n];
      let g = blur;
      const keepStep = (this.innerGainGoals[n] - this.innerGains[n]) / frames;
      let gain = this.gains[n];
      let keep = this.innerGains[n];
      let low = dark[n];
      for (let i = 0; i < frames; i++) {
        g += blurStep;
        gain += gainStep;
        keep += keepStep;
        const late = keep * inner[cloud + ((at + i - back) & innerMask)];
        const fed = wave[w + i] + g * late;
        inner[cloud + ((at + i) & innerMask)] = settled(fed);
        const x = (late - g * fed) * gain;
        low = x + damp * (low - x);
        wave[w + i] = low;
      }
      dark[n] = settled(low);
      this.gains[n] = this.gainGoals[n];
      this.innerGains[n] = this.innerGainGoals[n];
    }
    this.mix(left, right, frames);
    this.at = (at + frames) & 0xffffff;
  }

  private mix(left: Float64Array, right: Float64Array, frames: number): void {
    const { memory, mask, at } = this;
    const size = mask + 1;
    for (let i = 0; i < frames; i++) {
      const a = wave[i];
      const b = wave[i + 64];
      const c = wave[i + 128];
      const d = wave[i + 192];
      const e = wave[i + 256];
      const f = wave[i + 320];
      const g = wave[i + 384];
      const h = wave[i + 448];
      const l = left[i];
      const r = right[i];
      left[i] = a - c + e - g;
      right[i] = b - d + f - h;
      const ab = a + b;
      const ba = a - b;
      const cd = c + d;
      const dc = c - d;
      const ef = e + f;
      const fe = e - f;
      const gh = g + h;
      const hg = g - h;
      const abcd = ab + cd;
      const bacd = ba + dc;
      const abdc = ab - cd;
      const badc = ba - dc;
      const efgh = ef + gh;
      const fegh = fe + hg;
      const efhg = ef - gh;
      const fehg = fe - hg;
      const p = (at + i) & mask;
      memory[p] = kept((abcd + efgh) * EVEN + l);
      memory[p + size] = kept((bacd + fegh) * EVEN + r);
      memory[p + 2 * size] = kept((abdc + efhg) * EVEN - l);
      memory[p + 3 * size] = kept((badc + fehg) * EVEN - r);
      memory[p + 4 * size] = kept((abcd - efgh) * EVEN + l);
      memory[p + 5 * size] = kept((bacd - fegh) * EVEN + r);
      memory[p + 6 * size] = kept((abdc - efhg) * EVEN - l);
      memory[p + 7 * size] = kept((badc - fehg) * EVEN - r);
    }
  }

  /** Lets silent seconds go by at once: what it holds is as faint then as if it had gone round all the while. */
  age(seconds: number): void {
    if (this.endless) return;
    const gain = exp2((-LOG2_60DB * seconds) / this.decay);
    for (let i = 0; i < this.memory.length; i++) this.memory[i] *= gain;
    for (let i = 0; i < this.inner.length; i++) this.inner[i] *= gain;
    for (let n = 0; n < LINES; n++) this.dark[n] *= gain;
  }

  clear(): void {
    this.memory.fill(0);
    this.inner.fill(0);
    this.dark.fill(0);
  }
}

/** Held below the ceiling, and 0 where it is too faint to matter. */
function kept(x: number): number {
  if (x > LOOP_CEILING) return LOOP_CEILING;
  if (x < -LOOP_CEILING) return -LOOP_CEILING;
  return settled(x);
}
