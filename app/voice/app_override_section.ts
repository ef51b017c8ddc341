// The part of the step view that gives a step a sound of its own: a switch, and under it the whole form of a voice.

import { clampTo, ctrlRange, ctrlTargetString, stepOverrideActive, type VoicePreview } from '../../vocabulary';
import { FileBrowser } from '../files/file_browser';
import type { StepTarget } from '../grid/app_step_edits';
import type { ModulatorContext } from '../modulation/modulators';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { DenseStep } from '../store/compose';
import { byId, createEl, createNumberField, ctrlLabel, eventManager, readNumber, textEl } from '../ui';

const FRESH = { enabled: true, voice: { params: {} } };

export class AppOverrideSection {
  _renderStepVoiceOverride(this: PelmatraApp, host: HTMLElement, step: DenseStep | null): void {
    // Those of the last render are off the screen.
    this._overrideCtrlByKey = new Map();
    const target = this._stepTarget();
    const isMidi = this.padTypes[this.selectedPad] === 'midi';
    const isOn = stepOverrideActive(step);
    const place = `${this.selectedPad}-${target.step}`;

    const section = createEl('div', { class: 'sb-section sb-voice-override' }, host);
    section.classList.toggle('sb-voice-override-off', !isOn);
    const heading = textEl('h4', '', isMidi ? 'Step override' : 'Synth override', section);
    const power = this._sbCheck(section, 'Enable', `voiceoverride-en-${place}`, isOn, (enabled) => {
      const live = (this._stepAt(target) ?? step)?.voiceOverride;
      if (!enabled && !live) return;
      this._checkpoint();
      const preview = live ? ([[['enabled'], enabled]] as const) : ([[[], FRESH]] as const);
      this._emitOverrideEdit(target, 'setStepOverrideEnabled', { enabled }, preview);
      this._drawStepView();
    });
    this._sbHeaderControl(heading, power);
    if (!step || !isOn) return;

    const ctx = this._overrideVoiceCtx(step);
    if (!isMidi) {
      const label = 'Override channel strip';
      this._sbCheck(section, label, `voiceoverride-cl-${place}`, ctx.channelControls, (channelLevel) => {
        this._checkpoint();
        const preview = [[['channelLevel'], channelLevel]] as const;
        this._emitOverrideEdit(target, 'setStepOverrideChannelLevel', { channelLevel }, preview);
        this._drawStepView();
      });
    }
    this._mkOverrideButtons(section, target, isMidi);

    const editor = createEl('div', null, section);
    if (isMidi) this._renderOverrideMidiCC(editor, step);
    else this._renderVoiceForm(editor, ctx);
    this._renderArpSection(editor, ctx);
    if (!isMidi) this._renderOverrideModSection(editor, step, this._overrideModCtx(step));
  }

  /** Both replace all that the step has of its own; undo brings it back. */
  _mkOverrideButtons(this: PelmatraApp, section: HTMLElement, target: StepTarget, isMidi: boolean): void {
    const row = createEl('div', { class: 'sb-btn-row' }, section);
    const button = (label: string, icon: string, run: () => void) => {
      const made = createEl('button', { type: 'button', class: 'sb-btn sb-btn-danger' }, row);
      createEl('img', { src: `img/${icon}.svg`, class: 'bi-sm', alt: '' }, made);
      textEl('span', '', label, made);
      eventManager.on(made, 'click', run);
    };
    button('Reset', 'delete', () => {
      this._checkpoint();
      this._emitOverrideEdit(target, 'setStepVoiceOverride', { voiceOverride: FRESH }, [[[], FRESH]]);
      this._drawStepView();
    });
    if (!isMidi && this._fsAvailable()) button('Load', 'load', () => void this._loadProgramIntoStep(target));
  }

  /** A MIDI track's knobs, each with a value for this step alone. */
  _renderOverrideMidiCC(this: PelmatraApp, host: HTMLElement, step: DenseStep): void {
    const controls = this._padCcControls(this.selectedPad);
    if (controls.length === 0) return;
    const target = this._stepTarget();
    const overlay = this._overrideOverlay(step);
    const section = this._sbSection(host, 'Control values');
    for (const control of controls) {
      const { kind = 'cc', ccNum, name } = control;
      const key = kind === 'cc' ? String(ccNum) : ctrlTargetString(kind, ccNum);
      const { lo, hi } = ctrlRange(control);
      const isOwn = Object.hasOwn(overlay, key);
      const shown = (isOwn ? overlay[key] : control.value) ?? lo;
      const field = createNumberField(String(shown), { min: lo, max: hi, step: 1 });
      const write = () => {
        const value = clampTo(readNumber(field.value) || 0, lo, hi);
        this._setOverrideParam(target, key, value);
        // What was typed may lie outside, or be no number.
        field.value = String(value);
      };
      const id = `ovcc-${this.selectedPad}-${target.step}-${kind}-${ccNum}`;
      const box = this._sbCheck(section, name || ctrlLabel(kind, ccNum), id, isOwn, (own) => {
        this._checkpoint();
        if (own) write();
        else this._clearOverrideParam(target, key);
        this._drawStepView();
      });
      field.disabled = !isOwn;
      field.setAttribute('aria-label', name || ctrlLabel(kind, ccNum));
      box.parentElement?.append(field);
      eventManager.on(field, 'change', () => {
        if (!box.checked) return;
        this._checkpoint();
        write();
      });
    }
  }

  _renderOverrideModSection(this: PelmatraApp, host: HTMLElement, step: DenseStep, mctx: ModulatorContext): void {
    const section = this._sbSection(host, 'Modulators');
    this._renderOverrideSuppressRows(section, step, true);
    this._renderOverrideSuppressRows(section, step, false);
    this._renderModList(section, mctx);
  }

  /** Takes a target away from the track's own modulators for this step, and with it what only drives those. */
  _renderOverrideSuppressRows(this: PelmatraApp, section: HTMLElement, step: DenseStep, isEnv: boolean): void {
    const target = this._stepTarget();
    const live = this._stepAt(target) ?? step;
    const at = this.selectedPad;
    const [kind, list] = isEnv ? (['env', 'suppressEnvTargets'] as const) : (['lfo', 'suppressLfoTargets'] as const);
    const mods = this._padMods(at, isEnv);
    const cascaded = [...this._cascadedPadMods(live, at)].filter((key) => key.startsWith(`${kind}:`));
    const params = this._overrideParams(live);
    const freed = live.voiceOverride?.[list] ?? [];

    for (const key of this._padModTargets(at, isEnv)) {
      if (!mods.some((mod) => mod.target === key && !cascaded.includes(`${kind}:${mod.id}`))) continue;
      const label = `Suppress ${isEnv ? 'envelopes' : 'LFOs'} → ${this._modTargetLabel(at, key, params)}`;
      const id = `ovsup-${kind[0]}-${at}-${target.step}-${key}`;
      this._sbCheck(section, label, id, freed.includes(key), (on) => {
        const override = this._stepAt(target)?.voiceOverride;
        if (!override) return;
        const others = (override[list] ?? []).filter((one) => one !== key);
        this._checkpoint();
        const preview = [[[list], on ? [...others, key] : others]] as const;
        this._emitOverrideEdit(target, 'setStepOverrideSuppress', { isEnv, target: key, on }, preview);
        this._drawStepView();
      });
    }
    for (const name of cascaded) {
      const index = mods.findIndex(({ id }) => `${kind}:${id}` === name);
      if (index < 0) continue;
      const drives = this._modLinkLabel(at, mods[index].target) ?? mods[index].target;
      const label = `Suppress ${this._modOrdinalName(isEnv, index)} → ${drives}`;
      const box = this._sbCheck(section, label, `ovsupc-${name}-${at}-${target.step}`, true, () => {});
      box.disabled = true;
      box.parentElement?.classList.add('disabled');
    }
  }

  async _loadProgramIntoStep(this: PelmatraApp, target: StepTarget, host?: HTMLElement | null): Promise<void> {
    if (!this._fsAvailable() || !target.pattern || !target.track) return;
    this._previewPad = target.track;
    const release = this._holdViewForBrowser();
    let over = false;
    try {
      await this._stepProgramSession(target);
      await this._refreshed();
      over = true;
      const panel = host ?? byId('sidebar');
      if (panel && this.sidebarMode === 'step') this._renderSidebar(panel);
    } finally {
      if (!over) this.engine.endPreview(false);
      this._previewPad = null;
      release();
    }
  }

  /** Every pick is the real load, revertibly. One that was refused never counts as loaded. */
  async _stepProgramSession(this: PelmatraApp, { pattern, track, step }: StepTarget): Promise<void> {
    let tried: VoicePreview | null = null;
    const chosen = await FileBrowser.openLoad({
      ...this._fsOptions('voice', 'Load program into step'),
      preview: {
        onSelect: async (_name, source) => {
          tried = null;
          if (!source) return this.engine.endPreview(false);
          // A page that was hidden meanwhile has ended the audition.
          this._previewPad = track;
          const answer = await this.engine.previewProgramIntoStep(pattern ?? '', track, step, source);
          if (answer.ok) tried = answer;
          else await this._refuseVoice(answer, 'Could not load the program');
        },
        onAudition: () => this.engine.auditionVoice(track, step),
        onEnd: (committed) => this.engine.endPreview(committed && tried !== null),
      },
    });
    const kept = chosen && this._previewPad === track ? (tried as VoicePreview | null) : null;
    this._previewPad = null;
    if (!chosen || !kept) return;
    this._fsUsed('voice', chosen);
    this._scheduleSave();
    this._reportDroppedFields(kept.dropped);
    this._reportLostSamples('load', kept.lost);
  }
}

installMixin(AppOverrideSection);
