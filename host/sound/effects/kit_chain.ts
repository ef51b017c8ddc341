/**
 * What a kit's tracks flow into: the two buses, then EQ, both inserts, Stereo, the master gain, the limiter and the
 * output. A track that ducks the others by keying an insert's compressor goes around that insert on a way of its own.
 */
import { exp2, log2 } from '../maths';
import { DelayBus, ReverbBus } from './buses';
import { Detour } from './detour';
import { type Feed, isSounding, STRETCH } from './effect';
import { Equaliser } from './equaliser';
import { Insert } from './insert';
import { FX, KIT_FX_KEYS } from './kit_fx';
import { Limiter, softClip } from './limiter';
import { Stereo } from './stereo';

export type { Feed } from './effect';
export { KIT_FX_KEYS } from './kit_fx';

const FADE_SECONDS = 0.005;
const GLIDE_SECONDS = 0.01;

/** How a value that has changed gets there. The delay's time and the limiter's lookahead have fades of their own. */
const WAY = { atOnce: 0, straight: 1, ratio: 2 } as const;
const AT_ONCE = /(Type|Mode|SidechainPad|AutoMakeup)$|^delayTime|^limiter(On|Lookahead)$/;
const BY_RATIO = /(Freq|Q|Attack|Release|Decay|LowCut|Xlo|Xhi)$/;
const ways = KIT_FX_KEYS.map((key) => (AT_ONCE.test(key) ? WAY.atOnce : BY_RATIO.test(key) ? WAY.ratio : WAY.straight));

const sendLeft = new Float32Array(STRETCH);
const sendRight = new Float32Array(STRETCH);
const clipLeft = new Float32Array(STRETCH);
const clipRight = new Float32Array(STRETCH);

function add(left: Float32Array, right: Float32Array, more: Pick<Feed, 'left' | 'right' | 'unheard'>): void {
  if (more.unheard) return;
  for (let i = 0; i < STRETCH; i++) {
    left[i] += more.left[i];
    right[i] += more.right[i];
  }
}

export class KitChain {
  /** Leaves out EQ, inserts, Stereo, limiter and soft clip. */
  bypass = false;
  private readonly now = new Float64Array(KIT_FX_KEYS.length);
  private readonly goal = new Float64Array(KIT_FX_KEYS.length);
  private readonly delay: DelayBus;
  private readonly eq: Equaliser;
  private readonly one: Insert;
  private readonly two: Insert;
  private readonly stereo: Stereo;
  private readonly limiter: Limiter;
  /** The ways of the tracks that key the first and the second insert, made when one does. */
  private first: Detour | null = null;
  private second: Detour | null = null;
  private readonly returned = { left: sendLeft, right: sendRight };
  private tempo = 120;
  private moving = false;
  private fresh = true;
  /** Share of the limiter against the soft clip, and the frames its line still has to fill with before it is heard. */
  private limited = 0;
  private filling = 0;
  private readonly gains = new Float64Array(2);
  private quiet = Number.MAX_SAFE_INTEGER;
  /** What is left of the fade that ends in empty lines. */
  private cutting = 0;

  /** The reverb is by far its largest part: whoever has little time makes it beforehand. */
  constructor(
    private readonly rate: number,
    private readonly reverb = new ReverbBus(rate),
  ) {
    this.delay = new DelayBus(rate);
    this.eq = new Equaliser(rate);
    this.one = new Insert(rate, 0);
    this.two = new Insert(rate, 1);
    this.stereo = new Stereo(rate);
    this.limiter = new Limiter(rate);
  }

  /** Values in the order of `KIT_FX_KEYS`. The first ones hold at once, later ones are glided to. */
  set(fx: Float64Array): void {
    const { now, goal, gains } = this;
    goal.set(fx);
    for (let k = 0; k < goal.length; k++) {
      if (this.fresh || ways[k] === WAY.atOnce) now[k] = goal[k];
      else if (now[k] !== goal[k]) this.moving = true;
    }
    if (goal[FX.compSidechainPad] > 0) this.first ??= new Detour(this.rate);
    if (goal[FX.comp2SidechainPad] > 0) this.second ??= new Detour(this.rate);
    this.tune();
    if (!this.fresh) return;
    this.limited = goal[FX.limiterOn] >= 0.5 ? 1 : 0;
    gains[0] = goal[FX.masterGain];
    gains[1] = goal[FX.outputGain];
    this.limiter.clear();
    this.fresh = false;
  }

  /** Beats per minute; a synced delay follows. The first one holds at once. */
  setTempo(tempo: number, first = false): void {
    if (tempo === this.tempo || !(tempo > 0)) return;
    this.tempo = tempo;
    if (this.fresh || this.now[FX.delayTimeSync] < 0.5) return;
    this.delay.retime();
    this.delay.set(this.now, tempo);
    if (first && this.delay.isIdle()) this.delay.clear();
  }

  private tune(): void {
    const { now } = this;
    this.reverb.set(now);
    this.delay.set(now, this.tempo);
    this.eq.set(now);
    this.one.set(now);
    this.two.set(now);
    this.first?.set(now);
    this.second?.set(now);
    this.stereo.set(now[FX.masterWidth], now[FX.bassMono]);
    const release = Math.max(0.001, now[FX.limiterRelease]);
    this.limiter.set(now[FX.limiterInGain], now[FX.limiterCeiling], release, now[FX.limiterLookahead]);
    this.route();
  }

  /** Who goes around what. A track that keys both inserts comes in as the first one's. */
  private route(): void {
    const { now, first, second } = this;
    const keyOne = now[FX.compSidechainPad];
    const keyTwo = now[FX.comp2SidechainPad];
    if (first !== null) {
      first.aroundOne = keyOne > 0 && this.one.compresses();
      first.aroundTwo = keyOne > 0 && keyOne === keyTwo && this.two.compresses();
    }
    if (second !== null) second.aroundTwo = keyTwo > 0 && keyOne !== keyTwo && this.two.compresses();
  }

  private glide(): void {
    const { now, goal } = this;
    const share = 1 - exp2((-1.44 * STRETCH) / (GLIDE_SECONDS * this.rate));
    this.moving = false;
    for (let k = 0; k < now.length; k++) {
      const from = now[k];
      const to = goal[k];
      if (from === to) continue;
      now[k] =
        ways[k] === WAY.ratio && from > 0 && to > 0 ? from * exp2(share * log2(to / from)) : from + share * (to - from);
      if (Math.abs(now[k] - to) <= 1e-4 * Math.max(0.01, Math.abs(to))) now[k] = to;
      else this.moving = true;
    }
    this.tune();
  }

  /** Frames by which everything comes late: the limiter's lookahead. */
  latency(): number {
    return this.goal[FX.limiterOn] >= 0.5 && !this.bypass ? this.limiter.latency() : 0;
  }

  /**
   * One block of 64 frames. `first` and `second` carry the tracks that key the first and the second insert's compressor;
   * a track that keys both comes as the first. Answers whether anything comes out.
   */
  render(
    dry: Feed,
    reverb: Feed,
    delay: Feed,
    first: Feed,
    second: Feed,
    left: Float32Array,
    right: Float32Array,
  ): boolean {
    if (this.moving) this.glide();
    const fed = dry.fed || reverb.fed || delay.fed || first.fed || second.fed;
    if (!fed && this.isIdle()) {
      this.rest(left, right);
      return false;
    }
    left.set(dry.left);
    right.set(dry.right);
    this.send(this.reverb, reverb, left, right);
    this.send(this.delay, delay, left, right);
    if (this.bypass) {
      add(left, right, first);
      add(left, right, second);
      this.level(left, right, 0, FX.masterGain);
    } else {
      this.master(first, second, left, right);
      this.level(left, right, 0, FX.masterGain);
      this.limit(left, right);
    }
    this.level(left, right, 1, FX.outputGain);
    if (this.cutting > 0) this.fadeOut(left, right);
    this.watch(fed, left, right);
    return true;
  }

  /** Nothing goes in and nothing is left: it goes on as if it heard the silence. */
  private rest(left: Float32Array, right: Float32Array): void {
    this.reverb.render(sendLeft, sendRight, false, STRETCH);
    this.delay.render(sendLeft, sendRight, false, STRETCH);
    this.one.skip(STRETCH);
    this.two.skip(STRETCH);
    this.first?.skip(STRETCH);
    this.second?.skip(STRETCH);
    this.eq.rest();
    this.stereo.rest();
    this.gains[0] = this.now[FX.masterGain];
    this.gains[1] = this.now[FX.outputGain];
    this.cutting = 0;
    left.fill(0);
    right.fill(0);
    const limited = this.now[FX.limiterOn] >= 0.5 ? 1 : 0;
    if (limited !== this.limited) this.limiter.clear();
    this.limited = limited;
    this.filling = 0;
    if (limited === 1 && !this.limiter.isReleased()) this.limiter.render(left, right, 0, STRETCH);
  }

  private send(bus: ReverbBus | DelayBus, sent: Feed, left: Float32Array, right: Float32Array): void {
    sendLeft.set(sent.left);
    sendRight.set(sent.right);
    if (bus.render(sendLeft, sendRight, sent.fed, STRETCH)) add(left, right, this.returned);
  }

  private master(first: Feed, second: Feed, left: Float32Array, right: Float32Array): void {
    const { one, two } = this;
    const a = this.first !== null && (this.first.aroundOne || this.first.aroundTwo) ? this.first : null;
    const b = this.second?.aroundTwo ? this.second : null;
    if (a === null) {
      add(left, right, first);
      this.first?.skip(STRETCH);
    }
    if (b === null) {
      add(left, right, second);
      this.second?.skip(STRETCH);
    }
    const keyOne = a?.aroundOne ? first : null;
    const keyTwo = a?.aroundTwo ? first : b !== null ? second : null;
    if (a !== null) a.render(first, null, STRETCH);
    if (b !== null) b.render(second, keyOne, STRETCH);
    this.eq.render(left, right, 0, STRETCH);
    one.render(left, right, keyOne, 0, STRETCH);
    if (a !== null && !a.aroundTwo && !first.unheard) add(left, right, a);
    two.render(left, right, keyTwo, 0, STRETCH);
    if (a?.aroundTwo && !first.unheard) add(left, right, a);
    if (b !== null && !second.unheard) add(left, right, b);
    this.stereo.render(left, right, 0, STRETCH);
  }

  private level(left: Float32Array, right: Float32Array, which: number, key: number): void {
    const goal = this.now[key];
    let gain = this.gains[which];
    if (gain === 1 && goal === 1) return;
    const step = (goal - gain) / STRETCH;
    for (let i = 0; i < STRETCH; i++) {
      gain += step;
      left[i] *= gain;
      right[i] *= gain;
    }
    this.gains[which] = goal;
  }

  /** The limiter, or the soft clip that stands in its place; while one gives way to the other both run. */
  private limit(left: Float32Array, right: Float32Array): void {
    const goal = this.now[FX.limiterOn] >= 0.5 ? 1 : 0;
    const { limited } = this;
    if (limited === goal) {
      if (goal === 1) this.limiter.render(left, right, 0, STRETCH);
      else {
        softClip(left, 0, STRETCH);
        softClip(right, 0, STRETCH);
        this.filling = 0;
      }
      return;
    }
    if (limited === 0 && this.filling === 0) {
      this.limiter.clear();
      this.filling = this.limiter.latency() + 1;
    }
    clipLeft.set(left);
    clipRight.set(right);
    softClip(clipLeft, 0, STRETCH);
    softClip(clipRight, 0, STRETCH);
    this.limiter.render(left, right, 0, STRETCH);
    const step = (goal === 1 ? 1 : -1) / (FADE_SECONDS * this.rate);
    let share = limited;
    for (let i = 0; i < STRETCH; i++) {
      if (this.filling > 1) this.filling--;
      else share = Math.min(1, Math.max(0, share + step));
      left[i] = clipLeft[i] + share * (left[i] - clipLeft[i]);
      right[i] = clipRight[i] + share * (right[i] - clipRight[i]);
    }
    this.limited = share;
  }

  /** Counts the silence, and empties the chain when a fault has got in: one bad number would otherwise stay for ever. */
  private watch(fed: boolean, left: Float32Array, right: Float32Array): void {
    let sum = 0;
    for (let i = 0; i < STRETCH; i++) sum += left[i] + right[i];
    if (!Number.isFinite(sum)) {
      this.clear();
      left.fill(0);
      right.fill(0);
    }
    const heard = fed || isSounding(left, 0, STRETCH) || isSounding(right, 0, STRETCH);
    this.quiet = heard ? 0 : this.quiet + STRETCH;
  }

  private fadeOut(left: Float32Array, right: Float32Array): void {
    const step = 1 / (FADE_SECONDS * this.rate);
    for (let i = 0; i < STRETCH; i++) {
      this.cutting = Math.max(0, this.cutting - step);
      left[i] *= this.cutting;
      right[i] *= this.cutting;
    }
    if (this.cutting === 0) this.clear();
  }

  /** Silences both buses within 5 ms and empties them; the tracks sound on. */
  cutTails(): void {
    this.reverb.cut();
    this.delay.cut();
  }

  /** Silences everything within 5 ms and empties every line. */
  cutAll(): void {
    if (!this.isIdle() && this.cutting === 0) this.cutting = 1;
  }

  clear(): void {
    this.reverb.clear();
    this.delay.clear();
    this.eq.clear();
    this.one.clear();
    this.two.clear();
    this.first?.clear();
    this.second?.clear();
    this.stereo.clear();
    this.limiter.clear();
    this.cutting = 0;
    this.filling = 0;
  }

  /** Empties it for another kit, whose values hold at once. */
  reset(): void {
    this.clear();
    this.quiet = Number.MAX_SAFE_INTEGER;
    this.moving = false;
    this.fresh = true;
  }

  isIdle(): boolean {
    return (
      this.quiet > 0.006 * this.rate &&
      this.reverb.isIdle() &&
      this.delay.isIdle() &&
      this.one.isIdle() &&
      this.two.isIdle()
    );
  }
}
