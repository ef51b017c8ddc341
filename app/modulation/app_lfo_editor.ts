// One LFO in the Modulators section. The definition it is handed is its own copy: a handler writes there what it sends,
// so that the knobs drawn anew show it.

import { divisionSteps, type LfoDef } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, eventManager, LFO_SYNC_DIVISIONS } from '../ui';
import type { Draft, ModulatorContext } from './modulators';

const WAVES = [
  ['sine', 'Sine'],
  ['triangle', 'Triangle'],
  ['square', 'Square'],
  ['saw', 'Saw'],
  ['random', 'Random'],
  ['drift', 'Drift'],
] as const;
/** Seconds of a cycle. */
const PERIOD_MIN = 0.05;
const PERIOD_MAX = 30;
const DIVISION_DEFAULT = '1/4';

export class AppLfoEditor {
  _renderModLfoEntry(
    this: PelmatraApp,
    container: HTMLElement,
    mctx: ModulatorContext,
    lfo: Draft<LfoDef>,
    i: number,
    ordinal: number,
  ): void {
    const { entry, controls, showDepth } = this._mkModEntry(container, mctx, 'lfo', lfo, ordinal);
    const send = (field: keyof LfoDef, value: string | boolean) => {
      this._modFieldEdit(mctx.owner('lfo', lfo.id), field, value);
      // The store may change more with it: drift leaves the clock.
      this._afterStoreReconcile(() => this._remarkOrphans(container, mctx));
    };
    const drawKnobs = () => this._drawLfoKnobs(knobs, mctx, lfo, showDepth);
    /** A choice that has the knobs drawn anew: they show what a controller has turned meanwhile. */
    const begin = () => {
      this._pushUndo();
      Object.assign(lfo, mctx.liveDef('lfo', lfo.id));
    };
    /** The store does the same when the edit lands: the LFO goes on at its pace. */
    const leaveClock = () => {
      if (lfo.syncToClock) lfo.speed = divisionSteps(lfo.syncDiv) * this._stepSeconds();
      lfo.syncToClock = false;
    };

    const type = this._sbSelect(controls, 'Type', mctx.lfoTypes(lfo), lfo.type, () => {
      begin();
      lfo.type = type.value;
      drawKnobs();
      send('type', lfo.type);
    });
    const wave = this._sbSelect(controls, 'Wave', WAVES, lfo.wave || 'sine', () => {
      begin();
      lfo.wave = wave.value;
      if (lfo.wave === 'drift') leaveClock();
      showSync();
      drawKnobs();
      send('wave', lfo.wave);
    });
    const sync = this._sbCheck(controls, 'Sync to clock', mctx.domId('lfo-sync', i), lfo.syncToClock, (on) => {
      begin();
      if (on) lfo.syncDiv ||= DIVISION_DEFAULT;
      else leaveClock();
      lfo.syncToClock = on;
      drawKnobs();
      send('syncToClock', on);
    });
    /** Drift wanders without a cycle that could follow a clock. */
    const showSync = () => {
      const drifts = lfo.wave === 'drift';
      sync.disabled = drifts;
      sync.checked = lfo.syncToClock && !drifts;
      sync.parentElement?.classList.toggle('disabled', drifts);
    };
    const knobs = createEl('div', { class: 'knobs-row lfo-knobs' }, controls);
    showSync();
    drawKnobs();
    if (mctx.orphanReason('lfo', i, lfo)) this._markModOrphaned(entry, controls);
  }

  /** The knobs that the LFO has in its present form. Never runs while one of them is turned. */
  _drawLfoKnobs(
    this: PelmatraApp,
    row: HTMLElement,
    mctx: ModulatorContext,
    lfo: Draft<LfoDef>,
    showDepth: () => void,
  ): void {
    eventManager.clean(row);
    row.replaceChildren();
    const drifts = lfo.wave === 'drift';
    const place = (field: keyof LfoDef) => ({ track: mctx.track, isEnv: false, id: lfo.id, field });
    const send = (field: keyof LfoDef, value: string | number) => {
      this._modFieldEdit(mctx.owner('lfo', lfo.id), field, value);
    };
    if (lfo.syncToClock && !drifts) {
      const pick = (label: string) => {
        lfo.syncDiv = label;
        send('syncDiv', label);
      };
      const opts = { values: LFO_SYNC_DIVISIONS, ...this._modKnobUndo() };
      const last = LFO_SYNC_DIVISIONS.length - 1;
      mctx.knob(row, 'Speed', 0, last, lfo.syncDiv || DIVISION_DEFAULT, pick, opts, place('syncDiv'));
    } else {
      // A rate to the player, so that clockwise is faster; a period to the store.
      const turn = (rate: number) => {
        lfo.speed = 1 / Math.max(rate, 1e-6);
        send('speed', lfo.speed);
      };
      const period = Math.min(PERIOD_MAX, Math.max(PERIOD_MIN, lfo.speed || 1));
      const opts = { log: true, decimals: 2, ...this._modKnobUndo() };
      const label = drifts ? 'Wander' : 'Speed (Hz)';
      mctx.knob(row, label, 1 / PERIOD_MAX, 1 / PERIOD_MIN, 1 / period, turn, opts, place('speed'));
    }
    if (lfo.type !== 'hold' && !drifts) {
      const label = lfo.wave === 'random' ? 'Glide' : 'Offset';
      this._mkModKnob(row, mctx, 'lfo', lfo, { field: 'offset', label });
    }
    this._mkModKnob(row, mctx, 'lfo', lfo, { field: 'depth', after: showDepth });
  }
}

installMixin(AppLfoEditor);
