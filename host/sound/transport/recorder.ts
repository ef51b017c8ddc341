// Places what is played and turned against the playhead. It never writes the document: what it has placed leaves as a list,
// in the order in which it was played, and the engine lays it into the store.

import {
  AGGREGATE_TARGETS,
  CTRL_KINDS,
  CTRL_PARAM_BASES,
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
import type { Clock } from './clock';
import { cellPlace } from './grid';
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
  /** Share of the loop that lasts 10 ms: of closer points the later wins. */
  readonly near: number;
  /** Old points stay and the new ones join them. */
  readonly overdub: boolean;
  /** Moved by a controller: its stroke is an undo step of its own. An on-screen knob has marked its own already. */
  readonly controller: boolean;
}
/** The hand has let go: that stroke has no more points. */
export interface RecordedLift {
  readonly kind: 'lift';
  readonly stroke: number;
}
export type Recorded = RecordedNote | RecordedLength | RecordedPoint | RecordedLift;

/** What the recorder has to know of the run. */
export interface Run {
  readonly pattern: PatternId;
  /** Beat at which the pattern was entered, and whether a count-in led there. */
  readonly top: number;
  readonly countedIn: boolean;
}

interface OpenNote {
  readonly track: TrackId;
  readonly note: number;
  readonly take: number;
  readonly pattern: PatternId;
  /** In cells since the pattern was entered. */
  readonly place: number;
  readonly frame: number;
}

interface Stroke {
  readonly number: number;
  readonly pattern: PatternId;
  readonly lane: Pick<RecordedPoint, 'target' | 'steps' | 'beats'>;
  readonly range: TargetRange;
  since: number | null;
}

const PARAM_NAMES = namesByNumber(PARAM_IDS);

/** A parameter as lanes know it; null for one that no lane can drive. */
function laneTarget(param: number): { readonly key: string; readonly range: TargetRange } | null {
  const kind = [...CTRL_KINDS].reverse().find(({ name }) => param >= CTRL_PARAM_BASES[name]);
  if (kind) {
    const key = ctrlTargetString(kind.name, param - CTRL_PARAM_BASES[kind.name]);
    return { key, range: { min: 0, max: kind.wireMax } };
  }
  const target = MOD_TARGETS.find(({ key }) => key === PARAM_NAMES.get(param));
  return target && !target.lockOnly ? { key: target.key, range: target } : null;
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
  /** The transport's run, null while it is stopped. */
  run: Run | null = null;
  placed: Recorded[] = [];
  private takes = 0;
  private open: OpenNote[] = [];
  private readonly strokes = new Map<string, Stroke>();
  /** Who holds a parameter away from its lane: 1 a hand, 2 a stroke. */
  private readonly touches = new Map<string, number>();

  constructor(
    private readonly sink: Sink,
    private readonly clock: Clock,
    private readonly sequencer: Sequencer,
    private readonly rate: number,
  ) {}

  private latency(): number {
    return this.outputLatency + this.compensation + this.deviceLatency;
  }

  noteOn(track: TrackId, note: number, velocity: number, lateMs: number, now: number): void {
    const line = this.sequencer.lines.find((one) => one.track.id === track);
    if (!this.run || !this.armed || !line) return;
    const late = lateMs >= 0 && lateMs <= 250 ? lateMs : 0;
    const moment = now - this.latency() - (late * this.rate) / 1000;
    const place = this.placeOf(line, moment);
    if (place === null) return;
    const { steps } = line.score;
    // The cell it falls in, or the next one when it is hardly early.
    const at = Math.floor(place + (this.quantize ? 0.5 : 0.25));
    const position = this.quantize ? 0 : place - at;
    const loop = Math.floor(at / steps);
    const cell = at - loop * steps;
    const take = ++this.takes;
    const { pattern } = this.run;
    this.placed.push({ kind: 'note', take, pattern, track, cell, position, note, velocity });
    this.open.push({ track, note, take, pattern, place: at + position, frame: moment });
    this.sequencer.keepQuiet(line, loop, cell, position, note);
  }

  /** In cells since the pattern was entered; null for a note that a count-in only lets be heard. */
  private placeOf(line: Line, moment: number): number | null {
    const { steps, swing, cellBeats } = line.score;
    const { top, countedIn } = this.run!;
    const place = cellPlace(this.clock.beatAt(moment) / cellBeats, steps, swing);
    const first = cellPlace(top / cellBeats, steps, swing);
    if (place >= first) return place;
    return countedIn && first - place > 0.5 ? null : first;
  }

  /** Stamps the length. A note that is not open is ignored. */
  noteOff(track: TrackId, note: number, now: number): void {
    const mine = (one: OpenNote) => one.track === track && one.note === note;
    for (const one of this.open) if (mine(one)) this.stamp(one, now - this.latency());
    this.open = this.open.filter((one) => !mine(one));
  }

  private stamp(one: OpenNote, moment: number): void {
    const line = this.sequencer.lines.find(({ track }) => track.id === one.track);
    if (!line) return;
    const { steps, swing, cellBeats } = line.score;
    const here = this.run?.pattern === one.pattern;
    const end = here ? cellPlace(this.clock.beatAt(moment) / cellBeats, steps, swing) : Number.NaN;
    // Once the pattern has moved on, only the time that went by still tells.
    const passed = (moment - one.frame) / this.clock.framesPerBeat / cellBeats;
    const length = end > one.place ? end - one.place : passed;
    this.placed.push({ kind: 'length', take: one.take, length: Math.min(steps, Math.max(0.01, length)) });
  }

  point(project: Project, track: TrackId, param: number, value: number, now: number, controller = false): void {
    const line = this.sequencer.lines.find((one) => one.track.id === track);
    if (!this.run || !line || !(this.armed || controller)) return;
    const key = `${track} ${param}`;
    const stroke = this.strokes.get(key) ?? this.begin(project, line, param);
    if (!stroke) return;
    if (!this.strokes.has(key)) this.touch(track, param, 2, true, now);
    this.strokes.set(key, stroke);
    const { lane, range, since, number, pattern } = stroke;
    const beat = Math.max(this.run.top, this.clock.beatAt(now - this.latency()));
    const t = Math.min(LANE_T_MAX, (beat - Math.floor(beat / lane.beats) * lane.beats) / lane.beats);
    const near = (0.01 * this.rate) / (lane.beats * this.clock.framesPerBeat);
    const v = targetPositionOf(range, value);
    const { overdub } = this;
    this.placed.push({
      kind: 'point',
      stroke: number,
      pattern,
      track,
      ...lane,
      t,
      v,
      since,
      near,
      overdub,
      controller,
    });
    stroke.since = t;
  }

  private begin(project: Project, line: Line, param: number): Stroke | null {
    const target = laneTarget(param);
    if (!target) return null;
    const { pattern } = this.run!;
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
      since: null,
    };
  }

  endPoint(track: TrackId, param: number, now: number): void {
    const key = `${track} ${param}`;
    const stroke = this.strokes.get(key);
    if (!stroke) return;
    this.strokes.delete(key);
    this.placed.push({ kind: 'lift', stroke: stroke.number });
    this.touch(track, param, 2, false, now);
  }

  /** Ends the take. Notes still held keep the length they have reached. */
  endAll(now: number): void {
    for (const key of [...this.strokes.keys()]) {
      const [track, param] = key.split(' ');
      this.endPoint(track as TrackId, Number(param), now);
    }
    for (const one of this.open) this.stamp(one, now - this.latency());
    this.open = [];
  }

  /** Another pattern plays from here on: a take goes into the playing one, and each stroke begins anew there. */
  moved(now: number): void {
    for (const key of [...this.strokes.keys()]) {
      const [track, param] = key.split(' ');
      this.endPoint(track as TrackId, Number(param), now);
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
      this.sink.post(now, EVENT.touch, idToWire(track), param, after === 0 ? 0 : 1, 0, 0, 0, null);
    }
  }

  isTouched(track: TrackId, param: number): boolean {
    return this.touches.has(`${track} ${param}`);
  }

  /** A knob let go after a Stop never sends its release, so both edges of a run clear all. */
  untouch(now: number): void {
    this.touches.clear();
    this.sink.post(now, EVENT.untouch, 0, 0, 0, 0, 0, 0, null);
  }

  /** What was placed may name things that the new project does not have. */
  forget(): void {
    this.placed = [];
    this.open = [];
    this.strokes.clear();
  }
}
