// A track's automation lanes in the shown pattern: what they may drive, and the rows in which they are aimed, sized and
// reached. Handlers name the pattern, the track and the lane by id: the music may have gone on when they run.

import {
  BEATS,
  CTRL_KINDS,
  ctrlKind,
  ctrlTargetString,
  type Lane,
  type LaneId,
  parseCtrlTarget,
  type TargetRange,
  type TrackId,
  targetPositionOf,
  targetValueAt,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { LaneField } from '../store/app_edits';
import {
  ARP_MOD_TARGETS,
  addOption,
  createEl,
  ctrlLabel,
  eventManager,
  PAD_LFO_TARGET_MAP,
  PAD_LFO_TARGETS,
  RangeInput,
  type SelectButton,
  textEl,
} from '../ui';
import { CUSTOM_TARGET, PASTE_LABELS, type TargetContext } from './app_mod_targets';

export interface TargetOption {
  readonly value: string;
  readonly label: string;
}

type WriteLane = (field: LaneField, value: string | number | boolean) => void;

const STEPS_MAX = 4096;
/**
 * The order of `CTRL_KINDS` decides how controls of different kinds are sorted in the target list.
 */
const CTRL_ORDER = CTRL_KINDS.map(({ name }) => name);

export class AppAutomation {
  /** What a lane of the track may drive. */
  _automationTargetOptions(this: PelmatraApp, padIdx: number): TargetOption[] {
    // A MIDI track offers its controllers first and then the arpeggiator's targets. Other tracks
    // offer the pad's LFO targets. Both sets pass through the same filter, so a target that does
    // not hold for the track as it is set up is left out.
    const machine = this.padTypes[padIdx];
    const shown = this._padActiveParams(padIdx);
    const params = this._padParams(padIdx);
    const isMidi = machine === 'midi';
    const rows = isMidi ? ARP_MOD_TARGETS : PAD_LFO_TARGETS;
    const voice = rows
      // What only holds for envelopes does not hold for lanes.
      .filter((row) => this._kitModTargetOffered(padIdx, false, machine, row, shown))
      .map(({ key }) => ({ value: key, label: this._modTargetLabel(padIdx, key, params) }));
    return isMidi ? [...this._laneControls(padIdx), ...voice] : voice;
  }

  /** The knobs of a MIDI track, and controllers that a lane drives without one. */
  _laneControls(this: PelmatraApp, padIdx: number): TargetOption[] {
    // Keyed by the target string, so a control appears once. Knobs go in first and lanes add what
    // is absent, which keeps a name given to a knob from being replaced by a generic label. An
    // empty name falls back to that label.
    const controls = new Map<string, { readonly kind: string; readonly address: number; readonly label: string }>();
    for (const { kind = 'cc', ccNum, name } of this._padCcControls(padIdx)) {
      controls.set(ctrlTargetString(kind, ccNum), { kind, address: ccNum, label: name || ctrlLabel(kind, ccNum) });
    }
    for (const { target } of this._lanesOf(this._curSlot, padIdx) ?? []) {
      const control = parseCtrlTarget(target);
      if (!control || controls.has(target)) continue;
      controls.set(target, { ...control, label: ctrlLabel(control.kind, control.address) });
    }
    // Sorted by kind, then by number within the kind. The kind is looked up through `ctrlKind`
    // first, so that it is compared by the name used in `CTRL_ORDER`.
    const order = (kind: string) => CTRL_ORDER.indexOf(ctrlKind(kind).name);
    return [...controls]
      .sort(([, a], [, b]) => order(a.kind) - order(b.kind) || a.address - b.address)
      .map(([value, { label }]) => ({ value, label }));
  }

  _automationTargetRange(target: string): Required<TargetRange> {
    const control = parseCtrlTarget(target);
    // Controllers run evenly from 0 to the top of their kind. A target that is in no table, the
    // empty one included, gets an even range from 0 to 1.
    if (control) return { min: 0, max: ctrlKind(control.kind).wireMax, log: false, sq: false };
    const row: TargetRange = PAD_LFO_TARGET_MAP.get(target) ?? { min: 0, max: 1 };
    return { min: row.min, max: row.max, log: row.log === true, sq: row.sq === true };
  }

  /** A point keeps a position on its target's taper: the curve survives a change of target. */
  _targetV01toV(this: PelmatraApp, target: string, position: number): number {
    return targetValueAt(this._automationTargetRange(target), position);
  }

  /**
   * The inverse of `_targetV01toV`. Both have to use the same range, or a point would move when it
   * is read and written back.
   */
  _targetVtoV01(this: PelmatraApp, target: string, value: number): number {
    return targetPositionOf(this._automationTargetRange(target), value);
  }

  _renderAutomationSection(this: PelmatraApp, container: HTMLElement, track: TrackId): void {
    textEl('h4', '', 'Automation', container);
    const padIdx = this._viewedPos(track);
    if (padIdx === null) return;

    this._sbCheck(container, 'Record incoming CC', `record-cc-${padIdx}`, this._padMidi(padIdx).record, (record) => {
      this._emitTrackEdit('setPadMidiRecord', track, { record });
      // The last points of a take come out behind its end.
      void this._drainBehindEngine();
      this._renderSidebarAfterEdit();
    });
    if (!this._trackListens(padIdx)) {
      const why = 'In channel is None — this track ignores MIDI input (Track tab → In channel)';
      textEl('p', '', why, container);
    }
    // These lanes are also handed to the add button, where they stand in if the pattern's own
    // lanes cannot be read at the click.
    const drawn = this._lanesOf(this._curSlot, padIdx) ?? [];
    drawn.forEach((_, i) => void this._renderAutomationLane(container, track, i));

    const copied = this._clipboard.lane;
    const paste = textEl('button', 'sb-btn mod-paste-btn', copied ? PASTE_LABELS.lane : 'Paste', container);
    paste.disabled = !copied;
    // Fixed when the section is drawn: a click then acts on the pattern the user was looking at,
    // even if another is shown by the time it runs.
    const pattern = this._viewPattern;
    eventManager.on(paste, 'click', () => void this._pasteLane(track, pattern));
    const add = textEl('button', 'sb-btn auto-add-btn', '+ Add automation', container);
    eventManager.on(add, 'click', () => this._addLane(track, pattern, drawn));
  }

  /** As long as the track, on the first target that is free. `drawn`: the lanes that it joined on the screen. */
  _addLane(this: PelmatraApp, track: TrackId, pattern = this._viewPattern, drawn: readonly Lane[] = []): void {
    this._pushUndo();
    const padIdx = this._viewedPos(track);
    const timing = this._laneTiming(pattern, track);
    if (padIdx === null || !timing) return;
    // The lanes are read afresh, since some may have been added or aimed since the drawing. With
    // two presses in a row, the second can then see the target that the first one took.
    const lanes = this._snap(this._patternView('automation', pattern))?.[track] ?? drawn;
    const taken = new Set(lanes.map(({ target }) => target));
    const free = this._automationTargetOptions(padIdx).find(({ value }) => !taken.has(value));
    const { steps, beats } = timing;
    // If no target is free the lane is added with an empty one, to be aimed by hand. A track
    // without a length gives 16 steps and 4 beats.
    const lane = this._serializeLane({ target: free?.value ?? '', stepCount: steps || 16, lengthBeats: beats || 4 });
    this._emitSlotTrackEdit('addLane', pattern, track, { lane });
    this._renderSidebarAfterEdit();
  }

  _renderAutomationLane(this: PelmatraApp, container: HTMLElement, track: TrackId, laneIdx: number): void {
    // The index serves to find the lane while drawing. The handlers below hold its id, because an
    // index would point at another lane once one before it is removed.
    const padIdx = this._viewedPos(track);
    const drawn = padIdx === null ? null : this._lanesOf(this._curSlot, padIdx)?.[laneIdx];
    if (padIdx === null || !drawn) return;
    const { id, target } = drawn;
    const pattern = this._viewPattern;
    // A value equal to the stored one makes no edit. The lane is looked up again at each call, so
    // the comparison is with what is stored now and not with what was drawn.
    const write: WriteLane = (field, value) => {
      if (this._laneIn(pattern, track, id)?.[field] !== value) this._setLaneField(track, id, field, value, pattern);
    };

    const box = createEl('div', { class: 'auto-lane', 'data-id': id }, container);
    const header = createEl('div', { class: 'lane-hdr' }, box);
    this._mkLaneTarget(header, padIdx, laneIdx, target, write);
    const copy = createEl('button', { type: 'button', class: 'lfo-copy-btn' }, header);
    createEl('img', { src: 'img/copy.svg', class: 'bi-sm', alt: 'Copy' }, copy);
    eventManager.on(copy, 'click', () => {
      // The edit names the lane to copy. The clipboard entry describes it for the panel: it
      // enables the paste button and is given to the target picker. The redraw makes that button
      // usable.
      this._emitSlotTrackEdit('copyLane', pattern, track, { lane: id });
      this._clipboard.lane = { kind: 'lane', target, type: '' };
      this._scheduleSidebarRender();
    });
    const remove = textEl('button', 'lfo-del-btn', '✕', header);
    remove.setAttribute('aria-label', 'Remove');
    eventManager.on(remove, 'click', () => {
      // Asked before the removal, while the lane is still there to be matched. If the removal is
      // refused, the editor stays open and nothing is redrawn.
      const wasOpen = this._automationEditShows(track, id);
      if (!this._removeAutomationLane(track, id)) return;
      if (wasOpen) this._exitAutomationEdit();
      this._scheduleSidebarRender();
    });
    // A lane without a target ends at its header: there is no length, snap or curve until it is
    // aimed.
    if (!target) return;

    this._mkLaneLength(box, track, padIdx, drawn, write);
    // A lane that has never stored this setting counts as snapping, as just an explicit false
    // turns it off.
    this._sbCheck(box, 'Snap', `lane-snap-${id}`, drawn.snapToSteps !== false, (snap) => write('snapToSteps', snap));
    this._mkLaneCurve(box, track, id);
    const clear = textEl('button', 'sb-btn auto-clear-btn', 'Clear points', box);
    eventManager.on(clear, 'click', () => {
      if (!this._clearAutomationPoints(track, id, pattern)) return;
      this._autoCurveRedraw();
      this._scheduleSidebarRender();
    });
    // From here on the target is one that the track does not use at present. The lane is kept and
    // marked, it cannot be copied, and its target list was already disabled in `_mkLaneTarget`.
    if (this._isModTargetActive(padIdx, target)) return;
    this._markModOrphaned(box, box, remove);
    copy.disabled = true;
  }

  _mkLaneTarget(
    this: PelmatraApp,
    header: HTMLElement,
    padIdx: number,
    laneIdx: number,
    target: string,
    write: WriteLane,
  ): void {
    const select = createEl('select-button', { class: 'sb-select', 'data-dialog-title': 'Target' }, header);
    const claimed = this._buildLaneTargets(select, padIdx, laneIdx, target);
    // An empty target has to leave the list enabled, otherwise a new lane could not be aimed.
    select.toggleAttribute('disabled', Boolean(target) && !this._isModTargetActive(padIdx, target));
    const aim = (picked: string) => {
      this._pushUndo();
      write('target', picked);
      this._renderSidebarAfterEdit();
    };
    eventManager.on(select, 'change', () => {
      // `CUSTOM_TARGET` is an entry of the menu and must not be stored as a target, so it opens a
      // dialog instead.
      if (select.value !== CUSTOM_TARGET) {
        aim(select.value);
        return;
      }
      this._openCustomCtrlTargetDialog((typed) => {
        if (typed !== null && !claimed.has(typed)) {
          aim(typed);
          return;
        }
        if (typed !== null) {
          void this._openAlertDialog(
            'That control is already automated',
            'Another lane on this track already drives it. One automation lane per target — remove or retarget the other one first.',
          );
        }
        // Reached when the dialog was cancelled and when the control is taken. The list still
        // stands on "Custom…", and the redraw puts it back on the lane's real target.
        this._scheduleSidebarRender();
      });
    });
  }

  /** Fills a lane's list of targets, and answers those that the track's other lanes hold. */
  _buildLaneTargets(
    this: PelmatraApp,
    sel: SelectButton,
    padIdx: number,
    laneIdx: number,
    dispTarget: string,
  ): ReadonlySet<string> {
    sel.replaceChildren();
    const others = (this._lanesOf(this._curSlot, padIdx) ?? []).filter((_, i) => i !== laneIdx);
    // Lanes without a target yield an empty array, which `flatMap` drops: targets `pan` and ''
    // give a set with `pan` alone. Without that, the empty entry would count as taken.
    const claimed = new Set(others.flatMap(({ target }) => target || []));
    const options = this._automationTargetOptions(padIdx);
    // The lane's present target may no longer be on offer. It is put at the front, so that the
    // list shows what the lane is aimed at and not the empty entry.
    if (dispTarget && !options.some(({ value }) => value === dispTarget)) {
      const control = parseCtrlTarget(dispTarget);
      const label = control ? ctrlLabel(control.kind, control.address) : this._modTargetLabel(padIdx, dispTarget);
      options.unshift({ value: dispTarget, label });
    }
    for (const { value, label } of [{ value: '', label: 'Target…' }, ...options]) {
      const option = addOption(sel, value, label);
      option.toggleAttribute('selected', value === dispTarget);
      // Targets held by other lanes stay visible but cannot be picked. The lane's own target is
      // exempt, even if another lane holds it too.
      option.disabled = value !== dispTarget && claimed.has(value);
    }
    if (this.padTypes[padIdx] === 'midi') addOption(sel, CUSTOM_TARGET, 'Custom…');
    return claimed;
  }

  /** The curves follow a slider as it slides; the panel waits for the finger to lift. */
  _mkLaneLength(
    this: PelmatraApp,
    box: HTMLElement,
    track: TrackId,
    padIdx: number,
    drawn: Lane,
    write: WriteLane,
  ): void {
    const size = (field: 'lengthBeats' | 'stepCount') => (value: number) => {
      write(field, value);
      this._autoCurveRedraw();
    };
    // Both sliders share this pair, so that a drag is bracketed as one change. `write` takes no
    // undo step of its own and relies on it.
    const { onBeforeChange, onRelease } = this._knobUndo();
    const bracket = {
      onBeforeChange,
      // The undo bracket is closed first, and then the lane's views are refreshed, which during
      // the slide would have replaced the slider under the finger.
      onRelease: () => {
        onRelease();
        this._refreshAutomationLaneViews(track, drawn.id);
      },
    };
    new RangeInput(box, 'Beats', {
      min: 1,
      max: 64,
      dialogMin: BEATS.min,
      dialogMax: BEATS.max,
      dialogStep: 'any',
      value: this._automationLaneBeats(padIdx, drawn),
      onChange: size('lengthBeats'),
      ...bracket,
    });
    new RangeInput(box, 'Steps', {
      min: 1,
      max: STEPS_MAX,
      softMax: 64,
      whole: true,
      value: this._automationLaneSteps(padIdx, drawn),
      onChange: size('stepCount'),
      ...bracket,
    });
  }

  /** Upright the curve is edited where it stands. Across it is a picture, and the main area is where it is edited. */
  _mkLaneCurve(this: PelmatraApp, box: HTMLElement, track: TrackId, id: LaneId): void {
    const host = createEl('div', { class: 'auto-curve-box' }, box);
    if (this.portraitMode) {
      this._renderCurveEditor(host, track, id);
      return;
    }
    host.classList.toggle('editing', this._automationEditShows(track, id));
    // Whether the lane is open is asked at the click, so a second click on the same picture closes
    // the editor.
    const onClick = () => {
      if (this._automationEditShows(track, id)) this._exitAutomationEdit();
      else this._enterAutomationEdit(track, id);
      this._scheduleSidebarRender();
    };
    this._renderCurveEditor(host, track, id, { readOnly: true, onClick });
  }

  _laneTargetCtx(this: PelmatraApp, track: TrackId): TargetContext<'lane'> {
    // Worked out at each call, as the track may move while the picker is open. If it is no longer
    // in view the position is -1.
    const at = () => this._viewedPos(track) ?? -1;
    return {
      count: () => this._lanesOf(this._curSlot, at())?.length ?? 0,
      // An empty target is passed because the pasted lane has none yet. No entry is then exempt
      // from being disabled as taken.
      buildTargets: (select, _kind, i) => void this._buildLaneTargets(select, at(), i, ''),
    };
  }

  async _pasteLane(this: PelmatraApp, track: TrackId, pattern = this._viewPattern): Promise<void> {
    const copied = this._clipboard.lane;
    if (!copied || !pattern || this._viewedPos(track) === null) return;
    const target = await this._openModTargetPicker(this._laneTargetCtx(track), copied);
    // Null means that the picker was left without a choice. An empty string is a choice, and is
    // sent on as a null target. The undo step comes after this check, so cancelling leaves none.
    if (target === null) return;
    this._pushUndo();
    this._emitSlotTrackEdit('pasteLane', pattern, track, { target: target || null });
    this._renderSidebarAfterEdit();
  }
}

installMixin(AppAutomation);
