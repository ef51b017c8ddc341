// Voices and patterns as files of their own. Each flow names its track or pattern by id: whatever moves while the user
// browses, it acts on what its menu showed.

import type { PatternId, TrackId, VoicePreview } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { voiceNameFromFile } from '../shell/file_kinds';
import { patternLabel } from '../store/compose';
import { FileBrowser } from './file_browser';

export class AppVoiceFiles {
  /** The file's name becomes the voice's: that is how the browser will show it. The track keeps its own. */
  async _padExport(this: PelmatraApp, track: TrackId): Promise<void> {
    const label = this._voiceLabel(track);
    if (label === null) {
      this._emitMissed('fileSave', 'track', track);
      return;
    }
    const release = this._holdViewForBrowser();
    try {
      const saved = await this._fsExport('voice', 'Save Voice', label, track);
      const name = voiceNameFromFile(saved?.name);
      if (!name || !this._trackHome(track) || this._homePad(track)?.voiceName === name) return;
      this._pushUndo();
      this._emitTrackEdit('setVoiceName', track, { name });
      this._renderVoiceAfterEdit();
    } finally {
      release();
    }
  }

  _renderVoiceAfterEdit(this: PelmatraApp): void {
    this._renderAfterEdit(() => {
      this._scheduleSidebarRender();
      this._refreshKitBar();
    });
  }

  /** The engine auditions on the kit on screen, so the browser opens over the menu's own pattern. */
  async _loadVoiceOnto(this: PelmatraApp, pattern: PatternId | null, track: TrackId, done?: () => void): Promise<void> {
    if (pattern !== this._viewPattern) {
      // The menu hangs on the sound's tab, and the steps that would choose it may not be here yet.
      this._padSidebarTabByTrack.set(track, 'voice');
      // The music has gone on under the menu: the view goes after it once the browser has closed.
      this._heldFollow = true;
    }
    if (!this._showTrackIn(pattern, track)) {
      this._emitMissed('previewVoice', 'pattern', pattern);
      return;
    }
    if (this._viewedPos(track) === null) {
      this._emitMissed('previewVoice', 'track', track);
      return;
    }
    await this._padImport(track, done);
  }

  async _padImport(this: PelmatraApp, track: TrackId, done?: () => void): Promise<void> {
    if (!this._fsAvailable() || this._viewedPos(track) === null) return;
    this._previewPad = track;
    const release = this._holdViewForBrowser();
    let over = false;
    try {
      await this._padImportSession(track, done);
      over = true;
    } finally {
      if (!over) this.engine.endPreview(false);
      this._previewPad = null;
      release();
    }
  }

  /** Every pick is the real load, revertibly: the running pattern plays it. */
  async _padImportSession(this: PelmatraApp, track: TrackId, done?: () => void): Promise<void> {
    /** What stands on the track now; null while that is its own voice. */
    let tried: VoicePreview | null = null;
    const chosen = await FileBrowser.openLoad({
      ...this._fsOptions('voice', 'Load Voice'),
      preview: {
        onSelect: async (_name, source) => {
          tried = null;
          if (!source) return this.engine.endPreview(false);
          // A page that was hidden meanwhile has ended the audition.
          this._previewPad = track;
          const answer = await this.engine.previewVoice(track, source);
          if (answer.ok) tried = answer;
          else await this._refuseVoice(answer);
        },
        onAudition: () => this.engine.auditionVoice(track, -1),
        onEnd: (committed) => this.engine.endPreview(committed),
      },
    });
    const kept = chosen && this._previewPad === track ? (tried as VoicePreview | null) : null;
    this._previewPad = null;
    if (chosen && kept) {
      this._fsUsed('voice', chosen);
      const name = voiceNameFromFile(chosen.name);
      // Part of the undo step that the engine has made of the load.
      if (name) this._emitEditNoCheckpoint('setVoiceName', { pad: track, name });
      this._afterImport('voice');
      this._reportDroppedFields(kept.dropped);
      this._reportLostSamples('load', kept.lost);
    } else this._renderVoiceAfterEdit();
    done?.();
  }

  /** What is heard is never the refused file. The browser is open, so it says why. */
  async _refuseVoice(this: PelmatraApp, { message }: VoicePreview, title = 'Could not load the voice'): Promise<void> {
    const ended = this.engine.endPreview(false);
    FileBrowser.alert({ title, msg: message || 'The data seems to be corrupt.' });
    await ended;
  }

  async _patternExport(this: PelmatraApp, pattern: PatternId | null): Promise<void> {
    const pos = this._patternPos(pattern);
    if (pos < 0) {
      this._emitMissed('fileSave', 'pattern', pattern);
      return;
    }
    const name = this._snapMeta().slots[pos].name?.trim();
    await this._fsExport('pattern', 'Save Pattern', patternLabel({ name }, pos), pattern);
  }

  /** Only the engine can read whether a file brings a kit, so everybody is asked. */
  async _patternImport(this: PelmatraApp, pattern: PatternId | null): Promise<void> {
    const withKit = async () => {
      const wish = await FileBrowser.choose({
        title: 'Load pattern',
        msg: 'Load the pattern with its own kit, or play it on the current kit?',
        options: [
          { label: 'With its kit', value: 'withkit', primary: true },
          { label: 'Current kit', value: 'current' },
          { label: 'Cancel', value: 'cancel' },
        ],
      });
      return wish === null || wish === 'cancel' ? null : wish === 'withkit';
    };
    if (await this._fsImport('pattern', 'Load Pattern', pattern, false, withKit)) this._afterImport('pattern');
  }
}

installMixin(AppVoiceFiles);
