/**
 * Lays copies down. Whatever arrives from a clipboard, a clone or a file gets fresh ids here, and what points inside it
 * points into the copy.
 */
import {
  type EnvDef,
  type KitBranch,
  type Lane,
  type LfoDef,
  type ModKind,
  type ModRef,
  modCcKey,
  modPositions,
  PAD_REF_PARAMS,
  type Pad,
  type ParamMap,
  type Step,
  type StepList,
  type TrackId,
  type VoiceOverride,
} from '../../../vocabulary';
import type { Ids } from './ids';
import { overrideRecord, padRecord } from './records';
import { linkOf } from './targets';
import { highest, withFields } from './tree';

/** Where a track's id leads in the new place, "" when nothing there stands for it. */
export type TrackWay = (track: TrackId) => TrackId | '';

/** The new numbers of modulators by their old keys, such as "env:3". */
export type ModWay = ReadonlyMap<string, number>;

/** Tracks at the same place stand for each other. */
export function byPlace(from: readonly TrackId[], to: readonly TrackId[]): TrackWay {
  const way = new Map(from.map((track, place) => [track, to[place] ?? '']));
  return (track) => way.get(track) ?? '';
}

/** Tracks that the kit lacks are let go. */
export function within(kit: Pick<KitBranch, 'pads'>): TrackWay {
  return (track) => (Object.hasOwn(kit.pads, track) ? track : '');
}

export function pointed(params: ParamMap, way: TrackWay): ParamMap {
  const changes: Record<string, string> = {};
  for (const name of PAD_REF_PARAMS) {
    if (Object.hasOwn(params, name) && params[name]) changes[name] = way(params[name] as TrackId);
  }
  return withFields(params, changes);
}

/** Null for a link that leads nowhere: with its old number it would meet whoever has that in the new place. */
function redirected(target: string, mods: ModWay): string | null {
  const link = linkOf(target);
  if (!link) return target;
  const id = mods.get(`${link.kind}:${link.id}`);
  return id ? modCcKey(link.kind === 'env', id, link.field) : null;
}

function pointedOverride(override: VoiceOverride, way: TrackWay, mods?: ModWay): VoiceOverride {
  const through = (targets: readonly string[] = []) =>
    mods ? targets.flatMap((key) => redirected(key, mods) ?? []) : targets;
  return overrideRecord({
    ...override,
    voice: withFields(override.voice, { params: pointed(override.voice.params, way) }),
    suppressEnvTargets: through(override.suppressEnvTargets),
    suppressLfoTargets: through(override.suppressLfoTargets),
  });
}

/** The same cells for other tracks around them. */
export function pointedSteps(steps: StepList, way: TrackWay, mods?: ModWay): StepList {
  const next = steps.map((step) =>
    step?.voiceOverride ? withFields(step, { voiceOverride: pointedOverride(step.voiceOverride, way, mods) }) : step,
  );
  return next.every((step, at) => step === steps[at]) ? steps : next;
}

type OwnMods = Pick<Pad, 'envs' | 'lfos' | 'modOrder'>;

/**
 * New numbers for the modulators of one owner. One that is gone gets a number too if another is still aimed at it: that
 * goes on leading nowhere.
 */
function numbered({ envs = [], lfos = [], modOrder = [] }: OwnMods, ids: Ids) {
  const mods = new Map<string, number>();
  for (const { id } of envs) mods.set(`env:${id}`, ids.mintMod());
  for (const { id } of lfos) mods.set(`lfo:${id}`, ids.mintMod());
  const moved = <D extends EnvDef | LfoDef>(kind: ModKind, def: D): D => {
    const link = linkOf(def.target);
    const aim = link && `${link.kind}:${link.id}`;
    if (aim && !mods.has(aim)) mods.set(aim, ids.mintMod());
    return { ...def, id: mods.get(`${kind}:${def.id}`), target: redirected(def.target, mods) };
  };
  return {
    mods: mods as ModWay,
    envs: envs.map((def) => moved('env', def)),
    lfos: lfos.map((def) => moved('lfo', def)),
    modOrder: modOrder.flatMap(([kind, id]) => {
      const next = mods.get(`${kind}:${id}`);
      return next ? [[kind, next] as const] : [];
    }),
  };
}

function freshOverride(override: VoiceOverride, ids: Ids): VoiceOverride {
  const { mods, ...own } = numbered(override.voice, ids);
  return mods.size ? overrideRecord({ ...override, voice: { ...override.voice, ...own } }) : override;
}

export function freshStep<S extends Step | null>(step: S, ids: Ids): S {
  if (!step) return step;
  const { voiceOverride } = step;
  const notes = step.notes.map((note) => ({ ...note, id: ids.mint('note') }));
  return { ...step, notes, ...(voiceOverride && { voiceOverride: freshOverride(voiceOverride, ids) }) };
}

export function freshSteps(steps: StepList, ids: Ids): StepList {
  return steps.map((step) => freshStep(step, ids));
}

export function freshLanes(lanes: readonly Lane[], ids: Ids): readonly Lane[] {
  return lanes.map((lane) => ({ ...lane, id: ids.mint('lane') }));
}

/**
 * The pad with new numbers for its modulators: an editor that still holds the number of a modulator that was pasted
 * over must not reach the one that came in its place.
 */
export function renumbered(pad: Pad, ids: Ids): { readonly pad: Pad; readonly mods: ModWay } {
  const { mods, ...own } = numbered(pad, ids);
  const ccMap = Object.fromEntries(
    Object.entries(pad.ccMap ?? {}).flatMap(([key, entry]) => {
      const next = redirected(key, mods);
      return next ? [[next, entry]] : [];
    }),
  );
  const nextModId = mods.size ? highest(mods.values()) + 1 : pad.nextModId;
  return { mods, pad: padRecord({ ...pad, ...own, ccMap, nextModId }) };
}

/** The order written out as it reads, so that what is appended stands at the end. */
export function wholeOrder(mods: {
  readonly envs: readonly EnvDef[];
  readonly lfos: readonly LfoDef[];
  readonly order: readonly ModRef[];
}): ModRef[] {
  const ids = (list: readonly { readonly id: number }[]) => list.map(({ id }) => id);
  const places = modPositions(mods.order, ids(mods.envs), ids(mods.lfos));
  const order: ModRef[] = [];
  mods.envs.forEach(({ id }, at) => {
    order[places.env[at]] = ['env', id];
  });
  mods.lfos.forEach(({ id }, at) => {
    order[places.lfo[at]] = ['lfo', id];
  });
  return order;
}

/** One track of a project records controllers, so a copy arrives unarmed. */
export function freshPad(pad: Pad, id: TrackId, ids: Ids, way: TrackWay): Pad {
  return padRecord({
    ...pad,
    id,
    params: pointed(pad.params, way),
    midi: pad.midi && { ...pad.midi, record: false },
    ccControls: pad.ccControls?.map((control) => ({ ...control, id: ids.mint('ctrl') })),
  });
}

export function freshKit(kit: KitBranch, ids: Ids): { readonly kit: KitBranch; readonly way: TrackWay } {
  const order = kit.order.map(() => ids.mint('pad'));
  const way = byPlace(kit.order, order);
  const pads: Record<TrackId, Pad> = {};
  kit.order.forEach((track, place) => {
    pads[order[place]] = freshPad(kit.pads[track], order[place], ids, way);
  });
  return { way, kit: { ...kit, order, pads, fxParams: pointed(kit.fxParams, way) } };
}
