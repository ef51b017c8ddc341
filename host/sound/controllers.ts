/**
 * The controllers of outside instruments that lanes and modulators move: read off the core as it plays, and sent when
 * they have changed, no faster than the instrument can follow. What moves no more goes back to rest, whatever became of the
 * lane, the modulator, the kit or the music.
 */
import { curveValueAt, type Lane, type Pad, type Project, type TrackId } from '../../vocabulary/index';
import type { SoundCore } from './core';
import { controllerAtRest, controllerTarget, trackProgram } from './program';
import { controllerMax, SLOT_COUNT } from './slots';
import type { Ahead } from './transport/ahead';
import type { MidiOut } from './transport/notes';
import { patternOf } from './transport/song';
import type { Transport, Turn } from './transport/transport';
import { BLOCK } from './voice/buffers';

const NO_LANES: readonly Lane[] = [];

interface Moved {
  readonly track: TrackId;
  readonly control: number;
  readonly value: number;
}

export class Controllers {
  private next = 0;
  /** The run of the transport, and the jump ahead of it, that have been seen. */
  private play = 0;
  private turn: Turn | null = null;
  /** Where the pass began that has been told of, in quarter notes of the run, and the programs that have been. */
  private pass = 0;
  private patched = Number.NEGATIVE_INFINITY;
  /** Last sent and not at rest, by track and controller, and whether it is to be told again though nothing has changed. */
  private readonly sent = new Map<string, Moved & { again: boolean }>();

  constructor(
    private readonly core: SoundCore,
    private readonly transport: Transport,
    /** Knows where early tracks are. Without it nobody listens but a file, which forgets nothing. */
    private readonly ahead: Ahead | null = null,
  ) {}

  /** Whether lanes run: in a count-in only from just before its end. */
  private get runs(): boolean {
    const { playing, course, turn } = this.transport;
    return playing && (!course.starting || turn !== null);
  }

  /** What holds still is told again with each pass and behind each program. In between, the instrument's own knob counts. */
  private remind(): void {
    const { now, course, patched } = this.transport;
    const pass = course.behind + (course.place?.played ?? 0);
    const programs = patched > now ? this.patched : patched;
    const mayForget = this.ahead && (pass !== this.pass || programs !== this.patched);
    if (mayForget) for (const one of this.sent.values()) one.again = true;
    this.pass = pass;
    this.patched = programs;
  }

  /** After each block. */
  run(out: MidiOut[]): void {
    const { project, now, rate, midiOut, course, turn, outlet } = this.transport;
    const play = this.runs ? course.plays : 0;
    // The first note does not wait, nor does that of the next pattern, nor any with which a modulator begins anew.
    const begins = outlet.lastStart >= now - BLOCK;
    const waits = now < this.next && !begins && play === this.play && (turn === null || turn === this.turn);
    if (!project || waits) return;
    this.play = play;
    this.turn = turn;
    this.next = now + rate / midiOut.controlRate;
    this.remind();
    const moving = this.moving(project);
    for (const [key, one] of this.sent) {
      if (moving.has(key)) continue;
      // Behind the hand it is told again, though nothing may have changed.
      if (this.transport.recorder.isTouched(one.track, one.control)) one.again = true;
      else this.rest(project, key, out);
    }
    for (const [key, one] of moving) {
      const before = this.sent.get(key);
      if (before?.value === one.value && !before.again) continue;
      this.sent.set(key, { ...one, again: false });
      this.send(project, one, one.value, out);
    }
  }

  /** Nothing moves any more. */
  letGo(out: MidiOut[]): void {
    const { project } = this.transport;
    for (const key of this.sent.keys()) if (project) this.rest(project, key, out);
  }

  private rest(project: Project, key: string, out: MidiOut[]): void {
    const moved = this.sent.get(key)!;
    this.sent.delete(key);
    this.send(project, moved, null, out);
    // Another track may move it on the same instrument, and has said so before.
    for (const one of this.sent.values()) {
      if (one.control === moved.control) one.again = true;
    }
  }

  /** Null brings it to rest. */
  private send(project: Project, { track, control }: Moved, value: number | null, out: MidiOut[]): void {
    const { hands } = this.transport;
    const own = hands.kitOf(track);
    // Where a track is gone, the engine lets go of what it has moved.
    if (!own) return;
    const ready = (this.runs && this.playedBy(project, track).pattern?.kitId) || own;
    const rest = controllerAtRest(project, ready, project.kits[own].pads[track], control);
    const to = value ?? rest;
    if (to === null) return;
    const note = out.findIndex(({ kind }) => kind === 'noteOn');
    // When the music begins, the first notes of an early track are overdue.
    const first = out.find((one) => one.kind === 'noteOn' && one.track === track);
    // A note of this block has left already, and may be due on its first frame.
    const before = this.transport.now - 2 * BLOCK;
    const frame = Math.max(0, Math.min(before, first?.frame ?? Number.POSITIVE_INFINITY));
    const event: MidiOut = { kind: 'control', frame, track, control, value: to, rest };
    out.splice(note < 0 ? out.length : note, 0, event);
  }

  /** The change of pattern that comes before the next message, if any. */
  private coming(): Turn | null {
    const { turn } = this.transport;
    return turn && turn.frame <= this.next + BLOCK ? turn : null;
  }

  /** While stopped only notes move anything that is heard, and a tail behind the last one. */
  private isAwake(track: TrackId): boolean {
    const { outlet, now, rate, midiOut } = this.transport;
    const played = outlet.played.get(track);
    return this.runs || (played !== undefined && (played.open > 0 || now < played.end + midiOut.controlTail * rate));
  }

  /** The pattern that a track plays by the next message, and where it is there if it is early. */
  private playedBy(project: Project, track: TrackId) {
    const { playingPattern, viewed } = this.transport;
    const early = this.ahead?.placeOf(track, this.next) ?? null;
    const heard = patternOf(project, this.coming()?.pattern ?? null) ?? playingPattern ?? viewed;
    return { early, pattern: early ? patternOf(project, early.pattern) : heard };
  }

  /** Where lanes and modulators want the controllers of all tracks that play, by track and controller. */
  private moving(project: Project): Map<string, Moved> {
    const moving = new Map<string, Moved>();
    for (const [kit, { order, pads }] of Object.entries(project.kits)) {
      for (const [place, track] of order.entries()) {
        const pad = pads[track];
        if (pad.params.padType !== 'midi') continue;
        const { early, pattern } = this.playedBy(project, track);
        if (pattern?.kitId !== kit || !(early || this.isAwake(track))) continue;
        const lanes = early || this.runs ? (project.lanes[pattern.id]?.[track] ?? NO_LANES) : NO_LANES;
        for (const [control, exact] of this.moved(pad, place, lanes, early)) {
          // What a hand turns the instrument hears from the hand.
          if (this.transport.recorder.isTouched(track, control)) continue;
          moving.set(`${track} ${control}`, { track, control, value: Math.floor(exact + 0.5) });
        }
      }
    }
    return moving;
  }

  /**
   * The next message comes too late for a note that begins before it, so this one says what will be asked for by then. An
   * early track's lanes are as early as its notes; where a modulator will be nobody knows so soon.
   */
  private moved(pad: Pad, place: number, lanes: readonly Lane[], early: Turn | null): Map<number, number> {
    const program = trackProgram(pad, place);
    const values = new Map<number, number>();
    const { beat, clock, now, ending } = this.transport;
    // Behind the end a lane would begin anew.
    const next = Math.min(this.next, ending - 2);
    const reached = (early ?? this.coming())?.beat ?? beat + (next - now) / clock.framesPerBeat;
    for (const slot of program.mods.routeSlots) {
      if (slot < SLOT_COUNT) continue;
      const control = program.controllers[slot - SLOT_COUNT];
      const value = this.core.value(program.track, control, next);
      // An early track may play on a kit that the core does not know yet.
      if (!Number.isNaN(value)) values.set(control, value);
    }
    for (const { target, points, lengthBeats } of lanes) {
      const control = controllerTarget(target);
      if (control === 0 || values.has(control) || points.length === 0) continue;
      const at = reached / lengthBeats;
      values.set(control, (curveValueAt(points, at - Math.floor(at)) ?? 0.5) * controllerMax(control));
    }
    return values;
  }
}
