/** What a modulator or an automation lane may be aimed at. */
import {
  AGGREGATE_TARGETS,
  ctrlKind,
  type EnvDef,
  type LfoDef,
  MOD_CC_FIELDS,
  MOD_ENV_TO_ENV_FIELDS,
  MOD_FIELDS,
  MOD_TARGETS,
  type ModField,
  type ModKind,
  type ModRef,
  modFieldCovers,
  modLinkAllowed,
  modPositions,
} from '../../../vocabulary';

const PARAM_TARGETS = new Set<string>([...MOD_TARGETS, ...AGGREGATE_TARGETS].map(({ key }) => key));
const CONTROL = /^(cc|cchr|nrpn|rpn):(0|[1-9]\d{0,4})$/;
const LINK = /^(env|lfo):([1-9]\d{0,9}):([A-Za-z]+)$/;

export type TargetForm = 'none' | 'param' | 'control' | 'link';

export interface Link {
  readonly kind: ModKind;
  readonly id: number;
  readonly field: ModField;
}

export function linkOf(target: string): Link | null {
  const parts = LINK.exec(target);
  const field = MOD_CC_FIELDS.find((name) => name === parts?.[3]);
  return parts && field ? { kind: parts[1] as ModKind, id: Number(parts[2]), field } : null;
}

/** Null for a text that names nothing. */
export function targetForm(target: unknown): TargetForm | null {
  if (typeof target !== 'string') return null;
  if (target === '') return 'none';
  if (PARAM_TARGETS.has(target)) return 'param';
  if (target === 'pb' || CONTROL.test(target)) return 'control';
  return linkOf(target) ? 'link' : null;
}

/** Whether a control's address lies within what its kind can send. */
export function isControlTarget(target: string): boolean {
  const parts = CONTROL.exec(target);
  return target === 'pb' || (parts !== null && Number(parts[2]) <= ctrlKind(parts[1]).maxAddress);
}

/** The modulators of one owner: a track's sound or a step's override. */
export interface Mods {
  readonly envs: readonly EnvDef[];
  readonly lfos: readonly LfoDef[];
  readonly order: readonly ModRef[];
}

/** For an LFO 0 free and 1 synced, for an envelope 0 ADSR, 1 drawn in seconds, 2 drawn in steps. */
function modeOf(kind: ModKind, def: EnvDef | LfoDef): number {
  if (kind === 'lfo') return (def as LfoDef).syncToClock ? 1 : 0;
  const { points = [], timeSync } = def as EnvDef;
  if (points.length < 2) return 0;
  return timeSync ? 2 : 1;
}

const continuous = (kind: ModKind, def: EnvDef | LfoDef) => kind === 'lfo' && (def as LfoDef).type === 'continuous';

/** Whether the modulator at the place `at` of its list may drive the field that `link` names. */
export function linkAllowed(mods: Mods, kind: ModKind, at: number, link: Link): boolean {
  const lists = { env: mods.envs, lfo: mods.lfos };
  const source = lists[kind][at];
  const destAt = lists[link.kind].findIndex(({ id }) => id === link.id);
  if (destAt < 0) return false;
  const dest = lists[link.kind][destAt];
  const ids = (list: readonly { readonly id: number }[]) => list.map(({ id }) => id);
  const positions = modPositions(mods.order, ids(mods.envs), ids(mods.lfos));
  const field = MOD_FIELDS.find(({ name }) => name === link.field);
  return (
    field?.modulatable === true &&
    modFieldCovers(field.on, link.kind === 'env', modeOf(link.kind, dest)) &&
    (kind !== 'env' || link.kind !== 'env' || MOD_ENV_TO_ENV_FIELDS.includes(link.field)) &&
    modLinkAllowed(
      kind === 'env',
      at,
      continuous(kind, source),
      link.kind === 'env',
      destAt,
      continuous(link.kind, dest),
      positions,
    )
  );
}
