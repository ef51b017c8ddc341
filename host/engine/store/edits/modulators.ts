/**
 * Edits of envelopes and LFOs. Two owners have them, a track's sound and a step's override; every operation is written
 * once over the owner's lists and stands in the table under both of its names.
 */
import {
  type AtCell,
  type AtMod,
  type AtTrack,
  type Edits,
  type EnvDef,
  envPointsAsStored,
  type LfoDef,
  type ModKind,
  type ModRef,
  type Project,
} from '../../../../vocabulary';
import { bendOfFall } from '../../../sound/modulation/envelope';
import { wholeOrder } from '../copy';
import { type Edit, heldTo, Reader, strict } from '../reader';
import {
  CLEARABLE_ENV_FIELDS,
  ENV_FIELDS,
  LFO_FIELDS,
  padRecord,
  readEnv,
  readLfo,
  readPointsOver,
  withoutMod,
  withSpeed,
} from '../records';
import { isControlTarget, linkAllowed, linkOf, type Mods, targetForm } from '../targets';
import { headOf, highest, padOf, present, refuse, withPad } from '../tree';
import { played } from '../voice_params';
import { cellOf } from './cells';
import { type CopiedMod, copying, type Desk, homeView, showing, stepsView } from './operation';
import { withOverride } from './overrides';

type Def = EnvDef | LfoDef;
/**
 * The operations below read the lists with `mods`, build new ones and hand them back to
 * `withMods`. That call writes both lists and the order together, so a caller must pass on the
 * parts it did not touch.
 */
interface Owner {
  /**
   * On a step, a sent definition may also carry its kind, LFOs are read by the step's rules, and a
   * pasted continuous LFO is changed to retrigger.
   */
  readonly onStep: boolean;
  mods(project: Project, edit: Edit<AtTrack>): Mods;
  withMods(project: Project, edit: Edit<AtTrack>, mods: Mods): Project;
  /** The tempo at which a synced length becomes seconds. */
  bpm(project: Project, edit: Edit<AtTrack>): number;
}

const padOwner: Owner = {
  onStep: false,
  mods(project, edit) {
    const { envs = [], lfos = [], modOrder = [] } = padOf(project, edit.pad);
    return { envs, lfos, order: modOrder };
  },
  withMods(project, edit, { envs, lfos, order }) {
    const pad = padOf(project, edit.pad);
    // Ids that the pad did not hold before count as newly minted and move its counter on. With 1
    // and 2 on the pad and 5 added, `nextModId` becomes 6; a removal or a field change brings no
    // new id and leaves the counter alone.
    const known = new Set([...(pad.envs ?? []), ...(pad.lfos ?? [])].map(({ id }) => id));
    const minted = [...envs, ...lfos].filter(({ id }) => !known.has(id)).map(({ id }) => id);
    const nextModId = minted.length ? highest(minted) + 1 : pad.nextModId;
    return withPad(project, edit.pad, padRecord({ ...pad, envs, lfos, modOrder: order, nextModId }));
  },
  // A track's sound belongs to no single pattern, so the tempo is that of the song pattern under
  // the cursor.
  bpm: (project) => headOf(project, project.cursor.currentSongPattern).bpm,
};

const stepOwner: Owner = {
  onStep: true,
  mods(project, edit: Edit<AtCell>) {
    // A cell without a step, an override or modulators reads as empty lists, so the first
    // modulator can be added to a bare step; `withOverride` then creates what is missing.
    const { envs = [], lfos = [], modOrder = [] } = cellOf(project, edit).step?.voiceOverride?.voice ?? {};
    return { envs, lfos, order: modOrder };
  },
  withMods(project, edit: Edit<AtCell>, { envs, lfos, order }) {
    return withOverride(project, edit, (override) => ({
      ...override,
      voice: { ...override.voice, envs, lfos, modOrder: order },
    }));
  },
  bpm: (project, edit: Edit<AtCell>) => headOf(project, edit.slot).bpm,
};

const listName = { env: 'envs', lfo: 'lfos' } as const;

/**
 * The reference arrives as a pair of kind and id. A caller that passes `kind` accepts no other,
 * which keeps `removeEnv` from taking away an LFO.
 */
function refOf(edit: Edit<AtMod>, kind?: ModKind): ModRef {
  const [given, id] = edit.list('mod');
  if ((given !== 'env' && given !== 'lfo') || (kind && kind !== given) || typeof id !== 'number') refuse();
  return [given as ModKind, id as number];
}

/**
 * The answer is the very object in the list, not a copy; `remove` relies on that to filter by
 * reference.
 */
function modOf(mods: Mods, [kind, id]: ModRef): Def {
  return present((mods[listName[kind]] as readonly Def[]).find((def) => def.id === id));
}

/** The owner's modulators with one changed, provided its target, when that is new, may be its own. */
function withDef(project: Project, edit: Edit<AtTrack>, mods: Mods, kind: ModKind, def: Def): Mods {
  const list = mods[listName[kind]] as readonly Def[];
  // A known id is replaced in place and an unknown one goes to the end, which is also the index
  // that the link check gets below.
  const at = list.findIndex(({ id }) => id === def.id);
  const next = { ...mods, [listName[kind]]: at < 0 ? [...list, def] : list.with(at, def) };
  // A target that did not change is not checked again, so the other fields stay editable even
  // where the old target would no longer pass.
  if (at >= 0 && list[at].target === def.target) return next;
  const form = targetForm(def.target) ?? refuse();
  if (form === 'none') return next;
  // Only the list of the same kind is searched: an envelope and an LFO may share a target.
  if (list.some((other) => other.id !== def.id && other.target === def.target)) refuse();
  if (form === 'control') {
    const onMidi = played(padOf(project, edit.pad).params, 'padType') === 'midi';
    if (!onMidi || !isControlTarget(def.target)) refuse();
  }
  const link = linkOf(def.target);
  // The check gets `next`, where the changed modulator and its new target are already in place.
  if (link && !linkAllowed(next, kind, at < 0 ? list.length : at, link)) refuse();
  return next;
}

function add(owner: Owner, project: Project, edit: Edit<AtTrack>, kind: ModKind, def: Def): Project {
  const mods = owner.mods(project, edit);
  // The order gains the new entry before `withDef` runs, because the link check there must see the
  // modulator in its place at the end.
  const ordered = { ...mods, order: [...wholeOrder(mods), [kind, def.id] as const] };
  return owner.withMods(project, edit, withDef(project, edit, ordered, kind, def));
}

function addNew(
  owner: Owner,
  project: Project,
  edit: Edit<AtTrack & { def: object }>,
  { ids }: Desk,
  kind: ModKind,
): Project {
  const read = new Reader(edit.record('def'), strict);
  // `kind` is permitted just for steps, where `addStepMod` reads it out of the same record.
  read.only(...(owner.onStep ? ['kind'] : []), ...(kind === 'env' ? ENV_FIELDS : LFO_FIELDS));
  const id = ids.mintMod();
  return add(
    owner,
    project,
    edit,
    kind,
    kind === 'env' ? readEnv(read, id) : withSpeed(readLfo(read, id, owner.onStep)),
  );
}

function remove(owner: Owner, project: Project, edit: Edit<AtTrack & AtMod>, kind?: ModKind): Project {
  const ref = refOf(edit, kind);
  const mods = owner.mods(project, edit);
  const gone = modOf(mods, ref);
  const list = listName[ref[0]];
  // The list and the order change in one write, so that no entry of the order is left naming a
  // modulator that is gone.
  return owner.withMods(project, edit, {
    ...mods,
    [list]: (mods[list] as readonly Def[]).filter((def) => def !== gone),
    order: withoutMod(mods.order, ref),
  });
}

/** Controllers that were mapped to a field of the modulator let go. */
function withoutMappings(project: Project, edit: Edit<AtTrack & AtMod>): Project {
  const [kind, id] = refOf(edit);
  const pad = padOf(project, edit.pad);
  // The closing colon keeps ids apart: without it, removing env 1 would also drop the mappings of
  // env 12.
  const left = Object.entries(pad.ccMap ?? {}).filter(([key]) => !key.startsWith(`${kind}:${id}:`));
  return withPad(project, edit.pad, padRecord({ ...pad, ccMap: Object.fromEntries(left) }));
}

function withLfoField(lfo: LfoDef, before: LfoDef, bpm: number): LfoDef {
  // A sixteenth lasts 15 / bpm seconds, so a synced speed of 4 at 120 bpm becomes 0.5 once the LFO
  // is free. An LFO that was not synced before keeps its number.
  const free = !lfo.syncToClock || lfo.wave === 'drift';
  // Sixteenths become the seconds they last, so that the LFO goes on at its pace.
  return withSpeed(before.syncToClock && free ? { ...lfo, speed: (before.speed * 15) / bpm } : lfo);
}

/** The markers that a sustain mode reads, where the page draws those that are not set. */
function sustainMarkers(mode: unknown): Partial<EnvDef> {
  return mode === 'single' ? { sustainStart: 0.5 } : { sustainStart: 0.5, sustainLength: 0.5 };
}

function setField(owner: Owner, project: Project, edit: Edit<Edits['setModField']>): Project {
  const [kind, id] = refOf(edit);
  const mods = owner.mods(project, edit);
  const before = modOf(mods, [kind, id]);
  const field = edit.choice(
    'field',
    (kind === 'env' ? ENV_FIELDS : LFO_FIELDS).filter((name) => name !== 'points'),
  );
  // A missing value counts as null, which clears the field; that is refused for LFOs and for
  // envelope fields that can't be cleared.
  const value = edit.value('value') ?? null;
  if (value === null && !(kind === 'env' && CLEARABLE_ENV_FIELDS.includes(field))) refuse();
  const seeds = field === 'sustainMode' && value !== null ? sustainMarkers(value) : null;
  // The order of the spreads decides: markers already set win over the seeds, and the sent value
  // wins over both. Switching to 'single' keeps a `sustainStart` of 0.3 and fills in 0.5 where
  // there was none.
  const raw: Record<string, unknown> = { ...seeds, ...before, [field]: value };
  // The key has to go, so that the reader meets an absent field and not a null.
  if (value === null) delete raw[field];
  // The whole definition is read again, not just the new value, so it passes the same reader as a
  // newly added one.
  const read = new Reader(raw, strict);
  const def =
    kind === 'env'
      ? readEnv(read, id)
      : withLfoField(readLfo(read, id, owner.onStep), before as LfoDef, owner.bpm(project, edit));
  return owner.withMods(project, edit, withDef(project, edit, mods, kind, def));
}

/** The envelope's points are replaced, all else about it stays. */
function withPoints(
  owner: Owner,
  project: Project,
  edit: Edit<AtTrack & AtMod>,
  change: (env: EnvDef) => EnvDef,
): Project {
  const mods = owner.mods(project, edit);
  const [, id] = refOf(edit, 'env');
  // Points are taken apart from the rest, so an empty list leaves the envelope with no `points`
  // field at all.
  const { points, ...env } = change(modOf(mods, ['env', id]) as EnvDef);
  const def = readEnv(new Reader(points?.length ? { ...env, points } : env, strict), id);
  return owner.withMods(project, edit, withDef(project, edit, mods, 'env', def));
}

function setPoints(owner: Owner, project: Project, edit: Edit<Edits['setEnvPoints']>): Project {
  return withPoints(owner, project, edit, (env) => ({
    ...env,
    points: envPointsAsStored(readPointsOver(edit, env.points)),
  }));
}

/** A drawn envelope that sounds like the one made of knobs, in its seconds and sustain included. */
function drawn(env: EnvDef): EnvDef {
  const { attack, decay, release, sustain, curve } = env;
  // Times become shares of the total. Attack 1, decay 1 and release 2 make 4 seconds, with points
  // at 0, 0.25, 0.5 and 1 and the sustain at 0.5.
  const whole = attack + decay + release;
  const falling = bendOfFall(curve);
  const sustainStart = (attack + decay) / whole;
  const points = [
    { t: 0, v: 0, b: 0 },
    { t: attack / whole, v: 1, b: falling },
    { t: sustainStart, v: sustain, b: falling },
    { t: 1, v: 0, b: 0 },
  ];
  // The synced length is dropped in favour of seconds. Holding the total within its limits leaves
  // the shares as they are.
  const timing = { timeSync: undefined, timeSecs: heldTo(whole, 0.002, 32) };
  return { ...env, ...timing, points, sustainMode: 'single', sustainStart };
}

function setShape(owner: Owner, project: Project, edit: Edit<Edits['setEnvShape']>): Project {
  const shape = edit.choice('shape', ['adsr', 'custom']);
  return withPoints(owner, project, edit, (env) => {
    // The knob values were kept beside the points, so dropping the points brings the knobs back
    // into force.
    if (shape === 'adsr') return { ...env, points: [] };
    // Two points or more count as a drawing and stay; with fewer, the shape is drawn from the
    // knobs.
    return (env.points?.length ?? 0) < 2 ? drawn(env) : env;
  });
}

function paste(owner: Owner, project: Project, edit: Edit<Edits['pasteMod']>, { ids, clipboards }: Desk): Project {
  const { kind, def } = present(clipboards.mod);
  const target = edit.value('target') === null ? '' : edit.text('target');
  // The fresh id and the target come after the copy's fields, so neither is inherited from the
  // source.
  const copy = { ...def, id: ids.mintMod(), target };
  // A step's modulators live as long as its notes: none of them runs on by itself.
  const held = owner.onStep && kind === 'lfo' && def.type === 'continuous' ? { type: 'retrigger' } : null;
  return add(owner, project, edit, kind, { ...copy, ...held });
}

function copied(owner: Owner, project: Project, edit: Edit<AtTrack & AtMod>): CopiedMod {
  const ref = refOf(edit);
  return { kind: ref[0], def: modOf(owner.mods(project, edit), ref) } as CopiedMod;
}

export const modulatorEdits = {
  ...showing(homeView, {
    addEnv: (project, edit, desk) => addNew(padOwner, project, edit, desk, 'env'),
    addLfo: (project, edit, desk) => addNew(padOwner, project, edit, desk, 'lfo'),
    removeEnv: (project, edit) => withoutMappings(remove(padOwner, project, edit, 'env'), edit),
    removeLfo: (project, edit) => withoutMappings(remove(padOwner, project, edit, 'lfo'), edit),
    setModField: (project, edit) => setField(padOwner, project, edit),
    setEnvPoints: (project, edit) => setPoints(padOwner, project, edit),
    setEnvShape: (project, edit) => setShape(padOwner, project, edit),
    pasteMod: (project, edit, desk) => paste(padOwner, project, edit, desk),
  }),

  ...showing(stepsView, {
    addStepMod(project, edit, desk) {
      const kind = new Reader(edit.record('def'), strict).choice('kind', ['env', 'lfo']);
      return addNew(stepOwner, project, edit, desk, kind);
    },
    // No kind is passed, so the reference alone decides between envelope and LFO. The track's
    // controller mappings are not touched, unlike in `removeEnv` and `removeLfo`.
    removeStepMod: (project, edit) => remove(stepOwner, project, edit),
    setStepModField: (project, edit) => setField(stepOwner, project, edit),
    setStepEnvPoints: (project, edit) => setPoints(stepOwner, project, edit),
    setStepEnvShape: (project, edit) => setShape(stepOwner, project, edit),
    pasteStepMod: (project, edit, desk) => paste(stepOwner, project, edit, desk),
  }),

  ...copying({
    copyMod(project, edit, clipboards) {
      // Both copy operations fill the same slot, so a track's modulator can be pasted on a step
      // and the other way round.
      clipboards.mod = copied(padOwner, project, edit);
    },
    copyStepMod(project, edit, clipboards) {
      clipboards.mod = copied(stepOwner, project, edit);
    },
  }),
};
