/**
 * An owner's LFOs and envelopes as flat numbers: which slots each one moves, which field of another one it drives, in
 * which order they are evaluated, and whether each runs once for the track or in every voice.
 */
import {
  type EnvDef,
  LFO_TYPE_IDS,
  LFO_WAVE_IDS,
  type LfoDef,
  MOD_CC_FIELDS,
  MOD_ENV_TO_ENV_FIELDS,
  MOD_FIELDS,
  type ModField,
  type ModRef,
  modFieldCovers,
  modLinkAllowed,
  modPositions,
  ownValue,
  SYNC_DIVISIONS,
} from '../../../vocabulary/index';
import { exp2, log2 } from '../maths';
import { held, SLOT_COUNT, SLOT_OSCILLATORS, SLOT_PER_VOICE, SLOT_REACH, SLOT_STRIP, SLOT_TARGETS } from '../slots';
import { Curve } from './curve';

export const MOD_KIND = { adsr: 0, drawn: 1, lfo: 2 } as const;
export const SUSTAIN = { none: 0, single: 1, loop: 2, pingpong: 3 } as const;
/** Where a modulator runs: once for the track or strip, or in each of its voices. */
export const SCOPE = { track: 0, voice: 1 } as const;

// biome-ignore format: places, packed; the order is that of MOD_CC_FIELDS
export const FIELD = {
  speed: 0, syncDiv: 1, offset: 2, depth: 3, attack: 4, decay: 5, sustain: 6, release: 7, curve: 8, velocity: 9,
  timeSecs: 10, timeSteps: 11, sustainStart: 12, sustainLength: 13,
} as const satisfies Readonly<Record<ModField, number>>;
export const FIELDS = MOD_CC_FIELDS.length;

const fieldMin = new Float64Array(FIELDS);
const fieldMax = new Float64Array(FIELDS);
const fieldOctaves = new Float64Array(FIELDS);
for (const { name, min, max, log } of MOD_FIELDS) {
  fieldMin[FIELD[name]] = min;
  fieldMax[FIELD[name]] = max;
  if (log) fieldOctaves[FIELD[name]] = log2(max / min);
}

/** A field's value after its modulators have moved it by `travel`, a share of its range. */
export function movedField(field: number, value: number, travel: number): number {
  const min = fieldMin[field];
  const max = fieldMax[field];
  if (fieldOctaves[field] === 0) return held(value + travel * (max - min), min, max);
  return held(Math.max(value, min) * exp2(travel * fieldOctaves[field]), min, max);
}

/** Beats of a synced cycle, by the position that counts the slowest as 0. */
export const CYCLE_BEATS = Float64Array.from(SYNC_DIVISIONS, ({ beats }) => beats).reverse();

const NO_CURVE = new Curve([]);

export interface ModProgram {
  readonly count: number;
  /** Tells a modulator from all others of its owner, whatever place it moves to. In a step the place is all it has. */
  readonly ids: Int32Array;
  readonly kinds: Uint8Array;
  readonly scopes: Uint8Array;
  readonly fields: Float64Array;
  readonly waves: Uint8Array;
  /** `LFO_TYPE_IDS` of an LFO, `SUSTAIN` of a drawn envelope. */
  readonly modes: Uint8Array;
  readonly synced: Uint8Array;
  /** An envelope that a new note starts again. */
  readonly retriggers: Uint8Array;
  /** What a drawn envelope follows. */
  readonly curves: readonly Curve[];
  /** From the bottom up: whatever drives another one comes first. */
  readonly order: Int32Array;
  /** The modulator and the field that one drives, -1 for none. */
  readonly linkTo: Int32Array;
  readonly linkField: Int32Array;
  /** Slots that are moved, and per slot the stretch of `routeMods` that moves it. */
  readonly routeSlots: Int32Array;
  readonly routeStarts: Int32Array;
  readonly routeMods: Int32Array;
  /** 1 where the slot is moved in each voice by itself. */
  readonly routeInVoice: Uint8Array;
  readonly inVoice: boolean;
  /** Whether anything moves what the oscillators play from. */
  readonly movesOscillators: boolean;
  /** How far each can move what it drives, by `SLOT_REACH`. */
  readonly reaches: Float64Array;
  /** The same for Pad FX, compressor, Level, Pan and sends. */
  readonly movesStrip: boolean;
}

export interface Modulated {
  readonly envs?: readonly EnvDef[];
  readonly lfos?: readonly LfoDef[];
  readonly modOrder?: readonly ModRef[];
}

export interface ModulatorOwner {
  /** A step's own modulators run inside the voices it starts. */
  readonly step: boolean;
  readonly used: Uint8Array;
  /** Whether the owner has a strip to modulate. */
  readonly strip: boolean;
  slots(target: string): readonly number[];
  /** Targets of the track's own modulators, which inside a voice keep them to themselves. */
  readonly closed?: { readonly env: readonly string[]; readonly lfo: readonly string[] };
}

const SUSTAIN_MODES: Readonly<Record<string, number>> = SUSTAIN;
const LINK = /^(env|lfo):(\d+):([a-zA-Z]+)$/;

export function compileModulators(mods: Modulated, owner: ModulatorOwner): ModProgram {
  const envs = mods.envs ?? [];
  const lfos = mods.lfos ?? [];
  const count = envs.length + lfos.length;
  const positions = modPositions(
    mods.modOrder,
    envs.map(({ id }) => id),
    lfos.map(({ id }) => id),
  );
  const place = (i: number) => (i < envs.length ? positions.env[i] : positions.lfo[i - envs.length]);
  const order = Int32Array.from({ length: count }, (_, i) => i).sort((a, b) => place(b) - place(a));
  const program = {
    count,
    ids: new Int32Array(count),
    kinds: new Uint8Array(count),
    scopes: new Uint8Array(count),
    fields: new Float64Array(count * FIELDS),
    waves: new Uint8Array(count),
    modes: new Uint8Array(count),
    synced: new Uint8Array(count),
    retriggers: new Uint8Array(count),
    curves: new Array<Curve>(count).fill(NO_CURVE),
    order,
    linkTo: new Int32Array(count).fill(-1),
    linkField: new Int32Array(count),
  };
  envs.forEach((env, i) => {
    const drawn = (env.points?.length ?? 0) >= 2;
    program.ids[i] = owner.step ? i + 1 : env.id;
    program.kinds[i] = drawn ? MOD_KIND.drawn : MOD_KIND.adsr;
    program.modes[i] = ownValue(SUSTAIN_MODES, env.sustainMode ?? 'none') ?? SUSTAIN.none;
    program.synced[i] = env.timeSync ? 1 : 0;
    program.retriggers[i] = env.retrigger ? 1 : 0;
    if (drawn) program.curves[i] = new Curve(env.points ?? []);
    setFields(program.fields, i, {
      ...env,
      timeSecs: env.timeSecs ?? env.points?.[env.points.length - 1]?.t ?? 1,
      timeSteps: env.timeSteps ?? 4,
      sustainStart: env.sustainStart ?? 0.5,
      sustainLength: env.sustainLength ?? 0.5,
    });
  });
  lfos.forEach((lfo, at) => {
    const i = envs.length + at;
    const division = SYNC_DIVISIONS.findIndex(({ label }) => label === lfo.syncDiv);
    program.ids[i] = owner.step ? -at - 1 : -lfo.id;
    program.kinds[i] = MOD_KIND.lfo;
    program.waves[i] = ownValue(LFO_WAVE_IDS, lfo.wave) ?? LFO_WAVE_IDS.sine;
    program.modes[i] =
      ownValue(LFO_TYPE_IDS, lfo.type) ?? (owner.step ? LFO_TYPE_IDS.retrigger : LFO_TYPE_IDS.continuous);
    program.synced[i] = lfo.syncToClock && lfo.wave !== 'drift' ? 1 : 0;
    setFields(program.fields, i, {
      speed: 1 / (lfo.speed > 0 ? lfo.speed : 1),
      syncDiv: SYNC_DIVISIONS.length - 1 - (division < 0 ? 14 : division),
      offset: lfo.offset,
      depth: lfo.depth,
    });
  });

  const continuous = (i: number) => i >= envs.length && program.modes[i] === LFO_TYPE_IDS.continuous;
  const routes = new Map<number, number[]>();
  // From the top down: a link runs where the modulator it drives runs.
  for (let k = count - 1; k >= 0; k--) {
    const i = order[k];
    const isEnv = i < envs.length;
    const target = (isEnv ? envs[i] : lfos[i - envs.length]).target ?? '';
    if (target === '' || (owner.step && continuous(i))) continue;
    const link = LINK.exec(target);
    if (link) {
      const to = program.ids.indexOf(link[1] === 'env' ? Number(link[2]) : -Number(link[2]));
      const field = ownValue(FIELD, link[3]);
      if (to < 0 || field === undefined || owner.step) continue;
      if (!linkCounts(i, to, field)) continue;
      program.linkTo[i] = to;
      program.linkField[i] = field;
      program.scopes[i] = program.scopes[to];
      continue;
    }
    const slots = owner.slots(target).filter((slot) => moves(slot, isEnv));
    if (slots.length === 0) continue;
    const perVoice = owner.slots(target).every((slot) => slot < SLOT_COUNT && SLOT_PER_VOICE[slot] === 1);
    if (perVoice && owner.closed?.[isEnv ? 'env' : 'lfo'].includes(target)) continue;
    program.scopes[i] = perVoice && !continuous(i) ? SCOPE.voice : SCOPE.track;
    for (const slot of slots) routes.set(slot, [...(routes.get(slot) ?? []), i]);
  }

  function linkCounts(from: number, to: number, field: number): boolean {
    const [fromEnv, toEnv] = [from < envs.length, to < envs.length];
    const row = MOD_FIELDS.find(({ name }) => FIELD[name] === field);
    const mode =
      toEnv && program.kinds[to] === MOD_KIND.drawn ? 1 + program.synced[to] : toEnv ? 0 : program.synced[to];
    if (!row?.modulatable || !modFieldCovers(row.on, toEnv, mode)) return false;
    if (fromEnv && toEnv && !MOD_ENV_TO_ENV_FIELDS.includes(row.name)) return false;
    const index = (i: number) => (i < envs.length ? i : i - envs.length);
    return modLinkAllowed(fromEnv, index(from), continuous(from), toEnv, index(to), continuous(to), positions);
  }

  function moves(slot: number, isEnv: boolean): boolean {
    if (slot >= SLOT_COUNT) return true;
    const target = SLOT_TARGETS[slot];
    if (!target || !owner.used[slot] || (isEnv && target.noEnv)) return false;
    if (!owner.step) return true;
    return SLOT_PER_VOICE[slot] === 1 || (owner.strip && SLOT_STRIP[slot] === 1);
  }

  const slots = [...routes.keys()];
  const starts = [0];
  for (const slot of slots) starts.push(starts[starts.length - 1] + (routes.get(slot)?.length ?? 0));
  // One value for all voices is worked out once, unless a voice's own pitch or envelope has a part in it.
  const inVoice = slots.map((slot) => {
    if (slot >= SLOT_COUNT || SLOT_PER_VOICE[slot] === 0) return 0;
    const pitch = SLOT_TARGETS[slot]?.key.endsWith('Freq') && SLOT_TARGETS[slot]?.key.startsWith('osc');
    return pitch || owner.step || routes.get(slot)?.some((i) => program.scopes[i] === SCOPE.voice) ? 1 : 0;
  });
  return {
    ...program,
    routeSlots: Int32Array.from(slots),
    routeStarts: Int32Array.from(starts),
    routeMods: Int32Array.from(slots.flatMap((slot) => routes.get(slot) ?? [])),
    routeInVoice: Uint8Array.from(inVoice),
    inVoice: inVoice.includes(1),
    reaches: Float64Array.from({ length: count }, (_, i) =>
      Math.max(1, ...slots.map((slot) => (routes.get(slot)?.includes(i) ? (SLOT_REACH[slot] ?? 1) : 1))),
    ),
    movesOscillators: slots.some((slot) => SLOT_OSCILLATORS[slot] === 1),
    movesStrip: slots.some((slot) => SLOT_STRIP[slot] === 1),
  };
}

function setFields(fields: Float64Array, mod: number, values: Readonly<Record<string, unknown>>): void {
  for (const name of MOD_CC_FIELDS) {
    const field = FIELD[name];
    const value = Number(ownValue(values, name) ?? 0);
    const known = Number.isFinite(value) ? value : 0;
    fields[mod * FIELDS + field] = held(known, fieldMin[field], fieldMax[field]);
  }
}
