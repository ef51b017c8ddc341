// The Modulators section: every envelope and LFO of one owner in its order, and what can be done with each as a whole.

import { type EnvDef, type LfoDef, MOD_FIELDS, type ModKind } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { addOption, createEl, eventManager, type KnobOptions, textEl } from '../ui';
import { CUSTOM_TARGET, PASTE_LABELS } from './app_mod_targets';
import type { Draft, ModulatorContext, OrderedMod } from './modulators';

/** What a knob of an entry writes, and what follows. */
export interface ModKnobRow {
  readonly field: string;
  readonly label?: string;
  /** The value when none is stored. */
  readonly fallback?: number;
  readonly after?: () => void;
}

export class AppModList {
  _renderModList(this: PelmatraApp, container: HTMLElement, mctx: ModulatorContext): void {
    const list = createEl('div', { class: 'mod-list' }, container);
    const mods = mctx.ordered();
    for (const { kind, def, i, ordinal } of mods) {
      if (kind === 'env') this._renderModEnvEntry(list, mctx, def, i, ordinal);
      else this._renderModLfoEntry(list, mctx, def, i, ordinal);
    }
    this._markDrivenMods(list, mods);

    const copied = this._clipboard.mod;
    const paste = textEl('button', 'sb-btn mod-paste-btn', copied ? PASTE_LABELS[copied.kind] : 'Paste', container);
    paste.disabled = !copied;
    eventManager.on(paste, 'click', () => void this._pasteMod(mctx));
    const row = createEl('div', { class: 'mod-add-row' }, container);
    const addButton = (label: string, kind: ModKind) =>
      eventManager.on(textEl('button', 'sb-btn mod-add-btn', label, row), 'click', () => {
        this._pushUndo();
        mctx.add(kind);
      });
    addButton('Add Env', 'env');
    addButton('Add LFO', 'lfo');
    mctx.endRender();
  }

  /** Says under the name of a driven modulator who drives it: its own knobs do not tell. */
  _markDrivenMods(this: PelmatraApp, list: HTMLElement, mods: readonly OrderedMod[]): void {
    for (const { kind, def, i } of mods) {
      const link = this._parseModTarget(def.target);
      const at = link ? mods.findIndex((mod) => mod.def.id === link.id && (mod.kind === 'env') === link.isEnv) : -1;
      const caption = list.children[at]?.querySelector('.mod-driven');
      if (!link || !caption) continue;
      const source = `${this._modOrdinalName(kind === 'env', i)} → ${MOD_FIELDS[link.field].label}`;
      caption.textContent = [caption.textContent, source].filter(Boolean).join(', ');
    }
  }

  /** The frame of an entry: its name, how much it drives, Copy and Remove, and under them what it drives. */
  _mkModEntry(
    this: PelmatraApp,
    container: HTMLElement,
    mctx: ModulatorContext,
    kind: ModKind,
    def: Draft<EnvDef> | Draft<LfoDef>,
    ordinal: number,
  ): { entry: HTMLElement; controls: HTMLElement; showDepth: () => void } {
    const entry = createEl(
      'div',
      { class: kind === 'env' ? 'lfo-entry env-entry' : 'lfo-entry', 'data-id': `${kind}${def.id}` },
      container,
    );
    const header = createEl('div', { class: 'lfo-entry-hdr' }, entry);
    textEl('span', 'mod-name', this._modOrdinalName(kind === 'env', ordinal - 1), header);
    const amount = createEl('span', { class: 'mod-amount' }, header);
    const showDepth = () => amount.style.setProperty('--depth', def.target ? def.depth.toFixed(3) : '0');
    showDepth();
    this._renderModEntryActions(header, mctx, kind, def.id);
    textEl('div', 'mod-driven', '', entry);

    const row = createEl('div', { class: 'sb-select-wrap mod-target-row' }, entry);
    textEl('label', '', 'Target', row);
    const select = createEl('select-button', { class: 'sb-select' }, row);
    const controls = createEl('div', { class: 'lfo-controls' }, entry);
    const showTarget = () => {
      select.replaceChildren();
      addOption(select, def.target, def.target ? mctx.targetName(def.target) : 'None');
    };
    showTarget();
    select.fill = () => mctx.buildTargets(select, kind, mctx.indexOf(kind, def.id), def);
    controls.classList.toggle('hidden', !def.target);
    const aim = (target: string) => {
      this._pushUndo();
      def.target = target;
      controls.classList.toggle('hidden', !target);
      this._modFieldEdit(mctx.owner(kind, def.id), 'target', target);
      // The others' lists bar what is taken now, and offer again what is free.
      mctx.rerender();
    };
    eventManager.on(select, 'change', () => {
      if (select.value !== CUSTOM_TARGET) {
        aim(select.value);
        return;
      }
      this._openCustomCtrlTargetDialog((target) => {
        if (target === null || this._refuseTakenTarget(mctx, kind, def.id, target)) showTarget();
        else aim(target);
      });
    });
    return { entry, controls, showDepth };
  }

  _renderModEntryActions(
    this: PelmatraApp,
    header: HTMLElement,
    mctx: ModulatorContext,
    kind: ModKind,
    id: number,
  ): void {
    const copy = createEl('button', { type: 'button', class: 'lfo-copy-btn' }, header);
    createEl('img', { src: 'img/copy.svg', class: 'bi-sm', alt: 'Copy' }, copy);
    eventManager.on(copy, 'click', () => {
      const def = mctx.liveDef(kind, id);
      if (!def) return;
      mctx.copy(kind, id);
      this._clipboard.mod = { kind, target: def.target || '', type: ('type' in def && def.type) || '' };
      mctx.rerender();
    });
    const remove = textEl('button', 'lfo-del-btn', '✕', header);
    remove.setAttribute('aria-label', 'Remove');
    eventManager.on(remove, 'click', () => {
      this._pushUndo();
      mctx.remove(kind, id);
    });
  }

  async _pasteMod(this: PelmatraApp, mctx: ModulatorContext): Promise<void> {
    const copied = this._clipboard.mod;
    const target = copied && (await this._openModTargetPicker(mctx, copied));
    if (target === null) return;
    this._pushUndo();
    mctx.paste(target);
  }

  /** It stays as it is and does nothing until its target is back, or it is given another. */
  _markModOrphaned(box: HTMLElement, lockEl: HTMLElement, keepEl?: HTMLElement | null): void {
    box.classList.add('mod-orphaned');
    lockEl.style.pointerEvents = 'none';
    if (keepEl) keepEl.style.pointerEvents = 'auto';
  }

  /** A choice may have cut a modulator off from its target, this one or another, or led it back. */
  _remarkOrphans(this: PelmatraApp, list: HTMLElement, mctx: ModulatorContext): void {
    mctx.ordered().forEach(({ kind, def, i }, at) => {
      const entry = list.children[at] as HTMLElement | undefined;
      const controls = entry?.querySelector<HTMLElement>('.lfo-controls');
      if (!entry || !controls) return;
      entry.classList.remove('mod-orphaned');
      controls.style.pointerEvents = '';
      if (mctx.orphanReason(kind, i, def)) this._markModOrphaned(entry, controls);
    });
  }

  /** A knob on a field of an entry. Every turn is an edit of its own; a drag is one undo entry. */
  _mkModKnob(
    this: PelmatraApp,
    row: HTMLElement,
    mctx: ModulatorContext,
    kind: ModKind,
    def: Draft<EnvDef> | Draft<LfoDef>,
    { field, label, fallback, after }: ModKnobRow,
  ): void {
    const known = MOD_FIELDS.find(({ name }) => name === field)!;
    const values = def as unknown as Record<string, number | undefined>;
    const write = (value: number) => {
      values[field] = value;
      this._modFieldEdit(mctx.owner(kind, def.id), field, value);
      after?.();
    };
    const opts = { log: known.log, decimals: 2, ...this._modKnobUndo() };
    const place = { track: mctx.track, isEnv: kind === 'env', id: def.id, field };
    const value = values[field] ?? fallback ?? 0;
    mctx.knob(row, label ?? known.label, known.min, known.max, value, write, opts, place);
  }

  _modKnobUndo(this: PelmatraApp): Pick<KnobOptions, 'onBeforeChange'> {
    return { onBeforeChange: () => this._pushUndo() };
  }
}

installMixin(AppModList);
