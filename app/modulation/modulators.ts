// What every editor of modulators shares: how one modulator is reached and changed, whoever owns it.

import type { CurvePoint, EnvDef, LfoDef, ModKind, ParamValue, TrackId } from '../../vocabulary';
import type { SelectOption } from '../sidebar/app_sidebar_rows';
import type { OverlayPath, Ticket } from '../store/overlay';
import type { Knob, KnobOptions, KnobValue } from '../ui/knob';
import type { TargetContext } from './app_mod_targets';

export type ModDef = EnvDef | LfoDef;
export type Draft<D> = { -readonly [F in keyof D]: D[F] };

/**
 * One modulator by its id. Whatever moves in the lists meanwhile, its edits reach the same one, and are refused once it
 * is gone.
 */
export interface ModulatorOwner<D extends ModDef = ModDef> {
  /** Where the definition sits, for previews; null when no view holds it. */
  readonly view: string | null;
  readonly path: OverlayPath | null;
  /** As the view shows it now, edits under way included. */
  live(): D | null;
  emitField(field: string, value: ParamValue | null, ticket: Ticket | null): void;
  /** `over`: what the points were made of. */
  emitPoints(points: readonly CurvePoint[], ticket: Ticket | null, over?: readonly CurvePoint[]): void;
}

/** A modulator in its owner's order. `def` is a copy that its editor may write to. */
export type OrderedMod = {
  /** Its place in the list of its kind, and the number it is called by. */
  readonly i: number;
  readonly ordinal: number;
  readonly pos: number;
} & ({ readonly kind: 'env'; readonly def: Draft<EnvDef> } | { readonly kind: 'lfo'; readonly def: Draft<LfoDef> });

/** A field of another modulator, as a target names it. */
export interface ModFieldRef {
  readonly isEnv: boolean;
  readonly id: number;
  /** Its place in `MOD_FIELDS`. */
  readonly field: number;
}

/** Which field a knob turns, so that a controller mapped to the field finds it. */
export interface ModKnobPlace {
  readonly track: TrackId;
  readonly isEnv: boolean;
  readonly id: number;
  readonly field: string;
}

/** A knob on a field of a modulator. */
export type MkModKnob = <V extends KnobValue>(
  container: Element,
  label: string,
  min: number,
  max: number,
  value: V,
  apply: (value: V) => void,
  opts: KnobOptions<V>,
  place: ModKnobPlace,
) => Knob<V>;

export interface EnvCurveOptions {
  /** Whose envelope this is; the track's own when absent. */
  readonly owner?: ModulatorOwner<EnvDef>;
  readonly readOnly?: boolean;
  readonly onClick?: () => void;
}

/**
 * Whose modulators a section shows: a track's, or those of one step's own sound. Handlers keep it after their render, so
 * it names everything by id and reads it afresh.
 */
export interface ModulatorContext extends TargetContext<ModKind> {
  readonly track: TrackId;
  readonly isOverride: boolean;
  ordered(): OrderedMod[];
  liveDef(kind: ModKind, id: number): ModDef | null;
  owner(kind: 'env', id: number): ModulatorOwner<EnvDef>;
  owner(kind: ModKind, id: number): ModulatorOwner;
  indexOf(kind: ModKind, id: number): number;
  usedTargets(kind: ModKind, i: number): ReadonlySet<string>;
  targetName(target: string): string;
  add(kind: ModKind): void;
  copy(kind: ModKind, id: number): void;
  /** Aims the copy at `target`, at nothing when it is empty. */
  paste(target: string): void;
  remove(kind: ModKind, id: number): void;
  rerender(): void;
  readonly knob: MkModKnob;
  lfoTypes(def: Partial<LfoDef>): readonly SelectOption[];
  domId(prefix: string, i: number): string;
  /** Whether one envelope serves all voices of the track. */
  envShared(i: number, def: EnvDef): boolean;
  /** Why the modulator does nothing; empty when it does. */
  orphanReason(kind: ModKind, i: number, def: ModDef): string;
  envCurve(box: HTMLElement, i: number, opts: EnvCurveOptions): void;
  setEnvShape(id: number, def: EnvDef, shape: string): void;
  /** Comes after the last entry. */
  endRender(): void;
}

export const kindOf = (isEnv: boolean): ModKind => (isEnv ? 'env' : 'lfo');
