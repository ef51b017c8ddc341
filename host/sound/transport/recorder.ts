// Places what is played and turned against the playhead. It never writes the document: what it has placed leaves as a list,
// in the order in which it was played, and the engine lays it into the store.

import {
  AGGREGATE_TARGETS,
  ctrlOfParam,
  ctrlTargetString,
  idToWire,
  LANE_T_MAX,
  type Lane,
  MOD_TARGETS,
  namesByNumber,
  PARAM_IDS,
  type PatternId,
  type Project,
  type TargetRange,
  type TrackId,
  targetPositionOf,
} from '../../../vocabulary/index';
import { EVENT } from '../events';
import { Clock, frameOf } from './clock';
import type { Heard } from './course';
import { cellPlace, cellTime } from './grid';
import type { Sink } from './notes';
import type { Line, Sequencer } from './sequencer';

/** A note that a key has played. `take` is its number for the length that follows; until then it lasts one cell. */
export interface RecordedNote {
  readonly kind: 'note';
  readonly take: number;
  readonly pattern: PatternId;
  readonly track: TrackId;
  readonly cell: number;
  readonly position: number;
  readonly note: number;
  readonly velocity: number;
}
/** How long the note of that take was held, in cells. */
export interface RecordedLength {
  readonly kind: 'length';
  readonly take: number;
  readonly length: number;
}
/** A turn of a knob or controller. The lane for `target` may still have to be made, with these cells and beats. */
export interface RecordedPoint {
  readonly kind: 'point';
  readonly stroke: number;
  readonly pattern: PatternId;
  readonly track: TrackId;
  readonly target: string;
  readonly steps: number;
  readonly beats: number;
  /** Place in the lane's loop and on the target's taper. */
  readonly t: number;
  readonly v: number;
  /** Place of the stroke's point before; null for its first one. */
  readonly since: number | null;
  /** For so many loops the hand has held its value still since then; undefined when it has moved. */
  readonly held?: number;
  /** With that it lets go: this belongs to the sweep wherever that stands, and is no undo step. */
  readonly lifts?: boolean;
  /** Share of the loop that lasts 10 ms: of closer points the later wins. */
  readonly near: number;
  /** Old points stay and the new ones join them. */
  readonly overdub: boolean;
  /** Moved by a controller: its stroke is an undo step of its own. */
  readonly controller: boolean;
  /** That of the on-screen knob, whose undo step it belongs to. */
  readonly gesture?: number;
}
/** The hand has let go: that stroke has no more points. */
export interface RecordedLift {
  readonly kind: 'lift';
  readonly stroke: number;
}
export type Recorded = RecordedNote | RecordedLength | RecordedPoint | RecordedLift;

/** The music from one jump to the next: a pattern as it was entered, or a pass that begins where the last one did not end. */
interface Visit {
  readonly pattern: PatternId;
  /** Beat and moment at which it began, and whether a count-in led there. */
  readonly top: number;
  readonly moment: number;
  readonly countedIn: boolean;
  /** Once it is over: when and on which beat, and what it was played by. Keys that are held longer go on counting by that. */
  over: {
    readonly moment: number;
    readonly end: number;
    readonly clock: Clock;
    readonly lines: readonly Line[];
  } | null;
}

/** A key, from its press to its release. */
interface Played {
  readonly take: number;
  readonly track: TrackId;
  readonly note: number;
  readonly velocity: number;
  readonly moment: number;
  /** The moment of its release, endless while it is held. */
  until: number;
  /** Where it was written, and the place of the press itself; null while it waits for the pattern that it belongs to. */
  home: { readonly visit: Visit; readonly line: Line; readonly from: number } | null;
  /** What its cell knows of it. */
  heard?: Heard;
}

interface Stroke {
  readonly number: number;
  readonly pattern: PatternId;
  readonly lane: Pick<RecordedPoint, 'target' | 'steps' | 'beats'>;
  readonly range: TargetRange;
  /** The first beat of the music it belongs to. */
  readonly top: number;
  /** Its latest point, and the beat on which that lies. One on the top counts only if the music finds the hand there. */
  last: RecordedPoint | null;
  beat: number;
}

const PARAM_NAMES = namesByNumber(PARAM_IDS);
/** What rounding may be off by, in cells. */
const HAIR = 1e-6;

/** A parameter as lanes know it; null for one that no lane can drive. */
function laneTarget(param: number): { readonly key: string; readonly range: TargetRange } | null {
  const control = ctrlOfParam(param);
  if (control) {
    const { kind, address } = control;
    return { key: ctrlTargetString(kind.name, address), range: { min: 0, max: kind.wireMax } };
  }
  const target = MOD_TARGETS.find(({ key }) => key === PARAM_NAMES.get(param));
  return target && !target.lockOnly ? { key: target.key, range: target } : null;
}

/** In cells since the pattern was entered. */
function placeOf({ score: { steps, swing, cellBeats } }: Line, beat: number): number {
  return cellPlace(beat / cellBeats, steps, swing);
}

export class Recorder {
  /** The record arm. */
  armed = false;
  quantize = false;
  overdub = false;
  /** Frames by which everything that arrives lies in the past: the way to the ear, and what the settings add. */
  outputLatency = 0;
  compensation = 0;
  /** What is added for outside instruments. */
  deviceLatency = 0;
  placed: Recorded[] = [];
  /** Where the music is, null while it stands still, and where it was before, which may be what is heard. */
  private visit: Visit | null = null;
  private before: Visit | null = null;
  private takes = 0;
  /** Notes without a length or without a place. */
  private open: Played[] = [];
  private readonly strokes = new Map<string, Stroke>();
  /** Who holds a parameter away from its lane: 1 a hand, 2 a stroke. */
  private readonly touches = new Map<string, number>();

  constructor(
    private readonly sink: Sink,
    private readonly clock: Clock,
    private readonly sequencer: Sequencer,
    private readonly rate: number,
    /** The beat at which the music will leave the place it is in, endless as long as it comes round. */
    private readonly leavesAt: () => number,
  ) {}

  // Where the music is

  /** It starts, or after `leave` goes on elsewhere. */
  enter(pattern: PatternId, top: number, moment: number, countedIn = false): void {
    this.visit = { pattern, top, moment, countedIn, over: null };
  }

  /** It jumps at this moment. A take goes into the pattern that plays, so each stroke begins anew there. */
  leave(moment: number): void {
    const { visit } = this;
    if (!visit) return;
    const clock = new Clock(this.rate);
    clock.copy(this.clock);
    const end = clock.beatAt(moment);
    visit.over = { moment, end, clock, lines: this.sequencer.lines };
    this.before = visit;
    // The hand holds its value over the end, which has yet to be heard.
    this.endStrokes(frameOf(moment), end - HAIR);
  }

  /** A pass is over: what was played a little early has found the pattern it belongs to. */
  settle(): void {
    if (this.visit && this.open.some(({ home }) => !home)) this.writeWaiting(false);
  }

  /** It has stopped, and its end has yet to be heard. A count-in that was broken off had no music. */
  rest(moment: number): void {
    this.endAll(frameOf(moment));
    const hasBegun = this.visit !== null && this.visit.moment < moment;
    this.leave(moment);
    this.visit = null;
    if (!hasBegun) this.before = null;
  }

  private isPast(moment: number): boolean {
    return this.before !== null && moment < this.before.over!.moment;
  }

  // Notes

  private latency(): number {
    return this.outputLatency + this.compensation + this.deviceLatency;
  }

  noteOn(track: TrackId, note: number, velocity: number, lateMs: number, now: number): void {
    if (!this.armed) return;
    const late = lateMs >= 0 && lateMs <= 250 ? lateMs : 0;
    const moment = now - this.latency() - (late * this.rate) / 1000;
    if (!this.visit && !this.isPast(moment)) return;
    const take = ++this.takes;
    const played: Played = { take, track, note, velocity, moment, until: Number.POSITIVE_INFINITY, home: null };
    if (this.write(played, this.visit, false)) this.open.push(played);
  }

  private writeWaiting(isLast: boolean): void {
    const { visit } = this;
    this.open = this.open.filter((one) => {
      if (one.home) return true;
      this.write(one, visit, isLast);
      if (one.home && one.until < Number.POSITIVE_INFINITY) this.stamp(one);
      return one.home && one.until === Number.POSITIVE_INFINITY;
    });
  }

  /**
   * Writes a note into the cell it falls in, or the next one when it is hardly early. Behind the last cell that is the first
   * one of whatever comes next, and the note waits until that is known, unless `isLast` says that nothing comes. Answers
   * false for a note that is only heard.
   */
  private write(one: Played, now: Visit | null, isLast: boolean): boolean {
    const past = this.isPast(one.moment);
    const visit = past ? this.before! : now!;
    const line = this.lineIn(visit, one.track);
    const next = past && now ? this.lineIn(now, one.track) : undefined;
    const end = visit.over?.end ?? this.leavesAt();
    if (line) {
      const { steps, swing, cellBeats } = line.score;
      const first = placeOf(line, visit.top);
      const beat = this.beatIn(visit, one.moment);
      const exact = placeOf(line, beat);
      if (visit.countedIn && first - exact > 0.5) return false;
      const place = Math.max(first, exact);
      const at = this.cellAt(place, first);
      const start = cellTime(at, steps, swing) * cellBeats;
      // The jump may cut the last cell off, and the next row's first one be nearer.
      const head = next ? this.headOf(next, now!) : past || isLast ? Number.POSITIVE_INFINITY : 0;
      const isNearer = this.quantize && end - beat + head < beat - start;
      if (start < end - HAIR && !isNearer) {
        this.lay(one, visit, line, at, place - at);
        return true;
      }
    }
    if (now && next) {
      const first = placeOf(next, now.top);
      const place = placeOf(next, this.beatIn(now, one.moment));
      if (!line && first - place > this.early()) return false;
      const at = this.cellAt(first, first);
      this.lay(one, now, next, at, Math.max(at < first - HAIR ? first - at : -0.25, place - at));
    } else if (line && (past || isLast)) {
      const at = Math.ceil(placeOf(line, end) - HAIR) - 1;
      this.lay(one, visit, line, at, placeOf(line, this.beatIn(visit, one.moment)) - at);
    }
    return true;
  }

  /** How far before a cell, in cells, a note counts as its own. */
  private early(): number {
    return this.quantize ? 0.5 : 0.25;
  }

  /** The cell for a note at that place. A row may begin inside a cell, whose head it never plays. */
  private cellAt(place: number, first: number): number {
    return Math.max(Math.floor(place + this.early()), this.quantize ? Math.ceil(first - HAIR) : 0);
  }

  /** Beats from where the music has entered to the first cell that takes a note there. */
  private headOf(line: Line, { top }: Visit): number {
    const { steps, swing, cellBeats } = line.score;
    const first = placeOf(line, top);
    return cellTime(this.cellAt(first, first), steps, swing) * cellBeats - top;
  }

  private lineIn(visit: Visit, track: TrackId): Line | undefined {
    return (visit.over?.lines ?? this.sequencer.lines).find((line) => line.track.id === track);
  }

  private beatIn(visit: Visit, moment: number): number {
    return (visit.over?.clock ?? this.clock).beatAt(moment);
  }

  private lay(one: Played, visit: Visit, line: Line, at: number, offset: number): void {
    const { steps } = line.score;
    const position = this.quantize ? 0 : offset;
    const loop = Math.floor(at / steps);
    const cell = at - loop * steps;
    const { take, track, note, velocity } = one;
    one.home = { visit, line, from: placeOf(line, this.beatIn(visit, one.moment)) };
    this.placed.push({ kind: 'note', take, pattern: visit.pattern, track, cell, position, note, velocity });
    if (visit.over) return;
    one.heard = this.sequencer.keepQuiet(line, { loop, cell, position, note, until: one.until, lasts: steps });
  }

  /** A note that is not held is ignored. */
  noteOff(track: TrackId, note: number, now: number): void {
    for (const one of this.open) if (one.track === track && one.note === note) this.end(one, now - this.latency());
    this.open = this.open.filter(({ home, until }) => !home || until === Number.POSITIVE_INFINITY);
  }

  private end(one: Played, moment: number): void {
    if (one.until < Number.POSITIVE_INFINITY) return;
    one.until = moment;
    if (one.home) this.stamp(one);
  }

  /** Its length counts in the cells and at the tempo of where it began. */
  private stamp({ take, until, home, heard }: Played): void {
    const { visit, line, from } = home!;
    const held = placeOf(line, this.beatIn(visit, until)) - from;
    const length = Math.min(line.score.steps, Math.max(0.01, held));
    this.placed.push({ kind: 'length', take, length });
    if (heard) Object.assign(heard, { until, lasts: length });
  }

  /** `gesture`: the on-screen knob's; null for a controller. */
  point(project: Project, track: TrackId, param: number, value: number, now: number, gesture?: number | null): void {
    const controller = gesture === null;
    const line = this.sequencer.lines.find((one) => one.track.id === track);
    const { visit } = this;
    if (!visit || !line || !(this.armed || controller)) return;
    const key = `${track} ${param}`;
    const stroke = this.strokes.get(key) ?? this.begin(project, visit, line, param);
    if (!stroke) return;
    if (!this.strokes.has(key)) this.touch(track, param, 2, true, now);
    this.strokes.set(key, stroke);
    const { lane, range, number, pattern } = stroke;
    // A stroke never goes back, though the output or the tempo may have changed under it.
    const beat = Math.max(stroke.beat, this.clock.beatAt(now - this.latency()));
    const tick = (0.01 * this.rate) / this.clock.framesPerBeat;
    // A hand that moves sends a point every few frames of the screen.
    if (beat - stroke.beat > 5 * tick) this.hold(stroke, beat - 2 * tick);
    const { overdub } = this;
    this.put(stroke, beat, {
      kind: 'point',
      stroke: number,
      pattern,
      track,
      ...lane,
      v: targetPositionOf(range, value),
      near: tick / lane.beats,
      overdub,
      controller,
      gesture: gesture ?? undefined,
    });
  }

  private put(stroke: Stroke, beat: number, point: Omit<RecordedPoint, 't' | 'since'>): void {
    const loops = beat / point.beats;
    const t = Math.min(LANE_T_MAX, loops - Math.floor(loops));
    const { top, last } = stroke;
    const isEarly = beat === top;
    if (last && stroke.beat === top && !isEarly) this.placed.push(last);
    stroke.last = { ...point, t, since: isEarly ? null : (last?.t ?? null) };
    stroke.beat = beat;
    if (!isEarly) this.placed.push(stroke.last);
  }

  /** A hand that rests sends nothing, and its value is heard on and on: up to that beat, as is known now. */
  private hold(stroke: Stroke, until: number, lifts = false): void {
    const { last, beat, lane } = stroke;
    const held = (until - beat) / lane.beats;
    if (last && held > last.near) this.put(stroke, until, { ...last, held, lifts });
  }

  private begin(project: Project, { pattern, top }: Visit, line: Line, param: number): Stroke | null {
    const target = laneTarget(param);
    if (!target) return null;
    const lanes: readonly Lane[] = project.lanes[pattern]?.[line.track.id] ?? [];
    const all = AGGREGATE_TARGETS.filter(({ members }) => members.some((member) => member === target.key));
    const shared = all.find(({ key }) => lanes.some((lane) => lane.target === key));
    const exact = lanes.find((lane) => lane.target === target.key);
    const lane = exact ?? lanes.find((one) => one.target === shared?.key);
    return {
      number: ++this.takes,
      pattern,
      range: !exact && shared ? shared : target.range,
      lane: {
        target: lane?.target ?? target.key,
        steps: lane?.stepCount ?? line.score.steps,
        beats: lane?.lengthBeats ?? line.score.beats,
      },
      top,
      last: null,
      beat: top,
    };
  }

  /** `until`: the beat up to which its value was heard. */
  endPoint(track: TrackId, param: number, now: number, until = this.clock.beatAt(now - this.latency())): void {
    const key = `${track} ${param}`;
    const stroke = this.strokes.get(key);
    if (!stroke) return;
    this.strokes.delete(key);
    this.hold(stroke, until, true);
    this.placed.push({ kind: 'lift', stroke: stroke.number });
    this.touch(track, param, 2, false, now);
  }

  /** Ends the take. Notes still held keep the length they have reached. */
  endAll(now: number): void {
    this.endStrokes(now);
    for (const one of this.open) this.end(one, now - this.latency());
    if (this.visit) this.writeWaiting(true);
    this.open = [];
  }

  private endStrokes(now: number, until?: number): void {
    for (const key of [...this.strokes.keys()]) {
      const [track, param] = key.split(' ');
      this.endPoint(track as TrackId, Number(param), now, until);
    }
  }

  /** While anybody holds a parameter its lane leaves it alone. */
  touch(track: TrackId, param: number, by: 1 | 2, on: boolean, now: number): void {
    const key = `${track} ${param}`;
    const before = this.touches.get(key) ?? 0;
    const after = on ? before | by : before & ~by;
    this.touches.set(key, after);
    if (after === 0) this.touches.delete(key);
    if ((before === 0) !== (after === 0)) {
      this.sink.post(now, EVENT.touch, idToWire(track), param, after === 0 ? 0 : 1);
    }
  }

  isTouched(track: TrackId, param: number): boolean {
    return this.touches.has(`${track} ${param}`);
  }

  /** At both edges of a run. A knob let go after a Stop never sends its release; that of a controller always comes. */
  untouch(now: number): void {
    for (const key of this.touches.keys()) if (!ctrlOfParam(Number(key.split(' ')[1]))) this.touches.delete(key);
    this.sink.post(now, EVENT.untouch);
  }

  /** What was placed may name things that the new project does not have. */
  forget(): void {
    this.placed = [];
    this.open = [];
    this.before = null;
    this.strokes.clear();
  }
}
