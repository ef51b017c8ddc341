/**
 * The view's one engine object: the facade's actions, and what the view needs beside them. Bringing the stream up, any
 * number of subscribers to each push, previews once a frame, and a neutral answer while the facade is not there.
 */
import type {
  DeviceChangeEvent,
  LiveFile,
  ParamValue,
  ProjectLoad,
  RemoteTransportEvent,
  SamplePreviewState,
  SaveOutcome,
  StatsFrame,
} from '../../vocabulary';
import type { StreamSettings } from './audio_engine_plugin';
import { type Heard, toEach } from './call';
import { FrameQueue } from './frame_queue';
import { plugin } from './native_calls';
import { NativeLive } from './native_live';
import { NativePad } from './native_pad';
import { isInsecure, platform } from './platform';

export type { NativePad } from './native_pad';

/** A statistics frame with the rate it belongs to. Before the engine is there, load and latency are not known. */
export type EngineStats = { readonly sampleRate: number } & {
  readonly [K in keyof StatsFrame]?: StatsFrame[K] | null;
};

interface KitFxPreview {
  readonly kitId: string;
  readonly name: string;
  readonly value: ParamValue;
}

const ERROR_BAR = 'pelmatra-native-err';

/** Over a copy: a subscriber may redraw its panel, which takes its subscription off and on again. */
function fanOut<T>(listeners: readonly Heard<T>[], event: T): void {
  toEach([...listeners], (listener) => listener(event));
}

function removeFirst<T>(list: T[], item: T): void {
  const at = list.indexOf(item);
  if (at >= 0) list.splice(at, 1);
}

export class NativeAudioEngine extends NativeLive {
  /** Bring-up was sent. A stream that did not open leaves it true: the red bar tells. */
  ready = false;
  _initialised = false;
  readonly _pendingFxPreview = new FrameQueue<KitFxPreview>(() => this.flushKitFxPreviews());
  _cfg: Required<StreamSettings> = { perfMode: 'lowLatency', sharing: 'shared', bufMult: 2, srHint: 0 };
  readonly _deviceChangeListeners: Heard<DeviceChangeEvent>[] = [];
  readonly _statsListeners: Heard<EngineStats>[] = [];
  _lastStats: EngineStats | null = null;

  /** Set by the view: takes every value a knob client writes. */
  onPadParam?: (track: string, name: string, value: ParamValue) => void;
  /** Set by the view: whether any kit still holds the track. */
  hasTrack?: (track: string) => boolean;
  onSamplePreview: Heard<SamplePreviewState> | null = null;

  /** Before the facade is there nothing happens, and a later call still brings the engine up. */
  init(): void {
    const engine = plugin();
    if (this._initialised || !engine.init) return;
    this.ready = true;
    this._initialised = true;
    engine.configure?.(this._cfg);
    engine.init((opened, rate) => {
      if (!opened) return isInsecure() ? undefined : this.flash('Native audio init failed — no sound.');
      this.opened(rate);
      console.info(`Audio runs at ${rate} Hz`);
    });
    engine.setDeviceChangeListener?.((event) => {
      if (!event) return;
      if (event.sampleRate > 0) this.sampleRate = event.sampleRate;
      fanOut(this._deviceChangeListeners, event);
    });
    engine.setStatsListener?.((frame) => {
      if (!frame) return;
      this._lastStats = { sampleRate: this.sampleRate, ...frame };
      fanOut(this._statsListeners, this._lastStats);
    });
    engine.setSamplePreviewListener?.((state) => this.onSamplePreview?.(state));
  }

  private opened(rate: number): void {
    this.sampleRate = rate;
    if (typeof document !== 'undefined') document.getElementById(ERROR_BAR)?.remove();
  }

  reset(): void {
    plugin().shutdown?.();
    this.ready = false;
    this._initialised = false;
  }

  /** The engine warms up at its own start. */
  warmup(): void {}

  /** Stages settings; the next start or restart opens with them. */
  setAudioConfig(opts?: StreamSettings | null): void {
    if (!opts) return;
    const { perfMode, sharing, bufMult, srHint } = { ...this._cfg, ...opts };
    this._cfg = { perfMode, sharing, bufMult, srHint };
    plugin().configure?.(this._cfg);
  }

  /** Answers the new rate, 0 when the stream did not open again. */
  restart(): Promise<number> {
    return new Promise((resolve, reject) => {
      const engine = plugin();
      if (!engine.configure || !engine.restart) return resolve(0);
      const reopened = (rate: number) => {
        if (rate > 0) this.opened(rate);
        resolve(rate);
      };
      engine.configure(this._cfg, () => plugin().restart?.(reopened, reject), reject);
    });
  }

  setStreamPaused(paused: boolean): void {
    plugin().setStreamPaused?.(Boolean(paused));
  }

  setPersistPaused(paused: boolean): void {
    plugin().setPersistPaused?.(Boolean(paused));
  }

  getStats(callback: Heard<EngineStats>): void {
    const { getStats } = plugin();
    if (getStats) {
      getStats((frame) => callback({ sampleRate: this.sampleRate, ...frame }));
      return;
    }
    callback({
      sampleRate: this.sampleRate,
      framesPerBurst: 0,
      bufferSize: 0,
      actualPerf: 0,
      actualSharing: 0,
      actualChannels: 0,
      xrunCount: 0,
      actualDeviceId: 0,
      cpuPct: null,
      bufferCapacity: 0,
      streamRestartCount: 0,
      dacLeadMs: null,
    });
  }

  /** A panel that opens in mid-stream gets the last frame at once. */
  addStatsListener(cb: Heard<EngineStats>): void {
    if (typeof cb !== 'function') return;
    this._statsListeners.push(cb);
    if (this._lastStats) cb(this._lastStats);
  }

  removeStatsListener(cb: Heard<EngineStats>): void {
    removeFirst(this._statsListeners, cb);
  }

  addDeviceChangeListener(cb: Heard<DeviceChangeEvent>): void {
    if (typeof cb === 'function') this._deviceChangeListeners.push(cb);
  }

  removeDeviceChangeListener(cb: Heard<DeviceChangeEvent>): void {
    removeFirst(this._deviceChangeListeners, cb);
  }

  /** These three answer whether the registration took: at the view's start the facade is often not there yet. */
  setStoreChangeListener(cb: Heard<number>): boolean {
    const { setStoreChangeListener } = plugin();
    setStoreChangeListener?.(cb);
    return Boolean(setStoreChangeListener);
  }

  setRemoteTransportListener(cb: Heard<RemoteTransportEvent>): boolean {
    const { setRemoteTransportListener } = plugin();
    setRemoteTransportListener?.(cb);
    return Boolean(setRemoteTransportListener);
  }

  setMidiInputListener(cb: Heard<unknown>): boolean {
    const { setMidiInputListener } = plugin();
    setMidiInputListener?.(cb);
    return Boolean(setMidiInputListener);
  }

  /** A fresh client for the forms that edit this track. */
  pad(track: string): NativePad {
    return new NativePad(this, track);
  }

  previewKitFxParam(kitId: string, name: string, value: ParamValue): void {
    this._pendingFxPreview.put(`${kitId}\0${name}`, { kitId, name, value });
  }

  /** Also called before the edit that ends a drag, so that no preview can arrive behind it. */
  flushKitFxPreviews(): void {
    toEach(this._pendingFxPreview.takeAll(), ({ kitId, name, value }) => {
      plugin().previewKitFxParam?.(kitId, name, value);
    });
  }

  /** Counts as saved, unless it is a project that may stand in no file of the user's. */
  async loadProject(json: string, unsaved = false): Promise<ProjectLoad> {
    const { loadProject } = plugin();
    if (!loadProject) return { ok: true };
    return JSON.parse(await new Promise<string>((resolve, reject) => loadProject(json, unsaved, resolve, reject)));
  }

  saveProject(cb?: Heard<string | null>): Promise<string | null> {
    return new Promise((resolve, reject) => {
      const saved = (text: string | null) => {
        cb?.(text);
        resolve(text);
      };
      const { saveProject } = plugin();
      if (saveProject) saveProject(saved, reject);
      else saved(null);
    });
  }

  persistSave(verify: boolean, cb?: Heard<SaveOutcome>): Promise<SaveOutcome> {
    const { persistSave } = plugin();
    const absent = { ok: false, detail: 'no bridge' };
    return this._persistCall(persistSave && ((heard) => persistSave(Boolean(verify), heard)), cb, absent);
  }

  persistVerify(cb?: Heard<LiveFile | null>): Promise<LiveFile | null> {
    return this._persistCall(plugin().persistVerify, cb, null);
  }

  persistLoad(cb?: Heard<LiveFile | null>): Promise<LiveFile | null> {
    return this._persistCall(plugin().persistLoad, cb, null);
  }

  /** The callback runs in the turn the answer arrives, before anybody who awaits the promise. */
  private _persistCall<T>(
    send: ((heard: Heard<T>) => Promise<T>) | undefined,
    cb: Heard<T> | undefined,
    absent: T,
  ): Promise<T> {
    if (send) return send((answer) => cb?.(answer));
    cb?.(absent);
    return Promise.resolve(absent);
  }

  /** An error handler that can throw itself turns one failure into two. */
  crashReportView(message: string, location?: string, stack?: string): void {
    try {
      plugin().crashReportView?.(message, location, stack);
    } catch {
      // Nobody is left to tell.
    }
  }

  transportPlay(atTimeSec = 0, song = false): void {
    plugin().transportPlay?.(this.frames(atTimeSec), Boolean(song));
  }

  /** Null takes the cue back; deck -1 stays on the one that plays. */
  transportQueuePattern(pattern: string | null, deck?: number | null): void {
    plugin().transportQueuePattern?.(pattern, deck ?? -1);
  }

  /** The number that the playhead's `fence` reaches once all commands sent before have been applied; 0 = don't wait. */
  transportFence(): Promise<number> {
    return new Promise((resolve) => {
      const { transportFence } = plugin();
      if (transportFence) transportFence(resolve);
      else resolve(0);
    });
  }

  /** A bar over everything that lets every touch through. It reports, so it never fails. */
  flash(message: string): void {
    try {
      console.error(message);
      let bar = document.getElementById(ERROR_BAR);
      if (!bar) {
        bar = document.createElement('div');
        bar.id = ERROR_BAR;
        bar.style.cssText =
          'position:fixed;inset:0 0 auto;z-index:2147483647;pointer-events:none;' +
          'padding:4px 8px;background:#c00;color:#fff;font:12px monospace';
        document.body?.append(bar);
      }
      bar.textContent = message;
    } catch {
      // Without a page there is nowhere to show it.
    }
  }
}

if (platform()) {
  globalThis.AudioEngine = NativeAudioEngine;
  console.info('Engine class: NativeAudioEngine');
}
