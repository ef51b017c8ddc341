// A marker under a finger. It writes its own control through the gesture of the form's knobs, so it is heard, recorded and
// undone like one. Where it is to stand on a zero crossing the engine is asked, once a frame, for the newest place.

import type { TrackId } from '../../vocabulary';
import { ccMapRange } from '../midi/cc_range';
import { installMixin, type PelmatraApp } from '../shell/app';
import { inNameOf, Knob, type KnobHooks } from '../ui';
import type { SampleTarget } from './app_sample_editor';
import { type MarkId, markUnder, sampleMarks, sampleMarkValue } from './marks';
import { sampleNextFrame } from './peaks_asker';
import { type Stretch, sampleOnsetNear } from './wave';

/** A place on its way to the nearest zero crossing. */
interface Crossing {
  readonly track: TrackId;
  /** From 0. */
  readonly osc: number;
  readonly f: number;
  readonly maxDist: number;
}

export interface MarkDrag {
  readonly id: MarkId;
  write: { readonly apply: (value: number) => void; readonly hooks: KnobHooks } | null;
  /** Counts crossings asked for and places taken without asking. */
  snapAsked: number;
  /** What the count was when the marker last moved. */
  snapLanded: number;
  snapWant: Crossing | null;
  snapArmed: boolean;
  /** The finger is up, and the last crossing is still out. */
  releasing: boolean;
  done: boolean;
}

export const markDrag = (id: MarkId): MarkDrag => ({
  id,
  write: null,
  snapAsked: 0,
  snapLanded: 0,
  snapWant: null,
  snapArmed: false,
  releasing: false,
  done: false,
});

export class AppSampleMarks {
  /** The marker that a press takes, `x` pixels into a surface `W` wide. */
  _sampleMarkAt(t: SampleTarget, win: Stretch, x: number, W: number): MarkId | null {
    if (t.cycle > 0) return null;
    const { marks } = sampleMarks(t.val, t.pfx, t.frames);
    const px = W / (win.b - win.a);
    return markUnder(
      marks.map(({ id, frame }) => ({ id, at: (frame - win.a) * px })),
      x,
    );
  }

  /** Whether it may: a lane that owns the value keeps it, as it does a knob. */
  _sampleMarkBegin(this: PelmatraApp, g: MarkDrag, t: SampleTarget): boolean {
    const { key } = this._sampleMarkControl(t, g.id);
    const ctx = this._sampleEditCtx(t);
    if (ctx.laneLocked(key) && !this._isLiveRecording()) return false;
    g.write = this._voiceParamGesture(ctx, key);
    g.write.hooks.onGrab?.();
    inNameOf(g, () => g.write?.hooks.onBeforeChange?.());
    this._sampleEditDrag = g;
    return true;
  }

  /** The finger is at frame `f`. `maxDist` is how far a crossing may lie, `reach` an onset. */
  _sampleMarkMove(this: PelmatraApp, g: MarkDrag, t: SampleTarget, f: number, maxDist: number, reach: number): void {
    const snap = this._sampleEditSnap;
    if (snap === 'off') {
      this._sampleMarkPlaceNow(g, f);
      return;
    }
    // An onset is a crossing already.
    const onset = snap === 'transient' && sampleOnsetNear(this._sampleOnsetsFor(t) ?? [], f, reach);
    if (onset) {
      this._sampleMarkPlaceNow(g, onset.frame);
      return;
    }
    g.snapWant = { track: t.track, osc: t.osc - 1, f, maxDist };
    if (g.snapArmed) return;
    g.snapArmed = true;
    sampleNextFrame(() => {
      g.snapArmed = false;
      void this._sampleMarkSnap(g);
    });
  }

  async _sampleMarkSnap(this: PelmatraApp, g: MarkDrag): Promise<void> {
    const want = g.snapWant;
    if (!want || g.done) return;
    g.snapWant = null;
    const number = ++g.snapAsked;
    const { track, osc, f, maxDist } = want;
    const crossing = await this.engine.sampleZeroCrossing(track, osc, f, maxDist).catch(() => null);
    if (number !== g.snapAsked) return;
    g.snapLanded = number;
    this._sampleMarkPlace(g, crossing ?? f);
    if (g.releasing) this._sampleMarkEnd(g);
  }

  /** A crossing still out would move the marker back, so it counts no more. */
  _sampleMarkPlaceNow(this: PelmatraApp, g: MarkDrag, f: number): void {
    g.snapWant = null;
    g.snapLanded = ++g.snapAsked;
    this._sampleMarkPlace(g, f);
  }

  _sampleMarkPlace(this: PelmatraApp, g: MarkDrag, f: number): void {
    const t = g.done ? null : this._sampleEditTarget();
    const value = t && sampleMarkValue(g.id, f, t.val, t.pfx, t.frames);
    if (value !== null) inNameOf(g, () => g.write?.apply(value));
  }

  _sampleMarkRelease(this: PelmatraApp, g: MarkDrag): void {
    void this._sampleMarkSnap(g);
    if (g.snapAsked === g.snapLanded) this._sampleMarkEnd(g);
    else g.releasing = true;
  }

  /** Every drag ends here, once: lifted, or with the surface gone from under it. */
  _sampleMarkEnd(this: PelmatraApp, g: MarkDrag): void {
    if (g.done) return;
    g.done = true;
    if (this._sampleEditDrag === g) this._sampleEditDrag = null;
    g.write?.hooks.onRelease?.();
    this._renderSidebarAfterEdit();
  }

  /** The dialog of the marker's knob, wherever that knob is. */
  _openSampleMarkDialog(this: PelmatraApp, id: MarkId): void {
    const t = this._sampleEditTarget();
    if (!t) return;
    const { key, label, opts } = this._sampleMarkControl(t, id);
    const ctx = this._sampleEditCtx(t);
    const { apply, hooks } = this._voiceParamGesture(ctx, key);
    Knob.openValueDialog({
      title: label,
      get value() {
        return Math.min(1, Math.max(0, Number(ctx.valueNow(key)) || 0));
      },
      min: 0,
      max: 1,
      decimals: opts.decimals,
      units: opts.units,
      readOnly: ctx.laneLocked(key) && !this._isLiveRecording(),
      ccConfig: ctx.ccConfig(key, ...ccMapRange(0, 1)),
      onBeforeChange: hooks.onBeforeChange,
      onRelease: () => {
        hooks.onRelease?.();
        this._renderSidebarAfterEdit();
      },
      set: (value) => apply(Number(value)),
    });
  }
}

installMixin(AppSampleMarks);
