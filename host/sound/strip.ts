/**
 * A channel strip: Pad FX, sidechain compressor, Level, Pan, the meter and from there the dry way and the two sends.
 * Every track has one, and so do the notes of a step that asks for a strip of its own.
 */
import { Compressor } from './effects/compressor';
import { type Clock, PadFx } from './effects/pad_fx';
import { EffectSlot } from './effects/slot';
import { EFFECT, SLOT } from './slots';
import { BLOCK } from './voice/buffers';

/** Where the strips of a kit flow together, one block at a time. */
export class Bus {
  readonly left = new Float32Array(BLOCK);
  readonly right = new Float32Array(BLOCK);
  /** Whether anything has come in since the last `empty`. */
  fed = false;
  /** What flows here only keys a compressor. */
  unheard = false;

  add(left: Float32Array, right: Float32Array, from: number, to: number): void {
    const { left: ownLeft, right: ownRight } = this;
    for (let n = from; n < to; n++) {
      ownLeft[n] += left[n];
      ownRight[n] += right[n];
    }
    this.fed = true;
  }

  empty(): void {
    if (!this.fed) return;
    this.left.fill(0);
    this.right.fill(0);
    this.fed = false;
  }
}

export class Strip {
  /** What voices are added to, and after `render` what the meter hears. */
  left = new Float32Array(BLOCK);
  right = new Float32Array(BLOCK);
  /** Where voices without sides are added: they reach both in one go. */
  readonly middle = new Float32Array(BLOCK);
  hasMiddle = false;
  /** The same of the block before: another track's compressor listens to it. */
  readonly last = { left: new Float32Array(BLOCK), right: new Float32Array(BLOCK), fed: false };
  /** Largest sample since the meter was read. */
  peak = 0;
  /** Set when its sum was no number: the track has to be emptied. */
  broken = false;

  private readonly padFx: PadFx;
  private readonly compressor: Compressor;
  /** Where the compressor sits while it is switched on. */
  private readonly press: EffectSlot;
  private fresh = true;
  private levelLeft = 0;
  private levelRight = 0;
  /** Shares sent to the reverb and the delay, and where they are going. */
  private readonly sent = new Float64Array(2);
  private readonly sending = new Float64Array(2);
  private silent = true;

  constructor(rate: number) {
    this.padFx = new PadFx(rate);
    this.compressor = new Compressor(rate);
    this.press = new EffectSlot(rate, (on) => (on === 1 ? this.compressor : null), true);
  }

  /** Makes its effect ahead of time. Answers whether there was one to make. */
  prepare(values: Float64Array): boolean {
    return this.padFx.prepare(values[SLOT.effect2 + EFFECT.Type]);
  }

  /** Before the first voice of a block. */
  begin(): void {
    const { left, right, last } = this;
    this.left = last.left;
    this.right = last.right;
    last.left = left;
    last.right = right;
    if (last.fed) {
      this.left.fill(0);
      this.right.fill(0);
    }
    last.fed = !this.silent;
    this.silent = true;
  }

  get idle(): boolean {
    return this.padFx.isIdle() && this.silent && !this.last.fed;
  }

  /** The next stretch starts at its values at once, because nothing is heard yet. */
  settle(): void {
    this.fresh = true;
    this.padFx.settle();
    this.press.settle();
  }

  cutTails(): void {
    this.padFx.cut();
  }

  clear(): void {
    this.padFx.clear();
    this.press.clear();
    this.left.fill(0);
    this.right.fill(0);
    this.last.left.fill(0);
    this.last.right.fill(0);
    this.middle.fill(0);
    this.broken = false;
  }

  /** `key` is another strip whose level drives the compressor, null for this one's own. */
  render(
    values: Float64Array,
    key: Strip | null,
    clock: Clock,
    from: number,
    to: number,
    dry: Bus,
    reverbBus: Bus,
    delayBus: Bus,
  ): void {
    const { padFx, left, right } = this;
    if (this.hasMiddle) this.takeMiddle(from, to);
    this.tunePadFx(values, clock);
    padFx.render(left, right, from, to);
    if (!this.tuneCompressor(values, key)) this.press.render(left, right, from, to);

    const gain = values[SLOT.gain];
    const pan = values[SLOT.pan];
    const goalLeft = gain * Math.min(1, 1 - pan);
    const goalRight = gain * Math.min(1, 1 + pan);
    const { sent, sending } = this;
    sending[0] = values[SLOT.reverbSend];
    sending[1] = values[SLOT.delaySend];
    if (this.fresh) {
      this.fresh = false;
      this.levelLeft = goalLeft;
      this.levelRight = goalRight;
      sent.set(sending);
    }
    const over = 1 / (to - from);
    const stepLeft = (goalLeft - this.levelLeft) * over;
    const stepRight = (goalRight - this.levelRight) * over;
    let { levelLeft, levelRight, peak } = this;
    let sum = 0;
    for (let n = from; n < to; n++) {
      levelLeft += stepLeft;
      levelRight += stepRight;
      const l = left[n] * levelLeft;
      const r = right[n] * levelRight;
      left[n] = l;
      right[n] = r;
      const loud = Math.max(Math.abs(l), Math.abs(r));
      sum += loud;
      if (loud > peak) peak = loud;
    }
    if (!(sum < 1e9)) {
      // One fault here would mute the whole kit for good.
      this.broken = true;
      left.fill(0, from, to);
      right.fill(0, from, to);
    } else if (sum !== 0) {
      this.silent = false;
      this.peak = peak;
      dry.add(left, right, from, to);
    }
    this.levelLeft = goalLeft;
    this.levelRight = goalRight;
    if (sending[0] > 0 || sent[0] > 0) this.send(reverbBus, 0, from, to);
    if (sending[1] > 0 || sent[1] > 0) this.send(delayBus, 1, from, to);
  }

  private tunePadFx(values: Float64Array, clock: Clock): void {
    const { padFx } = this;
    padFx.setType(values[SLOT.effect2 + EFFECT.Type]);
    padFx.set(values, SLOT.effect2, values[SLOT.effect2ReverbType], values[SLOT.effect2Sync] >= 0.5, clock);
  }

  /** Frames in which nothing sounds: what swings by itself swings on, and a compressor goes on listening to its key. */
  rest(values: Float64Array, key: Strip | null, clock: Clock, from: number, to: number): void {
    this.tunePadFx(values, clock);
    this.padFx.skip(to - from);
    if (this.tuneCompressor(values, key)) return;
    if (this.press.isIdle()) this.press.skip(to - from);
    else this.press.render(this.left, this.right, from, to);
  }

  /** Lets a step's own strip count as part of this one, for its meter and for whoever listens to the track. */
  join(other: Strip, from: number, to: number): void {
    if (other.silent) return;
    for (let n = from; n < to; n++) {
      this.left[n] += other.left[n];
      this.right[n] += other.right[n];
    }
    this.silent = false;
    this.peak = Math.max(this.peak, other.peak);
    other.peak = 0;
  }

  private takeMiddle(from: number, to: number): void {
    const { middle, left, right } = this;
    for (let n = from; n < to; n++) {
      left[n] += middle[n];
      right[n] += middle[n];
      middle[n] = 0;
    }
    this.hasMiddle = false;
  }

  /** Answers whether the sound passes it by. */
  private tuneCompressor(values: Float64Array, key: Strip | null): boolean {
    const { compressor, press } = this;
    const on = values[SLOT.padCompEnable] >= 0.5;
    press.setType(on ? 1 : 0);
    compressor.key = key === null ? null : key.last;
    if (on) compressor.set(values, SLOT.padCompThreshold);
    else if (press.isIdle()) {
      press.pass();
      return true;
    }
    return false;
  }

  private send(bus: Bus, which: number, from: number, to: number): void {
    const { left, right, sent, sending } = this;
    const { left: outLeft, right: outRight } = bus;
    const step = (sending[which] - sent[which]) / (to - from);
    let share = sent[which];
    for (let n = from; n < to; n++) {
      share += step;
      outLeft[n] += left[n] * share;
      outRight[n] += right[n] * share;
    }
    sent[which] = sending[which];
    bus.fed = true;
  }
}
