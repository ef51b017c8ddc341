// Turns the cells of the playing pattern into notes. Where a track is, is computed from the time played since the pattern
// was entered, never stepped through.

import {
  idToWire,
  type KitBranch,
  type KitId,
  PARAM_IDS,
  type Pad,
  type PatternHead,
  type PatternId,
  type Project,
  type SongRow,
  TRACK_ABSENT,
  type TrackId,
} from '../../../vocabulary/index';
import { NOTE_FLAG } from '../events';
import { hash32 } from '../maths';
import { Arpeggiator, type ArpScene } from './arpeggiator';
import type { Course, Heard, Span } from './course';
import { cellPlace, cellTime } from './grid';
import type { Notes, Sink } from './notes';
import { type Hit, type Odds, type Score, scoreOf } from './score';
import { patternOf } from './song';
import {
  type ArpValueName,
  hearing,
  heldArpValue,
  type Lens,
  lensOf,
  stepPlay,
  type TrackPlay,
  trackPlay,
} from './track';

/** Notes that a track starts in one block, and hits it looks at: a track may hold 4096 cells in a thousandth of a beat. */
const STARTS = 16;
const LOOKS = 512;

/** A track of the playing pattern. */
export interface Line {
  readonly track: TrackPlay;
  readonly pad: Pad;
  readonly score: Score;
  readonly lens: Lens;
  readonly audible: boolean;
  /** Loops that earlier visits of this pattern have played: conditions count on. */
  readonly loopsBefore: number;
}

export class Sequencer implements ArpScene {
  lines: readonly Line[] = [];
  /** Whether the pattern runs on past the end of the pass; notes that lie before their cell ask. */
  runsOn: () => boolean = () => true;
  /** A track that is heard whatever mutes and solos say, in a render of it alone. */
  alone: TrackId | null = null;
  /** Plays the tracks of outside instruments and no others, muted or not: who sends the notes keeps them back. */
  outward = false;
  private readonly arps = new Map<number, Arpeggiator>();
  /** Arpeggiators of tracks that the playing pattern does not have. */
  private loose: Arpeggiator[] = [];
  /** What arpeggiators last made of their notes: beside a pattern of another kit they stay in their key. */
  private readonly lenses = new Map<TrackId, Lens>();
  private project: Project | null = null;
  /** The pattern on screen, and the tempo of what keys play. */
  private viewed: PatternHead | null = null;
  private bpm = 120;

  constructor(
    private readonly notes: Notes,
    private readonly sink: Sink,
    private readonly course: Course,
    private readonly rate: number,
  ) {}

  /** Takes the pattern as the document has it now. What sounds keeps its end, but for tracks that fell silent. */
  load(project: Project, pattern: PatternHead, row: SongRow | null, transpose: number): void {
    this.project = project;
    const kit: KitBranch | undefined = project.kits[pattern.kitId];
    const pads = (kit?.order ?? []).map((id) => kit.pads[id]);
    const isHeard = hearing(pads);
    const played = this.outward ? pads.filter((pad) => trackPlay(pad).machine === 'midi') : pads;
    this.lines = played.map((pad): Line => {
      const track = trackPlay(pad);
      const enabled = !row?.disabled?.includes(pad.id);
      const audible = pad.id === this.alone || (enabled && (this.outward || isHeard(pad)));
      const timing = pattern.tracks[pad.id] ?? TRACK_ABSENT;
      return {
        track,
        pad,
        score: scoreOf(project.cells[pattern.id]?.[pad.id] ?? TRACK_ABSENT.pattern.steps, timing),
        lens: lensOf(pad, pattern, transpose),
        audible,
        loopsBefore: row ? 0 : (this.course.loops.get(`${pattern.id} ${pad.id}`) ?? 0),
      };
    });
    this.sortArps();
  }

  /** Ends what tracks sound that were heard `before` and are silent or gone now. */
  hush(before: readonly Line[], frame: number): void {
    for (const { track, audible } of this.lines) {
      if (audible || !before.find((other) => other.track.id === track.id)?.audible) continue;
      this.silence(track.number, frame);
    }
    const numbers = new Set(this.lines.map(({ track }) => track.number));
    for (const { track } of before) {
      if (!numbers.has(track.number)) this.arps.get(track.number)?.leave();
    }
  }

  /** Ends what the steps of a track sound, as far as it has begun before the frame `begun`. */
  silence(track: number, frame: number, begun?: number): void {
    this.notes.release(track, frame, begun);
    this.arps.get(track)?.clear(false, begun);
  }

  /** Ends what tracks play that are gone: a device would hold their notes for ever. */
  drop(isGone: (track: TrackId) => boolean, frame: number): void {
    for (const { track } of this.lines) {
      if (!isGone(track.id)) continue;
      this.notes.release(track.number, frame);
      this.arps.get(track.number)?.clear(true);
    }
  }

  /** Nothing plays: arpeggiators under held keys go on by themselves. */
  unload(): void {
    this.lines = [];
    this.sortArps();
  }

  private sortArps(): void {
    const numbers = this.lines.map(({ track }) => track.number);
    this.loose = [...this.arps].filter(([number]) => !numbers.includes(number)).map(([, arp]) => arp);
  }

  /** Whether keys are among what the arpeggiator of a track plays. */
  isKeyed(track: TrackId): boolean {
    return this.arps.get(idToWire(track))?.keyed ?? false;
  }

  /** Ends what arpeggiators play for steps, or with `all` for keys too. */
  clearArps(all: boolean): void {
    for (const arp of this.arps.values()) arp.clear(all);
  }

  /** Arpeggiators forget the keys that were pressed since that frame and let go. */
  dropTaps(since: number): void {
    for (const arp of this.arps.values()) arp.dropTaps(since);
  }

  /** The tempo, and the pattern on screen, whose cells count for arpeggiators that are on no grid. */
  pace(project: Project, pattern: PatternHead, bpm: number): void {
    this.project = project;
    this.viewed = pattern;
    this.bpm = bpm;
  }

  /** Another tempo moves what lies behind the moment `now`. */
  retime(now: number, move: (frame: number) => number): void {
    this.notes.retime(now, move);
    for (const arp of this.arps.values()) arp.retime(now, move);
  }

  /** Plays arpeggiators that are on no grid, up to the moment `limit`. Through a count-in none is. */
  playLoose(frame: number, limit: number): void {
    for (const arp of this.course.starting ? this.arps.values() : this.loose) {
      // Only held notes can tell that their track has changed.
      const pad = arp.idle ? arp.pad : this.padOf(arp.pad.id);
      if (pad) arp.follow(pad, null, null, frame, false);
      else arp.clear(true);
      arp.run(limit);
    }
  }

  /** Remembers how many loops each track has begun, for the conditions of the next visit. */
  leave(pattern: PatternHead | null, beats: number): void {
    this.course.heard = [];
    if (!pattern) return;
    for (const { track, score, loopsBefore } of this.lines) {
      this.course.loops.set(
        `${pattern.id} ${track.id}`,
        loopsBefore + Math.max(1, Math.ceil(beats / score.beats - 1e-9)),
      );
    }
  }

  restart(seed: number): void {
    this.course.seed = seed;
    this.course.loops.clear();
    this.course.heard = [];
  }

  play(span: Span): void {
    const frame = this.course.clock.frameAt(span.from);
    for (let i = 0; i < this.lines.length; i++) {
      const line = this.lines[i];
      const arp = this.arps.get(line.track.number);
      arp?.follow(line.pad, this.course.clock, line.score, frame, span.leap);
      if (line.audible && line.score.hits.length > 0) this.playLine(line, span);
      // Created by a hit just now, perhaps.
      const limit = this.course.clock.frameAt(span.to);
      this.arps.get(line.track.number)?.run(span.to === span.end ? limit - 0.01 : limit);
    }
  }

  private playLine(line: Line, { from, to, leap, end }: Span): void {
    const { hits, steps, beats, swing, cellBeats, earliest, latest } = line.score;
    // A note may lie a quarter cell before its own, and swing stretches cells by half.
    const lowest = leap ? from - cellBeats * 0.375 : from;
    let starts = 0;
    let looks = 0;
    let last: Hit | null = null;
    for (let loop = Math.max(0, Math.floor((lowest - latest) / beats)); loop * beats + earliest < to; loop++) {
      const top = loop * beats;
      for (let i = firstFrom(hits, lowest, top); i < hits.length; i++) {
        const hit = hits[i];
        let time = top + hit.time;
        if (time >= to) break;
        if (++looks > LOOKS || starts === STARTS) return;
        if (time < from) {
          // One that lies exactly there may be off by a rounding.
          if (top + hit.head < from && time < from - 1e-9) continue;
          time = from;
        }
        if (top + hit.head >= end && !this.runsOn()) continue;
        if (!this.turnsUp(hit, line, loop)) continue;
        const heard = this.heardAs(hit, line, loop);
        if (heard?.loop === loop) continue;
        // The same note once more.
        if (last?.time === hit.time && last.note === hit.note) continue;
        last = hit;
        starts++;
        if (!heard) this.strike(line, hit, time);
        else {
          const over = cellTime(hit.cell + hit.position + heard.lasts, steps, swing) * cellBeats;
          this.strike(line, { ...hit, beats: over - hit.time, wholeBeats: over - hit.time }, time);
        }
      }
    }
  }

  private strike(line: Line, hit: Hit, time: number): void {
    const { framesPerBeat } = this.course.clock;
    const start = this.course.clock.frameAt(time);
    const track = stepPlay(line.pad, hit.override);
    if (track.arp.enabled) {
      // The arpeggiator plays the whole note: it has no use for its retriggers.
      if (hit.nth > 0) return;
      const arp = this.arpFor(line.pad);
      arp.follow(line.pad, this.course.clock, line.score, start, false);
      arp.run(start - 0.25);
      const end = start + hit.wholeBeats * framesPerBeat;
      arp.add(line.pad, hit.override, 0, hit.note, hit.velocity, null, start, end);
      return;
    }
    let flags = 0;
    if (hit.glide && track.machine !== 'mono') flags |= NOTE_FLAG.glide;
    if (hit.legato && track.machine === 'mono') flags |= NOTE_FLAG.legato;
    const end = start + hit.beats * framesPerBeat;
    this.notes.play(track, line.lens[hit.note], hit.velocity, start, end, flags, hit.override);
  }

  private turnsUp(hit: Hit, line: Line, loop: number): boolean {
    if (!hit.entryOdds && !hit.noteOdds) return true;
    const run = hash32(this.course.seed, this.course.entered, loop, line.track.number);
    const count = loop + line.loopsBefore;
    return holds(hit.entryOdds, count, run, hit.cell, 0) && holds(hit.noteOdds, count, run, hit.cell, hit.id);
  }

  /** A key that has played this note into this loop, or that was down until a moment ago. */
  private heardAs(hit: Hit, line: Line, loop: number): Heard | null {
    let held: Heard | null = null;
    for (let i = 0; i < this.course.heard.length; i++) {
      const one = this.course.heard[i];
      // In a loop of another length its number means another time.
      if (one.track !== line.track.number || one.beats !== line.score.beats) continue;
      if (one.cell !== hit.cell || one.note !== hit.note) continue;
      if (Math.abs(one.position - hit.position) >= 1e-3) continue;
      if (one.loop === loop) return one;
      if (this.course.clock.frameAt(loop * line.score.beats + hit.time) < one.until + this.rate) held = one;
    }
    return held;
  }

  /** A note that a key has just played into a loop of its track. */
  keepQuiet(line: Line, note: Omit<Heard, 'track' | 'beats'>): Heard {
    const { number: track } = line.track;
    const lately = this.course.heard.filter(
      (one) => one.until === Number.POSITIVE_INFINITY || one.track !== track || one.loop >= note.loop - 1,
    );
    const heard = { ...note, track, beats: line.score.beats };
    this.course.heard = [...lately, heard];
    return heard;
  }

  /** The raw cell under the playhead. */
  cellAt(line: Line, beat: number): number {
    const { steps, beats, cellBeats, swing } = line.score;
    const within = beat - Math.floor(beat / beats) * beats;
    return Math.min(steps - 1, Math.floor(cellPlace(within / cellBeats, steps, swing) + 1e-9));
  }

  arpFor(pad: Pad): Arpeggiator {
    const { number } = trackPlay(pad);
    let arp = this.arps.get(number);
    if (!arp) {
      arp = new Arpeggiator(pad, this.notes, this, this.rate);
      this.arps.set(number, arp);
      this.sortArps();
    }
    return arp;
  }

  // What arpeggiators ask for

  get seed(): number {
    return this.course.seed;
  }

  /** The core moves them all, as lanes have them where the music is heard. Who runs ahead of that says where it is. */
  arpValue(track: number, name: ArpValueName, stored: number, frame: number): number {
    const { place, clock } = this.course;
    const lanes = this.outward && place ? (this.project?.lanes[place.pattern.id] ?? null) : undefined;
    const heard =
      this.sink.value?.(track, PARAM_IDS[`arp${name}`], frame, lanes, clock.beatAt(frame + 1)) ?? Number.NaN;
    return Number.isNaN(heard) ? stored : heldArpValue(name, heard);
  }

  heardNote(pad: Pad, pattern: PatternId | null, note: number): number {
    const { place } = this.course;
    const head = patternOf(this.project, pattern) ?? place?.pattern ?? this.viewed;
    const isThere = head !== null && Object.hasOwn(this.project?.kits[head.kitId]?.pads ?? {}, pad.id);
    if (isThere) this.lenses.set(pad.id, lensOf(pad, head, this.course.rowTranspose(head.id)));
    return this.lenses.get(pad.id)?.[note] ?? note;
  }

  cellFrames({ id }: Pad): number {
    const { beats, steps } = this.viewed?.tracks[id] ?? TRACK_ABSENT;
    return (this.course.clock.framesFor(this.bpm) * beats) / steps;
  }

  private padOf(track: TrackId): Pad | null {
    const kits = this.project?.kits ?? {};
    for (const kit in kits) {
      const { pads } = kits[kit as KitId];
      if (Object.hasOwn(pads, track)) return pads[track];
    }
    return null;
  }
}

/**
 * First hit at `time` or later, of the loop that begins at `top`: summed as it is where the stretch before ends, or a hit
 * that lies just between them would belong to neither.
 */
function firstFrom(hits: readonly Hit[], time: number, top: number): number {
  let low = 0;
  let high = hits.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (top + hits[middle].time < time) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Every draw is a function of what it is drawn for, so that an edit elsewhere changes none. */
function holds(odds: Odds | null, count: number, run: number, cell: number, id: number): boolean {
  if (!odds) return true;
  if ((count % odds.of === odds.turn) === odds.others) return false;
  return odds.chance >= 100 || (hash32(run, cell, id, 0) / 4294967296) * 100 < odds.chance;
}
