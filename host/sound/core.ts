/**
 * The sound core: kits, each on its deck, rendered in blocks of 64 frames counted from frame 0. However a caller cuts its
 * calls, the samples are the same; the same events and seed give the same sound everywhere.
 */
import type { VoiceOverride } from '../../vocabulary/index';
import { lighten } from './allocation';
import { Cutter } from './cutter';
import { Deck } from './deck';
import { ReverbBus } from './effects/buses';
import { KitChain } from './effects/kit_chain';
import { type Attachment, EVENT, EVENT_ARGS, type EventKind, EventQueue, type PatternLanes } from './events';
import { Hold } from './hold';
import type { KitProgram } from './program';
import { SoundBank } from './samples';
import { fitted, SLOT_COUNT, slotOfId } from './slots';
import type { Stage, Track } from './track';
import { BLOCK } from './voice/buffers';
import type { OscillatorTap } from './voice/oscillators';
import { FADE_SECONDS, type Voice, VoicePool } from './voice/voice';

/** Frames between two looks at what moves, by `LFO_QUALITY_IDS`. */
const QUALITY_STEPS = [64, 32, 16, 8];
/** Kits whose effects are made beforehand: one on screen, one playing, one to come. */
const CHAINS = 3;
/** Voices made before the first note. */
const VOICES = 72;
/** What begins and ends notes. */
const NOTES: ReadonlySet<number> = new Set([
  EVENT.noteOn,
  EVENT.noteOff,
  EVENT.releaseAll,
  EVENT.cutTrack,
  EVENT.panic,
]);

export class SoundCore {
  readonly sounds = new SoundBank();
  private readonly queue = new EventQueue();
  private readonly stage: Stage;
  private decks: Deck[] = [];
  private readonly cutter = new Cutter(() => this.renderBlock());
  private blockFrame = 0;
  private bypass = false;
  /** Over kits that ring into each other. */
  private readonly hold: Hold;
  /** Half of the next spare chain. */
  private reverb: ReverbBus | null = null;

  constructor(
    readonly rate: number,
    private seed: number,
    quality: number,
  ) {
    const chains = Array.from({ length: CHAINS }, () => new KitChain(rate));
    this.stage = {
      rate,
      chains,
      pool: new VoicePool(rate, VOICES),
      sounds: this.sounds,
      step: 16,
      tuning: 440,
      solo: null,
      patient: false,
      keys: new Set(),
    };
    this.hold = new Hold(rate);
    this.setQuality(quality);
  }

  /** Frames handed out so far. */
  get frame(): number {
    return this.blockFrame - this.cutter.spare;
  }

  /** 0 performance to 3 maximum; any other number reads as 2. */
  setQuality(quality: number): void {
    this.stage.step = QUALITY_STEPS[quality] ?? QUALITY_STEPS[2];
  }

  /** Puts a kit on a deck, or its edited version in place of the one there. `whole` ends the previews on it. */
  stageKit(program: KitProgram, whole = false): void {
    const deck = this.deckOf(program.kit);
    if (deck) {
      deck.adopt(program, whole);
      return;
    }
    const added = new Deck(program, this.stage, this.blockFrame, this.seed);
    added.setBypass(this.bypass);
    this.decks.push(added);
  }

  dropKit(kit: number): void {
    this.deckOf(kit)?.leave();
    this.decks = this.decks.filter((deck) => deck.kit !== kit);
  }

  /** Whether a kit still sounds; one that is gone does not. */
  isKitQuiet(kit: number): boolean {
    return this.deckOf(kit)?.idle ?? true;
  }

  /** Leaves every kit's master chain out; sends and output gains stay. */
  setBypass(on: boolean): void {
    this.bypass = on;
    for (const deck of this.decks) deck.setBypass(on);
  }

  /**
   * For a render: lets only these tracks be heard, null for all. The others still choke them and drive their compressors, and cost
   * nothing where they do neither. `keys` are those that steps listen to, which no track's own settings tell.
   */
  solo(tracks: readonly number[] | null, keys: readonly number[]): void {
    this.stage.solo = tracks && new Set(tracks);
    this.stage.patient = true;
    this.stage.keys = new Set(keys);
    for (const deck of this.decks) deck.route();
  }

  /** Frames by which a kit comes late: its limiter's lookahead. */
  latencyOf(kit: number): number {
    return this.deckOf(kit)?.latency ?? 0;
  }

  /** To be called after sounds were put into `sounds` or dropped from it. */
  resolveSounds(): void {
    for (const deck of this.decks) deck.resolveSounds();
  }

  /** Makes a step's own sound ahead of its first trigger. Answers false as long as there is more to make. */
  prepareStep(track: number, override: VoiceOverride): boolean {
    return this.trackOf(track)?.prepareStep(override) ?? true;
  }

  post(
    frame: number,
    kind: EventKind,
    a = 0,
    b = 0,
    c = 0,
    d = 0,
    e = 0,
    f = 0,
    attachment: Attachment = null,
  ): boolean {
    if (kind === EVENT.position) this.deckOf(a)?.foretell(frame, b, c, d !== 0, attachment as PatternLanes | null);
    return this.queue.post(frame, kind, a, b, c, d, e, f, attachment);
  }

  /**
   * Between two blocks: what is due acts, but for notes. While the stream sleeps somebody may turn knobs for long, and an
   * end that found no room would leave its note hanging.
   */
  catchUp(): void {
    const { queue } = this;
    queue.sift((event) => {
      if (queue.frames[event] > this.blockFrame || NOTES.has(queue.kinds[event])) return true;
      this.act(event, 0);
      return false;
    });
  }

  /** Drops the notes that wait together with their ends. */
  dropTaps(): void {
    const { kinds, args } = this.queue;
    const begun = new Set<number>();
    const taps = new Set<number>();
    this.queue.sift((event) => {
      const handle = args[event * EVENT_ARGS + 1];
      if (kinds[event] === EVENT.noteOn) begun.add(handle);
      if (kinds[event] === EVENT.noteOff && begun.has(handle)) taps.add(handle);
      return true;
    });
    const isNote = (event: number) => kinds[event] === EVENT.noteOn || kinds[event] === EVENT.noteOff;
    this.queue.sift((event) => !(isNote(event) && taps.has(args[event * EVENT_ARGS + 1])));
  }

  private deckOf(kit: number): Deck | null {
    for (const deck of this.decks) if (deck.kit === kit) return deck;
    return null;
  }

  private deckWith(track: number): Deck | null {
    for (const deck of this.decks) if (deck.has(track)) return deck;
    return null;
  }

  private trackOf(track: number): Track | null {
    return this.deckWith(track)?.trackOf(track) ?? null;
  }

  /**
   * A parameter of a track as lanes and modulators move it now, or with a frame, as lanes will have moved it there: for the
   * arpeggiator and for MIDI controllers, which are named by their wire ids. No number when the track has no such parameter.
   */
  value(track: number, paramId: number, frame = -1, lanes?: PatternLanes | null, beat?: number): number {
    const deck = this.deckWith(track);
    const found = deck?.trackOf(track);
    if (!deck || !found) return Number.NaN;
    const slot = slotOfParam(found, paramId);
    if (slot < 0) return Number.NaN;
    return frame < 0 ? found.values[slot] : deck.valueAt(found, slot, frame, lanes, beat);
  }

  /** All that sound, of whichever track and kit. */
  get voices(): readonly Voice[] {
    return this.stage.pool.sounding;
  }

  /** The largest sample of a track behind Level and Pan since the last question. */
  takeTrackPeak(track: number): number {
    const strip = this.trackOf(track)?.strip;
    if (!strip) return 0;
    const { peak } = strip;
    strip.peak = 0;
    return peak;
  }

  /** Lets a picture listen to each oscillator of every note that a track starts from now on. */
  tap(track: number, tap: OscillatorTap | null): void {
    const found = this.trackOf(track);
    if (found) found.tap = tap;
  }

  isQuiet(): boolean {
    if (this.queue.size > 0) return false;
    for (const deck of this.decks) if (!deck.idle) return false;
    return true;
  }

  render(left: Float32Array, right: Float32Array, frames: number): void {
    this.cutter.render(left, right, frames);
  }

  /**
   * Keeps a chain in hand for the next kit. Making one takes longer than a block may, so it is done by halves, each on a
   * block in which the kit that took the last one has no tracks to take over.
   */
  private stockUp(): void {
    const { chains, rate } = this.stage;
    if (chains.length > 0) return;
    for (const deck of this.decks) if (deck.arriving) return;
    if (this.reverb === null) this.reverb = new ReverbBus(rate);
    else {
      chains.push(new KitChain(rate, this.reverb));
      this.reverb = null;
    }
  }

  /** A knob may have made voices heavier that were light when they began. */
  private weigh(): void {
    const { pool, rate } = this.stage;
    for (const voice of pool.sounding) voice.weigh();
    lighten(pool.sounding, null, Math.floor(FADE_SECONDS * rate));
  }

  private renderBlock(): void {
    const { decks, queue, hold } = this;
    const { left, right } = this.cutter;
    if (this.blockFrame % (16 * BLOCK) === 0) this.stockUp();
    if (this.blockFrame % (4 * BLOCK) === 0) this.weigh();
    const end = this.blockFrame + BLOCK;
    for (const deck of decks) deck.begin();
    while (queue.nextFrame() < end) {
      const event = queue.take();
      this.act(event, Math.max(0, Math.floor(queue.frames[event]) - this.blockFrame));
      queue.attachments[event] = null;
    }
    hold.begin();
    for (const deck of decks) if (deck.finish()) hold.add(deck.outLeft, deck.outRight);
    hold.end(left, right, !this.bypass);
    this.blockFrame = end;
  }

  private act(event: number, at: number): void {
    const { args, kinds, attachments } = this.queue;
    const first = event * EVENT_ARGS;
    const a = args[first];
    const b = args[first + 1];
    const c = args[first + 2];
    const d = args[first + 3];
    switch (kinds[event]) {
      case EVENT.noteOn: {
        const flags = args[first + 4];
        const override = attachments[event] as VoiceOverride | null;
        this.deckWith(a)?.noteOn(a, at, b, c, d, flags, args[first + 5], override);
        return;
      }
      case EVENT.noteOff:
        this.deckWith(a)?.noteOff(a, at, b);
        return;
      case EVENT.releaseAll:
        for (const deck of this.decks) if (a === 0 || deck.kit === a) deck.releaseAll(at, b);
        return;
      case EVENT.cutTrack:
        this.deckWith(a)?.cutTrack(a, at);
        return;
      case EVENT.panic:
        for (const deck of this.decks) deck.panic(at);
        return;
      case EVENT.cutTails:
        for (const deck of this.decks) if (a === 0 || deck.kit === a) deck.cutTails();
        return;
      case EVENT.param:
        this.preview(a, at, b, c, d);
        return;
      case EVENT.touch: {
        const track = this.trackOf(a);
        const slot = track ? slotOfParam(track, b) : -1;
        if (!track || slot < 0) return;
        track.advance(at);
        track.dials.touch(slot, c !== 0);
        return;
      }
      case EVENT.untouch:
        for (const deck of this.decks) deck.untouch(at);
        return;
      case EVENT.kitFx:
        this.deckOf(a)?.setFx(b, c);
        return;
      case EVENT.lfoRestart:
        this.deckWith(a)?.restartLfos(a, at);
        return;
      case EVENT.bend: {
        const track = this.trackOf(a);
        if (!track || !Number.isFinite(b)) return;
        track.advance(at);
        track.bend = Math.min(1, Math.max(-1, b));
        return;
      }
      case EVENT.position:
        this.deckOf(a)?.position(
          at,
          b,
          c,
          d !== 0,
          args[first + 4] !== 0,
          args[first + 5],
          attachments[event] as PatternLanes | null,
        );
        return;
      case EVENT.turn:
        this.deckOf(a)?.expect(at, b, c, attachments[event] as PatternLanes | null);
        return;
      case EVENT.seed:
        this.seed = a;
        for (const deck of this.decks) deck.reseed(a);
    }
  }

  private preview(number: number, at: number, paramId: number, value: number, ramp: number): void {
    const track = this.trackOf(number);
    const slot = track ? slotOfParam(track, paramId) : -1;
    if (!track || slot < 0 || !Number.isFinite(value)) return;
    track.advance(at);
    track.dials.preview(slot, fitted(slot, value), ramp, this.blockFrame + at);
  }
}

/** A controller of a MIDI track has its slot behind the voice's. */
function slotOfParam(track: Track, paramId: number): number {
  const slot = slotOfId(paramId);
  if (slot >= 0) return slot;
  const at = track.program.controllers.indexOf(paramId);
  return at < 0 ? -1 : SLOT_COUNT + at;
}
