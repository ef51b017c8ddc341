// The curve of a drawn envelope, wherever it is shown: in the sidebar, and across on the main area. All surfaces draw the
// envelope as the view has it, so a drag on one moves them all.

import { type EnvDef, envPointsAsStored, MOD_FIELDS, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import {
  type ApplyToPoints,
  CurveEditor,
  type CurveEditorOptions,
  type CurveNode,
  createEl,
  MSEG_TIME_MAX,
  MSEG_TIME_MIN,
  openPointDialog,
  type PointField,
  SVG_NS,
} from '../ui';
import { CurveDrag } from './curve_drag';
import { keepMoments, sustainPlaces, timeScale } from './env_curve';
import type { EnvCurveOptions, ModulatorOwner } from './modulators';

/** How many sixteenths a synced envelope may last. */
const STEPS = MOD_FIELDS.find(({ name }) => name === 'timeSteps')!;

/**
 * Each surface is one curve over the same owner, and `_envCurveRedraws` ties them together: a
 * gesture on one writes through the owner, then redraws all that are still in the document.
 * `_envEditState` names the envelope open on the main area by track and id, not by index, so its
 * place is looked up anew at every refresh.
 */
export class AppEnvCurve {
  /** Null for an envelope without a curve. */
  _renderEnvCurveEditor(
    this: PelmatraApp,
    container: HTMLElement,
    track: TrackId,
    envIdx: number,
    { owner = this._kitModOwner(track, true, envIdx), readOnly = false, onClick }: EnvCurveOptions = {},
  ): SVGSVGElement | null {
    const drawn = owner.live();
    if (!drawn?.points || drawn.points.length < 2) return null;
    // Falls back to the definition first drawn, so that the sustain marks and the dialogs still
    // have an envelope when the live one is gone. `getPoints` has no such fallback and answers
    // null then.
    const env = () => owner.live() ?? drawn;
    const drag = new CurveDrag(
      this,
      envPointsAsStored,
      (points) => this._modPointsPreview(owner, points),
      (points, preview, over) => this._modPointsEdit(owner, points, preview, over),
    );
    const options: CurveEditorOptions = {
      className: readOnly ? 'env-curve-svg env-curve-preview' : 'env-curve-svg',
      readOnly,
      shadeTo: () => 0,
      getPoints: () => owner.live()?.points ?? null,
      decorate: (svg, points, toX) => drawSustain(svg, env(), points, toX),
      onDraft: (points, over) => {
        // The draft goes out first, because the redraw reads its points back from the owner.
        drag.show(points, over);
        this._envCurveRedraw();
      },
      onRelease: () => {
        drag.end();
        this._envCurveRedraw();
      },
      onCommit: (points, over) => {
        this._modPointsEdit(owner, points, undefined, envPointsAsStored(over));
        this._envCurveRedraw();
      },
      editPoint: (i, points, apply) => void this._editEnvPoint(owner, env(), i, points, apply),
    };
    const surface = this._mkCurve(container, options, onClick);
    // Surfaces that have left the document are dropped here, else each new render would lengthen
    // the list. A container must be in the document by the next redraw, or its curve is dropped as
    // well.
    this._envCurveRedraws = [...this._envCurveRedraws.filter(({ svg }) => svg.isConnected), surface];
    return surface.svg;
  }

  async _editEnvPoint(
    this: PelmatraApp,
    owner: ModulatorOwner<EnvDef>,
    env: EnvDef,
    i: number,
    points: readonly CurveNode[],
    apply: ApplyToPoints,
  ): Promise<void> {
    const step = this._stepSeconds();
    // Seconds for one unit of `t`: at a scale of 4, a point at 0.25 stands at 1 s.
    const scale = timeScale(env, points, step);
    const time = points[i].t * scale;
    const isLast = i === points.length - 1;
    const answer = await openPointDialog({
      title: 'Envelope point',
      fields: [{ label: 'Value', value: points[i].v, min: 0, max: 1 }, placeField(env, i, points, scale, step)],
    });
    if (!answer) return;
    const [value, seconds] = answer;
    // Compared exactly, so that an unchanged place is not written back through a division that
    // could shift it slightly.
    const moved = seconds !== time;
    if (!moved && value === points[i].v) return;

    const fields: [field: keyof EnvDef, value: number][] = [];
    const done = apply((now) => {
      now[i].v = value;
      if (!moved) return;
      if (!isLast) {
        now[i].t = seconds / scale;
        return;
      }
      // The last point keeps its `t`; the duration changes instead. Synced, it is stored in steps:
      // 1.5 s at 0.125 s a step gives 12.
      fields.push(env.timeSync ? ['timeSteps', seconds / step] : ['timeSecs', seconds]);
      // Old place over new: going from 2 s to 4 s gives 0.5, the factor that keeps a `t` at its
      // second while the scale doubles.
      const sustain = keepMoments(now, owner.live() ?? env, time / seconds);
      fields.push(...(Object.entries(sustain) as typeof fields));
    });
    // `fields` is filled inside the callback, so the duration is sent only after the points were
    // accepted, never without them.
    if (!done) return;
    for (const [field, next] of fields) this._modFieldEdit(owner, field, next);
    if (isLast && moved) this._renderSidebarAfterEdit();
  }

  /** Its place among the envelopes of its track; -1 when nothing is open or it is gone. */
  _envEditIndex(this: PelmatraApp): number {
    const open = this._envEditState;
    return open ? this._modIndexOf(this._viewedPos(open.track) ?? -1, true, open.envId) : -1;
  }

  _envEditShows(this: PelmatraApp, track: TrackId, envId: number): boolean {
    const open = this._envEditState;
    // An id of 0 stands for no envelope and never counts as open.
    return envId !== 0 && open?.track === track && open.envId === envId;
  }

  _enterEnvEdit(this: PelmatraApp, track: TrackId, envId: number): void {
    if (this.portraitMode) return;
    this._closeVoiceGraph();
    this._exitAutomationEdit();
    this._exitSampleEdit();
    if (!envId) return;
    this._envEditState = { track, envId };
    this._envEditContextKey = this._sidebarContextKey;
    this._refreshEnvEditor();
  }

  _refreshEnvEditor(this: PelmatraApp): void {
    const open = this._envEditState;
    if (!open) return;
    const at = this._envEditIndex();
    // An index of -1 finds undefined here, so a vanished envelope or a track out of view leaves by
    // the same exit as one without points.
    const points = this._padEnvs(this._viewedPos(open.track) ?? -1)[at]?.points;
    if (this.portraitMode || !points) {
      this._exitEnvEdit();
      return;
    }
    const row = document.querySelector<HTMLElement>('.seq-row');
    // Without a row the state stays set, so a later refresh can still mount the editor.
    if (!row) return;
    this._dropMainAreaSurface('env-main-wrap');
    this._mountEnvEditor(row, open.track, at);
    this._syncMainAreaModes();
  }

  _mountEnvEditor(this: PelmatraApp, row: HTMLElement, track: TrackId, envIdx: number): void {
    const box = this._mkMainAreaSurface(row, 'env-main-wrap', () => {
      this._exitEnvEdit();
      this._scheduleSidebarRender();
    });
    this._renderEnvCurveEditor(box, track, envIdx);
  }

  _exitEnvEdit(this: PelmatraApp): void {
    // Cleared before the sync, which reads this state to decide whether the grid stays hidden.
    // Other editors call this method on entering, also when no envelope is open.
    this._envEditState = null;
    this._dropMainAreaSurface('env-main-wrap');
    this._syncMainAreaModes();
  }

  _envCurveRedraw(this: PelmatraApp): void {
    this._envCurveRedraws = this._envCurveRedraws.filter(({ svg }) => svg.isConnected);
    for (const { redraw } of this._envCurveRedraws) redraw();
  }
}

/** What a point's position may be, in seconds. The last one stays on the canvas and sets how long all takes. */
function placeField(
  { timeSync }: EnvDef,
  i: number,
  points: readonly CurveNode[],
  scale: number,
  step: number,
): PointField {
  const label = 'Pos';
  const value = points[i].t * scale;
  if (i === 0) return { label, value: 0, min: 0, max: 0, fixed: 'the start — fixed' };
  const gap = CurveEditor.MIN_GAP * scale;
  const min = points[i - 1].t * scale + gap;
  if (i === points.length - 1) {
    const [low, high] = timeSync ? [STEPS.min * step, STEPS.max * step] : [MSEG_TIME_MIN, MSEG_TIME_MAX];
    return { label, value, min: Math.max(low, min), max: high, unit: 's — sets Duration' };
  }
  const max = points[i + 1].t * scale - gap;
  // Neighbours closer than two gaps leave no room: at 1.0 s and 1.1 s with a gap of 0.1 s, min
  // would be 1.1 and max 1.0. Both limits then become the present value, which pins the point.
  const room = min <= max;
  return { label, value, min: room ? min : value, max: room ? max : value, unit: 's' };
}

/** Under the curve: where a held note rests, or what it plays over and over. */
function drawSustain(svg: SVGElement, env: EnvDef, points: readonly CurveNode[], toX: (t: number) => number): void {
  const places = sustainPlaces(env, points).map(toX);
  const height = CurveEditor.VIEW;
  // Two places make a band, one only a line, none nothing. The band is added first so that the
  // lines paint over it, and neither takes pointer events, which leaves them to the curve.
  if (places.length === 2) {
    const className = env.sustainMode === 'pingpong' ? 'env-loop-band pingpong' : 'env-loop-band';
    const [x, end] = places;
    const band = { class: className, x, y: 0, width: end - x, height, 'pointer-events': 'none' };
    createEl('rect', band, svg, SVG_NS);
  }
  for (const x of places) {
    const line = { class: 'env-sustain-line', x1: x, x2: x, y1: 0, y2: height, 'pointer-events': 'none' };
    createEl('line', line, svg, SVG_NS);
  }
}

installMixin(AppEnvCurve);
