/**
 * One note of one track, rendered alone up to the track's meter: what pictures draw and Normalize measures. No kit
 * effects, no sends, no neighbours.
 */
import {
  ENV_MODE_IDS,
  PAD_TYPE_IDS,
  type Pad,
  type ParamMap,
  type Project,
  type TrackId,
} from '../../vocabulary/index';
import { endNote, HeldNotes, playNote } from './allocation';
import { type TrackProgram, trackProgram } from './program';
import type { SoundBank } from './samples';
import { SLOT } from './slots';
import { Bus } from './strip';
import { type Stage, Track } from './track';
import { BLOCK } from './voice/buffers';
import type { OscillatorTap } from './voice/oscillators';
import { VoicePool } from './voice/voice';

const SEED = 0x5eed;
/** Frames between two looks at the modulators. */
const STEP = 16;

export interface SoloNote {
  readonly project: Project;
  readonly track: TrackId;
  readonly rate: number;
  readonly note: number;
  readonly velocity: number;
  /** Beats per minute, for whatever follows the clock. */
  readonly tempo: number;
  readonly sounds: SoundBank;
}

export interface SoloSound {
  readonly left: Float32Array;
  readonly right: Float32Array;
  readonly frames: number;
  /** Frame of the note-off. */
  readonly gate: number;
}

/** Compiles the track with some parameters set otherwise; null for a gone track. */
export function soloProgram(project: Project, track: TrackId, changed: ParamMap): TrackProgram | null {
  for (const kit of Object.keys(project.kits) as (keyof Project['kits'])[]) {
    const branch = project.kits[kit];
    if (!Object.hasOwn(branch.pads, track)) continue;
    const pad: Pad = { ...branch.pads[track], params: { ...branch.pads[track].params, ...changed } };
    return trackProgram(pad, branch.order.indexOf(track));
  }
  return null;
}

/** How long a picture holds its note: until the sound has shown what it does. */
export function usualGate({ values }: TrackProgram, rate: number): number {
  const hold = values[SLOT.voiceEnvMode] === ENV_MODE_IDS.ad ? values[SLOT.voiceHold] : 0;
  const seconds = values[SLOT.voiceAttack] + hold + values[SLOT.voiceDecay] + 0.25;
  return Math.floor(rate * Math.min(8, Math.max(0.5, seconds)));
}

/** Renders until the track is quiet, at most `most` frames. */
export function renderSolo(
  program: TrackProgram,
  { project, rate, note, velocity, tempo, sounds }: SoloNote,
  gate: number,
  most: number,
  tap: OscillatorTap | null,
): SoloSound {
  sounds.allow(project.samples);
  const stage: Stage = {
    rate,
    chains: [],
    pool: new VoicePool(rate, 1),
    sounds,
    step: STEP,
    tuning: project.info.baseTuning,
    solo: null,
    patient: true,
    keys: new Set(),
  };
  const beatsPerFrame = tempo / 60 / rate;
  const pulse = { frame: 0, beat: 0, lead: 0, playing: false, beatsPerFrame, rate, seed: SEED };
  const dry = new Bus();
  const track = new Track(program, stage, pulse, { dry, reverb: new Bus(), delay: new Bus() });
  const notes = new HeldNotes();
  // Whoever else drives its compressor is silent here.
  if (program.key !== 0) track.key = new Track(program, stage, pulse, track.outlets);
  track.tap = tap;
  if (track.machine !== PAD_TYPE_IDS.midi) playNote(track, notes, 1, note < 0 ? 60 : note, velocity, 0, -1, null);

  const left = new Float32Array(most + BLOCK);
  const right = new Float32Array(most + BLOCK);
  let frames = 0;
  while (frames < most && !(track.idle && frames > 0)) {
    dry.empty();
    track.begin();
    if (gate >= frames && gate < frames + BLOCK) {
      track.advance(gate - frames);
      endNote(track, notes, 1);
    }
    track.advance(BLOCK);
    left.set(dry.left, frames);
    right.set(dry.right, frames);
    frames += BLOCK;
    pulse.frame = frames;
    pulse.beat = frames * beatsPerFrame;
  }
  return { left, right, frames: Math.min(frames, most), gate };
}
