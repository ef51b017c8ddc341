// What the sample editor's toolbar and surfaces do: the dry sound held on Play or tapped on the wave, a table's frame size,
// and the window moved by the strip.

import { installMixin, type PelmatraApp } from '../shell/app';
import { claimTouches, eventManager, type SelectButton } from '../ui';
import { oscFrameOptions } from './sample_words';
import { sampleSurfaceBox } from './surface';
import { sampleOnsetNear } from './wave';
import { holdPointer, SAMPLE_TRANSIENT_PX, WaveTouch } from './wave_touch';

export class AppSampleGestures {
  _mkSampleFrameSelect(this: PelmatraApp, host: Element): SelectButton {
    const size = this._sampleEditTarget()?.cycle ?? 0;
    const changed = () => {
      const t = this._sampleEditTarget();
      const picked = Number(select.value);
      if (!t?.cycle || picked === t.cycle) return;
      this._sampleEditCtx(t).checkpoint();
      this.engine.pad(t.track).setParam(`${t.pfx}Frame`, picked);
      this._renderSidebarAfterEdit();
    };
    const select = this._sbSelect(host, 'Frame', oscFrameOptions(size), size, changed, { id: 'sample-edit-frame' });
    return select;
  }

  /** Sounds for as long as the finger that pressed it stays. */
  _bindSampleAuditionPlay(this: PelmatraApp, btn: HTMLButtonElement): void {
    eventManager.on(btn, 'pointerdown', (event) => {
      event.preventDefault();
      const open = this._sampleEditState;
      if (!open || this._sampleAuditionHeld !== null) return;
      holdPointer(btn, event.pointerId);
      this._sampleAuditionHeld = event.pointerId;
      this._sampleAuditionSent = true;
      btn.classList.add('pressed');
      void this.engine.sampleAuditionStart(open.track, open.osc - 1);
    });
    const letGo = (event: PointerEvent) => {
      if (event.pointerId !== this._sampleAuditionHeld) return;
      btn.classList.remove('pressed');
      this._sampleAuditionLetGo();
    };
    for (const name of ['pointerup', 'pointercancel', 'lostpointercapture', 'pointerleave'] as const) {
      eventManager.on(btn, name, letGo);
    }
    // No click, focus or emulated mouse press comes of it.
    for (const name of ['touchstart', 'mousedown']) eventManager.on(btn, name, (event) => event.preventDefault());
  }

  /** Cuts a tap's play too. */
  _sampleAuditionLetGo(this: PelmatraApp): void {
    if (this._sampleAuditionHeld === null) return;
    this._sampleAuditionHeld = null;
    this._sampleAuditionSent = false;
    this.engine.sampleAuditionStop();
  }

  /** From `x` pixels into a wave `W` wide, or from the onset just before. */
  _sampleTapPlay(this: PelmatraApp, x: number, W: number): void {
    const t = this._sampleEditTarget();
    const win = this._sampleEditWindow(t);
    if (!t || !win || t.cycle > 0) return;
    const perPx = (win.b - win.a) / W;
    const tapped = Math.min(t.frames, Math.max(0, win.a + x * perPx));
    const onset =
      this._sampleEditSnap === 'transient' &&
      sampleOnsetNear(this._sampleOnsetsFor(t) ?? [], tapped, SAMPLE_TRANSIENT_PX * perPx, true);
    this._sampleAuditionSent = true;
    void this.engine.sampleAuditionStartAt(t.track, t.osc - 1, Math.round(onset ? onset.frame : tapped));
  }

  _bindSampleWave(this: PelmatraApp, svg: SVGSVGElement): void {
    new WaveTouch(this, svg);
  }

  /** Carries the window under the finger, and never zooms. */
  _bindSampleStrip(this: PelmatraApp, svg: SVGSVGElement): void {
    let held: number | null = null;
    const follow = ({ clientX }: PointerEvent) => {
      const t = this._sampleEditTarget();
      const win = this._sampleEditWindow(t);
      if (!t || !win) return;
      const { left, width } = sampleSurfaceBox(svg);
      const span = win.b - win.a;
      this._sampleEditSetWindow(t, ((clientX - left) / width) * t.frames - span / 2, span);
    };
    claimTouches(svg);
    eventManager.on(svg, 'pointerdown', (event) => {
      event.preventDefault();
      if (held !== null) return;
      held = event.pointerId;
      holdPointer(svg, event.pointerId);
      follow(event);
    });
    eventManager.on(svg, 'pointermove', (event) => event.pointerId === held && follow(event));
    for (const name of ['pointerup', 'pointercancel'] as const) {
      eventManager.on(svg, name, ({ pointerId }) => {
        if (pointerId === held) held = null;
      });
    }
  }
}

installMixin(AppSampleGestures);
