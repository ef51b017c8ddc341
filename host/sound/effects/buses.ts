/** The kit's two buses as their knobs describe them: the reverb and the delay, each resting when it has rung out. */
import { DELAY_TYPE_IDS, REVERB_DECAY_ENDLESS, SYNC_DIVISIONS } from '../../../vocabulary/index';
import { exp2, log2 } from '../maths';
import { Echo, ROUTE } from './echo';
import { isSounding } from './effect';
import { FX } from './kit_fx';
import { Reverb } from './reverb';

/**
 * How long the delay's fade takes when it is cut: at 48000 frames a second, 240 frames.
 */
const CUT_SECONDS = 0.005;

/** Counts how long nothing has gone in or come out. */
class Rest {
  /**
   * Frames in a row without feed or audible output, counted over rendered stretches only.
   */
  private quiet = 0;
  /**
   * Set by the first feed and kept until `emptied`; before that there is nothing that could ring
   * out.
   */
  private woken = false;

  /** Answers whether the unit may be skipped. */
  over(fed: boolean, reach: number): boolean {
    // `quiet` need not be reset here: a feed gets the stretch rendered, and `heard` then sets it
    // to 0.
    if (fed) this.woken = true;
    return !this.woken || (!fed && this.quiet > reach);
  }

  heard(sounding: boolean, frames: number): void {
    this.quiet = sounding ? 0 : this.quiet + frames;
  }

  /**
   * Like `over`, but asks between stretches, without a feed and without waking anything.
   */
  idle(reach: number): boolean {
    return !this.woken || this.quiet > reach;
  }

  /**
   * Makes the unit skippable at once, without waiting for `reach` frames of silence.
   */
  emptied(): void {
    this.woken = false;
  }
}

const audible = (left: Float32Array, right: Float32Array, frames: number) =>
  isSounding(left, 0, frames) || isSounding(right, 0, frames);

export class ReverbBus {
  private readonly reverb: Reverb;
  private readonly rest = new Rest();

  constructor(rate: number) {
    this.reverb = new Reverb(rate);
  }

  set(fx: Float64Array): void {
    const { knobs } = this.reverb;
    const decay = fx[FX.reverbDecay];
    knobs.type = fx[FX.reverbType];
    knobs.pre = fx[FX.reverbPre];
    knobs.size = fx[FX.reverbSize];
    // At the top of its range the knob no longer means a time: the tail is to last for ever.
    knobs.decay = decay >= REVERB_DECAY_ENDLESS ? Number.POSITIVE_INFINITY : decay;
    knobs.diffusion = fx[FX.reverbDiffusion];
    knobs.damp = fx[FX.reverbDamp];
    knobs.mod = fx[FX.reverbMod];
    knobs.lowCut = fx[FX.reverbLowCut];
    knobs.width = fx[FX.reverbWidth];
    this.reverb.tune();
  }

  /** Turns what was sent into what returns. Answers whether anything does. */
  render(left: Float32Array, right: Float32Array, fed: boolean, frames: number): boolean {
    // The input has to be measured before rendering, which writes the output over it in the same
    // arrays.
    if (this.rest.over(fed && audible(left, right, frames), this.reverb.reach())) {
      this.reverb.skip(frames);
      return false;
    }
    const { cutting } = this.reverb;
    this.reverb.render(left, right, 0, frames);
    this.rest.heard(fed || audible(left, right, frames), frames);
    // The reverb ends its own fade inside `render`, so the end shows only as a change of `cutting`
    // across the call. This stretch still counts as sounding; the next is skipped unless it is
    // fed.
    if (cutting && !this.reverb.cutting) this.rest.emptied();
    return true;
  }

  cut(): void {
    if (!this.isIdle()) this.reverb.cut();
  }

  clear(): void {
    this.reverb.clear();
    this.reverb.tune();
    this.rest.emptied();
  }

  isIdle(): boolean {
    return this.rest.idle(this.reverb.reach());
  }
}

export class DelayBus {
  private readonly echo: Echo;
  private readonly rest = new Rest();
  /**
   * Gain of a running fade, from 1 down to 0; 0 also means that no cut is under way.
   */
  private cutting = 0;

  constructor(private readonly rate: number) {
    this.echo = new Echo(rate);
  }

  set(fx: Float64Array, tempo: number): void {
    const { knobs } = this.echo;
    const type = fx[FX.delayType];
    const division = SYNC_DIVISIONS[fx[FX.delayTimeSyncDiv]] ?? SYNC_DIVISIONS[0];
    const tone = fx[FX.delayTone];
    const tape = type === DELAY_TYPE_IDS.tape;
    const filtered = type === DELAY_TYPE_IDS.filtered;
    // Synced time follows the tempo: 0.75 beats at 120 a minute give 0.75 * 60 / 120 = 0.375
    // seconds.
    knobs.seconds = fx[FX.delayTimeSync] >= 0.5 ? (division.beats * 60) / tempo : fx[FX.delayTime];
    knobs.feedback = type === DELAY_TYPE_IDS.slapBack ? 0 : fx[FX.delayFeedback];
    knobs.width = fx[FX.delayWidth];
    knobs.route = ROUTE.cross;
    if (type === DELAY_TYPE_IDS.pingPong) knobs.route = ROUTE.pingPong;
    else if (type === DELAY_TYPE_IDS.slapBack) knobs.route = ROUTE.slap;
    // Equal turns of the tone knob are equal ratios: filtered runs from 400 to 16000, about 2530
    // in the middle, and tape from 1000 to 12000.
    knobs.lowpass = filtered ? 400 * exp2(tone * log2(40)) : tape ? 1000 * exp2(tone * log2(12)) : 0;
    knobs.highpass = filtered ? 60 * exp2(tone * log2(5)) : tape ? 60 : 0;
    knobs.drive = tape ? fx[FX.delayDrive] : 0;
    knobs.wow = tape ? fx[FX.delayWow] : 0;
    knobs.tape = tape;
    this.echo.tune();
  }

  retime(): void {
    this.echo.retime();
  }

  /** Turns what was sent into what returns. Answers whether anything does. */
  render(left: Float32Array, right: Float32Array, fed: boolean, frames: number): boolean {
    if (this.rest.over(fed && audible(left, right, frames), this.echo.reach())) {
      this.echo.skip(frames);
      // A cut still pending is dropped with the silence, or it would fade the next sound.
      this.cutting = 0;
      return false;
    }
    this.echo.render(left, right, 0, frames);
    this.rest.heard(fed || audible(left, right, frames), frames);
    if (this.cutting > 0) this.fadeOut(left, right, frames);
    return true;
  }

  /**
   * The gain carries over from one stretch to the next, so the fade may span several. Whatever is
   * fed meanwhile goes too, since the echo is emptied at the end.
   */
  private fadeOut(left: Float32Array, right: Float32Array, frames: number): void {
    const step = 1 / (CUT_SECONDS * this.rate);
    for (let i = 0; i < frames; i++) {
      this.cutting = Math.max(0, this.cutting - step);
      left[i] *= this.cutting;
      right[i] *= this.cutting;
    }
    if (this.cutting === 0) this.clear();
  }

  cut(): void {
    // A second cut during a fade must not lift the gain back to 1.
    if (!this.isIdle() && this.cutting === 0) this.cutting = 1;
  }

  clear(): void {
    this.cutting = 0;
    this.echo.clear();
    this.echo.tune();
    this.rest.emptied();
  }

  isIdle(): boolean {
    return this.rest.idle(this.echo.reach());
  }
}
