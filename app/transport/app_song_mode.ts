// Song mode, and where the song stands. Armed is what the next Play starts; whether a song runs now, and which row it is
// on, the engine's frames say. The pointer is the engine's too: the view sends where it should go and shows where it is.

import type { RowId } from '../../vocabulary';
import { asView, installMixin, type PelmatraApp } from '../shell/app';
import { byId } from '../ui';
import { formatSongPos, SONG_POS_STEPS_PER_BEAT, SONG_POS_TIME_QUANTUM_MS } from './song_position';

export class AppSongMode {
  /** The row from which Play goes on, or the one that plays. */
  get _songPointer(): RowId | null {
    return asView(this)._transportField('pointer');
  }

  /** The row that a tap has queued for the end of the pass. */
  get _songQueuedRow(): RowId | null {
    return asView(this)._transportField('pending');
  }

  get _songIdx(): number {
    const view = asView(this);
    return Math.max(0, view._rowPos(view._songPointer));
  }

  get _songPendingIdx(): number {
    const view = asView(this);
    return view._rowPos(view._songQueuedRow);
  }

  /** Null stands for the first row. What becomes of it is the engine's choice, and shows in its frames. */
  _setSongRow(this: PelmatraApp, row: RowId | null): void {
    const place = row === null ? 0 : this._rowPos(row);
    if (place < 0) return;
    this.engine.transportSetSongPointer(this._rowIdAt(place));
    if (!this.playing) this._pullTransport();
  }

  /** What the bar shows of the armed mode. */
  _refreshSongModePlay(this: PelmatraApp): void {
    if (!this.playing) this._pullTransport();
    else if (this._transport) this._updateSongPosReadout(this._transport.posCenti, this._transport.posMs);
    byId('play-btn')?.classList.toggle('song-mode', this.songPlayMode);
  }

  /** The pattern that sounds plays on, without what its row has laid over it. The one on the screen comes next. */
  _leaveSongModeWhilePlaying(this: PelmatraApp): void {
    this._songPlaying = false;
    this._songEntryRepeat = 0;
    this.engine.transportLeaveSongMode();
    if (this._playingPattern && this._playingPattern !== this._viewPattern) {
      this.engine.transportQueuePattern(this._viewPattern);
    }
    this._refreshPatternSelect();
    this._updateStepHighlight();
  }

  /** Marks the rows on the screen and never rebuilds them: somebody may be typing in one. */
  _paintSongPointer(this: PelmatraApp): void {
    const rows = byId('song-view')?.querySelectorAll('.song-row:not(.song-thead)') ?? [];
    // The table is one render behind the arrangement, and that render paints them.
    if (rows.length !== this.songArrangement.length) return;
    const { _songIdx: current, _songPendingIdx: pending, _songPlaying: playing } = this;
    rows.forEach((row, place) => {
      const live = place === current && playing;
      row.classList.toggle('song-row-active', live);
      row.classList.toggle('song-row-cued', place === current && !playing);
      row.classList.toggle('song-row-pending', place === pending);
      const pass = row.querySelector('.song-cue-rep');
      const text = live ? String(Math.trunc(this._songEntryRepeat) + 1) : '';
      if (pass && pass.textContent !== text) pass.textContent = text;
    });
  }

  /** Anything but two numbers from 0 up is no position. */
  _updateSongPosReadout(this: PelmatraApp, posCenti: unknown, posMs: unknown): void {
    const readout = byId('song-pos-display');
    if (!readout) return;
    const told = typeof posCenti === 'number' && typeof posMs === 'number' && posCenti >= 0 && posMs >= 0;
    if (!told || !(this.songPlayMode || this._songPlaying)) {
      if (this._songPosStep === null) return;
      this._songPosStep = null;
      this._songPosTenth = null;
      readout.textContent = '';
      readout.classList.add('hidden');
      return;
    }
    const beats = posCenti / 100;
    const step = Math.floor(beats * SONG_POS_STEPS_PER_BEAT);
    const tenth = Math.floor(posMs / SONG_POS_TIME_QUANTUM_MS);
    if (step === this._songPosStep && tenth === this._songPosTenth) return;
    this._songPosStep = step;
    this._songPosTenth = tenth;
    readout.textContent = formatSongPos(beats, posMs);
    readout.classList.remove('hidden');
  }
}

installMixin(AppSongMode);
