// One drawing of the voice form: what it reads, and the controls that all its sections are built of. Every control writes
// through the context, so a section draws a track's voice and a step's alike.

import { activeParamsFor, type ParamName, type ParamValue } from '../../vocabulary';
import { ccMapRange, type MappedKnob } from '../midi/cc_range';
import type { PelmatraApp } from '../shell/app';
import { createEl, eventManager, Knob, type KnobOptions, type SelectButton, textEl } from '../ui';
import type { VoiceEditContext } from './voice_context';

export interface VoiceKnobOptions extends KnobOptions {
  readonly ccRange?: MappedKnob['ccRange'];
  /** What the form has just written and the context has not caught up with. */
  readonly value?: ParamValue;
}

type SuffixOf<Head extends string, Name = ParamName> = Name extends `${Head}${infer Suffix}` ? Suffix : never;
export type OscSuffix = SuffixOf<'osc2'>;
export type FilterSuffix = SuffixOf<'filter2'>;
/** What a control of the form can be for. */
export type VoiceKey = ParamName | 'legato' | `osc${number}${OscSuffix}`;

export type Options = Iterable<readonly [value: string | number, label: string]>;

export class VoiceForm {
  /** The keys that the voice uses. */
  readonly active: ReadonlySet<string>;
  /** Semitones that a pitched filter can be fixed to. */
  noteGrid: { readonly noteFreqs: readonly number[]; readonly noteLabels: readonly string[] } | null = null;

  constructor(
    readonly view: PelmatraApp,
    readonly host: HTMLElement,
    readonly ctx: VoiceEditContext,
  ) {
    this.active = this.activeFor({});
  }

  private activeFor(changed: Readonly<Record<string, ParamValue>>): ReadonlySet<string> {
    const { p, machine, position } = this.ctx;
    return activeParamsFor({ ...p, padType: machine, ...changed }, position ?? Number.NaN);
  }

  /** The same for the value that a select has just taken, before the store has it. */
  activeWith(key: string, value: ParamValue): ReadonlySet<string> {
    return value === this.val(key) ? this.active : this.activeFor({ [key]: value });
  }

  val(key: string): ParamValue | undefined {
    return this.ctx.value(key);
  }

  num(key: string): number {
    return Number(this.val(key));
  }

  /** The set of knobs has changed, and with it all that lists them. */
  redraw(): void {
    this.view._scheduleSidebarRender();
  }

  redrawWhenStored(): void {
    this.view._afterStoreReconcile(() => this.redraw());
  }

  mkSection(title: string): HTMLElement {
    return this.view._sbSection(this.host, title);
  }

  mkRow(container: Element): HTMLElement {
    return this.view._sbRow(container);
  }

  headerControl<E extends HTMLElement>(host: Element, control: E): E {
    return this.view._sbHeaderControl(host, control);
  }

  /** `write` takes the place of a gliding write. */
  mkKnob(
    container: Element,
    label: string,
    min: number,
    max: number,
    key: VoiceKey,
    opts: VoiceKnobOptions = {},
    write?: (value: number) => void,
  ): Knob {
    const { ctx, view } = this;
    const { apply, hooks } = view._voiceParamGesture(ctx, key, write, () => knob);
    const ccConfig = ctx.ccConfig(key, ...ccMapRange(min, max, opts));
    const shown = opts.value ?? this.val(key);
    const knob: Knob = new Knob(container, label, min, max, Number(shown), apply, { ...opts, ccConfig, ...hooks });
    if (ctx.laneLocked(key)) knob.setLaneLocked(true, () => view._isLiveRecording());
    ctx.afterControl(knob, key);
    if (!ctx.isOverride) view._voiceKnobByParam?.set(key, knob);
    return knob;
  }

  /** A knob between whole numbers, each heard at once. */
  mkStepped(container: Element, label: string, min: number, max: number, key: VoiceKey, opts?: VoiceKnobOptions): Knob {
    const write = (value: number) => this.ctx.pad.setParamStepped(key, Math.round(value));
    // A controller sweeps the whole range: these detents are no list to pick from.
    return this.mkKnob(container, label, min, max, key, { decimals: 0, int: true, ...opts }, write);
  }

  mkSelect(
    label: string,
    key: VoiceKey,
    options: Options,
    container: Element,
    write: (value: string) => void = (value) => this.ctx.pad.setParam(key, value),
    id?: string,
  ): SelectButton {
    const select = this.view._sbSelect(
      container,
      label,
      options,
      this.val(key),
      () => {
        this.ctx.checkpoint();
        write(select.value);
      },
      id ? { id } : undefined,
    );
    this.ctx.afterControl(select, key);
    return select;
  }

  /** A select that changes which controls there are. */
  mkShapingSelect(...args: Parameters<VoiceForm['mkSelect']>): SelectButton {
    const select = this.mkSelect(...args);
    eventManager.on(select, 'change', () => this.redraw());
    return select;
  }

  mkCheckbox(container: Element, id: string, key: VoiceKey, label: string, changed?: () => void): HTMLInputElement {
    const box = this.view._sbCheck(container, label, id, Boolean(this.val(key)), (on) => {
      this.ctx.pushUndo();
      this.ctx.pad.setParam(key, on);
      changed?.();
    });
    this.ctx.afterControl(box, key);
    return box;
  }

  mkFixedPitch(key: VoiceKey, container: Element, changed?: () => void): HTMLInputElement {
    return this.mkCheckbox(container, key, key, 'Fixed pitch', changed);
  }

  /** Puts a section's power switch into its heading. Answers the body, which shows while it is on. */
  powerSwitch(heading: HTMLElement, key: VoiceKey, id: string): HTMLElement {
    const section = heading.parentElement ?? heading;
    const body = createEl('div');
    const on = this.num(key) >= 0.5;
    body.classList.toggle('hidden', !on);
    const box = this.view._sbCheck(section, 'Enable', id, on, (now) => {
      this.ctx.pushUndo();
      this.ctx.pad.setParam(key, now ? 1 : 0);
      body.classList.toggle('hidden', !now);
      this.redraw();
    });
    this.headerControl(heading, box);
    section.append(body);
    this.ctx.afterControl(box, key);
    return body;
  }

  ledSection(host: Element, title: string, key: VoiceKey): HTMLElement {
    return this.powerSwitch(textEl('h6', '', title, host), key, `${key}-en-${this.view.selectedPad}`);
  }
}
