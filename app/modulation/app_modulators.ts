// Envelopes and LFOs as they are stored, and every edit that changes one. The view keeps no copy: a modulator is named by
// its id and looked up whenever it is asked for.

import {
  type AtMod,
  type AtTrack,
  type CurvePoint,
  type EditAt,
  type EditName,
  type EditRest,
  type Edits,
  ENV_DEF_DEFAULTS,
  type EnvDef,
  envPointsAsStored,
  type KitId,
  LFO_DEF_DEFAULTS,
  type LfoDef,
  type LoosePoint,
  MOD_FIELDS,
  type ModKind,
  type ModRef,
  modGraphPos,
  modPositions,
  type ParamValue,
  type TrackId,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { OVERLAY_CLEARED, overlayItem, type Ticket } from '../store/overlay';
import { type Draft, kindOf, type ModDef, type ModFieldRef, type ModulatorOwner, type OrderedMod } from './modulators';

const FIELD_KEY = /^(env|lfo):(\d+):([A-Za-z]+)$/;
/** Sixteenths in a beat. */
const STEPS_PER_BEAT = 4;

const idsOf = (defs: readonly ModDef[] | null | undefined) => (defs ?? []).map(({ id }) => id || 0);

export class AppModulators {
  _newLfoDef(): Draft<Omit<LfoDef, 'id'>> {
    return { ...LFO_DEF_DEFAULTS };
  }

  _newEnvDef(): Draft<Omit<EnvDef, 'id'>> {
    return { ...ENV_DEF_DEFAULTS };
  }

  _modIds(
    envs: readonly EnvDef[] | null | undefined,
    lfos: readonly LfoDef[] | null | undefined,
  ): [envIds: number[], lfoIds: number[]] {
    return [idsOf(envs), idsOf(lfos)];
  }

  /** An owner's modulators from top to bottom. */
  _orderedMods(
    this: PelmatraApp,
    envs: readonly EnvDef[],
    lfos: readonly LfoDef[],
    order?: readonly ModRef[] | null,
  ): OrderedMod[] {
    const positions = modPositions(order, ...this._modIds(envs, lfos));
    const place = (isEnv: boolean, i: number) => ({ i, ordinal: i + 1, pos: modGraphPos(isEnv, i, positions) });
    return [
      ...envs.map((def, i): OrderedMod => ({ kind: 'env', def: { ...def }, ...place(true, i) })),
      ...lfos.map((def, i): OrderedMod => ({ kind: 'lfo', def: { ...def }, ...place(false, i) })),
    ].sort((one, other) => one.pos - other.pos);
  }

  /** 0 when there is none. */
  _modIdAt(this: PelmatraApp, padIdx: number, isEnv: boolean, index: number, kitId?: KitId | null): number {
    return this._padMods(padIdx, isEnv, kitId)[index]?.id ?? 0;
  }

  /** -1 for a modulator that is gone. */
  _modIndexOf(this: PelmatraApp, padIdx: number, isEnv: boolean, id: number, kitId?: KitId | null): number {
    return id ? this._padMods(padIdx, isEnv, kitId).findIndex((def) => def.id === id) : -1;
  }

  _modOrdinalName(isEnv: boolean, index: number): string {
    return `${isEnv ? 'Envelope' : 'LFO'} ${index + 1}`;
  }

  /** Null for a target that is no field of a modulator. Whether that modulator exists is another question. */
  _parseModTarget(key: string | null | undefined): ModFieldRef | null {
    const parts = FIELD_KEY.exec(key ?? '');
    const field = parts ? MOD_FIELDS.findIndex(({ name }) => name === parts[3]) : -1;
    return parts && field >= 0 ? { isEnv: parts[1] === 'env', id: Number(parts[2]), field } : null;
  }

  _kitModOwnerOf(this: PelmatraApp, track: TrackId | null, isEnv: true, id: number): ModulatorOwner<EnvDef>;
  _kitModOwnerOf(this: PelmatraApp, track: TrackId | null, isEnv: boolean, id: number): ModulatorOwner;
  _kitModOwnerOf(this: PelmatraApp, track: TrackId | null, isEnv: boolean, id: number): ModulatorOwner {
    const kind = kindOf(isEnv);
    const home = this._trackHome(track);
    const place = { pad: track!, mod: [kind, id] as const };
    const send = <Op extends EditName>(op: Op, fields: Edits[Op], ticket: Ticket | null) => {
      if (id && track) this._emitEdit(op, fields, ticket);
      else this._emitMissed(op, 'modulator', id, ticket);
    };
    return {
      view: home && `kits:${home.kit.id}`,
      path: id && track ? ['pads', overlayItem(track), `${kind}s`, overlayItem(id)] : null,
      live: () => {
        const place = this._viewedPos(track) ?? -1;
        return this._padMods(place, isEnv)[this._modIndexOf(place, isEnv, id)] ?? null;
      },
      emitField: (field, value, ticket) => send('setModField', { ...place, field, value }, ticket),
      emitPoints: (points, ticket, over) => send('setEnvPoints', { ...place, points, over }, ticket),
    };
  }

  _kitModOwner(this: PelmatraApp, track: TrackId | null, isEnv: true, index: number): ModulatorOwner<EnvDef>;
  _kitModOwner(this: PelmatraApp, track: TrackId | null, isEnv: boolean, index: number): ModulatorOwner;
  _kitModOwner(this: PelmatraApp, track: TrackId | null, isEnv: boolean, index: number): ModulatorOwner {
    return this._kitModOwnerOf(track, isEnv, this._modIdAt(this._viewedPos(track) ?? -1, isEnv, index));
  }

  /** One field alone, shown at once: what a controller changes meanwhile survives. Null clears an optional field. */
  _modFieldEdit(this: PelmatraApp, owner: ModulatorOwner, field: string, value?: ParamValue | null): void {
    const sent = value ?? null;
    const path = owner.path && [...owner.path, field];
    const ticket = this._editPreview(owner.view, [[path, sent ?? OVERLAY_CLEARED]]);
    owner.emitField(field, sent, ticket);
  }

  /** A sender that has shown a preview hands it in, null for none. */
  _modPointsEdit(
    this: PelmatraApp,
    owner: ModulatorOwner,
    points: readonly LoosePoint[],
    ticket?: Ticket | null,
    over?: readonly CurvePoint[],
  ): void {
    const stored = envPointsAsStored(points);
    owner.emitPoints(stored, ticket === undefined ? this._modPointsPreview(owner, stored) : ticket, over);
  }

  _modPointsPreview(this: PelmatraApp, owner: ModulatorOwner, points: readonly LoosePoint[]): Ticket | null {
    const stored: readonly CurvePoint[] = envPointsAsStored(points);
    return this._editPreview(owner.view, [[owner.path && [...owner.path, 'points'], stored]]);
  }

  _emitKitModEdit<Op extends EditAt<AtTrack & AtMod>>(
    this: PelmatraApp,
    op: Op,
    track: TrackId | null,
    kind: ModKind,
    id: number,
    fields: EditRest<Op, AtTrack & AtMod>,
    ticket?: Ticket | null,
  ): boolean {
    if (!id) return this._emitMissed(op, 'modulator', id, ticket);
    return this._emitTrackEdit(op, track, { mod: [kind, id], ...fields } as EditRest<Op, AtTrack>, ticket);
  }

  /** Seconds of a sixteenth at the shown pattern's tempo. Only for drawing: what plays may follow another. */
  _stepSeconds(this: PelmatraApp): number {
    return 60 / (this._curSlot?.bpm || 120) / STEPS_PER_BEAT;
  }

  /** Comes just before a press sounds, so that its note finds the LFOs at their beginning. */
  _onLFOTrigger(this: PelmatraApp, padIdx: number): void {
    const track = this._trackIdAt(padIdx);
    if (track) this.engine.lfoTrigger?.(track);
  }
}

installMixin(AppModulators);
