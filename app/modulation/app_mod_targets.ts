// Which controls a modulator may drive, and the lists that offer them. All is read from the snapshots when it is asked.

import {
  activeParamsFor,
  ctrlTargetString,
  type EnvDef,
  type LfoDef,
  MOD_TARGET_ALIAS,
  type ModKind,
  type ParamMap,
  type ParamName,
  parseCtrlTarget,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { DenseStep } from '../store/compose';
import {
  ARP_MOD_TARGETS,
  addOption,
  createEl,
  ctrlLabel,
  expandModTarget,
  type LabelledTarget,
  openSelectPicker,
  PAD_LFO_TARGET_MAP,
  PAD_LFO_TARGETS,
  type SelectButton,
} from '../ui';
import { addTarget } from './app_mod_links';
import { kindOf, type ModDef } from './modulators';

/** The choice that opens the dialog for a free controller address. */
export const CUSTOM_TARGET = '__custom';

/** What Copy last took, as Paste shows it. The copy itself is the store's. */
export interface CopiedMod<K extends ModKind | 'lane' = ModKind | 'lane'> {
  readonly kind: K;
  readonly target: string;
  /** An LFO's, else empty. */
  readonly type: string;
}

export const PASTE_LABELS: Readonly<Record<CopiedMod['kind'], string>> = {
  env: 'Paste Envelope',
  lfo: 'Paste LFO',
  lane: 'Paste Lane',
};

/** What a definition must tell to be offered targets: one that is yet to be pasted has no more. */
export type TargetSeeker = Partial<EnvDef | LfoDef>;

/** An owner of things that are aimed at targets, one of a kind on each: a track, a step's own sound, a track's lanes. */
export interface TargetContext<K extends string = string> {
  count(kind: K): number;
  buildTargets(select: SelectButton, kind: K, i: number, def: TargetSeeker): void;
  usedTargets?(kind: K, i: number): ReadonlySet<string>;
  indexOf?(kind: K, id: number): number;
}

type TargetFlag = 'perVoice' | 'perVoiceChannel' | 'noDrum' | 'drumOnly' | 'noEnv' | 'lockOnly';
/** An aggregate has no flags of its own. */
const hasFlag = (row: LabelledTarget | undefined, flag: TargetFlag): boolean =>
  row !== undefined && flag in row && (row as { [F in TargetFlag]?: true })[flag] === true;

const membersAre = (target: string, ...flags: TargetFlag[]) =>
  expandModTarget(target).every((key) => flags.some((flag) => hasFlag(PAD_LFO_TARGET_MAP.get(key), flag)));

/** The targets of all but one. */
function targetsOf(defs: readonly ModDef[], except: number): Set<string> {
  return new Set(defs.flatMap(({ target }, i) => (i !== except && target ? [target] : [])));
}

function fitsMachine(row: LabelledTarget, isEnv: boolean, machine: string): boolean {
  if (hasFlag(row, 'lockOnly') || (isEnv && hasFlag(row, 'noEnv'))) return false;
  return !hasFlag(row, machine === 'drum' ? 'noDrum' : 'drumOnly');
}

/** Begins a list anew, with "None" first. */
function beginTargets(select: SelectButton, current: string): void {
  select.replaceChildren();
  addOption(select, '', 'None').toggleAttribute('selected', !current);
}

/** By the track's stored map, which is another object as soon as it has changed. */
const activeParams = new WeakMap<
  ParamMap,
  { readonly machine: string; readonly padIdx: number; readonly active: ReadonlySet<string> }
>();

const isListed = (select: SelectButton, target: string) => select.options.some(({ value }) => value === target);

export class AppModTargets {
  /** The parameters whose knobs the track's voice form draws. Each modulator of a panel asks, so the answer is kept. */
  _padActiveParams(this: PelmatraApp, padIdx: number): ReadonlySet<string> {
    const params = this._padParams(padIdx);
    const machine = this.padTypes[padIdx];
    const known = activeParams.get(params);
    if (known?.padIdx === padIdx && known.machine === machine) return known.active;
    const active = activeParamsFor({ ...params, padType: machine }, padIdx);
    activeParams.set(params, { machine, padIdx, active });
    return active;
  }

  _isModTargetActive(
    this: PelmatraApp,
    padIdx: number,
    target: string,
    shown: ReadonlySet<string> = this._padActiveParams(padIdx),
  ): boolean {
    if (!target || parseCtrlTarget(target)) return true;
    return expandModTarget(target).some((key) => shown.has(key) || shown.has(MOD_TARGET_ALIAS[key as ParamName] ?? ''));
  }

  /** Whether a new pick may take the row. What is already aimed at stays listed whatever this says. */
  _kitModTargetOffered(
    this: PelmatraApp,
    padIdx: number,
    isEnv: boolean,
    machine: string,
    row: LabelledTarget,
    shown: ReadonlySet<string>,
  ): boolean {
    return fitsMachine(row, isEnv, machine) && this._isModTargetActive(padIdx, row.key, shown);
  }

  _buildKitModTargets(
    this: PelmatraApp,
    select: SelectButton,
    padIdx: number,
    isEnv: boolean,
    index: number,
    def: TargetSeeker,
  ): void {
    const current = def.target ?? '';
    const used = this._padUsedModTargets(padIdx, kindOf(isEnv), index);
    const machine = this.padTypes[padIdx];
    const shown = this._padActiveParams(padIdx);
    const addKey = (key: string) => addTarget(select, key, this._kitTargetName(padIdx, key), current, used);
    const addRow = ({ key }: LabelledTarget) => addKey(key);

    beginTargets(select, current);
    if (machine === 'midi') {
      for (const { kind, ccNum } of this._padCcControls(padIdx)) addKey(ctrlTargetString(kind, ccNum));
      ARP_MOD_TARGETS.filter(
        (row) =>
          row.key === current || (!(isEnv && hasFlag(row, 'noEnv')) && this._isModTargetActive(padIdx, row.key, shown)),
      ).forEach(addRow);
      if (parseCtrlTarget(current) && !isListed(select, current)) addKey(current);
      addOption(select, CUSTOM_TARGET, 'Custom…');
    } else {
      PAD_LFO_TARGETS.filter(
        (row) => row.key === current || this._kitModTargetOffered(padIdx, isEnv, machine, row, shown),
      ).forEach(addRow);
    }
    if (current && !this._parseModTarget(current) && !isListed(select, current)) {
      addKey(current);
    }
    this._addModLinkGroup(padIdx, select, current, used, this._modLinkTargets(padIdx, isEnv, index, def));
  }

  /** As the lists of the track show a target: a controller by its knob's name. */
  _kitTargetName(this: PelmatraApp, padIdx: number, target: string): string {
    const control = this.padTypes[padIdx] === 'midi' && parseCtrlTarget(target);
    if (!control) return this._modTargetLabel(padIdx, target);
    const knob = this._padCcControls(padIdx).find(({ kind, ccNum }) => ctrlTargetString(kind, ccNum) === target);
    return knob?.name || ctrlLabel(control.kind, control.address);
  }

  /** One envelope and one LFO per target: what the others of the kind hold is taken. */
  _padUsedModTargets(this: PelmatraApp, padIdx: number, kind: ModKind, except: number): Set<string> {
    return targetsOf(this._padMods(padIdx, kind === 'env'), except);
  }

  _overrideUsedModTargets(step: DenseStep | null, isEnv: boolean, except: number): Set<string> {
    const voice = step?.voiceOverride?.voice;
    return targetsOf((isEnv ? voice?.envs : voice?.lfos) ?? [], except);
  }

  /** A step's modulators run inside its notes, so they drive only what each voice has for itself. */
  _overrideModTargets(this: PelmatraApp, step: DenseStep | null, isEnv: boolean): LabelledTarget[] {
    const override = step?.voiceOverride;
    if (!step || !override) return [];
    const machine = this._overrideMachine(override.voice.params);
    const shown = this._overrideActiveParams(step);
    const freed = (isEnv ? override.suppressEnvTargets : override.suppressLfoTargets) ?? [];
    const held = new Set(this._padModTargets(this.selectedPad, isEnv).filter((target) => !freed.includes(target)));
    const reach = override.channelLevel ? (['perVoice', 'perVoiceChannel'] as const) : (['perVoice'] as const);
    return PAD_LFO_TARGETS.filter(
      (row) =>
        fitsMachine(row, isEnv, machine) &&
        membersAre(row.key, ...reach) &&
        this._isModTargetActive(this.selectedPad, row.key, shown) &&
        !held.has(row.key),
    );
  }

  /** What the track's own modulators of a kind drive inside a voice, and so a step can be freed from. */
  _padModTargets(this: PelmatraApp, padIdx: number, isEnv: boolean): string[] {
    const perVoice = (target: string) => {
      const link = this._parseModTarget(target);
      if (!link) return membersAre(target, 'perVoice');
      const at = this._modIndexOf(padIdx, link.isEnv, link.id);
      return at >= 0 && this._modIsPerVoice(padIdx, link.isEnv, at);
    };
    return [...targetsOf(this._padMods(padIdx, isEnv), -1)].filter(perVoice);
  }

  /** The track's modulators that fall silent on a step because all they drive is a modulator suppressed there. */
  _cascadedPadMods(this: PelmatraApp, step: DenseStep | null, padIdx: number): Set<string> {
    const override = step?.voiceOverride;
    const freed = { env: override?.suppressEnvTargets ?? [], lfo: override?.suppressLfoTargets ?? [] };
    const mods = [true, false].flatMap((isEnv) =>
      this._padMods(padIdx, isEnv).map(({ id, target }) => ({ kind: kindOf(isEnv), target, name: nameOf(isEnv, id) })),
    );
    const silent = new Set(mods.filter(({ kind, target }) => freed[kind].includes(target)).map(({ name }) => name));
    const cascaded = new Set<string>();
    for (let before = -1; before < cascaded.size; ) {
      before = cascaded.size;
      for (const { name, target } of mods) {
        const link = this._parseModTarget(target);
        if (!link || silent.has(name) || !silent.has(nameOf(link.isEnv, link.id))) continue;
        silent.add(name);
        cascaded.add(name);
      }
    }
    return cascaded;
  }

  _buildOverrideModTargets(
    this: PelmatraApp,
    select: SelectButton,
    step: DenseStep | null,
    isEnv: boolean,
    index: number,
    def: TargetSeeker,
  ): void {
    const current = def.target ?? '';
    const used = this._overrideUsedModTargets(step, isEnv, index);
    const add = (key: string) => addTarget(select, key, this._overrideTargetName(step, key), current, used);
    beginTargets(select, current);
    for (const { key } of this._overrideModTargets(step, isEnv)) add(key);
    if (current && !isListed(select, current)) add(current);
  }

  /** The step's own types name its knobs. */
  _overrideTargetName(this: PelmatraApp, step: DenseStep | null, target: string): string {
    return this._modTargetLabel(this.selectedPad, target, step ? this._overrideParams(step) : undefined);
  }

  /** For an address that was typed: the lists bar what is taken, a text field cannot. */
  _refuseTakenTarget(
    this: PelmatraApp,
    context: TargetContext<ModKind>,
    kind: ModKind,
    id: number,
    target: string,
  ): boolean {
    if (!target || !context.usedTargets) return false;
    const at = context.indexOf?.(kind, id) ?? -1;
    if (!context.usedTargets(kind, at).has(target)) return false;
    const other = kind === 'env' ? 'Another envelope' : 'Another LFO';
    void this._openAlertDialog(
      'That control is already modulated',
      `${other} here already drives it. One envelope and one LFO per target — remove or retarget the other one first.`,
    );
    return true;
  }

  /** Where a copy is to be aimed: empty for nothing yet, null when dismissed. */
  _openModTargetPicker<K extends CopiedMod['kind']>(
    this: PelmatraApp,
    context: TargetContext<K>,
    copied: CopiedMod<K>,
  ): Promise<string | null> {
    const { kind, target, type } = copied;
    const select = createEl('select-button', { 'data-dialog-title': PASTE_LABELS[kind] });
    // As a new one at the bottom of its owner's order, which is where it will stand.
    context.buildTargets(select, kind, context.count(kind), { target: '', type });
    select.options.find(({ value }) => value === CUSTOM_TARGET)?.remove();
    const same = select.options.find(({ value }) => value === target);
    select.value = same && !same.disabled ? target : '';
    return new Promise((done) => openSelectPicker(select, (option) => done(option?.value ?? null)));
  }
}

const nameOf = (isEnv: boolean, id: number) => `${kindOf(isEnv)}:${id}`;

installMixin(AppModTargets);
