/**
 * Turns a kit's records into the flat numbers the core plays from. A track is compiled again only when its record is
 * another object, so an edit costs one track however large the kit. Names, sparse values and rules end here.
 */
import {
  AGGREGATE_TARGETS,
  activeParamsFor,
  type CcControl,
  ctrlAtRest,
  ctrlOfParam,
  ENUM_PARAM_TABLES,
  GLOBAL_PARAM_IDS,
  idToWire,
  KIT_FX_LEGACY_DEFAULTS,
  type KitId,
  MOD_TARGET_ALIAS,
  OSC_FRAME_DEFAULT,
  OSC_TYPE_IDS,
  ownValue,
  PAD_MIDI_ABSENT,
  PAD_TYPE_IDS,
  type Pad,
  type ParamMap,
  type ParamName,
  type ParamValue,
  type Project,
  padParamValue,
  SAMPLE_TABLE_MAX_BYTES,
  type SoundRef,
  type TrackId,
  type VoiceOverride,
} from '../../vocabulary/index';
import { FX_RANGES, KIT_FX_KEYS } from './effects/kit_fx';
import { compileModulators, type ModProgram, type ModulatorOwner } from './modulation/program';
import {
  controllerId,
  controllerMax,
  held,
  OSC,
  OSC_STRIDE,
  SLOT,
  SLOT_COUNT,
  SLOT_MAX,
  SLOT_MIN,
  SLOT_NAMES,
  SLOT_TARGETS,
  type SlotName,
  slotOf,
} from './slots';

interface SoundProgram {
  /** By slot; a MIDI track's controllers follow the voice's parameters. */
  readonly values: Float64Array;
  /** 1 where the parameter counts under the machine and settings. */
  readonly used: Uint8Array;
  readonly mods: ModProgram;
  /** Content hash of each oscillator's sound, "" for none, and the frames of a wavetable's cycle. */
  readonly sounds: readonly string[];
  readonly cycles: readonly number[];
  /** The track whose level keys the compressor, 0 for the track itself. */
  readonly key: number;
}

export interface TrackProgram extends SoundProgram {
  /** The number in the track's id. */
  readonly track: number;
  readonly place: number;
  readonly pad: Pad;
  /** Wire ids of the controllers behind the voice's slots. */
  readonly controllers: Int32Array;
}

/** A step's own sound, laid over its track's. */
export interface StepProgram extends SoundProgram {
  /** Says all that the step has of its own: steps that say the same are one sound, copied or loaded. */
  readonly content: string;
  /** 1 where the step has a value of its own: nothing of the track moves it. */
  readonly own: Uint8Array;
  /** 1 for each of the track's modulators that this step is free of. */
  readonly freed: Uint8Array;
  /** Whether its notes run a strip of their own. */
  readonly strip: boolean;
}

export interface KitProgram {
  readonly kit: number;
  /** In track order. Each is compiled when its turn comes (`trackProgram`): a whole kit at once would take too long. */
  readonly pads: readonly Pad[];
  /** In the order of `KIT_FX_KEYS`. */
  readonly fx: Float64Array;
  /** Concert pitch in Hz. */
  readonly tuning: number;
  /** The sounds that the project lists; any other is silent. */
  readonly listed: readonly SoundRef[];
}

/** On for `true`, a number other than 0 and a text that is not empty. */
const FLAGS = /^(osc\dFixedPitch|retriggerMode|legato|portamento|arpEnabled|arpHold)$/;
/** On from 0.5. */
const SWITCHES = /^(osc\d(FreqEnvEnable|Reverse)|clickEnable|effect2Sync|padCompEnable|arpSync)$/;
/** A stored 0 means none, below the range. */
const MAY_BE_ZERO = /^(osc\dFreqEnv|voiceHold)$/;

function numberOf(value: ParamValue): number {
  if (typeof value === 'boolean') return value ? 1 : 0;
  if (typeof value === 'string' && value.trim() === '') return Number.NaN;
  return Number(value);
}

/** The number behind a stored value; undefined for one that reads as absent. */
function reading(name: SlotName, slot: number, value: ParamValue | undefined): number | undefined {
  if (value === undefined || value === null) return undefined;
  const choices = ownValue(ENUM_PARAM_TABLES, name) as Readonly<Record<string, number>> | undefined;
  if (choices) return ownValue(choices, String(value));
  if (FLAGS.test(name)) return value ? 1 : 0;
  const number = numberOf(value);
  if (!Number.isFinite(number)) return undefined;
  if (SWITCHES.test(name)) return number >= 0.5 ? 1 : 0;
  if (number === 0 && MAY_BE_ZERO.test(name)) return 0;
  return held(number, SLOT_MIN[slot], SLOT_MAX[slot]);
}

function without(params: ParamMap, name: string): ParamMap {
  const { [name]: _absent, ...rest } = params;
  return rest;
}

function playedValue(params: ParamMap, place: number, slot: number): number {
  const name = SLOT_NAMES[slot];
  if (name === '') return 0;
  const value = reading(name, slot, padParamValue(params, place, name));
  if (value !== undefined) return value;
  const unread = Object.hasOwn(params, name) ? padParamValue(without(params, name), place, name) : undefined;
  return reading(name, slot, unread) ?? (name === 'voiceMode' ? 24 : 0);
}

function usedSlots(params: ParamMap, place: number, extra: number): Uint8Array {
  const active = activeParamsFor(params, place);
  const used = new Uint8Array(SLOT_COUNT + extra).fill(1, SLOT_COUNT);
  SLOT_NAMES.forEach((name, slot) => {
    const alias = ownValue(MOD_TARGET_ALIAS, name) as ParamName | undefined;
    if (active.has(name) || (alias && active.has(alias))) used[slot] = 1;
  });
  return used;
}

/** Content hash of what an oscillator reads, "" for none. Oscillators count from 0. */
export function soundOf(params: ParamMap, osc: number): string {
  const hash = ownValue(params, `osc${osc + 1}Sample`);
  return typeof hash === 'string' ? hash : '';
}

/** No table holds more frames. */
export const LONGEST_CYCLE = SAMPLE_TABLE_MAX_BYTES / 4;

/** Frames of a wavetable's cycle. */
export function cycleOf(params: ParamMap, osc: number): number {
  const frame = numberOf(ownValue(params, `osc${osc + 1}Frame`) ?? Number.NaN);
  return Number.isFinite(frame) && frame >= 1 ? Math.min(LONGEST_CYCLE, Math.floor(frame + 0.5)) : OSC_FRAME_DEFAULT;
}

function keyOf(params: ParamMap, self: number): number {
  const id = ownValue(params, 'padCompSidechain');
  const track = typeof id === 'string' && id.startsWith('pad') ? idToWire(id as TrackId) : 0;
  return track === self || !Number.isFinite(track) ? 0 : track;
}

/** Oscillator 1 always sounds. */
function carrierPlays(values: Float64Array): void {
  if (values[OSC.Type] === OSC_TYPE_IDS.disabled) values[OSC.Type] = OSC_TYPE_IDS.sine;
}

const OSCILLATORS = [0, 1, 2, 3] as const;

/** The slots that a target's key moves: one, an oscillator's each for a key that means all, none for any other text. */
export function slotsOfTarget(target: string, controllers: ArrayLike<number>): readonly number[] {
  const all = AGGREGATE_TARGETS.find(({ key }) => key === target);
  if (all) return all.members.map(slotOf);
  const slot = slotOf(target);
  if (slot >= 0) return SLOT_TARGETS[slot] && !SLOT_TARGETS[slot].lockOnly ? [slot] : [];
  const id = controllerTarget(target);
  const at = id === 0 ? -1 : Array.prototype.indexOf.call(controllers, id);
  return at < 0 ? [] : [SLOT_COUNT + at];
}

/** The wire id of a controller target ("cc:74", "pb"), 0 for any other text. */
export function controllerTarget(target: string): number {
  const parts = /^(?:(cc|cchr|nrpn|rpn):(\d{1,5})|pb)$/.exec(target);
  if (!parts) return 0;
  return parts[1] ? controllerId(parts[1] as 'cc', Number(parts[2])) : controllerId('pb', 0);
}

function compileTrack(pad: Pad, place: number): TrackProgram {
  const track = idToWire(pad.id);
  const machine = padParamValue(pad.params, place, 'padType');
  // An empty machine is a drum; anything else unknown would leave a track without a voice.
  const padType = typeof machine === 'string' && Object.hasOwn(PAD_TYPE_IDS, machine) ? machine : 'drum';
  const params: ParamMap = { ...pad.params, padType };
  const controls = padType === 'midi' ? controllersOf(pad) : new Map<number, number>();
  const values = new Float64Array(SLOT_COUNT + controls.size);
  for (let slot = 0; slot < SLOT_COUNT; slot++) values[slot] = playedValue(params, place, slot);
  values.set([...controls.values()], SLOT_COUNT);
  carrierPlays(values);
  const controllers = Int32Array.from(controls.keys());
  const used = usedSlots(params, place, controls.size);
  return {
    track,
    place,
    pad,
    values,
    used,
    mods: compileModulators(pad, { step: false, used, strip: true, slots: (key) => slotsOfTarget(key, controllers) }),
    sounds: OSCILLATORS.map((osc) => soundOf(pad.params, osc)),
    cycles: OSCILLATORS.map((osc) => cycleOf(pad.params, osc)),
    key: keyOf(pad.params, track),
    controllers,
  };
}

/** The wire id of what a knob turns. */
const knobId = ({ kind, ccNum }: CcControl): number =>
  controllerTarget(kind === 'pb' ? 'pb' : `${kind ?? 'cc'}:${ccNum}`);

const controllerKnob = ({ ccControls }: Pad, id: number) => ccControls?.find((one) => knobId(one) === id);

/** Whether two tracks speak to one instrument, and so turn the same controllers. */
function shareInstrument({ perTrackMidi }: Project, one: Pad, other: Pad): boolean {
  const [a, b] = [one, other].map(({ midi }) => midi ?? PAD_MIDI_ABSENT);
  const isOutside = one.params.padType === 'midi' && other.params.padType === 'midi';
  return isOutside && a.channel === b.channel && (!perTrackMidi.out || a.outputId === b.outputId);
}

/**
 * Where a controller of a track's instrument is that nothing moves: at its knob's value, if it has one. The instrument is
 * ready for one kit, whose tracks may share it: there the track's own knob counts before those of the others, and each of
 * them before the knob of a track that plays no more. Null for one that is left where it was moved to.
 */
export function controllerAtRest(project: Project, ready: KitId, pad: Pad, id: number): number | null {
  const { order = [], pads = {} } = project.kits[ready] ?? {};
  const sharing = order.map((track) => pads[track]).filter((one) => shareInstrument(project, one, pad));
  const owners = [pad, ...sharing, ...(pads[pad.id] ? [pad] : [])];
  const knob = owners.flatMap((one) => controllerKnob(one, id) ?? []).at(-1);
  if (knob) return Math.round(knob.value);
  const control = ctrlOfParam(id);
  return control && ctrlAtRest(control.kind, control.address);
}

/** Every controller that the track has a knob for or a modulator aims at, with its own value. */
function controllersOf(pad: Pad): Map<number, number> {
  const controls = new Map<number, number>();
  for (const knob of pad.ccControls ?? []) controls.set(knobId(knob), knob.value);
  for (const { target } of [...(pad.envs ?? []), ...(pad.lfos ?? [])]) {
    const id = controllerTarget(target);
    // Without a knob it moves around the middle of its scale.
    if (id !== 0 && !controls.has(id)) controls.set(id, controllerMax(id) / 2);
  }
  controls.delete(0);
  return controls;
}

const tracks = new WeakMap<Pad, TrackProgram>();

/** What a track at this place of its kit plays; the same object for as long as its record is. */
export function trackProgram(pad: Pad, place: number): TrackProgram {
  const known = tracks.get(pad);
  if (known?.place === place) return known;
  const made = compileTrack(pad, place);
  tracks.set(pad, made);
  return made;
}

/** Modulators of the track that a step is free of: those it names, and all that act only through them. */
function freedModulators({ mods, pad }: TrackProgram, override: VoiceOverride): Uint8Array {
  const freed = new Uint8Array(mods.count);
  const envs = pad.envs?.length ?? 0;
  for (let i = 0; i < mods.count; i++) {
    const isEnv = i < envs;
    const target = (isEnv ? pad.envs : pad.lfos)?.[isEnv ? i : i - envs].target ?? '';
    const named = isEnv ? override.suppressEnvTargets : override.suppressLfoTargets;
    if (target !== '' && named?.includes(target)) freed[i] = 1;
  }
  // What drives a modulator stands below it, so one walk down reaches every chain's end.
  for (let k = mods.count - 1; k >= 0; k--) {
    const i = mods.order[k];
    if (mods.linkTo[i] >= 0 && freed[mods.linkTo[i]]) freed[i] = 1;
  }
  return freed;
}

/** The numbers of its modulators tell a copy from the step it was made of, and nothing else. */
function contentOf({ voice, ...rest }: VoiceOverride): string {
  const all = [rest, Object.entries(voice.params).sort(), voice.envs, voice.lfos];
  return JSON.stringify(all, (name, value) => (name === 'id' ? undefined : value));
}

function compileStep(program: TrackProgram, override: VoiceOverride): StepProgram {
  const { pad, place, controllers } = program;
  const overlay = override.voice.params;
  const values = program.values.slice();
  const own = new Uint8Array(values.length);
  const machine = program.values[SLOT.padType];
  for (let slot = 0; slot < SLOT_COUNT; slot++) {
    const value = reading(SLOT_NAMES[slot], slot, ownValue(overlay, SLOT_NAMES[slot]));
    if (value === undefined) continue;
    if (slot === SLOT.padType && (machine === PAD_TYPE_IDS.midi || value === PAD_TYPE_IDS.midi)) continue;
    values[slot] = value;
    own[slot] = 1;
  }
  carrierPlays(values);
  const padType = Object.keys(PAD_TYPE_IDS)[values[SLOT.padType]];
  const merged: ParamMap = { ...pad.params, ...overlay, padType };
  const used = usedSlots(merged, place, controllers.length);
  const strip = override.channelLevel === true;
  const closed = (isEnv: boolean) => {
    const suppressed = (isEnv ? override.suppressEnvTargets : override.suppressLfoTargets) ?? [];
    const tracks: readonly { target: string }[] = (isEnv ? pad.envs : pad.lfos) ?? [];
    return tracks.map(({ target }) => target).filter((target) => !suppressed.includes(target));
  };
  const owner: ModulatorOwner = {
    step: true,
    used,
    strip,
    slots: (key) => slotsOfTarget(key, controllers),
    closed: { env: closed(true), lfo: closed(false) },
  };
  const sounding = (osc: number) => (Object.hasOwn(overlay, `osc${osc + 1}Sample`) ? overlay : pad.params);
  const cycling = (osc: number) => (Object.hasOwn(overlay, `osc${osc + 1}Frame`) ? overlay : pad.params);
  return {
    content: contentOf(override),
    values,
    own,
    used,
    mods: compileModulators(override.voice, owner),
    sounds: OSCILLATORS.map((osc) => soundOf(sounding(osc), osc)),
    cycles: OSCILLATORS.map((osc) => cycleOf(cycling(osc), osc)),
    freed: freedModulators(program, override),
    strip,
    key: Object.hasOwn(overlay, 'padCompSidechain') ? keyOf(overlay, program.track) : program.key,
  };
}

const steps = new WeakMap<VoiceOverride, { readonly track: TrackProgram; readonly step: StepProgram }>();

/** What a step with this override plays; null when the override is switched off or the track is a MIDI track. */
export function stepProgram(track: TrackProgram, override: VoiceOverride): StepProgram | null {
  if (!override.enabled) return null;
  const known = steps.get(override);
  if (known?.track === track) return known.step;
  const step = compileStep(track, override);
  steps.set(override, { track, step });
  return step;
}

/** The tracks that some step's own compressor listens to, whichever track that step is on. */
export function stepKeys({ cells }: Project): number[] {
  const steps = Object.values(cells).flatMap((tracks) => Object.values(tracks).flat());
  return steps.flatMap((step) => {
    const { enabled, channelLevel, voice } = step?.voiceOverride ?? {};
    const key = enabled && channelLevel && voice ? keyOf(voice.params, 0) : 0;
    return key === 0 ? [] : [key];
  });
}

/** Choices by wire number, switches as 1 and 0, a track's id as its number. */
function fxValue(key: string, value: ParamValue | undefined): number | undefined {
  if (value === undefined || value === null) return undefined;
  const choices = ownValue(ENUM_PARAM_TABLES, key) as Readonly<Record<string, number>> | undefined;
  if (choices) return ownValue(choices, String(value));
  if (key.endsWith('SidechainPad')) {
    const track = typeof value === 'string' && value.startsWith('pad') ? idToWire(value as TrackId) : 0;
    return Number.isFinite(track) ? track : 0;
  }
  const number = numberOf(value);
  return Number.isFinite(number) ? number : undefined;
}

const fxMaps = new WeakMap<ParamMap, Float64Array>();

/** What a kit's effects play, stored or not, in the order of `KIT_FX_KEYS`. */
export function fxOf(params: ParamMap): Float64Array {
  const known = fxMaps.get(params);
  if (known) return known;
  const fx = Float64Array.from(KIT_FX_KEYS as readonly string[], (key, place) =>
    fittedFx(place, fxValue(key, ownValue(params, key)) ?? fxValue(key, ownValue(KIT_FX_LEGACY_DEFAULTS, key)) ?? 0),
  );
  fxMaps.set(params, fx);
  return fx;
}

const fxPlaces = new Map<number, number>();
for (const [name, id] of Object.entries(GLOBAL_PARAM_IDS)) {
  const at = (KIT_FX_KEYS as readonly string[]).indexOf(name);
  if (at >= 0) fxPlaces.set(id, at);
}
/** Where a kit effect parameter lies among `KIT_FX_KEYS`, by its wire id; -1 for an unknown one. */
export function fxPlaceOfId(id: number): number {
  return fxPlaces.get(id) ?? -1;
}

/** A value from outside as the kit's effects can play it: in range, a whole number for a choice. */
export function fittedFx(place: number, value: number): number {
  const inRange = held(value, ...FX_RANGES[place]);
  return Object.hasOwn(ENUM_PARAM_TABLES, KIT_FX_KEYS[place]) ? Math.floor(inRange + 0.5) : inRange;
}

/** Null for a kit that the project does not have. */
export function compileKit(project: Project, kit: KitId): KitProgram | null {
  const branch = ownValue(project.kits, kit);
  if (!branch) return null;
  const fx = fxOf(branch.fxParams);
  return {
    kit: idToWire(kit),
    pads: branch.order.map((id) => branch.pads[id]),
    fx,
    tuning: project.info.baseTuning,
    listed: project.samples,
  };
}

/** Oscillator 1 to 4's slot of a value. */
export function oscSlot(osc: number, value: number): number {
  return osc * OSC_STRIDE + value;
}
