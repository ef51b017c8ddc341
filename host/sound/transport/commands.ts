// What the page may ask of the audio thread, by the names and with the arguments of the bridge. The engine has checked them:
// an id is an id here, though it may name something that is gone.

import type { KitId, PatternId, RowId, TrackId } from '../../../vocabulary/index';
import { EVENT } from '../events';
import type { MidiOutSettings } from './midi_out';
import type { Transport } from './transport';

type Switch = boolean | 0 | 1;

const COMMANDS = {
  transportPlay: (to: Transport, _atSample: number, song: Switch) => to.play(Boolean(song)),
  transportStop: (to: Transport) => to.stop(),
  transportStopToTop: (to: Transport) => to.stopToTop(),
  transportQueuePattern: (to: Transport, pattern: PatternId | '', _deck?: number) => to.queuePattern(pattern || null),
  transportSetSongPointer: (to: Transport, row: RowId | '') => to.setSongPointer(row || null),
  transportLeaveSongMode: (to: Transport) => to.leaveSongMode(),
  /** Only its number counts. */
  transportFence: (_to: Transport) => {},
  handoverToKit: (to: Transport, _kit: KitId) => to.handoverToKit(),

  trigger: (
    to: Transport,
    _deck: number,
    track: TrackId,
    at: number,
    until: number,
    velocity: number,
    note: number,
    glide: Switch,
    from: number,
    pattern: PatternId | '',
    step: number,
  ) => to.hands.trigger({ track, at, until, velocity, note, glide: Boolean(glide), from, pattern, step }),
  noteOff: (to: Transport, _deck: number, track: TrackId, at: number, note: number) =>
    to.hands.noteOff(track, note, at),
  /** A key of another instrument. `known`: the track's own device, which has played the note already. */
  outsideNoteOn: (
    to: Transport,
    track: TrackId,
    note: number,
    velocity: number,
    pattern: PatternId,
    step: number,
    known: boolean,
  ) => to.hands.trigger({ track, at: 0, until: -1, velocity, note, glide: false, from: -1, pattern, step, known }),
  outsideNoteOff: (to: Transport, track: TrackId, note: number) => to.hands.live.liftOutside(track, note, to.now),
  /** -1..1. */
  outsideBend: (to: Transport, track: TrackId, bend: number) => to.tellTrack(track, EVENT.bend, bend, 0, 0),
  allNotesOff: (to: Transport, deck: number, release: number) => to.hands.allNotesOff(deck, release),
  lfoTrigger: (to: Transport, _deck: number, track: TrackId) => to.tellTrack(track, EVENT.lfoRestart, 0, 0, 0),
  setKbHold: (to: Transport, on: Switch) => {
    to.hands.live.latching = Boolean(on);
  },
  releaseKbLatched: (to: Transport) => to.hands.live.releaseLatched(to.now),
  auditionVoice: (to: Transport, track: TrackId, step: number) => to.hands.audition(track, step),
  clearMasterFx: (to: Transport, deck: number) => {
    for (const kit of to.kitsOn(deck)) to.tellKit(kit, EVENT.cutTails, 0, 0);
  },

  setPadParamAt: (to: Transport, _deck: number, track: TrackId, param: number, value: number, at: number) =>
    to.tellTrack(track, EVENT.param, param, value, 0, at),
  setPadParamRamp: (to: Transport, _deck: number, track: TrackId, param: number, value: number, ramp: number) =>
    to.tellTrack(track, EVENT.param, param, value, ramp),
  setParamTouch: (to: Transport, _deck: number, track: TrackId, param: number, on: Switch) =>
    to.recorder.touch(track, param, 1, Boolean(on), to.now),
  previewKitFxParam: (to: Transport, kit: KitId, param: number, value: number) =>
    to.tellKit(kit, EVENT.kitFx, param, value),

  /** The record arm gates recording and metronome; the rest steers MIDI input. */
  setUiSelection: (to: Transport, _track: TrackId | '', _step: number, recording: Switch, ..._rest: unknown[]) => {
    to.recorder.armed = Boolean(recording);
  },
  setRecordConfig: (to: Transport, quantize: Switch, latency: number, overdub: Switch) =>
    Object.assign(to.recorder, { quantize: Boolean(quantize), compensation: latency, overdub: Boolean(overdub) }),
  setMetronomeConfig: (to: Transport, enabled: Switch, leading: Switch, level: number, accent: Switch) =>
    Object.assign(to.metronome, {
      enabled: Boolean(enabled),
      leading: Boolean(leading),
      level,
      accent: Boolean(accent),
    }),
  /** Frames from the core to the ear. The engine measures it. */
  setOutputLatency: (to: Transport, frames: number) => {
    to.recorder.outputLatency = frames;
  },
  recordNoteOn: (to: Transport, track: TrackId, note: number, velocity: number, lateMs: number) =>
    to.recorder.noteOn(track, note, velocity, lateMs, to.now),
  /** A latched note goes on: its length is known when the latch ends. */
  recordNoteOff: (to: Transport, track: TrackId, note: number) => {
    if (!to.hands.live.isLatched(track, note)) to.recorder.noteOff(track, note, to.now);
  },
  recordParamPoint: (to: Transport, track: TrackId, param: number, value: number, gesture?: number) => {
    if (to.project) to.recorder.point(to.project, track, param, value, to.now, gesture);
  },
  /** The same from a controller, which needs no record arm. */
  recordController: (to: Transport, track: TrackId, param: number, value: number) => {
    if (to.project) to.recorder.point(to.project, track, param, value, to.now, null);
  },
  recordParamEnd: (to: Transport, track: TrackId, param: number) => to.recorder.endPoint(track, param, to.now),
  recordEndAll: (to: Transport) => to.recorder.endAll(to.now),

  /** `heard`: the frame of the stream that was heard when the master began. */
  masterStart: (to: Transport, song: boolean, heard?: number) => to.master.start(song, to.master.since(0, heard)),
  masterContinue: (to: Transport, song: boolean, heard?: number) => to.master.continue(song, to.master.since(0, heard)),
  /** `next`: the sixteenth of its next pulse since its start, null while its clock is not followed. */
  masterStop: (to: Transport, next: number | null, heard?: number) => to.master.stop(to.master.since(0, heard), next),
  masterPosition: (to: Transport, beats: number, next: number | null, heard?: number) =>
    to.master.position(beats, to.master.since(0, heard), next),
  masterPattern: (to: Transport, pattern: PatternId) => to.master.pick(pattern),
  /** The tempo of the pulse that came so many ms ago, and where the master was by then, in sixteenths since its start. */
  masterClock: (to: Transport, bpm: number, lateMs: number, sixteenths: number, heard?: number) =>
    to.master.pulse(bpm, to.master.since(lateMs, heard), sixteenths),
  /** What outside instruments need: milliseconds that they come later, and how it is with clock and controllers. */
  setMidiOut: (to: Transport, settings: MidiOutSettings) => {
    to.midiOut = settings;
    to.recorder.deviceLatency = (settings.delay * to.rate) / 1000;
    to.moves++;
  },
  /** An instrument has just got a program, and with it other controllers than lanes hold them at. */
  outsidePatched: (to: Transport) => {
    to.patched = Math.max(to.patched, to.now);
  },
} as const;

export type CommandName = keyof typeof COMMANDS;
type ArgsOf<N extends CommandName> = (typeof COMMANDS)[N] extends (to: Transport, ...args: infer A) => unknown
  ? A
  : never;
/** A command as it travels to the audio thread, each with its number. Numbers only grow. */
export type Command = { [N in CommandName]: readonly [name: N, ...args: ArgsOf<N>] }[CommandName];

/** Applies a command. Its number is the fence that the frames show from then on. */
export function apply(to: Transport, number: number, [name, ...args]: Command): void {
  (COMMANDS[name] as (to: Transport, ...args: readonly unknown[]) => unknown)(to, ...args);
  to.fence = Math.max(to.fence, number);
}
