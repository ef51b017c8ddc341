/**
 * One sounding note: oscillators and click, two filters and the Shaper between them, the envelope over all. A voice
 * belongs to no track; whichever needs one takes it from the pool and gives it back when it has fallen silent.
 */
import {
  EFFECT_TYPE_IDS,
  ENV_MODE_IDS,
  FILTER_TYPE_IDS,
  INSERT_EFFECT_TYPES,
  SHAPER_SEND_IDS,
} from '../../../vocabulary/index';
import { Shaper } from '../effects/shaper';
import { KNOB_COUNT } from '../filters/filter';
import { VoiceFilter } from '../filters/voice_filter';
import { eased, exp2At, hash32 } from '../maths';
import { ENV, Envelope, STAGE } from '../modulation/envelope';
import type { Modulators } from '../modulation/modulators';
import type { Sound, Wavetable } from '../samples';
import { EFFECT, FILTER, SLOT, SLOT_COUNT } from '../slots';
import type { StepSound, StepStrip } from '../step_sound';
import type { Strip } from '../strip';
import { BLOCK, doorsLeft, doorsRight, loudness, wave } from './buffers';
import { Click } from './click';
import { hasSample, Oscillators } from './oscillators';
import { weightOf } from './weight';

const UNISON_ROOM = 8;
const DOORS = doorsLeft.length;
/** What a filter is tuned from, key tracking included. */
const knobs = new Float64Array(KNOB_COUNT);
/** A note without any velocity could not be made as loud as the one it takes over from. */
const FAINTEST = 0.001;
/** Stolen, choked and cut voices are gone after this time. */
export const FADE_SECONDS = 0.005;

/** 1 for the effects that a voice can have of its own. */
const shaping = new Uint8Array(16);
for (const type of INSERT_EFFECT_TYPES) shaping[EFFECT_TYPE_IDS[type]] = 1;

export class Voice {
  readonly oscillators: Oscillators;
  readonly envelope = new Envelope();
  /** What the voice plays from, by slot: the track's own array, or one of its own once something moves in it alone. */
  values: Float64Array;
  readonly ownValues = new Float64Array(SLOT_COUNT);
  /** Which state of the track's values the voice copied last. */
  seen = -1;
  /** All that it plays from is as it was in the stretch before. */
  still = false;
  /** Modulators that run in this voice alone: the track's, and those of its step. */
  mods: Modulators | null = null;
  stepMods: Modulators | null = null;
  /** The step's own sound and strip, when it has them. */
  step: StepSound | null = null;
  strip: StepStrip | null = null;

  /** In plain waves (`weightOf`), when it was last weighed. */
  weight = 0;
  handle = 0;
  note = 60;
  velocity = 1;
  /** Counts the notes of the track. */
  ordinal = 0;
  startedAt = 0;
  held = false;
  /** Its note-off has come; it counts from the next frame on, so that a tied note may still take the voice over. */
  ending = false;
  fading = false;
  /** The pitch while it glides, in semitones, and what is left of the way. */
  place = 60;
  private glideLeft = 0;

  private readonly filter: VoiceFilter;
  private readonly filter2: VoiceFilter;
  private readonly shaper: Shaper;
  private readonly click: Click;
  /** Whether the stages are set to the values, and which of them have something to do. */
  private tuned = false;
  private filtered = false;
  private shaped = false;
  private filtered2 = false;
  private fade = 1;
  /** What it loses of that in a frame; less than 0 while the voice comes in for another. */
  private fadeStep = 0;
  private drum = false;
  /** Share of the sound behind the Shaper that goes around Filter 2. */
  private aside = 0;
  /** Frame of the block up to which the oscillators have played ahead, and what waits there for the rest of the voice. */
  private aheadTo = 0;
  private readonly aheadEntered = new Uint8Array(DOORS);
  private readonly aheadLeft = new Float32Array(DOORS * BLOCK);
  private readonly aheadRight = new Float32Array(DOORS * BLOCK);

  constructor(private readonly rate: number) {
    this.oscillators = new Oscillators(rate, UNISON_ROOM);
    this.filter = new VoiceFilter(rate);
    this.filter2 = new VoiceFilter(rate);
    this.shaper = new Shaper(rate);
    this.click = new Click(rate);
    this.values = this.ownValues;
  }

  /** Makes ahead of time what a sound will need. */
  prepare(values: Float64Array): void {
    this.filter.prepare(values[SLOT.filter + FILTER.Type]);
    this.filter2.prepare(values[SLOT.filter2 + FILTER.Type]);
    this.shaper.prepare(shaperType(values));
  }

  /** `values` are those of this moment; the caller has set note, place and modulators. */
  start(
    values: Float64Array,
    sounds: readonly (Sound | null)[],
    tables: readonly (Wavetable | null)[],
    drum: boolean,
    seed: number,
  ): void {
    const { oscillators, click } = this;
    this.values = values;
    this.aheadTo = 0;
    this.drum = drum;
    this.held = true;
    this.ending = false;
    this.fading = false;
    this.fade = 1;
    this.fadeStep = 0;
    oscillators.pitch.note = this.place;
    oscillators.start(values, sounds, tables, drum, this.velocity, seed);
    click.stop();
    if (drum && values[SLOT.clickEnable] >= 0.5 && values[SLOT.clickLevel] > 0) {
      click.start(
        values[SLOT.clickType],
        values[SLOT.clickLevel],
        values[SLOT.clickFreq],
        values[SLOT.clickDecay],
        values[SLOT.clickTone],
        values[SLOT.clickVar],
        hash32(seed, 0x636c, 0, 0),
      );
    }
    this.tuned = false;
    this.filter.clear();
    this.filter2.clear();
    this.shaper.clear();
    this.aside = values[SLOT.effectSend] === SHAPER_SEND_IDS.direct ? 1 : 0;
    this.envelope.silence();
    this.attack();
    this.weigh();
  }

  weigh(): void {
    const modulators = (this.mods?.program.count ?? 0) + (this.stepMods?.program.count ?? 0);
    this.weight = weightOf(this.values, this.oscillators.unison.copies, modulators);
  }

  /** A new attack from where the envelope stands. */
  attack(): void {
    this.held = true;
    this.ending = false;
    this.setEnvelope();
    this.envelope.start();
  }

  /** Another note takes the sounding voice over: its attack begins as loud as the voice is now. */
  attackAgain(velocity: number): void {
    const next = Math.max(FAINTEST, velocity);
    this.envelope.level *= this.velocity / next;
    this.velocity = next;
    this.attack();
  }

  /**
   * Its note takes over from another voice, which fades out meanwhile: the envelope goes on from where it stands there,
   * `legato` without a new attack.
   */
  follow(other: Voice, legato: boolean, frames: number): void {
    const { velocity, envelope } = this;
    // A soft note behind a loud one stands above 1 until its attack is over.
    envelope.follow(other.envelope, legato ? 1 : undefined);
    if (!legato) {
      this.velocity = other.velocity;
      this.attackAgain(velocity);
    }
    // Slower than its attack it would take the edge off a sample.
    const most = !legato && hasSample(this.values, true) ? Math.min(frames, envelope.knobs[ENV.attack]) : frames;
    this.fadeStep = -1 / Math.max(1, most);
    this.fade = -this.fadeStep;
  }

  letGo(): void {
    this.ending = false;
    if (!this.held) return;
    this.held = false;
    if (this.values[SLOT.voiceEnvMode] !== ENV_MODE_IDS.ad) this.envelope.letGo();
    this.mods?.letGo();
    this.stepMods?.letGo();
  }

  fadeOut(frames: number): void {
    const step = 1 / Math.max(1, frames);
    if (step <= this.fadeStep) return;
    this.fading = true;
    this.held = false;
    this.fadeStep = step;
  }

  get over(): boolean {
    return this.fade <= 0 || this.envelope.over;
  }

  /** What a steal by loudness compares. A note that has just begun is not a quiet one. */
  get level(): number {
    return (this.envelope.stage === STAGE.attack ? 1 : this.envelope.level) * this.fade;
  }

  glideFrom(place: number, frames: number): void {
    this.place = place;
    this.glideLeft = frames;
  }

  glideTo(note: number, frames: number): void {
    this.note = note;
    this.glideLeft = frames;
    if (frames <= 0) this.place = note;
  }

  get restless(): boolean {
    return this.glideLeft > 0;
  }

  /** Whether straight lines can stand in for its modulators over the next frames. */
  isStraight(frames: number): boolean {
    return (this.mods?.isStraight(frames) ?? true) && (this.stepMods?.isStraight(frames) ?? true);
  }

  moveOn(frames: number): void {
    if (this.glideLeft <= 0) this.place = this.note;
    else if (this.glideLeft <= frames) {
      this.glideLeft = 0;
      this.place = this.note;
    } else {
      this.place += ((this.note - this.place) * frames) / this.glideLeft;
      this.glideLeft -= frames;
    }
    this.oscillators.pitch.note = this.place;
  }

  private setEnvelope(): void {
    const { values, rate } = this;
    const { knobs } = this.envelope;
    knobs[ENV.attack] = values[SLOT.voiceAttack] * rate;
    knobs[ENV.hold] = values[SLOT.voiceHold] * rate;
    knobs[ENV.decay] = values[SLOT.voiceDecay] * rate;
    const shot = values[SLOT.voiceEnvMode] === ENV_MODE_IDS.ad;
    knobs[ENV.sustain] = shot ? 0 : values[SLOT.voiceSustain];
    knobs[ENV.release] = values[SLOT.voiceRelease] * rate;
    knobs[ENV.curve] = values[SLOT.voiceEnvCurve];
    knobs[ENV.shot] = shot ? 1 : 0;
    knobs[ENV.loudness] = this.velocity;
    knobs[ENV.soft] = FADE_SECONDS * rate;
  }

  private tune(): void {
    this.filtered = this.tuneFilter(this.filter, SLOT.filter);
    this.shaped = this.tuneShaper();
    this.filtered2 = this.tuneFilter(this.filter2, SLOT.filter2);
    this.setEnvelope();
    // A hit runs through whatever its note does. Made a tone, it has been let go long ago.
    if (!this.held && !this.fading && this.envelope.knobs[ENV.shot] === 0) this.envelope.letGo();
    this.tuned = true;
  }

  private tuneFilter(filter: VoiceFilter, at: number): boolean {
    const { values } = this;
    const type = values[at + FILTER.Type];
    filter.setMode(type);
    if (type === FILTER_TYPE_IDS.disable) return !filter.isIdle();
    if (values[at + FILTER.KeyTrack] === 0) {
      filter.set(values, at);
      return true;
    }
    for (let n = 0; n < KNOB_COUNT; n++) knobs[n] = values[at + n];
    knobs[FILTER.KeyTrack] *= (this.place - 60) / 12;
    exp2At(knobs, FILTER.KeyTrack);
    knobs[FILTER.Freq] = Math.max(20, knobs[FILTER.Freq] * knobs[FILTER.KeyTrack]);
    filter.set(knobs, 0);
    return true;
  }

  private tuneShaper(): boolean {
    const { values, shaper } = this;
    const type = shaperType(values);
    shaper.setType(type);
    if (type === EFFECT_TYPE_IDS.none) return !shaper.isIdle();
    shaper.set(values, SLOT.effect);
    return true;
  }

  /**
   * Oscillators that nothing moves play ahead in one go: short stretches cost them more than the sound itself. It makes no
   * difference to a sample.
   */
  private renderOscillators(from: number, to: number, horizon: number): void {
    const { oscillators, values, aheadEntered, aheadLeft, aheadRight } = this;
    const { entered, stereo } = oscillators;
    if (this.still && this.aheadTo === 0 && oscillators.goOn(values, from, to)) return;
    if (this.aheadTo > from) {
      for (let door = 0; door < DOORS; door++) {
        entered[door] = aheadEntered[door];
        if (entered[door] === 0) continue;
        const at = door * BLOCK;
        for (let n = from; n < to; n++) doorsLeft[door][n] = aheadLeft[at + n];
        if (stereo) for (let n = from; n < to; n++) doorsRight[door][n] = aheadRight[at + n];
      }
      if (to === this.aheadTo) this.aheadTo = 0;
      return;
    }
    const still = horizon > to && this.step === null && !this.drum && this.glideLeft <= 0;
    if (!still || !oscillators.standStill(values)) {
      oscillators.render(values, from, to);
      return;
    }
    oscillators.render(values, from, horizon);
    this.aheadTo = horizon;
    aheadEntered.set(entered);
    for (let door = 0; door < DOORS; door++) {
      if (entered[door] === 0) continue;
      const at = door * BLOCK;
      for (let n = to; n < horizon; n++) aheadLeft[at + n] = doorsLeft[door][n];
      if (stereo) for (let n = to; n < horizon; n++) aheadRight[at + n] = doorsRight[door][n];
    }
  }

  /**
   * Adds frames `from` to `to` of the running block; `values` already hold for the end of the stretch, and those of the
   * oscillators until `horizon`.
   */
  render(out: Strip, from: number, to: number, horizon: number): void {
    const { oscillators, values, click } = this;
    const { entered, stereo } = oscillators;
    this.renderOscillators(from, to, horizon);
    if (this.drum && !click.over) {
      click.render(wave, from, to, values[SLOT.drive]);
      pour(wave, wave, values[SLOT.clickSend], entered, stereo, from, to);
    }

    if (!this.still || !this.tuned) this.tune();
    const { filtered, shaped, filtered2 } = this;
    // The signal stays in the buffers it lies in: `door` names them.
    let door = 0;
    let flows = entered[0] === 1;
    if (filtered && (flows || !this.filter.isIdle())) {
      if (!flows) empty(0, stereo, from, to);
      flows = true;
      this.filter.render(doorsLeft[0], stereo ? doorsRight[0] : null, from, to);
    } else if (!filtered) this.filter.pass();
    if (entered[1] === 1) {
      if (flows) pour(doorsLeft[door], doorsRight[door], 1, entered, stereo, from, to);
      door = 1;
      flows = true;
    }
    if (shaped && (flows || !this.shaper.isIdle())) {
      if (!flows) empty(door, stereo, from, to);
      flows = true;
      this.shaper.render(doorsLeft[door], stereo ? doorsRight[door] : null, from, to, this.level);
    } else if (!shaped) this.shaper.pass();
    const aside = values[SLOT.effectSend] === SHAPER_SEND_IDS.direct ? 1 : 0;
    if (flows && this.aside !== aside) this.changeSides(door, aside, entered, stereo, from, to);
    else if (flows && aside === 1) {
      pour(doorsLeft[door], doorsRight[door], 3, entered, stereo, from, to);
      flows = false;
    } else this.aside = aside;
    if (entered[2] === 1) {
      if (flows) pour(doorsLeft[door], doorsRight[door], 2, entered, stereo, from, to);
      flows = true;
      door = 2;
    }
    if (filtered2 && (flows || !this.filter2.isIdle())) {
      if (!flows) {
        door = 2;
        empty(door, stereo, from, to);
      }
      flows = true;
      this.filter2.render(doorsLeft[door], stereo ? doorsRight[door] : null, from, to);
    } else if (!filtered2) this.filter2.pass();
    if (entered[3] === 1) {
      if (flows) pour(doorsLeft[door], doorsRight[door], 3, entered, stereo, from, to);
      flows = true;
      door = 3;
    }

    const { envelope, velocity } = this;
    const steady = envelope.steady && this.fadeStep === 0 && oscillators.tap === null;
    if (!steady) {
      envelope.render(loudness, from, to);
      if (this.fadeStep !== 0) this.renderFade(from, to);
      if (oscillators.tap !== null) oscillators.tap.shape(loudness, from, to);
    }
    if (!flows) return;
    const left = doorsLeft[door];
    const gain = envelope.level * velocity;
    if (!stereo) {
      const { middle } = out;
      out.hasMiddle = true;
      if (steady) {
        for (let n = from; n < to; n++) middle[n] += left[n] * gain;
      } else for (let n = from; n < to; n++) middle[n] += left[n] * loudness[n];
      return;
    }
    const right = doorsRight[door];
    const { left: outLeft, right: outRight } = out;
    if (steady) for (let n = from; n < to; n++) loudness[n] = gain;
    for (let n = from; n < to; n++) {
      outLeft[n] += left[n] * loudness[n];
      outRight[n] += right[n] * loudness[n];
    }
  }

  /** The way behind the Shaper leads elsewhere now: the sound moves over within 5 ms. */
  private changeSides(
    door: number,
    goal: number,
    entered: Uint8Array,
    stereo: boolean,
    from: number,
    to: number,
  ): void {
    const step = (goal === 1 ? 1 : -1) / (FADE_SECONDS * this.rate);
    if (entered[3] === 0) empty(3, stereo, from, to);
    entered[3] = 1;
    let { aside } = this;
    for (let n = from; n < to; n++) {
      aside = Math.min(1, Math.max(0, aside + step));
      doorsLeft[3][n] += aside * doorsLeft[door][n];
      doorsLeft[door][n] *= 1 - aside;
      if (!stereo) continue;
      doorsRight[3][n] += aside * doorsRight[door][n];
      doorsRight[door][n] *= 1 - aside;
    }
    this.aside = aside;
  }

  private renderFade(from: number, to: number): void {
    let { fade } = this;
    for (let n = from; n < to; n++) {
      fade = Math.min(1, Math.max(0, fade - this.fadeStep));
      loudness[n] *= eased(fade);
    }
    this.fade = fade;
    if (fade === 1) this.fadeStep = 0;
    if (fade <= 0) this.envelope.silence();
  }
}

function shaperType(values: Float64Array): number {
  const type = values[SLOT.effect + EFFECT.Type];
  return shaping[type] === 1 ? type : EFFECT_TYPE_IDS.none;
}

function empty(door: number, stereo: boolean, from: number, to: number): void {
  doorsLeft[door].fill(0, from, to);
  if (stereo) doorsRight[door].fill(0, from, to);
}

/** Adds a signal to what already entered at a door. */
function pour(
  left: Float32Array,
  right: Float32Array,
  door: number,
  entered: Uint8Array,
  stereo: boolean,
  from: number,
  to: number,
): void {
  const toLeft = doorsLeft[door];
  const toRight = doorsRight[door];
  if (entered[door] === 0) {
    entered[door] = 1;
    for (let n = from; n < to; n++) toLeft[n] = left[n];
    if (stereo) for (let n = from; n < to; n++) toRight[n] = right[n];
    return;
  }
  for (let n = from; n < to; n++) toLeft[n] += left[n];
  if (stereo) for (let n = from; n < to; n++) toRight[n] += right[n];
}

/** Voices that wait for a note. Made beforehand; more are made only when more sound than ever before. */
export class VoicePool {
  /** Voices of all tracks. */
  readonly sounding: Voice[] = [];
  private readonly waiting: Voice[] = [];

  constructor(
    private readonly rate: number,
    count: number,
  ) {
    for (let n = 0; n < count; n++) this.waiting.push(new Voice(rate));
  }

  take(): Voice {
    const voice = this.waiting.pop() ?? new Voice(this.rate);
    this.sounding.push(voice);
    return voice;
  }

  give(voice: Voice): void {
    voice.mods = null;
    voice.stepMods = null;
    voice.step = null;
    voice.strip = null;
    voice.seen = -1;
    voice.oscillators.tap = null;
    this.waiting.push(voice);
    const last = this.sounding.pop();
    if (last !== undefined && last !== voice) this.sounding[this.sounding.indexOf(voice)] = last;
  }

  prepare(values: Float64Array, count: number): void {
    for (let n = 0; n < count && n < this.waiting.length; n++)
      this.waiting[this.waiting.length - 1 - n].prepare(values);
  }
}
