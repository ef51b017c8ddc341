/** What an operation is: one change of the project under the name that edits call it by. */
import type {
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
export type Operate = (project: Project, edit: Edit, desk: Desk) => Project;

export interface Operation {
  readonly operate: Operate;
  /** The view that is stamped when the edit is accepted, moved or not: a preview waits for it. */
  readonly own: (project: Project, edit: Edit) => string;
}
export type Operations = { readonly [op: string]: Operation };

export function showing(own: Operation['own'], operations: { readonly [op: string]: Operate }): Operations {
  return Object.fromEntries(Object.entries(operations).map(([op, operate]) => [op, { operate, own }]));
}

/** Copies fill a clipboard and leave the project alone, which reads as a refusal. */
export function copying(copies: {
  readonly [op: string]: (project: Project, edit: Edit, clipboards: Clipboards) => void;
}): Operations {
  return showing(
    () => 'meta',
    Object.fromEntries(
      Object.entries(copies).map(([op, copy]) => [
        op,
        (project: Project, edit: Edit, desk: Desk) => {
          copy(project, edit, desk.clipboards);
          return refuse();
        },
      ]),
    ),
  );
}

export const metaView = () => 'meta';
export const songView = () => 'song';
export const kitListView = () => 'kits';
export const kitView: Operation['own'] = (_project, edit) => `kits:${edit.id('kit', 'kitId')}`;
export const homeView: Operation['own'] = (project, edit) => `kits:${present(homeOf(project, edit.pad))}`;
export const stepsView: Operation['own'] = (_project, edit) => `steps:${edit.slot}`;
export const lanesView: Operation['own'] = (_project, edit) => `automation:${edit.slot}`;
