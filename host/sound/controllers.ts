/**
 * The controllers of outside instruments that lanes and modulators move: read off the core as it plays, and sent when
 * they have changed, no faster than the instrument can follow.
 */
import { curveValueAt, type Lane, type Project, type TrackId } from '../../vocabulary/index';
import type { SoundCore } from './core';
import { controllerTarget, type TrackProgram, trackProgram } from './program';
import { controllerMax, SLOT_COUNT } from './slots';
import type { MidiOut } from './transport/notes';
import type { Transport } from './transport/transport';

const NO_LANES: readonly Lane[] = [];

export class Controllers {
  private next = 0;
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
    if (now < this.next || !project) return;
    this.next = now + rate / midiOut.controlRate;
    const pattern = transport.playingPattern ?? transport.viewed;
    const kit = pattern && project.kits[pattern.kitId];
    if (!pattern || !kit) return;
    for (let place = 0; place < kit.order.length; place++) {
      const pad = kit.pads[kit.order[place]];
      if (pad.params.padType !== 'midi') continue;
      const program = trackProgram(pad, place);
      const lanes = transport.playing ? (project.lanes[pattern.id]?.[pad.id] ?? NO_LANES) : NO_LANES;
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
        out.push({ kind: 'control', frame: this.transport.now, track, control, value });
      }
      sent.set(control, value);
    }
    if (awake) this.sent.set(track, sent);
    else this.sent.delete(track);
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
    const { beat, clock } = this.transport;
    const ahead = this.next - this.transport.now;
    for (const slot of program.mods.routeSlots) {
      if (slot < SLOT_COUNT) continue;
      const control = program.controllers[slot - SLOT_COUNT];
      values.set(control, this.core.value(program.track, control, this.next));
    }
    for (const { target, points, lengthBeats } of lanes) {
      const control = controllerTarget(target);
      if (control === 0 || values.has(control) || points.length === 0) continue;
      if (program.controllers.includes(control))
        values.set(control, this.core.value(program.track, control, this.next));
      else if (!this.transport.recorder.isTouched(track, control)) {
        const turn = (beat + ahead / clock.framesPerBeat) / lengthBeats;
        values.set(control, (curveValueAt(points, turn - Math.floor(turn)) ?? 0.5) * controllerMax(control));
      }
    }
    return values;
  }
}

function isIn(project: Project, track: TrackId): boolean {
  return Object.values(project.kits).some(({ pads }) => Object.hasOwn(pads, track));
}
