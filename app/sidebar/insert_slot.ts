// A slot of a kit's master chain. The store gives a new type its starting values, so the slot is redrawn from its answer.

import { type KitFxParamName, ownValue } from '../../vocabulary';
import { createEl, type SelectButton } from '../ui';
import {
  COMPRESSOR_ROWS,
  DYNAMIC_EQ_BANDS,
  DYNAMIC_EQ_SHARED,
  INSERT_ROWS,
  INSERT_TYPES,
  type InsertType,
  insertKey,
} from './insert_knobs';
import type { KnobRow } from './kit_fx_knobs';
import type { KitFxPanel } from './kit_fx_panel';

/**
 * The values are numbers, but a picker hands back text, so `drawDynamicEq` converts the choice
 * before it sends it.
 */
const BAND_MODES = [
  [0, 'Cut'],
  [1, 'Boost'],
] as const;

/**
 * Draws the type picker, then a body that depends on the stored type. The helpers below close over
 * `body`, so none of them may be called before it is created.
 */
export function drawInsertSlot(panel: KitFxPanel, slot: 1 | 2): void {
  const { view, kitId } = panel;
  const own = (key: KitFxParamName) => insertKey(slot, key);
  // The tables are shared by both slots, so each knob is copied with this slot's key and the table
  // is left alone.
  const drawRows = (rows: readonly KnobRow[]) =>
    panel.drawRows(
      body,
      rows.map((row) => row.map((knob) => ({ ...knob, key: own(knob.key) }))),
    );

  const drawCompressor = () => {
    const makeup = own('compAutoMakeup');
    // The id carries the slot because the label finds its box by id, and both slots can hold a
    // compressor at once.
    view._sbCheck(body, 'Auto makeup', `comp-automakeup-chk-${slot}`, Boolean(panel.value(makeup)), (on) =>
      panel.send(makeup, on ? 1 : 0),
    );
    drawRows(COMPRESSOR_ROWS);
    const key = own('compSidechainPad');
    // Throws for a key that is not in `PAD_REF_PARAMS`, so both slots' keys must be declared
    // there.
    const tracks = view._padRefOptions(key, 'None');
    const duck: SelectButton = view._sbSelect(body, 'Duck by', tracks, panel.value(key), () =>
      panel.send(key, duck.value),
    );
  };

  const drawDynamicEq = () => {
    drawRows([DYNAMIC_EQ_SHARED]);
    for (const { name, mode, row } of DYNAMIC_EQ_BANDS) {
      const key = own(mode);
      const select: SelectButton = view._sbSelect(body, `${name} mode`, BAND_MODES, panel.value(key) ?? 0, () =>
        panel.send(key, Number(select.value)),
      );
      drawRows([row]);
    }
  };

  const section = panel.mkFXSec(`Insert ${slot}`);
  const typeKey = own('insertType');
  // Read without the defaults that `panel.value` would add: with no stored type nothing is marked
  // as selected and the body stays empty.
  const type = panel.stored()[typeKey] as InsertType | undefined;
  const select: SelectButton = view._sbSelect(section, 'Type', INSERT_TYPES, type, () => {
    view._pushUndo();
    view._emitEdit('setKitInsertType', { kitId, name: typeKey, value: select.value });
    // The new knobs over the old values would lie, so the old ones stay until the store has answered.
    view._afterStoreReconcile(() => view._scheduleSidebarRender());
  });
  const body = createEl('div', { class: 'fx-knobs-container' }, section);
  // These two types need pickers or a box beside their knobs. The others come from the table, and
  // a type without an entry, such as 'none', draws no rows.
  if (type === 'compressor') drawCompressor();
  else if (type === 'dyneq') drawDynamicEq();
  else if (type) drawRows(ownValue(INSERT_ROWS, type) ?? []);
}
