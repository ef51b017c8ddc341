/**
 * Rolls of a track's sound: another one, or the same a little moved. Only the ticked sections change. What comes out is
 * listened to before it is heard, and stands in the mix where the sound before it stood.
 */
import {
  activeParamsFor,
  type EnvDef,
  LFO_WAVE_IDS,
  type LfoDef,
  MOD_FIELDS,
  MOD_TARGETS,
  type Pad,
  type PadType,
  type ParamMap,
  type ParamValue,
  type Project,
  SYNC_DIVISIONS,
  targetPositionOf,
  targetValueAt,
} from '../../../vocabulary';
import type { Ids } from '../store/ids';
import { Reader } from '../store/reader';
import { padRecord, readEnv, readLfo, withSpeed } from '../store/records';
import { linkOf } from '../store/targets';
import { onNote, played, withPlaceParams } from '../store/voice_params';
import { ANY, CHARACTERS, type Character, type Draw, type Sketch } from './characters';
import { Dice } from './dice';
import { hear } from './ear';
import type { NewSettings, Section, Sections, VarySettings } from './settings';

/** A sound on this device, read as cycles of `frame` samples. */
export interface Table {
  readonly hash: string;
  readonly frame: number;
  readonly name: string;
}

export interface Rolled {
  readonly pad: Pad;
  /** The sound whose loudness the roll takes over: the one that the session began with. */
  readonly found: Pad;
  /** Its place in the kit, for what an old project has left to that. */
  readonly place: number;
  readonly info: Project['info'];
  readonly ids: Ids;
}

type Params = Record<string, ParamValue>;
type SoundMachine = Exclude<PadType, 'midi'>;

/** What a sound was like under another machine belongs to it. */
const SECTION_OF: readonly (readonly [name: RegExp, section: Section])[] = [
  [/^(osc|padPreviousOsc|click|drive$|unison)/, 'oscillators'],
  [/^filter/, 'filter'],
  [/^(voice|padPreviousVoice)(Attack|Hold|Decay|Sustain|Release|Env)/, 'envelopes'],
  [/^(effect|padComp)/, 'effects'],
];

function isRolled(name: string, sections: Sections): boolean {
  const section = SECTION_OF.find(([names]) => names.test(name))?.[1];
  return section !== undefined && sections[section];
}

const ranges = new Map<string, (typeof MOD_TARGETS)[number]>(MOD_TARGETS.map((target) => [target.key, target]));
const fields = new Map<string, (typeof MOD_FIELDS)[number]>(MOD_FIELDS.map((field) => [field.name, field]));
/** The knob of an LFO's speed turns in Hz, and its record holds the seconds of a cycle. */
const PERIOD = { min: 0.05, max: 30, log: true };

const short = (value: number): number => Number(value.toPrecision(4));

function drawn(name: string, draw: Draw, dice: Dice): ParamValue {
  if (typeof draw !== 'object') return draw;
  if ('of' in draw) return drawn(name, dice.one(draw.of), dice);
  const range = name === 'speed' ? PERIOD : (ranges.get(name) ?? fields.get(name));
  if (!range) return short(dice.between(...draw));
  const [low, high] = draw.map((value) => targetPositionOf(range, value));
  return short(targetValueAt(range, dice.between(low, high)));
}

function drawnAll(sketch: Sketch, dice: Dice): Params {
  return Object.fromEntries(Object.entries(sketch).map(([name, draw]) => [name, drawn(name, draw, dice)]));
}

// New sounds

function characterOf(machine: SoundMachine, { character }: NewSettings, seed: number): Character {
  const all = CHARACTERS[machine];
  const named = character === ANY ? undefined : all.find(({ name }) => name === character);
  return named ?? new Dice(seed).for(1).one(all);
}

/** Whether exactly this roll would play a wavetable. */
export function wantsTable(machine: SoundMachine, settings: NewSettings, seed: number): boolean {
  if (settings.wavetables === 'none' || !settings.oscillators) return false;
  return new Dice(seed).for(2).chance(characterOf(machine, settings, seed).tables);
}

function withTable(params: Params, { hash, frame, name }: Table, dice: Dice): Params {
  return {
    ...params,
    osc1Type: 'wavetable',
    osc1Sample: hash,
    osc1SampleName: name,
    osc1Frame: frame,
    osc1Scan: short(dice.roll()),
  };
}

/** One candidate of the character, with what is not ticked as it stood. */
function sketched(asked: Rolled, character: Character, settings: NewSettings, table: Table | null, dice: Dice): Pad {
  const { pad, place, ids } = asked;
  const before = withPlaceParams(pad.params, place);
  const layers = character.groups.map((group) => dice.one(group));
  let fresh: Params = Object.assign({}, ...layers.map(({ params = {} }) => drawnAll(params, dice)));
  if (table) fresh = withTable(fresh, table, dice);
  if (before.padType === 'mono' || before.padType === 'poly') {
    for (const osc of [1, 2, 3, 4]) if (fresh[`osc${osc}Type`]) fresh[`osc${osc}FixedPitch`] = false;
  }
  const kept = Object.entries(before).filter(([name]) => !isRolled(name, settings));
  const taken = Object.entries(fresh).filter(([name]) => isRolled(name, settings));
  const params = withPlaceParams(Object.fromEntries([...kept, ...taken]), -1);

  const made = layers.flatMap(({ envs = [] }) => envs.map((env) => drawnAll(env, dice)));
  const moving = layers.flatMap(({ lfos = [] }) => lfos.map((lfo) => drawnAll(lfo, dice)));
  const envs = settings.envelopes ? made.map((env) => readEnv(new Reader(env), ids.mintMod())) : pad.envs;
  const lfos = settings.lfos
    ? moving.map((lfo) => withSpeed(readLfo(new Reader(lfo), ids.mintMod(), false)))
    : pad.lfos;
  return withMods({ ...pad, params }, envs ?? [], lfos ?? []);
}

/** Controllers mapped to modulators that are gone let go. */
function withMods(pad: Pad, envs: readonly EnvDef[], lfos: readonly LfoDef[]): Pad {
  const there = new Set([...envs.map(({ id }) => `env${id}`), ...lfos.map(({ id }) => `lfo${id}`)]);
  const holds = (target: string) => {
    const link = linkOf(target);
    return !link || there.has(link.kind + link.id);
  };
  const ccMap = Object.fromEntries(Object.entries(pad.ccMap ?? {}).filter(([target]) => holds(target)));
  const modOrder = (pad.modOrder ?? []).filter(([kind, id]) => there.has(kind + id));
  const newest = Math.max(0, ...envs.map(({ id }) => id), ...lfos.map(({ id }) => id));
  const nextModId = newest >= (pad.nextModId ?? 1) ? newest + 1 : pad.nextModId;
  return padRecord({ ...pad, envs, lfos, modOrder, ccMap, nextModId });
}

export function rollNew(asked: Rolled, settings: NewSettings, seed: number, table: Table | null): Pad {
  const machine = played(asked.pad.params, 'padType') as SoundMachine;
  const character = characterOf(machine, settings, seed);
  const wanted = table && wantsTable(machine, settings, seed) ? table : null;
  const dice = new Dice(seed).for(3);
  const note = character.name === 'Bass' ? 40 : 60;
  return level(asked, settings, { note, around: character.loudness, slack: 3 }, () =>
    sketched(asked, character, settings, wanted, dice),
  );
}

// Variations

const LIKE_TYPES: { readonly [name: string]: readonly string[] } = {
  osc: ['sine', 'triangle', 'square', 'saw', 'morph'],
  filter: ['lowpass', 'lowpass24', 'ladderlp'],
};
/** Far more of their travel is out of the question than of other knobs'. */
const NARROW = /^osc\d(Freq|Fine|SyncSweep)$|^filter2?(Freq|Q|Gain)$|Threshold$/;
/** A move would put the sound out of tune, or out of the music. */
const STEADY = /^osc\d(Octave|Tune|Gain)$|^padComp|Mix$/;
/** How far a sound strays by itself, roll upon roll. What the player has set beyond stays there. */
const WITHIN: readonly (readonly [name: RegExp, low: number, high: number])[] = [
  [/^voiceAttack$/, 0.001, 0.4],
  [/^voiceHold$/, 0.001, 0.2],
  [/^voiceDecay$/, 0.1, 1.5],
  [/^voiceRelease$/, 0.02, 1],
  [/^filter2?Freq$/, 250, 12000],
  [/^filter2?Q$/, 0.4, 4],
  [/^filter2?(Fb|FbHp)$/, -0.7, 0.7],
  [/^osc\dModDepth$/, 0, 2.5],
  [/^osc\d(Fold|Pd|Feedback)$/, 0, 0.6],
  [/^osc\dFreqEnvDecay$/, 0.005, 0.4],
  [/^osc\dFreqEnv$/, 0.1, 800],
  [/^effect/, 0, 0.8],
  [/^unisonDetune$/, 0, 0.4],
  [/^clickLevel$/, 0, 1.5],
];

function kept(name: string, before: number, moved: number): number {
  const bounds = WITHIN.find(([names]) => names.test(name));
  if (!bounds) return moved;
  return Math.min(Math.max(bounds[2], before), Math.max(Math.min(bounds[1], before), moved));
}

function movedChoice(name: string, value: ParamValue | undefined, dice: Dice): ParamValue | undefined {
  const family = /^osc\dType$/.test(name) ? LIKE_TYPES.osc : /^filter2?Type$/.test(name) ? LIKE_TYPES.filter : [];
  return family.includes(String(value)) ? dice.one(family) : value;
}

function movedParams(params: ParamMap, settings: VarySettings, tuning: number, dice: Dice): ParamMap {
  const { amount } = settings;
  const next: Params = { ...params };
  for (const name of activeParamsFor(params, -1)) {
    if (!isRolled(name, settings)) continue;
    const value = played(params, name);
    const range = ranges.get(name);
    const move = dice.bell();
    if (!range) {
      if (dice.chance(amount / 4)) {
        const choice = movedChoice(name, value, dice);
        if (choice !== undefined && choice !== value) next[name] = choice;
      }
    } else if (!STEADY.test(name) && typeof value === 'number') {
      const width = (NARROW.test(name) ? 0.25 : 1) * (amount / 2);
      const moved = kept(name, value, short(targetValueAt(range, targetPositionOf(range, value) + move * width)));
      next[name] = params[`${name}Note`] ? onNote(moved, tuning) : moved;
    }
  }
  return next;
}

function movedDef<D extends EnvDef | LfoDef>(def: D, amount: number, dice: Dice): D {
  const next: Record<string, unknown> = { ...def };
  for (const { name } of MOD_FIELDS) {
    const value = next[name];
    const move = (dice.bell() * amount) / 2;
    const range = name === 'speed' ? PERIOD : fields.get(name);
    if (typeof value !== 'number' || !range || ('syncToClock' in def && def.syncToClock && name === 'speed')) continue;
    next[name] = short(targetValueAt(range, targetPositionOf(range, value) + move * (name === 'depth' ? 0.4 : 1)));
  }
  if ('wave' in def && dice.chance(amount / 4)) next.wave = dice.one(Object.keys(LFO_WAVE_IDS).slice(0, 4));
  if ('syncDiv' in def && def.syncToClock && dice.chance(amount / 2)) {
    const at = SYNC_DIVISIONS.findIndex(({ label }) => label === def.syncDiv);
    next.syncDiv = SYNC_DIVISIONS[Math.max(0, Math.min(SYNC_DIVISIONS.length - 1, at + dice.one([-3, 3])))].label;
  }
  return next as unknown as D;
}

export function rollVary(asked: Rolled, settings: VarySettings, seed: number): Pad {
  const { pad, place, info } = asked;
  const dice = new Dice(seed).for(3);
  const before = withPlaceParams(pad.params, place);
  const note = before.padType === 'mono' ? 48 : 60;
  return level(asked, settings, { note, around: -12, slack: 6 }, () => {
    const params = movedParams(before, settings, info.baseTuning, dice);
    const envs = (pad.envs ?? []).map((env) => (settings.envelopes ? movedDef(env, settings.amount, dice) : env));
    const lfos = (pad.lfos ?? []).map((lfo) => (settings.lfos ? withSpeed(movedDef(lfo, settings.amount, dice)) : lfo));
    return padRecord({ ...pad, params, envs, lfos });
  });
}

// Loudness

const TRIES = 3;
/** Decibels by which a roll may miss its loudness before another is drawn. */
const NEAR = 3;
const MOST_PEAK_DB = 1;
const LEVELS = ['osc1Gain', 'osc2Gain', 'osc3Gain', 'osc4Gain'];

/** Turns the oscillators up or down together, as far as their knobs go. */
function turned(pad: Pad, by: number): Pad {
  const gains = LEVELS.map((name) => Number(played(pad.params, name)));
  const inUse = activeParamsFor(pad.params, -1);
  const loudest = Math.max(...gains.filter((_, osc) => inUse.has(LEVELS[osc])));
  const factor = Math.min(10 ** (by / 20), loudest > 0 ? 1 / loudest : 1);
  const params: Params = { ...pad.params };
  LEVELS.forEach((name, osc) => {
    if (inUse.has(name)) params[name] = short(gains[osc] * factor);
  });
  if (typeof params.clickLevel === 'number') params.clickLevel = short(Math.min(4, params.clickLevel * factor));
  return { ...pad, params };
}

/** What has been heard once: every roll of a session is measured by the sound that it began with. */
const known = new WeakMap<Pad, number>();

const atFullLevel = (pad: Pad): Pad => ({ ...pad, params: { ...pad.params, gain: 1, pan: 0 } });

function loudnessOf(found: Pad, info: Project['info'], note: number): number {
  const loudness = known.get(found) ?? hear(atFullLevel(found), info, note).loudness;
  known.set(found, loudness);
  return loudness;
}

/** How far the sound is from its loudness; one that would clip counts as too loud. */
function missed(pad: Pad, info: Project['info'], note: number, wanted: number): number {
  const { loudness, peakDb } = hear(atFullLevel(pad), info, note);
  return Math.max(loudness - wanted, peakDb - MOST_PEAK_DB);
}

/** The first roll that is as loud as what it takes the place of, else the one that comes nearest. */
function level(
  { pad, found, info }: Rolled,
  { oscillators }: Sections,
  { note, around, slack }: { readonly note: number; readonly around: number; readonly slack: number },
  roll: () => Pad,
): Pad {
  const wanted = Math.min(around + slack, Math.max(around - slack, loudnessOf(found, info, note)));
  let best = pad;
  let least = Number.POSITIVE_INFINITY;
  for (let at = 0; at < TRIES && least > NEAR; at++) {
    let rolled = roll();
    let off = missed(rolled, info, note, wanted);
    if (oscillators && Math.abs(off) > 1) {
      rolled = turned(rolled, -off);
      // A little more or less of the same needs no second hearing.
      off = Math.abs(off) > NEAR ? missed(rolled, info, note, wanted) : 0;
    }
    if (Math.abs(off) >= least) continue;
    best = rolled;
    least = Math.abs(off);
  }
  return best;
}
