// One of a voice's two filters. Picking a mode writes that mode's own starting values with it; the knobs show them in the
// same frame, and are drawn again from the store once it has answered.

import { type FilterSlot, filterTypeRow, type ParamValue } from '../../vocabulary';
import { createEl, eventManager } from '../ui';
import {
  FILTER_KNOBS,
  type FilterKnob,
  filterIsPitched,
  filterTypes,
  modeFace,
  modeKnobName,
  noteGrid,
} from './filter_modes';
import type { FilterSuffix, VoiceForm, VoiceKnobOptions } from './voice_form';

/** Knobs that only some modes have, in the order of their row. */
const EXTRAS: readonly FilterKnob[] = ['Gain', 'Disp', 'Drive', 'Comp', 'FbHp', 'Fb', 'Damp'];

export function renderFilter(form: VoiceForm, title: string, slot: FilterSlot): void {
  const { ctx, view } = form;
  const key = <S extends FilterSuffix | 'FreqNote'>(suffix: S) => `${slot}${suffix}` as const;
  const section = form.mkSection(title);
  /** What the store is writing for the mode just picked. */
  let fresh: Readonly<Partial<Record<string, number>>> = {};

  const pickMode = (mode: string) => {
    if (ctx.isOverride) {
      ctx.pad.setParam(key('Type'), mode);
      return;
    }
    if (!view._currentKit()) return;
    fresh = filterTypeRow(slot, mode);
    view._emitTrackEdit('setFilterType', ctx.track, { name: key('Type'), value: mode });
    form.redrawWhenStored();
  };
  const select = form.mkSelect('Type', key('Type'), filterTypes(), section, pickMode);
  form.headerControl(section, select);

  const fixed = drawFixToNote(form, section, title, key('FreqNote'));

  const mkKnob = (container: Element, knob: FilterKnob, mode: string, opts?: VoiceKnobOptions) => {
    const { label, min, max, ...face } = FILTER_KNOBS[knob];
    const caption = modeKnobName(mode, knob) ?? label;
    return form.mkKnob(container, caption, min, max, key(knob), { ...face, ...modeFace(mode, knob), ...opts });
  };
  const stored = select.value;
  const row = form.mkRow(section);
  const mix = mkKnob(row, 'Mix', stored);
  const stepped = Boolean(form.val(key('FreqNote'))) && filterIsPitched(stored);
  const freq = mkKnob(row, 'Freq', stored, stepped ? notes(form) : {});
  const qBox = createEl('div', { class: 'knob-group' }, row);
  const q = mkKnob(qBox, 'Q', stored);
  const extras = createEl('div', { class: 'knob-group' }, row);
  const keyTrack = mkKnob(row, 'KeyTrack', stored);

  const sync = () => {
    const mode = select.value;
    const active = form.activeWith(key('Type'), mode);
    row.classList.toggle('hidden', !active.has(key('Freq')));
    qBox.classList.toggle('hidden', !active.has(key('Q')));
    fixed.classList.toggle('hidden', !filterIsPitched(mode));
    freq.setLabel(modeKnobName(mode, 'Freq'));
    q.setLabel(modeKnobName(mode, 'Q'));
    freq.setFormat(modeFace(mode, 'Freq')?.format);
    q.setFormat(modeFace(mode, 'Q')?.format);
    if (fresh.Mix !== undefined) mix.setValue(fresh.Mix);
    if (fresh.Q !== undefined) q.setValue(fresh.Q);
    if (fresh.KeyTrack !== undefined) keyTrack.setValue(fresh.KeyTrack);
    // A knob that steps over notes would show a neighbour of what is being written.
    if (fresh.Freq !== undefined && !stepped) freq.setValue(fresh.Freq);

    eventManager.clean(extras);
    extras.replaceChildren();
    for (const knob of EXTRAS) {
      if (active.has(key(knob))) mkKnob(extras, knob, mode, { value: fresh[knob] });
    }
  };
  sync();
  // After the select's own handler, which has predicted the row.
  eventManager.on(select, 'change', sync);
  if (ctx.isOverride) eventManager.on(select, 'change', () => form.redraw());
}

/** Notes of the project's tuning, for both filters of a form. */
function notes(form: VoiceForm): VoiceKnobOptions {
  form.noteGrid ??= noteGrid(form.view.baseTuning);
  return { values: form.noteGrid.noteFreqs, labels: form.noteGrid.noteLabels };
}

/** The store moves Freq onto the nearest note itself, and the knob becomes another kind. */
function drawFixToNote(form: VoiceForm, section: HTMLElement, title: string, key: string): Element {
  const { ctx, view } = form;
  const id = `filter-note-${title.replace(/\s/g, '')}-${view.selectedPad}`;
  const write = (value: ParamValue) => {
    if (ctx.isOverride) ctx.pad.setParam(key, value);
    else view._emitTrackEdit('setKitParam', ctx.track, { name: key, value });
  };
  const box = view._sbCheck(section, 'Fix to note', id, Boolean(form.val(key)), (on) => {
    ctx.pushUndo();
    write(on);
    form.redrawWhenStored();
  });
  ctx.afterControl(box, key);
  return box.parentElement ?? box;
}
