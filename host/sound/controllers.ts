/**
 * The controllers of outside instruments that lanes and modulators move: read off the core as it plays, and sent when
 * they have changed, no faster than the instrument can follow.
 */
import { curveValueAt, type Lane, type Project, type TrackId } from '../../vocabulary/index';
import type { SoundCore } from './core';
import { controllerTarget, type TrackProgram, trackProgram } from './program';
import { controllerMax, SLOT_COUNT } from './slots';
import type { MidiOut } from './transport/notes';
import type { Transport, Turn } from './transport/transport';
import { BLOCK } from './voice/buffers';

const NO_LANES: readonly Lane[] = [];

export class Controllers {
  private next = 0;
  /** Runs of the transport that have been seen. */
  private plays = 0;
  /** Values last sent, by track and controller. */
  private readonly sent = new Map<TrackId, Map<number, number>>();

  constructor(
    private readonly core: SoundCore,
    private readonly transport: Transport,
  ) {}

  /** After each block. */
  run(out: MidiOut[]): void {
    const { transport } = this;
    const { project, now, rate, midiOut } = transport;
    // The first note does not wait.
    if (!project || (now < this.next && transport.plays === this.plays)) return;
    this.plays = transport.plays;
    this.next = now + rate / midiOut.controlRate;
    const pattern = transport.playingPattern ?? transport.viewed;
    const kit = pattern && project.kits[pattern.kitId];
    if (!pattern || !kit) return;
    for (let place = 0; place < kit.order.length; place++) {
      const pad = kit.pads[kit.order[place]];
      if (pad.params.padType !== 'midi') continue;
      const program = trackProgram(pad, place);
      const lanes = transport.playing
        ? (project.lanes[this.turn()?.pattern ?? pattern.id]?.[pad.id] ?? NO_LANES)
        : NO_LANES;
      this.runTrack(pad.id, program, lanes, out);
    }
    for (const track of this.sent.keys()) if (!isIn(project, track)) this.sent.delete(track);
  }

  private runTrack(track: TrackId, program: TrackProgram, lanes: readonly Lane[], out: MidiOut[]): void {
    const before = this.sent.get(track);
    if (!before && lanes.length === 0 && program.controllers.length === 0) return;
    const sent = before ?? new Map<number, number>();
    const values = this.isAwake(track) ? this.moved(track, program, lanes) : new Map<number, number>();
    // What moves no more goes back to its knob.
    for (const control of sent.keys()) {
      const at = program.controllers.indexOf(control);
      if (!values.has(control) && at >= 0) values.set(control, program.values[SLOT_COUNT + at]);
      else if (!values.has(control)) sent.delete(control);
    }
    const awake = values.size > 0 && this.isAwake(track);
    for (const [control, exact] of values) {
      const value = Math.floor(exact + 0.5);
      if (sent.get(control) !== value) {
        const note = out.findIndex(({ kind }) => kind === 'noteOn');
        const frame = Math.max(0, this.transport.now - BLOCK);
        out.splice(note < 0 ? out.length : note, 0, { kind: 'control', frame, track, control, value });
      }
      sent.set(control, value);
    }
    if (awake) this.sent.set(track, sent);
    else this.sent.delete(track);
  }

  /** The change of pattern that comes before the next message, if any. */
  private turn(): Turn | null {
    const { turn } = this.transport;
    return turn && turn.frame <= this.next + BLOCK ? turn : null;
  }

  /** While stopped only notes move anything that is heard, and a tail behind the last one. */
  private isAwake(track: TrackId): boolean {
    const { playing, outlet, now, rate, midiOut } = this.transport;
    const played = outlet.played.get(track);
    return playing || (played !== undefined && (played.open > 0 || now < played.end + midiOut.controlTail * rate));
  }

  /** The next message comes too late for a note that begins before it, so this one says what will be asked for by then. */
  private moved(track: TrackId, program: TrackProgram, lanes: readonly Lane[]): Map<number, number> {
    const values = new Map<number, number>();
    const { beat, clock, now, recorder } = this.transport;
    const turn = this.turn();
    const reached = turn ? turn.beat : beat + (this.next - now) / clock.framesPerBeat;
    for (const slot of program.mods.routeSlots) {
      if (slot < SLOT_COUNT) continue;
      const control = program.controllers[slot - SLOT_COUNT];
      values.set(control, this.core.value(program.track, control, this.next));
    }
    for (const { target, points, lengthBeats } of lanes) {
      const control = controllerTarget(target);
      if (control === 0 || values.has(control) || points.length === 0) continue;
      if (!recorder.isTouched(track, control)) {
        const place = reached / lengthBeats;
        values.set(control, (curveValueAt(points, place - Math.floor(place)) ?? 0.5) * controllerMax(control));
      } else if (program.controllers.includes(control)) values.set(control, this.core.value(program.track, control));
    }
    return values;
  }
}

function isIn(project: Project, track: TrackId): boolean {
  return Object.values(project.kits).some(({ pads }) => Object.hasOwn(pads, track));
}
