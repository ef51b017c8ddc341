// The bar of the app, and the ways in which the transport starts and stops. A start or stop that the engine made by
// itself is only mirrored: a command sent back would undo what the engine keeps for its next start.

import type { RemoteTransportEvent } from '../../vocabulary';
import { busyPlaying } from '../engine/busy';
import { installMixin, type PelmatraApp } from '../shell/app';
import { byId, type ElementId, eventManager, light, pressedAt } from '../ui';
import { trailOf } from './playhead';

export class AppTransport {
  /** Once, for the page's life. */
  _bindTransport(this: PelmatraApp): void {
    const presses = {
      'undo-btn': () => this._undo(),
      'redo-btn': () => this._redo(),
      'play-btn': () => this._play(),
      'record-btn': () => this._toggleRecord(),
      'stop-btn': () => this._stop(),
      'low-memory-badge': () => this._showLowMemoryDetails(),
      'dry-start-badge': () => this._dismissDryStartNotice(),
      'save-error-badge': () => this._showSaveErrorDetails(),
      'song-btn': () => this._setActiveView(this.activeView === 'song' ? 'sequencer' : 'song'),
      'settings-btn': () => {
        this._initAudio();
        this._setActiveView(this.activeView === 'settings' ? 'sequencer' : 'settings');
      },
      'sidebar-toggle': () => document.body.classList.toggle('sidebar-open'),
      'sidebar-overlay': () => this._closeSidebar(),
    } satisfies { readonly [Id in ElementId]?: () => void };
    for (const [id, pressed] of Object.entries(presses)) {
      eventManager.on(document.getElementById(id) ?? [], 'click', pressed);
    }
    this._bindSidebarHandle();
    this._bindSidebarCloseSwipe();
    this._bindAppMenu();
    this._watchSongSize();
  }

  _bindAppMenu(this: PelmatraApp): void {
    const menu = byId('app-menu');
    const button = byId('app-menu-btn');
    if (!menu || !button) return;
    let openedAt = 0;
    button.addEventListener('click', (event) => {
      event.stopPropagation();
      openedAt = event.timeStamp;
      if (menu.classList.contains('hidden')) this._renderAppMenu(menu);
      menu.classList.toggle('hidden');
    });
    document.addEventListener('click', (event) => {
      const { target } = event;
      // What surrounds the menu on the screen is a part of it. A finger that was down before means something else.
      const beside = target === menu || !menu.contains(target as Node);
      if (beside && !button.contains(target as Node) && pressedAt(event) > openedAt) menu.classList.add('hidden');
    });
  }

  /** Never moves the view: where the song goes on, and with which pattern, is the engine's choice. */
  _play(this: PelmatraApp): void {
    this._initAudio();
    if (this.playing || this._tellInsecure()) return;
    const song = this.songPlayMode && this.songArrangement.length > 0;
    this.playing = true;
    this._songPlaying = song;
    // What the first move to another pattern is told from.
    this._playingPattern = this._viewPattern;
    this._refreshAutoRecordArmed();
    this._songEntryRepeat = 0;
    this._beginEngineTransport(song);
    if (this.songViewActive) this._renderSongView();
  }

  /** The engine decides at the play edge whether to count in and to click, so all that it asks of goes first. */
  _beginEngineTransport(this: PelmatraApp, song: boolean): void {
    this._pushRecordConfig();
    this._pushMetronomeConfig();
    this._pushUiSelectionToNative();
    this.engine.transportPlay(0, song);
    this._startEnginePlayheadLoop();
    this._paintTransportButtons();
  }

  /** Every start and stop passes here. */
  _paintTransportButtons(this: PelmatraApp): void {
    busyPlaying(this.playing);
    light(byId('play-btn'), this.playing);
    byId('stop-btn')?.classList.toggle('active', !this.playing);
  }

  /** The second press silences everything. It carries a stop of its own, since `playing` is only what the view knows. */
  _stop(this: PelmatraApp): void {
    if (!this.playing) {
      this.engine.transportStopToTop();
      this._releaseAllLatched();
      this._pullTransport();
      return;
    }
    this.playing = false;
    this._refreshAutoRecordArmed();
    this.engine.transportStop();
    this._afterTransportStopped();
  }

  /** The same for every stop, whoever made it. The armed song and the armed record stay. */
  _afterTransportStopped(this: PelmatraApp, ringsOut = false): void {
    this._enginePlayheadActive = false;
    this._endAllRecordStrokes();
    this._songEntryRepeat = 0;
    this._songPlaying = false;
    this._playingPattern = null;
    this._pullTransport();
    this._refreshPatternSelect();
    this._padHighlightStep.fill(-1);
    if (!ringsOut) this.engine.allNotesOff();
    this._releaseAllLatched();
    this._paintTransportButtons();
    this._scheduleStepsAreaRender();
  }

  /** A start or a stop that has already happened. Music that came to its own end rings out, as it does in a file. */
  _onRemoteTransport(this: PelmatraApp, playing: boolean, ringsOut = false): void {
    if (playing === this.playing) return;
    this.playing = playing;
    if (playing) {
      this._pushRecordConfig();
      this._startEnginePlayheadLoop();
      this._paintTransportButtons();
    } else this._afterTransportStopped(ringsOut);
    this._refreshAutoRecordArmed();
  }

  /** From media keys and the card on a locked screen. */
  _onCardTransport(this: PelmatraApp, event?: RemoteTransportEvent | null): void {
    const playing = Boolean(event?.play);
    this._onRemoteTransport(playing);
    if (playing || !event?.top) return;
    // It was the second press of Stop, which also means something to a view that stood already.
    this._releaseAllLatched();
    this._pullTransport();
  }

  /** Safe to repeat: the engine may not be up yet, and only its own word counts that the subscription took. */
  _registerRemoteTransportListener(this: PelmatraApp): void {
    if (this._remoteTransportRegistered) return;
    this._remoteTransportRegistered =
      this.engine.setRemoteTransportListener((event) => this._onCardTransport(event)) === true;
  }

  /** The engine may play on while the page is loaded anew. Never starts anything. */
  _adoptEngineTransport(this: PelmatraApp): void {
    if (this.playing) return;
    this.engine.transportPlayhead((frame) => {
      const trail = trailOf(frame);
      if (!trail || this.playing) return;
      if (trail.playing !== 1) {
        this._pullTransport();
        return;
      }
      console.info('[transport] engine already playing at view start — adopting it');
      this._onRemoteTransport(true);
    });
  }

  /** A song ran off its end, or a chain came to one that stops. Only the song starts over. */
  _onEngineStoppedItself(this: PelmatraApp): void {
    if (!this.playing) return;
    const song = this._songPlaying;
    this._onRemoteTransport(false, true);
    if (song) this._setSongRow(null);
  }

  /** Left believing that it plays, the view would cue every pattern for a boundary that never comes. */
  _onEngineFailedToStart(this: PelmatraApp): void {
    console.error(
      '[transport] engine never confirmed Play — stream presumed dead; reverting to stopped. ' +
        "The engine's own log tells whether its stream was alive and whether it opened again.",
    );
    if (!this.playing) return;
    this._onRemoteTransport(false);
    // It may only have been late.
    this.engine.transportStop();
    this._resumeStream();
  }
}

installMixin(AppTransport);
