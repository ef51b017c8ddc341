/**
 * A kit while it sounds: its tracks and the effects they flow into. A kit that is being replaced rings out on its own
 * deck, untouched by the next one.
 */
import { idToWire, type Lane, PAD_TYPE_IDS, type Pad, type VoiceOverride } from '../../vocabulary/index';
import { dropSurplus, endNote, HeldNotes, playNote } from './allocation';
import { KitChain } from './effects/kit_chain';
import { FX } from './effects/kit_fx';
import type { PatternLanes } from './events';
import type { Pulse } from './modulation/modulators';
import { fittedFx, fxPlaceOfId, type KitProgram, trackProgram } from './program';
import { SLOT } from './slots';
import { Bus } from './strip';
import { type Stage, Track } from './track';
import { BLOCK } from './voice/buffers';
import type { Voice } from './voice/voice';

const NO_LANES: readonly Lane[] = [];
function lanesOf(lanes: PatternLanes | null, { number }: Track): readonly Lane[] {
  return lanes?.[`pad${number}`] ?? NO_LANES;
}

/** Where a track flows that nobody is to hear. */
const NOWHERE = new Bus();

/** A track with the notes held on it. */
class Seat {
  readonly notes = new HeldNotes();
  lanes: readonly Lane[] = NO_LANES;
  /** Its record is gone: its notes fade, its effect rings out, then it goes too. */
  leaving = false;

  constructor(
    readonly track: Track,
    public place: number,
  ) {}
}

/** Whether a hit of that group chokes the voice. */
function isHitOf({ values }: Voice, group: number): boolean {
  return values[SLOT.chokeGroup] === group && values[SLOT.padType] === PAD_TYPE_IDS.drum;
}

function hasHits({ voices }: Track, group: number): boolean {
  for (const voice of voices) if (isHitOf(voice, group)) return true;
  return false;
}

/** A record that has not been taken over yet. */
interface Arrival {
  readonly number: number;
  readonly pad: Pad;
  readonly place: number;
  readonly whole: boolean;
}

export class Deck {
  readonly outLeft = new Float32Array(BLOCK);
  readonly outRight = new Float32Array(BLOCK);
  private seats: Seat[] = [];
  /** New and edited tracks, taken over one in a block, or as soon as somebody asks for them. */
  private arrivals: Arrival[] = [];
  private readonly byNumber = new Map<number, Seat>();
  /** At the start of the running block. */
  private readonly pulse: Pulse;
  private readonly dry = new Bus();
  private readonly reverb = new Bus();
  private readonly delay = new Bus();
  /** Tracks that duck the others go around the compressor they key, each insert with a way of its own. */
  private readonly ducks: readonly [Bus, Bus] = [new Bus(), new Bus()];
  private readonly chain: KitChain;
  private readonly fx: Float64Array;
  /** 0 until it is told one. */
  private tempo = 0;
  private lanes: PatternLanes | null = null;
  /** The newest position that was posted. The sequencer works on the block that is rendered next, and asks about it. */
  private readonly told = { frame: 0, beat: 0, beatsPerFrame: 0, playing: false, lanes: null as PatternLanes | null };

  constructor(
    private program: KitProgram,
    private readonly stage: Stage,
    frame: number,
    seed: number,
  ) {
    this.pulse = { frame, beat: 0, lead: 0, playing: false, beatsPerFrame: 2 / stage.rate, rate: stage.rate, seed };
    this.chain = stage.chains.pop() ?? new KitChain(stage.rate);
    this.chain.setTempo(120);
    this.fx = program.fx.slice();
    this.adopt(program, true);
  }

  get kit(): number {
    return this.program.kit;
  }

  /** Takes the edited kit over; what did not change sounds on. `whole` ends all previews. */
  adopt(program: KitProgram, whole: boolean): void {
    const before = this.program;
    this.program = program;
    this.stage.tuning = program.tuning;
    const relisted = this.stage.sounds.allow(program.listed);
    for (let k = 0; k < this.fx.length; k++) if (whole || program.fx[k] !== before.fx[k]) this.fx[k] = program.fx[k];
    this.chain.set(this.fx);
    const numbers = program.pads.map(({ id }) => idToWire(id));
    for (const seat of this.seats) {
      if (seat.leaving || numbers.includes(seat.track.number)) continue;
      seat.leaving = true;
      this.byNumber.delete(seat.track.number);
      for (const voice of seat.track.voices) voice.fadeOut(seat.track.fadeFrames);
    }
    this.arrivals = program.pads.flatMap((pad, place) => {
      const known = this.byNumber.get(numbers[place]);
      const same = known && known.track.program.pad === pad && known.place === place;
      return same && !whole ? [] : [{ number: numbers[place], pad, place, whole }];
    });
    if (relisted) for (const { track } of this.seats) track.resolveSounds();
    if (this.stage.patient) while (this.arrivals.length > 0) this.settle(this.arrivals.shift() as Arrival);
    this.route();
  }

  private settle({ number, pad, place, whole }: Arrival): void {
    const program = trackProgram(pad, place);
    const known = this.byNumber.get(number);
    if (known) {
      known.place = place;
      known.track.adopt(program, whole);
      dropSurplus(known.track);
    } else {
      const outlets = { dry: this.dry, reverb: this.reverb, delay: this.delay };
      const seat = new Seat(new Track(program, this.stage, this.pulse, outlets), place);
      this.byNumber.set(number, seat);
      this.seats.push(seat);
      this.giveLanes(seat);
      seat.track.dials.leap(this.pulse.frame);
    }
    this.seats.sort((one, other) => one.place - other.place);
    for (const { track } of this.seats) track.key = this.byNumber.get(track.program.key)?.track ?? null;
    this.route();
  }

  /** The seat of a track, its newest record taken over. */
  private seatOf(number: number): Seat | undefined {
    for (let k = 0; k < this.arrivals.length; k++) {
      if (this.arrivals[k].number === number) this.settle(this.arrivals.splice(k, 1)[0]);
    }
    return this.byNumber.get(number);
  }

  /** Settles where each track flows to, and whether it has to be rendered at all. */
  route(): void {
    const { ducks, dry, reverb, delay, stage } = this;
    const { solo, keys: stepKeys } = stage;
    const keys = [this.fx[FX.compSidechainPad], this.fx[FX.comp2SidechainPad]];
    for (const { track } of this.seats) {
      const { number } = track;
      const heard = solo === null || solo.has(number);
      const duck = keys.indexOf(number);
      if (duck >= 0) ducks[duck].unheard = !heard;
      const outlet = duck >= 0 ? ducks[duck] : heard ? dry : NOWHERE;
      track.needed = heard || duck >= 0 || stepKeys.has(number);
      if (track.outlets.dry === outlet && track.outlets.reverb === (heard ? reverb : NOWHERE)) continue;
      track.outlets = { dry: outlet, reverb: heard ? reverb : NOWHERE, delay: heard ? delay : NOWHERE };
    }
    // Whoever keys a needed track is needed too, and who keys that one.
    for (let more = solo !== null; more; ) {
      more = false;
      for (const { track } of this.seats) {
        if (!track.needed || !track.key || track.key.needed) continue;
        track.key.needed = true;
        more = true;
      }
    }
  }

  /** Whether there are tracks left to take over. */
  get arriving(): boolean {
    return this.arrivals.length > 0;
  }

  has(number: number): boolean {
    if (this.byNumber.has(number)) return true;
    for (const arrival of this.arrivals) if (arrival.number === number) return true;
    return false;
  }

  trackOf(number: number): Track | null {
    return this.seatOf(number)?.track ?? null;
  }

  /** The kit is gone; its effects wait for the next one. */
  leave(): void {
    this.chain.reset();
    this.stage.chains.push(this.chain);
  }

  /** Sounds have come into memory or gone. */
  resolveSounds(): void {
    for (const { track } of this.seats) track.resolveSounds();
  }

  /** The track, rendered up to frame `at` of the running block, so that it can be told something there. */
  private reached(number: number, at: number): Seat | null {
    const seat = this.seatOf(number);
    if (!seat) return null;
    seat.track.advance(at);
    return seat;
  }

  noteOn(
    number: number,
    at: number,
    handle: number,
    note: number,
    velocity: number,
    flags: number,
    from: number,
    override: VoiceOverride | null,
  ): void {
    const seat = this.reached(number, at);
    if (!seat) return;
    const { track, notes } = seat;
    const sound = track.stepSound(override);
    if (sound !== null) sound.key = this.trackOf(sound.program.key);
    const values = sound === null ? track.program.values : sound.program.values;
    if (values[SLOT.padType] === PAD_TYPE_IDS.drum && values[SLOT.chokeGroup] > 0) {
      this.choke(track, values[SLOT.chokeGroup], at);
    }
    this.moment(at);
    track.arrive();
    playNote(track, notes, handle, note < 0 ? 60 : note, Math.min(1, Math.max(0, velocity)), flags, from, sound);
    this.moment(-at);
  }

  private moment(frames: number): void {
    this.pulse.frame += frames;
    this.pulse.beat += frames * this.pulse.beatsPerFrame;
  }

  private choke(hit: Track, group: number, at: number): void {
    for (const { track } of this.seats) {
      if (track === hit || !hasHits(track, group)) continue;
      track.advance(at);
      for (const voice of track.voices) if (isHitOf(voice, group)) voice.fadeOut(track.fadeFrames);
    }
  }

  noteOff(number: number, at: number, handle: number): void {
    const seat = this.reached(number, at);
    if (!seat) return;
    this.moment(at);
    endNote(seat.track, seat.notes, handle);
    this.moment(-at);
  }

  /** `fade` 0 lets every voice go by its own release. */
  releaseAll(at: number, fade: number): void {
    for (const seat of this.seats) this.releaseSeat(seat, at, fade);
  }

  cutTrack(number: number, at: number): void {
    const seat = this.byNumber.get(number);
    if (seat) this.releaseSeat(seat, at, seat.track.fadeFrames);
  }

  private releaseSeat({ track, notes }: Seat, at: number, fade: number): void {
    track.advance(at);
    notes.clear();
    track.mods.letGo();
    for (const voice of track.voices) {
      if (fade > 0) voice.fadeOut(fade);
      else voice.ending = true;
    }
  }

  panic(at: number): void {
    for (const seat of this.seats) {
      this.releaseSeat(seat, at, seat.track.fadeFrames);
      seat.track.cutTails();
    }
    this.chain.cutAll();
  }

  cutTails(): void {
    this.chain.cutTails();
  }

  setFx(id: number, value: number): void {
    const place = fxPlaceOfId(id);
    if (place < 0 || !Number.isFinite(value)) return;
    this.fx[place] = fittedFx(place, value);
    this.chain.set(this.fx);
    this.route();
  }

  restartLfos(number: number, at: number): void {
    const seat = this.reached(number, at);
    if (!seat) return;
    this.moment(at);
    seat.track.mods.restartLfos(this.pulse, seat.track.ordinal + 1);
    this.moment(-at);
  }

  untouch(at: number): void {
    for (const { track } of this.seats) {
      track.advance(at);
      track.dials.endTouches();
    }
  }

  /** The transport tells where the pattern is; from there the deck counts on by itself. */
  position(
    at: number,
    beat: number,
    tempo: number,
    playing: boolean,
    leaps: boolean,
    lead: number,
    lanes: PatternLanes | null,
  ): void {
    const { pulse } = this;
    for (const { track } of this.seats) track.advance(at);
    this.lanes = lanes;
    for (const seat of this.seats) {
      this.giveLanes(seat);
      if (leaps) seat.track.dials.leap(pulse.frame + at);
    }
    pulse.playing = playing;
    pulse.beatsPerFrame = tempo / 60 / pulse.rate;
    pulse.beat = beat - at * pulse.beatsPerFrame;
    pulse.lead = lead;
    if (tempo !== this.tempo) this.chain.setTempo(tempo, this.tempo === 0);
    this.tempo = tempo;
  }

  foretell(frame: number, beat: number, tempo: number, playing: boolean, lanes: PatternLanes | null): void {
    const { told } = this;
    told.frame = frame;
    told.beat = beat;
    told.beatsPerFrame = tempo / 60 / this.pulse.rate;
    told.playing = playing;
    told.lanes = lanes;
  }

  /** A value of a track as its lanes will have it at that frame, or on the beat of others that nobody has told of yet. */
  valueAt(track: Track, slot: number, frame: number, lanes?: PatternLanes | null, beat = 0): number {
    const { told } = this;
    if (lanes !== undefined) return track.valueUnder(lanesOf(lanes, track), slot, beat);
    if (!told.playing) return track.values[slot];
    // The frame of a note may lie just before its moment.
    return track.valueUnder(
      lanesOf(told.lanes, track),
      slot,
      told.beat + (frame + 1 - told.frame) * told.beatsPerFrame,
    );
  }

  /** In `frames` frames the music goes on from another beat, under these lanes. */
  expect(at: number, frames: number, beat: number, lanes: PatternLanes | null): void {
    for (const { track } of this.seats) {
      track.advance(at);
      this.moment(at);
      track.dials.expect(lanesOf(lanes, track), beat, frames, this.pulse);
      this.moment(-at);
    }
  }

  private giveLanes(seat: Seat): void {
    const own = lanesOf(this.lanes, seat.track);
    if (own === seat.lanes) return;
    seat.lanes = own;
    seat.track.dials.setLanes(own);
  }

  /** Every random source starts again. */
  reseed(seed: number): void {
    this.pulse.seed = seed;
    for (const { track } of this.seats) track.ordinal = 0;
  }

  /** Leaves the master chain out: its equaliser, inserts, width and limiter. */
  setBypass(on: boolean): void {
    this.chain.bypass = on;
  }

  /** Frames by which the kit comes late. */
  get latency(): number {
    return this.chain.latency();
  }

  get idle(): boolean {
    for (const { track } of this.seats) if (!track.idle) return false;
    return this.chain.isIdle();
  }

  begin(): void {
    const next = this.arrivals.shift();
    if (next) this.settle(next);
    this.dry.empty();
    this.reverb.empty();
    this.delay.empty();
    this.ducks[0].empty();
    this.ducks[1].empty();
    NOWHERE.empty();
    for (const { track } of this.seats) track.begin();
  }

  /** Renders what is left of the block, and through the kit's effects. Answers whether anything sounds. */
  finish(): boolean {
    const { seats, dry, reverb, delay, ducks, outLeft, outRight } = this;
    let gone = false;
    for (const seat of seats) {
      const { track } = seat;
      track.advance(BLOCK);
      if (track.strip.broken) track.clear();
      if (seat.leaving && track.idle) gone = true;
    }
    if (gone) this.seats = seats.filter(({ leaving, track }) => !leaving || !track.idle);
    this.moment(BLOCK);
    return this.chain.render(dry, reverb, delay, ducks[0], ducks[1], outLeft, outRight);
  }
}
