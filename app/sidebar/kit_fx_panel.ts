// One drawing of a kit's effects. It edits the kit it was drawn for, whatever the view has moved on to, and keeps no value:
// each control reads the store as it is built.

import {
  KIT_FX_LEGACY_DEFAULTS,
  type KitFxParamName,
  type KitId,
  ownValue,
  type ParamMap,
  type ParamValue,
} from '../../vocabulary';
import { ccMapRange } from '../midi/cc_range';
import type { PelmatraApp } from '../shell/app';
import {
  createEl,
  DELAY_SYNC_DIVISIONS,
  eventManager,
  Knob,
  type KnobOptions,
  REVERB_TYPE_LABELS,
  textEl,
  whenFree,
} from '../ui';
import { drawInsertSlot } from './insert_slot';
import {
  DELAY_TIME,
  DELAY_TYPES,
  delayRows,
  EQ_ROWS,
  type KitFxKnob,
  type KnobRow,
  LIMITER_ROW,
  OUTPUT_KNOB,
  REVERB_ROWS,
  STEREO_ROW,
} from './kit_fx_knobs';

/**
 * Holds the number knobs and the delay's knob of text values side by side, and shows whoever looks
 * one up only these three members.
 */
type KnobsByKey = Map<string, Pick<Knob, 'el' | 'svg' | 'setValue'>>;

/**
 * Controls take two ways to the store. Pickers and boxes go through `send`, which makes one undo
 * entry for each choice; knobs write through the view and bracket a whole drag with `_knobUndo`.
 * Parts whose layout depends on a value, the delay and the limiter, have a body that is redrawn in
 * place.
 */
export class KitFxPanel {
  private readonly knobs: KnobsByKey = new Map();

  constructor(
    readonly view: PelmatraApp,
    private readonly host: HTMLElement,
    readonly kitId: KitId,
    private readonly drawnFrom: ParamMap,
  ) {
    // The view gets the map itself while it is still empty, so knobs added later are found there
    // too. `_forgetDrawn` replaces the view's map, so a panel must be constructed after the
    // sidebar has been cleared.
    view._kitFxKnobByKey = this.knobs;
  }

  /**
   * The order of the calls is the order on screen. Everything is appended to the host, so a second
   * call would draw it all twice.
   */
  draw(): void {
    textEl('h4', '', 'Output', this.host);
    this.mkFXKnob(this.mkFXRow(this.host), OUTPUT_KNOB);
    this.drawReverb();
    const delay = this.mkFXSec('Delay');
    this.renderDelayBody(createEl('div', null, delay));
    this.drawRows(this.mkFXSec('EQ'), EQ_ROWS);
    drawInsertSlot(this, 1);
    drawInsertSlot(this, 2);
    this.drawRows(this.mkFXSec('Stereo'), [STEREO_ROW]);
    this.drawLimiter();
  }

  /** What the store holds for the kit at this moment. */
  stored(): ParamMap {
    // Looked up by id each time, never kept, so that a late redraw sees the current values. If the
    // kit is gone or has no effects stored, the parameters it was drawn from stand in.
    return this.view.kits.find(({ id }) => id === this.kitId)?.fxParams ?? this.drawnFrom;
  }

  /** What a kit without the key plays is also what its control shows. */
  value(key: KitFxParamName): ParamValue | undefined {
    // `??` passes over only null and undefined, so a stored 0, such as a limiter that is off, is
    // not replaced by the default.
    return ownValue(this.stored(), key) ?? ownValue(KIT_FX_LEGACY_DEFAULTS, key);
  }

  /** One undo entry. */
  send(name: KitFxParamName, value: ParamValue): void {
    // The undo entry comes first, so that it is taken before the edit is sent.
    this.view._pushUndo();
    this.view._emitEdit('setKitFxParam', { kitId: this.kitId, name, value });
  }

  mkFXSec(title: string): HTMLElement {
    const section = createEl('div', { class: 'sb-section' }, this.host);
    textEl('h4', '', title, section);
    return section;
  }

  mkFXRow(container: Element): HTMLElement {
    return this.view._sbRow(container);
  }

  mkFXKnob(row: Element, { label, key, min, max, options }: KitFxKnob): void {
    // With neither a stored value nor a default the knob is still drawn, at its minimum, and the
    // gap is logged.
    let value = this.value(key);
    if (value === undefined) {
      console.error(`[kit-fx] no default for ${key} — the knob will read its minimum`);
      value = min;
    }
    this.addKnob<number>(row, label, key, min, max, value as number, options);
  }

  private addKnob<V extends number | string>(
    row: Element,
    label: string,
    key: KitFxParamName,
    min: number,
    max: number,
    value: V,
    options: KnobOptions<V> = {},
  ): void {
    const { view, kitId } = this;
    const write = (turned: V) => view._kitFxKnobWrite(kitId, key, turned);
    const ccConfig = view._kitFxCCConfig(kitId, key, ...ccMapRange(min, max, options));
    // The undo hooks and `ccConfig` are spread after the options, so they win over options of the
    // same name. A part that is redrawn replaces its knobs' entries under the same keys.
    this.knobs.set(key, new Knob<V>(row, label, min, max, value, write, { ...options, ...view._knobUndo(), ccConfig }));
  }

  drawRows(container: Element, rows: readonly KnobRow[]): void {
    for (const knobs of rows) {
      const row = this.mkFXRow(container);
      for (const knob of knobs) this.mkFXKnob(row, knob);
    }
  }

  private drawReverb(): void {
    const section = this.mkFXSec('Reverb');
    // The choice redraws nothing, because the rows below are the same for every type of reverb.
    const type = this.view._sbSelect(section, 'Type', REVERB_TYPE_LABELS, this.value('reverbType'), () =>
      this.send('reverbType', type.value),
    );
    this.drawRows(section, REVERB_ROWS);
  }

  /** `chosen` is what was just picked, while the store may still answer the old value. */
  private renderDelayBody(body: HTMLElement, chosen: ParamMap = {}): void {
    // The body is reused between drawings, so the old controls and their listeners must go first.
    empty(body);
    const { view } = this;
    const choose = (key: 'delayType' | 'delayTimeSync', value: ParamValue) => {
      this.send(key, value);
      // Drawn twice: first with the choice laid over the store, then from the store alone once it
      // has caught up. Going from 'cross' to 'tape' thus shows Tone, Drive and Wow without waiting
      // for the answer, and an edit that did not hold is corrected by the second drawing.
      view._refreshFromStore(() => this.redraw(body, () => this.renderDelayBody(body, { [key]: value })));
      view._afterStoreReconcile(() => this.redraw(body, () => this.renderDelayBody(body)));
    };
    const delayType = chosen.delayType ?? this.value('delayType');
    // `??` lets a chosen `false` win over a stored true value, where `||` would tick the box
    // again.
    const synced = Boolean(chosen.delayTimeSync ?? this.value('delayTimeSync'));

    const type = view._sbSelect(body, 'Type', DELAY_TYPES, delayType, () => choose('delayType', type.value));
    view._sbCheck(body, 'Sync to clock', 'delay-sync-chk', synced, (on) => choose('delayTimeSync', on));

    const { besideTime, below } = delayRows(delayType);
    const row = this.mkFXRow(body);
    if (synced) {
      const division = String(this.value('delayTimeSyncDiv'));
      const values = DELAY_SYNC_DIVISIONS;
      // The knob turns over positions in the list, hence a range from 0 to the last index, while
      // its value is the division's text.
      this.addKnob<string>(row, 'Time', 'delayTimeSyncDiv', 0, values.length - 1, division, { values });
    } else this.mkFXKnob(row, DELAY_TIME);
    for (const knob of besideTime) this.mkFXKnob(row, knob);
    if (below.length > 0) this.drawRows(body, [below]);
  }

  private drawLimiter(): void {
    const section = this.mkFXSec('Limiter');
    const enabled = Boolean(this.value('limiterOn'));
    const light = this.view._sbCheck(section, 'Enable', 'limiter-on-chk', enabled, (on) => {
      this.send('limiterOn', on ? 1 : 0);
      // `on` is handed over rather than read again, since the store may not have answered yet.
      // `body` is declared further down, which is fine because this runs only on a later change.
      this.view._renderAfterEdit(() => this.redraw(body, () => this.renderLimiterBody(body, on)));
    });
    // Moves the box into the section's heading and removes its row, so a limiter that is off takes
    // up only the heading.
    this.view._sbHeaderControl(section, light);
    const body = createEl('div', { class: 'fx-knobs-container' }, section);
    this.renderLimiterBody(body, enabled);
  }

  private renderLimiterBody(body: HTMLElement, on: boolean): void {
    empty(body);
    if (on) this.drawRows(body, [LIMITER_ROW]);
  }

  /** Draws a part anew on a late answer. By then the panel may have gone. */
  private redraw(part: HTMLElement, draw: () => void): void {
    // A part no longer in the document is dropped; one that is still there waits until no finger
    // holds it.
    if (part.isConnected) whenFree(part, draw);
  }
}

function empty(part: HTMLElement): void {
  // Listeners are released while the children are still in place, in the same order as in
  // `_clearSidebar`.
  eventManager.clean(part);
  part.replaceChildren();
}
