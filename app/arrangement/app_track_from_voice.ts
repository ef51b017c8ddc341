// A track out of a voice file. While the user browses, each picked voice stands on a real track, which plays and can be
// auditioned but has no row in the grid; Load keeps it, every other way out takes it away again.

import type { KitId, TrackId, VoicePreview } from '../../vocabulary';
import { FileBrowser } from '../files/file_browser';
import { installMixin, type PelmatraApp } from '../shell/app';
import { voiceNameFromFile } from '../shell/file_kinds';

export class AppTrackFromVoice {
  async _addTrackFromVoice(this: PelmatraApp, kit: KitId): Promise<void> {
    if (!this._fsAvailable()) return;
    const release = this._holdViewForBrowser();
    let over = false;
    try {
      await this._newTrackSession(kit);
      over = true;
    } finally {
      if (!over) this.engine.endPreview(false);
      this._holdProvisionalTrack(null);
      release();
    }
  }

  async _newTrackSession(this: PelmatraApp, kit: KitId): Promise<void> {
    /** What came with the track that stands now; null while there is none. */
    let tried: VoicePreview | null = null;
    const repaint = () => this._refreshFromStore(() => this.render());
    const chosen = await FileBrowser.openLoad({
      ...this._fsOptions('voice', 'Load Voice into a new track'),
      preview: {
        onSelect: async (file, source) => {
          tried = null;
          const name = voiceNameFromFile(file) || this._nextTrackName();
          const answer = source && (await this.engine.previewVoiceIntoNewTrack(kit, name, source));
          if (answer?.ok) {
            tried = answer;
            this._holdProvisionalTrack(answer.pad ?? null);
          } else {
            this._holdProvisionalTrack(null);
            await (answer ? this._refuseVoice(answer) : this.engine.endPreview(false));
          }
          repaint();
        },
        onAudition: () => this._provisionalPad && this.engine.auditionVoice(this._provisionalPad, -1),
        onEnd: (committed) => this.engine.endPreview(committed),
      },
    });
    // A page that was hidden meanwhile has ended the audition, and the track with it.
    const track = chosen && this._previewPad;
    const kept = tried as VoicePreview | null;
    this._holdProvisionalTrack(null);
    if (chosen && track) {
      this._fsUsed('voice', chosen);
      this._scheduleSave();
      this._reportDroppedFields(kept?.dropped);
      this._reportLostSamples('load', kept?.lost);
    }
    await this._refreshed();
    this.render();
    if (track && this._viewedPos(track) !== null) this._goToTrack(track);
  }

  /** While it is held, the track has no row and the project is not saved. */
  _holdProvisionalTrack(this: PelmatraApp, track: TrackId | null): void {
    this._provisionalPad = track;
    this._previewPad = track;
  }
}

installMixin(AppTrackFromVoice);
