// What a target is called, and which modulator may drive which. A target is named as its knob is; a modulator reaches
// only those above it in the list.

import {
  type EnvDef,
  type LfoDef,
  MOD_ENV_TO_ENV_FIELDS,
  MOD_FIELDS,
  modCcKey,
  modFieldCovers,
  modLinkAllowed,
  modPositions,
  ownValue,
  type ParamMap,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import {
  addOption,
  createEl,
  expandModTarget,
  FILTER_MODE_KNOB_NAMES,
  FX_KNOB_LAYOUT,
  FX_SLOT_SUFFIX,
  PAD_LFO_TARGET_MAP,
  type SelectButton,
} from '../ui';
import { kindOf, type ModDef, type OrderedMod } from './modulators';

export interface LinkTarget {
  readonly key: string;
  readonly label: string;
}

const LINK_FORM = /^(env|lfo):\d+:[A-Za-z]+$/;

/** The form in which a modulator's editor draws its knobs, as `modFieldCovers` counts them. */
function modeOf({ kind, def }: OrderedMod): number {
  if (kind === 'lfo') return def.syncToClock ? 1 : 0;
  if ((def.points?.length ?? 0) < 2) return 0;
  return def.timeSync ? 2 : 1;
}

const runsFree = (lfo: Partial<LfoDef> | undefined) => lfo !== undefined && (lfo.type || 'continuous') === 'continuous';

export class AppModLinks {
  /** `params` name the types of the slots: a step's own sound may have others than its track. */
  _modTargetLabel(this: PelmatraApp, padIdx: number, key: string, params?: ParamMap): string {
    const voice = params ?? this._padParams(padIdx);
    return (
      this._modLinkLabel(padIdx, key) ??
      this._fxTargetLabel(voice, key) ??
      this._filterTargetLabel(voice, key) ??
      PAD_LFO_TARGET_MAP.get(key)?.label ??
      key
    );
  }

  /** "Envelope 2 › Depth"; null for any other target. */
  _modLinkLabel(this: PelmatraApp, padIdx: number, key: string): string | null {
    const link = this._parseModTarget(key);
    if (!link) return null;
    const at = this._modIndexOf(padIdx, link.isEnv, link.id);
    const name = at >= 0 ? this._modOrdinalName(link.isEnv, at) : `${link.isEnv ? 'Envelope' : 'LFO'} (removed)`;
    return `${name} › ${MOD_FIELDS[link.field].label}`;
  }

  _fxTargetLabel(params: ParamMap, key: string): string | null {
    const slot = key.startsWith('effect2') ? 'effect2' : 'effect';
    if (!key.startsWith(slot)) return null;
    const title = slot === 'effect' ? 'Shaper' : 'Pad FX';
    const suffix = key.slice(slot.length);
    if (suffix === 'Mix') return `${title} Mix`;
    const layout = ownValue(FX_KNOB_LAYOUT, String(params[`${slot}Type`])) ?? [];
    const knob = layout.find((row) => FX_SLOT_SUFFIX[row.slot] === suffix);
    return knob ? `${title} ${knob.label}` : null;
  }

  _filterTargetLabel(params: ParamMap, key: string): string | null {
    const slot = key.startsWith('filter2') ? 'filter2' : 'filter';
    if (!key.startsWith(slot)) return null;
    const name = ownValue(FILTER_MODE_KNOB_NAMES, String(params[`${slot}Type`]))?.[key.slice(slot.length)];
    return name ? `Filter ${slot === 'filter' ? 1 : 2} ${name}` : null;
  }

  _modIsContinuous(this: PelmatraApp, padIdx: number, isEnv: boolean, index: number): boolean {
    return !isEnv && runsFree(this._padLfos(padIdx)[index]);
  }

  /** Whether every voice runs a modulator of its own. `def` stands in for the stored one. */
  _modIsPerVoice(this: PelmatraApp, padIdx: number, isEnv: boolean, index: number, def?: ModDef): boolean {
    let at: ModDef | undefined = def ?? this._padMods(padIdx, isEnv)[index];
    let atEnv = isEnv;
    // A modulator runs where the one it drives does. Only a damaged file leads round in a circle.
    for (const seen = new Set<string>(); at?.target; ) {
      const link = this._parseModTarget(at.target);
      if (!link) {
        const members = expandModTarget(at.target).map((key) => PAD_LFO_TARGET_MAP.get(key));
        const perVoice = members.every((row) => row && 'perVoice' in row && row.perVoice);
        return perVoice && (atEnv || !runsFree(at as LfoDef));
      }
      const next = `${link.isEnv}:${link.id}`;
      if (seen.has(next)) return false;
      seen.add(next);
      atEnv = link.isEnv;
      at = this._padMods(padIdx, atEnv)[this._modIndexOf(padIdx, atEnv, link.id)];
    }
    return false;
  }

  /**
   * The fields of others that a modulator may drive, top to bottom. A place past the end of its list is that of one still
   * to be made, of the kind of `def`.
   */
  _modLinkTargets(
    this: PelmatraApp,
    padIdx: number,
    isEnv: boolean,
    index: number,
    def?: Partial<EnvDef | LfoDef>,
  ): LinkTarget[] {
    const envs = this._padEnvs(padIdx);
    const lfos = this._padLfos(padIdx);
    const order = this._padModOrder(padIdx);
    const found = modPositions(order, ...this._modIds(envs, lfos));
    const positions = { env: [...found.env], lfo: [...found.lfo] };
    const isNew = index === this._padMods(padIdx, isEnv).length;
    if (isNew) positions[kindOf(isEnv)].push(envs.length + lfos.length);
    const free = isNew ? !isEnv && runsFree(def ?? {}) : this._modIsContinuous(padIdx, isEnv, index);
    const reaches = ({ kind, def: to, i }: OrderedMod) => {
      const toFree = kind === 'lfo' && runsFree(to);
      return modLinkAllowed(isEnv, index, free, kind === 'env', i, toFree, positions);
    };
    return this._orderedMods(envs, lfos, order)
      .filter(reaches)
      .flatMap((mod) => this._modFieldTargets(mod, isEnv));
  }

  /** An envelope moves another's levels, never its times. */
  _modFieldTargets(this: PelmatraApp, mod: OrderedMod, fromEnv: boolean): LinkTarget[] {
    const toEnv = mod.kind === 'env';
    const name = this._modOrdinalName(toEnv, mod.i);
    return MOD_FIELDS.filter(
      (field) =>
        field.modulatable &&
        modFieldCovers(field.on, toEnv, modeOf(mod)) &&
        (!fromEnv || !toEnv || MOD_ENV_TO_ENV_FIELDS.includes(field.name)),
    ).map((field) => ({ key: modCcKey(toEnv, mod.def.id, field.name), label: `${name} › ${field.label}` }));
  }

  /** The current target stays in sight also when it leads nowhere any more. */
  _addModLinkGroup(
    this: PelmatraApp,
    padIdx: number,
    select: SelectButton,
    current: string,
    used: ReadonlySet<string>,
    links: readonly LinkTarget[],
  ): void {
    const isLink = LINK_FORM.test(current);
    if (links.length === 0 && !isLink) return;
    const group = createEl('optgroup', { label: 'Modulators' }, select);
    for (const { key, label } of links) addTarget(group, key, label, current, used);
    if (isLink && !links.some(({ key }) => key === current)) {
      addTarget(group, current, this._modLinkLabel(padIdx, current) ?? current, current, used);
    }
  }

  /** Whether the target is still something that this modulator drives. */
  _modTargetLive(this: PelmatraApp, padIdx: number, isEnv: boolean, index: number, target: string): boolean {
    if (this._parseModTarget(target)) {
      return this._modLinkTargets(padIdx, isEnv, index).some(({ key }) => key === target);
    }
    const row = PAD_LFO_TARGET_MAP.get(target);
    // Older files hold envelopes on targets that take none: they are silent there.
    if (isEnv && row && 'noEnv' in row) return false;
    return this._isModTargetActive(padIdx, target);
  }
}

/** One row of a target list: the current one selected, one that a fellow holds inert. */
export function addTarget(
  parent: Element,
  key: string,
  label: string,
  current: string,
  used: ReadonlySet<string>,
): void {
  const option = addOption(parent, key, label);
  if (key === current) option.setAttribute('selected', '');
  else if (used.has(key)) option.disabled = true;
}

installMixin(AppModLinks);
