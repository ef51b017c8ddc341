// One envelope in the Modulators section, in its two shapes: four stages set by knobs under the engine's own picture of
// them, or a curve that the player draws.

import type { EnvDef, ParamValue } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { CurveEditor, type CurveNode, createEl, eventManager, MSEG_STEPS_DEFAULT, MSEG_TIME_MIN, textEl } from '../ui';
import type { ModKnobRow } from './app_mod_list';
import type { Draft, ModulatorContext } from './modulators';
import { type Shape, type ShapeNumbers, shapeAsker } from './shape_asker';

/** Pictures that are remembered, so that a panel drawn again shows them at once. */
const ADSR_SHAPE_MEMO = 32;
const SHAPES = [
  ['adsr', 'ADSR'],
  ['custom', 'Custom (editable)'],
] as const;
const SUSTAIN_MODES = [
  ['none', 'None (one-shot)'],
  ['single', 'Single'],
  ['loop', 'Loop'],
  ['pingpong', 'Ping-pong'],
] as const;
const NO_POINTS: readonly CurveNode[] = Object.freeze([]);

/** An envelope's entry while it is drawn. */
interface EnvEntry {
  readonly mctx: ModulatorContext;
  readonly env: Draft<EnvDef>;
  readonly i: number;
  readonly controls: HTMLElement;
  readonly showDepth: () => void;
}

export class AppEnvEditor {
  _renderModEnvEntry(
    this: PelmatraApp,
    container: HTMLElement,
    mctx: ModulatorContext,
    env: Draft<EnvDef>,
    i: number,
    ordinal: number,
  ): void {
    const { entry, controls, showDepth } = this._mkModEntry(container, mctx, 'env', env, ordinal);
    const drawn = (env.points?.length ?? 0) >= 2;
    const shape = this._sbSelect(controls, 'Shape', SHAPES, drawn ? 'custom' : 'adsr', () => {
      this._pushUndo();
      mctx.setEnvShape(env.id, env, shape.value);
    });
    if (mctx.envShared(i, env)) {
      this._sbCheck(controls, 'Retrigger', mctx.domId('env-retrig', i), env.retrigger === true, (on) => {
        this._pushUndo();
        env.retrigger = on;
        this._modFieldEdit(mctx.owner('env', env.id), 'retrigger', on);
      });
    }
    const parts: EnvEntry = { mctx, env, i, controls, showDepth };
    if (drawn) this._mkDrawnControls(parts);
    else this._mkAdsrControls(parts);
    if (mctx.orphanReason('env', i, env)) this._markModOrphaned(entry, controls);
  }

  _mkEnvKnobs(this: PelmatraApp, { mctx, env, controls }: EnvEntry, knobs: readonly ModKnobRow[]): void {
    const row = createEl('div', { class: 'knobs-row lfo-knobs' }, controls);
    for (const knob of knobs) this._mkModKnob(row, mctx, 'env', env, knob);
  }

  /** The picture stands above the knobs, where no finger on them covers it. */
  _mkAdsrControls(this: PelmatraApp, parts: EnvEntry): void {
    const { mctx, env, controls, showDepth } = parts;
    const box = createEl('div', { class: 'env-curve-box' }, controls);
    const picture = this._renderAdsrShape(box, () => mctx.owner('env', env.id).live());
    const after = () => picture.want();
    this._mkEnvKnobs(parts, [{ field: 'depth', after: showDepth }, { field: 'velocity' }, { field: 'curve', after }]);
    this._mkEnvKnobs(
      parts,
      ['attack', 'decay', 'sustain', 'release'].map((field) => ({ field, after })),
    );
  }

  _mkDrawnControls(this: PelmatraApp, parts: EnvEntry): void {
    const { mctx, env, i, controls, showDepth } = parts;
    const owner = () => mctx.owner('env', env.id);
    const send = (field: keyof EnvDef, value: ParamValue | null) => this._modFieldEdit(owner(), field, value);
    const redraw = () => {
      mctx.rerender();
      this._refreshEnvEditor();
    };
    const mode = this._sbSelect(controls, 'Sustain', SUSTAIN_MODES, env.sustainMode ?? 'none', () => {
      this._pushUndo();
      send('sustainMode', mode.value === 'none' ? null : mode.value);
      redraw();
    });
    mctx.envCurve(createEl('div', { class: 'env-curve-box' }, controls), i, {});
    eventManager.on(textEl('button', 'sb-btn auto-clear-btn', 'Clear points', controls), 'click', () => {
      const points = owner().live()?.points ?? [];
      if (points.length <= 2) return;
      this._pushUndo();
      this._modPointsEdit(owner(), [points[0], points[points.length - 1]]);
      redraw();
    });
    this._sbCheck(controls, 'Sync to clock', mctx.domId('env-time-sync', i), env.timeSync === true, (on) => {
      this._pushUndo();
      env.timeSync = on;
      send('timeSync', on);
      redraw();
    });

    // Without a stored duration the curve plays as drawn, a second for its whole width.
    const asDrawn = Math.max(MSEG_TIME_MIN, env.points?.at(-1)?.t || 0.2);
    const after = () => this._envCurveRedraw();
    const start = { field: 'sustainStart', fallback: 0.5, after };
    const sustain: Readonly<Record<string, readonly ModKnobRow[]>> = {
      single: [{ ...start, label: 'S. Pos' }],
      loop: [start, { field: 'sustainLength', fallback: 0.5, after }],
    };
    this._mkEnvKnobs(parts, [
      { field: 'depth', after: showDepth },
      { field: 'velocity' },
      env.timeSync
        ? { field: 'timeSteps', label: 'Duration', fallback: MSEG_STEPS_DEFAULT }
        : { field: 'timeSecs', label: 'Duration', fallback: asDrawn },
      ...(sustain[env.sustainMode === 'pingpong' ? 'loop' : (env.sustainMode ?? '')] ?? []),
    ]);
  }

  /** The engine's picture of the envelope that `live` answers. `want` draws the shape it has at that moment. */
  _renderAdsrShape(this: PelmatraApp, box: HTMLElement, live: () => Shape | null): { readonly want: () => void } {
    let points = NO_POINTS;
    const editor = new CurveEditor(box, {
      className: 'env-adsr-shape',
      // Its axis is no even time.
      grid: false,
      shadeTo: () => 0,
      readOnly: true,
      getPoints: () => points,
    });
    const { svg } = editor;
    // The knobs beside it say the same.
    svg.setAttribute('aria-hidden', 'true');
    const ask = async (key: string, numbers: ShapeNumbers) => {
      const pairs = await this.engine.adsrShape(...numbers);
      if (!pairs) return null;
      const answer = Array.from({ length: pairs.length >> 1 }, (_, k) => ({ t: pairs[2 * k], v: pairs[2 * k + 1] }));
      this._adsrShapeRemember(key, Object.freeze(answer));
      return answer;
    };
    const want = shapeAsker(live, this._adsrShapeMemo, ask, (answer) => {
      points = answer;
      editor.redraw();
    });
    this._adsrShapes = [...this._adsrShapes.filter((shape) => shape.svg.isConnected), { svg, want }];
    want();
    return { want };
  }

  /** After every change of the store: a controller or an undo may have moved an envelope under its picture. */
  _adsrShapesSync(this: PelmatraApp): void {
    this._envCurveRedraw();
    this._adsrShapes = this._adsrShapes.filter(({ svg }) => svg.isConnected);
    for (const { want } of this._adsrShapes) want();
  }

  _adsrShapeRemember(this: PelmatraApp, key: string, points: readonly CurveNode[]): void {
    const memo = this._adsrShapeMemo;
    memo.delete(key);
    memo.set(key, points);
    if (memo.size > ADSR_SHAPE_MEMO) memo.delete(memo.keys().next().value ?? '');
  }
}

installMixin(AppEnvEditor);
