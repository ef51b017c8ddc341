// The level of the selected track's own chain, on top of its voice form. The meter runs as long as one is on the page.

import type { TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { createEl, paintVu, vuHoldStep } from '../ui';

export class AppTrackMeter {
  _mountVuMeter(this: PelmatraApp, parent: Element): HTMLElement {
    const row = createEl('div', { class: 'sb-vu-row' }, parent);
    const meter = createEl('div', { class: 'sb-vu', 'aria-hidden': 'true' }, row);
    this._paintVu();
    this._startVuLoop();
    return meter;
  }

  _startVuLoop(this: PelmatraApp): void {
    if (this._vuLoopActive) return;
    this._vuLoopActive = true;
    const frame = () => {
      this._vuLoopActive = this._paintVu();
      if (!this._vuLoopActive) return;
      const track = this._selTrack;
      if (track) {
        this._vuPoll.tick(
          performance.now(),
          (answered) => this.engine.padPeak(track, answered),
          (peak) => this._onVuPeak(peak, track),
        );
      }
      requestAnimationFrame(frame);
    };
    requestAnimationFrame(frame);
  }

  /** An answer may be late: the level of the track before is nobody's business any more. */
  _onVuPeak(this: PelmatraApp, peak: number, track: TrackId | null = this._selTrack): void {
    if (track !== this._selTrack) return;
    this._vuPeak = Number.isFinite(peak) ? Math.max(peak, 0) : 0;
    this._paintVu();
  }

  /** False when there is no meter on the page. */
  _paintVu(this: PelmatraApp): boolean {
    const meter = document.querySelector<HTMLElement>('.sb-vu');
    if (!meter) return false;
    // The sidebar is redrawn often, and only another track starts from silence.
    if (this._vuPad !== this._selTrack) {
      this._vuPad = this._selTrack;
      this._vuPeak = 0;
      this._vuState = { hold: 0 };
    }
    paintVu(meter, vuHoldStep(this._vuState, this._vuPeak, performance.now()));
    // Shown once: from here it falls until the next answer.
    this._vuPeak = 0;
    return true;
  }
}

installMixin(AppTrackMeter);
