// The meters and notices of the navigation bar. All are drawn from the engine's readings alone, each time anew; the
// engine sends statistics only when a reading moved, so nothing here runs a timer.

import type { TrackId } from '../../vocabulary';
import type { EngineStats } from '../engine/audio_native';
import { installMixin, PelmatraApp } from '../shell/app';
import type { MemoryView } from '../store/views';
import { byId } from '../ui/html';
import { paintVu, vuHoldStep } from '../ui/tables/vu';
import { loadColor, memMeter, noteXruns, xrunSummary } from './meters';
import {
  dryStartDetail,
  dryStartMessage,
  dryStartNotice,
  dryStartsOf,
  lowMemoryDetail,
  lowMemoryMessage,
} from './notices';

export class AppHealth {
  _startCpuMonitor(this: PelmatraApp): void {
    const meter = byId('cpu-display');
    if (!meter) return;
    this.engine.addStatsListener((frame) => {
      this._paintMemMeter(frame);
      if (typeof frame.cpuPct !== 'number') {
        meter.textContent = '--';
        meter.style.setProperty('--cpu', '0%');
        return;
      }
      const load = Math.min(Math.max(frame.cpuPct, 0), 100);
      meter.textContent = `${Math.round(load)}%`;
      meter.style.setProperty('--cpu', `${load}%`);
      meter.style.setProperty('--cpu-color', loadColor(load));
    });
  }

  _paintMemMeter(frame: EngineStats): void {
    const meter = byId('mem-display');
    const memory = memMeter(frame);
    meter?.classList.toggle('hidden', !memory);
    if (!meter || !memory) return;
    meter.textContent = memory.text;
    meter.style.setProperty('--mem-ours', `${memory.ours}%`);
    meter.style.setProperty('--mem-usable', `${memory.usable}%`);
    meter.style.setProperty('--mem-color', memory.color);
  }

  /** Paints every frame, so that the bar falls smoothly between the engine's answers. */
  _startMasterVuLoop(this: PelmatraApp): void {
    if (this._masterVuActive) return;
    this._masterVuActive = true;
    const ask = (answered: (peak: number) => void) => this.engine.masterPeak(answered);
    const heard = (peak: number) => this._onMasterVuPeak(peak);
    const frame = () => {
      this._masterVuActive = this._paintMasterVu();
      if (!this._masterVuActive) return;
      this._masterVuPoll.tick(performance.now(), ask, heard);
      requestAnimationFrame(frame);
    };
    requestAnimationFrame(frame);
  }

  /** False when there is no meter on the page any more. */
  _paintMasterVu(this: PelmatraApp): boolean {
    const meter = byId('master-vu');
    if (!meter) return false;
    paintVu(meter, vuHoldStep(this._masterVuState, this._masterVuPeak, performance.now()));
    // Shown once: from here it falls until the next answer.
    this._masterVuPeak = 0;
    return true;
  }

  _onMasterVuPeak(this: PelmatraApp, peak: number): void {
    this._masterVuPeak = Math.max(peak, 0);
    this._paintMasterVu();
  }

  /** Whether or not a screen shows it: a problem is often reported minutes after it was heard. */
  _startXrunTelemetry(this: PelmatraApp): void {
    this.engine.addStatsListener(({ xrunCount }) => {
      if (typeof xrunCount === 'number') this._noteXrunSample(xrunCount);
    });
  }

  _noteXrunSample(this: PelmatraApp, count: number): void {
    noteXruns(this._xrunWindow, performance.now(), count, PelmatraApp.XRUN_WINDOW_MS);
  }

  _xrunWindowSummary(this: PelmatraApp): ReturnType<typeof xrunSummary> {
    return xrunSummary(this._xrunWindow);
  }

  _startDryStartWatch(this: PelmatraApp): void {
    this.engine.addStatsListener((frame) => {
      const dry = dryStartsOf(frame);
      if (!dry) return;
      this._dryStats = dry;
      const total = this._dryStartTotal();
      if (total > this._dryWarnedTotal) {
        this._dryWarnedTotal = total;
        console.warn(`[dry] ${this._dryStartNotice()} insert=${dry.insert} post=${dry.post}`);
      }
      this._refreshDryStartUi();
    });
  }

  _dryStartTotal(this: PelmatraApp): number {
    return this._dryStats ? this._dryStats.insert + this._dryStats.post : 0;
  }

  _dryStartNotice(this: PelmatraApp): string {
    return dryStartNotice(this._dryStartTotal(), this._trackInKit(this._dryStats?.pad ?? null));
  }

  _dryStartDetail(this: PelmatraApp): string {
    return dryStartDetail(this._dryStats);
  }

  /** A track by name, in whichever kit it sits; null when none holds it. */
  _trackInKit(this: PelmatraApp, track: TrackId | null): string | null {
    const name = this._trackName(track);
    const kit = this._trackHome(track)?.kit.name;
    return name && kit ? `${name} in ${kit}` : name;
  }

  /** Shown until the user has seen this many; the next dry start brings it back. */
  _refreshDryStartUi(this: PelmatraApp): void {
    const badge = byId('dry-start-badge');
    if (!badge) return;
    const shows = this._dryStartTotal() > this._dryDismissedTotal;
    if (shows) badge.textContent = this._dryStartNotice();
    badge.classList.toggle('hidden', !shows);
  }

  async _dismissDryStartNotice(this: PelmatraApp): Promise<void> {
    const notice = this._dryStartNotice();
    this._dryDismissedTotal = this._dryStartTotal();
    this._refreshDryStartUi();
    if (!this._dryStats) return;
    await this._openAlertDialog('An effect ran dry', dryStartMessage(notice, this._dryStats));
  }

  /** Tracks that may play fewer notes at once than their settings say. */
  _lowMemoryTracks(this: PelmatraApp): MemoryView['ceilings'] {
    const memory = this._snap('memory');
    return memory?.ceilingOn && Array.isArray(memory.ceilings) ? memory.ceilings : [];
  }

  _lowMemoryTrackName(this: PelmatraApp, track: TrackId): string {
    return this._trackInKit(track) ?? 'a track';
  }

  _lowMemoryDetail(this: PelmatraApp, tracks: MemoryView['ceilings']): string {
    return lowMemoryDetail(tracks, (track) => this._lowMemoryTrackName(track));
  }

  _lowMemoryLine(this: PelmatraApp, tracks: MemoryView['ceilings']): string {
    return `Polyphony ceiling: ${this._lowMemoryDetail(tracks)}`;
  }

  /** The badge, and the line in Settings while that screen is up. */
  _refreshLowMemoryUi(this: PelmatraApp): void {
    const tracks = this._lowMemoryTracks();
    for (const id of ['low-memory-badge', 'low-memory-info-row'] as const) {
      byId(id)?.classList.toggle('hidden', tracks.length === 0);
    }
    const line = byId('low-memory-info');
    if (line) line.textContent = tracks.length > 0 ? this._lowMemoryLine(tracks) : '';
  }

  _showLowMemoryDetails(this: PelmatraApp): Promise<void> {
    return this._openAlertDialog('Low memory', lowMemoryMessage(this._lowMemoryDetail(this._lowMemoryTracks())));
  }
}

installMixin(AppHealth);
