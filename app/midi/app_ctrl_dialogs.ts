// Dialogs that pick a MIDI control, and the one of a controller's knob, which edits all there is to it.

import {
  type CcControl,
  clampTo,
  ctrlCurveEffective,
  ctrlCurveOf,
  ctrlKind,
  ctrlRange,
  ctrlTargetString,
  type TrackId,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import {
  addDialogButtons,
  addDialogRow,
  CTRL_CURVE_LABELS,
  CTRL_CURVES,
  ccControlToSave,
  createNameField,
  createNumberField,
  createSelect,
  ctrlLabel,
  type Learned,
  makeCtrlRow,
  setFieldBounds,
  textEl,
} from '../ui';
import { knobName, rangeOf, rescaled, savedRange, wholeOf } from './cc_fields';

const GEO_NOTE = 'Geometric needs a range above 0 — using Exponential.';

/** What the dialog of a knob does beyond its fields. */
interface CcDialogHost {
  /**
   * The knob as it stood on opening. The fields start from it, while save looks the knob up afresh
   * by its id.
   */
  readonly control: CcControl;
  readonly inputKind: string;
  readonly outLearns: boolean;
  readonly inLearns: boolean;
  readonly note: string;
  arm(outRow: boolean, onResult: Learned): boolean;
  stopLearn(): void;
  /** False keeps the dialog open. */
  save(control: Omit<CcControl, 'id'>): boolean;
  remove(): void;
}

/**
 * The target dialog only hands a string back and writes nothing. The knob's dialog emits its edits
 * itself, through the callbacks it gives to fillCcDialog.
 */
export class AppCtrlDialogs {
  /** Any control as the target of a modulator or a lane; the track needs no knob for it. Null when cancelled. */
  _openCustomCtrlTargetDialog(this: PelmatraApp, onResult: (target: string | null) => void): void {
    const answer = this._openDialog<string | null>({
      title: 'MIDI out target',
      cancel: null,
      buttons: [],
      body: (box, close) => {
        const control = makeCtrlRow(box, 'Out', { kind: 'cc', address: 0 });
        const ok = () => {
          // While the row gives no control, OK does nothing and the dialog stays open.
          const picked = control.get();
          if (picked) close(ctrlTargetString(picked.kind, picked.address));
        };
        addDialogButtons(box, [
          { label: 'Cancel', press: () => close(null) },
          { label: 'OK', class: 'knob-dialog-ok', press: ok },
        ]);
      },
    });
    void answer.then(onResult);
  }

  /** Everything is held by id: a track may move, and an undo may put another knob in this one's place. */
  _showCCEditDialog(this: PelmatraApp, track: TrackId, ctrlId: CcControl['id'], ccArea: HTMLElement): void {
    const live = () => this._trackCcControls(track).find(({ id }) => id === ctrlId);
    const control = live();
    if (!control) return;
    const listens = this._trackListens(this._viewedPos(track));
    const redraw = () => this._afterStoreReconcile(() => this._redrawMidiCCKnobs(ccArea, track));
    let note = listens ? '' : "In channel is None — set the track's In channel to learn";
    // Comes second so that it wins when both hold: without an input device the channel makes no
    // difference yet.
    if (this._midiInNone()) note = 'MIDI In is off — set an In device to use this mapping';

    const answer = this._openDialog<void>({
      cancel: undefined,
      buttons: [],
      body: (box, close) =>
        fillCcDialog(box, close, {
          control,
          inputKind: this._ctrlInputKind(control),
          outLearns: listens && !this._midiOutNone(),
          inLearns: listens && !this._midiInNone(),
          note,
          arm: (outRow, onResult) => this._armCcControlLearn(track, outRow, onResult),
          stopLearn: () => this._cancelAnyMidiLearn(),
          save: (made) => {
            const now = live();
            // The knob went away while the dialog was open. True closes the dialog, and nothing is
            // written.
            if (!now) return true;
            const identity = ctrlTargetString(made.kind, made.ccNum);
            // Kind and number together must be unique on a track, because values that come in are
            // stored under that pair and not under the knob's id. On a clash false leaves the
            // dialog open with all that was typed.
            if (this._ccIdentitiesOf(this._trackCcControls(track), ctrlId).has(identity)) {
              const taken = ctrlLabel(made.kind, made.ccNum);
              void this._openAlertDialog(
                'That control is already on this track',
                `Another knob on this track already sends ${taken}. Change or delete that one first.`,
              );
              return false;
            }
            // Both sides have gone through ccControlToSave, so the texts can be compared. OK
            // without a change adds no undo step, though the edit and the value are still sent.
            if (JSON.stringify(ccControlToSave(now)) !== JSON.stringify(made)) this._pushUndo();
            this._emitEdit('setPadCcControl', { pad: track, ctrl: ctrlId, control: made });
            this._sendPadMidiCtrl(track, made.kind ?? 'cc', made.ccNum, made.value);
            redraw();
            return true;
          },
          remove: () => {
            this._pushUndo();
            this._emitEdit('removePadCcControl', { pad: track, ctrl: ctrlId });
            redraw();
          },
        }),
    });
    // Whatever the way out, nothing goes on listening.
    void answer.then(() => this._cancelAnyMidiLearn());
  }
}

/**
 * Builds the rows from top to bottom and keeps the working state in the fields themselves, plus
 * the scale they are written on. Nothing reaches the host's save before OK.
 */
function fillCcDialog(box: HTMLElement, close: () => void, host: CcDialogHost): void {
  const { control } = host;
  const open = ctrlRange(control);
  const storedKind = ctrlKind(control.kind).name;
  /** The scale that range and value are written on. */
  let scale: string = storedKind;

  const name = createNameField(control.name ?? '');
  name.placeholder = ctrlLabel(storedKind, control.ccNum);
  name.setAttribute('aria-label', 'Name');
  name.classList.add('cc-dialog-title');
  box.append(name);
  box.setAttribute('aria-label', name.value || name.placeholder);
  const numberField = (value: number) => {
    const field = createNumberField(String(value), { min: 0, max: ctrlKind(scale).wireMax, step: 1 });
    field.inputMode = 'numeric';
    return field;
  };
  const value = numberField(clampTo(control.value, open.lo, open.hi));
  setFieldBounds(value, { min: open.lo, max: open.hi, step: 1 });
  addDialogRow(box, 'Value').append(value);

  const mkRow = (caption: string, outRow: boolean, showLearn: boolean, at: Parameters<typeof makeCtrlRow>[2]) =>
    makeCtrlRow(box, caption, at, {
      withNone: !outRow,
      showLearn,
      armLearn: (onResult) => {
        // One learn at a time: cancelling answers the row that was waiting with null before this
        // one is armed.
        host.stopLearn();
        return host.arm(outRow, onResult);
      },
      stopLearn: () => host.stopLearn(),
      // Only the Out row sets the scale of range and value. The In row may be of another kind
      // without touching them.
      onKindChange: (kind) => outRow && kind && follow(kind),
    });
  const out = mkRow('Out', true, host.outLearns, { kind: storedKind, address: control.ccNum });

  const range = addDialogRow(box, 'Range');
  const low = numberField(open.lo);
  const high = numberField(open.hi);
  low.ariaLabel = 'Range from';
  high.ariaLabel = 'Range to';
  range.append(low, high);
  const curve = createSelect(
    'knob-dialog-input',
    CTRL_CURVES.map((id) => [id, CTRL_CURVE_LABELS[id]] as const),
    ctrlCurveOf(control),
    addDialogRow(box, 'Curve'),
  );
  const geoNote = textEl('div', 'cc-dialog-note', GEO_NOTE, box);
  // Null stands for a knob without an input, which the In row offers as None.
  const input = control.inputCc === undefined ? null : { kind: host.inputKind, address: control.inputCc };
  const into = mkRow('In', false, host.inLearns, input);
  if (host.note) textEl('div', 'knob-dialog-range', host.note, box);

  const outKind = () => out.get()?.kind ?? storedKind;
  // Marks the fields and moves the bounds of the value, but leaves its text alone, so it can run
  // on every keystroke. Null means that the two ends make no usable range.
  const judge = () => {
    const typed = rangeOf(low.value, high.value, outKind());
    for (const field of [low, high]) field.classList.toggle('ctrl-addr-invalid', typed === null);
    const acts = ctrlCurveEffective(curve.value, wholeOf(low.value), wholeOf(high.value));
    // The note shows only while the curve that acts differs from the chosen one. The choice itself
    // is kept.
    geoNote.classList.toggle('hidden', acts === curve.value);
    if (typed) setFieldBounds(value, { min: typed.lo, max: typed.hi, step: 1 });
    return typed;
  };
  /** A range that is still being typed says nothing yet of the value. */
  const fit = () => {
    const typed = judge();
    if (!typed) return;
    const now = wholeOf(value.value);
    // With a range of 20 to 100, a value of 120 becomes 100, and one that cannot be read becomes
    // 20.
    value.value = String(Number.isNaN(now) ? typed.lo : clampTo(now, typed.lo, typed.hi));
  };
  /** Seven bits and fourteen are two scales: what stands in the fields keeps its place on the new one. */
  function follow(kind: string): void {
    for (const field of [low, high, value]) {
      // The bounds open to the whole new scale first; fit narrows those of the value again at the
      // end.
      setFieldBounds(field, { min: 0, max: ctrlKind(kind).wireMax, step: 1 });
      field.value = rescaled(field.value, scale, kind);
    }
    // Only after the loop, since each field is converted from the old scale. Set earlier, old and
    // new would be the same and the numbers would keep their old size.
    scale = kind;
    fit();
  }
  for (const field of [low, high]) {
    // Typing 100 as the upper end passes through 1 and 10. Fitting at each key would pull a value
    // of 64 down to 1, so that waits for the change event.
    field.addEventListener('input', judge);
    field.addEventListener('change', fit);
  }
  curve.addEventListener('change', judge);
  // Sets marks, note and bounds for the stored knob before anything is touched.
  fit();

  const save = () => {
    // Ends a learn before the rows are read, so that no late result changes them.
    host.stopLearn();
    const to = out.get() ?? { kind: storedKind, address: control.ccNum };
    // Without an address the kind stays what it was, and so must the value.
    follow(to.kind);
    const from = into.get();
    // Undefined keeps the input the knob came with, while null, the choice of None, removes it.
    const heard = from === undefined ? input : from;
    const { lo, hi } = savedRange(rangeOf(low.value, high.value, to.kind), open, to.kind);
    // A range over the whole scale is stored as no range: 0 to 127 on a seven-bit control leaves
    // min and max undefined.
    const isWhole = lo === 0 && hi === ctrlKind(to.kind).wireMax;
    // An unreadable value counts as 0 and is then clamped, so a range from 20 gives 20. The
    // input's kind is written only where it differs from that of Out.
    const made = ccControlToSave({
      ccNum: to.address,
      value: clampTo(wholeOf(value.value) || 0, lo, hi),
      name: knobName(name.value),
      kind: to.kind,
      curve: ctrlCurveOf({ curve: curve.value }),
      min: isWhole ? undefined : lo,
      max: isWhole ? undefined : hi,
      inputCc: heard?.address,
      inputKind: heard && heard.kind !== to.kind ? heard.kind : undefined,
    });
    if (host.save(made)) close();
  };
  const remove = () => {
    host.stopLearn();
    host.remove();
    close();
  };
  // Cancel needs no stopLearn of its own: the caller ends any learn once the dialog has closed.
  addDialogButtons(box, [
    { label: 'Cancel', press: close },
    { label: 'Delete', class: 'sb-btn-danger', press: remove },
    { label: 'OK', class: 'knob-dialog-ok', press: save },
  ]);
}

installMixin(AppCtrlDialogs);
