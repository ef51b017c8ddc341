// The project as the rest of the view asks for it. Everything is read from the snapshots at the moment of the call, and
// whatever is not there yet has a value to draw with. Answers are the store's own objects: nobody writes them.

import {
  BASE_TUNING,
  type EnvDef,
  type KitId,
  type Lane,
  type LaneId,
  type LfoDef,
  type ModRef,
  type Pad,
  type ParamMap,
  type PatternId,
  padParamValue,
  SCALE_CHROMATIC_MASK,
  SCALE_MASKS,
  type ScaleKey,
  type SongRow,
  STEPS_PER_PAGE,
  snapToScale,
  TIME_SIG,
  TRACK_ABSENT,
  type TrackId,
  UNNAMED_TRACK_PREFIX,
} from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { light } from '../ui';
import type { Slot, SlotTrack } from './compose';
import { snapshotGuard, snapshotGuardOn } from './guard';
import { barsReadout, fmtBeats } from './meter';
import type { ShownKit } from './views';

/** An absent track of a pattern has empty cells for steps. */
type AnyTrack = SlotTrack | typeof TRACK_ABSENT;

const NO_PARAMS: ParamMap = Object.freeze({});

export class AppModel {
  get kits(): readonly ShownKit[] {
    return (this as unknown as PelmatraApp)._snapKits();
  }

  _currentKit(this: PelmatraApp): ShownKit | null {
    return this._snapCurrentKit();
  }

  /** The kit that a pattern plays, shown or not; null when either is gone or still under way. */
  _kitOf(this: PelmatraApp, pattern: PatternId | null): ShownKit | null {
    const kitId = this._snapMeta().slots.find(({ id }) => id === pattern)?.kitId;
    return this.kits.find(({ id }) => id === kitId) ?? null;
  }

  _curKitId(this: PelmatraApp): KitId | null {
    return this._snapCurrentKit()?.id ?? null;
  }

  _snapPads(this: PelmatraApp): readonly Pad[] {
    return this._snapCurrentKit()?.pads ?? [];
  }

  _snapPad(this: PelmatraApp, i: number): Pad | null {
    return this._snapPads()[i] ?? null;
  }

  /** A pad of any kit: a controller edits the kit that sounds, which need not be the viewed one. */
  _snapKitPad(this: PelmatraApp, kitId: KitId, i: number): Pad | null {
    return this.kits.find(({ id }) => id === kitId)?.pads?.[i] ?? null;
  }

  /** Where a track sits in the whole project; null when no kit holds it. */
  _trackHome(this: PelmatraApp, track: TrackId | null | undefined): { kit: ShownKit; pos: number } | null {
    for (const kit of this.kits) {
      const pos = this.resolveId('pad', track, kit.pads ?? []);
      if (pos !== null) return { kit, pos };
    }
    return null;
  }

  get _trackCount(): number {
    return (this as unknown as PelmatraApp)._snapPads().length;
  }

  _kitTrackCount(this: PelmatraApp, kit: ShownKit | null | undefined): number {
    return kit?.pads?.length ?? this._trackCount;
  }

  _padParams(this: PelmatraApp, i: number): ParamMap {
    return this._snapPad(i)?.params ?? NO_PARAMS;
  }

  _padEnvs(this: PelmatraApp, i: number): readonly EnvDef[] {
    return this._snapPad(i)?.envs ?? [];
  }

  _padLfos(this: PelmatraApp, i: number): readonly LfoDef[] {
    return this._snapPad(i)?.lfos ?? [];
  }

  /** A modulator's id is its own only within its pad, so every question about one names the pad. */
  _padMods(this: PelmatraApp, i: number, isEnv: true, kitId?: KitId | null): readonly EnvDef[];
  _padMods(this: PelmatraApp, i: number, isEnv: false, kitId?: KitId | null): readonly LfoDef[];
  _padMods(this: PelmatraApp, i: number, isEnv: boolean, kitId?: KitId | null): readonly (EnvDef | LfoDef)[];
  _padMods(this: PelmatraApp, i: number, isEnv: boolean, kitId?: KitId | null): readonly (EnvDef | LfoDef)[] {
    const pad = kitId ? this._snapKitPad(kitId, i) : this._snapPad(i);
    return (isEnv ? pad?.envs : pad?.lfos) ?? [];
  }

  /** Empty means envelopes, then LFOs. */
  _padModOrder(this: PelmatraApp, i: number): readonly ModRef[] {
    return this._snapPad(i)?.modOrder ?? [];
  }

  _arpOn(this: PelmatraApp, i: number): boolean {
    return Boolean(this._padParams(i).arpEnabled);
  }

  get padTypes(): string[] {
    return (this as unknown as PelmatraApp)._snapPads().map(({ params }, i) => {
      const type = params.padType;
      return typeof type === 'string' ? type : String(padParamValue(NO_PARAMS, i, 'padType'));
    });
  }

  /** What each track was before it became a MIDI track. */
  get padPreviousVoiceType(): string[] {
    return (this as unknown as PelmatraApp)._snapPads().map(({ params }) => {
      const type = params.padPreviousVoiceType;
      return typeof type === 'string' ? type : 'drum';
    });
  }

  /** Places of the viewed kit's tracks that carry a flag. A new set each time: loops read it once. */
  _kitFlagSet(this: PelmatraApp, key: 'muted' | 'soloed'): Set<number> {
    return new Set(this._snapPads().flatMap(({ params }, i) => (params[key] ? [i] : [])));
  }

  get mutedPads(): Set<number> {
    return (this as unknown as PelmatraApp)._kitFlagSet('muted');
  }

  get soloedPads(): Set<number> {
    return (this as unknown as PelmatraApp)._kitFlagSet('soloed');
  }

  _padName(this: PelmatraApp, i: number): string | undefined {
    return this._snapPad(i)?.name;
  }

  _unnamedTrackLabel(pos: number): string {
    return `${UNNAMED_TRACK_PREFIX}${pos + 1}`;
  }

  /** What a track is called on screen, everywhere. */
  _trackLabel(this: PelmatraApp, i: number): string {
    return this._padName(i) || this._unnamedTrackLabel(i);
  }

  _voiceName(this: PelmatraApp, i: number): string | undefined {
    return this._snapPad(i)?.voiceName;
  }

  /** What a track calls its voice, in whichever kit it sits. The engine names the exported file alike. */
  _voiceLabel(this: PelmatraApp, track: TrackId | null): string | null {
    const home = this._trackHome(track);
    if (!home) return null;
    const pad = home.kit.pads?.[home.pos];
    return pad?.voiceName || pad?.name || this._unnamedTrackLabel(home.pos);
  }

  get songPatterns(): readonly Slot[] {
    const view = this as unknown as PelmatraApp;
    if (!view._songPatternsArr) {
      const slots = view._snapMeta().slots.map((_, i) => view._snapSlot(i));
      view._songPatternsArr = snapshotGuardOn() ? snapshotGuard('songPatterns', slots) : slots;
    }
    return view._songPatternsArr;
  }

  get songArrangement(): readonly SongRow[] {
    return (this as unknown as PelmatraApp)._snapSong();
  }

  get _curSlot(): Slot {
    return (this as unknown as PelmatraApp)._snapCurSlot;
  }

  _trackOf(this: PelmatraApp, padIdx: number): AnyTrack {
    return this._curSlot.tracks[padIdx] ?? TRACK_ABSENT;
  }

  _patOf(slot: Slot | null | undefined, padIdx: number): SlotTrack['pattern'] | null {
    return slot?.tracks?.[padIdx]?.pattern ?? null;
  }

  _lanesOf(slot: Slot | null | undefined, padIdx: number): readonly Lane[] | null {
    return slot?.tracks?.[padIdx]?.automation ?? null;
  }

  _laneIndexOf(this: PelmatraApp, slot: Slot | null | undefined, padIdx: number, laneId: LaneId | null): number {
    return this.resolveId('lane', laneId, this._lanesOf(slot, padIdx)) ?? -1;
  }

  _laneById(this: PelmatraApp, slot: Slot | null | undefined, padIdx: number, laneId: LaneId | null): Lane | null {
    return this._lanesOf(slot, padIdx)?.[this._laneIndexOf(slot, padIdx, laneId)] ?? null;
  }

  get octave(): number {
    return (this as unknown as PelmatraApp)._snapMeta().octave;
  }

  /** Concert pitch in Hz. */
  get baseTuning(): number {
    const { baseTuning } = (this as unknown as PelmatraApp)._snapMeta();
    return baseTuning > 0 ? baseTuning : BASE_TUNING.default;
  }

  get timeSigNum(): number {
    const { timeSigNum = 0 } = (this as unknown as PelmatraApp)._snapMeta();
    return timeSigNum > 0 ? timeSigNum : TIME_SIG.defaultNum;
  }

  get timeSigDen(): number {
    const { timeSigDen } = (this as unknown as PelmatraApp)._snapMeta();
    return TIME_SIG.denominators.find((den) => den === timeSigDen) ?? TIME_SIG.defaultDen;
  }

  /** One bar in quarter notes. */
  get barBeats(): number {
    const { timeSigNum, timeSigDen } = this;
    return (timeSigNum * 4) / timeSigDen;
  }

  get stepsPerPage(): number {
    const { stepsPerPage = 0 } = (this as unknown as PelmatraApp)._snapMeta();
    const fits = Number.isInteger(stepsPerPage) && stepsPerPage >= STEPS_PER_PAGE.min;
    return fits && stepsPerPage <= STEPS_PER_PAGE.max ? stepsPerPage : STEPS_PER_PAGE.default;
  }

  get projectName(): string {
    return (this as unknown as PelmatraApp)._snapMeta().name || '';
  }

  get projectDescription(): string {
    return (this as unknown as PelmatraApp)._snapMeta().description || '';
  }

  _fmtBeats(beats: number): string {
    return fmtBeats(beats);
  }

  /** Beside every length: a track's beats and the meter's count different notes once the denominator is not 4. */
  barsReadout(beats: unknown): string {
    return barsReadout(beats, this.barBeats);
  }

  /** What the shown pattern does to pitch. */
  _slotLens(this: PelmatraApp): { transpose: number; root: number; mask: number } | null {
    const slot = this._curSlot;
    if (!slot) return null;
    const scale = slot.scale as ScaleKey;
    const mask = Object.hasOwn(SCALE_MASKS, scale) ? SCALE_MASKS[scale] : SCALE_CHROMATIC_MASK;
    return { transpose: slot.transpose || 0, root: slot.root || 0, mask };
  }

  _padFollowsLens(this: PelmatraApp, i: number): boolean {
    return this._padParams(i).pitchMode === 'noteTranspose';
  }

  /** What a stored note of a track sounds as under the shown pattern. */
  _effectiveNote(this: PelmatraApp, i: number, note: number): number {
    const lens = this._padFollowsLens(i) ? this._slotLens() : null;
    return lens ? snapToScale(note + lens.transpose, lens.root, lens.mask) : note;
  }

  /** A new transpose, root or scale moves what sounds and nothing that is stored. */
  _afterLensChange(this: PelmatraApp): void {
    this._scheduleStepsAreaRender();
    this._refreshKeyboardSelection();
    this._drawStepView();
  }

  /** The store flips the flag; `button` then shows what it became. */
  _togglePadFlag(
    this: PelmatraApp,
    track: TrackId,
    key: 'muted' | 'soloed',
    op: 'togglePadMuted' | 'togglePadSoloed',
    button?: HTMLElement | null,
  ): void {
    if (!this._snapCurrentKit()) return;
    this._pushUndo();
    if (!this._emitTrackEdit(op, track, {})) return;
    this._refreshFromStore(() => {
      const place = this._viewedPos(track);
      light(button, place !== null && this._kitFlagSet(key).has(place));
      this._refreshPadMuteClasses();
      if (!button && this.sidebarMode === 'pad' && this._selTrack === track) this._scheduleSidebarRender();
    });
  }
}

installMixin(AppModel);
