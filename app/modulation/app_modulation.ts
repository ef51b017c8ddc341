// An automation lane owns its target while it exists: the knob shows it and does not turn, and a held knob wins over the
// lane. When the lane goes, the parameter returns to what the kit stores.

import { type LaneId, type PatternId, parseCtrlTarget, type TrackId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { expandModTarget, PAD_LFO_TARGET_MAP } from '../ui';

export class AppModulation {
  /** A lane without points owns its knob too; lanes of patterns that are not shown do not. */
  _isParamLaneLocked(this: PelmatraApp, padIdx: number | null, paramKey: unknown): boolean {
    if (padIdx === null || typeof paramKey !== 'string' || parseCtrlTarget(paramKey)) return false;
    const lanes = this._lanesOf(this._curSlot, padIdx) ?? [];
    return lanes.some(({ target }) => expandModTarget(target).includes(paramKey));
  }

  _setParamTouch(this: PelmatraApp, track: TrackId | null, target: string, on: boolean): void {
    // A touch is heard on the viewed kit alone.
    if (!track || this._viewedPos(track) === null || !target || parseCtrlTarget(target)) return;
    this.engine.pad(track).setParamTouch(target, on);
  }

  /** Or the engine would keep the last value of the curve. A parameter at its default has nothing stored to return to. */
  _resetParamToKitDefault(this: PelmatraApp, track: TrackId, target: unknown): void {
    if (typeof target !== 'string' || parseCtrlTarget(target) || !PAD_LFO_TARGET_MAP.has(target)) return;
    const stored = this._homePad(track)?.params[target];
    if (stored !== undefined) this.engine.pad(track).setParam(target, stored);
  }

  /** One undo step brings back the lane and the value. */
  _removeAutomationLane(this: PelmatraApp, track: TrackId, laneId: LaneId): boolean {
    const place = this._viewedPos(track);
    const lane = place === null ? null : this._laneById(this._curSlot, place, laneId);
    if (place === null || !lane) return false;
    const left = (this._lanesOf(this._curSlot, place) ?? []).filter(({ id }) => id !== laneId);
    this._checkpoint();
    const ticket = this._editPreview(this._patternView('automation', this._viewPattern), [[[track], left]]);
    this._emitSlotTrackEdit('removeLane', this._viewPattern, track, { lane: laneId }, ticket);
    this._resetParamToKitDefault(track, lane.target);
    this._refreshFromStore();
    return true;
  }

  /** The emptied lane stays, and so does its hold on the knob. */
  _clearAutomationPoints(
    this: PelmatraApp,
    track: TrackId,
    laneId: LaneId,
    pattern: PatternId | null = this._viewPattern,
  ): boolean {
    const place = this.resolveId('pat', pattern);
    const home = this._trackHome(track);
    if (place === null || !home) return false;
    const lane = this._laneById(this._snapSlot(place), home.pos, laneId);
    if (!lane?.points.length) return false;
    this._checkpoint();
    this._setLanePoints(track, laneId, [], pattern);
    if (this._viewedPos(track) !== null) this._resetParamToKitDefault(track, lane.target);
    this._refreshFromStore();
    return true;
  }
}

installMixin(AppModulation);
