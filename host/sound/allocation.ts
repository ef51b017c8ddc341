/**
 * Which voice a note gets: hits of a drum overlap, a mono track hands its one voice from note to note, a poly track
 * steals when all its voices sound.
 */
import { ENV_MODE_IDS, PAD_TYPE_IDS, VOICE_STEAL_IDS, type VoiceOverride } from '../../vocabulary/index';
import { NOTE_FLAG } from './events';
import { OSC, OSC_STRIDE, SLOT } from './slots';
import type { StepSound } from './step_sound';
import type { Track } from './track';
import { hasSample } from './voice/oscillators';
import { OSCILLATORS } from './voice/pitch';
import type { Voice } from './voice/voice';

/** Hits of one drum that may overlap. */
const DRUM_VOICES = 8;
/** A drum has no control for it. */
const DRUM_GLIDE_SECONDS = 0.1;
/** Keys of a mono track that can be held at once. */
const HELD_ROOM = 64;

/** The notes held on a track, newest last, with what their steps play of their own. */
export class HeldNotes {
  readonly handles = new Float64Array(HELD_ROOM);
  readonly notes = new Float64Array(HELD_ROOM);
  readonly velocities = new Float64Array(HELD_ROOM);
  readonly overrides: (VoiceOverride | null)[] = new Array(HELD_ROOM).fill(null);
  readonly machines = new Float64Array(HELD_ROOM);
  count = 0;

  add(handle: number, note: number, velocity: number, override: VoiceOverride | null, machine: number): void {
    if (this.count === HELD_ROOM) this.removeAt(0);
    this.handles[this.count] = handle;
    this.notes[this.count] = note;
    this.velocities[this.count] = velocity;
    this.machines[this.count] = machine;
    this.overrides[this.count++] = override;
  }

  remove(handle: number): void {
    for (let k = this.count - 1; k >= 0; k--) if (this.handles[k] === handle) this.removeAt(k);
  }

  clear(): void {
    this.count = 0;
    this.overrides.fill(null);
  }

  private removeAt(at: number): void {
    this.handles.copyWithin(at, at + 1, this.count);
    this.notes.copyWithin(at, at + 1, this.count);
    this.velocities.copyWithin(at, at + 1, this.count);
    this.machines.copyWithin(at, at + 1, this.count);
    this.overrides.copyWithin(at, at + 1, this.count);
    this.overrides[--this.count] = null;
  }
}

/** `handle` names the note until it ends, `from` a note to glide from or -1, `sound` a step's own. */
type Play = (
  track: Track,
  handle: number,
  note: number,
  velocity: number,
  flags: number,
  from: number,
  sound: StepSound | null,
) => void;

export function playNote(
  track: Track,
  heldNotes: HeldNotes,
  handle: number,
  note: number,
  velocity: number,
  flags: number,
  from: number,
  sound: StepSound | null,
): void {
  const machine = sound === null ? track.machine : sound.program.values[SLOT.padType];
  track.ordinal++;
  track.mods.start(track.pulse, track.ordinal, velocity, heldNotes.count > 0);
  heldNotes.add(handle, note, velocity, sound === null ? null : sound.override, machine);
  if (!track.needed) return;
  if (machine === PAD_TYPE_IDS.drum) playDrum(track, handle, note, velocity, flags, from, sound);
  else if (machine === PAD_TYPE_IDS.mono) playMono(track, handle, note, velocity, flags, from, sound);
  else if (machine === PAD_TYPE_IDS.poly) playPoly(track, handle, note, velocity, flags, from, sound);
}

export function endNote(track: Track, heldNotes: HeldNotes, handle: number): void {
  heldNotes.remove(handle);
  if (heldNotes.count === 0) track.mods.letGo();
  for (const voice of track.voices) {
    if (voice.handle !== handle || !voice.held) continue;
    const mono = voice.values[SLOT.padType] === PAD_TYPE_IDS.mono;
    const back = mono && !voice.fading ? noteBelow(track, heldNotes, voice) : -1;
    if (back >= 0) goBack(track, heldNotes, back, voice);
    else voice.ending = true;
  }
}

/**
 * The place of the held note that a mono voice returns to, -1 for none: the newest one on a mono voice, or else one of a
 * chord that gave way to it. A tone passes over hits, which would have to be struck again.
 */
function noteBelow(track: Track, { count, handles, overrides, machines }: HeldNotes, voice: Voice): number {
  const hit = isStruck(voice.values);
  let chord = -1;
  for (let k = count - 1; k >= 0; k--) {
    const sound = track.stepSound(overrides[k]);
    if (!hit && isStruck(valuesOf(track, sound))) continue;
    if (machines[k] === PAD_TYPE_IDS.mono) return k;
    if (machines[k] === PAD_TYPE_IDS.poly && chord < 0 && !sounds(track, handles[k])) chord = k;
  }
  return chord;
}

function sounds(track: Track, handle: number): boolean {
  for (const voice of track.voices) if (voice.handle === handle && !voice.fading) return true;
  return false;
}

/** The one voice of a mono track returns to a note still held, and to the sound of its step. */
function goBack(track: Track, { handles, notes, velocities, overrides }: HeldNotes, at: number, voice: Voice): void {
  const note = notes[at];
  const sound = track.stepSound(overrides[at]);
  const struck = isStruck(valuesOf(track, sound));
  const time = glideFrames(track, sound);
  if (struck || plays(voice, sound)) {
    voice.handle = handles[at];
    voice.glideTo(note, time);
    track.lastPlace = note;
    return;
  }
  // A hit rings out beside it.
  const rings = voice.values[SLOT.voiceEnvMode] === ENV_MODE_IDS.ad;
  if (rings) voice.ending = true;
  const [place, glide] = rings ? [note, 0] : [voice.place, time];
  track.start(handles[at], note, velocities[at], sound, place, glide, rings ? null : voice, true);
}

const valuesOf = (track: Track, sound: StepSound | null) => (sound === null ? track.values : sound.program.values);

/** Whether a sound is a hit or a pluck, or has a sample that is played once: nothing of it can be taken up later. */
function isStruck(values: Float64Array): boolean {
  if (values[SLOT.voiceEnvMode] === ENV_MODE_IDS.ad || values[SLOT.voiceSustain] === 0) return true;
  return hasSample(values, false);
}

/** What makes a step's own sound another one, and not only another colour of its track's. */
const SHAPE: number[] = [SLOT.padType, SLOT.voiceEnvMode, SLOT.voiceSustain];
for (let k = 0; k < OSCILLATORS; k++) SHAPE.push(k * OSC_STRIDE + OSC.Type);

const hasShape = (sound: StepSound | null) => sound !== null && SHAPE.some((slot) => sound.program.own[slot] === 1);

/** What decides how a note begins: its step's own value, or else the track's. */
function valueFor(track: Track, sound: StepSound | null, slot: number): number {
  return sound !== null && sound.program.own[slot] === 1 ? sound.program.values[slot] : track.values[slot];
}

function glideFrames(track: Track, sound: StepSound | null): number {
  return valueFor(track, sound, SLOT.portamentoTime) * track.stage.rate;
}

/** The sounding voice whose pitch lies nearest; `from` names a note instead. */
function nearest(track: Track, note: number, from: number): Voice | null {
  let found: Voice | null = null;
  for (const voice of track.voices) {
    if (voice.fading || (from >= 0 && voice.note !== from)) continue;
    if (found === null || Math.abs(voice.place - note) < Math.abs(found.place - note)) found = voice;
  }
  return found;
}

/** Where a glide into a note begins. */
function origin(track: Track, source: Voice | null, note: number, from: number): number {
  if (source !== null) return source.place;
  if (from >= 0) return from;
  return track.lastPlace < 0 ? note : track.lastPlace;
}

const playDrum: Play = (track, handle, note, velocity, flags, from, sound) => {
  if (valueFor(track, sound, SLOT.retriggerMode) === 1) {
    // A kick on one step leaves the chord around it alone.
    for (const voice of track.voices) {
      if (voice.values[SLOT.padType] === PAD_TYPE_IDS.drum) voice.fadeOut(track.fadeFrames);
    }
  } else makeRoom(track, DRUM_VOICES, VOICE_STEAL_IDS.oldest);
  if ((flags & NOTE_FLAG.glide) === 0) {
    track.start(handle, note, velocity, sound, note, 0);
    return;
  }
  const place = origin(track, nearest(track, note, from), note, from);
  track.start(handle, note, velocity, sound, place, DRUM_GLIDE_SECONDS * track.stage.rate);
};

/** Whether the voice plays this step, or like it none. It goes on with what an edit has made of the step's sound. */
function plays(voice: Voice, sound: StepSound | null): boolean {
  if (voice.step === sound) return true;
  if (voice.step === null || sound === null || voice.step.program.content !== sound.program.content) return false;
  voice.step = sound;
  voice.stepMods?.adopt(sound.program.mods);
  if (voice.mods !== null) voice.mods.freed = sound.program.freed;
  return true;
}

const playMono: Play = (track, handle, note, velocity, flags, from, sound) => {
  const tied = (flags & NOTE_FLAG.tied) !== 0;
  let sounding: Voice | null = null;
  for (const voice of track.voices) if (voice.held && !voice.fading && (tied || !voice.ending)) sounding = voice;
  const legato = (flags & NOTE_FLAG.legato) !== 0 || valueFor(track, sound, SLOT.legato) === 1;
  const same = sounding !== null && plays(sounding, sound);
  if (sounding !== null && same && !track.needsStart(sounding, legato)) {
    sounding.handle = handle;
    sounding.ending = false;
    sounding.glideTo(note, glideFrames(track, sound));
    track.lastPlace = note;
    if (!legato) again(track, sounding, velocity);
    return;
  }
  const glides = (flags & (NOTE_FLAG.glide | NOTE_FLAG.legato)) !== 0 || sounding !== null;
  const place = glides ? origin(track, sounding, note, from) : note;
  // A step's own tom is struck also in a line that runs on, and so is the line behind it.
  const runsOn = same || (sounding !== null && !hasShape(sounding.step) && !hasShape(sound));
  for (const voice of track.voices) voice.fadeOut(track.fadeFrames);
  track.start(handle, note, velocity, sound, place, glides ? glideFrames(track, sound) : 0, sounding, legato && runsOn);
};

/** A new attack on a voice that goes on sounding. */
function again(track: Track, voice: Voice, velocity: number): void {
  voice.ordinal = track.ordinal;
  voice.mods?.start(track.pulse, track.ordinal, velocity, true);
  voice.stepMods?.start(track.pulse, track.ordinal, velocity, true);
  voice.attackAgain(velocity);
}

const playPoly: Play = (track, handle, note, velocity, flags, from, sound) => {
  for (const voice of track.voices) if (voice.note === note && voice.held) voice.ending = true;
  const glides = (flags & NOTE_FLAG.glide) !== 0 || valueFor(track, sound, SLOT.portamento) === 1;
  const source = glides ? nearest(track, note, from) : null;
  const free = source !== null && (!source.held || source.ending || from >= 0);
  const taken = source !== null && free && source.startedAt !== track.pulse.frame && plays(source, sound);
  if (taken && !track.needsStart(source, false)) {
    source.handle = handle;
    source.startedAt = track.pulse.frame;
    source.glideTo(note, glideFrames(track, sound));
    track.lastPlace = note;
    again(track, source, velocity);
    return;
  }
  const place = glides ? origin(track, source, note, from) : note;
  const former = taken ? source : null;
  if (former !== null) former.fadeOut(track.fadeFrames);
  makeRoom(track, valueFor(track, sound, SLOT.voiceMode), valueFor(track, sound, SLOT.voiceStealMode));
  const voice = track.start(handle, note, velocity, sound, place, glides ? glideFrames(track, sound) : 0, former);
  voice.startedAt = track.pulse.frame;
};

/** Fades voices out until one more fits under the limit. */
function makeRoom(track: Track, limit: number, mode: number): void {
  for (;;) {
    let sounding = 0;
    let pick: Voice | null = null;
    for (const voice of track.voices) {
      if (voice.fading) continue;
      sounding++;
      if (pick === null || goesBefore(voice, pick, mode)) pick = voice;
    }
    if (sounding < limit || pick === null) return;
    pick.fadeOut(track.fadeFrames);
  }
}

/**
 * More than this, in plain waves, no core is asked to play at once: about what one processor can do. No sound that anybody
 * would want comes near it, but a file may ask for anything. `spared` is the note that has just begun.
 */
const HEAVIEST = 2500;

/** Fades voices of any track out until the rest can be played in time. */
export function lighten(voices: readonly Voice[], spared: Voice | null, fadeFrames: number): void {
  let load = 0;
  for (const voice of voices) if (!voice.fading) load += voice.weight;
  while (load > HEAVIEST) {
    let pick: Voice | null = null;
    for (const voice of voices) {
      if (voice.fading || voice === spared) continue;
      if (pick === null || goesBefore(voice, pick, VOICE_STEAL_IDS.quietest)) pick = voice;
    }
    if (pick === null) return;
    pick.fadeOut(fadeFrames);
    load -= pick.weight;
  }
}

function goesBefore(one: Voice, other: Voice, mode: number): boolean {
  const oneHeld = one.held && !one.ending;
  const otherHeld = other.held && !other.ending;
  if (oneHeld !== otherHeld) return !oneHeld;
  if (mode === VOICE_STEAL_IDS.newest) return one.ordinal > other.ordinal;
  if (mode === VOICE_STEAL_IDS.quietest && one.level !== other.level) return one.level < other.level;
  return one.ordinal < other.ordinal;
}

/** Lets the oldest go when a track has been given fewer voices than sound. */
export function dropSurplus(track: Track): void {
  if (track.machine !== PAD_TYPE_IDS.poly) return;
  let surplus = -track.values[SLOT.voiceMode];
  for (const voice of track.voices) if (isCounted(voice)) surplus++;
  for (const voice of track.voices) {
    if (surplus <= 0) return;
    if (!isCounted(voice)) continue;
    voice.ending = true;
    surplus--;
  }
}

/** A step with Voices of its own keeps its chord. */
function isCounted({ held, fading, step }: Voice): boolean {
  return held && !fading && step?.program.own[SLOT.voiceMode] !== 1;
}
