// How the engine comes up and gets its project, and what becomes of its stream while the app is left, shown again or
// set up anew. The engine owns the stream; the view only says what happened to the page.

import {
  type DeviceChangeEvent,
  INSECURE,
  type LiveFile,
  type PatternId,
  type ProjectLoad,
  UNFETCHED,
} from '../../vocabulary';
import { isInsecure, platform } from '../engine/platform';
import { installMixin, PelmatraApp } from '../shell/app';
import { byId } from '../ui/html';
import { afterPaint } from './after_paint';
import { type ProjectDocument, storedProject, takeLastWords } from './local_storage';

const SEED_BEAT_MS = 100;
const SEED_BEATS = 50;

/** The engine's word why it did not take a project. */
type Refusal = LiveFile | ProjectLoad;

/** A call that failed has installed nothing either, and must not leave the page waiting without a word. */
const failedCall = (failure: unknown) => ({ ok: false, detail: String(failure) });

export class AppAudio {
  /**
   * The engine comes up with the page, not with the first touch: its audio callback is also what takes MIDI in, which
   * would go unheard until then.
   */
  _bootAudioWhenReady(this: PelmatraApp): void {
    const host = platform();
    if (!host) return;
    this._wirePendingOpen();
    if (this.engine.ready) return;
    host.onReady(() => {
      this._tellInsecure();
      // A project without kits starts no seed poll, which would otherwise see to these two.
      this._registerStoreChangeListener();
      this._registerRemoteTransportListener();
      this._initAudio();
    });
  }

  /** Answers whether there can be no sound here, and says why. */
  _tellInsecure(this: PelmatraApp): boolean {
    if (isInsecure()) void this._reportAfterPaint('No sound here', INSECURE);
    return isInsecure();
  }

  /** Called by everything that needs the engine; free once it is up. */
  _initAudio(this: PelmatraApp): void {
    // A touch may come before the host has placed the engine on the page. Its ready event brings it up then.
    if (this.engine.ready || !globalThis.AudioEnginePlugin) return;
    this._readPlatform();
    this._stageAudioConfig();
    this.engine.setLfoQuality(this.lfoQuality);
    // Forgotten first, so that a value equal to the last one goes out too.
    this._lastKbHoldPushed = null;
    this._syncKbHoldToEngine();
    this._lastNoteVelocityPushed = null;
    this._syncNoteVelocityToEngine();
    this.engine.init();
    this._adoptEngineTransport();
    if (!this._deviceChangeWired) {
      this._deviceChangeWired = true;
      this.engine.addDeviceChangeListener((event) => this._onDeviceChange(event));
    }
    this._seedStore();
    this._afterStoreReconcile(() => this._applyKitNames(this._currentKit()));
  }

  /** Decides only how things are drawn that the platform owns, never what the view does. */
  _readPlatform(this: PelmatraApp): void {
    if (this._platformAsked) return;
    this._platformAsked = true;
    this.engine.deviceInfo().then((device) => {
      this._platform = typeof device.platform === 'string' ? device.platform : '';
      if (!this._onWeb()) return;
      this._fileStore.fixedRoots = true;
      if (this.activeView === 'settings') this._renderMidiSetup();
    });
  }

  _onWeb(this: PelmatraApp): boolean {
    return this._platform === 'web';
  }

  /** Before every opening of the stream, so that it opens on the picked output at once. */
  _stageAudioConfig(this: PelmatraApp): void {
    this.engine.setAudioOutputKey(this.audioDeviceKey);
    this.engine.setAudioConfig({
      perfMode: this.audioPerfMode,
      sharing: this.audioSharing,
      bufMult: this.audioBufMult,
      srHint: this.audioSrHint,
    });
  }

  /** Never writes the picked output: where the stream landed is not the user's choice. */
  _onDeviceChange(this: PelmatraApp, event: DeviceChangeEvent | null): void {
    if (!event) return;
    console.info(`audio routed to ${event.name || `device ${event.deviceId}`} (${event.type})`);
    // The rebuilt stream carried the transport along, and nothing polls a stopped one.
    if ((event.type === 'restart' || event.type === 'reacquired') && !this.playing) this._pullTransport();
    // Settings follows restarts by itself: an output that keeps dropping must not tear its panel down every time.
    if (event.type !== 'restart' && this.activeView === 'settings') this._renderMidiSetup();
  }

  /** Seeds the store as soon as the engine is on the page, and subscribes to its pushes: some five seconds of trying. */
  _bootSeedWhenReady(this: PelmatraApp, attempt: number): void {
    this._registerStoreChangeListener();
    this._registerRemoteTransportListener();
    if (globalThis.AudioEnginePlugin) this._seedStore();
    const done = this._storeSeeded && this._storeListenerRegistered && this._remoteTransportRegistered;
    if (!done && attempt < SEED_BEATS) setTimeout(() => this._bootSeedWhenReady(attempt + 1), SEED_BEAT_MS);
  }

  /** Once a page. Sends no edit of its own: an autosave must not replace a file that was merely unreadable. */
  _seedStore(this: PelmatraApp): void {
    if (this._storeSeeded) return;
    this._storeSeeded = true;
    this._reportLastExit();
    this._loadPendingIncident();
    this._installProjectAtBoot(this._loadedProject, (refusal) => {
      if (refusal) this._reportRefusedProject(refusal);
      else this._adoptInstalledSlot();
      // Behind the pull of the adoption: until then no kit has tracks to open.
      this._refreshFromStore(() => {
        this._openBootSidebar();
        this._scheduleStoreViewRefresh();
      });
    });
    afterPaint(() => {
      this._checkPendingOpen();
      this._askForPins();
    });
  }

  _reportRefusedProject(this: PelmatraApp, { detail, message }: Refusal): void {
    this._projectRefused = true;
    this._scheduleStepsAreaRender();
    console.error('[load] project rejected:', detail);
    afterPaint(() => {
      if (detail?.includes(UNFETCHED)) this._offerReload();
      else this._openAlertDialog('Could not load the project', message || 'This project could not be loaded.');
    });
  }

  /** The engine's script did not arrive: nothing has been said about the project. */
  async _offerReload(this: PelmatraApp): Promise<void> {
    const wanted = await this._openDialog<boolean>({
      title: 'The app did not load completely',
      message: 'Your project is untouched. Check the connection, then reload the page.',
      buttons: [{ label: 'Reload', class: 'knob-dialog-ok', value: true }],
      cancel: false,
    });
    if (wanted) PelmatraApp._reload();
  }

  /**
   * The engine's own file, unless the user wants another project in its place, else what the view has in hand, else the
   * engine's fresh project. A file that the engine cannot read ends it: with anything in its place, the next save would be
   * over that file.
   */
  async _installProjectAtBoot(
    this: PelmatraApp,
    fallback: ProjectDocument | null,
    done: (refusal?: Refusal) => void,
  ): Promise<void> {
    const load = (): Promise<LiveFile | null> => this.engine.persistLoad().catch(failedCall);
    let file = await load();
    const another = file?.error === 'restless' && !(await this._askToOpenAgain());
    if (file?.error === 'restless') file = another ? null : await load();
    const lastWords = takeLastWords();
    if (file && !file.ok) return done(file);
    if (file && file.source !== 'absent') {
      if (file.source === 'previous') this._reportFellBackToPrev();
      if (file.recovered) this._reportRecovered(file.recovered);
      this._reportDroppedFields(file.dropped);
      for (const edit of lastWords) this.engine.applyEdit(edit, () => {});
      return done();
    }
    // A project from the view's own storage stands in no file that the user has named.
    const own = storedProject() !== null;
    const text = JSON.stringify(another ? null : fallback);
    const loaded: ProjectLoad = await this.engine.loadProject(text, own).catch(failedCall);
    if (!loaded.ok) return done(loaded);
    this._reportDroppedFields(loaded.dropped);
    try {
      await this._migrateToStateFile();
    } finally {
      done();
    }
  }

  /** After a whole project took the place of another: the view moves to the pattern it was saved on. */
  _adoptInstalledSlot(this: PelmatraApp): void {
    this._refreshFromStore(() => {
      if (!this._adoptSlotFromMeta()) return;
      // The first pull brought the old pattern's cells.
      this._refreshFromStore(() => {
        this._resetStepCache();
        this._scheduleStepsAreaRender();
        this._refreshKitBar();
        this._refreshPatternSelect();
        this._scheduleStoreViewRefresh();
      });
    });
  }

  /** Once a page: opens the first track's sound, unless the user was faster. */
  _openBootSidebar(this: PelmatraApp): void {
    if (!this._bootSidebarPending) return;
    this._bootSidebarPending = false;
    if (this.selectedPad >= 0 || this.selectedStep >= 0) return;
    const first = this._trackIdAt(0);
    if (!first) {
      this.sidebarMode = 'pattern';
      this._scheduleSidebarRender();
      return;
    }
    this._padSidebarTabByTrack.set(first, 'voice');
    this._selectPad(first);
  }

  /** Only a phone lets an app play on behind another. */
  _applyBackgroundMode(this: PelmatraApp): void {
    globalThis.BackgroundAudioPlugin?.setMode(this.backgroundBehaviour);
  }

  /** The engine picks the moment: once the release of the Stop sent before has sounded out. */
  _schedulePauseStream(this: PelmatraApp): void {
    this.engine.requestStreamPause();
  }

  _resumeStream(this: PelmatraApp): void {
    this.engine.setStreamPaused(false);
    // A read while the stream stood gave up, and nothing polls a stopped transport.
    if (!this.playing) this._pullTransport();
  }

  /** Opens the stream anew with what Settings shows. The music goes on: the engine carries its transport over. */
  async _restartAudio(this: PelmatraApp): Promise<void> {
    const shown = { pattern: this._viewPattern };
    this._flushQueuedEdits();
    if (!this.engine.ready) {
      this._initAudio();
      this._restoreShownSlot(shown);
      return;
    }
    this._stageAudioConfig();
    // A failed call has reported itself; the view carries on as with a stream that did not open.
    await this.engine.restart().catch(() => 0);
    this._restoreShownSlot(shown);
    if (!this.playing) this._pullTransport();
  }

  /** A pattern removed meanwhile is not brought back. */
  _restoreShownSlot(this: PelmatraApp, shown: { readonly pattern: PatternId | null }): void {
    const pos = this.resolveId('pat', shown.pattern);
    if (pos !== null && shown.pattern !== this._viewPattern) this._setViewedSlot(pos, { follow: true });
    this._registerCurrentSlotViews();
    this._refreshFromStore(() => {
      this._refreshKitBar();
      this._refreshPatternSelect();
      this._scheduleStepsAreaRender();
    });
  }

  _refreshAudioDevices(this: PelmatraApp, done?: () => void): void {
    this.engine.audioOutputs((outputs) => {
      this._audioOutputs = outputs;
      done?.();
    });
  }

  /** Empty for the system's default output. */
  _selectedOutputLabel(this: PelmatraApp): string {
    const picked = this._audioOutputs?.selected;
    if (!picked?.key) return '';
    return `${picked.name ?? ''}${picked.label ? ` (${picked.label})` : ''}`;
  }

  /** Keeps the screen on. Refused on a hidden page or to save power; the next return to the page asks again. */
  async _requestWakeLock(this: PelmatraApp): Promise<void> {
    if (!this.keepDeviceAwake || this._wakeLock || !navigator.wakeLock) return;
    const lock = await navigator.wakeLock.request('screen').catch(() => null);
    if (!lock) return;
    // Another request may have been faster, or the wish withdrawn.
    if (this._wakeLock || !this.keepDeviceAwake) {
      lock.release();
      return;
    }
    this._wakeLock = lock;
    lock.addEventListener('release', () => {
      if (this._wakeLock === lock) this._wakeLock = null;
    });
  }

  _releaseWakeLock(this: PelmatraApp): void {
    const lock = this._wakeLock;
    this._wakeLock = null;
    lock?.release();
  }

  /**
   * After the screen was off the page can come back without a picture until something is painted, and a still page paints
   * nothing by itself. This changes one pixel that nobody sees.
   */
  _repaintAfterWake(): void {
    requestAnimationFrame(() => {
      if (document.visibilityState !== 'hidden') byId('wake-repaint')?.classList.toggle('flip');
    });
  }
}

installMixin(AppAudio);
