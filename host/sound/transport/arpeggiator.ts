// One track's arpeggiator: plays the notes that are open on the track one after the other. It runs on the pattern's grid
// while the track plays there, else on a beat of its own that begins with the first key.

import { ARP_RATE_RATIOS, type Pad, type PatternId, type VoiceOverride } from '../../../vocabulary/index';
import { hash32 } from '../maths';
import { type Clock, frameOf } from './clock';
import { cellPlace, cellTime } from './grid';
import type { Notes } from './notes';
import type { Score } from './score';
import { type ArpSettings, type ArpValueName, stepPlay, trackPlay } from './track';

/** Every rate is a whole number of these parts of a cell, so that ticks and cells that belong together coincide. */
const PARTS = 48;
/** Frames by which two moments may differ and still be the same one. */
const NEAR = 0.25;
/** The same in ticks: steps lie on ticks and on quarters of them, and must land on one side for good. */
const EXACT = 1e-6;
/** The least time between two hits: quicker ones would be a tone, and a cell may be as short as a thousandth of a frame. */
const LEAST_SECONDS = 0.001;
const ROOM = 64;

interface OpenNote {
  /** Who ends it: a live note's handle, 0 for a step's. */
  readonly source: number;
  readonly pitch: number;
  readonly velocity: number;
  /** Whose transpose and scale count; null for where the music is. */
  readonly pattern: PatternId | null;
  /** Moments of its beginning and its end; endless while a key is held. */
  start: number;
  end: number;
  played: boolean;
}

/** What it asks for whenever it plays: all of that may change under held notes. */
export interface ArpScene {
  readonly seed: number;
  /** A value as lanes and modulators leave it at a frame. */
  arpValue(track: number, name: ArpValueName, stored: number, frame: number): number;
  /** The note that is heard for one of the track's. */
  heardNote(pad: Pad, pattern: PatternId | null, note: number): number;
  /** Length of a cell while the track is on no grid. */
  cellFrames(pad: Pad): number;
}

export class Arpeggiator {
  private settings: ArpSettings;
  private override: VoiceOverride | null = null;
  private readonly open: OpenNote[] = [];
  /** Moment of the next tick; endless while there is nothing to play. */
  private next = Number.POSITIVE_INFINITY;
  /** Its number: on the grid counted from the pattern's top in parts of a cell, else from the first note. */
  private part = 0;
  /** Moment from which it has run on the grid: the first tick may come late, but not before. */
  private joined = 0;
  /** On the grid anew, it has to find its place there first. */
  private astray = false;
  /** Moment of the last tick. */
  private last = Number.NEGATIVE_INFINITY;
  /** The frame at which its settings are read. */
  private at = 0;
  private ticks = 0;
  private step = 0;
  private readonly least: number;
  private readonly order = new Int16Array(ROOM * 8);
  private readonly sorted: OpenNote[] = [];

  private hits = 0;
  private hitAt = 0;
  private hitFrames = 0;
  private hitGate = 1;
  private hitPitch = 0;
  private hitPattern: PatternId | null = null;
  private hitVelocity = 0;

  private clock: Clock | null = null;
  private score: Score | null = null;

  constructor(
    public pad: Pad,
    private readonly notes: Notes,
    private readonly scene: ArpScene,
    private readonly rate: number,
  ) {
    this.settings = trackPlay(pad).arp;
    this.least = LEAST_SECONDS * rate;
  }

  get idle(): boolean {
    return this.open.length === 0 && this.hits === 0;
  }

  /** Keys are among what it plays, also when they have been let go. */
  get keyed(): boolean {
    for (let i = 0; i < this.open.length; i++) if (this.open[i].source !== 0) return true;
    return false;
  }

  /** The track as it is now, with what a step's override brings over it. */
  private take(pad: Pad, override: VoiceOverride | null): void {
    const settings = stepPlay(pad, override).arp;
    if (settings.sync && !this.settings.sync) this.astray = true;
    this.pad = pad;
    this.override = override;
    this.settings = settings;
  }

  /** On the pattern's grid with a clock and the track's score, on its own beat without. `leap`: the place has jumped. */
  follow(pad: Pad, clock: Clock | null, score: Score | null, frame: number, leap: boolean): void {
    if (pad !== this.pad) {
      this.take(pad, this.override);
      if (!this.settings.enabled) this.clear(true);
    }
    const joins = leap || this.astray || this.clock === null;
    const regrids = score?.cellBeats !== this.score?.cellBeats;
    this.clock = clock;
    this.score = score;
    if (!clock || !this.settings.sync || this.next === Number.POSITIVE_INFINITY) return;
    if (joins) this.join(frame);
    else if (regrids) this.join(frame, this.last);
    else this.next = Math.max(this.joined, this.partFrame(this.part));
  }

  /** Start and end in frames. The first note of a run starts the order anew. */
  add(
    pad: Pad,
    override: VoiceOverride | null,
    source: number,
    pitch: number,
    velocity: number,
    pattern: PatternId | null,
    start: number,
    end: number,
  ): void {
    this.take(pad, override);
    // The music may be in another kit by the first tick.
    this.scene.heardNote(pad, pattern, pitch);
    this.forget(start, true);
    if (this.open.length === ROOM) return;
    const first = this.open.length === 0;
    this.open.push({ source, pitch, velocity, pattern, start, end, played: false });
    if (!first) return;
    this.step = 0;
    this.ticks = 0;
    this.next = start;
    if (this.settings.sync && this.clock) this.join(start);
  }

  /** A key let go before its tick still plays once. */
  release(source: number, frame: number): void {
    for (const note of this.open) if (note.source === source) note.end = Math.min(note.end, frame);
  }

  /** Ends the notes of steps and of keys that have been let go, or with `all` every note, if begun before that moment. */
  clear(all: boolean, begun = Number.POSITIVE_INFINITY): void {
    for (let i = this.open.length - 1; i >= 0; i--) {
      const { source, start, end } = this.open[i];
      if (start < begun && (all || source === 0 || end < Number.POSITIVE_INFINITY)) this.open.splice(i, 1);
    }
    if (this.open.length === 0) this.next = Number.POSITIVE_INFINITY;
    this.hits = 0;
  }

  /** Forgets the keys that were pressed since that frame and let go. */
  dropTaps(since: number): void {
    for (let i = this.open.length - 1; i >= 0; i--) {
      const { source, start, end } = this.open[i];
      if (source !== 0 && start >= since && end < Number.POSITIVE_INFINITY) this.open.splice(i, 1);
    }
  }

  /** The music has gone on without this track: only keys that are down still feed it. */
  leave(): void {
    for (let i = this.open.length - 1; i >= 0; i--) {
      if (this.open[i].end < Number.POSITIVE_INFINITY) this.open.splice(i, 1);
    }
    if (this.open.length === 0) this.clear(true);
  }

  /** Another tempo moves the first tick, the ends of steps' notes and the hits left of a tick; keys last as they are held. */
  retime(now: number, move: (frame: number) => number): void {
    for (const note of this.open) {
      if (note.source !== 0) continue;
      if (note.start > now) note.start = move(note.start);
      if (note.end > now) note.end = move(note.end);
    }
    if (this.joined > now) this.joined = move(this.joined);
    if (!this.settings.sync || this.hitAt <= now) return;
    const after = move(this.hitAt + this.hitFrames);
    this.hitAt = move(this.hitAt);
    this.hitFrames = after - this.hitAt;
  }

  /** Plays everything before the moment `limit`. */
  run(limit: number): void {
    while (true) {
      if (this.hits > 0 && this.hitAt < this.next - NEAR) {
        if (this.hitAt >= limit) return;
        this.hit();
      } else if (this.next < limit) this.tick();
      else return;
    }
  }

  /** Under `arpHold` notes that have ended play on until another one comes. */
  private forget(frame: number, another: boolean): void {
    const { open } = this;
    if (this.settings.hold && !another) return;
    for (let i = open.length - 1; i >= 0; i--) {
      const note = open[i];
      const waits = note.source !== 0 && !note.played;
      if (note.end <= frame + NEAR && !waits) open.splice(i, 1);
    }
  }

  private value(name: ArpValueName): number {
    const stored = this.settings.values[name];
    if (this.settings.own?.has(name)) return stored;
    return this.scene.arpValue(trackPlay(this.pad).number, name, stored, this.at);
  }

  private whole(name: ArpValueName): number {
    return Math.floor(this.value(name) + 0.5);
  }

  private rateParts(): number {
    return Math.floor(ARP_RATE_RATIOS[this.whole('Rate')] * PARTS + 0.5);
  }

  private partFrame(part: number): number {
    const { steps, swing, cellBeats } = this.score!;
    return this.clock!.frameAt(cellTime(part / PARTS, steps, swing) * cellBeats);
  }

  /**
   * Within the first quarter of a tick it still sounds, late; after that the next one is waited for. So it is when the `last`
   * tick on other cells was so near that it stands for this one.
   */
  private join(frame: number, last = Number.NEGATIVE_INFINITY): void {
    const { steps, swing, cellBeats } = this.score!;
    this.at = frameOf(frame);
    this.astray = false;
    const parts = this.rateParts();
    const at = (cellPlace(this.clock!.beatAt(frame) / cellBeats, steps, swing) * PARTS) / parts;
    const tick = Math.floor(at + EXACT);
    const begun = this.partFrame(tick * parts);
    const owed = begun - last > (this.partFrame((tick + 1) * parts) - begun) / 2;
    const late = owed && at - tick < 0.25 - EXACT;
    this.part = (late ? tick : tick + 1) * parts;
    this.joined = frame;
    this.next = Math.max(frame, this.partFrame(this.part));
  }

  private tick(): void {
    const frame = this.next;
    this.last = frame;
    this.at = frameOf(frame);
    this.forget(frame, false);
    this.hits = 0;
    if (this.open.length === 0) {
      this.next = Number.POSITIVE_INFINITY;
      return;
    }
    let nth = this.ticks++;
    const soonest = frame + this.least;
    if (!this.settings.sync) this.next = frame + this.rate / this.value('RateHz');
    else {
      const parts = this.rateParts();
      if (this.clock) {
        nth = Math.floor(this.part / parts);
        this.part = (nth + 1) * parts;
        this.next = this.partFrame(this.part);
        if (this.next < soonest) this.join(soonest);
      } else this.next = Math.max(soonest, frame + (parts / PARTS) * this.scene.cellFrames(this.pad));
    }
    if (this.sounds(nth)) this.begin(frame);
  }

  /** The pulses, spread as evenly over the length as whole ticks allow. */
  private sounds(nth: number): boolean {
    const pulses = this.whole('Pulses');
    if (pulses === 0) return true;
    const length = this.whole('Length');
    const at = (nth - Math.floor(this.value('Shift') * length + 0.5)) * pulses;
    return ((at % length) + length) % length < pulses;
  }

  private begin(frame: number): void {
    const type = this.whole('Type');
    const length = this.arrange(type, this.whole('Octave'));
    if (length === 0) return;
    const turn = this.step++;
    const place = turn % length;
    const from = Math.floor(this.value('Rotation') * length + 1e-9);
    const draw = type === 4 ? hash32(this.scene.seed, trackPlay(this.pad).number, turn, 4) : turn + from;
    const chosen = this.order[draw % length];
    const octave = chosen >> 6;
    const note = this.sorted[chosen & 63];
    // Two fingers may be on one key.
    for (const one of this.open) if (one.pitch === note.pitch) one.played = true;

    const decay = this.value('Decay');
    const share = length === 1 ? 0 : place / (length - 1);
    const ramp = length === 1 ? 1 : decay >= 0 ? 1 - decay * share : 1 + decay * (1 - share);
    this.hits = Math.max(1, Math.min(this.whole('Ratchet'), Math.floor((this.next - frame) / this.least)));
    this.hitFrames = (this.next - frame) / this.hits;
    this.hitAt = frame;
    this.hitGate = Math.max(0.02, this.value('Gate'));
    this.hitPitch = note.pitch + 12 * octave;
    this.hitPattern = note.pattern;
    this.hitVelocity = note.velocity * this.value('Velocity') * ramp;
    this.hit();
  }

  private hit(): void {
    const start = this.hitAt;
    this.hits--;
    this.hitAt += this.hitFrames;
    const end = start + this.hitFrames * this.hitGate;
    // A gate of 1 must reach the next hit, or a mono track would sound a gap of one frame.
    const until = this.hitGate === 1 ? frameOf(this.hitAt) : end;
    const pitch = this.scene.heardNote(this.pad, this.hitPattern, this.hitPitch);
    this.notes.play(trackPlay(this.pad), pitch, this.hitVelocity, start, until, 0, this.override);
  }

  /** Fills `order` with the run through the notes and answers its length: a note's place, and its octave from bit 6 on. */
  private arrange(type: number, octaves: number): number {
    const { open, sorted, order } = this;
    sorted.length = 0;
    for (let i = 0; i < open.length; i++) this.sortIn(open[i], type !== 5);
    let length = 0;
    for (let octave = 0; octave < octaves; octave++) {
      for (let i = 0; i < sorted.length; i++) {
        if (sorted[i].pitch + 12 * octave <= 127) order[length++] = (octave << 6) | i;
      }
    }
    if (type === 1 || type === 3) {
      for (let i = 0, j = length - 1; i < j; i++, j--) {
        const first = order[i];
        order[i] = order[j];
        order[j] = first;
      }
    }
    if (type !== 2 && type !== 3) return length;
    // There and back, the ends sounding once.
    for (let i = length - 2; i > 0; i--) order[length++] = order[i];
    return length;
  }

  private sortIn(note: OpenNote, byPitch: boolean): void {
    const { sorted } = this;
    let at = sorted.length;
    for (let i = sorted.length - 1; i >= 0; i--) {
      if (sorted[i].pitch === note.pitch) return;
      if (byPitch && sorted[i].pitch > note.pitch) at = i;
    }
    sorted.push(note);
    for (let i = sorted.length - 1; i > at; i--) sorted[i] = sorted[i - 1];
    sorted[at] = note;
  }
}
