/**
 * The delay of the kit's bus and of a track: two lines that hear themselves or each other. A changed time fades over to a
 * second reader, tape slides there and bends the pitch. Fully fed back it is exactly lossless: whole frames, and filters
 * and tape act only on what enters.
 *
 * While the tempo moves, a new reader plays only what the one before it has left: with a longer time it waits until it
 * comes there, and what the other let fade out comes in as it went. So each repeat is heard once. A time turned by hand may
 * bring back what is past.
 */
import { sinAt, TAU } from '../maths';
import { held, onePole, STRETCH, settled } from './effect';
import { LongLine } from './long_line';

/** How the two sides feed each other. */
export const ROUTE = {
  /** Each side's repeats go to the other; what enters leans to the left, so they walk to and fro. */
  cross: 0,
  /** The sum enters on the left. */
  pingPong: 1,
  /** Each side for itself, the right one a little later. */
  slap: 2,
  /** Each side for itself, the right one at twice the time. */
  double: 3,
} as const;

export interface EchoKnobs {
  route: number;
  seconds: number;
  feedback: number;
  width: number;
  /** Corners in Hz of the low-pass and high-pass in the repeats; 0 leaves one out. */
  lowpass: number;
  highpass: number;
  drive: number;
  wow: number;
  /** A changed time bends the pitch. */
  tape: boolean;
}

const FADE_SECONDS = 0.05;
/** What is said twice within this time is heard as one. To wait for so little would leave holes while a tempo glides. */
const APART_SECONDS = 0.025;
/** A master's tempo wavers: a time that follows one by less than this share does so only once the tempo holds. */
const NEAR = 0.005;
const HOLD_SECONDS = 1;
const GAP_SECONDS = 0.005;
const SLIDE_SECONDS = 0.12;
/** The most by which sliding tape runs too fast or too slow, and the time it takes to change its pace. */
const SLIDE_SPEED = 0.5;
const PACE_SECONDS = 0.02;
/** Time in which the wavering grows from none to all. */
const WOW_SECONDS = 0.3;
/** Memory for times up to here is there from the start. */
const USUAL_SECONDS = 0.5;

/** What the readers found on either side. */
const readLeft = new Float64Array(STRETCH);
const readRight = new Float64Array(STRETCH);
/** What lay at the time before, or the stretch of tape between whose frames is read. */
const older = new Float64Array(2 * STRETCH);
/** How far back tape reads, at both ends of the stretch. */
const tape = new Float64Array(2);
/** By how much each side's tape runs late, and where each stood before the stretch. */
const wavers = new Float64Array(4);
const swings = new Float64Array(2);

export class Echo {
  readonly knobs: EchoKnobs = {
    route: ROUTE.cross,
    seconds: 0.3,
    feedback: 0,
    width: 0,
    lowpass: 0,
    highpass: 0,
    drive: 0,
    wow: 0,
    tape: false,
  };
  private readonly line: LongLine;
  /** Frames kept beyond a reader's time: wavering tape runs late by 5 ms, and as long the oldest sound fades in. */
  private readonly margin: number;
  /** Whole frames each side shall read at, those it does, and those it did before. */
  private readonly wanted = new Int32Array(2);
  private readonly lengths = new Int32Array(2);
  private readonly oldLengths = new Int32Array(2);
  /** Frames that a fade takes, and those until the reader before has faded out on either side. */
  private readonly fade: number;
  private readonly leaving = new Int32Array(2);
  /** How far back begins what the reader of each side may play. It fades in from there; infinitely far once it has. */
  private readonly begins = new Float64Array(2).fill(Number.POSITIVE_INFINITY);
  /** Frames for which the tempo has yet to hold. */
  private unsteady = 0;
  /** Where tape reads, between frames. */
  private readonly sliding = new Float64Array(2);
  private readonly speeds = new Float64Array(2);
  private wow = 0;
  /** Whether it reads as tape does. */
  private bending = false;
  /** The route it plays. It changes in a gap of a few milliseconds, which `through` opens and closes. */
  private route: number = ROUTE.cross;
  private through = 1;
  private phase = 0;
  /** Low-pass and high-pass of each side. */
  private readonly memory = new Float64Array(4);
  /** Feedback, share of the endless road, width, drive, wow, low-pass, high-pass. */
  private readonly now = new Float64Array(7);
  private readonly goal = new Float64Array(7);
  private fresh = true;

  constructor(private readonly rate: number) {
    this.line = new LongLine(rate, USUAL_SECONDS);
    this.fade = Math.ceil(FADE_SECONDS * rate);
    this.margin = Math.ceil(0.01 * rate) + 2 * STRETCH + 12;
  }

  /** Takes over what `knobs` says now. */
  tune(): void {
    const { knobs, goal, rate } = this;
    const endless = knobs.feedback >= 1;
    const frames = Math.max(4, Math.floor(knobs.seconds * rate + 0.5));
    const late = knobs.route === ROUTE.slap ? Math.floor(0.012 * knobs.width * rate) : 0;
    const right = knobs.route === ROUTE.double ? 2 * frames : frames + late;
    goal[0] = endless ? 1 : knobs.feedback;
    goal[1] = endless ? 1 : 0;
    goal[2] = knobs.width;
    goal[3] = 3 * knobs.drive;
    goal[4] = endless ? 0 : knobs.wow;
    goal[5] = knobs.lowpass > 0 ? onePole(knobs.lowpass, rate) : 1;
    // An offset would otherwise stay in the repeats for as long as they last.
    goal[6] = onePole(Math.max(5, knobs.highpass), rate);
    this.wanted[0] = frames;
    this.wanted[1] = right;
    if (this.fresh) {
      this.unsteady = 0;
      this.settle();
    }
    this.fresh = false;
    this.reserve();
  }

  /** The line keeps as much as it will be read back, and for as long as a reader is still on its way. */
  private reserve(): void {
    this.line.reach(Math.max(this.wanted[1], this.readsAt(0), this.readsAt(1)) + this.margin);
  }

  /** The tempo is about to change. */
  retime(): void {
    this.unsteady = HOLD_SECONDS * this.rate;
  }

  /** Whether a side is to read elsewhere. */
  private moves(side: number): boolean {
    const length = this.lengths[side];
    const near = this.unsteady > 0 ? NEAR : 0;
    return Math.abs(this.wanted[side] - length) > near * length;
  }

  private move(side: number): void {
    const { lengths, begins } = this;
    const length = lengths[side];
    const wanted = this.wanted[side];
    const whole = begins[side] === Number.POSITIVE_INFINITY;
    // What is just coming in does so first.
    if (!whole && begins[side] > length) return;
    lengths[side] = wanted;
    if (whole) {
      this.oldLengths[side] = length;
      if (this.onTape()) return;
      this.leaving[side] = this.fade;
      const twice = this.unsteady > 0 && wanted - length > APART_SECONDS * this.rate;
      begins[side] = twice ? length : wanted;
    }
    begins[side] = Math.min(begins[side], wanted);
  }

  /** Tape takes over only where nothing comes or goes, and lets go only where it stands on a whole frame. */
  private onTape(): boolean {
    const { begins } = this;
    return (
      this.bending ||
      ((this.knobs.tape || this.goal[4] > 0) && Math.min(begins[0], begins[1]) === Number.POSITIVE_INFINITY)
    );
  }

  private readsAt(side: number): number {
    return Math.max(Math.ceil(this.sliding[side]), this.leaving[side] > 0 ? this.oldLengths[side] : 0);
  }

  /** Everything is where it was going. */
  private settle(): void {
    const { goal, lengths } = this;
    this.route = this.knobs.route;
    this.through = 1;
    this.now.set(goal);
    if (this.moves(0) || this.moves(1)) lengths.set(this.wanted);
    this.oldLengths.set(lengths);
    this.sliding.set(lengths);
    this.speeds.fill(0);
    this.wow = goal[4];
    this.bending = false;
    this.leaving.fill(0);
    this.begins.fill(Number.POSITIVE_INFINITY);
  }

  /** In place, wet alone. */
  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const { lengths, oldLengths, sliding } = this;
    let at = from;
    while (at < to) {
      for (let side = 0; side < 2; side++) if (this.moves(side)) this.move(side);
      // Never read what this very stretch has yet to write.
      const shortest = Math.min(lengths[0], lengths[1], oldLengths[0], oldLengths[1], sliding[0], sliding[1]);
      const most = Math.min(STRETCH, this.line.room, Math.max(1, Math.floor(0.5 * shortest) - 1));
      const end = Math.min(to, at + most);
      this.renderStretch(left, right, at, end, to - at);
      at = end;
    }
  }

  /** `ahead` counts the frames until everything that was turned has got there. */
  private renderStretch(left: Float32Array, right: Float32Array, from: number, to: number, ahead: number): void {
    const frames = to - from;
    const { now, goal } = this;
    if (this.onTape()) this.readTape(frames);
    else {
      this.readWhole(readLeft, 0, frames);
      this.readWhole(readRight, 1, frames);
      this.turn(frames);
    }
    this.write(left, right, from, to, ahead);
    this.line.advance(frames);
    this.unsteady = Math.max(0, this.unsteady - frames);
    const share = frames / ahead;
    for (let n = 0; n < 5; n++) now[n] = share >= 1 ? goal[n] : now[n] + (goal[n] - now[n]) * share;
    // Filters wander: one that leapt would swallow or spit out the lows all at once.
    const wander = Math.min(1, frames / (PACE_SECONDS * this.rate));
    for (let n = 5; n < 7; n++) now[n] += wander * (goal[n] - now[n]);
  }

  private readWhole(out: Float64Array, side: number, frames: number): void {
    const { line, fade, begins, leaving } = this;
    const length = this.lengths[side];
    this.sliding[side] = length;
    line.read(out, side, length, frames);
    if (begins[side] === Number.POSITIVE_INFINITY) return;
    const heard = begins[side] - length;
    const step = 1 / fade;
    for (let i = 0; i < frames; i++) out[i] *= Math.min(1, step * Math.max(0, heard + i));
    begins[side] = heard + frames < fade ? begins[side] + frames : Number.POSITIVE_INFINITY;
    const left = leaving[side];
    if (left === 0) return;
    line.read(older, side, this.oldLengths[side], frames);
    for (let i = 0; i < frames; i++) out[i] += step * Math.max(0, left - i) * older[i];
    leaving[side] = Math.max(0, left - frames);
  }

  /** Slides towards the goal and wavers round it, read between frames. */
  private readTape(frames: number): void {
    const { rate, sliding, speeds, lengths } = this;
    const most = frames / (WOW_SECONDS * rate);
    const share = Math.min(1, frames / (PACE_SECONDS * rate));
    this.waver();
    for (let side = 0; side < 2; side++) wavers[2 + side] = sliding[side] + this.wow * wavers[side];
    this.wow += Math.min(most, Math.max(-most, this.goal[4] - this.wow));
    this.turn(frames);
    this.waver();
    for (let side = 0; side < 2; side++) {
      const apart = lengths[side] - sliding[side];
      const pace = Math.min(SLIDE_SPEED, Math.max(-SLIDE_SPEED, apart / (SLIDE_SECONDS * rate)));
      speeds[side] += share * (pace - speeds[side]);
      sliding[side] += frames * speeds[side];
      if (Math.abs(apart) < 0.01) {
        sliding[side] = lengths[side];
        speeds[side] = 0;
      }
      tape[0] = wavers[2 + side];
      tape[1] = sliding[side] + this.wow * wavers[side];
      this.readBetween(side === 0 ? readLeft : readRight, side, frames);
    }
    this.bending = this.knobs.tape || this.wow > 0 || sliding[0] !== lengths[0] || sliding[1] !== lengths[1];
  }

  /** Both swings fit a whole number of times into ten seconds. */
  private turn(frames: number): void {
    this.phase += frames / this.rate;
    if (this.phase >= 10) this.phase -= 10;
  }

  /** Works out by how many frames a worn tape runs late now; it is never early. */
  private waver(): void {
    for (let side = 0; side < 2; side++) {
      const shift = 0.2 * side * this.now[2];
      swings[0] = TAU * (0.7 * this.phase + shift);
      swings[1] = TAU * (5.3 * this.phase + shift);
      sinAt(swings, 0);
      sinAt(swings, 1);
      wavers[side] = this.rate * (0.0022 * (1 + swings[0]) + 0.00008 * (1 + swings[1]));
    }
  }

  /** Reads between frames, its distance moving from one end of `tape` to the other. */
  private readBetween(out: Float64Array, side: number, frames: number): void {
    const step = (tape[1] - tape[0]) / frames;
    let length = tape[0];
    // It never moves faster than the writer, so the frame read first is the oldest one.
    const back = Math.floor(Math.max(2, length + step)) + 2;
    const newest = frames - Math.floor(Math.max(2, tape[1]));
    this.line.read(older, side, back, Math.min(older.length, back + newest + 1));
    for (let i = 0; i < frames; i++) {
      length += step;
      const far = Math.max(2, length);
      const whole = far | 0;
      const t = far - whole;
      const at = Math.max(2, back + i - whole);
      const u = 1 - t;
      out[i] =
        (older[at] * u + older[at - 1] * t) * (1 + t) * (2 - t) * 0.5 -
        (older[at + 1] * (2 - t) + older[at - 2] * (1 + t)) * t * u * 0.16666666666666666;
    }
  }

  private write(left: Float32Array, right: Float32Array, from: number, to: number, ahead: number): void {
    const { now, goal, memory, route, line } = this;
    const lineLeft = line.left;
    const lineRight = line.right;
    const step = 1 / ahead;
    let feedback = now[0];
    let endless = now[1];
    let width = now[2];
    let drive = now[3];
    const feedbackStep = (goal[0] - feedback) * step;
    const endlessStep = (goal[1] - endless) * step;
    const widthStep = (goal[2] - width) * step;
    const driveStep = (goal[3] - drive) * step;
    const lowpass = now[5];
    const highpass = now[6];
    const crossing = route === ROUTE.cross || route === ROUTE.pingPong;
    let darkLeft = memory[0];
    let darkRight = memory[1];
    let lowLeft = memory[2];
    let lowRight = memory[3];
    let { place } = line;
    const leaving = route !== this.knobs.route;
    const throughStep = (leaving ? -1 : 1) / (GAP_SECONDS * this.rate);
    let { through } = this;
    for (let i = from; i < to; i++) {
      through = Math.min(1, Math.max(0, through + throughStep));
      feedback += feedbackStep;
      endless += endlessStep;
      width += widthStep;
      drive += driveStep;
      const heardLeft = through * readLeft[i - from];
      const heardRight = through * readRight[i - from];
      const mid = 0.5 * through * (left[i] + right[i]);
      const side = 0.5 * through * width * (left[i] - right[i]);
      let l = mid + side;
      let r = mid - side;
      if (route === ROUTE.pingPong) {
        l = 1.4 * mid;
        r = 0;
      } else if (route === ROUTE.cross) {
        const lean = 0.6 * width;
        l *= 1 + lean;
        r *= 1 - lean;
      }
      const backLeft = crossing ? heardRight : heardLeft;
      const backRight = crossing ? heardLeft : heardRight;
      // Filters and tape hear what comes round too, unless it is to last for ever.
      const round = feedback * (1 - endless);
      l += round * backLeft;
      r += round * backRight;
      darkLeft += lowpass * (l - darkLeft);
      darkRight += lowpass * (r - darkRight);
      lowLeft += highpass * (darkLeft - lowLeft);
      lowRight += highpass * (darkRight - lowRight);
      l = darkLeft - lowLeft;
      r = darkRight - lowRight;
      if (drive > 0) {
        l /= Math.sqrt(1 + drive * drive * l * l);
        r /= Math.sqrt(1 + drive * drive * r * r);
      }
      lineLeft[place] = settled(held(l + endless * backLeft));
      lineRight[place] = settled(held(r + endless * backRight));
      place++;
      if (route === ROUTE.pingPong || route === ROUTE.double) {
        const middle = 0.5 * (heardLeft + heardRight);
        const apart = 0.5 * width * (heardLeft - heardRight);
        left[i] = middle + apart;
        right[i] = middle - apart;
      } else {
        left[i] = heardLeft;
        right[i] = heardRight;
      }
    }
    this.through = through;
    if (leaving && through === 0) this.route = this.knobs.route;
    memory[0] = settled(darkLeft);
    memory[1] = settled(darkRight);
    memory[2] = settled(lowLeft);
    memory[3] = settled(lowRight);
  }

  clear(): void {
    this.line.clear();
    this.memory.fill(0);
    this.fresh = true;
  }

  /** Frames between two repeats at the most. */
  reach(): number {
    const { lengths, oldLengths, sliding } = this;
    const farthest = Math.max(lengths[0], lengths[1], oldLengths[0], oldLengths[1], sliding[0], sliding[1]);
    return farthest + 0.01 * this.rate;
  }

  skip(frames: number): void {
    // What lies further back than it has read so far is no longer due, whatever its time is turned to.
    this.line.clear();
    this.memory.fill(0);
    this.unsteady = Math.max(0, this.unsteady - frames);
    this.settle();
    this.reserve();
    this.turn(frames);
  }
}
