// Kits made, copied, renamed and deleted. A new or copied kit is at once the one that its pattern plays.

import type { PatternId } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { patternLabel } from '../store/compose';
import type { KitEntry } from '../store/views';

export class AppKits {
  _nextKitName(this: PelmatraApp): string {
    return `Kit ${this.kits.length + 1}`;
  }

  _newKitDialog(this: PelmatraApp, pattern: PatternId | null): void {
    this._initAudio();
    if (!this.engine.ready) return;
    const defaultName = this._nextKitName();
    this._openNameDialog('New Kit', defaultName, (name) => this._newKit(pattern, name || defaultName));
  }

  /** It has no tracks yet, so all music of the pattern would go. */
  async _newKit(this: PelmatraApp, pattern: PatternId | null, name: string): Promise<void> {
    const cleared = this._lanesDroppedByKit(this.songPatterns[this._patternPos(pattern)], 0);
    if (cleared > 0 && !(await this._confirmSmallerKit(name, cleared))) return;
    this._pushUndo();
    if (this._emitPatternEdit('addKit', pattern, { name, pads: [] })) this._renderKitsAfterEdit();
  }

  _cloneKit(this: PelmatraApp, pattern: PatternId | null, { id, name }: KitEntry): void {
    this._pushUndo();
    const fields = { sourceId: id, name: `${name} Copy` };
    if (this._emitPatternEdit('copyKit', pattern, fields)) this._renderKitsAfterEdit();
  }

  _renameKit(this: PelmatraApp, kit: KitEntry | null): void {
    if (kit) this._openNameDialog('Kit', kit.name, (name) => this._applyKitName(kit, name));
  }

  /** A kit that a pattern plays stays: the pattern would have to go silent, or play a kit that nobody chose. */
  async _deleteKit(this: PelmatraApp, { id, name }: KitEntry): Promise<void> {
    const users = this._patternsOn(id).map((pattern) => patternLabel(pattern, pattern.at));
    if (users.length > 0) {
      const named = [users.slice(0, -1).join(', '), ...users.slice(-1)].filter(Boolean).join(' and ');
      const those = users.length > 1 ? 'those' : 'that';
      await this._openAlertDialog('Delete Kit', `${name} is used by ${named}. Point ${those} at another kit first.`);
      return;
    }
    this._pushUndo();
    this._emitEdit('removeKit', { kitId: id });
    this._renderKitsAfterEdit();
  }

  /** What names kits: the bar over the grid, and the panel of a track or a pattern. */
  _renderKitsAfterEdit(this: PelmatraApp): void {
    this._renderAfterEdit(() => {
      this._refreshKitBar();
      this._reRenderAfterKitChange();
    });
  }
}

installMixin(AppKits);
