/**
 * The reverb of the kit's bus and of a track. Seven rooms share one road: pre-delay, low cut, first echoes, a diffuser,
 * then the tank (or, for the reverse one, the swell). Decay at the top keeps what is there for ever: the tank loses nothing
 * then and stands still, and damping acts on what enters.
 */
import { REVERB_TYPE_IDS } from '../../../vocabulary/index';
import { aim, form, G, Q, SectionChain, shapeSection } from '../filters/section';
import { exp2, exp2At } from '../maths';
import { Diffuser } from './diffuser';
import { onePole, SILENCE, STRETCH, settled } from './effect';
import { Springs } from './springs';
import { Swell } from './swell';
import { Tank, type TankShape } from './tank';

export interface ReverbKnobs {
  /** Wire number of the tank. */
  type: number;
  /** Seconds. */
  pre: number;
  size: number;
  /** Seconds for 60 dB; Infinity is endless. */
  decay: number;
  diffusion: number;
  damp: number;
  mod: number;
  /** Hz. */
  lowCut: number;
  width: number;
}

interface Room extends TankShape {
  /** First echoes: milliseconds at size 1, left and right in turn; the later, the softer. */
  readonly echoes: readonly number[];
  readonly echoLevel: number;
  readonly tailLevel: number;
  /** Share of the diffuser's longest lengths. */
  readonly smear: number;
}

const PLATE: Room = {
  lines: [24.13, 27.71, 31.07, 34.39, 37.93, 41.31, 45.77, 49.11],
  allpasses: [9.31, 12.73, 10.57, 14.21, 11.39, 13.43, 8.69, 15.07],
  echoes: [],
  echoLevel: 1,
  tailLevel: 1,
  smear: 0.5,
};
const ROOMS: Readonly<Record<number, Room>> = {
  [REVERB_TYPE_IDS.room]: {
    lines: [23.71, 26.93, 30.11, 34.37, 38.29, 42.61, 46.73, 51.19],
    allpasses: [6.13, 7.39, 5.33, 8.17, 6.71, 7.79, 5.93, 8.71],
    echoes: [3.1, 4.3, 7.9, 6.7, 11.3, 12.7, 17.9, 16.1, 23.3, 25.1, 31.7, 29.9],
    echoLevel: 0.55,
    tailLevel: 0.9,
    smear: 0.28,
  },
  [REVERB_TYPE_IDS.chamber]: {
    lines: [31.33, 35.91, 39.71, 43.13, 47.93, 52.37, 57.11, 61.73],
    allpasses: [9.71, 8.33, 11.37, 10.13, 12.11, 7.93, 10.97, 8.91],
    echoes: [5.3, 6.1, 9.7, 11.9, 16.3, 14.9, 21.1, 23.9],
    echoLevel: 0.4,
    tailLevel: 1,
    smear: 0.5,
  },
  [REVERB_TYPE_IDS.hall]: {
    lines: [53.17, 58.91, 64.73, 70.39, 76.93, 83.71, 89.33, 95.11],
    allpasses: [13.31, 15.13, 11.93, 17.39, 14.17, 12.71, 16.33, 18.13],
    echoes: [11.3, 13.7, 19.9, 23.1, 31.3, 28.7, 41.9, 44.3, 57.1, 53.9],
    echoLevel: 0.35,
    tailLevel: 1,
    smear: 0.9,
  },
  [REVERB_TYPE_IDS.plate]: PLATE,
  [REVERB_TYPE_IDS.spring]: {
    lines: [33.71, 35.13, 41.37, 43.19, 52.73, 54.91, 61.31, 64.07],
    allpasses: [2.31, 2.93, 3.37, 2.71, 3.91, 3.13, 2.57, 3.61],
    echoes: [],
    echoLevel: 2,
    tailLevel: 1.25,
    smear: 0.08,
  },
  [REVERB_TYPE_IDS.gated]: { ...PLATE, tailLevel: 1.6 },
};

/** Frames at 48000 of the two diffusers; each side has its own. */
const SMEARS = [
  [457, 347, 1223, 887],
  [479, 331, 1171, 937],
];
const FADE_SECONDS = 0.05;
const CUT_SECONDS = 0.005;
const ECHOES = 12;
/** Seconds until the last of them, with the longest pre-delay in the largest room. */
const LATEST = 0.32;
/** Each echo has bounced once more than the last: softer, and turned over now and then. */
const ECHO_GAINS = Float64Array.from({ length: ECHOES + 1 }, (_, n) => (n % 4 < 2 ? 1 : -1) * exp2(-0.22 * n));

const feedLeft = new Float64Array(STRETCH);
const feedRight = new Float64Array(STRETCH);
const echoLeft = new Float64Array(STRETCH);
const echoRight = new Float64Array(STRETCH);
const silence = new Float32Array(STRETCH);
/** How much is heard of some places of the early line, at both ends of a stretch. */
const shares = new Float64Array(2);

export class Reverb {
  readonly knobs: ReverbKnobs = {
    type: REVERB_TYPE_IDS.hall,
    pre: 0,
    size: 1,
    decay: 2,
    diffusion: 0.7,
    damp: 0.2,
    mod: 0.5,
    lowCut: 20,
    width: 1,
  };
  private room: Room = PLATE;
  private type = -1;
  private readonly lowCut = new SectionChain(1);
  /** What came in, each side with a share of the other: first echoes have crossed the room. */
  private readonly early: Float32Array;
  private readonly earlyRight: Float32Array;
  private readonly earlyMask: number;
  private readonly diffusers: readonly Diffuser[];
  private readonly tank: Tank;
  private springs: readonly Springs[] | null = null;
  private swell: Swell | null = null;
  /** Places in the early line: what feeds the tank, then the first echoes. The old ones fade out. */
  private readonly places = new Int32Array(ECHOES + 1);
  private readonly oldPlaces = new Int32Array(ECHOES + 1);
  private readonly wanted = new Int32Array(ECHOES + 1);
  private fade = 0;
  private at = 0;
  private seconds = 0;
  /** Feed, entry damping, width, first echoes. */
  private readonly now = new Float64Array(4);
  private readonly goal = new Float64Array(4);
  private readonly dark = new Float64Array(2);
  /** Followers of the input that move the gate, and the gate at both ends of the stretch. */
  private readonly gate = new Float64Array(4);
  private hold = 0;
  /** Seconds for which the tank has rested behind a closed gate, with its sound still in it. */
  private behind = 0;
  /** 1 while it sounds; a cut leads it to 0, where everything is emptied. */
  private open = 1;
  private closing = false;
  /** What enters an emptied room fades in: the sound may be in full swing. */
  private entry = 1;
  private fresh = true;
  /** Whether it still glides to what was turned last. */
  private turned = false;

  constructor(private readonly rate: number) {
    let size = 256;
    while (size < LATEST * rate + 2 * STRETCH) size *= 2;
    this.early = new Float32Array(size);
    this.earlyRight = new Float32Array(size);
    this.earlyMask = size - 1;
    this.diffusers = SMEARS.map((frames) => new Diffuser(frames.map((n) => (n * rate) / 48000)));
    this.tank = new Tank(rate);
  }

  /** Takes over what `knobs` says now. Another tank fades the old one out first. */
  tune(): void {
    const { knobs, goal } = this;
    if (knobs.type === REVERB_TYPE_IDS.spring && this.springs === null) {
      this.springs = [new Springs(this.rate), new Springs(this.rate)];
    }
    if (knobs.type === REVERB_TYPE_IDS.reverse && this.swell === null) this.swell = new Swell(this.rate);
    if (knobs.type !== this.type) {
      if (this.fresh) this.enter();
      else this.closing = true;
      if (knobs.type !== this.type) return;
    }
    const { rate, room, wanted } = this;
    const endless = knobs.decay === Number.POSITIVE_INFINITY;
    // Small rooms keep some length: too short a tank has too few tones to sound like a room.
    const scale = Math.sqrt(knobs.size);
    const pre = Math.floor(knobs.pre * rate + 0.5);
    for (let n = 0; n <= ECHOES; n++) {
      const late = n === 0 || n > room.echoes.length ? 0 : room.echoes[n - 1] * 0.001 * rate * knobs.size;
      wanted[n] = Math.min(this.earlyMask - STRETCH, pre + Math.floor(late));
    }
    if (this.type === REVERB_TYPE_IDS.reverse) this.swell?.tune(knobs.decay, endless, knobs.size, knobs.mod);
    else {
      const drift = 0.0008 * knobs.mod;
      this.tank.tune(scale, knobs.decay, knobs.damp, drift, 0.15 + 0.45 * knobs.diffusion, this.fresh);
    }
    form[G] = knobs.lowCut;
    aim(rate);
    form[Q] = 1 / 1.4;
    shapeSection(this.lowCut.goal, 0, 1, -1, -1);
    this.lowCut.retuned();
    // The longer a tail lasts the more it gathers: half of that is taken back.
    const gathered = this.type === REVERB_TYPE_IDS.reverse ? 0.5 : Math.sqrt(this.tank.gather());
    goal[0] = (0.3 * room.tailLevel) / gathered;
    for (let side = 0; side < 2; side++) this.diffusers[side].goal = 0.75 * knobs.diffusion;
    const damped = endless || this.type === REVERB_TYPE_IDS.reverse;
    goal[1] = damped ? onePole(18000 * exp2(-5 * knobs.damp), rate) : 1;
    if (this.type === REVERB_TYPE_IDS.spring) goal[1] = Math.min(goal[1], onePole(4500, rate));
    goal[2] = knobs.width;
    goal[3] = 0.5 * room.echoLevel;
    this.turned = !this.fresh;
    if (!this.fresh) return;
    this.now.set(goal);
    for (let side = 0; side < 2; side++) this.diffusers[side].settle();
    this.places.set(wanted);
    this.oldPlaces.set(wanted);
    this.fade = 0;
    this.fresh = false;
  }

  /** The room of the wanted type, empty. */
  private enter(): void {
    this.type = this.knobs.type;
    this.room = ROOMS[this.type] ?? PLATE;
    this.tank.shape(this.room);
    for (const diffuser of this.diffusers) diffuser.scale(this.room.smear);
  }

  /** In place, wet alone. */
  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    if (to <= from) return;
    const frames = to - from;
    const { now, goal, type } = this;
    if (this.behind > 0) {
      this.tank.age(this.behind);
      this.behind = 0;
    }
    if (type === REVERB_TYPE_IDS.gated) this.key(left, right, from, to);
    this.lowCut.render(left, right, from, to);
    this.feed(left, right, from, frames);
    const feedStep = (goal[0] - now[0]) / frames;
    const cloud = type === REVERB_TYPE_IDS.reverse ? 0 : 0.5 * goal[3];
    const damp = goal[1];
    for (let side = 0; side < 2; side++) {
      const io = side === 0 ? feedLeft : feedRight;
      let dark = this.dark[side];
      for (let i = 0; i < frames; i++) {
        dark += damp * (io[i] - dark);
        io[i] = dark;
      }
      this.dark[side] = settled(dark);
      if (type === REVERB_TYPE_IDS.spring && this.springs !== null) this.springs[side].render(io, frames);
      this.diffusers[side].render(io, frames);
      // The diffused sound fills the gaps between the first echoes.
      const echoes = side === 0 ? echoLeft : echoRight;
      let level = now[0];
      for (let i = 0; i < frames; i++) {
        level += feedStep;
        echoes[i] += cloud * io[i];
        io[i] *= level;
      }
    }
    if (type === REVERB_TYPE_IDS.reverse && this.swell !== null) {
      this.swell.seconds = this.seconds;
      this.swell.render(feedLeft, feedRight, frames);
    } else {
      this.tank.seconds = this.seconds;
      this.tank.render(feedLeft, feedRight, frames);
    }
    this.seconds += frames / this.rate;
    const wasOpen = this.open;
    if (this.closing) this.open = Math.max(0, wasOpen - frames / (CUT_SECONDS * this.rate));
    let level = wasOpen * (type === REVERB_TYPE_IDS.gated ? this.gate[2] : 1);
    const levelStep = (this.open * (type === REVERB_TYPE_IDS.gated ? this.gate[3] : 1) - level) / frames;
    this.gate[2] = this.gate[3];
    let width = now[2];
    const widthStep = (goal[2] - width) / frames;
    for (let i = 0; i < frames; i++) {
      level += levelStep;
      width += widthStep;
      const l = feedLeft[i] + echoLeft[i];
      const r = feedRight[i] + echoRight[i];
      const mid = 0.5 * (l + r);
      const side = 0.5 * width * (l - r);
      left[from + i] = (mid + side) * level;
      right[from + i] = (mid - side) * level;
    }
    now.set(goal);
    if (this.closing && this.open === 0) this.restart();
  }

  /** Writes the early line and reads what the tank is fed with and the first echoes. */
  private feed(left: Float32Array, right: Float32Array, from: number, frames: number): void {
    const { early, earlyRight, earlyMask, at, places, oldPlaces, wanted } = this;
    const entryStep = 1 / (CUT_SECONDS * this.rate);
    let { entry } = this;
    for (let i = 0; i < frames; i++) {
      if (entry < 1) entry = Math.min(1, entry + entryStep);
      const l = entry * left[from + i];
      const r = entry * right[from + i];
      early[(at + i) & earlyMask] = settled(0.75 * l + 0.25 * r);
      earlyRight[(at + i) & earlyMask] = settled(0.25 * l + 0.75 * r);
      feedLeft[i] = feedRight[i] = echoLeft[i] = echoRight[i] = 0;
    }
    this.entry = entry;
    if (this.fade === 0) {
      for (let n = 0; n <= ECHOES; n++) {
        if (places[n] === wanted[n]) continue;
        oldPlaces.set(places);
        places.set(wanted);
        this.fade = 1;
        break;
      }
    }
    const faded = Math.max(0, this.fade - frames / (FADE_SECONDS * this.rate));
    shares[0] = 1 - this.fade;
    shares[1] = 1 - faded;
    this.readEarly(places, frames);
    if (this.fade > 0) {
      shares[0] = this.fade;
      shares[1] = faded;
      this.readEarly(oldPlaces, frames);
    }
    this.fade = faded;
    this.at = (at + frames) & earlyMask;
  }

  /** `shares` tells how much is heard of these places. */
  private readEarly(places: Int32Array, frames: number): void {
    const { early, earlyRight, earlyMask, at, room } = this;
    const level = shares[0];
    const step = (shares[1] - level) / frames;
    let share = level;
    for (let i = 0; i < frames; i++) {
      share += step;
      const place = (at + i - places[0]) & earlyMask;
      const l = early[place];
      const r = earlyRight[place];
      feedLeft[i] += share * (1.5 * l - 0.5 * r);
      feedRight[i] += share * (1.5 * r - 0.5 * l);
    }
    for (let n = 1; n <= room.echoes.length; n++) {
      const line = n % 2 === 1 ? early : earlyRight;
      const out = n % 2 === 1 ? echoLeft : echoRight;
      const gain = this.now[3] * ECHO_GAINS[n];
      const gainStep = gain * step;
      let echo = gain * level;
      const back = places[n];
      for (let i = 0; i < frames; i++) {
        echo += gainStep;
        out[i] += echo * line[(at + i - back) & earlyMask];
      }
    }
  }

  /** Leads the gate to 1 while the input is near its own recent peak and a moment longer, then to 0. */
  private key(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const { gate, rate } = this;
    const frames = to - from;
    let peak = 0;
    for (let i = from; i < to; i++) peak = Math.max(peak, Math.abs(left[i]), Math.abs(right[i]));
    shares[0] = -frames / (0.01 * rate);
    shares[1] = -frames / (0.5 * rate);
    exp2At(shares, 0);
    exp2At(shares, 1);
    gate[0] = settled(Math.max(peak, gate[0] * shares[0]));
    gate[1] = settled(Math.max(peak, gate[1] * shares[1]));
    const sounding = gate[0] > SILENCE && gate[0] > 0.2 * gate[1];
    // The gate stands open for about as long as the room is large, from when that is first heard.
    if (sounding) this.hold = (0.1 + 0.2 * this.knobs.size + this.knobs.pre) * rate;
    else this.hold = Math.max(0, this.hold - frames);
    const goal = this.hold > 0 ? 1 : 0;
    const step = frames / ((goal > 0 ? 0.002 : 0.03) * rate);
    gate[3] = goal > 0 ? Math.min(1, gate[2] + step) : Math.max(0, gate[2] - step);
  }

  /** Silences it within 5 ms and empties every line. */
  cut(): void {
    this.closing = true;
  }

  /** Whether a cut is still under way. */
  get cutting(): boolean {
    return this.closing;
  }

  private restart(): void {
    this.clear();
    this.entry = 0;
    this.enter();
    this.tune();
  }

  clear(): void {
    this.early.fill(0);
    this.earlyRight.fill(0);
    for (let side = 0; side < 2; side++) {
      this.diffusers[side].clear();
      if (this.springs !== null) this.springs[side].clear();
    }
    this.tank.clear();
    this.swell?.clear();
    this.lowCut.clear();
    this.dark.fill(0);
    this.gate.fill(0);
    this.hold = 0;
    this.behind = 0;
    this.open = 1;
    this.closing = false;
    this.entry = 1;
    this.fresh = true;
  }

  /** Frames for which it may be silent and still have something to say. */
  reach(): number {
    const swell = this.type === REVERB_TYPE_IDS.reverse && this.swell !== null ? this.swell.reach() : 0;
    return this.earlyMask + 0.25 * this.rate + swell;
  }

  skip(frames: number): void {
    this.seconds += frames / this.rate;
    if (this.closing) this.restart();
    this.entry = 1;
    if (this.turned) {
      this.fresh = true;
      this.tune();
    }
    if (this.type === REVERB_TYPE_IDS.reverse) this.swell?.settle();
    if (this.type !== REVERB_TYPE_IDS.gated) return;
    this.behind += frames / this.rate;
    if (this.gate[1] > 0) this.key(silence, silence, 0, frames);
    this.gate[2] = this.gate[3];
  }
}
