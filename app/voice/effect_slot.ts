// The two effects of a voice: the Shaper in every voice, Pad FX on their sum. The knobs follow the type; picking one
// writes its starting values with it, which show in the same frame.

import {
  type EffectSlot,
  effectTypeRow,
  INSERT_EFFECT_TYPES,
  PAD_DELAY_DIV_V01,
  PAD_DELAY_DIVISIONS,
  PAD_EFFECT_TYPES,
  type ParamValue,
} from '../../vocabulary';
import {
  createEl,
  engineVocabOptions,
  eventManager,
  FX_KNOB_LAYOUT,
  FX_SLOT_ORDER,
  FX_SLOT_SUFFIX,
  FX_TYPE_LABELS,
  type FxKnob,
  type Option,
  REVERB_TYPE_LABELS,
} from '../ui';
import type { VoiceForm } from './voice_form';

const SHAPER_SEND_OPTS: readonly Option[] = [
  ['filter2', 'Filter 2'],
  ['direct', 'Direct (skip Filter 2)'],
];
/** The effects of space and time lead: they are what a track's own slot is mostly picked for. */
// biome-ignore format: a list
const POST_ORDER = [
  'none', 'reverb', 'delay', 'overdrive', 'distortion', 'saturation', 'bitcrusher', 'srreducer', 'transient', 'chorus',
  'phaser', 'flanger',
] as const;

/** In time with the song, the delay's Time steps over note lengths. */
const DIVISION: FxKnob = { slot: 'p2', label: 'Div', values: PAD_DELAY_DIV_V01, labels: PAD_DELAY_DIVISIONS };

type Row = Readonly<Record<string, ParamValue>>;

export function renderShaper(form: VoiceForm): void {
  const types = engineVocabOptions(INSERT_EFFECT_TYPES, INSERT_EFFECT_TYPES, FX_TYPE_LABELS, 'INSERT_TYPES');
  renderEffectSlot(form, form.mkSection('Shaper'), 'effect', types);
}

export function renderPadFx(form: VoiceForm): void {
  const types = engineVocabOptions(POST_ORDER, PAD_EFFECT_TYPES, FX_TYPE_LABELS, 'POST_TYPES');
  const section = form.mkSection('Pad FX');
  section.classList.toggle('sb-controls-disabled', !form.ctx.channelControls);
  renderEffectSlot(form, section, 'effect2', types);
}

function renderEffectSlot(form: VoiceForm, section: HTMLElement, slot: EffectSlot, types: readonly Option[]): void {
  const { ctx, view } = form;
  const typeKey = `${slot}Type`;
  const box = createEl('div', { class: 'fx-slot' }, section);
  const select = view._sbSelect(box, 'Type', types, form.val(typeKey));
  form.headerControl(section, select);
  // Routes the stage whatever its type, none included.
  if (slot === 'effect') form.mkSelect('Send to', 'effectSend', SHAPER_SEND_OPTS, box);
  const knobs = createEl('div', { class: 'fx-knobs-container' }, box);
  drawKnobs(form, knobs, slot, select.value);

  eventManager.on(select, 'change', () => {
    const type = select.value;
    const fresh = effectTypeRow(ctx.paramsNow?.() ?? ctx.p, slot, type);
    ctx.pushUndo();
    if (ctx.isOverride) ctx.pad.setParam(typeKey, type);
    else view._emitTrackEdit('setPadInsertType', ctx.track, { name: typeKey, value: type });
    drawKnobs(form, knobs, slot, type, fresh);
    form.redrawWhenStored();
  });
  ctx.afterControl(select, typeKey);
}

/** `fresh`: what the store is writing for a type just picked. `synced`: the switch as it has just been moved. */
function drawKnobs(
  form: VoiceForm,
  box: HTMLElement,
  slot: EffectSlot,
  type: string,
  fresh: Row = {},
  synced = form.num(`${slot}Sync`) >= 0.5,
): void {
  const { ctx, view } = form;
  eventManager.clean(box);
  box.replaceChildren();
  const active = form.activeWith(`${slot}Type`, type);
  if (!active.has(`${slot}Mix`)) return;

  const inTime = type === 'delay' && synced;
  if (type === 'delay') {
    const key = `${slot}Sync`;
    const check = view._sbCheck(box, 'Sync to clock', `fx2-sync-${view.selectedPad}`, synced, (on) => {
      ctx.pushUndo();
      ctx.pad.setParam(key, on ? 1 : 0);
      drawKnobs(form, box, slot, type, {}, on);
    });
    ctx.afterControl(check, key);
  }
  if (active.has(`${slot}ReverbType`)) form.mkSelect('Type', 'effect2ReverbType', REVERB_TYPE_LABELS, box);

  const row = form.mkRow(box);
  const layout: readonly FxKnob[] = [{ slot: 'mix', label: 'Mix' }, ...FX_KNOB_LAYOUT[type]];
  for (const place of FX_SLOT_ORDER) {
    const knob = inTime && place === DIVISION.slot ? DIVISION : layout.find((entry) => entry.slot === place);
    if (!knob) continue;
    const suffix = FX_SLOT_SUFFIX[place];
    const { label, values, labels } = knob;
    form.mkKnob(row, label, 0, 1, `${slot}${suffix}`, { value: fresh[suffix], values, labels });
  }
}
