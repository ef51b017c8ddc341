// The selected step in the sidebar: when it plays, and its notes. A value dialog or a picker may answer long after the
// panel was drawn again, so every handler names the step, and each note, by what it was drawn for.

import {
  type AtCell,
  type AtPart,
  clampTo,
  type EditAt,
  type EditRest,
  type NoteId,
  type ParamValue,
  SCALE_CHROMATIC_MASK,
  snapToScale,
} from '../../vocabulary';
import type { StepTarget } from '../grid/app_step_edits';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { DenseStep } from '../store/compose';
import { type OverlayPath, overlayItem, type Ticket } from '../store/overlay';
import {
  addOption,
  createEl,
  eventManager,
  midiNoteName,
  type Option,
  RangeInput,
  type RangeInputOptions,
  type SelectButton,
  textEl,
} from '../ui';
import { ALWAYS, CONDITION_GROUPS } from './conditions';

type Note = DenseStep['notes'][number];
/**
 * The fields that setStepNoteField is sent for. A note's condition is not among them, as it has an
 * edit of its own.
 */
type NoteField = 'noteNum' | 'velocity' | 'position' | 'length' | 'retrigger' | 'chance';

/**
 * Pairs of value and label, from [1, '1'] to [8, '8'].
 */
const RETRIGGER_OPTS: readonly Option<number>[] = Array.from({ length: 8 }, (_, i) => [i + 1, String(i + 1)]);
/** How far a note may come before its step. */
const POSITION_MIN = -0.25;
/**
 * Also taken off the slider's soft maximum, so that its usual travel ends just before the next
 * step begins.
 */
const POSITION_STEP = 0.001;

export class AppStepView {
  _stepTarget(this: PelmatraApp): StepTarget {
    // A snapshot of the selection, which later selections do not alter. The caller must have made
    // sure that a track is selected, as _renderSidebarStep does first.
    return { pattern: this._viewPattern, track: this._selTrack!, step: this.selectedStep };
  }

  /** The step as it is now; null when it is not on the screen any more. */
  _stepAt(this: PelmatraApp, { pattern, track, step }: StepTarget): DenseStep | null {
    // Position 0 is a valid place, hence the comparison with null rather than a test for truth.
    const place = pattern === this._viewPattern ? this._viewedPos(track) : null;
    return place === null ? null : (this._patOf(this._curSlot, place)?.steps[step] ?? null);
  }

  /**
   * Turns paths within the step into paths from the pattern's steps, and returns the ticket that
   * the caller hands on with its edit. The preview has to be made before the edit is emitted for
   * that reason.
   */
  _stepPreview(
    this: PelmatraApp,
    { pattern, track, step }: StepTarget,
    sets: readonly (readonly [path: OverlayPath, value: unknown])[],
  ): Ticket | null {
    return this._editPreview(
      this._patternView('steps', pattern),
      sets.map(([path, value]) => [this._trackStepPath(track, step, ...path), value] as const),
    );
  }

  /**
   * For edits shown without a preview; the step is merged into the fields so that the edit carries
   * its full place.
   */
  _emitStepField<Op extends EditAt<AtCell>>(
    this: PelmatraApp,
    target: StepTarget,
    op: Op,
    fields: EditRest<Op, AtCell>,
  ): void {
    const { pattern, track, step } = target;
    this._emitSlotTrackEdit(op, pattern, track, { step, ...fields } as EditRest<Op, AtPart>);
  }

  _emitNoteField(
    this: PelmatraApp,
    target: StepTarget,
    note: NoteId,
    field: NoteField,
    value: ParamValue,
    preview = false,
  ): void {
    // An edit without a note id could not say which note it means, so it is reported as missed and
    // not sent.
    if (!note) {
      this._emitMissed('setStepNoteField', 'note', note);
      return;
    }
    const { pattern, track, step } = target;
    // The path finds the note by its id and not by its index, so it still names the same note if
    // others were added or removed meanwhile.
    const ticket = preview ? this._stepPreview(target, [[['notes', overlayItem(note), field], value]]) : null;
    this._emitSlotTrackEdit('setStepNoteField', pattern, track, { step, note, field, value }, ticket);
  }

  _emitNoteCondition(this: PelmatraApp, target: StepTarget, note: NoteId, condition: string): void {
    if (note) this._emitStepField(target, 'setStepNoteCondition', { note, condition });
    else this._emitMissed('setStepNoteCondition', 'note', note);
  }

  _renderSidebarStep(this: PelmatraApp, sidebar: HTMLElement): void {
    // Without a selected track there is no step to show. The mode is changed too, so that it
    // agrees with the pattern view drawn instead.
    if (!this._selTrack) {
      this.sidebarMode = 'pattern';
      this._renderSidebarPattern(sidebar);
      return;
    }
    const target = this._stepTarget();
    this._sidebarBeginRender(sidebar, { view: 'step', instance: `${target.track}:${target.step}` });
    const step = this._stepAt(target);
    const onMore = () => this._openStepActions(sidebar, target);
    this._sbTabStrip(sidebar, [{ label: 'Step', active: true, onMore }]);

    const content = createEl('div', { class: 'sb-tab-content' }, sidebar);
    // A step that is off the screen counts as one without notes, which is why the note editors
    // below may rely on `step` being there.
    const notes = step?.notes ?? [];
    // A step with a sound of its own is not empty even without notes: it keeps its chance and
    // condition controls, and the 'No notes.' line is left out.
    const isEmpty = notes.length === 0 && !step?.voiceOverride;
    if (step && !isEmpty) this._mkStepChance(createEl('div', { class: 'sb-section' }, content), target, step);
    this._renderStepVoiceOverride(content, step);
    if (isEmpty) textEl('p', 'sb-empty', 'No notes.', content);
    else notes.forEach((note, i) => void this._mkNoteEditor(content, target, step!, note, i));
    this._mkAddNoteBtn(content, target);
    this._sidebarEndRender(sidebar);
  }

  /** When the whole step plays, and how it is reached from the one before. */
  _mkStepChance(this: PelmatraApp, host: HTMLElement, target: StepTarget, step: DenseStep): void {
    // No undo entry is pushed here, unlike in the handlers below, because the slider brings its
    // own undo handling.
    this._mkChance(host, step.chance, (chance) => this._emitStepField(target, 'setStepChance', { chance }));
    this._conditionSelect(host, step.condition, (condition) => {
      this._pushUndo();
      this._emitStepField(target, 'setStepCondition', { condition });
    });
    const place = `${this.selectedPad}-${target.step}`;
    // Mono tracks get legato; every other kind, MIDI included, gets portamento.
    if (this.padTypes[this.selectedPad] === 'mono') {
      this._sbCheck(host, 'Legato', `step-legato-${place}`, step.legato, (legato) => {
        this._pushUndo();
        this._emitStepField(target, 'setStepLegato', { legato });
      });
    } else {
      this._sbCheck(host, 'Portamento', `step-porta-${place}`, step.portamento, (portamento) => {
        this._pushUndo();
        this._emitStepField(target, 'setStepPortamento', { portamento });
      });
    }
  }

  /** A slider whose slide is one undo entry, however many edits it sends. */
  _mkStepSlider(this: PelmatraApp, host: Element, label: string, options: RangeInputOptions): RangeInput {
    // The undo handlers are spread last, so they replace any of the same name in `options`.
    return new RangeInput(host, label, { ...options, ...this._knobUndo() });
  }

  _mkChance(this: PelmatraApp, host: Element, value: number, onChange: (chance: number) => void): void {
    this._mkStepSlider(host, 'Chance %', {
      min: 0,
      max: 100,
      whole: true,
      value,
      onChange,
    });
  }

  _conditionSelect(
    this: PelmatraApp,
    container: Element,
    current: string,
    onChange: (condition: string) => void,
  ): SelectButton {
    // The callback reads `select` only when a choice is made, by which time the constant has been
    // assigned.
    const select = this._sbSelect(container, 'Condition', [[ALWAYS, 'Always']], current, () => onChange(select.value));
    for (const { label, conditions } of CONDITION_GROUPS) {
      const group = createEl('optgroup', { label }, select);
      for (const condition of conditions) {
        const option = addOption(group, condition, condition);
        // When the select was made with `current`, 'Always' was its only option. A condition from
        // a group is added later and therefore has to be marked as selected here.
        if (condition === current) option.setAttribute('selected', '');
      }
    }
    return select;
  }

  _mkNoteEditor(
    this: PelmatraApp,
    host: HTMLElement,
    target: StepTarget,
    step: DenseStep,
    note: Note,
    index: number,
  ): void {
    // The handlers below keep this id, not the note object, which an edit may have replaced by the
    // time they run.
    const { id } = note;
    const box = createEl('div', { class: 'step-note-edit', 'data-id': id }, host);
    const header = createEl('div', { class: 'step-note-header' }, box);
    textEl('h5', '', `Note ${index + 1}`, header);
    const remove = createEl(
      'button',
      { type: 'button', class: 'sb-btn step-note-del', 'aria-label': 'Remove' },
      header,
    );
    remove.textContent = '✕';
    eventManager.on(remove, 'click', () => this._removeNote(target, id));

    // The steps area is redrawn for previewed fields, which are pitch and length, and for
    // velocity. Position, retrigger and chance are sent without asking for a redraw here.
    const send = (field: NoteField, value: number, preview = false) => {
      this._emitNoteField(target, id, field, value, preview);
      if (preview || field === 'velocity') this._scheduleStepsAreaRender();
    };
    // The edit is sent with its preview before the view is drawn again, so the new pitch can be
    // shown without waiting for the store.
    this._mkPitchSelect(box, note, (pitch) => {
      this._pushUndo();
      send('noteNum', pitch, true);
      this._refreshKeyboardSelection();
      this._drawStepView();
    });
    this._mkStepSlider(box, 'Velocity', {
      min: 0,
      max: 1,
      step: 0.01,
      decimals: 2,
      value: note.velocity,
      onChange: (value) => send('velocity', value),
    });
    // The track's step count is the hard limit for both sliders below. The soft maximum of the
    // position follows the step's span: with 16 cells and a span of 2 it is min(16, 2) − 0.001 =
    // 1.999. A span that is missing or 0 counts as 1, which gives 0.999.
    const cells = this._trackOf(this.selectedPad).steps;
    this._mkStepSlider(box, 'Position', {
      min: POSITION_MIN,
      max: cells,
      softMax: Math.min(cells, Math.max(1, Number(step.span) || 1)) - POSITION_STEP,
      step: POSITION_STEP,
      decimals: 3,
      value: note.position,
      onChange: (value) => send('position', value),
    });
    // The soft maximum is at most 16: a track of 64 cells gets 16 with a hard limit of 64, and one
    // of 12 cells gets 12 for both.
    this._mkStepSlider(box, 'Steps', {
      min: 0.01,
      max: cells,
      softMax: Math.min(cells, 16),
      step: 0.01,
      decimals: 2,
      value: note.length,
      onChange: (value) => send('length', value, true),
    });
    // A note without a retrigger value shows as 1, and below, one without a chance shows as 100
    // and one without a condition as 'Always'. Nothing is written until the player changes them.
    const retrigger = this._sbSelect(box, 'Retrigger', RETRIGGER_OPTS, note.retrigger ?? 1, () => {
      this._pushUndo();
      send('retrigger', Number.parseInt(retrigger.value, 10));
    });
    this._mkChance(box, note.chance ?? 100, (chance) => send('chance', chance));
    this._conditionSelect(box, note.condition ?? ALWAYS, (condition) => {
      this._pushUndo();
      this._emitNoteCondition(target, id, condition);
    });
  }

  /** Under a scale lock only its notes are offered, and always the one that is stored. */
  _mkPitchSelect(this: PelmatraApp, box: HTMLElement, note: Note, onPick: (pitch: number) => void): void {
    // Brings the stored pitch onto the list of options: 60.7 becomes 60 and 130 becomes 127. The
    // stored value itself is not touched.
    const current = clampTo(Math.trunc(note.noteNum), 0, 127);
    const lens = this._padFollowsLens(this.selectedPad) ? this._slotLens() : null;
    // A pitch is in the scale when snapping leaves it where it is. In C major 60 stays 60 and is
    // offered, while 61 moves to a neighbour and is dropped. Without a lens, or with the chromatic
    // mask, all 128 pass.
    const inScale = (pitch: number) =>
      !lens || lens.mask === SCALE_CHROMATIC_MASK || snapToScale(pitch, lens.root, lens.mask) === pitch;
    const options = Array.from({ length: 128 }, (_, pitch) => pitch)
      .filter((pitch) => pitch === current || inScale(pitch))
      .map((pitch): Option<number> => [pitch, `${midiNoteName(pitch)} (${pitch})`]);
    const select = this._sbSelect(box, 'Note', options, current, () => onPick(Number.parseInt(select.value, 10)), {
      selClass: 'sb-note-sel',
    });
    // What plays may differ from what is stored, for instance when the current note is outside the
    // scale. The arrow then shows the sounding pitch beside the stored one.
    const sounding = this._effectiveNote(this.selectedPad, current);
    if (sounding !== current) textEl('span', 'sb-note-lensed', `→ ${midiNoteName(sounding)}`, select.parentElement);
  }

  /** The step stays selected without notes until the player leaves it. */
  _removeNote(this: PelmatraApp, target: StepTarget, note: NoteId): void {
    if (!note) {
      this._emitMissed('removeStepNote', 'note', note);
      return;
    }
    const { pattern, track, step } = target;
    // The preview needs the whole remaining list, while the store is told just the id to remove.
    // When the last note goes, `left` is an empty array, which still counts as true and is
    // previewed. If the step is off the screen, `left` is undefined and the edit is sent without a
    // preview.
    const left = this._stepAt(target)?.notes.filter(({ id }) => id !== note);
    this._pushUndo();
    const ticket = left ? this._stepPreview(target, [[['notes'], left]]) : null;
    this._emitSlotTrackEdit('removeStepNote', pattern, track, { step, note }, ticket);
    this._refreshKeyboardSelection();
    this._drawStepView();
    this._scheduleStepsAreaRender();
  }

  /** The store picks the pitch, so there is nothing to show before it has. */
  _mkAddNoteBtn(this: PelmatraApp, container: HTMLElement, target: StepTarget): void {
    const button = createEl('button', { type: 'button', class: 'sb-btn auto-add-btn note-add-btn' }, container);
    button.textContent = '+ Add note';
    eventManager.on(button, 'click', () => {
      this._pushUndo();
      this._emitStepField(target, 'addSeededNote', { velocity: this._noteVelocity() });
      this._scheduleStepsAreaRender();
      // The selection may have moved before the store answers, so the panel is drawn again only if
      // this step is still the selected one. The keyboard is refreshed either way.
      this._afterStoreReconcile(() => {
        if (this._isSelectedStep(target.track, target.step)) this._drawStepView();
        this._refreshKeyboardSelection();
      });
    });
  }

  _openStepActions(this: PelmatraApp, _sidebar: HTMLElement, target: StepTarget): void {
    // The place is looked up when the menu item runs, and a track no longer in view ends the copy.
    // The proposed count is the step's span, limited to the track: a span of 4 on a track of 3
    // cells proposes 3. A null from the dialog copies nothing.
    const copy = async () => {
      const place = this._viewedPos(target.track);
      if (place === null) return;
      const cells = Math.max(1, this._trackOf(place).steps);
      const span = Math.min(cells, this._stepAt(target)?.span ?? 1);
      const count = await this._openCopyStepsDialog(span, cells, target.step);
      if (count !== null) this._copyStep(target, count);
    };
    const paste = () => {
      this._pushUndo();
      this._pasteStep(target);
      this._drawStepView();
    };
    // Whether 'Paste' is enabled is decided as the menu opens, by whether the clipboard holds a
    // step.
    this._openActionMenu('Step', [
      { group: 'Step' },
      { icon: 'copy', label: 'Copy…', run: copy },
      { icon: 'paste', label: 'Paste', run: paste, disabled: !this._clipboard.step },
    ]);
  }

  _openCopyStepsDialog(
    this: PelmatraApp,
    count: number,
    max: number,
    step = this.selectedStep,
  ): Promise<number | null> {
    // Steps count from 0 inside and from 1 on the screen. For step 4 and a maximum of 16 the note
    // reads '1 – 16 from step 5 (wraps)'. From the first step a full count ends at the track's
    // end, so the addition is left out.
    const from = step + 1;
    const wraps = from > 1 ? ' (wraps)' : '';
    return this._openNumberDialog({
      title: 'Copy steps',
      label: 'Steps',
      value: count,
      min: 1,
      max,
      note: `1 – ${max} from step ${from}${wraps}`,
      okLabel: 'Copy',
    });
  }
}

installMixin(AppStepView);
