/**
 * One track of a kit while it sounds: its knobs as lanes and modulators move them, its voices, its strip. It renders up
 * to any frame of a block, so that a note starts exactly where it should and no other track notices.
 */
import { type Lane, OSC_TYPE_IDS, PAD_TYPE_IDS, type VoiceOverride } from '../../vocabulary/index';
import { lighten } from './allocation';
import { Dials } from './dials';
import type { KitChain } from './effects/kit_chain';
import { hash32 } from './maths';
import { Modulators, type Pulse } from './modulation/modulators';
import { SCOPE } from './modulation/program';
import { type StepProgram, stepProgram, type TrackProgram } from './program';
import type { Sound, SoundBank, Wavetable } from './samples';
import {
  controllerMax,
  move,
  OSC,
  OSC_STRIDE,
  SLOT,
  SLOT_COUNT,
  SLOT_OSCILLATORS,
  SLOT_PER_VOICE,
  SLOT_STRIP,
} from './slots';
import { type StepSound, StepStrip } from './step_sound';
import { type Bus, Strip } from './strip';
import { BLOCK } from './voice/buffers';
import type { OscillatorTap } from './voice/oscillators';
import { OSCILLATORS } from './voice/pitch';
import { FADE_SECONDS, type Voice, type VoicePool } from './voice/voice';

/** What all tracks of a core share. */
export interface Stage {
  readonly rate: number;
  /** Kit effects at hand: they are too large to be made while sound runs. */
  readonly chains: KitChain[];
  readonly pool: VoicePool;
  readonly sounds: SoundBank;
  /** Frames between two looks at the modulators. */
  step: number;
  /** Concert pitch of the kit. */
  tuning: number;
  /** The only tracks to be heard, null for all. */
  solo: ReadonlySet<number> | null;
  /** A render takes all tracks of a kit over at once, so that what swings by itself begins alike in the mix and in a stem. */
  patient: boolean;
  /** Tracks to be rendered beside those, because steps listen to them. */
  keys: ReadonlySet<number>;
}

/** Where the tracks of a kit send their sound. */
export interface Outlets {
  readonly dry: Bus;
  readonly reverb: Bus;
  readonly delay: Bus;
}

/** Attacks and pitch falls never get coarser than this. */
const FINE_STEP = 16;
const STEP_STRIPS = 4;
/** Voices made ready for a sound when it is staged. */
const PREPARED = 4;

/** Which oscillator's Freq a slot is, -1 for any other: pitches are moved from the note that plays. */
const freqOf = new Int8Array(SLOT_COUNT).fill(-1);
for (let k = 0; k < OSCILLATORS; k++) freqOf[k * OSC_STRIDE + OSC.Freq] = k;

/** Sums of what modulators add to each slot, while one voice is worked out; or to the one slot at hand. */
const travels = new Float64Array(SLOT_COUNT);
const travel = new Float64Array(1);
/** Frame and beat at the start of the block that a track is working on: as numbers in a call they would leave garbage. */
const began = new Float64Array(2);

export class Track {
  dials: Dials;
  readonly strip: Strip;
  readonly mods: Modulators;
  /** What is heard: the dials' values, moved by the modulators that all voices share. */
  values: Float64Array;
  readonly voices: Voice[] = [];
  /** Notes started so far. */
  ordinal = 0;
  /** The pitch of the last note, -1 for none. */
  lastPlace = -1;
  /** -1..1. */
  bend = 0;
  /** The track whose level drives this one's compressor; null for itself. */
  key: Track | null = null;

  /** Whether anybody hears it, or a compressor that somebody hears. A track that is not needed plays no voice. */
  needed = true;

  /** Listens to the oscillators of every note started while it is set. */
  tap: OscillatorTap | null = null;

  /** Values have been set for a note that begins now: the next stretch is to be over before its attack is. */
  private hurries = false;
  private moving: Float64Array;
  private version = 1;
  private dialsSeen = -1;
  private readonly automated = new Uint8Array(OSCILLATORS);
  /** Frames of the running block that are done. */
  private done = 0;
  private sounds: readonly (Sound | null)[] = [null, null, null, null];
  private tables: readonly (Wavetable | null)[] = [null, null, null, null];
  private readonly voiceMods: Modulators[] = [];
  private stepSounds = new WeakMap<StepProgram, StepSound>();
  private readonly stepStrips: StepStrip[] = [];

  constructor(
    public program: TrackProgram,
    readonly stage: Stage,
    readonly pulse: Pulse,
    public outlets: Outlets,
  ) {
    this.dials = new Dials(program, stage.rate);
    this.strip = new Strip(stage.rate);
    this.mods = new Modulators(SCOPE.track, program.track);
    this.moving = new Float64Array(program.values.length);
    this.values = this.dials.values;
    this.adopt(program, false);
  }

  get number(): number {
    return this.program.track;
  }

  get machine(): number {
    return this.program.values[SLOT.padType];
  }

  /** Takes an edited track over; sounding voices go on with it. `whole` ends all previews. */
  adopt(program: TrackProgram, whole: boolean): void {
    if (program.values.length === this.dials.values.length) this.dials.adopt(program, whole);
    else {
      const { lanes } = this.dials;
      this.dials = new Dials(program, this.stage.rate);
      this.dials.setLanes(lanes.list);
    }
    this.program = program;
    this.mods.adopt(program.mods);
    if (this.moving.length !== program.values.length) this.moving = new Float64Array(program.values.length);
    this.dialsSeen = -1;
    this.values = program.mods.routeInVoice.includes(0) ? this.moving : this.dials.values;
    for (const voice of this.voices) voice.mods?.adopt(program.mods);
    for (const mods of this.voiceMods) mods.adopt(program.mods);
    this.resolveSounds();
    this.control(0);
    this.version++;
    if (this.machine === PAD_TYPE_IDS.midi) return;
    this.stage.pool.prepare(program.values, PREPARED);
    this.strip.prepare(program.values);
  }

  /** To be called again when sounds have come into memory. */
  resolveSounds(): void {
    const { sounds, cycles, values } = this.program;
    this.sounds = sounds.map((hash) => this.stage.sounds.sound(hash));
    this.tables = sounds.map((hash, k) => this.tableOf(values, k, hash, cycles[k]));
    this.stepSounds = new WeakMap();
  }

  private tableOf(values: Float64Array, k: number, hash: string, cycle: number): Wavetable | null {
    const isTable = values[k * OSC_STRIDE + OSC.Type] === OSC_TYPE_IDS.wavetable;
    return isTable && hash !== '' ? this.stage.sounds.table(hash, cycle) : null;
  }

  /** Whether the next note can't take a sounding voice over, because its oscillators have to start anew. */
  needsStart({ step, oscillators, values }: Voice, legato: boolean): boolean {
    return oscillators.needStart(values, step?.sounds ?? this.sounds, step?.tables ?? this.tables, legato);
  }

  /** What a step with this override plays, made ready; null when it plays as the track does. */
  stepSound(override: VoiceOverride | null): StepSound | null {
    if (override === null || this.machine === PAD_TYPE_IDS.midi) return null;
    const program = stepProgram(this.program, override);
    if (program === null) return null;
    const known = this.stepSounds.get(program);
    if (known) return known;
    const made: StepSound = {
      override,
      program,
      sounds: program.sounds.map((hash) => this.stage.sounds.sound(hash)),
      tables: program.sounds.map((hash, k) => this.tableOf(program.values, k, hash, program.cycles[k])),
      mods: [],
      key: null,
    };
    this.stepSounds.set(program, made);
    while (program.strip && this.stepStrips.length < STEP_STRIPS) {
      this.stepStrips.push(new StepStrip(this.stage.rate, this.number));
    }
    return made;
  }

  /** Makes ready what a step will play, one effect at a time. Answers whether all is there. */
  prepareStep(override: VoiceOverride): boolean {
    const sound = this.stepSound(override);
    if (!sound?.program.strip) return true;
    return !this.stepStrips.some(({ strip }) => strip.prepare(sound.program.values));
  }

  get idle(): boolean {
    if (this.voices.length > 0 || !this.strip.idle) return false;
    for (let k = 0; k < this.stepStrips.length; k++) if (!this.stepStrips[k].strip.idle) return false;
    return true;
  }

  get fadeFrames(): number {
    return Math.floor(FADE_SECONDS * this.stage.rate);
  }

  begin(): void {
    this.done = 0;
    this.strip.begin();
    for (let k = 0; k < this.stepStrips.length; k++) this.stepStrips[k].strip.begin();
  }

  /** Renders up to a frame of the running block. */
  advance(to: number): void {
    if (to <= this.done) return;
    const { voices, pulse } = this;
    began[0] = pulse.frame;
    began[1] = pulse.beat;
    if (this.idle) {
      this.moment(to);
      this.control(to - this.done);
      this.restStrips(this.done, to);
      this.done = to;
    } else {
      for (let k = 0; k < voices.length; k++) if (voices[k].ending) voices[k].letGo();
      const from = this.done;
      const stripRests = this.stepStrips.length === 0 && !this.program.mods.movesStrip && this.dials.rest(SLOT_STRIP);
      if (from > 0) this.moment(from);
      while (this.done < to) {
        const step = this.stepNow();
        const end = Math.min(to, (Math.floor(this.done / step) + 1) * step);
        // All that moves is worked out for the end of a stretch, and reached there in a straight line.
        this.moment(end);
        this.render(this.done, end, to);
        if (!stripRests) this.renderStrips(this.done, end);
        this.done = end;
      }
      if (stripRests) this.renderStrips(from, to);
    }
    this.moment(0);
  }

  private moment(at: number): void {
    this.pulse.frame = began[0] + at;
    this.pulse.beat = began[1] + at * this.pulse.beatsPerFrame;
  }

  /** As coarse as whatever moves allows: where nothing turns quickly, a straight line is as good. */
  private stepNow(): number {
    const { voices, stage, dials, mods, pulse } = this;
    let step = this.hurries ? FINE_STEP : BLOCK;
    this.hurries = false;
    while (step > stage.step && dials.restless && !dials.isStraight(step, pulse)) step >>= 1;
    while (step > stage.step && !mods.isStraight(step)) step >>= 1;
    for (let k = 0; k < voices.length; k++) {
      const voice = voices[k];
      if (voice.restless) step = Math.min(step, stage.step);
      while (step > stage.step && !voice.isStraight(step)) step >>= 1;
      if (voice.oscillators.pitch.falling) step = Math.min(step, FINE_STEP);
    }
    return step;
  }

  /** Nothing will be told to the track before the frame `horizon`. */
  private render(from: number, to: number, horizon: number): void {
    const { voices, strip, stepStrips } = this;
    const frames = to - from;
    this.control(frames);
    const ahead = this.dials.rest(SLOT_OSCILLATORS) && !this.program.mods.movesOscillators ? horizon : to;
    for (let k = 0; k < stepStrips.length; k++) stepStrips[k].held = false;
    let kept = 0;
    for (let k = 0; k < voices.length; k++) {
      const voice = voices[k];
      if (voice.strip !== null && voice.held) voice.strip.held = true;
      this.controlVoice(voice, frames);
      const into = voice.strip === null ? strip : voice.strip.strip;
      voice.render(into, from, to, ahead);
      if (voice.over) this.release(voice);
      else voices[kept++] = voice;
    }
    while (voices.length > kept) voices.pop();
  }

  private renderStrips(from: number, to: number): void {
    const { strip, stepStrips, outlets, pulse } = this;
    const key = this.key === null ? null : this.key.strip;
    strip.render(this.values, key, pulse, from, to, outlets.dry, outlets.reverb, outlets.delay);
    for (let k = 0; k < stepStrips.length; k++) {
      const own = stepStrips[k];
      if (own.sound === null) continue;
      own.control(this.values, pulse, to - from);
      const ownKey = own.sound.key === null ? null : own.sound.key.strip;
      own.strip.render(own.values, ownKey, pulse, from, to, outlets.dry, outlets.reverb, outlets.delay);
      strip.join(own.strip, from, to);
    }
  }

  private restStrips(from: number, to: number): void {
    const { strip, stepStrips, pulse } = this;
    strip.rest(this.values, this.key === null ? null : this.key.strip, pulse, from, to);
    for (let k = 0; k < stepStrips.length; k++) {
      const own = stepStrips[k];
      if (own.sound === null) continue;
      own.strip.rest(own.values, own.sound.key === null ? null : own.sound.key.strip, pulse, from, to);
    }
  }

  private release(voice: Voice): void {
    if (voice.mods !== null) this.voiceMods.push(voice.mods);
    if (voice.stepMods !== null) voice.step?.mods.push(voice.stepMods);
    this.stage.pool.give(voice);
  }

  /** Whatever the strips' effects still hold is gone within 5 ms. */
  cutTails(): void {
    this.strip.cutTails();
    for (const own of this.stepStrips) own.strip.cutTails();
  }

  /** Drops all sound at once: after a fault, or with the kit. */
  clear(): void {
    while (this.voices.length > 0) this.release(this.voices.pop() as Voice);
    this.strip.clear();
    for (const own of this.stepStrips) own.strip.clear();
  }

  /** A note begins on this very frame. */
  arrive(): void {
    const { dials, pulse } = this;
    if (!dials.isLate(pulse)) return;
    this.control(0);
    dials.arrive();
    this.control(0);
    this.hurries = true;
  }

  /** Moves everything that all voices share. */
  private control(frames: number): void {
    const { dials, mods, pulse, automated } = this;
    dials.run(frames, pulse);
    for (let k = 0; k < OSCILLATORS; k++) {
      const plays = dials.automated(k * OSC_STRIDE + OSC.Freq) ? 1 : 0;
      if (automated[k] !== plays) this.version++;
      automated[k] = plays;
    }
    if (mods.program.count > 0) mods.run(pulse, frames, null);
    const changed = dials.version !== this.dialsSeen;
    this.dialsSeen = dials.version;
    if (this.values === dials.values) {
      if (changed) this.version++;
      return;
    }
    const { moving } = this;
    if (changed) moving.set(dials.values);
    const { routeSlots, routeInVoice } = mods.program;
    for (let route = 0; route < routeSlots.length; route++) {
      if (routeInVoice[route] === 1) continue;
      moving[routeSlots[route]] = dials.values[routeSlots[route]];
      this.moveRoute(route);
    }
    this.version++;
  }

  private moveRoute(route: number): void {
    const { moving, mods } = this;
    const slot = mods.program.routeSlots[route];
    travel[0] = 0;
    mods.addTravel(route, null, travel, 0);
    if (slot < SLOT_COUNT) move(moving, slot, travel, 0);
    else {
      const max = controllerMax(this.program.controllers[slot - SLOT_COUNT]);
      moving[slot] = Math.min(max, Math.max(0, moving[slot] + travel[0] * max));
    }
  }

  /** A value as these lanes have it on that beat, moved by the modulators as they are now. */
  valueUnder(lanes: readonly Lane[], slot: number, beat: number): number {
    const { dials, moving, mods } = this;
    const value = dials.valueUnder(lanes, slot, beat);
    const route = this.values === moving ? mods.program.routeSlots.indexOf(slot) : -1;
    if (route < 0 || mods.program.routeInVoice[route] === 1) return value;
    const before = moving[slot];
    moving[slot] = value;
    this.moveRoute(route);
    const moved = moving[slot];
    moving[slot] = before;
    return moved;
  }

  /**
   * Starts a voice on this very frame. `place` is where its pitch begins, in semitones, `glide` the frames it takes to
   * the note. `former` is a voice that gives way to this one, which goes on as that would have: `legato` without a new
   * attack.
   */
  start(
    handle: number,
    note: number,
    velocity: number,
    sound: StepSound | null,
    place: number,
    glide: number,
    former: Voice | null = null,
    legato = false,
  ): Voice {
    const { program, stage, pulse } = this;
    if (this.voices.length === 0) {
      // Nobody hears the knobs still on their way.
      this.dials.settleVoices();
      if (this.strip.idle) this.strip.settle();
      this.control(0);
    }
    const voice = stage.pool.take();
    voice.handle = handle;
    voice.note = note;
    voice.velocity = velocity;
    voice.ordinal = this.ordinal;
    voice.step = sound;
    voice.oscillators.tap = this.tap;
    voice.glideFrom(place, glide);
    if (program.mods.inVoice) {
      voice.mods = this.voiceMods.pop() ?? new Modulators(SCOPE.voice, program.track);
      voice.mods.adopt(program.mods);
      voice.mods.follow(this.mods);
      voice.mods.freed = sound === null ? null : sound.program.freed;
      this.startMods(voice.mods, former === null ? null : former.mods, velocity, legato);
    }
    if (sound !== null && sound.program.mods.count > 0) {
      voice.stepMods = sound.mods.pop() ?? new Modulators(SCOPE.voice, program.track);
      voice.stepMods.adopt(sound.program.mods);
      this.startMods(voice.stepMods, former === null ? null : former.stepMods, velocity, legato);
    }
    if (sound?.program.strip) voice.strip = this.stepStripFor(sound, velocity);
    this.controlVoice(voice, 0);
    const drum = voice.values[SLOT.padType] === PAD_TYPE_IDS.drum;
    const sounds = sound === null ? this.sounds : sound.sounds;
    const tables = sound === null ? this.tables : sound.tables;
    voice.start(voice.values, sounds, tables, drum, hash32(pulse.seed, program.track, this.ordinal, 0));
    if (former !== null) {
      former.fadeOut(this.fadeFrames);
      voice.follow(former, legato, this.fadeFrames);
    }
    this.voices.push(voice);
    lighten(stage.pool.sounding, voice, this.fadeFrames);
    this.lastPlace = note;
    return voice;
  }

  private startMods(mods: Modulators, former: Modulators | null, velocity: number, legato: boolean): void {
    const goesOn = former !== null && former.program === mods.program;
    if (goesOn) mods.follow(former);
    if (!goesOn || !legato) mods.start(this.pulse, this.ordinal, velocity, goesOn);
  }

  /** One strip serves all notes of a trigger; when all ring, the oldest gives way. */
  private stepStripFor(sound: StepSound, velocity: number): StepStrip {
    const { stepStrips, pulse } = this;
    let pick = stepStrips[0];
    for (const own of stepStrips) if (own.sound === sound && own.startedAt === pulse.frame) return own;
    for (const own of stepStrips) {
      if (own.strip.idle === pick.strip.idle ? own.startedAt < pick.startedAt : own.strip.idle) pick = own;
    }
    // The one that played this step last has listened to its key since.
    for (const own of stepStrips)
      if (own.strip.idle && own.sound?.program.content === sound.program.content) pick = own;
    for (const voice of this.voices) if (voice.strip === pick) voice.fadeOut(this.fadeFrames);
    pick.start(sound, pulse, this.ordinal, velocity);
    return pick;
  }

  /** Works out what one voice plays from, `frames` after the last time. */
  private controlVoice(voice: Voice, frames: number): void {
    const { pitch } = voice.oscillators;
    const { mods, step } = voice;
    pitch.tuning = this.stage.tuning;
    pitch.bend = this.bend * this.values[SLOT.pitchBendRange];
    for (let k = 0; k < OSCILLATORS; k++) {
      pitch.automated[k] = this.automated[k];
      pitch.travels[k] = 0;
    }
    const { place } = voice;
    voice.moveOn(frames);
    if (mods === null && step === null) {
      voice.still = voice.seen === this.version && voice.place === place;
      voice.seen = this.version;
      voice.values = this.values;
      return;
    }
    voice.still = false;
    const { ownValues } = voice;
    voice.values = ownValues;
    if (voice.seen !== this.version) {
      voice.seen = this.version;
      // The track may have become an instrument under its last notes: its controllers stand behind the slots of a voice.
      for (let slot = 0; slot < SLOT_COUNT; slot++) ownValues[slot] = this.values[slot];
      if (step !== null) layOver(ownValues, step.program);
    }
    if (mods !== null) mods.run(this.pulse, frames, this.mods);
    if (step !== null) this.moveStepVoice(voice, step.program, frames);
    else if (mods !== null) {
      const { routeSlots, routeInVoice } = mods.program;
      for (let route = 0; route < routeSlots.length; route++) {
        if (routeInVoice[route] === 0) continue;
        const slot = routeSlots[route];
        const osc = freqOf[slot];
        if (osc >= 0) {
          mods.addTravel(route, null, pitch.travels, osc);
          continue;
        }
        ownValues[slot] = this.dials.values[slot];
        travel[0] = 0;
        mods.addTravel(route, null, travel, 0);
        move(ownValues, slot, travel, 0);
      }
    }
  }

  /** A step's values stand still for the track; what is left of the track's modulators and the step's own ones add up. */
  private moveStepVoice(voice: Voice, step: StepProgram, frames: number): void {
    const shared = voice.mods ?? this.mods;
    const own = voice.stepMods;
    const { routeSlots } = shared.program;
    for (let route = 0; route < routeSlots.length; route++) {
      const slot = routeSlots[route];
      if (slot >= SLOT_COUNT) continue;
      const free = SLOT_PER_VOICE[slot] === 0 || step.own[slot] === 1 || step.used[slot] === 0;
      travels[slot] = 0;
      if (!free) shared.addTravel(route, step.freed, travels, slot);
    }
    if (own !== null) {
      own.run(this.pulse, frames, null);
      const ownSlots = own.program.routeSlots;
      for (let route = 0; route < ownSlots.length; route++) {
        const slot = ownSlots[route];
        if (!routeSlots.includes(slot)) travels[slot] = 0;
        own.addTravel(route, null, travels, slot);
      }
      for (let route = 0; route < ownSlots.length; route++) this.settleStepSlot(voice, step, ownSlots[route]);
    }
    for (let route = 0; route < routeSlots.length; route++) {
      if (routeSlots[route] < SLOT_COUNT) this.settleStepSlot(voice, step, routeSlots[route]);
    }
  }

  private settleStepSlot(voice: Voice, step: StepProgram, slot: number): void {
    if (SLOT_PER_VOICE[slot] === 0) return;
    const osc = freqOf[slot];
    if (osc >= 0) {
      voice.oscillators.pitch.travels[osc] = travels[slot];
      return;
    }
    voice.ownValues[slot] = step.own[slot] === 1 ? step.values[slot] : this.dials.values[slot];
    move(voice.ownValues, slot, travels, slot);
  }
}

function layOver(values: Float64Array, step: StepProgram): void {
  const { own } = step;
  for (let slot = 0; slot < SLOT_COUNT; slot++) if (own[slot] === 1) values[slot] = step.values[slot];
}
