// The kit that a pattern plays. Music stays at its place: the track at a place of the old kit hands its steps to the one
// at the same place of the new kit, and what lies beyond the new kit's last track is cleared.

import type { KitId, PatternId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import type { Slot } from '../store/compose';
import type { ShownKit } from '../store/views';

export class AppKitSwitch {
  /** The one way to another kit, whichever control asks. Waits for an answer only where music would be lost. */
  async _switchSlotKit(this: PelmatraApp, pattern: PatternId, kitId: KitId): Promise<void> {
    const pos = this._patternPos(pattern);
    if (pos < 0) return;
    const slot = this.songPatterns[pos];
    if (kitId === slot.kitId) return;
    const kit = this.kits.find(({ id }) => id === kitId);
    const cleared = kit ? this._lanesDroppedByKit(slot, kit.pads?.length ?? 0) : 0;
    if (kit && cleared > 0 && !(await this._confirmSmallerKit(kit.name, cleared))) {
      // The select shows the kit that was refused.
      this._redrawPatternSidebar();
      return;
    }
    this._applySlotKitSwitch(pattern, slot, kitId);
  }

  _confirmSmallerKit(this: PelmatraApp, name: string, cleared: number): Promise<boolean> {
    const tracks = `${cleared} ${cleared === 1 ? 'track' : 'tracks'}`;
    const question =
      `${name} has fewer tracks than this pattern uses. ${tracks} of this pattern would be cleared. ` +
      'Change anyway?';
    return this._openConfirmDialog('Change Kit', question, true);
  }

  /** Tracks with music beyond the new kit's last one. */
  _lanesDroppedByKit(slot: Slot | null | undefined, trackCount: number): number {
    const beyond = slot?.tracks.slice(trackCount) ?? [];
    return beyond.filter(({ pattern }) => pattern.steps.some(({ active }) => active)).length;
  }

  _applySlotKitSwitch(this: PelmatraApp, pattern: PatternId, _slot: Slot, kitId: KitId): void {
    this._pushUndo();
    this._emitEdit('setSlotKit', { slot: pattern, kitId });
    const kit = this.kits.find(({ id }) => id === kitId);
    if (kit && this.engine.ready && this.playing) this._handoverToKit(kit);
    this._renderAfterEdit(() => {
      this._applyKitNames(this._currentKit());
      this._refreshKitBar();
      this._redrawPatternSidebar();
    });
  }

  /** Lets the old kit ring out beside the new one. */
  _handoverToKit(this: PelmatraApp, kit: ShownKit): void {
    if (!this.playing) return;
    this.engine.handoverToKit(kit.id);
    this._releaseAllLatched();
    // The engine has ended what the fingers held, so their lifts must send nothing.
    this._kbHeld.clear();
    this._paintRibbon();
  }

  _redrawPatternSidebar(this: PelmatraApp): void {
    if (this.sidebarMode === 'pattern') this._renderCurrentSidebar();
  }
}

installMixin(AppKitSwitch);
