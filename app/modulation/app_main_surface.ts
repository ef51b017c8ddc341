// Across, an editor may take the grid's place: a curve, an envelope, a sample, the voice graph, one at a time. This is
// the frame that all of them stand in. The grid lives on underneath, where it was scrolled to.

import { MSEG_BEND_MAX } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { Redraw } from '../shell/fields';
import {
  type ApplyToPoints,
  CurveEditor,
  type CurveEditorOptions,
  type CurveNode,
  type CurveOp,
  createEl,
  DOUBLE_TAP_MS,
  eventManager,
  LONG_PRESS_MS,
  openBendDialog,
  textEl,
} from '../ui';

/** An occupant's own class: it leaves by this one, and never takes another's surface with it. */
export type SurfaceClass = 'lane-main-wrap' | 'env-main-wrap' | 'sample-main-wrap' | 'graph-main-wrap';

export class AppMainSurface {
  /** Answers the box that the occupant draws into. `onClose` is its own way out. */
  _mkMainAreaSurface(
    this: PelmatraApp,
    container: HTMLElement,
    ownClass: SurfaceClass,
    onClose: () => void,
  ): HTMLElement {
    const wrap = createEl('div', { class: `auto-main-wrap ${ownClass}` }, container);
    const editor = createEl('div', { class: 'auto-main-editor' }, wrap);
    this._mkAreaClose(wrap, onClose);
    return editor;
  }

  _mkAreaClose(host: HTMLElement, onClose: () => void): HTMLButtonElement {
    const button = textEl('button', 'main-area-close', '×', host);
    button.type = 'button';
    button.setAttribute('aria-label', 'Close');
    eventManager.on(button, 'click', onClose);
    return button;
  }

  /** Takes away the surface of one occupant, or without a class whichever is up. */
  _dropMainAreaSurface(ownClass: SurfaceClass | 'auto-main-wrap' = 'auto-main-wrap'): void {
    const surface = document.querySelector(`.seq-row .${ownClass}`);
    if (!surface) return;
    eventManager.clean(surface);
    surface.remove();
  }

  /** The grid hides under whatever is open, and comes back with the last of them. */
  _syncMainAreaModes(this: PelmatraApp): void {
    const { classList } = document.body;
    const across = !this.portraitMode;
    const editing = across && (this._automationEditState || this._envEditState || this._sampleEditState);
    const graph = across && this._graphOpen;
    classList.toggle('auto-edit-mode', Boolean(editing));
    classList.toggle('graph-mode', graph);
  }

  /** A gesture on a curve whose points had changed under it; it wrote nothing. */
  _curvePointsMissed(this: PelmatraApp, op: CurveOp): false {
    return this._emitMissed(op, 'point list', 'as the gesture found it');
  }

  /** What lanes and envelopes have in common under a finger. `onClick` is for a curve that is only shown. */
  _mkCurve(this: PelmatraApp, container: Element, opts: CurveEditorOptions, onClick?: () => void): Redraw {
    const editor = new CurveEditor(container, {
      bendMax: MSEG_BEND_MAX,
      longPressMs: LONG_PRESS_MS,
      doubleTapMs: DOUBLE_TAP_MS,
      onGestureStart: () => this._checkpoint(),
      onBeforeEdit: () => this._pushUndo(),
      onRefused: (op) => void this._curvePointsMissed(op),
      editBend: (i, points, apply) => void this._editCurveBend(i, points, apply),
      ...opts,
    });
    const { svg } = editor;
    if (opts.readOnly && onClick) {
      svg.style.cursor = 'pointer';
      eventManager.on(svg, 'click', onClick);
    }
    return { svg, redraw: () => editor.redraw() };
  }

  async _editCurveBend(i: number, pts: readonly CurveNode[], apply: ApplyToPoints): Promise<void> {
    const bend = pts[i]?.b ?? 0;
    const next = await openBendDialog(bend, MSEG_BEND_MAX);
    if (next === null || next === bend) return;
    apply((points) => {
      points[i].b = next;
    });
  }
}

installMixin(AppMainSurface);
