// The curve of an automation lane, wherever it is shown: in the lane's row, and across on the main area. All surfaces
// draw the lane as the view has it, so a drag on one moves them all.

import { LANE_T_MAX, type Lane, type LaneId, lanePointsAsStored, type PatternId, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { Redraw } from '../shell/fields';
import {
  type ApplyToPoints,
  CurveEditor,
  type CurveEditorOptions,
  type CurveNode,
  createEl,
  openPointDialog,
  type PlainPoint,
  SVG_NS,
} from '../ui';
import { CurveDrag } from './curve_drag';
import { laneGrid } from './lane_grid';

/** How far apart the store hears of a point on the move: often enough for the ear to follow. */
const DRAG_SEND_MS = 100;

export interface LaneCurveOptions {
  /** The curve alone. */
  readonly readOnly?: boolean;
  readonly onClick?: () => void;
  /** What the editor was opened on; without it the shown one. */
  readonly pattern?: PatternId | null;
}

export class AppLaneEditor {
  /** The lane as the view shows it now. */
  _laneIn(this: PelmatraApp, pattern: PatternId | null, track: TrackId, laneId: LaneId): Lane | null {
    const lanes = this._snap(this._patternView('automation', pattern));
    return lanes?.[track]?.find(({ id }) => id === laneId) ?? null;
  }

  /** Null without the track or the lane. */
  _renderCurveEditor(
    this: PelmatraApp,
    container: HTMLElement,
    track: TrackId,
    laneId: LaneId,
    { readOnly = false, onClick, pattern = null }: LaneCurveOptions = {},
  ): Redraw | null {
    const slot = this._patternPos(pattern) >= 0 ? pattern : this._viewPattern;
    const padIdx = this._viewedPos(track);
    const drawn = this._laneIn(slot, track, laneId);
    if (padIdx === null || !slot || !drawn) return null;
    const live = () => this._laneIn(slot, track, laneId);
    /** Under a finger it is drawn on the same ground when another pattern has come. */
    const lane = () => live() ?? drawn;
    const steps = () => this._automationLaneSteps(padIdx, lane());
    /** The middle of what swings to both sides, else the bottom. */
    const rest = () => (this._automationTargetRange(lane().target).min < 0 ? 0.5 : 0);
    const ground = () => [this._automationLaneBeats(padIdx, lane()), steps(), this.barBeats, rest()] as const;

    const held = { pattern: slot, track };
    const drag = new CurveDrag(
      this,
      lanePointsAsStored,
      (points) => this._lanePointsPreview(slot, track, laneId, points),
      (points, preview, over) => {
        this._laneDragLastEmit = performance.now();
        this._setLanePoints(track, laneId, points, slot, preview, { ...held, over });
      },
    );
    let dragged: PlainPoint[] | null = null;
    const options: CurveEditorOptions = {
      className: readOnly ? 'env-curve-preview' : 'lane-curve',
      readOnly,
      free: true,
      tMax: LANE_T_MAX,
      snapT: (t) => (lane().snapToSteps === false ? t : Math.round(t * steps()) / steps()),
      grid: false,
      shadeTo: rest,
      getPoints: () => live()?.points ?? null,
      decorKey: () => ground().join(),
      decorate: (under) => drawGround(under, ...ground()),
      onDraft: (points, over) => {
        dragged = points;
        drag.show(points, over);
        this._autoCurveRedraw();
        const last = this._laneDragLastEmit;
        if (!last || performance.now() - last > DRAG_SEND_MS) drag.flush();
      },
      onRelease: () => {
        if (!dragged) return;
        // Also when a send under way has carried them: what the finger left is what stays.
        drag.show(dragged, dragged);
        dragged = null;
        drag.end();
        this._autoCurveRedraw();
      },
      onCommit: (points, over) => {
        this._setLanePoints(track, laneId, points, slot, undefined, { ...held, over: lanePointsAsStored(over) });
        this._autoCurveRedraw();
      },
      editPoint: (i, points, apply) => void this._editLanePoint(padIdx, lane(), i, points, apply),
    };
    const surface = this._mkCurve(container, options, onClick);
    this._autoCurveRedraws = [...this._autoCurveRedraws.filter((other) => other.svg.isConnected), surface];
    return surface;
  }

  /** In the target's own units, and in steps. */
  async _editLanePoint(
    this: PelmatraApp,
    padIdx: number,
    lane: Lane,
    i: number,
    points: readonly CurveNode[],
    apply: ApplyToPoints,
  ): Promise<void> {
    const { target } = lane;
    const { min, max } = this._automationTargetRange(target);
    const steps = this._automationLaneSteps(padIdx, lane);
    const known = this._automationTargetOptions(padIdx).find(({ value }) => value === target);
    const value = this._targetV01toV(target, points[i].v);
    const place = points[i].t * steps;
    const answer = await openPointDialog({
      title: 'Automation point',
      message: known?.label ?? this._modTargetLabel(padIdx, target),
      fields: [
        { label: 'Value', value, min, max },
        {
          label: 'Pos',
          value: place,
          min: (points[i - 1]?.t ?? 0) * steps,
          max: (points[i + 1]?.t ?? LANE_T_MAX) * steps,
          unit: 'steps',
        },
      ],
    });
    if (!answer || (answer[0] === value && answer[1] === place)) return;
    apply((now) => {
      if (answer[0] !== value) now[i].v = this._targetVtoV01(target, answer[0]);
      if (answer[1] !== place) now[i].t = answer[1] / steps;
    });
  }

  _automationLaneSteps(this: PelmatraApp, padIdx: number, lane: Lane): number {
    const { stepCount } = lane;
    if (Number.isFinite(stepCount) && stepCount > 0) return Math.max(1, Math.round(stepCount));
    return this._curSlot.tracks[padIdx]?.steps || 16;
  }

  _automationLaneBeats(this: PelmatraApp, padIdx: number, lane: Lane): number {
    const { lengthBeats } = lane;
    if (Number.isFinite(lengthBeats) && lengthBeats > 0) return lengthBeats;
    return this._curSlot.tracks[padIdx]?.beats || 4;
  }

  _automationEditShows(this: PelmatraApp, track: TrackId, laneId: LaneId): boolean {
    const open = this._automationEditState;
    return Boolean(laneId) && open?.pattern === this._viewPattern && open?.track === track && open?.laneId === laneId;
  }

  _enterAutomationEdit(this: PelmatraApp, track: TrackId, laneId: LaneId): void {
    if (this.portraitMode) return;
    this._closeVoiceGraph();
    this._exitEnvEdit();
    this._exitSampleEdit();
    const pattern = this._viewPattern;
    if (!pattern || this._viewedPos(track) === null || !this._laneIn(pattern, track, laneId)) return;
    this._automationEditState = { pattern, track, laneId };
    this._automationEditContextKey = this._sidebarContextKey;
    this._dropMainAreaSurface();
    this._refreshAutomationEditor();
  }

  /** The open editor, drawn as the lane stands now; closed when the lane is gone. A finger on it stays on it. */
  _refreshAutomationEditor(this: PelmatraApp): void {
    const open = this._automationEditState;
    const lane = open && this._viewedPos(open.track) !== null && this._laneIn(open.pattern, open.track, open.laneId);
    if (!lane || this.portraitMode) {
      this._exitAutomationEdit();
      return;
    }
    const row = document.querySelector<HTMLElement>('.seq-row');
    if (!row) return;
    if (row.querySelector('.lane-main-wrap')) this._autoCurveRedraw();
    else this._renderAutomationMainEditor(row, open);
    this._syncMainAreaModes();
  }

  _renderAutomationMainEditor(
    this: PelmatraApp,
    container: HTMLElement,
    { pattern, track, laneId }: NonNullable<PelmatraApp['_automationEditState']>,
  ): void {
    const box = this._mkMainAreaSurface(container, 'lane-main-wrap', () => {
      this._exitAutomationEdit();
      this._scheduleSidebarRender();
    });
    this._renderCurveEditor(box, track, laneId, { pattern });
  }

  _exitAutomationEdit(this: PelmatraApp): void {
    this._automationEditState = null;
    this._dropMainAreaSurface('lane-main-wrap');
    this._syncMainAreaModes();
  }

  /** A lane has other steps or beats, and all that shows it stands on another grid. */
  _refreshAutomationLaneViews(this: PelmatraApp, track: TrackId, laneId: LaneId): void {
    this._scheduleSidebarRender();
    if (this._automationEditShows(track, laneId)) this._refreshAutomationEditor();
  }

  _autoCurveRedraw(this: PelmatraApp): void {
    this._autoCurveRedraws = this._autoCurveRedraws.filter(({ svg }) => svg.isConnected);
    for (const { redraw } of this._autoCurveRedraws) redraw();
  }
}

/** The lane's time, and the value at which its target rests. */
function drawGround(under: SVGGElement, beats: number, steps: number, bar: number, rest: number): void {
  const end = CurveEditor.VIEW;
  const line = (className: string, places: Record<string, number>) =>
    createEl('line', { class: className, ...places }, under, SVG_NS);
  const gridLine = (major: boolean, places: Record<string, number>) =>
    line(major ? 'auto-curve-grid-line major' : 'auto-curve-grid-line', places);
  for (const { t, major } of laneGrid(beats, steps, bar)) {
    gridLine(major, { x1: t * end, x2: t * end, y1: 0, y2: end });
  }
  for (const v of [0.25, 0.5, 0.75]) gridLine(v === 0.5, { x1: 0, x2: end, y1: v * end, y2: v * end });
  line('auto-curve-baseline', { x1: 0, x2: end, y1: (1 - rest) * end, y2: (1 - rest) * end });
}

installMixin(AppLaneEditor);
