// Tools for one track: its level brought to that of all others, its steps turned, its notes moved.

import {
  type AtPart,
  type EditRest,
  type PatternId,
  padParamValue,
  type TrackId,
  type VoiceLevel,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';

/**
 * Each tool looks its track up before it measures or asks, and reports a missing one through
 * _emitMissed. The undo entry is pushed only once an edit is certain to follow, so a cancelled
 * dialog or a failed measurement leaves none behind.
 */
export class AppTrackTools {
  async _normalizeVoiceLevel(this: PelmatraApp, track: TrackId): Promise<void> {
    const gone = () => this._emitMissed('measureVoiceLevel', 'track', track);
    if (!this._homePad(track)) {
      gone();
      return;
    }
    // A drag that has just ended would be measured as it began, and then overwrite the new Level.
    this._flushPendingKitParam();
    const level = await this._measureVoiceLevel(track);
    if (!level) return;
    if (!level.ok) {
      this._alertFileError('Could not measure this voice', level);
      return;
    }
    // Looked up afresh, because the track may have been deleted or moved to another position while
    // the measurement ran; a position taken before the wait could point at another pad.
    const home = this._trackHome(track);
    const pad = home?.kit.pads?.[home.pos];
    if (!home || !pad) {
      gone();
      return;
    }
    const { rmsDb = 0, peakDb = 0, suggestedGain = 1 } = level;
    // Read ahead of the edit, since the closing message shows the old level beside the new one.
    const before = Number(padParamValue(pad.params, home.pos, 'gain'));
    this._pushUndo();
    this._emitTrackEdit('setKitParam', track, { name: 'gain', value: suggestedGain });
    this._renderSidebarAfterEdit();
    const measured = `measured ${rmsDb.toFixed(1)} dBFS, peak ${peakDb.toFixed(1)}`;
    await this._openAlertDialog(
      'Normalize level',
      `Level ${before.toFixed(2)} → ${suggestedGain.toFixed(2)} (${measured})`,
    );
  }

  /** Null when the player would not wait for it: no answer comes over what is done instead. */
  _measureVoiceLevel(this: PelmatraApp, track: TrackId): Promise<VoiceLevel | null> {
    return this._openWaitDialog(this.engine.measureVoiceLevel(track), 'Normalize level', 'Measuring…');
  }

  async _shiftTrackStepsDialog(this: PelmatraApp, pattern: PatternId, track: TrackId): Promise<void> {
    const timing = this._laneTiming(pattern, track);
    if (!timing) {
      this._emitMissed('shiftTrackSteps', 'track', track);
      return;
    }
    // Every turn that changes something; a longer one only repeats them.
    const most = (timing.steps || 0) - 1;
    // A lane of 16 steps gives 15, so turns from −15 to 15 are offered. One step gives 0 and a
    // missing count −1, and neither leaves anything to turn.
    if (most < 1) return;
    const amount = await this._openNumberDialog({
      title: 'Shift steps',
      label: 'Steps',
      value: 1,
      min: -most,
      max: most,
      note: `−${most} – ${most} of ${timing.steps} (wraps)`,
      okLabel: 'Shift',
    });
    // The range includes 0, which would turn nothing, so it ends here like a cancel, without an
    // undo entry.
    if (amount) this._emitStepsTool('shiftTrackSteps', pattern, track, { amount });
  }

  async _transposeTrackDialog(this: PelmatraApp, pattern: PatternId, track: TrackId): Promise<void> {
    if (this._trackName(track) === null) {
      this._emitMissed('transposeTrackSteps', 'track', track);
      return;
    }
    const range = await this.engine.transposeRange(pattern, track);
    if (!range) return;
    const { down, up } = range;
    const semis = await this._openNumberDialog({
      title: 'Transpose',
      label: 'Semis',
      value: 0,
      min: down,
      max: up,
      note: `${down} – +${up} before the notes hit the ends of the range`,
      okLabel: 'Transpose',
    });
    // The field opens at 0, so confirming it untouched changes nothing and adds no undo entry.
    if (semis) this._emitStepsTool('transposeTrackSteps', pattern, track, { semis });
  }

  _emitStepsTool<Op extends 'shiftTrackSteps' | 'transposeTrackSteps'>(
    this: PelmatraApp,
    op: Op,
    pattern: PatternId,
    track: TrackId,
    fields: EditRest<Op, AtPart>,
  ): void {
    // Comes before the edit, so that undo returns to the steps as they were.
    this._pushUndo();
    this._emitSlotTrackEdit(op, pattern, track, fields);
    this._redrawCells();
  }
}

installMixin(AppTrackTools);
