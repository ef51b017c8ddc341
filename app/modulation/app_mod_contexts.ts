// The two owners that a Modulators section can show: a track, and one step's own sound, whose modulators each live inside
// one note.

import type { AtCell, AtMod, AtPart, EditAt, EditRest, EnvDef, LfoDef, ModKind, TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { SelectOption } from '../sidebar/app_sidebar_rows';
import type { DenseStep } from '../store/compose';
import { overlayItem, type Ticket } from '../store/overlay';
import { Knob } from '../ui';
import type { ModDef, ModulatorContext, ModulatorOwner } from './modulators';

/**
 * Builds the ModulatorContext through which the Modulators list reads and edits its owner, in one
 * form for a track and one for a step's voice override. Both look up the stored modulators each
 * time they are asked and address one by kind and id, turning the id into a list index only at
 * that moment. Changes leave as named edits through the emit methods, and the callbacks that alter
 * the list then ask for a redraw. The track form finds its data by the track's present position,
 * the step form by the pattern, track and step fixed when the context was made.
 */
type AtStepMod = AtCell & AtMod;

const LFO_TYPES: readonly SelectOption[] = [
  ['continuous', 'Continuous'],
  ['retrigger', 'Retrigger'],
  ['single-shot', 'Single-shot'],
  ['half-shot', 'Half-shot'],
  ['hold', 'Hold'],
];
const STEP_LFO_TYPES = LFO_TYPES.filter(([type]) => type === 'retrigger' || type === 'single-shot');

/** Those of a step, and the stored one when it is another. */
function stepLfoTypes({ type = 'retrigger' }: Partial<LfoDef>): readonly SelectOption[] {
  // With no type stored the default 'retrigger' is found here, so no extra row appears.
  if (STEP_LFO_TYPES.some(([offered]) => offered === type)) return STEP_LFO_TYPES;
  const label = LFO_TYPES.find(([known]) => known === type)?.[1] ?? type;
  // A stored 'half-shot' gives three rows: Retrigger, Single-shot, Half-shot. Without the third
  // the select could not show what is stored.
  return [...STEP_LFO_TYPES, [type, type === 'continuous' ? `${label} — not available per step` : label]];
}

export class AppModContexts {
  _kitModCtx(this: PelmatraApp, track: TrackId, sidebar: HTMLElement): ModulatorContext {
    // Looked up at every call, so callbacks kept by the panel follow the track to whatever
    // position it has by then; -1 when it has none.
    const at = () => this._viewedPos(track) ?? -1;
    const indexOf = (kind: ModKind, id: number) => this._modIndexOf(at(), kind === 'env', id);
    // Leaves curve editing only when this very envelope is open in it; another one's stays open.
    const closeCurve = (id: number) => {
      if (this._envEditShows(track, id)) this._exitEnvEdit();
    };
    return {
      track,
      isOverride: false,
      ordered: () => this._orderedMods(this._padEnvs(at()), this._padLfos(at()), this._padModOrder(at())),
      liveDef: (kind, id) => this._padMods(at(), kind === 'env')[indexOf(kind, id)] ?? null,
      owner: (kind: ModKind, id: number) => this._kitModOwnerOf(track, kind === 'env', id) as ModulatorOwner<EnvDef>,
      indexOf,
      // Also serves as the index of a modulator still to be made: the paste picker passes it to
      // buildTargets, and _modLinkTargets takes an index equal to the length as a new last entry.
      count: (kind) => this._padMods(at(), kind === 'env').length,
      add: (kind) => {
        const isEnv = kind === 'env';
        const def = isEnv ? this._newEnvDef() : this._newLfoDef();
        this._emitTrackEdit(isEnv ? 'addEnv' : 'addLfo', track, { def });
        this._renderSidebarAfterEdit();
      },
      copy: (kind, id) => void this._emitKitModEdit('copyMod', track, kind, id, {}),
      paste: (target) => {
        // Choosing "None" in the picker gives an empty string, which is sent as null.
        this._emitTrackEdit('pasteMod', track, { target: target || null });
        this._renderSidebarAfterEdit();
      },
      remove: (kind, id) => {
        if (kind === 'env') closeCurve(id);
        this._emitKitModEdit(kind === 'env' ? 'removeEnv' : 'removeLfo', track, kind, id, {});
        this._renderSidebarAfterEdit();
      },
      rerender: () => this._renderSidebarAfterEdit(),
      knob: (...args) => this._modKnob(...args),
      lfoTypes: () => LFO_TYPES,
      domId: (prefix, i) => `${prefix}-p${at()}-${i}`,
      // The passed definition stands in for the stored one. An envelope with no target counts as
      // shared, since _modIsPerVoice answers false for it.
      envShared: (i, def) => !this._modIsPerVoice(at(), true, i, def),
      buildTargets: (select, kind, i, def) => this._buildKitModTargets(select, at(), kind === 'env', i, def),
      usedTargets: (kind, i) => this._padUsedModTargets(at(), kind, i),
      targetName: (target) => this._kitTargetName(at(), target),
      orphanReason: (kind, i, { target }) =>
        target && !this._modTargetLive(at(), kind === 'env', i, target) ? 'the target is gone' : '',
      envCurve: (box, i, opts) => {
        // In portrait the curve is edited in place. Otherwise the box is a read-only picture, and
        // a click on it opens or closes the editing.
        if (this.portraitMode) {
          this._renderEnvCurveEditor(box, track, i, opts);
          return;
        }
        const id = this._modIdAt(at(), true, i);
        box.classList.toggle('editing', this._envEditShows(track, id));
        const onClick = () => {
          if (this._envEditShows(track, id)) this._exitEnvEdit();
          else this._enterEnvEdit(track, id);
          this._scheduleSidebarRender();
        };
        // The spread comes first so that readOnly and onClick win over whatever opts holds.
        this._renderEnvCurveEditor(box, track, i, { ...opts, readOnly: true, onClick });
      },
      setEnvShape: (id, _def, shape) => {
        if (shape !== 'custom') closeCurve(id);
        this._emitKitModEdit('setEnvShape', track, 'env', id, { shape });
        this._renderSidebarAfterEdit();
      },
      endRender: () => this._sidebarEndRender(sidebar),
    };
  }

  /** For the step that the step view draws; `drawn` is how it found it. */
  _overrideModCtx(this: PelmatraApp, drawn: DenseStep | null): ModulatorContext {
    // Taken once, so later edits still go to this step if another has been selected meanwhile.
    const target = this._stepTarget();
    const { pattern, track, step } = target;
    const live = () => this._stepAt(target) ?? drawn;
    const voice = () => live()?.voiceOverride?.voice;
    const listOf = (kind: ModKind): readonly ModDef[] => (kind === 'env' ? voice()?.envs : voice()?.lfos) ?? [];
    // An id of 0 stands for no modulator and is never searched for.
    const indexOf = (kind: ModKind, id: number) => (id ? listOf(kind).findIndex((def) => def.id === id) : -1);
    const liveDef = (kind: ModKind, id: number) => listOf(kind)[indexOf(kind, id)] ?? null;
    const send = <Op extends EditAt<AtCell>>(op: Op, fields: EditRest<Op, AtCell>, ticket?: Ticket | null) =>
      this._emitSlotTrackEdit(op, pattern, track, { step, ...fields } as EditRest<Op, AtPart>, ticket);
    const redraw = () => this._renderAfterEdit(() => this._drawStepView());
    const owner = (kind: ModKind, id: number): ModulatorOwner => {
      // Without an id there is nothing to address, so the edit is reported as missed instead of
      // sent.
      const edit = <Op extends EditAt<AtStepMod>>(op: Op, fields: EditRest<Op, AtStepMod>, ticket: Ticket | null) => {
        if (id) send(op, { mod: [kind, id], ...fields } as EditRest<Op, AtCell>, ticket);
        else this._emitMissed(op, 'modulator', id, ticket);
      };
      return {
        view: this._patternView('steps', pattern),
        path: id ? this._trackStepPath(track, step, 'voiceOverride', 'voice', `${kind}s`, overlayItem(id)) : null,
        live: () => liveDef(kind, id),
        emitField: (field, value, ticket) => edit('setStepModField', { field, value }, ticket),
        emitPoints: (points, ticket, over) => edit('setStepEnvPoints', { points, over }, ticket),
      };
    };
    const place = `ov${this.selectedPad}-${step}`;
    return {
      track,
      isOverride: true,
      ordered: () => this._orderedMods(voice()?.envs ?? [], voice()?.lfos ?? [], voice()?.modOrder),
      liveDef,
      owner: owner as ModulatorContext['owner'],
      indexOf,
      count: (kind) => listOf(kind).length,
      add: (kind) => {
        // The type comes after the spread to override the new LFO's own, as a step takes no
        // continuous one.
        const def = kind === 'env' ? this._newEnvDef() : { ...this._newLfoDef(), type: 'retrigger' };
        const taken = listOf(kind).map((other) => other.target);
        // The first offered target that no other of the kind holds: with A, B, C offered and A
        // taken, B. When all are taken the target stays empty.
        const free = this._overrideModTargets(live(), kind === 'env').find(({ key }) => !taken.includes(key));
        this._emitOverrideEdit(target, 'addStepMod', { def: { kind, ...def, target: free?.key ?? '' } }, null);
        redraw();
      },
      copy: (kind, id) => {
        if (id) send('copyStepMod', { mod: [kind, id] });
      },
      paste: (aim) => {
        send('pasteStepMod', { target: aim || null });
        redraw();
      },
      remove: (kind, id) => {
        if (!id) {
          this._emitMissed('removeStepMod', 'modulator', id);
          return;
        }
        // What remains of the kind goes along under its list's path: removing id 4 from envelopes
        // 3, 4, 7 passes 3 and 7 for voice, envs.
        const left = listOf(kind).filter((def) => def.id !== id);
        this._emitOverrideEdit(target, 'removeStepMod', { mod: [kind, id] }, [[['voice', `${kind}s`], left]]);
        redraw();
      },
      rerender: () => this._drawStepView(),
      // No controller reaches a step's own modulators.
      knob: (container, label, min, max, value, apply, opts) =>
        new Knob(container, label, min, max, value, apply, opts),
      lfoTypes: stepLfoTypes,
      domId: (prefix, i) => `${prefix}-${place}-${i}`,
      envShared: () => false,
      buildTargets: (select, kind, i, def) => this._buildOverrideModTargets(select, live(), kind === 'env', i, def),
      usedTargets: (kind, i) => this._overrideUsedModTargets(live(), kind === 'env', i),
      targetName: (aim) => this._overrideTargetName(live(), aim),
      orphanReason: (kind, _i, def) => {
        // Checked before the target, so a continuous LFO is marked even when it drives nothing.
        if (kind === 'lfo' && (def as LfoDef).type === 'continuous') return 'a step has no free-running LFO';
        const offered = () => this._overrideModTargets(live(), kind === 'env').some(({ key }) => key === def.target);
        return def.target && !offered() ? 'the step has no such control' : '';
      },
      envCurve: (box, i, opts) => {
        // A row that is gone gives id 0, whose owner has a null path and sends no edits.
        const env = owner('env', listOf('env')[i]?.id ?? 0) as ModulatorOwner<EnvDef>;
        this._renderEnvCurveEditor(box, track, i, { ...opts, owner: env });
      },
      setEnvShape: (id, _def, shape) => {
        if (id) send('setStepEnvShape', { mod: ['env', id], shape });
        redraw();
      },
      endRender: () => {},
    };
  }
}

// The methods are written with the app as `this`, so the class is handed over as a mixin when the
// module loads.
installMixin(AppModContexts);
