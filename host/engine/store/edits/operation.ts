/** What an operation is: one change of the project under the name that edits call it by. */
import type {
  AtKit,
  AtPattern,
  AtTrack,
  EditAt,
  EditName,
  Edits,
  EnvDef,
  KitBranch,
  KitId,
  Lane,
  LfoDef,
  ModKind,
  Pad,
  PatternHead,
  Project,
  Step,
  TrackId,
} from '../../../../vocabulary';
import type { Ids } from '../ids';
import type { Music } from '../kit_fit';
import type { Edit } from '../reader';
import { homeOf, present, refuse } from '../tree';
import type { ViewName } from '../views';

/** One item of each kind, taken by reference: what lies here is immutable and outlives its source. */
export interface Clipboards {
  voice?: Pad;
  track?: { readonly pad: Pad; readonly music: Music };
  run?: readonly (Step | null)[];
  steps?: readonly (Step | null)[];
  pattern?: {
    readonly head: PatternHead;
    readonly music: Music;
    readonly kitId: KitId;
    readonly kitName: string;
    readonly kit: KitBranch;
  };
  mod?: { readonly kind: 'env'; readonly def: EnvDef } | { readonly kind: 'lfo'; readonly def: LfoDef };
  lane?: Lane;
}
export type CopiedMod = NonNullable<Clipboards['mod']> & { readonly kind: ModKind };

/** What lies beside the project while it is edited. */
export interface Desk {
  readonly ids: Ids;
  readonly clipboards: Clipboards;
  /** The pitch last entered on each track. */
  readonly lastNotes: Map<TrackId, number>;
}

/** Answers the new project, the same one when nothing changed, or leaves by `refuse`. */
export type Operate<Fields extends object> = (project: Project, edit: Edit<Fields>, desk: Desk) => Project;
/** The view that is stamped when the edit is accepted, moved or not: a preview waits for it. */
type Own<Fields extends object> = (project: Project, edit: Edit<Fields>) => ViewName;

export interface Operation {
  readonly operate: Operate<object>;
  readonly own: Own<object>;
}
export type Operations<Op extends EditName> = { readonly [op in Op]: Operation };

/** The view must find its place among the fields of every edit that is shown there. */
export function showing<Place extends object, Op extends EditAt<Place>>(
  own: Own<Place>,
  operations: { readonly [op in Op]: Operate<Edits[op]> },
): Operations<Op> {
  return Object.fromEntries(
    Object.entries(operations).map(([op, operate]) => [op, { operate, own }]),
  ) as Operations<Op>;
}

type Copy<Fields extends object> = (project: Project, edit: Edit<Fields>, clipboards: Clipboards) => void;

/** Copies fill a clipboard and leave the project alone, which reads as a refusal. */
export function copying<Op extends EditName>(copies: { readonly [op in Op]: Copy<Edits[op]> }): Operations<Op> {
  const operations = Object.entries<Copy<never>>(copies).map(([op, copy]) => [
    op,
    (project: Project, edit: Edit<never>, desk: Desk) => {
      copy(project, edit, desk.clipboards);
      return refuse();
    },
  ]);
  return showing(metaView, Object.fromEntries(operations));
}

export const metaView: Own<object> = () => 'meta';
export const songView: Own<object> = () => 'song';
export const kitListView: Own<object> = () => 'kits';
export const kitView: Own<AtKit> = (_project, edit) => `kits:${edit.id('kit', 'kitId')}`;
export const homeView: Own<AtTrack> = (project, edit) => `kits:${present(homeOf(project, edit.pad))}`;
export const stepsView: Own<AtPattern> = (_project, edit) => `steps:${edit.slot}`;
export const lanesView: Own<AtPattern> = (_project, edit) => `automation:${edit.slot}`;
