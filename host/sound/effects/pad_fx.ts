/** Pad FX: one effect on the sum of a track's voices, any of the eleven. */
import {
  EFFECT_TYPE_IDS,
  PAD_DELAY_DIVISIONS,
  REVERB_TYPE_IDS,
  SYNC_DIVISIONS,
  type SyncDivision,
} from '../../../vocabulary/index';
import { exp2, exp2At, log2 } from '../maths';
import { Chorus, Flanger } from './chorus';
import { Echo, ROUTE } from './echo';
import { type Effect, KNOB } from './effect';
import { Phaser } from './phaser';
import { Reverb } from './reverb';
import { makeShaping } from './shaper';
import { EffectSlot } from './slot';

const TONE_OCTAVES = log2(45);
const TIME_OCTAVES = log2(200);
const scratch = new Float64Array(3);

const divisionBeats = PAD_DELAY_DIVISIONS.map((label) => beatsOf(label));
function beatsOf(label: SyncDivision): number {
  return SYNC_DIVISIONS.find((division) => division.label === label)?.beats ?? 1;
}

const ROUTES = [ROUTE.slap, ROUTE.pingPong, ROUTE.cross, ROUTE.cross, ROUTE.double] as const;

/** The track's delay: one Mode knob picks between five ways of repeating. */
class PadDelay implements Effect {
  private readonly echo: Echo;
  /** Seconds per beat while it follows the clock, else 0. */
  beat = 0;

  constructor(rate: number) {
    this.echo = new Echo(rate);
  }

  retime(beat: number): void {
    this.beat = beat;
    this.echo.retime();
  }

  tune(knobs: Float64Array): void {
    const { knobs: echo } = this.echo;
    const mode = Math.floor(4 * knobs[KNOB.p1] + 0.5);
    const age = knobs[KNOB.p5];
    const place = Math.floor((divisionBeats.length - 1) * knobs[KNOB.p2] + 0.5);
    scratch[0] = knobs[KNOB.tone] * TONE_OCTAVES;
    scratch[1] = knobs[KNOB.p2] * TIME_OCTAVES;
    scratch[2] = scratch[0] - 1.5 * age;
    for (let n = 0; n < 3; n++) exp2At(scratch, n);
    const tone = 400 * scratch[0];
    echo.seconds = this.beat > 0 ? this.beat * divisionBeats[place] : 0.01 * scratch[1];
    echo.feedback = 0.98 * knobs[KNOB.p3];
    echo.width = knobs[KNOB.p4];
    echo.route = ROUTES[mode];
    echo.tape = mode === 3;
    // An old machine has lost its top, its steady pace and its headroom.
    echo.lowpass = 400 * scratch[2];
    echo.highpass = mode === 2 ? 0.12 * tone : 30 + 120 * age;
    echo.drive = (mode === 3 ? 0.25 : 0) + 0.6 * age;
    echo.wow = (mode === 3 ? 0.08 : 0) + 0.5 * age;
    this.echo.tune();
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    this.echo.render(left, right ?? left, from, to);
  }

  clear(): void {
    this.echo.clear();
  }

  widen(): void {}

  reach(): number {
    return this.echo.reach();
  }

  skip(frames: number): void {
    this.echo.skip(frames);
  }
}

class PadReverb implements Effect {
  private readonly reverb: Reverb;
  tank: number = REVERB_TYPE_IDS.room;

  constructor(rate: number) {
    this.reverb = new Reverb(rate);
    this.reverb.knobs.diffusion = 0.8;
    this.reverb.knobs.mod = 0.4;
    this.reverb.knobs.lowCut = 30;
  }

  tune(knobs: Float64Array): void {
    const { knobs: reverb } = this.reverb;
    reverb.type = this.tank;
    reverb.size = 0.25 * exp2(3 * knobs[KNOB.p1]);
    reverb.decay = 0.1 * exp2(knobs[KNOB.p2] * log2(100));
    reverb.damp = knobs[KNOB.p3];
    reverb.width = knobs[KNOB.p4];
    reverb.pre = 0.2 * knobs[KNOB.p5] * knobs[KNOB.p5];
    this.reverb.tune();
  }

  render(left: Float32Array, right: Float32Array | null, from: number, to: number): void {
    this.reverb.render(left, right ?? left, from, to);
  }

  clear(): void {
    this.reverb.clear();
  }

  widen(): void {}

  reach(): number {
    return this.reverb.reach();
  }

  skip(frames: number): void {
    this.reverb.skip(frames);
  }
}

export interface Clock {
  readonly beatsPerFrame: number;
}

export class PadFx {
  private readonly slot: EffectSlot;
  private type: number = EFFECT_TYPE_IDS.none;
  /** Frames left until a cut has silenced it, 0 when none is under way. */
  private cutting = 0;
  private readonly cutFrames: number;

  constructor(private readonly rate: number) {
    this.slot = new EffectSlot(rate, (type) => this.make(type), true);
    this.cutFrames = Math.max(1, Math.floor(0.005 * rate));
  }

  private make(type: number): Effect | null {
    switch (type) {
      case EFFECT_TYPE_IDS.chorus:
        return new Chorus(this.rate);
      case EFFECT_TYPE_IDS.flanger:
        return new Flanger(this.rate);
      case EFFECT_TYPE_IDS.phaser:
        return new Phaser(this.rate);
      case EFFECT_TYPE_IDS.delay:
        return new PadDelay(this.rate);
      case EFFECT_TYPE_IDS.reverb:
        return new PadReverb(this.rate);
      default:
        return makeShaping(type, this.rate);
    }
  }

  /** Makes an effect ahead of time, so that nothing is allocated while sound runs. Answers whether there was one to make. */
  prepare(type: number): boolean {
    return this.slot.prepare(type);
  }

  setType(type: number): void {
    if (type === this.type) return;
    this.type = type;
    this.slot.setType(type);
  }

  /**
   * Once per modulation step: the knobs that lie among `values` from `at` on, by `EFFECT`. `synced` lets a delay follow the
   * clock.
   */
  set(values: Float64Array, at: number, reverbType: number, synced: boolean, clock: Clock): void {
    const effect = this.slot.playing();
    if (effect instanceof PadDelay) {
      const beat = synced ? 1 / (clock.beatsPerFrame * this.rate) : 0;
      if (beat !== effect.beat) {
        // Nothing is heard of it: it need not go there from where it stood.
        if (this.slot.isIdle()) effect.clear();
        effect.retime(beat);
        this.slot.retune();
      }
    } else if (effect instanceof PadReverb) {
      if (reverbType !== effect.tank) this.slot.retune();
      effect.tank = reverbType;
    }
    this.slot.set(values, at);
  }

  /** In place. */
  render(left: Float32Array, right: Float32Array, from: number, to: number): void {
    if (this.cutting > 0) {
      this.renderCut(left, right, from, to);
      return;
    }
    if (this.type !== EFFECT_TYPE_IDS.none || !this.slot.isIdle()) this.slot.render(left, right, from, to);
    else this.slot.pass();
  }

  private renderCut(left: Float32Array, right: Float32Array, from: number, to: number): void {
    this.slot.render(left, right, from, to);
    for (let i = from; i < to; i++) {
      const level = this.cutting / this.cutFrames;
      left[i] *= level;
      right[i] *= level;
      if (this.cutting > 0) this.cutting--;
    }
    if (this.cutting === 0) this.clear();
  }

  /** Everything it still holds is gone within 5 ms. */
  cut(): void {
    if (!this.isIdle() && this.cutting === 0) this.cutting = this.cutFrames;
  }

  /** Nothing is heard yet: what comes next is played as the knobs stand. */
  settle(): void {
    this.slot.settle();
  }

  /** Frames in which the track is not rendered: what swings by itself swings on. */
  skip(frames: number): void {
    this.slot.skip(frames);
  }

  clear(): void {
    this.cutting = 0;
    this.slot.clear();
  }

  isIdle(): boolean {
    return this.slot.isIdle();
  }
}
