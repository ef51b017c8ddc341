// What plays, and when it moves on: the same object live, in renders, and without sound in the engine worker while there is
// no audio thread. It is driven block by block; between two blocks it takes commands and newer documents.

import {
  idToWire,
  type KitId,
  type PatternHead,
  type PatternId,
  type PlayheadTrail,
  type Project,
  type RowId,
  type SongRow,
  type TrackId,
} from '../../../vocabulary/index';
import { EVENT, type EventKind } from '../events';
import { hash32 } from '../maths';
import { type Clock, edgeOf, frameOf } from './clock';
import { Course } from './course';
import { Decks } from './decks';
import { Hands } from './hands';
import { Master } from './master';
import { Metronome } from './metronome';
import { MIDI_OUT_SETTINGS, type MidiOutSettings } from './midi_out';
import { type MidiOut, Notes, Outlet, type Sink } from './notes';
import { Place } from './place';
import { Recorder } from './recorder';
import { type Line, Sequencer } from './sequencer';
import {
  afterPattern,
  afterRow,
  type Follower,
  patternOf,
  placeAt,
  placeOfRemoved,
  placeOfRow,
  rowStart,
  rowTempo,
  viewedPattern,
  withPattern,
} from './song';

/** So long before its end a pass tells where the music will go on. */
const TURN_SECONDS = 0.01;

/** A stretch of the music at one tempo. */
export interface Pass {
  /** The exact moment at which it begins, and the frame behind its last. */
  readonly frame: number;
  readonly end: number;
  /** Quarter notes from the top of the whole. */
  readonly beat: number;
  readonly bpm: number;
  readonly kit: KitId;
}

/** Where the music will go on. */
export interface Turn {
  readonly frame: number;
  readonly beat: number;
  readonly pattern: PatternId;
}

/** How another machine has the music begin: nobody counts in. */
export interface Led {
  /** Beats of it that are over already, or below 0 are left until it begins. */
  readonly into: number;
  /** Frames since it gave the start. */
  readonly late: number;
}

export class Transport {
  readonly clock: Clock;
  readonly outlet: Outlet;
  readonly notes: Notes;
  readonly sequencer: Sequencer;
  readonly recorder: Recorder;
  readonly metronome: Metronome;
  readonly hands: Hands;
  readonly master: Master;

  /** First frame of the next block. */
  now = 0;
  /** Frame of the stream on which this transport began. */
  origin = 0;
  project: Project | null = null;
  gen = 0;
  /** Newest command applied. */
  fence = 0;
  /** Grows whenever the kits in use may be others. */
  moves = 0;

  // Shared with the rooms beside this one: what follows a master, what runs ahead, and what the page is told.
  readonly course: Course;
  /** A block has rendered since the start: only then does the run count as playing. */
  confirmed = false;
  /** The row from which a song will play. */
  pointer: RowId | null = null;
  readonly decks: Decks;
  /** The jump that lies just ahead, if any. */
  turn: Turn | null = null;
  midiOut: MidiOutSettings = MIDI_OUT_SETTINGS;
  /** From this frame on instruments have the programs that they were sent last. */
  patched = Number.NEGATIVE_INFINITY;

  /** Clicks lead to the first beat. */
  private countsIn = false;
  /** Rows last exactly what they say: one track alone loops over its own beats, whole sixteenths or not. */
  private exact = false;
  private idleKit: KitId | null = null;
  private idleTempo = 0;
  /** The music has ended and no key was played since: what rings on keeps the tempo it was played in. */
  private ringsOut = false;

  constructor(
    readonly rate: number,
    private readonly sink: Sink,
    private readonly seed: number,
  ) {
    this.course = new Course(rate);
    this.clock = this.course.clock;
    this.decks = new Decks(sink, rate, this.course);
    this.outlet = new Outlet(sink);
    this.outlet.beatAt = (frame) => (this.place ? this.place.played + this.clock.beatAt(frame) - this.place.from : 0);
    this.notes = new Notes(this.outlet);
    this.sequencer = new Sequencer(this.notes, sink, this.course, rate);
    this.recorder = new Recorder(sink, this.clock, this.sequencer, rate, () =>
      this.runsOn() ? Number.POSITIVE_INFINITY : this.place!.end,
    );
    this.sequencer.runsOn = () => this.runsOn();
    this.metronome = new Metronome(rate);
    this.hands = new Hands(this);
    this.master = new Master(this);
  }

  /** Null while nothing plays. */
  get place(): Place | null {
    return this.course.place;
  }

  get playing(): boolean {
    return this.place !== null;
  }

  get playingPattern(): PatternHead | null {
    return this.place?.pattern ?? null;
  }

  /** Beats since the playing pattern was entered; 0 while nothing plays. */
  get beat(): number {
    return this.place && !this.course.starting ? Math.max(this.place.from, this.clock.beatAt(this.now)) : 0;
  }

  /** Quarter notes since the start at a frame, as far as the tempo holds. */
  travelledAt(frame: number): number {
    return this.course.travelled + this.clock.beatAt(frame) - this.course.span.from;
  }

  /**
   * Where a master that has named a place will be at the end of the pass, in quarter notes from the top of the arrangement;
   * null where the music comes there by itself.
   */
  private get goal(): number | null {
    const { located, place, behind } = this.course;
    if (!located || !place) return null;
    const length = place.end - place.from;
    const played = place.played + length;
    // What was added up must not lie a hair before the row that it means.
    const goal = Math.round((located.beats + behind + played - located.at) * 1e6) / 1e6;
    const off = place.row ? goal - rowStart(this.project!, place.rowPlace).beats - played : goal % length;
    return Math.abs(off) < 1e-6 ? null : goal;
  }

  /** The row that a running song was asked to go on with. */
  get queued(): RowId | null {
    const { project, goal, place } = this;
    if (goal === null || !place?.row || !project) return this.course.queued;
    return project.song[placeAt(project, goal)]?.id ?? null;
  }

  get viewed(): PatternHead | null {
    return viewedPattern(this.project);
  }

  // Staging

  /** Takes the document as it is now. `replaced`: it is another project, and nothing of the old one may go on. */
  stage(document: Project, gen: number, replaced = false): void {
    if (replaced) this.forget();
    const before = this.project;
    // A song plays the pass of a deleted pattern to its end.
    const project = before && this.place?.row ? withPattern(document, this.place.pattern, before) : document;
    this.project = project;
    this.gen = gen;
    this.moves++;
    this.metronome.tuning = project.info.baseTuning;
    if (placeOfRow(project, this.pointer) < 0) this.pointer = null;
    if (placeOfRow(project, this.course.queued) < 0) this.course.queued = null;
    if (!patternOf(project, this.course.cue)) this.course.cue = null;
    this.hands.staged(project);
    this.sequencer.drop((track) => this.hands.kitOf(track) === null, this.now);
    if (this.place) this.restage(project, this.place, before);
    this.pace(this.now);
  }

  private forget(): void {
    if (this.place) this.halt(this.now);
    this.hands.releaseAll();
    this.sequencer.clearArps(true);
    this.recorder.forget();
    this.sink.post(this.now, EVENT.releaseAll, 0, Math.floor(0.005 * this.rate));
    this.pointer = null;
    this.ringsOut = false;
    this.course.kits = [];
  }

  /** An edit is heard from the next block on, without a break. */
  private restage(project: Project, place: Place, before: Project | null): void {
    const { row } = place;
    const rowPlace = placeOfRow(project, row?.id ?? null);
    if (rowPlace >= 0) {
      place.row = project.song[rowPlace];
      place.rowPlace = rowPlace;
    } else if (row && before) place.rowPlace = placeOfRemoved(project, before.song, place.rowPlace);
    const pattern = patternOf(project, place.pattern.id);
    if (!pattern) {
      const viewed = viewedPattern(project);
      if (row) this.moveOn(this.now);
      else if (viewed) this.enter(viewed, null, this.now);
      return;
    }
    const { pattern: old } = place;
    place.pattern = pattern;
    if (pattern.patternBeats !== old.patternBeats) {
      place.resize(this.course.span.from);
      // Where the music was about to turn it may go on.
      this.turn = null;
    }
    this.takeKit(pattern.kitId, this.now);
    this.load(this.now);
    const lanes = project.lanes[pattern.id];
    if (this.keepTempo(place) || pattern.kitId !== old.kitId || lanes !== before?.lanes[pattern.id])
      this.tell(this.now);
  }

  private tempoOf(place: Place): number {
    return this.course.tempo || place.bpm;
  }

  /** Whether the tempo has changed. */
  private keepTempo(place: Place): boolean {
    const bpm = this.tempoOf(place);
    if (bpm === this.clock.bpm) return false;
    this.stretch(this.now, bpm);
    this.clock.start(this.now, this.clock.beatAt(this.now), bpm);
    this.pace(this.now);
    return true;
  }

  /** At another tempo all that lies ahead of the moment is as many beats away as before. */
  protected stretch(moment: number, bpm: number): void {
    const factor = this.clock.bpm / bpm;
    this.sequencer.retime(moment, (frame) => moment + (frame - moment) * factor);
  }

  /** The tempo of what plays may be another one. */
  retime(): void {
    if (!this.place) return;
    this.moves++;
    if (this.keepTempo(this.place)) this.tell(this.now);
  }

  protected load(frame: number): void {
    const { pattern, row, transpose } = this.place!;
    const before = this.sequencer.lines;
    this.sequencer.load(this.project!, pattern, row, transpose);
    this.hush(before, frame);
  }

  protected hush(before: readonly Line[], frame: number): void {
    this.sequencer.hush(before, frame);
  }

  /** Tells the core where the lanes and everything in step with the music are. */
  private tell(frame: number): void {
    const place = this.place;
    this.turn = null;
    if (!place || this.course.starting) return;
    const beat = Math.max(place.from, this.clock.beatAt(frame));
    const lead = place.before + place.played - place.from;
    const kit = idToWire(place.pattern.kitId);
    const lanes = this.project?.lanes[place.pattern.id] ?? null;
    this.sink.post(frame, EVENT.position, kit, beat, this.clock.bpm, 1, this.course.span.leap ? 1 : 0, lead, lanes);
  }

  /** What only keys play has a tempo too: that of the music, or while it rests that of the pattern on screen. */
  private pace(frame: number): void {
    const { viewed, project, place } = this;
    if (!viewed || !project) return;
    const bpm = place ? this.clock.bpm : viewed.bpm;
    this.sequencer.pace(project, viewed, bpm);
    if (!place && this.ringsOut) return;
    if (viewed.kitId === place?.pattern.kitId) {
      this.idleKit = null;
      return;
    }
    if (viewed.kitId === this.idleKit && bpm === this.idleTempo) return;
    this.idleKit = viewed.kitId;
    this.idleTempo = bpm;
    this.sink.post(frame, EVENT.position, idToWire(viewed.kitId), 0, bpm);
  }

  /** Keys are about to play. */
  wake(): void {
    if (!this.ringsOut) return;
    this.ringsOut = false;
    this.pace(this.now);
  }

  /** The kits to keep ready: the one that plays, the one on screen, and the one that comes next. */
  kits(): KitId[] {
    const kits = [this.place?.pattern.kitId, this.viewed?.kitId, ...this.course.kits];
    const next = this.place ? this.follower() : null;
    // A row that is repeated may have got another pattern.
    const row = next?.kind === 'row' ? next.row : next?.kind === 'again' ? this.place?.row : null;
    kits.push(patternOf(this.project, next?.kind === 'pattern' ? next.pattern : (row?.pattern ?? null))?.kitId);
    return [...new Set(kits)].filter((kit): kit is KitId => kit !== undefined);
  }

  /** The kits behind a deck's number on the wire. */
  kitsOn(deck: number): readonly KitId[] {
    const viewed = this.viewed?.kitId;
    const playing = this.place?.pattern.kitId;
    if (deck === -1) return playing ? [playing] : viewed ? [viewed] : [];
    if (deck === -2) return viewed ? [viewed] : [];
    if (deck === 2) return playing && viewed && viewed !== playing ? [viewed] : [];
    return this.course.kits;
  }

  // Straight to the core

  /** Tells the core something about a track; one that is gone is told nothing. */
  tellTrack(track: TrackId, kind: EventKind, a: number, b: number, c: number, at = 0): void {
    if (this.hands.kitOf(track)) this.sink.post(Math.max(this.now, at), kind, idToWire(track), a, b, c);
  }

  tellKit(kit: KitId, kind: EventKind, a: number, b: number): void {
    this.sink.post(this.now, kind, idToWire(kit), a, b);
  }

  // Play and Stop

  /** The song from the pointer, when there is one and it is asked for; else the pattern on screen. */
  play(song: boolean, led: Led | null = null): void {
    const { project } = this;
    if (this.place || !project) return;
    const row = song ? project.song[Math.max(0, placeOfRow(project, this.pointer))] : undefined;
    const pattern = row ? patternOf(project, row.pattern) : (this.master.patternIn(project) ?? this.viewed);
    if (!pattern) return;
    this.master.forget();
    this.master.offset = led && led.into * 4;
    this.moves++;
    this.course.queued = null;
    this.course.cue = null;
    this.recorder.untouch(this.now);
    const seed = hash32(this.seed, this.course.plays++, 0, 0);
    this.sink.post(this.now, EVENT.seed, seed);
    this.sequencer.restart(seed);
    this.course.entries.clear();
    this.course.behind = 0;
    this.confirmed = false;
    this.course.starting = true;

    const { timeSigNum, timeSigDen } = project.info;
    const countsIn = this.metronome.leading && this.recorder.armed && !led;
    const into = led?.into ?? 0;
    const lead = countsIn ? (timeSigNum * 4) / timeSigDen : Math.max(0, -into);
    const bpm = this.course.tempo || (row ? rowTempo(project, row) : pattern.bpm);
    const first = this.now - (led?.late ?? 0) + lead * this.clock.framesFor(bpm);
    if (row) this.enterRow(row, first);
    else this.enter(pattern, null, first);
    this.countsIn = countsIn;
    if (into > 0) this.skip(into, first);
    this.recorder.enter(pattern.id, this.place!.from, first, countsIn);
  }

  /** Begins so far into the row or pattern that has been entered. */
  private skip(beats: number, moment: number): void {
    const place = this.place!;
    let left = beats;
    while (left >= place.end - place.from) {
      left -= place.end - place.from;
      place.repeat();
    }
    const { span } = this.course;
    span.from = place.from + left;
    span.leap = true;
    this.clock.start(moment, span.from, this.clock.bpm);
    this.tell(frameOf(moment));
  }

  stop(): void {
    this.master.forget();
    if (this.place) this.halt(this.now);
  }

  stopToTop(): void {
    this.stop();
    this.pointer = null;
    this.hands.releaseAll();
    this.sequencer.clearArps(true);
    this.notes.release(0, this.now);
    this.outlet.played.clear();
    this.sink.post(this.now, EVENT.panic);
    this.outlet.atOnce.push({ kind: 'panic', frame: this.now });
  }

  /** What every stop has in common. The pointer stays on the row that played. */
  halt(moment: number): void {
    const place = this.place!;
    const frame = frameOf(moment);
    if (place.row) this.pointer = place.row.id;
    this.course.cue = null;
    this.course.queued = null;
    this.recorder.rest(moment);
    this.recorder.untouch(frame);
    // Latches end first: an arpeggiator that runs on without its keys would keep theirs.
    this.hands.stopped();
    this.sequencer.clearArps(false);
    this.notes.release(0, frame);
    this.sequencer.unload();
    this.metronome.silence();
    if (!this.course.starting) this.depart({ kind: 'stop', frame });
    this.course.located = null;
    this.sink.post(frame, EVENT.position, idToWire(place.pattern.kitId), 0, this.clock.bpm);
    this.course.behind = this.course.travelled;
    this.course.place = null;
    this.turn = null;
    this.idleKit = null;
    this.ringsOut = true;
    this.moves++;
    this.pace(frame);
  }

  /** Cues a pattern for the next boundary, or drops the cue. A song and a stopped transport take none. */
  queuePattern(pattern: PatternId | null): void {
    if (!this.place || this.place.row) return;
    if (pattern && !patternOf(this.project, pattern)) return;
    this.course.cue = pattern;
    this.moves++;
  }

  /** Null stands for the first row. A running song takes it as a jump for the end of its pass. */
  setSongPointer(row: RowId | null): void {
    if (row && placeOfRow(this.project, row) < 0) return;
    if (this.place?.row) {
      this.course.queued = row ?? this.project?.song[0]?.id ?? null;
      // Whichever came last: a master's position would go on somewhere inside this row.
      this.course.located = null;
    } else this.pointer = row;
    this.master.forget();
    this.moves++;
  }

  /** The pattern goes on from the same place, without anything the row has laid over it. */
  leaveSongMode(): void {
    const place = this.place;
    if (!place?.row) return;
    this.pointer = place.row.id;
    place.leaveRow(Math.max(this.course.span.from, this.clock.beatAt(this.now)));
    this.course.queued = null;
    this.moves++;
    this.load(this.now);
    this.keepTempo(place);
    this.tell(this.now);
  }

  /**
   * The view has forgotten all its fingers, and does so only while it believes that the music plays: a master may have told
   * it before the first pulse. That the kit is another one is in the document already.
   */
  handoverToKit(): void {
    this.hands.releaseAll();
  }

  // Moving on

  /** Everything that happens in the next `frames` frames. */
  advance(frames: number): void {
    const to = this.now + frames;
    const edge = edgeOf(to);
    while (this.place) {
      if (this.course.starting && this.clock.frameAt(this.place.from) < edge) this.begin();
      const turn = this.clock.frameAt(this.place.end);
      if (turn >= edge) {
        this.playTo(this.clock.beatAt(edge));
        break;
      }
      this.playTo(this.place.end);
      this.moveOn(turn);
    }
    this.sequencer.playLoose(this.now, edge);
    this.hands.advance(edge);
    this.notes.flush(to);
    if (this.place) this.lookAhead(this.place, frames);
    this.now = to;
    if (this.place) this.confirmed = true;
  }

  /** Whether the end of the pass, or of a count-in, is so near that others have to hear of it. */
  private lookAhead(place: Place, frames: number): void {
    const moment = this.clock.frameAt(this.course.starting ? place.from : place.end);
    const left = moment - TURN_SECONDS * this.rate - edgeOf(this.now);
    if (left < 0 || left >= frames) return;
    if (this.course.starting) this.turn = { frame: frameOf(moment), beat: place.from, pattern: place.pattern.id };
    else this.announce(place);
  }

  /** The music will go on elsewhere. In the same kit the core has to hear of it: lanes take their time to get there. */
  private announce(place: Place): void {
    const next = this.follower();
    if (next.kind === 'again' && !place.row) return;
    const row = next.kind === 'row' ? next.row : next.kind === 'again' ? place.row : null;
    const pattern = patternOf(this.project, next.kind === 'pattern' ? next.pattern : (row?.pattern ?? null));
    if (!pattern) return;
    const goesOn = next.kind === 'again' && pattern.id === place.pattern.id;
    const beat = goesOn ? place.nextFrom : new Place(pattern, row, 0, 0, 0, this.exact).from;
    if (goesOn && beat === place.end) return;
    const end = this.clock.frameAt(place.end);
    const frame = frameOf(end - TURN_SECONDS * this.rate);
    this.turn = { frame: frameOf(end), beat, pattern: pattern.id };
    if (pattern.kitId !== place.pattern.kitId) return;
    const frames = this.turn.frame - frame;
    const lanes = this.project?.lanes[pattern.id] ?? null;
    this.sink.post(frame, EVENT.turn, idToWire(pattern.kitId), frames, beat, 0, 0, 0, lanes);
  }

  private begin(): void {
    const place = this.place!;
    this.course.starting = false;
    // Behind a master it may be over, and the first note overdue: the kit's programs go ahead of that.
    const top = frameOf(this.clock.frameAt(place.from));
    const frame = Math.max(this.now, top);
    this.depart({ kind: 'patch', frame: top, kit: place.pattern.kitId });
    this.depart({ kind: 'start', frame });
    this.tell(frame);
  }

  /** To outside instruments: only the transport that runs ahead of this one speaks to them. */
  protected depart(_event: MidiOut): void {}

  protected playTo(beat: number): void {
    const { span } = this.course;
    const place = this.place!;
    this.clicks(place, beat);
    if (beat <= span.from) return;
    span.to = beat;
    span.end = place.end;
    this.sequencer.play(span);
    span.from = beat;
    span.leap = false;
  }

  /** On each beat of the meter since the row or pattern was entered that falls into this block. */
  private clicks(place: Place, to: number): void {
    const { metronome, clock, now, countsIn } = this;
    const { timeSigNum, timeSigDen } = this.project!.info;
    const beats = 4 / timeSigDen;
    const top = place.from - place.played;
    const isOn = metronome.enabled && this.recorder.armed;
    for (let n = Math.ceil((clock.beatAt(edgeOf(now)) - top) / beats - 1e-6); top + n * beats < to; n++) {
      const frame = frameOf(clock.frameAt(top + n * beats));
      if (frame >= now && (n < 0 ? countsIn : isOn)) metronome.click(frame, n % timeSigNum === 0);
    }
  }

  private follower(): Follower {
    const { project, place } = this;
    const passes = place!.passes + 1;
    if (!place!.row) return afterPattern(project!, place!.pattern.id, passes, this.course.cue);
    return afterRow(project!, { row: place!.row.id, place: place!.rowPlace, passes }, this.queued);
  }

  /** The moment behind which nothing follows: Infinity while the music goes on. */
  get ending(): number {
    return this.place && this.follower().kind === 'stop'
      ? this.clock.frameAt(this.place.end)
      : Number.POSITIVE_INFINITY;
  }

  /** Whether the tracks will run on past the end of this pass as if there were none. */
  private runsOn(): boolean {
    const place = this.place!;
    if (this.follower().kind !== 'again') return false;
    return place.row === null
      ? this.goal === null
      : place.row.pattern === place.pattern.id && place.nextFrom === place.end;
  }

  /** The end of a pass. */
  protected moveOn(moment: number): void {
    const place = this.place!;
    const next = this.follower();
    const { course, goal } = this;
    course.located = null;
    // A cue for the pattern that plays is spent without a restart.
    course.cue = null;
    // It has come, or was called off at the last moment.
    this.turn = null;
    this.moves++;
    if (next.kind === 'again') this.repeat(place, moment, goal !== null);
    else if (next.kind === 'row') this.enterRow(next.row, moment);
    else if (next.kind === 'pattern') this.enter(patternOf(this.project, next.pattern)!, null, moment);
    else {
      const ended = place.row !== null;
      this.halt(moment);
      if (ended) this.pointer = null;
    }
    if (goal !== null && this.place) this.join(this.place, goal, moment);
    this.recorder.settle();
  }

  /** What has just been entered goes on where the master is. */
  private join(place: Place, goal: number, moment: number): void {
    const { course } = this;
    const { pattern, row, rowPlace, from, end } = place;
    const into = row ? goal - rowStart(this.project!, rowPlace).beats : goal % (end - from);
    // The run itself counts on, and with it what is in step with its patterns.
    course.behind -= into;
    if (!row) place.before -= into;
    this.skip(into, moment);
    this.recorder.enter(pattern.id, course.span.from, moment);
  }

  private repeat(place: Place, moment: number, jumps: boolean): void {
    const pattern = patternOf(this.project, place.row?.pattern ?? null);
    if (pattern && pattern.id !== place.pattern.id) {
      this.enter(pattern, place.row, moment, place.passes + 1);
      return;
    }
    const leaps = jumps || place.nextFrom !== place.end;
    if (leaps) this.recorder.leave(moment);
    place.repeat();
    this.clock.start(moment, place.from, this.clock.bpm);
    if (!leaps) return;
    this.recorder.enter(place.pattern.id, place.from, moment);
    this.leap(place);
    this.tell(frameOf(moment));
  }

  private leap({ from }: Place): void {
    this.course.span.from = from;
    this.course.span.leap = true;
  }

  private enterRow(row: SongRow, moment: number): void {
    const pattern = patternOf(this.project, row.pattern) ?? this.viewed;
    if (pattern) this.enter(pattern, row, moment);
  }

  /** All tracks start at the top, or where the row says. */
  private enter(pattern: PatternHead, row: SongRow | null, moment: number, passes = 0): void {
    const { course } = this;
    const before = course.place;
    course.behind = course.travelled;
    this.recorder.leave(moment);
    this.sequencer.leave(before && !before.row ? before.pattern : null, before ? course.span.from : 0);
    const entry = row?.id ?? pattern.id;
    course.entered = (course.entries.get(entry) ?? 0) + 1;
    course.entries.set(entry, course.entered);

    const transpose = passes > 0 && before ? before.transpose : (row?.transpose ?? 0);
    const place = new Place(pattern, row, placeOfRow(this.project, entry as RowId), transpose, passes, this.exact);
    if (passes > 0 && before) place.before = before.before + before.played + before.end - before.from;
    else place.before = row && this.project ? rowStart(this.project, place.rowPlace).beats : course.behind;
    course.place = place;
    if (passes === 0) course.queued = null;
    this.leap(place);
    const bpm = this.tempoOf(place);
    if (before && bpm !== this.clock.bpm) this.stretch(moment, bpm);
    this.clock.start(moment, place.from, bpm);
    const frame = frameOf(moment);
    this.takeKit(pattern.kitId, frame);
    this.load(frame);
    if (before) this.recorder.enter(pattern.id, place.from, moment);
    this.pace(frame);
    this.tell(frame);
  }

  /** New notes go to the new kit; the old one rings out, its running notes keep their ends. */
  private takeKit(kit: KitId, frame: number): void {
    if (this.course.kits[0] === kit) return;
    this.moves++;
    const before = this.decks.take(kit, frame);
    if (!before || this.course.starting) return;
    this.decks.number = 1 - this.decks.number;
    this.sink.post(frame, EVENT.position, idToWire(before), 0, this.clock.bpm);
    this.depart({ kind: 'patch', frame, kit });
  }

  // Renders

  /** Arms the whole arrangement from its top for a render. `alone`: a track that is heard whatever its mute says. */
  arm(exact: boolean, alone: TrackId | null): void {
    this.exact = exact;
    this.sequencer.alone = alone;
    this.pointer = null;
    this.course.plays = 0;
    this.play(true);
  }

  /** The passes of what is armed, by the same arithmetic that plays them. Uses the transport up. */
  passesLeft(): Pass[] {
    const passes: Pass[] = [];
    for (let beat = 0; this.place; ) {
      const { from, end, pattern } = this.place;
      const frame = this.clock.frameAt(from);
      const to = this.clock.frameAt(end);
      passes.push({ frame, end: frameOf(to), beat, bpm: this.clock.bpm, kit: pattern.kitId });
      beat += end - from;
      this.moveOn(to);
    }
    return passes;
  }

  /**
   * Goes on where another audio thread has ended, as its last frame tells: a pattern from its top, a song from the top of
   * its row. The document must be staged.
   */
  resume(trail: PlayheadTrail): void {
    this.fence = Math.max(this.fence, trail.fence);
    this.gen = Math.max(this.gen, trail.gen);
    this.decks.number = trail.deck;
    const { project } = this;
    if (placeOfRow(project, trail.pointer) >= 0) this.pointer = trail.pointer;
    // A start that no block has followed yet has its pattern too.
    if (trail.pattern === null || !project) return;
    const row = project.song[placeOfRow(project, trail.songRow)];
    const pattern = patternOf(project, trail.pattern) ?? this.viewed;
    if (!pattern) return;
    this.play(row !== undefined);
    if (!row && this.place && this.place.pattern.id !== pattern.id) this.enter(pattern, null, this.now);
    this.confirmed = true;
    if (patternOf(project, trail.pendingPattern)) this.course.cue = trail.pendingPattern;
    if (placeOfRow(project, trail.pending) >= 0) this.course.queued = trail.pending;
  }
}
