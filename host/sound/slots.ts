/**
 * Where each voice parameter lies in the flat arrays of numbers that the sound room plays from. The four oscillators lie
 * side by side: the slot of an oscillator's value is `osc * OSC_STRIDE + OSC.Freq`. Names end at the staging.
 */
import {
  CTRL_PARAM_BASES,
  ctrlOfParam,
  ENUM_PARAM_TABLES,
  MOD_TARGETS,
  type ModTarget,
  PARAM_IDS,
  type ParamName,
} from '../../vocabulary/index';
import { exp2At, log2 } from './maths';

// biome-ignore format: places, packed
export const OSC = {
  Type: 0, Send: 1, FixedPitch: 2, Gain: 3, Octave: 4, Tune: 5, Fine: 6, Freq: 7, PulseWidth: 8, Shape: 9, Tone: 10,
  Density: 11, Fold: 12, Pd: 13, Feedback: 14, Scan: 15, FreqEnvEnable: 16, FreqEnv: 17, FreqEnvDecay: 18,
  FreqEnvCurve: 19, FreqEnvSnap: 20, FreqEnvVel: 21, Root: 22, Start: 23, End: 24, Reverse: 25, Loop: 26,
  LoopStart: 27, LoopLen: 28, LoopFade: 29, Mod: 30, ModDepth: 31, SyncSweep: 32,
} as const;
export const OSC_STRIDE = 33;

// biome-ignore format: places, packed
export const FILTER = {
  Type: 0, Mix: 1, Freq: 2, Q: 3, KeyTrack: 4, Gain: 5, Disp: 6, Drive: 7, Comp: 8, FbHp: 9, Fb: 10, Damp: 11,
} as const;
// biome-ignore format: places, packed
export const EFFECT = { Type: 0, Mix: 1, Tone: 2, Param1: 3, Param2: 4, Param3: 5, Param4: 6, Param5: 7 } as const;

type BlockHead = 'filter' | 'filter2' | 'effect' | 'effect2';
type InBlock =
  | `osc${1 | 2 | 3 | 4}${keyof typeof OSC}`
  | `${'filter' | 'filter2'}${keyof typeof FILTER}`
  | `${'effect' | 'effect2'}${keyof typeof EFFECT}`;
type Unplayed = 'padCompSidechain' | '';
/** `legato` is stored like a parameter but has no number on the wire. */
export type SlotName = ParamName | 'legato' | '';

// biome-ignore format: places, packed
export const SLOT = {
  filter: 132, filter2: 144, effect: 156, effect2: 164, effectSend: 172, effect2ReverbType: 173, effect2Sync: 174,
  voiceEnvMode: 175, voiceAttack: 176, voiceHold: 177, voiceDecay: 178, voiceSustain: 179, voiceRelease: 180,
  voiceEnvCurve: 181, clickEnable: 182, clickType: 183, clickSend: 184, clickLevel: 185, clickFreq: 186,
  clickDecay: 187, clickTone: 188, clickVar: 189, drive: 190, gain: 191, pan: 192, reverbSend: 193, delaySend: 194,
  pitchMode: 195, pitchBendRange: 196, chokeGroup: 197, retriggerMode: 198, legato: 199, voiceMode: 200,
  voiceStealMode: 201, portamento: 202, portamentoTime: 203, unisonCount: 204, unisonDetune: 205, unisonSpread: 206,
  unisonBlend: 207, unisonCurve: 208, padType: 209, padCompEnable: 210, padCompThreshold: 211, padCompRatio: 212,
  padCompKnee: 213, padCompAttack: 214, padCompRelease: 215, padCompMakeup: 216, arpEnabled: 217, arpHold: 218,
  arpSync: 219, arpType: 220, arpRate: 221, arpRateHz: 222, arpOctave: 223, arpRatchet: 224, arpGate: 225,
  arpVelocity: 226, arpDecay: 227, arpRotation: 228, arpPulses: 229, arpLength: 230, arpShift: 231,
} as const satisfies { readonly [Name in BlockHead | Exclude<SlotName, InBlock | Unplayed>]: number };
/** Slots of a voice's parameters. Those of a MIDI track's controllers follow. */
export const SLOT_COUNT = Math.max(...Object.values(SLOT)) + 1;

/** How a value that has changed gets there: at once, evenly, or evenly in its logarithm. */
export const MOVES = { atOnce: 0, straight: 1, ratio: 2 } as const;
/** How a position 0..1 becomes a value: evenly, by equal ratios, by its square. */
const TAPER = { lin: 0, log: 1, sq: 2 } as const;

const blocks: readonly [prefix: string, at: number, offsets: Readonly<Record<string, number>>][] = [
  ['osc1', 0, OSC],
  ['osc2', OSC_STRIDE, OSC],
  ['osc3', 2 * OSC_STRIDE, OSC],
  ['osc4', 3 * OSC_STRIDE, OSC],
  ['filter', SLOT.filter, FILTER],
  ['filter2', SLOT.filter2, FILTER],
  ['effect', SLOT.effect, EFFECT],
  ['effect2', SLOT.effect2, EFFECT],
];
/** The parameter of each slot. Oscillator 1 modulates nothing, so three of its slots stay empty. */
export const SLOT_NAMES: readonly SlotName[] = (() => {
  const names = new Array<SlotName>(SLOT_COUNT).fill('');
  const put = (name: string, slot: number) => {
    if (!Object.hasOwn(PARAM_IDS, name) && name !== 'legato') return;
    if (names[slot] !== '') throw new Error(`two voice parameters share slot ${slot}`);
    names[slot] = name as SlotName;
  };
  for (const [prefix, at, offsets] of blocks) {
    for (const [suffix, offset] of Object.entries(offsets)) put(prefix + suffix, at + offset);
  }
  for (const [name, slot] of Object.entries(SLOT)) put(name, slot);
  return names;
})();

const slots = new Map<string, number>();
const slotsById = new Map<number, number>();
SLOT_NAMES.forEach((name, slot) => {
  if (name === '') return;
  slots.set(name, slot);
  if (name !== 'legato') slotsById.set(PARAM_IDS[name], slot);
});

/** -1 for a name that the sound room does not play, such as a track's reference to another one. */
export function slotOf(name: string): number {
  return slots.get(name) ?? -1;
}
export function slotOfId(paramId: number): number {
  return slotsById.get(paramId) ?? -1;
}

/** A controller's place on the wire, among the parameter ids. */
export function controllerId(kind: keyof typeof CTRL_PARAM_BASES, address: number): number {
  return CTRL_PARAM_BASES[kind] + address;
}
export function controllerMax(id: number): number {
  return ctrlOfParam(id)?.kind.wireMax ?? 127;
}

/** Range and taper on which modulators and lanes move a slot, and how its own value moves. */
export const SLOT_MIN = new Float64Array(SLOT_COUNT);
export const SLOT_MAX = new Float64Array(SLOT_COUNT).fill(1);
const SLOT_TAPER = new Uint8Array(SLOT_COUNT);
export const SLOT_MOVES = new Uint8Array(SLOT_COUNT);
/** 1 where every voice has a value of its own. */
export const SLOT_PER_VOICE = new Uint8Array(SLOT_COUNT);
/** 1 for what the oscillators play from, their stacked copies included. */
export const SLOT_OSCILLATORS = new Uint8Array(SLOT_COUNT);
SLOT_OSCILLATORS.fill(1, 0, SLOT.filter).fill(1, SLOT.unisonCount, SLOT.unisonCurve + 1);
/** 1 for the strip of a track: level, pan, sends, Pad FX, compressor. */
export const SLOT_STRIP = new Uint8Array(SLOT_COUNT);
export const SLOT_TARGETS: readonly (ModTarget | null)[] = (() => {
  const targets = new Array<ModTarget | null>(SLOT_COUNT).fill(null);
  for (const target of MOD_TARGETS) {
    const slot = slotOf(target.key);
    targets[slot] = target;
    SLOT_MIN[slot] = target.min;
    SLOT_MAX[slot] = target.max;
    SLOT_TAPER[slot] = target.log ? TAPER.log : target.sq ? TAPER.sq : TAPER.lin;
    SLOT_PER_VOICE[slot] = target.perVoice ? 1 : 0;
    SLOT_STRIP[slot] = target.perVoiceChannel ? 1 : 0;
    const whole = target.lockOnly || target.key.startsWith('arp') || target.key.endsWith('Tune');
    SLOT_MOVES[slot] = whole ? MOVES.atOnce : target.log ? MOVES.ratio : MOVES.straight;
  }
  return targets;
})();

/** Ranges of the numbers that nothing modulates; all others not listed are choices, switches or shares. */
const FIXED_RANGES: Readonly<Record<string, readonly [number, number]>> = {
  Octave: [-4, 4],
  Root: [0, 127],
  LoopFade: [0, 0.5],
  pitchBendRange: [0, 24],
  chokeGroup: [0, 8],
  voiceMode: [1, 64],
  unisonCount: [1, 8],
};
for (const [name, [min, max]] of Object.entries(FIXED_RANGES)) {
  SLOT_NAMES.forEach((slotName, slot) => {
    if (slotName !== name && !(slotName.startsWith('osc') && slotName.slice(4) === name)) return;
    SLOT_MIN[slot] = min;
    SLOT_MAX[slot] = max;
  });
}
/** 1 for a choice, which counts as a whole number from 0 to its highest one. */
const slotChoices = new Uint8Array(SLOT_COUNT);
for (const [name, choices] of Object.entries(ENUM_PARAM_TABLES)) {
  const slot = slotOf(name);
  if (slot < 0) continue;
  slotChoices[slot] = 1;
  SLOT_MAX[slot] = Math.max(...Object.values(choices));
}
for (let osc = 0; osc < 4; osc++) {
  for (const offset of [OSC.End, OSC.LoopStart, OSC.LoopLen, OSC.LoopFade]) {
    SLOT_MOVES[osc * OSC_STRIDE + offset] = MOVES.straight;
  }
}

/** A value from outside as the sound room can play it: in range, a whole number for a choice. */
export function fitted(slot: number, value: number): number {
  if (slot >= SLOT_COUNT) return Math.max(0, value);
  const inRange = held(value, SLOT_MIN[slot], SLOT_MAX[slot]);
  return slotChoices[slot] === 1 ? Math.floor(inRange + 0.5) : inRange;
}

const slotOctaves = new Float64Array(SLOT_COUNT);
/** How far apart the ends of the range lie to the ear: as a power of e where octaves count, else 1. */
export const SLOT_REACH = new Float64Array(SLOT_COUNT).fill(1);
for (let slot = 0; slot < SLOT_COUNT; slot++) {
  if (SLOT_TAPER[slot] !== TAPER.log) continue;
  slotOctaves[slot] = log2(SLOT_MAX[slot] / SLOT_MIN[slot]);
  SLOT_REACH[slot] = Math.max(1, slotOctaves[slot] * Math.LN2);
}
for (let osc = 0; osc < 4; osc++) {
  // What a pitch is off by adds up in the phase.
  for (const offset of [OSC.Freq, OSC.Tune, OSC.Fine]) SLOT_REACH[osc * OSC_STRIDE + offset] *= 7;
}

export function held(x: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, x));
}

/** Moves a slot's value on its taper, by the share of the whole range that stands in `travels`, and holds it to the range. */
export function move(values: Float64Array, slot: number, travels: Float64Array, at: number): void {
  const min = SLOT_MIN[slot];
  const max = SLOT_MAX[slot];
  const value = values[slot];
  const travel = travels[at];
  if (SLOT_TAPER[slot] === TAPER.log) {
    values[slot] = travel * slotOctaves[slot];
    exp2At(values, slot);
    values[slot] = Math.min(max, Math.max(min, Math.max(value, min) * values[slot]));
  } else if (SLOT_TAPER[slot] === TAPER.sq) {
    const p = Math.min(1, Math.max(0, Math.sqrt(Math.max(0, (value - min) / (max - min))) + travel));
    values[slot] = min + p * p * (max - min);
  } else values[slot] = Math.min(max, Math.max(min, value + travel * (max - min)));
}

/** In place: a position 0..1 of the slot's taper becomes the value there, not rounded. */
export function valueAt(io: Float64Array, at: number, slot: number): void {
  const p = Math.min(1, Math.max(0, io[at]));
  const min = SLOT_MIN[slot];
  if (SLOT_TAPER[slot] === TAPER.log) {
    io[at] = p * slotOctaves[slot];
    exp2At(io, at);
    io[at] *= min;
  } else io[at] = min + (SLOT_TAPER[slot] === TAPER.sq ? p * p : p) * (SLOT_MAX[slot] - min);
}
