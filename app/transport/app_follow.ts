// The transport moves from pattern to pattern by itself. Each move is read from its frames, and the view goes along where
// the player wishes it. What sounds at the boundary is the engine's, and done before any of this runs.

import type { PatternId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { nextFrame } from '../store/next_frame';
import { patternToFollow } from './follow';

export class AppFollow {
  /** Only a move is followed: between moves the view stays where the player put it. */
  _engineFollowPattern(this: PelmatraApp, pattern: PatternId | null): void {
    if (!this.playing) return;
    // The engine may be an edit ahead of the view.
    const pos = this._patternPos(pattern);
    if (pos < 0 || pattern === this._playingPattern) return;
    this._playingPattern = pattern;
    this._heldFollow = this._viewHeld();
    if (!this._meetPlayingPattern()) this._followPlayingSlotAudio(pos);
  }

  /** Shows the playing pattern, unless something keeps the view elsewhere. True when the view moved. */
  _meetPlayingPattern(this: PelmatraApp): boolean {
    const target = patternToFollow({
      following: this.followPlaying,
      playing: this._playingPattern,
      shown: this._viewPattern,
      queued: this._queuedPattern,
      held: this._viewHeld(),
    });
    const pos = this._patternPos(target);
    if (pos < 0) return false;
    this._switchPatternDuringPlayback(pos);
    this._refreshPatternSelect();
    return true;
  }

  /** The view stays, and shows that it is not what plays. */
  _followPlayingSlotAudio(this: PelmatraApp, pos: number): void {
    if (!this._patternIdAt(pos)) return;
    this._refreshPatternSelect();
    this._updateStepHighlight();
  }

  _switchPatternDuringPlayback(this: PelmatraApp, pos: number): void {
    this._deselectStepIfEmpty();
    this.selectedStep = -1;
    const kitBefore = this._curKitId();
    // Held edits look up their kit as they leave.
    this._flushPadQueuedWrites();
    this._setViewedSlot(pos, { follow: true });
    if (this._curKitId() !== kitBefore && this.engine.ready) this._applyKitNames(this._currentKit());
    nextFrame(() => {
      this._resetStepCache();
      this._scheduleStepsAreaRender();
      this._refreshPatternSelect();
      this._refreshKitBar();
    });
    // Drawn before the pattern has landed, the panel would show a track without music.
    this._refreshFromStore(() => this._bringSidebarAlong());
  }

  /** A panel left as it was would edit the pattern that was left. A step may have been tapped meanwhile. */
  _bringSidebarAlong(this: PelmatraApp): void {
    if (this.sidebarMode === 'step' && this.selectedStep < 0) this.sidebarMode = 'pad';
    if (this.sidebarMode !== 'project') this._scheduleUnaskedSidebarRender();
  }

  /** A song position that a MIDI master sent while playing; the Pattern select says that a jump is due. */
  _engineFollowPendingLocate(this: PelmatraApp, locate: number): boolean {
    const beats = locate >= 0 ? locate / 100 : null;
    if (beats === this._pendingLocateBeats) return false;
    this._pendingLocateBeats = beats;
    this._refreshPatternSelect();
    return true;
  }

  _engineFollowSongRepeat(this: PelmatraApp, repeat: number): boolean {
    const pass = Math.max(repeat, 0);
    if (pass === this._songEntryRepeat) return false;
    this._songEntryRepeat = pass;
    return true;
  }
}

installMixin(AppFollow);
